/*
 * Feeds made-up frames to the frame statistics and the monitor, and checks the frame limiter and
 * the overlay's settings. The time stamp and the duration of a frame are set apart from each
 * other, so a test can let them disagree and see which one a result is based on. The statistics
 * are read from their members, while the monitor is judged by the lines it logs.
 */
#include "Core/Logger.h"
#include "Tools/FrameLimiter.h"
#include "Tools/FrameMonitor.h"
#include "Tools/FrameStats.h"
#include "Tools/OverlaySettings.h"

#include <gtest/gtest.h>

#include <chrono>
#include <tuple>

using namespace Engine;

namespace {

FrameTimings Frame(double now, float milliseconds) {
    FrameTimings frame;
    frame.Now = now;
    frame.FrameMs = milliseconds;
    return frame;
}

TEST(FrameStats, SummarisesTheWindow) {
    FrameStats stats;
    double now = 100;
    const auto record = [&](int frames, float milliseconds) {
        for (int i = 0; i < frames; ++i) stats.Record(Frame(now += milliseconds / 1000, milliseconds), {}, false);
    };
    record(5000, 10); // older than the window
    now += 10;
    record(125, 10);
    record(2, 40);
    record(125, 10);
    stats.Record(Frame(now += 0.5, 10), {}, false);
    // 125 + 2 + 125 + 1 frames. One percent of 253 is 2.53, cut to the two frames of 40 ms, which
    // gives 25 FPS. The average uses the durations, 1250 + 80 + 1250 + 10 = 2590 ms, so the half
    // second before the last frame doesn't count.
    EXPECT_EQ(stats.WindowFrames, 253u);
    EXPECT_FLOAT_EQ(stats.OnePercentLowFps, 25);
    EXPECT_EQ(stats.MaxFrameMs, 40);
    EXPECT_FLOAT_EQ(stats.AverageFps, 253 * 1000.0f / 2590);
}

TEST(FrameStats, LowFrameRatesCountTheSlowestFrames) {
    std::vector<float> times{40, 10, 30, 20};
    // Half of four frames are the two slowest, 40 + 30 = 70 ms. One percent of four would be none,
    // so at least one frame is taken.
    EXPECT_FLOAT_EQ(LowFps(times, 0.5f), 2000.0f / 70);
    EXPECT_FLOAT_EQ(LowFps(times, 0.01f), 25);
    EXPECT_EQ(LowFps({}, 0.5f), 0);
}

TEST(FrameStats, KeepsHistoryOnlyForAVisibleOverlay) {
    // The unnamed pass counts in the total, 2 + 5 + 1 = 8, but gets no column of its own, which
    // puts Sky at index 1.
    const PassTiming passes[] = {{"Opaque", 2}, {nullptr, 5}, {"Sky", 1}};
    // Waiting for the GPU isn't work: of 3 + 9 ms just the 3 count as busy.
    const char* names[] = {"Update", "GPU wait"};
    const float milliseconds[] = {3, 9};
    FrameStats stats;
    FrameTimings frame = Frame(1, 16);
    frame.GpuPasses = passes;
    frame.Zones = {names, milliseconds};
    const JobThreadLoad jobs[] = {{4, 10}, {0, 0}};
    // 1/32 of a second is exact in binary, so no rounding error builds up in the time stamps.
    for (int i = 0; i < 20; ++i, frame.Now += 0.03125) stats.Record(frame, jobs, true);

    ASSERT_GT(stats.HistoryCount(), 10);
    const FrameSample& sample = stats.HistoryAt(stats.HistoryCount() - 1);
    EXPECT_FLOAT_EQ(sample.CpuBusyMs, 3);
    EXPECT_FLOAT_EQ(sample.GpuMs, 8) << "with the unnamed pass";
    EXPECT_FLOAT_EQ(sample.GpuPassMs[1], 1) << "without it";
    EXPECT_FLOAT_EQ(stats.JobThreadMs[0], 4);
    EXPECT_FLOAT_EQ(stats.JobsPerFrame, 10);

    frame.Now += 10;
    stats.Record(frame, jobs, true);
    EXPECT_EQ(stats.HistoryCount(), FrameStats::kHistory) << "a pause fills the graph";
    // The window is limited to 60, and changing it empties the history.
    stats.SetWindow(500);
    EXPECT_EQ(stats.GetWindow(), 60);
    EXPECT_EQ(stats.HistoryCount(), 0);
    stats.Record(frame, jobs, true);
    stats.Record(frame, jobs, false);
    EXPECT_EQ(stats.HistoryCount(), 0);
}

/// The lines that the monitor logs while it lives.
class MonitorTest : public testing::Test {
protected:
    std::string Run(int frames, float milliseconds, double step) {
        testing::internal::CaptureStdout();
        // The clock runs on from one call to the next, so intervals between reports span several
        // runs.
        for (int i = 0; i < frames; ++i) Monitor.Update(Frame(Now += step, milliseconds), [this] { return Renderer; });
        return testing::internal::GetCapturedStdout();
    }
    FrameMonitor Monitor;
    RendererReport Renderer;
    double Now = 10;
};

TEST_F(MonitorTest, ReportsHitchesOnceASecond) {
    EXPECT_EQ(Run(30, 16.7f, 0.0167), "");
    // Four times 16.7 is 66.8, so 60 is no hitch. It does raise the typical frame to 17.6, and 75
    // still exceeds four times that, 70.4.
    EXPECT_EQ(Run(1, 60, 0.06), "") << "under four times the usual";
    EXPECT_NE(
        Run(1, 75, 0.07).find("Hitch: 75.0 ms frame (typical 17.6 ms). CPU busy 0.0 ms, longest section ? 0.0 ms"),
        std::string::npos);
    // Both come within a second of the last report. They are held back and counted in the next
    // one.
    EXPECT_EQ(Run(2, 80, 0.08), "");
    EXPECT_NE(Run(1, 80, 2).find("(+2 more hitches since the last report)"), std::string::npos);
}

TEST_F(MonitorTest, WarnsOnceOfFullMemory) {
    const auto warns = [&](std::uint64_t percent) {
        Renderer.Video = {percent << 20, 100 << 20};
        return Run(1, 10, 5).find("GPU memory almost full") != std::string::npos;
    };
    // After a warning the use has to fall far enough before another is due: 85 isn't low enough,
    // 79 is.
    EXPECT_TRUE(warns(92));
    EXPECT_FALSE(warns(85));
    EXPECT_FALSE(warns(93));
    EXPECT_FALSE(warns(79));
    EXPECT_TRUE(warns(95));
}

TEST_F(MonitorTest, SummarisesHalfMinutes) {
    Run(2970, 10.04f, 0.01);
    // These frames last 250 ms but are stamped 10 ms apart. The average follows the clock and
    // stays at 100 FPS, while the slowest 1% of 3000 frames, 29 of 250 ms and one of 10.04, give
    // 30000 / 7260 = 4.1 FPS.
    Run(29, 250, 0.01);
    const std::string lines = Run(3, 10.04f, 0.01);
    EXPECT_NE(lines.find("Last 30 s: 100.0 FPS avg, 1% low 4.1 FPS, frame median 10.05 ms / slowest 250.0 ms"),
              std::string::npos)
        << lines;
}

TEST(FrameLimiter, KeepsItsSteps) {
    using Clock = std::chrono::steady_clock;
    FrameLimiter limiter;
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < 20; ++i) limiter.Wait(200);
    const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
    // Twenty steps of 5 ms make 0.1 seconds, the first call included; the small margin is for
    // rounding. There is no upper limit, since a busy machine may take longer.
    EXPECT_GE(seconds, 0.0999) << "late frames catch up, but never run ahead";
    limiter.Wait(0);
}

TEST(OverlaySettings, HoldWhatTheyRead) {
    OverlaySettings settings;
    ReadOverlaySettings(
        *JsonValue::Parse(R"({"visible": true, "corner": 7, "opacity": 3.5, "historySeconds": 4, "showMemory": 0})"),
        settings);
    // The 0 for showMemory is a number and not a boolean, so the default stays.
    EXPECT_TRUE(settings.Visible && settings.ShowMemory);
    EXPECT_EQ(settings.Corner, 1);
    EXPECT_EQ(settings.Opacity, 1);
    EXPECT_EQ(settings.HistorySeconds, 5);
    EXPECT_EQ(WriteOverlaySettings(settings).AsObject().size(), 12u);
}

} // namespace
