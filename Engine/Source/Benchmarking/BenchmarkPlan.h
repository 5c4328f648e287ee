#pragma once

#include "Benchmarking/BenchmarkStats.h"

#include <cstdint>
#include <string>
#include <vector>

namespace Engine {

/// What a benchmark is to measure, and how long.
struct BenchmarkPreset {
    std::string Name = "Quick";
    std::vector<std::string> Tests; ///< By id; none means all that can run.
    std::vector<int> Caps{60, 0};   ///< Frames a second; 0 is uncapped.
    float WarmupSeconds = 2, MeasureSeconds = 5;
    std::uint32_t Width = 0, Height = 0; ///< 0 x 0 renders at the display's resolution.

    static BenchmarkPreset Quick() { return {}; }
    static BenchmarkPreset Full() { return {"Full", {}, {30, 45, 60, 100, 120, 0}, 3, 15}; }

    bool HasFixedSize() const { return Width > 0 && Height > 0; }
    /// Adds or removes a cap, keeps them in order with uncapped last, and makes the preset the player's own.
    void ToggleCap(int cap);
};

/// One stress test of the program.
struct BenchmarkTest {
    std::string Id; ///< Also the name of its files.
    std::string Label, Description;
    std::vector<std::string> Steps; ///< Makes it a ladder: the steps run one after another, always uncapped.
    bool Available = true;
    std::string UnavailableReason;
};

/// The program's side of a benchmark: the tests, and how they are played.
class BenchmarkSource {
public:
    virtual ~BenchmarkSource() = default;
    virtual std::vector<BenchmarkTest> ListTests() = 0;
    /// Once, when a benchmark starts; the time is in seconds since the program's start.
    virtual void Begin(double startTime) = 0;
    /// At the start of each run; the step is -1 for tests without steps.
    virtual void LoadTest(const BenchmarkTest& test, int step) = 0;
    /// Every frame of a run, `time` seconds into it.
    virtual void UpdateTest(const BenchmarkTest& test, int step, float time, float frameTime) = 0;
    /// Gives the program back to the player, unless it quits now.
    virtual void End(bool quits) = 0;
    /// The graphics settings in one line, for the report.
    virtual std::string DescribeSettings() = 0;
};

enum class BenchmarkRunStatus : std::uint8_t { Pending, Done, NotReachable, Unavailable, Aborted };
const char* BenchmarkRunStatusName(BenchmarkRunStatus status);

/// One test at one cap, or one step of a ladder.
struct BenchmarkRun {
    std::size_t Test = 0; ///< Into the list of tests.
    int Step = -1;        ///< -1: a capped run.
    int Cap = 0;
    BenchmarkRunStatus Status = BenchmarkRunStatus::Pending;
    BenchmarkRunStats Stats;
    std::vector<BenchmarkFrame> Frames;

    bool IsDone() const { return Status == BenchmarkRunStatus::Done; }
};

/// The display on which runs take place.
struct BenchmarkDisplay {
    std::uint32_t RefreshRate = 0; ///< 0: unknown.
    bool Tearing = false;          ///< Frames may come faster than it refreshes.
};

/// The runs of the selected tests, in their order. `selected` has a flag for each test.
std::vector<BenchmarkRun> PlanRuns(const BenchmarkPreset& preset, const std::vector<BenchmarkTest>& tests,
                                   const std::vector<bool>& selected, const BenchmarkDisplay& display);
int CountRuns(const BenchmarkPreset& preset, const std::vector<BenchmarkTest>& tests,
              const std::vector<bool>& selected);
/// Before a run warms up, its scene loads.
inline constexpr float kLoadingSeconds = 0.75f;
/// With the time for loading.
float SecondsOfRun(const BenchmarkPreset& preset);

/// "60 FPS", or "Uncapped".
std::string FormatCap(int fps);
/// "45 s" or "2 min 05 s".
std::string FormatDuration(float seconds);
/// "Battle, cap 60", or "Feature ladder: Shadows".
std::string RunLabel(const BenchmarkRun& run, const BenchmarkTest& test);

} // namespace Engine
