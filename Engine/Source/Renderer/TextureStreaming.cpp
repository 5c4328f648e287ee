/*
 * Fits the resident levels of streamed textures to the drawn items and the memory budget. Stream
 * has NoteItems turn distance and texel density into a wanted level, which NoteUse gathers per
 * texture, then lets ChooseTextureMips pick the top levels and applies them with
 * ChangeResidentLevels. A texture isn't changed in place: it gets a new resource and slot under
 * the same index, and the copies wait in the queue for UploadQueued. Until those are recorded,
 * Pending holds off further changes.
 */
#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/TextureStore.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace RendererDetail;

namespace {

// Drops count towards this limit but aren't held back by it, so a frame with 8 drops loads
// nothing.
constexpr int kChangesPerFrame = 8;
// A texture that leaves the view for less than this isn't among the first to go.
constexpr double kVisibleSeconds = 1;
// The share of the budget that planning leaves free, 5 percent.
constexpr float kPlanReserve = 0.05f;

} // namespace

void TextureStore::Stream(const SceneView& view, FrameContext& frame) {
    TraceScope scope("Texture streaming");
    const auto start = std::chrono::steady_clock::now();
    const double now = SecondsSinceStart();
    // Stands before the early return, so the budget stays up to date even when nothing is
    // streamed.
    m_MemoryBudget.UpdateWhenDue(now);
    if (m_Context.Textures.Streamed.empty()) return;

    NoteItems(view);
    const std::uint32_t finest = FinestLevel();
    std::vector<TextureMipPlan> plans;
    for (const std::uint32_t index : m_Context.Textures.Streamed) {
        TextureEntry& texture = m_Context.Textures.Entries[index];
        // NoteUse stamped the textures of this frame. Others keep their old wanted level, priority
        // and time, and so grow older in the choice.
        if (texture.UsedFrame == m_Context.FrameNumber + 1) {
            texture.Plan.Wanted = texture.WantedLevel;
            texture.Plan.Priority = texture.Coverage;
            texture.Plan.LastSeen = now;
        }
        // What is finer than the quality allows any more doesn't count as there, and so goes.
        texture.Plan.Current = std::max(texture.FirstLevel, texture.Plan.StartAt(finest));
        texture.Plan.Cap = finest;
        // From here on plans[i], levels[i] and Streamed[i] belong together, so Streamed mustn't
        // change before the loops are done.
        plans.push_back(texture.Plan);
    }
    std::vector<std::uint32_t> levels;
    // Without a known budget the limit is a number that textures can't reach, so nothing is
    // dropped for lack of memory.
    ChooseTextureMips(plans, m_Context.Budget.Textures.value_or(UINT64_MAX / 2), now, kVisibleSeconds, kPlanReserve,
                      levels);

    // Room is made before it is taken.
    int changes = 0;
    std::vector<std::size_t> loads;
    for (std::size_t i = 0; i < levels.size(); ++i) {
        const TextureEntry& texture = m_Context.Textures.Entries[m_Context.Textures.Streamed[i]];
        // Its present resource isn't filled until the queue is recorded, so it can't serve as the
        // source of another change yet.
        if (texture.Pending) continue;
        // A greater number is coarser, so this is a drop. It copies on the GPU alone and uploads
        // no bytes.
        if (texture.FirstLevel < levels[i]) {
            ChangeResidentLevels(frame, m_Context.Textures.Streamed[i], levels[i]);
            ++m_Context.Textures.Evictions;
            ++changes;
        } else if (levels[i] < texture.FirstLevel) {
            loads.push_back(i);
        }
    }
    // The limits below then cut off the least important loads, which get another chance in later
    // frames.
    std::stable_sort(loads.begin(), loads.end(),
                     [&](std::size_t a, std::size_t b) { return plans[a].Priority > plans[b].Priority; });
    std::uint64_t uploaded = 0;
    for (const std::size_t i : loads) {
        // Checked before each load, so the last one may carry the sum past the upload limit, and a
        // texture larger than the limit still gets loaded.
        if (changes >= kChangesPerFrame || uploaded >= VramBudget::kUploadPerFrame) break;
        uploaded += ChangeResidentLevels(frame, m_Context.Textures.Streamed[i], levels[i]);
        ++m_Context.Textures.Loads;
        ++changes;
    }
    MemoryStatistics& memory = m_Context.Memory;
    memory.LoadedBytes += uploaded;
    if (changes) m_MemoryBudget.UpdateStatistics();
    memory.StreamingMilliseconds =
        std::chrono::duration<float, std::milli>(std::chrono::steady_clock::now() - start).count();
    memory.StreamingMillisecondsSum += memory.StreamingMilliseconds;
    memory.LongestStreamingMilliseconds = std::max(memory.LongestStreamingMilliseconds, memory.StreamingMilliseconds);
    ++memory.StreamingFrames;
}

/// The first level that the texture quality allows.
std::uint32_t TextureStore::FinestLevel() const {
    // Each level halves the size: 100 percent and more give level 0, 75 gives 1 and 25 gives 2.
    // Without streaming the setting has no effect here.
    const TextureSettings& settings = m_Context.Settings.Textures;
    if (!settings.Streaming || settings.ResolutionPercent >= 100) return 0;
    return settings.ResolutionPercent >= 50 ? 1 : 2;
}

