/*
 * Collects the figures of a run while it plays. RecordFrame stores a row for the frame and adds
 * the same frame to running sums, maxima and totals by name, from which averages can be taken
 * later. Video memory is sampled separately and has its own count to divide by. Nothing here
 * resets the fields, so each run needs a fresh recording.
 */
#include "Benchmarking/BenchmarkRecording.h"

#include <algorithm>

namespace Engine {

namespace {

float& TimeOfZone(BenchmarkFrame& frame, std::string_view zone) {
    if (zone == kGpuWaitZone) return frame.GpuWaitMs;
    if (zone == kPresentZone) return frame.PresentMs;
    // Any other name counts as busy time, so a new kind of wait needs its own case here, or it
    // raises CpuBusyMs.
    return zone == kCapWaitZone ? frame.FrameCapWaitMs : frame.CpuBusyMs;
}

void Add(double& sum, std::uint32_t& most, std::uint32_t value) {
    sum += value;
    most = std::max(most, value);
}

} // namespace

void BenchmarkRecording::AddNamedTime(std::vector<NamedTime>& totals, std::string_view name, double milliseconds) {
    const auto known = std::ranges::find(totals, name, &NamedTime::Name);
    if (known == totals.end())
        totals.push_back({std::string(name), milliseconds});
    else
        known->Milliseconds += milliseconds;
}

void BenchmarkRecording::RecordVideoMemory(const VideoMemory& memory) {
    constexpr double kMegabyte = 1 << 20;
    const double used = static_cast<double>(memory.Usage) / kMegabyte;
    VideoMemorySumMB += used;
    MostVideoMemoryMB = std::max(MostVideoMemoryMB, used);
    // The budget is that of the latest sample, neither summed nor a maximum.
    VideoMemoryBudgetMB = static_cast<double>(memory.Budget) / kMegabyte;
    ++VideoMemorySamples;
}

void BenchmarkRecording::RecordFrame(float time, const FrameTimings& timings, const FrameStatistics& renderer) {
    // Returns before any sum changes, so that the sums still belong to exactly the frames in the
    // list.
    if (Frames.size() >= kMostFrames) return;

    BenchmarkFrame frame;
    frame.Time = time;
    frame.FrameMs = timings.FrameMs;
    for (std::size_t i = 0; i < timings.Zones.Names.size(); ++i) {
        const float milliseconds = timings.Zones.Milliseconds[i];
        // Adds, since several zones can share a field: two busy zones of 1.5 and 2 ms make
        // CpuBusyMs 3.5.
        TimeOfZone(frame, timings.Zones.Names[i]) += milliseconds;
        AddNamedTime(CpuZoneTotals, timings.Zones.Names[i], milliseconds);
    }
    for (const PassTiming& pass : timings.GpuPasses) {
        frame.GpuMs += pass.Milliseconds;
        // A pass without a name still counts in the frame's GPU time, but gets no entry of its
        // own.
        if (pass.Name) AddNamedTime(GpuPassTotals, pass.Name, pass.Milliseconds);
    }
    frame.RenderScalePercent = static_cast<float>(renderer.RenderPercent);
    RenderScaleSum += frame.RenderScalePercent;
    Frames.push_back(frame);

    Add(DrawItemsSum, MostDrawItems, renderer.DrawItems);
    Add(LightsSum, MostLights, renderer.Lights);
    Add(ParticlesSum, MostParticles, renderer.Particles);
    Add(TlasInstancesSum, MostTlasInstances, renderer.TlasInstances);
    DrawnSum += renderer.Drawn;
    CulledSum += renderer.Culled;
    OccludedSum += renderer.Occluded;
    FadingSum += renderer.Fading;
    LowerLodSum += renderer.LowerLod;
    TrianglesSum += static_cast<double>(renderer.Triangles);
    TlasUpdatedSum += renderer.TlasUpdated;
}

} // namespace Engine
