/*
 * Builds coarser versions of a mesh. BuildLodChain derives a falling list of triangle counts, has
 * SimplifyMesh work through them in a single run, and drops the levels that save too little.
 * MakeLod gives each level that stays its own compact vertex list. BuildMeshLods does this with
 * the default settings for one mesh of a model and stores the result in it.
 */
#include "Assets/MeshLods.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>

namespace Engine {

using namespace DirectX;

namespace {

// Reads the first vertex before the loop, so the list must not be empty; BuildLodChain returns
// early in that case.
float DiagonalOf(std::span<const MeshVertex> vertices) {
    XMVECTOR low = XMLoadFloat3(&vertices[0].Position), high = low;
    for (const MeshVertex& vertex : vertices) {
        const XMVECTOR position = XMLoadFloat3(&vertex.Position);
        low = XMVectorMin(low, position);
        high = XMVectorMax(high, position);
    }
    return XMVectorGetX(XMVector3Length(XMVectorSubtract(high, low)));
}

/// Keeps only the vertices that the triangles use, in the order in which they do.
MeshLod MakeLod(std::span<const MeshVertex> vertices, const SimplifiedMesh& level) {
    constexpr std::uint32_t kUnused = 0xFFFFFFFF;
    MeshLod lod;
    lod.Error = level.Error;
    lod.Indices.reserve(level.Indices.size());
    std::vector<std::uint32_t> places(vertices.size(), kUnused);
    for (const std::uint32_t index : level.Indices) {
        if (places[index] == kUnused) {
            places[index] = static_cast<std::uint32_t>(lod.Vertices.size());
            lod.Vertices.push_back(vertices[index]);
        }
        lod.Indices.push_back(places[index]);
    }
    return lod;
}

} // namespace

std::vector<MeshLod> BuildLodChain(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                   const LodSettings& settings) {
    std::vector<MeshLod> chain;
    const std::size_t triangles = indices.size() / 3;
    if (vertices.empty() || triangles < 2 * std::size_t{settings.MinTriangles}) return chain;

    std::vector<std::uint32_t> targets;
    float target = static_cast<float>(triangles);
    while (targets.size() < settings.Levels) {
        // The clamp makes the target shrink at every step. 1000 triangles with a ratio of 0.5 and
        // a minimum of 64 give 500, 250 and 125; the next, 62.5, ends the list.
        target *= std::clamp(settings.Ratio, 0.05f, 0.95f);
        if (target < static_cast<float>(settings.MinTriangles)) break;
        targets.push_back(static_cast<std::uint32_t>(target));
    }

    auto previous = static_cast<float>(triangles);
    for (const SimplifiedMesh& level :
         SimplifyMesh(vertices, indices, targets, settings.ErrorScale * DiagonalOf(vertices))) {
        const auto count = static_cast<float>(level.Indices.size() / 3);
        // A dropped level leaves previous as it was. After 1000 triangles with a ratio of 0.8, a
        // level of 850 is dropped and the next one still needs at most 800.
        if (count == 0 || count > previous * settings.MaxLevelRatio) continue;
        chain.push_back(MakeLod(vertices, level));
        previous = count;
    }
    return chain;
}

void BuildMeshLods(ModelData& model, std::size_t part) {
    if (model.Parts[part].AlphaCutoff > 0) return;
    ModelMesh& mesh = model.Meshes[part];
    mesh.Lods = BuildLodChain(mesh.Vertices, mesh.Indices);
}

} // namespace Engine
