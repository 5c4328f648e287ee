#include "Core/Log.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RendererImpl.h"
#include "Renderer/RootSignature.h"
#include "Renderer/UIRenderer.h"

namespace Engine {

using namespace RendererDetail;

namespace {

constexpr UINT kPerVertex = D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA;

constexpr D3D12_INPUT_ELEMENT_DESC Element(const char* semantic, DXGI_FORMAT format, UINT slot, UINT offset) {
    return {semantic, 0, format, slot, offset, static_cast<D3D12_INPUT_CLASSIFICATION>(kPerVertex), 0};
}

/// A mesh's vertices, and in the second slot its positions of the last frame.
constexpr D3D12_INPUT_ELEMENT_DESC kMeshLayout[] = {
    Element("POSITION", DXGI_FORMAT_R32G32B32_FLOAT, 0, 0),
    Element("NORMAL", DXGI_FORMAT_R32G32B32_FLOAT, 0, 12),
    Element("TEXCOORD", DXGI_FORMAT_R32G32_FLOAT, 0, 24),
    Element("TANGENT", DXGI_FORMAT_R32G32B32A32_FLOAT, 0, 32),
    Element("PREVPOSITION", DXGI_FORMAT_R32G32B32_FLOAT, 1, 0),
};

ComPtr<ID3D12RootSignature> CreateMainRootSignature(ID3D12Device* device) {
    // The same table four times, for the four kinds of resources that it holds.
    D3D12_DESCRIPTOR_RANGE bindless[4];
    constexpr UINT kSpaces[] = {1, 2, 4, 5};
    for (UINT i = 0; i < 4; ++i)
        bindless[i] = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, BindlessTable::kCapacity, 0, kSpaces[i], 0};
    const D3D12_DESCRIPTOR_RANGE pass[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 2, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 2, 0, 0, 1}};
    const D3D12_ROOT_PARAMETER parameters[] = {
        RootView(D3D12_ROOT_PARAMETER_TYPE_CBV, 0),    RootConstants(1, 32),
        RootView(D3D12_ROOT_PARAMETER_TYPE_SRV, 1, 3), RootView(D3D12_ROOT_PARAMETER_TYPE_SRV, 0),
        RootTable(std::size(bindless), bindless),      RootTable(std::size(pass), pass),
    };

    D3D12_STATIC_SAMPLER_DESC samplers[] = {
        StaticSampler(0, D3D12_FILTER_ANISOTROPIC, D3D12_TEXTURE_ADDRESS_MODE_WRAP),
        StaticSampler(3, D3D12_FILTER_COMPARISON_MIN_MAG_LINEAR_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_CLAMP),
        StaticSampler(4, D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_CLAMP),
    };
    samplers[0].MaxAnisotropy = 8;
    samplers[1].ComparisonFunc = D3D12_COMPARISON_FUNC_GREATER_EQUAL;
    samplers[1].MaxLOD = 0;

    D3D12_ROOT_SIGNATURE_DESC desc;
    desc.NumParameters = std::size(parameters);
    desc.pParameters = parameters;
    desc.NumStaticSamplers = std::size(samplers);
    desc.pStaticSamplers = samplers;
    desc.Flags = D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT;
    return CreateRootSignature(device, desc, "Main Root Signature");
}

