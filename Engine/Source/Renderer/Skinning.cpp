/*
 * Poses skinned meshes on the GPU with a compute shader that writes straight into their vertex
 * buffers. Skin collects meshes and joint matrices during the frame; RecordSkinning then uploads
 * the matrices, saves the old vertices as the previous pose, dispatches the shader for each mesh
 * and empties the lists. With ray tracing, RefitSkinned updates the acceleration structures from
 * the new vertices before that. The pipeline from CreatePipeline has to be ready by the time
 * skinning is recorded.
 */
#include "Core/Profile.h"
#include "RHI/Resources.h"
#include "Renderer/MeshStore.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RayTracedMesh.h"
#include "Renderer/RootSignature.h"

#include <cstring>

namespace Engine {

using namespace RendererDetail;

namespace {

constexpr std::uint32_t kGroupVertices = 64;
constexpr std::uint32_t kRebuildAfter = 30; ///< Refits in a row before the ray-traced mesh is built anew.
constexpr D3D12_RESOURCE_STATES kPoseRead = D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER;
constexpr D3D12_RESOURCE_STATES kMeshRead =
    kPoseRead | D3D12_RESOURCE_STATE_INDEX_BUFFER | D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;

/// Collects state changes and issues them in one call.
class Barriers {
public:
    void Add(ID3D12Resource* resource, D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after) {
        m_Barriers.push_back(RHI::Transition(resource, before, after));
    }
    // Clears the list afterwards, so that one object serves several rounds. An empty round makes
    // no call.
    void Issue(ID3D12GraphicsCommandList4* list) {
        if (!m_Barriers.empty()) list->ResourceBarrier(static_cast<UINT>(m_Barriers.size()), m_Barriers.data());
        m_Barriers.clear();
    }

private:
    std::vector<D3D12_RESOURCE_BARRIER> m_Barriers;
};

} // namespace

void MeshStore::CreatePipeline(PipelineQueue& queue) {
    // The root signature is made once and kept when pipelines are queued again.
    if (!m_RootSignature) {
        // The order sets the indices 0 to 4 under which RecordSkinning binds the constants, the
        // vertices, the skin data, the matrices and the output.
        const D3D12_ROOT_PARAMETER parameters[] = {
            RootConstants(0, 4), RootView(D3D12_ROOT_PARAMETER_TYPE_SRV, 0), RootView(D3D12_ROOT_PARAMETER_TYPE_SRV, 1),
            RootView(D3D12_ROOT_PARAMETER_TYPE_SRV, 2), RootView(D3D12_ROOT_PARAMETER_TYPE_UAV, 0)};
        D3D12_ROOT_SIGNATURE_DESC desc;
        desc.NumParameters = std::size(parameters);
        desc.pParameters = parameters;
        m_RootSignature = CreateRootSignature(m_Context.Device(), desc, "Skinning Root Signature",
                                              "Skinning root signature serialization failed: ");
    }
    queue.Add(m_Pipeline,
              ComputePipelineDesc{"Skinning PSO", {"Skinning.hlsl", "CSMain", "cs_5_1", {}}, m_RootSignature.Get()});
}

// Only queues the work. Invalid or unskinned meshes and empty poses are ignored. All matrices
// share one palette, and a draw remembers where its own begin: after a mesh with 30 joints the
// next one starts at 30.
void MeshStore::Skin(MeshHandle mesh, std::span<const DirectX::XMFLOAT4X4> joints) {
    if (!m_Context.Meshes.IsValid(mesh) || !m_Context.Meshes.Entries[mesh].Skinned || joints.empty()) return;
    m_SkinnedDraws.push_back({mesh, static_cast<std::uint32_t>(m_SkinPalette.size())});
    m_SkinPalette.insert(m_SkinPalette.end(), joints.begin(), joints.end());
}

void MeshStore::RecordSkinning(FrameContext& frame) {
    if (m_SkinnedDraws.empty()) return;
    TraceScope scope("Skinning");
    ID3D12GraphicsCommandList4* list = m_Context.Commands.List.Get();
    constexpr std::uint64_t kMatrixBytes = sizeof(DirectX::XMFLOAT4X4);
    // Room for at least 256 matrices, 16 KiB, keeps small palettes from growing the buffer again
    // and again.
    frame.SkinPalette.Reserve(m_Context.Device(), std::max<std::uint64_t>(m_SkinPalette.size(), 256) * kMatrixBytes,
                              "Skin Palette", frame.Retire);
    std::memcpy(frame.SkinPalette.Data(), m_SkinPalette.data(), m_SkinPalette.size() * kMatrixBytes);

    // Last frame's vertices stay as the previous pose, for motion vectors.
    Barriers barriers;
    // A mesh that is skinned for the first time has no earlier pose in its vertex buffer, so it is
    // left out of the copy.
    const auto forPosedMeshes = [&](const auto& call) {
        for (const SkinnedDraw& draw : m_SkinnedDraws)
            if (MeshEntry& mesh = m_Context.Meshes.Entries[draw.Mesh]; mesh.SkinnedBefore) call(mesh);
    };
    // State changes for all meshes are gathered and issued together, before the first copy and
    // after the last, instead of around each one.
    forPosedMeshes([&](MeshEntry& mesh) {
        barriers.Add(mesh.VertexBuffer.Get(), kMeshRead, D3D12_RESOURCE_STATE_COPY_SOURCE);
        barriers.Add(mesh.PreviousPose.Get(), kPoseRead, D3D12_RESOURCE_STATE_COPY_DEST);
    });
    barriers.Issue(list);
    forPosedMeshes([&](MeshEntry& mesh) {
        list->CopyResource(mesh.PreviousPose.Get(), mesh.VertexBuffer.Get());
        mesh.SkinnedFrame = m_Context.FrameNumber;
        barriers.Add(mesh.VertexBuffer.Get(), D3D12_RESOURCE_STATE_COPY_SOURCE, kMeshRead);
        barriers.Add(mesh.PreviousPose.Get(), D3D12_RESOURCE_STATE_COPY_DEST, kPoseRead);
    });
    barriers.Issue(list);

    const auto moveAll = [&](D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after) {
        for (const SkinnedDraw& draw : m_SkinnedDraws)
            barriers.Add(m_Context.Meshes.Entries[draw.Mesh].VertexBuffer.Get(), before, after);
        barriers.Issue(list);
    };
    // The copies had to come first: from here on the shader overwrites the vertices they read.
    moveAll(kMeshRead, D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
    list->SetComputeRootSignature(m_RootSignature.Get());
    list->SetPipelineState(m_Pipeline.Get());
    for (const SkinnedDraw& draw : m_SkinnedDraws) {
        MeshEntry& mesh = m_Context.Meshes.Entries[draw.Mesh];
        // From the next frame on, this mesh's vertices are a pose worth saving.
        mesh.SkinnedBefore = true;
        const std::uint32_t constants[] = {mesh.VertexCount, 0, 0, 0};
        const D3D12_GPU_VIRTUAL_ADDRESS source = mesh.SkinSource->GetGPUVirtualAddress();
        list->SetComputeRoot32BitConstants(0, 4, constants, 0);
        list->SetComputeRootShaderResourceView(1, source);
        // The skin data lies in the same buffer, right behind the VertexCount source vertices.
        list->SetComputeRootShaderResourceView(2, source + std::uint64_t{mesh.VertexCount} * sizeof(MeshVertex));
        list->SetComputeRootShaderResourceView(3, frame.SkinPalette.Address() + draw.FirstMatrix * kMatrixBytes);
        list->SetComputeRootUnorderedAccessView(4, mesh.VertexView.BufferLocation);
        // Rounds up to whole groups: 130 vertices take 3 groups of 64, the last one partly filled.
        list->Dispatch((mesh.VertexCount + kGroupVertices - 1) / kGroupVertices, 1, 1);
        m_Context.Statistics.SkinnedVertices += mesh.VertexCount;
    }
    moveAll(D3D12_RESOURCE_STATE_UNORDERED_ACCESS, kMeshRead);
    m_Context.Statistics.SkinnedMeshes = static_cast<std::uint32_t>(m_SkinnedDraws.size());

    // Needs the finished vertices in a readable state, and the list of draws before it is cleared.
    if (m_Context.RayTracing) RefitSkinned();
    m_SkinnedDraws.clear();
    m_SkinPalette.clear();
}

void MeshStore::RefitSkinned() {
    for (const SkinnedDraw& draw : m_SkinnedDraws) {
        MeshEntry& mesh = m_Context.Meshes.Entries[draw.Mesh];
        if (!mesh.Blas) continue;
        // A refit keeps the tree's structure, which suits the mesh less the further it moves from
        // the pose it was built for. The counter makes 29 refits, then the 30th update a rebuild,
        // and starts again.
        const bool rebuild = ++mesh.Refits >= kRebuildAfter;
        if (rebuild) mesh.Refits = 0;
        RHI::UpdateBlas(m_Context.Commands.List.Get(), GeometryOf(mesh), mesh.Blas.Get(), mesh.BlasScratch.Get(),
                        rebuild);
    }
    // One wait after the loop covers all meshes, so their updates may overlap on the GPU, and rays
    // traced later find them complete.
    RHI::WaitForWrites(m_Context.Commands.List.Get());
}

} // namespace Engine
