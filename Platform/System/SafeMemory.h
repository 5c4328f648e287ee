#pragma once

#include <cstddef>
#include <cstdint>

#include <sys/uio.h>
#include <unistd.h>

namespace Platform {

/// Copies this process's own memory; false, not a crash, when it can't be read whole.
inline bool ReadMemory(std::uint64_t address, void* target, std::size_t size) {
    const iovec to{target, size}, from{reinterpret_cast<void*>(address), size};
    return process_vm_readv(getpid(), &to, 1, &from, 1, 0) == static_cast<ssize_t>(size);
}

} // namespace Platform
