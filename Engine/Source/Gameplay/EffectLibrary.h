#pragma once

#include "Gameplay/ParticleEffect.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string_view>

namespace Engine {

/// The effect of a name: from Assets/Effects, else built in. Letter case and separators don't matter. Logs a warning
/// when there is none.
std::optional<ParticleEffect> LoadEffect(std::string_view name);

/// "Spark Shower" gives "spark_shower".
std::string EffectFileStem(std::string_view name);
/// Reads one effect file. What can't be read is logged; values that could stop a frame are brought within limits.
std::optional<ParticleEffect> LoadEffectFile(const std::filesystem::path& path);

struct BuiltInEffect {
    const char* Category;
    ParticleEffect Effect;
};
std::span<const BuiltInEffect> BuiltInEffects();

} // namespace Engine
