#include "Renderer/GBufferPass.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "RHI/Events.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <cstring>

namespace Engine {

using namespace DirectX;

namespace {

constexpr std::size_t kDrawsPerList = 128;
constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kRenderTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr D3D12_RESOURCE_STATES kRayScene = D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE;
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

constexpr const char* kPassName = "G-buffer + ray tracing";

/// What the mesh shader writes, in its order. NormalDepth0 stands for the frame's own of the two.
std::span<const Target> LitTargets(bool parts) {
    static constexpr Target kWhole[] = {Target::NormalDepth0, Target::Specular, Target::Reflection, Target::Motion};
    static constexpr Target kParts[] = {Target::Albedo,   Target::NormalDepth0, Target::Irradiance,
                                        Target::Specular, Target::Reflection,   Target::Motion};
    return parts ? std::span<const Target>(kParts) : kWhole;
}

/// Whether later passes also read the target where nothing was drawn.
bool NeedsClear(Target target, bool parts) {
    return parts || target == Target::NormalDepth0 || target == Target::Motion;
}

} // namespace

void GBufferPass::CreatePipelines(PipelineQueue& queue, bool reloading) {
    m_Context.RayTracing = m_Context.ShaderModel6 = false;

    const RHI::GpuInfo& gpu = m_Context.Gpu->GetInfo();
    if (gpu.RaytracingTier >= 11 && gpu.ShaderModel >= D3D_SHADER_MODEL_6_5 && RHI::HasShaderModel6()) {
        try {
            CreateMeshPipelines(queue, "vs_6_5", "ps_6_5", true);
            m_Context.RayTracing = true;
        } catch (const std::exception& error) {
            if (reloading) throw;
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Ray traced mesh pipeline failed, falling back to rasterization only:\n{}", error.what());
        }
    }
    if (!m_Context.RayTracing && m_Context.Gpu->IsRaytracingSimulatedAway() &&
        gpu.ShaderModel >= D3D_SHADER_MODEL_6_0 && RHI::HasShaderModel6()) {
        try {
            CreateMeshPipelines(queue, "vs_6_0", "ps_6_0", false);
            m_Context.ShaderModel6 = true;
        } catch (const std::exception& error) {
            if (reloading) throw;
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Shader Model 6 raster mesh pipeline failed, using Shader Model 5.1:\n{}", error.what());
        }
    }
    if (!m_Context.RayTracing && !m_Context.ShaderModel6) CreateMeshPipelines(queue, "vs_5_1", "ps_5_1", false);
}

/// Builds at once: whether it can tells the tier.
void GBufferPass::CreateMeshPipelines(PipelineQueue& queue, const char* vertexTarget, const char* pixelTarget,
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

    const auto addLit = [&](LitPipelines& pipelines, const char* rayKinds, bool parts) {
        GraphicsPipelineDesc desc = mesh;
        const std::span<const Target> targets = LitTargets(parts);
        desc.State.NumRenderTargets = static_cast<UINT>(targets.size());
        std::ranges::transform(targets, desc.State.RTVFormats, [](Target target) {
            return target == Target::Albedo ? DXGI_FORMAT_R8G8B8A8_UNORM : DXGI_FORMAT_R16G16B16A16_FLOAT;
        });
        desc.Pixel.Defines.push_back({"LIGHT_PARTS", parts ? "1" : "0"});
        if (rayKinds) desc.Pixel.Defines.push_back({"RAY_KINDS", rayKinds});
        add(pipelines.Lit, desc, "Mesh PSO", false);
        add(pipelines.LitDoubleSided, desc, "Mesh PSO (double-sided)", true);
        desc.State.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_EQUAL;
        desc.State.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ZERO;
        add(pipelines.EqualDoubleSided, desc, "Mesh PSO (after the prepass, double-sided)", true);
        add(pipelines.Equal, desc, "Mesh PSO (after the prepass)", false);
    };
    static_assert(RendererDetail::kRayShadows == 1);
    addLit(m_Context.Pipelines.WithoutRays, rayTracing ? "0" : nullptr, false);
    if (rayTracing) addLit(m_Context.Pipelines.ShadowRays, "1", false);
    addLit(m_Context.Pipelines.AllRays, nullptr, true);
    queue.Run();
}

// ---- Draws -------------------------------------------------------------------------------------------------------

void GBufferPass::AddPass(const SceneView& view, FrameContext& frame, bool gpuDriven) {
    m_GpuDriven = gpuDriven;
    const bool parallel = !m_GpuDriven && JobCount() > 1;
    RenderGraph::PassHandle pass = m_Context.Graph.AddPass(
        kPassName, [&](ID3D12GraphicsCommandList4*) { Record(view, frame); },
        RenderGraph::Timed | RendererDetail::FlagIf(parallel, RenderGraph::ParallelCommandLists));
    const bool parts = m_Context.NeedsLightParts();
    for (const Target target : LitTargets(parts))
        pass.Use(m_Context.GraphOf(OfThisFrame(target)), kRenderTarget,
                 NeedsClear(target, parts) ? RenderGraph::Clear : RenderGraph::Write);
    pass.Use(m_Context.Shared.Depth, D3D12_RESOURCE_STATE_DEPTH_WRITE,
             m_GpuDriven ? RenderGraph::ReadWrite : RenderGraph::Clear);
    if (m_GpuDriven) m_OcclusionCulling.UseLists(pass);
    pass.Use(m_Context.Shared.Tlas, kRayScene, RenderGraph::Read);
    pass.Use(m_Context.Shared.SunShadows, kShaderRead, RenderGraph::Read);
    pass.Use(m_Context.Shared.LocalShadows, kShaderRead, RenderGraph::Read);
    pass.Use(m_Context.Shared.ReflectionProbes, kShaderRead, RenderGraph::Read);
}

Target GBufferPass::OfThisFrame(Target target) const {
    return target == Target::NormalDepth0 ? m_Context.CurrentNormalDepth() : target;
}

/// Lists to record side by side; 0 or 1 for few draws.
std::size_t GBufferPass::JobCount() const {
    return JobSystem::ThreadCount() > 1
               ? std::min<std::size_t>(m_Draws.size() / kDrawsPerList, FrameContext::kMaxDrawLists)
               : 0;
}

void GBufferPass::Bind(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    std::array<D3D12_CPU_DESCRIPTOR_HANDLE, 6> views;
    const std::span<const Target> targets = LitTargets(m_Context.NeedsLightParts());
    std::ranges::transform(targets, views.begin(),
                           [this](Target target) { return m_Context.GetTarget(OfThisFrame(target)).Rtv; });
    SetViewport(list, 0, 0, m_Context.Targets.Render.Width, m_Context.Targets.Render.Height);
    list->OMSetRenderTargets(static_cast<UINT>(targets.size()), views.data(), FALSE, &m_Context.Targets.DepthDsv);
    m_Context.BindMainRootSignature(list, frame);
}

void GBufferPass::Record(const SceneView& view, FrameContext& frame) {
    Bind(m_Context.Commands.List.Get(), frame);
    constexpr float kClear[4] = {};
    const bool parts = m_Context.NeedsLightParts();
    for (const Target target : LitTargets(parts))
        if (NeedsClear(target, parts))
            m_Context.Commands.List->ClearRenderTargetView(m_Context.GetTarget(OfThisFrame(target)).Rtv, kClear, 0,
                                                           nullptr);
    m_Context.Statistics.DrawCalls = static_cast<std::uint32_t>(m_Draws.size());
    if (m_GpuDriven) return m_OcclusionCulling.DrawLists(m_Context.Commands.List.Get(), view, frame);
    m_Context.Commands.List->ClearDepthStencilView(m_Context.Targets.DepthDsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0,
                                                   nullptr);
    const std::size_t jobs = JobCount();
    if (jobs <= 1) {
        RecordDraws(m_Context.Commands.List.Get(), view, 0, m_Draws.size());
        return;
    }

    // What is recorded so far runs first, then each job's list; the rest of the frame goes into the second list.
    D3D_CHECK(m_Context.Commands.List->Close());
    m_Context.Commands.Submits.push_back(m_Context.Commands.List.Get());
    ParallelFor("Record draws", static_cast<int>(jobs), 1, [&](int first, int end) {
        for (int i = first; i < end; ++i) RecordDrawJob(view, frame, static_cast<std::size_t>(i), jobs);
    });
    for (std::size_t i = 0; i < jobs; ++i) m_Context.Commands.Submits.push_back(m_Context.Commands.DrawLists[i].Get());

    std::swap(m_Context.Commands.List, m_Context.Commands.PostList);
    D3D_CHECK(frame.PostAllocator->Reset());
    D3D_CHECK(m_Context.Commands.List->Reset(frame.PostAllocator.Get(), nullptr));
    RHI::ResetEventNames(m_Context.Commands.List.Get());
    m_Context.Heaps.Bound = nullptr;
    Bind(m_Context.Commands.List.Get(), frame);
}

void GBufferPass::RecordDrawJob(const SceneView& view, FrameContext& frame, std::size_t job, std::size_t jobs) {
    ID3D12CommandAllocator* allocator = frame.DrawAllocators[job].Get();
    ID3D12GraphicsCommandList4* commandList = m_Context.Commands.DrawLists[job].Get();
    D3D_CHECK(allocator->Reset());
    D3D_CHECK(commandList->Reset(allocator, nullptr));
    RHI::ResetEventNames(commandList);
    RHI::BeginEvent(commandList, kPassName);
    Bind(commandList, frame);
    RecordDraws(commandList, view, job * m_Draws.size() / jobs, (job + 1) * m_Draws.size() / jobs);
    RHI::EndEvent(commandList);
    D3D_CHECK(commandList->Close());
}

void GBufferPass::RecordDraws(ID3D12GraphicsCommandList4* list, const SceneView& view, std::size_t first,
                              std::size_t last) {
    TraceScope scope("Record draws");
    const LitPipelines& pipelines = m_Context.GetLitPipelines();
    ID3D12PipelineState* bound = nullptr;
    for (std::size_t i = first; i < last; ++i) {
        const CameraDraw& draw = m_Draws[i];
        ID3D12PipelineState* pipeline =
            (draw.Flags & kItemDoubleSided ? pipelines.LitDoubleSided : pipelines.Lit).Get();
        if (pipeline != bound) list->SetPipelineState(bound = pipeline);

        DrawConstants constants;
        m_Context.FillDrawConstants(view, draw, constants);
        list->SetGraphicsRoot32BitConstants(1, sizeof constants / 4, &constants, 0);

        const MeshEntry& mesh = m_Context.Meshes.Entries[draw.Mesh];
        const bool moved = mesh.PreviousPose && mesh.SkinnedFrame == m_Context.FrameNumber;
        const D3D12_VERTEX_BUFFER_VIEW streams[] = {mesh.VertexView, moved ? mesh.PreviousView : mesh.VertexView};
        list->IASetVertexBuffers(0, 2, streams);
        list->IASetIndexBuffer(&mesh.IndexView);
        list->DrawIndexedInstanced(mesh.IndexCount, 1, 0, 0, 0);
    }
}

} // namespace Engine
