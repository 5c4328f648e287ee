/*
 * Answers capability questions and makes the objects of a software Direct3D 12 device. A creation
 * call tests for device removal first, then the description, then allocates memory where the
 * object needs it, and passes the new object to HandOut with the caller's interface id. Rejected
 * descriptions go through Refuse, which records a debug message and supplies the error code. View
 * calls return nothing: they build a record, copy it straight into the descriptor slot and, with
 * the debug layer on, keep a note beside the heap that descriptor copies carry along. Heaps,
 * committed resources and descriptor heaps get their memory at creation, while placed resources
 * borrow it from a heap.
 */
#include "Platform/Direct3D12/Adapter.h"
#include "Platform/Direct3D12/CommandList.h"
#include "Platform/Direct3D12/CommandQueue.h"
#include "Platform/Direct3D12/DescriptorHeap.h"
#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/PipelineState.h"
#include "Platform/Direct3D12/QueryHeap.h"
#include "Platform/Direct3D12/ResourceImpl.h"
#include "Platform/Direct3D12/SceneStructure.h"
#include "Platform/Direct3D12/Texels.h"

#include <fmt/format.h>

#include <algorithm>

/// The device's operations that answer questions and make objects.
namespace SoftwareDevice {

namespace {

// Gives the smallest multiple of step that isn't below value. RoundUp(300, 256) is 555 / 256 * 256
// = 512, and RoundUp(256, 256) stays 256. The step must not be zero.
constexpr UINT64 RoundUp(UINT64 value, UINT64 step) {
    return (value + step - 1) / step * step;
}

/// Fills a feature record with the caller's size; false when it is another record's.
template <typename T, typename Fill>
HRESULT Answer(void* data, UINT size, const Fill& fill) {
    // The size is the only sign of which record the caller passed, so a mismatch is refused before
    // the memory is touched. The fill then works in place, which lets it read inputs such as
    // Format or HighestShaderModel from the same record it writes to.
    if (!data || size != sizeof(T)) return E_INVALIDARG;
    fill(*static_cast<T*>(data));
    return S_OK;
}

} // namespace

// Returns a fixed E_INVALIDARG so that a creation call can report and fail in one statement. The
// view calls, which have no result, ignore the value and use it for the message alone.
HRESULT Device::Refuse(const std::string& why) {
    ReportMistake(D3D12_MESSAGE_CATEGORY_STATE_CREATION, D3D12_MESSAGE_ID_CREATION_INVALID, why);
    return E_INVALIDARG;
}

// Each case names the record type that belongs to the feature, and Answer compares its size with
// the caller's. What varies between adapters comes from m_Facts; the rest is constant for this
// device.
HRESULT Device::CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) {
    switch (feature) {
    case D3D12_FEATURE_D3D12_OPTIONS:
        return Answer<D3D12_FEATURE_DATA_D3D12_OPTIONS>(data, size, [&](auto& d) {
            d.ResourceBindingTier = D3D12_RESOURCE_BINDING_TIER_3;
            d.TypedUAVLoadAdditionalFormats = TRUE;
            d.ResourceHeapTier = m_Facts.ResourceHeapTier;
        });
    case D3D12_FEATURE_D3D12_OPTIONS5:
        return Answer<D3D12_FEATURE_DATA_D3D12_OPTIONS5>(data, size,
                                                         [&](auto& d) { d.RaytracingTier = m_Facts.RaytracingTier; });
    case D3D12_FEATURE_D3D12_OPTIONS6:
        return Answer<D3D12_FEATURE_DATA_D3D12_OPTIONS6>(
            data, size, [&](auto& d) { d.VariableShadingRateTier = m_Facts.VariableShadingRateTier; });
    case D3D12_FEATURE_D3D12_OPTIONS7:
        return Answer<D3D12_FEATURE_DATA_D3D12_OPTIONS7>(data, size, [&](auto& d) {
            d.MeshShaderTier = m_Facts.MeshShaderTier;
            d.SamplerFeedbackTier = m_Facts.SamplerFeedbackTier;
        });
    // Doesn't use Answer, because an empty list of requested levels must be refused as well as a
    // wrong size.
    case D3D12_FEATURE_FEATURE_LEVELS: {
        auto* levels = static_cast<D3D12_FEATURE_DATA_FEATURE_LEVELS*>(data);
        if (!data || size != sizeof(*levels) || !levels->NumFeatureLevels) return E_INVALIDARG;
        levels->MaxSupportedFeatureLevel = {};
        // Keeps the highest requested level that the adapter reaches. Asked for 11_0, 12_0 and
        // 12_1 on a 12_0 adapter, it skips 12_1 and answers 12_0. The order of the list doesn't
        // matter.
        for (UINT i = 0; i < levels->NumFeatureLevels; ++i)
            if (const auto level = levels->pFeatureLevelsRequested[i]; level <= m_Facts.FeatureLevel)
                levels->MaxSupportedFeatureLevel = std::max(levels->MaxSupportedFeatureLevel, level);
        // The maximum is still zero when each requested level lies above the adapter's.
        return levels->MaxSupportedFeatureLevel ? S_OK : DXGI_ERROR_UNSUPPORTED;
    }
    case D3D12_FEATURE_SHADER_MODEL:
        // The caller writes the highest model it knows into the record, and the answer is the
        // lower of that and the adapter's. A caller that knows 6.0 gets 6.0 from a 6.5 adapter,
        // and one that knows 6.6 gets 6.5.
        return Answer<D3D12_FEATURE_DATA_SHADER_MODEL>(
            data, size, [&](auto& d) { d.HighestShaderModel = std::min(d.HighestShaderModel, m_Facts.ShaderModel); });
    case D3D12_FEATURE_ARCHITECTURE1:
        return Answer<D3D12_FEATURE_DATA_ARCHITECTURE1>(data, size, [&](auto& d) {
            d.TileBasedRenderer = TRUE;
            d.UMA = d.CacheCoherentUMA = TRUE;
        });
    case D3D12_FEATURE_FORMAT_SUPPORT:
        return Answer<D3D12_FEATURE_DATA_FORMAT_SUPPORT>(data, size, [&](auto& d) {
            // Format is the input here, and the support bits are worked out from the format table,
            // so a format added there is answered without a change to this case.
            const FormatFacts& facts = GetFormatFacts(d.Format);
            d.Support1 = D3D12_FORMAT_SUPPORT1_NONE;
            // A format with no byte size is unknown to the table. The query itself still succeeds,
            // with no support bits set.
            if (!facts.Bytes) return;
            d.Support1 = D3D12_FORMAT_SUPPORT1_TEXTURE2D;
            if (facts.Kind != ComponentKind::None) d.Support1 |= D3D12_FORMAT_SUPPORT1_SHADER_SAMPLE;
            // A block size of 1 means that a texel stands alone. Block-compressed formats fail the
            // test and so get no typed buffers.
            if (facts.BlockSize == 1) d.Support1 |= D3D12_FORMAT_SUPPORT1_BUFFER;
            if (facts.RenderTarget)
                d.Support1 |= D3D12_FORMAT_SUPPORT1_RENDER_TARGET | D3D12_FORMAT_SUPPORT1_TYPED_UNORDERED_ACCESS_VIEW;
            // Assigns rather than adds, so the bits gathered above are dropped and the depth
            // format keeps 2D texture and depth-stencil alone. The test has to come last for that
            // reason.
            if (d.Format == DXGI_FORMAT_D32_FLOAT)
                d.Support1 = D3D12_FORMAT_SUPPORT1_TEXTURE2D | D3D12_FORMAT_SUPPORT1_DEPTH_STENCIL;
        });
    }
    // Reached by features that have no case above; the caller's record is left untouched.
    return E_INVALIDARG;
}

