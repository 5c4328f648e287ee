/*
 * Turns the recorded frames of one run into its statistics, and those into lines of text.
 * ComputeRunStats sorts the frame times for averages and percentiles first; the cap verdict and
 * the search for stutters build on these, so they follow. Scene and memory figures come from sums
 * and peaks that the recording already holds. DescribeRunStats reads only the finished statistics,
 * with CapVerdictName and the stutters' Cause supplying the words.
 */
#include "Benchmarking/BenchmarkStats.h"

#include "Tools/FrameStats.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <functional>
#include <numeric>

namespace Engine {

namespace {

/// One of the frames' times.
struct Series {
    // The member pointer chooses which time is collected. There must be at least one frame, or the
    // average divides by zero and Percentile has no element to return; ComputeRunStats makes sure
    // of that. The sum is kept in double, as many small floats would lose precision.
    Series(const std::vector<BenchmarkFrame>& frames, float BenchmarkFrame::*time) {
        for (const BenchmarkFrame& frame : frames) LongestFirst.push_back(frame.*time);
        std::ranges::sort(LongestFirst, std::greater<>());
        Average = static_cast<float>(std::accumulate(LongestFirst.begin(), LongestFirst.end(), 0.0) /
                                     static_cast<double>(frames.size()));
    }
    /// The value that so many of the frames stay below.
    float Percentile(double part) const {
        // The list begins with the longest, so the place is counted from its end. With 200 frames
        // and 0.95 the place is 190 and the index 9, the tenth longest. The min keeps a part of 1
        // inside the list.
        const std::size_t count = LongestFirst.size();
        const auto place = static_cast<std::size_t>(static_cast<double>(count) * part);
        return LongestFirst[count - 1 - std::min(count - 1, place)];
    }

