#pragma once

#include "Platform/Direct3D12/Pipeline.h"
#include "Platform/Direct3D12/RayTracing.h"

/// Work for the device: command lists and what they record, queues, fences and queries.

enum D3D12_COMMAND_LIST_TYPE : UINT {
    D3D12_COMMAND_LIST_TYPE_DIRECT = 0,
    D3D12_COMMAND_LIST_TYPE_COMPUTE = 2,
    D3D12_COMMAND_LIST_TYPE_COPY = 3,
};

enum D3D12_COMMAND_LIST_FLAGS : UINT { D3D12_COMMAND_LIST_FLAG_NONE = 0 };

// ---- Arguments of commands ---------------------------------------------------------------------------------------

using D3D12_RECT = RECT;

struct D3D12_VIEWPORT {
    FLOAT TopLeftX = 0, TopLeftY = 0, Width = 0, Height = 0, MinDepth = 0, MaxDepth = 0;
};

struct D3D12_VERTEX_BUFFER_VIEW {
    D3D12_GPU_VIRTUAL_ADDRESS BufferLocation = 0;
    UINT SizeInBytes = 0, StrideInBytes = 0;
};

struct D3D12_INDEX_BUFFER_VIEW {
    D3D12_GPU_VIRTUAL_ADDRESS BufferLocation = 0;
    UINT SizeInBytes = 0;
    DXGI_FORMAT Format = {}; ///< R32_UINT or R16_UINT
};

/// The device draws triangles only.
enum D3D_PRIMITIVE_TOPOLOGY : UINT {
    D3D_PRIMITIVE_TOPOLOGY_UNDEFINED = 0,
    D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST = 4,
    D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP = 5,
};
using D3D12_PRIMITIVE_TOPOLOGY = D3D_PRIMITIVE_TOPOLOGY;

enum D3D12_CLEAR_FLAGS : UINT { D3D12_CLEAR_FLAG_DEPTH = 1, D3D12_CLEAR_FLAG_STENCIL = 2 };
D3D12_DEFINE_FLAGS(D3D12_CLEAR_FLAGS)

enum D3D12_TEXTURE_COPY_TYPE : UINT {
    D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX = 0,
    D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT = 1,
};

/// One end of a texture copy: a subresource, or a stretch of a buffer laid out as one.
struct D3D12_TEXTURE_COPY_LOCATION {
    ID3D12Resource* pResource = nullptr;
    D3D12_TEXTURE_COPY_TYPE Type = {};
    union {
        D3D12_PLACED_SUBRESOURCE_FOOTPRINT PlacedFootprint = {};
        UINT SubresourceIndex;
    };
};

struct D3D12_DISCARD_REGION {
    UINT NumRects = 0;
    const D3D12_RECT* pRects = nullptr;
    UINT FirstSubresource = 0, NumSubresources = 0;
};

// ---- Barriers ----------------------------------------------------------------------------------------------------

enum D3D12_RESOURCE_BARRIER_TYPE : UINT {
    D3D12_RESOURCE_BARRIER_TYPE_TRANSITION = 0,
    D3D12_RESOURCE_BARRIER_TYPE_ALIASING = 1,
    D3D12_RESOURCE_BARRIER_TYPE_UAV = 2,
};

enum D3D12_RESOURCE_BARRIER_FLAGS : UINT {
    D3D12_RESOURCE_BARRIER_FLAG_NONE = 0,
    D3D12_RESOURCE_BARRIER_FLAG_BEGIN_ONLY = 1,
    D3D12_RESOURCE_BARRIER_FLAG_END_ONLY = 2,
};

struct D3D12_RESOURCE_TRANSITION_BARRIER {
    ID3D12Resource* pResource;
    UINT Subresource;
    D3D12_RESOURCE_STATES StateBefore, StateAfter;
};

struct D3D12_RESOURCE_ALIASING_BARRIER {
    ID3D12Resource *pResourceBefore, *pResourceAfter;
};

struct D3D12_RESOURCE_UAV_BARRIER {
    ID3D12Resource* pResource;
};

struct D3D12_RESOURCE_BARRIER {
    D3D12_RESOURCE_BARRIER_TYPE Type = {};
    D3D12_RESOURCE_BARRIER_FLAGS Flags = {};
    union {
        D3D12_RESOURCE_TRANSITION_BARRIER Transition = {};
        D3D12_RESOURCE_ALIASING_BARRIER Aliasing;
        D3D12_RESOURCE_UAV_BARRIER UAV;
    };
};

