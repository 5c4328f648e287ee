/*
 * Checks what the cockpit shows the pilot: the warning lamps, and the moving sticks, pedals, lever
 * and buttons. The lamp check points one ScreenReadouts at local objects, changes those objects
 * and asks for the lamp's state again, resetting heat and health between stages so that one cause
 * doesn't hide the next. The control check drives a mech and hands the same input to
 * ControlDeflections step by step, at 120 steps a second, then reads how far each control has
 * moved.
 */
#include "Checks/ClassFixtures.h"
#include "Checks/ScreenChecks.h"

#include "Cockpit/ControlDeflections.h"
#include "Combat/HitMarkers.h"
#include "Screens/WarningLamps.h"

#include <cmath>

void CheckWarningLamps(Checker& checker, const MechClass& mechClass) {
    MechController mech;
    mech.Reset(mechClass, {}, 0);
    MechHealth health;
    health.Reset(mechClass);
    MechHeat heat;
    heat.Reset(mechClass);
    ScreenReadouts readouts;
    // The readouts keep addresses, so later changes to mech, health and heat show in the next lamp
    // query without setting them again.
    readouts.Mech = &mech.State();
    readouts.Health = &health;
    readouts.Heat = &heat;

    using enum WarningLamp;
    // The first flag is lit, the second blinking; a default LampState is dark.
    constexpr LampState kDark, kSteady{true, false}, kBlinking{true, true};
    const auto is = [&](WarningLamp lamp, LampState state) { return WarningLampState(lamp, readouts) == state; };

    bool dark = true;
    // Mounts, hits, contacts and sensors haven't been set yet, so this also covers lamps whose
    // source is absent.
    for (const WarningLamp lamp : {Overheat, ShutDown, LowAmmo, Damage, Lock, Halvorne}) dark &= is(lamp, kDark);
    CheckReport(checker, "every lamp is dark in a fresh, cold, unarmed Cyclops", dark);
    heat.Heat = 70;
    CheckReport(checker, "OVERHEAT lights steady at heat 70", is(Overheat, kSteady));
    heat.Heat = 90;
    CheckReport(checker, "OVERHEAT blinks at heat 90", is(Overheat, kBlinking));
    heat.Heat = 100;
    // The heat was written directly, so one update has to run for the reactor to act on reaching
    // 100.
    heat.Update(mech, health, kCheckStep, false);
    // Indexed by the startup phase, so the order must match that enumeration, and a new phase
    // needs a name here.
    constexpr std::string_view kPhases[] = {"running", "powering down", "dark", "starting"};
    CheckReport(
        checker,
        fmt::format("SHUTDOWN blinks while shut down ({})", kPhases[static_cast<std::size_t>(heat.Startup.Phase)]),
        !heat.IsRunning() && is(ShutDown, kBlinking));
    heat.Reset(mechClass);
    CheckReport(checker, "the heat lamps go dark again cold", is(Overheat, kDark) && is(ShutDown, kDark));

    WeaponMount gun;
    gun.Def.Ammo = 100;
    gun.AmmoLeft = 100;
    // The span views the local gun, so each later write to AmmoLeft reaches the lamp.
    readouts.Mounts = {&gun, 1};
    CheckReport(checker, "LOW AMMO is dark with a full gun", is(LowAmmo, kDark));
    gun.AmmoLeft = 20;
    CheckReport(checker, "LOW AMMO lights steady at a quarter of the rounds", is(LowAmmo, kSteady));
    gun.AmmoLeft = 0;
    CheckReport(checker, "LOW AMMO blinks with the gun empty", is(LowAmmo, kBlinking));
    gun.AmmoLeft = 100;

    const auto hitArm = [&](float damage) {
        health.ApplyDamage(MechSection::LeftArm, MechFacing::Front, damage, DamageType::Ballistic);
    };
    // Taking 80% of the front armour leaves 20%, under the 30% limit, with the structure
    // untouched.
    hitArm(0.8f * health.MaxArmour[MechSection::LeftArm][MechFacing::Front]);
    CheckReport(checker, "DAMAGE lights steady with a section's armour under 30%", is(Damage, kSteady));
    hitArm(10000);
    CheckReport(checker, "DAMAGE blinks with a section destroyed",
                health.Structure[MechSection::LeftArm] <= 0 && is(Damage, kBlinking));
    // The arm must be whole again, or its destruction would keep the lamp blinking and the hit
    // marker would prove nothing.
    health.Reset(mechClass);
    HitMarkers hits;
    hits.Add(2, 180);
    readouts.Hits = &hits;
    CheckReport(checker, "DAMAGE blinks for a hit just taken", is(Damage, kBlinking));
    // 2.1 s is just past the 2 s for which a hit keeps the lamp blinking.
    hits.Update(2.1f);
    CheckReport(checker, "DAMAGE goes dark 2 s after the hit, repaired", is(Damage, kDark));

    LockContact enemy;
    readouts.Contacts = {&enemy, 1};
    CheckReport(checker, "LOCK is dark with the enemy unaware", is(Lock, kDark));
    enemy.Alert = AlertLevel::Alerted;
    CheckReport(checker, "LOCK lights steady with the enemy alerted", is(Lock, kSteady));
    enemy.Alert = AlertLevel::Engaged;
    CheckReport(checker, "LOCK blinks with the enemy engaged", is(Lock, kBlinking));
    // The alert level stays at Engaged, so this shows that destruction outweighs it.
    enemy.Destroyed = true;
    CheckReport(checker, "LOCK is dark once it's destroyed", is(Lock, kDark));

    SensorState sensors;
    sensors.Mode = SensorMode::Radar;
    const KyrellSensorTuning tuning;
    readouts.Sensors = &sensors;
    readouts.SensorTuning = &tuning;
    CheckReport(checker, "HALVORNE is dark at density 0", is(Halvorne, kDark));
    sensors.HalvorneDensity = 0.2f;
    CheckReport(checker, "HALVORNE lights steady at 20%", is(Halvorne, kSteady));
    sensors.HalvorneDensity = 0.5f;
    CheckReport(checker, "HALVORNE blinks with the radar blind (50%)", is(Halvorne, kBlinking));
    // At 2 Hz a blink lasts 0.5 s: 0.1 s falls in its lit half and 0.4 s in its dark half.
    CheckReport(checker, "a steady lamp glows 1, a blinking one 2 Hz, a dark one 0",
                LampGlow(kBlinking, 0.1f) == 1 && LampGlow(kBlinking, 0.4f) == 0 && LampGlow(kDark, 0.1f) == 0);
}

