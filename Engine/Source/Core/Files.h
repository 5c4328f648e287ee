#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace Engine {

/// The whole file, from the mounted pak files first, then from the disk; nothing when neither has it.
std::optional<std::string> ReadFile(const std::filesystem::path& path);

/// Replaces a file so that a crash at any moment leaves the old or the new contents, whole. With `keepBackup` the old
/// file stays beside it with the suffix ".bak". Doesn't log: the caller reports the error text.
bool WriteFileAtomic(const std::filesystem::path& path, std::string_view bytes, bool keepBackup,
                     std::string* error = nullptr);

/// Between paths and the program's UTF-8 text.
std::string ToUtf8(const std::filesystem::path& path);
std::filesystem::path FromUtf8(std::string_view text);

} // namespace Engine
