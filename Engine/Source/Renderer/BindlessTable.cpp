/*
 * Hands out places in one shader-visible heap and writes views into them. Single places are taken
 * from the returned ones first, the latest first, and otherwise from the untouched end, where
 * ranges always come from.
 */
#include "Renderer/BindlessTable.h"

#include <stdexcept>

namespace Engine {

void BindlessTable::Create(ID3D12Device* device) {
    m_Device = device;
    m_Heap.Create(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kCapacity, true, "Bindless Heap");
}

std::uint32_t BindlessTable::Allocate() {
    if (m_Free.empty()) return AllocateRange(1);
    const std::uint32_t slot = m_Free.back();
    m_Free.pop_back();
    return slot;
}

std::uint32_t BindlessTable::AllocateRange(std::uint32_t count) {
    // Compared by what is left, since m_Next + count could overflow; m_Next never exceeds
    // kCapacity.
    if (count > kCapacity - m_Next) throw std::runtime_error("Out of bindless descriptors (too many textures/meshes).");
    const std::uint32_t first = m_Next;
    m_Next += count;
    return first;
}

void BindlessTable::SetBuffer(std::uint32_t slot, ID3D12Resource* buffer, std::uint64_t bytes) {
    D3D12_SHADER_RESOURCE_VIEW_DESC desc{};
    desc.Format = DXGI_FORMAT_R32_TYPELESS;
    desc.ViewDimension = D3D12_SRV_DIMENSION_BUFFER;
    desc.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    // Raw views count in 32-bit words, so 10 bytes show as 2 words and the rest stays out of
    // reach.
    desc.Buffer.NumElements = static_cast<UINT>(bytes / 4);
    desc.Buffer.Flags = D3D12_BUFFER_SRV_FLAG_RAW;
    m_Device->CreateShaderResourceView(buffer, &desc, Cpu(slot));
}

void BindlessTable::SetTexture(std::uint32_t slot, ID3D12Resource* texture) {
    m_Device->CreateShaderResourceView(texture, nullptr, Cpu(slot));
}

} // namespace Engine
