#pragma once

#include "Renderer/LightingSignature.h"
#include "Renderer/ProbeCaptures.h"
#include "Renderer/ProbePlanning.h"
#include "Renderer/RenderGraph.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// Cubes of what surrounds some places of the scene, for the glossy surfaces near them.
struct ReflectionProbes {
    static constexpr std::uint32_t kMostCaptures = 4; ///< In one frame.
    static constexpr std::uint32_t kListed = 64, kEntries = kListed + kMostCaptures;
    static constexpr std::uint32_t kStagingCapture = 0, kStagingArray = 24; ///< Views in the staging heap.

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
    std::uint32_t Graph = RenderGraph::kNone;

    RendererDetail::ReflectionProbePlanner Planner;
    std::uint32_t WantedSize = 0, WantedCount = 0; ///< What the cubes were last fitted for.
    std::uint32_t Size = 0, Count = 0, Levels = 0;
    RendererDetail::LightingSignature Light;
    RendererDetail::SettlingScene Settling;
    bool CaptureAll = false; ///< Every probe looks again: what it sees has new light of its own.

    std::vector<Capture> Captures; ///< Only grows.
    std::uint32_t CaptureCount = 0;
    CaptureStatistics Statistics;
};

} // namespace Engine
