/*
 * Draws a mech's throttle, heat and heading with the theme's colours and the context's scale. The
 * throttle and heat gauges lay out their label and value first, because a Bar takes the height
 * that these two leave over, then draw fill and marks on top of its track. Each maps its value to
 * a height through a local function that fill and marks share, so that they line up. Positions
 * grow downwards, so more is a smaller y.
 */
#include "UI/HudGauges.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>

namespace Engine::UI {

namespace {

constexpr float kPi = std::numbers::pi_v<float>;

/// An upright bar between a label above and a value below it.
struct Bar {
    PaintContext& Target;
    float Scale, Left, Width, Top, Length;

    // Draws the track at once, so it has to be made before fills and marks. In a rectangle 200
    // high at scale 1, with texts 12 and 20 high, the track is 156 long and keeps 6 free towards
    // each text.
    Bar(PaintContext& context, const Rect& rect, const TextLayout& label, const TextLayout& value)
        : Target(context), Scale(context.Scale), Width(std::min(26 * Scale, rect.Width * 0.4f)) {
        Left = std::round(rect.CentreX() - Width / 2);
        Top = rect.Y + label.Height + 6 * Scale;
        Length = rect.Height - label.Height - value.Height - 12 * Scale;
        Fill(Top, Bottom(), context.Theme.ColorOrWhite("track").WithAlpha(0.9f));
    }

    float Bottom() const { return Top + Length; }
    void Fill(float from, float to, const Color& color) const {
        Target.Draw.FillRect({Left, std::min(from, to), Width, std::abs(to - from)}, color, 3 * Scale);
    }
    void Mark(float y, const Color& color) const {
        Target.Draw.AddLine(Left - 6 * Scale, y, Left + Width + 6 * Scale, y, std::max(1.5f * Scale, 1.0f), color);
    }
};

void DrawTexts(PaintContext& context, const Rect& rect, const TextLayout& label, const TextLayout& value,
               const Color* valueColor) {
    const Color labelColor = context.Theme.ColorOrWhite("good");
    context.Draw.AddText(label, rect.CentreX() - label.Width / 2, rect.Y, labelColor);
    context.Draw.AddText(value, rect.CentreX() - value.Width / 2, rect.Bottom() - value.Height, 1, valueColor);
}

} // namespace

void DrawPointer(DrawList& list, float x, float y, float angle, float length, float width, const Color& color) {
    // The centre lies 0.6 of the length behind the tip: at angle 0, length 10 and width 4, the tip
    // is 6 above it and the base corners are 4 below and 2 to each side.
    const float sine = std::sin(angle), cosine = std::cos(angle);
    const float baseX = x - sine * length * 0.4f, baseY = y + cosine * length * 0.4f;
    const float sideX = cosine * width * 0.5f, sideY = sine * width * 0.5f;
    list.FillTriangle(x + sine * length * 0.6f, y - cosine * length * 0.6f, baseX + sideX, baseY + sideY, baseX - sideX,
                      baseY - sideY, color);
}

void HudGauges::DrawThrottle(PaintContext& context, const Rect& rect, const ThrottleState& state) {
    const std::string speed = fmt::format("{:.0f}", state.Speed);
    const TextLayout& label = HudText(context, context.Texts.Get("mech.throttle"), "hudSmall");
    const TextLayout& value = HudText(context, context.Texts.GetFormatted("mech.speed", {&speed, 1}), "hud");
    DrawTexts(context, rect, label, value, nullptr);

    // Forward gets the larger part of the track.
    const Bar bar(context, rect, label, value);
    const float zero = bar.Top + bar.Length * 0.7f;
    const auto place = [&](float throttle) {
        // Both parts have their own scale: on a track of 100 from 0, zero lies at 70, throttle 0.5
        // at 35 and -0.5 at 85.
        return zero - (throttle >= 0 ? zero - bar.Top : bar.Bottom() - zero) * throttle;
    };
    const float end = place(std::clamp(state.Throttle, -1.0f, 1.0f));
    bar.Fill(zero, end, context.Theme.ColorOrWhite(state.Throttle >= 0 ? "good" : "warn").WithAlpha(0.85f));
    for (const float detent : state.Detents)
        bar.Mark(place(detent), context.Theme.ColorOrWhite(detent == 0 ? "text" : "textDim").WithAlpha(0.8f));
    DrawPointer(context.Draw, bar.Left + bar.Width + 12 * bar.Scale, end, -kPi / 2, 14 * bar.Scale, 12 * bar.Scale,
                context.Theme.ColorOrWhite("text"));
}

void HudGauges::DrawHeat(PaintContext& context, const Rect& rect, float heat) {
    constexpr float kRange = 1.2f;
    // Wrapping at pi is seamless, since sin(6t) repeats after pi/3, and keeps the time small
    // enough to stay precise. Each call moves it on, so a second one in the same frame would speed
    // the pulse up.
    m_Time = std::fmod(m_Time + context.FrameTime, kPi);
    const TextLayout& label = HudText(context, context.Texts.Get("mech.heat"), "hudSmall");
    const TextLayout& value = HudText(context, fmt::format("{:.0f}%", heat * 100), "hud");
    const Color color = context.Theme.ColorOrWhite(heat >= 0.8f ? "danger" : heat >= 0.6f ? "warn" : "good");
    DrawTexts(context, rect, label, value, &color);

    const Bar bar(context, rect, label, value);
    // Level 0.6 lies halfway up and 1.0 at five sixths. Heat above 1.2 leaves the bar full, while
    // the text still shows it.
    const auto place = [&](float level) { return bar.Bottom() - bar.Length * std::clamp(level / kRange, 0.0f, 1.0f); };
    const float alpha = heat < 1 ? 0.9f : std::abs(std::sin(6 * m_Time)) * 0.45f + 0.55f;
    bar.Fill(place(heat), bar.Bottom(), color.WithAlpha(alpha));
    constexpr std::pair<float, const char*> kMarks[] = {{0.6f, "warn"}, {0.8f, "danger"}, {1.0f, "text"}};
    for (const auto& [level, name] : kMarks) bar.Mark(place(level), context.Theme.ColorOrWhite(name).WithAlpha(0.9f));
}

void HudGauges::DrawHeadingDial(PaintContext& context, const Rect& rect, float reference, float shown) {
    const float size = std::min(rect.Width, rect.Height);
    context.Draw.StrokeCircle(rect.CentreX(), rect.CentreY(), 0.42f * size, std::max(1.5f * context.Scale, 1.0f),
                              context.Theme.ColorOrWhite("textDim").WithAlpha(0.5f));
    // Brings the difference into -pi to pi: from 6.2 to 0.1 is a turn of about 0.18 to the right,
    // not 6.1 to the left.
    const float angle = std::remainder(shown - reference, 2 * kPi);
    DrawPointer(context.Draw, rect.CentreX(), rect.CentreY(), angle, 0.62f * size, 0.42f * size,
                context.Theme.ColorOrWhite("text").WithAlpha(0.9f));
}

} // namespace Engine::UI
