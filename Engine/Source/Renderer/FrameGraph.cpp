/*
 * Makes the render targets and runs each frame's graph over them. FollowOutput must come before
 * CreateTargets, which takes its sizes from the scale and format stored there. In a frame
 * DeclareTargets registers the targets, passes are then added elsewhere, and Execute compiles the
 * graph, places the transient textures in shared heaps and records the passes. Persistent targets
 * own a texture from CreateTargets on, while transient ones get theirs after a compile. The target
 * records in the context tie the steps together, as they hold size, state, descriptors and graph
 * handle.
 */
#include "Renderer/FrameGraph.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/DynamicResolution.h"

#include <fstream>
#include <stdexcept>

namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kRayScene = D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE;

double ToMegabytes(std::uint64_t bytes) {
    return static_cast<double>(bytes) / 1048576.0;
}

// Closes the file before testing it, because buffered text may not reach the disk until then and a
// full disk would otherwise go unnoticed.
void WriteText(const std::filesystem::path& path, const std::string& text) {
    std::ofstream file(path, std::ios::binary);
    file << text;
    file.close();
    if (!file) throw std::runtime_error(fmt::format("can't write {}", ToUtf8(path)));
}

// Lists the sizes that don't depend on the render size, so a newly added TargetSize counts as
// following it unless it is named here.
bool FollowsRenderSize(TargetSize size) {
    return size != TargetSize::Output && size != TargetSize::Fixed && size != TargetSize::UiOverlay;
}

// A failed query gives false, and options is then never read. From tier 2 on, one heap may hold
// buffers, render targets and other textures together.
bool SupportsMixedHeaps(ID3D12Device* device) {
    D3D12_FEATURE_DATA_D3D12_OPTIONS options;
    return SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS, &options, sizeof options)) &&
           options.ResourceHeapTier >= D3D12_RESOURCE_HEAP_TIER_2;
}

} // namespace

FrameGraph::FrameGraph(RenderContext& context) : m_Context(context) {
    m_Heaps.SetDevice(m_Context.Device(), SupportsMixedHeaps(m_Context.Device()));
}

// Compares exactly with the values that FollowOutput stored, so each setting that changes how
// targets are made has to be both stored there and compared here.
bool FrameGraph::FitsOutput() const {
    return m_Context.RenderScale() == m_AllocatedScale &&
           m_Context.Settings.Post.DepthOfField == m_AllocatedDepthOfField &&
           (m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat) == m_AllocatedHdr;
}

// Reads m_AllocatedHdr, m_SsaoSize and m_SsrSize, so FollowOutput and the start of CreateTargets
// must have run. A target that the current settings don't need still gets 1x1, since a texture
// can't have a size of zero.
RenderSize FrameGraph::SizeOf(const TargetInfo& info) const {
    const RenderSize output = m_Context.Targets.Output, render = m_Context.Targets.Allocated;
    switch (info.Size) {
    case TargetSize::Render:
        return render;
    case TargetSize::Output:
        // Value counts halvings: an output of 1920x1080 with Value 1 gives 960x540. The lower
        // bound of 1 catches shifts that would end at zero.
        return {std::max(1u, output.Width >> info.Value), std::max(1u, output.Height >> info.Value)};
    case TargetSize::Fixed:
        return {info.Value, info.Height};
    case TargetSize::RenderTiles:
        // One texel for each 16x16 tile, rounded up so that a partly filled tile at the edge is
        // kept: 1080 rows give 1095 / 16 = 68.
        return {(render.Width + 15) / 16, (render.Height + 15) / 16};
    case TargetSize::UiOverlay:
        return m_AllocatedHdr ? output : RenderSize{1, 1};
    case TargetSize::Ssao:
        return m_SsaoSize;
    case TargetSize::Ssr:
        return m_SsrSize;
    case TargetSize::SsrResult:
        return m_Context.Settings.Ssr.Enabled ? render : RenderSize{1, 1};
    }
    return {1, 1};
}

