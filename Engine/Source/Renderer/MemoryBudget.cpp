/*
 * Asks DXGI how much local video memory the process may use and turns the answer into a byte limit
 * for textures, a cap on the render scale and the memory statistics. UpdateWhenDue decides when to
 * ask, and Update then runs the whole chain. Its steps talk through the Budget state of the render
 * context: the query fills in Effective, Usage and Aim, which the statistics, the texture budget,
 * the scale cap and the warning read, so the query must come first. When the query fails, the
 * chain stops there.
 */
#include "Renderer/MemoryBudget.h"

#include "Core/Log.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace RendererDetail;

namespace {

// Seconds between two queries, between two changes of the render scale cap, and of unbroken
// overrun before the warning.
constexpr double kBudgetSeconds = 0.25, kScaleSeconds = 2, kOverBudgetSeconds = 10;
constexpr float kRenderScaleShare = 0.5f; ///< Of the memory aimed at, for textures while the render scale can give way.

double ToMegabytes(std::uint64_t bytes) {
    return static_cast<double>(bytes) / 1048576.0;
}

} // namespace

/// Without notifications the budget is asked for four times a second all the same.
MemoryBudget::MemoryBudget(RenderContext& context) : m_Context(context) {
    ComPtr<IDXGIAdapter3> adapter;
    if (FAILED(m_Context.Gpu->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter)))) return;
    // An auto-reset event: the wait in UpdateWhenDue consumes the signal, so one notification
    // causes one update.
    m_Event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    if (m_Event && FAILED(adapter->RegisterVideoMemoryBudgetChangeNotificationEvent(m_Event, &m_Cookie))) {
        // A non-null event also stands for a valid cookie, which the destructor relies on, so a
        // failed registration must leave it null.
        CloseHandle(m_Event);
        m_Event = nullptr;
    }
}

// Unregisters before closing the handle, so that the system has no closed event left to signal.
MemoryBudget::~MemoryBudget() {
    if (!m_Event) return;
    ComPtr<IDXGIAdapter3> adapter;
    if (SUCCEEDED(m_Context.Gpu->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter))))
        adapter->UnregisterVideoMemoryBudgetChangeNotification(m_Cookie);
    CloseHandle(m_Event);
}

void MemoryBudget::UpdateWhenDue(double now) {
    // The timeout of zero only polls, so the calling thread never blocks here.
    const bool told = m_Event && WaitForSingleObject(m_Event, 0) == WAIT_OBJECT_0;
    if (told || now >= m_Context.Budget.NextUpdate) Update(now);
}

void MemoryBudget::Update(double now) {
    // Set before the query, so that a failure too waits a quarter of a second before the next try.
    m_Context.Budget.NextUpdate = now + kBudgetSeconds;
    ComPtr<IDXGIAdapter3> adapter;
    DXGI_QUERY_VIDEO_MEMORY_INFO info;
    if (FAILED(m_Context.Gpu->GetAdapter()->QueryInterface(IID_PPV_ARGS(&adapter))) ||
        FAILED(adapter->QueryVideoMemoryInfo(0, DXGI_MEMORY_SEGMENT_GROUP_LOCAL, &info)) || info.Budget == 0) {
        // Leaves the texture budget without a value; Effective, Usage and the cap keep what the
        // last good query gave.
        m_Context.Budget.Textures.reset();
        return;
    }

    const std::uint64_t limit = m_Context.Gpu->GetLimits().VramBudget;
    const std::uint64_t before = m_Context.Budget.Effective;
    m_Context.Budget.Given = info.Budget;
    // A configured limit of 0 means none; otherwise the smaller of the two counts, so the setting
    // can lower the budget but not raise it.
    m_Context.Budget.Effective = limit ? std::min(limit, info.Budget) : info.Budget;
    m_Context.Budget.Usage = info.CurrentUsage;
    const auto share =
        static_cast<std::uint64_t>(VramBudget::kReserve * static_cast<double>(m_Context.Budget.Effective));
    // At least the minimum reserve but never more than half, so on a tiny budget Aim is still half
    // of Effective and the unsigned subtraction can't wrap.
    const std::uint64_t reserve =
        std::min(std::max(share, VramBudget::kMinimumReserve), m_Context.Budget.Effective / 2);
    m_Context.Budget.Aim = m_Context.Budget.Effective - reserve;
    UpdateStatistics();

    // Taken in double because the unsigned difference would wrap when the budget shrinks. From
    // 8000 MB, a fall to 7950 (0.6%) stays quiet and one to 7900 (1.25%) is logged.
    const double change = std::abs(static_cast<double>(m_Context.Budget.Effective) - static_cast<double>(before));
    if (before == 0 || change > 0.01 * static_cast<double>(before))
        Log(LogLevel::Info, LogCategory::Renderer,
            "VRAM budget {}: {:.0f} MB (the OS gives {:.0f} MB{}), aiming at {:.0f} MB; {:.0f} MB used",
            before == 0 ? "at start" : fmt::format("changed from {:.0f} MB", ToMegabytes(before)),
            ToMegabytes(m_Context.Budget.Effective), ToMegabytes(m_Context.Budget.Given),
            m_Context.Budget.Effective < m_Context.Budget.Given ? ", capped by --vram-budget-mb" : "",
            ToMegabytes(m_Context.Budget.Aim), ToMegabytes(m_Context.Budget.Usage));

    BudgetTextures();
    if (m_Context.Settings.Textures.BudgetRenderScale) CapRenderScale(now);
    WarnOverBudget(now);
}

