#include "Core/Log.h"
#include "Core/Profile.h"
#include "Renderer/IrradianceProbes.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>

// Drawing what irradiance probes see, and keeping it.
namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr D3D12_RESOURCE_STATES kComputeRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kComputeWrite = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr D3D12_RESOURCE_STATES kRenderTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr D3D12_RESOURCE_STATES kCopySource = D3D12_RESOURCE_STATE_COPY_SOURCE;
constexpr D3D12_RESOURCE_STATES kCopyDest = D3D12_RESOURCE_STATE_COPY_DEST;
constexpr DXGI_FORMAT kFormat = DXGI_FORMAT_R16G16B16A16_FLOAT;

constexpr std::uint32_t kSide = IrradianceProbes::kFaceSide;
constexpr std::uint32_t kFacesWidth = 6 * kSide, kFacesHeight = IrradianceProbes::kMostCaptures * kSide;
constexpr std::uint32_t kFaceBufferBytes = IrradianceProbes::kMostCaptures * 6 * 80;
constexpr float kReach = 40; ///< Metres around the captured probes within which things are drawn.

} // namespace

void IrradianceProbePass::CreatePipelines(PipelineQueue& queue) {
    IrradianceProbes& probes = m_Irradiance;
    GraphicsPipelineDesc desc = m_ProbeCaptures.PipelineDesc("Irradiance probe capture PSO", "IrradianceCapture.hlsl");
    desc.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    queue.Add(probes.CapturePipeline, desc);
    ID3D12RootSignature* const pass = m_Context.PassRootSignature.Get();
    queue.Add(probes.Project, ComputePipelineDesc{"Irradiance probe projection PSO",
                                                  {"Probes/IrradianceProject.hlsl", "CSMain", "cs_5_1", {}},
                                                  pass});
    queue.Add(probes.Resolve, ComputePipelineDesc{"Irradiance volume resolve PSO",
                                                  {"Probes/IrradianceResolve.hlsl", "CSMain", "cs_5_1", {}},
                                                  pass});
}

/// Room for so many probes. Every volume starts anew.
void IrradianceProbePass::CreateResources(std::uint32_t capacity) {
    IrradianceProbes& probes = m_Irradiance;
    ID3D12Device5* const device = m_Context.Device();
    m_Context.WaitForGpu();
    if (!probes.Staging.Get()) CreateTargets();

    const std::uint64_t bytes = std::uint64_t{capacity} * IrradianceProbes::kProbeBytes;
    probes.BufferState = probes.MoveScratchState = D3D12_RESOURCE_STATE_COMMON;
    probes.Buffer =
        RHI::CreateBuffer(device, bytes, D3D12_HEAP_TYPE_DEFAULT, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS,
                          probes.BufferState, "Irradiance Probes");
    probes.MoveScratch = RHI::CreateBuffer(device, bytes, D3D12_HEAP_TYPE_DEFAULT, D3D12_RESOURCE_FLAG_NONE,
                                           probes.MoveScratchState, "Irradiance Probe Moves");
    probes.BufferBytes = bytes;
    D3D12_UNORDERED_ACCESS_VIEW_DESC write{};
    write.Format = DXGI_FORMAT_R32_TYPELESS;
    write.ViewDimension = D3D12_UAV_DIMENSION_BUFFER;
    write.Buffer.NumElements = static_cast<UINT>(bytes / 4);
    write.Buffer.Flags = D3D12_BUFFER_UAV_FLAG_RAW;
    device->CreateUnorderedAccessView(probes.Buffer.Get(), nullptr, &write,
                                      probes.Staging.Cpu(IrradianceProbes::kProbesWrite));
    D3D12_SHADER_RESOURCE_VIEW_DESC read{};
    read.Format = DXGI_FORMAT_R32_TYPELESS;
    read.ViewDimension = D3D12_SRV_DIMENSION_BUFFER;
    read.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    read.Buffer.NumElements = static_cast<UINT>(bytes / 4);
    read.Buffer.Flags = D3D12_BUFFER_SRV_FLAG_RAW;
    device->CreateShaderResourceView(probes.Buffer.Get(), &read, probes.Staging.Cpu(IrradianceProbes::kProbesRead));

    while (!probes.Volumes.empty()) RemoveIrradianceVolume(probes.Volumes.size() - 1);
    probes.Allocator.Reset(capacity);
    Log(LogLevel::Info, LogCategory::Renderer,
        "Irradiance probes (#203): room for {} probes ({:.2f} MB), capture targets {:.1f} MB", capacity,
        static_cast<double>(bytes) / 1048576, static_cast<double>(probes.CaptureBytes) / 1048576);
}

