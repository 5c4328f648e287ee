/*
 * Records the planned captures on the GPU. CreateResources makes the array that holds the probes'
 * cubes and one set of capture targets, and CreateViews describes both. AddPasses sorts the draws
 * by capture and face on the CPU, then adds one graph pass that draws six faces and filters them
 * into the probe's cube in the array. Captures share the same faces, depth and shadow map, so one
 * must be drawn and filtered before the next begins. Prepare has to run earlier in the frame, as
 * it fills the captures and their constants.
 */
#include "Core/Log.h"
#include "Core/Profile.h"
#include "RHI/Resources.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/ReflectionProbes.h"

#include <algorithm>
#include <bit>

// Drawing the surroundings of reflection probes.
namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr D3D12_RESOURCE_STATES kComputeRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kComputeWrite = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr D3D12_RESOURCE_STATES kRenderTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr D3D12_RESOURCE_STATES kPixelRead = D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
constexpr DXGI_FORMAT kFaceFormat = DXGI_FORMAT_R16G16B16A16_FLOAT;

// Counts the levels down to a single pixel: 256 has a bit width of 9, for sides 256 to 1.
std::uint32_t FullMips(std::uint32_t size) {
    return static_cast<std::uint32_t>(std::bit_width(size));
}

// Thread groups of 8 texels a side, rounded up so that small levels still get one: 4 gives (4 + 7)
// / 8 = 1.
std::uint32_t Groups(std::uint32_t size) {
    return (size + 7) / 8;
}

D3D12_RESOURCE_DESC SquareArray(std::uint32_t size, std::uint32_t slices, std::uint32_t levels, DXGI_FORMAT format) {
    return RHI::DescribeTexture(size, size, format, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS, levels, slices);
}

} // namespace

void ReflectionProbePass::CreatePipelines(PipelineQueue& queue) {
    ReflectionProbes& probes = m_Reflections;
    GraphicsPipelineDesc desc = m_ProbeCaptures.PipelineDesc("Reflection probe capture PSO", "ProbeCapture.hlsl");
    queue.Add(probes.CapturePipeline, desc);
    // One description is changed from pipeline to pipeline, so the order counts: the sky also
    // inherits the culling turned off here.
    desc.Name = "Reflection probe capture PSO (double-sided)";
    desc.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    queue.Add(probes.CaptureDoubleSided, desc);
    desc.Name = "Reflection probe sky PSO";
    desc.Vertex.Entry = "VSSky";
    desc.Pixel.Entry = "PSSky";
    // The sky is one triangle drawn without a vertex buffer, hence the empty input layout. The
    // zeroed depth state neither tests nor writes depth, so the items drawn later aren't hidden by
    // it.
    desc.State.InputLayout = {};
    desc.State.DepthStencilState = {};
    queue.Add(probes.Sky, desc);

    ID3D12RootSignature* const pass = m_Context.PassRootSignature.Get();
    queue.Add(probes.Mips, ComputePipelineDesc{"Reflection probe mips PSO",
                                               {"Probes/ProbeDownsample.hlsl", "CSMain", "cs_5_1", {}},
                                               pass});
    queue.Add(probes.Prefilter, ComputePipelineDesc{"Reflection probe prefilter PSO",
                                                    {"Probes/ProbePrefilter.hlsl", "CSMain", "cs_5_1", {}},
                                                    pass});
}

