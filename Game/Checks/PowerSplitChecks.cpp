/*
 * Tests how six power pips are shared among weapons, legs and systems, when a new split takes
 * effect, and what it does to speed, cooling, damage and heat. The checks ask MechPower for a
 * split, step a mech or a duel, and compare measured values with DesignEffect, which works the
 * factors out separately. A requested split waits in Requested until its delay has run, and Split
 * is the one in force; SetNow skips that wait where only the effect matters. The checks run in a
 * fixed order, each on mechs of its own, and the runner returns the number of failures.
 */
#include "Checks/ClassChecks.h"

#include "Checks/ClassFixtures.h"
#include "Checks/ControlFixtures.h"
#include "Checks/GunFixtures.h"

#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Missions/Sortie.h"

using namespace PowerSystem;

namespace {

// The order is weapons, legs, systems, and each split adds up to 6. These presets are also the
// expected values in most checks, so a change here changes what the checks demand.
constexpr PowerSplit kBalanced{2, 2, 2}, kAssault{4, 1, 1}, kRun{1, 4, 1};

std::string Text(const PowerSplit& split) {
    return fmt::format("{}/{}/{}", split[Weapons], split[Legs], split[Systems]);
}

// ---- Splits --------------------------------------------------------------------------------------------------------

void CheckNumbers(Checker& checker, const MechClass& c) {
    // The floats are compared exactly. That works because the values are expected as the same
    // floats as these literals, with no arithmetic in between.
    CheckReport(checker,
                "power: the medium file has the design numbers (1 s; weapons +10% / +5% / -15%; legs +10% / +10% / "
                "-20%; systems +1 / -1 heat/s)",
                c.PowerChangeSeconds == 1 && c.PowerDamageUp == 0.1f && c.PowerShotHeatUp == 0.05f &&
                    c.PowerDamageDown == 0.15f && c.PowerSpeedUp == 0.1f && c.PowerTurnUp == 0.1f &&
                    c.PowerSpeedDown == 0.2f && c.PowerCoolingUp == 1 && c.PowerCoolingDown == 1);
}

// Tries the pip rules on a bare MechPower that is never updated, so only Requested moves and no
// delay comes into it. Each part starts from the split the one before left, unless Reset is
// called.
void CheckPips(Checker& checker, const MechClass& mechClass) {
    MechPower power;
    power.Reset(mechClass);
    CheckReport(checker, "power: starts at 2/2/2 with nothing under way",
                power.Split == kBalanced && !power.PendingChange());
    const PowerEffect even = power.Factors();
    CheckReport(checker, "power: 2/2/2 changes nothing (every multiplier exactly 1, +0 heat/s)",
                even.Damage == 1 && even.ShotHeat == 1 && even.Speed == 1 && even.Turn == 1 && even.Cooling == 0);

    // The two variables are set from left to right, so the third AddPip comes after the first two.
    // It meets weapons at 4 and must return false without changing the request.
    const bool added = power.AddPip(Weapons) && power.AddPip(Weapons), tooMany = power.AddPip(Weapons);
    CheckReport(checker,
                fmt::format("power: weapons up twice from 2/2/2 is 4/1/1 ({}), a third does nothing (4 at most)",
                            Text(power.Requested)),
                added && !tooMany && power.Requested == kAssault);
    std::string splits;
    // Each pip goes to the system with fewer, and to the legs on a tie: 4/1/1 becomes 3/2/1, then
    // 2/2/2 as systems has the fewest, then 1/3/2 on a tie, then 0/3/3.
    for (int pip = 0; pip < 4; ++pip) {
        power.RemovePip(Weapons);
        splits += (pip > 0 ? ", " : "") + Text(power.Requested);
    }
    // The fifth removal happens inside the condition, after the text was built, and has to fail
    // because weapons stand at 0.
    CheckReport(checker,
                fmt::format("power: weapons down four times from 4/1/1, into the system with the fewest ({}), a fifth "
                            "does nothing",
                            splits),
                splits == "3/2/1, 2/2/2, 1/3/2, 0/3/3" && !power.RemovePip(Weapons));

    power.Reset(mechClass);
    power.AddPip(Legs);
    power.AddPip(Legs);
    CheckReport(checker,
                fmt::format("power: legs up twice from 2/2/2 is 1/4/1, the run preset ({})", Text(power.Requested)),
                power.Requested == kRun);
    CheckReport(checker, "power: presets balanced 2/2/2, assault 4/1/1, run 1/4/1 are valid",
                IsValidPowerSplit(kBalanced) && IsValidPowerSplit(kAssault) && IsValidPowerSplit(kRun));
    // The two splits break different rules: 5/1/0 adds up to 6 but has more than 4 in one system,
    // while 3/3/1 stays within 4 but adds up to 7. A refusal must leave the earlier request as it
    // was.
    const bool refused = !power.Request({5, 1, 0}) && !power.Request({3, 3, 1});
    CheckReport(checker, "power: a split of 5/1/0 or 3/3/1 is refused", refused && power.Requested == kRun);
}

void CheckRandomMoves(Checker& checker, const MechClass& mechClass) {
    PoweredMech mech(mechClass);
    MechPower& power = mech.Power;
    // The fixed seed gives the same moves in each run, so a failure can be repeated.
    std::mt19937 random(17);
    bool valid = true;
    for (int move = 0; move < 2000; ++move) {
        const int system = static_cast<int>(random() % 3);
        switch (random() % 4) {
        case 0:
            power.AddPip(system);
            break;
        case 1:
            power.RemovePip(system);
            break;
        case 2:
            power.Request(random() % 2 ? kAssault : kRun);
            break;
        default:
            // A step of 0.3 s is shorter than the delay of 1 s, so a change takes several of these
            // to apply and other moves often land while it is under way.
            power.Update(mech.Mech, mech.Heat, 0.3f);
        }
        // Both splits are tested after every move, and one bad split keeps valid false to the end.
        valid = valid && IsValidPowerSplit(power.Split) && IsValidPowerSplit(power.Requested);
    }
    CheckReport(checker, "power: 2,000 random moves keep 6 pips, 0-4 each", valid);
}

// ---- Changes -------------------------------------------------------------------------------------------------------

/// Steps until the asked split counts. Gives the seconds.
float StepUntilApplied(PoweredMech& mech, float limit) {
    float time = 0;
    // The limit ends the loop if the change never applies. The returned time is then about the
    // limit, which the caller's comparison rejects.
    for (; mech.Power.PendingChange() && time < limit; time += kCheckStep) mech.Step();
    return time;
}

// Follows one mech through three requests: a plain change, a change altered while it waits, and a
// change taken back. Each starts from the split that the one before put in force.
void CheckDelay(Checker& checker, const MechClass& mechClass) {
    PoweredMech mech(mechClass);
    MechPower& power = mech.Power;
    power.Request(kAssault);
    float time = 0;
    bool keptOld = true;
    while (power.PendingChange() && time < 5) {
        // Looked at before the step, so the step that brings in the new split isn't counted as a
        // breach.
        keptOld = keptOld && power.Split == kBalanced;
        mech.Step();
        time += kCheckStep;
    }
    CheckNear(checker, "power: a change applies after", time, mechClass.PowerChangeSeconds, "s");
    CheckReport(checker, "power: ...running on the old split until then, then 4/1/1",
                keptOld && power.Split == kAssault);

    power.Request(kRun);
    StepFor(mech, 0.6f);
    // Takes a pip from the legs, turning the pending 1/4/1 into 1/3/2, and starts the delay again.
    power.AddPip(Systems);
    // The 0.6 s already spent are added to the time measured from here, so about 1.6 s in all is
    // right. Had the delay not restarted, the total would be 1 s.
    CheckNear(checker, "power: changed again 0.6 s in, it applies 1 s after the last change",
              0.6f + StepUntilApplied(mech, 5), mechClass.PowerChangeSeconds + 0.6f, "s");
    CheckReport(checker, fmt::format("power: ...as the last split ({})", Text(power.Split)),
                power.Split == PowerSplit{1, 3, 2});

    power.Request(kBalanced);
    // 1/3/2 is the split in force at this point, so there is nothing left to change and the
    // pending request must go away.
    power.Request({1, 3, 2});
    CheckReport(checker, "power: asking for the split it runs on cancels the change", !power.PendingChange());
}

// Uses two mechs: one that is already down when the split is asked for, and one that goes down
// halfway through a change. The menu must refuse the first, and the second must keep its change
// and the time already served.
void CheckShutdown(Checker& checker, const MechClass& mechClass) {
    const auto isDown = [](const PoweredMech& mech) { return mech.Mech.State().Stance == MechStance::PoweredDown; };
    PoweredMech down(mechClass);
    // Setting the heat to 100 by hand shuts the mech down within the next two steps, without any
    // firing.
    down.Heat.Heat = 100;
    StepFor(down, 2 * kCheckStep);
    const bool refused = !down.Power.Request(kAssault) && !down.Power.AddPip(Legs);
    CheckReport(checker, "power: shut down, the menu can't change the split",
                isDown(down) && refused && !down.Power.PendingChange());

    PoweredMech mech(mechClass);
    mech.Power.Request(kAssault);
    // Half of the 1 s delay passes before the shutdown. The other half must still be left after
    // the restart, however long the mech was down.
    StepFor(mech, 0.5f);
    mech.Heat.Heat = 100;
    StepFor(mech, 5);
    // Five seconds are far longer than the remaining 0.5 s, so a delay that went on counting
    // during the shutdown would show up here as a split of 4/1/1.
    CheckReport(checker, "power: a change under way when the mech shuts down waits",
                isDown(mech) && mech.Power.Split == kBalanced && mech.Power.PendingChange());
    // Waits for the reactor first, so that the time measured next holds only the rest of the delay
    // and not the cooling down.
    for (float time = 0; !mech.Heat.IsRunning() && time < 30; time += kCheckStep) mech.Step();
    CheckNear(checker, "power: ...and applies its last 0.5 s once the mech is back up", StepUntilApplied(mech, 10),
              mechClass.PowerChangeSeconds - 0.5f, "s");
    CheckReport(checker, "power: ...as 4/1/1", mech.Power.Split == kAssault && !isDown(mech));
}

// ---- What the pips do ----------------------------------------------------------------------------------------------

/// Every factor as the design gives it, worked out apart from the game's own rule.
PowerEffect DesignEffect(const PowerSplit& split, const MechClass& c) {
    // Counts pips above 2, and the next line counts those below; one of them is 0 for each system.
    // For 4/0/2 with the design numbers, damage is 1 + 2 * 0.1 = 1.2, shot heat 1.1, speed 1 - 2 *
    // 0.2 = 0.6, and turn stays 1 because missing leg pips cost no turn rate.
    const auto up = [&](int system) { return static_cast<float>(std::max(0, split[system] - 2)); };
    const auto down = [&](int system) { return static_cast<float>(std::max(0, 2 - split[system])); };
    return {.Damage = 1 + up(Weapons) * c.PowerDamageUp - down(Weapons) * c.PowerDamageDown,
            .ShotHeat = 1 + up(Weapons) * c.PowerShotHeatUp,
            .Speed = 1 + up(Legs) * c.PowerSpeedUp - down(Legs) * c.PowerSpeedDown,
            .Turn = 1 + up(Legs) * c.PowerTurnUp,
            .Cooling = up(Systems) * c.PowerCoolingUp - down(Systems) * c.PowerCoolingDown};
}

// Measures driving at one split. The caller varies only weapons and legs and leaves systems at 2,
// so the cooling bonus is 0 and heat loss should match the class value.
void CheckLegs(Checker& checker, const MechClass& mechClass, const PowerSplit& split) {
    const PowerEffect effect = DesignEffect(split, mechClass);
    const auto near = [&](std::string_view what, float measured, float expected, std::string_view unit) {
        CheckNear(checker, fmt::format("power: legs {}: {}", split[Legs], what), measured, expected, unit);
    };
    // Each call builds a new mech and runs it 3 s past its acceleration time, so the speed has
    // settled and forward and reverse runs don't affect each other.
    const auto drive = [&](float throttle) {
        PoweredMech mech(mechClass, split);
        mech.Mech.SetThrottle(throttle);
        StepFor(mech, mechClass.AccelerationSeconds + 3);
        return mech;
    };
    PoweredMech running = drive(1);
    near("top speed", running.Mech.State().Speed * kKmh, mechClass.TopSpeedKmh * effect.Speed, "km/h");
    // Expected without a factor: leg pips change the top speed but not the time needed to reach
    // it.
    near("0 -> top", running.Mech.State().Clocks.TopSpeedSeconds, mechClass.AccelerationSeconds, "s");
    // Speed is negative in reverse, so it is turned round to compare with the positive class
    // value.
    near("reverse speed", -drive(-1).Mech.State().Speed * kKmh, mechClass.ReverseSpeedKmh * effect.Speed, "km/h");

    PoweredMech turning(mechClass, split);
    StepFor(turning, 1, MechInput{.TurnAxis = 1});
    near("leg turn rate standing", turning.Mech.State().Clocks.Turn.Rate, mechClass.LegTurnRate * effect.Turn, "deg/s");
    near("dissipation at full throttle", CoolingRate(running), mechClass.HeatDissipationFull + effect.Cooling,
         "heat/s");
}

// Measures cooling at rest and at full throttle. The bonus is a fixed amount of heat per second
// added to the class value in both cases, not a multiplier.
void CheckSystems(Checker& checker, const MechClass& mechClass, const PowerSplit& split) {
    const float cooling = DesignEffect(split, mechClass).Cooling;
    const auto near = [&](std::string_view what, PoweredMech& mech, float expected) {
        CheckNear(checker, fmt::format("power: systems {}: dissipation at {}", split[Systems], what), CoolingRate(mech),
                  expected, "heat/s");
    };
    PoweredMech standing(mechClass, split), running(mechClass, split);
    near("rest", standing, mechClass.HeatDissipationRest + cooling);
    running.Mech.SetThrottle(1);
    StepFor(running, mechClass.AccelerationSeconds + 1);
    near("full throttle", running, mechClass.HeatDissipationFull + cooling);
    // The damaged case runs only for the split with 4 in systems, where there is a bonus for the
    // damage to reduce.
    if (split[Systems] != 4) return;

    PoweredMech damaged(mechClass, split);
    damaged.Health.DamageStructure(MechSection::LeftTorso, mechClass.SideTorsoStructure);
    // The 20% comes off the sum and not off the class value alone: a rest value of 10 with a bonus
    // of 2 would give 0.8 * 12 = 9.6.
    near("rest, a side torso destroyed (-20%)", damaged, 0.8f * (mechClass.HeatDissipationRest + cooling));
}

// What one shot did: the damage dealt, the heat it made in the shooter and the heat it put on the
// target.
struct ShotAtSplit {
    float Damage = 0, Heat = 0, TargetHeat = 0;
};

/// Fires once. The split may change while the shot is on its way.
ShotAtSplit Shoot(const MechClass& mechClass, const WeaponDef& weapon, const PowerSplit& split,
                  const PowerSplit& inFlight) {
    Duel duel(mechClass, {MakeMount(weapon, MechSection::RightArm, 1)});
    duel.Power.SetNow(split);
    duel.Step({.Group1 = true});
    // Changed right after the step that fires, so the shot leaves under split and travels or burns
    // under inFlight. SetNow is needed because a request would wait out its delay.
    duel.Power.SetNow(inFlight);
    // One step has already run, so the duel lasts 1.5 s in all, time for the shell to land and the
    // laser to finish its burn.
    StepFor(duel, 1.5f - kCheckStep);
    return {duel.Damage, duel.Weapons.HeatGenerated, duel.TargetHeat.Heat};
}

// Compares single shots at weapons 0, 2 and 4 with the design's factors, then changes the split in
// mid-flight, and last tests the heat limit.
void CheckWeaponPips(Checker& checker, const MechClass& mechClass, const WeaponDef& cannon, const WeaponDef& laser) {
    for (const PowerSplit& split : {PowerSplit{0, 3, 3}, kBalanced, kAssault}) {
        const PowerEffect effect = DesignEffect(split, mechClass);
        const auto near = [&](std::string_view what, float measured, float expected) {
            CheckNear(checker, fmt::format("power: weapons {}: {}", split[Weapons], what), measured, expected, "");
        };
        // The same split is passed twice, so nothing changes while these shots are on their way.
        const ShotAtSplit shell = Shoot(mechClass, cannon, split, split), beam = Shoot(mechClass, laser, split, split);
        near("cannon damage", shell.Damage, cannon.Damage * effect.Damage);
        near("cannon heat per shot", shell.Heat, cannon.HeatPerShot * effect.ShotHeat);
        near("laser damage (a whole burn)", beam.Damage, laser.Damage * effect.Damage);
        near("laser heat per shot", beam.Heat, laser.HeatPerShot * effect.ShotHeat);
        // The expected 5 has no factor: weapon pips change the damage and the shooter's own heat,
        // but not the heat put on the target.
        near("a whole laser burn's heat on the target", beam.TargetHeat, 5);
    }
    CheckNear(checker, "power: a shell fired at weapons 4 keeps its +20% when the split changes in flight",
              Shoot(mechClass, cannon, kAssault, kBalanced).Damage, 1.2f * cannon.Damage, "");
    CheckNear(checker, "power: ...and so does a burning laser", Shoot(mechClass, laser, kAssault, kBalanced).Damage,
              1.2f * laser.Damage, "");

    // The heat that a shot would make decides, not the weapon's own.
    for (const bool fires : {true, false}) {
        // The laser makes 18 heat at 2/2/2, which takes 80.5 to 98.5. At weapons 4 it makes 18 *
        // 1.1 = 19.8, which would end at 100.3, over 100, so the shot is held.
        const PowerSplit& split = fires ? kBalanced : kAssault;
        PoweredMech mech(mechClass, split);
        mech.Heat.Heat = 80.5f;
        WeaponSystem weapons;
        // The weapon system only points at the mech's heat and power, so the mech is declared
        // first and outlives it.
        weapons.Heat = &mech.Heat;
        weapons.Power = &mech.Power;
        weapons.SetMounts({MakeMount(laser, MechSection::RightArm, 1)});
        weapons.Update(kCheckStep, mech.Mech, nullptr, {.Group1 = true}, {0, 8, 200}, {});
        // The two flags must be opposites: a laser that neither fired nor reported a heat lock
        // would fail.
        CheckReport(checker,
                    fmt::format("power: heat 80.5, weapons {}: the laser {}", split[Weapons],
                                fires ? "fires (to 98.5)" : "is held (to 100.3)"),
                    weapons.Mounts[0].Fired == fires && weapons.Mounts[0].HeatLocked == !fires);
    }
}

// Presses the repair key with both a changed split and a pending request, since the reset has to
// clear the two.
void CheckReset(Checker& checker, const MechClass& mechClass) {
    const GameOptions options{.HandlingReport = true};
    GameSettings settings;
    Sortie round(options, settings);
    PlayerMech& player = round.You.Mech;
    // A roster of one with index 0 makes the test class the player's mech, and this is set before
    // Repair so that the repair works with it.
    player.Roster = {mechClass};
    player.ClassIndex = 0;
    player.Repair();
    player.Power.SetNow(kAssault);
    // The result is kept because, without a change really under way, finding none after the key
    // press would prove nothing.
    const bool underWay = player.Power.Request(kRun);
    PressRepairKey(round);
    CheckReport(checker, "power: F7 puts the split back to 2/2/2 with nothing under way",
                underWay && player.Power.Split == kBalanced && !player.Power.PendingChange());
}

} // namespace

