/*
 * Turns distance functions and curved tubes into indexed triangle meshes, and packs them into
 * parts with coarser levels and bounds. MeshField sends a ray from an inner point through each
 * grid vertex of a box and puts the vertex where the ray leaves the solid; MeshTube lays rings
 * along a quadratic curve instead. The part makers call these again with fewer vertices for the
 * coarser levels. Normals must be right before FixWinding runs, because it turns triangles by
 * them.
 */
#include "Bodies/DistanceMesher.h"
#include "Bodies/DistanceShapes.h"

#include <algorithm>

using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4;
using Engine::Cross;
using Engine::Dot;
using Engine::Length;
using Engine::MeshVertex;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;
using Shapes::UnitOrUp;

namespace {

constexpr XMFLOAT4 kTangent{1, 0, 0, 1};

/// Steps out from inside the solid, then closes in on the surface.
XMFLOAT3 MarchToSurface(DistanceFunction shape, const XMFLOAT3& origin, const XMFLOAT3& direction) {
    // An origin on or outside the surface skips the loop, leaves low and high at 0, and so is
    // given back itself.
    float distance = shape(origin), t = 0, previous = 0;
    for (int steps = 0; distance < 0 && t < 40 && steps < 400; ++steps) {
        previous = t;
        // A step covers only 0.8 of the reported distance, as the functions are not all exact: at
        // -1 it is 0.8 long. The floor of 0.003 carries the ray across the surface, where the
        // steps would otherwise shrink towards nothing.
        t += std::max(0.003f, -0.8f * distance);
        distance = shape(origin + direction * t);
    }
    // The last point inside and the first one outside enclose the crossing. Eighteen halvings
    // divide the gap by 262144, so one of 0.8 shrinks to about 0.000003.
    float low = previous, high = t;
    for (int i = 0; i < 18; ++i) {
        const float middle = (high + low) * 0.5f;
        (shape(origin + direction * middle) < 0 ? low : high) = middle;
    }
    return origin + direction * ((high + low) * 0.5f);
}

// The distance grows fastest straight away from the surface, so its differences along the three
// axes point outwards. Dividing them by 2e is left out because UnitOrUp removes the length anyway.
XMFLOAT3 FieldNormal(DistanceFunction shape, const XMFLOAT3& p) {
    constexpr float e = 0.004f;
    return UnitOrUp({shape({p.x + e, p.y, p.z}) - shape({p.x - e, p.y, p.z}),
                     shape({p.x, p.y + e, p.z}) - shape({p.x, p.y - e, p.z}),
                     shape({p.x, p.y, p.z + e}) - shape({p.x, p.y, p.z - e})});
}

/// The largest distance between a triangle's centre and the surface.
float MeasureError(DistanceFunction shape, const FieldMesh& mesh) {
    float error = 0;
    for (std::size_t i = 0; i + 2 < mesh.Indices.size(); i += 3) {
        const XMFLOAT3 sum = mesh.Vertices[mesh.Indices[i]].Position + mesh.Vertices[mesh.Indices[i + 1]].Position +
                             mesh.Vertices[mesh.Indices[i + 2]].Position;
        error = std::max(error, std::abs(shape({sum.x / 3, sum.y / 3, sum.z / 3})));
    }
    return error;
}

void ComputeBounds(CyclopsPart& part) {
    // Starting inside out lets the first vertex set both ends. A part without vertices keeps these
    // reversed limits.
    part.BoundsMin = {1e9f, 1e9f, 1e9f};
    part.BoundsMax = {-1e9f, -1e9f, -1e9f};
    for (const MeshVertex& vertex : part.Vertices) {
        for (int axis = 0; axis < 3; ++axis) {
            const float value = Engine::At(vertex.Position, axis);
            float &low = Engine::At(part.BoundsMin, axis), &high = Engine::At(part.BoundsMax, axis);
            low = std::min(low, value);
            high = std::max(high, value);
        }
    }
}

// Negating x turns the triangles inside out, so they are wound anew. The normals have to be
// mirrored by then, since FixWinding compares each triangle with them.
void Mirror(std::span<MeshVertex> vertices, std::span<std::uint32_t> indices) {
    for (MeshVertex& vertex : vertices) {
        vertex.Position.x = -vertex.Position.x;
        vertex.Normal.x = -vertex.Normal.x;
        vertex.Tangent.x = -vertex.Tangent.x;
    }
    FixWinding(vertices, indices);
}

void AddLevel(CyclopsPart& part, FieldMesh mesh, float error) {
    part.Lods.push_back({std::move(mesh.Vertices), std::move(mesh.Indices), error});
}

void AddGridTriangles(std::vector<std::uint32_t>& indices, std::uint32_t base, std::uint32_t rows,
                      std::uint32_t columns) {
    for (std::uint32_t row = 0; row < rows; ++row) {
        for (std::uint32_t column = 0; column < columns; ++column) {
            // A row holds one vertex more than it has cells. With base 0 and 10 columns, row 1 and
            // column 2 give corner 13 and above 24, hence the triangles 13, 24, 25 and 13, 25, 14.
            const std::uint32_t corner = base + row * (columns + 1) + column, above = corner + columns + 1;
            indices.insert(indices.end(), {corner, above, above + 1, corner, above + 1, corner + 1});
        }
    }
}

/// A flat lid over the first or the last ring of a tube.
void AddCap(FieldMesh& mesh, const XMFLOAT3& centre, const XMFLOAT3& normal, float t, std::size_t ring, int sides) {
    // The ring's vertices are copied with the lid's normal so that the tube's wall keeps its own
    // and the rim stays a sharp edge. `ring` is the index of the ring's first vertex, not its
    // number.
    const auto middle = static_cast<std::uint32_t>(mesh.Vertices.size());
    mesh.Vertices.push_back({centre, normal, {0.5f, t}, kTangent});
    for (std::size_t side = 0; side < static_cast<std::size_t>(sides); ++side) {
        const auto first = static_cast<std::uint32_t>(mesh.Vertices.size());
        for (const std::size_t corner : {ring + side, ring + side + 1}) {
            MeshVertex copy = mesh.Vertices[corner];
            copy.Normal = normal;
            mesh.Vertices.push_back(copy);
        }
        mesh.Indices.insert(mesh.Indices.end(), {middle, first, first + 1});
    }
}

} // namespace

