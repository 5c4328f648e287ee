/*
 * Imports a glTF file as a model: it loads the images, takes the geometry from the cache or builds
 * it, then cooks textures, collision and levels of detail in parallel. The order matters: the
 * image bytes are part of the cache key, and the list of textures sets the number of tasks. Two
 * sets of parts exist meanwhile: those for the cache keep image indices, those of the model get
 * texture indices. A file that can't be parsed or has no triangles gives nothing, while a bad
 * image costs only its texture.
 */
#include "Assets/ModelImport.h"

#include "Assets/GltfFile.h"
#include "Assets/MeshLods.h"
#include "Assets/ModelFile.h"
#include "Assets/ModelGeometry.h"
#include "Assets/TextureImport.h"
#include "Core/AssetCache.h"
#include "Core/AssetDatabase.h"
#include "Core/ContentHash.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/ParallelTasks.h"
#include "Core/VirtualFileSystem.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <set>

namespace Engine {

namespace {

using Clock = std::chrono::steady_clock;

double SecondsSince(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

double Megabytes(std::uint64_t bytes) {
    return static_cast<double>(bytes) / (1 << 20);
}

/// An image of the file with its bytes; both are empty when nothing was found.
struct ModelImage {
    std::filesystem::path Path; ///< Empty for embedded images.
    // Only a view, into the glTF file's data or into m_ImageFiles, which own the bytes.
    std::string_view Bytes;
};

// Good for one Import, which moves the model out. Path and progress are held by reference, so it
// mustn't outlive the call that made it.
class ModelImporter {
public:
    ModelImporter(const std::filesystem::path& path, const std::function<void(float)>& progress, ModelSolids* solids)
        : m_Path(path), m_Progress(progress), m_Solids(solids) {}

    std::optional<ImportedModel> Import() {
        const Clock::time_point start = Clock::now();
        GltfError error;
        std::optional<GltfFile> file = GltfFile::Read(m_Path, error);
        if (!file) {
            Log(LogLevel::Warn, LogCategory::Assets, "{}: {}", ToUtf8(m_Path.filename()), error.Reason);
            if (error.InBuffers)
                Log(LogLevel::Error, LogCategory::Assets, "Could not load the buffers of {}", ToUtf8(m_Path));
            else
                Log(LogLevel::Error, LogCategory::Assets, "Could not parse glTF file {}", ToUtf8(m_Path));
            return std::nullopt;
        }
        // Has to be in its final place before LoadImages, which keeps views of its bytes.
        m_File = std::move(*file);
        for (const std::string& extension : m_File.UnknownExtensions)
            Log(LogLevel::Warn, LogCategory::Assets, "{} needs {}, which isn't supported: parts of it may be missing",
                ToUtf8(m_Path.filename()), extension);
        if (!m_File.Ignored.empty())
            Log(LogLevel::Warn, LogCategory::Assets, "{} looks different here: the game ignores {}",
                ToUtf8(m_Path.filename()), fmt::join(m_File.Ignored, ", "));

        // Must come before CacheKey, which hashes the image files read here.
        LoadImages();
        m_Start = Clock::now();
        const std::filesystem::path cached = AssetCache::PathFor("Models", CacheKey(), ".model");
        ModelData data = ReadGeometry(cached);
        if (m_Progress) m_Progress(kGeometryShare);
        if (data.Parts.empty()) {
            Log(LogLevel::Error, LogCategory::Assets, "{} contains no triangle meshes", ToUtf8(m_Path));
            return std::nullopt;
        }
        m_Model.Parts = data.Parts; // the cache keeps their images, not their textures
        // Changes the slots of m_Model.Parts only, so data still has the image indices when it is
        // written to the cache.
        ListTextures();
        Cook(data);
        // After Cook, which adds the levels of detail, and before the moves below, which empty
        // data.
        if (!m_Model.FromCache) AssetCache::Write(cached, WriteModelFile(data));
        if (m_Solids) *m_Solids = {std::move(data.CollisionVertices), std::move(data.CollisionIndices)};
        m_Model.Meshes = std::move(data.Meshes);
        m_Model.BoundsMin = data.BoundsMin;
        m_Model.BoundsMax = data.BoundsMax;
        m_Model.TriangleCount = data.TriangleCount;
        m_Model.TotalSeconds = SecondsSince(start);
        LogSummary();
        return std::move(m_Model);
    }

private:
    static constexpr float kGeometryShare = 0.2f; ///< Of the progress.

    // ---- Images ----

    void LoadImages() {
        std::optional<AssetMeta> meta = AssetDatabase::Get().LoadMeta(m_Path, "model");
        // An image that wasn't found gets an empty entry, so that the file's image indices fit
        // this list.
        for (const GltfFile::Image& image : m_File.Images) m_Images.push_back(LoadModelImage(image, meta));
        if (meta) UpdateModelTextureIds(*meta);
    }

    ModelImage LoadModelImage(const GltfFile::Image& image, const std::optional<AssetMeta>& meta) {
        if (image.Uri.empty()) return {{}, image.Bytes};
        std::filesystem::path path = ResolveGltfUri(m_Path, image.Uri);
        // Noted now, as the search for a moved file may replace the path.
        const bool isOutside = path.empty();
        if (meta && !PathExists(path)) path = FindMovedImage(image.Uri, *meta);
        // Images may name the same file again and again.
        const auto [found, isNew] = m_ImageFiles.try_emplace(path);
        // A failed read stays in the map as well, so the same file isn't tried again.
        if (isNew && !path.empty()) found->second = ReadFile(path);
        // The view stays good while more files are added, since a map doesn't move its elements.
        if (found->second && !found->second->empty()) return {path, *found->second};
        // Warns once for each uri, however many images share it.
        if (m_MissedImages.insert(image.Uri).second)
            Log(LogLevel::Warn, LogCategory::Assets, "Could not find image {} of {}: {}", image.Uri, ToUtf8(m_Path),
                isOutside ? "it lies outside the model's folder" : "missing or empty");
        return {};
    }

    /// Textures keep their ids wherever they go, and the model remembers the ids.
    std::filesystem::path FindMovedImage(const std::string& uri, const AssetMeta& meta) const {
        // The meta file pairs each uri, as written in the model, with the id of its texture.
        const auto known = std::ranges::find(meta.Dependencies, uri, &std::pair<std::string, AssetId>::first);
        if (known == meta.Dependencies.end()) return {};
        AssetDatabase& assets = AssetDatabase::Get();
        std::filesystem::path path = assets.PathOfId(known->second);
        if (!PathExists(path)) return {}; // deleted, but for its meta file
        Log(LogLevel::Info, LogCategory::Assets, "Texture {} of {} moved: found by its id at {}", uri,
            ToUtf8(m_Path.parent_path().filename()), assets.RelativeName(path));
        return path;
    }

    void UpdateModelTextureIds(AssetMeta& meta) const {
        AssetDatabase& assets = AssetDatabase::Get();
        // Today's ids go in first, and inserting the remembered ones doesn't replace them: a uri
        // that now leads to another texture gets the new id, and one not found keeps the old.
        std::map<std::string, AssetId> ids;
        for (std::size_t i = 0; i < m_Images.size(); ++i)
            if (!m_Images[i].Path.empty() && !ids.contains(m_File.Images[i].Uri))
                if (const std::optional<AssetMeta> texture = assets.LoadMeta(m_Images[i].Path, "texture"))
                    ids.emplace(m_File.Images[i].Uri, texture->Id);
        // An image that is gone today may come back tomorrow.
        ids.insert(meta.Dependencies.begin(), meta.Dependencies.end());
        // The map sorts by uri, so an unchanged set equals the one stored here before, and the
        // meta file isn't written again.
        std::vector<std::pair<std::string, AssetId>> dependencies(ids.begin(), ids.end());
        if (dependencies == meta.Dependencies) return;
        meta.Dependencies = std::move(dependencies);
        assets.WriteMeta(m_Path, meta);
    }

    // ---- Geometry ----

    /// Of everything that the model is made of. Embedded images are part of the file or of a buffer.
    std::uint64_t CacheKey() const {
        constexpr std::uint64_t kSeed = 0x9E3779B97F4A7C17;
        ContentHasher hasher(kSeed);
        const auto add = [&hasher](std::string_view bytes) {
            // The size marks where each piece ends. Without it, "ab" and "c" would hash like "a"
            // and "bc".
            const std::uint64_t size = bytes.size();
            hasher.Update(bytes).Update(&size, sizeof size);
        };
        add("4"); // another one whenever the same file makes another model
        add(m_File.Source);
        // Buffers within the source have been hashed with it already.
        for (const std::string_view buffer : m_File.Buffers)
            if (!m_File.IsWithinSource(buffer)) add(buffer);
        // The map goes by path, so the order of the images in the file doesn't matter. A file that
        // couldn't be read counts as empty, and the key changes once it has content.
        for (const auto& [path, bytes] : m_ImageFiles) add(bytes ? std::string_view(*bytes) : std::string_view());
        return hasher.Finish();
    }

    /// Levels of detail only when it comes from the cache.
    ModelData ReadGeometry(const std::filesystem::path& cached) {
        std::optional<ModelData> data;
        // The reset also drops a model that was read in a visit reported as failed.
        if (!AssetCache::Visit(cached, [&data](std::string_view bytes) { data = ReadModelFile(bytes); })) data.reset();
        m_Model.FromCache = data.has_value();
        // A new model has no levels yet; FromCache, set above, tells Cook to build them.
        if (!data) return BuildModelMeshes(m_File);
        // Found anew from the file, replacing what the cached parts hold. An empty list leaves
        // them as they are.
        const std::vector<ModelCopy> copies = FindModelCopies(m_File);
        for (std::size_t i = 0; i < std::min(copies.size(), data->Parts.size()); ++i) data->Parts[i].Copy = copies[i];
        return std::move(*data);
    }

    /// All the slow work side by side: the collision mesh, the textures, and levels of detail for a new model.
    void Cook(ModelData& data) {
        // Sized before the tasks start, as each of them writes to its own element.
        m_Cooked.resize(m_Model.Textures.size());
        const std::size_t textures = m_Cooked.size(), levels = m_Model.FromCache ? 0 : data.Meshes.size();
        // Task 0 is the collision mesh, then come the textures, then the meshes. With 3 textures
        // and 2 new meshes there are 6 tasks: 1 to 3 are textures 0 to 2, and 4 and 5 are meshes 0
        // and 1.
        std::vector<double> ends(1 + textures + levels);
        const auto cook = [&](std::size_t i) {
            if (i == 0) {
                if (!m_Solids) // else the caller makes it
                    m_Model.Collision = MakeTriangleMesh(data.CollisionVertices, data.CollisionIndices);
            } else if (i <= textures) {
                CookModelTexture(i - 1);
            } else {
                BuildMeshLods(data, i - 1 - textures);
            }
            ends[i] = SecondsSince(m_Start);
        };
        // What follows reads the results of all tasks, so they must have ended by then.
        ParallelTasks(ends.size(), cook, "Cook model");

        const auto firstLevel = ends.begin() + 1 + static_cast<std::ptrdiff_t>(textures);
        // The tasks overlap, so the time is that of the last one to end, not a sum. Without levels
        // the range is empty and has no greatest element to read.
        m_Model.GeometrySeconds = levels ? std::max(ends[0], *std::max_element(firstLevel, ends.end())) : ends[0];
        m_Model.TextureSeconds = textures ? *std::max_element(ends.begin() + 1, firstLevel) : 0;
        CountTextures();
        // A texture that failed stays in the list, or the indices after it would shift; only the
        // slots that name it are cleared.
        for (ModelPart& part : m_Model.Parts)
            ForEachSlot(part, [this](std::uint32_t& slot) {
                if (slot != kNoTexture && !m_Cooked[slot].Ok) slot = kNoTexture;
            });
    }

    // ---- Textures ----

    void ListTextures() {
        for (ModelPart& part : m_Model.Parts) {
            // Such a part has only its own slot; with a material, the slots in the material count.
            if (!part.HasMaterial) {
                AddModelTexture(part.Texture, TextureUsage::Color);
                continue;
            }
            MaterialData& material = part.Material;
            AddModelTexture(material.BaseColorTexture, TextureUsage::Color);
            AddModelTexture(material.MetallicRoughnessTexture, TextureUsage::Data);
            AddModelTexture(material.NormalTexture, TextureUsage::Normal);
            AddModelTexture(material.OcclusionTexture, TextureUsage::Data);
            AddModelTexture(material.EmissiveTexture, TextureUsage::Color);
            // Copied after the call above, which turned the image index into a texture index.
            part.Texture = material.BaseColorTexture;
        }
    }

    template <typename Function>
    static void ForEachSlot(ModelPart& part, const Function& function) {
        MaterialData& m = part.Material;
        // part.Texture repeats the base color's index, so it has to be visited too or it would
        // keep one that was cleared.
        for (std::uint32_t* slot : {&part.Texture, &m.BaseColorTexture, &m.MetallicRoughnessTexture, &m.NormalTexture,
                                    &m.OcclusionTexture, &m.EmissiveTexture})
            function(*slot);
    }

    /// Turns the image in a slot into a texture. An image has one for each way in which it is used.
    void AddModelTexture(std::uint32_t& slot, TextureUsage usage) {
        // Emptied first, so that every early return leaves the slot without a texture.
        const std::uint32_t index = std::exchange(slot, kNoTexture);
        if (index >= m_Images.size() || m_Images[index].Bytes.empty()) return;
        const auto next = static_cast<std::uint32_t>(m_Model.Textures.size());
        // Image 4 used as color by two parts and as data by a third makes two textures: the second
        // color use finds the first one's index.
        const auto [known, isNew] = m_TextureOf.try_emplace({index, usage}, next);
        slot = known->second;
        if (!isNew) return;
        const std::string& uri = m_File.Images[index].Uri;
        m_Model.Textures.push_back(
            {{}, uri.empty() ? "embedded image" : uri, m_Images[index].Path, static_cast<std::int32_t>(usage)});
        // Grows along with m_Model.Textures, so one index serves both.
        m_ImageOf.push_back(index);
    }

    // Runs beside other tasks and writes only to element i of each list. The counter is shared and
    // therefore atomic.
    void CookModelTexture(std::size_t i) {
        const ModelImage& image = m_Images[m_ImageOf[i]];
        ModelTexture& texture = m_Model.Textures[i];
        if (std::optional<TextureData> data =
                ImportTexture(image.Path, image.Bytes, &m_Cooked[i].Stats, static_cast<TextureUsage>(texture.Usage))) {
            texture.Data = std::move(*data);
            m_Cooked[i].Ok = true;
        }
        // Failed textures count too, so the progress still reaches 1. The first of 4 gives 0.2 +
        // 0.8 * 1 / 4 = 0.4. The callback is called from within the tasks and must bear that.
        const auto done = static_cast<float>(++m_TexturesDone);
        if (m_Progress) m_Progress(kGeometryShare + (1 - kGeometryShare) * done / static_cast<float>(m_Cooked.size()));
    }

    // Called after the tasks have ended, so plain sums will do.
    void CountTextures() {
        for (std::size_t i = 0; i < m_Cooked.size(); ++i) {
            const auto& [stats, ok] = m_Cooked[i];
            if (!ok) {
                Log(LogLevel::Warn, LogCategory::Assets, "Could not decode image {} in {}: {}",
                    m_Model.Textures[i].Name, ToUtf8(m_Path), stats.Error);
                continue;
            }
            m_Model.GpuBytes += stats.StoredBytes;
            m_Model.RgbaBytes += stats.RgbaBytes;
            // Reused textures count towards the sizes but not towards the quality, which is logged
            // for the newly cooked ones only.
            if (stats.Reused) {
                ++m_Model.TexturesFromCache;
                continue;
            }
            ++m_Model.TexturesCooked;
            m_PsnrSum += stats.Psnr;
            m_LowestPsnr = std::min(m_LowestPsnr, stats.Psnr);
        }
    }

    void LogSummary() const {
        const std::string name = ToUtf8(m_Path.filename());
        std::size_t levels = 0;
        // Counts in m_Model.Meshes, so it needs the meshes to have been moved there.
        for (const ModelMesh& mesh : m_Model.Meshes) levels += mesh.Lods.size();
        Log(LogLevel::Info, LogCategory::Assets,
            "Read {} in {:.2f} s: geometry {} in {:.2f} s ({} parts, {} levels of detail), {} textures in {:.2f} s "
            "({} cooked, {} from the cache; {:.1f} MB on the GPU, {:.1f} MB uncompressed)",
            name, m_Model.TotalSeconds, m_Model.FromCache ? "from the cache" : "processed", m_Model.GeometrySeconds,
            m_Model.Parts.size(), levels, m_Model.Textures.size(), m_Model.TextureSeconds, m_Model.TexturesCooked,
            m_Model.TexturesFromCache, Megabytes(m_Model.GpuBytes), Megabytes(m_Model.RgbaBytes));
        // Also keeps the average from dividing by zero.
        if (m_Model.TexturesCooked > 0)
            Log(LogLevel::Info, LogCategory::Assets,
                "{}: cooked textures against their sources: PSNR {:.1f} dB on average, {:.1f} dB the lowest", name,
                m_PsnrSum / m_Model.TexturesCooked, m_LowestPsnr);
    }

    struct Cooked {
        TextureCookStats Stats;
        bool Ok = false;
    };

    const std::filesystem::path& m_Path;
    const std::function<void(float)>& m_Progress;
    ModelSolids* const m_Solids; ///< May be null.
    GltfFile m_File;
    ImportedModel m_Model;
    Clock::time_point m_Start; ///< Of the work after the file was read.
    // Owns the bytes that m_Images points to, so entries must stay until the textures are cooked.
    // No value means that the file couldn't be read or no path was found.
    std::map<std::filesystem::path, std::optional<std::string>> m_ImageFiles;
    std::set<std::string> m_MissedImages; ///< Uris.
    std::vector<ModelImage> m_Images;     ///< As in the file.
    // From an image and its usage to the index of the texture.
    std::map<std::pair<std::uint32_t, TextureUsage>, std::uint32_t> m_TextureOf;
    std::vector<std::uint32_t> m_ImageOf; ///< Of each texture.
    std::vector<Cooked> m_Cooked;         ///< Of each texture.
    std::atomic<std::uint32_t> m_TexturesDone = 0;
    // The lowest starts at 100, so a better value is never logged as the lowest.
    double m_PsnrSum = 0, m_LowestPsnr = 100;
};

} // namespace

// With solids given, the collision triangles go there and the model's own collision mesh isn't
// made. On failure solids stays untouched.
std::optional<ImportedModel> ImportModel(const std::filesystem::path& path, const std::function<void(float)>& progress,
                                         ModelSolids* solids) {
    return ModelImporter(path, progress, solids).Import();
}

} // namespace Engine
