/*
 * Stages small simulated fights and reports whether several enemies share out roles, pass on
 * contacts and flank, then whether a lone pilot finds cover and fights on a given map. The squad
 * checks each build a SquadArena, step it by kArenaStep and read roles, states and contacts from
 * its squad. Within a step the player moves first, the colliders follow, the squad plans, and only
 * then do the members update and perhaps hurt the player. The map check uses a PilotArena instead,
 * which needs its map loaded before the player and the enemy are placed.
 */
#include "Checks/AiChecks.h"
#include "Checks/PilotArena.h"

#include "AI/EnemySquad.h"
#include "AI/PilotMath.h"
#include "Mech/BodyGeometry.h"
#include "Mech/Loadout.h"
#include "Mech/WorldCast.h"

using DirectX::XMFLOAT3;

// Several enemies against one player, and one enemy on the test maps.

namespace {

/// Enemies side by side 250 m before the player.
struct SquadArena {
    SquadArena(const MechClass& mechClass, int enemies, std::vector<Aabb> boxes = {})
        : Class(mechClass), Obstacles(std::move(boxes)) {
        // The order matters: the boxes go into World first because the navmesh is built from
        // World, and the squad is spawned last because it is handed the address of that navmesh.
        BuildBoxColliders(World, Obstacles);
        Navmesh.Build(World, kHalfExtent, Class);
        Player.Reset(Class, {}, 0);
        PlayerHealth.Reset(Class);
        // Heading 180 at z = 250 turns the squad back towards the player, who stands at the origin
        // with heading 0.
        Squad.Spawn(enemies, Class, DefaultLoadout(), {{0, 0, 250}, 180}, Tuning, {}, &Navmesh);
    }
    // The squad was handed the address of this arena's own Navmesh, so a copied arena could end up
    // with a squad that refers to another arena's mesh.
    SquadArena(const SquadArena&) = delete;

    void Step(const MechInput& input = {}) {
        // A destroyed player is restored at the start of the next step, so a long run keeps a live
        // target and Hits can go on rising.
        if (PlayerHealth.IsDestroyed()) PlayerHealth.Reset(Class);
        Player.Update(kArenaStep, input, Obstacles, kHalfExtent);
        // Taken after the player's update, so shots are tested against this step's pose. The
        // HitTarget below points into this array, which must stay unchanged until the squad has
        // updated.
        Player.State().SectionBoxes(PlayerBoxes);
        const Engine::ColliderId playerCollider = Colliders.Sync(World, kPlayerId, Player.State());
        for (const auto& member : Squad.Members)
            Colliders.Sync(World, member->Mech.Id, member->Mech.Controller.State());

        // Works on a copy because the player's box is an obstacle for the enemies only. Added to
        // Obstacles itself, it would pile up step by step and block the player with his own body.
        std::vector<Aabb> obstacles = Obstacles;
        obstacles.push_back(ObstacleBox(Player.State()));
        const HitTarget target{kPlayerId, PlayerBoxes.data(), PlayerBoxes.size(), Player.State().TorsoHeading};
        std::vector<WorldMech> mechs;
        AddWorldMech(mechs, kPlayerId, Player.State(), &PlayerHealth, playerCollider, "greyline", "you");
        // Planning comes before the member updates, so the pilots act on this step's plan and not
        // on the previous one.
        Squad.Plan(kArenaStep, Tuning);
        const EnemySquad::Frame frame{.Dt = kArenaStep,
                                      .World = {.Collision = &World,
                                                .Navmesh = &Navmesh,
                                                .Player = &Player.State(),
                                                .PlayerCollider = playerCollider,
                                                .Mechs = mechs},
                                      .Colliders = Colliders,
                                      .Obstacles = obstacles,
                                      .HalfExtent = kHalfExtent,
                                      .Shots = {&World, {&target, 1}, -1, {}, {}}};
        for (const auto& member : Squad.Members)
            Squad.Update(*member, frame,
                         [&](EnemyMech&, const Hit& hit, float damage, DamageType type, const WeaponDef&) {
                             // Shots that hit something else are dropped here, so Hits counts hits
                             // on the player alone and walls or squad mates cost him nothing.
                             if (hit.TargetId != kPlayerId) return;
                             PlayerHealth.ApplyDamage(hit.Section, hit.Facing, damage, type);
                             ++Hits;
                         });
        // Advanced last, so after Step it holds the end of the step just run: kArenaStep after the
        // first call.
        Time += kArenaStep;
    }

    // There is no range check: i must be below the number of enemies given to the constructor.
    EnemyMech& Enemy(std::size_t i) { return Squad.Members[i]->Mech; }
    // Members that can't fight are left out even if they still hold the role. That is why a
    // destroyed flanker doesn't hide a missing replacement in CheckRoles.
    int Count(SquadRole role) {
        return static_cast<int>(std::ranges::count_if(Squad.Members, [&](const auto& member) {
            return member->Mech.CanFight() && member->Mech.Pilot.Role == role;
        }));
    }

    static constexpr float kHalfExtent = 400;

