#pragma once

#include "Bodies/CyclopsModel.h"

#include <span>

// Meshes from distance functions. A solid becomes a cube whose vertices are pushed out from one point inside until they
// meet the surface, so every part of the surface must be seen from that point.

/// Negative inside the solid. It reads nothing but the point.
using DistanceFunction = float (*)(const DirectX::XMFLOAT3& point);

struct FieldMesh {
    std::vector<Engine::MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
};

/// 6 (n + 1)^2 vertices and 12 n^2 triangles. The half extents are those of the cube that the rays go through.
FieldMesh MeshField(DistanceFunction shape, const DirectX::XMFLOAT3& halfExtents, int resolution,
                    const DirectX::XMFLOAT3& origin);

/// A solid with coarser levels of half the resolution each.
CyclopsPart MakeFieldPart(const char* name, DistanceFunction shape, const DirectX::XMFLOAT3& halfExtents,
                          int resolution, bool rounded, const DirectX::XMFLOAT3& origin);

/// A curve from p0 to p2 that p1 pulls towards itself.
struct HoseCurve {
    DirectX::XMFLOAT3 P0, P1, P2;

    DirectX::XMFLOAT3 At(float t) const;
    DirectX::XMFLOAT3 TubeTangent(float t) const;
};
/// A ribbed tube along the curve, closed at both ends.
FieldMesh MeshTube(const HoseCurve& curve, float radius, int ribs, int rings, int sides);
CyclopsPart MakeHosePart(const char* name, const HoseCurve& curve, float radius, int ribs);

/// The part's mirror image across its own x = 0.
CyclopsPart MirrorPart(const CyclopsPart& part, const char* name);

/// Turns every triangle so that it agrees with its vertices' normals.
void FixWinding(std::span<const Engine::MeshVertex> vertices, std::span<std::uint32_t> indices);
