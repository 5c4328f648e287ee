#pragma once

#include "AI/EnemyPilot.h"
#include "AI/Sides.h"
#include "Combat/WeaponSystem.h"
#include "Mech/ClassCockpit.h"
#include "Mech/EyeTracker.h"
#include "Mech/FighterIds.h"

namespace Engine {
class PhysicsWorld;
struct SceneView;
} // namespace Engine

/// One mech with an AI pilot: an enemy or a wingman.
///
///     EnemyMech enemy;
///     enemy.Setup(mechClass, DefaultLoadout(), {0, 0, 250}, 180, tuning, playerStart);
///     enemy.Update(dt, pilotWorld, collider, obstacles, halfExtent, shots); // once a frame
class EnemyMech {
public:
    /// Takes the class, the weapons and the place, and starts there. The pilot is told where his enemy was last.
    void Setup(const MechClass& mechClass, std::vector<WeaponMount> loadout, const DirectX::XMFLOAT3& position,
               float heading, const EnemyPilotTuning& tuning, const DirectX::XMFLOAT3& briefed);
    /// Whole, loaded and at its start again, with a pilot who has forgotten everything.
    void Rebuild(const DirectX::XMFLOAT3& briefed);

    /// One frame. The obstacles are everybody's boxes but its own; its shots tell of their hits through the shot world.
    void Update(float dt, const PilotWorld& world, Engine::ColliderId collider, std::span<const Aabb> obstacles,
                float halfExtent, const ShotWorld& shots);
    /// The claw's frame, after Update.
    void UpdateClaw(float dt, std::span<const GrabTarget> targets, Engine::PhysicsWorld* physics,
                    const HitHandler& onHit);

    /// A noise that its pilot may hear: its reach in metres, and who made it.
    void Hear(std::string_view name, const DirectX::XMFLOAT3& position, float loudness, int sourceId = -1) {
        Pilot.Senses.Hear(name, position, loudness, sourceId);
    }
    /// Its faction turned hostile: when it is near enough it turns to whoever shot. Gives whether it did.
    bool HearAlarm(const Sides::Alarm& alarm);
    /// Appends its picture, unless it is absent. Without a paint it has its class's own.
    void Draw(Engine::SceneView& view, const DirectX::XMFLOAT4* paint) const;
    /// Adds the box that others bump into. A wreck has none.
    void AppendBounds(std::vector<Aabb>& boxes) const;
    /// Neither absent nor a wreck.
    bool CanFight() const { return Alive && !Controller.State().Destroyed && !Health.IsDestroyed(); }
    HitTarget MakeHitTarget() const { return {Id, Boxes.data(), Boxes.size(), Controller.State().TorsoHeading}; }

    bool Alive = false; ///< It is on the battlefield, if only as a wreck.
    int Id = kFirstEnemyId, Seed = 19;
    MechClass Class;
    std::vector<WeaponMount> Loadout;
    DirectX::XMFLOAT3 Start;
    float StartHeading = 0;

    MechController Controller;
    MechHealth Health;
    MechHeat Heat;
    MechPower Power;
    WeaponSystem Weapons;
    ClawGrab Claw;
    EnemyPilot Pilot;
    PilotOrders Orders; ///< Of the last frame.
    float AwareFor = 0; ///< Seconds since the pilot first knew of an enemy.
    std::array<SectionBox, 9> Boxes;
    DirectX::XMFLOAT3 AimPoint; ///< Where the sight line ends.

    EyeTracker Eye;
    std::optional<DirectX::XMFLOAT3> EyeTarget;
    std::unique_ptr<ClassCockpit> Cockpit; ///< None: the pilot looks out of the mech's eyes.
    CameraReport Cameras;

    double PilotMs = 0, UpdateMs = 0; ///< The last frame's time on the processor.
};

/// A place for an enemy and the heading from it to the reference point.
struct SpawnPoint {
    DirectX::XMFLOAT3 Position;
    float Heading = 0;
};
/// Behind the tall box, about that way from the reference point, whose distance comes closest to the wish; else in the
/// open.
SpawnPoint FindSpawnPoint(const Engine::CollisionWorld& world, MechNavmesh* navmesh, const DirectX::XMFLOAT3& reference,
                          float bearing, float distance, float leastHeight,
                          std::span<const DirectX::XMFLOAT3> avoid = {});