/// What doesn't depend on the number of probes.
void IrradianceProbePass::CreateTargets() {
    IrradianceProbes& probes = m_Irradiance;
    ID3D12Device5* const device = m_Context.Device();
    probes.Staging.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                          IrradianceProbes::kVolumeWrite + IrradianceProbes::kVolumes, false,
                          "Irradiance Probe Staging Heap");
    probes.Rtv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1, false, "Irradiance Probe RTV Heap");
    probes.Dsv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 2, false, "Irradiance Probe DSV Heap");
    for (std::uint32_t slot = IrradianceProbes::kVolumes; slot-- > 0;) probes.FreeSlots.push_back(slot);

    probes.Faces = RHI::CreateTexture(
        device, RHI::DescribeTexture(kFacesWidth, kFacesHeight, kFormat, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET),
        kComputeRead, "Irradiance Probe Capture");
    device->CreateShaderResourceView(probes.Faces.Get(), nullptr, probes.Staging.Cpu(IrradianceProbes::kFacesRead));
    device->CreateRenderTargetView(probes.Faces.Get(), nullptr, probes.Rtv.Cpu(0));
    probes.Depth.Create(device, kFacesWidth, kFacesHeight, "Irradiance Probe Depth", probes.Dsv.Cpu(0), {});
    probes.ShadowMap.Create(device, ProbeShadow::kResolution, ProbeShadow::kResolution, "Irradiance Probe Shadow Map",
                            probes.Dsv.Cpu(1), m_Context.Bindless.Cpu(probes.ShadowSlot));
    probes.CaptureBytes = RHI::AllocationSize(device, probes.Faces.Get()) + probes.Depth.Size + probes.ShadowMap.Size;
    probes.FaceBuffers.Create(device, kFaceBufferBytes, "Irradiance Probe Capture Faces");
    probes.Constants.Create(device, kFrameConstantsStride, "Irradiance Probe Capture Constants");
    for (std::uint32_t i = 0; i < kFramesInFlight; ++i)
        m_Context.Bindless.SetBuffer(probes.FaceSlots + i, probes.FaceBuffers.Buffers[i].Get(), kFaceBufferBytes);
}

void IrradianceProbePass::AddIrradianceVolume(const VolumeLayout& layout) {
    IrradianceProbes& probes = m_Irradiance;
    IrradianceProbes::Volume& volume = probes.Volumes.emplace_back();
    volume.Box = layout.Volume;
    volume.Grid = layout.Grid;
    volume.Offset = layout.Offset;
    volume.States.assign(layout.Grid.Count(), 0);
    volume.Slot = probes.FreeSlots.back();
    probes.FreeSlots.pop_back();

    D3D12_HEAP_PROPERTIES heap;
    heap.Type = D3D12_HEAP_TYPE_DEFAULT;
    D3D12_RESOURCE_DESC desc;
    desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
    desc.Width = 6 * layout.Grid.X;
    desc.Height = layout.Grid.Y;
    desc.DepthOrArraySize = static_cast<UINT16>(layout.Grid.Z);
    desc.MipLevels = 1;
    desc.Format = kFormat;
    desc.SampleDesc.Count = 1;
    desc.Flags = D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS;
    D3D_CHECK(m_Context.Device()->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &desc, volume.State, nullptr,
                                                          IID_PPV_ARGS(&volume.Texture)));
    volume.Texture->SetName("Irradiance Volume");
    volume.Bytes = RHI::AllocationSize(m_Context.Device(), volume.Texture.Get());
    probes.VolumeBytes += volume.Bytes;
    m_Context.Bindless.SetTexture(probes.VolumeSlots + volume.Slot, volume.Texture.Get());
    m_Context.Device()->CreateUnorderedAccessView(volume.Texture.Get(), nullptr, nullptr,
                                                  probes.Staging.Cpu(IrradianceProbes::kVolumeWrite + volume.Slot));
}

