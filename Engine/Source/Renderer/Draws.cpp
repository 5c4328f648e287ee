/*
 * Records the camera's draws into the G-buffer, on one command list or on several side by side.
 * RecordGBuffer clears the targets and picks the way; with enough draws it closes the main list,
 * has RecordDrawJob fill one list per job, and carries on in a second main list. The order in
 * m_SubmitLists keeps the clears before the draws and the draws before later passes.
 */
#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "RHI/Events.h"
#include "Renderer/RendererImpl.h"

#include <algorithm>
#include <cstring>

namespace Engine {

using namespace DirectX;

namespace {

constexpr std::size_t kDrawsPerList = 128;
constexpr const char* kPassName = "G-buffer + ray tracing";

XMFLOAT4 Column(const XMFLOAT4X4& m, int column) {
    return {m(0, column), m(1, column), m(2, column), m(3, column)};
}

} // namespace

/// Lists to record side by side; 0 or 1 for few draws.
std::size_t Renderer::Impl::DrawJobCount() const {
    // 255 draws make 1 job and 300 make 2. RecordGBuffer treats 0 and 1 alike and records
    // directly.
    return JobSystem::ThreadCount() > 1 ? std::min<std::size_t>(m_Draws.size() / kDrawsPerList, kMaxDrawLists) : 0;
}

// Direct3D 12 lists inherit no targets, viewport or root signature from each other, so every list
// that draws here has to call this after its reset.
void Renderer::Impl::BindGBuffer(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    const std::array<D3D12_CPU_DESCRIPTOR_HANDLE, 6> targets{
        GetTarget(Target::Albedo).Rtv,   GetTarget(CurrentNormalDepth()).Rtv, GetTarget(Target::Irradiance).Rtv,
        GetTarget(Target::Specular).Rtv, GetTarget(Target::Reflection).Rtv,   GetTarget(Target::Motion).Rtv};
    SetViewport(list, 0, 0, m_RenderSize.Width, m_RenderSize.Height);
    list->OMSetRenderTargets(static_cast<UINT>(targets.size()), targets.data(), FALSE, &m_DepthDsv);
    BindMainRootSignature(list, frame);
}

void Renderer::Impl::RecordGBuffer(const SceneView& view, FrameContext& frame) {
    BindGBuffer(m_CommandList.Get(), frame);
    constexpr float kClear[4] = {};
    for (const Target target : {Target::Albedo, CurrentNormalDepth(), Target::Irradiance, Target::Specular,
                                Target::Reflection, Target::Motion})
        m_CommandList->ClearRenderTargetView(GetTarget(target).Rtv, kClear, 0, nullptr);
    m_Statistics.DrawCalls = static_cast<std::uint32_t>(m_Draws.size());
    // The GPU-driven way leaves before the depth clear and the job split below.
    if (m_GpuDriven) return DrawOcclusionLists(m_CommandList.Get(), view, frame);
    m_CommandList->ClearDepthStencilView(m_DepthDsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
    const std::size_t jobs = DrawJobCount();
    if (jobs <= 1) {
        RecordDraws(m_CommandList.Get(), view, 0, m_Draws.size());
        return;
    }

    // What is recorded so far runs first, then each job's list; the rest of the frame goes into the second list.
    D3D_CHECK(m_CommandList->Close());
    m_SubmitLists.push_back(m_CommandList.Get());
    // Each job touches only its own allocator and list, and m_Draws is merely read, so the jobs
    // need no locks.
    ParallelFor("Record draws", static_cast<int>(jobs), 1, [&](int first, int end) {
        for (int i = first; i < end; ++i) RecordDrawJob(view, frame, static_cast<std::size_t>(i), jobs);
    });
    // Added by job number, not by who finishes first, so the draws keep their order in m_Draws.
    for (std::size_t i = 0; i < jobs; ++i) m_SubmitLists.push_back(m_DrawLists[i].Get());

    // From here on m_CommandList means the second list, so code that records later needs no
    // knowledge of the split.
    std::swap(m_CommandList, m_PostCommandList);
    D3D_CHECK(frame.PostAllocator->Reset());
    D3D_CHECK(m_CommandList->Reset(frame.PostAllocator.Get(), nullptr));
    RHI::ResetEventNames(m_CommandList.Get());
    // A list that was just reset has no descriptor heap set, so the remembered one no longer
    // holds.
    m_BoundHeap = nullptr;
    BindGBuffer(m_CommandList.Get(), frame);
}

void Renderer::Impl::RecordDrawJob(const SceneView& view, FrameContext& frame, std::size_t job, std::size_t jobs) {
    ID3D12CommandAllocator* allocator = frame.DrawAllocators[job].Get();
    ID3D12GraphicsCommandList4* commandList = m_DrawLists[job].Get();
    D3D_CHECK(allocator->Reset());
    D3D_CHECK(commandList->Reset(allocator, nullptr));
    RHI::ResetEventNames(commandList);
    RHI::BeginEvent(commandList, kPassName);
    BindGBuffer(commandList, frame);
    // The end of one job is the start of the next, so nothing is skipped or drawn twice: 400 draws
    // in 3 jobs split at 133 and 266.
    RecordDraws(commandList, view, job * m_Draws.size() / jobs, (job + 1) * m_Draws.size() / jobs);
    RHI::EndEvent(commandList);
    D3D_CHECK(commandList->Close());
}

void Renderer::Impl::RecordDraws(ID3D12GraphicsCommandList4* list, const SceneView& view, std::size_t first,
                                 std::size_t last) {
    TraceScope scope("Record draws");
    // Starts empty for each call, because a fresh list has no pipeline yet. After that, only a
    // change between single and double sided sets one.
    ID3D12PipelineState* bound = nullptr;
    for (std::size_t i = first; i < last; ++i) {
        const CameraDraw& draw = m_Draws[i];
        ID3D12PipelineState* pipeline =
            (draw.Flags & kItemDoubleSided ? m_MeshPipelineDoubleSided : m_MeshPipeline).Get();
        if (pipeline != bound) list->SetPipelineState(bound = pipeline);

        DrawConstants constants;
        FillDrawConstants(view, draw, constants);
        list->SetGraphicsRoot32BitConstants(1, sizeof constants / 4, &constants, 0);

        const MeshEntry& mesh = m_Meshes.Entries[draw.Mesh];
        // An older pose counts only if the mesh was skinned in this very frame. Otherwise both
        // streams read the same vertices, and the mesh shows no movement of its own.
        const bool moved = mesh.PreviousPose && mesh.SkinnedFrame == m_FrameNumber;
        const D3D12_VERTEX_BUFFER_VIEW streams[] = {mesh.VertexView, moved ? mesh.PreviousView : mesh.VertexView};
        list->IASetVertexBuffers(0, 2, streams);
        list->IASetIndexBuffer(&mesh.IndexView);
        list->DrawIndexedInstanced(mesh.IndexCount, 1, 0, 0, 0);
    }
}

void Renderer::Impl::FillDrawConstants(const SceneView& view, const CameraDraw& draw, DrawConstants& constants) const {
    const GreyboxPart& item = view.Items[draw.Item];
    const XMFLOAT4X4& world = item.World;
    XMStoreFloat4x4(&constants.World, XMMatrixTranspose(XMLoadFloat4x4(&world)));
    // Items are matched with the last frame by index. A different mesh at that index means another
    // item, so its old transform would give false motion; the current one is used instead, which
    // gives none.
    const bool known = !m_View.HistoryReset && draw.Item < m_PreviousItems.size() &&
                       m_PreviousItems[draw.Item].Mesh == static_cast<std::uint32_t>(item.Mesh);
    const XMFLOAT4X4& previous = known ? m_PreviousItems[draw.Item].World : world;
    // Three columns are enough, since the fourth of an affine transform with row vectors is always
    // 0, 0, 0, 1.
    for (int i = 0; i < 3; ++i) constants.PreviousWorld[i] = Column(previous, i);
    constants.Item = draw.Item;
    constants.Fade = draw.Fade;
}

} // namespace Engine