// ---- Queries -----------------------------------------------------------------------------------------------------

enum D3D12_QUERY_HEAP_TYPE : UINT { D3D12_QUERY_HEAP_TYPE_OCCLUSION = 0, D3D12_QUERY_HEAP_TYPE_TIMESTAMP = 1 };

enum D3D12_QUERY_TYPE : UINT {
    D3D12_QUERY_TYPE_OCCLUSION = 0,
    D3D12_QUERY_TYPE_BINARY_OCCLUSION = 1,
    D3D12_QUERY_TYPE_TIMESTAMP = 2,
};

struct D3D12_QUERY_HEAP_DESC {
    D3D12_QUERY_HEAP_TYPE Type = {};
    UINT Count = 0, NodeMask = 0;
};

struct ID3D12QueryHeap : ID3D12Pageable {
    D3D12_INTERFACE_ID(30);
};

// ---- Indirect commands -------------------------------------------------------------------------------------------

struct D3D12_DRAW_ARGUMENTS {
    UINT VertexCountPerInstance = 0, InstanceCount = 0, StartVertexLocation = 0, StartInstanceLocation = 0;
};

struct D3D12_DRAW_INDEXED_ARGUMENTS {
    UINT IndexCountPerInstance = 0, InstanceCount = 0, StartIndexLocation = 0;
    INT BaseVertexLocation = 0;
    UINT StartInstanceLocation = 0;
};

struct D3D12_DISPATCH_ARGUMENTS {
    UINT ThreadGroupCountX = 0, ThreadGroupCountY = 0, ThreadGroupCountZ = 0;
};

enum D3D12_INDIRECT_ARGUMENT_TYPE : UINT {
    D3D12_INDIRECT_ARGUMENT_TYPE_DRAW = 0,
    D3D12_INDIRECT_ARGUMENT_TYPE_DRAW_INDEXED = 1,
    D3D12_INDIRECT_ARGUMENT_TYPE_DISPATCH = 2,
    D3D12_INDIRECT_ARGUMENT_TYPE_VERTEX_BUFFER_VIEW = 3,
    D3D12_INDIRECT_ARGUMENT_TYPE_INDEX_BUFFER_VIEW = 4,
    D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT = 5,
    D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT_BUFFER_VIEW = 6,
    D3D12_INDIRECT_ARGUMENT_TYPE_SHADER_RESOURCE_VIEW = 7,
    D3D12_INDIRECT_ARGUMENT_TYPE_UNORDERED_ACCESS_VIEW = 8,
};

struct D3D12_INDIRECT_ARGUMENT_DESC {
    struct VertexBufferSlot {
        UINT Slot;
    };
    struct ConstantRange {
        UINT RootParameterIndex, DestOffsetIn32BitValues, Num32BitValuesToSet;
    };
    struct RootView {
        UINT RootParameterIndex;
    };

    D3D12_INDIRECT_ARGUMENT_TYPE Type = {};
    union {
        ConstantRange Constant = {};
        VertexBufferSlot VertexBuffer;
        RootView ConstantBufferView, ShaderResourceView, UnorderedAccessView;
    };
};

/// One indirect command: its arguments lie packed in this order, ByteStride bytes from command to command.
struct D3D12_COMMAND_SIGNATURE_DESC {
    UINT ByteStride = 0;
    UINT NumArgumentDescs = 0;
    const D3D12_INDIRECT_ARGUMENT_DESC* pArgumentDescs = nullptr;
    UINT NodeMask = 0;
};

struct ID3D12CommandSignature : ID3D12Pageable {
    D3D12_INTERFACE_ID(31);
};

// ---- Command lists -----------------------------------------------------------------------------------------------

/// The memory of recorded commands. Reset it only when the device has finished them.
struct ID3D12CommandAllocator : ID3D12Pageable {
    D3D12_INTERFACE_ID(32);
    virtual HRESULT Reset() = 0;
};

struct ID3D12CommandList : ID3D12DeviceChild {
    D3D12_INTERFACE_ID(33);
    virtual D3D12_COMMAND_LIST_TYPE GetType() = 0;
};

