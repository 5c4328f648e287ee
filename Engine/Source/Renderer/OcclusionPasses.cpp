/*
 * Adds the culling and depth passes to the render graph, draws from the lists that the GPU filled
 * and reads the counts back. The depth of list 0 is drawn first; with culling on, a pyramid is
 * built from it, the list shaders run again and list 1 adds its depth. DrawLists then shades list
 * 2, or list 0 without culling. Prepare must have returned true, and AddPasses must precede
 * UseLists and AddReadbackPass, which use its graph handles. ReadResults takes the numbers once
 * the GPU is done with the frame slot.
 */
#include "Core/Log.h"
#include "Renderer/Occlusion.h"

#include <algorithm>
#include <cstring>

// The passes that find out what is hidden and draw the rest, and what the processor learns from them.
namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kComputeRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kComputeWrite = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr D3D12_RESOURCE_STATES kArguments = D3D12_RESOURCE_STATE_INDIRECT_ARGUMENT;
constexpr D3D12_RESOURCE_STATES kDepthWrite = D3D12_RESOURCE_STATE_DEPTH_WRITE;
// kCulledBit has to equal the bit with which Prepare marks PendingCounts.
constexpr std::uint32_t kCommandBytes = 200, kCandidateBytes = 32, kCulledBit = 0x80000000;
// Tested before an entry is added, so the text can end up somewhat longer.
constexpr std::size_t kLongestDetail = 400;
constexpr std::uint32_t kMostWarnings = 20;

} // namespace

