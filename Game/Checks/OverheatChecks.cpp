/*
 * Checks a mech's heat from cooling to shutdown: how fast it is lost, what it costs at 60, 80 and
 * 100, which shots it forbids, and how override, coolant and enemy hits change it. Most cases
 * build a new mech, write its heat directly and step it, then read the stance, structure or torso.
 * Expected values come largely from the mech class and weapon definitions, while the band limits
 * are written out here. The weapon checks run only once both weapon definitions have loaded.
 */
#include "Checks/ClassFixtures.h"
#include "Checks/GunFixtures.h"

using namespace MechSection;

namespace {

// Throttle, leg turn and aim at once, so a control that still works during a shutdown would show.
const MechInput kPushing{.ThrottleAxis = 1, .TurnAxis = 1, .AimYawDelta = 1};

bool IsShutDown(const ReactorMech& mech) {
    return mech.Mech.State().Stance == MechStance::PoweredDown;
}

// ---- Dissipation and what heat costs -------------------------------------------------------------------------------

void CheckNumbers(Checker& checker, const MechClass& c) {
    // Fixes the tuned values themselves. Checks such as CheckDissipation take their expected
    // results from the class and would follow a changed number without failing.
    const bool cooling = c.HeatDissipationRest == 6 && c.HeatDissipationFull == 4;
    const bool restart = c.PowerDownSeconds == 1.5f && c.MinDarkSeconds == 3 && c.RestartHeat == 50 &&
                         c.DarkCoolingFactor == 1.5f && c.StartupTimeScale == 1;
    const bool damage = c.OverheatDamage == 2 && c.OverrideDamage == 10 && c.OverrideEndHeat == 90;
    const bool coolant = c.CoolantFlushHeat == 40 && c.CoolantCharges == 2;
    // The f suffix matters: 0.15 as a float differs from 0.15 as a double, so the exact comparison
    // would fail without it.
    CheckReport(checker,
                "heat: the medium file has the design numbers (6 / 4 heat/s, the #187 restart: 1.5 s, 3 s, 50, 1.5x, "
                "x1; 2 and 10 damage/s, 90, 40, 2 charges)",
                cooling && restart && damage && coolant && c.HeatTwistPenalty == 0.15f);
}

void CheckDissipation(Checker& checker, const MechClass& mechClass) {
    const float atRest = mechClass.HeatDissipationRest, full = mechClass.HeatDissipationFull;
    ReactorMech standing(mechClass);
    CheckNear(checker, "heat: dissipation at rest", CoolingRate(standing), atRest, "heat/s");
    ReactorMech running(mechClass);
    running.Mech = AtTopSpeed(mechClass);
    CheckNear(checker, "heat: dissipation at full throttle", CoolingRate(running), full, "heat/s");
    ReactorMech walking(mechClass);
    walking.Mech.SetThrottle(0.5f);
    // Time to settle at half speed, since the cooling rate follows the speed actually reached.
    DriveFor(walking.Mech, 10);
    // Cooling falls evenly with speed: between 6 at rest and 4 at full speed, half speed gives 5.
    CheckNear(checker, "heat: dissipation at half speed", CoolingRate(walking), (atRest + full) / 2, "heat/s");

    ReactorMech damaged(mechClass);
    // Damage equal to the full structure destroys the section.
    damaged.Health.DamageStructure(LeftTorso, mechClass.SideTorsoStructure);
    CheckNear(checker, "heat: dissipation at rest, a side torso destroyed (-20%)", CoolingRate(damaged), 0.8f * atRest,
              "heat/s");
    // The losses add up and don't multiply: both sides gone leave 60% of 6, or 3.6 heat/s, not 0.8
    // x 0.8 = 64%.
    damaged.Health.DamageStructure(RightTorso, mechClass.SideTorsoStructure);
    CheckNear(checker, "heat: dissipation at rest, both destroyed (-40%)", CoolingRate(damaged), 0.6f * atRest,
              "heat/s");
}

/// What a heat does: slow the torso from 60, damage from 80, trip the reactor at 100.
int HeatBand(MechClass mechClass, float heat) {
    mechClass.HeatDissipationRest = 0; // the heat stays where it is
    ReactorMech mech(mechClass);
    mech.Heat.Heat = heat;
    mech.Step();
    // Tested from the gravest effect down, because a mech that takes damage at 80 also has a
    // slowed torso and would otherwise be sorted into the lower band.
    if (IsShutDown(mech)) return 3;
    if (mech.Health.Structure[CenterTorso] < mechClass.CenterTorsoStructure) return 2;
    return mech.Mech.State().TwistFactor < 1 ? 1 : 0;
}

float TwistRateAtHeat(const MechClass& mechClass, float heat) {
    ReactorMech mech(mechClass);
    mech.Heat.Heat = heat;
    // One step orders a large turn, so that afterwards the torso moves at its greatest rate. That
    // first step isn't measured.
    mech.Step({.AimYawDelta = 90});
    const float before = TorsoTwist(mech.Mech.State());
    // Half a second, doubled below to give degrees per second. The mech cools meanwhile, but at 6
    // heat/s it loses only about 3, so a start at 65 stays above 60 throughout.
    StepFor(mech, 0.5f);
    return (TorsoTwist(mech.Mech.State()) - before) * 2;
}

void CheckBands(Checker& checker, const MechClass& mechClass) {
    const auto band = [&](float heat) { return HeatBand(mechClass, heat); };
    // Takes a value on either side of each limit and shows that 60, 80 and 100 themselves belong
    // to the higher band.
    CheckReport(checker, "heat: bands at 59.9 / 60 / 79.9 / 80 / 99.9 / 100",
                band(59.9f) == 0 && band(60) == 1 && band(79.9f) == 1 && band(80) == 2 && band(99.9f) == 2 &&
                    band(100) == 3);

    const float rate = mechClass.TorsoTwistRate, hotRate = (1 - mechClass.HeatTwistPenalty) * rate;
    CheckNear(checker, "heat 59: twist rate", TwistRateAtHeat(mechClass, 59), rate, "deg/s");
    CheckNear(checker, "heat 65: twist rate (-15%)", TwistRateAtHeat(mechClass, 65), hotRate, "deg/s");
    CheckNear(checker, "heat 85: twist rate (-15%)", TwistRateAtHeat(mechClass, 85), hotRate, "deg/s");

    ReactorMech hot(mechClass), warm(mechClass);
    hot.Heat.Heat = 95;
    // At 6 heat/s the second ends near 89, still above 80, so damage runs for the whole of it: 2
    // points at 2 per second.
    StepFor(hot, 1);
    const float structure = mechClass.CenterTorsoStructure;
    CheckNear(checker, "heat 95 for 1 s: center torso structure lost", structure - hot.Health.Structure[CenterTorso],
              mechClass.OverheatDamage, "");
    // Overheating works from inside and goes past the armor straight to the structure.
    CheckReport(checker, "heat 95: center torso armor untouched",
                hot.Health.Armour[CenterTorso][MechFacing::Front] == mechClass.CenterTorsoArmor);
    warm.Heat.Heat = 79;
    StepFor(warm, 1);
    CheckReport(checker, "heat 79: no structure damage", warm.Health.Structure[CenterTorso] == structure);
}

// ---- Firing --------------------------------------------------------------------------------------------------------

struct Trigger {
    int Shots = 0;
    bool TooHot = false;
    // Compares both fields, so a weapon that stayed silent for some other reason than heat doesn't
    // pass as kHeld.
    bool operator==(const Trigger&) const = default;
};
constexpr Trigger kFires{1, false}, kHeld{0, true};

/// Pulls the trigger of one weapon for a step at this heat.
Trigger FireAtHeat(ReactorMech& mech, const WeaponDef& weapon, float heat) {
    // A new weapon system for each call, so no reload from an earlier shot can hold this one back.
    // The heat belongs to the mech and carries over.
    WeaponSystem weapons;
    weapons.Heat = &mech.Heat;
    weapons.SetMounts({MakeMount(weapon, RightArm, 1)});
    mech.Heat.Heat = heat;
    weapons.Update(kCheckStep, mech.Mech, nullptr, {.Group1 = true}, {0, 8, 200}, {});
    return {weapons.ShotsThisFrame, weapons.Mounts[0].HeatLocked};
}

void CheckShots(Checker& checker, const MechClass& mechClass, const WeaponDef& cannon, const WeaponDef& laser) {
    ReactorMech mech(mechClass);
    FireAtHeat(mech, cannon, 0);
    CheckNear(checker, "heat: a cannon shot adds 14", mech.Heat.Heat, cannon.HeatPerShot, "");
    // Starts from the heat the cannon left, so the two shots add up to 14 + 18 = 32.
    FireAtHeat(mech, laser, mech.Heat.Heat);
    CheckNear(checker, "heat: then a laser burn adds 18", mech.Heat.Heat, cannon.HeatPerShot + laser.HeatPerShot, "");

    // 85 + 18 would be 103. The heat must also stay at 85, as a refused shot costs nothing.
    CheckReport(checker, "heat 85: the laser (to 103) doesn't fire, too hot",
                FireAtHeat(mech, laser, 85) == kHeld && mech.Heat.Heat == 85);
    CheckReport(checker, "heat 85: the cannon (to 97) fires", FireAtHeat(mech, cannon, 85) == kFires);
    CheckReport(checker, "heat 75: the laser (to 93) fires", FireAtHeat(mech, laser, 75) == kFires);
    // 82 + 18 is exactly 100, and reaching the limit already counts as too hot.
    CheckReport(checker, "heat 82: the laser (to 100) doesn't fire", FireAtHeat(mech, laser, 82) == kHeld);
    CheckReport(checker, "heat 79: the laser fires even though it reaches 97", FireAtHeat(mech, laser, 79) == kFires);
}

// ---- Shutdown and override -----------------------------------------------------------------------------------------

std::string_view PhaseName(StartupPhase phase) {
    // Indexed by the value of the phase, so the names must stay in the enum's order and number.
    constexpr std::string_view kNames[] = {"running", "powering down", "dark", "starting"};
    return kNames[static_cast<std::size_t>(phase)];
}

/// Heats a running mech up to 100 and pushes on every control until it is back.
void CheckShutdown(Checker& checker, const MechClass& mechClass, const WeaponDef& cannon) {
    ReactorMech mech(mechClass);
    mech.Mech = AtTopSpeed(mechClass);
    mech.Heat.Heat = 100;
    mech.Step();
    CheckReport(checker, "heat 100: shut down", IsShutDown(mech) && !mech.Heat.IsRunning());
    // Taken right after the trip and before any control is pushed, so that later comparisons show
    // whether the push moved anything.
    const float legs = mech.Mech.State().LegHeading, torso = mech.Mech.State().TorsoHeading;

    StepFor(mech, 0.5f, kPushing);
    const float coasting = mech.Mech.State().Speed;
    CheckReport(checker,
                fmt::format("shut down: coasting, not stopped dead ({:.1f} km/h after 0.5 s)", coasting * kKmh),
                coasting > 0.5f && coasting < mechClass.TopSpeed());
    // Passes the mech's present heat back in, so the trial shot leaves the cooling as it was.
    CheckReport(checker, "shut down: weapons don't fire", FireAtHeat(mech, cannon, mech.Heat.Heat) == kHeld);

    // Counts the step that tripped the reactor and the half second of coasting. The loop's limit
    // of 30 s keeps a mech that never gets up from hanging the run.
    float time = 0.5f + kCheckStep;
    for (bool looked = false; IsShutDown(mech) && time < 30; time += kCheckStep) {
        mech.Step(kPushing);
        // The pose is examined once, at the first step from 4 s on, when the coasting must be
        // over.
        if (looked || time < 4) continue;
        looked = true;
        const float slump = mech.Mech.State().SlumpAngle();
        // The headings are compared exactly, because a mech without power must not turn at all.
        CheckReport(checker,
                    fmt::format("shut down: stopped by 4 s, legs and torso still, slumped over ({:.0f} deg)", slump),
                    mech.Mech.State().Speed == 0 && mech.Mech.State().LegHeading == legs &&
                        mech.Mech.State().TorsoHeading == torso && slump > 20);
    }
    const StartupState& startup = mech.Heat.Startup;
    // SystemsUp is a set of bits. The stance leaves PoweredDown when the actuators come up, which
    // may be before the whole startup is over.
    CheckReport(checker, fmt::format("back up at the actuators stage ({:.1f} s, {})", time, PhaseName(startup.Phase)),
                time < 30 && (startup.SystemsUp() & MechSystem::Actuators));
    // With power back, the same push that did nothing before must turn the legs within one step.
    mech.Step(kPushing);
    CheckReport(checker, "after the shutdown: walking, the legs turn again",
                mech.Mech.State().Stance == MechStance::Free && mech.Mech.State().LegHeading != legs);
}

void CheckBracedShutdown(Checker& checker, const MechClass& mechClass) {
    ReactorMech mech(mechClass);
    DriveStep(mech.Mech, {.BraceToggle = true});
    DriveFor(mech.Mech, 2);
    mech.Heat.Heat = 100;
    mech.Step();
    // Waits for the reactor to run again, where CheckShutdown waits for the stance to change.
    for (float time = 0; !mech.Heat.IsRunning() && time < 30; time += kCheckStep) mech.Step();
    // Extra time for the mech to straighten up before its pose is judged.
    StepFor(mech, 1.5f);
    const MechState& drive = mech.Mech.State();
    const bool walks = drive.Stance == MechStance::Free;
    const float slump = SmoothStep(drive.Slump);
    CheckReport(checker,
                fmt::format("a braced mech gets up to a neutral stand after its shutdown (#187: {}, slump {:.2f}, "
                            "throttle {:.2f})",
                            walks ? "walking" : "not walking", slump, drive.Throttle),
                walks && slump == 0 && drive.Throttle == 0);
}

void CheckOverride(Checker& checker, const MechClass& mechClass) {
    ReactorMech mech(mechClass);
    mech.Heat.Heat = 100;
    mech.Step({}, true);
    CheckReport(checker, "override at 100: no shutdown, overriding", !IsShutDown(mech) && mech.Heat.Override);
    float time = kCheckStep;
    // The override stays held, so it is the falling heat that ends it. From 100 to 90 at 6 heat/s
    // takes about 1.67 s.
    for (; mech.Heat.Override && time < 10; time += kCheckStep) mech.Step({}, true);
    CheckNear(checker, "override lasts until heat is below 90", time,
              (100 - mechClass.OverrideEndHeat) / mechClass.HeatDissipationRest, "s");
    // Uses the time measured above: 1.67 s at 10 points per second cost about 16.7.
    CheckNear(checker, "override: center torso structure lost",
              mechClass.CenterTorsoStructure - mech.Health.Structure[CenterTorso], time * mechClass.OverrideDamage, "");
    CheckReport(checker, "override: never shut down", !IsShutDown(mech));

    ReactorMech released(mechClass);
    for (const bool held : {true, false}) {
        // Set again for each pass, since the first step has already cooled the mech a little. The
        // second pass has the override let go with the heat at 100.
        released.Heat.Heat = 100;
        released.Step({}, held);
    }
    CheckReport(checker, "override let go at 100: shut down", IsShutDown(released) && !released.Heat.Override);

    ReactorMech weak(mechClass);
    // Leaves 5 points, which 10 damage per second use up in half of the second that follows. The
    // heat only falls to about 94 in that time, so the override doesn't end first.
    weak.Health.DamageStructure(CenterTorso, mechClass.CenterTorsoStructure - 5);
    weak.Heat.Heat = 100;
    StepFor(weak, 1, MechInput{}, true);
    // The destruction must reach the drive's state as well as the health.
    CheckReport(checker, "override with 5 center torso structure left destroys the mech",
                weak.Health.IsDestroyed() && weak.Mech.State().Destroyed);
}

// ---- Coolant, and heat on the target -------------------------------------------------------------------------------

void CheckCoolant(Checker& checker, const MechClass& mechClass) {
    MechHeat heat;
    heat.Reset(mechClass);
    // Sets the heat anew for each flush but leaves the charges alone, so successive calls use them
    // up.
    const auto flushFrom = [&heat](float start) {
        heat.Heat = start;
        return heat.FlushCoolant();
    };
    flushFrom(90);
    CheckNear(checker, "coolant flush from 90", heat.Heat, 90 - mechClass.CoolantFlushHeat, "");
    // The two flushes run in the order written, so the second takes the last charge and the third
    // finds none.
    const bool second = flushFrom(90), third = flushFrom(90);
    CheckReport(checker, "coolant: 2 charges, the third flush does nothing",
                second && !third && heat.Heat == 90 && heat.CoolantCharges == 0);

    // Restores the charges for the next two cases.
    heat.Reset(mechClass);
    // Taking 40 from 30 must stop at 0 and not go below. This flush still costs a charge, which is
    // why one fewer is expected next.
    CheckReport(checker, "coolant flush from 30 stops at 0", flushFrom(30) && heat.Heat == 0);
    CheckReport(checker, "coolant flush with no heat uses no charge",
                !flushFrom(0) && heat.CoolantCharges == mechClass.CoolantCharges - 1);
}

void CheckHeatOnTarget(Checker& checker, const MechClass& mechClass, const WeaponDef& weapon) {
    Duel duel(mechClass, {MakeMount(weapon, LeftArm, 1)});
    duel.Shoot();
    const bool energy = weapon.DamageType == static_cast<int>(DamageType::Energy);
    // Only an energy weapon heats what it hits, by 5; with another damage type the target must
    // stay at 0.
    CheckNear(checker, fmt::format("heat on the target from a {} hit", weapon.Name), duel.TargetHeat.Heat,
              energy ? 5.0f : 0.0f, "");
}

} // namespace

void CheckOverheating(Checker& checker, const MechClass& mechClass) {
    CheckNumbers(checker, mechClass);
    CheckDissipation(checker, mechClass);
    CheckBands(checker, mechClass);

    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), laser = LoadWeaponDef("Laser");
    // Both definitions are dereferenced below, so a missing one is reported as a failure and ends
    // the run of heat checks here.
    if (!cannon || !laser) return CheckReport(checker, "heat: the cannon and laser files load", false);
    CheckShots(checker, mechClass, *cannon, *laser);
    CheckShutdown(checker, mechClass, *cannon);
    CheckBracedShutdown(checker, mechClass);
    CheckOverride(checker, mechClass);
    CheckCoolant(checker, mechClass);
    CheckHeatOnTarget(checker, mechClass, *laser);
    CheckHeatOnTarget(checker, mechClass, *cannon);
}
