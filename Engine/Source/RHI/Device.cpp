/*
 * Sets up the Direct3D 12 device and reports what happens to it. The constructor switches on the
 * diagnostics, creates the factory, takes an adapter, creates the device and then queries and logs
 * its capabilities; each step uses what the earlier ones stored, mostly in m_Info. Debug layer
 * messages reach the log through a callback or, where that can't be registered, through
 * PollDebugMessages. A lost device is reported through a global hook that finds the current device
 * by a global pointer.
 */
#include "RHI/Device.h"

#include "Core/Log.h"

#include <cstddef>
#include <cstdlib>
#include <stdexcept>

namespace Engine::RHI {

namespace {

// The hook for a lost device is a plain function without an object, so it finds the device here.
// The device constructed last is the current one.
Device* g_CurrentDevice = nullptr;

// Serves as the registered callback and is also called directly by PollDebugMessages. The last
// argument points to m_ReportingLiveObjects, read anew for each message: while the report of live
// objects runs, its lines are logged as information whatever their severity.
void OnDebugMessage(D3D12_MESSAGE_CATEGORY, D3D12_MESSAGE_SEVERITY severity, D3D12_MESSAGE_ID id,
                    const char* description, void* reportingLiveObjects) {
    if (*static_cast<const bool*>(reportingLiveObjects)) {
        Log(LogLevel::Info, LogCategory::RHI, "D3D12 live object: {}", description);
        return;
    }
    switch (severity) {
    case D3D12_MESSAGE_SEVERITY_CORRUPTION:
    case D3D12_MESSAGE_SEVERITY_ERROR:
        Log(LogLevel::Error, LogCategory::RHI, "D3D12: {} [id {}]", description, static_cast<UINT>(id));
        break;
    case D3D12_MESSAGE_SEVERITY_WARNING:
        Log(LogLevel::Warn, LogCategory::RHI, "D3D12: {} [id {}]", description, static_cast<UINT>(id));
        break;
    case D3D12_MESSAGE_SEVERITY_INFO:
        Log(LogLevel::Info, LogCategory::RHI, "D3D12: {}", description);
        break;
    default:
        Log(LogLevel::Trace, LogCategory::RHI, "D3D12: {}", description);
        break;
    }
}

// False also for an adapter without any outputs, as with a GPU that only renders while another one
// drives the display.
bool HasOutputOn(IDXGIAdapter1* adapter, HMONITOR monitor) {
    ComPtr<IDXGIOutput> output;
    for (UINT i = 0; SUCCEEDED(adapter->EnumOutputs(i, &output)); ++i) {
        DXGI_OUTPUT_DESC desc;
        if (SUCCEEDED(output->GetDesc(&desc)) && desc.Monitor == monitor) return true;
    }
    return false;
}

} // namespace

Device::Device(const DeviceOptions& options) : m_Limits(options.Limits) {
    // This must come before the device is created: the debug layer and DRED apply to devices
    // created afterwards, and enabling the layer later would remove an existing device. The
    // factory flags below also depend on its outcome.
    EnableDiagnostics(options);
    const UINT factoryFlags = m_Info.DebugLayer ? DXGI_CREATE_FACTORY_DEBUG : 0;
    D3D_CHECK(CreateDXGIFactory2(factoryFlags, IID_PPV_ARGS(&m_Factory)));
    TakeAdapter(options);

    D3D_CHECK(D3D12CreateDevice(m_Adapter.Get(), D3D_FEATURE_LEVEL_12_0, IID_PPV_ARGS(&m_Device)));
    m_Device->SetName("Engine Device");
    // Set only once m_Device exists, because the report asks it for the removal reason.
    g_CurrentDevice = this;
    g_DeviceLostHook = &Device::OnDeviceLost;
    if (m_Info.DebugLayer) RouteDebugMessages();

    QueryCapabilities(m_Device.Get(), m_Factory.Get(), m_Info);
    // The simulated limits are applied to the queried capabilities, so they come after the query
    // and before the log.
    m_RaytracingSimulatedAway = ApplySimulatedLimits(m_Limits, m_Info);
    ListDisplays(m_Adapter.Get(), m_Info);
    LogCapabilities(m_Info, m_RaytracingSimulatedAway);
}

Device::~Device() {
    // The callback must still be registered here, or the live objects would not reach the log.
    if (m_Info.DebugLayer) ReportLiveObjects();
    ComPtr<ID3D12InfoQueue1> queue;
    // The callback holds a pointer to a member of this object, so it has to go before the object
    // does. A cookie of 0 means that none was registered.
    if (m_MessageCookie && SUCCEEDED(m_Device.As(&queue))) queue->UnregisterMessageCallback(m_MessageCookie);
    // A device created later may have taken over the hook, which then stays in place.
    if (g_CurrentDevice == this) {
        g_CurrentDevice = nullptr;
        g_DeviceLostHook = nullptr;
    }
}

void Device::EnableDiagnostics(const DeviceOptions& options) {
    // From outside any build can be watched, as the platform's own control panel allows.
    if (options.DebugLayer || std::getenv("MIREVAULT_DEBUG_LAYER")) {
        ComPtr<ID3D12Debug1> debug;
        if (SUCCEEDED(D3D12GetDebugInterface(IID_PPV_ARGS(&debug)))) {
            debug->EnableDebugLayer();
            m_Info.DebugLayer = true;
            Log(LogLevel::Info, LogCategory::RHI, "D3D12 debug layer enabled");
        } else {
            Log(LogLevel::Warn, LogCategory::RHI,
                "D3D12 debug layer requested but unavailable (install 'Graphics Tools' optional feature)");
        }
    }
    if (options.GpuDiagnostics) {
        ComPtr<ID3D12DeviceRemovedExtendedDataSettings1> settings;
        if (SUCCEEDED(D3D12GetDebugInterface(IID_PPV_ARGS(&settings)))) {
            // Breadcrumbs record how far the GPU came in its command lists, and page fault data
            // tells which allocations lay near a bad address. ReportDeviceLost logs them after a
            // removal.
            settings->SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
            settings->SetPageFaultEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
            m_Info.GpuDiagnostics = true;
        } else {
            Log(LogLevel::Warn, LogCategory::RHI,
                "GPU diagnostics (DRED) unavailable - a device removal can't be explained");
        }
    }
}

void Device::TakeAdapter(const DeviceOptions& options) {
    EnumeratedAdapters listed = EnumerateAdapters(m_Factory.Get());
    // Only the descriptions move into the member. The DXGI adapters stay in the local list, where
    // the chosen index picks one.
    m_Adapters = std::move(listed.Infos);
    const AdapterChoice choice = ChooseAdapter(m_Adapters, options.Adapter);
    for (const std::string& warning : choice.Warnings) Log(LogLevel::Warn, LogCategory::RHI, "{}", warning);

    if (choice.Warp) {
        D3D_CHECK(m_Factory->EnumWarpAdapter(IID_PPV_ARGS(&m_Adapter)));
        Log(LogLevel::Warn, LogCategory::RHI, "Using WARP, the software rasterizer ({}): for testing only, very slow",
            choice.Reason);
    } else if (choice.Found) {
        m_Adapter = listed.Adapters[choice.Index];
        m_AdapterIndex = choice.Index;
    } else {
        // This leaves the constructor before the global pointer and the hook are set, so nothing
        // has to be undone.
        throw std::runtime_error("No D3D12 (feature level 12_0) capable GPU found.");
    }

    DXGI_ADAPTER_DESC1 desc;
    // Read from the adapter itself rather than from the list, since WARP was obtained separately
    // and has no entry chosen there.
    m_Adapter->GetDesc1(&desc);
    m_Info.Name = desc.Description;
    m_Info.VendorId = desc.VendorId;
    m_Info.DeviceId = desc.DeviceId;
    m_Info.DedicatedVideoMemory = desc.DedicatedVideoMemory;
    m_Info.Driver = DriverVersion(m_Adapter.Get());
    m_Info.AdapterReason = choice.Reason;
    m_Info.Software = choice.Warp || (desc.Flags & DXGI_ADAPTER_FLAG_SOFTWARE);
    if (!choice.Warp)
        Log(LogLevel::Info, LogCategory::RHI, "Using adapter {}: {} ({})", choice.Index, m_Info.Name, choice.Reason);
}

void Device::RouteDebugMessages() {
    ComPtr<ID3D12InfoQueue> queue;
    if (FAILED(m_Device.As(&queue))) return;
    // A break without a debugger attached would end the process, so errors stop execution only
    // when someone can look at them.
    if (IsDebuggerPresent()) {
        queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_CORRUPTION, TRUE);
        queue->SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY_ERROR, TRUE);
    }

    D3D12_MESSAGE_SEVERITY quiet[] = {D3D12_MESSAGE_SEVERITY_INFO, D3D12_MESSAGE_SEVERITY_MESSAGE};
    // Buffers start in the common state whatever state is asked for, and the layer warns about it.
    // The scratch buffers of the acceleration structures, for example, ask for unordered access.
    D3D12_MESSAGE_ID harmless[] = {D3D12_MESSAGE_ID_CREATERESOURCE_STATE_IGNORED};
    D3D12_INFO_QUEUE_FILTER filter;
    filter.DenyList.NumSeverities = std::size(quiet);
    filter.DenyList.pSeverityList = quiet;
    filter.DenyList.NumIDs = std::size(harmless);
    filter.DenyList.pIDList = harmless;
    queue->PushStorageFilter(&filter);

    // The callback interface is missing on older systems. In that case the queue itself is kept,
    // and a set m_PolledMessages is what turns polling on.
    ComPtr<ID3D12InfoQueue1> callbacks;
    if (SUCCEEDED(queue.As(&callbacks)) &&
        SUCCEEDED(callbacks->RegisterMessageCallback(&OnDebugMessage, D3D12_MESSAGE_CALLBACK_FLAG_NONE,
                                                     &m_ReportingLiveObjects, &m_MessageCookie))) {
        Log(LogLevel::Info, LogCategory::RHI, "D3D12 debug layer messages go to the log");
        return;
    }
    m_MessageCookie = 0;
    queue->SetMuteDebugOutput(FALSE);
    m_PolledMessages = std::move(queue);
    Log(LogLevel::Info, LogCategory::RHI, "D3D12 debug layer messages are polled into the log every frame");
}

