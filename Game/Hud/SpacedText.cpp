/*
 * Sets a line letter by letter, first adding up the advances to find where the anchor puts its
 * left end, then drawing with the same advances.
 */
#include "Hud/SpacedText.h"

#include "UI/PaintContext.h"
#include "UI/TextCache.h"
#include "UI/TextLayout.h"

#include <cmath>

float DrawSpaced(Engine::UI::PaintContext& context, Engine::UI::TextCache& texts, const SpacedText& line, float x,
                 float y, const Engine::Color& color, float anchor) {
    // Letters are cached one by one, so that a line costs no more than its alphabet.
    const auto letter = [&](std::size_t i) -> const Engine::UI::TextLayout* {
        // A space has no layout; advance gives it a third of the letter size instead.
        if (line.Text[i] == ' ') return nullptr;
        return &texts.GetInFamily(context, line.Text.substr(i, 1), line.Family, line.Weight, line.Size);
    };
    const auto advance = [&](std::size_t i, const Engine::UI::TextLayout* glyph) {
        // No tracking follows the last letter, or centred and right-aligned lines would sit too
        // far left.
        const float tracking = i + 1 < line.Text.size() ? line.Tracking * context.Scale : 0;
        return (glyph ? glyph->Width : line.Size * 0.33f * context.Scale) + tracking;
    };
    float width = 0;
    for (std::size_t i = 0; i < line.Text.size(); ++i) width += advance(i, letter(i));
    x -= width * anchor;
    for (std::size_t i = 0; i < line.Text.size(); ++i) {
        const Engine::UI::TextLayout* glyph = letter(i);
        // Only the drawn place is rounded; x keeps its fraction, so errors don't add up.
        if (glyph) context.Draw.AddText(*glyph, std::round(x), std::round(y), color);
        x += advance(i, glyph);
    }
    return width;
}