LUID Device::GetAdapterLuid() {
    return m_AdapterObject.GetLuid();
}

// ---- Work --------------------------------------------------------------------------------------------------------

HRESULT Device::CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* description, REFIID id, void** queue) {
    // A removed device makes nothing more. The test comes before the look at the description, so
    // that the caller learns of the removal even when its arguments are bad too. The creation
    // calls below keep the same order.
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!description) return E_INVALIDARG;
    return HandOut(new CommandQueue(this, *description), id, queue);
}

HRESULT Device::CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id, void** allocator) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    return HandOut(new CommandAllocator(this, type), id, allocator);
}

HRESULT Device::CreateCommandList(UINT, D3D12_COMMAND_LIST_TYPE type, ID3D12CommandAllocator* allocator,
                                  ID3D12PipelineState* initialState, REFIID id, void** list) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    // The list is reset with the caller's allocator and pipeline before it is handed out, so the
    // caller gets one that is ready to record.
    auto* made = new CommandList(this, type);
    // Reset judges the allocator and the initial state. If it fails, the list never reaches
    // HandOut, so its reference has to be dropped here or the object and its hold on the device
    // would leak.
    if (const HRESULT result = made->Reset(allocator, initialState); FAILED(result)) {
        made->Release();
        return result;
    }
    return HandOut(made, id, list);
}

