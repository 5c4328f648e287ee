/*
 * Drives a benchmark from frame to frame: each planned run goes through loading, warm-up and
 * measuring, and after the last one a report is written and shown. Update advances the state and
 * RecordFrame, called after the frame, adds its timings while measuring. Start takes over the
 * screen, the overlay and, for presets with a fixed size, the render size. Finish gives back the
 * overlay and the size, Close the screen and the frame rate cap. m_Run indexes the current run
 * throughout.
 */
#include "Benchmarking/Benchmark.h"

#include "Core/Files.h"
#include "Core/HardwareProfile.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Session.h"
#include "Core/SystemInfo.h"
#include "Input/Window.h"
#include "RHI/Device.h"
#include "Renderer/Renderer.h"

#include "Platform/System/ProcessUsage.h"

#include <algorithm>
#include <fmt/ranges.h>

// How a benchmark runs.
namespace Engine {

namespace {

constexpr float kScreenshotSeconds = 0.5f, kMemoryInterval = 0.5f;

std::filesystem::path ReportsFolder() {
    return GetReportsFolder() / "Benchmark";
}
std::filesystem::path ScreenshotsFolder() {
    return ReportsFolder() / "_screenshots";
}

double Now() {
    return Logger::Get().SecondsSinceStart();
}

} // namespace

// ---- Start and end ----

void Benchmark::Open(BenchmarkSource& source, bool quitsWhenDone) {
    // A second benchmark in a row still gives back the window that the player had before the first.
    if (m_State == State::Closed) m_WasFullscreen = m_Stage.Window.IsFullscreen();
    m_Source = &source;
    m_QuitsWhenDone = quitsWhenDone;
    // -1 stands for no exit code yet, so one from an earlier benchmark cannot end the program.
    m_ExitCode = -1;
    m_Tests = source.ListTests();
    SelectTests();
}

// m_Selected runs parallel to m_Tests. Ids in the preset decide when there are any, and unknown
// ones merely cause a warning. Without ids an earlier selection survives as long as the number of
// tests is the same; otherwise all tests are selected.
void Benchmark::SelectTests() {
    if (!m_Preset.Tests.empty()) {
        std::vector<std::string> known;
        for (const BenchmarkTest& test : m_Tests) known.push_back(test.Id);
        for (const std::string& id : m_Preset.Tests)
            if (std::ranges::find(known, id) == known.end())
                Log(LogLevel::Warn, LogCategory::Perf, "There is no benchmark test \"{}\", only {}", id,
                    fmt::join(known, ", "));
        m_Selected.clear();
        for (const BenchmarkTest& test : m_Tests)
            m_Selected.push_back(std::ranges::find(m_Preset.Tests, test.Id) != m_Preset.Tests.end());
    } else if (m_Selected.size() != m_Tests.size()) {
        m_Selected.assign(m_Tests.size(), true);
    }
}

void Benchmark::OpenSetup(BenchmarkSource& source, const BenchmarkPreset& preset, bool quitsWhenDone) {
    // Must come before Open, which selects the tests by the ids in m_Preset.
    m_Preset = preset;
    Open(source, quitsWhenDone);
    m_State = State::Setup;
}

void Benchmark::Start(BenchmarkSource& source, const BenchmarkPreset& preset, bool quitsWhenDone) {
    m_Preset = preset;
    Open(source, quitsWhenDone);
    m_Results = {};
    m_Results.Preset = m_Preset;
    m_Results.Tests = m_Tests;
    m_Results.StartedAt = FormatLocalTime(false);
    m_Results.Monitor = DescribeDisplay();
    m_Results.Runs = PlanRuns(m_Preset, m_Tests, m_Selected, m_Results.Monitor);

    // Records that the screen is ours to give back. A benchmark closed from its setup never sets
    // this, and Close then leaves the window alone.
    m_TookScreen = true;
    m_Stage.Window.SetFullscreen(true);
    m_TookSize = m_Preset.HasFixedSize();
    if (m_TookSize) m_Stage.SetRenderSize({m_Preset.Width, m_Preset.Height});
    // Hides the overlay and remembers its state in one step; Finish puts it back.
    m_WasOverlayVisible = std::exchange(m_Stage.OverlayVisible, false);
    m_Results.Settings = source.DescribeSettings();

    std::vector<std::string> caps;
    for (const int cap : m_Preset.Caps) caps.push_back(FormatCap(cap));
    LogInfo(
        LogCategory::Perf,
        "Benchmark started: {} preset, {} runs, caps {}, {:.0f} s warm-up + {:.0f} s measured each (about {}), at {}",
        m_Preset.Name, m_Results.Runs.size(), fmt::join(caps, ", "), m_Preset.WarmupSeconds, m_Preset.MeasureSeconds,
        FormatDuration(SecondsOfRun(m_Preset) * static_cast<float>(CountRuns(m_Preset, m_Tests, m_Selected))),
        m_Preset.HasFixedSize() ? fmt::format("{}x{} (fixed)", m_Preset.Width, m_Preset.Height)
                                : "the display's resolution");
    m_StartTime = Now();
    m_Run = 0;
    source.Begin(m_StartTime);
    // With nothing pending this goes straight to the report.
    StartNextRun();
}

// Does nothing when already closed, so callers need not check.
void Benchmark::Close() {
    if (!IsOpen()) return;
    m_State = State::Closed;
    m_Stage.Renderer.SetBenchmarkFrameRateCap(std::nullopt);
    ReleaseSize();
    // Also at the program's end, or the next start would take it for the player's choice.
    if (std::exchange(m_TookScreen, false) && !m_WasFullscreen) m_Stage.Window.SetFullscreen(false);
    // The member is already null, and the state Closed, while End runs.
    std::exchange(m_Source, nullptr)->End(m_QuitsWhenDone);
}

int Benchmark::EndWithProgram() {
    if (!IsOpen()) return 0;
    // From here on the source is to be told that the program quits, but the exit code still
    // depends on whether the benchmark was meant to end it.
    const bool wasStarted = m_State != State::Setup, endsItself = std::exchange(m_QuitsWhenDone, true);
    // A run in progress is stopped first, which writes a report of the runs already done.
    if (wasStarted && m_State != State::Report) Stop("by the program's end");
    if (wasStarted)
        Leave();
    else
        Close();
    // A code that was never set is -1 and becomes 0.
    return endsItself ? std::max(std::exchange(m_ExitCode, -1), 0) : 0;
}

// Finish and Close both come here; clearing the flag makes the second call do nothing. The empty
// size returns to the one before.
void Benchmark::ReleaseSize() {
    if (std::exchange(m_TookSize, false)) m_Stage.SetRenderSize({});
}

BenchmarkDisplay Benchmark::DescribeDisplay() const {
    return {DescribeWindowMonitor(*m_Stage.Window.GetHandle()).RefreshRate, m_Stage.Renderer.SupportsTearing()};
}

// ---- Frames ----

int Benchmark::Update(float frameTime, bool stopPressed) {
    switch (m_State) {
    case State::Closed:
        return -1;
    case State::Setup:
        if (stopPressed)
            Close();
        else
            DrawSetup();
        // Closing the setup ends the program with code 0 if it was started just for the benchmark;
        // otherwise -1 lets it go on.
        return !IsOpen() && m_QuitsWhenDone ? 0 : -1;
    case State::Report:
        m_Stage.Renderer.SetBenchmarkFrameRateCap(std::nullopt);
        DrawReport(frameTime);
        // Hands the code over once and resets it to -1.
        return std::exchange(m_ExitCode, -1);
    // Loading, warming up and measuring all play the test; the difference is made in PlayTest.
    default:
        if (stopPressed)
            Stop("with Esc");
        else
            PlayTest(frameTime);
        return -1;
    }
}

// Passes over runs that are not pending, so the plan may hold entries that are not to be played.
// Called with m_Run at the first candidate; reaching the end finishes the benchmark.
void Benchmark::StartNextRun() {
    std::vector<BenchmarkRun>& runs = m_Results.Runs;
    while (m_Run < runs.size() && runs[m_Run].Status != BenchmarkRunStatus::Pending) ++m_Run;
    if (m_Run == runs.size()) return Finish(false);

    m_State = State::Loading;
    // m_PhaseTime starts again with each phase, while m_RunTime goes on through the whole run so
    // that the scene does not jump when measuring begins.
    m_PhaseTime = m_RunTime = 0;
    m_Frames = 0;
    m_Source->LoadTest(m_Results.TestOf(CurrentRun()), CurrentRun().Step);
    LogInfo(LogCategory::Perf, "Benchmark run {}/{}: {}", m_Run + 1, runs.size(), m_Results.LabelOf(CurrentRun()));
}

void Benchmark::PlayTest(float frameTime) {
    const BenchmarkRun& run = CurrentRun();
    const BenchmarkTest& test = m_Results.TestOf(run);
    m_Stage.Renderer.SetBenchmarkFrameRateCap(static_cast<float>(run.Cap));
    // The source gets the scene's time at the start of the frame together with the frame's length.
    const float before = m_RunTime;
    m_PhaseTime += frameTime;
    m_RunTime += frameTime;
    ++m_Frames;
    m_Source->UpdateTest(test, run.Step, before, frameTime);

    switch (m_State) {
    case State::Loading:
        DrawCard();
        // A single long frame after loading could use up the time by itself, so at least three
        // frames must pass as well.
        if (m_PhaseTime < kLoadingSeconds || m_Frames <= 2) return;
        m_State = State::WarmingUp;
        m_PhaseTime = m_ScreenshotDelay = 0;
        return;
    case State::WarmingUp:
        // The picture of a test shows the scene alone, and taking it must not be measured.
        if (m_PhaseTime >= m_Preset.WarmupSeconds &&
            std::ranges::find(m_Results.Screenshots, test.Id) == m_Results.Screenshots.end()) {
            // Noting the id limits this to one picture per test, however many runs at different
            // caps the test has.
            m_Results.Screenshots.push_back(test.Id);
            m_Stage.Renderer.RequestScreenshot(ScreenshotsFolder() / FromUtf8(test.Id + ".png"), false);
            // Lengthens this warm-up: with 3 s in the preset, measuring begins at 3.5 s, away from
            // the cost of the picture.
            m_ScreenshotDelay = kScreenshotSeconds;
        }
        // This frame is the first that counts, so it goes without the card.
        if (m_PhaseTime >= m_Preset.WarmupSeconds + m_ScreenshotDelay) return BeginMeasuring();
        DrawCard();
        return;
    default:
        Measure();
    }
}

void Benchmark::BeginMeasuring() {
    m_State = State::Measuring;
    m_PhaseTime = 0;
    m_Recording = {};
    // Makes room in advance, so that a growing list does not disturb the frames being measured.
    m_Recording.Frames.reserve(BenchmarkRecording::kMostFrames);
    // A negative value makes the first call of Measure take a sample at once.
    m_LastMemorySample = -1;
    // Both clocks are read last, which leaves the reservation above out of the measurement.
    m_MeasureStart = Now();
    m_MeasureStartCpu = Platform::ProcessCpuTime();
}

void Benchmark::Measure() {
    if (m_LastMemorySample < 0 || m_PhaseTime - m_LastMemorySample >= kMemoryInterval) {
        m_LastMemorySample = m_PhaseTime;
        m_Recording.RecordVideoMemory(m_Stage.Renderer.QueryVideoMemory());
    }
    // With another run to follow, the state is Loading by the time RecordFrame is called, so the
    // frame that ends a run is not recorded. The one that began it was.
    if (m_PhaseTime >= m_Preset.MeasureSeconds) EndRun();
}

void Benchmark::RecordFrame(const FrameTimings& timings, const FrameStatistics& renderer) {
    // By the clock: a very slow frame counts for less in the run's time.
    if (m_State == State::Measuring)
        m_Recording.RecordFrame(static_cast<float>(Now() - m_MeasureStart), timings, renderer);
}

void Benchmark::EndRun() {
    // Processor time and clock time cover the same span, both from BeginMeasuring.
    m_Recording.ProcessCpuPercent =
        ProcessCpuPercent(Platform::ProcessCpuTime() - m_MeasureStartCpu, Now() - m_MeasureStart);
    BenchmarkRun& run = CurrentRun();
    run.Stats = ComputeRunStats(m_Recording, run.Cap);
    run.Frames.assign(m_Recording.Frames.begin(), m_Recording.Frames.end()); // without the room for more
    run.Status = BenchmarkRunStatus::Done;
    for (const std::string& line : DescribeRunStats(run.Stats)) LogInfo(LogCategory::Perf, "{}", line);
    // `run` refers to the entry at the old index, so everything about it must be stored before
    // this.
    ++m_Run;
    StartNextRun();
}

// Needs a current run, because the log names it. Runs already done keep their results; the current
// one and those still pending become aborted, and the frames recorded so far for the current run
// are dropped in Finish.
void Benchmark::Stop(std::string_view how) {
    Log(LogLevel::Warn, LogCategory::Perf, "Benchmark stopped {} during {}", how, m_Results.LabelOf(CurrentRun()));
    for (std::size_t i = m_Run; i < m_Results.Runs.size(); ++i)
        if (m_Results.Runs[i].Status == BenchmarkRunStatus::Pending)
            m_Results.Runs[i].Status = BenchmarkRunStatus::Aborted;
    Finish(true);
}

// ---- The report ----

void Benchmark::Finish(bool stopped) {
    m_Recording = {};
    m_Results.Stopped = stopped;
    m_Results.FinishedAt = FormatLocalTime(false);
    m_Results.DurationSeconds = static_cast<float>(Now() - m_StartTime);
    // The sizes and the fullscreen state describe the benchmark itself, so they are read before
    // ReleaseSize changes the render size.
    m_Results.Rendered = m_Stage.Renderer.GetOutputSize();
    m_Results.Display = {static_cast<std::uint32_t>(m_Stage.Window.GetWidth()),
                         static_cast<std::uint32_t>(m_Stage.Window.GetHeight())};
    m_Results.FixedResolution = m_Preset.HasFixedSize();
    m_Results.Fullscreen = m_Stage.Window.IsFullscreen();
    DescribeMachine();

    m_Folder = ReportsFolder() / FormatLocalTime(true);
    std::string error;
    if (WriteBenchmarkReport(m_Results, m_Folder, ScreenshotsFolder(), &error)) {
        LogInfo(LogCategory::Perf, "Benchmark {} after {}: report in {}", stopped ? "stopped" : "finished",
                FormatDuration(m_Results.DurationSeconds), ToUtf8(m_Folder));
    } else {
        Log(LogLevel::Error, LogCategory::Perf, "Benchmark report not written: {}", error);
        // An empty folder marks a report without files; the results are still shown on the screen.
        m_Folder.clear();
    }
    m_Stage.OverlayVisible = m_WasOverlayVisible;
    ReleaseSize(); // the report is for reading
    EnterReport();
    // Set after EnterReport, so that this message is the one that remains.
    if (!error.empty()) m_Status = "The report was not saved: " + error;
}

// Fills the machine's part of m_Results and therefore has to run before the report is written. The
// hardware profile is left out when there is none.
void Benchmark::DescribeMachine() {
    const SystemInfo system;
    const RHI::GpuInfo& gpu = m_Stage.Renderer.GetDevice().GetInfo();
    m_Results.Version = system.Version;
    m_Results.Build = system.BuildConfiguration;
    m_Results.System = SystemInfoToJson(system);
    m_Results.System.Set("gpu", RHI::DescribeGpu(gpu));
    if (const HardwareProfile* hardware = GetHardwareProfile()) m_Results.Hardware = HardwareProfileToJson(*hardware);
    // The memory is divided by 2^30, so 17179869184 bytes read as 16 GB.
    m_Results.Machine =
        fmt::format("{} (driver {}), {}, {:.0f} GB RAM, {} {}", gpu.Name, gpu.Driver, system.CpuName,
                    static_cast<double>(system.MemoryTotal) / (1 << 30), system.OsName, system.OsDisplayVersion);
}

} // namespace Engine
