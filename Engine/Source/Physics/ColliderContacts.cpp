/*
 * Finds contacts between a convex shape and any collider and writes them into the caller's
 * manifolds. A convex collider goes straight to the convex test and fills one manifold at most.
 * Meshes and height fields hand over just the triangles near the shape, which are collected first
 * and turned into manifolds at the end.
 */
#include "Physics/Contacts.h"

#include "Physics/HeightField.h"
#include "Physics/TriangleContacts.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

namespace Engine {
namespace {

/// A world box as a box in the collider's frame that contains it.
Bounds ToLocalBox(const Bounds& box, const Pose& collider) {
    const XMFLOAT3 center = (box.Min + box.Max) * 0.5f;
    // Turning a box and boxing it again can only make it larger, so nothing near the shape is
    // lost.
    return CollisionShape::MakeBox((box.Max - box.Min) * 0.5f)
        .WorldBounds({ToLocal(collider, center), Conjugate(collider.Rotation)});
}

} // namespace

int CollideWithCollider(const ShapePose& shape, const CollisionShape& collider, const Pose& colliderPose, float margin,
                        std::span<ContactManifold> manifolds) {
    if (manifolds.empty()) return 0;
    if (collider.IsConvex()) return CollideConvex(shape, {&collider, colliderPose}, margin, manifolds[0]) ? 1 : 0;

    // The margin is added before the change of frame, so triangles within reach but not yet
    // touched are found too.
    const Bounds box = ToLocalBox(shape.Shape->WorldBounds(shape.Pose).Grown(margin), colliderPose);
    TriangleContacts contacts(shape, colliderPose, margin);
    if (collider.Kind == ShapeKind::Mesh) {
        collider.Mesh->ForTrianglesInBox(box,
                                         [&](const TriangleMesh::Triangle& t) { contacts.Add(t.A, t.B, t.C, false); });
    } else {
        collider.Heights->ForTrianglesInBox(box, [&](const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c,
                                                     std::uint32_t) { contacts.Add(a, b, c, true); });
    }
    return contacts.Write(manifolds);
}

} // namespace Engine
