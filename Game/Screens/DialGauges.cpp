/*
 * Draws the round gauges for speed and heat. Both build on Dial, which turns a share of the scale,
 * 0..1, into an angle and measures its parts in shares of its radius, so that a gauge grows and
 * shrinks with its canvas. They paint from back to front: disc, scale, needle, then figures and
 * words. Both take readouts.Mech for granted once they show values, while a missing heat readout
 * leaves a bare scale.
 */
#include "Screens/ScreenPanels.h"

#include "Controls/KyrellControlModel.h"
#include "Hud/HudStyle.h"
#include "Mech/MechHeat.h"
#include "Mech/MechState.h"
#include "World/GroundSurfaces.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

using Engine::Color;
using Engine::UI::Rect;

namespace {

constexpr float kMostHeat = 120; // on the scale

/// A round dial. Its scale runs from the lower left over the top to the lower right.
struct Dial {
    // Making a dial already paints its disc, so it has to come before everything else on the
    // gauge. A canvas of 200 by 150 gives a radius of 70.5 and a text size of about 18.3.
    Dial(ScreenDrawer& draw, const Rect& canvas)
        : Draw(draw),
          X(canvas.CentreX()),
          Y(canvas.CentreY()),
          Radius(0.47f * std::min(canvas.Width, canvas.Height)),
          TextSize(std::clamp(0.26f * Radius, 10.0f, 20.0f)) {
        Draw.List().FillCircle(X, Y, Radius, kPanelBackground);
    }

    // Y grows downwards, so 135 degrees is the lower left, a share of 0.5 gives 270 degrees, the
    // top, and a share of 1 gives 405, the lower right.
    static float AngleOf(float share) { return (135 + 270 * share) * kRadiansPerDegree; }
    // A negative radius lands on the far side of the middle, which gives the needle its short
    // tail.
    float XAt(float angle, float radius) const { return X + radius * Radius * std::cos(angle); }
    float YAt(float angle, float radius) const { return Y + radius * Radius * std::sin(angle); }

    void Arc(float from, float to, float radius, float width, const Color& color, int segments) const {
        Draw.List().AddArc(X, Y, radius * Radius, AngleOf(from), AngleOf(to), width, color, segments);
    }
    void Tick(float share, float inner) const {
        const float angle = AngleOf(share);
        Draw.List().AddLine(XAt(angle, 0.86f), YAt(angle, 0.86f), XAt(angle, inner), YAt(angle, inner), 1, kScaleColor);
    }
    void Label(float share, float radius, std::string_view text) const {
        const float angle = AngleOf(share);
        Draw.DrawText(text, XAt(angle, radius), YAt(angle, radius) - 0.55f * TextSize, 0.75f * TextSize, kScaleColor,
                      ScreenDrawer::Centre);
    }
    void Needle(float share, const Color& color) const {
        // Clamped, so that a value beyond the scale rests at its end instead of running into the
        // gap at the bottom.
        const float angle = AngleOf(std::clamp(share, 0.0f, 1.0f));
        Draw.List().AddLine(XAt(angle, -0.12f), YAt(angle, -0.12f), XAt(angle, 0.82f), YAt(angle, 0.82f), 2, color);
        Draw.List().FillCircle(X, Y, 3, color);
    }
    /// Below the middle, by a share of the radius and of the text's size.
    void Line(std::string_view text, float down, float lines, float size, const Color& color, bool bold = false) const {
        Draw.DrawText(text, X, Y + down * Radius + lines * TextSize, size * TextSize, color, ScreenDrawer::Centre,
                      bold);
    }

