#pragma once

#include "Gameplay/DamageSystem.h"
#include "Gameplay/Shot.h"

#include <functional>
#include <optional>
#include <vector>

namespace Engine {

/// Flies shells, missiles and beams in fixed steps of 1/60 s, sweeps them through the collision world and records what
/// they strike.
///
///     system.SpawnProjectile({.Shot = &shot, .Position = muzzle, .Velocity = velocity, .Shooter = mech});
///     system.Step();
///     for (const ProjectileHit& hit : system.Hits) ...
///     system.Hits.clear();
///
/// A cosmetic shot flies and stops like any other but hurts nothing and reports nothing.
class ProjectileSystem {
public:
    static constexpr float kStepSeconds = 1.0f / 60.0f;
    static constexpr std::uint8_t kProjectileSurface = 6; ///< Surface of an impact on another projectile.

    struct Projectile {
        DirectX::XMFLOAT3 Position, PreviousPosition, Velocity, TargetPosition;
        const ShotDef* Shot = nullptr;
        Entity Shooter, Target;
        float Age = 0;       ///< Seconds.
        float Travelled = 0; ///< Metres.
        float Lifetime = 0;
        float HitPoints = 0;
        std::uint32_t Id = 0;
        bool Guided = false;
        bool HasTargetPosition = false;
        bool Finished = false;
        bool Cosmetic = false;
        bool HasHit = false;
        QueryHit Hit; ///< The nearest impact of this step, measured from SegmentStart.
        DirectX::XMFLOAT3 SegmentStart;
    };

    struct Beam {
        const ShotDef* Shot = nullptr;
        const MuzzleSource* Muzzle = nullptr;
        std::uint32_t MuzzleIndex = 0;
        std::uint32_t Id = 0;
        Entity Shooter;
        float Remaining = 0; ///< Seconds.
        DirectX::XMFLOAT3 Start, End, Normal;
        bool HasHit = false;
        bool Cosmetic = false;
    };

    struct Event {
        enum class Type : std::uint8_t { Fired, Impact, Blast, Expired, MissileDestroyed, BeamStarted, BeamEnded };

        Type Kind = Type::Fired;
        const ShotDef* Shot = nullptr;
        Entity Shooter;
        DirectX::XMFLOAT3 Position;
        DirectX::XMFLOAT3 Normal{0, 1, 0};
        DirectX::XMFLOAT3 Direction{0, 0, 1};
        Entity HitEntity;
        std::uint8_t Surface = 0; ///< The struck collider's layer.
        std::uint32_t Id = 0;     ///< Of the projectile or beam.
    };

    struct SpawnRequest {
        const ShotDef* Shot = nullptr;
        DirectX::XMFLOAT3 Position, Velocity;
        Entity Shooter, Target;
        std::optional<DirectX::XMFLOAT3> TargetPosition;
        bool Cosmetic = false;
    };

    /// A projectile in flight as others see it.
    struct ProjectileState {
        std::uint32_t Id = 0;
        const ShotDef* Shot = nullptr;
        DirectX::XMFLOAT3 Position, Velocity;
        Entity Shooter, Target;
        float Age = 0;
        bool Guided = false;
        bool Steering = false; ///< A missile still inside its guidance time.
        bool Cosmetic = false;
    };

    /// One segment that is looked up outside the collision world.
    struct SegmentQuery {
        const ShotDef* Shot = nullptr;
        Entity Shooter;
        std::uint32_t Id = 0;
        bool Cosmetic = false;
        DirectX::XMFLOAT3 Start, Direction;
        float Length = 0;
        float Radius = 0;
        float Nearest = 0; ///< Only a hit nearer than this counts.
        std::uint64_t Step = 0;
    };

    ProjectileSystem();
    ProjectileSystem(const ProjectileSystem&) = delete;
    ProjectileSystem& operator=(const ProjectileSystem&) = delete;

