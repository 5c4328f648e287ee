#pragma once

#include "Assets/ModelImport.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

namespace Engine {

class Renderer;

/// A texture of a model that came from a file of its own.
struct ModelTextureSource {
    std::filesystem::path SourcePath;
    std::uint32_t Handle = kNoTexture;
    std::int32_t Usage = 0; ///< As in ModelTexture.
};

/// A model that the renderer has. Its meshes, materials and textures stay there until ReleaseModel.
struct Model {
    Model() = default;
    Model(Model&&) = default;
    Model& operator=(Model&&) = default;

    std::vector<ModelPart> Parts;
    DirectX::XMFLOAT3 BoundsMin, BoundsMax;
    std::uint32_t TriangleCount = 0;
    std::vector<std::uint32_t> Textures; ///< Those that the renderer accepted.
    std::uint64_t TextureBytes = 0;
    std::vector<ModelTextureSource> TextureSources;
    std::shared_ptr<const TriangleMesh> Collision; ///< May be null.
};

/// Takes an imported model to the renderer piece by piece, so that no frame waits for all of it: its textures, then
/// each mesh with its levels of detail. What is there is freed from memory on the way.
class PendingModelUpload {
public:
    explicit PendingModelUpload(ImportedModel imported);

    /// Hands over the next pieces until the bytes reach the budget; at least one of them. Returns the bytes.
    std::uint64_t UploadSome(Renderer& renderer, std::uint64_t budget);
    bool IsDone() const {
        return m_TexturesDone == m_Imported.Textures.size() && m_MeshesDone == m_Imported.Meshes.size();
    }
    /// The finished model.
    Model Take() { return std::move(m_Model); }

private:
    std::uint64_t UploadTexture(Renderer& renderer, ModelTexture& texture);
    std::uint64_t UploadMesh(Renderer& renderer, ModelMesh& mesh);
    std::uint64_t UploadLod(Renderer& renderer, const std::string& meshName, MeshLod& lod);

    ImportedModel m_Imported;
    Model m_Model;
    std::vector<std::uint32_t> m_TextureHandles; ///< Of the imported textures; kNoTexture for refused ones.
    std::vector<MeshLevel> m_Levels;             ///< Of the mesh at work.
    std::size_t m_TexturesDone = 0, m_MeshesDone = 0;
};

/// False, with a line in the log, when the model has more meshes and textures than the renderer has room for.
bool FitsIntoRenderer(const Renderer& renderer, const ImportedModel& model, const std::filesystem::path& path);

/// The whole upload at once.
Model UploadModel(Renderer& renderer, ImportedModel imported);
/// Imports and uploads a model while the caller waits; nothing when its file can't be used.
std::optional<Model> LoadModel(Renderer& renderer, const std::filesystem::path& path);
/// Nothing may draw the model afterwards: others take its places in the renderer.
void ReleaseModel(Renderer& renderer, const Model& model);

} // namespace Engine
