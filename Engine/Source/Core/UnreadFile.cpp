/*
 * Saves the old bytes of a player's file that couldn't be read before new text replaces it. The
 * replacing function tries the copy first, as the write removes the original, and then tells the
 * atomic write whether the old content is fit to become the backup.
 */
#include "Core/UnreadFile.h"

#include "Core/Files.h"
#include "Core/Log.h"

namespace Engine {

bool KeepUnreadFile(const std::filesystem::path& path) {
    const std::optional<std::string> text = ReadFile(path);
    if (!text) return false;
    std::error_code error;
    // Tries "NAME.unread", then "NAME.unread2" and so on. A taken name is never overwritten; if it
    // holds the same bytes the search ends, so repeated attempts don't pile up copies.
    for (int number = 1;; ++number) {
        std::filesystem::path copy = path;
        copy += number == 1 ? ".unread" : fmt::format(".unread{}", number);
        if (std::filesystem::exists(copy, error)) {
            if (ReadFile(copy) == text) return true;
            continue;
        }
        if (error || !std::filesystem::copy_file(path, copy, error)) {
            Log(LogLevel::Error, LogCategory::Core, "{} can't be read and couldn't be copied before it is replaced: {}",
                ToUtf8(path), error.message());
            return false;
        }
        Log(LogLevel::Warn, LogCategory::Core, "{} couldn't be read: it stays beside the new one as {}", ToUtf8(path),
            ToUtf8(copy.filename()));
        return true;
    }
}

bool ReplacePlayerFile(const std::filesystem::path& path, std::string_view text, bool wasReadable, std::string* error) {
    if (!wasReadable) KeepUnreadFile(path);
    return WriteFileAtomic(path, text, wasReadable, error);
}

std::optional<std::string> ReadBackup(std::filesystem::path path) {
    return ReadFile(path += ".bak");
}

} // namespace Engine