/// Finds out how fine each texture of the drawn items must be.
void TextureStore::NoteItems(const SceneView& view) {
    // At least 1, because the coverage is divided by it.
    const float height = static_cast<float>(std::max(1u, m_Context.Targets.Render.Height));
    const float pixels = m_Context.PixelsPerMetre(view), bias = m_Context.MipBias();
    for (const CameraDraw& draw : m_Draws) {
        const GreyboxPart& item = view.Items[draw.Item];
        if (item.StreamingHidden) continue;
        const float distance = DistanceToBox(view.CameraPosition, {draw.Center, draw.Extent});
        const auto& e = draw.Extent;
        const float radius = std::sqrt(e.x * e.x + e.y * e.y + e.z * e.z);
        // Estimates the share of the picture's height: radius 1, 1000 pixels, distance 10 and
        // height 1000 give 0.2. The lower bound on the distance covers a camera inside the box,
        // and the result ends at 1.
        const float coverage = std::min(1.0f, 2 * radius * pixels / std::max(0.1f, distance) / height);
        const float footprint = MaxScale(item.World) * m_Context.Meshes.Entries[item.Mesh].TexelDensity * pixels;
        // The part of the level that doesn't depend on the texture's size; each doubling of the
        // distance adds 1. Without a footprint, -100 pushes the level below 0, which NoteUse
        // clamps to the finest.
        const float offset = footprint > 0 ? std::log2(std::max(1e-4f, distance) / footprint) + bias : -100;

        if (const MaterialData* const material = m_Context.Materials.Find(item.Material)) {
            for (const std::uint32_t texture :
                 {material->BaseColorTexture, material->MetallicRoughnessTexture, material->NormalTexture,
                  material->OcclusionTexture, material->EmissiveTexture})
                NoteUse(texture, offset, coverage);
        } else {
            NoteUse(static_cast<std::uint32_t>(item.Texture), offset, coverage);
        }
    }
}

void TextureStore::NoteUse(std::uint32_t index, float levelOffset, float coverage) {
    // Only streamed textures keep Data, so fixed ones, released ones and indices past the table
    // are passed over.
    if (index >= m_Context.Textures.Entries.size() || !m_Context.Textures.Entries[index].Data) return;
    TextureEntry& texture = m_Context.Textures.Entries[index];
    const std::uint32_t size = std::max(texture.Data->Levels[0].Width, texture.Data->Levels[0].Height);
    // A size of 1024 gives 10; with distance 8, footprint 2048 and no bias the offset is -8, so
    // level 2 is wanted.
    const float level = std::log2(static_cast<float>(size)) + levelOffset;
    // Clamped before the cast, as a negative float has no defined unsigned value. The cast rounds
    // down to the finer level: 2.9 becomes 2.
    const auto wanted =
        static_cast<std::uint32_t>(std::clamp(level, 0.0f, static_cast<float>(texture.Plan.LevelCount - 1)));
    // Frames count from 1 here, so that a new texture counts as unused.
    const bool first = texture.UsedFrame != m_Context.FrameNumber + 1;
    // The first use in a frame replaces the old values; later ones keep the finest level and the
    // largest coverage, so items that want 3 and 1 give 1.
    texture.WantedLevel = first ? wanted : std::min(texture.WantedLevel, wanted);
    texture.Coverage = first ? coverage : std::max(texture.Coverage, coverage);
    texture.UsedFrame = m_Context.FrameNumber + 1;
}

// Returns the bytes of the levels read from Data, 0 for a drop. UploadQueued must run before
// anything is drawn with the new slot, whose texture is still empty here.
std::uint64_t TextureStore::ChangeResidentLevels(FrameContext& frame, std::uint32_t index, std::uint32_t firstLevel) {
    TextureEntry& texture = m_Context.Textures.Entries[index];
    const std::uint32_t old = texture.FirstLevel;
    const std::uint32_t added = firstLevel < old ? old - firstLevel : 0;
    TextureUpload upload;
    upload.Texture = index;
    TextureEntry successor = CreateResource(*texture.Data, texture.Name, firstLevel, added, upload);
    // Moved out before the entry gets its successor, so the queue keeps the old texture alive as
    // the source of the carried levels.
    upload.Previous = std::move(texture.Resource);
    upload.FirstCarried = firstLevel > old ? firstLevel - old : 0;
    // Both textures hold the levels from the coarser of the two tops on: with 8 levels and tops 3
    // and 1, that is 5.
    upload.CarriedLevels = texture.Plan.LevelCount - std::max(firstLevel, old);

    // The old slot is retired rather than rewritten, because earlier frames may still read its
    // view.
    frame.RetiredSlots.push_back(texture.Slot);
    texture.Slot = m_Context.Bindless.Allocate();
    m_Context.Bindless.SetTexture(texture.Slot, successor.Resource.Get());
    m_Context.Textures.Bytes += successor.Bytes;
    // Uses the old size, so it must come before texture.Bytes is replaced.
    m_Context.Textures.Bytes -= texture.Bytes;
    texture.Resource = std::move(successor.Resource);
    texture.FirstLevel = firstLevel;
    texture.Bytes = successor.Bytes;
    texture.Pending = true;
    m_Context.Textures.Uploads.push_back(std::move(upload));
    std::uint64_t uploaded = 0;
    for (std::uint32_t i = 0; i < added; ++i) uploaded += texture.Data->Levels[firstLevel + i].Bytes.size();
    return uploaded;
}

} // namespace Engine