HRESULT Device::CreateCommandList1(UINT, D3D12_COMMAND_LIST_TYPE type, D3D12_COMMAND_LIST_FLAGS, REFIID id,
                                   void** list) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    // No allocator is passed to this variant, so there is no Reset as in CreateCommandList; the
    // caller resets the list before recording into it.
    return HandOut(new CommandList(this, type), id, list);
}

HRESULT Device::CreateFence(UINT64 initialValue, D3D12_FENCE_FLAGS, REFIID id, void** fence) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    return HandOut(new Fence(this, initialValue), id, fence);
}

HRESULT Device::CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* description, REFIID id, void** heap) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    // Relies on the order of the enumeration: occlusion is 0 and timestamp is 1, so pipeline
    // statistics and later kinds are refused together with empty heaps.
    if (!description || !description->Count || description->Type > D3D12_QUERY_HEAP_TYPE_TIMESTAMP)
        return Refuse("a query heap has no queries");
    return HandOut(new QueryHeap(this, *description), id, heap);
}

// ---- Pipelines ---------------------------------------------------------------------------------------------------

HRESULT Device::CreateRootSignature(UINT, const void* data, SIZE_T size, REFIID id, void** signature) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    // Deserialise yields a null result for bytes that it can't read. On success the parsed data
    // moves into the RootSignature, which owns it from then on.
    auto read = RootSignatureData::Deserialise({static_cast<const BYTE*>(data), size});
    if (!read) return Refuse("the bytes are no root signature");
    return HandOut(new RootSignature(this, std::move(read)), id, signature);
}

namespace {

// Shared by graphics and compute, whose descriptions both have a pRootSignature and are each
// accepted by PipelineState::Set. The reason for a failure goes back through mistake. It stays
// empty when the device is removed, so that the caller passes that code on instead of turning it
// into a refusal.
template <typename Description>
HRESULT MakePipeline(Device& device, const Description* description, REFIID id, void** pipeline, std::string& mistake) {
    if (device.IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!description || !description->pRootSignature) {
        mistake = "a pipeline has no root signature";
        return E_INVALIDARG;
    }
    // The cast holds only for root signatures made by this implementation. The same goes for the
    // casts of resources and heaps below.
    auto* made = new PipelineState(&device, static_cast<RootSignature*>(description->pRootSignature));
    // Set does the checking and returns a text, empty when the description can be used. The object
    // therefore exists before it is known to be valid, and has to be released when it isn't.
    mistake = made->Set(*description);
    if (!mistake.empty()) {
        made->Release();
        mistake = "a pipeline can't be made: " + mistake;
        return E_INVALIDARG;
    }
    return HandOut(made, id, pipeline);
}

} // namespace

HRESULT Device::CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description, REFIID id,
                                            void** pipeline) {
    std::string mistake;
    const HRESULT result = MakePipeline(*this, description, id, pipeline, mistake);
    // A text means the description was rejected, so it is reported and E_INVALIDARG returned.
    // Without one, the result of MakePipeline stands, be it success, removal or a failure from
    // HandOut.
    return mistake.empty() ? result : Refuse(mistake);
}

