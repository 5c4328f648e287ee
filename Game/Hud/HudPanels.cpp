/*
 * Draws the mech HUD's panels for armour, power, heat, startup and weapons from state it only
 * reads. A panel lays out its rows in HUD units times the painter's scale, asks the painter for
 * colours by name, and uses the widths that Text returns to place what follows on the line.
 * Nothing is kept between frames: what blinks or fills is worked out from the clock and timers
 * passed in. The callers give the rectangles, except for the startup panel, which finds its own
 * from the view's size and its number of lines.
 */
#include "Hud/HudPanels.h"

#include "Combat/WeaponSystem.h"
#include "Hud/ConditionMarks.h"
#include "Hud/FacingWords.h"
#include "Hud/HudLayout.h"
#include "Hud/HudStyle.h"
#include "Hud/WeaponReadout.h"
#include "Mech/MechHealth.h"
#include "Mech/MechPower.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

using Engine::Color;

namespace {

// ---- Armour --------------------------------------------------------------------------------------------------------

/// As SectionGrid::kFront, but from the side: one arm stands before the body.
constexpr std::array<Rect, 7> kSidePlaces{{{2, 0, 1, 0.9f},
                                           {1.9f, 1, 1.2f, 0.75f},
                                           {1, 1, 0.85f, 2.2f},
                                           {3.15f, 1, 0.85f, 2.2f},
                                           {1.9f, 1.8f, 0.55f, 1.8f},
                                           {2.55f, 1.8f, 0.55f, 1.8f},
                                           {1.5f, 3.7f, 2, 1.7f}}};

// Takes armour and structure as shares of their maximum. The frame's colour tells the armour, the
// height and colour of the core's fill tell the structure.
void DrawSection(const HudPainter& painter, const Rect& box, float armour, float structure) {
    Engine::UI::DrawList& list = painter.List();
    // The frame grows with the shorter side but stays visible on small boxes: 40 by 60 pixels
    // gives 5.6, a side of 8 would give 1.12 and gets 1.5.
    const float border = std::max(1.5f, 0.14f * std::min(box.Width, box.Height));
    list.FillRect(box, painter.Named("track", 0.6f), 1);
    const float inset = border + 1.5f;
    // A box 5 pixels wide has an inset of 3 on both sides, which would leave a width of -1. The
    // floor at 0 keeps the core from turning inside out.
    const Rect core{box.X + inset, box.Y + inset, std::max(0.0f, box.Width - 2 * inset),
                    std::max(0.0f, box.Height - 2 * inset)};
    list.FillRect(core, painter.Named("dim", 0.6f));
    // What still hits a lost section goes on inwards: its armour stops nothing.
    const bool isLost = structure <= 0;
    // The fill rises from the bottom: a share of 0.25 in a core 40 pixels high fills the lowest
    // 10. A lost section is filled whole in the muted colour, since a height of 0 would look like
    // a bare core.
    const float height = isLost ? core.Height : core.Height * structure;
    list.FillRect({core.X, core.Bottom() - height, core.Width, height},
                  painter.Named(isLost ? "textMuted" : ColorOfShare(structure), 0.55f));
    list.StrokeRect(
        box, armour > 0 && !isLost ? painter.Named(ColorOfShare(armour), 0.95f) : painter.Named("textMuted", 0.5f),
        border, 1);
}

void DrawFacing(const HudPainter& painter, const Rect& rect, const MechHealth& health, std::size_t facing) {
    const SectionGrid grid(rect);
    const auto& places = facing == MechFacing::Side ? kSidePlaces : SectionGrid::kFront;
    // The index of a place is also the section's index in the health arrays, so both tables of
    // places must list the sections in that same order.
    for (std::size_t section = 0; section < places.size(); ++section)
        DrawSection(painter, grid.Box(places[section], 0.5f),
                    ShareOf(health.Armour[section][facing], health.MaxArmour[section][facing]),
                    ShareOf(health.Structure[section], health.MaxStructure[section]));
}

} // namespace

