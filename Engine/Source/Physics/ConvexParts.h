#pragma once

#include "Physics/ConvexView.h"
#include "Physics/HeightField.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

namespace Engine {

// What convex queries meet of a shape, in the shape's own frame: the whole of a convex one, else the triangles near the
// query. Visitors take (const ConvexView& part, std::uint32_t feature).

template <typename Visitor>
void ForEachConvexPart(const CollisionShape& shape, const Bounds& box, const Visitor& visit) {
    if (shape.Kind == ShapeKind::Mesh) {
        shape.Mesh->ForTrianglesInBox(
            box, [&](const TriangleMesh::Triangle& t) { visit(TriangleView(t.A, t.B, t.C), t.Source); });
    } else if (shape.Kind == ShapeKind::HeightField) {
        shape.Heights->ForTrianglesInBox(box, [&](const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c,
                                                  std::uint32_t index) { visit(TriangleView(a, b, c), index); });
    } else {
        visit(ShapeView(shape, {}), 0u);
    }
}

/// For a box that moves along the direction. The visitor lowers the maximum when it finds a hit.
template <typename Visitor>
void ForEachConvexPartAlong(const CollisionShape& shape, const Bounds& box, const XMFLOAT3& direction,
                            float& maxDistance, const Visitor& visit) {
    if (shape.Kind == ShapeKind::Mesh) {
        shape.Mesh->ForEachAlong((box.Min + box.Max) * 0.5f, (box.Max - box.Min) * 0.5f, direction, maxDistance,
                                 [&](const TriangleMesh::Triangle& t, float) {
                                     visit(TriangleView(t.A, t.B, t.C), t.Source);
                                     return maxDistance;
                                 });
        return;
    }
    const XMFLOAT3 way = direction * maxDistance;
    const Bounds swept{
        {box.Min.x + std::min(way.x, 0.0f), box.Min.y + std::min(way.y, 0.0f), box.Min.z + std::min(way.z, 0.0f)},
        {box.Max.x + std::max(way.x, 0.0f), box.Max.y + std::max(way.y, 0.0f), box.Max.z + std::max(way.z, 0.0f)}};
    ForEachConvexPart(shape, swept, visit);
}

} // namespace Engine