void ReflectionProbePass::CreateResources(std::uint32_t size, std::uint32_t count) {
    ReflectionProbes& probes = m_Reflections;
    ID3D12Device5* const device = m_Context.Device();
    // The textures and views replaced below may still be in use by frames in flight.
    m_Context.WaitForGpu();
    probes.Size = size;
    probes.Count = count;
    probes.Levels = ProbeCubeMips(size);
    // Made only once, since none of this depends on the size or the number of the cubes. The 32
    // staging places suffice for the largest cube: at 512 pixels the faces' views take 0 to 18,
    // and the array's seven levels take 24 to 30.
    if (!probes.Staging.Get()) {
        probes.Staging.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 32, false,
                              "Reflection Probe Staging Heap");
        probes.Rtv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 6, false, "Reflection Probe RTV Heap");
        probes.Dsv.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 2, false, "Reflection Probe DSV Heap");
        probes.ShadowMap.Create(device, ProbeShadow::kResolution, ProbeShadow::kResolution,
                                "Reflection Probe Shadow Map", probes.Dsv.Cpu(1),
                                m_Context.Bindless.Cpu(probes.ShadowSlot));
        // The 48 bytes are the size of a ProbeListEntry; both have to change together.
        probes.Lists.Create(device, ReflectionProbes::kEntries * 48, "Reflection Probe List");
        probes.Constants.Create(device, ReflectionProbes::kMostCaptures * 6 * kFrameConstantsStride,
                                "Reflection Probe Capture Constants");
        // A buffer and a slot for each frame in flight keep the CPU from writing a list that the
        // GPU still reads.
        for (std::uint32_t i = 0; i < kFramesInFlight; ++i)
            m_Context.Bindless.SetBuffer(probes.ListSlots + i, probes.Lists.Buffers[i].Get(),
                                         ReflectionProbes::kEntries * 48);
    }

    // The graph follows the array's state through this variable, so it must start with the state
    // the new texture is created in.
    probes.ArrayState = kPixelRead;
    probes.Array = RHI::CreateTexture(device, SquareArray(size, count * 6, probes.Levels, DXGI_FORMAT_R11G11B10_FLOAT),
                                      probes.ArrayState, "Reflection Probes");
    // Unlike the array, the faces have levels down to one pixel. They are drawn to at level 0 and
    // written by compute shaders below it, so they need both flags.
    D3D12_RESOURCE_DESC faces = SquareArray(size, 6, FullMips(size), kFaceFormat);
    faces.Flags |= D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
    probes.Faces = RHI::CreateTexture(device, faces, kComputeRead, "Reflection Probe Capture");
    probes.Depth.Create(device, size, size, "Reflection Probe Depth", probes.Dsv.Cpu(0), {});
    CreateViews();

    probes.ArrayBytes = RHI::AllocationSize(device, probes.Array.Get());
    probes.CaptureBytes = RHI::AllocationSize(device, probes.Faces.Get()) + probes.Depth.Size + probes.ShadowMap.Size;
    // The new cubes are empty, so whatever the planner knew of the old ones no longer holds.
    probes.Planner.Reset(count);
    Log(LogLevel::Info, LogCategory::Renderer,
        "Reflection probes (#201): {} cubes of {} x {} ({} mips, R11G11B10): {:.1f} MB, capture targets {:.1f} MB",
        count, size, size, probes.Levels, static_cast<double>(probes.ArrayBytes) / 1048576,
        static_cast<double>(probes.CaptureBytes) / 1048576);
}

