/*
 * Turns loaded models into the form that scenes draw, and keeps their share of the renderer alive
 * for as long as a scene holds them. Load and LoadTexture finish their import before they return,
 * while Reload only files requests with the asset loader, which TakeReloaded collects on later
 * calls. Both ways for models end in ToSceneModel, which ties the release to a shared owner.
 */
#include "Assets/SceneModelLoader.h"

#include "Assets/TextureImport.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Renderer/Renderer.h"

#include <utility>

namespace Engine {

SceneModel ToSceneModel(Renderer& renderer, Model model) {
    SceneModel result;
    for (const ModelPart& part : model.Parts) {
        GreyboxPart& draw = AddGreyboxPart(result.Parts);
        draw.Mesh = static_cast<std::int32_t>(part.Mesh);
        draw.World = part.Copy.Placement;
        draw.Material = static_cast<std::int32_t>(part.MaterialIndex);
        draw.Color = part.BaseColor;
        draw.Texture = static_cast<std::int32_t>(part.Texture);
        draw.AlphaCutoff = part.AlphaCutoff;
        draw.DoubleSided = part.DoubleSided;
        draw.Reflectivity = part.Reflectance;
        draw.Emission = part.Emissive;
        draw.Roughness = part.Roughness;
        draw.IsGround = part.Material.IsGround != 0;
    }
    result.Collision = model.Collision;
    for (const ModelTextureSource& source : model.TextureSources) result.Textures.push_back(source.SourcePath);
    // The move comes last because the loops above still read the model. The deleter runs with the
    // last copy of Owner, and releases before it deletes because the release reads the model.
    result.Owner = std::shared_ptr<const Model>(new Model(std::move(model)), [&renderer](const Model* owned) {
        ReleaseModel(renderer, *owned);
        delete owned;
    });
    return result;
}

std::optional<SceneModel> SceneModelLoader::Load(const std::filesystem::path& file) {
    std::optional<Model> model = LoadModel(m_Renderer, file);
    return model ? std::optional(ToSceneModel(m_Renderer, std::move(*model))) : std::nullopt;
}

std::int32_t SceneModelLoader::LoadTexture(const std::filesystem::path& file) {
    // Brings the reason for the log line; passing it also makes a fresh encode measure its PSNR.
    TextureCookStats stats;
    std::optional<TextureData> texture = ImportTexture(file, {}, &stats);
    if (!texture) {
        Log(LogLevel::Warn, LogCategory::Assets, "Scene: texture {}: {}", ToUtf8(file), stats.Error);
        return -1;
    }
    return static_cast<std::int32_t>(
        m_Renderer.QueueTexture(std::move(*texture), ToUtf8(file.filename()), TextureResidency::Streamed));
}

void SceneModelLoader::Reload(const std::vector<std::filesystem::path>& files) {
    for (const std::filesystem::path& file : files) m_Requests.push_back(m_Loader.Request(file));
}

void SceneModelLoader::TakeReloaded(
    const std::function<void(const std::filesystem::path& file, SceneModel model)>& replace) {
    // Requests still waiting stay for the next call. One that has ended leaves the list even
    // without a model, and then replace isn't called.
    std::erase_if(m_Requests, [&](const std::shared_ptr<ModelRequest>& request) {
        if (request->Model) replace(request->Path, ToSceneModel(m_Renderer, std::move(*request->Model)));
        return request->State != ModelRequest::Stage::Waiting;
    });
}

} // namespace Engine
