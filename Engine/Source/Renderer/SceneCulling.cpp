#include "Renderer/SceneCulling.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Engine {

using namespace RendererDetail;

namespace {

constexpr int kChunk = 512;
constexpr std::size_t kRefreshedItems = 1024;
constexpr std::uint32_t kInsideBit = 1u << 31; ///< Marks candidates that need no test.
constexpr double kFadeSeconds = 0.25;
constexpr float kNear = 4;   ///< Metres within which things cover so much of the picture that their order counts.
constexpr float kLand = 150; ///< Half the width of level things that count as land, metres.
constexpr float kHysteresis = 0.1f; ///< Share of the error threshold that keeps a level from flickering.

} // namespace

void SceneCulling::Cull(const SceneView& view) {
    ProfileScope scope("Culling");
    m_Context.View.Clock += m_Context.View.DeltaTime;
    m_Draws.clear();
    FollowItems(view);
    const Frustum frustum = ExtractFrustum(m_Context.View.ViewProjection);

    const auto count = static_cast<std::uint32_t>(view.Items.size());
    const std::uint32_t staticFirst = std::min(count, view.StaticFirst);
    const std::uint32_t staticCount = std::min(count - staticFirst, view.StaticCount);
    CullStatic(view, staticFirst, staticCount, frustum);

    // Everything that may have moved is looked at anew.
    const std::uint32_t moving = count - staticCount;
    const auto itemAt = [=](std::uint32_t i) { return i < staticFirst ? i : i + staticCount; };
    RunJobs(moving, [&](std::uint32_t i, CullJob& job) {
        const std::uint32_t item = itemAt(i);
        const GreyboxPart& part = view.Items[item];
        if (!part.VisibleToCamera || !m_Context.Meshes.IsValid(static_cast<MeshHandle>(part.Mesh))) return;
        const Bounds box = TransformBounds(part.World, m_Context.Meshes.Entries[part.Mesh].Box);
        ++job.Candidates;
        // A skinned mesh may reach out of its box.
        const bool always = !m_Context.Settings.Culling || m_Context.Meshes.Entries[part.Mesh].Skinned;
        CullItem(view, item, box, always || BoxInFrustum(box, frustum), job);
    });

    // Near things first: what they cover is rejected before it is shaded.
    std::sort(m_Draws.begin(), m_Draws.end(),
              [](const CameraDraw& a, const CameraDraw& b) { return a.SortKey < b.SortKey; });
    m_Context.Statistics.Drawn = static_cast<std::uint32_t>(m_Draws.size()) - m_Context.Statistics.Fading;
}

/// Each item keeps its state when its place in the list changes.
void SceneCulling::FollowItems(const SceneView& view) {
    std::swap(m_LodStates, m_LastLodStates);
    m_LodStates.resize(view.Items.size());
    for (std::uint32_t i = 0; i < m_LodStates.size(); ++i) {
        const std::uint32_t last = m_Context.History.Items.LastNumber(i);
        m_LodStates[i] = last < m_LastLodStates.size() ? m_LastLodStates[last] : LodState{};
    }
}