void ReflectionProbePass::CreateViews() {
    // Runs again for each new set of textures and overwrites the views in the same places, so the
    // indices given to the shaders stay valid.
    ReflectionProbes& probes = m_Reflections;
    ID3D12Device5* const device = m_Context.Device();
    D3D12_SHADER_RESOURCE_VIEW_DESC cube{};
    cube.Format = kFaceFormat;
    cube.ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBE;
    cube.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    cube.TextureCube = {0, FullMips(probes.Size), 0};
    device->CreateShaderResourceView(probes.Faces.Get(), &cube, probes.Staging.Cpu(0));
    D3D12_SHADER_RESOURCE_VIEW_DESC cubes{};
    cubes.Format = DXGI_FORMAT_R11G11B10_FLOAT;
    cubes.ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBEARRAY;
    cubes.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    cubes.TextureCubeArray = {0, probes.Levels, 0, probes.Count, 0};
    device->CreateShaderResourceView(probes.Array.Get(), &cubes, m_Context.Bindless.Cpu(probes.ArraySlot));

    // Each level of the captured cube reads the one above it.
    const auto writable = [&](ID3D12Resource* resource, DXGI_FORMAT format, std::uint32_t level, std::uint32_t slices,
                              std::uint32_t slot) {
        D3D12_UNORDERED_ACCESS_VIEW_DESC desc{};
        desc.Format = format;
        desc.ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2DARRAY;
        // The view spans all slices of one level. For the array that means the cubes of all
        // probes, and Filter passes the first slice to write.
        desc.Texture2DArray = {level, 0, slices, 0};
        device->CreateUnorderedAccessView(resource, nullptr, &desc, probes.Staging.Cpu(slot));
    };
    // Level n reads through place 2n - 1 and writes through place 2n: level 1 uses 1 and 2, level
    // 9 uses 17 and 18. That stays below kStagingArray.
    for (std::uint32_t level = 1; level < FullMips(probes.Size); ++level) {
        D3D12_SHADER_RESOURCE_VIEW_DESC finer{};
        finer.Format = kFaceFormat;
        finer.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY;
        finer.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
        // Limited to a single level, so that the level being written isn't part of what is read.
        finer.Texture2DArray = {level - 1, 1, 0, 6, 0, 0};
        device->CreateShaderResourceView(probes.Faces.Get(), &finer, probes.Staging.Cpu(2 * level - 1));
        writable(probes.Faces.Get(), kFaceFormat, level, 6, 2 * level);
    }
    for (std::uint32_t level = 0; level < probes.Levels; ++level)
        writable(probes.Array.Get(), DXGI_FORMAT_R11G11B10_FLOAT, level, probes.Count * 6,
                 ReflectionProbes::kStagingArray + level);
    for (std::uint32_t face = 0; face < 6; ++face) {
        D3D12_RENDER_TARGET_VIEW_DESC rtv{};
        rtv.Format = kFaceFormat;
        rtv.ViewDimension = D3D12_RTV_DIMENSION_TEXTURE2DARRAY;
        rtv.Texture2DArray = {0, face, 1, 0};
        device->CreateRenderTargetView(probes.Faces.Get(), &rtv, probes.Rtv.Cpu(face));
    }
}

void ReflectionProbePass::AddPasses(FrameContext& frame, const SceneView& view) {
    ReflectionProbes& probes = m_Reflections;
    // Cleared first, so that no handle of an earlier frame remains when there are no cubes.
    m_Context.Shared.ReflectionProbes = RenderGraph::kNone;
    if (!probes.Array) return;
    // Imported even when nothing is captured, since the cubes of earlier frames can still be read.
    m_Context.Shared.ReflectionProbes =
        m_Context.Graph.ImportResource("Reflection probes", probes.Array.Get(), &probes.ArrayState, probes.ArrayBytes);
    if (probes.CaptureCount == 0) return;
    {
        TraceScope scope("Reflection probe draws");
        // Collected once for all captures; CollectItems then narrows the list for each.
        const ProbeItems items = m_ProbeCaptures.CollectItems(view);
        for (std::uint32_t i = 0; i < probes.CaptureCount; ++i) CollectItems(items, probes.Captures[i]);
    }
    // The callback holds frame and view by reference, so both must outlive the recording. The use
    // is ReadWrite because a capture replaces one cube only, and the others must keep their
    // contents.
    m_Context.Graph
        .AddPass(
            "Reflection probes",
            [this, &frame, &view](ID3D12GraphicsCommandList4* list) {
                for (std::uint32_t i = 0; i < m_Reflections.CaptureCount; ++i) {
                    RecordFaces(list, frame, view, i);
                    Filter(list, frame, i);
                }
            },
            RenderGraph::Timed)
        .Use(m_Context.Shared.ReflectionProbes, kComputeWrite, RenderGraph::ReadWrite);
}

