#pragma once

#include "Platform/Direct3D12/Types.h"

#include <cstddef>
#include <utility>

namespace SoftwareDevice {

/// Zeroed memory for heaps and resources, aligned to 64 KiB. Pages cost nothing before they are touched.
class MemoryBlock {
public:
    MemoryBlock() = default;
    MemoryBlock(MemoryBlock&& other) noexcept
        : m_Data(std::exchange(other.m_Data, nullptr)), m_Size(std::exchange(other.m_Size, 0)) {}
    MemoryBlock& operator=(MemoryBlock&& other) noexcept {
        std::swap(m_Data, other.m_Data);
        std::swap(m_Size, other.m_Size);
        return *this;
    }
    ~MemoryBlock();

    /// Null data when the system has no more.
    static MemoryBlock Allocate(UINT64 size);

    std::byte* GetData() const { return m_Data; }
    /// The bytes asked for, rounded up to 64 KiB.
    UINT64 GetSize() const { return m_Size; }

private:
    std::byte* m_Data = nullptr;
    UINT64 m_Size = 0;
};

} // namespace SoftwareDevice
