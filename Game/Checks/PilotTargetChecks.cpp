/*
 * Checks which target a lone pilot picks among the player and a wingman, when he goes round a
 * player who holds still, and that his own heat doesn't shut him down. Each scene is a fresh
 * PilotDuel with its own positions and tuning, run for some seconds and then read through the
 * pilot's Foe, his memory and the duel's counters. Within a scene the order counts, since later
 * steps build on the target chosen earlier. FlankWait supplies the expected delay for the flank
 * checks.
 */
#include "Checks/AiChecks.h"
#include "Checks/MechFixtures.h"
#include "Checks/PilotArena.h"

#include "AI/PilotMath.h"

// Whom a pilot fights, and when he goes round his side.

namespace {

/// Seconds that a target must be open to a flank, by the difficulty alone.
float FlankWait(int difficulty) {
    const EnemyPilotTuning tuning = TunedTo(difficulty);
    const float willingness = tuning.Of(tuning.Flank);
    // Less willingness means a longer wait: 2 s at a willingness of 0.5 would become 4 s. Close to
    // zero the division would blow up, so -1 stands for no flanking at all.
    return willingness > 0.0001f ? tuning.FlankAfterSeconds / willingness : -1;
}

} // namespace

// Goes through three scenes: a target out of range against a near one, a hit that draws the pilot
// to another target, and a target that disappears behind a wall.
void CheckTargetChoice(Checker& checker, const MechClass& mechClass) {
    {
        // The enemy at z = 300 is 1,300 m from the player at z = -1000 and 250 m from the wingman
        // at z = 50.
        PilotDuel a(mechClass, {}, {0, 0, -1000}, 0, {0, 0, 300}, TunedTo(1), 1500);
        a.PlaceWingman({0, 0, 50}, 180);
        a.Run(15);
        CheckReport(checker,
                    fmt::format("targets: the player 1,300 m out (past its guns), a wingman at 250 m: it fights the "
                                "wingman (target {}, {} hits on it, {} on the player, {} shots)",
                                a.TargetName(), a.WingmanHits, a.PlayerHits, a.Shots),
                    a.Enemy.Pilot.Foe.Id == kFirstWingmanId && a.WingmanHits > 0 && a.PlayerHits == 0);
        // Cleared before the damage because the rest of this scene needs a wingman who stays
        // destroyed.
        a.KeepWingmanAlive = false;
        a.WingmanHealth.ApplyDamage(MechSection::CenterTorso, MechFacing::Front, 10000, DamageType::Ballistic);
        a.Run(2);
        CheckReport(checker,
                    fmt::format("targets: the wingman destroyed, it turns to the player within 2 s (target {}, {})",
                                a.TargetName(), a.StateName()),
                    a.Enemy.Pilot.Foe.Id == kPlayerId);
    }
    {
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 200}, TunedTo(1));
        // The offset from the enemy is 150 m across and 260 m back, which makes about 300 m,
        // against 200 m to the player.
        a.PlaceWingman({150, 0, -60}, 0);
        a.Run(5);
        const EnemyPilot& pilot = a.Enemy.Pilot;
        // Stored as a value now, because pilot is a reference and its Foe changes in the run
        // below.
        const bool playerFirst = pilot.Foe.Id == kPlayerId;
        // Writes the hit straight into the pilot's memory, so the switch doesn't depend on the
        // wingman firing or hitting.
        a.Enemy.Pilot.Senses.Remember(kFirstWingmanId).SinceHitMe = 0;
        a.Run(1.5f);
        const bool switched = pilot.Foe.Id == kFirstWingmanId;
        // Exactly one switch is expected, so the first choice of the player must not count as one,
        // and jumping back and forth between the two fails.
        CheckReport(checker,
                    fmt::format("targets: the player at 200 m and a wingman at 300 m, both in sight: the player first "
                                "({}); hit by the wingman, it switches to it within {:.1f} s ({}, {} switches)",
                                YesNo(playerFirst), pilot.Tuning.TargetRethinkSeconds, YesNo(switched),
                                pilot.Foe.Switches),
                    playerFirst && switched && pilot.Foe.Switches == 1);
    }
    // The wall has no part in the first five seconds. It stands ready for the spot at x = 80, to
    // which the wingman is moved later.
    PilotDuel a(mechClass, {{{70, 0, 110}, {90, 12, 116}}}, {0, 0, -100}, 0, {0, 0, 300}, TunedTo(1), 600);
    a.PlaceWingman({0, 0, 100}, 180);
    a.Run(5);
    const bool wingmanFirst = a.Enemy.Pilot.Foe.Id == kFirstWingmanId;
    // Seen from the enemy's start at (0, 300), the line to (80, 100) passes z = 116 at x = 73.6
    // and z = 110 at x = 76, so it runs through the wall, which spans x = 70 to 90.
    a.Wingman.Reset(mechClass, {80, 0, 100}, 180);
    a.Run(3);
    const std::vector<PilotContact>& memory = a.Enemy.Pilot.Senses.Memory;
    const auto contact = std::ranges::find(memory, kFirstWingmanId, &PilotContact::Id);
    // The wingman may have no entry in the memory. Both flags are then false, and the check fails
    // on known instead of reading past the end.
    const bool seen = contact != memory.end() && contact->Seen, known = contact != memory.end() && contact->Known;
    CheckReport(checker,
                fmt::format("targets: the wingman at 200 m first ({}); gone behind a wall with the player in sight at "
                            "400 m, it switches to the player within 3 s ({}; the wingman {} seen, still known: {})",
                            YesNo(wingmanFirst), a.TargetName(), seen ? "still" : "not", YesNo(known)),
                wingmanFirst && a.Enemy.Pilot.Foe.Id == kPlayerId && !seen && known);
}

