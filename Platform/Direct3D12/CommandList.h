/*
 * Turns Direct3D 12 command list calls into records that a command processor replays later on the
 * CPU. A list writes into a Recording owned by a CommandAllocator, appending through Record while
 * it is open, and hands that recording out through GetRecording once it is closed. Most recording
 * calls return nothing, so a mistake made in one is noted and comes out of Close. The list keeps
 * plain pointers to the allocator and its recording, so both have to stay alive while the list
 * uses them.
 */
#pragma once

#include "Platform/Direct3D12/CommandStream.h"

namespace SoftwareDevice {

/// Lends out recordings and takes them all back on reset.
class CommandAllocator final : public DeviceChild<ID3D12CommandAllocator> {
public:
    CommandAllocator(Device* device, D3D12_COMMAND_LIST_TYPE type);

    D3D12_COMMAND_LIST_TYPE GetType() const { return m_Type; }
    Recording* Lend();

    /// Whether a list is recording into this allocator; only one may.
    std::atomic<bool> InUse = false;

    // The recordings belong to the allocator and are read during replay, so the caller must wait
    // until the lists recorded from it have finished executing.
    HRESULT Reset() override;

private:
    D3D12_COMMAND_LIST_TYPE m_Type;
    // Each recording sits behind its own unique_ptr so that its address stays the same when the
    // vector grows; lists hold plain pointers to them.
    std::vector<std::unique_ptr<Recording>> m_Recordings;
    SIZE_T m_Lent = 0;
};

class CommandList final : public DeviceChild<ID3D12GraphicsCommandList4> {
public:
    CommandList(Device* device, D3D12_COMMAND_LIST_TYPE type);

    /// The closed recording; null while it is open, or before the first.
    Recording* GetRecording() const { return m_Closed ? m_Recording : nullptr; }

    D3D12_COMMAND_LIST_TYPE GetType() override { return m_Type; }
    HRESULT Close() override;
    // Replay starts each list with no pipeline and no bindings, so initialState can only reach a
    // draw by way of the new recording.
    HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initialState) override;
    void DrawInstanced(UINT vertexCount, UINT instanceCount, UINT startVertex, UINT startInstance) override;
    void DrawIndexedInstanced(UINT indexCount, UINT instanceCount, UINT startIndex, INT baseVertex,
                              UINT startInstance) override;
    void Dispatch(UINT groupsX, UINT groupsY, UINT groupsZ) override;
    void ExecuteIndirect(ID3D12CommandSignature* signature, UINT maxCommands, ID3D12Resource* arguments,
                         UINT64 argumentOffset, ID3D12Resource* count, UINT64 countOffset) override;
    void CopyBufferRegion(ID3D12Resource* destination, UINT64 destinationOffset, ID3D12Resource* source,
                          UINT64 sourceOffset, UINT64 bytes) override;
    void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y, UINT z,
                           const D3D12_TEXTURE_COPY_LOCATION* source, const D3D12_BOX* sourceBox) override;
    void CopyResource(ID3D12Resource* destination, ID3D12Resource* source) override;
    void ResolveSubresource(ID3D12Resource* destination, UINT destinationSubresource, ID3D12Resource* source,
                            UINT sourceSubresource, DXGI_FORMAT format) override;
    void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) override;
    void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) override;
    void IASetVertexBuffers(UINT firstSlot, UINT count, const D3D12_VERTEX_BUFFER_VIEW* views) override;
    void RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) override;
    void RSSetScissorRects(UINT count, const D3D12_RECT* rects) override;
    void OMSetBlendFactor(const FLOAT factor[4]) override;
    void OMSetStencilRef(UINT) override {}
    // The record holds finished views with a data pointer and a size rather than descriptor
    // handles, so the descriptors are read while recording and later changes to them don't affect
    // it.
    void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets, BOOL singleRange,
                            const D3D12_CPU_DESCRIPTOR_HANDLE* depth) override;
    void SetPipelineState(ID3D12PipelineState* pipeline) override;
    void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) override;
    void SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) override;
    void SetComputeRootSignature(ID3D12RootSignature* signature) override;
    void SetGraphicsRootSignature(ID3D12RootSignature* signature) override;
    void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) override;
    void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) override;
    void SetComputeRoot32BitConstant(UINT parameter, UINT value, UINT offset) override;
    void SetGraphicsRoot32BitConstant(UINT parameter, UINT value, UINT offset) override;
    void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT offset) override;
    void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT offset) override;
    void SetComputeRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
    void SetGraphicsRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
    void SetComputeRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
    void SetGraphicsRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
    void SetComputeRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
    void SetGraphicsRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) override;
    void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, FLOAT depth, UINT8 stencil,
                               UINT rectCount, const D3D12_RECT* rects) override;
    void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT colour[4], UINT rectCount,
                               const D3D12_RECT* rects) override;
    void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE gpuView, D3D12_CPU_DESCRIPTOR_HANDLE cpuView,
                                      ID3D12Resource* resource, const UINT values[4], UINT rectCount,
                                      const D3D12_RECT* rects) override;
    void ClearUnorderedAccessViewFloat(D3D12_GPU_DESCRIPTOR_HANDLE gpuView, D3D12_CPU_DESCRIPTOR_HANDLE cpuView,
                                       ID3D12Resource* resource, const FLOAT values[4], UINT rectCount,
                                       const D3D12_RECT* rects) override;
    void DiscardResource(ID3D12Resource* resource, const D3D12_DISCARD_REGION* region) override;
    void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override;
    void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) override;
    void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first, UINT count,
                          ID3D12Resource* destination, UINT64 offset) override;
    void SetMarker(UINT metadata, const void* data, UINT size) override;
    void BeginEvent(UINT metadata, const void* data, UINT size) override;
    void EndEvent() override;
    void BuildRaytracingAccelerationStructure(
        const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC* description, UINT postbuildCount,
        const D3D12_RAYTRACING_ACCELERATION_STRUCTURE_POSTBUILD_INFO_DESC* infos) override;
    void EmitRaytracingAccelerationStructurePostbuildInfo(
        const D3D12_RAYTRACING_ACCELERATION_STRUCTURE_POSTBUILD_INFO_DESC* info, UINT count,
        const D3D12_GPU_VIRTUAL_ADDRESS* structures) override;
    void CopyRaytracingAccelerationStructure(D3D12_GPU_VIRTUAL_ADDRESS destination, D3D12_GPU_VIRTUAL_ADDRESS source,
                                             D3D12_RAYTRACING_ACCELERATION_STRUCTURE_COPY_MODE mode) override;

