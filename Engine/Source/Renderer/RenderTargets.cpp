/*
 * Sizes the render targets and what depends on their dimensions, and rebuilds them when the output
 * or a setting changes. Resize and UpdateRenderSize both wait for the GPU and then call
 * CreateRenderTargets, which keeps the order of the rebuild in one place.
 */
#include "Core/Log.h"
#include "Renderer/RendererImpl.h"

#include <algorithm>

namespace Engine {

/// The targets, and what passes make to their measure.
void Renderer::Impl::CreateRenderTargets() {
    m_Graph.FollowOutput();
    const RendererDetail::SsaoLayout ssao = m_AmbientOcclusion.TargetLayout();
    const RendererDetail::SsrLayout ssr = m_ScreenReflections.TargetLayout();
    // A layout of 0 by 0 becomes a 1x1 target, since a texture can't be empty.
    m_Graph.CreateTargets({std::max(1u, ssao.Width), std::max(1u, ssao.Height)},
                          {std::max(1u, ssr.Width), std::max(1u, ssr.Height)});
    m_OcclusionCulling.CreateHiZ(m_Context.Targets.Allocated.Width, m_Context.Targets.Allocated.Height);
    m_AmbientOcclusion.FollowTargets();
    m_ScreenReflections.CreatePyramid();
    m_Caustics.FollowTargets();
}

void Renderer::Impl::Resize(std::uint32_t width, std::uint32_t height) {
    if (width == 0 || height == 0) return;
    // Frames in flight may still use the back buffers and targets replaced below. Output must be
    // stored before CreateRenderTargets, which is given no size itself.
    m_Context.WaitForGpu();
    m_Context.SwapChain->Resize(width, height);
    m_Context.Targets.Output = {width, height};
    CreateRenderTargets();
    Log(LogLevel::Info, LogCategory::Renderer, "Swap chain resized to {}x{} (scene rendered at {}x{})", width, height,
        m_Context.Targets.Render.Width, m_Context.Targets.Render.Height);
}

/// The targets follow the settings that their sizes depend on.
void Renderer::Impl::UpdateRenderSize() {
    // Uses the same lower bound of 1 as at creation. Without it, a layout width of 0 would never
    // equal the target's width of 1, and each call would stall and rebuild.
    const bool sameSsao =
        std::max(1u, m_AmbientOcclusion.TargetLayout().Width) == m_Context.GetTarget(Target::Ssao).Width;
    const bool sameSsr =
        std::max(1u, m_ScreenReflections.TargetLayout().Width) == m_Context.GetTarget(Target::SsrRaw).Width;
    if (m_Graph.FitsOutput() && sameSsao && sameSsr) return;
    m_Context.WaitForGpu();
    CreateRenderTargets();
    Log(LogLevel::Info, LogCategory::Renderer, "Render scale {:.0f}%{}: the scene renders at {}x{} for {}x{}",
        m_Context.RenderScale() * 100,
        m_Context.Settings.DynamicResolution.Enabled ? " (dynamic resolution's upper bound)" : "",
        m_Context.Targets.Allocated.Width, m_Context.Targets.Allocated.Height, m_Context.Targets.Output.Width,
        m_Context.Targets.Output.Height);
}

} // namespace Engine
