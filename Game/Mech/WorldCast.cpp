/*
 * Finds the first thing a ray meets by trying up to three sources in turn: the given world with
 * the hitboxes in it, other worlds that hold targets' hitboxes, and the turned section boxes of
 * targets without any. The nearest distance so far is the reach of the next cast, so later sources
 * can only bring the hit closer. Section boxes are tested by turning the ray into the box's frame,
 * where a plain axis-aligned test is enough.
 */
#include "Mech/WorldCast.h"

#include "Mech/MechMath.h"

#include "Gameplay/WalkerCollision.h"
#include "Physics/CollisionWorld.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;
using Engine::CollisionWorld;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr std::uint32_t LayerBit(Engine::CollisionLayer layer) {
    return 1u << layer;
}

XMFLOAT3 Along(const XMFLOAT3& origin, const XMFLOAT3& direction, float distance) {
    return {origin.x + direction.x * distance, origin.y + direction.y * distance, origin.z + direction.z * distance};
}

/// Whether the target can be hit through hitbox colliders of this world, by someone else than itself.
bool HasHitboxesIn(const HitTarget& target, const CollisionWorld& world, int selfId) {
    return target.Id != selfId && target.HasHitboxes() && target.Hitboxes->World == &world;
}

/// Whether the ray comes near the box at all: most don't, and turning it into the box's frame costs more than this.
bool PassesNear(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance, const SectionBox& box) {
    const XMFLOAT3 offset = box.Centre - origin;
    // The part of the offset that is left at the ray's closest point to the centre. The projection
    // is clamped to the ray's length: with an offset of (3, 0, 10) and a ray along +z it is 10,
    // which leaves (3, 0, 0).
    const XMFLOAT3 apart = offset - direction * std::min(std::max(Engine::Dot(offset, direction), 0.0f), maxDistance);
    // Compares with the sphere through the box's corners, which holds at any yaw: half extents of
    // 1, 2, 2 give a radius of 3. The slack keeps rounding from dropping a ray that just touches a
    // corner.
    return Engine::LengthSquared(apart) <= Engine::LengthSquared(box.HalfExtents) * 1.001f;
}

// The result points into the caller's targets and lives no longer than they do. Null when the
// owner isn't among them or is the one with selfId.
const HitTarget* FindOwner(const CollisionWorld& world, std::span<const HitTarget> targets, int selfId,
                           Engine::Entity owner) {
    const auto target = std::ranges::find_if(
        targets, [&](const HitTarget& t) { return HasHitboxesIn(t, world, selfId) && t.Hitboxes->Owner == owner; });
    return target == targets.end() ? nullptr : &*target;
}

std::optional<Hit> CastWorld(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                             const CollisionWorld& world, bool includeWorld, std::span<const HitTarget> targets,
                             int selfId) {
    const bool mechs =
        std::ranges::any_of(targets, [&](const HitTarget& t) { return HasHitboxesIn(t, world, selfId); });
    if (!includeWorld && !mechs) return std::nullopt;

    Engine::QueryFilter filter;
    filter.LayerMask = (includeWorld ? LayerBit(Engine::kLayerWorld) | LayerBit(Engine::kLayerProps) : 0) |
                       (mechs ? LayerBit(Engine::kLayerHitboxes) : 0);
    if (mechs)
        filter.Accept = [&](Engine::ColliderId, const Engine::ColliderDesc& collider) {
            // Hitboxes of the shooter, or of mechs that aren't among the targets, are refused here
            // and not after the cast, so that the ray goes on to what lies behind them.
            return collider.Layer != Engine::kLayerHitboxes || FindOwner(world, targets, selfId, collider.Owner);
        };
    const std::optional<Engine::QueryHit> found = world.RayCast(origin, direction, maxDistance, filter);
    if (!found) return std::nullopt;

    Hit hit;
    hit.Distance = found->Distance;
    hit.Point = found->Point;
    hit.Normal = found->Normal;
    hit.Direction = direction;
    if (found->Layer == Engine::kLayerHitboxes) {
        const HitTarget* target = FindOwner(world, targets, selfId, found->Owner);
        if (!target) return std::nullopt;
        hit.TargetId = target->Id;
        // Limited while still 64 bits wide: a larger value becomes MechSection::None instead of
        // wrapping to some other section in the cast.
        hit.Section = static_cast<int>(std::min<std::uint64_t>(found->UserData, MechSection::None));
        hit.Facing = FacingFromBearing(direction.x, direction.z, target->Heading);
    }
    return hit;
}

} // namespace

