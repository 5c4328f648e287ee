#pragma once

#include "Platform/Direct3D12/CommandQueue.h"
#include "Platform/Direct3D12/Dxgi.h"
#include "Platform/Direct3D12/ResourceImpl.h"
#include "Platform/Window/Monitors.h"

#include <chrono>

namespace SoftwareDevice {

struct Picture;

/// Shows finished back buffers in a window, in the order of the queue's work.
class SwapChain final : public FreeObject<IDXGISwapChain4> {
public:
    static HRESULT Create(IUnknown* queue, HWND window, const DXGI_SWAP_CHAIN_DESC1* description,
                          IDXGISwapChain1** swapChain);
    ~SwapChain() override;

    HRESULT Present(UINT syncInterval, UINT flags) override;
    HRESULT GetBuffer(UINT index, REFIID id, void** buffer) override;
    HRESULT ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format, UINT flags) override;
    HRESULT GetContainingOutput(IDXGIOutput** output) override;
    HRESULT GetDesc1(DXGI_SWAP_CHAIN_DESC1* description) override;
    HRESULT GetHwnd(HWND* window) override;
    UINT GetCurrentBackBufferIndex() override { return m_Current; }
    HRESULT CheckColorSpaceSupport(DXGI_COLOR_SPACE_TYPE space, UINT* support) override;
    HRESULT SetColorSpace1(DXGI_COLOR_SPACE_TYPE space) override;

private:
    SwapChain(CommandQueue& queue, HWND window, const DXGI_SWAP_CHAIN_DESC1& description);

    HRESULT MakeBuffers();
    /// The one that shows the window, else the first.
    Platform::Monitor GetMonitor() const;
    void WaitForDisplay();
    void Show(const Resource& buffer);

    ComPtr<ID3D12CommandQueue> m_Keep;
    CommandQueue& m_Queue;
    HWND m_Window;
    DXGI_SWAP_CHAIN_DESC1 m_Description;
    std::vector<ComPtr<Resource>> m_Buffers;
    UINT m_Current = 0;

    // At most this many frames wait to be shown; Present holds the program back beyond.
    static constexpr UINT kMostWaiting = 3;
    std::mutex m_Mutex;
    std::condition_variable m_Shown;
    UINT m_Waiting = 0;
    std::chrono::steady_clock::time_point m_NextRefresh, m_NextMonitorCheck;
    int m_RefreshRate = 60;
    std::vector<BYTE> m_Converted;
};

} // namespace SoftwareDevice
