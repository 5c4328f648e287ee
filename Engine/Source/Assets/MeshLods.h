#pragma once

#include "Assets/ModelData.h"

#include <span>

namespace Engine {

struct LodSettings {
    std::uint32_t Levels = 4;
    float Ratio = 0.5f;              ///< Triangles from one level to the next.
    std::uint32_t MinTriangles = 64; ///< No level aims below this; a mesh needs twice as many to get any.
    float MaxLevelRatio = 0.8f;      ///< A level is worth keeping with at most this share of the one before.
    float ErrorScale = 0.05f;        ///< The largest error, as a share of the mesh's diagonal.
};

/// A version of a mesh with fewer triangles over the same vertices.
struct SimplifiedMesh {
    std::vector<std::uint32_t> Indices;
    float Error = 0;
};

/// Joins neighbouring vertices, the least visible pair first, until each of the triangle counts is reached in turn or
/// the error would pass its limit. No vertex moves, and none on an open edge or a seam goes. Counts go down.
std::vector<SimplifiedMesh> SimplifyMesh(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                         std::span<const std::uint32_t> triangleCounts, float maxError);

/// Coarser versions of a mesh, the finest first; none for a small mesh.
std::vector<MeshLod> BuildLodChain(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                   const LodSettings& settings = {});

/// Gives one mesh of the model its levels, unless its surface has holes: they would jump from level to level.
void BuildMeshLods(ModelData& model, std::size_t part);

} // namespace Engine
