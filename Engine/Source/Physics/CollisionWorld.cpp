/*
 * Keeps colliders in numbered slots, each with a leaf in a box tree, and answers ray, sweep and
 * overlap queries against them. A query walks the tree for candidate boxes, drops what the filter
 * refuses, and does the exact test in the collider's own frame before it turns the result back to
 * the world. Ids pair a slot with a generation, so an id goes stale when its collider is removed.
 * Queries are const but still count themselves and, when recording is on, enter a short history
 * behind a mutex.
 */
#include "Physics/CollisionWorld.h"

#include "Physics/ConvexParts.h"
#include "Physics/ConvexQueries.h"
#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {
namespace {

// Slack around the tree box of a moving collider, so that small moves needn't touch the tree.
constexpr float kMovingMargin = 0.1f;
constexpr float kSweepMargin = 1e-4f;
constexpr std::size_t kHistorySize = 48;

/// A length of 0 gives zeros.
XMFLOAT4 NormalizeRotation(const XMFLOAT4& q) {
    const float length = std::sqrt(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w);
    if (length == 0) return {};
    return {q.x / length, q.y / length, q.z / length, q.w / length};
}

/// A box that isn't finite would spoil the tree for every query.
bool IsFinite(const Bounds& box) {
    const XMFLOAT3 &min = box.Min, &max = box.Max;
    return std::isfinite(min.x) && std::isfinite(min.y) && std::isfinite(min.z) && std::isfinite(max.x) &&
           std::isfinite(max.y) && std::isfinite(max.z);
}

/// Only these may be swept and tested for overlaps.
bool IsQueryShape(const CollisionShape& shape) {
    // Relies on the order of ShapeKind: sphere, capsule and box come first. Hulls are convex but
    // aren't accepted here.
    return shape.Kind <= ShapeKind::Box && shape.IsValid();
}

bool NormalizeDirection(const XMFLOAT3& direction, XMFLOAT3& unit) {
    const float length = Length(direction);
    // Written as a negation so that a length that is not a number is refused as well.
    if (!(length > 1e-12f) || !std::isfinite(length)) return false;
    unit = direction * (1 / length);
    return true;
}

/// A pose as seen from a collider.
Pose ToLocalPose(const ColliderDesc& collider, const Pose& pose) {
    return {ToLocal(collider, pose.Position), MultiplyQuaternions(Conjugate(collider.Rotation), pose.Rotation)};
}

template <typename Hit>
Hit MakeHit(const std::vector<ColliderDesc>& colliders, std::uint32_t index) {
    // Fills in only who was hit. Point, normal and the rest are left to the caller.
    const ColliderDesc& collider = colliders[index];
    Hit hit;
    hit.Collider = {index, collider.Generation};
    hit.Owner = collider.Owner;
    hit.Layer = collider.Layer;
    hit.UserData = collider.UserData;
    return hit;
}

} // namespace

// ---- Colliders ----------------------------------------------------------------------------------------------------

ColliderId CollisionWorld::AddCollider(const ColliderDesc& description) {
    if (!description.Shape.IsValid()) return {};
    const Pose pose{description.Position, NormalizeRotation(description.Rotation)};
    const Bounds box = description.Shape.WorldBounds(pose);
    // Both checks come before a slot is taken, so a refused collider changes nothing.
    if (!IsFinite(box)) return {};
    std::uint32_t index = static_cast<std::uint32_t>(m_Colliders.size());
    if (m_Free.empty()) {
        m_Colliders.emplace_back();
    } else {
        index = m_Free.back();
        m_Free.pop_back();
    }

    ColliderDesc& collider = m_Colliders[index];
    // The slot's generation must outlive the assignment below, which would replace it with the
    // description's and could make old ids valid again.
    const std::uint32_t generation = collider.Generation;
    collider = description;
    collider.Rotation = pose.Rotation;
    collider.Generation = generation;
    collider.TreeNode = m_Tree.Add(box.Grown(collider.Moving ? kMovingMargin : 0), static_cast<std::int32_t>(index));
    ++m_Count;
    return {index, generation};
}

