/*
 * Boils a frame's zones and passes down to a busy total and the longest entry of each, and turns
 * processor time into a share of the machine.
 */
#include "Tools/FrameTimings.h"

#include "Platform/System/Processor.h"

namespace Engine {

bool IsWaitZone(std::string_view name) {
    return name == kGpuWaitZone || name == kPresentZone || name == kCapWaitZone;
}

CpuBusy FrameCpuBusy(const ProfileZones& zones) {
    CpuBusy busy;
    for (std::size_t i = 0; i < zones.Names.size(); ++i) {
        const float milliseconds = zones.Milliseconds[i];
        if (IsWaitZone(zones.Names[i])) continue;
        busy.Milliseconds += milliseconds;
        if (milliseconds <= busy.LongestMs) continue;
        busy.LongestMs = milliseconds;
        busy.LongestZone = zones.Names[i];
    }
    return busy;
}

GpuBusy FrameGpuBusy(std::span<const PassTiming> passes) {
    GpuBusy busy;
    for (const PassTiming& pass : passes) {
        busy.Milliseconds += pass.Milliseconds;
        // A pass without a name counts in the total but can't become the longest, so LongestPass
        // is never null.
        if (!pass.Name || pass.Milliseconds <= busy.LongestMs) continue;
        busy.LongestMs = pass.Milliseconds;
        busy.LongestPass = pass.Name;
    }
    return busy;
}

float ProcessCpuPercent(std::uint64_t cpuTime, double seconds) {
    static const int s_Processors = Platform::LogicalProcessorCount();
    // With 8 processors, 10,000,000 units over 0.5 s are 1 s of work out of 4: 25 percent.
    return seconds > 0 ? static_cast<float>(static_cast<double>(cpuTime) * 1e-7 * 100 / (seconds * s_Processors)) : 0;
}

} // namespace Engine