void DrawDollPanel(const HudPainter& painter, const Rect& rect, std::string_view name, std::string_view note,
                   std::string_view noteColor, const MechHealth& health, std::optional<int> litFacing) {
    const float scale = painter.Scale(), margin = 12 * scale;
    painter.Panel(rect);
    // The name's width decides below whether the note still fits on its line.
    const float nameWidth = painter.Text(name, rect.X + margin, rect.Y + 8 * scale, painter.Named("text"));
    // Beside a long name there is no room for the note.
    const bool fits = nameWidth + painter.Measure(note) + margin <= rect.Width - 2 * margin;
    // A note that doesn't fit drops from 8 to 25 units below the top, under the name and still
    // above the dolls, which begin at 38.
    painter.Text(note, rect.Right() - margin, rect.Y + (fits ? 8 : 25) * scale, painter.Named(noteColor),
                 HudPainter::Right);

    // Of the 96 units taken off the height, 38 lie above the dolls and 58 below. The facing words
    // start 52 units above the panel's bottom and the legend 22, so a change to one of these
    // numbers moves the others' room.
    const float width = (rect.Width - 2 * margin) / 3, top = rect.Y + 38 * scale, height = rect.Height - 96 * scale;
    for (int facing = 0; facing < MechFacing::Count; ++facing) {
        const float x = rect.X + margin + static_cast<float>(facing) * width;
        DrawFacing(painter, {x + 2 * scale, top, width - 4 * scale, height}, health, static_cast<std::size_t>(facing));
        // An empty litFacing equals no facing, so without a recent hit all three words stay dim.
        painter.Text(FacingWord(facing), x + width / 2, top + height + 6 * scale,
                     painter.Named(litFacing == facing ? FacingColor(facing) : "textDim"), HudPainter::Centre,
                     "hudSmall", 14);
    }
    painter.Text("frame: armor   core: structure", rect.CentreX(), rect.Bottom() - 22 * scale,
                 painter.Named("textMuted"), HudPainter::Centre, "hudSmall", 13);
}

void DrawNoTargetPanel(const HudPainter& painter, const Rect& rect) {
    const float scale = painter.Scale(), x = rect.X + 12 * scale;
    painter.List().FillRect(rect, painter.Named("hudPanel", 0.5f), 6 * scale);
    painter.Text("NO TARGET", x, rect.Y + 10 * scale, painter.Named("textDim"));
    painter.Text("<key=TargetNext> lock the nearest in front", x, rect.Y + 36 * scale, painter.Named("textDim"));
    painter.Text("<key=TargetPrevious> back", x, rect.Y + 62 * scale, painter.Named("textDim"));
}

// ---- Power and heat ------------------------------------------------------------------------------------------------

void DrawPowerPanel(const HudPainter& painter, const Rect& rect, const MechPower& power) {
    const float scale = painter.Scale(), x = rect.X + 12 * scale, right = rect.Right() - 12 * scale;
    painter.Panel(rect);
    const float title = painter.Text("POWER", x, rect.Y + 8 * scale, painter.Named("good"));
    const PowerSplit& next = power.Requested;
    // The locked case has to come first: a locked change is pending too, and the next branch would
    // show a countdown in place of the reason for the wait.
    if (power.PendingChange() && power.Locked)
        painter.Text("waiting: shut down", x + title + 10 * scale, rect.Y + 8 * scale, painter.Named("danger"));
    else if (power.PendingChange())
        painter.Text(fmt::format("-> {} / {} / {} in {:.1f} s", next[0], next[1], next[2], power.ChangeTimer),
                     x + title + 10 * scale, rect.Y + 8 * scale, painter.Named("warn"));
    else
        painter.Text("<key=PowerMenu> route", x + title + 10 * scale, rect.Y + 8 * scale, painter.Named("textDim"));

    const PowerEffect effect = power.Factors();
    // A factor of 1, or a cooling of 0, changes nothing and leaves its text empty. A Damage of
    // 1.25 reads "dmg +25%", one of 0.75 "dmg -25%". The order is that of the rows below.
    std::array<std::string, 3> effects;
    if (effect.Damage != 1) effects[0] = fmt::format("dmg {:+.0f}%", 100 * (effect.Damage - 1));
    if (effect.Speed != 1) effects[1] = fmt::format("speed {:+.0f}%", 100 * (effect.Speed - 1));
    if (effect.Cooling != 0) effects[2] = fmt::format("cool {:+.0f}/s", effect.Cooling);

    constexpr const char* kRows[] = {"WPN", "LEG", "SYS"};
    for (std::size_t row = 0; row < 3; ++row) {
        const float y = rect.Y + (34 + 24 * static_cast<float>(row)) * scale;
        painter.Text(kRows[row], x, y, painter.Named("textDim"), HudPainter::Left, "hudSmall", 15);
        painter.Text(effects[row], right, y, painter.Named("text"), HudPainter::Right, "hudSmall", 14);
        for (int pip = 0; pip < 4; ++pip) {
            const Rect box{x + (46 + 30 * static_cast<float>(pip)) * scale, y + 4 * scale, 24 * scale, 11 * scale};
            // The fill shows the split in force, the frame where the requested one differs. Going
            // from 2 to 3 frames the empty third pip; going from 3 to 1 frames the filled second
            // and third.
            const bool has = pip < power.Split[row], wanted = pip < next[row];
            painter.List().FillRect(box, painter.Named(has ? "friendly" : "track"), 2 * scale);
            if (has != wanted) painter.List().StrokeRect(box, painter.Named("warn"), 2 * scale, 2 * scale);
        }
    }
}

