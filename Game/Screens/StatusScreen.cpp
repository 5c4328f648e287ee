/*
 * Draws the mech's status display: title and last hit on top, the armour diagram on the left, heat
 * and power on the right. The right half is laid out downwards, each part handing on the y where
 * the next begins, so without heat the power block moves up to the top. Health, heat and power may
 * each be missing and are then left out, but the mech itself is needed. DrawArmourDiagram stands
 * on its own and can fill a rectangle on other screens too.
 */
#include "Screens/ScreenPanels.h"

#include "Hud/ConditionMarks.h"
#include "Hud/FacingWords.h"
#include "Mech/MechPower.h"
#include "Mech/MechState.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <numeric>

using Engine::Color;
using Engine::UI::Rect;

namespace {

// Indexed with the same source number as MechHeat::Recent and kHeatSourceColors, so the order must
// match theirs. A name too few would still compile and leave a null pointer at the end.
constexpr std::array<const char*, HeatSource::Count> kSourceNames{"WPN", "BST", "HOP", "HIT", "ENV"};
// In the order of the rows in MechPower's Split and Requested.
constexpr std::array<const char*, 3> kPowerNames{"WPN", "LEG", "SYS"};
constexpr float kTrackAlpha = 0.8f; ///< Of the heat's bars.

/// The right half of the screen, from top to bottom.
struct StatusColumn {
    ScreenDrawer& Draw;
    float X, End; ///< Left and right edge.
    float Unit, TextSize;

