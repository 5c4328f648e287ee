/*
 * Lays out a message, draws a dark rounded ground behind it and returns that ground's rectangle.
 */
#include "Hud/StatusLine.h"

#include "Hud/PaletteColour.h"

#include "UI/PaintContext.h"
#include "UI/TextCache.h"
#include "UI/TextLayout.h"

#include <algorithm>
#include <cmath>

Engine::UI::Rect DrawStatusLine(std::string_view text, const DirectX::XMFLOAT2& top, float width,
                                Engine::UI::PaintContext& context, Engine::UI::TextCache& texts) {
    // An empty rectangle: nothing was drawn.
    if (text.empty()) return {};
    const float s = context.Scale, margin = 14 * s;
    // The limit leaves out both margins and is in layout units: 600 pixels at scale 1.5 give (600
    // - 42) / 1.5 = 372.
    const Engine::UI::TextLayout& line =
        texts.GetInFamily(context, text, "Bahnschrift", 600, 22, std::max(1.0f, std::floor((width - 2 * margin) / s)),
                          Engine::UI::TextAlign::Centre);
    const float left = std::round(top.x - line.Width / 2), y = std::round(top.y);
    const Engine::UI::Rect ground{left - margin, y - 6 * s, line.Width + 2 * margin, line.Height + 12 * s};
    context.Draw.FillRect(ground, {0, 0, 0, 0.45f}, 6 * s);
    context.Draw.AddText(line, left, y, PaletteColour(context, "warn"));
    return ground;
}
