#pragma once

#include "Platform/Direct3D12/Memory.h"
#include "Platform/Direct3D12/Objects.h"
#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <map>
#include <memory>

namespace SoftwareDevice {

using Platform::Shaders::TextureLevel;

class SceneStructure;

/// Where the texels of a texture lie inside its memory: mip level by mip level, each with all its array slices. Rows
/// and columns are padded to whole 4 x 2 blocks, so that the output merger never splits one.
struct TextureLayout {
    std::vector<TextureLevel> Levels; ///< Data counts from the texture's start
    UINT64 Size = 0;

    static TextureLayout Make(const D3D12_RESOURCE_DESC& description);
};

/// A description with its zeros filled in: the mip count and the sample count.
D3D12_RESOURCE_DESC Complete(const D3D12_RESOURCE_DESC& description);

/// What is wrong with a description, or null.
const char* FindMistake(const D3D12_RESOURCE_DESC& description);

/// Bytes that a resource takes in a heap, without rounding.
UINT64 GetResourceSize(const D3D12_RESOURCE_DESC& description);

/// One subresource as copies see it.
struct SubresourceSize {
    UINT Width = 0, Height = 0, Depth = 0;
    UINT Rows = 0;       ///< rows of texels or of 4 x 4 blocks
    UINT64 RowBytes = 0; ///< bytes of a row without padding
};
SubresourceSize GetSubresourceSize(const D3D12_RESOURCE_DESC& description, UINT subresource);

class Heap final : public DeviceChild<ID3D12Heap> {
public:
    Heap(Device* device, const D3D12_HEAP_DESC& description, MemoryBlock memory);
    ~Heap() override;

    std::byte* GetData() const { return m_Memory.GetData(); }
    D3D12_HEAP_DESC GetDesc() override { return m_Description; }

private:
    D3D12_HEAP_DESC m_Description;
    MemoryBlock m_Memory;
};

class Resource final : public DeviceChild<ID3D12Resource> {
public:
    /// A resource with its own memory, or one placed in a heap (which it then keeps alive).
    Resource(Device* device, const D3D12_RESOURCE_DESC& description, const D3D12_HEAP_PROPERTIES& heapProperties,
             D3D12_HEAP_FLAGS heapFlags, D3D12_RESOURCE_STATES state, MemoryBlock memory, Heap* heap, UINT64 offset);
    ~Resource() override;

    const D3D12_RESOURCE_DESC& GetDescription() const { return m_Description; }
    bool IsBuffer() const { return m_Description.Dimension == D3D12_RESOURCE_DIMENSION_BUFFER; }
    bool Is3D() const { return m_Description.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE3D; }
    UINT GetArraySize() const { return Is3D() ? 1 : m_Description.DepthOrArraySize; }
    UINT GetSubresourceCount() const { return m_Description.MipLevels * GetArraySize(); }

    std::byte* GetData() const { return m_Data; }
    UINT64 GetSize() const { return m_Size; }
    D3D12_HEAP_TYPE GetHeapType() const { return m_HeapProperties.Type; }

    /// The table of mip levels that views point into; it never moves.
    const std::vector<TextureLevel>& GetLevels() const { return m_Layout.Levels; }
    std::byte* GetSlice(UINT level, UINT slice) const {
        return m_Layout.Levels[level].Data + slice * m_Layout.Levels[level].SlicePitch;
    }

    /// The states as of the last executed barrier, one a subresource. Only the debug layer and the queue use them.
    std::vector<D3D12_RESOURCE_STATES>& GetStates() { return m_States; }

    /// The acceleration structures that live in this buffer, by their offsets.
    std::map<UINT64, std::shared_ptr<SceneStructure>>& GetStructures() { return m_Structures; }

    HRESULT Map(UINT subresource, const D3D12_RANGE* readRange, void** data) override;
    void Unmap(UINT subresource, const D3D12_RANGE* writtenRange) override;
    D3D12_RESOURCE_DESC GetDesc() override { return m_Description; }
    D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() override { return IsBuffer() ? UINT64(m_Data) : 0; }
    HRESULT GetHeapProperties(D3D12_HEAP_PROPERTIES* properties, D3D12_HEAP_FLAGS* flags) override;

private:
    D3D12_RESOURCE_DESC m_Description;
    D3D12_HEAP_PROPERTIES m_HeapProperties;
    D3D12_HEAP_FLAGS m_HeapFlags;
    MemoryBlock m_Memory;
    ComPtr<ID3D12Heap> m_Heap;
    std::byte* m_Data = nullptr;
    UINT64 m_Size = 0;
    TextureLayout m_Layout;
    std::vector<D3D12_RESOURCE_STATES> m_States;
    std::map<UINT64, std::shared_ptr<SceneStructure>> m_Structures;
};

} // namespace SoftwareDevice
