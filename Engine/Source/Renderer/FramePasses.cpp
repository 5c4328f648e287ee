/*
 * Declares the frame's passes to the render graph, from skinning to the user interface.
 * DeclarePasses runs the processor's share at once, such as culling and texture streaming, while
 * the lambdas given to AddPass record their commands later, when the graph is executed. The view
 * and frame they refer to must therefore live until then. The lighting results travel as Target
 * names, which later stages may replace, into the composite and on to AddFinalPasses, which orders
 * the picture, captures and UI by output format.
 */
#include "Core/Profile.h"
#include "Renderer/RendererImpl.h"

namespace Engine {

namespace {

using Graph = RenderGraph;

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kRenderTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr D3D12_RESOURCE_STATES kRayScene = D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE;

} // namespace

/// The whole frame in order. A pass that isn't in the list joins it at its place:
///
///   skinning, culling, texture streaming, ray-traced scene
///   sun shadow maps, local shadows, irradiance probes, reflection probes, camera feeds
///   occlusion culling, G-BUFFER, ambient occlusion, particles, screen-space reflections, caustics, denoising
///   COMPOSITE, colour for the next frame's reflections, post-processing, final picture, captures, UI
void Renderer::Impl::DeclarePasses(const SceneView& view, FrameContext& frame) {
    // Uploads are recorded ahead of skinning in the same pass, so new meshes are on the GPU before
    // they are skinned. The queues are read when the pass runs, not when it is declared.
    m_Context.Graph.AddPass(
        "Skinning",
        [&](ID3D12GraphicsCommandList4*) {
            m_MeshStore.UploadQueued(frame);
            m_TextureStore.UploadQueued(frame);
            m_MeshStore.RecordSkinning(frame);
        },
        Graph::Timed);
    m_Culling.Cull(view);
    m_TextureStore.Stream(view, frame);
    // Tested after Stream, since SetUpView looked at the queue before this frame's streaming. The
    // flag marks the slot of a frame whose GPU time includes copying.
    if (!m_Context.Textures.Uploads.empty()) m_DynamicResolution.Slots[frame.Index].Skip = true;
    m_Instances.Build(view, frame);
    // Declared as a write, so that passes which use the scene after it are ordered and
    // synchronised behind the build. Without ray tracing the handle is kNone.
    m_Context.Graph
        .AddPass(
            "TLAS build",
            [&](ID3D12GraphicsCommandList4* list) { m_Instances.BuildRayTracingScene(view, frame, list); },
            Graph::Timed)
        .Use(m_Context.Shared.Tlas, kRayScene, Graph::Write);
    m_SunShadows.AddPasses(frame, view);
    m_LocalShadows.AddPass(frame, view);
    m_IrradianceProbes.AddPasses(frame, view);
    m_ReflectionProbes.AddPasses(frame, view);
    m_CameraFeeds.AddPasses(frame, view);

    // Prepare is called just when the setting is on, and may still decline. The one result steers
    // the culling passes, the G-buffer and the readback, which have to agree on how the frame is
    // drawn.
    const bool gpuDriven = m_Context.Settings.GpuDrivenDrawing && m_OcclusionCulling.Prepare(view, frame);
    if (gpuDriven) m_OcclusionCulling.AddPasses(frame, view);
    m_GBuffer.AddPass(view, frame, gpuDriven);
    if (gpuDriven) m_OcclusionCulling.AddReadbackPass(frame);
    if (m_AmbientOcclusion.IsActive()) m_AmbientOcclusion.AddPasses(frame, m_Context.Shared.Depth);
    m_Particles.AddPass(view, frame);
    if (m_ScreenReflections.IsActive()) m_ScreenReflections.AddPasses(frame);

    // The same three conditions set kRayCaustics in FillFrameConstants, so a change here belongs
    // there too.
    if (m_Context.RayTracing && m_Context.Settings.RayTracing.Caustics && m_Context.Settings.RayTracing.Refraction)
        m_Caustics.AddPasses(view, frame);
    Target irradiance = Target::Irradiance, reflection = Target::Reflection;
    // The denoiser returns the targets that hold its results, and the composite then reads those
    // instead of the raw ones. Its history is discarded after a camera jump or when no denoised
    // frame exists yet.
    if (m_Denoiser.IsNeeded())
        std::tie(irradiance, reflection) =
            m_Denoiser.AddPasses(frame, m_Context.View.HistoryReset || !m_Context.History.HasDenoise);
    const Target occlusion = m_AmbientOcclusion.IsActive() ? Target::Ssao : Target::None;
    const std::uint32_t debugView = m_Context.Settings.DebugView;
    if (m_ScreenReflections.IsActive()) {
        // The next frame mirrors the lit scene, whichever part of it this one shows.
        reflection = Target::SsrResult;
        // Drawn with debug view 0 so that the colour pass below stores the normally lit scene.
        // With a debug view on, this picture leaves out reflections and is composited again
        // further down.
        m_Composite.AddPass(frame, 0, irradiance, debugView ? Target::None : reflection, occlusion);
        m_ScreenReflections.AddColorPass(frame);
    }
    // Without screen reflections this is the one composite. With them it runs just for a debug
    // view, after the lit scene has been stored.
    if (debugView || !m_ScreenReflections.IsActive())
        m_Composite.AddPass(frame, debugView, irradiance, reflection, occlusion);
    AddFinalPasses(frame);
}

// In HDR the UI is drawn first into its own overlay, which the final pass reads as an input.
// Otherwise the final pass writes the back buffer and the UI goes on top of it.
void Renderer::Impl::AddFinalPasses(FrameContext& frame) {
    const PostResult post = m_PostProcess.AddPasses(frame);
    const bool hdr = m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    const Target ui = hdr ? Target::UiOverlay : Target::None;

    if (hdr) {
        // The capture passes before and after the UI are added in the other format alone, so this
        // branch calls Drop instead.
        m_Capture.Drop();
        AddUiPasses(frame, Target::UiOverlay);
    }
    Graph::PassHandle pass = m_Context.Graph.AddPass(
        hdr ? "Final + HDR" : "Tonemap + final",
        [=, this, &frame](ID3D12GraphicsCommandList4* list) {
            SetViewport(list, 0, 0, m_Context.Targets.Output.Width, m_Context.Targets.Output.Height);
            const D3D12_CPU_DESCRIPTOR_HANDLE backBuffer =
                m_Context.SwapChain->GetView(m_Context.SwapChain->GetCurrentIndex());
            list->OMSetRenderTargets(1, &backBuffer, FALSE, nullptr);
            m_PostProcess.RecordFinal(frame, post, ui);
        },
        Graph::Timed);
    // These uses mirror what RecordFinal is given, and the graph derives its barriers and order
    // from them. In SDR the last entry is Target::None.
    for (const Target target : {post.Picture, post.Bloom, Target::Exposure, post.Grading, ui})
        pass.Use(m_Context.GraphOf(target), kShaderRead, Graph::Read);
    pass.Use(m_Context.Shared.BackBuffer, kRenderTarget, Graph::Write);

    if (!hdr) {
        // The first call sits before the UI and the second after it, so captures can be taken
        // without or with it.
        m_Capture.AddPasses(false);
        AddUiPasses(frame, Target::None);
        m_Capture.AddPasses(true);
    }
    m_Capture.AddExposureReadback(frame);
}

} // namespace Engine
