/*
 * Turns a shape or a triangle into what convex queries read: vertices, face normals and edge
 * directions, with a radius kept apart for rounded shapes. The views fill their own arrays and
 * point their spans at them, so the spans last no longer than the view. The offset isn't part of
 * the vertices and is added when they are read. For clipping, the outline of a hull's face is
 * gathered from its plane.
 */
#include "Physics/ConvexView.h"

#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {

int ConvexHull::FacePolygon(const Plane& face, std::span<XMFLOAT3, kMaxFaceVertices> polygon) const {
    const XMFLOAT3 extent = LocalBounds.Max - LocalBounds.Min;
    // A vertex belongs to the face if its distance from the plane is within a thousandth of the
    // hull's largest extent: 0.002 for a hull of size 2.
    const float tolerance = 0.001f * std::max({extent.x, extent.y, extent.z, 0.000001f});
    int count = 0;
    XMFLOAT3 centroid;
    for (const XMFLOAT3& vertex : Vertices) {
        if (std::fabs(Dot(face.Normal, vertex) - face.Offset) > tolerance) continue;
        polygon[count++] = vertex;
        centroid += vertex;
        if (count == kMaxFaceVertices) break;
    }
    if (count < 3) return count;

    // Sorted by angle around the middle.
    centroid = centroid * (1.0f / static_cast<float>(count));
    const TangentBasis basis(face.Normal);
    float angles[kMaxFaceVertices];
    for (int i = 0; i < count; ++i) {
        const XMFLOAT3 vertex = polygon[i];
        const float angle = std::atan2(Dot(vertex - centroid, basis.Second), Dot(vertex - centroid, basis.First));
        // Insertion sort, with the angles moved along with the points. Clipping takes neighbours
        // for edges, so an unsorted face would be cut along its diagonals.
        int at = i;
        for (; at > 0 && angles[at - 1] > angle; --at) {
            angles[at] = angles[at - 1];
            polygon[at] = polygon[at - 1];
        }
        angles[at] = angle;
        polygon[at] = vertex;
    }
    return count;
}

// Needs at least one vertex, which the views of meshes, height fields and null hulls don't get.
Bounds ConvexView::GetBounds() const {
    Bounds box{Vertices[0], Vertices[0]};
    for (const XMFLOAT3& vertex : Vertices) box = Union(box, {vertex, vertex});
    return Bounds{box.Min + Offset, box.Max + Offset}.Grown(Radius);
}

ShapeView::ShapeView(const CollisionShape& shape, const Pose& pose) {
    const auto place = [&](const XMFLOAT3& point) { return ToWorld(pose, point); };

    switch (shape.Kind) {
    case ShapeKind::Sphere:
        m_Vertices[0] = pose.Position;
        Vertices = {m_Vertices, 1};
        Radius = shape.Radius;
        break;

    case ShapeKind::Capsule: {
        const XMFLOAT3 half = RotateByQuaternion(pose.Rotation, {0, shape.HalfHeight, 0});
        m_Vertices[0] = pose.Position - half;
        m_Vertices[1] = pose.Position + half;
        const XMFLOAT3 segment = m_Vertices[1] - m_Vertices[0];
        // A segment shorter than about 1e-7 has no usable direction, so the capsule becomes a
        // sphere.
        const bool isSegment = LengthSquared(segment) >= 1e-14f;
        Vertices = {m_Vertices, isSegment ? 2u : 1u};
        if (isSegment) {
            m_EdgeDirections[0] = Normalize(segment);
            EdgeDirections = {m_EdgeDirections, 1};
        }
        Radius = shape.Radius;
        break;
    }

    case ShapeKind::Box: {
        const XMFLOAT3 half = shape.HalfExtents;
        m_FaceNormals[0] = RotateByQuaternion(pose.Rotation, {1, 0, 0});
        m_FaceNormals[1] = RotateByQuaternion(pose.Rotation, {0, 1, 0});
        m_FaceNormals[2] = RotateByQuaternion(pose.Rotation, {0, 0, 1});
        const XMFLOAT3 x = m_FaceNormals[0] * half.x, y = m_FaceNormals[1] * half.y, z = m_FaceNormals[2] * half.z;
        for (int i = 0; i < 8; ++i) {
            // The bits of i choose the signs along x, y and z: 5 gives +x, -y, +z.
            XMFLOAT3 corner = i & 1 ? pose.Position + x : pose.Position - x;
            corner = i & 2 ? corner + y : corner - y;
            m_Vertices[i] = i & 4 ? corner + z : corner - z;
        }
        Vertices = {m_Vertices, 8};
        // The edges of a box run along its face normals. Three are enough for six faces, since the
        // separating axis test tries both directions.
        FaceNormals = EdgeDirections = {m_FaceNormals, 3};
        break;
    }

    case ShapeKind::Hull: {
        if (!shape.Hull) break;
        const ConvexHull& hull = *shape.Hull;
        const auto rotate = [&](const XMFLOAT3& axis) { return RotateByQuaternion(pose.Rotation, axis); };
        // What exceeds the fixed arrays is left out.
        const std::size_t vertices = std::min<std::size_t>(hull.Vertices.size(), kMaxVertices);
        const std::size_t normals = std::min<std::size_t>(hull.FaceNormals.size(), kMaxNormals);
        const std::size_t edges = std::min<std::size_t>(hull.EdgeDirections.size(), kMaxEdges);
        std::transform(hull.Vertices.begin(), hull.Vertices.begin() + vertices, m_Vertices, place);
        std::transform(hull.FaceNormals.begin(), hull.FaceNormals.begin() + normals, m_FaceNormals, rotate);
        std::transform(hull.EdgeDirections.begin(), hull.EdgeDirections.begin() + edges, m_EdgeDirections, rotate);
        Vertices = {m_Vertices, vertices};
        FaceNormals = {m_FaceNormals, normals};
        EdgeDirections = {m_EdgeDirections, edges};
        break;
    }

    // Not convex as a whole: ForEachConvexPart hands out their triangles one by one instead.
    case ShapeKind::Mesh:
    case ShapeKind::HeightField:
        break;
    }
}

// One normal does for both sides, as the separating axis test tries each axis both ways.
TriangleView::TriangleView(const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c)
    : m_Vertices{a, b, c},
      m_Normal(Normalize(Cross(b - a, c - a))),
      m_Edges{Normalize(b - a), Normalize(c - b), Normalize(a - c)} {
    Vertices = m_Vertices;
    FaceNormals = {&m_Normal, 1};
    EdgeDirections = m_Edges;
}

} // namespace Engine
