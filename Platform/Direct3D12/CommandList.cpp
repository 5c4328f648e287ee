/*
 * Turns Direct3D 12 command list calls into Command records that are run later. A CommandList
 * borrows a Recording from its CommandAllocator in Reset, appends to it through Record, and gives
 * the allocator free again in Close. Arguments are checked while recording: a bad call goes to
 * Reject, which reports it and keeps the first mistake, and Close then fails. Note leaves
 * breadcrumbs of operations beside the commands. Descriptors of targets and cleared views are read
 * at once, while root tables and root views are kept as handles and addresses.
 */
#include "Platform/Direct3D12/CommandList.h"

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/PipelineState.h"
#include "Platform/Direct3D12/QueryHeap.h"
#include "Platform/Direct3D12/ResourceImpl.h"

#include <fmt/format.h>

namespace SoftwareDevice {

// ---- Allocator ---------------------------------------------------------------------------------------------------

CommandAllocator::CommandAllocator(Device* device, D3D12_COMMAND_LIST_TYPE type)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_COMMAND_ALLOCATOR), m_Type(type) {}

// Recordings below m_Lent are given out, those above it are left from earlier rounds and get
// reused. They are held by unique_ptr, so the pointer a list keeps stays good when the vector
// grows.
Recording* CommandAllocator::Lend() {
    if (m_Lent == m_Recordings.size()) m_Recordings.push_back(std::make_unique<Recording>());
    Recording* recording = m_Recordings[m_Lent++].get();
    recording->Clear();
    return recording;
}