// The gauge is placed from the top and the rest from the bottom. It ends 184 units down and the
// bar of sources starts 76 above the bottom, so a rectangle under 260 units high lets them
// overlap.
void DrawCoolantPanel(const HudPainter& painter, const Rect& rect, const MechHeat& heat,
                      Engine::UI::HudGauges& gauges) {
    const float scale = painter.Scale(), margin = 8 * scale, bottom = rect.Bottom();
    painter.Panel(rect);
    gauges.DrawHeat(painter.Context(), {rect.X + margin, rect.Y + margin, rect.Width - 2 * margin, 176 * scale},
                    heat.Heat / 100);

    // Who made the heat, as shares of one bar.
    std::array<float, HeatSource::Count> sources{};
    float sum = 0;
    for (std::size_t i = 0; i < sources.size(); ++i) {
        // Recent holds several slots for each source; their sum is what that source made lately.
        for (const float slot : heat.Recent[i]) sources[i] += slot;
        // Traces are dropped before they enter the sum, so the parts that remain still fill the
        // bar from end to end.
        if (sources[i] <= 0.5f) sources[i] = 0;
        sum += sources[i];
    }
    float x = rect.X + margin;
    const float width = rect.Width - 2 * margin, barY = bottom - 76 * scale;
    painter.List().FillRect({x, barY, width, 6 * scale}, painter.Named("track"), 2 * scale);
    // Without heat the sum is 0 and the loop doesn't run, which also avoids the division by zero.
    // Sources of 30 and 10 on a bar 200 pixels wide take 150 and 50.
    for (std::size_t i = 0; i < sources.size() && sum > 0; ++i) {
        const float part = width * sources[i] / sum;
        if (part > 0) painter.List().FillRect({x, barY, part, 6 * scale}, painter.Named(kHeatSourceColors[i]));
        x += part;
    }

    // A mech may hold more charges than its class names; the larger number gives each of them a
    // dot.
    const int capacity = std::max(heat.Class.CoolantCharges, heat.CoolantCharges);
    // Dots stand 16 units apart until the row would outgrow the panel, then move closer, and their
    // radius shrinks with the step. The 1 guards against a capacity of 0.
    const float step = std::min(16 * scale, width / static_cast<float>(std::max(1, capacity)));
    for (int i = 0; i < capacity; ++i) {
        // Centres the row: three dots stand at -1, 0 and 1 steps from the middle, four at -1.5,
        // -0.5, 0.5 and 1.5.
        const float cx = rect.CentreX() + (static_cast<float>(i) - static_cast<float>(capacity - 1) / 2) * step;
        const float cy = bottom - 56 * scale, radius = 0.35f * step;
        if (i < heat.CoolantCharges)
            painter.List().FillCircle(cx, cy, radius, painter.Named("friendly"));
        else
            painter.List().StrokeCircle(cx, cy, radius, 1.5f * scale, painter.Named("textDim", 0.7f));
    }
    painter.Text("<key=CoolantFlush>", rect.CentreX(), bottom - 46 * scale, painter.Named("textDim"),
                 HudPainter::Centre, "hudSmall", 13);
    // A mech that isn't running shows its startup text even with the override on; "OVERRIDE" is
    // for a running one.
    const std::string state = !heat.IsRunning() ? StartupShortText(heat) : heat.Override ? "OVERRIDE" : "";
    painter.Text(state, rect.CentreX(), bottom - 24 * scale, painter.Named("danger"), HudPainter::Centre, "hudSmall",
                 13);
}

