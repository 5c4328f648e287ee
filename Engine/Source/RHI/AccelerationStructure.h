#pragma once

#include "RHI/SwapChain.h"

#include <span>
#include <vector>

namespace Engine::RHI {

/// Triangles of a mesh: positions are the first three floats of each vertex, indices have 32 bits.
struct BlasGeometry {
    D3D12_GPU_VIRTUAL_ADDRESS Vertices = 0;
    std::uint32_t VertexCount = 0, VertexStride = 0;
    D3D12_GPU_VIRTUAL_ADDRESS Indices = 0;
    std::uint32_t IndexCount = 0;
};

/// Records the build of a mesh's structure. The scratch buffer must live until the list has run, and for updates as
/// long as the structure.
ComPtr<ID3D12Resource> BuildBlas(ID3D12Device5* device, ID3D12GraphicsCommandList4* list, const BlasGeometry& geometry,
                                 ComPtr<ID3D12Resource>& scratch, const char* name, bool allowUpdate);
/// Refits a structure that allows it to its moved vertices, or builds it anew in place.
void UpdateBlas(ID3D12GraphicsCommandList4* list, const BlasGeometry& geometry, ID3D12Resource* structure,
                ID3D12Resource* scratch, bool rebuild);

/// The scene that rays meet: one instance a draw item. Grows as needed, and is refitted rather than rebuilt while most
/// instances keep their meshes.
class TopLevelAccelerationStructure {
public:
    /// Makes room. What it replaces goes to the retire list.
    void Reserve(ID3D12Device5* device, std::uint32_t count, RetireList& retire);
    /// Records the build; true when it was a refit. `frame` is the frame in flight whose instances these are.
    bool Build(ID3D12Device5* device, ID3D12GraphicsCommandList4* list,
               std::span<const D3D12_RAYTRACING_INSTANCE_DESC> instances, bool allowUpdate, std::uint32_t frame,
               RetireList& retire);

    D3D12_GPU_VIRTUAL_ADDRESS GetAddress() const { return m_Storage ? m_Storage->GetGPUVirtualAddress() : 0; }
    std::uint32_t GetCapacity() const { return m_Capacity; }

private:
    bool CanUpdate(std::span<const D3D12_RAYTRACING_INSTANCE_DESC> instances, bool allowUpdate) const;

    ComPtr<ID3D12Resource> m_Storage, m_Scratch;
    ComPtr<ID3D12Resource> m_InstanceBuffer; ///< A window for each frame in flight, which the GPU may still read.
    D3D12_RAYTRACING_INSTANCE_DESC* m_MappedInstances = nullptr;
    std::uint32_t m_Capacity = 0;
    bool m_LastAllowedUpdate = false;
    std::vector<D3D12_GPU_VIRTUAL_ADDRESS> m_LastMeshes;
    std::uint32_t m_Updates = 0; ///< In a row.
};

} // namespace Engine::RHI
