/*
 * Wraps the Direct3D 12 calls that make buffers, textures, views, barriers and descriptor heaps.
 * The Describe functions only fill in descriptions, and the Create functions turn such
 * descriptions into committed resources, checking each call with D3D_CHECK. The descriptor heap
 * keeps a stack of free place numbers and works out handles from a number by plain arithmetic. It
 * has to be created before anything is allocated from it.
 */
#include "RHI/Resources.h"

#include <stdexcept>

namespace Engine::RHI {

ComPtr<ID3D12Resource> CreateBuffer(ID3D12Device* device, std::uint64_t size, D3D12_HEAP_TYPE heapType,
                                    D3D12_RESOURCE_FLAGS flags, D3D12_RESOURCE_STATES initialState, const char* name) {
    D3D12_HEAP_PROPERTIES heap;
    heap.Type = heapType;
    D3D12_RESOURCE_DESC desc;
    desc.Dimension = D3D12_RESOURCE_DIMENSION_BUFFER;
    desc.Width = size;
    // Direct3D takes a buffer only as one row: height, depth, levels and samples are 1, the layout
    // is row-major, and the width is the size in bytes.
    desc.Height = 1;
    desc.DepthOrArraySize = 1;
    desc.MipLevels = 1;
    desc.SampleDesc.Count = 1;
    desc.Layout = D3D12_TEXTURE_LAYOUT_ROW_MAJOR;
    desc.Flags = flags;

    ComPtr<ID3D12Resource> buffer;
    D3D_CHECK(device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &desc, initialState, nullptr,
                                              IID_PPV_ARGS(&buffer)));
    if (name) buffer->SetName(name);
    return buffer;
}

// Resources in an upload heap have to start in GENERIC_READ and stay there, so they need no
// transitions.
ComPtr<ID3D12Resource> CreateUploadBuffer(ID3D12Device* device, std::uint64_t size, const char* name) {
    return CreateBuffer(device, size, D3D12_HEAP_TYPE_UPLOAD, D3D12_RESOURCE_FLAG_NONE,
                        D3D12_RESOURCE_STATE_GENERIC_READ, name);
}

D3D12_RESOURCE_DESC DescribeTexture(std::uint32_t width, std::uint32_t height, DXGI_FORMAT format,
                                    D3D12_RESOURCE_FLAGS flags, std::uint32_t mips, std::uint32_t slices) {
    D3D12_RESOURCE_DESC desc{};
    desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D;
    desc.Width = width;
    desc.Height = height;
    // Direct3D keeps both counts in 16 bits, so they must not exceed 65535. A level count of 0
    // asks for the full chain.
    desc.DepthOrArraySize = static_cast<UINT16>(slices);
    desc.MipLevels = static_cast<UINT16>(mips);
    desc.Format = format;
    desc.SampleDesc.Count = 1;
    desc.Flags = flags;
    return desc;
}

D3D12_SHADER_RESOURCE_VIEW_DESC DescribeView(DXGI_FORMAT format) {
    D3D12_SHADER_RESOURCE_VIEW_DESC desc{};
    desc.Format = format;
    desc.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    desc.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    // From level 0, one level, plane 0, no clamp. Smaller levels stay out of view even when the
    // texture has them.
    desc.Texture2D = {0, 1, 0, 0};
    return desc;
}

namespace {

// The clear value must be null unless the description allows a render target or depth; Direct3D
// refuses it otherwise.
ComPtr<ID3D12Resource> CreateClearedTexture(ID3D12Device* device, const D3D12_RESOURCE_DESC& desc,
                                            D3D12_RESOURCE_STATES initialState, const D3D12_CLEAR_VALUE* clear,
                                            const char* name) {
    D3D12_HEAP_PROPERTIES heap{};
    heap.Type = D3D12_HEAP_TYPE_DEFAULT;
    ComPtr<ID3D12Resource> texture;
    D3D_CHECK(device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &desc, initialState, clear,
                                              IID_PPV_ARGS(&texture)));
    texture->SetName(name);
    return texture;
}

} // namespace

ComPtr<ID3D12Resource> CreateTexture(ID3D12Device* device, const D3D12_RESOURCE_DESC& desc,
                                     D3D12_RESOURCE_STATES initialState, const char* name) {
    D3D12_CLEAR_VALUE black{};
    black.Format = desc.Format;
    // Only render targets may carry a clear value. Clearing to another colour than this black
    // still works, but can be slower.
    const bool drawn = (desc.Flags & D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET) != 0;
    return CreateClearedTexture(device, desc, initialState, drawn ? &black : nullptr, name);
}

