#pragma once

#include "Characters/AnimationClip.h"
#include "Characters/SkinWeights.h"

namespace Engine {

/// One surface of a character, in the bind pose, with the joints that move it.
struct BakedMesh {
    std::string Name;
    std::vector<MeshVertex> Vertices;
    std::vector<VertexWeights> Weights; ///< One a vertex.
    std::vector<std::uint32_t> Indices;
    DirectX::XMFLOAT4 Color{1, 1, 1, 1};
    float Roughness = 1;

    // Closed solids, wound to the outside. Those that take a joint follow it alone; a tube can share its start with
    // a second joint (-1 for none), so that it bends there.
    void AddTube(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to, float startRadius, float endRadius,
                 int joint, int blendJoint);
    void AddBox(const DirectX::XMFLOAT4X4& place, const DirectX::XMFLOAT3& size, int joint);
    void AddSphere(const DirectX::XMFLOAT3& centre, float radius, int joint);

private:
    /// Wound so that it faces away from the reference point. Triangles without an area are left out.
    void AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c, const DirectX::XMFLOAT3& reference);
    void ComputeTubeNormals(std::size_t firstVertex, std::size_t firstIndex, const DirectX::XMFLOAT3& axis);
};

/// A character that is ready to draw and to move.
struct BakedCharacter {
    Engine::Skeleton Skeleton;
    std::vector<AnimationClip> Clips; ///< Those of the file, in its order; one that failed is empty.
    std::vector<BakedMesh> Meshes;
    DirectX::XMFLOAT3 BoundsMin, BoundsMax; ///< Of all vertices.
};

/// Builds everything that the file describes. What can't be built is left out, with a line in the log. Weight sets
/// that the caller has already count before those of the files.
BakedCharacter BakeCharacter(const CharacterFile& file, std::span<const SkinWeights> preloaded = {});

/// The joints in their bind pose.
Skeleton BuildSkeleton(const CharacterFile& file);

/// Whose measures and body seated pilots have. Read once; without joints when it can't be.
const BakedCharacter& LoadMannequin();

} // namespace Engine
