/*
 * Sends photons through the glass items of the scene and adds the light they gather to the
 * irradiance target. One raw buffer links the passes: 12 bytes for each allocated pixel, then 128
 * bytes of counters. The photon pass and the resolve pass both work on it, then the counters are
 * copied to the frame's readback buffer. ReadHits turns that copy into a figure once the frame
 * comes round again. FollowTargets makes the buffer, so it has to run before AddPasses, and again
 * whenever the allocated size changes.
 */
#include "Renderer/CausticPass.h"

#include "RHI/Resources.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Engine {

using namespace RendererDetail;

namespace {

constexpr std::uint32_t kPhotons = 16384; ///< A frame, shared by all glass items.
constexpr std::size_t kMaxGlassItems = 8;
constexpr std::uint32_t kCounterBytes = 128;

/// The root constants of a dispatch; CausticPhotons.hlsl declares the same record.
struct PhotonConstants {
    // Nine values of four bytes each, so there is no padding and the record can be copied as it
    // is. Order and types have to stay the same as in the shader.
    DirectX::XMFLOAT3 Center;
    float Radius;
    std::uint32_t Item, Count, Seed;
    float PixelScale;
    std::uint32_t CounterOffset;
};

// The length of the extent, which reaches the corners of the box and not just its sides: 1, 2, 2
// gives 3.
float RadiusOf(const Bounds& box) {
    return std::sqrt(box.Extent.x * box.Extent.x + box.Extent.y * box.Extent.y + box.Extent.z * box.Extent.z);
}

} // namespace

void CausticPass::CreatePipelines(PipelineQueue& queue) {
    const std::vector<RHI::ShaderDefine> defines{{"RAYTRACING", "1"}};
    queue.Add(m_PhotonsPipeline, ComputePipelineDesc{"Caustic Photons PSO",
                                                     {"Caustics/CausticPhotons.hlsl", "CSMain", "cs_6_5", defines},
                                                     m_Context.RootSignature.Get()});
    queue.Add(m_ResolvePipeline, ComputePipelineDesc{"Caustic Resolve PSO",
                                                     {"Caustics/CausticResolve.hlsl", "CSMain", "cs_6_5", defines},
                                                     m_Context.RootSignature.Get()});
}

void CausticPass::FollowTargets() {
    // Widened to 64 bits before multiplying. The size follows the allocated targets, not the size
    // rendered now, so a change of render size within them needs no new buffer.
    const std::uint64_t bytes =
        std::uint64_t{m_Context.Targets.Allocated.Width} * m_Context.Targets.Allocated.Height * 12 + 128;
    m_Buffer = RHI::CreateBuffer(m_Context.Device(), bytes, D3D12_HEAP_TYPE_DEFAULT,
                                 D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS, D3D12_RESOURCE_STATE_UNORDERED_ACCESS,
                                 "Caustic Buffer");
    // The graph gets a pointer to this field, so it has to be set back to the state in which the
    // new buffer was created.
    m_BufferState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
}