void SceneCulling::CullStatic(const SceneView& view, std::uint32_t first, std::uint32_t count, const Frustum& frustum) {
    if (count == 0) {
        m_Static.Tree.Clear();
        return;
    }
    if (m_Static.Tree.IsEmpty() || m_Static.Bounds.size() != count || m_Static.Version != view.StaticVersion ||
        m_Static.First != first) {
        const auto start = std::chrono::steady_clock::now();
        m_Static.Bounds.resize(count);
        for (std::uint32_t i = 0; i < count; ++i) {
            const GreyboxPart& part = view.Items[first + i];
            const bool valid = m_Context.Meshes.IsValid(static_cast<MeshHandle>(part.Mesh));
            m_Static.Bounds[i] =
                valid ? TransformBounds(part.World, m_Context.Meshes.Entries[part.Mesh].Box) : Bounds{};
        }
        m_Static.Tree.Build(m_Static.Bounds);
        m_Static.First = first;
        m_Static.Version = view.StaticVersion;
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        Log(LogLevel::Info, LogCategory::Renderer, "Static items: {} in a tree of {} nodes, built in {:.1f} ms", count,
            m_Static.Tree.GetNodeCount(), time.count());
    }

    m_Static.Tree.Query(frustum, view.CameraPosition, m_StaticRanges);
    m_StaticCandidates.clear();
    for (const ItemRange& range : m_StaticRanges)
        for (const std::uint32_t item : m_Static.Tree.GetOrder().subspan(range.First, range.Count))
            m_StaticCandidates.push_back(item | (range.Inside ? kInsideBit : 0));
    for (std::uint32_t i = 0; i < count; ++i) m_Context.Statistics.Culled += view.Items[first + i].VisibleToCamera;

    RunJobs(static_cast<std::uint32_t>(m_StaticCandidates.size()), [&](std::uint32_t i, CullJob& job) {
        const std::uint32_t candidate = m_StaticCandidates[i], index = candidate & ~kInsideBit;
        const GreyboxPart& part = view.Items[first + index];
        if (!part.VisibleToCamera || !m_Context.Meshes.IsValid(static_cast<MeshHandle>(part.Mesh))) return;
        const Bounds& box = m_Static.Bounds[index];
        const bool inside = candidate & kInsideBit || !m_Context.Settings.Culling || BoxInFrustum(box, frustum);
        CullItem(view, first + index, box, inside, job);
    });
    RefreshStaticLods(view);
}

/// Keeps the levels of items out of sight current, some each frame, so that they don't change when they come into view.
void SceneCulling::RefreshStaticLods(const SceneView& view) {
    const std::size_t count = m_Static.Bounds.size();
    const float pixels = m_Context.PixelsPerMetre(view);
    for (std::size_t i = 0; i < std::min(count, kRefreshedItems); ++i) {
        m_StaticCursor = (m_StaticCursor + 1) % static_cast<std::uint32_t>(count);
        const std::uint32_t item = m_Static.First + m_StaticCursor;
        const GreyboxPart& part = view.Items[item];
        LodState& state = m_LodStates[item];
        if (state.Frame == m_Context.FrameNumber + 1 || !m_Context.Meshes.IsValid(static_cast<MeshHandle>(part.Mesh)))
            continue;
        const MeshEntry& mesh = m_Context.Meshes.Entries[part.Mesh];
        if (mesh.Lods.empty()) continue;
        const float distance = std::max(DistanceToBox(view.CameraPosition, m_Static.Bounds[m_StaticCursor]), 0.001f);
        state.Known = false;
        ChooseLod(mesh, state, MaxScale(part.World) * pixels / distance);
    }
}

/// Calls cull(i, job) for each index, spread over the workers; the draws join the list in index order.
template <typename Call>
void SceneCulling::RunJobs(std::uint32_t count, const Call& cull) {
    const int chunks = static_cast<int>((count + kChunk - 1) / kChunk);
    if (m_CullJobs.size() < static_cast<std::size_t>(chunks)) m_CullJobs.resize(chunks);
    ParallelFor("Culling", static_cast<int>(count), kChunk, [&](int first, int end) {
        CullJob& job = m_CullJobs[first / kChunk];
        job.Draws.clear();
        job.Candidates = job.Passed = job.LowerLod = job.Fading = 0;
        job.Triangles = 0;
        for (int i = first; i < end; ++i) cull(static_cast<std::uint32_t>(i), job);
    });
    for (int i = 0; i < chunks; ++i) {
        const CullJob& job = m_CullJobs[i];
        m_Draws.insert(m_Draws.end(), job.Draws.begin(), job.Draws.end());
        m_Context.Statistics.Culled += job.Candidates;
        m_Context.Statistics.Culled -= std::min(m_Context.Statistics.Culled, job.Passed);
        m_Context.Statistics.LowerLod += job.LowerLod;
        m_Context.Statistics.Fading += job.Fading;
        m_Context.Statistics.Triangles += job.Triangles;
    }
}

