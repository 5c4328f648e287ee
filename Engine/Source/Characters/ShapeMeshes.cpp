/*
 * Builds tubes, boxes and spheres from triangles and appends them to a BakedMesh, pushing one skin
 * weight with each vertex so that the two arrays stay in step. Their triangles all pass through
 * AddTriangle, which drops those without area and turns the rest away from a reference point
 * within the shape. Boxes and spheres set their normals as they go, while a tube sums its normals
 * from its faces once they exist. Indices count from the start of the whole mesh, so shapes can be
 * added one after the other.
 */
#include "Characters/BakedCharacter.h"

#include "Physics/VectorMath.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace Engine {

namespace {

// Compared with the squared length of a FaceNormal: a triangle goes when twice its area is below
// 1e-7.
constexpr float kTinyArea = 1e-14f; ///< Squared.

/// The vector from a triangle's first edge to its second: as long as twice its area.
XMFLOAT3 FaceNormal(const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c) {
    return Cross(b - a, c - a);
}

} // namespace

// Keeps the winding whose face normal points away from the reference, so callers may pass the
// corners in either order. A triangle whose corners coincide or lie on a line adds no indices,
// though its vertices stay in the mesh.
void BakedMesh::AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c, const XMFLOAT3& reference) {
    const XMFLOAT3 &p0 = Vertices[a].Position, &p1 = Vertices[b].Position, &p2 = Vertices[c].Position;
    const XMFLOAT3 normal = FaceNormal(p0, p1, p2);
    if (LengthSquared(normal) < kTinyArea) return;
    if (Dot(normal, (p0 + p1 + p2) * (1.0f / 3) - reference) < 0) std::swap(b, c);
    Indices.insert(Indices.end(), {a, b, c});
}

