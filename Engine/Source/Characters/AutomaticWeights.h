#pragma once

#include "Characters/CharacterFile.h"
#include "Characters/SkinWeights.h"

#include "Assets/CharacterMesh.h"

namespace Engine {

/// Skins a mesh that has no weights of its own: each vertex follows the bones nearest to it in the bind pose.
SkinWeights ComputeAutomaticWeights(const CharacterFile& file, const CharacterMesh& mesh,
                                    std::span<const CharacterMeshPart> parts);

/// The weight of a bone falls with its distance, the faster the nearer the nearest bone is. Excluded joints move
/// nothing.
std::vector<VertexWeights> ComputeBoneWeights(const Skeleton& skeleton, std::span<const MeshVertex> vertices,
                                              std::span<const int> excluded, float falloff);

/// Spreads the weights along the edges of the mesh, so that it bends without folds.
void SmoothSkinWeights(std::vector<VertexWeights>& weights, std::span<const std::uint32_t> indices);

} // namespace Engine