/// Records commands; nothing runs before the closed list is executed on a queue. One thread records a list at a time,
/// different lists may be recorded side by side.
struct ID3D12GraphicsCommandList : ID3D12CommandList {
    D3D12_INTERFACE_ID(34);

    /// Ends the recording. Mistakes made while recording surface here as E_INVALIDARG.
    virtual HRESULT Close() = 0;

    /// Starts a new recording, with every state back at its default.
    virtual HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initialState) = 0;

    virtual void DrawInstanced(UINT vertexCount, UINT instanceCount, UINT startVertex, UINT startInstance) = 0;
    virtual void DrawIndexedInstanced(UINT indexCount, UINT instanceCount, UINT startIndex, INT baseVertex,
                                      UINT startInstance) = 0;
    virtual void Dispatch(UINT groupsX, UINT groupsY, UINT groupsZ) = 0;

    /// Runs up to maxCommands commands that lie in a buffer; the count buffer, if any, may lower their number.
    virtual void ExecuteIndirect(ID3D12CommandSignature* signature, UINT maxCommands, ID3D12Resource* arguments,
                                 UINT64 argumentOffset, ID3D12Resource* count, UINT64 countOffset) = 0;

    virtual void CopyBufferRegion(ID3D12Resource* destination, UINT64 destinationOffset, ID3D12Resource* source,
                                  UINT64 sourceOffset, UINT64 bytes) = 0;

    /// Copies a subresource, or the part of it in the box, to the given place of the destination.
    virtual void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y, UINT z,
                                   const D3D12_TEXTURE_COPY_LOCATION* source, const D3D12_BOX* sourceBox) = 0;
    virtual void CopyResource(ID3D12Resource* destination, ID3D12Resource* source) = 0;
    virtual void ResolveSubresource(ID3D12Resource* destination, UINT destinationSubresource, ID3D12Resource* source,
                                    UINT sourceSubresource, DXGI_FORMAT format) = 0;

    virtual void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) = 0;
    virtual void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) = 0;
    virtual void IASetVertexBuffers(UINT firstSlot, UINT count, const D3D12_VERTEX_BUFFER_VIEW* views) = 0;
    virtual void RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) = 0;
    virtual void RSSetScissorRects(UINT count, const D3D12_RECT* rects) = 0;
    virtual void OMSetBlendFactor(const FLOAT factor[4]) = 0;
    virtual void OMSetStencilRef(UINT reference) = 0;

    /// Sets the targets of the following draws. With singleRange the handles lie behind the first one in its heap.
    virtual void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* targets, BOOL singleRange,
                                    const D3D12_CPU_DESCRIPTOR_HANDLE* depth) = 0;
    virtual void SetPipelineState(ID3D12PipelineState* pipeline) = 0;
    virtual void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) = 0;

    virtual void SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) = 0;
    virtual void SetComputeRootSignature(ID3D12RootSignature* signature) = 0;
    virtual void SetGraphicsRootSignature(ID3D12RootSignature* signature) = 0;
    virtual void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) = 0;
    virtual void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) = 0;
    virtual void SetComputeRoot32BitConstant(UINT parameter, UINT value, UINT offset) = 0;
    virtual void SetGraphicsRoot32BitConstant(UINT parameter, UINT value, UINT offset) = 0;
    virtual void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT offset) = 0;
    virtual void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values, UINT offset) = 0;
    virtual void SetComputeRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
    virtual void SetGraphicsRootConstantBufferView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
    virtual void SetComputeRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
    virtual void SetGraphicsRootShaderResourceView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
    virtual void SetComputeRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
    virtual void SetGraphicsRootUnorderedAccessView(UINT parameter, D3D12_GPU_VIRTUAL_ADDRESS address) = 0;

    virtual void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags, FLOAT depth,
                                       UINT8 stencil, UINT rectCount, const D3D12_RECT* rects) = 0;
    virtual void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT colour[4], UINT rectCount,
                                       const D3D12_RECT* rects) = 0;

    /// Writes the values as they are into an unordered-access view. Both handles name the same view.
    virtual void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE gpuView, D3D12_CPU_DESCRIPTOR_HANDLE cpuView,
                                              ID3D12Resource* resource, const UINT values[4], UINT rectCount,
                                              const D3D12_RECT* rects) = 0;
    virtual void ClearUnorderedAccessViewFloat(D3D12_GPU_DESCRIPTOR_HANDLE gpuView, D3D12_CPU_DESCRIPTOR_HANDLE cpuView,
                                               ID3D12Resource* resource, const FLOAT values[4], UINT rectCount,
                                               const D3D12_RECT* rects) = 0;
    virtual void DiscardResource(ID3D12Resource* resource, const D3D12_DISCARD_REGION* region) = 0;

    virtual void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) = 0;

    /// Ends an occlusion query, or writes a timestamp (which has no begin).
    virtual void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) = 0;

    /// Copies results, 64 bits each, into a buffer.
    virtual void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first, UINT count,
                                  ID3D12Resource* destination, UINT64 offset) = 0;

    /// Marks and named stretches for captures and the device-lost report. The data is the name's UTF-8 text.
    virtual void SetMarker(UINT metadata, const void* data, UINT size) = 0;
    virtual void BeginEvent(UINT metadata, const void* data, UINT size) = 0;
    virtual void EndEvent() = 0;
};

