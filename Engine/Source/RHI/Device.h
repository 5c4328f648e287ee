#pragma once

#include "RHI/Adapters.h"
#include "RHI/GpuInfo.h"

#include <atomic>

namespace Engine::RHI {

struct DeviceOptions {
    bool DebugLayer = false;
    bool GpuDiagnostics = false;
    AdapterRequest Adapter;
    SimulatedLimits Limits;
};

/// The GPU that the renderer draws on: chooses the adapter, makes the device, brings the debug layer's messages into
/// the log, and explains a lost device there. There is one at a time.
class Device {
public:
    /// Throws when no adapter can do Direct3D 12.
    explicit Device(const DeviceOptions& options);
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    ID3D12Device5* Get() const { return m_Device.Get(); }
    IDXGIFactory6* GetFactory() const { return m_Factory.Get(); }
    IDXGIAdapter1* GetAdapter() const { return m_Adapter.Get(); }
    const GpuInfo& GetInfo() const { return m_Info; }
    const SimulatedLimits& GetLimits() const { return m_Limits; }
    bool IsRaytracingSimulatedAway() const { return m_RaytracingSimulatedAway; }
    /// Whether a call failed because the GPU was removed or hung; the log says why.
    bool IsLost() const { return m_LostReported; }

    const std::vector<AdapterInfo>& GetAdapters() const { return m_Adapters; }
    /// The chosen adapter's place in that list; nothing for the platform's software adapter.
    std::optional<std::uint32_t> GetAdapterIndex() const { return m_AdapterIndex; }

    /// Finds out whether the window's display hangs on another adapter.
    void CheckPresentAdapter(HWND window);
    /// Logs what the debug layer stored since the last call; once a frame.
    void PollDebugMessages();

private:
    static void OnDeviceLost(HRESULT result, const char* call);

    void EnableDiagnostics(const DeviceOptions& options);
    void TakeAdapter(const DeviceOptions& options);
    void RouteDebugMessages();
    void ReportDeviceLost(HRESULT result, const char* call);
    void ReportLiveObjects();

    ComPtr<IDXGIFactory6> m_Factory;
    ComPtr<IDXGIAdapter1> m_Adapter;
    ComPtr<ID3D12Device5> m_Device;
    GpuInfo m_Info;
    std::vector<AdapterInfo> m_Adapters;
    std::optional<std::uint32_t> m_AdapterIndex;
    SimulatedLimits m_Limits;
    bool m_RaytracingSimulatedAway = false;

    ComPtr<ID3D12InfoQueue> m_PolledMessages; ///< Only when messages can't come by themselves.
    DWORD m_MessageCookie = 0;
    std::atomic<bool> m_LostReported = false;
    bool m_ReportingLiveObjects = false; ///< The message callback reads it.
};

/// Writes what a removed device was doing to the log.
void LogDeviceRemovedData(ID3D12Device* device);

} // namespace Engine::RHI
