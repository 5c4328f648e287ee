/*
 * Decides what each cockpit warning lamp shows and draws it. WarningLampState turns the frame's
 * readouts into lit and blinking flags, LampGlow makes on or off of them at the current clock, and
 * ChecklistItemState puts the startup's lamp test in their place until the lamps are up. Drawing
 * asks ChecklistItemState, so the test shows on the panel too. Nothing is kept between frames. The
 * order of the enum fixes legends, colours, the test's sequence and the places in the strip.
 */
#include "Screens/WarningLamps.h"

#include "Cockpit/CockpitDimensions.h"
#include "Combat/HitMarkers.h"
#include "Hud/HudStyle.h"
#include "Hud/WeaponReadout.h"
#include "Mech/MechHeat.h"

#include <algorithm>

using Engine::Color;
using Engine::UI::Rect;

namespace {

constexpr std::string_view kLegends[] = {"OVERHEAT", "SHUTDOWN", "LOW AMMO", "DAMAGE", "LOCK", "HALVORNE"};
constexpr LampState kSteady{true, false}, kBlinking{true, true};

/// The more urgent of two.
LampState operator|(LampState a, LampState b) {
    // Each flag is joined on its own, so one blinking source among steady ones makes the whole
    // lamp blink.
    return {a.Lit || b.Lit, a.Blinking || b.Blinking};
}

LampState OverheatLamp(const MechHeat* heat) {
    if (!heat || heat->Heat < 60) return {};
    // Steady from 60, blinking from 80 and steady again from 100: heat 85 blinks, 100 burns
    // without a break.
    return heat->Heat >= 80 && heat->Heat < 100 ? kBlinking : kSteady;
}

LampState AmmoLamp(const WeaponMount& mount, const MechHealth* health) {
    const WeaponDef& weapon = mount.Def;
    // Clamped to a real section, so an odd slot number can't read past the structure array.
    const auto section = static_cast<std::size_t>(std::clamp(mount.Slot, 0, MechSection::Count - 1));
    if (weapon.Ammo <= 0 || !weapon.IsGun() || mount.Destroyed || (health && health->Structure[section] <= 0))
        return {};
    if (mount.AmmoLeft <= 0) return kBlinking;
    return IsLowOnRounds(mount) ? kSteady : LampState{};
}

LampState SectionLamp(const MechHealth& health, std::size_t section) {
    if (health.Structure[section] <= 0) return kBlinking;
    // Of the armour only the front counts: 20 left of 80 is 0.25 and lights the lamp. A section
    // without front armour by design lights it too, and that test must stand before the division.
    const float armour = health.Armour[section][MechFacing::Front], full = health.MaxArmour[section][MechFacing::Front];
    return health.Structure[section] < health.MaxStructure[section] || full <= 0 || armour / full < 0.3f ? kSteady
                                                                                                         : LampState{};
}

LampState HalvorneLamp(const SensorState* sensors, const KyrellSensorTuning* tuning) {
    if (!sensors || !tuning || !(sensors->HalvorneDensity > 0)) return {};
    // Blinks when radar is the chosen mode and has no range left; in another mode the lamp is
    // steady.
    const bool blind = sensors->Mode == SensorMode::Radar && SensorRange(SensorMode::Radar, *sensors, *tuning) <= 0;
    return blind ? kBlinking : kSteady;
}

} // namespace

LampState WarningLampState(WarningLamp lamp, const ScreenReadouts& readouts) {
    LampState state;
    switch (lamp) {
    case WarningLamp::Overheat:
        return OverheatLamp(readouts.Heat);
    case WarningLamp::ShutDown:
        if (!readouts.Heat) return {};
        return !readouts.Heat->IsRunning() ? kBlinking : readouts.Heat->Override ? kSteady : LampState{};
    case WarningLamp::LowAmmo:
        for (const WeaponMount& mount : readouts.Mounts) state = state | AmmoLamp(mount, readouts.Health);
        return state;
    case WarningLamp::Damage:
        if (readouts.Health)
            for (std::size_t section = 0; section < MechSection::Count; ++section)
                state = state | SectionLamp(*readouts.Health, section);
        // Any entry in Incoming makes the lamp blink, even on an undamaged mech.
        return readouts.Hits && !readouts.Hits->Incoming.empty() ? kBlinking : state;
    case WarningLamp::Lock:
        for (const LockContact& contact : readouts.Contacts) {
            const bool isEnemy = contact.Hostile || contact.Provoked;
            if (!isEnemy || contact.Destroyed || contact.Alert == AlertLevel::Unaware) continue;
            state = state | (contact.Alert == AlertLevel::Engaged ? kBlinking : kSteady);
        }
        return state;
    case WarningLamp::Halvorne:
        return HalvorneLamp(readouts.Sensors, readouts.SensorTuning);
    }
    return {};
}