// Does nothing when the callback is in use. Otherwise it must be called regularly, since messages
// only collect in the queue until then.
void Device::PollDebugMessages() {
    if (!m_PolledMessages) return;
    // Elements of the strictest alignment make the memory fit for a D3D12_MESSAGE, which plain
    // bytes would not promise. The vector is reused from message to message.
    std::vector<std::max_align_t> memory;
    const UINT64 count = m_PolledMessages->GetNumStoredMessages();
    for (UINT64 i = 0; i < count; ++i) {
        SIZE_T size = 0;
        // The first call only asks for the size, which includes the text behind the structure; the
        // second one fills the memory.
        if (FAILED(m_PolledMessages->GetMessage(i, nullptr, &size))) continue;
        // Rounds up to whole elements: with elements of 16 bytes, a message of 100 bytes gets 7 of
        // them, 112 bytes.
        memory.resize(size / sizeof(std::max_align_t) + 1);
        auto* message = reinterpret_cast<D3D12_MESSAGE*>(memory.data());
        if (SUCCEEDED(m_PolledMessages->GetMessage(i, message, &size)))
            OnDebugMessage(message->Category, message->Severity, message->ID, message->pDescription,
                           &m_ReportingLiveObjects);
    }
    // Without this the next poll would log the same messages again.
    m_PolledMessages->ClearStoredMessages();
}

