/*
 * Shows back buffers by way of the command queue: Present queues a job that holds the current
 * buffer and moves on to the next index, and Show later runs on the queue's thread, in the order
 * of the queued work. The two threads share the count of frames still waiting, which a mutex
 * guards and which makes Present block when too many pile up. Whatever replaces or destroys the
 * buffers has to let the queue run dry first, since queued jobs point back to this object.
 */
#include "Platform/Direct3D12/SwapChain.h"

#include "Platform/Direct3D12/Adapter.h"
#include "Platform/Direct3D12/CommandProcessor.h"
#include "Platform/Direct3D12/Texels.h"
#include "Platform/Window/Window.h"

#include <immintrin.h>

#include <cmath>
#include <thread>

namespace SoftwareDevice {

namespace {

bool IsSupported(DXGI_FORMAT format) {
    return format == DXGI_FORMAT_R8G8B8A8_UNORM || format == DXGI_FORMAT_R16G16B16A16_FLOAT;
}

/// Linear light to a byte for the window, when the swap chain holds half floats.
BYTE EncodeByte(float v) {
    // The test for v > 0 also turns NaN into 0. The rest is the sRGB curve, rounded to the nearest
    // step: 0.5 becomes about 0.735, times 255 plus a half is 188.0, so the byte is 188.
    v = v > 0 ? std::min(v, 1.0f) : 0.0f;
    return BYTE((v <= 0.0031308f ? v * 12.92f : 1.055f * std::pow(v, 1 / 2.4f) - 0.055f) * 255 + 0.5f);
}

} // namespace

HRESULT SwapChain::Create(IUnknown* queue, HWND window, const DXGI_SWAP_CHAIN_DESC1* description,
                          IDXGISwapChain1** swapChain) {
    if (!queue || !description || !swapChain) return E_INVALIDARG;
    *swapChain = nullptr;
    ComPtr<ID3D12CommandQueue> own;
    if (FAILED(queue->QueryInterface(ID3D12CommandQueue::kId, reinterpret_cast<void**>(&own))))
        return DXGI_ERROR_INVALID_CALL;
    const bool flips = description->SwapEffect == DXGI_SWAP_EFFECT_FLIP_DISCARD ||
                       description->SwapEffect == DXGI_SWAP_EFFECT_FLIP_SEQUENTIAL;
    // Flip swap chains need two to sixteen buffers and no multisampling. The format is limited to
    // the two that Show can handle.
    if (!flips || description->BufferCount < 2 || description->BufferCount > 16 || description->SampleDesc.Count != 1 ||
        !IsSupported(description->Format))
        return DXGI_ERROR_INVALID_CALL;
    auto* made = new SwapChain(*static_cast<CommandQueue*>(own.Get()), window, *description);
    if (const HRESULT result = made->MakeBuffers(); FAILED(result)) {
        made->Release();
        return result;
    }
    *swapChain = made;
    return S_OK;
}

SwapChain::SwapChain(CommandQueue& queue, HWND window, const DXGI_SWAP_CHAIN_DESC1& description)
    : m_Keep(&queue), m_Queue(queue), m_Window(window), m_Description(description) {
    if (window) {
        // A size of zero takes the window's client area, at least 1 so that a window without area
        // still gives valid textures.
        const Platform::Rect area = window->GetClientArea();
        if (!m_Description.Width) m_Description.Width = UINT(std::max(area.Width(), 1));
        if (!m_Description.Height) m_Description.Height = UINT(std::max(area.Height(), 1));
    }
}

SwapChain::~SwapChain() {
    // Queued jobs hold a plain pointer to this object, so they must all have run before its
    // members go.
    m_Queue.WaitUntilIdle();
}

HRESULT SwapChain::MakeBuffers() {
    // The old buffers go first, so that both sets needn't fit in memory together.
    m_Buffers.clear();
    D3D12_RESOURCE_DESC d;
    d.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D;
    d.Width = m_Description.Width;
    d.Height = m_Description.Height;
    d.DepthOrArraySize = d.MipLevels = 1;
    d.Format = m_Description.Format;
    d.SampleDesc.Count = 1;
    d.Flags = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
    const D3D12_HEAP_PROPERTIES heap = {D3D12_HEAP_TYPE_DEFAULT};
    for (UINT i = 0; i < m_Description.BufferCount; ++i) {
        ComPtr<ID3D12Resource> buffer;
        const HRESULT result = m_Queue.GetOwner().CreateCommittedResource(
            &heap, D3D12_HEAP_FLAG_NONE, &d, D3D12_RESOURCE_STATE_PRESENT, nullptr, IID_PPV_ARGS(&buffer));
        if (FAILED(result)) return result;
        m_Buffers.emplace_back(static_cast<Resource*>(buffer.Get()));
    }
    m_Current = 0;
    return S_OK;
}

HRESULT SwapChain::Present(UINT syncInterval, UINT flags) {
    Device& device = m_Queue.GetOwner();
    if (flags & DXGI_PRESENT_ALLOW_TEARING &&
        (syncInterval || !(m_Description.Flags & DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING)))
        return DXGI_ERROR_INVALID_CALL;
    if (const float delay = GetPresentDelay(); delay > 0)
        std::this_thread::sleep_for(std::chrono::duration<float>(delay));
    {
        std::unique_lock lock(m_Mutex);
        m_Shown.wait(lock, [&] { return m_Waiting < kMostWaiting; });
        ++m_Waiting;
    }
    if (syncInterval) WaitForDisplay();
    // The job holds its own reference to the buffer, so stepping m_Current right after doesn't
    // change what it shows.
    m_Queue.Add([this, buffer = m_Buffers[m_Current]](CommandProcessor&) {
        if (!m_Queue.GetOwner().IsRemoved()) Show(*buffer.Get());
        // The count falls even when a removed device shows nothing; otherwise Present would wait
        // for ever after three such frames.
        std::lock_guard lock(m_Mutex);
        --m_Waiting;
        m_Shown.notify_all();
    });
    m_Current = (m_Current + 1) % m_Description.BufferCount;
    return device.IsRemoved() ? DXGI_ERROR_DEVICE_REMOVED : S_OK;
}

Platform::Monitor SwapChain::GetMonitor() const {
    return m_Window ? Platform::NearestMonitor(m_Window->GetClientArea()) : Platform::ListMonitors().front();
}

/// Lets no more frames through than the display shows.
void SwapChain::WaitForDisplay() {
    const auto now = std::chrono::steady_clock::now();
    // The window may have moved to another monitor, so the rate is asked for again, but at most
    // every two seconds. A rate of at least 1 keeps the division below valid.
    if (now >= m_NextMonitorCheck) {
        m_NextMonitorCheck = now + std::chrono::seconds(2);
        m_RefreshRate = std::max(GetMonitor().RefreshRate, 1);
    }
    const auto period = std::chrono::nanoseconds(1'000'000'000 / m_RefreshRate);
    if (m_NextRefresh > now) std::this_thread::sleep_until(m_NextRefresh);
    // The next slot follows the last one, not the moment of waking, so late wake-ups don't add up.
    // At 60 Hz the period is 16.67 ms: a slot 5 ms ahead makes the following one 21.67 ms ahead.
    // After a long pause the maximum drops the missed slots, which would otherwise let a burst of
    // frames through.
    m_NextRefresh = std::max(m_NextRefresh, now - period) + period;
}

/// Runs on the queue's thread.
void SwapChain::Show(const Resource& buffer) {
    const TextureLevel& level = buffer.GetLevels()[0];
    Picture picture = {level.Width, level.Height, m_Description.Format, level.RowPitch,
                       reinterpret_cast<const BYTE*>(level.Data)};
    // A hook gets the buffer as it is, half floats included, before any conversion.
    if (GetSettings().OnPresent) GetSettings().OnPresent(picture);

    if (picture.Format == DXGI_FORMAT_R16G16B16A16_FLOAT) {
        m_Converted.resize(SIZE_T(level.Width) * level.Height * 4);
        for (UINT y = 0; y < level.Height; ++y)
            for (UINT x = 0; x < level.Width; ++x) {
                const __m128 c = _mm_cvtph_ps(
                    _mm_loadl_epi64(reinterpret_cast<const __m128i*>(level.Data + SIZE_T(y) * level.RowPitch + x * 8)));
                BYTE* to = m_Converted.data() + (SIZE_T(y) * level.Width + x) * 4;
                for (int i = 0; i < 3; ++i) to[i] = EncodeByte(c[i]);
                to[3] = 255;
            }
        picture.Format = DXGI_FORMAT_R8G8B8A8_UNORM;
        picture.RowPitch = level.Width * 4;
        picture.Pixels = m_Converted.data();
    }
    if (m_Window && !GetSettings().OnPresent)
        m_Window->PresentPixels(picture.Pixels, int(picture.Width), int(picture.Height), picture.RowPitch,
                                [this](int rows, const std::function<void(int)>& work) {
                                    // Each row from the core that drew it.
                                    m_Queue.GetOwner().GetWorkers().Run(UINT(rows), 4,
                                                                        [&](UINT row, unsigned) { work(int(row)); });
                                });
    if (!m_Window || GetSettings().OnPresent) KeepPicture(picture);
}

HRESULT SwapChain::GetBuffer(UINT index, REFIID id, void** buffer) {
    return index < m_Buffers.size() ? m_Buffers[index]->QueryInterface(id, buffer) : DXGI_ERROR_INVALID_CALL;
}

HRESULT SwapChain::ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format, UINT flags) {
    if (m_Queue.GetOwner().IsRemoved()) return DXGI_ERROR_DEVICE_REMOVED;
    m_Queue.WaitUntilIdle();
    // Queued presents hold references too, which is why the queue is drained before counting. More
    // than our one means that a buffer is still in use elsewhere.
    for (const auto& buffer : m_Buffers)
        if (buffer->GetReferences() != 1) return DXGI_ERROR_INVALID_CALL;
    if (format != DXGI_FORMAT_UNKNOWN && !IsSupported(format)) return DXGI_ERROR_INVALID_CALL;
    // Zero keeps the buffer count, an unknown format keeps the format, and a zero size takes the
    // client area, or 1 x 1 without a window. The checks above come first so that a refusal
    // changes nothing.
    if (count) m_Description.BufferCount = count;
    const Platform::Rect area = m_Window ? m_Window->GetClientArea() : Platform::Rect{0, 0, 1, 1};
    m_Description.Width = width ? width : UINT(std::max(area.Width(), 1));
    m_Description.Height = height ? height : UINT(std::max(area.Height(), 1));
    if (format != DXGI_FORMAT_UNKNOWN) m_Description.Format = format;
    m_Description.Flags = flags;
    return MakeBuffers();
}

HRESULT SwapChain::GetContainingOutput(IDXGIOutput** output) {
    return output ? MakeOutput(GetMonitor(), output) : E_INVALIDARG;
}

HRESULT SwapChain::GetDesc1(DXGI_SWAP_CHAIN_DESC1* description) {
    if (!description) return E_INVALIDARG;
    *description = m_Description;
    return S_OK;
}

HRESULT SwapChain::GetHwnd(HWND* window) {
    if (!window) return E_INVALIDARG;
    *window = m_Window;
    return S_OK;
}

HRESULT SwapChain::CheckColorSpaceSupport(DXGI_COLOR_SPACE_TYPE space, UINT* support) {
    if (!support) return E_INVALIDARG;
    // sRGB always fits; linear scRGB needs both an HDR output and half-float buffers.
    const bool fits = space == DXGI_COLOR_SPACE_RGB_FULL_G22_NONE_P709 ||
                      (space == DXGI_COLOR_SPACE_RGB_FULL_G10_NONE_P709 && GetSettings().HdrSupported &&
                       m_Description.Format == DXGI_FORMAT_R16G16B16A16_FLOAT);
    *support = fits ? DXGI_SWAP_CHAIN_COLOR_SPACE_SUPPORT_FLAG_PRESENT : 0;
    return S_OK;
}

HRESULT SwapChain::SetColorSpace1(DXGI_COLOR_SPACE_TYPE space) {
    UINT support = 0;
    // Nothing is stored: the buffer format alone decides how Show encodes.
    CheckColorSpaceSupport(space, &support);
    return support ? S_OK : E_INVALIDARG;
}

} // namespace SoftwareDevice
