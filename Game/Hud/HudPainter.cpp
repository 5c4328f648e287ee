/*
 * Draws the HUD's basic shapes: panels, texts and bars. Sizes come in units, and letters are
 * raised to the smallest readable size.
 */
#include "Hud/HudLayout.h"
#include "Hud/HudPanels.h"

#include <algorithm>

void HudPainter::Panel(const Rect& rect) const {
    List().FillRect(rect, Named("hudPanel"), 6 * Scale());
}

float HudPainter::Text(std::string_view text, float x, float y, const Engine::Color& color, Anchor anchor,
                       std::string_view font, float size) const {
    const float units = size > 0 ? size : m_Context.Theme.FontSize(font);
    // The limit is in pixels, so it is divided by the scale to get units: at 0.75 it is 9 pixels,
    // or 12 units.
    const Engine::UI::TextLayout& layout =
        m_Texts.Get(m_Context, text, font, std::max(units, SmallestLetter(Scale()) / Scale()));
    const float shift = anchor == Left ? 0 : anchor == Centre ? layout.Width / 2 : layout.Width;
    List().AddText(layout, x - shift, y, color);
    return layout.Width;
}

float HudPainter::Measure(std::string_view text) const {
    // Must follow the same rule as Text, or measured and drawn widths would differ.
    const float units = std::max(m_Context.Theme.FontSize("hudSmall"), SmallestLetter(Scale()) / Scale());
    return m_Texts.Get(m_Context, text, "hudSmall", units).Width;
}

void HudPainter::Bar(const Rect& rect, float share, const Engine::Color& fill) const {
    const float radius = std::min(rect.Width, rect.Height) / 4;
    List().FillRect(rect, Named("track"), radius);
    const float width = rect.Width * std::clamp(share, 0.0f, 1.0f);
    // The radius shrinks with a narrow fill, so that its corners never need more than its width.
    if (width > 0) List().FillRect({rect.X, rect.Y, width, rect.Height}, fill, std::min(radius, width / 2));
}
