/*
 * Lowers and compares text by the ASCII letters alone, whatever the locale, and builds on that a
 * search of a name list whose position gives the enumerator.
 */
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace Engine {

inline char LowerAscii(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

inline std::string ToLowerAscii(std::string_view text) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), LowerAscii);
    return result;
}

inline bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    // With both ends given, std::equal is false for texts of different length, so "High" doesn't
    // match "Highest".
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return LowerAscii(x) == LowerAscii(y); });
}

/// The enumerator whose name this is, in any case: the names stand in the enumeration's order.
template <typename Enumeration>
std::optional<Enumeration> FindName(std::span<const std::string_view> names, std::string_view text) {
    for (std::size_t i = 0; i < names.size(); ++i)
        if (EqualsIgnoringCase(names[i], text)) return static_cast<Enumeration>(i);
    return std::nullopt;
}

} // namespace Engine
