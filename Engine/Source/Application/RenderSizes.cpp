/*
 * Cuts the text at its first x and puts both halves through the same strict parse, so "x720" and
 * "1280x720x2" give nothing.
 */
#include "Application/RenderSizes.h"

#include <charconv>

namespace Engine {

namespace {

bool ParseSide(std::string_view text, std::uint32_t& side) {
    if (text.empty() || text.size() > 5) return false;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), side);
    // from_chars stops at the first foreign character, so its end must be the text's end: "12a"
    // fails.
    return error == std::errc{} && end == text.data() + text.size() && side >= 16 && side <= 16384;
}

} // namespace

std::optional<RenderSize> ParseRenderSize(std::string_view text) {
    const std::size_t x = text.find_first_of("xX");
    RenderSize size;
    if (x == std::string_view::npos || !ParseSide(text.substr(0, x), size.Width) ||
        !ParseSide(text.substr(x + 1), size.Height))
        return std::nullopt;
    return size;
}

} // namespace Engine
