#pragma once

#include <string>
#include <string_view>

namespace Engine {

/// The text without the blanks and line ends around it.
inline std::string_view Trimmed(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r\n\v\f";
    const std::size_t start = text.find_first_not_of(kBlanks);
    return start == text.npos ? std::string_view{} : text.substr(start, text.find_last_not_of(kBlanks) - start + 1);
}

/// Also without more than one space between two words.
inline std::string Tidied(std::string text) {
    for (std::size_t at = 0; (at = text.find("  ", at)) != text.npos;) text.erase(at, 1);
    return std::string(Trimmed(text));
}

} // namespace Engine