void CollisionWorld::RemoveCollider(ColliderId id) {
    if (!FindCollider(id)) return;
    // The leaf has to go first, because clearing the slot forgets which node it was.
    m_Tree.Remove(m_Colliders[id.Index].TreeNode);
    m_Colliders[id.Index] = {};
    // Ids handed out earlier no longer match. After {3, 5} is removed, the next collider in slot 3
    // gets {3, 6}, and FindCollider returns null for {3, 5}.
    m_Colliders[id.Index].Generation = id.Generation + 1;
    m_Free.push_back(id.Index);
    --m_Count;
}

void CollisionWorld::SetColliderPose(ColliderId id, const Pose& pose) {
    if (!FindCollider(id)) return;
    ColliderDesc& collider = m_Colliders[id.Index];
    const Pose place{pose.Position, NormalizeRotation(pose.Rotation)};
    const Bounds box = collider.Shape.WorldBounds(place);
    // The collider keeps its old pose when the new one gives no finite box.
    if (!IsFinite(box)) return;
    collider.Position = place.Position;
    collider.Rotation = place.Rotation;
    // The tree box may be larger than needed but must never be too small. With a margin of 0.1, a
    // slide of 0.06 stays inside; a second one the same way leaves the box, and the leaf is put
    // back with fresh slack.
    if (m_Tree.Nodes()[collider.TreeNode].Box.Contains(box)) return;
    m_Tree.Move(collider.TreeNode, box.Grown(collider.Moving ? kMovingMargin : 0));
}

void CollisionWorld::Clear() {
    // Removing empties a slot but doesn't shrink the list, so the indices hold during the loop and
    // the generations live on.
    for (std::uint32_t i = 0; i < m_Colliders.size(); ++i)
        if (m_Colliders[i].IsLive()) RemoveCollider(GetColliderId(i));
}

const ColliderDesc* CollisionWorld::FindCollider(ColliderId id) const {
    if (id.Index >= m_Colliders.size()) return nullptr;
    const ColliderDesc& collider = m_Colliders[id.Index];
    return collider.IsLive() && collider.Generation == id.Generation ? &collider : nullptr;
}

// ---- Queries ------------------------------------------------------------------------------------------------------

bool CollisionWorld::Accepts(const QueryFilter& filter, std::uint32_t index) const {
    const ColliderDesc& collider = m_Colliders[index];
    // Only the low five bits of the layer count, which keeps the shift in range: layer 33 is
    // tested as layer 1.
    if (!(filter.LayerMask >> (collider.Layer & 31) & 1)) return false;
    const ColliderId id{index, collider.Generation};
    // The caller's function runs last, only for colliders that passed the cheap tests.
    return id != filter.Ignore && (!filter.Accept || filter.Accept(id, collider));
}

bool CollisionWorld::RayCastCollider(std::uint32_t index, const XMFLOAT3& origin, const XMFLOAT3& direction,
                                     float maxDistance, QueryHit& hit) const {
    const ColliderDesc& collider = m_Colliders[index];
    RayHit local;
    // Turning keeps the direction's length, so the distance found in the collider's frame also
    // holds in the world.
    if (!collider.Shape.RayCast(ToLocal(collider, origin), RotateByQuaternion(Conjugate(collider.Rotation), direction),
                                maxDistance, local))
        return false;
    hit = MakeHit<QueryHit>(m_Colliders, index);
    hit.Point = origin + direction * local.Distance;
    hit.Normal = RotateByQuaternion(collider.Rotation, local.Normal);
    hit.Distance = local.Distance;
    hit.Feature = local.Feature;
    return true;
}

