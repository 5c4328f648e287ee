#pragma once

#include "UI/Color.h"

#include <string_view>

namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI

/// A line of ASCII text with room between its letters. Sizes are in layout units.
struct SpacedText {
    std::string_view Text;
    std::string_view Family;
    int Weight = 400;
    float Size = 20;
    float Tracking = 0; ///< Between two letters.
};

/// Draws the line with its top at y. The anchor says what stands at x: 0 the left end, 0.5 the middle, 1 the right end.
/// Returns the width in pixels.
float DrawSpaced(Engine::UI::PaintContext& context, Engine::UI::TextCache& texts, const SpacedText& line, float x,
                 float y, const Engine::Color& color, float anchor);
