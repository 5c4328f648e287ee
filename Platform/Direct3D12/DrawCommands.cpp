/*
 * Turns commands into draw calls for the rasterizer and into shader groups for the worker pool.
 * The buffer setters resolve addresses to memory and clamp sizes; PrepareDraw later joins them
 * with the pipeline, root arguments and viewport, and rebuilds just what the change flags mark.
 * The rasterizer may run a call after Draw returns, so calls and their streams live in the arena.
 * Dispatch and ExecuteIndirect flush the rasterizer first, and ExecuteIndirect feeds what it reads
 * through the same setters, Draw and Dispatch. Incomplete work is skipped with or without a
 * checker, which adds the messages and the checks of resource states.
 */
#include "Platform/Direct3D12/CommandProcessor.h"
#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/QueryHeap.h"
#include "Platform/Direct3D12/ResourceImpl.h"

#include <fmt/format.h>

#include <algorithm>

/// How the command processor turns its state into draws and dispatches.
namespace SoftwareDevice {

// Remembers places found before, so that repeated bindings needn't search the device's table.
AddressPlace CommandProcessor::FindBuffer(UINT64 address) {
    // The counter is read before the search below. If a buffer comes or goes in between, the next
    // call sees another count and empties the table again.
    if (const UINT64 changes = m_Device.GetBufferChanges(); changes != m_KnownSince) {
        m_KnownPlaces = {};
        m_KnownSince = changes;
    }
    // The multiplication mixes the address and the shift keeps the top 12 bits, so the slot is 0
    // to 4095 and the table needs that many entries. Two addresses may share a slot; the
    // comparison below notices, and the newer one takes it over.
    KnownPlace& known = m_KnownPlaces[(address * 0x9E3779B97F4A7C15u) >> 52];
    if (known.Address != address) known = {address, m_Device.FindAddress(address)};
    return known.Place;
}

void CommandProcessor::SetVertexBuffer(UINT slot, const D3D12_VERTEX_BUFFER_VIEW& view) {
    // A view of size 0 unbinds the slot without a search.
    const AddressPlace place = view.SizeInBytes ? FindBuffer(view.BufferLocation) : AddressPlace{};
    // The smaller size wins, so a view can't reach past its buffer: 1000 bytes asked for with 600
    // left gives 600. An unknown address gives null and 0.
    m_VertexBuffers[slot] = {place.Data, std::min<UINT64>(place.BytesLeft, view.SizeInBytes), view.StrideInBytes};
    m_StreamsChanged = true;
    if (m_Checker && place.Buffer)
        m_Checker->UseAll(*place.Buffer, D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER, "a vertex buffer");
}

void CommandProcessor::SetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view) {
    const AddressPlace place = view.SizeInBytes ? FindBuffer(view.BufferLocation) : AddressPlace{};
    m_IndexBuffer = {place.Data, std::min<UINT64>(place.BytesLeft, view.SizeInBytes),
                     view.Format == DXGI_FORMAT_R16_UINT ? 2u : 4u};
    if (m_Checker && place.Buffer)
        m_Checker->UseAll(*place.Buffer, D3D12_RESOURCE_STATE_INDEX_BUFFER, "an index buffer");
}

bool CommandProcessor::CheckDraw() {
    // The order matters: the later tests follow m_Pipeline, which the first has shown to be there.
    // Signatures are compared by address, so an equal one made separately doesn't count.
    const char* missing = !m_Pipeline || m_Pipeline->IsCompute()                     ? "a graphics pipeline"
                          : m_Graphics.GetSignature() != &m_Pipeline->GetSignature() ? "the pipeline's root signature"
                          : m_Topology == D3D_PRIMITIVE_TOPOLOGY_UNDEFINED           ? "a topology"
                                                                                     : nullptr;
    if (!missing) return true;
    if (m_Checker)
        m_Checker->Report(D3D12_MESSAGE_ID_COMMAND_LIST_DRAW_INCOMPLETE,
                          fmt::format("a draw lacks {} and is skipped", missing));
    return false;
}

