#include "Core/Profile.h"
#include "Renderer/RendererImpl.h"

namespace Engine {

namespace {

using Graph = RenderGraph;

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kRenderTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr D3D12_RESOURCE_STATES kRayScene = D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE;

} // namespace

void Renderer::Impl::DeclareResources() {
    m_Graph.Reset();
    for (std::uint32_t i = 0; i < kTargetCount; ++i) {
        const TargetInfo& info = GetTargetInfo(static_cast<Target>(i));
        TargetRecord& target = m_Targets[i];
        target.Graph =
            info.Persistent
                ? m_Graph.ImportResource(info.Name, target.Resource, &target.State, target.Size)
                : m_Graph.CreateTransientTexture(info.Name, {target.Width, target.Height, info.Format, info.Flags()});
    }
    m_GraphBackBuffer =
        m_Graph.ImportWithStates("Back buffer", m_SwapChain->GetBackBuffer(m_SwapChain->GetCurrentIndex()),
                                 D3D12_RESOURCE_STATE_PRESENT, D3D12_RESOURCE_STATE_PRESENT);
    m_GraphDepth = m_Graph.ImportResource("Depth", m_Depth.Texture.Get(), &m_Depth.State, m_Depth.Size);
    m_GraphTlas = m_RayTracing ? m_Graph.ImportWithStates("TLAS", nullptr, kRayScene, kRayScene) : Graph::kNone;
}

/// The whole frame in order. A pass that isn't in the list joins it at its place:
///
///   skinning, culling, texture streaming, ray-traced scene
///   sun shadow maps, local shadows, irradiance probes, reflection probes, camera feeds
///   occlusion culling, ambient occlusion, G-BUFFER, particles, screen-space reflections, caustics, denoising
///   COMPOSITE, colour for the next frame's reflections, post-processing, final picture, captures, UI
void Renderer::Impl::DeclarePasses(const SceneView& view, FrameContext& frame) {
    m_Graph.AddPass(
        "Skinning",
        [&](ID3D12GraphicsCommandList4*) {
            UploadQueuedMeshes(frame);
            UploadQueuedTextures(frame);
            RecordSkinning(frame);
        },
        Graph::Timed);
    CullScene(view);
    StreamTextures(view, frame);
    BuildInstances(view, frame);
    m_Graph
        .AddPass(
            "TLAS build", [&](ID3D12GraphicsCommandList4* list) { BuildRayTracingScene(view, frame, list); },
            Graph::Timed)
        .Use(m_GraphTlas, kRayScene, Graph::Write);
    AddShadowPasses(frame, view);
    AddLocalShadowPass(frame, view);
    AddIrradianceProbePasses(frame, view);
    AddReflectionProbePasses(frame, view);
    AddCameraFeedPasses(frame, view);

    m_GpuDriven = m_Settings.GpuDrivenDrawing && IsOcclusionWorthwhile() && PrepareOcclusion(view, frame);
    if (m_GpuDriven) AddOcclusionPasses(frame, view);
    AddGBufferPass(view, frame);
    if (m_GpuDriven) AddOcclusionReadbackPass(frame);
    if (m_SsaoActive) AddSsaoPasses(frame, m_GraphDepth);
    AddParticlePass(view, frame);
    if (m_Ssr.Active) AddSsrPasses(frame);

    if (m_RayTracing && m_Settings.RayTracing.Caustics && m_Settings.RayTracing.Refraction)
        AddCausticPasses(view, frame);
    Target irradiance = Target::Irradiance, reflection = Target::Reflection;
    if (NeedsDenoising())
        std::tie(irradiance, reflection) = AddDenoisePasses(frame, m_View.HistoryReset || !m_HasDenoiseHistory);
    AddCompositePass(frame, irradiance, m_Ssr.Active ? Target::SsrResult : reflection);
    if (m_Ssr.Active) AddSsrColorPass(frame);
    AddFinalPasses(frame);
}

void Renderer::Impl::AddGBufferPass(const SceneView& view, FrameContext& frame) {
    const bool parallel = !m_GpuDriven && DrawJobCount() > 1;
    Graph::PassHandle pass = m_Graph.AddPass(
        "G-buffer + ray tracing", [&](ID3D12GraphicsCommandList4*) { RecordGBuffer(view, frame); },
        Graph::Timed | RendererDetail::FlagIf(parallel, Graph::ParallelCommandLists));
    for (const Target target : {Target::Albedo, CurrentNormalDepth(), Target::Irradiance, Target::Specular,
                                Target::Reflection, Target::Motion})
        pass.Use(GraphOf(target), kRenderTarget, Graph::Clear);
    pass.Use(m_GraphDepth, D3D12_RESOURCE_STATE_DEPTH_WRITE, m_GpuDriven ? Graph::ReadWrite : Graph::Clear);
    if (m_GpuDriven) {
        pass.Use(m_Occlusion.GraphLists, D3D12_RESOURCE_STATE_INDIRECT_ARGUMENT, Graph::Read);
        pass.Use(m_Occlusion.GraphCounts, D3D12_RESOURCE_STATE_INDIRECT_ARGUMENT, Graph::Read);
    }
    pass.Use(m_GraphTlas, kRayScene, Graph::Read);
    pass.Use(m_Shadow.Graph, kShaderRead, Graph::Read);
    pass.Use(m_LocalShadow.Graph, kShaderRead, Graph::Read);
    pass.Use(m_Reflections.Graph, kShaderRead, Graph::Read);
}

void Renderer::Impl::AddParticlePass(const SceneView& view, FrameContext& frame) {
    {
        TraceScope scope("Particles sort + upload");
        m_Statistics.ParticlesDrawn = UploadParticles(view, frame);
    }
    if (m_Statistics.ParticlesDrawn == 0) return;
    m_Graph
        .AddPass(
            "Particles", [&](ID3D12GraphicsCommandList4* list) { DrawParticles(list, frame); }, Graph::Timed)
        .Use(GraphOf(Target::Particles), kRenderTarget, Graph::Clear)
        .Use(m_GraphDepth, D3D12_RESOURCE_STATE_DEPTH_READ, Graph::Read)
        .Use(GraphOf(CurrentNormalDepth()), kShaderRead, Graph::Read)
        .Use(m_Shadow.Graph, kShaderRead, Graph::Read)
        .Use(m_GraphTlas, kRayScene, Graph::Read);
}

void Renderer::Impl::AddCompositePass(FrameContext& frame, Target irradiance, Target reflection) {
    const bool particles = m_Statistics.ParticlesDrawn > 0;
    const std::array<Target, 7> reads{Target::Albedo,
                                      irradiance,
                                      Target::Specular,
                                      CurrentNormalDepth(),
                                      reflection,
                                      particles ? Target::Particles : Target::None,
                                      m_SsaoActive ? Target::Ssao : Target::None};
    Graph::PassHandle pass = m_Graph.AddPass(
        "Composite",
        [this, &frame, reads, particles](ID3D12GraphicsCommandList4* list) {
            SetViewport(list, 0, 0, m_RenderSize.Width, m_RenderSize.Height);
            list->OMSetRenderTargets(1, &GetTarget(Target::SceneColor).Rtv, FALSE, nullptr);
            BindPassRootSignature(false, frame);
            list->SetPipelineState(m_CompositePipeline.Get());
            const std::uint32_t constants[] = {m_Settings.DebugView, 0, 0, particles};
            list->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 0);
            BindTargets(false, reads, {});
            list->DrawInstanced(3, 1, 0, 0);
        },
        Graph::Timed);
    for (const Target target : reads) pass.Use(GraphOf(target), kShaderRead, Graph::Read);
    pass.Use(GraphOf(Target::SceneColor), kRenderTarget, Graph::Write);
}