    std::vector<float> LongestFirst;
    float Average = 0;
};

// Needs stats.Frames and stats.AverageFps to be set already. Without a cap it returns at once and
// leaves target and verdict at their defaults.
void JudgeCap(const std::vector<BenchmarkFrame>& frames, int cap, BenchmarkRunStats& stats) {
    if (cap <= 0) return;
    constexpr float kTolerance = 1.1f;
    const auto target = static_cast<float>(cap);
    std::uint32_t lateInARow = 0;
    for (const BenchmarkFrame& frame : frames) {
        // At a cap of 60 a frame is late from above 18.33 ms, which is 16.67 ms plus 10%.
        const bool isLate = frame.FrameMs > 1000 / target * kTolerance;
        stats.LateFrames += isLate;
        lateInARow = isLate ? lateInARow + 1 : 0;
        stats.LongestLateRun = std::max(stats.LongestLateRun, lateInARow);
    }
    stats.TargetFps = target;
    stats.OnTargetPercent =
        static_cast<float>(stats.Frames - stats.LateFrames) * 100 / static_cast<float>(stats.Frames);
    // Held needs both conditions. At a cap of 60, 99.5% of frames on time with an average of 59
    // FPS misses the required 59.4 and gives MostlyHeld.
    stats.Verdict = stats.OnTargetPercent >= 99 && stats.AverageFps >= target * 0.99f ? CapVerdict::Held
                    : stats.OnTargetPercent >= 95                                     ? CapVerdict::MostlyHeld
                                                                                      : CapVerdict::NotHeld;
}

void FindStutters(const std::vector<BenchmarkFrame>& frames, BenchmarkRunStats& stats) {
    constexpr float kShortest = 4, kQuietSeconds = 2;
    // A median of 16.7 ms gives 33.4 ms, one of 1.5 ms the minimum of 4. The median frame itself
    // can't exceed the threshold, so others never ends up empty.
    const float threshold = std::max(kShortest, 2 * stats.MedianMs);
    std::vector<BenchmarkStutter> stutters;
    std::vector<float> others; // the frames that are no spikes
    for (const BenchmarkFrame& frame : frames) {
        stats.FramesOver50Ms += frame.FrameMs > 50;
        if (frame.FrameMs > threshold)
            stutters.push_back({frame});
        else
            others.push_back(frame.FrameMs);
    }
    // A spike has no other stutter within two seconds on either side. With stutters at 3, 10 and
    // 11.5 s only the first is one; the other two are 1.5 s apart and go back to the frames that
    // count for the 1% low. The comparison relies on the frames being in order of time.
    for (std::size_t i = 0; i < stutters.size(); ++i) {
        const float time = stutters[i].Frame.Time;
        stutters[i].Spike = (i == 0 || time - stutters[i - 1].Frame.Time >= kQuietSeconds) &&
                            (i + 1 == stutters.size() || stutters[i + 1].Frame.Time - time >= kQuietSeconds);
        if (stutters[i].Spike)
            ++stats.Spikes;
        else
            others.push_back(stutters[i].Frame.FrameMs);
    }
    stats.OnePercentLowWithoutSpikesFps = LowFps(others, 0.01f);
    // Counted before the list is cut, so the number covers all stutters while the list keeps just
    // the earliest.
    stats.Stutters = static_cast<std::uint32_t>(stutters.size());
    stutters.resize(std::min(stutters.size(), BenchmarkRunStats::kMostStutters));
    stats.KeptStutters = std::move(stutters);
}

// Divides by all frames of the run, not only those in which the entry occurred: 300 ms in total
// over 600 frames gives 0.5 ms. The longest come first, which the report's short lists rely on.
BenchmarkRunStats::Times AveragesOf(const std::vector<NamedTime>& totals, double frames) {
    BenchmarkRunStats::Times times;
    for (const NamedTime& total : totals)
        times.emplace_back(total.Name, static_cast<float>(total.Milliseconds / frames));
    std::ranges::stable_sort(times, std::greater<>(), &std::pair<std::string, float>::second);
    return times;
}

void AverageScene(const BenchmarkRecording& recording, BenchmarkRunStats& stats) {
    const auto average = [frames = static_cast<double>(recording.Frames.size())](double sum) {
        return static_cast<float>(sum / frames);
    };
    stats.RenderScaleAverage = average(recording.RenderScaleSum);
    stats.RenderScaleMin =
        std::ranges::min(recording.Frames, {}, &BenchmarkFrame::RenderScalePercent).RenderScalePercent;
    stats.DrawItems = average(recording.DrawItemsSum);
    stats.Lights = average(recording.LightsSum);
    stats.Particles = average(recording.ParticlesSum);
    stats.TlasInstances = average(recording.TlasInstancesSum);
    stats.Drawn = average(recording.DrawnSum);
    stats.Culled = average(recording.CulledSum);
    stats.LowerLod = average(recording.LowerLodSum);
    stats.Occluded = average(recording.OccludedSum);
    stats.Fading = average(recording.FadingSum);
    stats.Triangles = average(recording.TrianglesSum);
    // The sum is of fractions, so the average times 100 is a percentage.
    stats.TlasUpdatedPercent = average(recording.TlasUpdatedSum) * 100;
    stats.MostDrawItems = recording.MostDrawItems;
    stats.MostLights = recording.MostLights;
    stats.MostParticles = recording.MostParticles;
    stats.MostTlasInstances = recording.MostTlasInstances;
}

} // namespace

const char* CapVerdictName(CapVerdict verdict) {
    // Indexed by the enumerator's value, so the names must stay in the order of CapVerdict.
    constexpr std::array kNames{"Held", "Mostly held", "Not held", "-"};
    const auto index = static_cast<std::size_t>(verdict);
    return index < kNames.size() ? kNames[index] : "?";
}

// What the measured parts leave unexplained: a 40 ms frame with 8 busy, 25 GPU wait, 2 Present and
// no cap wait leaves 5. GpuMs isn't subtracted; only the wait for the GPU is. The result is
// negative if the parts add up to more than the frame.
float BenchmarkStutter::OtherMs() const {
    return Frame.FrameMs - Frame.CpuBusyMs - Frame.GpuWaitMs - Frame.PresentMs - Frame.FrameCapWaitMs;
}

// Names the largest part; if two are equal, the one listed first.
const char* BenchmarkStutter::Cause() const {
    const std::pair<const char*, float> parts[] = {{"CPU", Frame.CpuBusyMs},
                                                   {"GPU wait", Frame.GpuWaitMs},
                                                   {"Present", Frame.PresentMs},
                                                   {"Frame cap wait", Frame.FrameCapWaitMs},
                                                   {"Other", OtherMs()}};
    return std::ranges::max_element(parts, {}, &std::pair<const char*, float>::second)->first;
}

BenchmarkRunStats ComputeRunStats(const BenchmarkRecording& recording, int cap) {
    BenchmarkRunStats stats;
    const std::vector<BenchmarkFrame>& frames = recording.Frames;
    if (frames.empty()) return stats;
    const auto count = static_cast<double>(frames.size());
    stats.Frames = static_cast<std::uint32_t>(frames.size());

    const Series frame(frames, &BenchmarkFrame::FrameMs);
    stats.AverageMs = frame.Average;
    stats.AverageFps = frame.Average > 0 ? 1000 / frame.Average : 0;
    stats.Seconds = static_cast<float>(frame.Average * count / 1000);
    stats.MedianMs = frame.Percentile(0.5);
    stats.P95Ms = frame.Percentile(0.95);
    stats.P99Ms = frame.Percentile(0.99);
    stats.MaxMs = frame.LongestFirst.front();
    double squares = 0;
    for (const float time : frame.LongestFirst) squares += std::pow(static_cast<double>(time) - frame.Average, 2);
    stats.StdDevMs = static_cast<float>(std::sqrt(squares / count));
    // A copy that can be handed on as non-const, since frame is const.
    std::vector<float> times = frame.LongestFirst;
    stats.OnePercentLowFps = LowFps(times, 0.01f);
    stats.PointOnePercentLowFps = LowFps(times, 0.001f);

    const Series cpu(frames, &BenchmarkFrame::CpuBusyMs), gpu(frames, &BenchmarkFrame::GpuMs);
    stats.CpuAverageMs = cpu.Average;
    stats.CpuP95Ms = cpu.Percentile(0.95);
    stats.GpuAverageMs = gpu.Average;
    stats.GpuP95Ms = gpu.Percentile(0.95);
    stats.GpuPasses = AveragesOf(recording.GpuPassTotals, count);
    stats.CpuSections = AveragesOf(recording.CpuZoneTotals, count);

    // JudgeCap reads the average FPS and FindStutters the median, so both must come after the
    // values above.
    JudgeCap(frames, cap, stats);
    FindStutters(frames, stats);
    AverageScene(recording, stats);
    stats.VramPeakMB = static_cast<float>(recording.MostVideoMemoryMB);
    stats.VramBudgetMB = static_cast<float>(recording.VideoMemoryBudgetMB);
    // Memory has its own number of samples, which may be 0 even if there are frames.
    stats.VramAverageMB =
        recording.VideoMemorySamples > 0
            ? static_cast<float>(recording.VideoMemorySumMB / static_cast<double>(recording.VideoMemorySamples))
            : 0;
    stats.ProcessCpuPercent = recording.ProcessCpuPercent;
    return stats;
}

// Gives one summary line, then one for each kept stutter. Spikes and verdict are added to the
// summary only if there were spikes or a cap.
std::vector<std::string> DescribeRunStats(const BenchmarkRunStats& stats) {
    const std::string spikes = stats.Spikes == 0 ? ""
                                                 : fmt::format(" ({} one-off spikes: 1% low {:.1f} without)",
                                                               stats.Spikes, stats.OnePercentLowWithoutSpikesFps);
    const std::string verdict =
        stats.TargetFps > 0 ? fmt::format(", {:.1f}% on time: {}", stats.OnTargetPercent, CapVerdictName(stats.Verdict))
                            : "";
    std::vector<std::string> lines{
        fmt::format("  {:.1f} FPS avg, 1% low {:.1f}, frame median {:.2f} / p99 {:.2f} / max {:.1f} ms, CPU {:.2f} ms, "
                    "GPU {:.2f} ms, {} stutters{}{}",
                    stats.AverageFps, stats.OnePercentLowFps, stats.MedianMs, stats.P99Ms, stats.MaxMs,
                    stats.CpuAverageMs, stats.GpuAverageMs, stats.Stutters, spikes, verdict)};
    for (const BenchmarkStutter& stutter : stats.KeptStutters) {
        const BenchmarkFrame& frame = stutter.Frame;
        lines.push_back(fmt::format("  {} at {:.2f} s: {:.1f} ms, mostly {} (CPU busy {:.1f}, GPU wait {:.1f}, Present "
                                    "{:.1f}, cap wait {:.1f} ms; GPU {:.1f} ms)",
                                    stutter.Spike ? "Spike" : "Stutter", frame.Time, frame.FrameMs, stutter.Cause(),
                                    frame.CpuBusyMs, frame.GpuWaitMs, frame.PresentMs, frame.FrameCapWaitMs,
                                    frame.GpuMs));
    }
    return lines;
}

} // namespace Engine
