#pragma once

#include "RHI/Resources.h"
#include "RHI/SwapChain.h"
#include "Renderer/RenderContext.h"
#include "Renderer/RenderGraph.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace Engine {

namespace RendererDetail {

/// The depth pyramid for a picture: powers of two from half its size down to one texel.
struct HiZLayout {
    std::uint32_t Width = 1, Height = 1, Mips = 1;
    bool operator==(const HiZLayout&) const = default;
};
HiZLayout LayOutHiZ(std::uint32_t width, std::uint32_t height);

} // namespace RendererDetail

/// Drawing that the GPU decides on: what hides behind other things is left out. Draws come in batches by their
/// pipelines, and batches in chunks of 256.
struct OcclusionState {
    static constexpr std::uint32_t kBatches = 4, kChunk = 256, kMostChunks = 1024;
    static constexpr std::uint32_t kCheckedDraws = 16384; ///< In a frame.

    /// 2 x clipped + double-sided.
    static std::uint32_t BatchOf(const CameraDraw& draw) {
        const bool clipped = (draw.Flags & kItemAlphaTested) || draw.Fade != 0;
        return (clipped ? 2 : 0) + (draw.Flags & kItemDoubleSided ? 1 : 0);
    }

    /// A draw that the check looks at.
    struct CheckRecord {
        std::uint32_t Item = 0, Mesh = 0, Flags = 0, Fade = 0;
    };

    ComPtr<ID3D12RootSignature> RootSignature;
    ComPtr<ID3D12PipelineState> ClassifyPipeline, ScanPipeline, CompactPipeline, HiZPipeline;
    ComPtr<ID3D12CommandSignature> CommandSignature;

    // One for each frame in flight.
    std::array<ComPtr<ID3D12Resource>, RHI::kFramesInFlight> Upload, CountsReadback;
    std::array<std::byte*, RHI::kFramesInFlight> UploadMapped{};
    std::array<std::uint64_t, RHI::kFramesInFlight> UploadSize{};
    std::array<std::uint32_t, RHI::kFramesInFlight> PendingCounts{}; ///< Draws handed over; the top bit tells culling.
    std::array<bool, RHI::kFramesInFlight> CheckPending{};
    std::array<std::vector<CheckRecord>, RHI::kFramesInFlight> CheckRecords;
    ComPtr<ID3D12QueryHeap> CheckQueries;
    ComPtr<ID3D12Resource> CheckReadback;

    ComPtr<ID3D12Resource> Draws, Candidates, Lists, RecordFlags, Chunks, Counts, Visibility;
    std::array<std::uint32_t, kBatches> BatchCounts{};
    std::array<std::uint32_t, kBatches + 1> BatchStarts{}; ///< Chunks; the last is their number.
    std::uint32_t ChunkCount = 0, SlotCount = 0;
    std::uint64_t DrawBytes = 0;
    std::array<std::uint32_t, 16> Constants{};
    std::vector<std::uint32_t> PlaceInBatch; ///< Of each camera draw.
    bool CullThisFrame = false, HistoryValid = false;
    std::uint32_t DrawCapacity = 0, VisibilityCapacity = 0;

    ComPtr<ID3D12Resource> HiZ;
    D3D12_RESOURCE_STATES HiZState = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
    std::uint64_t HiZSize = 0;
    RendererDetail::HiZLayout HiZLayout;
    std::uint32_t DescriptorBase = 0; ///< Nineteen places of the bindless table.
    std::uint32_t GraphLists = RenderGraph::kNone, GraphCounts = RenderGraph::kNone;

    // What the GPU reported last.
    std::uint32_t DrawnCount = 0, OccludedCount = 0;
    std::uint64_t TrianglesDrawn = 0;

    // Of the check, since start-up.
    std::uint32_t FramesChecked = 0, FramesWithSamples = 0;
    std::uint64_t Samples = 0, MostSamples = 0;
};

/// Lets the GPU leave out what hides behind other things.
class OcclusionCulling {
public:
    OcclusionCulling(RenderContext& context, const std::vector<CameraDraw>& draws);
    ~OcclusionCulling();

    void CreatePipelines(PipelineQueue& queue);
    void CreateHiZ(std::uint32_t width, std::uint32_t height);

    bool Prepare(const SceneView& view, FrameContext& frame);
    void AddPasses(FrameContext& frame, const SceneView& view);
    /// For the pass that calls DrawLists.
    void UseLists(RenderGraph::PassHandle& pass) const;
    void DrawLists(ID3D12GraphicsCommandList4* list, const SceneView& view, FrameContext& frame);
    void AddReadbackPass(FrameContext& frame);
    void ReadResults(std::uint32_t frameSlot);

private:
    ComPtr<ID3D12Resource> CreateBuffer(std::uint64_t size, bool written, const char* name) const;
    void CreateBuffers();
    void GrowBuffers(const SceneView& view, FrameContext& frame);
    void FillUpload(const SceneView& view, const FrameContext& frame);
    void Bind(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void DispatchLists(ID3D12GraphicsCommandList4* list, std::uint32_t pass);
    void BuildHiZ(ID3D12GraphicsCommandList4* list);
    void DrawBatch(ID3D12GraphicsCommandList4* list, std::uint32_t index, std::uint32_t batch);
    void DrawDepth(ID3D12GraphicsCommandList4* list, std::uint32_t index);
    void Check(ID3D12GraphicsCommandList4* list, const SceneView& view, FrameContext& frame);
    void ReportCheck(const std::vector<OcclusionState::CheckRecord>& records, const std::uint64_t* samples);

    RenderContext& m_Context;
    const std::vector<CameraDraw>& m_Draws;
    OcclusionState m_Occlusion;
};

} // namespace Engine
