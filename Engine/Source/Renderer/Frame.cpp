#include "Core/Log.h"
#include "Core/Profile.h"
#include "RHI/Events.h"
#include "Renderer/RendererImpl.h"

#include <cstring>

namespace Engine {

using namespace RendererDetail;

void Renderer::Impl::Render(const SceneView& view) {
    m_UiContext = view.UiContext;
    m_Device->PollDebugMessages();
    FrameContext& frame = BeginFrame();
    UpdateRenderSize();
    SetUpView(view);

    FrameConstants constants{};
    FillFrameConstants(view, frame, constants);
    PreparePasses(view, frame, constants);

    BeginRecording(frame, constants);
    DeclareResources();
    DeclarePasses(view, frame);
    ExecuteGraph(frame);
    Submit(frame);
    Present();
    frame.FenceValue = m_Queue->Signal();

    KeepHistory(view, constants);
    if (m_Screenshot.Pending || m_VideoFrame.Pending) {
        m_Queue->WaitForFence(frame.FenceValue);
        if (m_Screenshot.Pending) DeliverScreenshot();
        if (m_VideoFrame.Pending) DeliverVideoFrame();
    }
}

/// Waits for the GPU to finish the frame whose memory this one takes over.
Renderer::Impl::FrameContext& Renderer::Impl::BeginFrame() {
    FrameContext& frame = m_Frames[m_SwapChain->GetCurrentIndex()];
    m_CurrentFrame = &frame;
    {
        ProfileScope scope("GPU wait");
        m_Queue->WaitForFence(frame.FenceValue);
    }
    frame.Retire.clear();
    frame.LensUsed = frame.LensUploads = 0;
    for (const std::uint32_t slot : frame.RetiredSlots) m_Bindless.Free(slot);
    frame.RetiredSlots.clear();
    CollectRetiredMeshes();

    ReadTimings(frame);
    ReportIrradianceProbeCaptures(frame.Index);
    ReportReflectionProbeCaptures(frame.Index);
    ReadOcclusionResults(frame.Index);
    ReadExposure(frame);
    ReadCaustics(frame);
    return frame;
}

void Renderer::Impl::ReadTimings(FrameContext& frame) {
    m_Statistics.GpuMilliseconds = 0;
    if (frame.TimestampCount >= 2) {
        const std::uint64_t* stamps = m_Timestamps + std::size_t{frame.Index} * kMaxTimestamps;
        const auto milliseconds = [&](std::uint32_t from, std::uint32_t to) {
            return static_cast<float>(static_cast<double>(stamps[to] - stamps[from]) * 1000 / m_TimestampFrequency);
        };
        m_PassTimings.clear();
        for (std::uint32_t i = 1; i < frame.TimestampCount; ++i)
            m_PassTimings.push_back({frame.TimestampNames[i], milliseconds(i - 1, i)});
        m_Statistics.GpuMilliseconds = milliseconds(0, frame.TimestampCount - 1);
    }
    frame.TimestampCount = 0;
}

float Renderer::Impl::TimeOfPass(std::string_view name) const {
    for (const PassTiming& timing : m_PassTimings)
        if (timing.Name == name) return timing.Milliseconds;
    return -1;
}

void Renderer::Impl::BeginRecording(FrameContext& frame, const FrameConstants& constants) {
    std::memcpy(frame.ConstantBufferMapped, &constants, sizeof constants);
    D3D_CHECK(frame.CommandAllocator->Reset());
    D3D_CHECK(m_CommandList->Reset(frame.CommandAllocator.Get(), nullptr));
    RHI::ResetEventNames(m_CommandList.Get());
    m_SubmitLists.clear();
    m_BoundHeap = nullptr;
    BindHeap(m_Bindless.GetHeap());
    m_RingStart = m_RingCursor = frame.Index * kRingDescriptors;
    WriteTimestamp("");
}

void Renderer::Impl::Submit(FrameContext& frame) {
    m_CommandList->ResolveQueryData(m_TimestampHeap.Get(), D3D12_QUERY_TYPE_TIMESTAMP, frame.Index * kMaxTimestamps,
                                    kMaxTimestamps, m_TimestampReadback.Get(),
                                    std::uint64_t{frame.Index} * kMaxTimestamps * sizeof(std::uint64_t));
    ProfileScope scope("Close + execute");
    D3D_CHECK(m_CommandList->Close());
    m_SubmitLists.push_back(m_CommandList.Get());
    m_Queue->Get()->ExecuteCommandLists(static_cast<UINT>(m_SubmitLists.size()), m_SubmitLists.data());
}

void Renderer::Impl::Present() {
    TraceScope scope("Present");
    const double now = SecondsSinceStart();
    const float cap = m_BenchmarkCap.value_or(m_Settings.FrameRateCap);
    const bool sync = m_PresentWatch.ShouldSync(m_Settings.VSync && cap <= 0, now);
    const UINT syncInterval = sync ? 1 : 0;
    const UINT presentFlags = !sync && m_SwapChain->AllowsTearing() ? DXGI_PRESENT_ALLOW_TEARING : 0;
    const auto start = std::chrono::steady_clock::now();
    IDXGISwapChain4* const swapChain = m_SwapChain->Get();
    D3D_CHECK(swapChain->Present(syncInterval, presentFlags));
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    m_PresentWatch.Record(time.count(), sync, now);
}

bool Renderer::Impl::IsVsyncPaced() const {
    return m_Settings.VSync && m_BenchmarkCap.value_or(m_Settings.FrameRateCap) <= 0 && !m_Desc.Unattended &&
           !m_PresentWatch.IsSuspended();
}

/// What the next frame compares itself with.
void Renderer::Impl::KeepHistory(const SceneView& view, const FrameConstants& constants) {
    m_PreviousViewProjection = constants.ViewProjection;
    m_PreviousUnjittered = constants.UnjitteredViewProjection;
    m_PreviousJitter = constants.Jitter;
    m_PreviousRenderSize = m_RenderSize;
    m_PreviousCamera = view.CameraPosition;
    m_HasHistory = m_PreviousDepthValid = true;
    m_HasDenoiseHistory = NeedsDenoising();
    m_HasSsrHistory = constants.SsrMode != 0;

    m_PreviousItems.resize(view.Items.size());
    for (std::size_t i = 0; i < view.Items.size(); ++i)
        m_PreviousItems[i] = {static_cast<std::uint32_t>(view.Items[i].Mesh), view.Items[i].World};
    m_PreviousLights = view.Lights;
    ++m_FrameNumber;
}

} // namespace Engine