/// A command list that also builds acceleration structures.
struct ID3D12GraphicsCommandList4 : ID3D12GraphicsCommandList {
    D3D12_INTERFACE_ID(35);
    virtual void
    BuildRaytracingAccelerationStructure(const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC* description,
                                         UINT postbuildCount,
                                         const D3D12_RAYTRACING_ACCELERATION_STRUCTURE_POSTBUILD_INFO_DESC* infos) = 0;
    virtual void EmitRaytracingAccelerationStructurePostbuildInfo(
        const D3D12_RAYTRACING_ACCELERATION_STRUCTURE_POSTBUILD_INFO_DESC* info, UINT count,
        const D3D12_GPU_VIRTUAL_ADDRESS* structures) = 0;
    virtual void CopyRaytracingAccelerationStructure(D3D12_GPU_VIRTUAL_ADDRESS destination,
                                                     D3D12_GPU_VIRTUAL_ADDRESS source,
                                                     D3D12_RAYTRACING_ACCELERATION_STRUCTURE_COPY_MODE mode) = 0;
};

// ---- Fences and queues -------------------------------------------------------------------------------------------

enum D3D12_FENCE_FLAGS : UINT { D3D12_FENCE_FLAG_NONE = 0 };

/// A number that a queue raises when it gets there.
struct ID3D12Fence : ID3D12Pageable {
    D3D12_INTERFACE_ID(36);

    /// The value reached so far; UINT64_MAX once the device is removed.
    virtual UINT64 GetCompletedValue() = 0;

    /// Sets the event when the value is reached or the device is removed. Without an event the call itself waits.
    virtual HRESULT SetEventOnCompletion(UINT64 value, HANDLE event) = 0;
    virtual HRESULT Signal(UINT64 value) = 0;
};

enum D3D12_COMMAND_QUEUE_PRIORITY : INT { D3D12_COMMAND_QUEUE_PRIORITY_NORMAL = 0 };
enum D3D12_COMMAND_QUEUE_FLAGS : UINT { D3D12_COMMAND_QUEUE_FLAG_NONE = 0 };

struct D3D12_COMMAND_QUEUE_DESC {
    D3D12_COMMAND_LIST_TYPE Type = {};
    INT Priority = 0;
    D3D12_COMMAND_QUEUE_FLAGS Flags = {};
    UINT NodeMask = 0;
};

/// Runs command lists in the order given, on a thread of its own.
struct ID3D12CommandQueue : ID3D12Pageable {
    D3D12_INTERFACE_ID(37);
    virtual void ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) = 0;

    /// Raises the fence once everything given before has finished.
    virtual HRESULT Signal(ID3D12Fence* fence, UINT64 value) = 0;

    /// Holds back everything given afterwards until the fence has the value.
    virtual HRESULT Wait(ID3D12Fence* fence, UINT64 value) = 0;
    virtual HRESULT GetTimestampFrequency(UINT64* ticksPerSecond) = 0;

    /// Reads both clocks at one moment: timestamp ticks and steady-clock nanoseconds.
    virtual HRESULT GetClockCalibration(UINT64* gpuTimestamp, UINT64* cpuTimestamp) = 0;
    virtual D3D12_COMMAND_QUEUE_DESC GetDesc() = 0;
};
