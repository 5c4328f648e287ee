#pragma once

#include "Core/Profile.h"
#include "Renderer/Renderer.h"

#include <span>
#include <string_view>

namespace Engine {

/// What the frame loop measured of one frame.
struct FrameTimings {
    double Now = 0;    ///< Seconds since the process started.
    float FrameMs = 0; ///< Since the frame before.
    std::span<const PassTiming> GpuPasses;
    ProfileZones Zones;
};

/// Zones in which the processor only waits.
inline constexpr std::string_view kGpuWaitZone = "GPU wait", kPresentZone = "Present", kCapWaitZone = "Frame cap wait";
bool IsWaitZone(std::string_view name);

struct CpuBusy {
    float Milliseconds = 0; ///< All zones but the waits.
    const char* LongestZone = "?";
    float LongestMs = 0;
};
CpuBusy FrameCpuBusy(const ProfileZones& zones);

struct GpuBusy {
    float Milliseconds = 0; ///< All passes.
    const char* LongestPass = "?";
    float LongestMs = 0;
};
GpuBusy FrameGpuBusy(std::span<const PassTiming> passes);

/// From processor time in units of 100 ns over some seconds, the percentage of the whole machine.
float ProcessCpuPercent(std::uint64_t cpuTime, double seconds);

} // namespace Engine
