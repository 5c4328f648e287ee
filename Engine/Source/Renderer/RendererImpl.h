/*
 * Holds the renderer's context, frame graph, stores and passes in one object, wired together
 * through their initialisers. Members are built in the order declared and destroyed in reverse, so
 * each stands below those its initialiser names; moving one above them would use an object that
 * isn't built yet. The private methods are the steps of a frame, from setting up the view and
 * constants through declaring the passes to submitting and presenting. Targets and pipelines have
 * creation methods of their own.
 */
#pragma once

#include "Renderer/AmbientOcclusion.h"
#include "Renderer/CameraFeedPass.h"
#include "Renderer/CausticPass.h"
#include "Renderer/CompositePass.h"
#include "Renderer/DecalBuffers.h"
#include "Renderer/Denoiser.h"
#include "Renderer/DynamicResolution.h"
#include "Renderer/FrameCapture.h"
#include "Renderer/FrameGraph.h"
#include "Renderer/GBufferPass.h"
#include "Renderer/IrradianceProbes.h"
#include "Renderer/LensPass.h"
#include "Renderer/LocalShadows.h"
#include "Renderer/MemoryBudget.h"
#include "Renderer/MeshStore.h"
#include "Renderer/Occlusion.h"
#include "Renderer/ParticlePass.h"
#include "Renderer/PostProcess.h"
#include "Renderer/PresentWatch.h"
#include "Renderer/ProbeCaptures.h"
#include "Renderer/ReflectionProbes.h"
#include "Renderer/RenderContext.h"
#include "Renderer/SceneCulling.h"
#include "Renderer/SceneInstances.h"
#include "Renderer/Ssr.h"
#include "Renderer/SunShadows.h"
#include "Renderer/TextureStore.h"
#include "Renderer/UpscalePasses.h"

#include <chrono>
#include <memory>

namespace Engine {

// A declaration is enough for the unique_ptr member, as long as Impl's destructor is defined where
// UIRenderer is complete.
class UIRenderer;

/// Conducts the frame: sets it up, has each pass declare itself in order, and runs the graph. What a pass keeps and
/// knows is its own; what they share is the context. A pass has up to three steps here:
///
///     CreatePipelines (Pipelines.cpp)   Prepare (FrameSetup.cpp)   AddPasses (FramePasses.cpp)
class Renderer::Impl {
public:
    // The default for start is evaluated at the call, before the members are built, so time
    // measured from it includes building them.
    explicit Impl(const RendererDesc& desc,
                  std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now());
    ~Impl();

    void Render(const SceneView& view);
    void Resize(std::uint32_t width, std::uint32_t height);
    bool ReloadShaders();
    void ApplySettings(const RendererSettings& settings);
    bool IsVsyncPaced() const;

private:
    friend class Renderer;

    // RenderTargets.cpp, Pipelines.cpp
    void CreateRenderTargets();
    // Can wait for the GPU and replace the targets, so no commands recorded against the old ones
    // may still await submission.
    void UpdateRenderSize();
    void CreatePipelines(PipelineQueue& queue, bool reloading);

    // Frame.cpp
    FrameContext& BeginFrame();
    void BeginRecording(FrameContext& frame, const RendererDetail::FrameConstants& constants);
    void Submit(FrameContext& frame);
    void KeepHistory(const SceneView& view, const RendererDetail::FrameConstants& constants);
    void Present();

    // FrameSetup.cpp, DynamicResolution.cpp
    void SetUpView(const SceneView& view);
    // This method, FillPostConstants and PreparePasses can write into the caller's constants;
    // BeginRecording and KeepHistory take them as const.
    void FillFrameConstants(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void FillPostConstants(RendererDetail::FrameConstants& constants) const;
    void PreparePasses(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void UpdateDynamicResolution(std::uint32_t frameSlot, float gpuMilliseconds, bool cameraCut, bool uploads);
    void ApplyOutputMode();

    // FramePasses.cpp, UiPasses.cpp
    void DeclarePasses(const SceneView& view, FrameContext& frame);
    void AddFinalPasses(FrameContext& frame);
    void AddUiPasses(FrameContext& frame, Target target);

    // Stands first because the graph, stores and passes below are constructed with it; it is also
    // destroyed after them.
    RenderContext m_Context;
    FrameGraph m_Graph{m_Context};

    // What the scene is made of.
    MemoryBudget m_MemoryBudget{m_Context};
    MeshStore m_MeshStore{m_Context};
    SceneCulling m_Culling{m_Context};
    // Needs the memory budget and the culling's draws, so both are declared above it.
    TextureStore m_TextureStore{m_Context, m_MemoryBudget, m_Culling.GetDraws()};
    SceneInstances m_Instances{m_Context};
    DecalBuffers m_Decals{m_Context};

    // The passes, those that others lean on first.
    SunShadowPass m_SunShadows{m_Context, m_Culling.GetStaticItems()};
    LocalShadowPass m_LocalShadows{m_Context, m_SunShadows};
    ProbeCaptures m_ProbeCaptures{m_Context, m_SunShadows.GetMaps()};
    IrradianceProbePass m_IrradianceProbes{m_Context, m_ProbeCaptures};
    ReflectionProbePass m_ReflectionProbes{m_Context, m_ProbeCaptures, m_IrradianceProbes.GetProbes()};
    LensPass m_LensPass{m_Context};
    CameraFeedPass m_CameraFeeds{
        m_Context, m_TextureStore, m_ProbeCaptures, m_IrradianceProbes.GetProbes(), m_ReflectionProbes.GetProbes(),
        m_LensPass};
    OcclusionCulling m_OcclusionCulling{m_Context, m_Culling.GetDraws()};
    GBufferPass m_GBuffer{m_Context, m_Culling.GetDraws(), m_OcclusionCulling};
    AmbientOcclusionPass m_AmbientOcclusion{m_Context};
    ParticlePass m_Particles{m_Context};
    ScreenReflectionPass m_ScreenReflections{m_Context};
    CausticPass m_Caustics{m_Context};
    Denoiser m_Denoiser{m_Context};
    CompositePass m_Composite{m_Context};
    // Declared ahead of m_Upscaling, which is constructed with it and in turn goes to
    // m_PostProcess.
    RendererDetail::DynamicResolution m_DynamicResolution;
    UpscalePasses m_Upscaling{m_Context, m_DynamicResolution};
    PostProcess m_PostProcess{m_Context, m_Upscaling, m_LensPass};
    FrameCapture m_Capture{m_Context};
    // Has no initialiser here, unlike the passes above, and is destroyed before them. GetUi
    // dereferences it without a check, so it must be set before that call.
    std::unique_ptr<UIRenderer> m_Ui;

    bool m_Unattended = false;
    std::optional<float> m_BenchmarkCap;
    PresentWatch m_PresentWatch;
};

} // namespace Engine
