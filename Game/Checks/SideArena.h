#pragma once

#include "AI/EnemyMech.h"
#include "Factions/FactionRelations.h"
#include "World/GameWorld.h"
#include "World/MechColliders.h"

#include <map>
#include <memory>
#include <set>

/// A player who stands still and AI mechs of any faction, who may also fight each other.
class SideArena {
public:
    static constexpr float kStep = 1 / 60.0f;

    explicit SideArena(const MechClass& mechClass);
    SideArena(const SideArena&) = delete;

    /// Also puts the player at the map's start. False when there is no such map.
    bool LoadMap(std::string_view name);
    void MakeOpenGround(float halfExtent);
    void PlacePlayer(const DirectX::XMFLOAT3& position, float heading);
    EnemyMech& SpawnEnemy(std::string_view faction, const DirectX::XMFLOAT3& position, const DirectX::XMFLOAT3& facing,
                          const EnemyPilotTuning& tuning, int seed);
    /// Behind cover 250 m from the map's start.
    DirectX::XMFLOAT3 FindEnemySpot();
    /// The same place turned by 45 degrees about the start, where one can walk.
    DirectX::XMFLOAT3 TurnedSpot(const DirectX::XMFLOAT3& spot);

    void Step();
    void Run(float seconds) {
        for (float time = 0; time < seconds; time += kStep) Step();
    }

    int Hits(int shooter, int target) const;
    /// Whether it ever chose the other as its target.
    bool Targeted(int id, int target) const;

    GameWorld Map;
    MechNavmesh Navmesh;
    MechColliders Colliders;
    float HalfExtent = 600;
    MechClass Class;
    MechController Player;
    MechHealth PlayerHealth;
    std::vector<std::unique_ptr<EnemyMech>> Enemies;

    bool TellRelations = true; ///< To the pilots.
    FactionRelations Relations;

    std::map<int, std::set<int>> Targets;
    std::map<std::pair<int, int>, int> HitCounts;       ///< By shooter and target.
    std::map<int, std::vector<float>> EngagementRanges; ///< One for each step of fighting.

private:
    void TakeHit(const EnemyMech& shooter, const Hit& hit, float damage, DamageType type);
    void Record(const EnemyMech& enemy);
};
