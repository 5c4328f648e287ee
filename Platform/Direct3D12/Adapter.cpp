/*
 * Answers the DXGI questions of a program from plain settings instead of from hardware: which
 * adapters and monitors there are, what they can do and how much memory is left. A factory hands
 * out adapters, an adapter hands out outputs, and swap chains are passed on to SwapChain. Adapters
 * copy their facts when they are made, whereas tearing, HDR and the present delay are read from
 * the settings at each question. The memory budget and the last picture are shared by the whole
 * process, each behind its own mutex.
 */
#include "Platform/Direct3D12/Adapter.h"

#include "Platform/Direct3D12/Event.h"
#include "Platform/Direct3D12/SwapChain.h"

#include <algorithm>
#include <unistd.h>

namespace SoftwareDevice {

namespace {

// Cuts text that is too long and ends it with a zero. The size counts that zero and must be at
// least 1, or size - 1 wraps around.
void CopyText(const std::string& text, char* to, SIZE_T size) {
    const SIZE_T length = std::min(text.size(), size - 1);
    std::copy_n(text.data(), length, to);
    to[length] = 0;
}

UINT64 GetMachineMemory() {
    return UINT64(sysconf(_SC_PHYS_PAGES)) * UINT64(sysconf(_SC_PAGESIZE));
}

/// The memory budget and those who want to hear of its changes.
struct Budget {
    // Guards the members below, which every adapter shares.
    std::mutex Mutex;
    // Zero means that none is set, and each adapter's own budget counts.
    UINT64 Override = 0;
    DWORD LastCookie = 0;
    std::vector<std::pair<DWORD, HANDLE>> Events;
} g_Budget;

// Guards the picture and its size together, so that a reader can't get the size of one picture
// with the bytes of another.
std::mutex g_PictureMutex;
std::vector<BYTE> g_Picture;
UINT g_PictureWidth = 0, g_PictureHeight = 0;

class OutputObject final : public FreeObject<IDXGIOutput6> {
public:
    explicit OutputObject(const Platform::Monitor& monitor) : m_Monitor(monitor) {}

    HRESULT GetDesc(DXGI_OUTPUT_DESC* description) override {
        DXGI_OUTPUT_DESC1 d;
        // Asks GetDesc1 and copies the fields that both descriptions have, so the two can't
        // disagree.
        if (!description || FAILED(GetDesc1(&d))) return E_INVALIDARG;
        std::copy_n(d.DeviceName, sizeof(d.DeviceName), description->DeviceName);
        description->DesktopCoordinates = d.DesktopCoordinates;
        description->AttachedToDesktop = d.AttachedToDesktop;
        description->Rotation = d.Rotation;
        description->Monitor = d.Monitor;
        return S_OK;
    }
    HRESULT GetDesc1(DXGI_OUTPUT_DESC1* description) override {
        if (!description) return E_INVALIDARG;
        const bool hdr = GetSettings().HdrSupported;
        *description = {};
        CopyText(m_Monitor.Device, description->DeviceName, sizeof(description->DeviceName));
        description->DesktopCoordinates = {m_Monitor.Area.Left, m_Monitor.Area.Top, m_Monitor.Area.Right,
                                           m_Monitor.Area.Bottom};
        description->AttachedToDesktop = TRUE;
        description->Rotation = DXGI_MODE_ROTATION_IDENTITY;
        description->Monitor = MonitorFromWindow(nullptr, MONITOR_DEFAULTTONEAREST);
        description->BitsPerColor = hdr ? 10 : 8;
        description->ColorSpace =
            hdr ? DXGI_COLOR_SPACE_RGB_FULL_G2084_NONE_P2020 : DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709;
        description->MaxLuminance = description->MaxFullFrameLuminance = hdr ? 1000.0f : 0.0f;
        return S_OK;
    }

private:
    Platform::Monitor m_Monitor;
};

class FactoryObject final : public FreeObject<IDXGIFactory6> {
public:
    HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) override {
        const std::vector<Adapter>& adapters = GetSettings().Adapters;
        if (!adapter) return E_INVALIDARG;
        *adapter = nullptr;
        if (index >= adapters.size()) return DXGI_ERROR_NOT_FOUND;
        *adapter = new AdapterObject(adapters[index], index);
        return S_OK;
    }
    HRESULT EnumAdapterByGpuPreference(UINT index, DXGI_GPU_PREFERENCE, REFIID id, void** adapter) override {
        const std::vector<Adapter>& adapters = GetSettings().Adapters;
        if (index >= adapters.size()) return DXGI_ERROR_NOT_FOUND;
        return HandOut(new AdapterObject(adapters[index], index), id, adapter);
    }
    // The software adapter takes the index after the last listed one, so its LUID differs from all
    // of theirs. With two adapters listed it gets index 2 and the low part 3.
    HRESULT EnumWarpAdapter(REFIID id, void** adapter) override {
        Adapter facts;
        facts.Software = true;
        facts.HasOutput = false;
        return HandOut(new AdapterObject(facts, UINT(GetSettings().Adapters.size())), id, adapter);
    }
    HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* data, UINT size) override {
        // Tearing is the one feature known here, and its answer has to be exactly a BOOL in size.
        if (feature != DXGI_FEATURE_PRESENT_ALLOW_TEARING || !data || size != sizeof(BOOL)) return E_INVALIDARG;
        *static_cast<BOOL*>(data) = GetSettings().TearingSupported;
        return S_OK;
    }
    HRESULT CreateSwapChainForHwnd(IUnknown* queue, HWND window, const DXGI_SWAP_CHAIN_DESC1* description,
                                   const DXGI_SWAP_CHAIN_FULLSCREEN_DESC*, IDXGIOutput*,
                                   IDXGISwapChain1** swapChain) override {
        return SwapChain::Create(queue, window, description, swapChain);
    }
    HRESULT MakeWindowAssociation(HWND, UINT) override { return S_OK; }
};

} // namespace

