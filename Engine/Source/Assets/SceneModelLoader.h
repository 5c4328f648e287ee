#pragma once

#include "Assets/AssetLoader.h"
#include "Scene/SceneModels.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

namespace Engine {

/// A model of the renderer as scenes use it. It leaves the renderer with the last copy, so the renderer must outlive
/// them all.
SceneModel ToSceneModel(Renderer& renderer, Model model);

/// Loads the models and textures that scenes name: at once when a map starts, and beside the game when their files
/// change.
class SceneModelLoader {
public:
    SceneModelLoader(Renderer& renderer, AssetLoader& loader) : m_Renderer(renderer), m_Loader(loader) {}

    std::optional<SceneModel> Load(const std::filesystem::path& file);
    /// The renderer's index; -1, with a line in the log, for a file that can't be used.
    std::int32_t LoadTexture(const std::filesystem::path& file);

    void Reload(const std::vector<std::filesystem::path>& files);
    /// Hands over what was loaded anew since the last call. A file that can't be used leaves its old model in place.
    void TakeReloaded(const std::function<void(const std::filesystem::path& file, SceneModel model)>& replace);

private:
    Renderer& m_Renderer;
    AssetLoader& m_Loader;
    std::vector<std::shared_ptr<ModelRequest>> m_Requests;
};

} // namespace Engine
