#pragma once

#include <cstdint>

namespace Platform {

/// Processor time that the process has used on all its threads, in units of 100 ns; 0 when the system doesn't tell.
std::uint64_t ProcessCpuTime();

struct ProcessMemory {
    std::uint64_t WorkingSet = 0, Private = 0; ///< Bytes.
};
ProcessMemory MeasureProcessMemory();

} // namespace Platform