    float Width() const { return End - X; }
    /// Each gives where the next part begins.
    float DrawHeat(const MechHeat& heat, float y) const;
    float DrawHeatSources(const MechHeat& heat, float y) const;
    void DrawPower(const MechPower& power, float y, bool menuOpen, int menuRow) const;
};

float StatusColumn::DrawHeat(const MechHeat& heat, float y) const {
    Engine::UI::DrawList& list = Draw.List();
    Draw.DrawText(fmt::format("HEAT {:.0f}", heat.Heat), X, y, TextSize, Draw.Named(ColorOfHeat(heat.Heat)));

    const Rect bar{X, y + TextSize + 2, Width(), std::max(6.0f, 8 * Unit)};
    // The bar is full at 120, so a heat of 90 fills three quarters and anything above 120 looks
    // the same. The marks below divide by 1.2 for that reason: 60, 80 and 100 stand at a half, two
    // thirds and five sixths.
    Draw.Bar(bar, heat.Heat / 120, Draw.Named(ColorOfHeat(heat.Heat, "good")), kTrackAlpha);
    for (const float mark : {0.6f, 0.8f, 1.0f})
        list.FillRect({X + bar.Width * mark / 1.2f - 0.5f, bar.Y - 2, 1, bar.Height + 4}, Draw.Named("text", 0.7f));

    // The middle line of the row of charges. The larger of circle and half letter height counts,
    // so that neither runs into the bar.
    const float radius = std::max(3.0f, 4 * Unit),
                charges = bar.Bottom() + std::max(radius, 0.55f * TextSize) + 4 * Unit;
    // The larger number, so that charges beyond the class's own are drawn too. Two left of three
    // give two discs and a ring; four with a class of three give four discs.
    const int count = std::max(heat.Class.CoolantCharges, heat.CoolantCharges);
    for (int i = 0; i < count; ++i) {
        const float x = X + radius + 2.6f * radius * static_cast<float>(i);
        if (i < heat.CoolantCharges)
            list.FillCircle(x, charges, radius, Draw.Named("friendly"));
        else
            list.StrokeCircle(x, charges, 0.9f * radius, 1, Draw.Named("textDim", 0.7f));
    }
    const std::string startup = StartupShortText(heat);
    const bool alarm = !startup.empty() || heat.Override;
    // Text from the startup comes before the override, and only with neither is the row labelled
    // as coolant. The view points into the local string, which outlives the call.
    Draw.DrawText(!startup.empty() ? std::string_view(startup)
                  : heat.Override  ? "OVERRIDE"
                                   : "COOLANT",
                  X + 2.6f * radius * static_cast<float>(count) + 4 * Unit, charges - 0.55f * TextSize,
                  std::max(9.0f, TextSize - 2), Draw.Named(alarm ? "danger" : "textDim"));
    return DrawHeatSources(heat, charges + radius + 6 * Unit);
}

/// What made the heat of the last five seconds.
float StatusColumn::DrawHeatSources(const MechHeat& heat, float y) const {
    const float size = std::max(9.0f, TextSize - 3);
    float x = X + Draw.DrawText("LAST 5 s", X, y, size, Draw.Named("textDim")) + 6 * Unit;
    const Rect bar{X, y + size + 2, Width(), std::max(4.0f, 5 * Unit)};
    // A share of 0 draws the track alone, so the fill colour doesn't matter. The sources are laid
    // over it below.
    Draw.Bar(bar, 0, {}, kTrackAlpha);
    float filled = 0;
    bool roomForText = true;
    for (std::size_t source = 0; source < heat.Recent.size(); ++source) {
        const float sum = std::accumulate(heat.Recent[source].begin(), heat.Recent[source].end(), 0.0f);
        const Color color = Draw.Named(kHeatSourceColors[source]);
        // Once a label would begin too near the right edge, the later ones are dropped as well,
        // since x only grows. The bar still gets their parts.
        roomForText = roomForText && x <= End - 2 * size;
        // Below 0.5 the number would round down to 0.
        if (sum >= 0.5f && roomForText)
            x += Draw.DrawText(fmt::format("{} {:.0f}", kSourceNames[source], sum), x, y, size, color) + 6 * Unit;
        // A sum of 100 fills the bar, and the last part is cut to what is left: on a bar of 120,
        // sums of 50 and 80 take 60 and 60, not 96.
        const float length = std::min(sum / 100 * bar.Width, bar.Width - filled);
        if (length > 0.5f) Draw.List().FillRect({X + filled, bar.Y, length, bar.Height}, color);
        // Counts parts too thin to draw as well, so the ones after them keep their place.
        filled += std::max(0.0f, length);
    }
    return bar.Bottom() + 6 * Unit;
}

void StatusColumn::DrawPower(const MechPower& power, float y, bool menuOpen, int menuRow) const {
    Engine::UI::DrawList& list = Draw.List();
    const float small = std::max(9.0f, TextSize - 2);
    Draw.DrawText("POWER", X, y, TextSize, Draw.Named(menuOpen ? "accent" : "good"));
    // While a change is pending, the right edge shows either that it waits for a shutdown or the
    // seconds on its timer.
    if (power.PendingChange())
        Draw.DrawText(power.Locked ? "WAIT: SHUT DOWN" : fmt::format("{:.1f} s", power.ChangeTimer), End, y, small,
                      Draw.Named("warn"), ScreenDrawer::Right);

    const float left = std::max(30 * Unit, 2.6f * small); // on a small screen letters don't shrink along
    // Four pips with gaps share what the labels leave. With a unit of 1, a column 124 wide and
    // small letters of 11, left is 30 and each pip 20 wide.
    const float width = std::max(4.0f, (Width() - left - 2 * Unit) / 4 - 3 * Unit),
                height = std::max(4.0f, 0.55f * TextSize);
    for (std::size_t row = 0; row < kPowerNames.size(); ++row) {
        const float top = y + TextSize + 2 * Unit + static_cast<float>(row) * (TextSize + 3 * Unit);
        // The menu counts these rows from 1, so row 0 marks none of them.
        const bool selected = menuOpen && menuRow == static_cast<int>(row) + 1;
        Draw.DrawText(kPowerNames[row], X, top, small, Draw.Named(selected ? "accent" : "textDim"));
        for (int pip = 0; pip < 4; ++pip) {
            const Rect rect{X + left + static_cast<float>(pip) * (width + 3 * Unit), top + (TextSize - height) / 2,
                            width, height};
            const bool has = pip < power.Split[row], wanted = pip < power.Requested[row];
            list.FillRect(rect, has ? Draw.Named("friendly") : Draw.Named("track", 0.9f), 1.5f);
            // Marks the pips that the pending change will switch. From 2 to 3 the empty third gets
            // an outline; from 2 to 1 the filled second does.
            if (has != wanted) list.StrokeRect(rect, Draw.Named("warn"), 1.5f, 1.5f);
        }
        if (selected) list.StrokeRect({X - 2, top - 1, Width() + 2, TextSize + 2}, Draw.Named("accent"), 1, 2);
    }
}

// ---- The diagram ----

void DrawSection(ScreenDrawer& draw, const Rect& box, const MechHealth& health, std::size_t section, float gap,
                 float border) {
    Engine::UI::DrawList& list = draw.List();
    // A section without structure is only a crossed-out box. Leaving here means that armour still
    // in the arrays is not shown for it.
    if (health.Structure[section] <= 0) {
        list.FillRect(box, draw.Named("textMuted", 0.25f), 2);
        list.StrokeRect(box, draw.Named("textMuted", 0.7f), 1, 2);
        const Color cross = draw.Named("textMuted", 0.8f);
        const float left = box.X + border, top = box.Y + border, right = box.Right() - border,
                    bottom = box.Bottom() - border;
        list.AddLine(left, top, right, bottom, 1, cross);
        list.AddLine(right, top, left, bottom, 1, cross);
        return;
    }
    const auto armour = [&](std::size_t facing) {
        return ShareOf(health.Armour[section][facing], health.MaxArmour[section][facing]);
    };
    const float front = armour(MechFacing::Front);
    list.FillRect(box, draw.Named("track", 0.6f), 2);
    // The frame's colour tells the share of front armour; with none left it stays visible but
    // fainter.
    list.StrokeRect(box, draw.Named(ColorOfShare(front), front > 0 ? 0.95f : 0.5f), border, 2);

    const float inset = border + gap;
    // On a tiny box the inset can exceed half the size, so the core is held at zero and not turned
    // inside out.
    const Rect core{box.X + inset, box.Y + inset, std::max(0.0f, box.Width - 2 * inset),
                    std::max(0.0f, box.Height - 2 * inset)};
    // Fills from the bottom up and colours by the same share: a quarter of a core 40 high is its
    // lowest 10 pixels.
    const auto rise = [&](float x, float width, float share, float alpha) {
        list.FillRect({x, core.Bottom() - share * core.Height, width, share * core.Height},
                      draw.Named(ColorOfShare(share), alpha));
    };
    list.FillRect(core, draw.Named("dim", 0.6f));
    rise(core.X, core.Width, ShareOf(health.Structure[section], health.MaxStructure[section]), 0.85f);
    // In a core of 6 pixels or less the bars would hide the structure.
    if (!(core.Width > 6)) return;
    const float bar = std::max(1.0f, 0.15f * core.Width);
    // Drawn after the structure because both bars lie on top of its edges; a core 20 wide gets
    // bars of 3.
    rise(core.X, bar, armour(MechFacing::Side), 0.9f);
    rise(core.Right() - bar, bar, armour(MechFacing::Rear), 0.9f);
}

} // namespace