// ---- Adapter -----------------------------------------------------------------------------------------------------

AdapterObject::AdapterObject(const Adapter& facts, UINT index) : m_Facts(facts), m_Index(index) {
    // A zero stands for "not given" and becomes half of the machine's memory. The budget comes
    // last because it falls back on the video memory, which the first line may just have filled
    // in.
    if (!m_Facts.DedicatedVideoMemory) m_Facts.DedicatedVideoMemory = GetMachineMemory() / 2;
    if (!m_Facts.SharedSystemMemory) m_Facts.SharedSystemMemory = GetMachineMemory() / 2;
    if (!m_Facts.MemoryBudget) m_Facts.MemoryBudget = m_Facts.DedicatedVideoMemory;
}

HRESULT AdapterObject::EnumOutputs(UINT index, IDXGIOutput** output) {
    if (!output) return E_INVALIDARG;
    *output = nullptr;
    // Lists the monitors anew at each call, so an index can mean another monitor once the list has
    // changed.
    const std::vector<Platform::Monitor> monitors = Platform::ListMonitors();
    if (index >= monitors.size() || !m_Facts.HasOutput) return DXGI_ERROR_NOT_FOUND;
    return MakeOutput(monitors[index], output);
}

HRESULT AdapterObject::CheckInterfaceSupport(REFGUID interfaceName, LARGE_INTEGER* driverVersion) {
    if (interfaceName != IDXGIDevice::kId) return DXGI_ERROR_UNSUPPORTED;
    // A driver version holds four parts of 16 bits, the first one highest, so this reads as
    // 1.0.0.0.
    if (driverVersion) driverVersion->QuadPart = INT64(1) << 48;
    return S_OK;
}

HRESULT AdapterObject::GetDesc1(DXGI_ADAPTER_DESC1* description) {
    if (!description) return E_INVALIDARG;
    *description = {};
    CopyText(m_Facts.Name, description->Description, sizeof(description->Description));
    description->VendorId = m_Facts.VendorId;
    description->DeviceId = m_Facts.DeviceId;
    description->DedicatedVideoMemory = m_Facts.DedicatedVideoMemory;
    description->SharedSystemMemory = m_Facts.SharedSystemMemory;
    description->AdapterLuid = GetLuid();
    description->Flags = m_Facts.Software ? DXGI_ADAPTER_FLAG_SOFTWARE : DXGI_ADAPTER_FLAG_NONE;
    return S_OK;
}