void IrradianceProbePass::RemoveIrradianceVolume(std::size_t index) {
    IrradianceProbes& probes = m_Irradiance;
    IrradianceProbes::Volume& volume = probes.Volumes[index];
    probes.VolumeBytes -= volume.Bytes;
    probes.Releases.push_back({volume.Slot, m_Context.FrameNumber, std::move(volume.Texture)});
    probes.Volumes.erase(probes.Volumes.begin() + static_cast<std::ptrdiff_t>(index));
}

// ---- Passes ------------------------------------------------------------------------------------------------------

/// Copies the records of volumes that lie elsewhere now, by way of a second buffer as the places may overlap.
void IrradianceProbePass::AddMoves() {
    m_Context.Graph.AddPass(
        "Irradiance probe moves",
        [this](ID3D12GraphicsCommandList4* list) {
            IrradianceProbes& probes = m_Irradiance;
            const auto move = [&](ID3D12Resource* resource, D3D12_RESOURCE_STATES& state, D3D12_RESOURCE_STATES to) {
                if (state != to) ChangeState(list, resource, state, to);
                state = to;
            };
            constexpr std::uint64_t kBytes = IrradianceProbes::kProbeBytes;
            move(probes.Buffer.Get(), probes.BufferState, kCopySource);
            move(probes.MoveScratch.Get(), probes.MoveScratchState, kCopyDest);
            for (const ProbeMove& m : probes.Moves)
                list->CopyBufferRegion(probes.MoveScratch.Get(), m.From * kBytes, probes.Buffer.Get(), m.From * kBytes,
                                       m.Count * kBytes);
            move(probes.Buffer.Get(), probes.BufferState, kCopyDest);
            move(probes.MoveScratch.Get(), probes.MoveScratchState, kCopySource);
            for (const ProbeMove& m : probes.Moves)
                list->CopyBufferRegion(probes.Buffer.Get(), m.To * kBytes, probes.MoveScratch.Get(), m.From * kBytes,
                                       m.Count * kBytes);
            move(probes.Buffer.Get(), probes.BufferState, kShaderRead);
        },
        RenderGraph::Timed);
}

void IrradianceProbePass::AddPasses(FrameContext& frame, const SceneView& view) {
    if (!m_Irradiance.Moves.empty()) AddMoves();
    if (m_Irradiance.CaptureCount == 0) return;
    CollectItems(view);
    m_Context.Graph.AddPass(
        "Irradiance probes",
        [this, &frame, &view](ID3D12GraphicsCommandList4* list) {
            RecordFaces(list, frame, view);
            Project(list, frame);
            if (!m_Irradiance.ToResolve.empty()) ResolveVolumes(list);
        },
        RenderGraph::Timed);
}

void IrradianceProbePass::CollectItems(const SceneView& view) {
    TraceScope scope("Irradiance probe draws");
    IrradianceProbes& probes = m_Irradiance;
    ProbeItems items = m_ProbeCaptures.CollectItems(view);
    m_ProbeCaptures.CollectCasters(items, probes.Shadow);

    const Bounds& box = probes.CaptureBox;
    const float coarsest = std::max(0.05f, 0.05f * probes.Spacing);
    std::erase_if(items, [&](const ProbeItem& item) {
        const auto isFar = [](float a, float b, float reach) { return std::abs(a - b) > reach + kReach; };
        return !item.Visible || isFar(item.Box.Center.x, box.Center.x, item.Box.Extent.x + box.Extent.x) ||
               isFar(item.Box.Center.y, box.Center.y, item.Box.Extent.y + box.Extent.y) ||
               isFar(item.Box.Center.z, box.Center.z, item.Box.Extent.z + box.Extent.z) ||
               (item.MaximumDistance > 0 && DistanceToBox(box.Center, item.Box) > item.MaximumDistance + kReach);
    });
    for (ProbeItem& item : items) {
        // Pixels this coarse don't tell a fine mesh from its simplest level.
        const MeshEntry& mesh = m_Context.Meshes.Entries[item.Mesh];
        if (mesh.Skinned) continue;
        const float scale = MaxScale(view.Items[item.Item].World);
        for (const MeshLevel& level : mesh.Lods)
            if (level.Error * scale <= coarsest && m_Context.Meshes.IsValid(level.Mesh) &&
                m_Context.Meshes.Entries[level.Mesh].IndexCount > 0)
                item.Mesh = level.Mesh;
    }
    for (std::uint32_t i = 0; i < probes.CaptureCount; ++i)
        for (std::uint32_t face = 0; face < 6; ++face) {
            const Frustum planes = ExtractFrustum(probes.Captures[i].Faces[face]);
            ProbeItems& seen = probes.Captures[i].Items[face];
            seen.clear();
            for (const ProbeItem& item : items)
                if (BoxInFrustum(item.Box, planes)) seen.push_back(item);
        }
}

