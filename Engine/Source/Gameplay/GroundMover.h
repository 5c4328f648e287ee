#pragma once

#include "Physics/CollisionWorld.h"

#include <vector>

namespace Engine {

/// Something that a mover touched.
struct GroundContact {
    ColliderId Collider;
    Entity Owner;
    std::uint8_t Layer = 0;
    DirectX::XMFLOAT3 Point;
    DirectX::XMFLOAT3 Normal{0, 1, 0};
};

struct MoveResult {
    DirectX::XMFLOAT3 Moved;
    bool Grounded = false;
    bool Landed = false; ///< On the ground now, but not before.
    bool LeftGround = false;
    bool HitCeiling = false;
    bool HitSteep = false; ///< Ran into something too steep to walk on.
    bool Stepped = false;  ///< Climbed a ledge.
};

/// Moves an upright capsule through a collision world: out of overlaps, up ledges, along walls and creases, and down
/// onto walkable ground.
class GroundMover {
public:
    MoveResult Move(const CollisionWorld& world, DirectX::XMFLOAT3 displacement);

    bool IsWalkable(const DirectX::XMFLOAT3& normal) const;

    float Radius = 0.35f;
    float Height = 1.75f;
    float StepHeight = 0.35f;
    float MaxSlope = 45.0f; ///< Degrees.
    float Skin = 0.01f;
    float Mass = 80.0f; ///< Kilograms.
    std::uint32_t LayerMask = 7;
    ColliderId Ignore;

    DirectX::XMFLOAT3 Position; ///< The capsule's lowest point.
    bool Grounded = false;
    DirectX::XMFLOAT3 GroundNormal{0, 1, 0};
    ColliderId GroundCollider;
    float GroundHeight = 0;
    std::vector<GroundContact> Contacts; ///< Of the last move.

private:
    enum class SlideMode { Plain, Walkable };

    float FullHeight() const;
    DirectX::XMFLOAT3 Centre() const;
    CollisionShape Capsule() const;
    QueryFilter Filter() const;
    std::optional<QueryHit> Cast(const CollisionWorld& world, DirectX::XMFLOAT3 direction, float distance) const;
    void AddContact(const QueryHit& hit);

    void Depenetrate(const CollisionWorld& world);
    float StepUp(const CollisionWorld& world, float rise, MoveResult& result);
    void Slide(const CollisionWorld& world, DirectX::XMFLOAT3 displacement, SlideMode mode, MoveResult& result);
    void SnapDown(const CollisionWorld& world, float down, float reach);

    std::vector<OverlapHit> m_Overlaps;
};

} // namespace Engine