HRESULT AdapterObject::QueryVideoMemoryInfo(UINT node, DXGI_MEMORY_SEGMENT_GROUP group,
                                            DXGI_QUERY_VIDEO_MEMORY_INFO* info) {
    if (node != 0 || !info) return E_INVALIDARG;
    *info = {};
    // Shared memory has a fixed budget: neither the override nor the counted usage touches it, and
    // the usage stays zero.
    if (group == DXGI_MEMORY_SEGMENT_GROUP_NON_LOCAL) {
        info->Budget = m_Facts.SharedSystemMemory;
        return S_OK;
    }
    std::lock_guard lock(g_Budget.Mutex);
    info->Budget = g_Budget.Override ? g_Budget.Override : m_Facts.MemoryBudget;
    // The counter is signed, and a value below zero would turn into a huge unsigned one.
    info->CurrentUsage = UINT64(std::max<INT64>(GetUsedVideoMemory(), 0));
    return S_OK;
}

HRESULT AdapterObject::RegisterVideoMemoryBudgetChangeNotificationEvent(HANDLE event, DWORD* cookie) {
    if (!event || !cookie) return E_INVALIDARG;
    // The lock keeps cookies unique when several threads register. Counting up before use makes
    // the first cookie 1, so 0 isn't handed out at the start.
    std::lock_guard lock(g_Budget.Mutex);
    *cookie = ++g_Budget.LastCookie;
    g_Budget.Events.emplace_back(*cookie, event);
    return S_OK;
}

void AdapterObject::UnregisterVideoMemoryBudgetChangeNotification(DWORD cookie) {
    std::lock_guard lock(g_Budget.Mutex);
    // An unknown cookie removes nothing.
    std::erase_if(g_Budget.Events, [&](const auto& e) { return e.first == cookie; });
}

HRESULT MakeOutput(const Platform::Monitor& monitor, IDXGIOutput** output) {
    *output = new OutputObject(monitor);
    return S_OK;
}

// One counter for the process, made at the first call, so it exists even for callers that run
// before main.
std::atomic<INT64>& GetUsedVideoMemory() {
    static std::atomic<INT64> used = 0;
    return used;
}

// ---- Switches ----------------------------------------------------------------------------------------------------

Settings& GetSettings() {
    static Settings settings;
    return settings;
}

// Replaces the local budget of all adapters at once; 0 gives each its own back. Every registered
// event is signalled, even if the number is the same as before. The lock is held meanwhile, so no
// event can be unregistered halfway through the loop.
void SetMemoryBudget(UINT64 bytes) {
    std::lock_guard lock(g_Budget.Mutex);
    g_Budget.Override = bytes;
    for (const auto& [cookie, event] : g_Budget.Events) SetEvent(event);
}

float GetPresentDelay() {
    return GetSettings().PresentDelaySeconds;
}

void RemoveDevices(HRESULT reason) {
    ForEachDevice([&](Device& device) { device.Remove(reason); });
}

// Copies the picture row by row, because its rows may lie farther apart than they are long. The
// copy has no gaps: at a width of 100, row y begins at byte 400 * y.
void KeepPicture(const Picture& picture) {
    std::lock_guard lock(g_PictureMutex);
    g_PictureWidth = picture.Width;
    g_PictureHeight = picture.Height;
    g_Picture.resize(SIZE_T(picture.Width) * picture.Height * 4);
    for (UINT y = 0; y < picture.Height; ++y)
        std::copy_n(picture.Pixels + SIZE_T(y) * picture.RowPitch, picture.Width * 4,
                    g_Picture.data() + SIZE_T(y) * picture.Width * 4);
}

// Gives a copy made under the lock, so the caller can read it while the next picture is being
// stored. Before the first picture the sizes are 0 and the bytes are empty.
std::vector<BYTE> LastPicture(UINT& width, UINT& height) {
    std::lock_guard lock(g_PictureMutex);
    width = g_PictureWidth;
    height = g_PictureHeight;
    return g_Picture;
}

} // namespace SoftwareDevice

// Every window gets the same handle: the address of a static byte, which is unique and not null.
HMONITOR MonitorFromWindow(HWND, DWORD) {
    static char monitor;
    return &monitor;
}

HRESULT CreateDXGIFactory2(UINT, REFIID id, void** factory) {
    return SoftwareDevice::HandOut(new SoftwareDevice::FactoryObject, id, factory);
}
