/*
 * Declares the adapter that the factory hands out, together with the process-wide counter of video
 * memory and the hooks through which swap chains leave their last picture and learn their delay.
 */
#pragma once

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Window/Monitors.h"

namespace SoftwareDevice {

class AdapterObject final : public FreeObject<IDXGIAdapter3> {
public:
    AdapterObject(const Adapter& facts, UINT index);

    const Adapter& GetFacts() const { return m_Facts; }
    // Made from the index alone, so equal indices give equal LUIDs. The added 1 keeps the first
    // adapter's LUID from being zero.
    LUID GetLuid() const { return {m_Index + 1, 0}; }

    HRESULT EnumOutputs(UINT index, IDXGIOutput** output) override;
    HRESULT CheckInterfaceSupport(REFGUID interfaceName, LARGE_INTEGER* driverVersion) override;
    HRESULT GetDesc1(DXGI_ADAPTER_DESC1* description) override;
    HRESULT QueryVideoMemoryInfo(UINT node, DXGI_MEMORY_SEGMENT_GROUP group,
                                 DXGI_QUERY_VIDEO_MEMORY_INFO* info) override;
    HRESULT RegisterVideoMemoryBudgetChangeNotificationEvent(HANDLE event, DWORD* cookie) override;
    void UnregisterVideoMemoryBudgetChangeNotification(DWORD cookie) override;

private:
    // A copy in which the constructor has replaced missing memory sizes.
    Adapter m_Facts;
    UINT m_Index;
};

/// Bytes of video memory that all devices use together.
std::atomic<INT64>& GetUsedVideoMemory();

// Writes to output without checking it, so it must not be null.
HRESULT MakeOutput(const Platform::Monitor& monitor, IDXGIOutput** output);

/// The swap chain remembers the last picture for everybody who asks.
void KeepPicture(const Picture& picture);
float GetPresentDelay();

} // namespace SoftwareDevice