int RunPowerSplitChecks(const CheckRun& run) {
    const MechClass mechClass = run.MediumAs("Power");
    Checker checker{mechClass.Name};
    CheckNumbers(checker, mechClass);
    CheckPips(checker, mechClass);
    CheckRandomMoves(checker, mechClass);
    CheckDelay(checker, mechClass);
    CheckShutdown(checker, mechClass);
    // Legs go through 0, 2 and 4 while systems stay at 2, so cooling doesn't mix into the driving
    // results.
    for (const PowerSplit& split : {PowerSplit{4, 0, 2}, kBalanced, PowerSplit{0, 4, 2}})
        CheckLegs(checker, mechClass, split);
    // Systems go through 0, 2 and 4, for a cooling change of -2, 0 and +2 heat/s.
    for (const PowerSplit& split : {PowerSplit{3, 3, 0}, kBalanced, PowerSplit{1, 1, 4}})
        CheckSystems(checker, mechClass, split);

    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), laser = LoadWeaponDef("Laser");
    // The weapon checks dereference both definitions, so a missing file is reported as a failure
    // and ends the run here, before the reset check too.
    if (!cannon || !laser) {
        CheckReport(checker, "power: the cannon and laser files load", false);
        return checker.Failures;
    }
    CheckWeaponPips(checker, mechClass, *cannon, *laser);
    CheckReset(checker, mechClass);
    return checker.Failures;
}