void Renderer::Impl::AddFinalPasses(FrameContext& frame) {
    const PostResult post = AddPostPasses(frame);
    const bool hdr = m_SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    const Target ui = hdr ? Target::UiOverlay : Target::None;

    if (hdr) {
        DropCaptures();
        AddUiPasses(frame, Target::UiOverlay);
    }
    Graph::PassHandle pass = m_Graph.AddPass(
        hdr ? "Final + HDR" : "Tonemap + final",
        [=, this, &frame](ID3D12GraphicsCommandList4* list) {
            SetViewport(list, 0, 0, m_OutputSize.Width, m_OutputSize.Height);
            const D3D12_CPU_DESCRIPTOR_HANDLE backBuffer = m_SwapChain->GetView(m_SwapChain->GetCurrentIndex());
            list->OMSetRenderTargets(1, &backBuffer, FALSE, nullptr);
            RecordFinalPass(frame, post, ui);
        },
        Graph::Timed);
    for (const Target target : {post.Picture, post.Bloom, Target::Exposure, post.Grading, ui})
        pass.Use(GraphOf(target), kShaderRead, Graph::Read);
    pass.Use(m_GraphBackBuffer, kRenderTarget, Graph::Write);

    if (!hdr) {
        AddCapturePasses(false);
        AddUiPasses(frame, Target::None);
        AddCapturePasses(true);
    }
    AddExposureReadback(frame);
}

} // namespace Engine
