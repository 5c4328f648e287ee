#pragma once

#include "Benchmarking/BenchmarkReport.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

class Renderer;
class Window;

/// Measures how the program runs its stress tests at different frame rates: a screen to choose them, a run after the
/// other, and a report that is also kept as files.
class Benchmark {
public:
    enum class State : std::uint8_t { Closed, Setup, Loading, WarmingUp, Measuring, Report };

    /// What a benchmark takes over while it runs.
    struct Stage {
        Engine::Window& Window;
        Engine::Renderer& Renderer;
        bool& OverlayVisible;
        std::function<void(RenderSize)> SetRenderSize; ///< 0 x 0 goes back to what it was.
    };
    explicit Benchmark(Stage stage) : m_Stage(std::move(stage)) {}

    /// Lets the player choose what to measure. `quitsWhenDone` ends the program with the benchmark.
    void OpenSetup(BenchmarkSource& source, const BenchmarkPreset& preset, bool quitsWhenDone);
    void Start(BenchmarkSource& source, const BenchmarkPreset& preset, bool quitsWhenDone);
    /// Goes on by a frame, which took that long, and draws its windows. Gives the exit code with which the program
    /// should end, or -1.
    int Update(float frameTime, bool stopPressed);
    /// After a frame that is being measured.
    void RecordFrame(const FrameTimings& timings, const FrameStatistics& renderer);
    void Close();
    /// For when the program ends before the benchmark: keeps what was measured and gives back what it took over. Gives
    /// the program's exit code.
    int EndWithProgram();

    bool IsOpen() const { return m_State != State::Closed; }
    State GetState() const { return m_State; }
    /// The player's last choice.
    const BenchmarkPreset& GetPreset() const { return m_Preset; }

private:
    // ---- The run (Benchmark.cpp) ----

    void Open(BenchmarkSource& source, bool quitsWhenDone);
    void SelectTests();
    BenchmarkDisplay DescribeDisplay() const;
    void StartNextRun();
    void Measure();
    void BeginMeasuring();
    void EndRun();
    /// `how` it was stopped, for the log.
    void Stop(std::string_view how);
    void Finish(bool stopped);
    void DescribeMachine();
    void ReleaseSize();
    BenchmarkRun& CurrentRun() { return m_Results.Runs[m_Run]; }
    /// The current run for who drives the tests.
    void PlayTest(float frameTime);

    // ---- The screens (BenchmarkScreens.cpp) ----

    void DrawSetup();
    void DrawTests();
    void DrawCaps();
    void DrawResolutions();
    void DrawCard() const;

    // ---- The report's screen (BenchmarkReportScreen.cpp) ----

    void EnterReport();
    void DrawReport(float frameTime);
    void DrawMatrix();
    void DrawCell(const BenchmarkRun* run);
    void DrawDetail(const BenchmarkRun& run) const;
    void DrawLadder() const;
    void DrawReportFooter();
    void RunAgain();
    void Leave();

    const Stage m_Stage;
    BenchmarkSource* m_Source = nullptr; ///< Null while closed.
    State m_State = State::Closed;
    bool m_QuitsWhenDone = false;
    int m_ExitCode = -1;

    BenchmarkPreset m_Preset;
    std::vector<BenchmarkTest> m_Tests;
    std::vector<bool> m_Selected; ///< By test.
    BenchmarkResults m_Results;
    std::filesystem::path m_Folder; ///< Of the last report; empty when it couldn't be written.

    // What was there before.
    bool m_WasFullscreen = false, m_WasOverlayVisible = false;
    bool m_TookScreen = false, m_TookSize = false;

    // The current run. Times are in seconds.
    std::size_t m_Run = 0;
    float m_PhaseTime = 0;
    float m_RunTime = 0; ///< Of the scene.
    int m_Frames = 0;
    float m_ScreenshotDelay = 0;
    double m_StartTime = 0;
    BenchmarkRecording m_Recording;
    double m_MeasureStart = 0;
    std::uint64_t m_MeasureStartCpu = 0;
    float m_LastMemorySample = -1;

    // The report's screen.
    std::optional<std::size_t> m_ShownRun;
    std::string m_Status;
    std::optional<float> m_CloseTime; ///< Left until it closes by itself.
    std::string m_CloseReason;
};

} // namespace Engine
