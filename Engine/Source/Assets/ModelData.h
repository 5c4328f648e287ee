#pragma once

#include "View/MeshData.h"

#include <cstdint>
#include <string>
#include <vector>

namespace Engine {

/// A coarser version of a mesh, with only the vertices that it uses.
struct MeshLod {
    std::vector<MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
    float Error = 0; ///< Metres between the two surfaces; never below the level's before.
};

struct ModelMesh {
    std::vector<MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
    std::string Name;
    std::vector<MeshLod> Lods; ///< The finest first.
};

inline constexpr std::uint32_t kNoPart = 0xFFFFFFFF;

/// Makes a part the copy of an earlier one in another place: they share a mesh.
struct ModelCopy {
    std::uint32_t Original = kNoPart;                      ///< None for a part with a mesh of its own.
    DirectX::XMFLOAT4X4 Placement = DirectX::kIdentity4x4; ///< From the original's place to the copy's.
};

/// How one mesh of a model looks. Texture slots hold an image of the glTF file at first, then a texture of the imported
/// model, and a texture of the renderer once the model is uploaded.
struct ModelPart {
    MeshHandle Mesh = 0; ///< Set by the upload.
    DirectX::XMFLOAT4 BaseColor{1, 1, 1, 1};
    std::uint32_t Texture = kNoTexture;
    float AlphaCutoff = 0; ///< Above 0 for surfaces with holes or glass.
    float Reflectance = 0; ///< Seen from straight ahead.
    float Roughness = 1;
    float Emissive = 0;
    bool DoubleSided = false;
    bool HasMaterial = false;
    MaterialData Material;                    ///< Counts only for parts that have one, but for IsGround.
    std::uint32_t MaterialIndex = 0xFFFFFFFF; ///< In the renderer's list; set by the upload.
    ModelCopy Copy;
};

/// A model as its file gives it, in the engine's left-handed space.
struct ModelData {
    std::vector<ModelPart> Parts;
    std::vector<ModelMesh> Meshes; ///< One a part; those of copies are empty.
    DirectX::XMFLOAT3 BoundsMin, BoundsMax;
    std::uint32_t TriangleCount = 0;
    std::vector<DirectX::XMFLOAT3> CollisionVertices;
    std::vector<std::uint32_t> CollisionIndices;
};

} // namespace Engine
