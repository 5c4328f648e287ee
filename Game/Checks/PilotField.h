#pragma once

#include "Checks/MechFixtures.h"

#include "AI/EnemyMech.h"
#include "Mech/BodyGeometry.h"
#include "World/MechColliders.h"

#include <map>
#include <memory>

// Open ground with a mech on it that does nothing, a Medium as a rule, and an enemy mech of some class.

inline constexpr float kFieldStep = 1.0f / 60;
inline constexpr float kFieldHalfExtent = 2500;

class PilotField {
public:
    PilotField(const DirectX::XMFLOAT3& player, float heading) : PilotField(DesignClass("Medium"), player, heading) {}
    PilotField(const MechClass& playerClass, const DirectX::XMFLOAT3& player, float heading)
        : Player(PlaceMech(playerClass, player, heading)) {}
    PilotField(const PilotField&) = delete;

    EnemyMech& AddEnemy(const MechClass& mechClass, std::vector<WeaponMount> mounts,
                        const DirectX::XMFLOAT3& position = {}, float heading = 0,
                        const EnemyPilotTuning& tuning = {}) {
        Enemy.Setup(mechClass, std::move(mounts), position, heading, tuning, Player.State().Position);
        return Enemy;
    }

    /// The player, then the enemy.
    void Step() {
        Player.Update(kFieldStep, {}, {}, kFieldHalfExtent);
        Player.State().SectionBoxes(PlayerBoxes);
        Colliders.Sync(World, kPlayerId, Player.State());
        const Engine::ColliderId collider = Colliders.Sync(World, Enemy.Id, Enemy.Controller.State());
        const Aabb body = ObstacleBox(Player.State());
        const HitTarget target = PlayerTarget();
        const ShotWorld shots{&World,
                              {&target, 1},
                              -1,
                              {},
                              [this](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
                                  if (hit.TargetId != kPlayerId) return;
                                  ++Hits[Enemy.Id];
                                  if (OnHit) OnHit(hit, damage, type, weapon);
                              }};
        Enemy.Update(kFieldStep, MakePilotWorld(), collider, {&body, 1}, kFieldHalfExtent, shots);
    }
    HitTarget PlayerTarget() const {
        return {kPlayerId, PlayerBoxes.data(), PlayerBoxes.size(), Player.State().TorsoHeading};
    }
    PilotWorld MakePilotWorld() const {
        return {.Collision = &World,
                .Player = &Player.State(),
                .PlayerCollider = Colliders.Find(kPlayerId),
                .Sensing = Sensing,
                .Mechs = Mechs};
    }

    Engine::CollisionWorld World;
    MechColliders Colliders;
    MechController Player;
    std::array<SectionBox, 9> PlayerBoxes;
    EnemyMech Enemy;
    HitHandler OnHit;        ///< Told of the hits on the player.
    std::map<int, int> Hits; ///< On the player, by the shooter's id.

    // What else the enemy is told.
    std::vector<WorldMech> Mechs;          ///< Empty: the player alone.
    const PilotSensing* Sensing = nullptr; ///< None: he has his eyes.
};
