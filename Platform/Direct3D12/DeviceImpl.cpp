/*
 * Holds the device's life and the registers it keeps of its objects, and the entry points that
 * create devices and debug interfaces. Objects hold a reference to the device, enter its object
 * map when constructed and leave it when destroyed. When an object's last reference goes, Retire
 * either deletes it or parks it until the queues have finished the work they had been given by
 * then. Buffers and descriptor heaps are registered by start address so that a raw address can be
 * traced to its owner. The debug settings are global and are read when a device is constructed, so
 * they must be set before that.
 */
#include "Platform/Direct3D12/DeviceImpl.h"

#include "Platform/Direct3D12/Adapter.h"
#include "Platform/Direct3D12/CommandList.h"
#include "Platform/Direct3D12/CommandQueue.h"
#include "Platform/Direct3D12/DebugLayer.h"
#include "Platform/Direct3D12/RemovedData.h"
#include "Platform/Direct3D12/ResourceImpl.h"

#include <fmt/format.h>

#include <algorithm>

namespace SoftwareDevice {

namespace {

// Guards g_Devices, the list that devices join in their constructor and leave in their destructor.
// The pointers own nothing.
std::mutex g_DeviceMutex;
std::vector<Device*> g_Devices;
bool g_DebugLayer = false;

// Names a kind for the live-object report. Pipeline states and root signatures share one kind, so
// the text names both.
const char* GetKindName(D3D12_DRED_ALLOCATION_TYPE kind) {
    switch (kind) {
    case D3D12_DRED_ALLOCATION_TYPE_COMMAND_QUEUE:
        return "command queue";
    case D3D12_DRED_ALLOCATION_TYPE_COMMAND_ALLOCATOR:
        return "command allocator";
    case D3D12_DRED_ALLOCATION_TYPE_PIPELINE_STATE:
        return "pipeline state or root signature";
    case D3D12_DRED_ALLOCATION_TYPE_COMMAND_LIST:
        return "command list";
    case D3D12_DRED_ALLOCATION_TYPE_FENCE:
        return "fence";
    case D3D12_DRED_ALLOCATION_TYPE_DESCRIPTOR_HEAP:
        return "descriptor heap";
    case D3D12_DRED_ALLOCATION_TYPE_HEAP:
        return "heap";
    case D3D12_DRED_ALLOCATION_TYPE_QUERY_HEAP:
        return "query heap";
    case D3D12_DRED_ALLOCATION_TYPE_COMMAND_SIGNATURE:
        return "command signature";
    case D3D12_DRED_ALLOCATION_TYPE_RESOURCE:
        return "resource";
    }
    return "object";
}

} // namespace

// The visitor runs with the lock held. It must not create or destroy a device, as both take the
// same mutex and would deadlock.
void ForEachDevice(const std::function<void(Device&)>& visit) {
    std::lock_guard lock(g_DeviceMutex);
    for (Device* device : g_Devices) visit(*device);
}

// ---- Objects -----------------------------------------------------------------------------------------------------

ObjectBase::ObjectBase(Device* device, D3D12_DRED_ALLOCATION_TYPE kind) : m_Device(device), m_Kind(kind) {
    // The reference keeps the device alive as long as any of its objects. The serial marks this
    // object apart from later ones at the same address.
    m_Device->AddRef();
    m_Serial = m_Device->AddObject(*this);
}

// The object leaves the map first, because the Release may be the last one and delete the device
// along with the map.
ObjectBase::~ObjectBase() {
    m_Device->ForgetObject(*this);
    m_Device->Release();
}

// The name is kept as ordinary private data under the wide-name id, to which WritePrivateData also
// maps the narrow one. Without such an entry the name is empty.
std::string ObjectBase::GetName() const {
    for (const PrivateData& data : m_PrivateData)
        if (data.Id == WKPDID_D3DDebugObjectNameW) return {data.Bytes.begin(), data.Bytes.end()};
    return {};
}

// The last reference doesn't delete the object directly, since queued work may still use it;
// Retire decides when it goes.
ULONG ObjectBase::Drop() {
    const ULONG left = --m_References;
    if (left == 0) m_Device->Retire(this);
    return left;
}

// Follows the usual two-call pattern. For a 5-byte entry, a null data pointer sets the size to 5
// and succeeds, and room for 3 also sets it to 5 but gives DXGI_ERROR_MORE_DATA and copies
// nothing.
HRESULT ObjectBase::ReadPrivateData(REFGUID id, UINT* size, void* data) {
    if (!size) return E_INVALIDARG;
    const GUID wanted = id == WKPDID_D3DDebugObjectName ? WKPDID_D3DDebugObjectNameW : id;
    for (const PrivateData& entry : m_PrivateData) {
        if (entry.Id != wanted) continue;
        const UINT room = *size;
        *size = UINT(entry.Bytes.size());
        if (!data) return S_OK;
        if (room < *size) return DXGI_ERROR_MORE_DATA;
        std::copy(entry.Bytes.begin(), entry.Bytes.end(), static_cast<BYTE*>(data));
        return S_OK;
    }
    *size = 0;
    return DXGI_ERROR_NOT_FOUND;
}

HRESULT ObjectBase::WritePrivateData(REFGUID id, UINT size, const void* data) {
    const GUID wanted = id == WKPDID_D3DDebugObjectName ? WKPDID_D3DDebugObjectNameW : id;
    // The old entry goes first, so an id has at most one entry. Null data then adds none, which
    // makes it the way to delete one.
    std::erase_if(m_PrivateData, [&](const PrivateData& entry) { return entry.Id == wanted; });
    const auto* bytes = static_cast<const BYTE*>(data);
    if (bytes) m_PrivateData.push_back({wanted, {bytes, bytes + size}});
    return S_OK;
}

HRESULT ObjectBase::QueryDevice(REFIID id, void** device) {
    return m_Device->QueryInterface(id, device);
}

UINT64 Device::AddObject(ObjectBase& object) {
    std::lock_guard lock(m_ObjectMutex);
    m_Objects[&object] = ++m_LastSerial;
    return m_LastSerial;
}

void Device::ForgetObject(ObjectBase& object) {
    std::lock_guard lock(m_ObjectMutex);
    m_Objects.erase(&object);
}

// Looks the pointer up before using it, so it may be asked about an object that is long gone. The
// serial must match because a new object can get an old address, and the count must be above zero
// because retired objects stay in the map until they are deleted.
bool Device::IsAlive(const ObjectBase* object, UINT64 serial) const {
    std::lock_guard lock(m_ObjectMutex);
    const auto found = m_Objects.find(object);
    return found != m_Objects.end() && found->second == serial && object->GetReferences() > 0;
}

void Device::ReportLiveObjects() {
    if (!m_Messages) return;
    std::vector<std::pair<UINT64, std::string>> lines;
    {
        // The texts are gathered under the lock and sent to the message queue after it is
        // released. Objects with no references are left out: they are only waiting for a queue.
        std::lock_guard lock(m_ObjectMutex);
        for (const auto& [object, serial] : m_Objects)
            if (object->GetReferences() > 0) {
                const std::string name = object->GetName();
                lines.emplace_back(serial, fmt::format("{} '{}', {} references", GetKindName(object->GetKind()),
                                                       name.empty() ? "(unnamed)" : name, object->GetReferences()));
            }
    }
    // Serials grow with each new object, so this puts the report in order of creation.
    std::ranges::sort(lines);
    for (const auto& [serial, text] : lines)
        m_Messages->Add(D3D12_MESSAGE_CATEGORY_STATE_CREATION, D3D12_MESSAGE_SEVERITY_WARNING,
                        D3D12_MESSAGE_ID_LIVE_OBJECT_SUMMARY, text);
}

// ---- Retirement --------------------------------------------------------------------------------------------------

void Device::Retire(ObjectBase* object) {
    // A queue ends with its last reference, after the work it still has.
    if (object->GetKind() != D3D12_DRED_ALLOCATION_TYPE_COMMAND_QUEUE) {
        std::lock_guard lock(m_RetiredMutex);
        Retired retired = {object, {}};
        // Notes how far each busy queue has to get before the object may go. A queue given 7
        // pieces of work with 5 finished adds a wait for 7; work given later doesn't count, and an
        // idle queue adds nothing.
        for (CommandQueue* queue : m_Queues)
            if (const UINT64 given = queue->GetGiven(); queue->GetFinished() < given)
                retired.Waits.emplace_back(queue, given);
        if (!retired.Waits.empty()) {
            m_Retired.push_back(std::move(retired));
            return;
        }
    }
    // Objects hold the device; the last of them must not take it away under our feet.
    AddRef();
    delete object;
    // Uses the occasion to delete objects whose waits have ended meanwhile.
    CollectRetired();
    Release();
}

void Device::CollectRetired() {
    // Objects are picked under the lock and deleted after it. RemoveQueue and RemoveFence lock the
    // same mutex, so a destructor that unregisters through them would otherwise deadlock.
    std::vector<ObjectBase*> ready;
    {
        std::lock_guard lock(m_RetiredMutex);
        // An object stays while any queue it waits for is unfinished. A queue that has left
        // m_Queues counts as done, and the search has to come before GetFinished because that
        // pointer may no longer be valid.
        std::erase_if(m_Retired, [&](const Retired& retired) {
            for (const auto& [queue, given] : retired.Waits)
                if (std::ranges::find(m_Queues, queue) != m_Queues.end() && queue->GetFinished() < given) return false;
            ready.push_back(retired.Object);
            return true;
        });
    }
    for (ObjectBase* object : ready) delete object;
}

// ---- Life --------------------------------------------------------------------------------------------------------

Device::Device(AdapterObject& adapter, const Adapter& facts)
    : m_Adapter(&adapter),
      m_AdapterObject(adapter),
      m_Facts(facts),
      m_Workers(std::make_shared<WorkerPool>(GetSettings().Threads)) {
    // Decided once per device: enabling the layer later doesn't give an existing device a message
    // queue.
    if (g_DebugLayer) {
        m_Messages = std::make_unique<InfoQueue>(*this);
        m_DebugDevice = std::make_unique<DebugDevice>(*this);
    }
    if (GetRemovalSettings().Breadcrumbs) m_RemovedData = std::make_unique<RemovedData>(*this);
    // Joins the list last, so that ForEachDevice never meets a device whose parts aren't set up
    // yet.
    std::lock_guard lock(g_DeviceMutex);
    g_Devices.push_back(this);
}

Device::~Device() {
    std::lock_guard lock(g_DeviceMutex);
    std::erase(g_Devices, this);
}

ULONG Device::Release() {
    const ULONG left = --m_References;
    if (left == 0) delete this;
    return left;
}

// The message queue, debug device and removal data are parts that the device owns, offered only if
// the constructor made them. Whichever is handed out, the reference is counted on the device, so
// the part can't outlive it.
HRESULT Device::QueryInterface(REFIID id, void** object) {
    if (!object) return E_POINTER;
    if (id == ID3D12Device5::kId || id == ID3D12Device::kId || id == ID3D12Object::kId || id == IUnknown::kId)
        *object = static_cast<ID3D12Device5*>(this);
    else if ((id == ID3D12InfoQueue::kId || id == ID3D12InfoQueue1::kId) && m_Messages)
        *object = m_Messages.get();
    else if (id == ID3D12DebugDevice::kId && m_DebugDevice)
        *object = m_DebugDevice.get();
    else if (id == ID3D12DeviceRemovedExtendedData1::kId && m_RemovedData)
        *object = m_RemovedData.get();
    else {
        *object = nullptr;
        return E_NOINTERFACE;
    }
    AddRef();
    return S_OK;
}

HRESULT Device::GetPrivateData(REFGUID id, UINT* size, void* data) {
    if (!size) return E_INVALIDARG;
    // The device stores only a name, and both name ids lead to it. An empty name counts as not
    // set.
    if (m_Name.empty() || (id != WKPDID_D3DDebugObjectName && id != WKPDID_D3DDebugObjectNameW))
        return DXGI_ERROR_NOT_FOUND;
    const UINT room = *size;
    *size = UINT(m_Name.size());
    if (!data) return S_OK;
    if (room < *size) return DXGI_ERROR_MORE_DATA;
    std::copy(m_Name.begin(), m_Name.end(), static_cast<char*>(data));
    return S_OK;
}

HRESULT Device::SetPrivateData(REFGUID id, UINT size, const void* data) {
    if (id == WKPDID_D3DDebugObjectName || id == WKPDID_D3DDebugObjectNameW)
        m_Name.assign(static_cast<const char*>(data), size);
    return S_OK;
}

HRESULT Device::SetName(LPCSTR name) {
    m_Name = name ? name : "";
    return S_OK;
}

// Silent without the debug layer, so callers needn't test for it.
void Device::ReportMistake(D3D12_MESSAGE_CATEGORY category, D3D12_MESSAGE_ID id, const std::string& text) {
    if (m_Messages) m_Messages->Add(category, D3D12_MESSAGE_SEVERITY_ERROR, id, text);
}

void Device::Remove(HRESULT reason) {
    // S_OK stands for a device that is still there. The exchange lets only the first caller
    // through, so the first reason is kept and the fences are abandoned once.
    HRESULT expected = S_OK;
    if (!m_RemovalReason.compare_exchange_strong(expected, reason)) return;
    std::lock_guard lock(m_RetiredMutex);
    // The lock keeps fences from joining or leaving the list during the walk.
    for (Fence* fence : m_Fences) fence->Abandon();
}

void Device::CountMemory(INT64 bytes) {
    GetUsedVideoMemory() += bytes;
}

// ---- Registers ---------------------------------------------------------------------------------------------------

void Device::AddBuffer(Resource& buffer) {
    std::unique_lock lock(m_AddressMutex);
    // A buffer's GPU address is simply the address of its memory, so the map's key doubles as
    // both.
    m_Buffers[UINT64(buffer.GetData())] = &buffer;
    ++m_BufferChanges;
}

void Device::RemoveBuffer(Resource& buffer) {
    std::unique_lock lock(m_AddressMutex);
    const auto found = m_Buffers.find(UINT64(buffer.GetData()));
    // Placed buffers can share a start address, where a later one replaces the earlier in the map.
    // Removing the earlier must not take the later one's entry.
    if (found != m_Buffers.end() && found->second == &buffer) m_Buffers.erase(found);
    ++m_BufferChanges;
}

AddressPlace Device::FindAddress(D3D12_GPU_VIRTUAL_ADDRESS address) const {
    std::shared_lock lock(m_AddressMutex);
    // Finds the first buffer that starts above the address; the one before it is the only
    // candidate. For a buffer of 256 bytes at 0x10000, address 0x10040 has offset 64 and 192 bytes
    // left, while 0x10100 lies just past the end and finds nothing.
    auto next = m_Buffers.upper_bound(address);
    if (!address || next == m_Buffers.begin()) return {};
    Resource& buffer = *std::prev(next)->second;
    const UINT64 offset = address - UINT64(buffer.GetData());
    if (offset >= buffer.GetSize()) return {};
    return {&buffer, buffer.GetData() + offset, buffer.GetSize() - offset};
}

void Device::AddDescriptorHeap(DescriptorHeap& heap) {
    std::unique_lock lock(m_AddressMutex);
    m_DescriptorHeaps[heap.GetStart()] = &heap;
}

void Device::RemoveDescriptorHeap(DescriptorHeap& heap) {
    std::unique_lock lock(m_AddressMutex);
    m_DescriptorHeaps.erase(heap.GetStart());
}

DescriptorHeap* Device::FindDescriptorHeap(SIZE_T address) const {
    std::shared_lock lock(m_AddressMutex);
    auto next = m_DescriptorHeaps.upper_bound(address);
    if (next == m_DescriptorHeaps.begin()) return nullptr;
    DescriptorHeap* heap = std::prev(next)->second;
    // The heap starts at or below the address, so the unsigned difference can't wrap, and one
    // comparison settles whether the address is inside.
    return address - heap->GetStart() < heap->GetByteSize() ? heap : nullptr;
}

void Device::AddQueue(CommandQueue& queue) {
    // Queues and fences share the mutex of the retired list, because Retire and CollectRetired
    // walk the queues while they decide.
    std::lock_guard lock(m_RetiredMutex);
    m_Queues.push_back(&queue);
}
void Device::RemoveQueue(CommandQueue& queue) {
    std::lock_guard lock(m_RetiredMutex);
    std::erase(m_Queues, &queue);
}
void Device::AddFence(Fence& fence) {
    std::lock_guard lock(m_RetiredMutex);
    m_Fences.push_back(&fence);
}
void Device::RemoveFence(Fence& fence) {
    std::lock_guard lock(m_RetiredMutex);
    std::erase(m_Fences, &fence);
}

void Device::WaitForQueuesToStop() {
    std::vector<CommandQueue*> queues;
    {
        std::lock_guard lock(m_RetiredMutex);
        // Works on a copy, since waiting with the lock held would block Retire and the registers
        // above. The queues must stay alive until the wait is over.
        queues = m_Queues;
    }
    for (CommandQueue* queue : queues) queue->WaitUntilIdle();
}

// ---- Making devices ----------------------------------------------------------------------------------------------

namespace {

class DebugObject final : public FreeObject<ID3D12Debug1> {
public:
    void EnableDebugLayer() override { g_DebugLayer = true; }
    void SetEnableGPUBasedValidation(BOOL) override {}
};

class RemovalSettingsObject final : public FreeObject<ID3D12DeviceRemovedExtendedDataSettings1> {
public:
    void SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT enablement) override {
        // Only FORCED_ON turns breadcrumbs on; the other values turn them off. Like the debug
        // layer, this counts for devices made afterwards.
        GetRemovalSettings().Breadcrumbs = enablement == D3D12_DRED_ENABLEMENT_FORCED_ON;
    }
    void SetPageFaultEnablement(D3D12_DRED_ENABLEMENT) override {}
    void SetBreadcrumbContextEnablement(D3D12_DRED_ENABLEMENT) override {}
};

// Owns a block of bytes, zeroed at first, whose size never changes, so the pointer stays valid as
// long as the blob.
class Blob final : public FreeObject<ID3DBlob> {
public:
    explicit Blob(SIZE_T size) : m_Bytes(size) {}
    void* GetBufferPointer() override { return m_Bytes.data(); }
    SIZE_T GetBufferSize() override { return m_Bytes.size(); }

private:
    std::vector<std::byte> m_Bytes;
};

} // namespace

