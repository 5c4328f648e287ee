#include "FactionTag.h"

#include "Core/NameTable.h"

namespace {

constexpr std::string_view kBlanks = " \t\r\n\v\f";

std::string_view Trimmed(std::string_view text) {
    const std::size_t start = text.find_first_not_of(kBlanks);
    return start == text.npos ? std::string_view{} : text.substr(start, text.find_last_not_of(kBlanks) - start + 1);
}

/// The places of the brackets; npos for both without a tag.
std::pair<std::size_t, std::size_t> FindTag(std::string_view name) {
    const std::size_t open = name.find('['), close = name.find(']', open == name.npos ? name.size() : open);
    return close == name.npos ? std::pair{name.npos, name.npos} : std::pair{open, close};
}

} // namespace

std::string FactionTagOf(std::string_view name) {
    const auto [open, close] = FindTag(name);
    return open == name.npos ? std::string() : Engine::ToLowerAscii(Trimmed(name.substr(open + 1, close - open - 1)));
}

std::string StripFactionTag(std::string_view name) {
    const auto [open, close] = FindTag(name);
    if (open == name.npos) return std::string(name);
    std::string text(name.substr(0, open));
    text += name.substr(close + 1);
    for (std::size_t at = 0; (at = text.find("  ", at)) != text.npos;) text.erase(at, 1);
    return std::string(Trimmed(text));
}
