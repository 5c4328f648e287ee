/*
 * Puts an AI pilot into simulated duels and reports whether it keeps its heat down, splits its
 * mech's power to suit the moment and closes in for melee when told to. A check sets up an arena,
 * runs it for some simulated seconds and holds the arena's counters against limits. The long heat
 * run stays on one duel, so its steps lean on the heat, coolant and positions that earlier steps
 * left and can't be reordered. Heat is often written straight into the enemy, which saves waiting
 * for it to build up.
 */
#include "Checks/AiChecks.h"
#include "Checks/PilotArena.h"

#include "AI/PilotMath.h"
#include "Checks/MechFixtures.h"

// How a pilot keeps his mech cool, splits its power, and comes close with a blade.

namespace {

const char* HeldOrNever(bool held) {
    return held ? "held" : "never";
}

/// One long run through the heat rules, from too warm to fire to a tripped reactor.
void CheckHeatRules(Checker& checker, const MechClass& mechClass) {
    PilotDuel a(mechClass, {}, {}, 0, {0, 0, 250}, TunedTo(1));
    // These are references into the duel: writes to heat reach the running simulation, and mech
    // shows the current pose at each later read.
    MechHeat& heat = a.Enemy.Heat;
    const MechState& mech = a.Enemy.Controller.State();
    const auto distance = [&] { return GroundDistance(mech.Position, a.Player.State().Position); };
    a.RunAtHeat(6, 65);
    // EverSaw belongs to the verdict, since a pilot that never sighted the player would also fire
    // nothing and would pass for the wrong reason.
    CheckReport(
        checker,
        fmt::format("heat: at 65, sighted for 6 s, it holds fire ({} shots, {} flushes)", a.Shots, a.FlushFrames),
        a.Shots == 0 && a.FlushFrames == 0 && a.EverSaw);

    heat.Heat = 30;
    a.Run(3);
    CheckReport(checker,
                fmt::format("heat: cooled to 30, it fires again ({} shots in 3 s, heat {:.0f}, never above 75)",
                            a.Shots, heat.Heat),
                a.Shots > 0 && heat.Heat <= 75);

    const int shots = a.Shots;
    const float before = distance();
    heat.Heat = 80;
    a.Run(4);
    const float backed = distance() - before;
    // The legs must still point within 30 degrees of the player while the distance grows by over 2
    // m, which tells walking backwards from turning round and leaving. Wrap180 keeps headings on
    // both sides of the seam comparable: 350 against 10 gives -20, so 20 off.
    const float off = std::abs(Wrap180(mech.LegHeading - BearingTo(mech.Position, a.Player.State().Position)));
    CheckReport(checker,
                fmt::format("heat: at 80 it pulls back to cool ({}, backed {:.1f} m away, legs {:.0f} degrees off the "
                            "player, {} shots)",
                            a.StateName(), backed, off, a.Shots - shots),
                a.Enemy.Pilot.State == PilotState::Cool && backed > 2 && off <= 30 && a.Shots == shots);

    const int charges = heat.CoolantCharges;
    heat.Heat = 88;
    // Stops on the step that spends a charge, so the heat reported is the one right after the
    // flush and a second flush can't blur the count. Without a flush it gives up after 1.5 s and
    // the check fails.
    for (float t = 0; t < 1.5f && heat.CoolantCharges == charges; t += kArenaStep) a.Step();
    CheckReport(checker,
                fmt::format("heat: at 88 it flushes coolant ({} charges left of {}, heat {:.0f})", heat.CoolantCharges,
                            charges, heat.Heat),
                charges - heat.CoolantCharges == 1 && heat.Heat < 50);

    float last = heat.Heat;
    for (float t = 0; t < 20 && a.Enemy.Pilot.State == PilotState::Cool; t += kArenaStep) {
        // Keeps the heat from before the step, so when the state changes, last holds the value the
        // pilot came in with and not one already changed by that step. If 20 s pass first, the
        // state is still Cool and the check fails.
        last = heat.Heat;
        a.Step();
    }
    CheckReport(checker, fmt::format("heat: it fights again once below 40 ({} at heat {:.1f})", a.StateName(), last),
                a.Enemy.Pilot.State != PilotState::Cool && last <= 40);

    // Uses up the remaining charges so that the pilot can't answer the coming 100 with a flush.
    // The heat this takes off doesn't matter, as it's overwritten right after the loop.
    while (heat.CoolantCharges > 0) {
        --heat.CoolantCharges;
        heat.AddHeat(-mechClass.CoolantFlushHeat, HeatSource::Weapons);
    }
    heat.Heat = 100;
    a.Run(1);
    CheckReport(checker,
                fmt::format("heat: it never holds override (at 100 with no coolant: {})",
                            heat.IsRunning() ? "running" : "shut down"),
                !a.OverrideHeld && !heat.IsRunning());
}

} // namespace