HRESULT Device::CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description, REFIID id,
                                           void** pipeline) {
    std::string mistake;
    const HRESULT result = MakePipeline(*this, description, id, pipeline, mistake);
    return mistake.empty() ? result : Refuse(mistake);
}

// Walks the arguments once, summing their packed size and checking those that touch vertex buffer
// slots or root parameters. Everything is checked before the CommandSignature is made, so a
// refusal has nothing to release.
HRESULT Device::CreateCommandSignature(const D3D12_COMMAND_SIGNATURE_DESC* description,
                                       ID3D12RootSignature* rootSignature, REFIID id, void** signature) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!description || !description->NumArgumentDescs) return Refuse("a command signature has no arguments");
    const auto* root = static_cast<RootSignature*>(rootSignature);
    UINT bytes = 0;
    for (UINT i = 0; i < description->NumArgumentDescs; ++i) {
        const D3D12_INDIRECT_ARGUMENT_DESC& argument = description->pArgumentDescs[i];
        bytes += GetArgumentSize(argument);
        // Slots run from 0 to 31.
        if (argument.Type == D3D12_INDIRECT_ARGUMENT_TYPE_VERTEX_BUFFER_VIEW && argument.VertexBuffer.Slot >= 32)
            return Refuse("a command signature names a vertex buffer slot above 31");
        if (argument.Type < D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT) continue;
        // Root views keep their parameter index at the start of their union member, just as
        // constants do, so reading it through Constant serves them too.
        const UINT parameter = argument.Constant.RootParameterIndex;
        // A signature without root arguments may come with a null root signature; one that sets a
        // root argument may not. The null test has to come first, as the next part reads the
        // parameter list.
        if (!root || parameter >= root->GetParameters().size())
            return Refuse("a command signature sets a root argument that isn't there");
        if (argument.Type != D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT) continue;
        const D3D12_ROOT_PARAMETER& p = root->GetParameters()[parameter];
        const UINT offset = argument.Constant.DestOffsetIn32BitValues, count = argument.Constant.Num32BitValuesToSet;
        // Compares the offset first so that the subtraction can't wrap below zero. With 4
        // constants in the parameter, offset 3 and count 2 fail because 2 is more than 4 - 3 = 1,
        // while offset 4 with count 0 passes.
        if (p.ParameterType != D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS || offset > p.Constants.Num32BitValues ||
            count > p.Constants.Num32BitValues - offset)
            return Refuse("a command signature sets constants that aren't there");
    }
    // A longer stride is fine and leaves room for the application's own data between records. A
    // shorter one would make a record run into the next.
    if (description->ByteStride < bytes) return Refuse("a command signature's stride is shorter than its arguments");
    return HandOut(new CommandSignature(this, *description), id, signature);
}

// ---- Descriptors -------------------------------------------------------------------------------------------------

HRESULT Device::CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id, void** heap) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    // Types from NUM_TYPES up have no descriptor size, so they are stopped before
    // GetDescriptorSize is asked.
    if (!description || !description->NumDescriptors || description->Type >= D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES)
        return Refuse("a descriptor heap has no descriptors");
    const bool visible = description->Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE;
    // Relies on the enumeration placing the render-target and depth-stencil types after the view
    // and sampler types.
    if (visible && description->Type >= D3D12_DESCRIPTOR_HEAP_TYPE_RTV) return Refuse("shaders don't see target views");
    // The count is widened before the multiplication, so that a large heap can't wrap the 32-bit
    // product and get too little memory.
    MemoryBlock memory =
        MemoryBlock::Allocate(UINT64(description->NumDescriptors) * GetDescriptorSize(description->Type));
    if (!memory.GetData()) return E_OUTOFMEMORY;
    // The heap takes over the memory block, and the handles that applications compute point into
    // it.
    return HandOut(new DescriptorHeap(this, *description, std::move(memory)), id, heap);
}

