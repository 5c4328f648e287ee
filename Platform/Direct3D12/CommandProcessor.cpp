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

/// Constants behind the last word stay readable up to here, for buffers that a shader declares larger.
constexpr UINT kSnapshotWords = 128;

template <typename T>
T Read(const std::byte* record) {
    T value;
    std::memcpy(&value, record, sizeof(T));
    return value;
}

/// What lies behind a record.
template <typename T, typename Tail>
const Tail* GetTail(const std::byte* record) {
    return reinterpret_cast<const Tail*>(record + sizeof(T));
}

} // namespace

CommandProcessor::CommandProcessor(Device& device) : m_Device(device), m_Rasterizer(device.GetWorkers()) {
    if (device.GetMessages()) m_Checker.emplace(device);
}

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
    const bool fails = last && ++m_ExecutedLists >= last;
    UINT operations = 0, commands = 0, total = 0;
    if (fails) recording.ForEach([&](Command::Op, const std::byte*) { return ++total, true; });

    recording.ForEach([&](Command::Op op, const std::byte* record) {
        if (fails && commands++ >= total / 2) m_Device.Remove(GetSettings().RemovalReason);
        if (m_Device.IsRemoved()) {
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

void CommandProcessor::Finish() {
    m_Rasterizer.Flush();
    m_Rasterizer.SetTargets({});
    if (m_Checker) m_Checker->Decay();
    ResetState();
    m_Arena.Reset();
}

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
        m_Rasterizer.Flush();
        if (m_Checker) m_Checker->Apply(Read<Command::Barrier>(record).Value);
        break;

    case Op::SetRootSignature: {
        const auto set = Read<Command::SetRootSignature>(record);
        RootArguments& arguments = set.Compute ? m_Compute : m_Graphics;
        if (arguments.Signature == set.Signature) break;
        arguments = {};
        arguments.Signature = set.Signature;
        break;
    }
    case Op::SetRootConstants: {
        const auto set = Read<Command::SetRootConstants>(record);
        SetConstants(set.Compute ? m_Compute : m_Graphics, set.Parameter, set.Offset, set.Count,
                     GetTail<Command::SetRootConstants, UINT>(record));
        break;
    }
    case Op::SetRootView:
        SetView(Read<Command::SetRootView>(record));
        break;
    case Op::SetRootTable: {
        const auto set = Read<Command::SetRootTable>(record);
        RootArguments& arguments = set.Compute ? m_Compute : m_Graphics;
        arguments.Arguments[set.Parameter] = {set.Table.ptr, 0, nullptr};
        arguments.Changed = true;
        break;
    }

    case Op::SetHeaps: {
        const auto set = Read<Command::SetHeaps>(record);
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
        if (clear.Rects == 0 && clear.View.SliceCount == 1) {
            m_Rasterizer.Clear(clear.View, clear.Bits);
            break;
        }
        m_Rasterizer.Flush();
        SoftwareDevice::ClearTarget(clear, GetTail<Command::ClearTarget, D3D12_RECT>(record), workers);
        break;
    }
    case Op::ClearWritable: {
        const auto clear = Read<Command::ClearWritable>(record);
        m_Rasterizer.Flush();
        if (m_Checker) m_Checker->UseAll(*clear.Cleared, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, "a clear");
        SoftwareDevice::ClearWritable(clear, GetTail<Command::ClearWritable, D3D12_RECT>(record), workers);
        break;
    }
    case Op::Discard:
        break;

    case Op::BeginQuery: {
        const auto query = Read<Command::BeginQuery>(record);
        m_SampleCounter = &query.Heap->Results[query.Index];
        *m_SampleCounter = 0;
        break;
    }
    case Op::EndQuery: {
        const auto query = Read<Command::EndQuery>(record);
        m_SampleCounter = nullptr;
        if (!query.Heap->IsTimestamps()) break;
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
        const UINT64 bytes = structure ? structure->GetSize() : 0;
        if (to.BytesLeft >= 8) std::memcpy(to.Data, &bytes, 8);
        break;
    }
    case Op::CopyStructure: {
        const auto copy = Read<Command::CopyStructure>(record);
        const SceneStructure* from = FindStructure(m_Device, copy.From, false);
        SceneStructure* to = FindStructure(m_Device, copy.To, true);
        if (from && to) to->CopyFrom(*from);
        break;
    }
    case Op::Marker:
        break;
    }
}

// ---- Root arguments ----------------------------------------------------------------------------------------------

void CommandProcessor::SetConstants(RootArguments& arguments, UINT parameter, UINT offset, UINT count,
                                    const void* values) {
    std::memcpy(arguments.Constants + arguments.Signature->GetConstantOffset(parameter) + offset, values,
                SIZE_T(count) * 4);
    arguments.Snapshot = nullptr;
    arguments.Changed = true;
}

void CommandProcessor::SetView(const Command::SetRootView& set) {
    RootArguments& arguments = set.Compute ? m_Compute : m_Graphics;
    auto& argument = arguments.Arguments[set.Parameter];
    const auto type = arguments.Signature->GetParameters()[set.Parameter].ParameterType;
    // Behind an address of a shader resource there may be an acceleration structure by now.
    if (argument.Address == set.Address && argument.View && type != D3D12_ROOT_PARAMETER_TYPE_SRV) return;
    arguments.Changed = true;
    const AddressPlace place = m_Device.FindAddress(set.Address);
    auto* view = new (m_Arena.Allocate(sizeof(ResourceView) + 64)) ResourceView;
    if (m_Checker && set.Address && !place.Buffer)
        m_Checker->Report(D3D12_MESSAGE_ID_ROOT_ARGUMENT_MISSING,
                          fmt::format("no buffer lies at the address of root parameter {}", set.Parameter));

    const bool holdsStructure =
        type == D3D12_ROOT_PARAMETER_TYPE_SRV && place.Buffer && !place.Buffer->GetStructures().empty();
    if (holdsStructure) {
        view->Scene = FindStructure(m_Device, set.Address, true);
        view->Kind = Platform::Shaders::ViewKind::AccelerationStructure;
    } else if (place.Buffer) {
        view->Kind = Platform::Shaders::ViewKind::Buffer;
        view->Data = place.Data;
        view->Size = UINT(std::min<UINT64>(place.BytesLeft, 0xFFFFFFFFu));
    }
    argument = {set.Address, place.BytesLeft, view};
}

const void* CommandProcessor::EnsureReadable(const void* data, UINT64 bytes, UINT wanted) {
    if (data && bytes >= wanted) return data;
    auto* copy = static_cast<std::byte*>(m_Arena.Allocate(wanted));
    const SIZE_T given = data ? SIZE_T(bytes) : 0;
    if (given) std::memcpy(copy, data, given);
    std::memset(copy + given, 0, wanted - given);
    return copy;
}

const ResourceRange* CommandProcessor::Resolve(const BoundProgram& program, RootArguments& arguments) {
    auto* ranges = m_Arena.Allocate<ResourceRange>(program.Entries.size());
    for (SIZE_T i = 0; i < program.Entries.size(); ++i) {
        const BoundProgram::Entry& entry = program.Entries[i];
        const RegisterSource& source = entry.Source;
        const auto& argument = arguments.Arguments[source.Parameter];
        ranges[i] = {nullptr, source.Count};
        switch (source.From) {
        case RegisterSource::Kind::Constants:
            if (!arguments.Snapshot) {
                auto* snapshot = m_Arena.Allocate<UINT>(kSnapshotWords);
                std::memcpy(snapshot, arguments.Constants, sizeof(arguments.Constants));
                std::memset(snapshot + RootSignature::kMaxConstants, 0,
                            (kSnapshotWords - RootSignature::kMaxConstants) * 4);
                arguments.Snapshot = snapshot;
            }
            ranges[i].First = EnsureReadable(arguments.Snapshot + source.Offset, (kSnapshotWords - source.Offset) * 4,
                                             entry.ConstantSize);
            break;
        case RegisterSource::Kind::View:
            if (entry.Kind == ResourceKind::ConstantBuffer) {
                const std::byte* data = argument.View ? argument.View->Data : nullptr;
                ranges[i].First = EnsureReadable(data, argument.BytesLeft, entry.ConstantSize);
            } else {
                static const ResourceView kNull;
                ranges[i].First = argument.View ? argument.View : &kNull;
            }
            break;
        case RegisterSource::Kind::Table:
            if (!argument.Address) {
                ranges[i].Count = 0;
                if (entry.Kind == ResourceKind::ConstantBuffer)
                    ranges[i] = {EnsureReadable(nullptr, 0, entry.ConstantSize), 1};
            } else if (entry.Kind == ResourceKind::Sampler) {
                ranges[i].First = reinterpret_cast<const SamplerState*>(argument.Address) + source.Offset;
            } else {
                const auto* view = reinterpret_cast<const ResourceView*>(argument.Address) + source.Offset;
                ranges[i].First = entry.Kind == ResourceKind::ConstantBuffer
                                      ? EnsureReadable(view->Data, view->Size, entry.ConstantSize)
                                      : static_cast<const void*>(view);
            }
            break;
        case RegisterSource::Kind::StaticSampler:
            ranges[i].First = source.Sampler;
            break;
        }
    }
    return ranges;
}

// ---- Draws -------------------------------------------------------------------------------------------------------

void CommandProcessor::SetVertexBuffer(UINT slot, const D3D12_VERTEX_BUFFER_VIEW& view) {
    const AddressPlace place = view.SizeInBytes ? m_Device.FindAddress(view.BufferLocation) : AddressPlace{};
    m_VertexBuffers[slot] = {place.Data, std::min<UINT64>(place.BytesLeft, view.SizeInBytes), view.StrideInBytes};
    m_StreamsChanged = true;
    if (m_Checker && place.Buffer)
        m_Checker->UseAll(*place.Buffer, D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER, "a vertex buffer");
}

void CommandProcessor::SetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view) {
    const AddressPlace place = view.SizeInBytes ? m_Device.FindAddress(view.BufferLocation) : AddressPlace{};
    m_IndexBuffer = {place.Data, std::min<UINT64>(place.BytesLeft, view.SizeInBytes),
                     view.Format == DXGI_FORMAT_R16_UINT ? 2u : 4u};
    if (m_Checker && place.Buffer)
        m_Checker->UseAll(*place.Buffer, D3D12_RESOURCE_STATE_INDEX_BUFFER, "an index buffer");
}

