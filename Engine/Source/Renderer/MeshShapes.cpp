/*
 * Builds the plane, cube and sphere meshes in code and measures how densely a mesh is textured.
 * Every shape comes from AddFace, which appends one square grid to a MeshShape; MakeBox calls it
 * for six sides, and a sphere is that box with its vertices pushed out to radius 0.5.
 * MakeCoarseSphere also measures how far its flat triangles fall short of the true sphere, which
 * level selection compares with a tolerance.
 */
#include "Renderer/MeshLevels.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace DirectX;

namespace {

/// Adds one side of a cube a metre wide, in n x n cells; rounded, it becomes part of the sphere around it.
void AddFace(MeshShape& shape, XMVECTOR normal, XMVECTOR along, float offset, int n, bool rounded) {
    // Needs normal and along to be unit vectors at right angles; the triangles' winding follows
    // from this product, so it is the same on all sides.
    const XMVECTOR across = XMVector3Cross(normal, along);
    // Indices count from the vertices already in the shape, which lets sides be appended one after
    // another.
    const auto first = static_cast<std::uint32_t>(shape.Vertices.size());
    for (int i = 0; i <= n; ++i) {
        for (int j = 0; j <= n; ++j) {
            const float s = static_cast<float>(j) / static_cast<float>(n),
                        t = static_cast<float>(i) / static_cast<float>(n);
            XMVECTOR position = XMVectorAdd(XMVectorScale(across, s - 0.5f), XMVectorScale(along, t - 0.5f));
            position = XMVectorAdd(position, XMVectorScale(normal, offset));
            XMVECTOR up = normal;
            if (rounded) {
                // The offset keeps the position away from the centre, where it would have no
                // direction to normalise.
                up = XMVector3Normalize(position);
                position = XMVectorScale(up, 0.5f);
            }
            // Removes the part of across that points along the normal, so the tangent stays
            // perpendicular on a rounded side; on a flat one nothing changes.
            const XMVECTOR tangent =
                XMVector3Normalize(XMVectorSubtract(across, XMVectorMultiply(XMVector3Dot(across, up), up)));

            MeshVertex& vertex = shape.Vertices.emplace_back();
            XMStoreFloat3(&vertex.Position, position);
            XMStoreFloat3(&vertex.Normal, up);
            vertex.Uv = {s, 1 - t};
            XMStoreFloat4(&vertex.Tangent, XMVectorSetW(tangent, -1));
        }
    }
    const auto at = [=](int i, int j) { return first + static_cast<std::uint32_t>(i * (n + 1) + j); };
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < n; ++j)
            for (const std::uint32_t index :
                 {at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j), at(i + 1, j + 1), at(i, j + 1)})
                shape.Indices.push_back(index);
}

// Sides share no vertices, since normals and texture coordinates differ at the edges: 16 cells
// give 6 * 17 * 17 = 1734 vertices.
MeshShape MakeBox(int cells, bool rounded) {
    const XMVECTOR x = XMVectorSet(1, 0, 0, 0), y = XMVectorSet(0, 1, 0, 0), z = XMVectorSet(0, 0, 1, 0);
    MeshShape shape;
    AddFace(shape, x, y, 0.5f, cells, rounded);
    AddFace(shape, XMVectorNegate(x), y, 0.5f, cells, rounded);
    AddFace(shape, y, z, 0.5f, cells, rounded);
    AddFace(shape, XMVectorNegate(y), z, 0.5f, cells, rounded);
    AddFace(shape, z, y, 0.5f, cells, rounded);
    AddFace(shape, XMVectorNegate(z), y, 0.5f, cells, rounded);
    return shape;
}

} // namespace

MeshShape MakePlane() {
    MeshShape shape;
    AddFace(shape, XMVectorSet(0, 1, 0, 0), XMVectorSet(0, 0, 1, 0), 0, 1, false);
    return shape;
}

MeshShape MakeCube() {
    return MakeBox(1, false);
}

MeshShape MakeSphere() {
    return MakeBox(16, true);
}

CoarseSphere MakeCoarseSphere(int cells) {
    CoarseSphere sphere{MakeBox(cells, true)};
    const MeshShape& shape = sphere.Shape;
    // Walks the three edges of each triangle, index 2 wrapping back to 0, and keeps the greatest
    // gap between an edge's middle and the radius. With 2 cells the longest edge spans 60 degrees,
    // its middle lies 0.433 from the centre, and the error is 0.067.
    for (std::size_t i = 0; i < shape.Indices.size(); ++i) {
        // A flat cell lies deepest in the middle, which is an edge of both its triangles.
        const std::size_t next = i % 3 == 2 ? i - 2 : i + 1;
        const XMVECTOR middle = XMVectorScale(XMVectorAdd(XMLoadFloat3(&shape.Vertices[shape.Indices[i]].Position),
                                                          XMLoadFloat3(&shape.Vertices[shape.Indices[next]].Position)),
                                              0.5f);
        sphere.Error = std::max(sphere.Error, 0.5f - XMVectorGetX(XMVector3Length(middle)));
    }
    return sphere;
}

// The length on the surface that one unit of texture coordinates covers, averaged by area: a 2 m
// square mapped once from 0 to 1 gives 2. Triangles with an index out of range are skipped, and
// the result is 0 when the mapping or the surface has no area.
float TexelDensity(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices) {
    double surface = 0, texture = 0;
    for (std::size_t i = 0; i + 2 < indices.size(); i += 3) {
        if (std::max({indices[i], indices[i + 1], indices[i + 2]}) >= vertices.size()) continue;
        const MeshVertex &a = vertices[indices[i]], &b = vertices[indices[i + 1]], &c = vertices[indices[i + 2]];
        const double ux = b.Position.x - a.Position.x, uy = b.Position.y - a.Position.y,
                     uz = b.Position.z - a.Position.z;
        const double vx = c.Position.x - a.Position.x, vy = c.Position.y - a.Position.y,
                     vz = c.Position.z - a.Position.z;
        // Half the length of the cross product of two edges is the triangle's area.
        const double x = uy * vz - uz * vy, y = uz * vx - ux * vz, z = ux * vy - uy * vx;
        surface += 0.5 * std::sqrt(x * x + y * y + z * z);
        texture +=
            0.5 * std::abs(double(b.Uv.x - a.Uv.x) * (c.Uv.y - a.Uv.y) - double(b.Uv.y - a.Uv.y) * (c.Uv.x - a.Uv.x));
    }
    return texture > 1e-12 && surface > 0 ? static_cast<float>(std::sqrt(surface / texture)) : 0;
}

} // namespace Engine