// Takes back what was lent by setting the count to zero; the recordings themselves stay for the
// next round. It fails while a list is still recording from this allocator or a lent recording is
// pending, as Lend would otherwise clear commands that are still needed.
HRESULT CommandAllocator::Reset() {
    if (GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (InUse) return E_FAIL;
    for (SIZE_T i = 0; i < m_Lent; ++i)
        if (m_Recordings[i]->Pending) return E_FAIL;
    m_Lent = 0;
    return S_OK;
}

// ---- Recording ---------------------------------------------------------------------------------------------------

CommandList::CommandList(Device* device, D3D12_COMMAND_LIST_TYPE type)
    : DeviceChild(device, D3D12_DRED_ALLOCATION_TYPE_COMMAND_LIST),
      m_Type(type),
      m_NoteUse(device->GetMessages() != nullptr),
      m_NoteOperations(device->GetRemovedData() != nullptr) {}

// The list counts as closed and the allocator as free even when this gives an error, so a list
// with a mistake can be Reset and recorded anew. Only a second Close in a row leaves everything as
// it was.
HRESULT CommandList::Close() {
    if (m_Closed) return E_FAIL;
    m_Closed = true;
    m_Allocator->InUse = false;
    if (GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    return m_Recording->Mistake.empty() ? S_OK : E_INVALIDARG;
}

// Opens the list on a fresh recording. The checks come before any member changes, so a failed
// Reset leaves the list in its former state.
HRESULT CommandList::Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initialState) {
    auto* own = static_cast<CommandAllocator*>(allocator);
    if (GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!own || own->GetType() != m_Type) return E_INVALIDARG;
    // The order matters: an open list must fail before the exchange, or it would claim an
    // allocator that it never gives back. The exchange tests and claims in one step, so of two
    // lists that want the same allocator only one gets it.
    if (!m_Closed || own->InUse.exchange(true)) return E_FAIL;
    m_Allocator = own;
    m_Recording = own->Lend();
    m_Closed = false;
    // Root signatures don't carry over from the last recording. Until a new one is set,
    // CheckParameter refuses root arguments.
    m_Signatures[0] = m_Signatures[1] = nullptr;
    // This records a command, so it has to wait until the new recording is in place and the list
    // is open.
    if (initialState) SetPipelineState(initialState);
    return S_OK;
}

// On a closed list the mistake is reported but not stored, since Reject writes only to an open
// recording. The finished commands and the result of their Close stay untouched.
bool CommandList::CheckOpen() {
    if (!m_Closed) return true;
    Reject("a command was recorded on a closed command list");
    return false;
}

// Reports each mistake but keeps only the first, which is the one that makes Close give
// E_INVALIDARG. Callers return right after it, so the faulty command isn't recorded while later
// calls still are.
void CommandList::Reject(std::string why) {
    GetOwner().ReportMistake(D3D12_MESSAGE_CATEGORY_STATE_SETTING, D3D12_MESSAGE_ID_COMMAND_LIST_CLOSED,
                             fmt::format("Command list '{}': {}", GetName(), why));
    if (m_Recording && !m_Closed && m_Recording->Mistake.empty()) m_Recording->Mistake = std::move(why);
}

// ---- Work --------------------------------------------------------------------------------------------------------

void CommandList::DrawInstanced(UINT vertexCount, UINT instanceCount, UINT startVertex, UINT startInstance) {
    Note(D3D12_AUTO_BREADCRUMB_OP_DRAWINSTANCED);
    // The zero is the base vertex, which only indexed draws have. The last field tells the two
    // kinds of draw apart.
    Record(Command::Draw{vertexCount, instanceCount, startVertex, 0, startInstance, false});
}

void CommandList::DrawIndexedInstanced(UINT indexCount, UINT instanceCount, UINT startIndex, INT baseVertex,
                                       UINT startInstance) {
    Note(D3D12_AUTO_BREADCRUMB_OP_DRAWINDEXEDINSTANCED);
    Record(Command::Draw{indexCount, instanceCount, startIndex, baseVertex, startInstance, true});
}

void CommandList::Dispatch(UINT x, UINT y, UINT z) {
    Note(D3D12_AUTO_BREADCRUMB_OP_DISPATCH);
    Record(Command::Dispatch{x, y, z});
}

void CommandList::ExecuteIndirect(ID3D12CommandSignature* signature, UINT maxCommands, ID3D12Resource* arguments,
                                  UINT64 argumentOffset, ID3D12Resource* count, UINT64 countOffset) {
    // The count buffer isn't checked, because Direct3D 12 lets it be null.
    if (!signature || !arguments) return Reject("ExecuteIndirect lacks its signature or its arguments");
    Note(D3D12_AUTO_BREADCRUMB_OP_EXECUTEINDIRECT);
    Record(Command::ExecuteIndirect{Use<CommandSignature>(signature), maxCommands, Use<Resource>(arguments),
                                    Use<Resource>(count), argumentOffset, countOffset});
}

void CommandList::CopyBufferRegion(ID3D12Resource* destination, UINT64 destinationOffset, ID3D12Resource* source,
                                   UINT64 sourceOffset, UINT64 bytes) {
    auto *to = Use<Resource>(destination), *from = Use<Resource>(source);
    // Comparing with what is left after the offset avoids a sum that could wrap round. In a buffer
    // of 256 bytes, offset 192 leaves room for 64; offset 256 passes only with no bytes. The
    // offset must be tested first, or the subtraction itself would wrap.
    const auto fits = [&](Resource* buffer, UINT64 offset) {
        return buffer && buffer->IsBuffer() && offset <= buffer->GetSize() && bytes <= buffer->GetSize() - offset;
    };
    if (!fits(to, destinationOffset) || !fits(from, sourceOffset)) return Reject("CopyBufferRegion leaves a buffer");
    // The breadcrumb comes after the checks, so a rejected copy leaves none.
    Note(D3D12_AUTO_BREADCRUMB_OP_COPYBUFFERREGION);
    Record(Command::CopyBuffer{to, from, destinationOffset, sourceOffset, bytes});
}

void CommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y, UINT z,
                                    const D3D12_TEXTURE_COPY_LOCATION* source, const D3D12_BOX* sourceBox) {
    // The location holds a footprint or a subresource number in the same place, and its type says
    // which of them may be read.
    const auto place = [&](const D3D12_TEXTURE_COPY_LOCATION& location) {
        Command::CopyTexture::Place result = {};
        result.Where = Use<Resource>(location.pResource);
        result.IsBuffer = location.Type == D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT;
        if (result.IsBuffer)
            result.Footprint = location.PlacedFootprint;
        else
            result.Subresource = location.SubresourceIndex;
        return result;
    };
    // The kind of location must match the kind of resource: a footprint needs a buffer, a
    // subresource number needs a texture. Only for textures is there a number to check.
    const auto valid = [](const Command::CopyTexture::Place& p) {
        return p.Where && p.Where->IsBuffer() == p.IsBuffer &&
               (p.IsBuffer || p.Subresource < p.Where->GetSubresourceCount());
    };
    if (!destination || !source) return Reject("CopyTextureRegion lacks a location");
    // A missing box is marked by the flag, as a zeroed box couldn't be told from an empty one.
    Command::CopyTexture copy = {place(*destination), place(*source), x, y, z, sourceBox != nullptr, {}};
    if (sourceBox) copy.Box = *sourceBox;
    if (!valid(copy.To) || !valid(copy.From)) return Reject("CopyTextureRegion names a subresource that isn't there");
    // Only the buffer's side has a layout in bytes to check. An offset of 1024 with a row pitch of
    // 512 passes; an offset of 256 or a pitch of 300 doesn't.
    for (const auto* p : {&copy.To, &copy.From})
        if (p->IsBuffer && (p->Footprint.Offset % D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT ||
                            p->Footprint.Footprint.RowPitch % D3D12_TEXTURE_DATA_PITCH_ALIGNMENT))
            return Reject("CopyTextureRegion wants offsets of 512 and row pitches of 256 bytes");
    Note(D3D12_AUTO_BREADCRUMB_OP_COPYTEXTUREREGION);
    Record(copy);
}