    ScreenDrawer& Draw;
    float X, Y, Radius, TextSize;
};

struct HeatWord {
    std::string Text = "HEAT";
    bool Alarm = false;
};

/// What matters most about the heat now.
HeatWord MakeHeatWord(const MechHeat& heat, const MechState& mech, const KyrellControlModel* kyrell) {
    // The first check that holds wins, so a mech that boosts in the air shows its boost and not
    // its altitude. The first three are alarms, which DrawHeatGauge lets blink.
    if (std::string startup = StartupShortText(heat); !startup.empty()) return {std::move(startup), true};
    if (heat.Override) return {"OVERRIDE", true};
    if (kyrell && kyrell->Moves().Thrusters.Sputtering) return {"SPUTTER", true};
    if (kyrell && (kyrell->Action() == KyrellAction::Boost || kyrell->Moves().Flight.Thrusting))
        return {fmt::format("BOOST +{:.0f}/s", kyrell->BurnHeatRate())};
    if (mech.Airborne) return {fmt::format("ALT {:.0f} m", mech.Position.y - mech.GroundHeight)};
    if (kyrell && kyrell->Moves().InLandingRecovery())
        return {fmt::format("LAND {:.0f} m/s", kyrell->Moves().LandingSpeed)};
    return {};
}

} // namespace

void DrawSpeedGauge(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const MechState& mech = *readouts.Mech;
    const Dial dial(draw, canvas);
    // The lower limit of 1 keeps the divisions by top sound for a mech without a top speed. Speed
    // goes from metres per second to km/h, 20 becoming 72, and loses its sign: reverse is told by
    // the unit's line.
    const float top = std::max(1.0f, mech.Class.TopSpeedKmh), speed = std::abs(mech.Speed) * 3.6f;
    dial.Arc(0, 1, 0.86f, 1.5f, kScaleColor, 48);
    // Doubled until at most 20 steps fit: a top speed of 250 is 25 steps of 10, so it gets steps
    // of 20. Every second mark is long and has a number.
    float step = 10;
    while (top / step > 20) step *= 2;
    // The extra half keeps the last mark when the top speed falls just short of it: 79.6 still
    // gets its 80.
    for (int i = 0; static_cast<float>(i) * step <= top + 0.5f; ++i) {
        const float v = static_cast<float>(i) * step;
        const bool major = i % 2 == 0;
        dial.Tick(v / top, major ? 0.76f : 0.80f);
        if (major) dial.Label(v / top, 0.62f, fmt::format("{:.0f}", v));
    }
    // Dots outside the scale for a third, two thirds and full throttle. A throttle of 0.35 is
    // within 0.02 of a third and lights the first; in reverse none is lit.
    for (const float detent : {1 / 3.0f, 2 / 3.0f, 1.0f}) {
        const float angle = Dial::AngleOf(detent);
        const bool set = std::abs(mech.Throttle - detent) <= 0.02f;
        draw.List().FillCircle(dial.XAt(angle, 0.95f), dial.YAt(angle, 0.95f), set ? 3 : 2,
                               set ? draw.Named("accent") : draw.Named("warn", 0.6f));
    }
    dial.Needle(speed / top, draw.Named("accent"));

    dial.Line(fmt::format("{:.0f}", speed), 0.12f, 0, 1.2f, draw.Named("text"), true);
    dial.Line(mech.Speed < -0.1f ? "km/h  REV" : "km/h", 0.12f, 1.25f, 0.7f, draw.Named("textDim"));
    const std::string_view detent = ThrottleDetentName(mech);
    // Clear of the unit above, which can't shrink with a small dial.
    const bool tight = 0.5f * dial.Radius < 2.15f * dial.TextSize;
    dial.Line(detent.empty() ? fmt::format("THR {:+.0f}%", mech.Throttle * 100) : fmt::format("THR {}", detent),
              tight ? 0.12f : 0.62f, tight ? 2.15f : 0, 0.7f, draw.Named(mech.Throttle < 0 ? "warn" : "good"));
    // Steady on special ground, blinking while the mech stumbles on it. Surface 0 gets no line.
    if (mech.Ground.Surface != 0 && (mech.StumbleTimer <= 0 || BlinksOn(readouts.Clock, 0.3f, 0.18f)))
        dial.Line(fmt::format("GROUND: {}", SurfaceAt(mech.Ground.Surface).Label), -0.42f, 0, 0.62f,
                  draw.Named("warn"));
}