// Can be called again after the window has moved, as both outcomes overwrite the fields about
// presenting.
void Device::CheckPresentAdapter(HWND window) {
    const HMONITOR monitor = MonitorFromWindow(window, MONITOR_DEFAULTTONEAREST);
    if (HasOutputOn(m_Adapter.Get(), monitor)) {
        m_Info.CrossAdapterPresent = false;
        m_Info.PresentAdapterName.clear();
        Log(LogLevel::Info, LogCategory::RHI, "Presenting directly: the window's display is on {}", m_Info.Name);
        return;
    }

    m_Info.CrossAdapterPresent = true;
    // Stays as the name when no adapter turns out to own the monitor.
    m_Info.PresentAdapterName = "another adapter";
    ComPtr<IDXGIAdapter1> adapter;
    for (UINT i = 0; SUCCEEDED(m_Factory->EnumAdapters1(i, &adapter)); ++i) {
        DXGI_ADAPTER_DESC1 desc;
        if (!HasOutputOn(adapter.Get(), monitor) || FAILED(adapter->GetDesc1(&desc))) continue;
        m_Info.PresentAdapterName = desc.Description;
        break;
    }
    Log(LogLevel::Info, LogCategory::RHI,
        "Presenting through {} (cross-adapter copy): the window's display isn't on {}, so Windows copies each frame "
        "across (a little extra cost)",
        m_Info.PresentAdapterName, m_Info.Name);
}

void Device::ReportLiveObjects() {
    ComPtr<ID3D12DebugDevice> debug;
    if (FAILED(m_Device.As(&debug))) return;
    m_ReportingLiveObjects = true;
    debug->ReportLiveDeviceObjects(D3D12_RLDO_SUMMARY | D3D12_RLDO_IGNORE_INTERNAL);
    // Polled messages are still in the queue at this point, so they must be read before the flag
    // is cleared to be logged as live objects.
    PollDebugMessages();
    m_ReportingLiveObjects = false;
}

void Device::OnDeviceLost(HRESULT result, const char* call) {
    if (g_CurrentDevice) g_CurrentDevice->ReportDeviceLost(result, call);
}

void Device::ReportDeviceLost(HRESULT result, const char* call) {
    // One loss can make many calls fail, perhaps on several threads. The atomic exchange lets only
    // the first of them write the report.
    if (m_LostReported.exchange(true)) return;
    Log(LogLevel::Error, LogCategory::RHI, "GPU device lost: {} returned {}", call, HResultName(result));
    // The failed call often returns just a general error, while the device knows the actual
    // reason, such as a hang.
    Log(LogLevel::Error, LogCategory::RHI, "  Removal reason: {}", HResultName(m_Device->GetDeviceRemovedReason()));
    Log(LogLevel::Error, LogCategory::RHI, "  GPU: {} (driver {})", m_Info.Name, m_Info.Driver);
    if (m_Info.GpuDiagnostics)
        LogDeviceRemovedData(m_Device.Get());
    else
        Log(LogLevel::Error, LogCategory::RHI, "  No DRED data: GPU diagnostics were off");
    // The program may not live much longer after a loss, so the report is written out at once.
    Logger::Get().Flush();
}

} // namespace Engine::RHI
