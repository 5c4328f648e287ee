/*
 * Finds the first square-bracketed tag in a name and returns either its inside or the name around
 * it.
 */
#include "Factions/FactionTag.h"

#include "Core/NameTable.h"
#include "Core/Trim.h"

namespace {

/// The places of the brackets; npos for both without a tag.
std::pair<std::size_t, std::size_t> FindTag(std::string_view name) {
    // The search for ']' starts at '[', so one before it doesn't count; without '[' it starts at
    // the end and finds nothing.
    const std::size_t open = name.find('['), close = name.find(']', open == name.npos ? name.size() : open);
    return close == name.npos ? std::pair{name.npos, name.npos} : std::pair{open, close};
}

} // namespace

std::string FactionTagOf(std::string_view name) {
    const auto [open, close] = FindTag(name);
    return open == name.npos ? std::string()
                             : Engine::ToLowerAscii(Engine::Trimmed(name.substr(open + 1, close - open - 1)));
}

std::string StripFactionTag(std::string_view name) {
    const auto [open, close] = FindTag(name);
    if (open == name.npos) return std::string(name);
    return Engine::Tidied(std::string(name.substr(0, open)).append(name.substr(close + 1)));
}
