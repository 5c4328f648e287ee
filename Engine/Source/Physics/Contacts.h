#pragma once

#include "Physics/ConvexView.h"

#include <cfloat>
#include <span>

namespace Engine {

/// Where two surfaces touch or nearly do. The normal points from the second shape towards the first.
struct ContactManifold {
    static constexpr int kMaxPoints = 4;

    struct Point {
        DirectX::XMFLOAT3 Position; ///< Halfway between the surfaces.
        float Separation = 0;       ///< Negative when they penetrate.
    };

    /// The smallest separation; the largest float without points.
    float Deepest() const;

    // The solver reads this as rows of numbers, see ContactPacket::LoadManifolds.
    Point Points[kMaxPoints];
    DirectX::XMFLOAT3 Normal{0, 1, 0};
    int Count = 0;
};

/// A shape where it stands.
struct ShapePose {
    const CollisionShape* Shape;
    Engine::Pose Pose;
};

// Contacts within the margin. The first shape must be convex. False when there are none.

bool CollideConvex(const ShapePose& a, const ShapePose& b, float margin, ContactManifold& manifold);

/// Points p on the plane have Dot(normal, p) = offset.
bool CollidePlane(const ShapePose& shape, const DirectX::XMFLOAT3& normal, float offset, float margin,
                  ContactManifold& manifold);

/// With an up direction the triangle is ground: what has sunk below it is pushed up.
bool CollideTriangle(const ShapePose& shape, const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b,
                     const DirectX::XMFLOAT3& c, const DirectX::XMFLOAT3* up, float margin, ContactManifold& manifold);

/// For solids that lie side by side like the slabs of a floor. When b nowhere rises above a surface that a has met, a
/// contact with one of its edges gives way to one with the face that continues the surface, or to none.
void LevelSeam(const ShapePose& a, const ShapePose& b, const ContactManifold& surface, float margin,
               ContactManifold& manifold);

/// Against a collider of any kind. Triangles that face the same way share a manifold. Returns the number written, the
/// deepest first.
int CollideWithCollider(const ShapePose& shape, const CollisionShape& collider, const Pose& colliderPose, float margin,
                        std::span<ContactManifold> manifolds);

/// Keeps up to four points that carry the most, the deepest first, and returns their number.
int ReduceContacts(std::span<ContactManifold::Point> points, const DirectX::XMFLOAT3& normal);

} // namespace Engine