// Follows m_Checker without a test, so call it only when there is one, and only after CheckDraw
// has accepted the pipeline.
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
        // Targets bound beyond the pipeline's count have no format to compare, but their state is
        // still checked.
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
    // Entries and the shader's Resources run in parallel: the same index gives the binding and the
    // name for messages.
    for (UINT i = 0; i < program.Entries.size(); ++i) {
        const BoundProgram::Entry& entry = program.Entries[i];
        const RootArguments::Argument& argument = arguments.Get(entry.Source.Parameter);
        const char* name = program.Code->Resources[i].Name;
        if (entry.Source.From == RegisterSource::Kind::Table) {
            // A table that isn't set is reported, whereas a root view with a null address passes
            // silently through the branch below.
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

// Gives nothing when the draw has to be skipped. Otherwise the caller still has to fill in the
// instances and where the vertices or indices start.
std::optional<DrawCall> CommandProcessor::PrepareDraw(UINT count, bool indexed) {
    const TargetSet& targets = m_Rasterizer.GetTargets();
    if (!CheckDraw() || targets.Width == 0) return std::nullopt;
    if (m_Checker) {
        CheckProgram(m_Pipeline->Vertex, m_Graphics, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
        if (m_Pipeline->Pixel) CheckProgram(m_Pipeline->Pixel, m_Graphics, D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
        CheckTargets();
    }

    // TakeChange stands first so that it is called even when the pipeline has changed too; behind
    // the || it would be passed over.
    if (m_Graphics.TakeChange() || m_PipelineChanged) {
        m_VertexResources = m_Graphics.Resolve(m_Pipeline->Vertex, m_Arena);
        m_PixelResources = m_Pipeline->Pixel ? m_Graphics.Resolve(m_Pipeline->Pixel, m_Arena) : nullptr;
        m_PipelineChanged = false;
    }
    if (m_StreamsChanged) {
        // A new array each time, because draws already handed to the rasterizer still point to the
        // old one. The streams depend on the pipeline's elements too, so a pipeline with other
        // elements needs m_StreamsChanged raised as well.
        auto* streams = m_Arena.Allocate<VertexStream>(m_Pipeline->Elements.size());
        for (SIZE_T i = 0; i < m_Pipeline->Elements.size(); ++i) {
            const VertexElement& element = m_Pipeline->Elements[i];
            const auto& buffer = m_VertexBuffers[element.Buffer];
            // An element that starts at or past the end of its buffer keeps this empty stream.
            // Otherwise offset 12 in 1000 bytes leaves 988, and the subtraction can't wrap.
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
    // A strip of 5 vertices makes 3 triangles, a list of 7 makes 2 and drops the last vertex. The
    // test for more than 2 keeps the unsigned subtraction from wrapping.
    call.Triangles = call.Strip ? (count > 2 ? count - 2 : 0) : count / 3;
    if (indexed && !m_IndexBuffer.Data) return std::nullopt;

    const D3D12_VIEWPORT& v = m_Viewport;
    // Scales first, then offsets. For 1920 by 1080 at the origin, x is scaled by 960 and moved by
    // 960; y is scaled by -540, since it points up in clip space and down in the target. The depth
    // limits are sorted because MinDepth may be the larger. The last value is 32000 / 1920, about
    // 16.7; the inner 1.0f avoids dividing by zero for an empty viewport.
    call.Viewport = {v.Width * 0.5f,
                     v.Height * -0.5f,
                     v.MaxDepth - v.MinDepth,
                     v.TopLeftX + v.Width * 0.5f,
                     v.TopLeftY + v.Height * 0.5f,
                     v.MinDepth,
                     std::min(v.MinDepth, v.MaxDepth),
                     std::max(v.MinDepth, v.MaxDepth),
                     std::max(1.0f, 32000.0f / std::max({v.Width, v.Height, 1.0f}))};
    // The overlap of scissor, viewport and targets. A scissor of 0 to 2000 and a viewport of 100
    // to 900 on a target 1920 wide give 100 to 900. Without an overlap, right isn't beyond left.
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
        // Widened before multiplying, so a large first index can't wrap round to a small offset.
        const UINT64 offset = UINT64(draw.First) * m_IndexBuffer.IndexBytes;
        if (offset >= m_IndexBuffer.Size) return;
        call->Indices = m_IndexBuffer.Data + offset;
        call->IndexBytes = m_IndexBuffer.IndexBytes;
        // Counts whole indices: 600 bytes of 2-byte indices from index 100 on leave (600 - 200) /
        // 2 = 200.
        call->IndicesLeft = UINT((m_IndexBuffer.Size - offset) / m_IndexBuffer.IndexBytes);
        call->BaseVertex = draw.BaseVertex;
    } else {
        // Without indices, the first vertex travels as the base that is added to each vertex
        // number.
        call->BaseVertex = INT(draw.First);
    }
    // Add takes a reference, so the call is copied from this stack frame into the arena, which
    // mustn't be reset before the rasterizer has finished with it.
    m_Rasterizer.Add(*new (m_Arena.Allocate(sizeof(DrawCall))) DrawCall(*call));
}

void CommandProcessor::Dispatch(const Command::Dispatch& dispatch) {
    m_Rasterizer.Flush();
    const char* missing = !m_Pipeline || !m_Pipeline->IsCompute()                   ? "a compute pipeline"
                          : m_Compute.GetSignature() != &m_Pipeline->GetSignature() ? "the pipeline's root signature"
                                                                                    : nullptr;
    if (missing) {
        if (m_Checker)
            m_Checker->Report(D3D12_MESSAGE_ID_COMMAND_LIST_DRAW_INCOMPLETE,
                              fmt::format("a dispatch lacks {} and is skipped", missing));
        return;
    }
    if (m_Checker) CheckProgram(m_Pipeline->Compute, m_Compute, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);

    const Platform::Shaders::ShaderContext context = {m_Compute.Resolve(m_Pipeline->Compute, m_Arena)};
    const auto run = m_Pipeline->Compute.Code->Group, runPair = m_Pipeline->Compute.Code->GroupPair;
    // With a pair function, one item covers two groups side by side in X. Rounding up keeps an odd
    // last group: X = 5 gives 3 columns, starting at 0, 2 and 4.
    const UINT step = runPair ? 2 : 1, columns = (dispatch.X + step - 1) / step;
    const UINT64 groups = UINT64(columns) * dispatch.Y * dispatch.Z;
    // A worker takes neighbouring groups, so that they share their texels.
    const UINT grain = UINT(std::clamp<UINT64>(groups / (m_Device.GetWorkers().GetWorkerCount() * 16), 1, 32));
    m_Device.GetWorkers().Run(UINT(groups), grain, [&](UINT i, unsigned) {
        // X runs fastest, then Y, then Z. With 3 columns in steps of 2 and Y = 2, item 4 is group
        // (2, 1, 0) and item 8 is (4, 0, 1). In the last column of an odd X there is no neighbour,
        // so the single function runs.
        const UINT x = i % columns * step, y = i / columns % dispatch.Y, z = i / columns / dispatch.Y;
        (runPair && x + 1 < dispatch.X ? runPair : run)(context, x, y, z);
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
        // The count is 4 bytes; if they don't lie wholly inside the buffer, nothing is executed.
        if (command.CountOffset + 4 > command.Count->GetSize()) return;
        count = std::min(count, Read<UINT>(command.Count->GetData() + command.CountOffset));
    }
    const CommandSignature& signature = *command.Signature;
    // Chosen once for all commands, since no argument type here changes the pipeline. Without a
    // pipeline the graphics arguments are taken.
    RootArguments& arguments = GetArguments(m_Pipeline && m_Pipeline->IsCompute());
    if (!arguments.GetSignature()) return;
    for (UINT i = 0; i < count; ++i) {
        const UINT64 offset = command.ArgumentOffset + UINT64(i) * signature.ByteStride;
        // Ends at the first command that doesn't fit whole; those before it have already been
        // carried out. With offset 16 and stride 20, the third command needs 76 bytes.
        if (offset + signature.ByteStride > command.Arguments->GetSize()) return;
        const std::byte* at = command.Arguments->GetData() + offset;
        // Arguments act in the order of the signature, so buffers, constants and views have to
        // come before the draw or dispatch that uses them.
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
            case D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT:
                arguments.SetConstants(argument.Constant.RootParameterIndex, argument.Constant.DestOffsetIn32BitValues,
                                       argument.Constant.Num32BitValuesToSet, at);
                break;
            default:
                // The rest are the three kinds of root view. Each begins its part of the union
                // with the parameter index, so reading it through ConstantBufferView works for all
                // of them.
                SetView(arguments, argument.ConstantBufferView.RootParameterIndex, Read<UINT64>(at));
            }
            // Arguments lie packed one after another, so the step is each one's own size; the
            // stride counts only from command to command.
            at += GetArgumentSize(argument);
        }
    }
}

} // namespace SoftwareDevice