void FrameGraph::FollowOutput() {
    m_AllocatedScale = m_Context.RenderScale();
    m_AllocatedDepthOfField = m_Context.Settings.Post.DepthOfField;
    m_AllocatedHdr = m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    const RenderSize output = m_Context.Targets.Output;
    const std::int32_t percent = RendererDetail::RenderScalePercent(m_AllocatedScale);
    m_Context.Targets.Allocated = {RendererDetail::ScaledTargetSize(output.Width, percent, output.Width),
                                   RendererDetail::ScaledTargetSize(output.Height, percent, output.Height)};
    // Drawing starts at the full allocated size. The two are kept apart because a frame may use
    // just a part of its textures, which FillFrameConstants expresses as AllocatedScale.
    m_Context.Targets.Render = m_Context.Targets.Allocated;
}

void FrameGraph::CreateTargets(RenderSize ssao, RenderSize ssr) {
    m_SsaoSize = ssao;
    m_SsrSize = ssr;
    RHI::RetireList released; // The GPU is idle: freed on return.
    // Comes before the records are rebuilt below. The heaps hand their memory to the local list,
    // which lets go of it at the end of this function, hence the need for an idle GPU.
    m_Heaps.ReleaseAll(released);
    m_Context.Targets.SizeOfAll = 0;
    std::uint32_t renderTargets = 0;
    for (std::uint32_t i = 0; i < kTargetCount; ++i) {
        const auto target = static_cast<Target>(i);
        const TargetInfo& info = GetTargetInfo(target);
        TargetRecord& record = m_Context.GetTarget(target);
        // Clearing the record drops the old texture and sets the handles to null. RefreshViews
        // relies on that null to tell which views a target has.
        record = {};
        // Each target has two fixed staging slots, even for the shader view and odd for the
        // unordered one: target 3 uses 6 and 7. Render target views are packed without gaps
        // instead, so their slot depends on the targets before it.
        record.Srv = m_Context.Heaps.Staging.Cpu(2 * i);
        if (info.RenderTarget) record.Rtv = m_Context.Heaps.Rtv.Cpu(renderTargets++);
        if (info.Flags() & D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS)
            record.Uav = m_Context.Heaps.Staging.Cpu(2 * i + 1);
        CreateTarget(target);
    }
    // Needs a Resource at this point, which CreateTarget sets for persistent targets alone.
    for (std::uint32_t i = 0; i < 2; ++i)
        m_Context.Bindless.SetTexture(m_Context.Targets.NormalDepthSlots + i,
                                      m_Context.GetTarget(Target::NormalDepth0 + i).Resource);
    m_Context.Targets.Depth.Create(m_Context.Device(), m_Context.Targets.Allocated.Width,
                                   m_Context.Targets.Allocated.Height, "Depth Buffer", m_Context.Targets.DepthDsv,
                                   m_Context.Targets.DepthSrv);
    m_Context.Targets.SizeOfAll += m_Context.Targets.Depth.Size;

    // The new textures hold nothing from earlier frames, so whatever would read them as history
    // has to start over.
    m_Context.History.HasTaa = m_Context.History.HasDepth = m_Context.History.HasExposure = false;
    m_Context.History.HasDenoise = m_Context.History.HasSsr = false;
    m_ReportPending = true;
}

// Expects the descriptor handles to be in the record already, as RefreshViews writes through them.
void FrameGraph::CreateTarget(Target target) {
    const TargetInfo& info = GetTargetInfo(target);
    TargetRecord& record = m_Context.GetTarget(target);
    const RenderSize size = SizeOf(info);
    record.Width = size.Width;
    record.Height = size.Height;
    // The allocation size includes the padding and alignment that the device asks for. It is
    // summed for transient targets too, so SizeOfAll tells what the targets would take without
    // sharing memory.
    record.Size = m_Heaps.AllocationInfo({size.Width, size.Height, info.Format, info.Flags()}).SizeInBytes;
    m_Context.Targets.SizeOfAll += record.Size;
    if (!info.Persistent) return;

    record.Owned =
        RHI::CreateTexture(m_Context.Device(), RHI::DescribeTexture(size.Width, size.Height, info.Format, info.Flags()),
                           kShaderRead, info.Name);
    // Must match the state that the texture was just created in, because the graph starts its
    // barriers from here.
    record.State = kShaderRead;
    record.Resource = record.Owned.Get();
    RefreshViews(target);
}