// The passes are recorded later and hold references to frame and view, so both must live until
// then. Hi-Z, the second culling round and the late prepass rely on root signatures, bindings and
// the viewport set by the passes before them, so they have to follow those on the same command
// list.
void OcclusionCulling::AddPasses(FrameContext& frame, const SceneView& view) {
    OcclusionState& occ = m_Occlusion;
    const auto import = [this](const char* name, const ComPtr<ID3D12Resource>& buffer) {
        return m_Context.Graph.ImportBuffer(name, buffer.Get());
    };
    const std::uint32_t draws = import("Occlusion draws", occ.Draws);
    const std::uint32_t candidates = import("Occlusion candidates", occ.Candidates);
    const std::uint32_t lists = occ.GraphLists = import("Indirect draw lists", occ.Lists);
    const std::uint32_t flags = import("Occlusion record flags", occ.RecordFlags);
    const std::uint32_t chunks = import("Occlusion chunks", occ.Chunks);
    const std::uint32_t counts = occ.GraphCounts = import("Occlusion counts", occ.Counts);
    const std::uint32_t visibility = import("Occlusion visibility", occ.Visibility);
    // The pyramid's state lasts from frame to frame in HiZState, so the graph gets a pointer to
    // it.
    const std::uint32_t pyramid =
        m_Context.Graph.ImportResource("Hi-Z pyramid", occ.HiZ.Get(), &occ.HiZState, occ.HiZSize);
    // Both rounds of the list shaders touch the same buffers and share these declarations.
    const auto useLists = [=](RenderGraph::PassHandle pass) {
        pass.Use(draws, kComputeRead, RenderGraph::Read).Use(candidates, kComputeRead, RenderGraph::Read);
        for (const std::uint32_t buffer : {lists, counts, flags, chunks, visibility})
            pass.Use(buffer, kComputeWrite, RenderGraph::ReadWrite);
        return pass;
    };

    m_Context.Graph
        .AddPass(
            "Occlusion upload",
            [this, &frame, &view](ID3D12GraphicsCommandList4* list) {
                // Filled while the pass is recorded, not when it is added, so the meshes' views
                // and poses are read as they are then.
                FillUpload(view, frame);
                const OcclusionState& o = m_Occlusion;
                ID3D12Resource* const upload = o.Upload[frame.Index].Get();
                list->CopyBufferRegion(o.Draws.Get(), 0, upload, 0, o.DrawBytes);
                // The upload buffer holds the commands first and the candidates from DrawBytes on,
                // as GrowBuffers laid it out.
                list->CopyBufferRegion(o.Candidates.Get(), 0, upload, o.DrawBytes,
                                       std::uint64_t{o.SlotCount} * kCandidateBytes);
            },
            0)
        .Use(draws, D3D12_RESOURCE_STATE_COPY_DEST, RenderGraph::Write)
        .Use(candidates, D3D12_RESOURCE_STATE_COPY_DEST, RenderGraph::Write);
    useLists(m_Context.Graph.AddPass(
        "Occlusion lists (early)",
        [this, &frame](ID3D12GraphicsCommandList4* list) {
            Bind(list, frame);
            DispatchLists(list, 0);
        },
        0));
    m_Context.Graph
        .AddPass(
            "Depth prepass",
            [this, &frame](ID3D12GraphicsCommandList4* list) {
                m_Context.BindMainRootSignature(list, frame);
                SetViewport(list, 0, 0, m_Context.Targets.Render.Width, m_Context.Targets.Render.Height);
                // Clearing to 0 makes 0 the farthest depth.
                list->ClearDepthStencilView(m_Context.Targets.DepthDsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
                DrawDepth(list, 0);
            },
            RenderGraph::Timed)
        .Use(lists, kArguments, RenderGraph::Read)
        .Use(counts, kArguments, RenderGraph::Read)
        .Use(m_Context.Shared.Depth, kDepthWrite, RenderGraph::Clear);
    // Without culling list 0 serves both depth and shading, so neither a pyramid nor a second
    // round is needed.
    if (!occ.CullThisFrame) return;

    m_Context.Graph
        .AddPass(
            "Hi-Z", [this](ID3D12GraphicsCommandList4* list) { BuildHiZ(list); }, 0)
        .Use(m_Context.Shared.Depth, kComputeRead, RenderGraph::Read)
        .Use(pyramid, kComputeWrite, RenderGraph::Write);
    useLists(m_Context.Graph.AddPass(
                 "Occlusion culling", [this](ID3D12GraphicsCommandList4* list) { DispatchLists(list, 1); },
                 RenderGraph::Timed))
        .Use(pyramid, kComputeRead, RenderGraph::Read);
    // Adds to the depth of the first prepass, so the depth is declared as read and written and
    // isn't cleared.
    m_Context.Graph
        .AddPass(
            "Depth prepass (late)", [this](ID3D12GraphicsCommandList4* list) { DrawDepth(list, 1); },
            RenderGraph::Timed)
        .Use(lists, kArguments, RenderGraph::Read)
        .Use(counts, kArguments, RenderGraph::Read)
        .Use(m_Context.Shared.Depth, kDepthWrite, RenderGraph::ReadWrite);
}

// Leaves the compute bindings in place for DispatchLists and BuildHiZ, which change just
// parameters 1 and 10.
void OcclusionCulling::Bind(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    const OcclusionState& occ = m_Occlusion;
    m_Context.BindMainRootSignature(list, frame);
    list->SetComputeRootSignature(occ.RootSignature.Get());
    list->SetComputeRootConstantBufferView(0, frame.ConstantBuffer->GetGPUVirtualAddress());
    list->SetComputeRoot32BitConstants(1, static_cast<UINT>(occ.Constants.size()), occ.Constants.data(), 0);
    list->SetComputeRootShaderResourceView(2, occ.Draws->GetGPUVirtualAddress());
    list->SetComputeRootShaderResourceView(3, occ.Candidates->GetGPUVirtualAddress());
    // The order of the buffers decides their registers: record flags 0, chunks 1, lists 2, counts
    // 3, visibility 4.
    UINT parameter = 4;
    for (ID3D12Resource* buffer :
         {occ.RecordFlags.Get(), occ.Chunks.Get(), occ.Lists.Get(), occ.Counts.Get(), occ.Visibility.Get()})
        list->SetComputeRootUnorderedAccessView(parameter++, buffer->GetGPUVirtualAddress());
    list->SetComputeRootDescriptorTable(9, m_Context.Bindless.At(occ.DescriptorBase).Gpu);
    // Starts on the empty view, so the second entry of the table is level 0.
    list->SetComputeRootDescriptorTable(10, m_Context.Bindless.At(occ.DescriptorBase + 2).Gpu);
}

void OcclusionCulling::DispatchLists(ID3D12GraphicsCommandList4* list, std::uint32_t pass) {
    const OcclusionState& occ = m_Occlusion;
    // A copy, as the pass number differs between the rounds. Setting all 16 words again also
    // clears the level that BuildHiZ left in word 10.
    std::array<std::uint32_t, 16> constants = occ.Constants;
    constants[0] = pass;
    list->SetComputeRoot32BitConstants(1, static_cast<UINT>(constants.size()), constants.data(), 0);
    // The three shaders work on the same buffers, so the writes of one have to be finished before
    // the next starts.
    const auto run = [&](const ComPtr<ID3D12PipelineState>& pipeline, std::uint32_t groups) {
        list->SetPipelineState(pipeline.Get());
        list->Dispatch(groups, 1, 1);
        RHI::WaitForWrites(list);
    };
    // Classify and compact get one group for each chunk, the scan a single group: 5 chunks give 5,
    // 1 and 5.
    run(occ.ClassifyPipeline, occ.ChunkCount);
    run(occ.ScanPipeline, 1);
    run(occ.CompactPipeline, occ.ChunkCount);
}

void OcclusionCulling::BuildHiZ(ID3D12GraphicsCommandList4* list) {
    const OcclusionState& occ = m_Occlusion;
    list->SetPipelineState(occ.HiZPipeline.Get());
    // Rounds up twice, to whole texels of the level and then to whole groups of 8. A width of 1024
    // gives 128 groups at level 0, 16 at level 3 and 1 at level 10, so a dispatch is never empty.
    const auto groups = [](std::uint32_t size, std::uint32_t level) {
        return (((size + (1u << level) - 1) >> level) + 7) / 8;
    };
    for (std::uint32_t level = 0; level < occ.HiZLayout.Mips; ++level) {
        // Word 10 of the constants is the level.
        list->SetComputeRoot32BitConstant(1, level, 10);
        // Moving the table by one place shows the shader the level before and the level to write.
        // Level 3 gets the views at DescriptorBase + 5 and + 6.
        list->SetComputeRootDescriptorTable(10, m_Context.Bindless.At(occ.DescriptorBase + 2 + level).Gpu);
        list->Dispatch(groups(occ.HiZLayout.Width, level), groups(occ.HiZLayout.Height, level), 1);
        RHI::WaitForWrites(list);
    }
    // The culling round that follows sets no tables itself, so this one goes back to where Bind
    // had it.
    list->SetComputeRootDescriptorTable(10, m_Context.Bindless.At(occ.DescriptorBase + 2).Gpu);
}

/// Issues the draws of one list, `count` telling where the GPU wrote their number.
void OcclusionCulling::DrawBatch(ID3D12GraphicsCommandList4* list, std::uint32_t index, std::uint32_t batch) {
    const OcclusionState& occ = m_Occlusion;
    // With room for 4096 draws, list 1 of a batch that starts at chunk 2 begins at command 4608,
    // which is byte 921600.
    const std::uint64_t first =
        std::uint64_t{index} * occ.DrawCapacity + OcclusionState::kChunk * occ.BatchStarts[batch];
    // ExecuteIndirect takes the smaller of BatchCounts and the GPU's own count. The counts lie
    // four words to a list, so batch 1 of list 1 reads its count at byte 20.
    list->ExecuteIndirect(occ.CommandSignature.Get(), occ.BatchCounts[batch], occ.Lists.Get(), first * kCommandBytes,
                          occ.Counts.Get(), 16 * index + 4 * batch);
}

// Draws the early list, 0, or the late one, 1, into the depth alone. The main root signature and
// the viewport have to be set already.
void OcclusionCulling::DrawDepth(ID3D12GraphicsCommandList4* list, std::uint32_t index) {
    list->OMSetRenderTargets(0, nullptr, FALSE, &m_Context.Targets.DepthDsv);
    for (std::uint32_t batch = 0; batch < OcclusionState::kBatches; ++batch) {
        if (m_Occlusion.BatchCounts[batch] == 0) continue;
        list->SetPipelineState(m_Context.Pipelines.Depth[batch].Get());
        DrawBatch(list, index, batch);
    }
}

// The handles come from this frame's AddPasses. The declaration brings both buffers into the state
// that ExecuteIndirect needs.
void OcclusionCulling::UseLists(RenderGraph::PassHandle& pass) const {
    pass.Use(m_Occlusion.GraphLists, kArguments, RenderGraph::Read);
    pass.Use(m_Occlusion.GraphCounts, kArguments, RenderGraph::Read);
}

/// Shades what the depth passes left in front. The targets and the main root signature are bound.
void OcclusionCulling::DrawLists(ID3D12GraphicsCommandList4* list, const SceneView& view, FrameContext& frame) {
    const OcclusionState& occ = m_Occlusion;
    const LitPipelines& pipelines = m_Context.GetLitPipelines();
    for (std::uint32_t batch = 0; batch < OcclusionState::kBatches; ++batch) {
        if (occ.BatchCounts[batch] == 0) continue;
        // The low bit of the batch means double-sided. Clipped draws share the pipelines of the
        // solid ones here, while DrawDepth has one for each batch.
        list->SetPipelineState((batch & 1 ? pipelines.EqualDoubleSided : pipelines.Equal).Get());
        // ReadResults counts the same list: words 8 to 11 with culling, 0 to 3 without.
        DrawBatch(list, occ.CullThisFrame ? 2 : 0, batch);
    }
    // Comes last because it unbinds the colour targets and replaces the pipeline, the vertex and
    // index buffers and the root constants.
    if (m_Context.Settings.CheckOcclusion && occ.CullThisFrame) Check(list, view, frame);
}

// ---- What the processor learns -----------------------------------------------------------------------------------

void OcclusionCulling::AddReadbackPass(FrameContext& frame) {
    m_Context.Graph
        .AddPass(
            "Occlusion readback",
            [this, &frame](ID3D12GraphicsCommandList4* list) {
                // Goes to the buffer of this frame index, where ReadResults looks for it. The pass
                // has to follow the last one that writes the counts.
                list->CopyBufferRegion(m_Occlusion.CountsReadback[frame.Index].Get(), 0, m_Occlusion.Counts.Get(), 0,
                                       64);
            },
            0)
        .Use(m_Occlusion.GraphCounts, D3D12_RESOURCE_STATE_COPY_SOURCE, RenderGraph::Read);
}

/// Draws everything once more against the finished depth: something that was left out must have no pixel before it.
void OcclusionCulling::Check(ID3D12GraphicsCommandList4* list, const SceneView& view, FrameContext& frame) {
    OcclusionState& occ = m_Occlusion;
    std::vector<OcclusionState::CheckRecord>& records = occ.CheckRecords[frame.Index];
    // Frame index 1 has queries 16384 to 32767.
    const std::uint32_t firstQuery = frame.Index * OcclusionState::kCheckedDraws;
    list->OMSetRenderTargets(0, nullptr, FALSE, &m_Context.Targets.DepthDsv);
    records.clear();
    // Record n belongs to query firstQuery + n, which lets ReportCheck name the draw behind a
    // count. Draws past the first 16384 aren't checked.
    for (std::size_t i = 0; i < m_Draws.size() && records.size() < OcclusionState::kCheckedDraws; ++i) {
        const CameraDraw& draw = m_Draws[i];
        const std::uint32_t batch = OcclusionState::BatchOf(draw);
        // A draw that Prepare cut off was in no list; checking it could report it as wrongly
        // hidden.
        if (occ.PlaceInBatch[i] >= occ.BatchCounts[batch]) continue;
        const auto query = firstQuery + static_cast<std::uint32_t>(records.size());
        records.push_back({draw.Item, draw.Mesh, draw.Flags, draw.Fade});

        // This type of query counts the samples that pass, so the report can tell how much was
        // missing.
        list->BeginQuery(occ.CheckQueries.Get(), D3D12_QUERY_TYPE_OCCLUSION, query);
        list->SetPipelineState(m_Context.Pipelines.Check[batch].Get());
        DrawConstants constants;
        m_Context.FillDrawConstants(view, draw, constants);
        // The same root parameter and 32 values that an indirect command sets.
        list->SetGraphicsRoot32BitConstants(1, sizeof constants / 4, &constants, 0);
        const MeshEntry& mesh = m_Context.Meshes.Entries[draw.Mesh];
        // Unlike FillUpload this looks up no earlier pose, as just the depth test counts here.
        const D3D12_VERTEX_BUFFER_VIEW streams[] = {mesh.VertexView, mesh.VertexView};
        list->IASetVertexBuffers(0, 2, streams);
        list->IASetIndexBuffer(&mesh.IndexView);
        list->DrawIndexedInstanced(mesh.IndexCount, 1, 0, 0, 0);
        list->EndQuery(occ.CheckQueries.Get(), D3D12_QUERY_TYPE_OCCLUSION, query);
    }
    // A result takes 8 bytes, so those of frame index 1 start at byte 131072.
    if (!records.empty())
        list->ResolveQueryData(occ.CheckQueries.Get(), D3D12_QUERY_TYPE_OCCLUSION, firstQuery,
                               static_cast<UINT>(records.size()), occ.CheckReadback.Get(),
                               std::uint64_t{firstQuery} * sizeof(std::uint64_t));
    // Set even without records, so such a frame still counts as checked.
    occ.CheckPending[frame.Index] = true;
}

// Needs the GPU to have finished the frame that last used this slot, and has to run before Prepare
// writes the slot's PendingCounts anew. Both pending marks are cleared as they are taken, so a
// result is counted once.
void OcclusionCulling::ReadResults(std::uint32_t frameSlot) {
    OcclusionState& occ = m_Occlusion;
    // An empty range tells Unmap that the processor changed nothing.
    const D3D12_RANGE nothingWritten{};
    void* mapped = nullptr;
    if (std::exchange(occ.CheckPending[frameSlot], false)) {
        const std::vector<OcclusionState::CheckRecord>& records = occ.CheckRecords[frameSlot];
        const std::size_t begin = std::size_t{frameSlot} * OcclusionState::kCheckedDraws * sizeof(std::uint64_t);
        const D3D12_RANGE range{begin, begin + records.size() * sizeof(std::uint64_t)};
        if (SUCCEEDED(occ.CheckReadback->Map(0, &range, &mapped))) {
            // Map returns the start of the buffer whatever range was asked for, so the offset is
            // added here.
            ReportCheck(records, reinterpret_cast<const std::uint64_t*>(static_cast<std::byte*>(mapped) + begin));
            occ.CheckReadback->Unmap(0, &nothingWritten);
        }
    }

    const std::uint32_t pending = std::exchange(occ.PendingCounts[frameSlot], 0);
    const D3D12_RANGE range{0, 64};
    // Zero means that no draws were handed over with this slot. The last numbers then stay, as
    // they do when mapping fails.
    if (pending == 0 || FAILED(occ.CountsReadback[frameSlot]->Map(0, &range, &mapped))) return;
    std::array<std::uint32_t, 16> words;
    std::memcpy(words.data(), mapped, sizeof words);
    occ.CountsReadback[frameSlot]->Unmap(0, &nothingWritten);
    // A pending value of 0x800003E8 means 1000 draws with culling, counted from word 8 on; if 700
    // were drawn, 300 were hidden.
    const std::uint32_t total = pending & ~kCulledBit, first = pending & kCulledBit ? 8 : 0;
    occ.DrawnCount = words[first] + words[first + 1] + words[first + 2] + words[first + 3];
    // Taking the smaller number keeps the unsigned difference from wrapping should the count
    // exceed the total.
    occ.OccludedCount = total - std::min(total, occ.DrawnCount);
    occ.TrianglesDrawn = words[12];
}

// Expects one sample count for each record, in the same order.
void OcclusionCulling::ReportCheck(const std::vector<OcclusionState::CheckRecord>& records,
                                   const std::uint64_t* samples) {
    OcclusionState& occ = m_Occlusion;
    std::uint64_t sum = 0;
    std::string detail;
    for (std::size_t i = 0; i < records.size(); ++i) {
        // Added before the skip below, so the sum stays complete when the text is full.
        sum += samples[i];
        if (samples[i] == 0 || detail.size() >= kLongestDetail) continue;
        const OcclusionState::CheckRecord& record = records[i];
        detail += fmt::format(" item {} (mesh {}, flags {:#x}, fade {:#x}): {};", record.Item, record.Mesh,
                              record.Flags, record.Fade, samples[i]);
    }
    ++occ.FramesChecked;
    occ.Samples += sum;
    occ.MostSamples = std::max(occ.MostSamples, sum);
    // The order of the tests matters: the counter rises only for frames with samples, and goes on
    // after the 20 warnings for the totals that the destructor logs.
    if (sum > 0 && occ.FramesWithSamples++ < kMostWarnings)
        Log(LogLevel::Warn, LogCategory::Renderer,
            "Occlusion check: {} samples of culled draws in front of the depth:{}", sum, detail);
}

} // namespace Engine
