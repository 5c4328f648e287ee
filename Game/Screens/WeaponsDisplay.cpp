/*
 * Draws the weapons screen, one row per weapon with key, name, bar, numbers and state. ReadWeapons
 * gives the rows, WeaponColumns measures their texts and settles one letter size and one set of
 * columns, and MakeGauge then turns each mount into the bar and text of its row. Measuring and
 * drawing both use MakeGauge, so a longer text there widens the column by itself. The layout is
 * worked out anew in each frame.
 */
#include "Screens/ScreenPanels.h"

#include "Combat/WeaponSystem.h"
#include "Hud/HudLayout.h"
#include "Hud/WeaponReadout.h"
#include "Mech/MechPower.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <span>

using Engine::Color;
using Engine::UI::Rect;

namespace {

/// The bar and the text of one weapon.
struct WeaponGauge {
    float Share = 0;
    const char* Color = "warn";
    std::string Text;
    bool Dots = false; ///< One for each round, in place of the bar.
};

WeaponGauge MakeGunGauge(const WeaponMount& mount, bool destroyed) {
    const WeaponDef& weapon = mount.Def;
    // Without a magazine the bar shows the beam while it burns, else the cooldown, which runs down
    // to empty. A destroyed gun keeps an empty bar. Rounds are written only if the weapon has a
    // limit.
    if (weapon.Magazine <= 0) {
        WeaponGauge gauge{.Text = weapon.Ammo > 0 ? fmt::format("{}/{}", mount.AmmoLeft, weapon.Ammo) : std::string()};
        if (!destroyed && mount.BeamLeft > 0)
            gauge = {ShareOf(mount.BeamLeft, weapon.BeamSeconds), "accent", std::move(gauge.Text)};
        else if (!destroyed)
            gauge.Share = ShareOf(mount.Cooldown, weapon.CooldownSeconds);
        return gauge;
    }
    // Here the bar fills as the wait shrinks, the reverse of a cooldown. Cooldown also serves as
    // the reload's clock.
    if (WeaponSystem::IsReloading(mount))
        return {1 - ShareOf(mount.Cooldown, mount.Reload), "warn", fmt::format("RELOAD {:.1f}", mount.Cooldown)};
    // Magazines of up to 12 rounds are drawn as dots, larger ones as a bar.
    return {ShareOf(static_cast<float>(mount.Loaded), static_cast<float>(weapon.Magazine)),
            mount.Loaded > 0 ? "good" : "danger",
            fmt::format("{}/{}  x{}", mount.Loaded, weapon.Magazine, WeaponSystem::MagazinesLeft(mount)),
            weapon.Magazine <= 12};
}

WeaponGauge MakeGauge(const WeaponMount& mount, bool destroyed) {
    const WeaponDef& weapon = mount.Def;
    switch (weapon.Use()) {
    case WeaponUse::Shield:
        return {ShareOf(mount.ShieldHealth, weapon.ShieldArmor), mount.ShieldHealth > 0 ? "good" : "danger",
                fmt::format("{:.0f}/{:.0f}", mount.ShieldHealth, weapon.ShieldArmor)};
    case WeaponUse::Blade: {
        // The wait is measured against the longer of the two: with a swing of 2 s and a cooldown
        // of 1.5 s, 2 s is the full bar.
        const float swing = weapon.WindUpSeconds + weapon.StrikeSeconds + weapon.RecoverySeconds;
        return {destroyed ? 0 : ShareOf(mount.Cooldown, std::max(swing, weapon.CooldownSeconds)), "warn",
                fmt::format("{:.0f} m", weapon.Reach)};
    }
    case WeaponUse::Gun:
    case WeaponUse::None:
        break;
    }
    return MakeGunGauge(mount, destroyed);
}

void DrawRounds(ScreenDrawer& draw, const Rect& bar, const WeaponMount& mount) {
    // Needs a magazine above 0; MakeGunGauge sets Dots only then. Ten rounds on a bar of 120 get
    // 12 each and a radius of at most 4.8, so neighbours don't touch.
    const float space = bar.Width / static_cast<float>(mount.Def.Magazine);
    const float radius = std::min(0.7f * bar.Height, 0.4f * space);
    for (int i = 0; i < mount.Def.Magazine; ++i) {
        const float x = bar.X + (static_cast<float>(i) + 0.5f) * space;
        if (i < mount.Loaded)
            draw.List().FillCircle(x, bar.CentreY(), radius, draw.Named("good"));
        else
            draw.List().StrokeCircle(x, bar.CentreY(), 0.9f * radius, 1, draw.Named("textDim", 0.6f));
    }
}

/// Where a weapon's texts stand. The bars get what these leave: letters shrink for them, but on the smallest display
/// there are none.
struct WeaponColumns {
    float Letters, Key, Name, Bar = 0, BarWidth = 0, Numbers = 0;