// Must stay the same size that CreateDescriptorHeap allocates by and the copy calls step by, since
// applications add it to handles themselves.
UINT Device::GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) {
    return GetDescriptorSize(type);
}

namespace {

// A CPU handle is a plain address, so writing a descriptor is a byte copy. The record has to be
// trivially copyable and no larger than the descriptor size of its heap type, or it would run into
// the next slot. The handle itself isn't checked.
template <typename Record>
void Write(D3D12_CPU_DESCRIPTOR_HANDLE to, const Record& record) {
    std::memcpy(reinterpret_cast<void*>(to.ptr), &record, sizeof(Record));
}

// Notes describe descriptors for the debug layer and live beside the heap, not in the slot.
// Without a message queue the heap lookup and its lock are skipped. An address in no known heap is
// passed over quietly.
void WriteNote(const Device& device, D3D12_CPU_DESCRIPTOR_HANDLE to, const DescriptorNote& note) {
    if (!device.GetMessages()) return;
    if (DescriptorHeap* heap = device.FindDescriptorHeap(to.ptr))
        if (const auto notes = heap->GetNotes(to.ptr); !notes.empty()) notes[0] = note;
}

} // namespace

void Device::CreateConstantBufferView(const D3D12_CONSTANT_BUFFER_VIEW_DESC* description,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) {
    ResourceView view;
    DescriptorNote note = {DescriptorNote::Kind::Null};
    // With no description or a zero address, the default view and the Null note are written, which
    // makes a null descriptor and replaces whatever the slot held.
    if (description && description->BufferLocation) {
        const AddressPlace place = FindAddress(description->BufferLocation);
        // A view that is too long is reported but still written, cut to what the buffer has. A
        // 256-byte view with 100 bytes left gives a message and a size of 100.
        if (description->SizeInBytes > place.BytesLeft) Refuse("a constant buffer view leaves its buffer");
        view.Kind = Platform::Shaders::ViewKind::Buffer;
        view.Data = place.Data;
        view.Size = UINT(std::min<UINT64>(description->SizeInBytes, place.BytesLeft));
        // The buffer's pointer and serial go together: Device::IsAlive takes both, because the
        // address alone could belong to a later object.
        note = {
            DescriptorNote::Kind::Constants, place.Buffer, place.Buffer ? place.Buffer->GetSerial() : 0, 0, 1, 0, 1};
    }
    Write(destination, view);
    WriteNote(*this, destination, note);
}

void Device::CreateShaderResourceView(ID3D12Resource* resource, const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) {
    DescriptorNote note;
    std::string mistake;
    auto* own = static_cast<Resource*>(resource);
    // The record and its note are stored before any mistake is reported, so the slot holds what
    // MakeShaderView returned even for a bad description. The resource may be null, which is how
    // an application asks for a null view, hence the test when it is named.
    Write(destination, MakeShaderView(*this, own, description, note, mistake));
    WriteNote(*this, destination, note);
    if (!mistake.empty())
        Refuse(fmt::format("a shader resource view of '{}': {}", own ? own->GetName() : "nothing", mistake));
}

void Device::CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                       const D3D12_UNORDERED_ACCESS_VIEW_DESC* description,
                                       D3D12_CPU_DESCRIPTOR_HANDLE destination) {
    DescriptorNote note;
    std::string mistake;
    auto* own = static_cast<Resource*>(resource);
    // Follows the same order as the shader view: the slot, then the note, then the message. The
    // counter is a second resource and may be null.
    Write(destination, MakeWritableView(own, static_cast<Resource*>(counter), description, note, mistake));
    WriteNote(*this, destination, note);
    if (!mistake.empty())
        Refuse(fmt::format("an unordered-access view of '{}': {}", own ? own->GetName() : "nothing", mistake));
}

void Device::CreateRenderTargetView(ID3D12Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* description,
                                    D3D12_CPU_DESCRIPTOR_HANDLE destination) {
    std::string mistake;
    auto* own = static_cast<Resource*>(resource);
    // Target views are written without a note, unlike the views and samplers that shaders use.
    Write(destination, MakeTargetView(own, description, mistake));
    if (!mistake.empty()) Refuse(fmt::format("a render-target view of '{}': {}", own->GetName(), mistake));
}

