#pragma once

#include "Gameplay/Skeleton.h"

#include <filesystem>
#include <optional>

namespace Engine {

/// The joints of a character file in their bind pose. Nothing when the file can't be read or a joint hangs on one that
/// doesn't stand before it.
std::optional<Skeleton> LoadCharacterSkeleton(const std::filesystem::path& characterFile);

} // namespace Engine