/// Without glass in the scene there are no passes.
void CausticPass::AddPasses(const SceneView& view, FrameContext& frame) {
    // Behind the notes of the largest picture: in the way of none, whatever size this frame has.
    const std::uint32_t counters = m_Context.Targets.Allocated.Width * m_Context.Targets.Allocated.Height * 12;
    std::vector<PhotonConstants> items;
    for (std::size_t i = 0; i < view.Items.size() && items.size() < kMaxGlassItems; ++i) {
        const GreyboxPart& part = view.Items[i];
        // An item has to be in the ray tracing structure, which the photon pass reads. The mesh
        // handle is checked before it serves as an index into the entries below. Glass beyond the
        // first eight items that pass gets no photons.
        if (!m_Context.IsSeeThrough(part) || !part.InRayTracing ||
            !m_Context.Meshes.IsValid(static_cast<MeshHandle>(part.Mesh)))
            continue;
        const Bounds box = TransformBounds(part.World, m_Context.Meshes.Entries[part.Mesh].Box);
        // Count stays 0 here, because each share depends on how many items are found in the end.
        items.push_back({box.Center, RadiusOf(box), static_cast<std::uint32_t>(i), 0, m_Context.FrameNumber,
                         m_Context.PixelsPerMetre(view), counters});
    }
    if (items.empty() || view.SunIntensity <= 0) return;
    // Equal shares, rounded down: three items get 5461 photons each, and the one left over is
    // dropped.
    for (PhotonConstants& item : items) item.Count = kPhotons / static_cast<std::uint32_t>(items.size());

    const std::uint32_t buffer = m_Context.Graph.ImportResource("Caustics", m_Buffer.Get(), &m_BufferState, 0);
    m_Context.Graph
        .AddPass(
            "Caustic photons",
            [this, &frame, items](ID3D12GraphicsCommandList4* list) {
                // The list of items is captured by value, as the local vector is gone once
                // AddPasses returns. The frame is captured by reference and has to outlive the
                // recording.
                Bind(frame, list, m_PhotonsPipeline.Get());
                for (const PhotonConstants& item : items) {
                    list->SetComputeRoot32BitConstants(1, sizeof item / 4, &item, 0);
                    // Rounded up to whole groups of 64: 5461 photons take 86 groups.
                    list->Dispatch((item.Count + 63) / 64, 1, 1);
                }
            },
            RenderGraph::Timed)
        .Use(buffer, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::ReadWrite)
        .Use(m_Context.GraphOf(m_Context.CurrentNormalDepth()), D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE,
             RenderGraph::Read)
        .Use(m_Context.Shared.Tlas, D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE, RenderGraph::Read);
    m_Context.Graph
        .AddPass(
            "Caustic resolve",
            [this, &frame](ID3D12GraphicsCommandList4* list) {
                Bind(frame, list, m_ResolvePipeline.Get());
                // Covers the size rendered now in tiles of 8 by 8, rounded up so that the right
                // and bottom edges are included: a width of 1921 takes 241 groups.
                list->Dispatch((m_Context.Targets.Render.Width + 7) / 8, (m_Context.Targets.Render.Height + 7) / 8, 1);
            },
            RenderGraph::Timed)
        .Use(buffer, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::ReadWrite)
        .Use(m_Context.GraphOf(Target::Irradiance), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::ReadWrite);
    m_Context.Graph
        .AddPass(
            "Caustic readback",
            [this, &frame, counters](ID3D12GraphicsCommandList4* list) {
                list->CopyBufferRegion(frame.CausticReadback.Get(), 0, m_Buffer.Get(), counters, kCounterBytes);
                // Set while the copy is recorded, so a frame without caustic passes leaves
                // ReadHits nothing to read.
                frame.HasCaustics = true;
            },
            0)
        .Use(buffer, D3D12_RESOURCE_STATE_COPY_SOURCE, RenderGraph::Read);
}

void CausticPass::Bind(FrameContext& frame, ID3D12GraphicsCommandList4* list, ID3D12PipelineState* pipeline) {
    // A table of its own in the bindless heap: normals and depths, the notes, the light they are added to.
    const std::uint32_t table = m_Slots + frame.Index * 3;
    m_Context.Device()->CreateShaderResourceView(m_Context.GetTarget(m_Context.CurrentNormalDepth()).Resource, nullptr,
                                                 m_Context.Bindless.Cpu(table));
    D3D12_UNORDERED_ACCESS_VIEW_DESC uav{};
    uav.Format = DXGI_FORMAT_R32_TYPELESS;
    uav.ViewDimension = D3D12_UAV_DIMENSION_BUFFER;
    // A raw view counts in units of four bytes, hence the division.
    uav.Buffer.NumElements = static_cast<UINT>(m_Buffer->GetDesc().Width / 4);
    uav.Buffer.Flags = D3D12_BUFFER_UAV_FLAG_RAW;
    m_Context.Device()->CreateUnorderedAccessView(m_Buffer.Get(), nullptr, &uav, m_Context.Bindless.Cpu(table + 1));
    m_Context.Device()->CreateUnorderedAccessView(m_Context.GetTarget(Target::Irradiance).Resource, nullptr, nullptr,
                                                  m_Context.Bindless.Cpu(table + 2));

    m_Context.BindMainCompute(list, frame, table);
    list->SetPipelineState(pipeline);
}

/// The number of photons that fell into the picture, some frames ago.
void CausticPass::ReadHits(FrameContext& frame) {
    // Map does not wait for the GPU, so the caller has to be sure that this frame's copy has
    // finished. Without a copy, the last figure stays.
    if (!frame.HasCaustics) return;
    frame.HasCaustics = false;
    const D3D12_RANGE readRange{0, sizeof m_Hits};
    void* mapped = nullptr;
    D3D_CHECK(frame.CausticReadback->Map(0, &readRange, &mapped));
    std::uint32_t total = 0;
    std::memcpy(&total, mapped, sizeof total);
    const D3D12_RANGE nothingWritten{};
    frame.CausticReadback->Unmap(0, &nothingWritten);
    // The counter only grows, until the buffer is made anew.
    m_Hits = total >= m_Total ? total - m_Total : total;
    m_Total = total;
}

} // namespace Engine