void SceneCulling::CullItem(const SceneView& view, std::uint32_t index, const Bounds& box, bool visible, CullJob& job) {
    const GreyboxPart& item = view.Items[index];
    const MeshEntry& mesh = m_Context.Meshes.Entries[item.Mesh];
    const float distance = std::max(DistanceToBox(view.CameraPosition, box), 0.001f);
    LodState& state = m_LodStates[index];
    state.Frame = m_Context.FrameNumber + 1;
    if (!mesh.Lods.empty()) ChooseLod(mesh, state, MaxScale(item.World) * m_Context.PixelsPerMetre(view) / distance);
    if (!visible) return;
    ++job.Passed;
    job.LowerLod += state.Level > 0 && !mesh.Lods.empty();

    CameraDraw draw;
    draw.Center = box.Center;
    draw.Extent = box.Extent;
    draw.Item = index;
    draw.Flags = m_Context.ItemFlags(item);
    // In a cabin the upright boxes of all walls hold the eye: there only the true order saves shading.
    float order = distance < kNear ? DistanceToBox(view.CameraPosition, mesh.Box, item.World) : distance;
    // The land begins under the eye, but everything stands on it and hides some of it: it comes last.
    if (box.Extent.y < 1 && box.Extent.x > kLand && box.Extent.z > kLand) order += box.Extent.x;
    // Positive floats sort like their bits.
    draw.SortKey = std::uint64_t{draw.Flags & kItemAlphaTested} << 63 |
                   std::uint64_t{std::bit_cast<std::uint32_t>(order)} << 32 | index;
    const auto add = [&](std::uint32_t level, std::uint32_t fade) {
        draw.Mesh = level == 0 || mesh.Lods.empty() ? static_cast<std::uint32_t>(item.Mesh) : mesh.Lods[level - 1].Mesh;
        if (!m_Context.Meshes.IsValid(draw.Mesh)) draw.Mesh = static_cast<std::uint32_t>(item.Mesh);
        draw.Fade = fade;
        job.Draws.push_back(draw);
        job.Triangles += m_Context.Meshes.Entries[draw.Mesh].IndexCount / 3;
    };

    // While one level takes over from another, each fills the pixels that the other leaves out.
    const double left = state.FadeEnd - m_Context.View.Clock;
    if (left > 0 && !mesh.Lods.empty()) {
        const auto progress =
            static_cast<std::uint32_t>(std::clamp(std::lround((1 - left / kFadeSeconds) * 64), 1l, 63l));
        add(state.Level, progress);
        add(std::min<std::uint32_t>(state.Previous, static_cast<std::uint32_t>(mesh.Lods.size())), 64 + progress);
        ++job.Fading;
    } else {
        add(std::min<std::uint32_t>(state.Level, static_cast<std::uint32_t>(mesh.Lods.size())), 0);
    }
}

/// The coarsest level whose error stays below the threshold on the screen; `scale` is pixels a metre.
void SceneCulling::ChooseLod(const MeshEntry& mesh, LodState& state, float scale) const {
    const float threshold = std::max(m_Context.Settings.LodErrorPixels, 0.0f);
    std::uint32_t chosen = 0;
    for (std::uint32_t level = 1; level <= mesh.Lods.size(); ++level) {
        const bool coarser = !state.Known || level > state.Level;
        const float limit = state.Known ? threshold * (coarser ? 1 - kHysteresis : 1 + kHysteresis) : threshold;
        if (mesh.Lods[level - 1].Error * scale <= limit) chosen = level;
    }
    if (state.Known && chosen != state.Level && m_Context.View.Clock >= state.FadeEnd) {
        state.Previous = state.Level;
        state.FadeEnd = m_Context.View.Clock + kFadeSeconds;
        state.Level = static_cast<std::uint8_t>(chosen);
    } else if (!state.Known) {
        state.Level = static_cast<std::uint8_t>(chosen);
        state.Known = true;
    }
}

} // namespace Engine
