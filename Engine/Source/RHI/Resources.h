#pragma once

#include "RHI/Direct3D.h"

#include <vector>

namespace Engine::RHI {

/// A buffer with memory of its own. Sizes are taken as they are.
ComPtr<ID3D12Resource> CreateBuffer(ID3D12Device* device, std::uint64_t size, D3D12_HEAP_TYPE heapType,
                                    D3D12_RESOURCE_FLAGS flags, D3D12_RESOURCE_STATES initialState,
                                    const char* name = nullptr);
/// A buffer that the processor writes and the GPU reads.
ComPtr<ID3D12Resource> CreateUploadBuffer(ID3D12Device* device, std::uint64_t size, const char* name = nullptr);
D3D12_RESOURCE_DESC DescribeTexture(std::uint32_t width, std::uint32_t height, DXGI_FORMAT format,
                                    D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE, std::uint32_t mips = 1,
                                    std::uint32_t slices = 1);
/// How shaders see the largest level of a plain texture.
D3D12_SHADER_RESOURCE_VIEW_DESC DescribeView(DXGI_FORMAT format);
/// A texture with memory of its own. Render targets clear to black.
ComPtr<ID3D12Resource> CreateTexture(ID3D12Device* device, const D3D12_RESOURCE_DESC& desc,
                                     D3D12_RESOURCE_STATES initialState, const char* name);
/// A depth texture in DEPTH_WRITE that clears to the far side of reversed depth.
ComPtr<ID3D12Resource> CreateDepthTexture(ID3D12Device* device, std::uint32_t width, std::uint32_t height,
                                          const char* name);

/// Takes a resource, or one part of it, from one state to another.
D3D12_RESOURCE_BARRIER Transition(ID3D12Resource* resource, D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after,
                                  std::uint32_t subresource = D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES);
/// Lets what follows on the list see what shaders wrote so far, to one resource or to any.
void WaitForWrites(ID3D12GraphicsCommandList* list, ID3D12Resource* resource = nullptr);

/// The memory that a resource takes.
std::uint64_t AllocationSize(ID3D12Device* device, ID3D12Resource* resource);

/// Where a view lies, for the processor and for the GPU (0 in a heap that shaders don't see).
struct Descriptor {
    D3D12_CPU_DESCRIPTOR_HANDLE Cpu{};
    D3D12_GPU_DESCRIPTOR_HANDLE Gpu{};
};

/// A descriptor heap whose places are handed out one by one.
class DescriptorHeap {
public:
    /// Makes the heap, or makes it anew with every place free.
    void Create(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, std::uint32_t capacity, bool shaderVisible,
                const char* name = nullptr);

    /// Throws when every place is taken.
    Descriptor Allocate();
    void Free(D3D12_CPU_DESCRIPTOR_HANDLE descriptor);
    bool IsFull() const { return m_Free.empty(); }

    /// A place by its number, for heaps whose owner lays them out.
    Descriptor At(std::uint32_t index) const;
    D3D12_CPU_DESCRIPTOR_HANDLE Cpu(std::uint32_t index) const { return At(index).Cpu; }

    ID3D12DescriptorHeap* Get() const { return m_Heap.Get(); }
    std::uint32_t GetCapacity() const { return m_Capacity; }
    std::uint32_t GetDescriptorSize() const { return m_DescriptorSize; }

private:
    ComPtr<ID3D12DescriptorHeap> m_Heap;
    D3D12_CPU_DESCRIPTOR_HANDLE m_CpuStart{};
    D3D12_GPU_DESCRIPTOR_HANDLE m_GpuStart{};
    std::uint32_t m_DescriptorSize = 0;
    std::uint32_t m_Capacity = 0;
    bool m_ShaderVisible = false;
    std::vector<std::uint32_t> m_Free; ///< The next one to hand out is last.
};

} // namespace Engine::RHI