// Gives textures what everything else leaves of Aim. With Aim 6000 MB, usage 7000 and textures
// 2000, the others take 5000 and 1000 is left; if the render scale can still shrink and the
// textures want 2500, they get min(3000, 2500) = 2500, and the overrun is left to CapRenderScale.
void MemoryBudget::BudgetTextures() {
    std::uint64_t tails = 0, wanted = 0;
    for (const std::uint32_t index : m_Context.Textures.Streamed) {
        const TextureMipPlan& plan = m_Context.Textures.Entries[index].Plan;
        tails += plan.BytesFrom(plan.Tail);
        wanted += plan.BytesFrom(std::min(plan.Wanted, plan.Tail));
    }
    // The inner minimum keeps the subtraction at zero when the system reports less than the
    // textures' own count.
    const std::uint64_t others = m_Context.Budget.Usage - std::min(m_Context.Budget.Usage, m_Context.Textures.Bytes);
    std::uint64_t textures = m_Context.Budget.Aim - std::min(m_Context.Budget.Aim, others);
    // CapRenderScale stops at 0.5, so from there on the targets have nothing more to give and
    // textures get only the remainder.
    if (m_Context.Settings.Textures.BudgetRenderScale && m_Context.RenderScale() > 0.501f) {
        const auto share = static_cast<std::uint64_t>(kRenderScaleShare * static_cast<double>(m_Context.Budget.Aim));
        textures = std::max(textures, std::min(share, wanted));
    }
    if (m_Context.Settings.Textures.PoolBytes) textures = std::min(textures, m_Context.Settings.Textures.PoolBytes);
    // Applied last, so that neither the pool setting nor a crowded budget goes below the tails of
    // the streamed textures.
    m_Context.Budget.Textures = std::max(textures, tails);
    m_Context.Memory.TexturePool = *m_Context.Budget.Textures;
}

/// When the textures can't give way any more, the picture's own targets must.
void MemoryBudget::CapRenderScale(double now) {
    if (now < m_Context.Budget.NextScaleChange) return;
    const std::uint64_t usage = m_Context.Budget.Usage, aim = m_Context.Budget.Aim;
    const bool over = usage > aim;
    const std::uint64_t distance = over ? usage - aim : aim - usage;
    const float cap = m_Context.Budget.RenderScaleCap;
    float wanted = cap;
    if (over) {
        wanted = std::max(0.5f, cap - 0.05f);
    } else if (cap < 1) {
        const float raised = std::min(1.0f, cap + 0.05f);
        // Target memory grows with the pixel count, the square of the scale. From 0.8 to 0.85 that
        // is 0.7225 / 0.64 - 1, about 13%: targets of 1000 MB need 129 MB more, and the raise
        // waits until some 161 MB are free below Aim.
        const double growth = double{raised} * raised / (double{cap} * cap) - 1;
        const double extra = growth * static_cast<double>(m_Context.Targets.RenderSizedBytes);
        if (0.8 * static_cast<double>(distance) >= extra) wanted = raised;
    }
    // At the floor of 0.5, or without enough room to rise, nothing is logged and the waiting time
    // isn't restarted.
    if (wanted == cap) return;
    m_Context.Budget.RenderScaleCap = wanted;
    m_Context.Budget.NextScaleChange = now + kScaleSeconds;
    Log(LogLevel::Info, LogCategory::Renderer,
        "VRAM budget: render scale capped at {:.0f}% (was {:.0f}%): {:.0f} MB {} the {:.0f} MB aimed at, the "
        "render-sized targets taking {:.0f} MB",
        wanted * 100, cap * 100, ToMegabytes(distance), over ? "over" : "under", ToMegabytes(aim),
        ToMegabytes(m_Context.Targets.RenderSizedBytes));
}

