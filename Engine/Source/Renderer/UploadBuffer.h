#pragma once

#include "RHI/Direct3D.h"

#include <cstddef>

namespace Engine {

/// Memory that the processor fills each frame and the GPU reads: stays mapped, and grows when a frame needs more.
class UploadBuffer {
public:
    /// Makes room and gives true when the buffer is a new one, whose views must be made again.
    bool Reserve(ID3D12Device* device, std::uint64_t bytes, const char* name, RHI::RetireList& retire);

    std::byte* Data() const { return m_Data; }
    D3D12_GPU_VIRTUAL_ADDRESS Address() const { return m_Buffer ? m_Buffer->GetGPUVirtualAddress() : 0; }
    ID3D12Resource* Get() const { return m_Buffer.Get(); }
    std::uint64_t Capacity() const { return m_Capacity; }

private:
    ComPtr<ID3D12Resource> m_Buffer;
    std::byte* m_Data = nullptr;
    std::uint64_t m_Capacity = 0;
};

} // namespace Engine
