#pragma once

#include <filesystem>

namespace Engine {

/// For a file of the player's that this build can't read (it is broken, or of a newer version) and is about to replace:
/// copies it to "NAME.unread" beside it, under a name that is never used again, and logs where it is. A copy that is
/// there already counts. False when there is no file, or it can't be copied.
bool KeepUnreadFile(const std::filesystem::path& path);

} // namespace Engine