// The clock only drives the pulse of the title; the progress comes from the heat state.
void DrawStartupPanel(const HudPainter& painter, const MechHeat& heat, bool restartWindow, float clock) {
    const StartupStatus status = StartupStatusText(heat, restartWindow);
    if (!status.Active) return;
    const float scale = painter.Scale(), line = 22 * scale, margin = 12 * scale, width = 420 * scale;
    // The 2.2 lines hold the title, which takes 1.8, and some air below. Three stages with the
    // restart line make 6.2 rows, so 160.4 units with the margins.
    const float rows = static_cast<float>(status.Lines.size()) + 2.2f + (status.ShowWindow ? 1 : 0);
    const Rect rect{painter.Context().ViewWidth - width - 20 * scale, kStartupPanelTop * painter.Context().ViewHeight,
                    width, rows * line + 24 * scale};
    painter.Panel(rect);
    // A mech that is starting has a steady green title; in the other phases the title pulses in
    // the danger colour.
    const bool starts = heat.Startup.Phase == StartupPhase::Starting;
    float y = rect.Y + margin;
    painter.Text(status.Title, rect.X + margin, y,
                 painter.Named(starts ? "good" : "danger", starts ? 1 : AlarmPulse(clock)), HudPainter::Left,
                 "hudLarge", 22);
    painter.Text(status.Detail, rect.Right() - margin, y + 4 * scale, painter.Named("textDim"), HudPainter::Right);
    y += 1.8f * line;
    for (const StartupStageLine& stage : status.Lines) {
        using enum StartupStageLine::StageState;
        const char* mark = stage.State == Done ? "OK" : stage.State == Current ? ">>" : "--";
        const char* color = stage.State == Done ? "good" : stage.State == Current ? "warn" : "textDim";
        painter.Text(fmt::format("{}  {}", mark, stage.Label), rect.X + margin, y, painter.Named(color));
        // The bar fills the right part of the row and ends at the margin: of 420 units it starts
        // at 252 and is 156 long.
        if (stage.State == Current) {
            const Rect bar{rect.X + 0.6f * width, y + 6 * scale, 0.4f * width - margin, 9 * scale};
            painter.List().FillRect(bar, painter.Named("track", 0.7f), 2 * scale);
            // The clamp keeps the fill inside its track when the progress runs past 1.
            painter.List().FillRect({bar.X, bar.Y, bar.Width * std::clamp(stage.Progress, 0.0f, 1.0f), bar.Height},
                                    painter.Named("warn", 0.8f), 2 * scale);
        }
        y += line;
    }
    if (status.ShowWindow)
        painter.Text(status.InWindow ? "RESTART: press Override now" : "RESTART: press Override in the green",
                     rect.X + margin, y, painter.Named(status.InWindow ? "good" : "textDim"));
}

// ---- Weapons -------------------------------------------------------------------------------------------------------

namespace {

// A mount's slot is a section number. Whatever has no case here reads as the right shoulder, so a
// further mounting place needs its own case.
const char* PlaceOf(int slot) {
    switch (slot) {
    case MechSection::LeftArm:
        return "L arm";
    case MechSection::RightArm:
        return "R arm";
    case MechSection::LeftTorso:
        return "L shoulder";
    case MechSection::Head:
        return "head";
    default:
        return "R shoulder";
    }
}

// Empty for what isn't a gun and for guns without a count of rounds. DrawWeaponsPanel relies on
// that to close the gap before the numbers.
std::string RoundsOf(const WeaponMount& mount) {
    const WeaponDef& weapon = mount.Def;
    if (!weapon.IsGun()) return {};
    return weapon.Magazine > 0 ? fmt::format("mag {}/{}", mount.Loaded, weapon.Magazine)
           : weapon.Ammo > 0   ? fmt::format("{} rounds", mount.AmmoLeft)
                               : std::string();
}

/// The numbers under a weapon's name.
std::string NumbersOf(const WeaponMount& mount, const PowerEffect& effect) {
    const WeaponDef& weapon = mount.Def;
    float range = weapon.Range;
    // Shields return at once, as range, damage and heat say nothing about them. Blades show their
    // reach in place of the range.
    switch (weapon.Use()) {
    case WeaponUse::Shield:
        return fmt::format("{:.0f}/{:.0f} armor{}", mount.ShieldHealth, weapon.ShieldArmor,
                           weapon.Passive ? "  passive" : "");
    case WeaponUse::Blade:
        range = weapon.Reach;
        break;
    case WeaponUse::Gun:
    case WeaponUse::None:
        break;
    }
    // Damage and heat are shown as the power split changes them: 40 damage at a factor of 1.25
    // reads 50.
    return fmt::format("{:.0f} m  {:.0f} dmg  {:.0f} heat", range, weapon.Damage * effect.Damage,
                       weapon.HeatPerShot * effect.ShotHeat);
}

} // namespace