ComPtr<ID3D12Resource> CreateDepthTexture(ID3D12Device* device, std::uint32_t width, std::uint32_t height,
                                          const char* name) {
    D3D12_CLEAR_VALUE far{};
    far.Format = DXGI_FORMAT_D32_FLOAT;
    far.DepthStencil = {0, 0};
    // The typeless format lets the same memory be written as D32_FLOAT and read by shaders as
    // R32_FLOAT. The clear value can't be typeless, so it names the depth format.
    return CreateClearedTexture(
        device, DescribeTexture(width, height, DXGI_FORMAT_R32_TYPELESS, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL),
        D3D12_RESOURCE_STATE_DEPTH_WRITE, &far, name);
}

// Only describes the barrier; the caller records it. The state before must be the one the resource
// is really in.
D3D12_RESOURCE_BARRIER Transition(ID3D12Resource* resource, D3D12_RESOURCE_STATES before, D3D12_RESOURCE_STATES after,
                                  std::uint32_t subresource) {
    D3D12_RESOURCE_BARRIER barrier{};
    barrier.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION;
    barrier.Transition = {resource, subresource, before, after};
    return barrier;
}

// The state stays the same: this only orders unordered access before and after it.
void WaitForWrites(ID3D12GraphicsCommandList* list, ID3D12Resource* resource) {
    D3D12_RESOURCE_BARRIER barrier{};
    barrier.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV;
    barrier.UAV.pResource = resource;
    list->ResourceBarrier(1, &barrier);
}

// Includes the rounding up to the alignment, so a buffer of 100 bytes counts as 65536.
std::uint64_t AllocationSize(ID3D12Device* device, ID3D12Resource* resource) {
    const D3D12_RESOURCE_DESC desc = resource->GetDesc();
    return device->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes;
}

// Descriptors from an earlier heap are void after this call, since the handles and the free list
// start over.
void DescriptorHeap::Create(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, std::uint32_t capacity,
                            bool shaderVisible, const char* name) {
    D3D12_DESCRIPTOR_HEAP_DESC desc;
    desc.Type = type;
    desc.NumDescriptors = capacity;
    desc.Flags = shaderVisible ? D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE : D3D12_DESCRIPTOR_HEAP_FLAG_NONE;
    D3D_CHECK(device->CreateDescriptorHeap(&desc, IID_PPV_ARGS(&m_Heap)));
    if (name) m_Heap->SetName(name);

    m_CpuStart = m_Heap->GetCPUDescriptorHandleForHeapStart();
    // Direct3D gives GPU handles only for shader-visible heaps, so the others keep 0.
    m_GpuStart = shaderVisible ? m_Heap->GetGPUDescriptorHandleForHeapStart() : D3D12_GPU_DESCRIPTOR_HANDLE{};
    m_DescriptorSize = device->GetDescriptorHandleIncrementSize(type);
    m_Capacity = capacity;
    m_ShaderVisible = shaderVisible;
    m_Free.clear();
    m_Free.reserve(capacity);
    // Pushed from high to low so that the lowest comes off first: a capacity of 3 gives 2, 1, 0,
    // and Allocate starts with 0.
    for (std::uint32_t i = capacity; i-- > 0;) m_Free.push_back(i);
}

Descriptor DescriptorHeap::Allocate() {
    if (m_Free.empty()) throw std::runtime_error("Descriptor heap is full.");
    const std::uint32_t index = m_Free.back();
    m_Free.pop_back();
    return At(index);
}

// Turns the handle back into its number: with a start of 1000 and a size of 32, 1096 is place 3.
// The handle must come from this heap and be given back once, after the GPU is done with it,
// because Allocate hands out the place freed last.
void DescriptorHeap::Free(D3D12_CPU_DESCRIPTOR_HANDLE descriptor) {
    m_Free.push_back(static_cast<std::uint32_t>((descriptor.ptr - m_CpuStart.ptr) / m_DescriptorSize));
}

// Neither looks at the free list nor compares the number with the capacity. An owner who lays out
// places by number must not also allocate them.
Descriptor DescriptorHeap::At(std::uint32_t index) const {
    const std::uint64_t offset = std::uint64_t{index} * m_DescriptorSize;
    return {{m_CpuStart.ptr + offset}, {m_ShaderVisible ? m_GpuStart.ptr + offset : 0}};
}

} // namespace Engine::RHI
