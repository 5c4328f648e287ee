/*
 * Computes screen-space reflections from the depth buffer and the last frame's lit picture.
 * Prepare decides each frame whether the effect runs and fills the shader constants; AddPasses
 * then adds a depth pyramid, the tracing, a filter over time and the pass that applies the result.
 * AddColorPass keeps the lit scene for the next frame. Textures are sized for the allocated
 * targets, while a frame may use just a part of them, so CreatePyramid has to follow every change
 * of the targets. History alternates between two textures by the parity of the frame number.
 */
#include "Renderer/Ssr.h"

#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Engine {

using namespace RendererDetail;

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kComputeRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kComputeWrite = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr std::uint32_t kReflectionDebugView = 7;

/// Bits of FrameConstants::SsrFlags; Ssr.hlsli has them as well.
enum SsrFlag : std::uint32_t { kHasHistory = 1, kGathers = 2, kJitters = 4, kDebug = 8 };

// Thread groups of 8 pixels, rounded up: 960 pixels take 120 groups, 961 take 121.
std::uint32_t Groups(std::uint32_t size) {
    return (size + 7) / 8;
}

// std::clamp would let NaN through into the shader constants, so values that aren't finite are
// replaced.
float ClampFinite(float value, float least, float most, float otherwise) {
    return std::isfinite(value) ? std::clamp(value, least, most) : otherwise;
}

} // namespace

// The first pyramid level is half the picture, rounded up, whether or not tracing runs at half
// resolution. Zero sizes count as 1.
SsrLayout RendererDetail::ScaledTargetSize(std::uint32_t width, std::uint32_t height, bool half) {
    const std::uint32_t w = std::max(width, 1u), h = std::max(height, 1u), longer = std::max(w, h);
    SsrLayout layout;
    layout.Width = half ? (w + 1) / 2 : w;
    layout.Height = half ? (h + 1) / 2 : h;
    // Up to a longer side of 3 one level is enough, and the subtraction below would give 0 or wrap
    // around.
    layout.Levels =
        longer <= 3 ? 1
                    : std::min(static_cast<std::uint32_t>(std::bit_width(longer)) - 2, ScreenReflections::kMostLevels);
    // Pads the pyramid so that each level is exactly half the one before. A picture of 100 x 60
    // with five levels has a step of 16: its half, 50 x 30, becomes 64 x 32, and the last level is
    // 4 x 2.
    const std::uint32_t step = 1u << (layout.Levels - 1);
    layout.PyramidWidth = ((w + 1) / 2 + step - 1) / step * step;
    layout.PyramidHeight = ((h + 1) / 2 + step - 1) / step * step;
    return layout;
}