// Lays 13 rings of 13 vertices along the axis, joins neighbouring rings with triangles and then
// works out the normals. The round ends lie within the length, so the tube doesn't reach beyond
// its two end points. With a negative blendJoint it follows one joint alone.
void BakedMesh::AddTube(const XMFLOAT3& from, const XMFLOAT3& to, float startRadius, float endRadius, int joint,
                        int blendJoint) {
    constexpr int kSegments = 12, kRingSize = kSegments + 1; // the last vertex closes the texture
    const float length = Length(to - from);
    const XMFLOAT3 axis = length > 1e-6f ? (to - from) * (1 / length) : XMFLOAT3{0, 1, 0};
    // The hint must not run along the axis, or the cross product would vanish.
    const XMFLOAT3 hint = std::fabs(axis.z) > 0.9f ? XMFLOAT3{1, 0, 0} : XMFLOAT3{0, 0, 1};
    const XMFLOAT3 u = Normalize(Cross(axis, hint)), v = Cross(axis, u);

    // Both ends are round: they take this share of the length each.
    const float cap = std::min(0.5f, std::max(startRadius, endRadius) / std::max(length, 0.001f));
    // With a length of 0.4 and radii of 0.05, cap is 0.125 and middle 0.75. A short, thick tube
    // has a cap of 0.5 and a middle of 0: its middle rings coincide and AddTriangle drops what
    // lies between them.
    const float middle = 1 - 2 * cap;
    const float rings[] = {0,       0.15f * cap,          0.4f * cap,          0.7f * cap,
                           cap,     cap + 0.25f * middle, cap + 0.5f * middle, cap + 0.75f * middle,
                           1 - cap, 1 - 0.7f * cap,       1 - 0.4f * cap,      1 - 0.15f * cap,
                           1};
    // A tube 0.4 long blends over 0.12, one 0.2 long over 0.08. The lower bound prevents a
    // division by 0.
    const float blendLength = std::max(1e-4f, std::min(0.4f * length, 0.12f));

    const std::size_t firstVertex = Vertices.size(), firstIndex = Indices.size();
    for (const float t : rings) {
        // Goes from -1 at the start through 0 along the middle to 1 at the end, so roundness
        // follows a circle: at t = 0.4 * cap, off is -0.6 and roundness 0.8.
        const float off = (t - std::clamp(t, cap, 1 - cap)) / std::max(cap, 1e-4f);
        const float roundness = std::sqrt(std::max(0.0f, 1 - off * off));
        const float radius = roundness * (startRadius + t * (endRadius - startRadius));
        VertexWeights weights = FollowJoint(joint);
        if (blendJoint >= 0) {
            const float s = std::clamp(t * length / blendLength, 0.0f, 1.0f);
            // The tube's own joint has half the weight at the start, 0.75 at s = 0.5 and all of it
            // from s = 1 on.
            const float own = 0.5f + 0.5f * (3 - 2 * s) * s * s;
            weights.Joints[1] = static_cast<std::uint16_t>(blendJoint);
            weights.Weights[0] = own;
            weights.Weights[1] = 1 - own;
        }
        // Vertex 12 stands where vertex 0 does but has a u of 1; sharing one vertex would squeeze
        // the whole texture backwards into the last segment.
        for (int k = 0; k < kRingSize; ++k) {
            const float angle = static_cast<float>(k) * DirectX::XM_2PI / kSegments;
            const XMFLOAT3 out = u * std::cos(angle) + v * std::sin(angle);
            Vertices.push_back({.Position = from + axis * (t * length) + out * radius,
                                .Normal = {},
                                .Uv = {static_cast<float>(k) / kSegments, t}});
            Weights.push_back(weights);
        }
    }

    const auto addOutwards = [&](std::uint32_t a, std::uint32_t b, std::uint32_t c) {
        const XMFLOAT3 centre = (Vertices[a].Position + Vertices[b].Position + Vertices[c].Position) * (1.0f / 3);
        // Measured from the axis point level with the triangle, so only the direction away from
        // the axis decides the winding.
        AddTriangle(a, b, c, from + axis * Dot(centre - from, axis));
    };
    for (std::size_t ring = 1; ring < std::size(rings); ++ring) {
        for (int k = 0; k < kSegments; ++k) {
            const auto b = static_cast<std::uint32_t>(firstVertex + ring * kRingSize) + static_cast<std::uint32_t>(k);
            const std::uint32_t a = b - kRingSize;
            addOutwards(a, a + 1, b + 1);
            addOutwards(a, b + 1, b);
        }
    }
    // Works up to the end of both arrays, so nothing else may be appended before it.
    ComputeTubeNormals(firstVertex, firstIndex, axis);
}

// A FaceNormal grows with the area, so in the plain sums large triangles count for more. The
// normals must start at 0, as AddTube leaves them.
void BakedMesh::ComputeTubeNormals(std::size_t firstVertex, std::size_t firstIndex, const XMFLOAT3& axis) {
    for (std::size_t i = firstIndex; i < Indices.size(); i += 3) {
        MeshVertex* corners[] = {&Vertices[Indices[i]], &Vertices[Indices[i + 1]], &Vertices[Indices[i + 2]]};
        const XMFLOAT3 normal = FaceNormal(corners[0]->Position, corners[1]->Position, corners[2]->Position);
        for (MeshVertex* corner : corners) corner->Normal += normal;
    }
    // The tips are where a ring has shrunk to a point.
    constexpr std::size_t kRingSize = 13;
    for (std::size_t i = firstVertex; i < Vertices.size(); ++i) {
        XMFLOAT3& normal = Vertices[i].Normal;
        // On the first ring the last vertex belongs only to a collapsed triangle and has no normal
        // to sum. The axis stands in, which also spares Normalize a zero vector. The ring size has
        // to match AddTube's.
        if (LengthSquared(normal) < kTinyArea) normal = i < firstVertex + kRingSize ? -axis : axis;
        normal = Normalize(normal);
    }
}

