/*
 * Steps one idle player and a group of AI mechs at a fixed rate, and tallies who hit and who
 * targeted whom. A step revives the destroyed, syncs colliders, builds one list of mechs and hit
 * targets, then lets each enemy act on it in turn. Damage comes back through a callback during an
 * enemy's update, so health and tallies change while the step is still running. The spot finders
 * read the navmesh, which LoadMap or MakeOpenGround builds.
 */
#include "Checks/SideArena.h"

#include "AI/PilotMath.h"
#include "Checks/PilotArena.h"
#include "Mech/BodyGeometry.h"
#include "Mech/FighterIds.h"
#include "Mech/Loadout.h"

using DirectX::XMFLOAT3;

namespace {

// Damage adds up from step to step until the mech is destroyed; only then is its health made new.
// The tallies are not touched.
void Mend(MechHealth& health, const MechClass& mechClass) {
    if (health.IsDestroyed()) health.Reset(mechClass);
}

} // namespace

SideArena::SideArena(const MechClass& mechClass) : Class(mechClass) {
    PlacePlayer({}, 0);
}

bool SideArena::LoadMap(std::string_view name) {
    const std::filesystem::path path = FindMapPath(name);
    // Both failures return before the extent, the navmesh and the player are changed.
    if (path.empty() || !Map.LoadMap(path)) return false;
    HalfExtent = Map.HalfExtent;
    Navmesh.Build(Map.Collision, HalfExtent, Class);
    PlacePlayer(Map.Spawn, Map.SpawnHeading);
    return true;
}

void SideArena::MakeOpenGround(float halfExtent) {
    HalfExtent = halfExtent;
    // Builds over whatever collision Map holds at the time. Unlike LoadMap, this leaves the player
    // where it is.
    Navmesh.Build(Map.Collision, HalfExtent, Class);
}

void SideArena::PlacePlayer(const XMFLOAT3& position, float heading) {
    Player.Reset(Class, position, heading);
    PlayerHealth.Reset(Class);
}

EnemyMech& SideArena::SpawnEnemy(std::string_view faction, const XMFLOAT3& position, const XMFLOAT3& facing,
                                 const EnemyPilotTuning& tuning, int seed) {
    EnemyMech& enemy = *Enemies.emplace_back(std::make_unique<EnemyMech>());
    // The new mech is already in the list, hence the -1: the third one gets kFirstEnemyId + 2. The
    // tallies are keyed by these ids.
    enemy.Id = kFirstEnemyId + static_cast<int>(Enemies.size()) - 1;
    enemy.Seed = seed;
    enemy.Pilot.Faction = faction;
    enemy.Setup(Class, DefaultLoadout(), position, BearingTo(position, facing), tuning, facing);
    return enemy;
}

XMFLOAT3 SideArena::FindEnemySpot() {
    return FindSpawnPoint(Map.Collision, &Navmesh, Map.Spawn, Map.SpawnHeading, 250, 5).Position;
}

XMFLOAT3 SideArena::TurnedSpot(const XMFLOAT3& spot) {
    // The root of 0.5 is both the sine and the cosine of 45 degrees. An offset of (0, 100) becomes
    // (70.7, 70.7): the distance is kept, and +z turns toward +x.
    const float c = std::sqrt(0.5f), x = spot.x - Map.Spawn.x, z = spot.z - Map.Spawn.z;
    XMFLOAT3 turned{Map.Spawn.x + (x + z) * c, 0, Map.Spawn.z + (z - x) * c};
    Navmesh.GetNavigation().Mesh.FindNearestPoly(turned, {20, 2, 20}, &turned);
    return turned;
}

// ---- The step ------------------------------------------------------------------------------------------------------

