#pragma once

#include "Benchmarking/BenchmarkRecording.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Engine {

/// Whether a run kept up with its cap.
enum class CapVerdict : std::uint8_t { Held, MostlyHeld, NotHeld, None };
const char* CapVerdictName(CapVerdict verdict);

/// A frame that took much longer than the others.
struct BenchmarkStutter {
    BenchmarkFrame Frame;
    bool Spike = false; ///< There is no other one within two seconds.

    /// Where most of its time went.
    const char* Cause() const;
    /// Time that belongs to nothing that is measured.
    float OtherMs() const;
};

/// What the frames of a run come to. Times are in milliseconds.
struct BenchmarkRunStats {
    static constexpr std::size_t kMostStutters = 20; ///< That are kept.
    using Times = std::vector<std::pair<std::string, float>>;

    std::uint32_t Frames = 0;
    float Seconds = 0;
    float AverageFps = 0, OnePercentLowFps = 0, PointOnePercentLowFps = 0;
    float AverageMs = 0, MedianMs = 0, P95Ms = 0, P99Ms = 0, MaxMs = 0, StdDevMs = 0;
    float CpuAverageMs = 0, CpuP95Ms = 0, GpuAverageMs = 0, GpuP95Ms = 0;
    Times GpuPasses, CpuSections; ///< A frame; the longest first.

    float TargetFps = 0, OnTargetPercent = 0;
    std::uint32_t LateFrames = 0, LongestLateRun = 0;
    CapVerdict Verdict = CapVerdict::None;

    std::uint32_t Stutters = 0, FramesOver50Ms = 0, Spikes = 0;
    std::vector<BenchmarkStutter> KeptStutters; ///< The first ones.
    float OnePercentLowWithoutSpikesFps = 0;

    float VramPeakMB = 0, VramAverageMB = 0, VramBudgetMB = 0;
    float ProcessCpuPercent = 0;
    float RenderScaleAverage = 100, RenderScaleMin = 100;
    float DrawItems = 0, Lights = 0, Particles = 0, TlasInstances = 0; ///< Averages, like all below.
    float Drawn = 0, Culled = 0, LowerLod = 0, Occluded = 0, Fading = 0, Triangles = 0;
    float TlasUpdatedPercent = 0; ///< Of the frames.
    std::uint32_t MostDrawItems = 0, MostLights = 0, MostParticles = 0, MostTlasInstances = 0;

    bool IsOverBudget() const { return VramBudgetMB > 0 && VramPeakMB > VramBudgetMB; }
};

/// The cap is in frames a second; 0 is uncapped.
BenchmarkRunStats ComputeRunStats(const BenchmarkRecording& recording, int cap);
/// For the log, a line each.
std::vector<std::string> DescribeRunStats(const BenchmarkRunStats& stats);

} // namespace Engine
