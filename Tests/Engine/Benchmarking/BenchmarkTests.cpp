/*
 * Follows a benchmark from plan to report: tests and caps become a list of runs, frames are
 * gathered into a recording, a recording is reduced to statistics and a verdict on its cap, and
 * the results are written as files or a summary. Several tests feed made-up frames through Record,
 * so that the expected figures can be worked out by hand. The report tests share a fixture whose
 * runs must be planned before their outcomes are filled in.
 */
#include "Benchmarking/BenchmarkReport.h"
#include "Core/Files.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>

using namespace Engine;
namespace fs = std::filesystem;

namespace {

/// Frames of one time each, as fast as they come.
BenchmarkRecording Record(std::initializer_list<std::pair<int, float>> frames) {
    BenchmarkRecording recording;
    // Time moves on before it is stored, so a frame carries the moment it ended: {2, 10} gives
    // frames at 0.01 and 0.02 s.
    float time = 0;
    for (const auto& [count, milliseconds] : frames)
        for (int i = 0; i < count; ++i)
            recording.Frames.push_back({.Time = time += milliseconds / 1000, .FrameMs = milliseconds});
    return recording;
}

// ---- The plan ----

TEST(BenchmarkPlan, RunsEachTestAtEachCap) {
    const std::vector<BenchmarkTest> tests{{"range", "Range"},
                                           {"ladder", "Ladder", "", {"Base", "Shadows"}},
                                           {"sea", "Sea", "", {}, false, "No sea yet"},
                                           {"city", "City"}};
    const BenchmarkPreset preset{.Caps = {30, 100, 0}};
    const std::vector<bool> selected{true, true, true, false};
    // Range runs at each of the 3 caps, while Ladder runs its 2 variants once each whatever the
    // caps. Sea cannot run and City is not selected, so neither counts.
    EXPECT_EQ(CountRuns(preset, tests, selected), 3 + 2);
    EXPECT_EQ(CountRuns(preset, tests, {false, false, true, false}), 0);

    using enum BenchmarkRunStatus;
    const auto statuses = [&](BenchmarkDisplay display) {
        std::vector<BenchmarkRunStatus> list;
        for (const BenchmarkRun& run : PlanRuns(preset, tests, selected, display)) list.push_back(run.Status);
        return list;
    };
    // Range comes first at 30, 100 and uncapped, then Ladder's two variants. Sea keeps one entry
    // although it cannot run, and City is left out altogether.
    EXPECT_EQ(statuses({60, false}), (std::vector{Pending, NotReachable, Pending, Pending, Pending, Unavailable}));
    EXPECT_EQ(statuses({60, true})[1], Pending);
    EXPECT_EQ(statuses({100, false})[1], Pending) << "the display's own rate can be reached";
    const std::vector<BenchmarkRun> runs = PlanRuns(preset, tests, selected, {});
    EXPECT_EQ(RunLabel(runs[0], tests[0]), "Range, cap 30");
    EXPECT_EQ(RunLabel(runs[2], tests[0]), "Range, uncapped");
    EXPECT_EQ(RunLabel(runs[4], tests[1]), "Ladder: Shadows");
}

TEST(BenchmarkPlan, KeepsCapsInOrder) {
    BenchmarkPreset preset{.Caps = {}};
    // 45 is switched on and then off again, and 0 sorts last because it means no cap, not the
    // lowest one.
    for (const int cap : {120, 0, 45, 30, 45}) preset.ToggleCap(cap);
    EXPECT_EQ(preset.Caps, (std::vector{30, 120, 0}));
    EXPECT_EQ(preset.Name, "Custom");
    EXPECT_EQ(FormatDuration(59.4f), "59 s");
    // Rounding comes before the split into minutes; otherwise this would print as 60 s.
    EXPECT_EQ(FormatDuration(59.6f), "1 min 00 s");
    EXPECT_EQ(FormatDuration(125), "2 min 05 s");
}

// ---- The figures ----

TEST(BenchmarkRecording, SumsWhatItsFramesCost) {
    // The pass without a name adds its 5 ms to the frame's GPU time, 2 + 5 = 7, but gets no entry
    // in the totals by pass.
    const PassTiming passes[] = {{"Opaque", 2}, {nullptr, 5}};
    const char* names[] = {"Update", "GPU wait", "Present", "Frame cap wait", "Messages"};
    // Busy time leaves out the zones that only wait: Update 3 and Messages 0.5 make 3.5, and the
    // other three have fields of their own.
    const float milliseconds[] = {3, 9, 1, 2, 0.5f};
    FrameTimings timings;
    timings.FrameMs = 16;
    timings.GpuPasses = passes;
    timings.Zones = {names, milliseconds};
    FrameStatistics renderer;
    renderer.Lights = 3;
    renderer.RenderPercent = 67;

    BenchmarkRecording run;
    run.RecordFrame(0.5f, timings, renderer);
    renderer.Lights = 1;
    renderer.RenderPercent = 50;
    renderer.TlasUpdated = renderer.DynamicResolution = true;
    run.RecordFrame(0.6f, timings, renderer);

    const BenchmarkFrame& frame = run.Frames[0];
    EXPECT_EQ(std::tuple(frame.Time, frame.FrameMs, frame.CpuBusyMs, frame.GpuMs), std::tuple(0.5f, 16, 3.5f, 7));
    EXPECT_EQ(std::tuple(frame.GpuWaitMs, frame.PresentMs, frame.FrameCapWaitMs), std::tuple(9, 1, 2));
    EXPECT_EQ(frame.RenderScalePercent, 67) << "the player's own choice counts, too";
    EXPECT_EQ(run.RenderScaleSum, 67 + 50);
    EXPECT_EQ(run.CpuZoneTotals.size(), 5u);
    EXPECT_EQ(run.CpuZoneTotals[4].Milliseconds, 1);
    EXPECT_EQ(run.GpuPassTotals.size(), 1u);
    EXPECT_EQ(run.LightsSum, 4);
    EXPECT_EQ(run.MostLights, 3u);
    EXPECT_EQ(run.TlasUpdatedSum, 1);

    // A full recording drops a further frame whole. If the sums still grew, they would no longer
    // match the frames that were kept.
    run.Frames.resize(BenchmarkRecording::kMostFrames);
    run.RecordFrame(9, timings, renderer);
    EXPECT_EQ(run.Frames.size(), BenchmarkRecording::kMostFrames);
    EXPECT_EQ(run.LightsSum, 4);
}

TEST(BenchmarkStats, TellsSpikesFromStutters) {
    // One percent of 100 frames is a single frame, the one of 50 ms, hence 20 FPS. Without the
    // spike the slowest frame takes 10 ms, which is 100 FPS.
    BenchmarkRunStats stats = ComputeRunStats(Record({{50, 10}, {1, 50}, {49, 10}}), 0);
    EXPECT_EQ(std::tuple(stats.MedianMs, stats.Stutters, stats.Spikes), std::tuple(10, 1u, 1u));
    EXPECT_EQ(std::tuple(stats.OnePercentLowFps, stats.OnePercentLowWithoutSpikesFps), std::tuple(20, 100));
    EXPECT_EQ(stats.Verdict, CapVerdict::None);

    // Two slow frames count as spikes only if they lie at least 2 s apart. Just these two get new
    // times, which no longer fit those of their neighbours.
    const auto spikesApart = [](float seconds) {
        BenchmarkRecording recording = Record({{100, 10}});
        recording.Frames[20] = {.Time = 1, .FrameMs = 30};
        recording.Frames[40] = {.Time = 1 + seconds, .FrameMs = 30};
        return ComputeRunStats(recording, 0).Spikes;
    };
    EXPECT_EQ(spikesApart(1.9f), 0u);
    EXPECT_EQ(spikesApart(2), 2u);

    // A hundredth of ten frames is less than one, so both lows fall back on the slowest frame:
    // 1000 / 25 = 40.
    stats = ComputeRunStats(Record({{9, 10}, {1, 25}}), 0);
    EXPECT_EQ(std::tuple(stats.OnePercentLowFps, stats.PointOnePercentLowFps), std::tuple(40, 40));
    EXPECT_EQ(ComputeRunStats({}, 60).Frames, 0u);
}

TEST(BenchmarkStats, JudgesTheCap) {
    // At 60 FPS a frame has 16.67 ms. Frames of 18.3 ms still pass and those of 18.4 ms are late,
    // which fits a limit a tenth higher, at 18.33 ms. On time are 194 of 200, or 97 percent.
    const BenchmarkRunStats stats = ComputeRunStats(Record({{190, 16.6f}, {4, 18.3f}, {6, 18.4f}}), 60);
    EXPECT_EQ(std::tuple(stats.LateFrames, stats.LongestLateRun, stats.OnTargetPercent), std::tuple(6u, 6u, 97));
    EXPECT_EQ(stats.Verdict, CapVerdict::MostlyHeld);
    EXPECT_EQ(ComputeRunStats(Record({{100, 16.6f}}), 60).Verdict, CapVerdict::Held);
    EXPECT_EQ(ComputeRunStats(Record({{100, 17}}), 60).Verdict, CapVerdict::MostlyHeld) << "on time, but too slow";
    EXPECT_EQ(ComputeRunStats(Record({{100, 20}}), 60).Verdict, CapVerdict::NotHeld);
}

TEST(BenchmarkStats, NamesWhatTookTheTime) {
    // The parts given add up to 25 ms, which leaves 25 unexplained, more than the GPU wait's 20.
    EXPECT_STREQ((BenchmarkStutter{{.FrameMs = 50, .GpuWaitMs = 20, .PresentMs = 5}}).Cause(), "Other");
    // CPU and GPU wait tie at 20 ms, and the tie goes to the CPU.
    EXPECT_STREQ((BenchmarkStutter{{.FrameMs = 50, .CpuBusyMs = 20, .GpuWaitMs = 20}}).Cause(), "CPU");
}

// ---- The report ----

class BenchmarkReportTest : public testing::Test {
protected:
    // The plan gives Range at 60, Range uncapped and one entry for Sea, and the indexes below rely
    // on that order. Sea is listed with a screenshot, but no test writes a picture for it.
    BenchmarkReportTest() {
        Results.Preset.Caps = {60, 0};
        Results.Tests = {{"range", "Range", "A quiet place."}, {"sea", "Sea", "Waves.", {}, false, "No sea yet"}};
        Results.Runs = PlanRuns(Results.Preset, Results.Tests, {true, true}, {});
        const BenchmarkRecording recording = Record({{99, 10}, {1, 50}});
        Results.Runs[0].Status = BenchmarkRunStatus::Done;
        Results.Runs[0].Stats = ComputeRunStats(recording, 60);
        Results.Runs[0].Frames = recording.Frames;
        Results.Runs[1].Status = BenchmarkRunStatus::Aborted;
        Results.Screenshots = {"range", "sea"};
    }