float LampGlow(LampState lamp, float clock) {
    return lamp.Lit && (!lamp.Blinking || BlinksOn(clock, 0.5f, 0.3f)) ? 1 : 0;
}

float ChecklistItemState(WarningLamp lamp, const ScreenReadouts& readouts) {
    const float glow = LampGlow(WarningLampState(lamp, readouts), readouts.Clock);
    if (!readouts.Heat || readouts.Heat->Startup.SystemsUp() & MechSystem::Lamps) return glow;

    const StartupState& startup = readouts.Heat->Startup;
    const int index = static_cast<int>(lamp);
    // The test runs only in the stage that unlocks the lamps. Until then overheat and shutdown
    // show their true state and the others are dark.
    if (startup.Phase != StartupPhase::Starting || startup.CurrentStage != startup.StageUnlocking(MechSystem::Lamps))
        return index <= static_cast<int>(WarningLamp::ShutDown) ? glow : 0; // these two live on the battery
    const float progress = startup.StageProgress();
    const std::string& test = startup.CurrentStyle().LampTest;
    // Lamps come on one after another and stay on: index 3 of six at progress 0.5.
    if (test == "sweep") return progress >= static_cast<float>(index) / kWarningLamps ? 1 : 0;
    // At progress 0.5 the product is cut to 1, so indices 2 and 3 shine; past 0.9 all do.
    if (test == "pairs") return index / 2 == static_cast<int>(progress * 3) || progress > 0.9f ? 1 : 0;
    return progress < 0.85f ? 1 : 0;
}

void DrawWarningLamp(ScreenDrawer& draw, const Rect& rect, WarningLamp lamp, const ScreenReadouts& readouts) {
    const auto index = static_cast<int>(lamp);
    const bool lit = ChecklistItemState(lamp, readouts) > 0;
    const DirectX::XMFLOAT4& colour = WarningLampColour(index);
    const Color base{colour.x, colour.y, colour.z, 1};
    draw.List().FillRect(rect, lit ? base.WithAlpha(0.95f) : Color{0.3f * base.R, 0.3f * base.G, 0.3f * base.B, 0.9f},
                         2);
    draw.List().StrokeRect(rect, {0, 0, 0, 0.6f}, 1, 2);
    // A lamp of 100 by 30 gets letters of 15, the smaller of 16 and 15.
    const float size = std::clamp(std::min(0.16f * rect.Width, 0.5f * rect.Height), 9.0f, 16.0f);
    draw.DrawText(kLegends[index], rect.CentreX(), rect.CentreY() - 0.58f * size, size,
                  lit ? Color{0.05f, 0.05f, 0.05f, 1} : base.WithAlpha(0.55f), ScreenDrawer::Centre, true);
}

void DrawWarningLampStrip(ScreenDrawer& draw, const Rect& canvas, const ScreenReadouts& readouts) {
    // Six lamps of 7/55 take 42/55 of the width: on a canvas of 550 each is 70 wide in a cell of
    // about 92.
    const float width = canvas.Width * 7 / 55, height = 0.9f * canvas.Height;
    for (int lamp = 0; lamp < kWarningLamps; ++lamp) {
        const float x = canvas.X + (static_cast<float>(lamp) + 0.5f) * canvas.Width / kWarningLamps;
        DrawWarningLamp(draw, {x - width / 2, canvas.CentreY() - height / 2, width, height},
                        static_cast<WarningLamp>(lamp), readouts);
    }
}