void CommandList::CopyResource(ID3D12Resource* destination, ID3D12Resource* source) {
    auto *to = Use<Resource>(destination), *from = Use<Resource>(source);
    // Follows both pointers, so it may be called only after they were found not to be null.
    // Formats need to share a family, not to be equal.
    const auto alike = [&] {
        const D3D12_RESOURCE_DESC &a = to->GetDescription(), &b = from->GetDescription();
        return a.Dimension == b.Dimension && a.Width == b.Width && a.Height == b.Height && a.MipLevels == b.MipLevels &&
               a.DepthOrArraySize == b.DepthOrArraySize &&
               GetFormatFacts(a.Format).Family == GetFormatFacts(b.Format).Family;
    };
    // The order of the tests keeps alike() from running on a null resource. A copy onto itself is
    // refused too.
    if (!to || !from || to == from || !alike()) return Reject("CopyResource needs two resources of one size and kind");
    Note(D3D12_AUTO_BREADCRUMB_OP_COPYRESOURCE);
    Record(Command::CopyResource{to, from});
}

void CommandList::ResolveSubresource(ID3D12Resource* destination, UINT destinationSubresource, ID3D12Resource* source,
                                     UINT sourceSubresource, DXGI_FORMAT) {
    // With one sample a pixel there is nothing to average.
    auto *to = Use<Resource>(destination), *from = Use<Resource>(source);
    if (!to || !from || to->IsBuffer() || from->IsBuffer() || destinationSubresource >= to->GetSubresourceCount() ||
        sourceSubresource >= from->GetSubresourceCount())
        return Reject("ResolveSubresource names a subresource that isn't there");
    Note(D3D12_AUTO_BREADCRUMB_OP_RESOLVESUBRESOURCE);
    // Recorded as a texture copy of a whole subresource: no box, and placed at the origin. The
    // format argument plays no part.
    Record(Command::CopyTexture{
        {to, false, destinationSubresource, {}}, {from, false, sourceSubresource, {}}, 0, 0, 0, false, {}});
}

// ---- Fixed state -------------------------------------------------------------------------------------------------

void CommandList::IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
    Record(Command::SetTopology{topology});
}

void CommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) {
    // The format matters only when there is something to read, so a null or empty view passes with
    // any format and unbinds the buffer.
    if (view && view->SizeInBytes && view->Format != DXGI_FORMAT_R32_UINT && view->Format != DXGI_FORMAT_R16_UINT)
        return Reject("an index buffer is R32_UINT or R16_UINT");
    Record(Command::SetIndexBuffer{view ? *view : D3D12_INDEX_BUFFER_VIEW{}});
}

void CommandList::IASetVertexBuffers(UINT firstSlot, UINT count, const D3D12_VERTEX_BUFFER_VIEW* views) {
    // The first test keeps 32 - firstSlot from wrapping. From slot 30 two buffers fit and three
    // don't.
    if (firstSlot > 32 || count > 32 - firstSlot) return Reject("there are 32 vertex buffer slots");
    // Each slot becomes a command of its own. Without an array the slots get empty views, which
    // clears them.
    for (UINT i = 0; i < count; ++i)
        Record(Command::SetVertexBuffer{firstSlot + i, views ? views[i] : D3D12_VERTEX_BUFFER_VIEW{}});
}

