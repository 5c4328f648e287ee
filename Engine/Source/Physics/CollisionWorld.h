#pragma once

#include "Core/Entity.h"
#include "Physics/AabbTree.h"
#include "Physics/CollisionShape.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

namespace Engine {

/// The collision layers of scenes and the game. A layer mask has bit n for layer n.
enum CollisionLayer : std::uint8_t {
    kLayerWorld = 0,
    kLayerPlayer = 1,
    kLayerCharacters = 2,
    kLayerProps = 3,
    kLayerTriggers = 4,
    kLayerCamera = 5,
    kLayerProjectiles = 6,
    kLayerHitboxes = 7,
};

/// Names a collider. The generation tells the successive users of one slot apart; the default names none.
struct ColliderId {
    std::uint32_t Index = 0xFFFFFFFF;
    std::uint32_t Generation = 0;

    bool IsValid() const { return Index != 0xFFFFFFFF; }
    explicit operator bool() const { return IsValid(); }
    auto operator<=>(const ColliderId&) const = default;
};

/// What a collider is: handed to AddCollider, and kept as the world's record of it.
struct ColliderDesc {
    CollisionShape Shape;
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT4 Rotation{0, 0, 0, 1};
    std::uint8_t Layer = kLayerWorld;
    Entity Owner;
    std::uint64_t UserData = 0; ///< The owner's.
    bool Moving = false;        ///< Moves often: its box in the tree has room for small steps.
    bool Loose = false;         ///< A body carries it: solid for shots and eyes, no wall for what pushes bodies.

    // Kept by the world.
    std::uint32_t Generation = 0;
    std::int32_t TreeNode = -1; ///< -1 while the record is free.

    bool IsLive() const { return TreeNode >= 0; }
    Pose GetPose() const { return {Position, Rotation}; }
};

/// What a query may meet. The default meets everything.
struct QueryFilter {
    std::uint32_t LayerMask = 0xFFFFFFFF;
    ColliderId Ignore; ///< This collider is passed over.
    /// Asked last, on the querying thread; none accepts all.
    std::function<bool(ColliderId, const ColliderDesc&)> Accept;
};

/// The nearest thing that a ray or a moving shape met.
struct QueryHit {
    ColliderId Collider;
    Entity Owner;
    std::uint8_t Layer = 0;
    std::uint64_t UserData = 0;
    DirectX::XMFLOAT3 Point;
    DirectX::XMFLOAT3 Normal;   ///< Of the surface, unit length, towards where the query came from.
    float Distance = 0;         ///< Metres along the query's direction.
    std::uint32_t Feature = 0;  ///< The source index of a mesh's triangle, else 0.
    bool StartedInside = false; ///< A moving shape stood in the collider from the start.
};

/// One penetration found by an overlap query; a mesh gives one for each triangle.
struct OverlapHit {
    ColliderId Collider;
    Entity Owner;
    std::uint8_t Layer = 0;
    std::uint64_t UserData = 0;
    DirectX::XMFLOAT3 Normal; ///< Out of the collider, unit length.
    DirectX::XMFLOAT3 Point;
    float Depth = 0; ///< Metres, above 0.
    std::uint32_t Feature = 0;
};

/// A query as inspection tools show it.
struct RecordedQuery {
    enum class Type : std::uint8_t { Ray, ShapeCast, Overlap };

    Type Kind = Type::Ray;
    CollisionShape Shape;
    Pose Start;
    DirectX::XMFLOAT3 End; ///< Where the ray or the sweep ended.
    bool Hit = false;
    DirectX::XMFLOAT3 HitPoint;
    DirectX::XMFLOAT3 HitNormal;
};

/// The solid things of the game, and every question about them:
///
///     CollisionWorld world;
///     world.AddCollider({.Shape = CollisionShape::MakeBox({5, 2, 0.2f}), .Position = {0, 2, 8}});
///     if (auto hit = world.RayCast(eye, forward, 100.0f)) aim = hit->Point;
///
/// Positions are in world space and directions may have any length. Any number of threads may ask at once; only one may
/// change the world, and never while others ask.
class CollisionWorld {
public:
    /// None when the shape isn't valid.
    ColliderId AddCollider(const ColliderDesc& collider);
    /// Stale and unknown ids are ignored, here and in SetColliderPose.
    void RemoveCollider(ColliderId id);
    void SetColliderPose(ColliderId id, const Pose& pose);
    void Clear();

    /// The live collider, or null.
    const ColliderDesc* FindCollider(ColliderId id) const;
    /// Every record ever used, free ones included: see ColliderDesc::IsLive.
    const std::vector<ColliderDesc>& Colliders() const { return m_Colliders; }
    ColliderId GetColliderId(std::uint32_t index) const { return {index, m_Colliders[index].Generation}; }
    std::size_t ColliderCount() const { return m_Count; } ///< Live ones.

    /// The nearest hit within the distance. A ray that starts inside a convex collider hits it at distance 0.
    std::optional<QueryHit> RayCast(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction,
                                    float maxDistance, const QueryFilter& filter = {}) const;
    /// One hit for every collider along the ray, the nearest first. Returns their number.
    std::size_t RayCastAll(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float maxDistance,
                           std::vector<QueryHit>& hits, const QueryFilter& filter = {}) const;
    /// Moves a sphere, capsule or box along the direction and gives the first thing it touches. Shapes that touch from
    /// the start and don't move closer give no hit.
    std::optional<QueryHit> ShapeCast(const CollisionShape& shape, const Pose& start,
                                      const DirectX::XMFLOAT3& direction, float maxDistance,
                                      const QueryFilter& filter = {}) const;
    /// Everything that a sphere, capsule or box penetrates, in no particular order. Returns the number of entries.
    std::size_t Overlap(const CollisionShape& shape, const Pose& pose, std::vector<OverlapHit>& hits,
                        const QueryFilter& filter = {}) const;

    /// Calls visit(index, collider) for every live collider whose box in the tree touches the given one.
    template <typename Visitor>
    void ForEachInBox(const Bounds& box, const Visitor& visit) const {
        m_Tree.ForEachOverlap(
            box, [&](std::int32_t index) { visit(static_cast<std::uint32_t>(index), m_Colliders[index]); });
    }
    const AabbTree& Tree() const { return m_Tree; }

    /// Queries since the start: rays, shape casts, overlaps.
    std::uint64_t RayQueries() const { return m_RayQueries; }
    std::uint64_t ShapeCastQueries() const { return m_ShapeCastQueries; }
    std::uint64_t OverlapQueries() const { return m_OverlapQueries; }

    /// Keeps the last 48 queries for inspection tools.
    bool RecordQueries = false;
    std::vector<RecordedQuery> GetRecordedQueries() const;

private:
    bool Accepts(const QueryFilter& filter, std::uint32_t index) const;
    bool RayCastCollider(std::uint32_t index, const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction,
                         float maxDistance, QueryHit& hit) const;
    void Record(RecordedQuery::Type kind, const CollisionShape& shape, const Pose& start,
                const DirectX::XMFLOAT3& direction, float maxDistance, const std::optional<QueryHit>& hit) const;

    std::vector<ColliderDesc> m_Colliders;
    std::vector<std::uint32_t> m_Free;
    std::size_t m_Count = 0;
    AabbTree m_Tree;
    mutable std::atomic<std::uint64_t> m_RayQueries = 0, m_ShapeCastQueries = 0, m_OverlapQueries = 0;
    mutable std::mutex m_HistoryMutex;
    mutable std::vector<RecordedQuery> m_History;
    mutable std::size_t m_HistoryNext = 0;
};

} // namespace Engine
