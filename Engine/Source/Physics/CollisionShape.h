#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <memory>

namespace Engine {

class TriangleMesh;
struct ConvexHull;
struct HeightField;

/// Where a shape stands: a position and a unit quaternion.
struct Pose {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT4 Rotation{0, 0, 0, 1};

    bool operator==(const Pose&) const = default;
};

/// An axis-aligned box.
struct Bounds {
    DirectX::XMFLOAT3 Min, Max;

    /// Touching counts.
    bool Overlaps(const Bounds& other) const {
        return Min.x <= other.Max.x && other.Min.x <= Max.x && Min.y <= other.Max.y && other.Min.y <= Max.y &&
               Min.z <= other.Max.z && other.Min.z <= Max.z;
    }
    bool Contains(const Bounds& other) const {
        return Min.x <= other.Min.x && other.Max.x <= Max.x && Min.y <= other.Min.y && other.Max.y <= Max.y &&
               Min.z <= other.Min.z && other.Max.z <= Max.z;
    }
    Bounds Grown(float margin) const {
        return {{Min.x - margin, Min.y - margin, Min.z - margin}, {Max.x + margin, Max.y + margin, Max.z + margin}};
    }
    bool operator==(const Bounds&) const = default;
};

enum class ShapeKind : std::uint8_t { Sphere, Capsule, Box, Hull, Mesh, HeightField };

/// Where a ray enters a shape, in the frame of the ray.
struct RayHit {
    float Distance = 0; ///< In lengths of the ray's direction.
    DirectX::XMFLOAT3 Normal;
    std::uint32_t Feature = 0; ///< The triangle's source index; 0 for shapes without triangles.
};

/// Mass, centre and inertia about that centre.
struct MassProperties {
    /// Adds a part, given in its own frame, that stands at the pose.
    void Add(const MassProperties& part, const Pose& pose);

    float Mass = 0;
    DirectX::XMFLOAT3 Center;
    DirectX::XMFLOAT3X3 Inertia;
};

/// The form of a collider or of a part of a body, around its own origin. The Make functions give each kind its numbers:
/// CollisionShape::MakeCapsule(0.4f, 0.5f).
struct CollisionShape {
    static CollisionShape MakeSphere(float radius);
    /// Stands along the local y axis; the half height is that of the core segment, without the round ends.
    static CollisionShape MakeCapsule(float radius, float halfHeight);
    static CollisionShape MakeBox(const DirectX::XMFLOAT3& halfExtents);
    static CollisionShape MakeMesh(std::shared_ptr<const TriangleMesh> mesh);

    /// Sizes above 0 and finite, or the data that the kind needs.
    bool IsValid() const;
    /// Sphere, capsule, box or hull: what may move, sweep and be pushed.
    bool IsConvex() const { return Kind <= ShapeKind::Hull; }
    Bounds WorldBounds(const Pose& pose) const;
    /// In the shape's own frame. An origin inside gives distance 0 and a normal against the ray.
    bool RayCast(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float maxDistance,
                 RayHit& hit) const;
    /// False for kinds without a volume.
    bool ComputeMass(float density, MassProperties& properties) const;

    ShapeKind Kind = ShapeKind::Sphere;
    float Radius = 0.5f;                             ///< Sphere and capsule.
    float HalfHeight = 0;                            ///< Capsule: half its core segment.
    DirectX::XMFLOAT3 HalfExtents{0.5f, 0.5f, 0.5f}; ///< Box.
    std::shared_ptr<const ConvexHull> Hull;
    std::shared_ptr<const TriangleMesh> Mesh;
    std::shared_ptr<const HeightField> Heights;
};

} // namespace Engine