namespace {

/// The controls of a mech that is driven.
struct DrivenControls {
    // The mech is driven first, so the controls receive the throttle it has after this step. Order
    // and full stop are repeated in all the steps of a call, so a brief press needs a call with
    // one step.
    void Step(const MechInput& input, int steps = 1, int sensorMode = 0, int order = -1, bool fullStop = false) {
        for (int i = 0; i < steps; ++i) {
            DriveStep(Mech, input);
            Controls.Update({.Drive = {input.TurnAxis, input.ThrottleAxis},
                             .AimYawDelta = input.AimYawDelta,
                             .AimPitchDelta = input.AimPitchDelta,
                             .Throttle = Mech.State().Throttle,
                             .FullStop = fullStop,
                             .SensorMode = sensorMode,
                             .Order = order,
                             .Dt = kCheckStep});
        }
    }

    MechController Mech;
    ControlDeflections Controls;
};

bool Near(float value, float expected, float slack) {
    return std::abs(value - expected) <= slack;
}

} // namespace

void CheckControlDeflections(Checker& checker, const MechClass& mechClass) {
    DrivenControls driven;
    driven.Mech.Reset(mechClass, {}, 0);
    // These are references to live values: they show the new position after each step without
    // being read again.
    const ControlDeflections& now = driven.Controls;
    const auto &left = now.Stick[0], &right = now.Stick[1];

    MechInput drive;
    drive.ThrottleAxis = 1;
    // Half a degree per step at 120 steps a second is 60 degrees a second, which should lean the
    // right stick halfway. Aiming down gives a positive pitch delta but a negative stick y.
    drive.TurnAxis = drive.AimYawDelta = drive.AimPitchDelta = 0.5f;
    driven.Step(drive, 240);
    const float throttle = driven.Mech.State().Throttle;
    CheckReport(
        checker,
        fmt::format("after 2 s of drive the left stick leans ({:.2f}, {:.2f}) with the input (0.5, 1)", left.x, left.y),
        Near(left.x, 0.5f, 0.03f) && Near(left.y, 1, 0.03f));
    CheckReport(checker,
                fmt::format("the right stick leans ({:.2f}, {:.2f}) with 60 deg/s of aim right and down (0.5, -0.5)",
                            right.x, right.y),
                Near(right.x, 0.5f, 0.03f) && Near(right.y, -0.5f, 0.03f));
    CheckReport(
        checker,
        fmt::format("the throttle lever ({:.2f}) and the right pedal ({:.2f}) follow the mech's throttle ({:.2f})",
                    now.Throttle, now.Pedal[1], throttle),
        throttle > 0 && Near(now.Throttle, throttle, 0.05f) && Near(now.Pedal[1], throttle, 0.05f));
    CheckReport(checker, fmt::format("the left pedal ({:.2f}) is up without a brake", now.Pedal[0]),
                now.Pedal[0] < 0.05f);

    // One step presses the pedal. The next 36 steps, 0.3 s, run without the full stop, so the
    // pedal has to stay down by itself; 120 more give it a second to rise.
    driven.Step({}, 1, 0, -1, true);
    driven.Step({}, 36);
    CheckReport(checker, fmt::format("a full stop presses the left pedal ({:.2f}) for a moment", now.Pedal[0]),
                now.Pedal[0] > 0.9f);
    driven.Step({}, 120);
    CheckReport(checker, fmt::format("the left pedal comes back up ({:.2f}) a second later", now.Pedal[0]),
                now.Pedal[0] < 0.05f);
    CheckReport(checker, fmt::format("the sticks come back to center ({:.2f}, {:.2f}) with no input", left.y, right.x),
                Near(left.x, 0, 0.02f) && Near(left.y, 0, 0.02f) && Near(right.x, 0, 0.02f) && Near(right.y, 0, 0.02f));

    driven.Step({}, 1, SensorMode::Thermal, 0);
    // Copied, because the glow read through the reference fades in the steps that follow.
    const float flash = now.OrderGlow[0];
    // The order falls back to -1 so the flash isn't started again, but the sensor mode must be
    // repeated, or the selector would head for mode 0.
    driven.Step({}, 36, SensorMode::Thermal);
    CheckReport(checker, fmt::format("the sensor selector clicks to THERMAL ({:.2f}) within 0.3 s", now.Selector),
                Near(now.Selector, SensorMode::Thermal, 0.05f));
    // 0.3 s is half of the 0.6 s fade, so the glow should be near 0.5.
    CheckReport(
        checker,
        fmt::format("an order flashes its button (1 -> {:.2f} after 0.3 s), fading over 0.6 s", now.OrderGlow[0]),
        flash == 1 && now.OrderGlow[0] > 0.3f && now.OrderGlow[0] < 0.7f);
    // 36 + 60 steps make 0.8 s, past the end of the fade, hence the comparison with exactly 0.
    driven.Step({}, 60, SensorMode::Thermal);
    CheckReport(checker, "the button is out a second after the order", now.OrderGlow[0] == 0);

    const DirectX::XMFLOAT2 padLeft{0.3f, -0.7f}, padRight{-1, 0.2f};
    // A single update has to be enough: pad positions are taken over as they are, without easing,
    // so exact equality holds.
    driven.Controls.Update({.Pad = true, .PadLeft = padLeft, .PadRight = padRight, .Dt = kCheckStep});
    CheckReport(checker, "under a pad the sticks mirror the real sticks exactly", left == padLeft && right == padRight);
}
