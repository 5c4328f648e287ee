/*
 * Packs a camera's lens layers into a buffer that the GPU reads and runs a compute pass that draws
 * them over a picture. For the main camera, SetLayers leaves the layers for AddPass, which uploads
 * them at once and puts a pass into the render graph whose callback calls Record. Pictures of
 * other cameras use Upload and Record directly. The uploads of a frame share its buffer and a
 * fixed number of view slots, both counted in the frame context.
 */
#include "Renderer/LensPass.h"

#include "Core/Log.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr std::uint64_t kSmallestBuffer = 65536;

} // namespace

void LensPass::CreatePipeline(PipelineQueue& queue) {
    queue.Add(
        m_Pipeline,
        ComputePipelineDesc{"Lens PSO", {"Post/Lens.hlsl", "CSMain", "cs_5_1", {}}, m_Context.PassRootSignature.Get()});
}

/// Packs one lens for the shader and gives the view of it, or nothing when there is nothing to draw.
D3D12_CPU_DESCRIPTOR_HANDLE LensPass::Upload(FrameContext& frame, const LensLayers& layers, std::uint32_t width,
                                             std::uint32_t height, float exposure) {
    const auto quality = static_cast<std::uint32_t>(std::clamp(m_Context.Settings.Post.LensQuality, 0, 3));
    LensBuildStats stats;
    // The empty handle, whose ptr is 0, tells callers to skip the pass. Apart from an empty lens,
    // this also happens at quality 0, for a picture without area, or once the frame has used its 8
    // view slots.
    if (quality == 0 || frame.LensUploads == LensState::kUploadsPerFrame || width == 0 || height == 0 ||
        !layers.BuildItems(quality, width, height, exposure, m_Lens.Words, &stats))
        return {};
    if (!m_Lens.Views.Get())
        m_Lens.Views.Create(m_Context.Device(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                            kFramesInFlight * LensState::kUploadsPerFrame, false, "Lens Staging Heap");

    // Uploads are stacked in the frame's buffer at steps of 256 bytes: after 1200 bytes the next
    // one starts at 1280. If the end would lie at 70000, the buffer grows to the next power of
    // two, 131072.
    const std::uint64_t offset = RHI::AlignUp(frame.LensUsed, 256), size = m_Lens.Words.size() * sizeof(std::uint32_t);
    if (frame.Lens.Capacity() < offset + size)
        frame.Lens.Reserve(m_Context.Device(), std::max(kSmallestBuffer, std::bit_ceil(offset + size)), "Lens Layers",
                           frame.Retire);
    std::memcpy(frame.Lens.Data() + offset, m_Lens.Words.data(), size);
    frame.LensUsed = offset + size;

    D3D12_SHADER_RESOURCE_VIEW_DESC desc{};
    desc.Format = DXGI_FORMAT_R32_TYPELESS;
    desc.ViewDimension = D3D12_SRV_DIMENSION_BUFFER;
    desc.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    // A raw view counts in 4-byte words, so byte offset 1280 is element 320. The 256-byte steps
    // also keep the start on the 16-byte boundary that raw views need.
    desc.Buffer.FirstElement = offset / 4;
    desc.Buffer.NumElements = static_cast<UINT>(size / 4);
    desc.Buffer.StructureByteStride = 0;
    desc.Buffer.Flags = D3D12_BUFFER_SRV_FLAG_RAW;
    // Each frame index has its own block of 8 views: the third upload of frame 1 takes view 10.
    const D3D12_CPU_DESCRIPTOR_HANDLE view =
        m_Lens.Views.Cpu(frame.Index * LensState::kUploadsPerFrame + frame.LensUploads++);
    m_Context.Device()->CreateShaderResourceView(frame.Lens.Get(), &desc, view);
    ++m_Context.Statistics.LensUploads;
    m_Context.Statistics.LensDrops += stats.Drops;
    m_Context.Statistics.LensSplats += stats.Splats;
    // Compares with the upload before, so one overflow right after another isn't logged again.
    if (stats.DroppedTileEntries > 0 && m_Lens.LastStats.DroppedTileEntries == 0)
        Log(LogLevel::Warn, LogCategory::Renderer, "Lens: {} tile entries over the limit of {}: some drops are cut off",
            stats.DroppedTileEntries, LensBuildStats::kMostTileEntries);
    m_Lens.LastStats = stats;
    return view;
}

void LensPass::Record(FrameContext& frame, D3D12_CPU_DESCRIPTOR_HANDLE lens, D3D12_CPU_DESCRIPTOR_HANDLE source,
                      D3D12_CPU_DESCRIPTOR_HANDLE destination, D3D12_CPU_DESCRIPTOR_HANDLE exposure,
                      std::uint32_t width, std::uint32_t height, D3D12_CPU_DESCRIPTOR_HANDLE normalDepth,
                      D3D12_CPU_DESCRIPTOR_HANDLE previousNormalDepth) {
    m_Context.BindPassRootSignature(true, frame);
    m_Context.Commands.List->SetPipelineState(m_Pipeline.Get());
    const D3D12_CPU_DESCRIPTOR_HANDLE reads[] = {source, lens, exposure, normalDepth, previousNormalDepth};
    m_Context.BindPassDescriptors(true, reads, {&destination, 1});
    // Rounds up to whole groups of 8 by 8 pixels, so that the edge is covered too: 1080 rows take
    // 135 groups, 1081 take 136.
    m_Context.Commands.List->Dispatch((width + 7) / 8, (height + 7) / 8, 1);
}

/// Draws the main camera's lens over the picture so far. False when it is clean.
bool LensPass::AddPass(FrameContext& frame, Target source) {
    // Taking the pointer out means that the layers serve one call at most, even when one of the
    // checks below gives up.
    const LensLayers* const layers = std::exchange(m_Lens.Layers, nullptr);
    if (!layers) return false;
    const TargetRecord& from = m_Context.GetTarget(source);
    const std::uint32_t width = m_Context.Targets.Output.Width, height = m_Context.Targets.Output.Height;
    if (from.Width != width || from.Height != height) return false;
    const D3D12_CPU_DESCRIPTOR_HANDLE lens =
        Upload(frame, *layers, width, height, 1 / std::max(0.0001f, m_Context.History.Exposure[0]));
    if (!lens.ptr) return false;

    const Target exposure = m_Context.History.HasExposure ? Target::Exposure : Target::None;
    const Target normalDepth = m_Context.CurrentNormalDepth();
    // After a history reset the last frame's normals and depth don't belong to this picture, so
    // the current ones stand in for them.
    const Target previous = m_Context.View.HistoryReset ? normalDepth : m_Context.PreviousNormalDepth();
    m_Context.Graph
        .AddPass(
            "Lens",
            [=, this, &frame](ID3D12GraphicsCommandList4*) {
                const D3D12_CPU_DESCRIPTOR_HANDLE exposureView =
                    exposure == Target::None ? D3D12_CPU_DESCRIPTOR_HANDLE{} : m_Context.GetTarget(exposure).Srv;
                Record(frame, lens, m_Context.GetTarget(source).Srv, m_Context.GetTarget(Target::Lens).Uav,
                       exposureView, width, height, m_Context.GetTarget(normalDepth).Srv,
                       m_Context.GetTarget(previous).Srv);
            },
            RenderGraph::Timed)
        .Use(m_Context.GraphOf(source), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(exposure), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(normalDepth), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(previous), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(Target::Lens), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::Write);
    // True means that the picture goes on in Target::Lens; after false the caller still has it in
    // source.
    return true;
}

} // namespace Engine
