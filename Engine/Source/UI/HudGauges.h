#pragma once

#include "UI/TextCache.h"

#include <algorithm>
#include <span>

namespace Engine::UI {

struct ThrottleState {
    float Throttle = 0; ///< From -1, full reverse, to 1.
    float Speed = 0;    ///< km/h
    std::span<const float> Detents;
};

/// The instruments of a mech's HUD, each drawn into a rectangle of the view.
class HudGauges {
public:
    void DrawThrottle(PaintContext& context, const Rect& rect, const ThrottleState& state);
    /// 1 is full; the gauge goes on to 1.2 and pulses from 1.
    void DrawHeat(PaintContext& context, const Rect& rect, float heat);
    /// How far one heading is turned from another, both in radians.
    void DrawHeadingDial(PaintContext& context, const Rect& rect, float reference, float shown);

    /// A text in a font of the theme, kept from frame to frame. It stays readable on small views.
    const TextLayout& HudText(PaintContext& context, std::string_view text, std::string_view font) {
        const float smallest = std::min(9 / context.Scale, 16.0f); // 9 pixels, while the gauge has the room
        return m_Texts.Get(context, text, font, std::max(context.Theme.FontSize(font), smallest));
    }

private:
    TextCache m_Texts;
    float m_Time = 0; ///< For the pulse.
};

/// A filled triangle around a centre. Angle 0 points up, growing clockwise.
void DrawPointer(DrawList& list, float x, float y, float angle, float length, float width, const Color& color);

} // namespace Engine::UI