// Writes over the same descriptors, so handles held elsewhere stay valid when the texture behind
// them changes. A null description makes a view of the whole resource in its own format.
void FrameGraph::RefreshViews(Target target) {
    const TargetRecord& record = m_Context.GetTarget(target);
    m_Context.Device()->CreateShaderResourceView(record.Resource, nullptr, record.Srv);
    if (record.Rtv.ptr) m_Context.Device()->CreateRenderTargetView(record.Resource, nullptr, record.Rtv);
    if (record.Uav.ptr) m_Context.Device()->CreateUnorderedAccessView(record.Resource, nullptr, nullptr, record.Uav);
}

// ---- A frame -----------------------------------------------------------------------------------------------------

void FrameGraph::DeclareTargets() {
    // The handles below belong to the graph as it stands after this reset, so they are taken anew
    // each frame before passes name them.
    m_Context.Graph.Reset();
    for (std::uint32_t i = 0; i < kTargetCount; ++i) {
        const TargetInfo& info = GetTargetInfo(static_cast<Target>(i));
        TargetRecord& target = m_Context.Targets.Records[i];
        // A persistent target passes a pointer to its state, which lets that state carry over to
        // the next frame. A transient one is just a description here and gets its memory in
        // Execute.
        target.Graph = info.Persistent
                           ? m_Context.Graph.ImportResource(info.Name, target.Resource, &target.State, target.Size)
                           : m_Context.Graph.CreateTransientTexture(
                                 info.Name, {target.Width, target.Height, info.Format, info.Flags()});
    }
    // Both states are PRESENT: the swap chain hands the buffer over in that state and needs it
    // back the same way.
    m_Context.Shared.BackBuffer = m_Context.Graph.ImportWithStates(
        "Back buffer", m_Context.SwapChain->GetBackBuffer(m_Context.SwapChain->GetCurrentIndex()),
        D3D12_RESOURCE_STATE_PRESENT, D3D12_RESOURCE_STATE_PRESENT);
    m_Context.Shared.Depth = m_Context.Graph.ImportResource(
        "Depth", m_Context.Targets.Depth.Texture.Get(), &m_Context.Targets.Depth.State, m_Context.Targets.Depth.Size);
    m_Context.Shared.Tlas = m_Context.RayTracing
                                ? m_Context.Graph.ImportWithStates("TLAS", nullptr, kRayScene, kRayScene)
                                : RenderGraph::kNone;
}

void FrameGraph::Execute(FrameContext& frame) {
    {
        TraceScope scope("Render graph compile");
        const bool sound = m_Context.Graph.Compile(
            [this](const RenderGraph::TextureDesc& desc) { return m_Heaps.AllocationInfo(desc); },
            m_Heaps.HasMixedHeaps(), true);
        // Messages are logged once in the lifetime of this object, or a lasting mistake would fill
        // the log each frame. The frame goes on either way.
        if (!sound && !m_ErrorsReported) {
            for (const std::string& message : m_Context.Graph.GetMessages())
                Log(LogLevel::Error, LogCategory::Renderer, "Render graph: {}", message);
            m_ErrorsReported = true;
        }

        m_Heaps.Allocate(m_Context.Graph, frame.Retire);
        for (std::uint32_t i = 0; i < kTargetCount; ++i) {
            TargetRecord& target = m_Context.Targets.Records[i];
            // Persistent targets have had their views since CreateTarget.
            if (GetTargetInfo(static_cast<Target>(i)).Persistent || target.Graph == RenderGraph::kNone) continue;
            ID3D12Resource* placed = m_Context.Graph.GetResources()[target.Graph].Native;
            // Without a placed texture there is nothing to view, and with the same one as before
            // the descriptors still fit.
            if (!placed || placed == target.Resource) continue;
            target.Resource = placed;
            RefreshViews(static_cast<Target>(i));
        }
        m_Context.Graph.PlanBarriers(true);
    }
    MeasureMemory();
    if (!m_DumpPath.empty()) Dump();
    m_Context.Graph.Execute(m_Context.Commands.List, [this](const char* name) { m_Context.WriteTimestamp(name); });
}