bool CommandProcessor::CheckDraw() {
    const char* missing = !m_Pipeline || m_Pipeline->IsCompute()                ? "a graphics pipeline"
                          : m_Graphics.Signature != &m_Pipeline->GetSignature() ? "the pipeline's root signature"
                          : m_Topology == D3D_PRIMITIVE_TOPOLOGY_UNDEFINED      ? "a topology"
                                                                                : nullptr;
    if (!missing) return true;
    if (m_Checker)
        m_Checker->Report(D3D12_MESSAGE_ID_COMMAND_LIST_DRAW_INCOMPLETE,
                          fmt::format("a draw lacks {} and is skipped", missing));
    return false;
}

void CommandProcessor::CheckTargets() {
    const TargetSet& targets = m_Rasterizer.GetTargets();
    const auto check = [&](const TargetView& view, DXGI_FORMAT format, const char* what) {
        if (view.Data && format != view.Format)
            m_Checker->Report(D3D12_MESSAGE_ID_COMMAND_LIST_DRAW_INCOMPLETE,
                              fmt::format("pipeline '{}' draws to another format than '{}' has ({})",
                                          m_Pipeline->GetName(), view.Target->GetName(), what));
    };
    for (UINT i = 0; i < targets.Count; ++i) {
        const TargetView& view = targets.Colours[i];
        if (!view.Target) continue;
        if (i < m_Pipeline->TargetCount) check(view, m_Pipeline->TargetFormats[i], "a render target");
        m_Checker->Use(*view.Target, view.Level, 1, view.FirstSlice, 1, D3D12_RESOURCE_STATE_RENDER_TARGET, "a draw");
    }
    if (const TargetView& view = targets.Depth; view.Target && m_Pipeline->DepthTest) {
        check(view, m_Pipeline->DepthFormat, "the depth buffer");
        m_Checker->Use(*view.Target, view.Level, 1, view.FirstSlice, 1,
                       m_Pipeline->DepthWrite ? D3D12_RESOURCE_STATE_DEPTH_WRITE : D3D12_RESOURCE_STATE_DEPTH_READ,
                       "a draw");
    }
}

