#pragma once

#include "AI/PilotTuning.h"
#include "Controls/CameraTuning.h"
#include "Controls/GameSettings.h"
#include "Core/Json.h"

#include <optional>
#include <string_view>

// The game's sections of the settings file.

/// Takes what the document holds; the rest of the record stays as it is. False when the options are of a version that
/// this build doesn't read.
bool ReadGameSettings(const Engine::JsonValue& root, GameSettings& settings);
/// Writes the sections. Graphics and render options are handed in apart: a run may play with others than it saves.
void WriteGameSettings(const GameSettings& settings, const Engine::GraphicsSettings& graphics,
                       const Engine::RenderOptions& render, Engine::JsonValue& root);

/// "auto", "off", "low", "medium" or "high".
std::string_view AiTierName(int tier);
std::optional<AiTier> ParseAiTier(std::string_view name);
/// The number of a DifficultyName.
std::optional<int> ParseDifficulty(std::string_view name);
