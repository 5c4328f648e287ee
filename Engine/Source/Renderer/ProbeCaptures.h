#pragma once

#include "RHI/SwapChain.h"
#include "Renderer/Culling.h"
#include "Renderer/RenderContext.h"
#include "Renderer/SunShadows.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// A scene item as probes draw it.
struct ProbeItem {
    std::uint32_t Item = 0, Mesh = 0;
    bool DoubleSided = false, AlphaTested = false;
    bool CastsShadows = false, Visible = false;
    float MaximumDistance = 0; ///< 0: seen from anywhere.
    RendererDetail::Bounds Box;
};
using ProbeItems = std::vector<ProbeItem>;

/// The sun's shadows around some probes, drawn for their captures alone.
struct ProbeShadow {
    static constexpr std::uint32_t kResolution = 1024;

    std::uint32_t Resolution = kResolution;
    bool Valid = false; ///< False without sunlight.
    ShadowCascade Cascade;
    ProbeItems Casters;
};

/// Memory of each frame in flight that the processor fills and the GPU reads; always mapped.
struct MappedBuffers {
    std::array<ComPtr<ID3D12Resource>, RHI::kFramesInFlight> Buffers;
    std::array<std::byte*, RHI::kFramesInFlight> Data{};

    void Create(ID3D12Device* device, std::uint64_t bytes, const char* name);
    D3D12_GPU_VIRTUAL_ADDRESS Address(std::uint32_t frame) const { return Buffers[frame]->GetGPUVirtualAddress(); }
};

/// What captures cost, for the log and for their budget. A burst is a run of frames with captures.
struct CaptureStatistics {
    std::array<std::uint32_t, RHI::kFramesInFlight> Recorded{}; ///< Captures of the frames in flight.
    float Milliseconds = 0;                                     ///< Of the burst.
    float LongestFrame = 0;
    std::uint32_t Captures = 0, Frames = 0;

    void Add(float milliseconds, std::uint32_t captures);
    void Reset() { Milliseconds = LongestFrame = 0, Captures = Frames = 0; } ///< For the next burst.
};

/// What reflection probes, irradiance probes and camera feeds share when they look at the scene.
class ProbeCaptures {
public:
    ProbeCaptures(RenderContext& context, const SunShadows& sunShadows) : m_Context(context), m_Shadow(sunShadows) {}

    GraphicsPipelineDesc PipelineDesc(const char* name, const char* file) const;
    /// Things are still coming or going: what a probe sees now may not last.
    bool IsSceneChanging() const;

    void FillView(RendererDetail::FrameConstants& constants, const DirectX::XMFLOAT3& position,
                  std::uint32_t size) const;
    void FillLights(const SceneView& view, const DirectX::XMFLOAT3& from,
                    RendererDetail::FrameConstants& constants) const;
    /// Around a centre that moves, the shadows' edges stay where they are.
    void FitShadow(const SceneView& view, const DirectX::XMFLOAT3& center, float radius, std::uint32_t filterSamples,
                   std::uint32_t mapSlot, ProbeShadow& shadow, RendererDetail::FrameConstants& constants,
                   bool moves = false) const;
    /// What can be seen from outside the mechs. Probes leave out what moves, if the scene tells: a mech that passes by
    /// while one looks would stand in its mirror image for good.
    ProbeItems CollectItems(const SceneView& view, bool withMoving = false) const;
    void CollectCasters(const ProbeItems& items, ProbeShadow& shadow) const;
    void RecordShadow(ID3D12GraphicsCommandList4* list, const SceneView& view, const ProbeShadow& shadow, DepthMap& map,
                      D3D12_CPU_DESCRIPTOR_HANDLE dsv) const;
    void DrawItem(ID3D12GraphicsCommandList4* list, const SceneView& view, const ProbeItem& item,
                  std::uint32_t value) const;

private:
    RenderContext& m_Context;
    const SunShadows& m_Shadow;
};

} // namespace Engine
