#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Platform {

/// One physical core that this process may run on.
struct ProcessorCore {
    int EfficiencyClass = 0; ///< Higher is faster.
    int Threads = 1;
};

/// Empty when the system doesn't tell.
std::vector<ProcessorCore> ListProcessorCores();
/// At least 1.
int LogicalProcessorCount();

/// The processor's own name, without blanks around it; empty when it has none.
std::string ProcessorName();

enum class SimdLevel : std::uint8_t { SSE2, SSE42, AVX, AVX2, AVX512 };
/// The widest vector instructions that processor and system support.
SimdLevel DetectSimdLevel();

} // namespace Platform
