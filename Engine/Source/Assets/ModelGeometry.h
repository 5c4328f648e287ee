#pragma once

#include "Assets/ModelData.h"

#include <span>

namespace Engine {

class GltfFile;

/// Every triangle mesh of the file where its nodes put it, and what is solid of them: surfaces with cut-out holes, such
/// as leaves and fences, aren't. The levels of detail are still to be built.
ModelData BuildModelMeshes(const GltfFile& file);

/// What each part of the file's model is a copy of. Nothing when no mesh is there twice.
std::vector<ModelCopy> FindModelCopies(const GltfFile& file);

/// Tangents that follow the texture coordinates, for normal maps.
void GenerateTangents(std::span<MeshVertex> vertices, std::span<const std::uint32_t> indices);

} // namespace Engine