void FixWinding(std::span<const MeshVertex> vertices, std::span<std::uint32_t> indices) {
    for (std::size_t i = 0; i + 2 < indices.size(); i += 3) {
        const MeshVertex &a = vertices[indices[i]], &b = vertices[indices[i + 1]], &c = vertices[indices[i + 2]];
        const XMFLOAT3 face = Cross(b.Position - a.Position, c.Position - a.Position);
        // Swapping two corners reverses a triangle. With corners (0,0,0), (1,0,0) and (0,1,0) the
        // cross product is (0,0,1); normals of (0,0,-1) make the dot product -3, so it is turned.
        if (Dot(a.Normal + b.Normal + c.Normal, face) < 0) std::swap(indices[i + 1], indices[i + 2]);
    }
}

FieldMesh MeshField(DistanceFunction shape, const XMFLOAT3& halfExtents, int resolution, const XMFLOAT3& origin) {
    struct Face {
        XMFLOAT3 Normal, Up;
    };
    constexpr Face kFaces[] = {{{1, 0, 0}, {0, 1, 0}},  {{-1, 0, 0}, {0, 1, 0}}, {{0, 1, 0}, {0, 0, 1}},
                               {{0, -1, 0}, {0, 0, 1}}, {{0, 0, 1}, {0, 1, 0}},  {{0, 0, -1}, {0, 1, 0}}};

    const auto n = static_cast<std::size_t>(resolution);
    FieldMesh mesh;
    mesh.Vertices.reserve(6 * (n + 1) * (n + 1));
    mesh.Indices.reserve(36 * n * n);
    for (const Face& face : kFaces) {
        // With right as Normal x Up, up x right gives Normal again, so the order in
        // AddGridTriangles faces outwards on all six sides without FixWinding.
        const XMFLOAT3 right = Cross(face.Normal, face.Up);
        const auto base = static_cast<std::uint32_t>(mesh.Vertices.size());
        for (int row = 0; row <= resolution; ++row) {
            for (int column = 0; column <= resolution; ++column) {
                const float a = static_cast<float>(column) / static_cast<float>(resolution) - 0.5f;
                const float b = static_cast<float>(row) / static_cast<float>(resolution) - 0.5f;
                const XMFLOAT3 onCube = right * a + face.Normal * 0.5f + face.Up * b;
                // Only the proportions of the half extents count, as the length is dropped: {2, 1,
                // 1} and {4, 2, 2} send the same rays. For a box of these proportions around the
                // origin, the grid's edges fall on the box's edges.
                const XMFLOAT3 direction =
                    UnitOrUp({onCube.x * halfExtents.x, onCube.y * halfExtents.y, onCube.z * halfExtents.z});
                const XMFLOAT3 point = MarchToSurface(shape, origin, direction);
                mesh.Vertices.push_back({point, FieldNormal(shape, point), {a + 0.5f, 0.5f - b}, kTangent});
            }
        }
        // They face outwards as they are. Where the surface folds sharply, its normals would turn some of them over and
        // leave holes.
        AddGridTriangles(mesh.Indices, base, static_cast<std::uint32_t>(n), static_cast<std::uint32_t>(n));
    }
    return mesh;
}