void CheckPilotHeat(Checker& checker, const MechClass& mechClass) {
    CheckHeatRules(checker, mechClass);

    const EnemyPilotTuning tuning = TunedTo(1);
    PilotDuel warm(mechClass, {}, {}, 0, {0, 0, 250}, tuning);
    // At 60 the two weapons fall on either side of the 75 line: 74.7 with the cannon's heat, 78.9
    // with the laser's. The cannon has just 0.3 to spare, so a small change to its heat per shot
    // needs another holding heat here.
    warm.RunAtHeat(10, 60);
    CheckReport(checker,
                fmt::format("heat: held at 60, it fires the cannon ({} shots: 60 + 14.7 stays under 75) and holds the "
                            "laser ({} burns: 60 + 18.9 would not)",
                            warm.OtherShots, warm.BeamShots),
                warm.OtherShots > 0 && warm.BeamShots == 0);

    PilotDuel hurt(mechClass, {}, {}, 0, {0, 0, 250}, tuning), healthy(mechClass, {}, {}, 0, {0, 0, 250}, tuning);
    // Takes off the whole front armor and nine tenths of the structure. With 100 armor and 200
    // structure that is 280 damage, which leaves 20 structure, or 10%.
    hurt.PlayerHealth.ApplyDamage(MechSection::CenterTorso, MechFacing::Front,
                                  0.9f * mechClass.CenterTorsoStructure + mechClass.CenterTorsoArmor,
                                  DamageType::Ballistic);
    // Both duels have the same setup apart from the wound, so a difference in shots or override
    // comes from the player's condition.
    hurt.RunAtHeat(8, 78);
    healthy.RunAtHeat(8, 78);
    CheckReport(checker,
                fmt::format("heat: the player's center torso down to 10% and its own heat at 78: it takes the kill "
                            "shot with the override held ({} shots, override {}); a healthy player at 78: no shot, it "
                            "cools ({} shots, override {}, {})",
                            hurt.Shots, HeldOrNever(hurt.OverrideHeld), healthy.Shots,
                            HeldOrNever(healthy.OverrideHeld), healthy.StateName()),
                hurt.Shots > 0 && hurt.OverrideHeld && healthy.Shots == 0 && !healthy.OverrideHeld &&
                    healthy.Enemy.Pilot.State == PilotState::Cool);
}

