#pragma once

#include "Platform/Direct3D12/Memory.h"
#include "Platform/Direct3D12/Objects.h"
#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <span>

namespace SoftwareDevice {

class Resource;
using Platform::Shaders::ResourceView;
using Platform::Shaders::SamplerState;

/// What a render-target or depth view shows: slices of one mip level.
struct TargetView {
    Resource* Target = nullptr;
    UINT64 Serial = 0;
    std::byte* Data = nullptr; ///< the first slice's first row
    UINT64 SlicePitch = 0;
    UINT RowPitch = 0, Width = 0, Height = 0;
    DXGI_FORMAT Format = DXGI_FORMAT_UNKNOWN;
    UINT16 Level = 0, FirstSlice = 0, SliceCount = 0;
    bool ReadOnly = false;

    bool operator==(const TargetView&) const = default;
};

/// What the debug layer remembers of a descriptor that shaders see.
struct DescriptorNote {
    enum class Kind : UINT8 { Empty, Null, Constants, ShaderResource, UnorderedAccess, Sampler } What = Kind::Empty;
    Resource* Shown = nullptr;
    UINT64 Serial = 0;
    UINT16 FirstLevel = 0, LevelCount = 0, FirstSlice = 0, SliceCount = 0;
};

/// The bytes from one descriptor of a heap to the next.
UINT GetDescriptorSize(D3D12_DESCRIPTOR_HEAP_TYPE type);

/// Descriptors are the records that compiled shaders read; a handle is the address of one.
class DescriptorHeap final : public DeviceChild<ID3D12DescriptorHeap> {
public:
    DescriptorHeap(Device* device, const D3D12_DESCRIPTOR_HEAP_DESC& description, MemoryBlock memory);
    ~DescriptorHeap() override;

    SIZE_T GetStart() const { return SIZE_T(m_Memory.GetData()); }
    SIZE_T GetByteSize() const { return SIZE_T(m_Description.NumDescriptors) * GetDescriptorSize(m_Description.Type); }
    const D3D12_DESCRIPTOR_HEAP_DESC& GetDescription() const { return m_Description; }

    /// The note of the descriptor at an address inside this heap, and those behind it. Empty without the debug layer.
    std::span<DescriptorNote> GetNotes(SIZE_T address);

    D3D12_DESCRIPTOR_HEAP_DESC GetDesc() override { return m_Description; }
    D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() override { return {GetStart()}; }
    D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() override;

private:
    D3D12_DESCRIPTOR_HEAP_DESC m_Description;
    MemoryBlock m_Memory;
    std::vector<DescriptorNote> m_Notes;
};

// Views as records. A mistake in the description is put into words; the view is then a null view.
ResourceView MakeShaderView(Device& device, Resource* resource, const D3D12_SHADER_RESOURCE_VIEW_DESC* description,
                            DescriptorNote& note, std::string& mistake);
ResourceView MakeWritableView(Resource* resource, Resource* counter,
                              const D3D12_UNORDERED_ACCESS_VIEW_DESC* description, DescriptorNote& note,
                              std::string& mistake);
TargetView MakeTargetView(Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* description, std::string& mistake);
TargetView MakeDepthView(Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* description, std::string& mistake);
SamplerState MakeSampler(const D3D12_SAMPLER_DESC& description);
SamplerState MakeSampler(const D3D12_STATIC_SAMPLER_DESC& description);

} // namespace SoftwareDevice
