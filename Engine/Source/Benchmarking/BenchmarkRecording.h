#pragma once

#include "Tools/FrameTimings.h"

#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// One frame of a benchmark run, times in milliseconds.
struct BenchmarkFrame {
    float Time = 0; ///< Seconds into the run.
    float FrameMs = 0, CpuBusyMs = 0, GpuMs = 0;
    float GpuWaitMs = 0, PresentMs = 0, FrameCapWaitMs = 0;
    float RenderScalePercent = 100;
};

/// Time that belongs to a name, summed over a run.
struct NamedTime {
    std::string Name;
    double Milliseconds = 0;
};

/// What a benchmark run keeps of the frames that it measures. Averages are the sums over the number of frames.
struct BenchmarkRecording {
    /// Further frames of a run aren't recorded.
    static constexpr std::size_t kMostFrames = 400'000;

    /// Called by the frame loop after each measured frame, `time` seconds into the run.
    void RecordFrame(float time, const FrameTimings& timings, const FrameStatistics& renderer);
    /// Now and then during the run.
    void RecordVideoMemory(const VideoMemory& memory);
    /// Adds to the entry of exactly this name, or begins one.
    static void AddNamedTime(std::vector<NamedTime>& totals, std::string_view name, double milliseconds);

    std::vector<BenchmarkFrame> Frames;
    std::vector<NamedTime> GpuPassTotals, CpuZoneTotals; ///< In the order of their first appearance.

    double RenderScaleSum = 0; ///< percent
    double DrawItemsSum = 0, LightsSum = 0, ParticlesSum = 0, TlasInstancesSum = 0;
    double DrawnSum = 0, CulledSum = 0, OccludedSum = 0, FadingSum = 0, LowerLodSum = 0, TrianglesSum = 0;
    double TlasUpdatedSum = 0; ///< Frames that refitted the acceleration structure.
    double VideoMemorySumMB = 0, MostVideoMemoryMB = 0, VideoMemoryBudgetMB = 0;
    std::uint32_t VideoMemorySamples = 0;
    float ProcessCpuPercent = 0; ///< Of all processors, over the run.
    std::uint32_t MostDrawItems = 0, MostLights = 0, MostParticles = 0, MostTlasInstances = 0;
};

} // namespace Engine