void CommandList::RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) {
    // Only the first viewport is kept. A count of zero records nothing, so the earlier one stays.
    if (count) Record(Command::SetViewport{viewports[0]});
}

void CommandList::RSSetScissorRects(UINT count, const D3D12_RECT* rects) {
    if (count) Record(Command::SetScissor{rects[0]});
}

void CommandList::OMSetBlendFactor(const FLOAT factor[4]) {
    // Without a factor, Direct3D 12 blends with ones.
    Command::SetBlendFactor set = {{1, 1, 1, 1}};
    if (factor) std::copy_n(factor, 4, set.Factor);
    Record(set);
}

void CommandList::OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets, BOOL singleRange,
                                     const D3D12_CPU_DESCRIPTOR_HANDLE* depth) {
    if (count > 8) return Reject("there are eight render targets at most");
    // The views are read now: their descriptors may be written anew before the list runs.
    Command::SetTargets set = {count, {}, {}};
    for (UINT i = 0; i < count; ++i) {
        // A handle is the address of a TargetView. With a single range only the first handle is
        // read and the others follow it in memory, one TargetView apart; otherwise each target has
        // its own handle.
        const auto* view = singleRange ? reinterpret_cast<const TargetView*>(targets[0].ptr) + i
                                       : reinterpret_cast<const TargetView*>(targets[i].ptr);
        // A null handle leaves an empty view in its place, so the later targets keep their
        // numbers.
        if (view) set.Targets[i] = *view;
        // The view already holds the target, so Use is called for its side effect alone, not for
        // its result.
        Use<Resource>(set.Targets[i].Target);
    }
    if (depth && depth->ptr) set.Depth = *reinterpret_cast<const TargetView*>(depth->ptr);
    Use<Resource>(set.Depth.Target);
    Record(set);
}

void CommandList::SetPipelineState(ID3D12PipelineState* pipeline) {
    if (!pipeline) return Reject("SetPipelineState got none");
    Record(Command::SetPipeline{Use<PipelineState>(pipeline)});
}

void CommandList::ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) {
    // One breadcrumb stands for the whole call, however many barriers it brings.
    if (count) Note(D3D12_AUTO_BREADCRUMB_OP_RESOURCEBARRIER);
    for (UINT i = 0; i < count; ++i) {
        const D3D12_RESOURCE_BARRIER& barrier = barriers[i];
        if (barrier.Type == D3D12_RESOURCE_BARRIER_TYPE_TRANSITION) {
            auto* resource = Use<Resource>(barrier.Transition.pResource);
            const UINT subresource = barrier.Transition.Subresource;
            // The value for all subresources is no index and would fail the range check, so it is
            // let through first. When a barrier is refused, those before it are already recorded
            // and those after it are dropped.
            if (!resource || (subresource != D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES &&
                              subresource >= resource->GetSubresourceCount()))
                return Reject("a transition names a subresource that isn't there");
        }
        Record(Command::Barrier{barrier});
    }
}

// ---- Root arguments ----------------------------------------------------------------------------------------------

void CommandList::SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) {
    if (count > 2) return Reject("there is one descriptor heap of views and one of samplers");
    Command::SetHeaps set = {};
    for (UINT i = 0; i < count; ++i) {
        set.Heaps[i] = Use<DescriptorHeap>(heaps[i]);
        if (!set.Heaps[i]) return Reject("SetDescriptorHeaps got none");
        // A heap that shaders can't see has no GPU address, which shows here as zero.
        if (!set.Heaps[i]->GetGPUDescriptorHandleForHeapStart().ptr)
            return Reject(fmt::format("descriptor heap '{}' isn't shader visible", set.Heaps[i]->GetName()));
    }
    // The checks above run in any case, but the command is only recorded when the device gave
    // messages at construction.
    if (m_NoteUse) Record(set);
}

// Keeps the signature as well as recording it, because later root arguments are checked against it
// while recording. Index 0 is graphics and 1 is compute, so the two don't disturb each other.
void CommandList::SetSignature(ID3D12RootSignature* signature, bool compute) {
    m_Signatures[compute] = Use<RootSignature>(signature);
    Record(Command::SetRootSignature{m_Signatures[compute], compute});
}
void CommandList::SetComputeRootSignature(ID3D12RootSignature* signature) {
    SetSignature(signature, true);
}
void CommandList::SetGraphicsRootSignature(ID3D12RootSignature* signature) {
    SetSignature(signature, false);
}

