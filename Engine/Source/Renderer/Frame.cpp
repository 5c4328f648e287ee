/*
 * Runs one frame from the wait for its memory to the history that the next one reads. Render takes
 * the frame context of the current back buffer, fills the constants, records the passes through
 * the graph, submits, presents and signals a fence. That fence value stays in the context, and
 * BeginFrame waits for it when the same context comes round again. Results of the GPU, such as
 * timings and exposure, are therefore read from the frame that last used the context.
 */
#include "Core/Log.h"
#include "Core/Profile.h"
#include "RHI/Events.h"
#include "Renderer/RendererImpl.h"

#include <cstring>

namespace Engine {

using namespace RendererDetail;

void Renderer::Impl::Render(const SceneView& view) {
    m_Context.Gpu->PollDebugMessages();
    FrameContext& frame = BeginFrame();
    UpdateRenderSize();
    SetUpView(view);

    FrameConstants constants{};
    FillFrameConstants(view, frame, constants);
    PreparePasses(view, frame, constants);

    // Copies the constants to the GPU's memory, so changes made to them after this call don't
    // reach the shaders. PreparePasses has to run before it.
    BeginRecording(frame, constants);
    m_Graph.DeclareTargets();
    DeclarePasses(view, frame);
    m_Graph.Execute(frame);
    Submit(frame);
    Present();
    // Signalled after the submission and Present, so reaching this value means that the GPU is
    // done with the frame's command lists.
    frame.FenceValue = m_Context.Queue->Signal();

    KeepHistory(view, constants);
    // A capture stalls the CPU until this very frame is finished, because Deliver maps the buffers
    // that it copied into.
    if (m_Capture.IsPending()) {
        m_Context.Queue->WaitForFence(frame.FenceValue);
        m_Capture.Deliver();
    }
}

/// Waits for the GPU to finish the frame whose memory this one takes over.
FrameContext& Renderer::Impl::BeginFrame() {
    FrameContext& frame = m_Context.Commands.Frames[m_Context.SwapChain->GetCurrentIndex()];
    m_Context.Commands.Current = &frame;
    {
        ProfileScope scope("GPU wait");
        m_Context.Queue->WaitForFence(frame.FenceValue);
    }
    // Everything from here on relies on the wait above: until then the GPU could still use the
    // retired resources and descriptor slots.
    frame.Retire.clear();
    frame.LensUsed = frame.LensUploads = 0;
    for (const std::uint32_t slot : frame.RetiredSlots) m_Context.Bindless.Free(slot);
    frame.RetiredSlots.clear();
    m_MeshStore.CollectRetired();

    m_Context.Statistics.GpuMilliseconds = m_Context.Timer.Read(frame);
    m_IrradianceProbes.ReportCaptures(frame.Index);
    m_ReflectionProbes.ReportCaptures(frame.Index);
    m_OcclusionCulling.ReadResults(frame.Index);
    m_Capture.ReadExposure(frame);
    m_Caustics.ReadHits(frame);
    return frame;
}

void Renderer::Impl::BeginRecording(FrameContext& frame, const FrameConstants& constants) {
    std::memcpy(frame.ConstantBufferMapped, &constants, sizeof constants);
    // An allocator may be reset only once the GPU has finished the lists recorded from it, which
    // BeginFrame's wait ensures.
    D3D_CHECK(frame.CommandAllocator->Reset());
    D3D_CHECK(m_Context.Commands.List->Reset(frame.CommandAllocator.Get(), nullptr));
    RHI::ResetEventNames(m_Context.Commands.List.Get());
    m_Context.Commands.Submits.clear();
    // A reset list has no descriptor heap set, so the note of the bound one is dropped before
    // binding.
    m_Context.Heaps.Bound = nullptr;
    m_Context.BindHeap(m_Context.Bindless.GetHeap());
    // Each frame index has its own stretch of kRingDescriptors in the ring. Index 2 starts at 2 *
    // kRingDescriptors, clear of what the frames before it may still be reading.
    m_Context.Heaps.RingStart = m_Context.Heaps.RingCursor = frame.Index * FrameHeaps::kRingDescriptors;
    m_Context.WriteTimestamp("");
}

void Renderer::Impl::Submit(FrameContext& frame) {
    // Must be recorded before Close. The results go to this frame's own part of the readback
    // buffer, at eight bytes a timestamp, so they don't overwrite those of other frames in flight.
    m_Context.Commands.List->ResolveQueryData(
        m_Context.Timer.Queries.Get(), D3D12_QUERY_TYPE_TIMESTAMP, frame.Index * FrameContext::kMaxTimestamps,
        FrameContext::kMaxTimestamps, m_Context.Timer.Readback.Get(),
        std::uint64_t{frame.Index} * FrameContext::kMaxTimestamps * sizeof(std::uint64_t));
    TraceScope scope("Close + execute");
    D3D_CHECK(m_Context.Commands.List->Close());
    // The main list goes in last, so lists added since BeginRecording execute before it.
    m_Context.Commands.Submits.push_back(m_Context.Commands.List.Get());
    m_Context.Queue->Get()->ExecuteCommandLists(static_cast<UINT>(m_Context.Commands.Submits.size()),
                                                m_Context.Commands.Submits.data());
}

void Renderer::Impl::Present() {
    ProfileScope scope("Present");
    const double now = SecondsSinceStart();
    const float cap = m_BenchmarkCap.value_or(m_Context.Settings.FrameRateCap);
    // A frame rate cap above 0 rules out vsync. The benchmark's cap replaces the setting even when
    // it is 0, which lets vsync apply again.
    const bool sync = m_PresentWatch.ShouldSync(m_Context.Settings.VSync && cap <= 0, now);
    const UINT syncInterval = sync ? 1 : 0;
    // DXGI accepts the tearing flag only with a sync interval of 0.
    const UINT presentFlags = !sync && m_Context.SwapChain->AllowsTearing() ? DXGI_PRESENT_ALLOW_TEARING : 0;
    const auto start = std::chrono::steady_clock::now();
    IDXGISwapChain4* const swapChain = m_Context.SwapChain->Get();
    D3D_CHECK(swapChain->Present(syncInterval, presentFlags));
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    m_PresentWatch.Record(time.count(), sync, now);
}

bool Renderer::Impl::IsVsyncPaced() const {
    return m_Context.Settings.VSync && m_BenchmarkCap.value_or(m_Context.Settings.FrameRateCap) <= 0 && !m_Unattended &&
           !m_PresentWatch.IsSuspended();
}

/// What the next frame compares itself with.
void Renderer::Impl::KeepHistory(const SceneView& view, const FrameConstants& constants) {
    m_Context.History.ViewProjection = constants.ViewProjection;
    m_Context.History.Unjittered = constants.UnjitteredViewProjection;
    m_Context.History.Jitter = constants.Jitter;
    m_Context.History.BackdropLight = constants.BackdropLight;
    // The render size can differ from frame to frame, so the next frame needs the size that this
    // history was drawn at.
    m_Context.Targets.PreviousRender = m_Context.Targets.Render;
    m_Context.History.Camera = view.CameraPosition;
    m_Context.History.Valid = m_Context.History.HasDepth = true;
    m_Context.History.HasDenoise = m_Denoiser.IsNeeded();
    m_Context.History.HasSsr = constants.SsrMode != 0;

    m_Context.History.Items.Keep(view.Items, m_Context.Meshes,
                                 [this](const GreyboxPart& item) { return m_Context.CastsIntoMaps(item); });
    m_Context.History.Lights = view.Lights;
    ++m_Context.FrameNumber;
}

} // namespace Engine
