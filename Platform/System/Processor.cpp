/*
 * Describes the processor from sysfs files, the scheduler's affinity mask and the CPUID
 * instruction. The core list and the logical count both start from the affinity mask, so a process
 * bound to a few processors sees just those. Nothing is kept between calls here, so a changed mask
 * shows at the next one.
 */
#include "Platform/System/Processor.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <sstream>
#include <utility>

#include <cpuid.h>
#include <sched.h>

namespace Platform {

namespace {

constexpr const char* kProcessors = "/sys/devices/system/cpu/cpu{}/{}";

// A missing file and text that is no number both give the fallback. The second test is needed
// because a failed parse overwrites the value with 0.
int ReadNumber(const std::string& path, int otherwise) {
    std::ifstream file(path);
    int value = otherwise;
    return file >> value ? value : otherwise;
}

std::vector<int> UsableProcessors() {
    std::vector<int> processors;
    cpu_set_t set;
    // On failure the list stays empty; the logical count then falls back to 1 and the core list to
    // empty.
    if (sched_getaffinity(0, sizeof set, &set) != 0) return processors;
    for (int i = 0; i < CPU_SETSIZE; ++i)
        if (CPU_ISSET(i, &set)) processors.push_back(i);
    return processors;
}

// Whether a list such as "0-7,16" holds the number.
bool ListHolds(const std::string& list, int number) {
    std::istringstream text(list);
    for (std::string range; std::getline(text, range, ',');) {
        int first = 0, last = 0;
        const int read = std::sscanf(range.c_str(), "%d-%d", &first, &last);
        // For 16 in "0-7,16", the first range reads two numbers and misses; the second reads one,
        // which serves as both ends.
        if (read >= 1 && number >= first && number <= (read == 2 ? last : first)) return true;
    }
    return false;
}

} // namespace

std::vector<ProcessorCore> ListProcessorCores() {
    // Hybrid processors list their slow cores apart, or tell each core's capacity.
    std::string slowCores;
    std::getline(std::ifstream("/sys/devices/cpu_atom/cpus"), slowCores);

    std::map<std::pair<int, int>, ProcessorCore> cores;
    for (const int processor : UsableProcessors()) {
        const int package = ReadNumber(fmt::format(kProcessors, processor, "topology/physical_package_id"), -1);
        const int core = ReadNumber(fmt::format(kProcessors, processor, "topology/core_id"), -1);
        // One processor without a core number drops the whole list, since a partial one would pass
        // for complete. An unknown package is harmless: -1 just serves as a key.
        if (core < 0) return {};

        const int capacity = ReadNumber(fmt::format(kProcessors, processor, "cpu_capacity"), 1);
        // Without a capacity file, listed slow cores get 0 and the others 1; without either source
        // all cores are equal.
        const int speed = ListHolds(slowCores, processor) ? 0 : capacity;
        // Core numbers may repeat in another package, so the key needs both. Threads starts at 0
        // because the next line counts this processor too: two siblings end at 2.
        const auto [entry, isNew] = cores.try_emplace({package, core}, ProcessorCore{speed, 0});
        ++entry->second.Threads;
    }

    std::vector<ProcessorCore> result;
    for (const auto& [ignored, core] : cores) result.push_back(core);
    return result;
}

int LogicalProcessorCount() {
    return std::max<int>(static_cast<int>(UsableProcessors().size()), 1);
}

std::string ProcessorName() {
    // The name fills three extended leaves of 16 bytes each, 48 in all, so the highest of them
    // must exist.
    if (__get_cpuid_max(0x80000000, nullptr) < 0x80000004) return {};
    unsigned int words[12] = {};
    for (unsigned int i = 0; i < 3; ++i)
        __get_cpuid(0x80000002 + i, &words[i * 4], &words[i * 4 + 1], &words[i * 4 + 2], &words[i * 4 + 3]);

    std::string name(reinterpret_cast<const char*>(words), sizeof words);
    // Without a terminator find gives npos, and the minimum then keeps all 48 bytes.
    name.resize(std::min(name.find('\0'), name.size()));
    const std::size_t first = name.find_first_not_of(' ');
    return first == std::string::npos ? std::string() : name.substr(first, name.find_last_not_of(' ') - first + 1);
}

SimdLevel DetectSimdLevel() {
    // The compiler's test covers the register state that the system saves, too.
    __builtin_cpu_init();
    // The parts of AVX-512 that all but a few early processors have.
    if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512cd") &&
        __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl"))
        return SimdLevel::AVX512;
    // The tests run from the widest level down, so the first hit is the answer; SSE2 belongs to
    // every x86-64 processor and needs no test.
    if (__builtin_cpu_supports("avx2")) return SimdLevel::AVX2;
    if (__builtin_cpu_supports("avx")) return SimdLevel::AVX;
    if (__builtin_cpu_supports("sse4.2")) return SimdLevel::SSE42;
    return SimdLevel::SSE2;
}

} // namespace Platform
