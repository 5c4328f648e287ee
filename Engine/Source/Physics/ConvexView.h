#pragma once

#include "Physics/CollisionShape.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Engine {

/// A solid with flat faces and no dents, around its own origin.
struct ConvexHull {
    /// Points p on the face have Dot(Normal, p) = Offset; the normal points outwards.
    struct Plane {
        DirectX::XMFLOAT3 Normal;
        float Offset = 0;
    };
    static constexpr int kMaxFaceVertices = 64;

    /// The corners of a face, counter-clockwise seen from outside. Returns their number.
    int FacePolygon(const Plane& face, std::span<DirectX::XMFLOAT3, kMaxFaceVertices> polygon) const;

    std::vector<DirectX::XMFLOAT3> Vertices;
    std::vector<Plane> Planes;
    std::vector<DirectX::XMFLOAT3> FaceNormals;    ///< One for each distinct direction.
    std::vector<DirectX::XMFLOAT3> EdgeDirections; ///< Likewise, unit length.
    Bounds LocalBounds;
};

/// How every convex query sees a shape: the hull of some points, grown by a radius. The arrays belong to whoever built
/// it.
struct ConvexView {
    std::span<const DirectX::XMFLOAT3> Vertices;       ///< At least one.
    std::span<const DirectX::XMFLOAT3> FaceNormals;    ///< Unit axes that may separate it from another shape.
    std::span<const DirectX::XMFLOAT3> EdgeDirections; ///< Unit directions that do so when crossed with another's.
    float Radius = 0;
    DirectX::XMFLOAT3 Offset; ///< Added to every vertex; sweeps move a view by it.

    /// Of the vertices, grown by the radius.
    Bounds GetBounds() const;
};

/// A view of a shape at a pose, with room for its points. Vertices beyond 64 of a hull are left out. Kinds that aren't
/// convex give a view without vertices.
class ShapeView : public ConvexView {
public:
    ShapeView(const CollisionShape& shape, const Pose& pose);
    ShapeView(const ShapeView&) = delete;
    ShapeView& operator=(const ShapeView&) = delete;

private:
    static constexpr int kMaxVertices = 64, kMaxNormals = 128, kMaxEdges = 192;

    // Unions, so that nobody clears thousands of bytes for a sphere.
    union {
        DirectX::XMFLOAT3 m_Vertices[kMaxVertices];
    };
    union {
        DirectX::XMFLOAT3 m_FaceNormals[kMaxNormals];
    };
    union {
        DirectX::XMFLOAT3 m_EdgeDirections[kMaxEdges];
    };
};

class TriangleView : public ConvexView {
public:
    TriangleView(const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b, const DirectX::XMFLOAT3& c);
    TriangleView(const TriangleView&) = delete;
    TriangleView& operator=(const TriangleView&) = delete;

private:
    DirectX::XMFLOAT3 m_Vertices[3], m_Normal, m_Edges[3];
};

} // namespace Engine
