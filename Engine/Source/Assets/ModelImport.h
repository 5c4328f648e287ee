#pragma once

#include "Assets/ModelData.h"
#include "Physics/TriangleMesh.h"
#include "View/TextureData.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Engine {

/// A picture of a model in one of its uses.
struct ModelTexture {
    TextureData Data;
    std::string Name;                 ///< The uri of its image, or "embedded image".
    std::filesystem::path SourcePath; ///< Empty when it lies within the model's file.
    std::int32_t Usage = 0;           ///< 0 colour, 1 normal map, 2 data.
};

/// A model ready for the renderer, still in memory.
struct ImportedModel {
    std::vector<ModelPart> Parts; ///< Their texture slots lead into Textures.
    std::vector<ModelMesh> Meshes;
    std::vector<ModelTexture> Textures;
    DirectX::XMFLOAT3 BoundsMin, BoundsMax;
    std::uint32_t TriangleCount = 0;
    std::shared_ptr<const TriangleMesh> Collision; ///< Null when nothing of it is solid.

    double TotalSeconds = 0, GeometrySeconds = 0, TextureSeconds = 0;
    bool FromCache = false; ///< The geometry; textures have a cache of their own.
    std::uint32_t TexturesFromCache = 0, TexturesCooked = 0;
    std::uint64_t GpuBytes = 0, RgbaBytes = 0; ///< Of all textures, and what they would take uncompressed.
};

/// The triangles of a model's collision mesh.
struct ModelSolids {
    std::vector<DirectX::XMFLOAT3> Vertices;
    std::vector<std::uint32_t> Indices;
};

/// Reads a glTF model, from the cache what was read before. Nothing, after a line in the log, when it can't be read or
/// has no triangles. The callback gets the progress from 0 to 1, from any thread. Who asks for the solids makes the
/// collision mesh himself, when it suits him. Safe to call from any thread.
std::optional<ImportedModel> ImportModel(const std::filesystem::path& path,
                                         const std::function<void(float)>& progress = {},
                                         ModelSolids* solids = nullptr);

} // namespace Engine
