#include "Platform/Direct3D12/Memory.h"

#include "Platform/Direct3D12/Resources.h"

#include <sys/mman.h>

namespace SoftwareDevice {

namespace {
constexpr UINT64 kAlignment = D3D12_DEFAULT_RESOURCE_PLACEMENT_ALIGNMENT;
constexpr UINT64 kHugePage = 2u << 20;
} // namespace

MemoryBlock MemoryBlock::Allocate(UINT64 size) {
    // Some room behind the end lets vector loads of the last texels and constants stay inside. Large blocks start at a
    // huge page: whole targets then take a handful of translations.
    const UINT64 wanted = (size + 256 + kAlignment - 1) / kAlignment * kAlignment;
    const UINT64 alignment = wanted >= kHugePage ? kHugePage : kAlignment;
    MemoryBlock block;
    if (wanted < size || wanted > (UINT64(1) << 40)) return block;
    void* memory =
        mmap(nullptr, wanted + alignment, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) return block;

    auto* first = static_cast<std::byte*>(memory);
    auto* aligned =
        reinterpret_cast<std::byte*>((reinterpret_cast<UINT64>(first) + alignment - 1) / alignment * alignment);
    if (aligned != first) munmap(first, UINT64(aligned - first));
    const UINT64 behind = UINT64(first + alignment - aligned);
    if (behind) munmap(aligned + wanted, behind);
    if (alignment == kHugePage) madvise(aligned, wanted, MADV_HUGEPAGE);
    block.m_Data = aligned;
    block.m_Size = wanted;
    return block;
}

MemoryBlock::~MemoryBlock() {
    if (m_Data) munmap(m_Data, m_Size);
}

} // namespace SoftwareDevice
