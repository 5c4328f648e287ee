#pragma once

#include "Physics/TriangleMesh.h"
#include "Scene/Scene.h"
#include "View/GreyboxPart.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// A loaded model as a scene uses it.
struct SceneModel {
    GreyboxParts Parts;                            ///< Ready to draw where the model's own origin is the world's.
    std::shared_ptr<const TriangleMesh> Collision; ///< May be null.
    std::shared_ptr<const void> Owner;             ///< Keeps the model's meshes and textures alive.
    std::vector<std::filesystem::path> Textures;   ///< The files of its pictures.
};

/// Loads the models that a scene names and puts its entities on the draw list. The application fills in how a file is
/// loaded:
///
///     models.LoadModel = [&](const std::filesystem::path& file) { return LoadSceneModel(renderer, file); };
///     models.Load(scene);
///     models.GatherDraws(scene, view.Items.Of(&scene));
class SceneModels {
public:
    struct TextureEntry {
        std::string Name;
        std::int32_t Index = -1; ///< The renderer's.
    };

    /// Loads every model and texture once and links the mesh components to them. Entities whose model or texture is
    /// missing are switched off, with a line in the log, until a later call finds it.
    void Load(Scene& scene);

    /// The files of the named models to load anew because this file was saved: a model, or a picture that models show.
    /// Any other file may be what a model in its folder or above still misses.
    std::vector<std::filesystem::path> FindModelsOf(const std::filesystem::path& changedFile) const;
    /// Puts a newly loaded model in the place of the one from the same file. Call Load right after: until then the
    /// scene draws the old one, which is gone.
    void Replace(const std::filesystem::path& file, SceneModel model);

    /// Appends what is visible. Entities with a physics body are marked as moving.
    void GatherDraws(const Scene& scene, GreyboxParts& draws) const;

    /// Without it nobody looks: a model counts as loaded when its file is there.
    std::function<std::optional<SceneModel>(const std::filesystem::path& file)> LoadModel;
    /// Gives the renderer's index, -1 for a file that is no picture. Without it only `Textures` are there.
    std::function<std::int32_t(const std::filesystem::path& file)> LoadTexture;
    std::vector<TextureEntry> Textures; ///< What mesh components may name; grows by what they name.

private:
    struct ModelEntry {
        std::string Name;
        std::unique_ptr<const SceneModel>
            Model;                  ///< Null when it couldn't be loaded. It is tried again when it changes.
        std::filesystem::path Path; ///< Empty when there was no file.

        /// Where the file is, or has turned up since.
        std::filesystem::path FindPath() const;
    };

    template <typename Condition>
    std::vector<std::filesystem::path> FindPaths(const Condition& condition) const;
    const ModelEntry* FindModel(std::string_view name) const;
    const TextureEntry* FindTexture(std::string_view name) const;
    std::filesystem::path ResolveModelPath(const MeshComponent& mesh) const;
    bool ResolveComponent(MeshComponent& mesh) const;
    void DisableIncomplete(Scene& scene) const;

    std::vector<ModelEntry> m_Models;
};

} // namespace Engine
