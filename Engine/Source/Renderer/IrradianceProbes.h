#pragma once

#include "Renderer/FrameConstants.h"
#include "Renderer/IrradiancePlanning.h"
#include "Renderer/LightingSignature.h"
#include "Renderer/ProbeCaptures.h"
#include "Renderer/RenderContext.h"
#include "Renderer/RenderGraph.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// Light that surfaces throw at each other: volumes full of small probes that look around now and then.
struct IrradianceProbes {
    static constexpr std::uint32_t kVolumes = 32;
    static constexpr std::uint32_t kMostCaptures = 32; ///< In one frame.
    static constexpr std::uint32_t kFaceSide = 16;     ///< Pixels.
    static constexpr std::uint32_t kProbeBytes = 64;
    enum StagingView : std::uint32_t { kFacesRead, kProbesWrite, kProbesRead, kVolumeWrite }; ///< The last: 32 of them.

    enum ProbeState : std::uint8_t { kCaptured = 1, kStale = 2, kProvisional = 4 };

    /// A volume that has its place and its texture.
    struct Volume {
        IrradianceVolume Box;
        RendererDetail::ProbeGrid Grid;
        std::uint32_t Offset = 0;
        std::vector<std::uint8_t> States; ///< ProbeState bits of each probe.
        std::uint32_t Captured = 0;
        std::uint32_t Cursor = 0; ///< Where the search for stale probes goes on.
        float Distance = 0;
        bool Wanted = false;
        std::uint32_t Slot = 0; ///< Of its texture.
        ComPtr<ID3D12Resource> Texture;
        D3D12_RESOURCE_STATES State = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
        std::uint64_t Bytes = 0;

        bool IsComplete() const { return Captured == Grid.Count(); }
    };

    /// A texture that frames in flight may still read.
    struct Release {
        std::uint32_t Slot = 0, Frame = 0;
        ComPtr<ID3D12Resource> Texture;
    };

    struct Capture {
        std::uint32_t Volume = 0, Probe = 0;
        DirectX::XMFLOAT3 Position;
        std::array<DirectX::XMFLOAT4X4, 6> Faces; ///< For culling.
        std::array<ProbeItems, 6> Items;
    };

    ComPtr<ID3D12PipelineState> CapturePipeline, Project, Resolve;
    RHI::DescriptorHeap Staging, Rtv, Dsv;
    ComPtr<ID3D12Resource> Buffer, MoveScratch, Faces;
    D3D12_RESOURCE_STATES BufferState = D3D12_RESOURCE_STATE_COMMON, MoveScratchState = D3D12_RESOURCE_STATE_COMMON;
    DepthMap Depth, ShadowMap;
    MappedBuffers FaceBuffers, Constants;
    std::uint32_t ShadowSlot = 0, FaceSlots = 0, VolumeSlots = 0; ///< In the bindless table.
    std::uint64_t BufferBytes = 0, CaptureBytes = 0, VolumeBytes = 0;

    float Spacing = 0; ///< That the volumes are laid out with.
    RendererDetail::ProbeBufferAllocator Allocator;
    std::vector<Volume> Volumes;
    std::vector<std::uint32_t> FreeSlots; ///< The next one to take is last.
    std::vector<Release> Releases;
    RendererDetail::LightingSignature Light;
    RendererDetail::SettlingScene Settling;

    // Of this frame.
    std::vector<Capture> Captures; ///< Only grows.
    std::uint32_t CaptureCount = 0, Budget = 0;
    RendererDetail::Bounds CaptureBox; ///< Around the captured probes.
    ProbeShadow Shadow;
    std::vector<std::uint32_t> ToResolve; ///< Volumes whose texture changes.
    std::vector<RendererDetail::ProbeMove> Moves;
    std::vector<RendererDetail::IrradianceVolumeGpu> Shading; ///< Complete volumes, those that take precedence first.

    bool HasNewLight = false; ///< A volume is complete or up to date again: reflection probes should look again.

    CaptureStatistics Statistics;
    float MillisecondsAProbe = 0; ///< On average; 0 until measured.
};

/// Keeps the light that surfaces throw at each other current: places the volumes, lets probes look, tells the shaders.
class IrradianceProbePass {
public:
    IrradianceProbePass(RenderContext& context, const ProbeCaptures& captures);

    void CreatePipelines(PipelineQueue& queue);
    void Prepare(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void AddPasses(FrameContext& frame, const SceneView& view);
    void ReportCaptures(std::uint32_t frameSlot);
    IrradianceProbes& GetProbes() { return m_Irradiance; }

private:
    // IrradianceProbes.cpp
    bool IsOn() const;
    void PlaceVolumes(const SceneView& view);
    bool TryAddCapture(std::uint32_t volume, std::uint32_t probe);
    void ChooseCaptures();
    void CommitCaptures();
    void PrepareCaptures(const SceneView& view, FrameContext& frame, const RendererDetail::FrameConstants& constants);
    void ListVolumes(RendererDetail::FrameConstants& constants);

    // IrradianceCaptures.cpp
    void CreateResources(std::uint32_t capacity);
    void CreateTargets();
    void AddIrradianceVolume(const RendererDetail::VolumeLayout& layout);
    void RemoveIrradianceVolume(std::size_t index);
    void AddMoves();
    void CollectItems(const SceneView& view);
    void RecordFaces(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view);
    void Project(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void ResolveVolumes(ID3D12GraphicsCommandList4* list);

    RenderContext& m_Context;
    const ProbeCaptures& m_ProbeCaptures;
    IrradianceProbes m_Irradiance;
};

} // namespace Engine
