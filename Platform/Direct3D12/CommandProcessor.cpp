/*
 * Replays recorded command lists on the CPU. Execute clears the bound state and walks a recording,
 * and Run either changes that state or does the work a record asks for. Draws may stay pending in
 * the rasterizer, so commands that touch memory directly flush it first. Structure builds may also
 * go on after their command and are waited for separately. Finish comes after the last list and
 * completes both before it drops the state and memory they may be using.
 */
#include "Platform/Direct3D12/CommandProcessor.h"

#include "Platform/Direct3D12/CommandQueue.h"
#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/QueryHeap.h"
#include "Platform/Direct3D12/RemovedData.h"
#include "Platform/Direct3D12/ResourceImpl.h"
#include "Platform/Direct3D12/SceneStructure.h"
#include "Platform/Direct3D12/Transfers.h"

#include <fmt/format.h>

namespace SoftwareDevice {

namespace {

/// What lies behind a record.
template <typename T, typename Tail>
const Tail* GetTail(const std::byte* record) {
    // The length of the tail isn't known here; the caller takes it from a count in the record. T
    // has to be the type the record was written as, or the tail is looked for in the wrong place.
    return reinterpret_cast<const Tail*>(record + sizeof(T));
}

} // namespace

// The checker exists only if the device collects messages, so m_Checker has to be tested before
// each use.
CommandProcessor::CommandProcessor(Device& device) : m_Device(device), m_Rasterizer(device.GetWorkers()) {
    if (device.GetMessages()) m_Checker.emplace(device);
}

// Lists don't inherit bindings from one another in Direct3D 12, so this runs before each one. The
// blend factor goes to 1, the API's default, rather than to zero, and a query left open stops
// counting.
void CommandProcessor::ResetState() {
    m_Pipeline = nullptr;
    m_Graphics = {};
    m_Compute = {};
    m_VertexResources = m_PixelResources = nullptr;
    m_PipelineChanged = m_StreamsChanged = true;
    std::fill(std::begin(m_VertexBuffers), std::end(m_VertexBuffers),
              std::remove_reference_t<decltype(m_VertexBuffers[0])>{});
    m_IndexBuffer = {};
    m_Topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
    m_Viewport = {};
    m_Scissor = {};
    std::fill_n(m_BlendFactor, 4, 1.0f);
    m_SampleCounter = nullptr;
}

void CommandProcessor::Execute(const Recording& recording, ID3D12GraphicsCommandList* list, const std::string& name,
                               CommandQueue& queue) {
    if (m_Device.IsRemoved()) return;
    ResetState();
    if (m_Checker) m_Checker->SetList(name);

    // A device told to fail does so in the middle of its last list.
    const UINT64 last = GetSettings().RemoveAfterCommandLists;
    // A setting of 0 turns this off, and the lists aren't even counted then. With 3, the first two
    // lists run whole and the third one fails.
    const bool fails = last && ++m_ExecutedLists >= last;
    UINT operations = 0, commands = 0, total = 0;
    if (fails) recording.ForEach([&](Command::Op, const std::byte*) { return ++total, true; });

    recording.ForEach([&](Command::Op op, const std::byte* record) {
        // Markers count as records here. With 10 records, numbers 0 to 4 are handled and the
        // device is removed before number 5; a list with a single record fails before doing
        // anything.
        if (fails && commands++ >= total / 2) m_Device.Remove(GetSettings().RemovalReason);
        if (m_Device.IsRemoved()) {
            // The last argument is the index of the latest marker passed: 2 after three markers.
            // It stays 0 if none was passed, where a plain subtraction would wrap around.
            if (RemovedData* data = m_Device.GetRemovedData())
                data->Add(list, name, &queue, queue.GetName(), recording.Operations, operations ? operations - 1 : 0);
            return false;
        }
        if (op == Command::Op::Marker)
            ++operations;
        else
            Run(op, record);
        return true;
    });
}

// Execute doesn't flush at its end, so work from several lists may still be pending here. It has
// to complete first, as it may use the targets and the root arguments. The arena goes last, after
// ResetState has cleared the arguments that were set with memory from it.
void CommandProcessor::Finish() {
    m_Rasterizer.Flush();
    WaitForStructure();
    m_Rasterizer.SetTargets({});
    if (m_Checker) m_Checker->Decay();
    ResetState();
    m_Arena.Reset();
}

// The op decides which type the bytes are read as, so it must be the one stored with this record.
void CommandProcessor::Run(Command::Op op, const std::byte* record) {
    using Command::Op;
    WorkerPool& workers = m_Device.GetWorkers();
    switch (op) {
    case Op::Draw:
        Draw(Read<Command::Draw>(record));
        break;
    case Op::Dispatch:
        Dispatch(Read<Command::Dispatch>(record));
        break;
    case Op::ExecuteIndirect:
        ExecuteIndirect(Read<Command::ExecuteIndirect>(record));
        break;

    case Op::CopyBuffer: {
        const auto copy = Read<Command::CopyBuffer>(record);
        // Pending draws may still write the source or use the destination, so they have to be done
        // before bytes are moved behind the rasterizer's back.
        m_Rasterizer.Flush();
        if (m_Checker) {
            m_Checker->UseAll(*copy.To, D3D12_RESOURCE_STATE_COPY_DEST, "CopyBufferRegion");
            m_Checker->UseAll(*copy.From, D3D12_RESOURCE_STATE_COPY_SOURCE, "CopyBufferRegion");
        }
        CopyBytes(copy.To->GetData() + copy.ToOffset, copy.From->GetData() + copy.FromOffset, copy.Bytes, workers);
        break;
    }
    case Op::CopyTexture: {
        const auto copy = Read<Command::CopyTexture>(record);
        m_Rasterizer.Flush();
        if (m_Checker) {
            m_Checker->UseSubresource(*copy.To.Where, copy.To.Subresource, D3D12_RESOURCE_STATE_COPY_DEST,
                                      "CopyTextureRegion");
            m_Checker->UseSubresource(*copy.From.Where, copy.From.Subresource, D3D12_RESOURCE_STATE_COPY_SOURCE,
                                      "CopyTextureRegion");
        }
        CopyTexture(copy, workers);
        break;
    }
    case Op::CopyResource: {
        const auto copy = Read<Command::CopyResource>(record);
        m_Rasterizer.Flush();
        if (m_Checker) {
            m_Checker->UseAll(*copy.To, D3D12_RESOURCE_STATE_COPY_DEST, "CopyResource");
            m_Checker->UseAll(*copy.From, D3D12_RESOURCE_STATE_COPY_SOURCE, "CopyResource");
        }
        CopyWhole(*copy.To, *copy.From, workers);
        break;
    }

    case Op::SetTopology:
        m_Topology = Read<Command::SetTopology>(record).Topology;
        break;
    case Op::SetIndexBuffer:
        SetIndexBuffer(Read<Command::SetIndexBuffer>(record).View);
        break;
    case Op::SetVertexBuffer: {
        const auto set = Read<Command::SetVertexBuffer>(record);
        SetVertexBuffer(set.Slot, set.View);
        break;
    }
    case Op::SetViewport:
        m_Viewport = Read<Command::SetViewport>(record).Viewport;
        break;
    case Op::SetScissor:
        m_Scissor = Read<Command::SetScissor>(record).Rect;
        break;
    case Op::SetBlendFactor:
        std::copy_n(Read<Command::SetBlendFactor>(record).Factor, 4, m_BlendFactor);
        break;
    case Op::SetTargets: {
        const auto set = Read<Command::SetTargets>(record);
        TargetSet targets;
        targets.Count = set.Count;
        std::copy_n(set.Targets, 8, targets.Colours);
        targets.Depth = set.Depth;
        // Starts at the largest UINT so that the first bound view sets the size and later ones can
        // only shrink it. A 1920x1080 colour target with a 1024x2048 depth buffer gives 1024x1080.
        // With no view bound the size becomes 0 below.
        targets.Width = targets.Height = UINT(-1);
        const auto fit = [&](const TargetView& view) {
            if (!view.Data) return;
            targets.Width = std::min(targets.Width, view.Width);
            targets.Height = std::min(targets.Height, view.Height);
        };
        for (UINT i = 0; i < set.Count; ++i) fit(set.Targets[i]);
        fit(set.Depth);
        if (targets.Width == UINT(-1)) targets.Width = targets.Height = 0;
        m_Rasterizer.SetTargets(targets);
        break;
    }
    case Op::SetPipeline:
        m_Pipeline = Read<Command::SetPipeline>(record).Pipeline;
        m_PipelineChanged = m_StreamsChanged = true;
        break;
    case Op::Barrier:
        // The flush is what orders work around a barrier, and it happens with or without a
        // checker. The states in the barrier go to the checker alone.
        m_Rasterizer.Flush();
        if (m_Checker) m_Checker->Apply(Read<Command::Barrier>(record).Value);
        break;

    case Op::SetRootSignature: {
        const auto set = Read<Command::SetRootSignature>(record);
        GetArguments(set.Compute).SetSignature(set.Signature);
        break;
    }
    case Op::SetRootConstants: {
        const auto set = Read<Command::SetRootConstants>(record);
        GetArguments(set.Compute)
            .SetConstants(set.Parameter, set.Offset, set.Count, GetTail<Command::SetRootConstants, UINT>(record));
        break;
    }
    case Op::SetRootView: {
        const auto set = Read<Command::SetRootView>(record);
        SetView(GetArguments(set.Compute), set.Parameter, set.Address);
        break;
    }
    case Op::SetRootTable: {
        const auto set = Read<Command::SetRootTable>(record);
        GetArguments(set.Compute).SetTable(set.Parameter, set.Table.ptr);
        break;
    }
    case Op::SetHeaps: {
        const auto set = Read<Command::SetHeaps>(record);
        // Only the checker needs the heaps, as a root table is recorded with its full handle.
        if (m_Checker) m_Checker->SetHeaps(set.Heaps[0], set.Heaps[1]);
        break;
    }

    case Op::ClearTarget: {
        const auto clear = Read<Command::ClearTarget>(record);
        if (!clear.View.Data) break;
        if (m_Checker)
            m_Checker->Use(*clear.View.Target, clear.View.Level, 1, clear.View.FirstSlice, clear.View.SliceCount,
                           clear.Depth ? D3D12_RESOURCE_STATE_DEPTH_WRITE : D3D12_RESOURCE_STATE_RENDER_TARGET,
                           "a clear");
        const auto* rects = GetTail<Command::ClearTarget, D3D12_RECT>(record);
        const D3D12_RECT whole = {0, 0, INT(clear.View.Width), INT(clear.View.Height)};
        for (UINT slice = 0; slice < clear.View.SliceCount; ++slice) {
            TargetView view = clear.View;
            view.Data += slice * view.SlicePitch;
            // Runs once with the whole view if no rectangles were given. Three slices make three
            // clears without rectangles, and six with two of them.
            for (UINT i = 0; i < std::max(clear.Rects, 1u); ++i)
                m_Rasterizer.Clear(view, clear.Rects ? rects[i] : whole, clear.Bits);
        }
        break;
    }
    case Op::ClearWritable: {
        const auto clear = Read<Command::ClearWritable>(record);
        m_Rasterizer.Flush();
        if (m_Checker) m_Checker->UseAll(*clear.Cleared, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, "a clear");
        SoftwareDevice::ClearWritable(clear, GetTail<Command::ClearWritable, D3D12_RECT>(record), workers);
        break;
    }
    // Discarded contents are undefined in Direct3D 12, so leaving them as they are is valid.
    case Op::Discard:
        break;

    case Op::BeginQuery: {
        const auto query = Read<Command::BeginQuery>(record);
        // Draws that still count for the same query have to be done with it.
        if (query.Heap->Batches[query.Index] == m_Rasterizer.GetBatch()) m_Rasterizer.Flush();
        // The batch is asked for again because the flush may have started a new one. Keeping it
        // lets a second begin in the same batch be noticed.
        query.Heap->Batches[query.Index] = m_Rasterizer.GetBatch();
        m_SampleCounter = &query.Heap->Results[query.Index];
        *m_SampleCounter = 0;
        break;
    }
    case Op::EndQuery: {
        const auto query = Read<Command::EndQuery>(record);
        m_SampleCounter = nullptr;
        if (!query.Heap->IsTimestamps()) break;
        // A timestamp has to come after the work recorded before it. Sample counts need no flush
        // here, as ResolveQueries does one before it reads them.
        m_Rasterizer.Flush();
        query.Heap->Results[query.Index] = ReadTimestamp();
        break;
    }
    case Op::ResolveQueries: {
        const auto resolve = Read<Command::ResolveQueries>(record);
        m_Rasterizer.Flush();
        if (m_Checker) m_Checker->UseAll(*resolve.To, D3D12_RESOURCE_STATE_COPY_DEST, "ResolveQueryData");
        auto* to = reinterpret_cast<UINT64*>(resolve.To->GetData() + resolve.Offset);
        for (UINT i = 0; i < resolve.Count; ++i) {
            const UINT64 result = resolve.Heap->Results[resolve.First + i];
            // A binary query turns 37 samples into 1, and none into 0.
            to[i] = resolve.Binary ? result != 0 : result;
        }
        break;
    }

    case Op::BuildStructure: {
        const auto build = Read<Command::BuildStructure>(record);
        m_Rasterizer.Flush();
        BuildStructure(build, record + sizeof(Command::BuildStructure));
        break;
    }
    case Op::StructureSize: {
        const auto size = Read<Command::StructureSize>(record);
        const SceneStructure* structure = FindStructure(m_Device, size.Structure, false);
        const AddressPlace to = m_Device.FindAddress(size.To);
        // An address without a structure gives a size of 0. The size is written only if 8 bytes
        // fit at the destination, and by memcpy, so the address needn't be aligned.
        const UINT64 bytes = structure ? structure->GetSize() : 0;
        if (to.BytesLeft >= 8) std::memcpy(to.Data, &bytes, 8);
        break;
    }
    case Op::CopyStructure: {
        const auto copy = Read<Command::CopyStructure>(record);
        WaitForStructure();
        const SceneStructure* from = FindStructure(m_Device, copy.From, false);
        SceneStructure* to = FindStructure(m_Device, copy.To, true);
        if (from && to) to->CopyFrom(*from);
        break;
    }
    case Op::Marker:
        break;
    }
}

void CommandProcessor::SetView(RootArguments& arguments, UINT parameter, UINT64 address) {
    // The view has to be set before m_Checker is tested: the other way round, nothing would be
    // bound on a device without messages.
    if (!arguments.SetView(m_Device, m_Arena, parameter, address) && m_Checker)
        m_Checker->Report(D3D12_MESSAGE_ID_ROOT_ARGUMENT_MISSING,
                          fmt::format("no buffer lies at the address of root parameter {}", parameter));
}

// At most one build is remembered, so each new build waits for the one before. Calling this with
// none pending does nothing.
void CommandProcessor::WaitForStructure() {
    if (m_BuiltLast) m_BuiltLast->WaitUntilBuilt();
    m_BuiltLast = nullptr;
}

void CommandProcessor::BuildStructure(const Command::BuildStructure& build, const std::byte* geometries) {
    WaitForStructure();
    const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC& d = build.Description;
    std::vector<D3D12_RAYTRACING_GEOMETRY_DESC> list(build.Geometries);
    // The geometries lie as raw bytes behind the record, so they are copied into properly typed
    // and aligned storage before use.
    if (build.Geometries) std::memcpy(list.data(), geometries, build.Geometries * sizeof(list[0]));
    SceneStructure* structure = FindStructure(m_Device, d.DestAccelerationStructureData, true);
    SceneStructure* source =
        d.SourceAccelerationStructureData ? FindStructure(m_Device, d.SourceAccelerationStructureData, false) : nullptr;
    // This is null if nothing was found at the destination, which WaitForStructure passes over.
    // Build returns null on success and otherwise the reason it failed.
    m_BuiltLast = structure;
    const char* mistake =
        structure ? structure->Build(m_Device, d.Inputs, list, source) : "no buffer lies at the destination";
    if (mistake && m_Checker)
        m_Checker->Report(D3D12_MESSAGE_ID_CREATION_INVALID,
                          fmt::format("an acceleration structure wasn't built: {}", mistake));
}

} // namespace SoftwareDevice
