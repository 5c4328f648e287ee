/*
 * Keeps the books of a Direct3D 12 device whose memory is this machine's own and whose shader work
 * runs on a pool of worker threads. Buffers, descriptor heaps, queues and fences are entered here
 * as plain pointers, so each has to be taken out again before it dies. Command processors turn
 * addresses into memory through the buffer table and watch a change counter to know when their own
 * copies are stale. An object that nobody holds waits in a retirement list for work that the
 * queues had already been given. The removal reason starts as S_OK and marks the whole device once
 * set.
 */
#pragma once

#include "Platform/Direct3D12/Dxgi.h"
#include "Platform/Direct3D12/Objects.h"
#include "Platform/Direct3D12/SoftwareDevice.h"
#include "Platform/Direct3D12/WorkerPool.h"

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

namespace SoftwareDevice {

class AdapterObject;
class CommandQueue;
class DebugDevice;
class DescriptorHeap;
class Fence;
class InfoQueue;
class RemovedData;
class Resource;

/// Where a device address lies.
struct AddressPlace {
    Resource* Buffer = nullptr; ///< null: nothing is there
    // Points at the address itself, not at the buffer's start, so BytesLeft counts from here. With
    // nothing found it is null and BytesLeft is 0, which lets callers clamp a size without a
    // separate test.
    std::byte* Data = nullptr;
    UINT64 BytesLeft = 0; ///< to the end of the buffer
};

class Device final : public ID3D12Device5 {
public:
    Device(AdapterObject& adapter, const Adapter& facts);
    ~Device();

    // ---- For the device's own objects ----

    const Adapter& GetFacts() const { return m_Facts; }
    WorkerPool& GetWorkers() { return *m_Workers; }
    /// For those who may outlive the device.
    std::weak_ptr<WorkerPool> ShareWorkers() const { return m_Workers; }

    /// The debug layer's messages; null when the layer is off.
    InfoQueue* GetMessages() const { return m_Messages.get(); }
    RemovedData* GetRemovedData() const { return m_RemovedData.get(); }

    /// Hands a mistake of the program to the debug layer, if it is on.
    void ReportMistake(D3D12_MESSAGE_CATEGORY category, D3D12_MESSAGE_ID id, const std::string& text);

    // The relaxed read tells no more than whether a reason is set. Code that also needs data
    // written before the removal has to synchronise by other means.
    bool IsRemoved() const { return m_RemovalReason.load(std::memory_order_relaxed) != S_OK; }
    /// The first reason stays.
    void Remove(HRESULT reason);

    // Buffers by their addresses. An address is the place in this machine's memory.
    void AddBuffer(Resource& buffer);
    // The table holds plain pointers, so this has to happen before the buffer's memory goes. The
    // change counter must move too, or command processors go on using the place they remember.
    void RemoveBuffer(Resource& buffer);
    // Accepts addresses inside a buffer as well as its first one. A 256 byte buffer at 4096 asked
    // for 4160 gives its data plus 64 and 192 bytes left.
    AddressPlace FindAddress(D3D12_GPU_VIRTUAL_ADDRESS address) const;
    /// Changes whenever an address may lead somewhere else.
    UINT64 GetBufferChanges() const { return m_BufferChanges; }

    // Descriptor heaps by their addresses, for the debug layer.
    void AddDescriptorHeap(DescriptorHeap& heap);
    void RemoveDescriptorHeap(DescriptorHeap& heap);
    DescriptorHeap* FindDescriptorHeap(SIZE_T address) const;

    void AddQueue(CommandQueue& queue);
    // Retired objects may still name this queue in their Waits, so a queue that goes has to leave
    // those lists as well as m_Queues.
    void RemoveQueue(CommandQueue& queue);
    /// After a removal: waits until no queue works any more.
    void WaitForQueuesToStop();
    void AddFence(Fence& fence);
    void RemoveFence(Fence& fence);

