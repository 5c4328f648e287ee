/*
 * Lays out the HUD's panels in its own units, measured from the view's edges, and turns them into
 * whole pixels with one common scale. IsCovered tests marks and texts against such places.
 */
#include "Hud/HudLayout.h"

#include <algorithm>
#include <cmath>

HudLayout ComputeHudLayout(float width, float height, float maxScale) {
    constexpr float kDesignWidth = 1700, kMargin = 24, kGap = 16;
    constexpr float kDollWidth = 300, kDollHeight = 270, kWeaponsWidth = 380;
    // A view 1275 pixels wide with a limit of 1 gets a scale of 0.75, and is again 1700 units
    // wide. The lower limit keeps the divisions below from meeting zero.
    const float scale = std::max(0.01f, std::min(maxScale, width / kDesignWidth));
    const float w = width / scale, h = height / scale;
    const auto place = [&](float x, float y, float panelWidth, float panelHeight) {
        return Engine::UI::Rect{std::round(x * scale), std::round(y * scale), std::round(panelWidth * scale),
                                std::round(panelHeight * scale)};
    };

    // From the left edge to the right one, along the bottom.
    const float top = h - kMargin - kDollHeight, right = w - kMargin - kDollWidth;
    // The menu is centred in the gap between throttle and weapons. At 1700 units that runs from
    // 540 to 964, so the full 420 fit with 2 to spare on each side.
    const float leftEnd = 540, gapEnd = right - 2 * kGap - kWeaponsWidth;
    const float routingWidth = std::min(gapEnd - leftEnd, 420.0f);
    HudLayout layout;
    layout.Power = place(kMargin, top - kGap - 112, kDollWidth, 112);
    layout.Status = place(kMargin, top, kDollWidth, kDollHeight);
    layout.Coolant = place(340, top, 84, kDollHeight);
    layout.Throttle = place(440, top, 84, kDollHeight);
    layout.Legs = place((w - 84) / 2, h - kMargin - 84, 84, 84);
    layout.Routing = place((gapEnd + leftEnd - routingWidth) / 2, h - kMargin - 220, routingWidth, 220);
    layout.Weapons = place(right - kGap - kWeaponsWidth, h - kMargin - 232, kWeaponsWidth, 232);
    layout.Target = place(right, top, kDollWidth, kDollHeight);
    layout.Side = place(2 * w / 3, 0.16f * h, w / 3, top - kGap - 0.16f * h);
    layout.Centre = place(w / 2 - 220, h / 2 - 220, 440, 440);
    layout.Scale = scale;
    return layout;
}

// Edges that merely touch don't count, and without panels nothing is covered.
bool IsCovered(const Engine::UI::Rect& mark, std::span<const Engine::UI::Rect> panels) {
    return std::ranges::any_of(panels, [&](const Engine::UI::Rect& panel) {
        return mark.X < panel.Right() && panel.X < mark.Right() && mark.Y < panel.Bottom() && panel.Y < mark.Bottom();
    });
}