void Device::CreateDepthStencilView(ID3D12Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* description,
                                    D3D12_CPU_DESCRIPTOR_HANDLE destination) {
    std::string mistake;
    auto* own = static_cast<Resource*>(resource);
    Write(destination, MakeDepthView(own, description, mistake));
    if (!mistake.empty()) Refuse(fmt::format("a depth view of '{}': {}", own->GetName(), mistake));
}

void Device::CreateSampler(const D3D12_SAMPLER_DESC* description, D3D12_CPU_DESCRIPTOR_HANDLE destination) {
    // Without a description the slot keeps what it held.
    if (!description) return;
    Write(destination, MakeSampler(*description));
    WriteNote(*this, destination, {DescriptorNote::Kind::Sampler});
}

// Moves the descriptors as one block of bytes, then does the same for their notes if the debug
// layer is on. The notes must follow, or the debug layer would describe the destination slots by
// what they held before.
void Device::CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                   D3D12_CPU_DESCRIPTOR_HANDLE source, D3D12_DESCRIPTOR_HEAP_TYPE type) {
    std::memmove(reinterpret_cast<void*>(destination.ptr), reinterpret_cast<const void*>(source.ptr),
                 SIZE_T(count) * GetDescriptorSize(type));
    if (!m_Messages) return;
    DescriptorHeap *to = FindDescriptorHeap(destination.ptr), *from = FindDescriptorHeap(source.ptr);
    // Reported after the bytes have moved, since the heaps are looked up only for the sake of
    // their notes.
    if (!to || !from) {
        Refuse("descriptors are copied outside a heap");
        return;
    }
    const auto toNotes = to->GetNotes(destination.ptr), fromNotes = from->GetNotes(source.ptr);
    // The spans begin at the given slots and run to the end of the notes. The count is cut to the
    // shorter of them: 10 descriptors with 8 notes left on one side and 12 on the other copy 8
    // notes.
    std::copy_n(fromNotes.begin(), std::min({SIZE_T(count), toNotes.size(), fromNotes.size()}), toNotes.begin());
}

void Device::CopyDescriptors(UINT destinationRanges, const D3D12_CPU_DESCRIPTOR_HANDLE* destinationStarts,
                             const UINT* destinationSizes, UINT sourceRanges,
                             const D3D12_CPU_DESCRIPTOR_HANDLE* sourceStarts, const UINT* sourceSizes,
                             D3D12_DESCRIPTOR_HEAP_TYPE type) {
    // Both sides are one long row, cut at different places.
    const UINT step = GetDescriptorSize(type);
    // to and from count whole ranges, and the two places count descriptors already used in the
    // current ones.
    UINT to = 0, from = 0, toPlace = 0, fromPlace = 0;
    // Each round copies the longest run that stays inside one range on both sides. Destination
    // sizes 3, 1 and source sizes 2, 2 give runs of 2, 1 and 1. The loop ends as soon as either
    // side has no ranges left.
    while (to < destinationRanges && from < sourceRanges) {
        // A null size array means that each range holds one descriptor.
        const UINT toLeft = (destinationSizes ? destinationSizes[to] : 1) - toPlace;
        const UINT fromLeft = (sourceSizes ? sourceSizes[from] : 1) - fromPlace;
        const UINT count = std::min(toLeft, fromLeft);
        CopyDescriptorsSimple(count, {destinationStarts[to].ptr + SIZE_T(toPlace) * step},
                              {sourceStarts[from].ptr + SIZE_T(fromPlace) * step}, type);
        toPlace += count, fromPlace += count;
        // The count equals at least one of the two remainders, so each round finishes a range and
        // the loop must end. That holds for an empty range too: it gives a count of 0 and is
        // stepped over.
        if (count == toLeft) ++to, toPlace = 0;
        if (count == fromLeft) ++from, fromPlace = 0;
    }
}

// ---- Resources ---------------------------------------------------------------------------------------------------