void SideArena::Step() {
    // Mending comes first, so a mech destroyed in this step still reads as destroyed when Step
    // returns.
    Mend(PlayerHealth, Class);
    Player.Update(kStep, {}, Map.Obstacles, HalfExtent);
    std::array<SectionBox, 9> boxes;
    Player.State().SectionBoxes(boxes);
    Colliders.Sync(Map.Collision, kPlayerId, Player.State());
    for (const auto& enemy : Enemies) {
        Mend(enemy->Health, Class);
        Colliders.Sync(Map.Collision, enemy->Id, enemy->Controller.State());
    }

    std::vector<WorldMech> mechs;
    // The player's entry points into the local boxes, which therefore have to outlive the enemy
    // loop below.
    std::vector<HitTarget> targets{{kPlayerId, boxes.data(), boxes.size(), Player.State().TorsoHeading}};
    AddWorldMech(mechs, kPlayerId, Player.State(), &PlayerHealth, Colliders.Find(kPlayerId), "greyline", "you");
    for (const auto& enemy : Enemies) {
        // Without relations everybody who is listed is an enemy.
        if (TellRelations)
            AddWorldMech(mechs, enemy->Id, enemy->Controller.State(), &enemy->Health, Colliders.Find(enemy->Id),
                         enemy->Pilot.Faction, "mech");
        targets.push_back(enemy->MakeHitTarget());
    }
    const PilotWorld world{.Collision = &Map.Collision,
                           .Navmesh = &Navmesh,
                           .Player = &Player.State(),
                           .PlayerCollider = Colliders.Find(kPlayerId),
                           .Mechs = mechs,
                           .Relations = TellRelations ? &Relations : nullptr};

    for (const auto& enemy : Enemies) {
        // Rebuilt for each enemy because those earlier in the list have already moved in this
        // step. Its own box is left out, or it would block itself.
        std::vector<Aabb> obstacles(Map.Obstacles.begin(), Map.Obstacles.end());
        obstacles.push_back(ObstacleBox(Player.State()));
        for (const auto& other : Enemies)
            if (other != enemy) other->AppendBounds(obstacles);
        const ShotWorld shots{
            &Map.Collision, targets, -1, {}, [&](const Hit& hit, float damage, DamageType type, const WeaponDef&) {
                TakeHit(*enemy, hit, damage, type);
            }};
        enemy->Update(kStep, world, Colliders.Find(enemy->Id), obstacles, HalfExtent, shots);
        Record(*enemy);
    }
}

// The hit is counted before relations are looked at, so Hits includes those on friends that do no
// damage. The player takes damage from any faction. TellRelations has no say here: it only decides
// what the pilots are told.
void SideArena::TakeHit(const EnemyMech& shooter, const Hit& hit, float damage, DamageType type) {
    ++HitCounts[{shooter.Id, hit.TargetId}];
    if (hit.TargetId == kPlayerId) {
        PlayerHealth.ApplyDamage(hit.Section, hit.Facing, damage, type);
        return;
    }
    const auto target = std::ranges::find_if(Enemies, [&](const auto& enemy) { return enemy->Id == hit.TargetId; });
    if (target == Enemies.end()) return;
    EnemyMech& mech = **target;
    if (Relations.Between(mech.Pilot.Faction, shooter.Pilot.Faction) != Relation::Hostile) return;
    mech.Health.ApplyDamage(hit.Section, hit.Facing, damage, type);
    mech.Pilot.FeelHitFrom(shooter.Id, shooter.Controller.State().Position);
}

// Targets is a set, so a foe held for many steps is entered once.
void SideArena::Record(const EnemyMech& enemy) {
    const EnemyPilot& pilot = enemy.Pilot;
    if (pilot.Foe.Id < 0) return;
    Targets[enemy.Id].insert(pilot.Foe.Id);
    if (pilot.Foe.Seen && pilot.State == PilotState::Engage && pilot.Foe.Target)
        EngagementRanges[enemy.Id].push_back(
            GroundDistance(enemy.Controller.State().Position, pilot.Foe.Target->Position));
}

// Uses find because the map's index operator would insert an entry; a pair without hits gives 0.
int SideArena::Hits(int shooter, int target) const {
    const auto count = HitCounts.find({shooter, target});
    return count == HitCounts.end() ? 0 : count->second;
}

bool SideArena::Targeted(int id, int target) const {
    const auto targets = Targets.find(id);
    return targets != Targets.end() && targets->second.contains(target);
}