// Runs the same braced scene at each difficulty and keeps the flank times for a comparison at the
// end. Only normal gets the closer look at timing, position and aim. A crouched player is tried
// last.
void CheckFlank(Checker& checker, const MechClass& mechClass) {
    float times[3];
    for (const int difficulty : {0, 1, 2}) {
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 130}, TunedTo(difficulty));
        a.Step({.BraceToggle = true});
        a.Run(50);
        // Stored before the continue below, because the comparison needs the times of all three
        // difficulties.
        times[difficulty] = a.FlankTime;
        if (difficulty != 1) continue;

        const EnemyPilotTuning& tuning = a.Enemy.Pilot.Tuning;
        const float reaction = tuning.Of(tuning.Reaction), wait = FlankWait(1);
        // The pilot has to pass both his reaction and the flank wait, so the longer one is the
        // lower bound, less 0.02 s for the size of a step. With 0.5 s and 1.5 s the flank would
        // have to start between 1.48 s and 3 s.
        CheckReport(checker,
                    fmt::format("flank: the player braces with the enemy in front: it flanks after {:.2f} s (reaction "
                                "{:.1f}, the flank wait {:.1f})",
                                a.FlankTime, reaction, wait),
                    a.FlankTime > 0 && a.FlankTime >= std::max(wait, reaction) - 0.02f && a.FlankTime < 3);
        // The angle off the legs' heading, from 0 to 180 whichever way he circled: a bearing of
        // 350 against a heading of 0 gives 10. Beyond the twist range the torso can't reach him
        // while the legs stay put.
        const float round = std::abs(Wrap180(BearingTo(a.Player.State().Position, a.Enemy.Controller.State().Position) -
                                             a.Player.State().LegHeading));
        CheckReport(checker,
                    fmt::format("flank: 50 s later it's {:.0f} degrees round from the braced player's legs (its torso "
                                "turns {:.0f})",
                                round, mechClass.TorsoTwistRange),
                    round > mechClass.TorsoTwistRange);
        // Some moving frames are required too, since a percentage says nothing about circling if
        // the enemy never moved.
        CheckReport(checker,
                    fmt::format("flank: circling, it kept the player within {:.0f} degrees of its torso {:.0f}% of the "
                                "way round ({:.1f} s moving)",
                                tuning.FrontConeDegrees, a.InConePercent(), a.MovingFrames * kArenaStep),
                    a.InConePercent() >= 90 && a.MovingFrames > 0);
    }
    // Because the times must fall from easy to hard and hard's must be above 0, all three are
    // positive, so a difficulty that never flanked can't pass.
    CheckReport(checker,
                fmt::format("flank: the difficulty's willingness: easy flanks after {:.2f} s, normal {:.2f}, hard "
                            "{:.2f} (the waits {:.1f}, {:.1f}, {:.1f} s)",
                            times[0], times[1], times[2], FlankWait(0), FlankWait(1), FlankWait(2)),
                times[0] > times[1] && times[2] < times[1] && times[2] > 0);

    PilotDuel a(mechClass, {}, {}, 0, {0, 0, 130}, TunedTo(1));
    a.Step({.CrouchToggle = true});
    a.Run(10);
    CheckReport(
        checker,
        fmt::format("flank: a crouched player too: it flanks after {:.2f} s ({})", a.FlankTime, a.Enemy.Pilot.Status),
        a.FlankTime > 0 && a.FlankTime < 5);
}

