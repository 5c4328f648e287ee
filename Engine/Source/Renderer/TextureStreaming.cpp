#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/RendererImpl.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace RendererDetail;

namespace {

constexpr int kChangesPerFrame = 8;
constexpr double kVisibleSeconds = 1;
constexpr float kPlanReserve = 0.05f;
constexpr double kBudgetSeconds = 0.25, kScaleSeconds = 2, kOverBudgetSeconds = 10;
constexpr float kRenderScaleShare = 0.5f; ///< Of the memory aimed at, for textures while the render scale can give way.

double ToMegabytes(std::uint64_t bytes) {
    return static_cast<double>(bytes) / 1048576.0;
}

} // namespace

void Renderer::Impl::StreamTextures(const SceneView& view, FrameContext& frame) {
    TraceScope scope("Texture streaming");
    const auto start = std::chrono::steady_clock::now();
    const double now = SecondsSinceStart();
    if (now >= m_Budget.NextUpdate || (m_BudgetEvent && WaitForSingleObject(m_BudgetEvent, 0) == WAIT_OBJECT_0))
        UpdateVramBudget(now);
    if (m_Textures.Streamed.empty()) return;

    NoteItemTextures(view);
    const std::uint32_t percent = m_Settings.Textures.ResolutionPercent;
    m_Textures.MinimumLevel = !m_Settings.Textures.Streaming || percent >= 100 ? 0 : percent >= 50 ? 1 : 2;

    std::vector<TextureMipPlan> plans;
    for (const std::uint32_t index : m_Textures.Streamed) {
        TextureEntry& texture = m_Textures.Entries[index];
        if (texture.UsedFrame == m_FrameNumber + 1) {
            texture.Plan.Wanted = texture.WantedLevel;
            texture.Plan.Priority = texture.Coverage;
            texture.Plan.LastSeen = now;
        }
        texture.Plan.Current = texture.FirstLevel;
        texture.Plan.Cap = m_Textures.MinimumLevel;
        plans.push_back(texture.Plan);
    }
    std::vector<std::uint32_t> levels;
    ChooseTextureMips(plans, m_Budget.Textures.value_or(UINT64_MAX / 2), now, kVisibleSeconds, kPlanReserve, levels);

    // Room is made before it is taken.
    int changes = 0;
    std::vector<std::size_t> loads;
    for (std::size_t i = 0; i < levels.size(); ++i) {
        const TextureEntry& texture = m_Textures.Entries[m_Textures.Streamed[i]];
        if (texture.Pending) continue;
        if (texture.FirstLevel < levels[i]) {
            ChangeResidentLevels(frame, m_Textures.Streamed[i], levels[i]);
            ++m_Textures.Evictions;
            ++changes;
        } else if (levels[i] < texture.FirstLevel) {
            loads.push_back(i);
        }
    }
    std::stable_sort(loads.begin(), loads.end(),
                     [&](std::size_t a, std::size_t b) { return plans[a].Priority > plans[b].Priority; });
    std::uint64_t uploaded = 0;
    for (const std::size_t i : loads) {
        if (changes >= kChangesPerFrame || uploaded >= VramBudget::kUploadPerFrame) break;
        uploaded += ChangeResidentLevels(frame, m_Textures.Streamed[i], levels[i]);
        ++m_Textures.Loads;
        ++changes;
    }
    if (changes) UpdateMemoryStatistics();
    m_MemoryStatistics.StreamingMilliseconds =
        std::chrono::duration<float, std::milli>(std::chrono::steady_clock::now() - start).count();
}

/// Finds out how fine each texture of the drawn items must be.
void Renderer::Impl::NoteItemTextures(const SceneView& view) {
    const float height = static_cast<float>(std::max(1u, m_RenderSize.Height));
    const float pixels = PixelsPerMetre(view);
    for (const CameraDraw& draw : m_Draws) {
        const GreyboxPart& item = view.Items[draw.Item];
        if (item.StreamingHidden) continue;
        const float distance = DistanceToBox(view.CameraPosition, {draw.Center, draw.Extent});
        const auto& e = draw.Extent;
        const float radius = std::sqrt(e.x * e.x + e.y * e.y + e.z * e.z);
        const float coverage = std::min(1.0f, 2 * radius * pixels / std::max(0.1f, distance) / height);
        const float footprint = MaxScale(item.World) * m_Meshes.Entries[item.Mesh].TexelDensity * pixels;
        const float offset = footprint > 0 ? std::log2(std::max(1e-4f, distance) / footprint) : -100;

        if (item.Material >= 0 && static_cast<std::size_t>(item.Material) < m_Materials.size()) {
            const MaterialData& material = m_Materials[item.Material];
            for (const std::uint32_t texture :
                 {material.BaseColorTexture, material.MetallicRoughnessTexture, material.NormalTexture,
                  material.OcclusionTexture, material.EmissiveTexture})
                NoteTextureUse(texture, offset, coverage);
        } else {
            NoteTextureUse(static_cast<std::uint32_t>(item.Texture), offset, coverage);
        }
    }
}

