/*
 * Expands a preset and the selected tests into a flat list of runs, and puts runs, caps and
 * durations into words. PlanRuns gives a selected test one unavailable run, one run per step, or
 * one run per cap of the preset, checked in that order. CountRuns goes through the same planning
 * and counts what is pending, so the two can't drift apart.
 */
#include "Benchmarking/BenchmarkPlan.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>

namespace Engine {

namespace {

constexpr float kOverheadSeconds = 0.2f;

} // namespace

void BenchmarkPreset::ToggleCap(int cap) {
    if (std::erase(Caps, cap) == 0) Caps.push_back(cap);
    // The projection ranks uncapped as 1000, so {0, 60, 30} becomes {30, 60, 0}.
    std::ranges::sort(Caps, {}, [](int fps) { return fps == 0 ? 1000 : fps; });
    Name = "Custom";
}

const char* BenchmarkRunStatusName(BenchmarkRunStatus status) {
    // A name's position must match the enum's value; a value past the end reads "?".
    constexpr std::array kNames{"pending", "done", "not reachable", "unavailable", "aborted"};
    const auto index = static_cast<std::size_t>(status);
    return index < kNames.size() ? kNames[index] : "?";
}

std::vector<BenchmarkRun> PlanRuns(const BenchmarkPreset& preset, const std::vector<BenchmarkTest>& tests,
                                   const std::vector<bool>& selected, const BenchmarkDisplay& display) {
    std::vector<BenchmarkRun> runs;
    for (std::size_t i = 0; i < tests.size(); ++i) {
        const BenchmarkTest& test = tests[i];
        if (!selected[i]) continue;
        if (!test.Available) {
            runs.push_back({.Test = i, .Status = BenchmarkRunStatus::Unavailable});
        } else if (!test.Steps.empty()) {
            for (int step = 0; step < static_cast<int>(test.Steps.size()); ++step)
                runs.push_back({.Test = i, .Step = step});
        } else {
            for (const int cap : preset.Caps) {
                // At 60 Hz without tearing, a cap of 120 is planned as not reachable, while 60 and
                // uncapped (0) stay pending. An unknown rate of 0 rules out no cap.
                const bool isTooFast = display.RefreshRate > 0 && cap > static_cast<int>(display.RefreshRate);
                runs.push_back({.Test = i,
                                .Cap = cap,
                                .Status = isTooFast && !display.Tearing ? BenchmarkRunStatus::NotReachable
                                                                        : BenchmarkRunStatus::Pending});
            }
        }
    }
    return runs;
}

int CountRuns(const BenchmarkPreset& preset, const std::vector<BenchmarkTest>& tests,
              const std::vector<bool>& selected) {
    // The empty display has refresh rate 0, so no cap is too fast here and the count can be higher
    // than the pending runs on a real display.
    return static_cast<int>(
        std::ranges::count(PlanRuns(preset, tests, selected, {}), BenchmarkRunStatus::Pending, &BenchmarkRun::Status));
}

float SecondsOfRun(const BenchmarkPreset& preset) {
    return preset.WarmupSeconds + kLoadingSeconds + preset.MeasureSeconds + kOverheadSeconds;
}

std::string FormatCap(int fps) {
    return fps <= 0 ? "Uncapped" : fmt::format("{} FPS", fps);
}

std::string FormatDuration(float seconds) {
    // Rounds before it picks the form, so 59.6 reads "1 min 00 s" and not "60 s".
    const long whole = std::lround(std::max(seconds, 0.0f));
    return whole < 60 ? fmt::format("{} s", whole) : fmt::format("{} min {:02} s", whole / 60, whole % 60);
}

std::string RunLabel(const BenchmarkRun& run, const BenchmarkTest& test) {
    if (run.Step >= 0) return fmt::format("{}: {}", test.Label, test.Steps.at(static_cast<std::size_t>(run.Step)));
    return fmt::format("{}, {}", test.Label, run.Cap > 0 ? fmt::format("cap {}", run.Cap) : "uncapped");
}

} // namespace Engine