// Checks the split in the situations below against the tuning's own fields, so retuned values need
// no change here. The exception is routing switched off, where the split must stay at an even
// 2/2/2.
void CheckPilotPower(Checker& checker, const MechClass& mechClass) {
    const EnemyPilotTuning tuning = TunedTo(1);
    {
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 300}, tuning);
        a.Run(40);
        const PowerSplit& split = a.Enemy.Power.Split;
        CheckReport(checker,
                    fmt::format("power: fighting from where it stands it runs {} (spec {}, weapons), its heat at most "
                                "{:.1f} in 40 s of firing ({} shots, the line {:.0f})",
                                SplitText(split), SplitText(tuning.FightPower), a.PeakHeat, a.Shots,
                                tuning.CoolAboveHeat),
                    split == tuning.FightPower && a.PeakHeat <= tuning.CoolAboveHeat + 0.01f && a.Shots > 5);
        a.Enemy.Heat.Heat = 80;
        a.Run(1.5f);
        CheckReport(checker,
                    fmt::format("power: at 80 heat it cools ({}) on {} (spec {}, systems)", a.StateName(),
                                SplitText(split), SplitText(tuning.CoolPower)),
                    a.Enemy.Pilot.State == PilotState::Cool && split == tuning.CoolPower);
    }
    {
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 1000}, tuning, 1200);
        a.Run(3);
        CheckReport(checker,
                    fmt::format("power: closing in from 1,000 m ({}) it runs {} (spec {}, legs), at {:.1f} km/h",
                                a.StateName(), SplitText(a.Enemy.Power.Split), SplitText(tuning.MovePower),
                                std::abs(a.Enemy.Controller.State().Speed) * 3.6f),
                    a.Enemy.Pilot.State == PilotState::Advance && a.Enemy.Power.Split == tuning.MovePower);
    }
    {
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 130}, tuning);
        a.Step({.BraceToggle = true});
        a.Run(4);
        CheckReport(checker,
                    fmt::format("power: flanking a braced player ({}) it runs {} (legs)", a.StateName(),
                                SplitText(a.Enemy.Power.Split)),
                    a.Enemy.Pilot.State == PilotState::Flank && a.Enemy.Power.Split == tuning.MovePower);
    }
    EnemyPilotTuning off = tuning;
    off.RoutePower = false;
    PilotDuel a(mechClass, {}, {}, 0, {0, 0, 300}, off);
    a.Run(10);
    CheckReport(checker, fmt::format("power: routing off, it stays on {}", SplitText(a.Enemy.Power.Split)),
                a.Enemy.Power.Split == PowerSplit{2, 2, 2});
}

void CheckPilotMelee(Checker& checker, const MechClass& mechClass) {
    const std::optional<WeaponDef> blade = LoadWeaponDef("TestBlade"), shield = LoadWeaponDef("TestShield");
    if (!blade || !shield) return CheckReport(checker, "melee: the test blade and shield load", false);

    const auto run = [&](bool melee, bool armed) {
        auto a = std::make_unique<PilotArena>(mechClass);
        a->Build({});
        a->PlacePlayer({}, 0);
        if (armed) {
            a->Loadout.push_back(MakeMount(*blade, MechSection::RightArm, 3));
            a->Loadout.push_back(MakeMount(*shield, MechSection::LeftArm, 0));
        }
        EnemyPilotTuning tuning = TunedTo(1);
        tuning.Melee = melee;
        a->PlaceEnemy({0, 0, 120}, tuning);
        a->Run(30);
        return a;
    };
    // Three runs part the two conditions: weapons without permission, permission without weapons,
    // and both. The first two must look alike, which shows that neither is enough alone.
    const auto off = run(false, true), bare = run(true, false), on = run(true, true);
    CheckReport(checker,
                fmt::format("melee: off (the default), it keeps its distance ({:.0f} m at the closest, {} strikes); on "
                            "but no melee weapon, the same ({:.0f} m, {})",
                            off->ClosestDistance, off->Strikes, bare->ClosestDistance,
                            bare->ClosedIn ? "closed in" : "never closes in"),
                !off->ClosedIn && off->Strikes == 0 && !off->ShieldRaised && !bare->ClosedIn && bare->Strikes == 0);
    CheckReport(checker,
                fmt::format("melee: on, with a blade and a shield, from 120 m: it closes in ({}) to {:.1f} m with its "
                            "shield up ({}) and strikes {} times, the first at {:.1f} s; heat {:.0f}, it never "
                            "overrides",
                            YesNo(on->ClosedIn), on->ClosestDistance, YesNo(on->ShieldRaised), on->Strikes,
                            on->FirstStrikeTime, on->Enemy.Heat.Heat),
                on->ClosedIn && on->ShieldRaised && on->Strikes > 0 && on->ClosestDistance < blade->Reach + 2 &&
                    !on->OverrideHeld);
}