void Renderer::Impl::NoteTextureUse(std::uint32_t index, float levelOffset, float coverage) {
    if (index >= m_Textures.Entries.size() || !m_Textures.Entries[index].Data) return;
    TextureEntry& texture = m_Textures.Entries[index];
    const std::uint32_t size = std::max(texture.Data->Levels[0].Width, texture.Data->Levels[0].Height);
    const float level = std::log2(static_cast<float>(size)) + levelOffset;
    const auto wanted =
        static_cast<std::uint32_t>(std::clamp(level, 0.0f, static_cast<float>(texture.Plan.LevelCount - 1)));
    // Frames count from 1 here, so that a new texture counts as unused.
    const bool first = texture.UsedFrame != m_FrameNumber + 1;
    texture.WantedLevel = first ? wanted : std::min(texture.WantedLevel, wanted);
    texture.Coverage = first ? coverage : std::max(texture.Coverage, coverage);
    texture.UsedFrame = m_FrameNumber + 1;
}

std::uint64_t Renderer::Impl::ChangeResidentLevels(FrameContext& frame, std::uint32_t index, std::uint32_t firstLevel) {
    TextureEntry& texture = m_Textures.Entries[index];
    const std::uint32_t old = texture.FirstLevel;
    const std::uint32_t added = firstLevel < old ? old - firstLevel : 0;
    TextureUpload upload;
    upload.Texture = index;
    TextureEntry successor = CreateTextureResource(*texture.Data, texture.Name, firstLevel, added, upload);
    upload.Previous = std::move(texture.Resource);
    upload.FirstCarried = firstLevel > old ? firstLevel - old : 0;
    upload.CarriedLevels = texture.Plan.LevelCount - std::max(firstLevel, old);

    frame.RetiredSlots.push_back(texture.Slot);
    texture.Slot = m_Bindless.Allocate();
    m_Bindless.SetTexture(texture.Slot, successor.Resource.Get());
    m_Textures.Bytes += successor.Bytes;
    m_Textures.Bytes -= texture.Bytes;
    texture.Resource = std::move(successor.Resource);
    texture.FirstLevel = firstLevel;
    texture.Bytes = successor.Bytes;
    texture.Pending = true;
    m_Textures.Uploads.push_back(std::move(upload));
    return added ? texture.Plan.BytesFrom(firstLevel) - texture.Plan.BytesFrom(old) : 0;
}

// ---- The memory budget -------------------------------------------------------------------------------------------

void Renderer::Impl::UpdateVramBudget(double now) {
    m_Budget.NextUpdate = now + kBudgetSeconds;
    ComPtr<IDXGIAdapter3> adapter;
    DXGI_QUERY_VIDEO_MEMORY_INFO info;
    if (FAILED(m_Device->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter))) ||
        FAILED(adapter->QueryVideoMemoryInfo(0, DXGI_MEMORY_SEGMENT_GROUP_LOCAL, &info)) || info.Budget == 0) {
        m_Budget.Textures.reset();
        return;
    }

    const std::uint64_t limit = m_Device->GetLimits().VramBudget;
    const std::uint64_t before = m_Budget.Effective;
    m_Budget.Given = info.Budget;
    m_Budget.Effective = limit ? std::min(limit, info.Budget) : info.Budget;
    m_Budget.Usage = info.CurrentUsage;
    const auto share = static_cast<std::uint64_t>(VramBudget::kReserve * static_cast<double>(m_Budget.Effective));
    const std::uint64_t reserve = std::min(std::max(share, VramBudget::kMinimumReserve), m_Budget.Effective / 2);
    m_Budget.Aim = m_Budget.Effective - reserve;
    UpdateMemoryStatistics();

    const double change = std::abs(static_cast<double>(m_Budget.Effective) - static_cast<double>(before));
    if (before == 0 || change > 0.01 * static_cast<double>(before))
        Log(LogLevel::Info, LogCategory::Renderer,
            "VRAM budget {}: {:.0f} MB (the OS gives {:.0f} MB{}), aiming at {:.0f} MB; {:.0f} MB used",
            before == 0 ? "at start" : fmt::format("changed from {:.0f} MB", ToMegabytes(before)),
            ToMegabytes(m_Budget.Effective), ToMegabytes(m_Budget.Given),
            m_Budget.Effective < m_Budget.Given ? ", capped by --vram-budget-mb" : "", ToMegabytes(m_Budget.Aim),
            ToMegabytes(m_Budget.Usage));

    BudgetTextures();
    if (m_Settings.Textures.BudgetRenderScale) CapRenderScale(now);
    WarnOverBudget(now);
}

