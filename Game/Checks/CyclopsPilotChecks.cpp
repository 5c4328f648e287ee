/*
 * Drives AI-piloted Cyclops mechs through short simulated fights and reports whether their eyes,
 * torsos and guns behave. Each check builds its own PilotField, so only the checker is shared
 * between them. The first two let the field step an enemy it holds and read that enemy's pilot and
 * eye after each step. The last spawns a squad of its own, so it has to update the members itself
 * within each step. What the loops gather ends in one report per check.
 */
#include "Checks/CyclopsChecks.h"

#include "Checks/PilotField.h"

#include "AI/EnemySquad.h"
#include "AI/PilotMath.h"
#include "Mech/Loadout.h"

using DirectX::XMFLOAT3;

// What AI pilots make of the Cyclops: its eye finds the player before its torso does, and three of them hunt together.

namespace {

// The times stay at -1 until their event happens, which also makes them latch: just the first step
// that meets the condition is recorded. To pass, the eye must lock within 0.4 s of the first
// sighting and no later than the torso comes within 5 degrees. A torso that never gets that close
// in the 6 s passes too.
void CheckSeeing(Checker& checker, const MechClass& cyclops) {
    const XMFLOAT3 place = PointAt(200, 50);
    PilotField field(place, 180);
    EnemyMech& enemy = field.AddEnemy(cyclops, CyclopsLoadout());
    float seen = -1, locked = -1, square = -1, offAtLock = 0, eyeOff = 0;
    bool onTarget = true;
    for (float time = 0; time < 6; time += kFieldStep) {
        field.Step();
        const float bearing = BearingTo(enemy.Controller.State().Position, place);
        // Headings wrap round, so the difference is folded to at most half a turn: 350 against 10
        // counts as 20 degrees, not 340.
        const float off = std::abs(Wrap180(enemy.Controller.State().TorsoHeading - bearing));
        if (enemy.Pilot.Foe.Seen && seen < 0) seen = time;
        if (enemy.Eye.Tracking && enemy.Eye.Locked && locked < 0) {
            locked = time;
            offAtLock = off;
        }
        if (off <= 5 && square < 0) square = time;
        // The eye's error counts from 0.4 s after the first sighting, the same time the lock is
        // allowed, so its swing onto the player isn't held against it. Its yaw is relative to the
        // torso, hence the torso's heading is added before comparing with the bearing.
        if (seen >= 0 && time >= seen + 0.4f && enemy.Pilot.Foe.Seen)
            eyeOff =
                std::max(eyeOff, std::abs(Wrap180(enemy.Controller.State().TorsoHeading + enemy.Eye.Yaw - bearing)));
        if (enemy.EyeTarget) onTarget &= GroundDistance(*enemy.EyeTarget, place) < 0.01f;
    }
    CheckReport(checker,
                fmt::format("pilot: it sees the player (50 degrees right, 200 m) at {:.2f} s; the eye locks on at "
                            "{:.2f} s, the torso {:.0f} degrees off it then (square to it at {:.2f} s); while it sees "
                            "it the eye stays within {:.2f} degrees of it",
                            seen, locked, offAtLock, square, eyeOff),
                seen >= 0 && locked >= seen && locked - seen <= 0.4f && (square < 0 || square >= locked) &&
                    eyeOff <= 2 && onTarget);
}

void CheckSearching(Checker& checker, const MechClass& cyclops) {
    // The first loop needs the player unseen throughout, so it starts 1800 m out.
    PilotField field({0, 0, 1800}, 180);
    EnemyMech& enemy = field.AddEnemy(cyclops, LoadLoadout("Cyclops").value_or(std::vector<WeaponMount>{}));
    bool searches = true;
    float low = 0, high = 0, locked = -1;
    for (float time = 0; time < 4; time += kFieldStep) {
        field.Step();
        searches &= !enemy.Pilot.Foe.Seen && !enemy.Eye.Tracking;
        low = std::min(low, enemy.Eye.Yaw);
        high = std::max(high, enemy.Eye.Yaw);
    }
    const XMFLOAT3& here = enemy.Controller.State().Position;
    // The enemy keeps its state, so the eye starts from wherever its sweep had got to. 40 m across
    // and 300 m along puts the player at a bearing of about 7.6 degrees. The next loop's clock
    // starts at zero, so the lock time counts from this move.
    field.Player.Reset(field.Player.State().Class, {here.x + 40, 0, here.z + 300}, 180);
    for (float time = 0; time < 4 && locked < 0; time += kFieldStep) {
        field.Step();
        if (enemy.Eye.Tracking && enemy.Eye.Locked) locked = time;
    }
    CheckReport(checker,
                fmt::format("pilot: the player out of sight, the eye searches ({}), sweeping {:.0f} to {:.0f} degrees; "
                            "the player 300 m ahead, the eye is on it after {:.2f} s",
                            YesNo(searches), low, high, locked),
                searches && high - low >= 100 && locked >= 0 && locked <= 2);
}

void CheckThree(Checker& checker, const MechClass& cyclops) {
    PilotField field({}, 0);
    EnemySquad squad;
    squad.Spawn(3, cyclops, CyclopsLoadout(), {{0, 0, 250}, 180}, {}, {}, nullptr);
    std::vector<EnemyMech*> mechs;
    // These pointers reach into the squad's members, so the squad must keep its members for as
    // long as they are used.
    for (const auto& member : squad.Members) mechs.push_back(&member->Mech);
    float apart = 1e9f;
    for (const EnemyMech* a : mechs)
        for (const EnemyMech* b : mechs)
            if (a != b)
                apart = std::min(apart, GroundDistance(a->Controller.State().Position, b->Controller.State().Position));

    std::map<int, int> rounds;
    for (float time = 0; time < 12; time += kFieldStep) {
        field.Step();
        for (const EnemyMech* mech : mechs) field.Colliders.Sync(field.World, mech->Id, mech->Controller.State());
        // The frame below holds views of body and target, not copies, so both must outlive it.
        const Aabb body = ObstacleBox(field.Player.State());
        const HitTarget target = field.PlayerTarget();
        const EnemySquad::Frame frame{.Dt = kFieldStep,
                                      .World = field.MakePilotWorld(),
                                      .Colliders = field.Colliders,
                                      .Obstacles = {&body, 1},
                                      .HalfExtent = kFieldHalfExtent,
                                      .Shots = {&field.World, {&target, 1}, -1, {}, {}}};
        for (const auto& member : squad.Members)
            squad.Update(*member, frame, [&](EnemyMech& shooter, const Hit& hit, float, DamageType, const WeaponDef&) {
                if (hit.TargetId == kPlayerId) ++field.Hits[shooter.Id];
            });
        // ShotsThisFrame covers one update, so it has to be added up after each.
        for (const EnemyMech* mech : mechs) rounds[mech->Id] += mech->Weapons.ShotsThisFrame;
    }
    std::string tally;
    bool allHit = true, allLocked = true;
    for (const EnemyMech* mech : mechs) {
        const int fired = rounds[mech->Id], hits = field.Hits[mech->Id];
        tally += fmt::format("{}{}: {} rounds, {} hits", tally.empty() ? "" : "; ", mech->Id, fired, hits);
        // Each mech has to fire and hit by itself; one good shot can't carry the squad. The locks
        // are read once, as they stand after the last step.
        allHit &= fired > 0 && hits > 0;
        allLocked &= mech->Eye.Tracking && mech->Eye.Locked;
    }
    CheckReport(checker,
                fmt::format("a squad of 3 Cyclops: ids {} and {}, {:.0f} m apart at least; in 12 s each fires at the "
                            "player ({}); every eye on it ({})",
                            mechs[1]->Id, mechs[2]->Id, apart, tally, YesNo(allLocked)),
                mechs[1]->Id == 51 && mechs[2]->Id == 52 && apart >= 18 && allHit && allLocked);
}

} // namespace

void CheckCyclopsPilots(Checker& checker, const MechClass& cyclops) {
    CheckSeeing(checker, cyclops);
    CheckSearching(checker, cyclops);
    CheckThree(checker, cyclops);
}
