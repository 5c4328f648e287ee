/*
 * Lets an enemy pilot fight a player who doesn't move, once with grabbing switched on and once
 * off, and compares the two. A ClawEncounter plays itself out while it is constructed, so
 * CheckClawPilot only reads the totals. Within a step the player and the colliders are brought up
 * to date first, then the enemy moves and fires, and its claw acts last.
 */
#include "Checks/ClawGrabChecks.h"

#include "Checks/MechFixtures.h"

#include "AI/EnemyMech.h"
#include "Mech/BodyGeometry.h"
#include "Mech/Loadout.h"
#include "World/MechColliders.h"

namespace {

/// An enemy Bulwark 40 m before a player who stands there and takes it.
struct ClawEncounter {
    // Runs until the throw or for 40 s at most. Step uses all the members, which is possible here
    // because they are constructed before the body runs.
    ClawEncounter(const MechClass& bulwark, const MechClass& medium, bool grab) : Player(PlaceMech(medium)) {
        EnemyPilotTuning tuning;
        tuning.Difficulty = 2;
        tuning.Grab = grab;
        Enemy.Setup(bulwark, BulwarkLoadout(), {0, 0, 40}, 180, tuning, Player.State().Position);
        for (float time = 0; time < 40 && !Thrown; time += kCheckStep) Step();
    }
    ClawEncounter(const ClawEncounter&) = delete;

    void Step() {
        constexpr float kHalfExtent = 500;
        Player.Update(kCheckStep, {}, {}, kHalfExtent);
        // The hit target below points into Boxes, so they must be renewed after the player's
        // update and before the enemy fires.
        Player.State().SectionBoxes(Boxes);
        const Engine::ColliderId playerCollider = Colliders.Sync(World, kPlayerId, Player.State());
        const Engine::ColliderId collider = Colliders.Sync(World, Enemy.Id, Enemy.Controller.State());
        const HitTarget target{kPlayerId, Boxes.data(), Boxes.size(), Player.State().TorsoHeading};
        // Guns and claw report through this one handler; only melee damage is added up, which
        // keeps gunfire out of Crushed.
        const HitHandler onHit = [this](const Hit&, float damage, DamageType, const WeaponDef& weapon) {
            if (weapon.Is(WeaponKind::Melee)) Crushed += damage;
        };
        std::vector<Aabb> obstacles;
        // A held player is no obstacle, otherwise the enemy would have to steer around the mech it
        // carries.
        if (!Player.State().Held) obstacles.push_back(ObstacleBox(Player.State()));
        Enemy.Update(kCheckStep, {.Collision = &World, .Player = &Player.State(), .PlayerCollider = playerCollider},
                     collider, obstacles, kHalfExtent, {&World, {&target, 1}, -1, {}, onHit});
        const GrabTarget prey{.Id = kPlayerId,
                              .Mech = &Player,
                              .Position = Player.State().Position,
                              .Radius = Player.State().Class.Radius(),
                              .Mass = Player.State().Class.Mass};
        // Follows Enemy.Update, so the claw works from the pilot's decisions and position of the
        // same frame.
        Enemy.UpdateClaw(kCheckStep, {&prey, 1}, nullptr, onHit);
        Grabbed |= Player.State().Held;
        if (Player.State().Held) HeldSeconds += kCheckStep;
        // Takes the event and clears it, so one throw isn't seen again in a later step.
        Thrown |= std::exchange(Enemy.Claw.LastEvent, GrabEvent::None) == GrabEvent::Thrown;
    }

    Engine::CollisionWorld World;
    MechColliders Colliders;
    MechController Player;
    std::array<SectionBox, 9> Boxes;
    EnemyMech Enemy;
    bool Grabbed = false, Thrown = false;
    float Crushed = 0, HeldSeconds = 0;
};

} // namespace

void CheckClawPilot(Checker& checker, const MechClass& bulwark, const MechClass& medium) {
    const ClawEncounter on(bulwark, medium, true), off(bulwark, medium, false);
    const EnemyPilotTuning defaults;
    // The encounter changes only Difficulty and Grab, so the hold time can be compared with the
    // default GrabHoldSeconds, give or take 0.1 s.
    CheckReport(
        checker,
        fmt::format("the enemy pilot, grab on: closes in, grabs the player ({}), crushes it ({:.0f}) and throws "
                    "it ({}) after {:.1f} s held",
                    YesNo(on.Grabbed), on.Crushed, YesNo(on.Thrown), on.HeldSeconds),
        on.Grabbed && on.Thrown && on.Crushed > 0 && IsNear(on.HeldSeconds, defaults.GrabHoldSeconds, 0.1f));
    // Without a throw to end it, the second encounter lasts the full 40 s, time enough for a grab
    // to show.
    CheckReport(
        checker,
        fmt::format("grab off (the default: {}): it never grabs ({})", YesNo(defaults.Grab), YesNo(off.Grabbed)),
        !defaults.Grab && !off.Grabbed);
}
