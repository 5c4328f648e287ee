#pragma once

#include "RHI/Device.h"

#include <array>

namespace Engine::RHI {

/// Back buffers, and frames that the processor may be ahead of the GPU.
inline constexpr std::uint32_t kFramesInFlight = 3;

/// The pictures that the window shows in turn.
class SwapChain {
public:
    static constexpr DXGI_FORMAT kFormat = DXGI_FORMAT_R8G8B8A8_UNORM;
    static constexpr DXGI_FORMAT kHdrFormat = DXGI_FORMAT_R16G16B16A16_FLOAT;

    SwapChain(const Device& device, ID3D12CommandQueue* queue, HWND window, std::uint32_t width, std::uint32_t height);

    /// The GPU must be idle. Keeps the format; does nothing when the size stays.
    void Resize(std::uint32_t width, std::uint32_t height);
    /// Between ordinary output and linear 16-bit output. False, with ordinary output, where the display can't do it.
    bool SetHdrOutput(bool on);

    IDXGISwapChain4* Get() const { return m_SwapChain.Get(); }
    std::uint32_t GetCurrentIndex() const { return m_SwapChain->GetCurrentBackBufferIndex(); }
    ID3D12Resource* GetBackBuffer(std::uint32_t index) const { return m_BackBuffers[index].Get(); }
    D3D12_CPU_DESCRIPTOR_HANDLE GetView(std::uint32_t index) const;
    std::uint32_t GetWidth() const { return m_Width; }
    std::uint32_t GetHeight() const { return m_Height; }
    DXGI_FORMAT GetFormat() const { return m_Format; }
    bool AllowsTearing() const { return m_Tearing; }

private:
    void CreateBackBuffers();
    void ReleaseBackBuffers();
    void ChangeFormat(DXGI_FORMAT format);

    ComPtr<ID3D12Device5> m_Device;
    ComPtr<IDXGISwapChain4> m_SwapChain;
    ComPtr<ID3D12DescriptorHeap> m_RtvHeap;
    std::array<ComPtr<ID3D12Resource>, kFramesInFlight> m_BackBuffers;
    std::uint32_t m_RtvSize = 0;
    std::uint32_t m_Flags = 0;
    bool m_Tearing = false;
    std::uint32_t m_Width = 0, m_Height = 0;
    DXGI_FORMAT m_Format = kFormat;
};

} // namespace Engine::RHI
