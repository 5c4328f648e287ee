#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Factions/FactionRelations.h"
#include "Physics/CollisionWorld.h"
#include "Units/LightVehicle.h"
#include "Units/Tank.h"
#include "Units/Turret.h"
#include "Units/UnitManager.h"

#include <map>
#include <memory>

class MissionState;

// What the checks of ground units share.

/// Units that fight a mech on open ground. It stands still, and hits on it are only counted.
class UnitScene {
public:
    static constexpr float kStep = 1 / 60.0f;

    explicit UnitScene(const MechClass& mechClass, int seed = 166);
    UnitScene(const UnitScene&) = delete;

    /// Replaces the mech.
    void PlaceMech(const DirectX::XMFLOAT3& position, float heading);
    Turret& AddTurret(const DirectX::XMFLOAT3& position, float yaw, std::string name = {});
    Tank& AddTank(const DirectX::XMFLOAT3& position, float yaw);
    LightVehicle& AddVehicle(const DirectX::XMFLOAT3& position, float yaw);
    void AddWall(const Aabb& box);

    void Step();
    void Run(float seconds) {
        Wait(seconds, [] { return false; });
    }
    /// Steps until the condition holds after a step; gives the seconds, or -1 when it never did.
    template <typename Condition>
    float Wait(float seconds, const Condition& condition) {
        for (const float start = Time; Time - start < seconds;) {
            Step();
            if (condition()) return Time - start;
        }
        return -1;
    }

    float DistanceToMech(const GroundUnit& unit) const;
    float BearingToMech(const GroundUnit& unit) const;

    Engine::CollisionWorld World;
    std::vector<Aabb> Walls;
    std::unique_ptr<TargetMech> Mech;
    UnitManager Units;
    std::map<int, int> Hits; ///< By the id of who was hit; 0 is the mech.
    std::map<int, float> Damage;
    float Time = 0;

private:
    const MechClass m_Class;
};

/// A shot that travels along +z, or along -z.
DamageResult StrikeUnit(GroundUnit& unit, float damage, float directionZ = 1, DamageType type = DamageType::Ballistic);
/// How many cannon shells it takes; at most ten are fired.
int ShellsToDestroy(GroundUnit& unit, float directionZ = 1);

/// The player destroys one unit of each kind, whose side is that to his, and the mission hears of it.
void RecordUnitKills(MissionState& mission, std::initializer_list<UnitKind> kinds, Relation toPlayer);

// ---- Sections of the suite -----------------------------------------------------------------------------------------

void CheckUnitData(Checker& checker);
void CheckTurrets(Checker& checker, const MechClass& mechClass);
void CheckTanks(Checker& checker, const MechClass& mechClass);
void CheckLightVehicles(Checker& checker, const MechClass& mechClass);
void CheckTurretWreck(Checker& checker, const MechClass& mechClass);
void CheckKillScores(Checker& checker);
void CheckUnitManager(Checker& checker);
void CheckSeeds(Checker& checker, const MechClass& mechClass);
