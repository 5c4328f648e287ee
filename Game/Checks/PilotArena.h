#pragma once

#include "Checks/Checker.h"

#include "AI/EnemyMech.h"
#include "World/GameWorld.h"
#include "World/MechColliders.h"

// Where AI pilots are judged: a player who is moved by the scenario, an enemy with a pilot, perhaps a wingman who only
// stands there, and boxes on flat ground or a map.

inline constexpr float kArenaStep = 1.0f / 60;

EnemyPilotTuning TunedTo(int difficulty);
/// "weapons/legs/systems"
std::string SplitText(const PowerSplit& split);
/// Shoots away a mech's front armour in some sections.
void StripFront(MechHealth& health, std::initializer_list<int> sections);

class PilotArena {
public:
    explicit PilotArena(const MechClass& mechClass);
    PilotArena(const PilotArena&) = delete;

    void Build(std::vector<Aabb> boxes, float halfExtent = 300);
    /// Also sets the player's start. False when there is no such map.
    bool LoadMap(std::string_view name);
    void PlacePlayer(const DirectX::XMFLOAT3& position, float heading);
    /// Facing the player, who is where its pilot was told.
    void PlaceEnemy(const DirectX::XMFLOAT3& position, const EnemyPilotTuning& tuning);
    void PlaceWingman(const DirectX::XMFLOAT3& position, float heading);

    PilotWorld MakePilotWorld();
    PilotSelf EnemySelf() const;
    void Step(const MechInput& input = {});
    /// The input is asked for every step, with the seconds so far.
    template <typename F>
    void Run(float seconds, const F& input) {
        for (float t = 0; t < seconds; t += kArenaStep) Step(input(t));
    }
    void Run(float seconds) {
        Run(seconds, [](float) { return MechInput{}; });
    }
    /// Holds the enemy's heat at a value.
    void RunAtHeat(float seconds, float heat) {
        Run(seconds, [&](float) {
            Enemy.Heat.Heat = heat;
            return MechInput{};
        });
    }

    /// Share of the way, in percent, that it had its target before its torso.
    float InConePercent() const { return MovingFrames ? 100.0f * MovingInConeFrames / MovingFrames : 0; }
    const char* StateName() const { return PilotStateName(Enemy.Pilot.State); }
    const char* TargetName() const { return Enemy.Pilot.Foe.Target ? Enemy.Pilot.Foe.Target->Label.c_str() : "none"; }

    Engine::CollisionWorld World;
    MechNavmesh Navmesh;
    MechColliders Colliders;
    std::vector<Aabb> Obstacles;
    float HalfExtent = 300, Time = 0;
    MechClass Class;
    MechController Player, Wingman;
    MechHealth PlayerHealth, WingmanHealth;
    MechHeat PlayerHeat, WingmanHeat;
    std::array<SectionBox, 9> PlayerBoxes, WingmanBoxes;
    EnemyMech Enemy;
    std::vector<WeaponMount> Loadout;
    bool HasWingman = false, KeepPlayerAlive = true, KeepWingmanAlive = true;

    // Of a loaded map.
    DirectX::XMFLOAT3 Spawn;
    float SpawnHeading = 0;
    std::vector<DirectX::XMFLOAT3> Dummies;

    // What the scenarios judge. Times are -1 until they happen.
    int Shots = 0, BeamShots = 0, OtherShots = 0, BracedShots = 0, ShotsBeforeCover = 0;
    std::vector<float> CannonHits, ShotErrors;
    float BeamDamage = 0, BeamCenterDamage = 0;
    int Burns = 0, BeamFrames = 0;
    double BeamOffSum = 0;
    int PlayerHits = 0, WingmanHits = 0, Strikes = 0;
    float FirstSightTime = -1, FirstShotTime = -1, FirstStrikeTime = -1, InCoverTime = -1, FlankTime = -1;
    bool EverSaw = false, SoughtCover = false, CoverEngaged = false, ClosedIn = false, ShieldRaised = false;
    bool BracedEngaged = false, CrouchedEngaged = false, CrouchedInOpen = false, BracedInOpen = false;
    bool EverCrouched = false, EverBraced = false, MovedCrouchedOrBraced = false, Reversed = false,
         OverrideHeld = false;
    int FlushFrames = 0, MovingFrames = 0, MovingInConeFrames = 0, Updates = 0;
    float BlockedSeconds = 0, ClosestDistance = 1e9f, PeakHeat = 0;
    double UpdateMsSum = 0, UpdateMsMax = 0, PilotMsSum = 0;

private:
    void TakeHit(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon);
    void Record();

    std::vector<WorldMech> m_Mechs;
    std::vector<Aabb> m_FrameObstacles;
    std::vector<float> m_Cooldowns;
    bool m_BeamWasOn = false;
};

/// An arena that is ready: boxes, the player and the enemy.
struct PilotDuel : PilotArena {
    PilotDuel(const MechClass& mechClass, std::vector<Aabb> boxes, const DirectX::XMFLOAT3& player, float heading,
              const DirectX::XMFLOAT3& enemy, const EnemyPilotTuning& tuning, float halfExtent = 300)
        : PilotArena(mechClass) {
        Build(std::move(boxes), halfExtent);
        PlacePlayer(player, heading);
        PlaceEnemy(enemy, tuning);
    }
};
