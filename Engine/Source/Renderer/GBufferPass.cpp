#include "Renderer/GBufferPass.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "RHI/Events.h"

#include <algorithm>
#include <cstring>

namespace Engine {

using namespace DirectX;

namespace {

constexpr std::size_t kDrawsPerList = 128;
constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kRenderTarget = D3D12_RESOURCE_STATE_RENDER_TARGET;
constexpr D3D12_RESOURCE_STATES kRayScene = D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE;
constexpr const char* kPassName = "G-buffer + ray tracing";

} // namespace

void GBufferPass::AddPass(const SceneView& view, FrameContext& frame, bool gpuDriven) {
    m_GpuDriven = gpuDriven;
    const bool parallel = !m_GpuDriven && JobCount() > 1;
    RenderGraph::PassHandle pass = m_Context.Graph.AddPass(
        kPassName, [&](ID3D12GraphicsCommandList4*) { Record(view, frame); },
        RenderGraph::Timed | RendererDetail::FlagIf(parallel, RenderGraph::ParallelCommandLists));
    for (const Target target : {Target::Albedo, m_Context.CurrentNormalDepth(), Target::Irradiance, Target::Specular,
                                Target::Reflection, Target::Motion})
        pass.Use(m_Context.GraphOf(target), kRenderTarget, RenderGraph::Clear);
    pass.Use(m_Context.Shared.Depth, D3D12_RESOURCE_STATE_DEPTH_WRITE,
             m_GpuDriven ? RenderGraph::ReadWrite : RenderGraph::Clear);
    if (m_GpuDriven) m_OcclusionCulling.UseLists(pass);
    pass.Use(m_Context.Shared.Tlas, kRayScene, RenderGraph::Read);
    pass.Use(m_Context.Shared.SunShadows, kShaderRead, RenderGraph::Read);
    pass.Use(m_Context.Shared.LocalShadows, kShaderRead, RenderGraph::Read);
    pass.Use(m_Context.Shared.ReflectionProbes, kShaderRead, RenderGraph::Read);
}

/// Lists to record side by side; 0 or 1 for few draws.
std::size_t GBufferPass::JobCount() const {
    return JobSystem::ThreadCount() > 1
               ? std::min<std::size_t>(m_Draws.size() / kDrawsPerList, FrameContext::kMaxDrawLists)
               : 0;
}

void GBufferPass::Bind(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    const std::array<D3D12_CPU_DESCRIPTOR_HANDLE, 6> targets{
        m_Context.GetTarget(Target::Albedo).Rtv,     m_Context.GetTarget(m_Context.CurrentNormalDepth()).Rtv,
        m_Context.GetTarget(Target::Irradiance).Rtv, m_Context.GetTarget(Target::Specular).Rtv,
        m_Context.GetTarget(Target::Reflection).Rtv, m_Context.GetTarget(Target::Motion).Rtv};
    SetViewport(list, 0, 0, m_Context.Targets.Render.Width, m_Context.Targets.Render.Height);
    list->OMSetRenderTargets(static_cast<UINT>(targets.size()), targets.data(), FALSE, &m_Context.Targets.DepthDsv);
    m_Context.BindMainRootSignature(list, frame);
}

void GBufferPass::Record(const SceneView& view, FrameContext& frame) {
    Bind(m_Context.Commands.List.Get(), frame);
    constexpr float kClear[4] = {};
    for (const Target target : {Target::Albedo, m_Context.CurrentNormalDepth(), Target::Irradiance, Target::Specular,
                                Target::Reflection, Target::Motion})
        m_Context.Commands.List->ClearRenderTargetView(m_Context.GetTarget(target).Rtv, kClear, 0, nullptr);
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
        for (int i = first; i < end; ++i) RecordJob(view, frame, static_cast<std::size_t>(i), jobs);
    });
    for (std::size_t i = 0; i < jobs; ++i) m_Context.Commands.Submits.push_back(m_Context.Commands.DrawLists[i].Get());

    std::swap(m_Context.Commands.List, m_Context.Commands.PostList);
    D3D_CHECK(frame.PostAllocator->Reset());
    D3D_CHECK(m_Context.Commands.List->Reset(frame.PostAllocator.Get(), nullptr));
    RHI::ResetEventNames(m_Context.Commands.List.Get());
    m_Context.Heaps.Bound = nullptr;
    Bind(m_Context.Commands.List.Get(), frame);
}

void GBufferPass::RecordJob(const SceneView& view, FrameContext& frame, std::size_t job, std::size_t jobs) {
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
    ID3D12PipelineState* bound = nullptr;
    for (std::size_t i = first; i < last; ++i) {
        const CameraDraw& draw = m_Draws[i];
        ID3D12PipelineState* pipeline =
            (draw.Flags & kItemDoubleSided ? m_Context.Pipelines.LitDoubleSided : m_Context.Pipelines.Lit).Get();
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
