#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace Engine {

/// For a file of the player's that this build can't read (it is broken, or of a newer version) and is about to replace:
/// copies it to "NAME.unread" beside it, under a name that is never used again, and logs where it is. A copy that is
/// there already counts. False when there is no file, or it can't be copied.
bool KeepUnreadFile(const std::filesystem::path& path);

/// Replaces a file of the player's. What could be read becomes the backup; what couldn't stays beside the new file, and
/// leaves the backup from before alone.
bool ReplacePlayerFile(const std::filesystem::path& path, std::string_view text, bool wasReadable, std::string* error);

/// What the file held before its last change.
std::optional<std::string> ReadBackup(std::filesystem::path path);

} // namespace Engine
