#pragma once

#include "Renderer/IrradianceProbes.h"
#include "Renderer/LightingSignature.h"
#include "Renderer/ProbeCaptures.h"
#include "Renderer/ProbePlanning.h"
#include "Renderer/RenderContext.h"
#include "Renderer/RenderGraph.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// Cubes of what surrounds some places of the scene, for the glossy surfaces near them.
struct ReflectionProbes {
    static constexpr std::uint32_t kMostCaptures = 4; ///< In one frame.
    static constexpr std::uint32_t kListed = 64, kEntries = kListed + kMostCaptures;
    static constexpr std::uint32_t kStagingArray = 24; ///< In the staging heap, behind the views of the faces.

    struct Capture {
        std::uint32_t Record = 0; ///< Of the planner; 0 is the sky alone.
        ProbeShadow Shadow;
        std::array<DirectX::XMFLOAT4X4, 6> Faces;
        std::array<ProbeItems, 6> Items;
    };

    ComPtr<ID3D12PipelineState> CapturePipeline, CaptureDoubleSided, Sky, Mips, Prefilter;
    RHI::DescriptorHeap Staging, Rtv, Dsv;
    ComPtr<ID3D12Resource> Array, Faces;
    D3D12_RESOURCE_STATES ArrayState = D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;
    std::uint64_t ArrayBytes = 0, CaptureBytes = 0;
    DepthMap Depth;
    DepthMap ShadowMap;
    MappedBuffers Lists, Constants;
    // In the bindless table; a list for each frame in flight.
    std::uint32_t ArraySlot = 0, ShadowSlot = 0, ListSlots = 0;

    RendererDetail::ReflectionProbePlanner Planner;
    std::uint32_t WantedSize = 0, WantedCount = 0; ///< What the cubes were last fitted for.
    std::uint32_t Size = 0, Count = 0, Levels = 0;
    RendererDetail::LightingSignature Light;
    RendererDetail::SettlingScene Settling;

    std::vector<Capture> Captures; ///< Only grows.
    std::uint32_t CaptureCount = 0;
    CaptureStatistics Statistics;
};

/// Keeps the probes' cubes current and tells the shaders of those in view.
class ReflectionProbePass {
public:
    ReflectionProbePass(RenderContext& context, const ProbeCaptures& captures, IrradianceProbes& irradiance);

    void CreatePipelines(PipelineQueue& queue);
    void Prepare(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void AddPasses(FrameContext& frame, const SceneView& view);
    void ReportCaptures(std::uint32_t frameSlot);
    const ReflectionProbes& GetProbes() const { return m_Reflections; }

private:
    // ReflectionProbes.cpp
    void PrepareCapture(const SceneView& view, FrameContext& frame,
                        const RendererDetail::ReflectionProbePlanner::Capture& planned,
                        const RendererDetail::FrameConstants& constants);
    void FitCubes();

    // ReflectionProbeCaptures.cpp
    void CreateResources(std::uint32_t size, std::uint32_t count);
    void CreateViews();
    void CollectItems(const ProbeItems& items, ReflectionProbes::Capture& capture);
    void RecordFaces(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view,
                     std::uint32_t index);
    void Filter(ID3D12GraphicsCommandList4* list, const FrameContext& frame, std::uint32_t index);

    RenderContext& m_Context;
    const ProbeCaptures& m_ProbeCaptures;
    IrradianceProbes& m_Irradiance;
    ReflectionProbes m_Reflections;
};

} // namespace Engine