void DrawArmourDiagram(ScreenDrawer& draw, const Rect& rect, const MechHealth& health, bool dimmed) {
    const SectionGrid grid(rect);
    const float gap = std::max(1.0f, 0.08f * grid.Cell), border = std::max(2.0f, 0.2f * grid.Cell);
    // Dims the whole diagram at once. The pop below has to match it, or what is drawn later would
    // be dimmed too.
    draw.List().PushOpacity(dimmed ? 0.6f : 1.0f);
    // The section's number picks both the place in the grid and the entry in the health arrays, so
    // the two must keep one order.
    for (std::size_t section = 0; section < SectionGrid::kFront.size(); ++section)
        DrawSection(draw, grid.Box(SectionGrid::kFront[section], gap), health, section, gap, border);
    draw.List().PopOpacity();
}

void DrawStatusScreen(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const auto [x, y, w, h] = canvas;
    const float u = std::min(h / 190, w / 260), f = std::clamp(13 * u, 11.0f, 18.0f), m = 6 * u;
    // Read without a check, unlike Health, Heat and Power.
    const MechState& mech = *readouts.Mech;
    draw.List().FillRect(canvas, kPanelBackground);
    // Destruction replaces the news of the last hit; with neither the text is empty, and DrawText
    // then draws nothing.
    const std::string title = fmt::format("STATUS  {}", mech.Class.Name),
                      news = mech.Destroyed           ? "DESTROYED"
                             : readouts.LastHitFacing ? fmt::format("HIT: {}", FacingWord(*readouts.LastHitFacing))
                                                      : "";
    // Both texts are measured again at each smaller size. The loop ends at 9 or just below, where
    // Text would not go smaller anyway, so very long texts can still meet.
    float size = f; // on a small screen the letters shrink for both to stand side by side
    while (size > 9 && draw.Text(title, size).Width + draw.Text(news, size).Width > w - 4 * m) --size;
    draw.DrawText(title, x + m, y + m / 2, size, draw.Named("good"));
    // The 0 only gives FacingColor something to look up when there was no hit; the text is empty
    // then.
    draw.DrawText(news, x + w - m, y + m / 2, size,
                  draw.Named(mech.Destroyed ? "danger" : FacingColor(readouts.LastHitFacing.value_or(0))),
                  ScreenDrawer::Right);

    if (readouts.Health) {
        // At 260 x 190 this is 113.6 x 152 at (6, 19), which leaves the right half from 130 on to
        // the column and a line below for the caption.
        const Rect diagram{x + m, y + f + m, 0.46f * w - m, h - 2 * f - 2 * m};
        DrawArmourDiagram(draw, diagram, *readouts.Health, mech.Destroyed);
        constexpr std::string_view kCaption = "ARMOR / STRUCTURE"; // wider than the diagram on a small screen
        const float small = std::max(9.0f, f - 3), half = draw.Text(kCaption, small).Width / 2;
        // Centred under the diagram, but a caption wider than it starts at its left edge and runs
        // out to the right.
        draw.DrawText(kCaption, std::max(diagram.X, diagram.CentreX() - half), diagram.Bottom() + 1, small,
                      draw.Named("textDim"));
    }
    const StatusColumn column{draw, x + w / 2, x + w - m, u, f};
    float next = y + f + m;
    if (readouts.Heat) next = column.DrawHeat(*readouts.Heat, next);
    if (readouts.Power) column.DrawPower(*readouts.Power, next, readouts.PowerMenuOpen, readouts.PowerMenuRow);
}