std::optional<QueryHit> CollisionWorld::RayCast(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                                                const QueryFilter& filter) const {
    // Counts calls, also those refused below. Relaxed order is enough as nothing else depends on
    // the number.
    m_RayQueries.fetch_add(1, std::memory_order_relaxed);
    XMFLOAT3 unit;
    if (!NormalizeDirection(direction, unit) || !(maxDistance > 0)) return {};

    std::optional<QueryHit> nearest;
    m_Tree.ForEachAlong(origin, {}, unit, maxDistance, [&](std::int32_t index, float limit) {
        QueryHit hit;
        // The ray is cast no farther than the nearest hit so far, so a new hit can replace it
        // without a comparison. Returning the limit unchanged goes on as before; returning the
        // hit's distance lets the tree skip boxes that begin behind it.
        if (!Accepts(filter, index) || !RayCastCollider(index, origin, unit, limit, hit)) return limit;
        nearest = hit;
        return hit.Distance;
    });
    if (RecordQueries) Record(RecordedQuery::Type::Ray, {}, {origin}, unit, maxDistance, nearest);
    return nearest;
}

std::size_t CollisionWorld::RayCastAll(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance,
                                       std::vector<QueryHit>& hits, const QueryFilter& filter) const {
    m_RayQueries.fetch_add(1, std::memory_order_relaxed);
    hits.clear();
    XMFLOAT3 unit;
    if (!NormalizeDirection(direction, unit) || !(maxDistance > 0)) return 0;

    m_Tree.ForEachAlong(origin, {}, unit, maxDistance, [&](std::int32_t index, float limit) {
        QueryHit hit;
        if (Accepts(filter, index) && RayCastCollider(index, origin, unit, limit, hit)) hits.push_back(hit);
        // The limit is never shortened, so colliders behind the first hit are reached too.
        return limit;
    });
    // The tree goes by where the ray enters the boxes, which needn't be the order in which it
    // enters the shapes.
    std::sort(hits.begin(), hits.end(), [](const QueryHit& a, const QueryHit& b) { return a.Distance < b.Distance; });
    if (RecordQueries)
        Record(RecordedQuery::Type::Ray, {}, {origin}, unit, maxDistance,
               hits.empty() ? std::nullopt : std::optional(hits.front()));
    return hits.size();
}

std::optional<QueryHit> CollisionWorld::ShapeCast(const CollisionShape& shape, const Pose& start,
                                                  const XMFLOAT3& direction, float maxDistance,
                                                  const QueryFilter& filter) const {
    m_ShapeCastQueries.fetch_add(1, std::memory_order_relaxed);
    XMFLOAT3 unit;
    if (!IsQueryShape(shape) || !NormalizeDirection(direction, unit) || !(maxDistance >= 0)) return {};

    std::optional<QueryHit> nearest;
    // The tree is walked with the box around the turned shape, which may enter colliders' boxes
    // that the shape itself misses.
    const Bounds box = shape.WorldBounds(start);
    const XMFLOAT3 center = (box.Min + box.Max) * 0.5f, halfSize = (box.Max - box.Min) * 0.5f;
    m_Tree.ForEachAlong(center, halfSize, unit, maxDistance, [&](std::int32_t index, float limit) {
        if (!Accepts(filter, index)) return limit;
        const ColliderDesc& collider = m_Colliders[index];
        const XMFLOAT3 localDirection = RotateByQuaternion(Conjugate(collider.Rotation), unit);
        // The moving shape is brought into the collider's frame once, so the collider's parts can
        // be used as they are.
        ShapeView moving(shape, ToLocalPose(collider, start));

        const auto sweep = [&](const ConvexView& fixed, std::uint32_t feature) {
            // Each part is swept against from the start pose, not from where the sweep before it
            // ended.
            moving.Offset = {};
            // The sweep is only as long as the limit, and its fraction refers to that length. With
            // a limit of 8, a fraction of 0.25 is a hit at 2; the next part is then swept over 2,
            // where 0.5 means 1.
            const SweepHit found = SweepConvex(moving, localDirection * limit, fixed, kSweepMargin);
            const float distance = found.Fraction * limit;
            // Of hits at the same distance the first one found stays.
            if (!found.Hit || (nearest && distance >= nearest->Distance)) return;
            nearest = MakeHit<QueryHit>(m_Colliders, index);
            nearest->Point = ToWorld(collider, found.Point);
            nearest->Normal = Normalize(RotateByQuaternion(collider.Rotation, found.Normal));
            // The limit is shortened together with the hit, for the collider's remaining parts
            // and, through the return value below, for the rest of the tree.
            nearest->Distance = limit = distance;
            nearest->Feature = feature;
            nearest->StartedInside = found.StartedInside;
        };
        ForEachConvexPartAlong(collider.Shape, moving.GetBounds(), localDirection, limit, sweep);
        return limit;
    });
    if (RecordQueries) Record(RecordedQuery::Type::ShapeCast, shape, start, unit, maxDistance, nearest);
    return nearest;
}