ComPtr<ID3D12RootSignature> CreatePassRootSignature(ID3D12Device* device) {
    const D3D12_DESCRIPTOR_RANGE reads{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, RenderContext::kPassReads, 0, 0, 0};
    const D3D12_DESCRIPTOR_RANGE writes{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, RenderContext::kPassWrites, 0, 0, 0};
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

void Renderer::Impl::CreateAllPipelines(PipelineQueue& queue) {
    // These two stay for good: after a reload that failed, the old pipelines go on with them.
    if (!m_Context.RootSignature) m_Context.RootSignature = CreateMainRootSignature(m_Context.Device());
    if (!m_Context.PassRootSignature) m_Context.PassRootSignature = CreatePassRootSignature(m_Context.Device());

    CreatePipelines(queue);
    m_OcclusionCulling.CreatePipelines(queue);
    m_SunShadows.CreatePipelines(queue);
    m_LocalShadows.CreatePipelines(queue);
    CreatePassPipelines(queue);
    m_Particles.CreatePipeline(queue, m_ShaderModel6);
    m_Denoiser.CreatePipelines(queue);
    m_ReflectionProbes.CreatePipelines(queue);
    m_CameraFeeds.CreatePipelines(queue);
    m_IrradianceProbes.CreatePipelines(queue);
    m_ScreenReflections.CreatePipelines(queue);
    m_AmbientOcclusion.CreatePipelines(queue);
    if (m_Context.RayTracing) m_Caustics.CreatePipelines(queue);
    m_Upscaling.CreatePipelines(queue);
    m_LensPass.CreatePipeline(queue);
    m_PostProcess.CreatePipelines(queue);
    m_MeshStore.CreatePipeline(queue);
}

void Renderer::Impl::CreatePipelines(PipelineQueue& queue) {
    m_Context.RayTracing = m_ShaderModel6 = false;

    // The best tier that the device and its compiler can do. A reload reports a mistake instead of lowering the tier.
    const RHI::GpuInfo& gpu = m_Context.Gpu->GetInfo();
    if (gpu.RaytracingTier >= 11 && gpu.ShaderModel >= D3D_SHADER_MODEL_6_5 && RHI::HasShaderModel6()) {
        try {
            CreateMeshPipelines(queue, "vs_6_5", "ps_6_5", true);
            m_Context.RayTracing = true;
        } catch (const std::exception& error) {
            if (m_Reloading) throw;
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Ray traced mesh pipeline failed, falling back to rasterization only:\n{}", error.what());
        }
    }
    if (!m_Context.RayTracing && m_Context.Gpu->IsRaytracingSimulatedAway() &&
        gpu.ShaderModel >= D3D_SHADER_MODEL_6_0 && RHI::HasShaderModel6()) {
        try {
            CreateMeshPipelines(queue, "vs_6_0", "ps_6_0", false);
            m_ShaderModel6 = true;
        } catch (const std::exception& error) {
            if (m_Reloading) throw;
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Shader Model 6 raster mesh pipeline failed, using Shader Model 5.1:\n{}", error.what());
        }
    }
    if (!m_Context.RayTracing && !m_ShaderModel6) CreateMeshPipelines(queue, "vs_5_1", "ps_5_1", false);
}

/// Builds at once: whether it can tells the tier.
void Renderer::Impl::CreateMeshPipelines(PipelineQueue& queue, const char* vertexTarget, const char* pixelTarget,
                                         bool rayTracing) {
    const std::vector<RHI::ShaderDefine> defines{{"RAYTRACING", rayTracing ? "1" : "0"}};
    const ShaderSource vertex{"Mesh.hlsl", "VSMain", vertexTarget, defines};
    const ShaderSource lit{"Mesh.hlsl", "PSMain", pixelTarget, defines};
    const ShaderSource cut{"Mesh.hlsl", "PSDepth", pixelTarget, defines};

    GraphicsPipelineDesc mesh{"Mesh PSO", vertex, lit, GraphicsPipelineDesc::BaseState(m_Context.RootSignature.Get())};
    mesh.State.InputLayout = {kMeshLayout, std::size(kMeshLayout)};
    const auto add = [&queue](ComPtr<ID3D12PipelineState>& pipeline, GraphicsPipelineDesc desc, const char* name,
                              bool doubleSided) {
        desc.Name = name;
        desc.State.RasterizerState.CullMode = doubleSided ? D3D12_CULL_MODE_NONE : D3D12_CULL_MODE_BACK;
        queue.Add(pipeline, desc);
    };

    // Depth alone, for the prepass and for counting what it would have hidden.
    constexpr const char* kDepthNames[] = {"Depth prepass PSO", "Depth prepass PSO (double-sided)",
                                           "Depth prepass PSO (clipped)", "Depth prepass PSO (clipped, double-sided)"};
    for (std::uint32_t i = 0; i < 4; ++i) {
        GraphicsPipelineDesc depth = mesh;
        depth.Pixel = i >= 2 ? cut : ShaderSource{};
        depth.State.NumRenderTargets = 0;
        depth.State.RTVFormats[0] = DXGI_FORMAT_UNKNOWN;
        add(m_Context.Pipelines.Depth[i], depth, kDepthNames[i], i & 1);
        depth.State.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ZERO;
        add(m_Context.Pipelines.Check[i], depth, "Occlusion check PSO", i & 1);
    }

    mesh.State.NumRenderTargets = 6;
    mesh.State.RTVFormats[0] = DXGI_FORMAT_R8G8B8A8_UNORM;
    for (UINT i = 1; i < 6; ++i) mesh.State.RTVFormats[i] = DXGI_FORMAT_R16G16B16A16_FLOAT;
    add(m_Context.Pipelines.Lit, mesh, "Mesh PSO", false);
    add(m_Context.Pipelines.LitDoubleSided, mesh, "Mesh PSO (double-sided)", true);
    mesh.State.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_EQUAL;
    mesh.State.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ZERO;
    add(m_Context.Pipelines.EqualDoubleSided, mesh, "Mesh PSO (after the prepass, double-sided)", true);
    add(m_Context.Pipelines.Equal, mesh, "Mesh PSO (after the prepass)", false);
    queue.Run();
}

void Renderer::Impl::CreatePassPipelines(PipelineQueue& queue) {
    ID3D12RootSignature* pass = m_Context.PassRootSignature.Get();

    GraphicsPipelineDesc composite{"Composite PSO",
                                   {"Composite.hlsl", "VSMain", "vs_5_1", {}},
                                   {"Composite.hlsl", "PSMain", "ps_5_1", {}},
                                   GraphicsPipelineDesc::BaseState(pass)};
    composite.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    composite.State.DepthStencilState = {};
    composite.State.DSVFormat = DXGI_FORMAT_UNKNOWN;
    queue.Add(m_CompositePipeline, composite);
}

bool Renderer::Impl::ReloadShaders() {
    const auto start = std::chrono::steady_clock::now();
    m_Context.WaitForGpu();
    const bool rayTracing = m_Context.RayTracing, shaderModel6 = m_ShaderModel6;
    m_Reloading = true;
    try {
        PipelineQueue queue(m_Context.Device());
        CreateAllPipelines(queue);
        m_Ui->CreatePipeline(queue);
        queue.Run();
        queue.Install();
    } catch (...) {
        m_Reloading = false;
        m_Context.RayTracing = rayTracing;
        m_ShaderModel6 = shaderModel6;
        throw;
    }
    m_Reloading = false;
    const double milliseconds =
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    Log(LogLevel::Info, LogCategory::Shader, "Shaders reloaded in {:.0f} ms", milliseconds);
    return true;
}

} // namespace Engine