void Renderer::Impl::BudgetTextures() {
    std::uint64_t tails = 0, wanted = 0;
    for (const std::uint32_t index : m_Textures.Streamed) {
        const TextureMipPlan& plan = m_Textures.Entries[index].Plan;
        tails += plan.BytesFrom(plan.Tail);
        wanted += plan.BytesFrom(std::min(plan.Wanted, plan.Tail));
    }
    const std::uint64_t others = m_Budget.Usage - std::min(m_Budget.Usage, m_Textures.Bytes);
    std::uint64_t textures = m_Budget.Aim - std::min(m_Budget.Aim, others);
    if (m_Settings.Textures.PoolBytes) textures = std::min(textures, m_Settings.Textures.PoolBytes);
    if (m_Settings.Textures.BudgetRenderScale && RenderScale() > 0.501f) {
        const auto share = static_cast<std::uint64_t>(kRenderScaleShare * static_cast<double>(m_Budget.Aim));
        textures = std::max(textures, std::min(share, wanted));
    }
    m_Budget.Textures = std::max(textures, tails);
    m_MemoryStatistics.TexturePool = *m_Budget.Textures;
}

/// When the textures can't give way any more, the picture's own targets must.
void Renderer::Impl::CapRenderScale(double now) {
    if (now < m_Budget.NextScaleChange) return;
    const float cap = m_Budget.RenderScaleCap;
    float wanted = cap;
    if (m_Budget.Usage > m_Budget.Aim) {
        wanted = std::max(0.5f, cap - 0.05f);
    } else if (cap < 1) {
        const float raised = std::min(1.0f, cap + 0.05f);
        const double growth = double{raised} * raised / (double{cap} * cap) - 1;
        const double extra = growth * static_cast<double>(m_MemoryStatistics.Targets);
        if (0.8 * static_cast<double>(m_Budget.Aim - m_Budget.Usage) >= extra) wanted = raised;
    }
    if (wanted == cap) return;
    m_Budget.RenderScaleCap = wanted;
    m_Budget.NextScaleChange = now + kScaleSeconds;
    Log(LogLevel::Info, LogCategory::Renderer,
        "VRAM budget: render scale capped at {:.0f}% (was {:.0f}%): {:.0f} MB {} the {:.0f} MB aimed at, the "
        "render-sized targets taking {:.0f} MB",
        wanted * 100, cap * 100, ToMegabytes(m_Budget.Usage), m_Budget.Usage > m_Budget.Aim ? "over" : "under",
        ToMegabytes(m_Budget.Aim), ToMegabytes(m_MemoryStatistics.Targets));
}

void Renderer::Impl::WarnOverBudget(double now) {
    if (m_Budget.Usage <= m_Budget.Effective) {
        m_Budget.OverSince = -1;
        m_Budget.OverReported = false;
        return;
    }
    if (m_Budget.OverSince < 0) m_Budget.OverSince = now;
    if (m_Budget.OverReported || now - m_Budget.OverSince < kOverBudgetSeconds) return;
    m_Budget.OverReported = true;
    const MemoryStatistics& memory = m_MemoryStatistics;
    Log(LogLevel::Warn, LogCategory::Renderer,
        "Over the VRAM budget for {:.0f} s: {:.0f} of {:.0f} MB used (textures {:.0f} MB, meshes {:.0f} MB, "
        "acceleration structures {:.0f} MB, render targets {:.0f} MB, other {:.0f} MB)",
        now - m_Budget.OverSince, ToMegabytes(m_Budget.Usage), ToMegabytes(m_Budget.Effective),
        ToMegabytes(memory.Textures), ToMegabytes(memory.Meshes), ToMegabytes(memory.AccelerationStructures),
        ToMegabytes(memory.Targets), ToMegabytes(memory.Other));
}

void Renderer::Impl::UpdateMemoryStatistics() {
    MemoryStatistics& memory = m_MemoryStatistics;
    memory.Textures = m_Textures.Bytes;
    memory.AccelerationStructures = m_Meshes.BlasBytes;
    memory.Meshes = m_Meshes.Bytes - m_Meshes.BlasBytes;
    const std::uint64_t known = memory.Textures + m_Meshes.Bytes + memory.Targets + memory.Probes;
    memory.Other = m_Budget.Usage - std::min(m_Budget.Usage, known);
    memory.TexturesFull = memory.Textures;
    memory.StreamedTextures = static_cast<std::uint32_t>(m_Textures.Streamed.size());
    memory.ReducedTextures = memory.TexturesBelowFull = memory.PendingTextures = 0;
    for (const std::uint32_t index : m_Textures.Streamed) {
        const TextureEntry& texture = m_Textures.Entries[index];
        memory.TexturesFull += texture.Plan.BytesFrom(0) - texture.Plan.BytesFrom(texture.FirstLevel);
        memory.ReducedTextures += texture.FirstLevel > texture.Plan.Wanted;
        memory.TexturesBelowFull += texture.FirstLevel > 0;
        memory.PendingTextures += texture.Pending;
    }
    memory.Loads = m_Textures.Loads;
    memory.Evictions = m_Textures.Evictions;
    memory.RenderScaleCap = m_Budget.RenderScaleCap;
}

} // namespace Engine