    const TemporaryFolder Folder;
    BenchmarkResults Results;
};

TEST_F(BenchmarkReportTest, WritesItsFiles) {
    Folder.Write("shots/range.png", "picture");
    const fs::path report = Folder / "report";
    std::string error;
    ASSERT_TRUE(WriteBenchmarkReport(Results, report, Folder / "shots", &error)) << error;
    EXPECT_EQ(TextOf(report / "screenshots/range.png"), "picture");
    const std::string frames = TextOf(report / "frametimes/range_60.csv");
    EXPECT_EQ(std::ranges::count(frames, '\n'), 101);
    // The last frame ends at 99 * 0.01 + 0.05 = 1.04 s. Record sets only the time and the frame
    // time, so the other columns show a frame's defaults.
    EXPECT_THAT(frames, testing::EndsWith("\n1.0400,50.000,0.000,0.000,0.000,0.000,0.000,100\n"));

    const JsonValue data = *JsonValue::Parse(TextOf(report / "report.json"));
    const JsonValue::Array& runs = data.Find("runs")->AsArray();
    ASSERT_EQ(runs.size(), 3u);
    EXPECT_EQ(runs[0].Find("metrics")->Find("onePercentLowFps")->AsNumber(), 20);
    EXPECT_EQ(runs[0].Find("screenshot")->AsString(), "screenshots/range.png");
    EXPECT_EQ(runs[1].Find("status")->AsString(), "aborted");
    EXPECT_EQ(runs[1].Find("metrics"), nullptr);
    EXPECT_EQ(data.Find("tests")->AsArray()[1].Find("unavailable")->AsString(), "No sea yet");
    EXPECT_THAT(TextOf(report / "report.md"), testing::AllOf(testing::StartsWith("# Performance report\n\n## Runs\n"),
                                                             testing::HasSubstr("![Range](screenshots/range.png)"),
                                                             testing::Not(testing::HasSubstr("sea.png"))));

    // A folder cannot be made beneath a plain file, which forces the failure and its message.
    EXPECT_FALSE(WriteBenchmarkReport(Results, Folder.Write("file", "") / "report", Folder / "shots", &error));
    EXPECT_THAT(error, testing::StartsWith("could not create "));
}

TEST_F(BenchmarkReportTest, SumsItUp) {
    // Range shows 100 frames in 1.04 s, or 96 FPS, and a low of 1000 / 50 = 20. The aborted run
    // becomes n/a, and Sea, planned just once, still fills both columns.
    EXPECT_THAT(BenchmarkSummary(Results), testing::HasSubstr("| Test | 60 FPS | Uncapped |\n|---|---|---|\n"
                                                              "| Range | 96 / 20 (1 spike: 100 without), Held | n/a |\n"
                                                              "| Sea | unavailable | unavailable |\n"));
}

} // namespace
