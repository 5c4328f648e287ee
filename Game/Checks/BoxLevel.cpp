/*
 * Answers ray questions by walking a flat list of boxes with no spatial index. ReadBoxes makes
 * that list from a scene and hands it back; it doesn't fill Boxes, so the caller has to store the
 * result. The queries are const and read Boxes alone, shortening the ray as nearer boxes turn up,
 * so the order of the list doesn't change the distance found.
 */
#include "Checks/BoxLevel.h"

#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"
#include "World/GameWorld.h"

#include <cmath>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;
using Engine::operator*;

std::vector<Aabb> BoxLevel::ReadBoxes(const GameWorld& world) {
    std::vector<Aabb> boxes;
    const auto& colliders = world.Scene.All<Engine::ColliderComponent>();
    for (std::size_t i = 0; i < colliders.Size(); ++i) {
        const Engine::Entity owner = colliders.Owner(i);
        if (!world.Scene.Get(owner).VisibleInHierarchy) continue;
        // Only the translation row is read, so a collider's box stays axis-aligned and unscaled
        // however its owner is turned or scaled.
        const DirectX::XMFLOAT4X4& place = world.Scene.GetWorldMatrix(owner);
        const XMFLOAT3 centre = XMFLOAT3{place(3, 0), place(3, 1), place(3, 2)} + colliders[i].Offset;
        const XMFLOAT3 half = colliders[i].Size * 0.5f;
        boxes.push_back({centre - half, centre + half});
    }
    return boxes;
}

std::optional<Hit> BoxLevel::Cast(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                                  std::span<const HitTarget> targets) const {
    std::optional<Hit> nearest;
    for (const Aabb& box : Boxes) {
        const std::optional<BoxHit> found = RayAabb(origin, direction, maxDistance, box);
        if (!found || (nearest && found->Distance >= nearest->Distance)) continue;
        nearest.emplace();
        nearest->Distance = maxDistance = found->Distance;
        nearest->Point = found->Point;
        nearest->Normal = found->Normal;
    }
    // The ray now ends at the nearest box, so a target found here can replace the box without
    // comparing distances.
    const std::optional<Hit> target = CastRay(origin, direction, maxDistance, nullptr, targets);
    return target ? target : nearest;
}

bool BoxLevel::IsFireLineBlocked(const XMFLOAT3& from, const XMFLOAT3& to, std::span<const SectionBox> ownBoxes) const {
    const float length = Engine::Length(to - from);
    // Also keeps the division below from meeting a zero length.
    if (length < 0.5f) return false;
    const XMFLOAT3 direction = (to - from) * (1 / length);
    const HitTarget shooter{.Id = 1, .Boxes = ownBoxes.data(), .BoxCount = ownBoxes.size()};
    // The ray stops 0.25 short so that whatever stands at the aim point doesn't block. The level
    // is tested over the first 15 units only: a line of 100 tests the shooter to 99.75, the level
    // to 15.
    return CastRay(from, direction, length - 0.25f, nullptr, {&shooter, 1}) ||
           Cast(from, direction, std::min(length - 0.25f, 15.0f), {});
}

float BoxLevel::CameraClearance(const XMFLOAT3& start, const XMFLOAT3& direction, float distance, float margin) const {
    for (const Aabb& box : Boxes) {
        const Aabb grown = box.Grown(margin);
        // A start already inside a grown box ignores that box instead of being held by it.
        if (grown.Contains({start, start})) continue;
        if (const std::optional<BoxHit> hit = RayAabb(start, direction, distance, grown))
            distance = std::min(distance, hit->Distance);
    }
    return distance;
}
