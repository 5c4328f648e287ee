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
    GreyboxParts Parts;                            ///< Ready to draw but for the world matrix.
    std::shared_ptr<const TriangleMesh> Collision; ///< May be null.
    std::shared_ptr<const void> Owner;             ///< Keeps the model's meshes and textures alive.
};

/// Loads the models that a scene names and puts its entities on the draw list. The application fills in how a file is
/// loaded:
///
///     models.LoadModel = [&](const std::filesystem::path& file) { return ToSceneModel(renderer, file); };
///     models.Load(scene);
///     models.GatherDraws(scene, view.Items);
class SceneModels {
public:
    struct TextureEntry {
        std::string Name;
        std::int32_t Index = -1; ///< The renderer's.
    };

    /// Loads every model once and links the mesh components to them. Entities whose model or texture is missing are
    /// switched off, with a line in the log.
    void Load(Scene& scene);

    /// Appends what is visible. Entities with a physics body are marked as moving.
    void GatherDraws(const Scene& scene, GreyboxParts& draws) const;

    std::function<std::optional<SceneModel>(const std::filesystem::path& file)> LoadModel;
    std::vector<TextureEntry> Textures; ///< What mesh components may name.

private:
    struct ModelEntry {
        std::string Name;
        std::unique_ptr<const SceneModel> Model; ///< Null when it couldn't be loaded, which isn't tried again.
    };

    const ModelEntry* FindModel(std::string_view name) const;
    std::filesystem::path ResolveModelPath(const MeshComponent& mesh) const;
    bool ResolveComponent(MeshComponent& mesh) const;
    void DisableIncomplete(Scene& scene) const;

    std::vector<ModelEntry> m_Models;
};

} // namespace Engine