void FrameGraph::MeasureMemory() {
    std::uint64_t imported = 0, transient = 0;
    for (const RenderGraph::Resource& resource : m_Context.Graph.GetResources()) {
        // Transient resources count if some pass uses them, each rounded up to 64 KB, so 100 KB
        // counts as 128 KB. The sum serves the log, where its distance from the heap size shows
        // what sharing saves.
        if (!resource.Transient)
            imported += resource.Size;
        else if (resource.FirstPass >= 0)
            transient += RHI::AlignUp(resource.Size, 64 * 1024);
    }
    const std::uint64_t heaps = m_Heaps.TotalSize();
    // Probes are counted by themselves.
    const std::uint32_t probes = m_Context.Shared.ReflectionProbes;
    // The probes are among the imported resources when they exist, so their size is taken out
    // again.
    m_Context.Memory.Targets =
        imported + heaps - (probes == RenderGraph::kNone ? 0 : m_Context.Graph.GetResources()[probes].Size);
    // The heaps count as a whole, whichever sizes the targets in them have. Persistent targets are
    // added one by one below if they follow the render size.
    m_Context.Targets.RenderSizedBytes = heaps + m_Context.Targets.Depth.Size;
    for (std::uint32_t i = 0; i < kTargetCount; ++i) {
        const TargetInfo& info = GetTargetInfo(static_cast<Target>(i));
        if (info.Persistent && FollowsRenderSize(info.Size))
            m_Context.Targets.RenderSizedBytes += m_Context.Targets.Records[i].Size;
    }
    // CreateTargets sets the flag, so the report appears once for each new set of targets, after
    // the first compile has sized the heaps.
    if (!std::exchange(m_ReportPending, false)) return;
    Log(LogLevel::Info, LogCategory::Renderer,
        "Render targets at {}x{} (render {}x{}): {:.0f} MB (persistent {:.0f} MB + transient heaps {:.0f} MB; the "
        "transient targets alone would take {:.0f} MB; every target as its own resource, as before the render graph: "
        "{:.0f} MB)",
        m_Context.Targets.Output.Width, m_Context.Targets.Output.Height, m_Context.Targets.Render.Width,
        m_Context.Targets.Render.Height, ToMegabytes(imported + heaps), ToMegabytes(imported), ToMegabytes(heaps),
        ToMegabytes(transient), ToMegabytes(m_Context.Targets.SizeOfAll));
}

void FrameGraph::Dump() {
    // The request is cleared before the work starts, so a dump that fails isn't tried again every
    // frame.
    const std::filesystem::path path = std::exchange(m_DumpPath, {});
    try {
        // A bare file name has no parent, and there is no folder to create for it.
        if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
        WriteText(path, m_Context.Graph.DumpText());
        std::filesystem::path drawing = path;
        drawing.replace_extension(".dot");
        WriteText(drawing, m_Context.Graph.DumpGraphviz());
        Log(LogLevel::Info, LogCategory::Renderer, "Render graph of frame {} written to {} and {}",
            m_Context.FrameNumber, ToUtf8(path), ToUtf8(drawing));
    } catch (const std::exception& error) {
        // A failed dump ends here as a log line, and Execute goes on to record the frame.
        Log(LogLevel::Error, LogCategory::Renderer, "Render graph dump failed ({}): {}", ToUtf8(path), error.what());
    }
}

} // namespace Engine
