/*
 * Builds and caches the collision world in which one walker moves. Sync compares the level, the
 * map's edge and, without a level, the obstacles with what the cached world was made from, and
 * calls RebuildCollision when they differ. With a level, moving obstacles are swapped at every
 * call without touching the rest.
 */
#include "Gameplay/WalkerCollision.h"

#include <algorithm>
#include <bit>

namespace Engine {

ColliderId AddBoxCollider(CollisionWorld& world, DirectX::XMFLOAT3 centre, DirectX::XMFLOAT3 halfExtents, bool moving) {
    return world.AddCollider(
        {.Shape = CollisionShape::MakeBox(halfExtents), .Position = centre, .Layer = kLayerWorld, .Moving = moving});
}

ColliderId AddAabbCollider(CollisionWorld& world, const Bounds& box, bool moving) {
    const auto centre = [](float low, float high) { return (low + high) * 0.5f; };
    const auto half = [](float low, float high) { return std::max(0.01f, (high - low) * 0.5f); };
    return AddBoxCollider(world,
                          {centre(box.Min.x, box.Max.x), centre(box.Min.y, box.Max.y), centre(box.Min.z, box.Max.z)},
                          {half(box.Min.x, box.Max.x), half(box.Min.y, box.Max.y), half(box.Min.z, box.Max.z)}, moving);
}

namespace {

// Decides both what is hashed and what is copied. The two must agree, or a copied collider could
// change without a rebuild.
bool IsSolidLevel(const ColliderDesc& collider) {
    return collider.IsLive() && collider.Layer == kLayerWorld && !collider.Loose;
}

/// Changes when a solid collider of the level comes, goes or moves; other layers change all the time and don't matter.
std::uint64_t Fingerprint(const CollisionWorld& level) {
    std::uint64_t hash = 0xcbf29ce484222325ull;
    const auto mix = [&hash](std::uint64_t value) { hash = (hash ^ value) * 0x100000001b3ull; };
    std::uint64_t index = 0;
    for (const ColliderDesc& collider : level.Colliders()) {
        // Counted before the filter, so the hash depends on a collider's slot as well.
        ++index;
        if (!IsSolidLevel(collider)) continue;
        // Slot above, generation below: slot 3 with generation 2 mixes in 0x300000002.
        mix(index << 32 | collider.Generation);
        const DirectX::XMFLOAT3& position = collider.Position;
        const DirectX::XMFLOAT4& rotation = collider.Rotation;
        for (const float value : {position.x, position.y, position.z, rotation.x, rotation.y, rotation.z, rotation.w})
            mix(std::bit_cast<std::uint32_t>(value));
    }
    return hash;
}

} // namespace

// Assigning a temporary picks the move assignment; the copy assignment would leave the cache as it
// is.
void WalkerCollision::Clear() {
    *this = WalkerCollision{};
}

const CollisionWorld* WalkerCollision::Sync(std::span<const Bounds> obstacles, float halfExtent,
                                            const CollisionWorld* level, std::size_t firstDynamic) {
    if (!level && obstacles.empty()) return nullptr;

    const std::uint64_t revision = level ? Fingerprint(*level) : 0;
    // Obstacles are compared only without a level, where they are built into the world. With one
    // they are replaced below anyway.
    const bool stale = !m_World || level != m_Level || halfExtent != m_HalfExtent || revision != m_LevelRevision ||
                       (!level && !std::ranges::equal(obstacles, m_CachedBoxes));
    if (stale) {
        RebuildCollision(obstacles, halfExtent, level);
        m_LevelRevision = revision;
    }
    if (!level) return m_World.get();

    // The last call's obstacles go first, or they would pile up as ghosts along their path.
    for (const ColliderId id : m_DynamicColliders) m_World->RemoveCollider(id);
    m_DynamicColliders.clear();
    // The minimum keeps the offset in range: 3 obstacles with firstDynamic 5 add none.
    for (const Bounds& box : obstacles.subspan(std::min(firstDynamic, obstacles.size())))
        m_DynamicColliders.push_back(AddAabbCollider(*m_World, box, true));
    return m_World.get();
}

void WalkerCollision::RebuildCollision(std::span<const Bounds> obstacles, float halfExtent,
                                       const CollisionWorld* level) {
    m_World = std::make_unique<CollisionWorld>();
    // These ids belong to the world just replaced, and Sync must not remove them from the new one.
    m_DynamicColliders.clear();
    m_CachedBoxes.clear();
    m_Level = level;
    m_HalfExtent = halfExtent;

    if (level) {
        for (const ColliderDesc& collider : level->Colliders())
            if (IsSolidLevel(collider)) m_World->AddCollider(collider);
    } else {
        m_CachedBoxes.assign(obstacles.begin(), obstacles.end());
        for (const Bounds& box : obstacles) AddAabbCollider(*m_World, box, false);
    }

    // The ground at height 0 and the four edges of the map.
    const float h = halfExtent;
    // The slab's top lies at 0, since its centre is 1 below and it is 1 thick each way. For h =
    // 100 a wall fills 100 to 110, so its inner face is the map's edge, and it stands 200 high.
    // The slab reaches beyond the walls, which overlap at the corners.
    AddBoxCollider(*m_World, {0, -1, 0}, {h + 20, 1, h + 20}, false);
    AddBoxCollider(*m_World, {h + 5, 100, 0}, {5, 100, h + 20}, false);
    AddBoxCollider(*m_World, {-(h + 5), 100, 0}, {5, 100, h + 20}, false);
    AddBoxCollider(*m_World, {0, 100, h + 5}, {h + 20, 100, 5}, false);
    AddBoxCollider(*m_World, {0, 100, -(h + 5)}, {h + 20, 100, 5}, false);
}

} // namespace Engine