// Guards each root argument: it needs a signature on its side, graphics or compute, and a
// parameter of exactly this type. On false the mistake has been reported, and the caller has only
// to return.
bool CommandList::CheckParameter(UINT parameter, bool compute, D3D12_ROOT_PARAMETER_TYPE type) {
    const RootSignature* signature = m_Signatures[compute];
    if (!signature) {
        Reject("a root argument was set without a root signature");
        return false;
    }
    const auto parameters = signature->GetParameters();
    // The range test must come first, as it protects the access to the array.
    if (parameter < parameters.size() && parameters[parameter].ParameterType == type) return true;
    Reject(fmt::format("root parameter {} of '{}' is of another type", parameter, signature->GetName()));
    return false;
}

void CommandList::SetConstants(UINT parameter, UINT count, const void* values, UINT offset, bool compute) {
    if (!CheckParameter(parameter, compute, D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS)) return;
    const UINT room = m_Signatures[compute]->GetParameters()[parameter].Constants.Num32BitValues;
    // Again written without a sum that could wrap. With room for 4 constants, offset 3 takes one
    // value but not two.
    if (offset > room || count > room - offset)
        return Reject(fmt::format("root parameter {} has {} constants", parameter, room));
    Record(Command::SetRootConstants{UINT8(parameter), compute, offset, count}, values, SIZE_T(count) * 4);
}
// The pointer leads to this call's own argument, which is gone on return. Record must therefore
// have copied the bytes by then.
void CommandList::SetComputeRoot32BitConstant(UINT parameter, UINT value, UINT offset) {
    SetConstants(parameter, 1, &value, offset, true);
}
void CommandList::SetGraphicsRoot32BitConstant(UINT parameter, UINT value, UINT offset) {
    SetConstants(parameter, 1, &value, offset, false);
}
void CommandList::SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT offset) {
    SetConstants(parameter, count, values, offset, true);
}
void CommandList::SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT offset) {
    SetConstants(parameter, count, values, offset, false);
}

// The type serves only the check. The command holds just the address, and the parameter's type in
// the root signature tells what kind of view it is.
void CommandList::SetView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address, bool compute,
                          D3D12_ROOT_PARAMETER_TYPE type) {
    if (CheckParameter(parameter, compute, type)) Record(Command::SetRootView{UINT8(parameter), compute, address});
}
void CommandList::SetComputeRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    SetView(parameter, address, true, D3D12_ROOT_PARAMETER_TYPE_CBV);
}
void CommandList::SetGraphicsRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    SetView(parameter, address, false, D3D12_ROOT_PARAMETER_TYPE_CBV);
}
void CommandList::SetComputeRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    SetView(parameter, address, true, D3D12_ROOT_PARAMETER_TYPE_SRV);
}
void CommandList::SetGraphicsRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    SetView(parameter, address, false, D3D12_ROOT_PARAMETER_TYPE_SRV);
}
void CommandList::SetComputeRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    SetView(parameter, address, true, D3D12_ROOT_PARAMETER_TYPE_UAV);
}
void CommandList::SetGraphicsRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) {
    SetView(parameter, address, false, D3D12_ROOT_PARAMETER_TYPE_UAV);
}

// Keeps the handle and not the descriptors behind it, unlike the render targets, whose views are
// copied while recording.
void CommandList::SetTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table, bool compute) {
    if (CheckParameter(parameter, compute, D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE))
        Record(Command::SetRootTable{UINT8(parameter), compute, table});
}
void CommandList::SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
    SetTable(parameter, table, true);
}
void CommandList::SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
    SetTable(parameter, table, false);
}

// ---- Clears ------------------------------------------------------------------------------------------------------

void CommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, FLOAT depth, UINT8,
                                        UINT rectCount, const D3D12_RECT* rects) {
    // With no view or without the depth flag nothing is recorded, and that isn't taken as a
    // mistake. The stencil value is ignored.
    if (!view.ptr || !(flags & D3D12_CLEAR_FLAG_DEPTH)) return;
    // Copies the view now, since its descriptor may be overwritten before the list runs.
    Command::ClearTarget clear = {*reinterpret_cast<const TargetView*>(view.ptr), {}, rectCount, true};
    // The depth's bits take the first word and the others stay zero; the last field of the command
    // marks it as a depth clear.
    std::memcpy(clear.Bits, &depth, sizeof(depth));
    Use<Resource>(clear.View.Target);
    Note(D3D12_AUTO_BREADCRUMB_OP_CLEARDEPTHSTENCILVIEW);
    // The rectangles go along as extra bytes, and the command's rectCount says how many there are.
    Record(clear, rects, rectCount * sizeof(D3D12_RECT));
}

void CommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT colour[4], UINT rectCount,
                                        const D3D12_RECT* rects) {
    if (!view.ptr) return Reject("ClearRenderTargetView got no view");
    Command::ClearTarget clear = {*reinterpret_cast<const TargetView*>(view.ptr), {}, rectCount, false};
    // The floats are kept as raw bits, in the same field that holds the depth for a depth clear.
    std::memcpy(clear.Bits, colour, sizeof(clear.Bits));
    Use<Resource>(clear.View.Target);
    Note(D3D12_AUTO_BREADCRUMB_OP_CLEARRENDERTARGETVIEW);
    Record(clear, rects, rectCount * sizeof(D3D12_RECT));
}

// Both kinds of clear end up here with four raw words, and `integer` tells whether they are
// numbers as they stand or the bits of floats. The view is read through the CPU handle; the
// callers drop the GPU handle.
void CommandList::ClearWritable(D3D12_CPU_DESCRIPTOR_HANDLE view, ID3D12Resource* resource, const UINT bits[4],
                                bool integer, UINT rectCount, const D3D12_RECT* rects) {
    if (!view.ptr || !resource) return Reject("a clear of an unordered-access view lacks its view or its resource");
    Command::ClearWritable clear = {
        *reinterpret_cast<const ResourceView*>(view.ptr), Use<Resource>(resource), {}, rectCount, integer};
    std::copy_n(bits, 4, clear.Bits);
    Note(D3D12_AUTO_BREADCRUMB_OP_CLEARUNORDEREDACCESSVIEW);
    Record(clear, rects, rectCount * sizeof(D3D12_RECT));
}
void CommandList::ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE, D3D12_CPU_DESCRIPTOR_HANDLE view,
                                               ID3D12Resource* resource, const UINT values[4], UINT rectCount,
                                               const D3D12_RECT* rects) {
    ClearWritable(view, resource, values, true, rectCount, rects);
}
void CommandList::ClearUnorderedAccessViewFloat(D3D12_GPU_DESCRIPTOR_HANDLE, D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                ID3D12Resource* resource, const FLOAT values[4], UINT rectCount,
                                                const D3D12_RECT* rects) {
    UINT bits[4];
    // Keeps the bits and doesn't convert the values: 1.0f becomes 0x3F800000, not 1.
    std::memcpy(bits, values, sizeof(bits));
    ClearWritable(view, resource, bits, false, rectCount, rects);
}

void CommandList::DiscardResource(ID3D12Resource* resource, const D3D12_DISCARD_REGION*) {
    if (!resource) return Reject("DiscardResource got none");
    // The region is ignored, so the command names the resource as a whole.
    Record(Command::Discard{Use<Resource>(resource)});
}

// ---- Queries and marks -------------------------------------------------------------------------------------------

void CommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) {
    auto* own = Use<QueryHeap>(heap);
    // A timestamp is a single moment and has no beginning; it is taken by EndQuery alone.
    if (!own || type == D3D12_QUERY_TYPE_TIMESTAMP || !own->Accepts(type, index, 1))
        return Reject("BeginQuery names a query that isn't there");
    Record(Command::BeginQuery{own, index});
}

void CommandList::EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) {
    auto* own = Use<QueryHeap>(heap);
    if (!own || !own->Accepts(type, index, 1)) return Reject("EndQuery names a query that isn't there");
    Record(Command::EndQuery{own, index});
}

void CommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first, UINT count,
                                   ID3D12Resource* destination, UINT64 offset) {
    auto* own = Use<QueryHeap>(heap);
    auto* to = Use<Resource>(destination);
    // Each result takes eight bytes, so the offset must be a multiple of 8. The count is widened
    // before it is multiplied: 0x20000000 results would come to 0 bytes in 32 bits. Ten results at
    // offset 16 need a buffer of at least 96 bytes.
    if (!own || !own->Accepts(type, first, count) || !to || !to->IsBuffer() || offset % 8 || offset > to->GetSize() ||
        UINT64(count) * 8 > to->GetSize() - offset)
        return Reject("ResolveQueryData leaves the heap or the buffer");
    Note(D3D12_AUTO_BREADCRUMB_OP_RESOLVEQUERYDATA);
    // The flag tells binary occlusion, which gives 0 or 1, from queries whose value is written as
    // it is.
    Record(Command::ResolveQueries{own, first, count, type == D3D12_QUERY_TYPE_BINARY_OCCLUSION, to, offset});
}

// Markers and events leave a breadcrumb and no command; their data is ignored.
void CommandList::SetMarker(UINT, const void*, UINT) {
    Note(D3D12_AUTO_BREADCRUMB_OP_SETMARKER);
}
void CommandList::BeginEvent(UINT, const void*, UINT) {
    Note(D3D12_AUTO_BREADCRUMB_OP_BEGINEVENT);
}
void CommandList::EndEvent() {
    Note(D3D12_AUTO_BREADCRUMB_OP_ENDEVENT);
}

// ---- Acceleration structures -------------------------------------------------------------------------------------

void CommandList::BuildRaytracingAccelerationStructure(
    const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC* description, UINT postbuildCount,
    const D3D12_RAYTRACING_ACCELERATION_STRUCTURE_POSTBUILD_INFO_DESC* infos) {
    if (!description) return Reject("an acceleration structure lacks its description");
    const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs = description->Inputs;
    std::vector<D3D12_RAYTRACING_GEOMETRY_DESC> geometries;
    // Only a bottom level has geometry descriptions in CPU memory. For a top level NumDescs counts
    // instances, which lie at a GPU address, so the list stays empty and its count is 0.
    if (inputs.Type == D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_BOTTOM_LEVEL)
        for (UINT i = 0; i < inputs.NumDescs; ++i)
            geometries.push_back(inputs.DescsLayout == D3D12_ELEMENTS_LAYOUT_ARRAY ? inputs.pGeometryDescs[i]
                                                                                   : *inputs.ppGeometryDescs[i]);
    Note(D3D12_AUTO_BREADCRUMB_OP_BUILDRAYTRACINGACCELERATIONSTRUCTURE);
    // The list is local, so its bytes must be copied by Record before this returns.
    Record(Command::BuildStructure{*description, UINT(geometries.size())}, geometries.data(),
           geometries.size() * sizeof(D3D12_RAYTRACING_GEOMETRY_DESC));
    // These follow the build in the recording, because the size is asked of the structure that the
    // build has just written.
    for (UINT i = 0; i < postbuildCount; ++i)
        Record(Command::StructureSize{description->DestAccelerationStructureData, infos[i].DestBuffer});
}

void CommandList::EmitRaytracingAccelerationStructurePostbuildInfo(
    const D3D12_RAYTRACING_ACCELERATION_STRUCTURE_POSTBUILD_INFO_DESC* info, UINT count,
    const D3D12_GPU_VIRTUAL_ADDRESS* structures) {
    Note(D3D12_AUTO_BREADCRUMB_OP_EMITRAYTRACINGACCELERATIONSTRUCTUREPOSTBUILDINFO);
    // The results lie eight bytes apart in one buffer: the third goes to DestBuffer + 16. After a
    // build, by contrast, each request names its own address.
    for (UINT i = 0; i < count; ++i) Record(Command::StructureSize{structures[i], info->DestBuffer + 8 * i});
}

// The mode is ignored, so a compacting copy is recorded just like a plain clone.
void CommandList::CopyRaytracingAccelerationStructure(D3D12_GPU_VIRTUAL_ADDRESS destination,
                                                      D3D12_GPU_VIRTUAL_ADDRESS source,
                                                      D3D12_RAYTRACING_ACCELERATION_STRUCTURE_COPY_MODE) {
    Note(D3D12_AUTO_BREADCRUMB_OP_COPYRAYTRACINGACCELERATIONSTRUCTURE);
    Record(Command::CopyStructure{destination, source});
}

} // namespace SoftwareDevice