    MechClass Class;
    std::vector<Aabb> Obstacles;
    Engine::CollisionWorld World;
    MechNavmesh Navmesh;
    MechColliders Colliders;
    MechController Player;
    MechHealth PlayerHealth;
    std::array<SectionBox, 9> PlayerBoxes;
    EnemyPilotTuning Tuning;
    EnemySquad Squad;
    int Hits = 0;
    float Time = 0;
};

// Runs one arena through two phases. For 30 s the player is braced and the roles must settle at
// one flanker and two suppressors; then the flanker is destroyed and the two survivors must get a
// new plan. The second phase depends on the roles left by the first.
void CheckRoles(Checker& checker, const MechClass& mechClass) {
    SquadArena a(mechClass, 3);
    float planned = -1;
    bool flankerFlanked = false, suppressorFlanked = false;
    for (float t = 0; t < 30; t += kArenaStep) {
        // The toggle is sent in the first step only, since t is exactly 0 just once. Sent again,
        // it would toggle the brace a second time.
        a.Step({.BraceToggle = t == 0});
        // Keeps the first moment with exactly one flanker. The -1 it starts from means that no
        // such plan came, and the report then fails on planned >= 0.
        if (planned < 0 && a.Count(SquadRole::Flank) == 1) planned = a.Time;
        // The conditional picks which of the two flags to set. Any role other than Flank counts as
        // a suppressor here, and one step in the flank state is enough to set a flag for good.
        for (const auto& member : a.Squad.Members)
            if (member->Mech.Pilot.State == PilotState::Flank)
                (member->Mech.Pilot.Role == SquadRole::Flank ? flankerFlanked : suppressorFlanked) = true;
    }
    CheckReport(checker,
                fmt::format("squad: three enemies, the player braced: the plan ({}) gives one the flank role and two "
                            "hold and suppress, {:.2f} s in ({} plans)",
                            a.Squad.RolesText(), planned, a.Squad.PlanNumber()),
                a.Count(SquadRole::Flank) == 1 && a.Count(SquadRole::Suppress) == 2 && planned >= 0);
    CheckReport(checker,
                fmt::format("squad: the flanker flanks ({}); the suppressors never do ({}); {} hits on the player in "
                            "30 s",
                            YesNo(flankerFlanked), suppressorFlanked ? "one did" : "right", a.Hits),
                flankerFlanked && !suppressorFlanked);

    const auto& members = a.Squad.Members;
    // May be the end iterator if no member has the role, so it is compared with end before it is
    // used, and the last report fails in that case instead of reading a missing member.
    const auto flanker =
        std::ranges::find_if(members, [](const auto& member) { return member->Mech.Pilot.Role == SquadRole::Flank; });
    // Read before the flanker is destroyed, so that a higher number afterwards proves a plan made
    // because of, or at least after, the loss.
    const int plans = a.Squad.PlanNumber();
    if (flanker != members.end())
        (*flanker)->Mech.Health.ApplyDamage(MechSection::CenterTorso, MechFacing::Front, 10000, DamageType::Ballistic);
    for (float t = 0; t < 1; t += kArenaStep) a.Step();
    const auto living = std::ranges::count_if(members, [](const auto& member) { return member->Mech.CanFight(); });
    CheckReport(checker,
                fmt::format("squad: the flanker destroyed: a new plan within a second ({} -> {} plans: {}), the flank "
                            "role on one of the {} living",
                            plans, a.Squad.PlanNumber(), a.Squad.RolesText(), living),
                flanker != members.end() && a.Squad.PlanNumber() > plans && a.Count(SquadRole::Flank) == 1 &&
                    living == 2);
}

void CheckSharedContacts(Checker& checker, const MechClass& mechClass) {
    // The two walls leave a gap from x = -10 to 10, through which the lead can see. An enemy at x
    // = 30, z = 250 looking at the origin would cross z = 225 at x = 27, which is inside the right
    // wall.
    SquadArena a(mechClass, 3, {{{10, 0, 225}, {50, 12, 231}}, {{-50, 0, 225}, {-10, 12, 231}}});
    // Has to come before the first step, so that what the pilots know at the end was found out
    // during these two seconds.
    for (const auto& member : a.Squad.Members) member->Mech.Pilot.ResetForMission();
    for (float t = 0; t < 2; t += kArenaStep) a.Step();
    int know = 0, see = 0;
    for (const std::size_t i : {1, 2}) {
        // Known and Seen add 1 each when true. The check wants know == 2 with see == 0, which only
        // shared knowledge can give, as neither wingman saw the player himself.
        know += a.Enemy(i).Pilot.Foe.Known;
        see += a.Enemy(i).Pilot.Foe.Seen;
    }
    const std::size_t contacts = a.Squad.Members.front()->Plan.Contacts.size();
    CheckReport(checker,
                fmt::format("squad: nobody briefed, the others behind walls: the lead sees the player ({}), the two "
                            "others know of it without seeing it ({} know, {} see; the squad's contacts: {})",
                            YesNo(a.Enemy(0).Pilot.Foe.Seen), know, see, contacts),
                a.Enemy(0).Pilot.Foe.Seen && know == 2 && see == 0 && contacts > 0);
}

// Puts the second enemy at the player's side while he keeps his torso on the lead, and waits up to
// 20 s for it to flank. The reason in the pilot's status text is checked as well as the flanking.
void CheckEngagedElsewhere(Checker& checker, const MechClass& mechClass) {
    SquadArena a(mechClass, 2);
    EnemyMech& member = a.Enemy(1);
    const XMFLOAT3 side{200, 0, 100};
    // From the origin this spot lies about 63 degrees off the player's starting heading. The
    // bearing back to the origin makes the enemy face him.
    member.Controller.Reset(mechClass, side, BearingTo(side, {}));
    float time = -1;
    std::string status;
    for (float t = 0; t < 20; t += kArenaStep) {
        const float bearing = BearingTo(a.Player.State().Position, a.Enemy(0).Controller.State().Position);
        // Wrap180 picks the shorter way round and Limit allows at most 2 degrees a step: an error
        // of 30 degrees asks for 2, an error of -1 asks for -1.
        a.Step({.AimYawDelta = Limit(Wrap180(bearing - a.Player.State().TorsoHeading), -2, 2)});
        // Only the first step in the flank state is recorded. The status is copied then, because
        // later steps may replace it.
        if (time >= 0 || member.Pilot.State != PilotState::Flank) continue;
        time = a.Time;
        status = member.Pilot.Status;
    }
    // Indexed by the number behind SquadRole, so the names must keep the order of the enum's
    // values.
    constexpr const char* kRoles[] = {"none", "suppress", "flank"};
    CheckReport(checker,
                fmt::format("squad: the player's torso on the lead: the enemy on its side (role {}) flanks it as "
                            "engaged with another target ({} at {:.1f} s: {})",
                            kRoles[static_cast<int>(member.Pilot.Role)], YesNo(time >= 0), time, status),
                status.find("engaged with another target") != std::string::npos);
}

} // namespace

