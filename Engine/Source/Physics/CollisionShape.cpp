/*
 * Builds collision shapes, checks their numbers and computes the axis-aligned box that a shape
 * fills in the world. Each kind with a size is reduced to a centre and half extents in its own
 * frame, and kinds with shared data bring their local bounds. All but the sphere then take the
 * same way through TransformBox, which turns that local box with the pose and boxes the result.
 */
#include "Physics/CollisionShape.h"

#include "Physics/ConvexView.h"
#include "Physics/HeightField.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

namespace Engine {
namespace {

// Not-a-number fails the comparison and infinity the second test.
bool IsPositive(float value) {
    return value > 0 && std::isfinite(value);
}

Bounds Around(const XMFLOAT3& center, const XMFLOAT3& half) {
    return {center - half, center + half};
}

/// The world box of a box that is turned with the pose.
Bounds TransformBox(const XMFLOAT3& center, const XMFLOAT3& half, const Pose& pose) {
    const XMFLOAT3 x = RotateByQuaternion(pose.Rotation, {1, 0, 0}) * half.x;
    const XMFLOAT3 y = RotateByQuaternion(pose.Rotation, {0, 1, 0}) * half.y;
    const XMFLOAT3 z = RotateByQuaternion(pose.Rotation, {0, 0, 1}) * half.z;
    // Each world axis adds up what the three turned half axes reach along it, whatever their sign.
    // A cube with half extents of 1, turned by 45 degrees about y, reaches 0.707 + 0.707 = 1.414
    // along x.
    const XMFLOAT3 extent{std::fabs(x.x) + std::fabs(y.x) + std::fabs(z.x),
                          std::fabs(x.y) + std::fabs(y.y) + std::fabs(z.y),
                          std::fabs(x.z) + std::fabs(y.z) + std::fabs(z.z)};
    return Around(ToWorld(pose, center), extent);
}

Bounds TransformBox(const Bounds& box, const Pose& pose) {
    return TransformBox((box.Min + box.Max) * 0.5f, (box.Max - box.Min) * 0.5f, pose);
}

} // namespace

CollisionShape CollisionShape::MakeSphere(float radius) {
    return {.Kind = ShapeKind::Sphere, .Radius = radius};
}

CollisionShape CollisionShape::MakeCapsule(float radius, float halfHeight) {
    return {.Kind = ShapeKind::Capsule, .Radius = radius, .HalfHeight = halfHeight};
}

CollisionShape CollisionShape::MakeBox(const XMFLOAT3& halfExtents) {
    return {.Kind = ShapeKind::Box, .HalfExtents = halfExtents};
}

CollisionShape CollisionShape::MakeMesh(std::shared_ptr<const TriangleMesh> mesh) {
    return {.Kind = ShapeKind::Mesh, .Mesh = std::move(mesh)};
}

bool CollisionShape::IsValid() const {
    switch (Kind) {
    case ShapeKind::Sphere:
        return IsPositive(Radius);
    case ShapeKind::Capsule:
        // A half height of 0 is allowed: the core segment shrinks to a point and the capsule is a
        // sphere.
        return IsPositive(Radius) && HalfHeight >= 0 && std::isfinite(HalfHeight);
    case ShapeKind::Box:
        return IsPositive(HalfExtents.x) && IsPositive(HalfExtents.y) && IsPositive(HalfExtents.z);
    case ShapeKind::Hull:
        return Hull && !Hull->Vertices.empty();
    case ShapeKind::Mesh:
        return Mesh != nullptr;
    case ShapeKind::HeightField:
        return Heights != nullptr;
    }
    return false;
}

Bounds CollisionShape::WorldBounds(const Pose& pose) const {
    switch (Kind) {
    case ShapeKind::Sphere:
        return Around(pose.Position, {Radius, Radius, Radius});
    case ShapeKind::Capsule:
        // The box around the upright capsule is turned, so the result is exact upright but loose
        // when tilted. With radius and half height 0.5 at 45 degrees it reaches 1.06 sideways, the
        // capsule itself 0.85.
        return TransformBox({}, {Radius, Radius + HalfHeight, Radius}, pose);
    case ShapeKind::Box:
        return TransformBox({}, HalfExtents, pose);
    case ShapeKind::Hull:
        if (Hull) return TransformBox(Hull->LocalBounds, pose);
        break;
    case ShapeKind::Mesh:
        if (Mesh) return TransformBox(Mesh->GetBounds(), pose);
        break;
    case ShapeKind::HeightField:
        if (Heights) return TransformBox(Heights->LocalBounds, pose);
        break;
    }
    // Without its data a shape has no extent, so its box is the single point where it stands.
    return {pose.Position, pose.Position};
}

} // namespace Engine
