#pragma once

#include "Physics/CollisionWorld.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace Engine {

/// Adds a box on layer 0 without an owner.
ColliderId AddBoxCollider(CollisionWorld& world, DirectX::XMFLOAT3 centre, DirectX::XMFLOAT3 halfExtents, bool moving);
/// The same from its corners; no side gets thinner than 2 cm.
ColliderId AddAabbCollider(CollisionWorld& world, const Bounds& box, bool moving);

/// A walker's own view of the level: its solid colliders, a ground slab, four walls at the map's edge, and the
/// obstacles that move. Rebuilt only when the level or the edge changes.
class WalkerCollision {
public:
    WalkerCollision() = default;
    // The cache belongs to one walker: a copy starts empty and builds its own.
    WalkerCollision(const WalkerCollision&) {}
    WalkerCollision& operator=(const WalkerCollision&) { return *this; }
    WalkerCollision(WalkerCollision&&) = default;
    WalkerCollision& operator=(WalkerCollision&&) = default;

    /// The world for this step; null when there is neither a level nor an obstacle. With a level, only the obstacles
    /// from `firstDynamic` on are added (the level holds the others), and replaced at every call.
    const CollisionWorld* Sync(std::span<const Bounds> obstacles, float halfExtent, const CollisionWorld* level,
                               std::size_t firstDynamic);
    void Clear();

private:
    void RebuildCollision(std::span<const Bounds> obstacles, float halfExtent, const CollisionWorld* level);

    std::unique_ptr<CollisionWorld> m_World;
    std::vector<ColliderId> m_DynamicColliders;
    std::vector<Bounds> m_CachedBoxes; ///< What the world was built from when there is no level.
    const CollisionWorld* m_Level = nullptr;
    std::uint64_t m_LevelRevision = 0;
    float m_HalfExtent = 0;
};

} // namespace Engine
