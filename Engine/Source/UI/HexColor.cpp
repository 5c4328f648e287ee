/*
 * Parses a hex colour into channels from 0 to 1, with the length choosing the format and a missing
 * alpha counting as 1.
 */
#include "UI/HexColor.h"

#include <charconv>
#include <cstdint>

namespace Engine::UI {

std::optional<Color> ParseHexColor(std::string_view text) {
    if (text.size() != 4 && text.size() != 7 && text.size() != 9) return std::nullopt;
    if (text.front() != '#') return std::nullopt;
    std::uint32_t digits = 0;
    const char* end = text.data() + text.size();
    const auto [parsed, error] = std::from_chars(text.data() + 1, end, digits, 16);
    // Parsing has to reach the end, so "#12x456" fails rather than giving 0x12.
    if (error != std::errc{} || parsed != end) return std::nullopt;

    const auto part = [digits](int shift, std::uint32_t mask, float largest) {
        return static_cast<float>(digits >> shift & mask) / largest;
    };
    // "#f80" gives 15/15, 8/15 and 0.
    if (text.size() == 4) return Color{part(8, 0xF, 15), part(4, 0xF, 15), part(0, 0xF, 15), 1};
    if (text.size() == 7) return Color{part(16, 0xFF, 255), part(8, 0xFF, 255), part(0, 0xFF, 255), 1};
    return Color{part(24, 0xFF, 255), part(16, 0xFF, 255), part(8, 0xFF, 255), part(0, 0xFF, 255)};
}

} // namespace Engine::UI
