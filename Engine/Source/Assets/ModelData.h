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
};

/// A model as its file gives it, in the engine's left-handed space.
struct ModelData {
    std::vector<ModelPart> Parts;
    std::vector<ModelMesh> Meshes; ///< One a part.
    DirectX::XMFLOAT3 BoundsMin, BoundsMax;
    std::uint32_t TriangleCount = 0;
    std::vector<DirectX::XMFLOAT3> CollisionVertices;
    std::vector<std::uint32_t> CollisionIndices;
};

} // namespace Engine
