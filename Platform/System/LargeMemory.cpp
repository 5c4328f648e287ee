#include "Platform/System/LargeMemory.h"

#include <sys/mman.h>

#include <cstdint>

namespace Platform {

void UseLargePages(void* memory, std::size_t size) {
    constexpr std::uintptr_t kPage = 2 << 20;
    if (size < kPage / 4) return;
    // It is only advice, so the neighbours may have it too. What comes next must: a single byte that was written in a
    // small page keeps its surroundings in small ones.
    constexpr std::uintptr_t kAhead = 8 * kPage;
    const std::uintptr_t first = reinterpret_cast<std::uintptr_t>(memory) / kPage * kPage;
    const std::uintptr_t last = (reinterpret_cast<std::uintptr_t>(memory) + size) / kPage * kPage + kAhead;
    madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
}

} // namespace Platform