    /// The new projectile's id, or 0 when it is refused: no shot, a beam, or too many in flight.
    std::uint32_t SpawnProjectile(const SpawnRequest& request);
    /// The beam follows its muzzle until it has burnt out.
    std::uint32_t SpawnBeam(const ShotDef* shot, const MuzzleSource* muzzle, std::uint32_t muzzleIndex, Entity shooter,
                            bool cosmetic = false);
    void StopBeams(const MuzzleSource* muzzle);

    /// One fixed step. The caller keeps the time in Accumulator.
    void Step();

    std::optional<ProjectileState> GetProjectile(std::uint32_t id) const;

    /// Forgets everything in flight and all records.
    void Clear();

    const CollisionWorld* World = nullptr;                            ///< Without it shots strike nothing in it.
    std::uint32_t QueryMask = 0xFFFFFF8F;                             ///< Layers that stop shots.
    std::uint32_t BlastMask = 0x8E;                                   ///< Layers that a blast hurts.
    std::uint32_t BlastOcclusionMask = 1;                             ///< Layers that shield from a blast.
    std::function<bool(ColliderId, const ColliderDesc&)> BlastFilter; ///< True: the blast may hurt it.
    float Gravity = 9.81f;
    DamageReceiver* HitReceiver = nullptr; ///< Every hit also goes here.

    /// Where a missile's target is now.
    std::function<std::optional<DirectX::XMFLOAT3>(Entity)> TargetLocator;
    /// True: shots of this shooter pass through the collider.
    std::function<bool(Entity shooter, const ColliderDesc&)> ColliderFilter;
    /// What a shot meets outside the collision world.
    std::function<std::optional<QueryHit>(Entity shooter, const DirectX::XMFLOAT3& origin,
                                          const DirectX::XMFLOAT3& direction, float distance, float radius)>
        WorldQuery;
    /// Degrees that a shot may stray.
    std::function<float(const SpreadContext&)> Spread;
    std::function<std::optional<QueryHit>(const SegmentQuery&)> ExtraQuery;
    /// Called before each step with its number and the time that is left in the accumulator after it.
    std::function<void(std::uint64_t step, float remaining)> StepHook;

    std::vector<Projectile> Projectiles;
    std::vector<Beam> Beams;
    std::vector<Event> Events;       ///< The owner clears them.
    std::vector<ProjectileHit> Hits; ///< The owner clears them.

    std::uint32_t MaxProjectiles = 4096;
    float Accumulator = 0; ///< Seconds that the owner has not stepped yet.

    struct Counters {
        std::uint32_t PeakProjectiles = 0;
        std::uint64_t Spawned = 0, Refused = 0, Impacts = 0, MissilesDestroyed = 0, Steps = 0;
    };
    Counters Statistics;

private:
    struct QueuedBlast {
        const ShotDef* Shot = nullptr;
        DirectX::XMFLOAT3 Position, Normal;
        Entity Shooter;
    };
    struct Contact {
        std::size_t Missile = 0;
        float Fraction = 2;
    };

    std::uint32_t NextId();
    void MoveProjectile(Projectile& projectile) const;
    void ResolveProjectile(std::size_t index);
    void QueryOutsideWorld(Projectile& projectile, const DirectX::XMFLOAT3& direction, float length) const;
    std::optional<Contact> FindMissile(const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end, float radius,
                                       Entity shooter, std::size_t self, bool moving) const;
    void DamageMissile(std::size_t index, float damage, const DirectX::XMFLOAT3& contact);
    void StepBeams();
    void StepBeam(Beam& beam);
    void ResolveBlasts();
    void ResolveBlast(const QueuedBlast& blast);
    void AddHit(const ProjectileHit& hit);

    std::vector<std::size_t> m_Interceptable; ///< Missiles that shots can meet.
    std::vector<QueuedBlast> m_Blasts;
    std::vector<OverlapHit> m_Overlaps;
    std::uint32_t m_NextId = 1;
};

} // namespace Engine