// Restores the defaults for devices made from now on; those that exist keep the parts they were
// built with.
void ResetDebugSettings() {
    g_DebugLayer = false;
    GetRemovalSettings() = {};
}

} // namespace SoftwareDevice

HRESULT D3D12GetDebugInterface(REFIID id, void** debug) {
    using namespace SoftwareDevice;
    // An interface is offered only if the settings say that it is available, so a missing debug
    // layer looks like an unknown id.
    if (id == ID3D12Debug1::kId && GetSettings().DebugLayerAvailable) return HandOut(new DebugObject, id, debug);
    if (id == ID3D12DeviceRemovedExtendedDataSettings1::kId && GetSettings().DiagnosticsAvailable)
        return HandOut(new RemovalSettingsObject, id, debug);
    if (debug) *debug = nullptr;
    return E_NOINTERFACE;
}

HRESULT D3DCreateBlob(SIZE_T size, ID3DBlob** blob) {
    if (!blob) return E_INVALIDARG;
    *blob = new SoftwareDevice::Blob(size);
    return S_OK;
}

HRESULT D3D12CreateDevice(IUnknown* adapter, D3D_FEATURE_LEVEL minimumLevel, REFIID id, void** device) {
    using namespace SoftwareDevice;
    ComPtr<IDXGIAdapter1> chosen;
    if (adapter) {
        if (FAILED(adapter->QueryInterface(IDXGIAdapter1::kId, reinterpret_cast<void**>(&chosen)))) return E_INVALIDARG;
    } else {
        // Without an adapter from the caller, the first one that the factory lists is used.
        ComPtr<IDXGIFactory6> factory;
        CreateDXGIFactory2(0, IID_PPV_ARGS(&factory));
        if (FAILED(factory->EnumAdapters1(0, &chosen))) return DXGI_ERROR_NOT_FOUND;
    }
    // Holds only for adapters from this implementation's own factory.
    auto& own = *static_cast<AdapterObject*>(chosen.Get());
    if (own.GetFacts().FeatureLevel < minimumLevel) return DXGI_ERROR_UNSUPPORTED;
    // A null output asks only whether the device could be made. S_FALSE says yes, and nothing is
    // created.
    if (!device) return S_FALSE;
    return HandOut(new Device(own, own.GetFacts()), id, device);
}