// Compares with Effective, not with the lower Aim, and warns once for each unbroken overrun. A
// negative OverSince means not over; dropping back within the budget resets it, so the ten seconds
// start anew.
void MemoryBudget::WarnOverBudget(double now) {
    if (m_Context.Budget.Usage <= m_Context.Budget.Effective) {
        m_Context.Budget.OverSince = -1;
        m_Context.Budget.OverReported = false;
        return;
    }
    if (m_Context.Budget.OverSince < 0) m_Context.Budget.OverSince = now;
    if (m_Context.Budget.OverReported || now - m_Context.Budget.OverSince < kOverBudgetSeconds) return;
    m_Context.Budget.OverReported = true;
    const MemoryStatistics& memory = m_Context.Memory;
    Log(LogLevel::Warn, LogCategory::Renderer,
        "Over the VRAM budget for {:.0f} s: {:.0f} of {:.0f} MB used (textures {:.0f} MB, meshes {:.0f} MB, "
        "acceleration structures {:.0f} MB, render targets {:.0f} MB, other {:.0f} MB)",
        now - m_Context.Budget.OverSince, ToMegabytes(m_Context.Budget.Usage), ToMegabytes(m_Context.Budget.Effective),
        ToMegabytes(memory.Textures), ToMegabytes(memory.Meshes), ToMegabytes(memory.AccelerationStructures),
        ToMegabytes(memory.Targets), ToMegabytes(memory.Other));
}

void MemoryBudget::UpdateStatistics() {
    MemoryStatistics& memory = m_Context.Memory;
    memory.Textures = m_Context.Textures.Bytes;
    memory.AccelerationStructures = m_Context.Meshes.BlasBytes;
    memory.Meshes = m_Context.Meshes.Bytes - m_Context.Meshes.BlasBytes;
    // Meshes.Bytes already includes the acceleration structures, so they are not added again.
    const std::uint64_t known = memory.Textures + m_Context.Meshes.Bytes + memory.Targets + memory.Probes;
    memory.Other = m_Context.Budget.Usage - std::min(m_Context.Budget.Usage, known);
    memory.TexturesFull = memory.Textures;
    memory.StreamedTextures = static_cast<std::uint32_t>(m_Context.Textures.Streamed.size());
    memory.ReducedTextures = memory.TexturesBelowFull = memory.PendingTextures = 0;
    for (const std::uint32_t index : m_Context.Textures.Streamed) {
        const TextureEntry& texture = m_Context.Textures.Entries[index];
        // Adds the levels not loaded: a texture that starts at level 1 adds the size of its level
        // 0.
        memory.TexturesFull += texture.Plan.BytesFrom(0) - texture.Plan.BytesFrom(texture.FirstLevel);
        // Reduced means coarser than wanted now, below full means lacking level 0 even if it isn't
        // wanted. Each comparison adds 0 or 1.
        memory.ReducedTextures += texture.FirstLevel > texture.Plan.Wanted;
        memory.TexturesBelowFull += texture.FirstLevel > 0;
        memory.PendingTextures += texture.Pending;
    }
    memory.Loads = m_Context.Textures.Loads;
    memory.Evictions = m_Context.Textures.Evictions;
    memory.RenderScaleCap = m_Context.Budget.RenderScaleCap;
}

} // namespace Engine
