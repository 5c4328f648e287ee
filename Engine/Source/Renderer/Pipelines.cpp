/*
 * Creates the two root signatures that the passes share and collects the pipelines of the whole
 * renderer in a queue. CreatePipelines only queues the work; its caller has to run and install it,
 * as ReloadShaders does while the program is running. The root signatures come first because
 * descriptions take a bare pointer to them when they are queued. Reloading replaces pipelines only
 * after all of them were built.
 */
#include "Core/Log.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RendererImpl.h"
#include "Renderer/RootSignature.h"
#include "Renderer/UIRenderer.h"

namespace Engine {

using namespace RendererDetail;

namespace {

ComPtr<ID3D12RootSignature> CreateMainRootSignature(ID3D12Device* device) {
    // The same table four times, for the four kinds of resources that it holds.
    D3D12_DESCRIPTOR_RANGE bindless[4];
    constexpr UINT kSpaces[] = {1, 2, 4, 5};
    for (UINT i = 0; i < 4; ++i)
        bindless[i] = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, BindlessTable::kCapacity, 0, kSpaces[i], 0};
    // Three descriptors in a row: one to read at register 2, then two to write at registers 0 and
    // 1, at offsets 1 and 2.
    const D3D12_DESCRIPTOR_RANGE pass[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 2, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 2, 0, 0, 1}};
    // Passes address these by position, so the order is fixed: ParticlePass sets its constants at
    // index 1. New ones belong at the end.
    const D3D12_ROOT_PARAMETER parameters[] = {
        RootView(D3D12_ROOT_PARAMETER_TYPE_CBV, 0),    RootConstants(1, 32),
        RootView(D3D12_ROOT_PARAMETER_TYPE_SRV, 1, 3), RootView(D3D12_ROOT_PARAMETER_TYPE_SRV, 0),
        RootTable(std::size(bindless), bindless),      RootTable(std::size(pass), pass),
    };

    // The numbers leave out 1 and 2, which the pass root signature uses.
    D3D12_STATIC_SAMPLER_DESC samplers[] = {
        StaticSampler(0, D3D12_FILTER_ANISOTROPIC, D3D12_TEXTURE_ADDRESS_MODE_WRAP),
        StaticSampler(3, D3D12_FILTER_COMPARISON_MIN_MAG_LINEAR_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_CLAMP),
        StaticSampler(4, D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP),
        StaticSampler(5, D3D12_FILTER_MIN_MAG_LINEAR_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_WRAP),
    };
    // The index is the place in the array, not the sampler's number: samplers[1] is number 3.
    samplers[0].MaxAnisotropy = 8;
    // Passes where the reference value is at least the stored one.
    samplers[1].ComparisonFunc = D3D12_COMPARISON_FUNC_GREATER_EQUAL;
    // Keeps the comparison sampler on the most detailed mip.
    samplers[1].MaxLOD = 0;

    D3D12_ROOT_SIGNATURE_DESC desc;
    desc.NumParameters = std::size(parameters);
    desc.pParameters = parameters;
    desc.NumStaticSamplers = std::size(samplers);
    desc.pStaticSamplers = samplers;
    // Needed for pipelines that read vertex buffers through an input layout.
    desc.Flags = D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT;
    return CreateRootSignature(device, desc, "Main Root Signature");
}

ComPtr<ID3D12RootSignature> CreatePassRootSignature(ID3D12Device* device) {
    const D3D12_DESCRIPTOR_RANGE reads{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, RenderContext::kPassReads, 0, 0, 0};
    const D3D12_DESCRIPTOR_RANGE writes{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, RenderContext::kPassWrites, 0, 0, 0};
    // Reads and writes have tables of their own, at index 2 and 3, so each can be bound
    // separately. Their sizes come from RenderContext, and what is bound must fit them.
    const D3D12_ROOT_PARAMETER parameters[] = {RootView(D3D12_ROOT_PARAMETER_TYPE_CBV, 0), RootConstants(2, 4),
                                               RootTable(1, &reads), RootTable(1, &writes)};
    const D3D12_STATIC_SAMPLER_DESC samplers[] = {
        StaticSampler(1, D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP),
        StaticSampler(2, D3D12_FILTER_MIN_MAG_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_CLAMP),
    };
    D3D12_ROOT_SIGNATURE_DESC desc;
    desc.NumParameters = std::size(parameters);
    desc.pParameters = parameters;
    desc.NumStaticSamplers = std::size(samplers);
    desc.pStaticSamplers = samplers;
    return CreateRootSignature(device, desc, "Pass Root Signature");
}

} // namespace

void Renderer::Impl::CreatePipelines(PipelineQueue& queue, bool reloading) {
    // These two stay for good: after a reload that failed, the old pipelines go on with them.
    if (!m_Context.RootSignature) m_Context.RootSignature = CreateMainRootSignature(m_Context.Device());
    if (!m_Context.PassRootSignature) m_Context.PassRootSignature = CreatePassRootSignature(m_Context.Device());

    m_GBuffer.CreatePipelines(queue, reloading);
    m_OcclusionCulling.CreatePipelines(queue);
    m_SunShadows.CreatePipelines(queue);
    m_LocalShadows.CreatePipelines(queue);
    m_Particles.CreatePipeline(queue);
    m_Denoiser.CreatePipelines(queue);
    m_ReflectionProbes.CreatePipelines(queue);
    m_CameraFeeds.CreatePipelines(queue);
    m_IrradianceProbes.CreatePipelines(queue);
    m_ScreenReflections.CreatePipelines(queue);
    m_AmbientOcclusion.CreatePipelines(queue);
    // The flag is read while queueing. If ray tracing is turned on later, the caustics have no
    // pipelines until this runs again.
    if (m_Context.RayTracing) m_Caustics.CreatePipelines(queue);
    m_Composite.CreatePipeline(queue);
    m_Upscaling.CreatePipelines(queue);
    m_LensPass.CreatePipeline(queue);
    m_PostProcess.CreatePipelines(queue);
    m_MeshStore.CreatePipeline(queue);
}

// Returns true or throws; a failure is never reported as false.
bool Renderer::Impl::ReloadShaders() {
    const auto start = std::chrono::steady_clock::now();
    // Install releases the old pipelines, which frames still on the GPU could be using. The time
    // logged below includes this wait.
    m_Context.WaitForGpu();
    // Remembered because the flags have to match the pipelines in use, and those stay the old ones
    // if anything fails.
    const bool rayTracing = m_Context.RayTracing, shaderModel6 = m_Context.ShaderModel6;
    try {
        // A new queue starts with no compiled shaders, so every source is compiled again.
        PipelineQueue queue(m_Context.Device(), RHI::ShaderSources::Edited);
        CreatePipelines(queue, true);
        // The interface is not part of CreatePipelines and has to be queued here.
        m_Ui->CreatePipeline(queue);
        // Throws if any pipeline failed, which skips Install and leaves all the old ones in place.
        queue.Run();
        queue.Install();
    } catch (...) {
        m_Context.RayTracing = rayTracing;
        m_Context.ShaderModel6 = shaderModel6;
        throw;
    }
    const double milliseconds =
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    Log(LogLevel::Info, LogCategory::Shader, "Shaders reloaded in {:.0f} ms", milliseconds);
    return true;
}

} // namespace Engine