private:
    /// Appends a command while the list is open; a closed one remembers the mistake.
    template <typename T>
    void Record(const T& command, const void* tail = nullptr, SIZE_T tailBytes = 0) {
        if (!CheckOpen()) return;
        // The tail is data of variable length, such as root constants or clear rectangles. Replay
        // looks for it sizeof(T) bytes after the start of the record, so the two have to stay
        // together and the element count has to be a field of the command.
        m_Recording->Add(command, tail, tailBytes);
    }
    bool CheckOpen();

    /// Notes a mistake; Close reports it.
    void Reject(std::string why);

    /// Notes an object for the debug layer and gives it as this device's own type.
    template <typename Own, typename Interface>
    Own* Use(Interface* object) {
        // The cast isn't checked at run time: the object must have been made by this device
        // implementation, and Own must be its real type. Null stays null.
        auto* own = static_cast<Own*>(object);
        // Repeats aren't filtered out, so an object used by three commands is listed three times.
        // Null objects are left out, and with m_NoteUse off nothing is stored.
        if (own && m_Recording && m_NoteUse) m_Recording->Used.push_back({own, own->GetSerial()});
        return own;
    }
    /// Leaves a breadcrumb for the device-lost report.
    void Note(D3D12_AUTO_BREADCRUMB_OP operation) {
        // Returns quietly on a closed list, where Record would note a mistake, so that one bad
        // call isn't reported by its breadcrumb as well.
        if (!m_NoteOperations || !m_Recording || m_Closed) return;
        // Each entry here is paired with one Marker record, in the same order. Replay counts the
        // markers it passes and uses that count less one as an index into Operations: after the
        // third marker it points at entry 2. Adding one without the other would make the
        // device-lost report name the wrong operation.
        m_Recording->Operations.push_back(operation);
        m_Recording->Add(Command::Marker{operation});
    }

    void SetSignature(ID3D12RootSignature* signature, bool compute);
    // The values follow the record as its tail, so the caller's array isn't needed after the call.
    // Offset and count are in 32-bit values: offset 2 with count 3 covers constants 2, 3 and 4.
    void SetConstants(UINT parameter, UINT count, const void* values, UINT offset, bool compute);
    void SetView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address, bool compute, D3D12_ROOT_PARAMETER_TYPE type);
    void SetTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table, bool compute);
    bool CheckParameter(UINT parameter, bool compute, D3D12_ROOT_PARAMETER_TYPE type);
    void ClearWritable(D3D12_CPU_DESCRIPTOR_HANDLE view, ID3D12Resource* resource, const UINT bits[4], bool integer,
                       UINT rectCount, const D3D12_RECT* rects);

    D3D12_COMMAND_LIST_TYPE m_Type;
    CommandAllocator* m_Allocator = nullptr;
    Recording* m_Recording = nullptr;
    // Starts as true with no recording, so GetRecording gives null and Note does nothing until the
    // list is opened.
    bool m_Closed = true;
    // Switches for Use and Note. With m_NoteOperations off, Note writes no Marker records and
    // replay has no operations to count.
    bool m_NoteUse = false, m_NoteOperations = false;
    RootSignature* m_Signatures[2] = {}; ///< graphics and compute
};

} // namespace SoftwareDevice