void CheckEnemySquad(Checker& checker, const MechClass& mechClass) {
    CheckRoles(checker, mechClass);
    CheckSharedContacts(checker, mechClass);
    CheckEngagedElsewhere(checker, mechClass);
}

void CheckPilotOnMap(Checker& checker, const MechClass& mechClass, const char* map) {
    PilotArena a(mechClass);
    // Without a map there is no ground to place anyone on, so a failed load counts as one failed
    // check and ends the function.
    if (!a.LoadMap(map)) return CheckReport(checker, fmt::format("{}: the map loads", map), false);
    const EnemyPilotTuning tuning;
    a.PlacePlayer(a.Spawn, a.SpawnHeading);
    const SpawnPoint spawn = FindSpawnPoint(a.World, &a.Navmesh, a.Spawn, a.SpawnHeading, tuning.SpawnDistance,
                                            tuning.CoverMinHeight, a.Dummies);
    a.PlaceEnemy(spawn.Position, tuning);
    // No step has run yet, so both colliders are put in place by hand before the cover search
    // looks at the world.
    a.Colliders.Sync(a.World, kPlayerId, a.Player.State());
    a.Colliders.Sync(a.World, a.Enemy.Id, a.Enemy.Controller.State());
    // The result may be empty. It is dereferenced only in the branch of the message where cover
    // was found, and an empty result fails the check.
    const auto cover = a.Enemy.Pilot.SearchCover(a.EnemySelf(), a.MakePilotWorld(), true);
    const Engine::NavBuildSummary& mesh = a.Navmesh.Summary();
    CheckReport(
        checker,
        fmt::format("{}: the navmesh ({} polygons, {:.1f} ms); the enemy spawns {:.0f} m out at ({:.0f}, "
                    "{:.0f}), {}",
                    map, mesh.Polygons, mesh.Milliseconds, GroundDistance(a.Spawn, spawn.Position), spawn.Position.x,
                    spawn.Position.z,
                    cover ? fmt::format("cover with a shot {:.0f} m from it", GroundDistance(spawn.Position, *cover))
                          : std::string("no cover within reach")),
        a.Navmesh.IsBuilt() && cover);

    a.Run(60);
    CheckReport(checker,
                fmt::format("{}: in a minute against a player at its spawn it fought from cover ({}) and fired {} "
                            "shots ({} hits on the player)",
                            map, YesNo(a.CoverEngaged), a.Shots, a.PlayerHits),
                a.CoverEngaged && a.Shots > 0);
    // The divisor is at least 1, so a run without updates gives 0 and not a division by zero. Only
    // the average is held to the budget; the worst frame is just printed.
    const double average = a.UpdateMsSum / std::max(1, a.Updates);
    CheckReport(checker,
                fmt::format("{}: CPU per frame {:.4f} ms on average (its pilot {:.4f}), {:.3f} ms at worst (budget 0.5 "
                            "ms on average)",
                            map, average, a.PilotMsSum / std::max(1, a.Updates), a.UpdateMsMax),
                average < 0.5);
}
