#pragma once

#include "Combat/WeaponSystem.h"

#include "Gameplay/Firing.h"

#include <deque>

/// The shells and beams of one weapon set. They fly through the engine's projectile system, which asks here about what
/// it doesn't know: mechs that are hit on their section boxes, and the ground.
class WeaponSystem::Flight : public Engine::ProjectileSystem {
public:
    explicit Flight(WeaponSystem& owner);

    /// Forgets all shots and takes one muzzle per mount.
    void Reset(std::size_t mounts);
    void Reseed(int seed);
    void SetOwner(WeaponSystem& owner) { m_Owner = &owner; }

    std::size_t MuzzleCount() const { return m_Muzzles.size(); }
    void AimMuzzle(std::size_t mount, const DirectX::XMFLOAT3& position, const DirectX::XMFLOAT3& forward);
    void StopBeams(std::size_t mount) { ProjectileSystem::StopBeams(&m_Muzzles[mount]); }

    void Launch(std::size_t mount, float damageScale);
    void Step(float dt, const ShotWorld& world);

    struct DrawnShell {
        std::uint32_t Id = 0;
        const Engine::ShotDef* Shot = nullptr;
        DirectX::XMFLOAT3 Position; ///< Between the last two steps.
        DirectX::XMFLOAT3 Velocity;
    };
    /// A shell in flight as it is to be drawn now.
    DrawnShell Describe(const Projectile& shell) const;
    void CollectShells(std::vector<DrawnShell>& shells) const;
    /// The mount that fired a shot, or null.
    const WeaponMount* FindMount(const Engine::ShotDef* shot) const;

    float LastMilliseconds = 0, AverageMilliseconds = 0, MaxMilliseconds = 0;

private:
    /// One mount's shot at one power; shots in flight point to it.
    struct TaggedShot : Engine::ShotDef {
        std::size_t Mount = 0;
        float DamageScale = 1;
    };
    struct Sphere {
        DirectX::XMFLOAT3 Centre;
        float Radius = 0;
    };

    const TaggedShot& DescribeShot(std::size_t mount, float damageScale);
    const TaggedShot* FindTag(const Engine::ShotDef* shot) const;
    void RefreshTargets(const ShotWorld& world);
    void StepOnce(const ShotWorld& world);
    void TellHit(const Engine::ProjectileHit& hit, const ShotWorld& world);
    Hit ToHit(const Engine::ProjectileHit& hit, const ShotWorld& world) const;
    void AddBeamImpact(std::size_t mount, const ShotImpact& impact);

    std::optional<Engine::QueryHit> QueryOutsideWorld(const SegmentQuery& segment);

    WeaponSystem* m_Owner;
    const ShotWorld* m_World = nullptr; ///< During a step.
    std::deque<TaggedShot> m_Shots;
    std::vector<Engine::FireState> m_States;
    std::deque<Engine::FixedMuzzle> m_Muzzles;
    std::vector<Hit> m_FrameHits; ///< Answers to the projectile system's questions, by index.
    std::vector<HitTarget> m_BoxTargets;
    std::vector<Sphere> m_TargetSpheres;
    std::vector<Engine::Entity> m_HitboxEntities;
    std::vector<HitTarget> m_Candidates;
    std::vector<std::size_t> m_BeamImpacts; ///< The mounts whose beams have an impact in this frame.
};
