#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace Engine {
class InputSystem;
}

/// A profile's file of rebound keys below the user's folder; the id can't lead out of it.
std::string RebindFileName(std::string_view profileId);
std::filesystem::path RebindFilePath(const std::filesystem::path& userRoot, std::string_view profileId);
/// Writes the bindings that differ from the defaults, or removes the file when none do.
bool SaveRebinds(const Engine::InputSystem& input, std::string_view profileId, const std::filesystem::path& userRoot);
