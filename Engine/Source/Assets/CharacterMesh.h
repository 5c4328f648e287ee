#pragma once

#include "View/MeshData.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// The triangles of a character's mesh that share one material. The vertices of a mesh are counted part after part:
/// its skin weights follow that order.
struct CharacterMeshPart {
    std::string Name; ///< Of the glTF mesh that it began with.
    std::vector<MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
    DirectX::XMFLOAT4 Color{0.8f, 0.8f, 0.8f, 1};
    float Roughness = 0.6f;

    /// Makes smooth normals for the vertices from the first one on, by the triangles from the first index on.
    void ComputeNormals(std::size_t firstVertex, std::size_t firstIndex);
};
using CharacterMeshParts = std::vector<CharacterMeshPart>;

/// A mesh as a character's file names it. It is scaled, then turned, then moved.
struct CharacterMesh {
    std::string Name;
    std::string File, Weights; ///< As ResolveCharacterPath finds them.
    DirectX::XMFLOAT3 Offset;
    DirectX::XMFLOAT3 Rotation; ///< Pitch, yaw and roll in degrees.
    float Scale = 1;
};

/// The file below the asset folders; empty when there is none. A character never reads anything else.
std::filesystem::path ResolveCharacterPath(std::string_view text);

/// The meshes of a glTF file in the engine's left-handed space; nothing, with the error, when there are none.
std::optional<CharacterMeshParts> LoadGltfMeshParts(const std::filesystem::path& file, std::string* error = nullptr);

/// The mesh's file in the same way, placed on the character.
std::optional<CharacterMeshParts> LoadCharacterMesh(const CharacterMesh& mesh, std::string* error = nullptr);
void PlaceCharacterMesh(const CharacterMesh& mesh, CharacterMeshParts& parts);

} // namespace Engine
