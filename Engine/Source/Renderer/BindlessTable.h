#pragma once

#include "RHI/Resources.h"

#include <cstdint>
#include <vector>

namespace Engine {

/// The one table through which shaders reach every texture and buffer of the scene, by number.
class BindlessTable {
public:
    static constexpr std::uint32_t kCapacity = 16384;

    void Create(ID3D12Device* device);

    /// A place for one view. Throws when all are taken.
    std::uint32_t Allocate();
    void Free(std::uint32_t slot) { m_Free.push_back(slot); }
    std::uint32_t CountFree() const { return kCapacity - m_Next + static_cast<std::uint32_t>(m_Free.size()); }
    /// Neighbouring places that are never given back; passes take theirs at start-up.
    std::uint32_t AllocateRange(std::uint32_t count);

    D3D12_CPU_DESCRIPTOR_HANDLE Cpu(std::uint32_t slot) const { return m_Heap.Cpu(slot); }
    RHI::Descriptor At(std::uint32_t slot) const { return m_Heap.At(slot); }
    ID3D12DescriptorHeap* GetHeap() const { return m_Heap.Get(); }
    D3D12_GPU_DESCRIPTOR_HANDLE GetStart() const { return m_Heap.At(0).Gpu; }

    /// Shows a buffer, or its first bytes, as 32-bit words.
    void SetBuffer(std::uint32_t slot, ID3D12Resource* buffer, std::uint64_t bytes);
    void SetTexture(std::uint32_t slot, ID3D12Resource* texture);

private:
    ID3D12Device* m_Device = nullptr;
    RHI::DescriptorHeap m_Heap;
    std::vector<std::uint32_t> m_Free;
    std::uint32_t m_Next = 0;
};

} // namespace Engine