    WeaponColumns(ScreenDrawer& draw, const Rect& canvas, std::span<const WeaponReadout> weapons, float letters)
        : Letters(letters) {
        // Each failed try takes one off the letters and measures again. At the smallest size the
        // loop ends even without a fit, and BarWidth is then 0. The columns of the last try are
        // the ones drawn.
        while (!Fit(draw, canvas, weapons) && Letters > kSmallestLetter)
            Letters = std::max(kSmallestLetter, Letters - 1);
    }

private:
    bool Fit(ScreenDrawer& draw, const Rect& canvas, std::span<const WeaponReadout> weapons) {
        Key = canvas.X + kHandRoom * canvas.Width;
        Name = Key + 1.5f * Letters;
        float names = 0, numbers = 0;
        for (const WeaponReadout& weapon : weapons) {
            names = std::max(names, draw.Text(weapon.Mount.Def.Name, Letters).Width);
            // The text is the same for a destroyed weapon, so false will do for measuring.
            numbers = std::max(numbers, draw.Text(MakeGauge(weapon.Mount, false).Text, Letters).Width);
        }
        // Whole steps: the columns stand still while numbers count down.
        const float step = 2 * Letters, gap = 0.5f * Letters;
        // With letters of 12 a step is 24, so numbers 50 wide reserve 72. The word "recovering"
        // sets the room for the state on the right.
        Numbers = canvas.Right() - draw.Text("recovering", Letters).Width - 2 * gap - std::ceil(numbers / step) * step;
        Bar = Name + names + gap;
        BarWidth = std::min(Numbers - gap - Bar, 0.2f * canvas.Width);
        // A bar under one step counts as none, which makes the caller try smaller letters.
        if (BarWidth < step) BarWidth = 0;
        return BarWidth > 0;
    }
};

} // namespace

void DrawWeaponsDisplay(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    const auto [x, y, w, h] = canvas;
    // The tighter side sets the scale: u is 1 on a canvas of 370 by 150.
    const float u = std::min(h / 150, w / 370), m = 6 * u;
    const std::vector<WeaponReadout> weapons = ReadWeapons(readouts);
    const WeaponColumns columns(draw, canvas, weapons, std::clamp(13 * u, 11.0f, 18.0f));
    const float f = columns.Letters, left = columns.Key;
    Engine::UI::DrawList& list = draw.List();
    list.FillRect(canvas, kPanelBackground);
    draw.DrawText("WEAPONS", left, y + m / 2, f, draw.Named("good"));
    if (const float damage = readouts.Power ? readouts.Power->Factors().Damage : 1; damage != 1)
        draw.DrawText(fmt::format("DMG {:+.0f}%", (damage - 1) * 100), x + w - m, y + m / 2, std::max(9.0f, f - 2),
                      draw.Named("friendly"), ScreenDrawer::Right);
    // Leaving here also keeps the row height below from dividing by zero.
    if (readouts.Mounts.empty()) {
        draw.DrawText("NO WEAPONS", canvas.CentreX(), canvas.CentreY() - f / 2, f, draw.Named("textDim"),
                      ScreenDrawer::Centre);
        return;
    }

    // A height of 150 with letters of 13, a margin of 6 and four mounts gives rows of 32. With
    // many mounts the floor of f + 4 holds, so rows run past the bottom rather than overlap.
    const float rowHeight = std::max(f + 4, (h - f - 1.5f * m) / static_cast<float>(readouts.Mounts.size()));
    float top = y + f + m + (rowHeight - f) / 2;
    for (const WeaponReadout& weapon : weapons) {
        const WeaponMount& mount = weapon.Mount;
        const bool destroyed = weapon.IsDestroyed();
        // Fades the whole row of a destroyed weapon; the pop at the row's end must match this
        // push.
        list.PushOpacity(destroyed ? 0.5f : 1.0f);

        const float key = 1.1f * f;
        list.FillRect({left, top, key, key}, draw.Named(weapon.IsUsable() ? "accent" : "track"), 2);
        draw.DrawText(mount.Def.Is(WeaponKind::Shield) ? "S" : fmt::format("{}", mount.Group), left + key / 2, top,
                      std::max(9.0f, f - 2), draw.Named("text"), ScreenDrawer::Centre);
        draw.DrawText(mount.Def.Name, columns.Name, top, f, draw.Named(destroyed ? "textMuted" : "text"));
        draw.DrawText(weapon.StateName(), x + w - m, top, f, draw.Named(weapon.StateColor()), ScreenDrawer::Right);

        const WeaponGauge gauge = MakeGauge(mount, destroyed);
        const Rect bar{columns.Bar, top + f / 4, columns.BarWidth, std::max(4.0f, f / 2)};
        if (bar.Width > 0 && gauge.Dots)
            DrawRounds(draw, bar, mount);
        else if (bar.Width > 0)
            draw.Bar(bar, gauge.Share, draw.Named(gauge.Color));
        // The bar of such a gun shows its magazine, so the wait for the next shot gets a thin line
        // of its own below.
        if (mount.Def.Magazine > 0 && mount.Loaded > 0 && mount.Cooldown > 0 && mount.Def.CooldownSeconds > 0)
            list.FillRect(
                {bar.X, bar.Bottom() + 1, bar.Width * ShareOf(mount.Cooldown, mount.Def.CooldownSeconds), 1.5f},
                draw.Named("textDim"));
        const bool spent = mount.Def.Ammo > 0 && mount.AmmoLeft <= 0;
        draw.DrawText(gauge.Text, columns.Numbers, top, std::max(9.0f, f - 1),
                      draw.Named(spent ? "danger" : "textDim"));

        list.PopOpacity();
        top += rowHeight;
    }
}