std::size_t CollisionWorld::Overlap(const CollisionShape& shape, const Pose& pose, std::vector<OverlapHit>& hits,
                                    const QueryFilter& filter) const {
    m_OverlapQueries.fetch_add(1, std::memory_order_relaxed);
    // Cleared before the shape is checked, so a refused shape doesn't leave the results of an
    // earlier query.
    hits.clear();
    if (!IsQueryShape(shape)) return 0;

    m_Tree.ForEachOverlap(shape.WorldBounds(pose), [&](std::int32_t value) {
        const auto index = static_cast<std::uint32_t>(value);
        if (!Accepts(filter, index)) return;
        const ColliderDesc& collider = m_Colliders[index];
        const ShapeView view(shape, ToLocalPose(collider, pose));
        ForEachConvexPart(collider.Shape, view.GetBounds(), [&](const ConvexView& part, std::uint32_t feature) {
            const SignedDistance gap = ConvexSignedDistance(view, part);
            // Shapes that only touch, at distance 0, don't overlap. Every part that does gives its
            // own hit, so one collider can appear several times.
            if (!(gap.Distance < 0)) return;
            OverlapHit& hit = hits.emplace_back(MakeHit<OverlapHit>(m_Colliders, index));
            hit.Normal = Normalize(RotateByQuaternion(collider.Rotation, gap.Normal));
            hit.Point = ToWorld(collider, gap.Point);
            hit.Depth = -gap.Distance;
            hit.Feature = feature;
        });
    });
    if (RecordQueries) {
        std::optional<QueryHit> first;
        // The first hit in the order of the walk, not the deepest.
        if (!hits.empty()) first = QueryHit{.Point = hits[0].Point, .Normal = hits[0].Normal};
        Record(RecordedQuery::Type::Overlap, shape, pose, {}, 0, first);
    }
    return hits.size();
}

void CollisionWorld::Record(RecordedQuery::Type kind, const CollisionShape& shape, const Pose& start,
                            const XMFLOAT3& direction, float maxDistance, const std::optional<QueryHit>& hit) const {
    // The way ends at the hit, or at full length without one. An overlap has no direction, so it
    // ends where it starts.
    RecordedQuery query{kind, shape, start, start.Position + direction * (hit ? hit->Distance : maxDistance)};
    query.Hit = hit.has_value();
    if (hit) {
        query.HitPoint = hit->Point;
        query.HitNormal = hit->Normal;
    }

    // Taken only once the record is complete, which keeps the copying of the shape outside the
    // lock.
    const std::scoped_lock lock(m_HistoryMutex);
    if (m_History.size() < kHistorySize) {
        m_History.push_back(std::move(query));
    } else {
        m_History[m_HistoryNext] = std::move(query);
        // Once the history is full, this is the slot of the oldest query, the next to be
        // overwritten.
        m_HistoryNext = (m_HistoryNext + 1) % kHistorySize;
    }
}

std::vector<RecordedQuery> CollisionWorld::GetRecordedQueries() const {
    const std::scoped_lock lock(m_HistoryMutex);
    // Oldest first: from the next slot to the end, then the ones before it. If the next slot is 1,
    // that gives 1 to 47 and then 0.
    std::vector<RecordedQuery> queries(m_History.begin() + m_HistoryNext, m_History.end());
    queries.insert(queries.end(), m_History.begin(), m_History.begin() + m_HistoryNext);
    return queries;
}

} // namespace Engine