D3D12_RESOURCE_ALLOCATION_INFO Device::GetResourceAllocationInfo(UINT, UINT count,
                                                                 const D3D12_RESOURCE_DESC* descriptions) {
    constexpr UINT64 kAlignment = D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT;
    UINT64 size = 0;
    for (UINT i = 0; i < count; ++i) {
        // The description is completed before it is judged or measured, as in the two resource
        // creation calls, so the size told here is the size they use.
        if (const char* mistake = FindMistake(Complete(descriptions[i]))) {
            Refuse(fmt::format("the size of a resource can't be told: {}", mistake));
            // There is no result code to return; Direct3D 12 signals failure by a size with all
            // bits set.
            return {~UINT64(0), kAlignment};
        }
        // Each resource is rounded up on its own, so that the next could be placed right behind
        // it. Sizes of 70000 and 1000 bytes take 131072 + 65536 = 196608.
        size += RoundUp(GetResourceSize(Complete(descriptions[i])), kAlignment);
    }
    return {size, kAlignment};
}

HRESULT Device::CreateHeap(const D3D12_HEAP_DESC* description, REFIID id, void** heap) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!description || !description->SizeInBytes) return Refuse("a heap has no size");
    // The whole heap is allocated now, and placed resources later use parts of it without
    // allocating.
    MemoryBlock memory = MemoryBlock::Allocate(description->SizeInBytes);
    if (!memory.GetData()) return E_OUTOFMEMORY;
    return HandOut(new Heap(this, *description, std::move(memory)), id, heap);
}

HRESULT Device::CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap, D3D12_HEAP_FLAGS flags,
                                        const D3D12_RESOURCE_DESC* description, D3D12_RESOURCE_STATES state,
                                        const D3D12_CLEAR_VALUE*, REFIID id, void** resource) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!heap || !description) return E_INVALIDARG;
    const D3D12_RESOURCE_DESC d = Complete(*description);
    if (const char* mistake = FindMistake(d)) return Refuse(fmt::format("a resource can't be made: {}", mistake));
    const bool buffer = d.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER;
    // Default, upload and readback are neighbours in the enumeration, so the range test also turns
    // away custom heaps.
    if (heap->Type < D3D12_HEAP_TYPE_DEFAULT || heap->Type > D3D12_HEAP_TYPE_READBACK)
        return Refuse("a resource has no known heap type");
    if (heap->Type != D3D12_HEAP_TYPE_DEFAULT && !buffer) return Refuse("upload and readback heaps hold buffers only");
    // Direct3D 12 keeps upload and readback buffers in one state for life, so a wrong initial
    // state is refused here and not corrected.
    if (heap->Type == D3D12_HEAP_TYPE_UPLOAD && state != D3D12_RESOURCE_STATE_GENERIC_READ)
        return Refuse("an upload buffer starts in GENERIC_READ");
    if (heap->Type == D3D12_HEAP_TYPE_READBACK && state != D3D12_RESOURCE_STATE_COPY_DEST)
        return Refuse("a readback buffer starts in COPY_DEST");
    // Allocated only after the checks, so that a refused description costs no memory.
    MemoryBlock memory = MemoryBlock::Allocate(GetResourceSize(d));
    if (!memory.GetData()) return E_OUTOFMEMORY;
    // The resource owns its memory: the block moves in, and there is no heap or offset.
    // CreatePlacedResource passes the opposite, an empty block with a heap and an offset.
    return HandOut(new Resource(this, d, *heap, flags, state, std::move(memory), nullptr, 0), id, resource);
}