ScreenReflectionPass::ScreenReflectionPass(RenderContext& context) : m_Context(context) {
    // View 0 reads the whole pyramid; view k writes its level k, counted from 1.
    m_Ssr.Views.Create(m_Context.Device(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1 + ScreenReflections::kMostLevels,
                       false, "SSR Pyramid Views");
    m_Ssr.HistorySlots = m_Context.Bindless.AllocateRange(2);
    // Each frame in flight has three slots of its own, so that recording one doesn't overwrite
    // descriptors the GPU still reads for another.
    m_Ssr.ApplySlots = m_Context.Bindless.AllocateRange(3 * kFramesInFlight);
}

void ScreenReflectionPass::CreatePipelines(PipelineQueue& queue) {
    const std::vector<RHI::ShaderDefine> defines{{"RAYTRACING", "0"}};
    const auto add = [&](ComPtr<ID3D12PipelineState>& pipeline, const char* name, const char* file,
                         ID3D12RootSignature* signature) {
        queue.Add(pipeline, ComputePipelineDesc{name, {file, "CSMain", "cs_5_1", defines}, signature});
    };
    // These four share the compact pass root signature; the last one takes the main one, as
    // RecordApply binds the main resources.
    add(m_Ssr.Pyramid, "SSR Pyramid PSO", "Ssr/SsrPyramid.hlsl", m_Context.PassRootSignature.Get());
    add(m_Ssr.Trace, "SSR Trace PSO", "Ssr/SsrTrace.hlsl", m_Context.PassRootSignature.Get());
    add(m_Ssr.Filter, "SSR Filter PSO", "Ssr/SsrResolve.hlsl", m_Context.PassRootSignature.Get());
    add(m_Ssr.Color, "SSR Color PSO", "Ssr/SsrColor.hlsl", m_Context.PassRootSignature.Get());
    add(m_Ssr.Apply, "SSR Apply PSO", "SsrApply.hlsl", m_Context.RootSignature.Get());
}

// Measured by the allocated targets, not by the part rendered in this frame. Callers take a width
// of 0 to mean that the effect is off.
SsrLayout ScreenReflectionPass::TargetLayout() const {
    if (!m_Context.Settings.Ssr.Enabled) return {};
    return ScaledTargetSize(m_Context.Targets.Allocated.Width, m_Context.Targets.Allocated.Height,
                            !m_Context.Settings.Ssr.FullResolution);
}

/// Follows the render targets, which were just made.
void ScreenReflectionPass::CreatePyramid() {
    ScreenReflections& ssr = m_Ssr;
    ssr.PyramidTexture.Reset();
    ssr.PyramidSize = 0;
    // The history slots are pointed at the new targets even if the effect is off and the function
    // returns below.
    for (std::uint32_t i = 0; i < 2; ++i) {
        m_Context.Bindless.SetTexture(ssr.HistorySlots + i, m_Context.GetTarget(Target::SsrHistory0 + i).Resource);
    }
    const SsrLayout layout = TargetLayout();
    if (layout.Width == 0) return;

    // The state the texture is created in. The render graph gets a pointer to this field, so it
    // has to match the real state.
    ssr.PyramidState = kComputeRead;
    ssr.PyramidTexture =
        RHI::CreateTexture(m_Context.Device(),
                           RHI::DescribeTexture(layout.PyramidWidth, layout.PyramidHeight, DXGI_FORMAT_R32_FLOAT,
                                                D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS, layout.Levels),
                           ssr.PyramidState, "SSR Depth Pyramid");
    ssr.PyramidSize = RHI::AllocationSize(m_Context.Device(), ssr.PyramidTexture.Get());
    m_Context.Targets.SizeOfAll += ssr.PyramidSize;

    m_Context.Device()->CreateShaderResourceView(ssr.PyramidTexture.Get(), nullptr, ssr.Views.Cpu(0));
    // Every view gets a valid target: slots beyond the last level point at the last one. With five
    // levels, slots 5, 6 and up all write mip 4.
    for (std::uint32_t slot = 1; slot <= ScreenReflections::kMostLevels; ++slot) {
        D3D12_UNORDERED_ACCESS_VIEW_DESC uav{};
        uav.Format = DXGI_FORMAT_R32_FLOAT;
        uav.ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D;
        uav.Texture2D = {std::min(slot, layout.Levels) - 1, 0};
        m_Context.Device()->CreateUnorderedAccessView(ssr.PyramidTexture.Get(), nullptr, &uav, ssr.Views.Cpu(slot));
    }
}

void ScreenReflectionPass::Prepare(FrameConstants& constants) {
    ScreenReflections& ssr = m_Ssr;
    const SsrSettings& settings = m_Context.Settings.Ssr;
    // The effect counts as off until all conditions below have been met.
    constants.SsrMode = 0;
    ssr.Active = false;
    const SsrLayout allocated = TargetLayout();
    const bool raysInstead = m_Context.RayTracing && m_Context.Settings.RayTracing.Reflections;
    // Ray-traced reflections take its place if they are on. A width that differs from the target's
    // means that the settings changed but the targets haven't been made anew to match.
    if (raysInstead || allocated.Width == 0 || allocated.Width != m_Context.GetTarget(Target::SsrRaw).Width ||
        !ssr.PyramidTexture) {
        // A frame without reflections breaks the chain: what the history textures hold is too old
        // to be gathered when the effect returns.
        m_Context.History.HasSsr = false;
        return;
    }

    // From here the rendered size counts, which may be smaller than the allocated one. The shader
    // gets both.
    ssr.Layout =
        ScaledTargetSize(m_Context.Targets.Render.Width, m_Context.Targets.Render.Height, !settings.FullResolution);
    const RenderSize size{ssr.Layout.Width, ssr.Layout.Height};
    const bool hasHistory = m_Context.History.HasSsr && !m_Context.View.HistoryReset;
    // Without history the previous size is set to the present one, so that the shader's constants
    // stay consistent.
    const RenderSize before = hasHistory ? ssr.PreviousSize : size;
    // Debug views get steady rays, so their picture doesn't flicker. Gathering is tied to the same
    // switch, since it is what smooths the jitter.
    const bool jitters = settings.TemporalFilter && m_Context.Settings.DebugView == 0;
    const auto toFloats = [](RenderSize s) {
        return float2{static_cast<float>(s.Width), static_cast<float>(s.Height)};
    };

    constants.SsrMode = settings.FullResolution ? 2 : 1;
    constants.SsrSteps = std::clamp(settings.Steps, 8u, 128u);
    constants.SsrPyramidLevels = ssr.Layout.Levels;
    constants.SsrFlags = FlagIf(hasHistory, kHasHistory) | FlagIf(hasHistory && jitters, kGathers) |
                         FlagIf(jitters, kJitters) |
                         FlagIf(m_Context.Settings.DebugView == kReflectionDebugView, kDebug);
    constants.SsrSize = toFloats(size);
    // ScaledTargetSize never returns 0, so the division holds.
    constants.InverseSsrSize = {1 / constants.SsrSize.x, 1 / constants.SsrSize.y};
    constants.SsrAllocatedSize = toFloats({allocated.Width, allocated.Height});
    constants.SsrHistorySize = toFloats(before);
    constants.SsrMaxRoughness = ClampFinite(settings.MaxRoughness, 0, 1, 0.6f);
    constants.SsrThickness = ClampFinite(settings.Thickness, 0.005f, 0.5f, 0.03f);
    // Far is kept at twice the near distance at least, so the range between them can't collapse.
    constants.SsrValues = {m_Context.View.Near, std::max(2 * m_Context.View.Near, m_Context.View.Far)};
    // Must come after the old value was read into the constants above.
    ssr.PreviousSize = size;
    ssr.Active = true;
}

/// Traces mirrored rays, gathers them over frames and writes what each surface of the picture mirrors.
void ScreenReflectionPass::AddPasses(FrameContext& frame) {
    ScreenReflections& ssr = m_Ssr;
    // Alternates between 0 and 1: in an even frame history 0 is written and history 1, from the
    // frame before, is read; in an odd one it is the other way round. Normals and depth alternate
    // likewise.
    const std::uint32_t now = m_Context.FrameNumber & 1;
    const Target normalDepth = m_Context.CurrentNormalDepth(), previousNormalDepth = Target::NormalDepth0 + (now ^ 1);
    const Target history = Target::SsrHistory0 + now, previousHistory = Target::SsrHistory0 + (now ^ 1);
    const std::uint32_t columns = Groups(ssr.Layout.Width), rows = Groups(ssr.Layout.Height);
    // The pyramid isn't one of the shared targets, so it is imported. The graph needs its state to
    // place barriers between the pass that writes it and the one that reads it.
    const std::uint32_t pyramid = m_Context.Graph.ImportResource("SSR depth pyramid", ssr.PyramidTexture.Get(),
                                                                 &ssr.PyramidState, ssr.PyramidSize);

    m_Context.Graph.BeginGroup("SSR", true);
    m_Context.Graph
        .AddPass(
            "SSR pyramid", [this, &frame](ID3D12GraphicsCommandList4* list) { RecordPyramid(list, frame); },
            RenderGraph::Timed)
        .Use(m_Context.Shared.Depth, kComputeRead, RenderGraph::Read)
        .Use(pyramid, kComputeWrite, RenderGraph::Write);

    // The callback runs when the graph does, not here. It holds the frame by reference, which
    // therefore has to outlive it; the group counts are copied.
    RenderGraph::PassHandle trace = m_Context.Graph.AddPass(
        "SSR trace",
        [=, this, &frame](ID3D12GraphicsCommandList4* list) {
            m_Context.BindPassRootSignature(true, frame);
            list->SetPipelineState(m_Ssr.Trace.Get());
            // In the order in which the shader expects its textures. Each one is also declared to
            // the graph below, so that it is in a readable state by then; a change to one list
            // needs the same in the other.
            const D3D12_CPU_DESCRIPTOR_HANDLE reads[] = {m_Context.Targets.DepthSrv,
                                                         m_Ssr.Views.Cpu(0),
                                                         m_Context.GetTarget(normalDepth).Srv,
                                                         m_Context.GetTarget(Target::Reflection).Srv,
                                                         m_Context.GetTarget(Target::Motion).Srv,
                                                         m_Context.GetTarget(Target::SsrColor).Srv};
            m_Context.BindPassDescriptors(true, reads, {&m_Context.GetTarget(Target::SsrRaw).Uav, 1});
            list->Dispatch(columns, rows, 1);
        },
        RenderGraph::Timed);
    trace.Use(m_Context.Shared.Depth, kComputeRead, RenderGraph::Read).Use(pyramid, kComputeRead, RenderGraph::Read);
    for (const Target target : {normalDepth, Target::Reflection, Target::Motion, Target::SsrColor})
        trace.Use(m_Context.GraphOf(target), kShaderRead, RenderGraph::Read);
    trace.Use(m_Context.GraphOf(Target::SsrRaw), kComputeWrite, RenderGraph::Write);

    // Blends the raw result of this frame with the previous history and writes the present one.
    // The older normals and depth come along to compare surfaces between the two frames.
    PostPass filter{
        "SSR filter",
        ssr.Filter.Get(),
        {Target::SsrRaw, normalDepth, previousNormalDepth, Target::Reflection, Target::Motion, previousHistory},
        {history}};
    // The filter runs at tracing resolution, over the rendered part only.
    filter.Columns = columns;
    filter.Rows = rows;
    m_Context.AddPostPass(frame, filter);

    // Reads the history that the filter has just written, so it has to come after it.
    m_Context.Graph
        .AddPass(
            "SSR apply", [this, &frame](ID3D12GraphicsCommandList4* list) { RecordApply(list, frame); },
            RenderGraph::Timed)
        .Use(m_Context.GraphOf(Target::Reflection), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(normalDepth), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(history), kShaderRead, RenderGraph::Read)
        .Use(m_Context.Shared.ReflectionProbes, kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(Target::SsrResult), kComputeWrite, RenderGraph::Write);
    m_Context.Graph.EndGroup();
}

// Builds the levels one after the other, each from the one before; the first comes from the depth
// buffer.
void ScreenReflectionPass::RecordPyramid(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    const ScreenReflections& ssr = m_Ssr;
    m_Context.BindPassRootSignature(true, frame);
    list->SetPipelineState(ssr.Pyramid.Get());
    std::uint32_t width = m_Context.Targets.Render.Width, height = m_Context.Targets.Render.Height;
    for (std::uint32_t level = 1; level <= ssr.Layout.Levels; ++level) {
        // Level 1 has no finer level, hence the empty handle. From level 2 on the finer one is
        // bound through its writable view, so the whole texture can stay in one state instead of
        // changing level by level.
        const D3D12_CPU_DESCRIPTOR_HANDLE writes[] = {
            level > 1 ? ssr.Views.Cpu(level - 1) : D3D12_CPU_DESCRIPTOR_HANDLE{}, ssr.Views.Cpu(level)};
        m_Context.BindPassDescriptors(true, {&m_Context.Targets.DepthSrv, 1}, writes);
        const std::uint32_t constants[] = {level, 0, 0, 0};
        list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
        // Halves and rounds up, so that an odd edge isn't lost: 1080 gives 540, 270, 135 and then
        // 68.
        width = (width + 1) / 2;
        height = (height + 1) / 2;
        list->Dispatch(Groups(width), Groups(height), 1);
        // The next level reads what this one wrote, and without the wait the dispatches could
        // overlap.
        RHI::WaitForWrites(list, ssr.PyramidTexture.Get());
    }
}

void ScreenReflectionPass::RecordApply(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    const ScreenReflections& ssr = m_Ssr;
    // Three descriptors in a row for each frame in flight: frame 1 starts at ApplySlots + 3.
    const std::uint32_t table = ssr.ApplySlots + frame.Index * 3, now = m_Context.FrameNumber & 1;
    m_Context.Bindless.SetTexture(table, m_Context.GetTarget(Target::Reflection).Resource);
    m_Context.Device()->CreateUnorderedAccessView(m_Context.GetTarget(Target::SsrResult).Resource, nullptr, nullptr,
                                                  m_Context.Bindless.Cpu(table + 1));
    // The third place of the table isn't used by this pass, but a null view keeps the descriptor
    // valid.
    m_Context.Device()->CopyDescriptorsSimple(1, m_Context.Bindless.Cpu(table + 2), m_Context.Heaps.NullUav,
                                              D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
    m_Context.BindMainCompute(list, frame, table);
    list->SetPipelineState(ssr.Apply.Get());
    // The shader finds these two textures by their bindless index; the history is the one this
    // frame's filter wrote.
    const std::uint32_t constants[] = {m_Context.NormalDepthSlot(), ssr.HistorySlots + now, 0, 0};
    list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
    // Runs over the full rendered picture even if tracing was done at half size: 1920 x 1080 takes
    // 240 x 135 groups.
    list->Dispatch(Groups(m_Context.Targets.Render.Width), Groups(m_Context.Targets.Render.Height), 1);
}

/// The lit scene is what the next frame's reflections are made of.
void ScreenReflectionPass::AddColorPass(FrameContext& frame) {
    // Has to be added once the scene's color is complete. The copy has the tracing resolution, and
    // the trace pass reads it in the next frame.
    PostPass pass{"SSR color", m_Ssr.Color.Get(), {Target::SceneColor}, {Target::SsrColor}};
    pass.Columns = Groups(m_Ssr.Layout.Width);
    pass.Rows = Groups(m_Ssr.Layout.Height);
    m_Context.AddPostPass(frame, pass);
}

} // namespace Engine