// Narrows the stretch of the ray that lies in the box, axis by axis. From x = 0 along +x, a slab
// from 5 to 7 gives enter 5, leave 7 and a normal of -x.
std::optional<BoxHit> RayAabb(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance, const Aabb& box) {
    const float from[] = {origin.x, origin.y, origin.z};
    const float along[] = {direction.x, direction.y, direction.z};
    const float low[] = {box.Min.x, box.Min.y, box.Min.z};
    const float high[] = {box.Max.x, box.Max.y, box.Max.z};

    // The ray is inside the box while it is inside all three slabs.
    float enter = 0, leave = maxDistance;
    int entryAxis = -1;
    float entrySide = 0;
    for (int axis = 0; axis < 3; ++axis) {
        // Parallel to this slab: dividing would blow up, and the ray is either within it all the
        // way or never. A start on the face counts as within.
        if (std::abs(along[axis]) < 1e-8f) {
            if (from[axis] < low[axis] || from[axis] > high[axis]) return std::nullopt;
            continue;
        }
        float first = (low[axis] - from[axis]) / along[axis];
        float second = (high[axis] - from[axis]) / along[axis];
        float side = -1;
        // Going down the axis, the ray meets the high face first: from 10 towards a slab from 5 to
        // 7 the distances are 5 and 3, and the swap makes it enter at 3 with a normal of +1.
        if (first > second) {
            std::swap(first, second);
            side = 1;
        }
        leave = std::min(leave, second);
        // Slabs the ray starts in don't count as entered. On an edge, where two distances are
        // equal, the earlier axis keeps the normal.
        if (first > enter) {
            enter = first;
            entryAxis = axis;
            entrySide = side;
        }
        // Also drops a box beyond maxDistance, since leave starts there.
        if (leave < enter) return std::nullopt;
    }

    // A ray that starts inside hits at distance 0 and has no entry face, so its normal points back
    // along the ray.
    BoxHit hit{enter, Along(origin, direction, enter), {-direction.x, -direction.y, -direction.z}};
    if (entryAxis >= 0)
        hit.Normal = {entryAxis == 0 ? entrySide : 0, entryAxis == 1 ? entrySide : 0, entryAxis == 2 ? entrySide : 0};
    return hit;
}

std::optional<BoxHit> RaySectionBox(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                                    const SectionBox& box) {
    if (!PassesNear(origin, direction, maxDistance, box)) return std::nullopt;
    const float radians = box.YawDegrees * kRadiansPerDegree;
    const float c = std::cos(radians), s = std::sin(radians);
    // Turns by the negative yaw: at 90 degrees, world +x becomes the box's +z. Lengths stay the
    // same, so the distance found in the box's frame holds in the world too.
    const auto intoBox = [c, s](float x, float y, float z) { return XMFLOAT3{x * c - z * s, y, x * s + z * c}; };
    const XMFLOAT3& half = box.HalfExtents;
    std::optional<BoxHit> hit =
        RayAabb(intoBox(origin.x - box.Centre.x, origin.y - box.Centre.y, origin.z - box.Centre.z),
                intoBox(direction.x, direction.y, direction.z), maxDistance, {{-half.x, -half.y, -half.z}, half});
    if (!hit) return std::nullopt;
    // RayAabb() gave the point and the normal in the box's frame; the point is taken anew from the
    // world's ray, the normal turned back.
    hit->Point = Along(origin, direction, hit->Distance);
    const XMFLOAT3 normal = hit->Normal;
    hit->Normal = {normal.x * c + normal.z * s, normal.y, normal.z * c - normal.x * s};
    return hit;
}

std::optional<Hit> CastRay(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                           const CollisionWorld* world, std::span<const HitTarget> targets, int selfId) {
    std::optional<Hit> nearest;
    float best = maxDistance;
    // On equal distances the later hit wins.
    const auto take = [&](const std::optional<Hit>& hit) {
        if (!hit || (nearest && hit->Distance > best)) return;
        nearest = hit;
        best = hit->Distance;
    };
    if (world) take(CastWorld(origin, direction, best, *world, true, targets, selfId));

    // Hitboxes may live in other worlds; each is cast once, for the first target in it.
    for (std::size_t index = 0; index < targets.size(); ++index) {
        const HitTarget& target = targets[index];
        if (target.Id == selfId || !target.HasHitboxes() || target.Hitboxes->World == world) continue;
        const CollisionWorld& other = *target.Hitboxes->World;
        // One cast considers all targets in that world, so a world that an earlier target shares
        // is already done.
        const bool done = std::ranges::any_of(targets.first(index),
                                              [&](const HitTarget& t) { return HasHitboxesIn(t, other, selfId); });
        if (!done) take(CastWorld(origin, direction, best, other, false, targets, selfId));
    }

    for (const HitTarget& target : targets) {
        if (target.Id == selfId || target.HasHitboxes()) continue;
        for (const SectionBox& box : target.SectionBoxes()) {
            const std::optional<BoxHit> found = RaySectionBox(origin, direction, best, box);
            if (!found) continue;
            Hit hit;
            hit.Distance = found->Distance;
            hit.Point = found->Point;
            hit.Normal = found->Normal;
            hit.TargetId = target.Id;
            hit.Section = box.Section;
            hit.Facing = FacingFromBearing(direction.x, direction.z, target.Heading);
            hit.Direction = direction;
            take(hit);
        }
    }
    return nearest;
}

// Only adds: colliders from an earlier call stay in the world.
void BuildBoxColliders(CollisionWorld& world, std::span<const Aabb> boxes) {
    for (const Aabb& box : boxes) Engine::AddAabbCollider(world, box, false);
}
