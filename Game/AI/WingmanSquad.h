#pragma once

#include "AI/EnemySquad.h"
#include "AI/WingmanOrders.h"

enum class WingmanStatus : std::int32_t { Move, Wait, Find, Battle, Code };
/// "MOVE", "WAIT", "FIND", "BATTLE" or "CODE"
std::string_view WingmanStatusName(WingmanStatus status);
WingmanStatus WingmanStatusOf(const EnemyPilot& pilot, const PilotDirective& directive);
/// What he says on the radio when his status changes; empty when that is nobody's business.
std::string_view ContactReport(WingmanStatus before, WingmanStatus now);

/// A wingman's line in the order menu and the HUD.
struct WingmanRow {
    std::string Name;
    bool Dead = false;
    bool Selected = false;
    float HealthShare = 0;
    std::string Weapons;
    SquadOrder Order = SquadOrder::Rally;
    WingmanStatus Status = WingmanStatus::Wait;
    std::string StateText; ///< What his pilot is doing, and why.
    bool GunsFree = false;
    bool HasContact = false, HasTarget = false;
    std::string TargetName;
    int TargetAlert = 0;
    float TargetDistance = 0;
};
/// "Cannon 24, Laser"
std::string WeaponsText(std::span<const WeaponMount> weapons);

/// The player's wingmen: up to four mechs that keep their place beside him, obey his orders and report by radio.
///
///     squad.Spawn(2, mechClass, mounts, leader, tuning, navmesh, wingmenTuning, {});
///     squad.Command(SquadCommand::Halt, mark, lock);
///     squad.Update(frame, onHit); // once a frame
class WingmanSquad {
public:
    static constexpr int kMax = 4;

    struct Member {
        EnemyMech Mech;
        MechSoundDirector Sounds;
        std::string Name;
        PilotDirective Directive;
        PilotSensing Sensing;
        float RepathTimer = 0;
        int TargetId = -1;
        std::string TargetName;
        int TargetAlert = 0;
        float TargetDistance = 0;
        WingmanStatus Status = WingmanStatus::Wait;
        WingmanStatus ToldStatus = WingmanStatus::Wait; ///< By radio.
        float UntoldFor = 0;                            ///< That his status has been another.
        std::vector<WorldMech> Hostiles;
    };

    /// What the game tells the squad each frame.
    struct Frame {
        float Dt = 0;
        LeaderState Leader;
        int LeaderLock = -1;
        std::span<const HostileContact> Contacts;
        const Engine::CollisionWorld* Collision = nullptr;
        MechNavmesh* Navmesh = nullptr;
        const MechColliders* Colliders = nullptr;
        std::span<const Aabb> Obstacles; ///< Everybody's boxes but the wingmen's.
        float HalfExtent = 0;
        ShotWorld Shots;
        const KyrellWingmenTuning* Tuning = nullptr; ///< None: nothing happens.
        std::optional<SensorHead> Sensors;           ///< None: they see with their eyes alone.
        const KyrellSensorTuning* SensorTuning = nullptr;
        std::span<const SmokeCloud> Smoke;
        const FactionRelations* Relations = nullptr;
    };

    /// Replaces the squad. Without a marked spawn point a wingman starts in his slot of the wedge.
    void Spawn(int count, const MechClass& mechClass, std::vector<WeaponMount> loadout, const LeaderState& leader,
               const EnemyPilotTuning& pilotTuning, MechNavmesh* navmesh, const KyrellWingmenTuning& tuning,
               std::vector<DirectX::XMFLOAT3> spawnPoints);
    /// Everybody whole and in his place again.
    void Reset(const LeaderState& leader, MechNavmesh* navmesh, const KyrellWingmenTuning& tuning);
    void Clear(Engine::CollisionWorld& world, MechColliders& colliders);
    void Update(const Frame& frame, const ShooterHitHandler& onHit);

    void Command(SquadCommand command, const DirectX::XMFLOAT3& mark, int leaderLock);
    /// An order of the player's own, which ends the pace and the battle code of a route.
    void Order(SquadOrder order, const DirectX::XMFLOAT3& mark, int leaderLock);
    /// Takes the orders of a route's leg.
    void Follow(const WingmanOrders& leg) { Orders = leg; }
    void LaunchBattleCode() { Orders.BattleCodeLaunched = true; }
    /// Armour, reactor and weapons as new, of everybody who can still fight. Returns how many.
    int Repair();
    /// A radio line of the first wingman who is still alive.
    void Say(std::string_view text);
    /// Steps the selected wingman forward or back.
    void Select(int step);

    std::vector<WingmanRow> StatusRows() const;

    std::vector<std::unique_ptr<Member>> Members;
    std::string Faction = "greyline"; ///< Of everybody who is spawned.
    WingmanOrders Orders;
    std::optional<SquadCommand> LastCommand;
    int Selected = 0;
    std::vector<std::string> Reports; ///< Radio lines, until somebody takes them.
    std::vector<ShotImpact> Impacts;  ///< Of their shots in this frame.

private:
    void Place(std::size_t i, const LeaderState& leader, MechNavmesh* navmesh, const KyrellWingmenTuning& tuning);
    std::vector<SharedContact> PoolContacts(const Frame& frame) const;
    void Direct(std::size_t i, const Frame& frame);
    void TellWorld(Member& member, const Frame& frame);
    void Report(Member& member, float dt);

    MechClass m_Class;
    std::vector<WeaponMount> m_Loadout;
    EnemyPilotTuning m_PilotTuning;
    std::vector<DirectX::XMFLOAT3> m_SpawnPoints;
    std::vector<Aabb> m_Obstacles;
};