CyclopsPart MakeFieldPart(const char* name, DistanceFunction shape, const XMFLOAT3& halfExtents, int resolution,
                          bool rounded, const XMFLOAT3& origin) {
    FieldMesh mesh = MeshField(shape, halfExtents, resolution, origin);
    CyclopsPart part{
        .Name = name, .Vertices = std::move(mesh.Vertices), .Indices = std::move(mesh.Indices), .Rounded = rounded};
    // A resolution of 24 yields levels of 12, 6 and 3; one below 6 yields none.
    for (int level = resolution / 2; level >= 3; level /= 2) {
        FieldMesh coarse = MeshField(shape, halfExtents, level, origin);
        const float error = MeasureError(shape, coarse);
        AddLevel(part, std::move(coarse), error);
        if (level <= 4) break;
    }
    ComputeBounds(part);
    return part;
}

XMFLOAT3 HoseCurve::At(float t) const {
    return P0 * ((1 - t) * (1 - t)) + P1 * (2 * t * (1 - t)) + P2 * (t * t);
}

// The curve's derivative, normalised. Where it vanishes, as at t = 0 with P0 equal to P1, the
// result is straight up.
XMFLOAT3 HoseCurve::TubeTangent(float t) const {
    return UnitOrUp((P1 - P0) * (2 * (1 - t)) + (P2 - P1) * (2 * t));
}

FieldMesh MeshTube(const HoseCurve& curve, float radius, int ribs, int rings, int sides) {
    const auto radiusAt = [=](float t) {
        const float wave = std::sin(static_cast<float>(ribs) * DirectX::XM_PI * t);
        // The squared sine makes one bulge per rib, between 0.78 and 1.08 times the radius. With 4
        // ribs the hose is narrow at t = 0, widest at 1/8 and narrow again at 1/4.
        return radius * (0.78f + 0.3f * wave * wave);
    };

    // One axis for all rings: where it changed, the hose would be wrung.
    const XMFLOAT3 axis = std::abs(curve.TubeTangent(0).y) < 0.9f ? XMFLOAT3{0, 1, 0} : XMFLOAT3{1, 0, 0};

    FieldMesh mesh;
    for (int ring = 0; ring <= rings; ++ring) {
        const float t = static_cast<float>(ring) / static_cast<float>(rings);
        const XMFLOAT3 centre = curve.At(t), tangent = curve.TubeTangent(t);
        const XMFLOAT3 across = UnitOrUp(Cross(axis, tangent)), above = Cross(tangent, across);

        // Where the hose widens, its surface leans back.
        const float after = std::min(1.0f, t + 0.002f), before = std::max(0.0f, t - 0.002f);
        const float widening = (radiusAt(after) - radiusAt(before)) / 0.004f;
        const float speed = Length(curve.At(after) - curve.At(before)) / 0.004f;
        // The change of radius per length of hose. At either end the window is half as wide, but
        // both differences shrink alike, so the quotient holds. The floor avoids a division by
        // zero where the curve stands still.
        const float slope = widening / std::max(0.001f, speed);

        for (int side = 0; side <= sides; ++side) {
            const float share = static_cast<float>(side) / static_cast<float>(sides), angle = share * DirectX::XM_2PI;
            const XMFLOAT3 out = across * std::cos(angle) + above * std::sin(angle);
            mesh.Vertices.push_back(
                {centre + out * radiusAt(t), UnitOrUp(out - tangent * slope), {share, t}, kTangent});
        }
    }
    AddGridTriangles(mesh.Indices, 0, static_cast<std::uint32_t>(rings), static_cast<std::uint32_t>(sides));

    AddCap(mesh, curve.At(0), -curve.TubeTangent(0), 0, 0, sides);
    AddCap(mesh, curve.At(1), curve.TubeTangent(1), 1, static_cast<std::size_t>(rings * (sides + 1)), sides);
    // Both lids are fanned in the same direction although they face opposite ways, so this must
    // come after them.
    FixWinding(mesh.Vertices, mesh.Indices);
    return mesh;
}

CyclopsPart MakeHosePart(const char* name, const HoseCurve& curve, float radius, int ribs) {
    FieldMesh mesh = MeshTube(curve, radius, ribs, 6 * ribs, 10);
    CyclopsPart part{.Name = name, .Vertices = std::move(mesh.Vertices), .Indices = std::move(mesh.Indices)};
    // There is no distance function to measure a tube against, so the error is set to the depth of
    // the ribs, 0.3 of the radius.
    AddLevel(part, MeshTube(curve, radius, ribs, 3 * ribs, 6), 0.3f * radius);
    ComputeBounds(part);
    return part;
}

CyclopsPart MirrorPart(const CyclopsPart& part, const char* name) {
    CyclopsPart mirrored = part;
    mirrored.Name = name;
    Mirror(mirrored.Vertices, mirrored.Indices);
    for (CyclopsLod& level : mirrored.Lods) Mirror(level.Vertices, level.Indices);
    ComputeBounds(mirrored);
    return mirrored;
}