void ReflectionProbePass::CollectItems(const ProbeItems& items, ReflectionProbes::Capture& capture) {
    ReflectionProbes& probes = m_Reflections;
    // Captures are reused from frame to frame, so the lists of an earlier probe have to go, even
    // for the sky.
    capture.Shadow.Casters.clear();
    for (ProbeItems& face : capture.Items) face.clear();
    if (capture.Record == 0) return; // The sky alone.
    const XMFLOAT3& position = probes.Planner.GetRecords()[capture.Record].Probe.Center;
    ProbeItems seen;
    // The distance counts from the probe rather than from the camera, and a maximum of 0 or less
    // means no limit.
    for (const ProbeItem& item : items)
        if (item.MaximumDistance <= 0 || DistanceToBox(position, item.Box) <= item.MaximumDistance)
            seen.push_back(item);
    // Casters are chosen before the tests for visibility and for the faces, so an item outside a
    // face can still throw a shadow into it.
    m_ProbeCaptures.CollectCasters(seen, capture.Shadow);
    // An item that crosses the border between faces goes into the list of each face it touches.
    for (std::uint32_t face = 0; face < 6; ++face) {
        const Frustum planes = ExtractFrustum(capture.Faces[face]);
        for (const ProbeItem& item : seen)
            if (item.Visible && BoxInFrustum(item.Box, planes)) capture.Items[face].push_back(item);
    }
}