// Checks what a powered-down player changes for the pilot, first in his choice of target and then
// in how soon he flanks. A last scene watches the pilot's own reactor.
void CheckShutDownTarget(Checker& checker, const MechClass& mechClass) {
    int targets[2];
    // Two runs that differ only in the player's power, so a different target can come from nothing
    // else in the setup.
    for (const int shutDown : {0, 1}) {
        // The player stands 40 m to the side. The line from the enemy to him passes the wingman's
        // z = 50 at x = 20, so the wingman isn't straight in the way.
        PilotDuel a(mechClass, {}, {40, 0, -100}, 0, {0, 0, 200}, TunedTo(1), 600);
        a.PlaceWingman({0, 0, 50}, 180);
        if (shutDown) a.Player.PowerDown();
        a.Run(4);
        targets[shutDown] = a.Enemy.Pilot.Foe.Id;
    }
    const bool wingmanFirst = targets[0] == kFirstWingmanId, playerThen = targets[1] == kPlayerId;
    const EnemyPilotTuning tuning = TunedTo(1);
    CheckReport(checker,
                fmt::format("shut down (#187): a wingman at 150 m and the player at 300 m: the wingman ({}); the "
                            "player shut down: the player ({}, bonus {:.1f})",
                            YesNo(wingmanFirst), YesNo(playerThen), tuning.ShutdownTargetBonus),
                wingmanFirst && playerThen);
    {
        PilotDuel a(mechClass, {}, {}, 0, {0, 0, 130}, tuning);
        a.Player.PowerDown();
        // Stops at the first flank, so the status printed below is the one from that moment.
        // FlankTime is negative until then, and 10 s is the limit.
        for (float t = 0; t < 10 && a.FlankTime < 0; t += kArenaStep) a.Step();
        const float reaction = tuning.Of(tuning.Reaction), wait = FlankWait(1);
        CheckReport(checker,
                    fmt::format("shut down: the player slumped in front of it: it flanks after {:.2f} s (its reaction "
                                "{:.1f}, not the flank wait {:.1f}; {})",
                                a.FlankTime, reaction, wait, a.Enemy.Pilot.Status),
                    a.FlankTime > 0 && a.FlankTime >= reaction - 0.02f &&
                        a.FlankTime < std::max(reaction, wait) + 0.5f);
    }
    PilotDuel a(mechClass, {}, {}, 0, {0, 0, 250}, tuning);
    int trips = 0;
    bool running = true;
    for (float t = 0; t < 60; t += kArenaStep) {
        a.Step();
        // Counts the change from running to stopped, not the time spent down, so one shutdown
        // lasting many steps adds 1. That is why running is updated only after this line.
        trips += running && !a.Enemy.Heat.IsRunning();
        running = a.Enemy.Heat.IsRunning();
    }
    // Shots must be above 0, because a pilot who never fires would stay cool and prove nothing.
    CheckReport(checker,
                fmt::format("heat: on normal it never trips its own reactor (a minute's fight: {} shots, peak heat "
                            "{:.0f}, {} trips)",
                            a.Shots, a.PeakHeat, trips),
                a.Shots > 0 && trips == 0 && a.PeakHeat < 100);
}
