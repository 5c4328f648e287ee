#pragma once

#include "Gameplay/ZoneDamage.h"

#include <deque>
#include <optional>

namespace Engine {

/// One projectile, beam or blast that struck something.
struct ProjectileHit {
    Entity Target; ///< The owner of the struck collider.
    ColliderId Collider;
    std::uint8_t Surface = 0;   ///< The collider's layer.
    std::uint64_t UserData = 0; ///< The collider's.
    std::uint32_t Feature = 0;
    DirectX::XMFLOAT3 Point;
    DirectX::XMFLOAT3 Normal{0, 1, 0};
    DirectX::XMFLOAT3 Direction{0, 0, 1}; ///< Of travel; need not have length 1.
    DirectX::XMFLOAT3 Origin;             ///< Where the shot came from; the centre of a blast.
    float Radius = 0;                     ///< Of a blast; 0 takes the shot's.
    float Damage = 0;
    std::uint8_t DamageType = 0;
    bool Splash = false; ///< A blast, which spreads over zones.
    float Impulse = 0;
    Entity Source;
    const ShotDef* Shot = nullptr;
    std::uint32_t Projectile = 0; ///< The id of what struck; 0 for beams and blasts.
};

/// Takes the hits of a projectile system.
class DamageReceiver {
public:
    virtual ~DamageReceiver() = default;
    virtual void ReceiveHit(const ProjectileHit& hit) = 0;
};

/// The zone that a collision query struck.
struct ZoneHit {
    Entity Target;
    std::int32_t Zone = -1;
    HitArc Facing = HitArc::Front;
    ColliderId Collider;
    DirectX::XMFLOAT3 Point, Normal;
    float Distance = 0;
};

/// Turns hits on registered targets into damage on their zones, and reports every zone that took some.
class DamageSystem : public DamageReceiver {
public:
    /// A target with its hitboxes and zones, which their owner keeps alive until it unregisters the target.
    struct Registration {
        Entity Target;
        const Engine::Hitboxes* Hitboxes = nullptr;
        ZoneDamageState* Zones = nullptr;
        std::string Name;
    };

    struct RecentReport {
        DamageReport Report;
        std::uint32_t Age = 0; ///< For the reader's own use.
    };
    static constexpr std::size_t kMaxRecent = 32;

    /// Replaces an earlier registration of the same target.
    void Register(Entity target, const Hitboxes* hitboxes, ZoneDamageState* zones, std::string name);
    void Unregister(Entity target);
    const Registration* Find(Entity target) const;

    /// Hits on unregistered targets go to the other receivers, in their order.
    void ReceiveHit(const ProjectileHit& hit) override;

    /// Returns the number of zones that took damage.
    std::size_t Apply(const ProjectileHit& hit);
    /// Shares the damage among all zones within the radius, the nearer ones taking more.
    std::size_t ApplySplash(Entity target, const DirectX::XMFLOAT3& centre, float radius, float damage, float falloff,
                            std::uint8_t damageType, Entity source, const ShotDef* shot);
    /// Nothing when the query struck no hitbox of a registered target.
    std::optional<ZoneHit> ResolveHitbox(const QueryHit& query, const DirectX::XMFLOAT3& direction) const;
    void PushReport(const DamageReport& report);

    std::vector<Registration> Registrations;
    std::vector<DamageReport> Reports; ///< The owner clears them.
    std::deque<RecentReport> Recent;   ///< The latest 32.
    std::vector<DamageReceiver*> Receivers;

private:
    std::vector<float> m_ZoneWeights;
    std::vector<const HitboxInstance*> m_ZoneBest;
};

/// From a point to the surface of a shape; 0 inside.
float ShapeDistance(const CollisionShape& shape, const DirectX::XMFLOAT3& position, const DirectX::XMFLOAT4& rotation,
                    const DirectX::XMFLOAT3& point);

} // namespace Engine
