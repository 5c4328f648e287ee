#include "Platform/Direct3D12/Memory.h"

#include "Platform/Direct3D12/Resources.h"

#include <sys/mman.h>

namespace SoftwareDevice {

namespace {
constexpr UINT64 kAlignment = D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT;
constexpr UINT64 kHugePage = 2u << 20;
constexpr UINT64 kLimit = UINT64(1) << 40;

/// Behind the end, so that vector loads of the last texels and constants stay inside.
constexpr UINT64 kRoom = 4096;
} // namespace

MemoryBlock MemoryBlock::Allocate(UINT64 size) {
    const UINT64 rounded = (size + kAlignment - 1) / kAlignment * kAlignment;
    MemoryBlock block;
    if (rounded < size || rounded > kLimit) return block;

    // Large blocks start at a huge page: whole targets then take a handful of translations.
    const UINT64 alignment = rounded >= kHugePage ? kHugePage : kAlignment, wanted = rounded + kRoom;
    void* memory =
        mmap(nullptr, wanted + alignment, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) return block;
    auto* first = static_cast<std::byte*>(memory);
    const UINT64 before = (alignment - reinterpret_cast<UINT64>(first) % alignment) % alignment;
    if (before) munmap(first, before);
    munmap(first + before + wanted, alignment - before);
    if (alignment == kHugePage) madvise(first + before, rounded, MADV_HUGEPAGE);
    block.m_Data = first + before;
    block.m_Size = rounded;
    return block;
}

MemoryBlock::~MemoryBlock() {
    if (m_Data) munmap(m_Data, m_Size + kRoom);
}

} // namespace SoftwareDevice