void IrradianceProbePass::RecordFaces(ID3D12GraphicsCommandList4* list, const FrameContext& frame,
                                      const SceneView& view) {
    IrradianceProbes& probes = m_Irradiance;
    m_Context.BindMainRootSignature(list, frame);
    list->SetGraphicsRootConstantBufferView(0, probes.Constants.Address(frame.Index));
    m_ProbeCaptures.RecordShadow(list, view, probes.Shadow, probes.ShadowMap, probes.Dsv.Cpu(1));
    ChangeState(list, probes.Faces.Get(), kComputeRead, kRenderTarget);

    const D3D12_CPU_DESCRIPTOR_HANDLE rtv = probes.Rtv.Cpu(0), dsv = probes.Dsv.Cpu(0);
    const D3D12_RECT used{0, 0, kFacesWidth, static_cast<INT>(kSide * probes.CaptureCount)};
    constexpr float kClear[4] = {};
    list->OMSetRenderTargets(1, &rtv, FALSE, &dsv);
    list->ClearRenderTargetView(rtv, kClear, 1, &used);
    list->ClearDepthStencilView(dsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 1, &used);
    list->SetPipelineState(probes.CapturePipeline.Get());
    for (std::uint32_t i = 0; i < probes.CaptureCount; ++i)
        for (std::uint32_t face = 0; face < 6; ++face) {
            SetViewport(list, face * kSide, i * kSide, kSide, kSide);
            for (const ProbeItem& item : probes.Captures[i].Items[face])
                m_ProbeCaptures.DrawItem(list, view, item, (i * 6 + face) * 256 + item.DoubleSided);
        }
    ChangeState(list, probes.Faces.Get(), kRenderTarget, kComputeRead);
}

void IrradianceProbePass::Project(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    IrradianceProbes& probes = m_Irradiance;
    if (probes.BufferState != kComputeWrite) ChangeState(list, probes.Buffer.Get(), probes.BufferState, kComputeWrite);
    m_Context.BindPassRootSignature(true, frame);
    list->SetPipelineState(probes.Project.Get());
    const D3D12_CPU_DESCRIPTOR_HANDLE read = probes.Staging.Cpu(IrradianceProbes::kFacesRead),
                                      write = probes.Staging.Cpu(IrradianceProbes::kProbesWrite);
    m_Context.BindPassDescriptors(true, {&read, 1}, {&write, 1});
    for (std::uint32_t i = 0; i < probes.CaptureCount; ++i) {
        const IrradianceProbes::Capture& capture = probes.Captures[i];
        const std::uint32_t constants[] = {i, probes.Volumes[capture.Volume].Offset + capture.Probe, 0, 0};
        list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
        list->Dispatch(1, 1, 1);
    }
    ChangeState(list, probes.Buffer.Get(), kComputeWrite, kShaderRead);
    probes.BufferState = kShaderRead;
}

void IrradianceProbePass::ResolveVolumes(ID3D12GraphicsCommandList4* list) {
    IrradianceProbes& probes = m_Irradiance;
    list->SetPipelineState(probes.Resolve.Get());
    const D3D12_CPU_DESCRIPTOR_HANDLE read = probes.Staging.Cpu(IrradianceProbes::kProbesRead);
    for (const std::uint32_t index : probes.ToResolve) {
        IrradianceProbes::Volume& volume = probes.Volumes[index];
        if (volume.State != kComputeWrite) ChangeState(list, volume.Texture.Get(), volume.State, kComputeWrite);
        const D3D12_CPU_DESCRIPTOR_HANDLE write = probes.Staging.Cpu(IrradianceProbes::kVolumeWrite + volume.Slot);
        m_Context.BindPassDescriptors(true, {&read, 1}, {&write, 1});
        const std::uint32_t constants[] = {volume.Offset, volume.Grid.X, volume.Grid.Y, volume.Grid.Z};
        list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
        list->Dispatch((volume.Grid.Count() + 63) / 64, 1, 1);
        ChangeState(list, volume.Texture.Get(), kComputeWrite, kShaderRead);
        volume.State = kShaderRead;
    }
}

} // namespace Engine
