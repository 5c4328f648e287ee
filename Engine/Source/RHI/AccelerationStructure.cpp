/*
 * Records the GPU builds of ray tracing acceleration structures: bottom-level ones from the
 * triangles of a mesh, and the top-level one from a span of instances. A mesh gets its structure
 * from BuildBlas, and UpdateBlas later refits or rebuilds it in the same memory, which works only
 * if it was first built with updates allowed. The top-level class keeps one storage, one scratch
 * and one mapped instance buffer; Build grows them through Reserve, copies the instances into the
 * window of the current frame, and lets CanUpdate choose between a refit and a full build. That
 * choice rests on what the previous Build remembered, so the order of steps inside Build matters.
 */
#include "RHI/AccelerationStructure.h"

#include "RHI/Resources.h"

#include <algorithm>
#include <cstring>

namespace Engine::RHI {

namespace {

using Inputs = D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS;
using PrebuildInfo = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_PREBUILD_INFO;

constexpr auto kFastTrace = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_PREFER_FAST_TRACE;
constexpr auto kFastBuild = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_PREFER_FAST_BUILD;
constexpr auto kAllowUpdate = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_ALLOW_UPDATE;
constexpr auto kPerformUpdate = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_PERFORM_UPDATE;

/// Refits lose quality; after this many in a row a full build follows.
constexpr std::uint32_t kMaxUpdates = 60;

// BuildBlas and UpdateBlas both describe their triangles here, so a refit sees the same formats
// and flags as the build it starts from, which D3D12 demands. The opaque flag means that any-hit
// shaders don't run for these triangles unless a ray or an instance overrides it.
D3D12_RAYTRACING_GEOMETRY_DESC Describe(const BlasGeometry& geometry) {
    D3D12_RAYTRACING_GEOMETRY_DESC desc;
    desc.Type = D3D12_RAYTRACING_GEOMETRY_TYPE_TRIANGLES;
    desc.Flags = D3D12_RAYTRACING_GEOMETRY_FLAG_OPAQUE;
    desc.Triangles.IndexFormat = DXGI_FORMAT_R32_UINT;
    desc.Triangles.VertexFormat = DXGI_FORMAT_R32G32B32_FLOAT;
    desc.Triangles.IndexCount = geometry.IndexCount;
    desc.Triangles.VertexCount = geometry.VertexCount;
    desc.Triangles.IndexBuffer = geometry.Indices;
    desc.Triangles.VertexBuffer = {geometry.Vertices, geometry.VertexStride};
    return desc;
}

// D3D12 wants unordered access allowed on the buffers that hold acceleration structures as well as
// on their scratch memory, so both kinds are created here and differ only in their state.
ComPtr<ID3D12Resource> CreateGpuBuffer(ID3D12Device* device, std::uint64_t size, D3D12_RESOURCE_STATES state,
                                       const char* name) {
    return CreateBuffer(device, size, D3D12_HEAP_TYPE_DEFAULT, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS, state, name);
}

} // namespace

ComPtr<ID3D12Resource> BuildBlas(ID3D12Device5* device, ID3D12GraphicsCommandList4* list, const BlasGeometry& geometry,
                                 ComPtr<ID3D12Resource>& scratch, const char* name, bool allowUpdate) {
    const D3D12_RAYTRACING_GEOMETRY_DESC desc = Describe(geometry);
    D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC build{};
    build.Inputs.Type = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_BOTTOM_LEVEL;
    // A structure that will be refitted or rebuilt favours a cheap build; one that is built once
    // favours fast rays. UpdateBlas repeats the first combination, so the two places must change
    // together.
    build.Inputs.Flags = allowUpdate ? kAllowUpdate | kFastBuild : kFastTrace;
    build.Inputs.NumDescs = 1;
    build.Inputs.pGeometryDescs = &desc;
    PrebuildInfo info;
    device->GetRaytracingAccelerationStructurePrebuildInfo(&build.Inputs, &info);

    ComPtr<ID3D12Resource> structure = CreateGpuBuffer(device, info.ResultDataMaxSizeInBytes,
                                                       D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE, name);
    // UpdateBlas uses this same scratch buffer for refits and for rebuilds, so it has to hold the
    // larger of the two needs. Without updates the second size counts as 0.
    const std::uint64_t scratchSize =
        std::max(info.ScratchDataSizeInBytes, allowUpdate ? info.UpdateScratchDataSizeInBytes : 0);
    scratch = CreateGpuBuffer(device, scratchSize, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, "BLAS Scratch");

    build.DestAccelerationStructureData = structure->GetGPUVirtualAddress();
    build.ScratchAccelerationStructureData = scratch->GetGPUVirtualAddress();
    list->BuildRaytracingAccelerationStructure(&build, 0, nullptr);
    // The build is a GPU write, so the wait is recorded before the caller can add commands that
    // read the structure.
    WaitForWrites(list, structure.Get());
    return structure;
}

// The storage keeps the size that BuildBlas gave it, so the geometry must not outgrow the first
// one; for a refit the vertex and index counts have to be unchanged, and only positions may move.
// Unlike BuildBlas this records no wait for the writes, which leaves the ordering before later
// reads to the caller.
void UpdateBlas(ID3D12GraphicsCommandList4* list, const BlasGeometry& geometry, ID3D12Resource* structure,
                ID3D12Resource* scratch, bool rebuild) {
    const D3D12_RAYTRACING_GEOMETRY_DESC desc = Describe(geometry);
    D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC build{};
    build.Inputs.Type = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_BOTTOM_LEVEL;
    build.Inputs.Flags = kAllowUpdate | kFastBuild;
    if (!rebuild) build.Inputs.Flags |= kPerformUpdate;
    build.Inputs.NumDescs = 1;
    build.Inputs.pGeometryDescs = &desc;
    build.DestAccelerationStructureData = structure->GetGPUVirtualAddress();
    // A refit reads the old structure and writes over it, so source and destination are the same
    // address. A rebuild ignores the old content and takes no source.
    build.SourceAccelerationStructureData = rebuild ? 0 : structure->GetGPUVirtualAddress();
    build.ScratchAccelerationStructureData = scratch->GetGPUVirtualAddress();
    list->BuildRaytracingAccelerationStructure(&build, 0, nullptr);
}

void TopLevelAccelerationStructure::Reserve(ID3D12Device5* device, std::uint32_t count, RetireList& retire) {
    if (m_Storage && m_Capacity >= count) return;
    // The three buffers are created together, so the storage stands for all of them here. Frames
    // in flight may still read them, so they are handed on rather than released.
    if (m_Storage) {
        retire.push_back(std::move(m_Storage));
        retire.push_back(std::move(m_Scratch));
        retire.push_back(std::move(m_InstanceBuffer));
    }
    // Doubling keeps slow growth from reallocating each time: at a capacity of 256, a count of 300
    // gives 512, while a count of 1000 gives 1000. The first call gives at least 256, even for a
    // count of 0.
    m_Capacity = std::max({count, m_Capacity * 2, 256u});
    // The new storage holds no structure yet, so the next Build must not refit from it.
    m_LastAllowedUpdate = false;

    std::uint64_t storage = 0, scratch = 0;
    // Build may be called with or without updates allowed on the same buffers, so they are sized
    // for the larger result of both flag sets, at full capacity.
    for (const auto flags : {kFastTrace, kFastTrace | kAllowUpdate}) {
        Inputs inputs{};
        inputs.Type = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_TOP_LEVEL;
        inputs.Flags = flags;
        inputs.NumDescs = m_Capacity;
        PrebuildInfo info;
        device->GetRaytracingAccelerationStructurePrebuildInfo(&inputs, &info);
        storage = std::max(storage, info.ResultDataMaxSizeInBytes);
        scratch = std::max({scratch, info.ScratchDataSizeInBytes, info.UpdateScratchDataSizeInBytes});
    }
    m_Storage = CreateGpuBuffer(device, storage, D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE, "TLAS");
    m_Scratch = CreateGpuBuffer(device, scratch, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, "TLAS Scratch");
    const std::uint64_t instances = std::uint64_t{m_Capacity} * kFramesInFlight;
    m_InstanceBuffer = CreateUploadBuffer(device, instances * sizeof(D3D12_RAYTRACING_INSTANCE_DESC), "TLAS Instances");
    const D3D12_RANGE noRead{};
    // The buffer stays mapped, and Build writes through this pointer. The empty range declares
    // that the CPU reads nothing back.
    D3D_CHECK(m_InstanceBuffer->Map(0, &noRead, reinterpret_cast<void**>(&m_MappedInstances)));
}

// A refit needs a previous build that allowed updates and the same number of instances. The count
// of refits ends a run: after 60 of them the next build is a full one.
bool TopLevelAccelerationStructure::CanUpdate(std::span<const D3D12_RAYTRACING_INSTANCE_DESC> instances,
                                              bool allowUpdate) const {
    if (!allowUpdate || !m_LastAllowedUpdate || instances.empty() || instances.size() != m_LastMeshes.size() ||
        m_Updates >= kMaxUpdates)
        return false;
    std::size_t changed = 0;
    for (std::size_t i = 0; i < instances.size(); ++i) changed += instances[i].AccelerationStructure != m_LastMeshes[i];
    // At most a quarter of the instances may have changed their mesh: of 100, 25 changes still
    // allow a refit and 26 don't.
    return instances.size() >= 4 * changed;
}

bool TopLevelAccelerationStructure::Build(ID3D12Device5* device, ID3D12GraphicsCommandList4* list,
                                          std::span<const D3D12_RAYTRACING_INSTANCE_DESC> instances, bool allowUpdate,
                                          std::uint32_t frame, RetireList& retire) {
    Reserve(device, static_cast<std::uint32_t>(instances.size()), retire);
    // Each frame in flight writes its own window, so instances that the GPU still reads stay
    // untouched. With a capacity of 256, frame 1 starts at element 256; the frame must be below
    // kFramesInFlight.
    const std::uint64_t window = std::uint64_t{frame} * m_Capacity;
    if (!instances.empty()) std::memcpy(m_MappedInstances + window, instances.data(), instances.size_bytes());

    // This has to come after Reserve, which may rule out a refit, and before m_LastMeshes is
    // overwritten, since it compares against the previous meshes.
    const bool update = CanUpdate(instances, allowUpdate);
    m_LastMeshes.clear();
    for (const D3D12_RAYTRACING_INSTANCE_DESC& instance : instances)
        m_LastMeshes.push_back(instance.AccelerationStructure);

    D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC build{};
    build.Inputs.Type = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_TOP_LEVEL;
    build.Inputs.Flags = kFastTrace;
    if (allowUpdate) build.Inputs.Flags |= kAllowUpdate;
    if (update) build.Inputs.Flags |= kPerformUpdate;
    // With no instances an empty structure is still built, so there is something valid to trace
    // against.
    build.Inputs.NumDescs = static_cast<UINT>(instances.size());
    build.Inputs.InstanceDescs =
        m_InstanceBuffer->GetGPUVirtualAddress() + window * sizeof(D3D12_RAYTRACING_INSTANCE_DESC);
    build.DestAccelerationStructureData = m_Storage->GetGPUVirtualAddress();
    build.SourceAccelerationStructureData = update ? m_Storage->GetGPUVirtualAddress() : 0;
    build.ScratchAccelerationStructureData = m_Scratch->GetGPUVirtualAddress();
    list->BuildRaytracingAccelerationStructure(&build, 0, nullptr);
    WaitForWrites(list, m_Storage.Get());

    m_LastAllowedUpdate = allowUpdate;
    m_Updates = update ? m_Updates + 1 : 0;
    return update;
}

} // namespace Engine::RHI
