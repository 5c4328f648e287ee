/*
 * Moves an imported model into the renderer. PendingModelUpload hands over textures and then
 * meshes, and its two counters let UploadSome stop at a byte budget and go on with the next call.
 * UploadModel runs it to the end in one go; LoadModel puts the import and the check for room
 * before it and builds the collision mesh in a job meanwhile. Copies of a part share the handles
 * of their original, which UploadMesh sets up and ReleaseModel has to respect.
 */
#include "Assets/Model.h"

#include "Core/Files.h"
#include "Core/JobSystem.h"
#include "Core/Log.h"
#include "Renderer/Renderer.h"

#include <chrono>
#include <limits>
#include <utility>

namespace Engine {

namespace {

std::uint64_t SizeOf(const std::vector<MeshVertex>& vertices, const std::vector<std::uint32_t>& indices) {
    return vertices.size() * sizeof(MeshVertex) + indices.size() * sizeof(std::uint32_t);
}

/// Enters the part's material into the renderer's list, with the handles of the textures that it names.
void RegisterPartMaterial(Renderer& renderer, ModelPart& part, const std::vector<std::uint32_t>& handles) {
    // Turns an index into the imported textures into a renderer handle; an index beyond the list
    // becomes kNoTexture. It must run just once for a slot, as a second run would take the handle
    // for an index.
    const auto resolve = [&handles](std::uint32_t& slot) { slot = slot < handles.size() ? handles[slot] : kNoTexture; };
    resolve(part.Texture);
    if (!part.HasMaterial) return;
    MaterialData& material = part.Material;
    for (std::uint32_t* slot : {&material.BaseColorTexture, &material.MetallicRoughnessTexture, &material.NormalTexture,
                                &material.OcclusionTexture, &material.EmissiveTexture})
        resolve(*slot);
    part.MaterialIndex = static_cast<std::uint32_t>(renderer.AddMaterial(material));
}

} // namespace

// The list of handles takes its size from m_Imported, which must therefore be declared before it;
// the parameter has been moved from by then.
PendingModelUpload::PendingModelUpload(ImportedModel imported)
    : m_Imported(std::move(imported)), m_TextureHandles(m_Imported.Textures.size(), kNoTexture) {
    m_Model.BoundsMin = m_Imported.BoundsMin;
    m_Model.BoundsMax = m_Imported.BoundsMax;
    m_Model.TriangleCount = m_Imported.TriangleCount;
    m_Model.Collision = m_Imported.Collision;
}

std::uint64_t PendingModelUpload::UploadSome(Renderer& renderer, std::uint64_t budget) {
    std::uint64_t bytes = 0;
    // Stays false until some bytes are counted, so even a budget of 0 makes progress. Pieces
    // aren't split, so the last one can exceed the budget: with 100 and textures of 80 and 500
    // bytes, 580 are handed over.
    const auto isFull = [&] { return bytes > 0 && bytes >= budget; };
    for (; m_TexturesDone < m_Imported.Textures.size() && !isFull(); ++m_TexturesDone)
        bytes += UploadTexture(renderer, m_Imported.Textures[m_TexturesDone]);
    // Materials need the handles of all textures.
    if (m_TexturesDone < m_Imported.Textures.size()) return bytes;
    for (; m_MeshesDone < m_Imported.Meshes.size() && !isFull(); ++m_MeshesDone) {
        ModelMesh& mesh = m_Imported.Meshes[m_MeshesDone];
        bytes += UploadMesh(renderer, mesh);
        for (MeshLod& lod : mesh.Lods) bytes += UploadLod(renderer, mesh.Name, lod);
        // The exchange leaves m_Levels empty for the next mesh; UploadLod numbers its names by the
        // size of that list.
        if (!m_Levels.empty()) renderer.SetMeshLods(m_Model.Parts.back().Mesh, std::exchange(m_Levels, {}));
        mesh = {};
    }
    return bytes;
}

std::uint64_t PendingModelUpload::UploadTexture(Renderer& renderer, ModelTexture& texture) {
    if (texture.Data.Levels.empty()) return 0; // its image couldn't be decoded
    // Has to be read before the exchange below empties the data.
    const std::uint64_t bytes = texture.Data.ByteCount();
    const std::uint32_t handle =
        renderer.QueueTexture(std::exchange(texture.Data, {}), texture.Name, TextureResidency::Streamed);
    // UploadSome raises the counter only after this call, so it is still the index of this
    // texture.
    m_TextureHandles[m_TexturesDone] = handle;
    // A refused texture still counts towards the budget, but not towards the memory of the model.
    if (handle == kNoTexture) return bytes;
    m_Model.Textures.push_back(handle);
    m_Model.TextureBytes += bytes;
    if (!texture.SourcePath.empty())
        m_Model.TextureSources.push_back({std::move(texture.SourcePath), handle, texture.Usage});
    return bytes;
}

std::uint64_t PendingModelUpload::UploadMesh(Renderer& renderer, ModelMesh& mesh) {
    ModelPart& part = m_Model.Parts.emplace_back(m_Imported.Parts[m_MeshesDone]);
    // True only for copies, as kNoPart is above any index here. The original comes earlier in the
    // list, so its mesh, material and texture handles are already final and are taken over whole;
    // only the placement is the copy's own.
    if (part.Copy.Original < m_MeshesDone) {
        const ModelCopy copy = part.Copy;
        part = m_Model.Parts[copy.Original];
        part.Copy = copy;
        return 0;
    }
    RegisterPartMaterial(renderer, part, m_TextureHandles);
    part.Mesh = renderer.QueueMesh(mesh.Vertices, mesh.Indices, mesh.Name);
    return SizeOf(mesh.Vertices, mesh.Indices);
}

std::uint64_t PendingModelUpload::UploadLod(Renderer& renderer, const std::string& meshName, MeshLod& lod) {
    // The full mesh counts as level 0, so the first coarser version of "Door" is named "Door
    // LOD1".
    const std::string name = fmt::format("{} LOD{}", meshName, m_Levels.size() + 1);
    m_Levels.push_back({renderer.QueueMesh(lod.Vertices, lod.Indices, name), lod.Error});
    return SizeOf(lod.Vertices, lod.Indices);
}

bool FitsIntoRenderer(const Renderer& renderer, const ImportedModel& model, const std::filesystem::path& path) {
    std::size_t meshes = 0;
    // Empty meshes, as copies have, take no room; a mesh with 3 levels takes 4 places.
    for (const ModelMesh& mesh : model.Meshes) meshes += mesh.Vertices.empty() ? 0 : 1 + mesh.Lods.size();
    if (renderer.HasRoomFor(meshes, model.Textures.size())) return true;
    Log(LogLevel::Error, LogCategory::Assets,
        "{} isn't loaded: there is no room for its {} parts ({} meshes with their levels of detail, {} textures). "
        "Join parts, or let them share a mesh",
        ToUtf8(path), model.Parts.size(), meshes, model.Textures.size());
    return false;
}

Model UploadModel(Renderer& renderer, ImportedModel imported) {
    PendingModelUpload upload(std::move(imported));
    while (!upload.IsDone()) upload.UploadSome(renderer, std::numeric_limits<std::uint64_t>::max());
    return upload.Take();
}

std::optional<Model> LoadModel(Renderer& renderer, const std::filesystem::path& path) {
    const auto start = std::chrono::steady_clock::now();
    ModelSolids solids;
    std::optional<ImportedModel> imported = ImportModel(path, {}, &solids);
    // The room is checked before anything is handed over, so a refusal leaves nothing to release.
    if (!imported || !FitsIntoRenderer(renderer, *imported, path)) return std::nullopt;

    // The collision mesh grows while the picture is on its way.
    std::shared_ptr<const TriangleMesh> collision;
    JobCounter building(1);
    // The job refers to local variables of this function, so every way out from here on has to
    // pass the Wait below.
    JobSystem::Submit(Job::Make("Collision mesh", &building, [&solids, &collision] {
        collision = MakeTriangleMesh(solids.Vertices, solids.Indices);
    }));
    Model model = UploadModel(renderer, std::move(*imported));
    // Until this returns, the job may still be writing to collision.
    building.Wait();
    model.Collision = std::move(collision);

    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    Log(LogLevel::Info, LogCategory::Assets,
        "Loaded {}: {} parts, {} triangles ({} solid), {} textures ({:.1f} MB) in {:.2f} s", ToUtf8(path.filename()),
        model.Parts.size(), model.TriangleCount, model.Collision ? model.Collision->Triangles().size() : 0,
        model.Textures.size(), static_cast<double>(model.TextureBytes) / (1 << 20), seconds.count());
    return model;
}

void ReleaseModel(Renderer& renderer, const Model& model) {
    for (const ModelPart& part : model.Parts) {
        // A copy holds the same mesh and material handles as its original, and these must be
        // released once only.
        if (part.Copy.Original != kNoPart) continue;
        renderer.ReleaseMesh(part.Mesh);
        if (part.HasMaterial) renderer.ReleaseMaterial(static_cast<std::int32_t>(part.MaterialIndex));
    }
    for (const std::uint32_t texture : model.Textures) renderer.ReleaseTexture(texture);
}

} // namespace Engine
