/*
 * Replaces the mapped buffer by a larger one when needed, leaving the old one to the retire list;
 * its contents aren't copied.
 */
#include "Renderer/UploadBuffer.h"

#include "RHI/Resources.h"

#include <algorithm>

namespace Engine {

bool UploadBuffer::Reserve(ID3D12Device* device, std::uint64_t bytes, const char* name, RHI::RetireList& retire) {
    if (m_Buffer && m_Capacity >= bytes) return false;
    if (m_Buffer) retire.push_back(std::move(m_Buffer));
    // Growing by half makes replacements rarer: 5000 bytes requested of 4096 give 6144.
    m_Capacity = RHI::AlignUp(std::max({bytes, m_Capacity * 3 / 2, std::uint64_t{4096}}), 256);
    m_Buffer = RHI::CreateUploadBuffer(device, m_Capacity, name);
    const D3D12_RANGE noRead{};
    D3D_CHECK(m_Buffer->Map(0, &noRead, reinterpret_cast<void**>(&m_Data)));
    return true;
}

} // namespace Engine
