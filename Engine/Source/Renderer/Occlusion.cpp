/*
 * Sorts the camera's draws into batches of chunks and writes an indirect command and a box for
 * each draw, from which compute shaders pick what to draw. CreatePipelines and CreateHiZ make the
 * lasting objects, and CreateHiZ has to run again when the depth buffer changes. A frame begins
 * with Prepare, which counts the batches, grows the buffers and fills the root constants. If it
 * returns true, FillUpload later writes the mapped upload buffer from the batch starts, DrawBytes
 * and constants that Prepare left in m_Occlusion, so m_Draws must not change between the two.
 */
#include "Renderer/Occlusion.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RootSignature.h"

#include <algorithm>
#include <bit>
#include <cstring>

// Preparing what the GPU chooses from. OcclusionPasses.cpp has the passes.
namespace Engine {

using namespace RendererDetail;

namespace {

// Both are the top bit, but of different words: kEmptySlot marks a Candidate's Look, kCulledBit an
// entry of PendingCounts.
constexpr std::uint32_t kEmptySlot = 0x80000000, kCulledBit = 0x80000000;
// Up to 4095 draws go to ParallelFor with their full number as the job size; from 4096 on the size
// is 1024.
constexpr int kDrawsPerJob = 1024, kFewestForJobs = 4096;

/// A draw as ExecuteIndirect takes it.
#pragma pack(push, 4)
struct IndirectCommand {
    // The order of the fields has to match the argument list in CreatePipelines. The constants
    // take 128 bytes, the two vertex views 32, the index view 16 and the draw 20, which makes 196.
    DrawConstants Constants;
    D3D12_VERTEX_BUFFER_VIEW Vertices, PreviousVertices;
    D3D12_INDEX_BUFFER_VIEW Indices;
    D3D12_DRAW_INDEXED_ARGUMENTS Draw;
    // Brings a command to 200 bytes, a multiple of eight, so that the 64-bit GPU addresses in an
    // array of commands stay aligned.
    std::uint32_t Unused = 0;
};
#pragma pack(pop)
// OcclusionPasses.cpp can't see these structures and repeats their sizes as kCommandBytes and
// kCandidateBytes, so the numbers change together.
static_assert(sizeof(IndirectCommand) == 200);

struct Candidate {
    DirectX::XMFLOAT3 Center;
    std::uint32_t Item = 0;
    DirectX::XMFLOAT3 Extent;
    // Place 5 gives 10, or 11 for a skinned item. Places must stay below 2 to the power of 30, or
    // the shift would reach the bit of kEmptySlot.
    std::uint32_t Look =
        0; ///< kEmptySlot, or 1 for things whose box doesn't hold them + 2 x the place in the last frame.
};
static_assert(sizeof(Candidate) == 32);

} // namespace

// Half the size is rounded up to a power of two, so halving stays exact down to one texel. 1920 x
// 1080 gives 960 and 540, both rounded to 1024, and 11 levels. The limit of 16 levels matches the
// number of views that CreateHiZ writes.
HiZLayout RendererDetail::LayOutHiZ(std::uint32_t width, std::uint32_t height) {
    const auto side = [](std::uint32_t size) { return std::bit_ceil(std::max(1u, (size + 1) / 2)); };
    HiZLayout layout{side(width), side(height)};
    layout.Mips = std::min(16u, static_cast<std::uint32_t>(std::bit_width(std::max(layout.Width, layout.Height))));
    return layout;
}

OcclusionCulling::OcclusionCulling(RenderContext& context, const std::vector<CameraDraw>& draws)
    : m_Context(context), m_Draws(draws) {
    // Two views to read, an empty one to write and 16 levels to write make 19. CreateHiZ fills
    // them.
    m_Occlusion.DescriptorBase = m_Context.Bindless.AllocateRange(19);
}

OcclusionCulling::~OcclusionCulling() {
    if (m_Occlusion.FramesChecked > 0)
        Log(LogLevel::Info, LogCategory::Renderer,
            "Occlusion check: {} frames, {} with culled draws in view ({} samples in all, {} at most)",
            m_Occlusion.FramesChecked, m_Occlusion.FramesWithSamples, m_Occlusion.Samples, m_Occlusion.MostSamples);
}

void OcclusionCulling::CreatePipelines(PipelineQueue& queue) {
    OcclusionState& occ = m_Occlusion;
    // The signatures and the fixed buffers are made once; a later call just queues the pipelines
    // again.
    if (!occ.RootSignature) {
        const D3D12_DESCRIPTOR_RANGE reads{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 2, 2, 4, 0};
        const D3D12_DESCRIPTOR_RANGE writes{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 2, 5, 4, 0};
        constexpr auto kRead = D3D12_ROOT_PARAMETER_TYPE_SRV, kWrite = D3D12_ROOT_PARAMETER_TYPE_UAV;
        // Bind sets these by index: 0 is the frame's constants, 1 the 16 values of
        // OcclusionState::Constants, 2 and 3 the buffers to read, 4 to 8 those to write, 9 and 10
        // the tables of texture views. A new order here needs the same change there, in
        // DispatchLists and in BuildHiZ.
        D3D12_ROOT_PARAMETER parameters[] = {RootView(D3D12_ROOT_PARAMETER_TYPE_CBV, 0),
                                             RootConstants(0, 16),
                                             RootView(kRead, 0, 4),
                                             RootView(kRead, 1, 4),
                                             RootView(kWrite, 0, 4),
                                             RootView(kWrite, 1, 4),
                                             RootView(kWrite, 2, 4),
                                             RootView(kWrite, 3, 4),
                                             RootView(kWrite, 4, 4),
                                             RootTable(1, &reads),
                                             RootTable(1, &writes)};
        // The frame's constant buffer takes register 0 too, so these constants need a space of
        // their own.
        parameters[1].Constants.RegisterSpace = 4;
        D3D12_ROOT_SIGNATURE_DESC desc;
        desc.NumParameters = std::size(parameters);
        desc.pParameters = parameters;
        occ.RootSignature = CreateRootSignature(m_Context.Device(), desc, "Occlusion Root Signature");

        // Follows IndirectCommand field by field, as the GPU reads the arguments packed in this
        // order.
        D3D12_INDIRECT_ARGUMENT_DESC arguments[5]{};
        arguments[0].Type = D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT;
        // Root parameter 1 of the main root signature gets 32 values, the 128 bytes of
        // DrawConstants.
        arguments[0].Constant = {1, 0, 32};
        for (UINT slot = 0; slot < 2; ++slot) {
            arguments[1 + slot].Type = D3D12_INDIRECT_ARGUMENT_TYPE_VERTEX_BUFFER_VIEW;
            arguments[1 + slot].VertexBuffer.Slot = slot;
        }
        arguments[3].Type = D3D12_INDIRECT_ARGUMENT_TYPE_INDEX_BUFFER_VIEW;
        arguments[4].Type = D3D12_INDIRECT_ARGUMENT_TYPE_DRAW_INDEXED;
        D3D12_COMMAND_SIGNATURE_DESC signature{};
        signature.ByteStride = sizeof(IndirectCommand);
        signature.NumArgumentDescs = std::size(arguments);
        signature.pArgumentDescs = arguments;
        // A command changes root constants, so the signature is tied to the main root signature,
        // which has to be bound when DrawBatch runs.
        D3D_CHECK(m_Context.Device()->CreateCommandSignature(&signature, m_Context.RootSignature.Get(),
                                                             IID_PPV_ARGS(&occ.CommandSignature)));
        occ.CommandSignature->SetName("Indirect Draw Signature");
        CreateBuffers();
    }
    const auto add = [&](ComPtr<ID3D12PipelineState>& pipeline, const char* entry, const char* name) {
        queue.Add(pipeline,
                  ComputePipelineDesc{name, {"Occlusion.hlsl", entry, "cs_5_1", {}}, occ.RootSignature.Get()});
    };
    add(occ.ClassifyPipeline, "CSClassify", "Occlusion Classify PSO");
    add(occ.ScanPipeline, "CSScan", "Occlusion Scan PSO");
    add(occ.CompactPipeline, "CSCompact", "Occlusion Compact PSO");
    add(occ.HiZPipeline, "CSHiZ", "Hi-Z PSO");
}

ComPtr<ID3D12Resource> OcclusionCulling::CreateBuffer(std::uint64_t size, bool written, const char* name) const {
    return RHI::CreateBuffer(m_Context.Device(), size, D3D12_HEAP_TYPE_DEFAULT,
                             written ? D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS : D3D12_RESOURCE_FLAG_NONE,
                             D3D12_RESOURCE_STATE_COMMON, name);
}

/// The buffers whose sizes never change.
void OcclusionCulling::CreateBuffers() {
    OcclusionState& occ = m_Occlusion;
    const auto createReadback = [this](std::uint64_t size, const char* name) {
        return RHI::CreateBuffer(m_Context.Device(), size, D3D12_HEAP_TYPE_READBACK, D3D12_RESOURCE_FLAG_NONE,
                                 D3D12_RESOURCE_STATE_COPY_DEST, name);
    };
    for (ComPtr<ID3D12Resource>& readback : occ.CountsReadback)
        readback = createReadback(64, "Occlusion Counts Readback");
    // Sixteen words: the draw counts of three lists with four batches each, then the triangles at
    // word 12.
    occ.Counts = CreateBuffer(64, true, "Occlusion Counts");
    occ.Chunks = CreateBuffer(OcclusionState::kMostChunks * 16, true, "Occlusion Chunks");
    D3D12_QUERY_HEAP_DESC queries;
    queries.Type = D3D12_QUERY_HEAP_TYPE_OCCLUSION;
    // Each frame in flight has a range of its own, so a new check doesn't overwrite results that
    // are still to be read.
    queries.Count = OcclusionState::kCheckedDraws * kFramesInFlight;
    D3D_CHECK(m_Context.Device()->CreateQueryHeap(&queries, IID_PPV_ARGS(&occ.CheckQueries)));
    occ.CheckReadback = createReadback(sizeof(std::uint64_t) * queries.Count, "Occlusion Check Readback");
}

/// Follows the depth buffer.
void OcclusionCulling::CreateHiZ(std::uint32_t width, std::uint32_t height) {
    OcclusionState& occ = m_Occlusion;
    // The old pyramid goes at once and not through a frame's Retire list, so the GPU must be done
    // with it before this call. The depth target must already have its new texture, since a view
    // of it is made below.
    occ.HiZ.Reset();
    occ.HiZLayout = LayOutHiZ(width, height);
    // Keeps the next Prepare from building on what was seen at the old size.
    occ.HistoryValid = false;
    occ.HiZState = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
    occ.HiZ = RHI::CreateTexture(m_Context.Device(),
                                 RHI::DescribeTexture(occ.HiZLayout.Width, occ.HiZLayout.Height, DXGI_FORMAT_R32_FLOAT,
                                                      D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS, occ.HiZLayout.Mips),
                                 occ.HiZState, "Hi-Z Pyramid");
    occ.HiZSize = RHI::AllocationSize(m_Context.Device(), occ.HiZ.Get());

    // To read: the depth and the pyramid. To write: nothing, then each level, so that a level and the one before it are
    // neighbours.
    D3D12_SHADER_RESOURCE_VIEW_DESC srv = RHI::DescribeView(DXGI_FORMAT_R32_FLOAT);
    m_Context.Device()->CreateShaderResourceView(m_Context.Targets.Depth.Texture.Get(), &srv,
                                                 m_Context.Bindless.Cpu(occ.DescriptorBase));
    srv.Texture2D.MipLevels = occ.HiZLayout.Mips;
    m_Context.Device()->CreateShaderResourceView(occ.HiZ.Get(), &srv, m_Context.Bindless.Cpu(occ.DescriptorBase + 1));
    D3D12_UNORDERED_ACCESS_VIEW_DESC uav{};
    uav.Format = DXGI_FORMAT_R32_FLOAT;
    uav.ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D;
    uav.Texture2D = {};
    // Level 0 has no level before it; this empty view takes that place.
    m_Context.Device()->CreateUnorderedAccessView(nullptr, nullptr, &uav,
                                                  m_Context.Bindless.Cpu(occ.DescriptorBase + 2));
    // Level i lies at DescriptorBase + 3 + i, so a table that starts at DescriptorBase + 2 + i
    // shows level i - 1 and then level i. Places past the last level repeat it, so that all 16
    // hold a valid view.
    for (std::uint32_t i = 0; i < 16; ++i) {
        uav.Texture2D.MipSlice = std::min(i, occ.HiZLayout.Mips - 1);
        m_Context.Device()->CreateUnorderedAccessView(occ.HiZ.Get(), nullptr, &uav,
                                                      m_Context.Bindless.Cpu(occ.DescriptorBase + 3 + i));
    }
}

/// Sorts the frame's draws into batches. False when there is nothing to draw.
bool OcclusionCulling::Prepare(const SceneView& view, FrameContext& frame) {
    OcclusionState& occ = m_Occlusion;
    constexpr std::uint32_t kChunk = OcclusionState::kChunk;
    occ.BatchCounts = {};
    occ.PlaceInBatch.resize(m_Draws.size());
    // The place is the draw's number within its batch, in the order of m_Draws. FillUpload derives
    // the slot from it.
    for (std::size_t i = 0; i < m_Draws.size(); ++i)
        occ.PlaceInBatch[i] = occ.BatchCounts[OcclusionState::BatchOf(m_Draws[i])]++;
    // Batches start on whole chunks. Counts of 300, 10, 0 and 257 take 2, 1, 0 and 2 chunks, so
    // the starts are 0, 2, 3, 3 and 5.
    const auto findStarts = [&] {
        occ.BatchStarts[0] = 0;
        for (std::uint32_t b = 0; b < OcclusionState::kBatches; ++b)
            occ.BatchStarts[b + 1] = occ.BatchStarts[b] + (occ.BatchCounts[b] + kChunk - 1) / kChunk;
        return occ.BatchStarts[OcclusionState::kBatches];
    };
    // Past 1024 chunks each batch is held to 256 chunks, or 65536 draws, so the sum fits whatever
    // the mix. Draws whose place lies beyond the lowered count are skipped later. The starts
    // depend on the counts and have to be found anew.
    if (findStarts() > OcclusionState::kMostChunks) {
        static bool s_Warned = false;
        if (!std::exchange(s_Warned, true))
            Log(LogLevel::Warn, LogCategory::Renderer,
                "{} camera draws: more than the GPU-driven passes take ({}), some aren't drawn", m_Draws.size(),
                OcclusionState::kMostChunks * kChunk);
        for (std::uint32_t& count : occ.BatchCounts)
            count = std::min(count, OcclusionState::kMostChunks / OcclusionState::kBatches * kChunk);
        findStarts();
    }
    occ.ChunkCount = occ.BatchStarts[OcclusionState::kBatches];
    occ.SlotCount = occ.ChunkCount * kChunk;
    occ.CullThisFrame = m_Context.Settings.Culling;
    // The constants stay as they were, so their old frame number makes the next frame start
    // without history.
    if (occ.SlotCount == 0) {
        m_Context.Statistics.Drawn = 0;
        return false;
    }
    // Has to come before the constants are filled: it may clear HistoryValid and raise
    // DrawCapacity.
    GrowBuffers(view, frame);

    // What was seen before a pause tells nothing of the last frame.
    const bool sawLastFrame = occ.HistoryValid && occ.Constants[1] == m_Context.FrameNumber;
    // Word 1 marks this frame and word 2 repeats the last frame's mark, or is 0 without history;
    // FillUpload tests it too. DispatchLists sets word 0 and BuildHiZ word 10 on the command list.
    occ.Constants = {0,
                     m_Context.FrameNumber + 1,
                     sawLastFrame && !m_Context.View.HistoryReset ? m_Context.FrameNumber : 0,
                     occ.ChunkCount,
                     occ.BatchStarts[0],
                     occ.BatchStarts[1],
                     occ.BatchStarts[2],
                     occ.BatchStarts[3],
                     occ.CullThisFrame,
                     occ.HiZLayout.Mips,
                     0,
                     occ.DrawCapacity,
                     m_Context.Targets.Render.Width,
                     m_Context.Targets.Render.Height,
                     occ.HiZLayout.Width,
                     occ.HiZLayout.Height};
    std::uint32_t total = 0;
    for (const std::uint32_t count : occ.BatchCounts) total += count;
    // The total is at most 262144, so the top bit is free to tell ReadResults which list's counts
    // to take.
    occ.PendingCounts[frame.Index] = total | (occ.CullThisFrame ? kCulledBit : 0);
    occ.HistoryValid = occ.CullThisFrame;
    // These are the numbers that ReadResults took last, so they belong to an earlier frame.
    m_Context.Statistics.Drawn = occ.DrawnCount;
    if (occ.CullThisFrame) {
        m_Context.Statistics.Occluded = occ.OccludedCount;
        m_Context.Statistics.Triangles = occ.TrianglesDrawn;
    }
    return true;
}

// Buffers get about half more than is needed and never shrink. Replaced ones go to the frame's
// Retire list, because the GPU may still use them for an earlier frame.
void OcclusionCulling::GrowBuffers(const SceneView& view, FrameContext& frame) {
    OcclusionState& occ = m_Occlusion;
    const auto replace = [&](ComPtr<ID3D12Resource>& buffer, std::uint64_t size, bool written, const char* name) {
        if (buffer) frame.Retire.push_back(std::move(buffer));
        buffer = CreateBuffer(size, written, name);
    };
    if (occ.SlotCount > occ.DrawCapacity) {
        // The slots are a multiple of 256, so rounding down can't go below what is needed: 4352
        // slots give 6528, rounded to 6400.
        occ.DrawCapacity = std::max(4096u, (occ.SlotCount + occ.SlotCount / 2) / 256 * 256);
        const std::uint64_t draws = occ.DrawCapacity;
        replace(occ.Draws, draws * sizeof(IndirectCommand), false, "Occlusion Draws");
        replace(occ.Candidates, draws * sizeof(Candidate), false, "Occlusion Candidates");
        // Three lists one after the other, each with room for DrawCapacity commands; DrawBatch
        // relies on this spacing.
        replace(occ.Lists, draws * sizeof(IndirectCommand) * 3, true, "Indirect Draw Lists");
        replace(occ.RecordFlags, draws * 4, true, "Occlusion Record Flags");
    }
    const auto items = static_cast<std::uint32_t>(view.Items.size());
    if (items > occ.VisibilityCapacity || !occ.Visibility) {
        occ.VisibilityCapacity = std::max({items + items / 2, 2 * occ.VisibilityCapacity, 1024u});
        replace(occ.Visibility, std::uint64_t{occ.VisibilityCapacity} * 4, true, "Occlusion Visibility");
        // Unlike the buffers above, this one carries knowledge from frame to frame, and its
        // replacement starts without it.
        occ.HistoryValid = false;
    }
    // The candidates follow the commands at this offset. With 1280 slots the commands take 256000
    // bytes and the candidates 40960 more.
    occ.DrawBytes = std::uint64_t{occ.SlotCount} * sizeof(IndirectCommand);
    const std::uint64_t needed = occ.DrawBytes + std::uint64_t{occ.SlotCount} * sizeof(Candidate);
    if (needed > occ.UploadSize[frame.Index]) {
        occ.UploadSize[frame.Index] = needed + needed / 2;
        // Replaced without retiring, so the GPU must have finished the last frame with this index.
        // The new buffer stays mapped for FillUpload.
        ComPtr<ID3D12Resource>& upload = occ.Upload[frame.Index];
        upload = RHI::CreateUploadBuffer(m_Context.Device(), occ.UploadSize[frame.Index], "Occlusion Upload");
        const D3D12_RANGE noRead{};
        D3D_CHECK(upload->Map(0, &noRead, reinterpret_cast<void**>(&occ.UploadMapped[frame.Index])));
    }
}

/// Writes every draw and its box to its slot.
void OcclusionCulling::FillUpload(const SceneView& view, const FrameContext& frame) {
    TraceScope scope("Indirect draws");
    const OcclusionState& occ = m_Occlusion;
    std::byte* const commands = occ.UploadMapped[frame.Index];
    std::byte* const candidates = commands + occ.DrawBytes;
    const bool knowsLastFrame = occ.Constants[2] != 0;
    const auto count = static_cast<int>(m_Draws.size());
    // The jobs need no lock, since batch and place together give each draw a slot of its own.
    ParallelFor("Indirect draws", count, count < kFewestForJobs ? count : kDrawsPerJob, [&](int first, int end) {
        for (int i = first; i < end; ++i) {
            const CameraDraw& draw = m_Draws[i];
            const std::uint32_t batch = OcclusionState::BatchOf(draw);
            // Left out by the limit in Prepare; its slot could lie in the next batch or past the
            // end.
            if (occ.PlaceInBatch[i] >= occ.BatchCounts[batch]) continue;
            // Place 10 in a batch that starts at chunk 2 gives slot 522.
            const std::size_t slot = OcclusionState::kChunk * occ.BatchStarts[batch] + occ.PlaceInBatch[i];
            const MeshEntry& mesh = m_Context.Meshes.Entries[draw.Mesh];
            IndirectCommand command;
            m_Context.FillDrawConstants(view, draw, command.Constants);
            command.Vertices = mesh.VertexView;
            // The stored pose counts only if it was copied in this frame. Otherwise the present
            // vertices serve as the previous ones too.
            command.PreviousVertices =
                mesh.PreviousPose && mesh.SkinnedFrame == m_Context.FrameNumber ? mesh.PreviousView : mesh.VertexView;
            command.Indices = mesh.IndexView;
            command.Draw = {mesh.IndexCount, 1, 0, 0, 0};
            // Item numbers may differ between frames, so the candidate names the item's number in
            // the last one. A new item falls back on its present number, as does each item when
            // there is no history.
            const std::uint32_t last = m_Context.History.Items.LastNumber(draw.Item);
            const std::uint32_t place = last == ItemHistory::kNone || !knowsLastFrame ? draw.Item : last;
            const Candidate candidate{draw.Center, draw.Item, draw.Extent,
                                      place << 1 | ((draw.Flags & kItemSkinned) ? 1u : 0u)};
            std::memcpy(commands + slot * sizeof command, &command, sizeof command);
            std::memcpy(candidates + slot * sizeof candidate, &candidate, sizeof candidate);
        }
    });
    // The classify and compact passes run over whole chunks, and the mapped memory may still hold
    // an older frame's data, so unused slots have to be marked. A batch of 300 draws gets marks at
    // places 300 to 511.
    const Candidate empty{.Look = kEmptySlot};
    for (std::uint32_t b = 0; b < OcclusionState::kBatches; ++b)
        for (std::size_t slot = OcclusionState::kChunk * occ.BatchStarts[b] + occ.BatchCounts[b];
             slot < OcclusionState::kChunk * occ.BatchStarts[b + 1]; ++slot)
            std::memcpy(candidates + slot * sizeof empty, &empty, sizeof empty);
}

} // namespace Engine
