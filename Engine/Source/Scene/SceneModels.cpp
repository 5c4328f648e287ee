/*
 * Connects mesh components with loaded models and textures and turns them into draws. Load fetches
 * each named asset once, then points the components at the results and disables entities that lack
 * something. GatherDraws later reads those pointers and indices, so Load has to come first. For
 * changed files, FindModelsOf tells which models to read again and Replace puts the new ones in.
 */
#include "Scene/SceneModels.h"

#include "Core/AssetDatabase.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <utility>

namespace Engine {

void SceneModels::Load(Scene& scene) {
    std::erase_if(Textures, [](const TextureEntry& texture) { return texture.Index < 0; }); // may be mended by now
    for (const MeshComponent& mesh : scene.All<MeshComponent>()) {
        if (!mesh.Texture.empty() && LoadTexture && !FindTexture(mesh.Texture)) {
            const std::filesystem::path file = FindAssetPath(mesh.Texture);
            // A failed texture is stored as -1, so other components with the same name don't
            // search again during this pass.
            Textures.push_back({mesh.Texture, file.empty() ? -1 : LoadTexture(file)});
        }
        if (mesh.Model.empty() || FindModel(mesh.Model)) continue;
        // The entry is stored before loading and stays if that fails, so later calls to Load don't
        // try the model again. Replace can still fill it.
        ModelEntry& entry = m_Models.emplace_back(ModelEntry{mesh.Model, nullptr, ResolveModelPath(mesh)});
        if (entry.Path.empty()) {
            Log(LogLevel::Info, LogCategory::Assets,
                "Scene: model {} not found - run Tools/DownloadAssets.ps1 if it's a downloaded one", mesh.Model);
            continue;
        }
        // Without a loader an empty model takes the place, so the entity counts as complete and
        // merely draws nothing. A loader that fails leaves the pointer null, which disables the
        // entity.
        if (std::optional<SceneModel> model = LoadModel ? LoadModel(entry.Path) : SceneModel())
            entry.Model = std::make_unique<const SceneModel>(std::move(*model));
    }
    DisableIncomplete(scene);
}

std::filesystem::path SceneModels::ModelEntry::FindPath() const {
    // A model that wasn't found at load time is looked up again, so that a file that has appeared
    // since can be matched.
    return Path.empty() ? FindAssetPath(Name) : Path;
}

/// The files of the models that the condition holds for, each once.
template <typename Condition>
std::vector<std::filesystem::path> SceneModels::FindPaths(const Condition& condition) const {
    std::vector<std::filesystem::path> files;
    for (const ModelEntry& entry : m_Models) {
        const std::filesystem::path path = entry.FindPath();
        if (!path.empty() && condition(entry, path) && std::ranges::find(files, path) == files.end())
            files.push_back(path);
    }
    return files;
}

std::vector<std::filesystem::path> SceneModels::FindModelsOf(const std::filesystem::path& changedFile) const {
    // First come the models that are the changed file itself or list it among their textures.
    std::vector<std::filesystem::path> files = FindPaths([&](const ModelEntry& entry, const auto& path) {
        return path == changedFile || (entry.Model && std::ranges::count(entry.Model->Textures, changedFile));
    });
    const bool isModel = changedFile.extension() == ".gltf" || changedFile.extension() == ".glb";
    if (!files.empty() || isModel) return files;
    // Otherwise the file may be data beside a .gltf, so all such models whose folder contains it
    // are returned. For Rock/rock.gltf, Rock/rock.bin gives "rock.bin" and matches, while
    // Tree/a.bin gives "../Tree/a.bin" and doesn't.
    return FindPaths([&](const ModelEntry&, const auto& path) {
        const std::filesystem::path beside = changedFile.lexically_relative(path.parent_path());
        return path.extension() == ".gltf" && !beside.empty() && *beside.begin() != "..";
    });
}

void SceneModels::Replace(const std::filesystem::path& file, SceneModel model) {
    for (ModelEntry& entry : m_Models)
        if (entry.FindPath() == file) {
            // Each matching entry gets its own copy, as several names can lead to one file. The
            // old model is destroyed here while components still point to it, so Load must resolve
            // them again before the next draw.
            entry.Model = std::make_unique<const SceneModel>(model);
            entry.Path = file;
        }
}

const SceneModels::ModelEntry* SceneModels::FindModel(std::string_view name) const {
    const auto found =
        std::find_if(m_Models.begin(), m_Models.end(), [&](const ModelEntry& entry) { return entry.Name == name; });
    return found == m_Models.end() ? nullptr : &*found;
}

const SceneModels::TextureEntry* SceneModels::FindTexture(std::string_view name) const {
    const auto found = std::ranges::find(Textures, name, &TextureEntry::Name);
    return found == Textures.end() ? nullptr : &*found;
}

std::filesystem::path SceneModels::ResolveModelPath(const MeshComponent& mesh) const {
    // The id goes before the name, so a model that was moved or renamed is still found. Without a
    // valid id or a known path the name decides.
    if (const std::optional<AssetId> id = ParseId(mesh.ModelId)) {
        AssetDatabase& assets = AssetDatabase::Get();
        if (const std::filesystem::path path = assets.PathOfId(*id); !path.empty()) {
            if (const std::string name = assets.RelativeName(path); name != mesh.Model)
                Log(LogLevel::Info, LogCategory::Assets, "Scene: model {} found by its id at {}", mesh.Model, name);
            return path;
        }
    }
    return FindAssetPath(mesh.Model);
}

/// Shapes that take their surface from the map are its land and walls when they are rough. Machines are smoother.
static bool IsRough(const GreyboxPart& part) {
    return part.Roughness > 0.87f && part.Emission == 0 && part.Texture < 0 && !part.GridPattern;
}

/// False when something that the component names is missing.
bool SceneModels::ResolveComponent(MeshComponent& mesh) const {
    // Both results are cleared first, so that an early return leaves no pointer to a model that
    // has been replaced.
    mesh.LoadedModel = nullptr;
    mesh.TextureIndex = -1;
    if (!mesh.Model.empty()) {
        const ModelEntry* entry = FindModel(mesh.Model);
        if (!entry || !entry->Model) return false;
        mesh.LoadedModel = entry->Model.get();
    }
    if (mesh.Texture.empty()) return true;
    const TextureEntry* const texture = FindTexture(mesh.Texture);
    if (texture) mesh.TextureIndex = texture->Index;
    // A texture that failed to load has index -1 and so counts as missing, just like one without
    // an entry.
    return mesh.TextureIndex >= 0;
}

void SceneModels::DisableIncomplete(Scene& scene) const {
    auto& meshes = scene.All<MeshComponent>();
    for (std::size_t i = 0; i < meshes.Size(); ++i) {
        MeshComponent& mesh = meshes[i];
        if (ResolveComponent(mesh)) {
            // Only entities that were disabled here are enabled again, once their assets are
            // there.
            if (std::exchange(mesh.IsMissed, false)) scene.SetEnabled(meshes.Owner(i), true);
            continue;
        }
        if (mesh.IsMissed) continue;
        // An entity that was already disabled isn't marked, or a later load would switch on
        // something that the scene wants off.
        mesh.IsMissed = scene.Get(meshes.Owner(i)).Enabled;
        // If no model is named or the model is there, it must be the texture that is missing. When
        // both are missing, the model is reported.
        const bool missesTexture = mesh.Model.empty() || mesh.LoadedModel;
        Log(LogLevel::Info, LogCategory::Assets, "Scene: '{}' is disabled (missing {})",
            scene.Get(meshes.Owner(i)).Name, missesTexture ? "texture " + mesh.Texture : "model " + mesh.Model);
        scene.SetEnabled(meshes.Owner(i), false);
    }
    scene.UpdateTransforms();
}

void SceneModels::GatherDraws(const Scene& scene, GreyboxParts& draws) const {
    const auto& meshes = scene.All<MeshComponent>();
    draws.reserve(draws.size() + meshes.Size());
    for (std::size_t i = 0; i < meshes.Size(); ++i) {
        const MeshComponent& mesh = meshes[i];
        const Entity owner = meshes.Owner(i);
        if (!scene.Get(owner).VisibleInHierarchy) continue;
        const DirectX::XMFLOAT4X4& world = scene.GetWorldMatrix(owner);
        // An entity with a physics body may move, so its draws aren't marked as static.
        const bool isStatic = !scene.Find<PhysicsBodyComponent>(owner);

        if (mesh.LoadedModel) {
            const DirectX::XMMATRIX place = XMLoadFloat4x4(&world);
            for (const GreyboxPart& part : mesh.LoadedModel->Parts) {
                GreyboxPart& draw = draws.emplace_back(part);
                // The part's own matrix comes first and the entity's second, as vectors are rows
                // here. Swapped, the part's offset would ignore the entity's rotation and scale.
                XMStoreFloat4x4(&draw.World, XMLoadFloat4x4(&part.World) * place);
                // A shape without a material of its own, such as a rock, takes the surface that it is placed with.
                const DirectX::XMFLOAT4 &own = part.Color, &tint = mesh.Color;
                draw.Color = {own.x * tint.x, own.y * tint.y, own.z * tint.z, own.w * tint.w};
                // A part with a material drops the tint again and is drawn white. A part without
                // one keeps the product of both colors, and takes roughness and reflectivity from
                // the component unless its roughness is 0.
                if (part.Material != -1) {
                    draw.Color = {1, 1, 1, 1};
                } else if (mesh.Roughness > 0) {
                    draw.Roughness = mesh.Roughness;
                    draw.Reflectivity = mesh.Reflectivity;
                }
                // Has to follow the roughness change above: a ground part with 0.5 of its own that
                // is placed with 0.95 passes the limit of 0.87 and stays ground.
                if (part.Material == -1) draw.IsGround = part.IsGround && IsRough(draw);
                draw.CastsShadows = mesh.CastsShadows;
                draw.SceneStatic = isStatic;
            }
        } else if (mesh.Model.empty()) {
            // Only a component that names no model gets a basic shape. One whose model isn't
            // loaded draws nothing.
            GreyboxPart& draw = AddGreyboxPart(draws);
            draw.Mesh = static_cast<std::int32_t>(mesh.Shape);
            draw.World = world;
            draw.Color = mesh.Color;
            draw.GridPattern = mesh.GridPattern;
            draw.Texture = mesh.TextureIndex;
            draw.AlphaCutoff = mesh.AlphaCutoff;
            draw.DoubleSided = mesh.DoubleSided;
            draw.Reflectivity = mesh.Reflectivity;
            draw.Emission = mesh.Emission;
            draw.Ior = mesh.Ior;
            draw.Roughness = mesh.Roughness;
            // IsRough reads roughness, emission, texture and grid from the draw, so those must be
            // set before this line.
            draw.IsGround = IsRough(draw);
            draw.CastsShadows = mesh.CastsShadows;
            draw.VisibleToCamera = mesh.VisibleToCamera;
            draw.SceneStatic = isStatic;
        }
    }
}

} // namespace Engine