void ReflectionProbePass::RecordFaces(ID3D12GraphicsCommandList4* list, const FrameContext& frame,
                                      const SceneView& view, std::uint32_t index) {
    ReflectionProbes& probes = m_Reflections;
    const ReflectionProbes::Capture& capture = probes.Captures[index];
    // Six blocks in a row belong to a capture, as PrepareCapture wrote them: the capture with
    // index 2 starts at block 12.
    const D3D12_GPU_VIRTUAL_ADDRESS constants =
        probes.Constants.Address(frame.Index) + std::uint64_t{index} * 6 * kFrameConstantsStride;
    m_Context.BindMainRootSignature(list, frame);
    // The shadow is drawn before the loop over the faces, with the constants of the first face
    // bound.
    list->SetGraphicsRootConstantBufferView(0, constants);
    m_ProbeCaptures.RecordShadow(list, view, capture.Shadow, probes.ShadowMap, probes.Dsv.Cpu(1));
    // The graph hands the array over for compute writes, but the pixel shaders of a capture may
    // sample cubes in it. The state goes back at the end, as Filter and the graph expect.
    ChangeState(list, probes.Array.Get(), kComputeWrite, kPixelRead);
    ChangeState(list, probes.Faces.Get(), kComputeRead, kRenderTarget);

    SetViewport(list, 0, 0, probes.Size, probes.Size);
    const D3D12_CPU_DESCRIPTOR_HANDLE dsv = probes.Dsv.Cpu(0);
    for (std::uint32_t face = 0; face < 6; ++face) {
        const D3D12_CPU_DESCRIPTOR_HANDLE rtv = probes.Rtv.Cpu(face);
        constexpr float kClear[4] = {};
        list->OMSetRenderTargets(1, &rtv, FALSE, &dsv);
        list->ClearRenderTargetView(rtv, kClear, 0, nullptr);
        // Depth starts at 0, the far end of a reversed range in which nearer is greater.
        list->ClearDepthStencilView(dsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
        list->SetGraphicsRootConstantBufferView(0, constants + std::uint64_t{face} * kFrameConstantsStride);
        // The sky comes first and leaves no depth, so the items simply cover it.
        list->SetPipelineState(probes.Sky.Get());
        list->DrawInstanced(3, 1, 0, 0);
        // Starts empty for each face, because the sky's pipeline was bound in between. Afterwards
        // the pipeline is set only when it differs from the last item's.
        ID3D12PipelineState* bound = nullptr;
        for (const ProbeItem& item : capture.Items[face]) {
            ID3D12PipelineState* const pipeline =
                (item.DoubleSided ? probes.CaptureDoubleSided : probes.CapturePipeline).Get();
            if (pipeline != bound) list->SetPipelineState(bound = pipeline);
            m_ProbeCaptures.DrawItem(list, view, item, 0);
        }
    }
    ChangeState(list, probes.Faces.Get(), kRenderTarget, kComputeRead);
    ChangeState(list, probes.Array.Get(), kPixelRead, kComputeWrite);
}

/// Blurs the captured cube step by step into the levels of the probe's own.
void ReflectionProbePass::Filter(ID3D12GraphicsCommandList4* list, const FrameContext& frame, std::uint32_t index) {
    ReflectionProbes& probes = m_Reflections;
    m_Context.BindPassRootSignature(true, frame);
    list->SetPipelineState(probes.Mips.Get());
    const std::uint32_t levels = FullMips(probes.Size);
    // Moves one level of all six faces. Subresources count through the levels of a face first:
    // with 9 levels, level 3 of face 2 is 3 + 9 * 2 = 21.
    const auto moveLevel = [&](std::uint32_t level, D3D12_RESOURCE_STATES from, D3D12_RESOURCE_STATES to) {
        for (std::uint32_t face = 0; face < 6; ++face)
            ChangeState(list, probes.Faces.Get(), from, to, level + levels * face);
    };
    // Goes from fine to coarse, as a level is made from the one above it. Only the level being
    // written leaves the read state, and its way back makes the result visible to the next step.
    for (std::uint32_t level = 1; level < levels; ++level) {
        const std::uint32_t size = std::max(probes.Size >> level, 1u);
        const D3D12_CPU_DESCRIPTOR_HANDLE read = probes.Staging.Cpu(2 * level - 1),
                                          write = probes.Staging.Cpu(2 * level);
        moveLevel(level, kComputeRead, kComputeWrite);
        m_Context.BindPassDescriptors(true, {&read, 1}, {&write, 1});
        const std::uint32_t constants[] = {size, 0, 0, 0};
        list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
        list->Dispatch(Groups(size), Groups(size), 6);
        moveLevel(level, kComputeWrite, kComputeRead);
    }

    list->SetPipelineState(probes.Prefilter.Get());
    // The cube belongs to the record, not to the capture's index in this frame.
    const std::uint32_t slot = probes.Planner.GetRecords()[probes.Captures[index].Record].Slot;
    for (std::uint32_t level = 0; level < probes.Levels; ++level) {
        const std::uint32_t size = std::max(probes.Size >> level, 1u);
        // Roughness rises evenly from 0 at the first level to 1 at the last: with six levels,
        // level 2 gets 2 / 5 = 0.4. A single level would divide by zero, so it gets 0.
        const float roughness =
            probes.Levels < 2 ? 0 : std::min(1.0f, static_cast<float>(level) / static_cast<float>(probes.Levels - 1));
        // Every step reads the whole captured cube with all its levels, which is why the loop
        // above must be complete.
        const D3D12_CPU_DESCRIPTOR_HANDLE read = probes.Staging.Cpu(0),
                                          write = probes.Staging.Cpu(ReflectionProbes::kStagingArray + level);
        m_Context.BindPassDescriptors(true, {&read, 1}, {&write, 1});
        // Slot 3 starts at slice 18. The constants are plain 32-bit integers, so the roughness
        // travels as its bit pattern.
        const std::uint32_t constants[] = {size, slot * 6, std::bit_cast<std::uint32_t>(roughness), 0};
        list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
        list->Dispatch(Groups(size), Groups(size), 6);
    }
    // The dispatches above write separate levels and need no barrier among themselves; what
    // follows must wait for them all.
    RHI::WaitForWrites(list, probes.Array.Get());
}

} // namespace Engine