// Each face gets four vertices of its own, so that nothing is shared across an edge. The sign of
// size doesn't matter, and since winding is measured from the centre, a mirroring matrix still
// gives faces that are wound outwards.
void BakedMesh::AddBox(const DirectX::XMFLOAT4X4& place, const XMFLOAT3& size, int joint) {
    const DirectX::XMMATRIX matrix = DirectX::XMLoadFloat4x4(&place);
    const XMFLOAT3 half{std::fabs(size.x) / 2, std::fabs(size.y) / 2, std::fabs(size.z) / 2};
    // DirectXMath multiplies row vectors, so the fourth row holds the translation.
    const XMFLOAT3 centre{place(3, 0), place(3, 1), place(3, 2)};
    for (int axis = 0; axis < 3; ++axis) {
        const int first = (axis + 1) % 3, second = (axis + 2) % 3;
        for (const float side : {-1.0f, 1.0f}) {
            XMFLOAT3 normal;
            At(normal, axis) = side;
            DirectX::XMStoreFloat3(&normal, DirectX::XMVector3Normalize(DirectX::XMVector3TransformNormal(
                                                DirectX::XMLoadFloat3(&normal), matrix)));
            const auto corner = static_cast<std::uint32_t>(Vertices.size());
            for (const DirectX::XMFLOAT2 uv : {DirectX::XMFLOAT2{0, 0}, {1, 0}, {1, 1}, {0, 1}}) {
                XMFLOAT3 position;
                At(position, axis) = side * At(half, axis);
                // The uv picks the corner: (1, 0) means +half along first and -half along second,
                // which are z and x when axis is 1.
                At(position, first) = (2 * uv.x - 1) * At(half, first);
                At(position, second) = (2 * uv.y - 1) * At(half, second);
                DirectX::XMStoreFloat3(&position,
                                       DirectX::XMVector3TransformCoord(DirectX::XMLoadFloat3(&position), matrix));
                Vertices.push_back({.Position = position, .Normal = normal, .Uv = uv});
                Weights.push_back(FollowJoint(joint));
            }
            AddTriangle(corner, corner + 1, corner + 2, centre);
            AddTriangle(corner, corner + 2, corner + 3, centre);
        }
    }
}

// The normals are simply the directions from the centre. There are 11 rows of 17 vertices, the
// last of a row repeating the first with a u of 1. Beside a pole, one triangle of each quad
// shrinks to a line and is left out by AddTriangle.
void BakedMesh::AddSphere(const XMFLOAT3& centre, float radius, int joint) {
    constexpr int kRings = 10, kSegments = 16;
    const auto first = static_cast<std::uint32_t>(Vertices.size());
    for (int ring = 0; ring <= kRings; ++ring) {
        const float polar = static_cast<float>(ring) * DirectX::XM_PI / kRings;
        for (int k = 0; k <= kSegments; ++k) {
            const float angle = static_cast<float>(k) * DirectX::XM_2PI / kSegments;
            const XMFLOAT3 normal{std::cos(angle) * std::sin(polar), std::cos(polar),
                                  std::sin(angle) * std::sin(polar)};
            Vertices.push_back({.Position = centre + normal * radius,
                                .Normal = normal,
                                .Uv = {static_cast<float>(k) / kSegments, static_cast<float>(ring) / kRings}});
            Weights.push_back(FollowJoint(joint));
        }
    }
    for (std::uint32_t ring = 0; ring < kRings; ++ring) {
        for (std::uint32_t k = 0; k < kSegments; ++k) {
            // Rows are 17 vertices long: for a = 0 the quad's corners are 0, 1, 18 and 17.
            const std::uint32_t a = first + ring * (kSegments + 1) + k;
            AddTriangle(a, a + 1, a + kSegments + 2, centre);
            AddTriangle(a, a + kSegments + 2, a + kSegments + 1, centre);
        }
    }
}

} // namespace Engine