void DrawWeaponsPanel(const HudPainter& painter, const Rect& rect, const ScreenReadouts& readouts) {
    const float scale = painter.Scale(), x = rect.X + 12 * scale, right = rect.Right() - 12 * scale;
    const PowerEffect effect = readouts.Power ? readouts.Power->Factors() : PowerEffect{};
    const float space = rect.Height - 40 * scale;
    // At least one row, so that the step below doesn't divide by zero when nothing is mounted.
    const auto rows = static_cast<float>(std::max<std::size_t>(1, readouts.Mounts.size()));
    // With 200 units of space four mounts get the full 46 each and five get 40. Six get 33.3,
    // which is under the 36 that the line of numbers needs, so only names and states remain.
    const float step = std::min(46 * scale, space / rows);
    painter.Panel({rect.X, rect.Y, rect.Width, 40 * scale + rows * step}); // it needn't hide more than it says
    painter.Text("WEAPONS", x, rect.Y + 8 * scale, painter.Named("good"));
    if (effect.Damage != 1 || effect.ShotHeat != 1)
        painter.Text(fmt::format("power: damage {:+.0f}%, heat {:+.0f}%", 100 * (effect.Damage - 1),
                                 100 * (effect.ShotHeat - 1)),
                     right, rect.Y + 8 * scale, painter.Named("textDim"), HudPainter::Right, "hudSmall", 14);

    const bool roomy = step >= 36 * scale; // Else the numbers give way to the names.
    float y = rect.Y + 34 * scale;
    // The panel's height was reckoned from Mounts, so ReadWeapons must not give more rows than
    // there are mounts, or the last ones stand below the panel.
    for (const WeaponReadout& weapon : ReadWeapons(readouts)) {
        const WeaponMount& mount = weapon.Mount;
        painter.Text(fmt::format("{}  ({})", mount.Def.Name, PlaceOf(mount.Slot)), x, y,
                     painter.Named(weapon.IsDestroyed() ? "textMuted" : "text"), HudPainter::Left, "hudSmall", 16);
        // A lowered shield is no fault.
        const char* color = weapon.State == WeaponState::Down ? "textDim" : weapon.StateColor();
        painter.Text(weapon.StateName(), right, y, painter.Named(color), HudPainter::Right, "hudSmall", 16);
        if (roomy) {
            // Empty is tested before low, else an empty gun might show only the warning colour. A
            // weapon with an Ammo of 0 keeps no count of rounds and is never shown as empty.
            const char* roundsColor = mount.Def.Ammo > 0 && mount.AmmoLeft <= 0 ? "danger"
                                      : IsLowOnRounds(mount)                    ? "warn"
                                                                                : "text";
            const float rounds = painter.Text(RoundsOf(mount), x, y + 20 * scale, painter.Named(roundsColor),
                                              HudPainter::Left, "hudSmall", 13);
            // The numbers follow the rounds after a gap of 10 units, or start at the left edge
            // where there are no rounds to show.
            painter.Text(NumbersOf(mount, effect), x + (rounds > 0 ? rounds + 10 * scale : 0), y + 20 * scale,
                         painter.Named("textDim"), HudPainter::Left, "hudSmall", 13);
            // Measured against the longer of the two waits: with a Reload of 4 and a
            // CooldownSeconds of 1, a Cooldown of 1 fills the bar to 0.75. Shorter waits in other
            // states draw no bar.
            const float wait = std::max(mount.Reload, mount.Def.CooldownSeconds), width = 60 * scale;
            if (mount.Cooldown > 0 && wait > 0 && weapon.State == WeaponState::Reloading)
                painter.Bar({right - width, y + 25 * scale, width, 6 * scale}, 1 - mount.Cooldown / wait,
                            painter.Named("accent"));
        }
        y += step;
    }
}