HRESULT Device::CreatePlacedResource(ID3D12Heap* heap, UINT64 offset, const D3D12_RESOURCE_DESC* description,
                                     D3D12_RESOURCE_STATES state, const D3D12_CLEAR_VALUE*, REFIID id,
                                     void** resource) {
    if (IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    if (!heap || !description) return E_INVALIDARG;
    auto* own = static_cast<Heap*>(heap);
    const D3D12_HEAP_DESC h = own->GetDesc();
    const D3D12_RESOURCE_DESC d = Complete(*description);
    if (const char* mistake = FindMistake(d))
        return Refuse(fmt::format("a placed resource can't be made: {}", mistake));

    const bool buffer = d.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER;
    const bool target = d.Flags & (D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET | D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL);
    // Picks the one flag that would forbid this kind of resource. Buffers are decided first, then
    // textures that are render or depth targets, then the rest. A heap with both texture flags set
    // thus accepts buffers and nothing else.
    const auto denied = buffer   ? D3D12_HEAP_FLAG_DENY_BUFFERS
                        : target ? D3D12_HEAP_FLAG_DENY_RT_DS_TEXTURES
                                 : D3D12_HEAP_FLAG_DENY_NON_RT_DS_TEXTURES;
    if (h.Flags & denied) return Refuse(fmt::format("heap '{}' doesn't take this kind of resource", own->GetName()));
    if (offset % D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT)
        return Refuse("a placed resource starts at a multiple of 64 KiB");
    // The offset is compared first so that the subtraction can't wrap. In a heap of 1048576 bytes,
    // offset 983040 leaves 65536, so a resource of 131072 bytes is refused.
    if (offset > h.SizeInBytes || GetResourceSize(d) > h.SizeInBytes - offset)
        return Refuse(fmt::format("a placed resource leaves heap '{}'", own->GetName()));
    return HandOut(new Resource(this, d, h.Properties, h.Flags, state, {}, own, offset), id, resource);
}

// Lays the subresources out one behind another as a buffer for copies would hold them. It only
// computes: nothing is allocated, and each output may be null when the caller doesn't want it.
void Device::GetCopyableFootprints(const D3D12_RESOURCE_DESC* description, UINT first, UINT count, UINT64 offset,
                                   D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* rowCounts, UINT64* rowSizes,
                                   UINT64* totalBytes) {
    const D3D12_RESOURCE_DESC d = Complete(*description);
    UINT64 end = offset;
    for (UINT i = 0; i < count; ++i) {
        const SubresourceSize size = GetSubresourceSize(d, first + i);
        // The first subresource starts exactly at the caller's offset, unrounded; later ones move
        // up to the next placement boundary of 512 bytes.
        const UINT64 start = i == 0 ? offset : RoundUp(end, D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT);
        // Rows in the buffer start 256-byte steps apart. For 50 rows of 400 bytes the pitch is
        // 512, the end lies at 512 * 49 + 400 = 25488, and the next subresource starts at 25600.
        const UINT64 pitch = RoundUp(size.RowBytes, D3D12_TEXTURE_DATA_PITCH_ALIGNMENT);
        if (layouts) layouts[i] = {start, {d.Format, size.Width, size.Height, size.Depth, UINT(pitch)}};
        if (rowCounts) rowCounts[i] = size.Rows;
        // This is the unpadded length of a row, the amount worth copying; the pitch in the layout
        // is the distance between rows.
        if (rowSizes) rowSizes[i] = size.RowBytes;
        // The last row isn't padded.
        end = start + pitch * (UINT64(size.Rows) * size.Depth - 1) + size.RowBytes;
    }
    // Counts from the caller's offset, so it includes the gaps between subresources but not the
    // offset itself. No subresources give 0.
    if (totalBytes) *totalBytes = end - offset;
}

// Memory is there from creation on, so residency has nothing to move, and a removed device is the
// only failure.
HRESULT Device::MakeResident(UINT, ID3D12Pageable* const*) {
    return IsRemoved() ? DXGI_ERROR_DEVICE_REMOVED : S_OK;
}
HRESULT Device::Evict(UINT, ID3D12Pageable* const*) {
    return IsRemoved() ? DXGI_ERROR_DEVICE_REMOVED : S_OK;
}

void Device::GetRaytracingAccelerationStructurePrebuildInfo(
    const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS* description,
    D3D12_RAYTRACING_ACCELERATION_STRUCTURE_PREBUILD_INFO* info) {
    // Leaves the caller's record as it was if either pointer is null.
    if (description && info) *info = GetPrebuildInfo(*description);
}

} // namespace SoftwareDevice