void DrawHeatGauge(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const Dial dial(draw, canvas);
    const float band = std::max(3.0f, 0.08f * dial.Radius);
    // The zones meet at 60 and 80 of 120, which are shares of 0.5 and 0.667. The first is a thin
    // line and the other two are bands.
    dial.Arc(0, 60 / kMostHeat, 0.86f, 1.5f, kScaleColor, 32);
    dial.Arc(60 / kMostHeat, 80 / kMostHeat, 0.86f, band, draw.Named("warn", 0.9f), 12);
    dial.Arc(80 / kMostHeat, 1, 0.86f, band, draw.Named("danger", 0.9f), 24);
    for (int mark = 0; mark <= 120; mark += 20) {
        dial.Tick(static_cast<float>(mark) / kMostHeat, 0.74f);
        dial.Label(static_cast<float>(mark) / kMostHeat, 0.6f, fmt::format("{}", mark));
    }
    if (!readouts.Heat) return dial.Line("HEAT", 0.2f, 0, 1, draw.Named("textDim"));

    const MechHeat& heat = *readouts.Heat;
    const bool alarming = !heat.IsRunning() || (heat.Heat >= 80 && heat.Heat < 100);
    const bool warm = heat.Heat >= 60 && heat.Heat < 80;
    // Firing kicks the needle for a moment: at a heat of 50 a flash of 1 shows 58. The number
    // below keeps to the real heat.
    dial.Needle((heat.Heat + 8 * heat.FireFlash) / kMostHeat, draw.Named(alarming ? "danger"
                                                                         : warm   ? "warn"
                                                                                  : "accent"));
    dial.Line(fmt::format("{:.0f}", heat.Heat), 0.12f, 0, 1.2f, draw.Named("text"), true);

    const KyrellControlModel* kyrell = readouts.Kyrell;
    if (kyrell && kyrell->IsModern() && kyrell->Moves().Thrusters.BurnMemory > 0) {
        // The inner arc is full at a burn memory of 2 and turns from warning to danger above 1.2.
        const float share = std::clamp(kyrell->Moves().Thrusters.BurnMemory / 2, 0.0f, 1.0f);
        dial.Arc(0, share, 0.5f, std::max(2.0f, 0.06f * dial.Radius),
                 draw.Named(share > 0.6f ? "danger" : "warn", 0.9f), 24);
    }
    const HeatWord word = MakeHeatWord(heat, *readouts.Mech, kyrell);
    if (!word.Alarm || BlinksOn(readouts.Clock, 0.5f, 0.3f))
        // Above the middle: below it, the pilot's hand is in the way.
        dial.Line(word.Text, -0.34f, 0, 0.7f, draw.Named(word.Alarm ? "danger" : "textDim"));

    // The larger of the two counts, so that charges beyond the class's usual number still get
    // their dots. Full ones stand on the left, spent ones follow as rings.
    const int charges = std::max(heat.Class.CoolantCharges, heat.CoolantCharges);
    const float radius = std::max(2.0f, 0.05f * dial.Radius), y = dial.Y + 0.72f * dial.Radius;
    for (int i = 0; i < charges; ++i) {
        // Centres the row: three charges stand at -1, 0 and 1 steps from the middle, four at -1.5
        // to 1.5.
        const float x = dial.X + (static_cast<float>(i) - static_cast<float>(charges - 1) / 2) * 2.8f * radius;
        if (i < heat.CoolantCharges)
            draw.List().FillCircle(x, y, radius, draw.Named("friendly"));
        else
            draw.List().StrokeCircle(x, y, 0.9f * radius, 1, draw.Named("textDim", 0.7f));
    }
}