void CommandProcessor::CheckProgram(const BoundProgram& program, const RootArguments& arguments,
                                    D3D12_RESOURCE_STATES readState) {
    for (UINT i = 0; i < program.Entries.size(); ++i) {
        const BoundProgram::Entry& entry = program.Entries[i];
        const auto& argument = arguments.Arguments[entry.Source.Parameter];
        const char* name = program.Code->Resources[i].Name;
        if (entry.Source.From == RegisterSource::Kind::Table) {
            if (argument.Address)
                m_Checker->UseTable(SIZE_T(argument.Address), program, i, readState);
            else
                m_Checker->Report(D3D12_MESSAGE_ID_ROOT_ARGUMENT_MISSING,
                                  fmt::format("the table of {} isn't set", name));
        } else if (entry.Source.From == RegisterSource::Kind::View && argument.Address) {
            const AddressPlace place = m_Device.FindAddress(argument.Address);
            if (!place.Buffer) continue;
            if (entry.Kind == ResourceKind::ConstantBuffer &&
                argument.Address % D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT)
                m_Checker->Report(D3D12_MESSAGE_ID_ROOT_ARGUMENT_MISSING,
                                  fmt::format("the constants of {} don't start at a multiple of 256", name));
            const auto state = entry.Kind == ResourceKind::UnorderedAccess ? D3D12_RESOURCE_STATE_UNORDERED_ACCESS
                               : entry.Kind == ResourceKind::ConstantBuffer
                                   ? D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER
                               : argument.View->Scene ? D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE
                                                      : readState;
            m_Checker->UseAll(*place.Buffer, state, name);
        }
    }
}

