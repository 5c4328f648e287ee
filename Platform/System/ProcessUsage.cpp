/*
 * Asks the kernel for this process's processor time and memory; each call measures afresh, and a
 * failure shows as zeros, not as an error.
 */
#include "Platform/System/ProcessUsage.h"

#include <cstdio>
#include <ctime>
#include <unistd.h>

namespace Platform {

std::uint64_t ProcessCpuTime() {
    std::timespec time{};
    if (clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time) != 0) return 0;
    // One second is 10,000,000 units of 100 ns: 2 s and 500 ns give 20,000,005.
    return static_cast<std::uint64_t>(time.tv_sec) * 10'000'000 + static_cast<std::uint64_t>(time.tv_nsec) / 100;
}

ProcessMemory MeasureProcessMemory() {
    ProcessMemory memory;
    std::FILE* file = std::fopen("/proc/self/statm", "r");
    if (!file) return memory;
    unsigned long long size = 0, resident = 0, shared = 0;
    if (std::fscanf(file, "%llu %llu %llu", &size, &resident, &shared) == 3) {
        const auto page = static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
        // The kernel counts in pages here, so both figures are scaled to bytes.
        memory = {resident * page, (resident - shared) * page};
    }
    std::fclose(file);
    return memory;
}

} // namespace Platform