    /// Video memory in use goes up or down.
    void CountMemory(INT64 bytes);

    // The serial returned belongs to this one object. Keep it beside the pointer to ask IsAlive
    // later.
    UINT64 AddObject(ObjectBase& object);
    void ForgetObject(ObjectBase& object);
    // The pointer may dangle, so it may be looked up but not followed. Memory gets reused: if an
    // object with serial 7 dies and one with serial 9 takes its address, asking for 7 must give
    // false.
    bool IsAlive(const ObjectBase* object, UINT64 serial) const;

    /// Destroys an object that nobody holds any more, as soon as no submitted work can still touch it.
    void Retire(ObjectBase* object);
    /// Destroys retired objects whose time has come. Called by queues whenever work has finished.
    void CollectRetired();

    void ReportLiveObjects();

    // ---- ID3D12Device5 ----

    HRESULT QueryInterface(REFIID id, void** object) override;
    ULONG AddRef() override { return ++m_References; }
    ULONG Release() override;
    HRESULT GetPrivateData(REFGUID id, UINT* size, void* data) override;
    HRESULT SetPrivateData(REFGUID id, UINT size, const void* data) override;
    HRESULT SetName(LPCSTR name) override;

    HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) override;
    HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* description, REFIID id, void** queue) override;
    HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id, void** allocator) override;
    HRESULT CreateCommandList(UINT nodeMask, D3D12_COMMAND_LIST_TYPE type, ID3D12CommandAllocator* allocator,
                              ID3D12PipelineState* initialState, REFIID id, void** list) override;
    HRESULT CreateFence(UINT64 initialValue, D3D12_FENCE_FLAGS flags, REFIID id, void** fence) override;
    HRESULT CreateRootSignature(UINT nodeMask, const void* data, SIZE_T size, REFIID id, void** signature) override;
    HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* description, REFIID id,
                                        void** pipeline) override;
    HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* description, REFIID id,
                                       void** pipeline) override;
    HRESULT CreateCommandSignature(const D3D12_COMMAND_SIGNATURE_DESC* description, ID3D12RootSignature* rootSignature,
                                   REFIID id, void** signature) override;
    HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* description, REFIID id, void** heap) override;
    HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* description, REFIID id, void** heap) override;
    UINT GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) override;
    void CreateConstantBufferView(const D3D12_CONSTANT_BUFFER_VIEW_DESC* description,
                                  D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
    void CreateShaderResourceView(ID3D12Resource* resource, const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                                  D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
    void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter,
                                   const D3D12_UNORDERED_ACCESS_VIEW_DESC* description,
                                   D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
    void CreateRenderTargetView(ID3D12Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* description,
                                D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
    void CreateDepthStencilView(ID3D12Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* description,
                                D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
    void CreateSampler(const D3D12_SAMPLER_DESC* description, D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
    void CopyDescriptors(UINT destinationRanges, const D3D12_CPU_DESCRIPTOR_HANDLE* destinationStarts,
                         const UINT* destinationSizes, UINT sourceRanges,
                         const D3D12_CPU_DESCRIPTOR_HANDLE* sourceStarts, const UINT* sourceSizes,
                         D3D12_DESCRIPTOR_HEAP_TYPE type) override;
    void CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination, D3D12_CPU_DESCRIPTOR_HANDLE source,
                               D3D12_DESCRIPTOR_HEAP_TYPE type) override;
    D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(UINT visibleMask, UINT count,
                                                             const D3D12_RESOURCE_DESC* descriptions) override;
    HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap, D3D12_HEAP_FLAGS flags,
                                    const D3D12_RESOURCE_DESC* description, D3D12_RESOURCE_STATES state,
                                    const D3D12_CLEAR_VALUE* clearValue, REFIID id, void** resource) override;
    HRESULT CreateHeap(const D3D12_HEAP_DESC* description, REFIID id, void** heap) override;
    HRESULT CreatePlacedResource(ID3D12Heap* heap, UINT64 offset, const D3D12_RESOURCE_DESC* description,
                                 D3D12_RESOURCE_STATES state, const D3D12_CLEAR_VALUE* clearValue, REFIID id,
                                 void** resource) override;
    void GetCopyableFootprints(const D3D12_RESOURCE_DESC* description, UINT first, UINT count, UINT64 offset,
                               D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* rowCounts, UINT64* rowSizes,
                               UINT64* totalBytes) override;
    HRESULT MakeResident(UINT count, ID3D12Pageable* const* objects) override;
    HRESULT Evict(UINT count, ID3D12Pageable* const* objects) override;
    HRESULT GetDeviceRemovedReason() override { return m_RemovalReason; }
    LUID GetAdapterLuid() override;
    HRESULT CreateCommandList1(UINT nodeMask, D3D12_COMMAND_LIST_TYPE type, D3D12_COMMAND_LIST_FLAGS flags, REFIID id,
                               void** list) override;
    // Goes through Remove, so a reason that was set earlier isn't replaced by this one.
    void RemoveDevice() override { Remove(DXGI_ERROR_DEVICE_REMOVED); }
    void GetRaytracingAccelerationStructurePrebuildInfo(
        const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS* description,
        D3D12_RAYTRACING_ACCELERATION_STRUCTURE_PREBUILD_INFO* info) override;

private:
    // An object may die once every queue listed has finished the work noted beside it. If a queue
    // had been given work up to 12 and has finished 10, the object stays until 12 is done; work
    // submitted later doesn't prolong the wait.
    struct Retired {
        ObjectBase* Object;
        std::vector<std::pair<CommandQueue*, UINT64>> Waits; ///< the work that each queue had been given by then
    };

    /// Refuses a description; the debug layer says why.
    HRESULT Refuse(const std::string& why);

    // Holds a reference to the adapter, which keeps the plain reference below valid for as long as
    // the device lives.
    ComPtr<IUnknown> m_Adapter;
    AdapterObject& m_AdapterObject;
    Adapter m_Facts;
    // Starts at 1 for whoever creates the device, so the creator owns a reference without calling
    // AddRef.
    std::atomic<ULONG> m_References = 1;
    std::atomic<HRESULT> m_RemovalReason = S_OK;
    std::string m_Name;

    std::unique_ptr<InfoQueue> m_Messages;
    std::unique_ptr<DebugDevice> m_DebugDevice;
    std::unique_ptr<RemovedData> m_RemovedData;
    // Shared so that ShareWorkers can hand out weak pointers. Their holders don't keep the pool
    // alive and have to test what lock() gives them.
    std::shared_ptr<WorkerPool> m_Workers;

    // Shared, so that lookups on several threads needn't wait for each other, and mutable, so that
    // const lookups can lock it.
    mutable std::shared_mutex m_AddressMutex;
    // Has to be ordered: the buffer around an address is the one with the last key not above it,
    // which a hash table couldn't find.
    std::map<UINT64, Resource*> m_Buffers; ///< by first address
    // Atomic, because GetBufferChanges reads it without a lock each time a command processor looks
    // for a buffer.
    std::atomic<UINT64> m_BufferChanges = 0;
    std::map<SIZE_T, DescriptorHeap*> m_DescriptorHeaps;

    mutable std::mutex m_ObjectMutex;
    UINT64 m_LastSerial = 0;
    std::unordered_map<const ObjectBase*, UINT64> m_Objects;

    // Not recursive. Destroying an object can drop the last hold on another and so lead back to
    // Retire, which is why no object may be destroyed while this is locked.
    std::mutex m_RetiredMutex;
    std::vector<CommandQueue*> m_Queues;
    std::vector<Fence*> m_Fences;
    std::deque<Retired> m_Retired;
};

/// Every device that exists, for the switches that tests use.
void ForEachDevice(const std::function<void(Device&)>& visit);

} // namespace SoftwareDevice