std::optional<DrawCall> CommandProcessor::PrepareDraw(UINT count, bool indexed) {
    const TargetSet& targets = m_Rasterizer.GetTargets();
    if (!CheckDraw() || targets.Width == 0) return std::nullopt;
    if (m_Checker) {
        CheckProgram(m_Pipeline->Vertex, m_Graphics, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
        if (m_Pipeline->Pixel) CheckProgram(m_Pipeline->Pixel, m_Graphics, D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
        CheckTargets();
    }

    if (m_PipelineChanged || m_Graphics.Changed) {
        m_VertexResources = Resolve(m_Pipeline->Vertex, m_Graphics);
        m_PixelResources = m_Pipeline->Pixel ? Resolve(m_Pipeline->Pixel, m_Graphics) : nullptr;
        m_PipelineChanged = m_Graphics.Changed = false;
    }
    if (m_StreamsChanged) {
        auto* streams = m_Arena.Allocate<VertexStream>(m_Pipeline->Elements.size());
        for (SIZE_T i = 0; i < m_Pipeline->Elements.size(); ++i) {
            const VertexElement& element = m_Pipeline->Elements[i];
            const auto& buffer = m_VertexBuffers[element.Buffer];
            streams[i] = {};
            if (buffer.Size > element.Offset)
                streams[i] = {buffer.Data + element.Offset, buffer.Size - element.Offset, buffer.Stride};
        }
        m_Streams = streams;
        m_StreamsChanged = false;
    }

    DrawCall call = {};
    call.Pipeline = m_Pipeline;
    call.VertexResources = m_VertexResources;
    call.PixelResources = m_PixelResources;
    call.Streams = m_Streams;
    call.Strip = m_Topology == D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP;
    call.Triangles = call.Strip ? (count > 2 ? count - 2 : 0) : count / 3;
    if (indexed && !m_IndexBuffer.Data) return std::nullopt;

    const D3D12_VIEWPORT& v = m_Viewport;
    call.Viewport = {v.Width * 0.5f,
                     v.Height * -0.5f,
                     v.MaxDepth - v.MinDepth,
                     v.TopLeftX + v.Width * 0.5f,
                     v.TopLeftY + v.Height * 0.5f,
                     v.MinDepth,
                     std::min(v.MinDepth, v.MaxDepth),
                     std::max(v.MinDepth, v.MaxDepth),
                     std::max(1.0f, 32000.0f / std::max({v.Width, v.Height, 1.0f}))};
    call.Clip = {std::max({m_Scissor.left, INT(v.TopLeftX), 0}), std::max({m_Scissor.top, INT(v.TopLeftY), 0}),
                 std::min({m_Scissor.right, INT(v.TopLeftX + v.Width), INT(targets.Width)}),
                 std::min({m_Scissor.bottom, INT(v.TopLeftY + v.Height), INT(targets.Height)})};
    std::copy_n(m_BlendFactor, 4, call.BlendFactor);
    call.SampleCounter = m_SampleCounter;
    return call;
}

void CommandProcessor::Draw(const Command::Draw& draw) {
    auto call = PrepareDraw(draw.Count, draw.Indexed);
    if (!call) return;
    call->Instances = draw.Instances;
    call->FirstInstance = draw.FirstInstance;
    if (draw.Indexed) {
        const UINT64 offset = UINT64(draw.First) * m_IndexBuffer.IndexBytes;
        if (offset >= m_IndexBuffer.Size) return;
        call->Indices = m_IndexBuffer.Data + offset;
        call->IndexBytes = m_IndexBuffer.IndexBytes;
        call->IndicesLeft = UINT((m_IndexBuffer.Size - offset) / m_IndexBuffer.IndexBytes);
        call->BaseVertex = draw.BaseVertex;
    } else {
        call->BaseVertex = INT(draw.First);
    }
    m_Rasterizer.Add(*new (m_Arena.Allocate(sizeof(DrawCall))) DrawCall(*call));
}

void CommandProcessor::Dispatch(const Command::Dispatch& dispatch) {
    m_Rasterizer.Flush();
    const char* missing = !m_Pipeline || !m_Pipeline->IsCompute()              ? "a compute pipeline"
                          : m_Compute.Signature != &m_Pipeline->GetSignature() ? "the pipeline's root signature"
                                                                               : nullptr;
    if (missing) {
        if (m_Checker)
            m_Checker->Report(D3D12_MESSAGE_ID_COMMAND_LIST_DRAW_INCOMPLETE,
                              fmt::format("a dispatch lacks {} and is skipped", missing));
        return;
    }
    if (m_Checker) CheckProgram(m_Pipeline->Compute, m_Compute, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);

    const Platform::Shaders::ShaderContext context = {Resolve(m_Pipeline->Compute, m_Compute)};
    const auto run = m_Pipeline->Compute.Code->Group;
    const UINT64 groups = UINT64(dispatch.X) * dispatch.Y * dispatch.Z;
    // A worker takes neighbouring groups, so that they share their texels.
    const UINT grain = UINT(std::clamp<UINT64>(groups / (m_Device.GetWorkers().GetWorkerCount() * 8), 1, 64));
    m_Device.GetWorkers().Run(UINT(groups), grain, [&](UINT i, unsigned) {
        run(context, i % dispatch.X, i / dispatch.X % dispatch.Y, i / dispatch.X / dispatch.Y);
    });
}

void CommandProcessor::ExecuteIndirect(const Command::ExecuteIndirect& command) {
    // The arguments may come from the work just before.
    m_Rasterizer.Flush();
    if (m_Checker) {
        m_Checker->UseAll(*command.Arguments, D3D12_RESOURCE_STATE_INDIRECT_ARGUMENT, "ExecuteIndirect");
        if (command.Count) m_Checker->UseAll(*command.Count, D3D12_RESOURCE_STATE_INDIRECT_ARGUMENT, "ExecuteIndirect");
    }
    UINT count = command.MaxCommands;
    if (command.Count) {
        if (command.CountOffset + 4 > command.Count->GetSize()) return;
        count = std::min(count, Read<UINT>(command.Count->GetData() + command.CountOffset));
    }
    const CommandSignature& signature = *command.Signature;
    for (UINT i = 0; i < count; ++i) {
        const UINT64 offset = command.ArgumentOffset + UINT64(i) * signature.ByteStride;
        if (offset + signature.ByteStride > command.Arguments->GetSize()) return;
        const std::byte* at = command.Arguments->GetData() + offset;
        for (const D3D12_INDIRECT_ARGUMENT_DESC& argument : signature.Arguments) {
            switch (argument.Type) {
            case D3D12_INDIRECT_ARGUMENT_TYPE_DRAW: {
                const auto draw = Read<D3D12_DRAW_ARGUMENTS>(at);
                Draw({draw.VertexCountPerInstance, draw.InstanceCount, draw.StartVertexLocation, 0,
                      draw.StartInstanceLocation, false});
                break;
            }
            case D3D12_INDIRECT_ARGUMENT_TYPE_DRAW_INDEXED: {
                const auto draw = Read<D3D12_DRAW_INDEXED_ARGUMENTS>(at);
                Draw({draw.IndexCountPerInstance, draw.InstanceCount, draw.StartIndexLocation, draw.BaseVertexLocation,
                      draw.StartInstanceLocation, true});
                break;
            }
            case D3D12_INDIRECT_ARGUMENT_TYPE_DISPATCH: {
                const auto dispatch = Read<D3D12_DISPATCH_ARGUMENTS>(at);
                Dispatch({dispatch.ThreadGroupCountX, dispatch.ThreadGroupCountY, dispatch.ThreadGroupCountZ});
                break;
            }
            case D3D12_INDIRECT_ARGUMENT_TYPE_VERTEX_BUFFER_VIEW:
                SetVertexBuffer(argument.VertexBuffer.Slot, Read<D3D12_VERTEX_BUFFER_VIEW>(at));
                break;
            case D3D12_INDIRECT_ARGUMENT_TYPE_INDEX_BUFFER_VIEW:
                SetIndexBuffer(Read<D3D12_INDEX_BUFFER_VIEW>(at));
                break;
            case D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT: {
                const bool compute = m_Pipeline && m_Pipeline->IsCompute();
                SetConstants(compute ? m_Compute : m_Graphics, argument.Constant.RootParameterIndex,
                             argument.Constant.DestOffsetIn32BitValues, argument.Constant.Num32BitValuesToSet, at);
                break;
            }
            default:
                SetView({UINT8(argument.ConstantBufferView.RootParameterIndex), m_Pipeline && m_Pipeline->IsCompute(),
                         Read<UINT64>(at)});
            }
            at += GetArgumentSize(argument);
        }
    }
}

void CommandProcessor::BuildStructure(const Command::BuildStructure& build, const std::byte* geometries) {
    const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC& d = build.Description;
    std::vector<D3D12_RAYTRACING_GEOMETRY_DESC> list(build.Geometries);
    if (build.Geometries) std::memcpy(list.data(), geometries, build.Geometries * sizeof(list[0]));
    SceneStructure* structure = FindStructure(m_Device, d.DestAccelerationStructureData, true);
    SceneStructure* source =
        d.SourceAccelerationStructureData ? FindStructure(m_Device, d.SourceAccelerationStructureData, false) : nullptr;
    const char* mistake =
        structure ? structure->Build(m_Device, d.Inputs, list, source) : "no buffer lies at the destination";
    if (mistake && m_Checker)
        m_Checker->Report(D3D12_MESSAGE_ID_CREATION_INVALID,
                          fmt::format("an acceleration structure wasn't built: {}", mistake));
}

} // namespace SoftwareDevice
