/*
 * Brings the renderer up in a constructor and takes it down in a destructor. The steps build on
 * one another: the context with its device comes first, in the member initialisers, then output
 * mode and render targets, then pipelines and UI, then the built-in meshes. Clock readings between
 * them feed the log line at the end.
 */
#include "Renderer/PipelineQueue.h"
#include "Renderer/RendererImpl.h"
#include "Renderer/UIRenderer.h"

#include "Core/Log.h"

namespace Engine {

namespace {

using Clock = std::chrono::steady_clock;

double Milliseconds(Clock::time_point start, Clock::time_point end) {
    return std::chrono::duration<double, std::milli>(end - start).count();
}

} // namespace

Renderer::Impl::Impl(const RendererDesc& desc, Clock::time_point start)
    : m_Context(desc), m_Unattended(desc.Unattended), m_PresentWatch(desc.Unattended) {
    // The member initialisers have already run, so the first span reaches from the caller's start
    // to a finished context.
    const Clock::time_point afterDevice = Clock::now();
    ApplyOutputMode();
    CreateRenderTargets();
    const Clock::time_point afterResources = Clock::now();

    PipelineQueue pipelines(m_Context.Device());
    CreatePipelines(pipelines, false);
    pipelines.Run();
    pipelines.Install();
    m_Upscaling.LoadModules();
    m_Ui = std::make_unique<UIRenderer>(m_Context.Device(), m_Context.Heaps.Ui, RHI::SwapChain::kFormat);
    const Clock::time_point afterPipelines = Clock::now();
    m_MeshStore.CreateBuiltin();
    const Clock::time_point afterMeshes = Clock::now();
    m_MemoryBudget.Update(SecondsSinceStart());

    Log(LogLevel::Info, LogCategory::Renderer,
        "Renderer initialized in {:.0f} ms (ray tracing: {}): device and swap chain {:.0f} ms, resources {:.0f} ms, "
        "shaders and pipelines {:.0f} ms, meshes {:.0f} ms",
        Milliseconds(start, Clock::now()),
        m_Context.RayTracing     ? "inline DXR 1.1"
        : m_Context.ShaderModel6 ? "off, raster path with Shader Model 6.0 (DXC)"
                                 : "off, raster path with Shader Model 5.1",
        Milliseconds(start, afterDevice), Milliseconds(afterDevice, afterResources),
        Milliseconds(afterResources, afterPipelines), Milliseconds(afterPipelines, afterMeshes));
}

Renderer::Impl::~Impl() {
    // After a lost device this throws, possibly while that loss already unwinds the stack.
    try {
        // The body runs before the members are destroyed, so the GPU can finish with what they
        // hold. Destructors are noexcept by default: an exception that left this one would end the
        // program.
        m_Context.WaitForGpu();
    } catch (const std::exception& error) {
        Log(LogLevel::Warn, LogCategory::Renderer, "The renderer ends without the GPU: {}", error.what());
    }
}

} // namespace Engine
