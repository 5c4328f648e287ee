/*
 * Takes meshes from vertex data to GPU buffers and back out again. Create fills a staging buffer
 * and a table entry, then either records the copy at once or queues it for UploadQueued, which
 * records it into the frame's command list. Release empties the entry but parks its contents in a
 * retired list, and CollectRetired gives the descriptor slots and the handle back once the GPU has
 * passed the fence. All of this works on the mesh table in the render context, so a handle is an
 * index there and is reused only after that last step.
 */
#include "Renderer/MeshStore.h"

#include "Core/Log.h"
#include "Core/Profile.h"
#include "RHI/Resources.h"
#include "Renderer/MeshLevels.h"
#include "Renderer/RayTracedMesh.h"

#include <algorithm>
#include <cstring>

namespace Engine {

using namespace DirectX;

namespace {

constexpr std::size_t kMaxLods = 7;
constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
// One combined state for input assembly and shader reads, so no barrier is needed when a mesh is
// used both ways.
constexpr D3D12_RESOURCE_STATES kMeshRead =
    D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER | D3D12_RESOURCE_STATE_INDEX_BUFFER | kShaderRead;

/// Shaders read raw buffers 16 bytes at a time, so the last ones must be whole.
std::uint64_t ViewBytes(std::uint64_t bytes) {
    // 20 bytes become 32 and 0 becomes 16, so even an empty mesh gets a buffer that can be
    // created.
    return std::max<std::uint64_t>(RHI::AlignUp(bytes, 16), 16);
}

RendererDetail::Bounds BoundsOfMesh(std::span<const MeshVertex> vertices) {
    std::vector<XMFLOAT3> points;
    points.reserve(vertices.size());
    for (const MeshVertex& vertex : vertices) points.push_back(vertex.Position);
    return RendererDetail::BoundsOf(points);
}

} // namespace

// The handle is valid on return either way, but a queued mesh has no contents on the GPU until
// UploadQueued has recorded its copy.
MeshHandle MeshStore::Create(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                             std::span<const MeshSkin> skin, std::string_view name, bool queued) {
    MeshUpload upload = CreateBuffers(vertices, indices, skin, name);
    const MeshHandle mesh = upload.Mesh;
    if (queued) {
        m_Context.Meshes.Uploads.push_back(std::move(upload));
        return mesh;
    }
    // Scratch and staging are let go when this returns, so the immediate path counts on RunUpload
    // having finished the GPU work by then.
    ComPtr<ID3D12Resource> scratch;
    m_Context.RunUpload([&](ID3D12GraphicsCommandList4* list) {
        RecordUpload(list, m_Context.Meshes.Entries[mesh], upload.Staging.Get(), scratch);
    });
    return mesh;
}

// Creates the buffers, fills the staging memory and enters the mesh in the table, without
// recording any GPU work. The staging order is vertices, indices, skin; RecordUpload derives its
// offsets from it.
MeshUpload MeshStore::CreateBuffers(std::span<const MeshVertex> vertices, std::span<const std::uint32_t> indices,
                                    std::span<const MeshSkin> skin, std::string_view name) {
    const std::string debugName(name);
    const std::uint64_t vertexBytes = vertices.size_bytes(), indexBytes = indices.size_bytes();
    const auto createBuffer = [this](std::uint64_t size, D3D12_RESOURCE_FLAGS flags, D3D12_RESOURCE_STATES state,
                                     const char* bufferName) {
        return RHI::CreateBuffer(m_Context.Device(), ViewBytes(size), D3D12_HEAP_TYPE_DEFAULT, flags, state,
                                 bufferName);
    };

    MeshEntry mesh;
    mesh.Valid = true;
    mesh.Skinned = !skin.empty();
    mesh.VertexCount = static_cast<std::uint32_t>(vertices.size());
    mesh.IndexCount = static_cast<std::uint32_t>(indices.size());
    mesh.VertexBuffer =
        createBuffer(vertexBytes, mesh.Skinned ? D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS : D3D12_RESOURCE_FLAG_NONE,
                     D3D12_RESOURCE_STATE_COPY_DEST, debugName.c_str());
    mesh.IndexBuffer =
        createBuffer(indexBytes, D3D12_RESOURCE_FLAG_NONE, D3D12_RESOURCE_STATE_COPY_DEST, debugName.c_str());
    // The views hold the exact sizes, not the rounded ones, because RecordUpload takes the copy
    // lengths from them.
    mesh.VertexView = {mesh.VertexBuffer->GetGPUVirtualAddress(), static_cast<UINT>(vertexBytes), sizeof(MeshVertex)};
    mesh.IndexView = {mesh.IndexBuffer->GetGPUVirtualAddress(), static_cast<UINT>(indexBytes), DXGI_FORMAT_R32_UINT};
    mesh.Bytes = vertexBytes + indexBytes;
    mesh.TexelDensity = TexelDensity(vertices, indices);
    mesh.Box = BoundsOfMesh(vertices);
    // Shaders may write a skinned mesh's vertex buffer, so the vertices as delivered are kept in a
    // second buffer, followed by the skin data.
    if (mesh.Skinned) {
        mesh.SkinSource = createBuffer(vertexBytes + skin.size_bytes(), D3D12_RESOURCE_FLAG_NONE,
                                       D3D12_RESOURCE_STATE_COPY_DEST, "Skin Source");
        mesh.PreviousPose = createBuffer(vertexBytes, D3D12_RESOURCE_FLAG_NONE,
                                         D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER, "Skin Previous Pose");
        mesh.PreviousView = {mesh.PreviousPose->GetGPUVirtualAddress(), static_cast<UINT>(vertexBytes),
                             sizeof(MeshVertex)};
        // Two more vertex copies, in the skin source and the previous pose. With 100 KB of
        // vertices, 50 of indices and 20 of skin the total is 150 + 20 + 200 = 370 KB.
        mesh.Bytes += skin.size_bytes() + 2 * vertexBytes;
    }

    MeshUpload upload;
    const std::uint64_t stagingBytes = std::max<std::uint64_t>(vertexBytes + indexBytes + skin.size_bytes(), 4);
    ComPtr<ID3D12Resource> staging = RHI::CreateUploadBuffer(m_Context.Device(), stagingBytes, "Mesh Staging");
    // An empty range tells the driver that the CPU won't read this memory.
    const D3D12_RANGE noRead{};
    std::byte* mapped = nullptr;
    D3D_CHECK(staging->Map(0, &noRead, reinterpret_cast<void**>(&mapped)));
    const auto copy = [&mapped](const void* data, std::size_t bytes) {
        // An empty span may have a null pointer, which memcpy must not be given.
        if (bytes) std::memcpy(mapped, data, bytes);
        mapped += bytes;
    };
    copy(vertices.data(), vertexBytes);
    copy(indices.data(), indexBytes);
    copy(skin.data(), skin.size_bytes());
    staging->Unmap(0, nullptr);
    upload.Staging = std::move(staging);

    mesh.VertexSlot = m_Context.Bindless.Allocate();
    mesh.IndexSlot = m_Context.Bindless.Allocate();
    m_Context.Bindless.SetBuffer(mesh.VertexSlot, mesh.VertexBuffer.Get(), ViewBytes(vertexBytes));
    m_Context.Bindless.SetBuffer(mesh.IndexSlot, mesh.IndexBuffer.Get(), ViewBytes(indexBytes));

    ++m_Context.Meshes.Count;
    m_Context.Meshes.Bytes += mesh.Bytes;
    // Handles enter the free list only in CollectRetired, so a reused one no longer has GPU work
    // pending on its old mesh.
    if (m_Context.Meshes.Free.empty()) {
        upload.Mesh = static_cast<MeshHandle>(m_Context.Meshes.Entries.size());
        m_Context.Meshes.Entries.push_back(std::move(mesh));
    } else {
        upload.Mesh = m_Context.Meshes.Free.back();
        m_Context.Meshes.Free.pop_back();
        m_Context.Meshes.Entries[upload.Mesh] = std::move(mesh);
    }
    return upload;
}

// Records the copies, then the barriers, then the ray tracing build if one is needed. The staging
// buffer, and scratch if it was set, must outlive the GPU's work on this list.
void MeshStore::RecordUpload(ID3D12GraphicsCommandList4* list, MeshEntry& mesh, ID3D12Resource* staging,
                             ComPtr<ID3D12Resource>& scratch) {
    const std::uint64_t vertexBytes = mesh.VertexView.SizeInBytes, indexBytes = mesh.IndexView.SizeInBytes;
    std::vector<D3D12_RESOURCE_BARRIER> barriers{
        RHI::Transition(mesh.VertexBuffer.Get(), D3D12_RESOURCE_STATE_COPY_DEST, kMeshRead),
        RHI::Transition(mesh.IndexBuffer.Get(), D3D12_RESOURCE_STATE_COPY_DEST, kMeshRead)};
    if (vertexBytes) list->CopyBufferRegion(mesh.VertexBuffer.Get(), 0, staging, 0, vertexBytes);
    if (indexBytes) list->CopyBufferRegion(mesh.IndexBuffer.Get(), 0, staging, vertexBytes, indexBytes);
    if (mesh.SkinSource) {
        list->CopyBufferRegion(mesh.SkinSource.Get(), 0, staging, 0, vertexBytes);
        // Skips the indices: with 100 KB of vertices and 50 of indices it reads from 150 and
        // writes at 100. The length comes from the vertex count, so the skin must have one element
        // for each vertex.
        list->CopyBufferRegion(mesh.SkinSource.Get(), vertexBytes, staging, vertexBytes + indexBytes,
                               sizeof(MeshSkin) * std::uint64_t{mesh.VertexCount});
        barriers.push_back(RHI::Transition(mesh.SkinSource.Get(), D3D12_RESOURCE_STATE_COPY_DEST,
                                           D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE));
    }
    // Must follow the copies, which need the copy state, and precede the build below, which reads
    // the buffers as shader resources.
    list->ResourceBarrier(static_cast<UINT>(barriers.size()), barriers.data());

    // Without an effect that sends rays, a large mesh would hold the frame up for nothing.
    if (m_Context.RayTracing && RendererDetail::SendsRays(m_Context.Settings.RayTracing) && mesh.IndexCount > 0)
        scratch = RendererDetail::BuildRayTracedMesh(m_Context.Device(), list, m_Context.Meshes, mesh,
                                                     RendererDetail::GeometryOf(mesh));
}

void MeshStore::UploadQueued(FrameContext& frame) {
    if (m_Context.Meshes.Uploads.empty()) return;
    TraceScope scope("Queued mesh uploads");
    for (MeshUpload& upload : m_Context.Meshes.Uploads) {
        ComPtr<ID3D12Resource> scratch;
        RecordUpload(m_Context.Commands.List.Get(), m_Context.Meshes.Entries[upload.Mesh], upload.Staging.Get(),
                     scratch);
        // The list has only been recorded, so the frame keeps staging and scratch alive until its
        // GPU work is over.
        frame.Retire.push_back(std::move(upload.Staging));
        if (scratch) frame.Retire.push_back(std::move(scratch));
    }
    m_Context.Meshes.Uploads.clear();
}

// Handles are given out in order, so this has to run on an empty table for the plane, cube and
// sphere to land on their fixed numbers.
void MeshStore::CreateBuiltin() {
    const auto create = [this](const MeshShape& shape, const char* name) {
        Create(shape.Vertices, shape.Indices, {}, name, false);
    };
    create(MakePlane(), "Plane");
    create(MakeCube(), "Cube");
    create(MakeSphere(), "Sphere");
    // From fine to coarse, 768, 192 and 48 triangles, because ChooseMeshLevel takes the last level
    // within its tolerance.
    for (const int cells : {8, 4, 2}) {
        const CoarseSphere sphere = MakeCoarseSphere(cells);
        const MeshHandle mesh =
            Create(sphere.Shape.Vertices, sphere.Shape.Indices, {}, fmt::format("Sphere {}", cells), false);
        m_Context.Meshes.Entries[kSphereMesh].Lods.push_back({mesh, sphere.Error});
    }
}

// Replaces the whole list. Skinned meshes are refused both as the owner and as a level, and a
// level that doesn't qualify is skipped without ending the loop.
void MeshStore::SetLods(MeshHandle handle, std::span<const MeshLevel> levels) {
    if (!m_Context.Meshes.IsOwned(handle) || m_Context.Meshes.Entries[handle].Skinned) return;
    std::vector<MeshLevel>& lods = m_Context.Meshes.Entries[handle].Lods;
    lods.clear();
    std::size_t number = 0;
    for (const MeshLevel& level : levels) {
        ++number;
        if (lods.size() == kMaxLods || level.Mesh == handle || !m_Context.Meshes.IsOwned(level.Mesh) ||
            m_Context.Meshes.Entries[level.Mesh].Skinned) {
            Log(LogLevel::Warn, LogCategory::Renderer,
                "SetMeshLods: level {} of mesh {} skipped (invalid, or more than {})", number, handle, kMaxLods);
            continue;
        }
        // Errors never fall from one level to the next: 0.01, 0.005, 0.03 are stored as 0.01,
        // 0.01, 0.03.
        lods.push_back({level.Mesh, std::max(level.Error, lods.empty() ? 0 : lods.back().Error)});
    }
}

// Releases a mesh and its coarser levels with it. A handle that isn't owned is ignored, so a level
// already released does no harm here.
void MeshStore::Release(MeshHandle handle) {
    if (!m_Context.Meshes.IsOwned(handle)) return;
    // A copy still queued would otherwise be recorded into the emptied entry.
    std::erase_if(m_Context.Meshes.Uploads, [handle](const MeshUpload& upload) { return upload.Mesh == handle; });
    std::erase_if(m_SkinnedDraws, [handle](const SkinnedDraw& draw) { return draw.Mesh == handle; });
    // The newest fence value among the frames: with 41 and 42 the mesh is kept until 42 has
    // completed.
    std::uint64_t fence = 0;
    for (const FrameContext& frame : m_Context.Commands.Frames) fence = std::max(fence, frame.FenceValue);

    MeshEntry& mesh = m_Context.Meshes.Entries[handle];
    // Moved out first, because the entry is emptied before the levels are released.
    const std::vector<MeshLevel> lods = std::move(mesh.Lods);
    --m_Context.Meshes.Count;
    m_Context.Meshes.Bytes -= mesh.Bytes;
    m_Context.Meshes.BlasBytes -= mesh.BlasBytes;
    // Leaves an empty entry in the table; its handle isn't free yet, so Create can't hand it out.
    m_Context.Meshes.Retired.push_back({fence, handle, std::exchange(mesh, {})});
    for (const MeshLevel& level : lods) Release(level.Mesh);
}

void MeshStore::CollectRetired() {
    if (m_Context.Meshes.Retired.empty()) return;
    const std::uint64_t completed = m_Context.Queue->GetCompletedValue();
    // The predicate also does the freeing, and erasing the element then drops the last references
    // held here to its buffers.
    std::erase_if(m_Context.Meshes.Retired, [&](const RetiredMesh& retired) {
        if (retired.FenceValue > completed) return false;
        m_Context.Bindless.Free(retired.Entry.VertexSlot);
        m_Context.Bindless.Free(retired.Entry.IndexSlot);
        m_Context.Meshes.Free.push_back(retired.Mesh);
        return true;
    });
}

} // namespace Engine
