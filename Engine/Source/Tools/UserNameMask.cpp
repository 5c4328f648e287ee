/*
 * Overwrites the user's name with asterisks wherever it follows a path separator, in a string or
 * while copying a file. Hide does the search for both, in text of one and of two bytes a
 * character. CopyFile feeds it blocks and carries the end of each into the next, so that a name
 * across the border is still found.
 */
#include "Tools/UserNameMask.h"

#include <cctype>
#include <cstdlib>
#include <fstream>

namespace Engine {

namespace fs = std::filesystem;

namespace {

/// As this text stands in memory when each character takes so many bytes.
std::string Widen(std::string_view text, std::size_t bytes) {
    std::string wide(text.size() * bytes, '\0');
    for (std::size_t i = 0; i < text.size(); ++i) wide[i * bytes] = text[i];
    return wide;
}

std::string LastFolderOf(std::string_view path) {
    constexpr std::string_view kSeparators = "/\\";
    // Separators at the end go first, so "/home/player/" gives "player". A path of nothing else
    // becomes empty.
    path = path.substr(0, path.find_last_not_of(kSeparators) + 1);
    return std::string(path.substr(path.find_last_of(kSeparators) + 1)); // all of it when there is none
}

bool ContinuesName(char character) {
    return std::isalnum(static_cast<unsigned char>(character)) || character == '_' || character == '-';
}

} // namespace

UserNameMask::UserNameMask() {
    for (const char* variable : {"HOME", "USERPROFILE"})
        if (const char* home = std::getenv(variable); home && m_Name.empty()) m_Name = LastFolderOf(home);
}

void UserNameMask::Hide(std::string& text, bool isLast) const {
    // Crash dumps keep names in two bytes a character.
    for (const std::size_t bytes : {1, 2}) {
        for (const char* separator : {"/", "\\"}) {
            const std::string wanted = Widen(separator + m_Name, bytes);
            for (std::size_t at = 0; (at = text.find(wanted, at)) != std::string::npos; at += wanted.size()) {
                const std::size_t end = at + wanted.size();
                // With the name "sam", "/sample" stays as it is. In wide text, text[end] is the
                // low byte of the next character.
                if (end < text.size() ? ContinuesName(text[end]) : !isLast) continue;
                // Starts behind the separator and writes only the low bytes, so wide text stays
                // wide.
                for (std::size_t i = at + bytes; i < end; i += bytes) text[i] = '*';
            }
        }
    }
}

std::string UserNameMask::Apply(std::string text) const {
    if (!m_Name.empty()) Hide(text, true);
    return text;
}

bool UserNameMask::CopyFile(const fs::path& from, const fs::path& to) const {
    constexpr std::size_t kBlock = 1 << 20;
    std::error_code ignored;
    std::ifstream input(from, std::ios::binary);
    if (!input || !fs::is_regular_file(from, ignored)) return false;
    std::ofstream output(to, std::ios::binary | std::ios::trunc);

    // The longest match, separator and name at two bytes each, and the character after it that
    // decides: 12 bytes for a name of four.
    const std::size_t longest = 2 * (m_Name.size() + 2);
    std::string text;
    for (bool isLast = false; output && !isLast;) {
        const std::size_t kept = text.size();
        text.resize(kept + kBlock);
        input.read(text.data() + kept, kBlock);
        text.resize(kept + static_cast<std::size_t>(input.gcount()));
        // A short read sets the fail state. A file that ends exactly with a block takes one more,
        // empty read, which releases the kept end.
        isLast = !input;
        if (!m_Name.empty()) Hide(text, isLast);
        const std::size_t done = isLast ? text.size() : text.size() - std::min(text.size(), longest);
        output.write(text.data(), static_cast<std::streamsize>(done));
        text.erase(0, done);
    }
    // Closing flushes, so a full disk shows up in the check below.
    output.close();
    if (!output || input.bad()) {
        fs::remove(to, ignored);
        return false;
    }
    if (const fs::file_time_type written = fs::last_write_time(from, ignored); !ignored)
        fs::last_write_time(to, written, ignored);
    return true;
}

} // namespace Engine
