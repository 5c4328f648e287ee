/*
 * Makes the window's flip-model swap chain and keeps one render target view for each back buffer,
 * in a heap that is made once. Size and format changes take the same road: the buffers are let go,
 * ResizeBuffers remakes them, and CreateBackBuffers fetches them again and overwrites the views in
 * the same places. Whoever got a buffer or its view from here must take it anew after such a
 * change.
 */
#include "RHI/SwapChain.h"

#include <fmt/format.h>

namespace Engine::RHI {

SwapChain::SwapChain(const Device& device, ID3D12CommandQueue* queue, HWND window, std::uint32_t width,
                     std::uint32_t height)
    : m_Device(device.Get()), m_Tearing(device.GetInfo().Tearing), m_Width(width), m_Height(height) {
    // Kept in a member because each ResizeBuffers call has to pass the same tearing flag that the
    // swap chain was created with.
    if (m_Tearing) m_Flags = DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING;

    DXGI_SWAP_CHAIN_DESC1 desc;
    desc.Width = width;
    desc.Height = height;
    desc.Format = kFormat;
    desc.SampleDesc.Count = 1;
    desc.BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT;
    desc.BufferCount = kFramesInFlight;
    desc.Scaling = DXGI_SCALING_STRETCH;
    desc.SwapEffect = DXGI_SWAP_EFFECT_FLIP_DISCARD;
    desc.Flags = m_Flags;
    ComPtr<IDXGISwapChain1> swapChain1;
    D3D_CHECK(device.GetFactory()->CreateSwapChainForHwnd(queue, window, &desc, nullptr, nullptr, &swapChain1));
    // Alt+Enter is the application's.
    D3D_CHECK(device.GetFactory()->MakeWindowAssociation(window, DXGI_MWA_NO_ALT_ENTER));
    D3D_CHECK(swapChain1.As(&m_SwapChain));

    D3D12_DESCRIPTOR_HEAP_DESC heapDesc;
    heapDesc.Type = D3D12_DESCRIPTOR_HEAP_TYPE_RTV;
    heapDesc.NumDescriptors = kFramesInFlight;
    D3D_CHECK(m_Device->CreateDescriptorHeap(&heapDesc, IID_PPV_ARGS(&m_RtvHeap)));
    m_RtvHeap->SetName("SwapChain RTV Heap");
    m_RtvSize = m_Device->GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE_RTV);
    CreateBackBuffers();
}

D3D12_CPU_DESCRIPTOR_HANDLE SwapChain::GetView(std::uint32_t index) const {
    // The distance between views is the device's own: with an increment of 32 bytes, view 2 lies
    // 64 bytes after the start.
    return {m_RtvHeap->GetCPUDescriptorHandleForHeapStart().ptr + SIZE_T{index} * m_RtvSize};
}

void SwapChain::CreateBackBuffers() {
    for (UINT i = 0; i < kFramesInFlight; ++i) {
        D3D_CHECK(m_SwapChain->GetBuffer(i, IID_PPV_ARGS(&m_BackBuffers[i])));
        m_BackBuffers[i]->SetName(fmt::format("SwapChain BackBuffer {}", i).c_str());
        m_Device->CreateRenderTargetView(m_BackBuffers[i].Get(), nullptr, GetView(i));
    }
}

void SwapChain::ReleaseBackBuffers() {
    for (ComPtr<ID3D12Resource>& buffer : m_BackBuffers) buffer.Reset();
}

void SwapChain::Resize(std::uint32_t width, std::uint32_t height) {
    if (width == m_Width && height == m_Height) return;
    // ResizeBuffers fails while a reference to an old back buffer is held, so they go first.
    ReleaseBackBuffers();
    // DXGI_FORMAT_UNKNOWN keeps the present format, so a switch to HDR outlives a new window size.
    D3D_CHECK(m_SwapChain->ResizeBuffers(kFramesInFlight, width, height, DXGI_FORMAT_UNKNOWN, m_Flags));
    m_Width = width;
    m_Height = height;
    CreateBackBuffers();
}

void SwapChain::ChangeFormat(DXGI_FORMAT format) {
    ReleaseBackBuffers();
    D3D_CHECK(m_SwapChain->ResizeBuffers(kFramesInFlight, m_Width, m_Height, format, m_Flags));
    m_Format = format;
    CreateBackBuffers();
}

bool SwapChain::SetHdrOutput(bool on) {
    const DXGI_FORMAT format = on ? kHdrFormat : kFormat;
    const DXGI_COLOR_SPACE_TYPE space =
        on ? DXGI_COLOR_SPACE_RGB_FULL_G10_NONE_P709 : DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709;
    if (m_Format == format) return true;
    ChangeFormat(format);

    // Asked only after the format change, because the swap chain judges a colour space together
    // with the format of its buffers.
    UINT support = 0;
    if (SUCCEEDED(m_SwapChain->CheckColorSpaceSupport(space, &support)) &&
        (support & DXGI_SWAP_CHAIN_COLOR_SPACE_SUPPORT_FLAG_PRESENT) && SUCCEEDED(m_SwapChain->SetColorSpace1(space)))
        return true;
    // The floating-point buffers are there already when the display declines, so a second change
    // brings the ordinary ones back.
    if (on) {
        ChangeFormat(kFormat);
        m_SwapChain->SetColorSpace1(DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709);
    }
    return false;
}

} // namespace Engine::RHI
