/*
 * Puts the engine's own windows over the running program and ties them to the loop. Opening a
 * report or a benchmark makes the program release the mouse, and from then on IsReportingProblem
 * and IsBenchmarking tell the loop to keep input from it. DrawEngineWindows and DrawOverlay run
 * once per drawn frame and open the debug windows only when there is something to show.
 */
#include "Application/Application.h"

#include "Application/BenchmarkOptions.h"
#include "Benchmarking/Benchmark.h"
#include "Core/CommandLine.h"
#include "Core/Log.h"
#include "Core/Profile.h"
#include "Core/Session.h"
#include "Tools/PerformanceOverlay.h"
#include "Tools/ProblemReporter.h"
#include "Tools/ThemedWindows.h"
#include "UI/System.h"

// The engine's own windows over the program: problem reports, the benchmark and the performance overlay.
namespace Engine {

// ---- Problem reports ----

void Application::OfferCrashReport() {
    const SessionState& session = GetSessionState();
    if (!session.HasPrevious || IsQuietRun()) return;
    m_ProblemReporter->OpenCrashPrompt(session.Previous);
    ReleaseMouse();
}

void Application::ReportProblem() {
    // A second request while the form is open must not start it afresh.
    if (IsReportingProblem()) return;
    m_ProblemReporter->Open(*m_Renderer);
    ReleaseMouse();
}

bool Application::IsReportingProblem() const {
    return m_ProblemReporter->IsOpen();
}

void Application::DrawEngineWindows() {
    // Opened ahead of the test below, so the form is drawn in the same frame as the key press.
    if (m_Input.GetAction("ReportProblem").IsPressed()) ReportProblem();
    // While a report is open, the stop key is ignored, so it can't end the benchmark beneath the
    // form.
    const bool stopsBenchmark = m_Input.GetAction("StopBenchmark").IsPressed() && !IsReportingProblem();
    if (!IsReportingProblem() && !IsBenchmarking()) return;
    OpenDebugWindows();
    const ThemedWindows look(m_Ui->GetTheme(), m_Ui->GetContext().Scale);
    m_ProblemReporter->Draw(*m_Renderer, m_FrameStats, [this] { return SettingsSnapshot(); });

    const int exitCode = m_Benchmark->Update(m_MeasuredTime, stopsBenchmark);
    // A negative value means go on. Zero or more is an exit code and ends the program after this
    // frame.
    if (exitCode < 0) return;
    m_QuitRequested = true;
    m_ExitCode = exitCode;
}

// ---- The benchmark ----

void Application::OpenBenchmark(BenchmarkSource& source) {
    if (IsBenchmarking()) return;
    ReleaseMouse();
    // Without the option the setup starts from the benchmark's current preset, and the false marks
    // a run that the command line didn't ask for.
    if (!CommandLine::Has("--benchmark")) return m_Benchmark->OpenSetup(source, m_Benchmark->GetPreset(), false);

    std::vector<std::string> problems;
    // Faulty options are collected and logged as warnings; the benchmark goes ahead all the same.
    const BenchmarkOptions options = ReadBenchmarkOptions(CommandLine::Value, problems);
    for (const std::string& problem : problems) Log(LogLevel::Warn, LogCategory::Core, "{}", problem);
    // An unattended run has nobody to press start in the setup, so it begins at once.
    if (options.StartsAtOnce || IsUnattendedRun())
        m_Benchmark->Start(source, options.Preset, true);
    else
        m_Benchmark->OpenSetup(source, options.Preset, true);
}

bool Application::IsBenchmarking() const {
    return m_Benchmark->IsOpen();
}

// ---- The performance overlay ----

void Application::DrawOverlay() {
    constexpr double kMemoryInterval = 0.5; // seconds
    // Reset in each frame, so the game's UI gets its full width back as soon as the overlay is
    // hidden.
    m_Ui->LeftInset = m_Ui->RightInset = 0;
    if (!m_Overlay.Visible) return;
    const ProfileScope zone("Overlay");
    const double now = Logger::Get().SecondsSinceStart();
    // A negative time means not asked yet. After that the query runs at most twice a second, and
    // the frames between show the stored figures.
    if (m_Overlay.ShowMemory && (m_VideoMemoryTime < 0 || now - m_VideoMemoryTime >= kMemoryInterval)) {
        m_VideoMemory = m_Renderer->QueryVideoMemory();
        m_VideoMemoryTime = now;
    }
    OverlayInfo info{.Frame = m_Renderer->GetStatistics(),
                     .Memory = m_Renderer->GetMemoryStatistics(),
                     .Video = m_VideoMemory,
                     .Vsync = m_Renderer->IsVsyncPaced(),
                     .FrameRateCap = m_Renderer->GetFrameRateCap()};
    DescribeOverlay(info);

    OpenDebugWindows();
    const ThemedWindows look(m_Ui->GetTheme(), m_Ui->GetContext().Scale);
    DrawPerformanceOverlay(m_FrameStats, m_Overlay, info);
    // Menus stand beside it.
    (m_Overlay.Corner % 2 == 1 ? m_Ui->RightInset : m_Ui->LeftInset) = PerformanceOverlayWidth();
}

} // namespace Engine
