/*
 * Drives a program from its first call to its exit code: Run calls the start-up hooks, repeats
 * RunFrame until something asks for the end, then shuts down and saves the settings. Each turn
 * takes messages, sizes and input first, then updates the program, builds a SceneView and hands it
 * to the renderer. Two times run side by side: m_MeasuredTime is the real one, m_FrameTime the one
 * the program sees, and they differ when a fixed time is set. EndFrame closes the profile frame
 * before the statistics, the test actions, the settings and the title use the results.
 */
#include "Application/Application.h"

#include "Application/DebugUi.h"
#include "Application/FileWatcher.h"
#include "Assets/AssetLoader.h"
#include "Audio/Audio.h"
#include "Benchmarking/Benchmark.h"
#include "Core/CommandLine.h"
#include "Core/CrashHandler.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Profile.h"
#include "Core/Session.h"
#include "Gameplay/ParticleTextureRegistry.h"
#include "RHI/Device.h"
#include "Scene/Camera.h"
#include "Tools/ProblemReporter.h"
#include "UI/System.h"

#include "Platform/System/Process.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <cmath>
#include <thread>

// The frame loop.
namespace Engine {

namespace {

double Seconds(std::chrono::steady_clock::duration duration) {
    return std::chrono::duration<double>(duration).count();
}

/// Theme, layouts and texts: the UI looks after them by itself.
bool BelongsToUi(const std::filesystem::path& file) {
    const UI::UiFolders folders = UI::UiFolders::Find();
    const auto holds = [&file](const std::filesystem::path& folder) {
        // Compares the paths as text, without the disk. Against Data/UI, the file
        // Data/UI/Icons/a.png gives Icons/a.png and is inside; Data/Models/b gives ../Models/b and
        // is outside. An empty result means that no relative path exists, as between two drives.
        const std::filesystem::path inside = file.lexically_relative(folder);
        return !inside.empty() && *inside.begin() != "..";
    };
    return holds(folders.Theme.parent_path()) || std::ranges::any_of(folders.Text, holds);
}

} // namespace

float Application::FrameTime(float measured, float fixed) {
    // A fixed time isn't clamped: 0.25 stays 0.25, while a measured 0.25 becomes 0.1. A negative
    // measured time becomes 0, as does one that isn't finite.
    if (fixed > 0 && std::isfinite(fixed)) return fixed;
    return std::isfinite(measured) ? std::clamp(measured, 0.0f, 0.1f) : 0;
}

void Application::SetFixedFrameTime(float seconds) {
    // Written as a negation so that NaN, which fails every comparison, also turns the fixed time
    // off.
    if (!(seconds > 0) || !std::isfinite(seconds)) seconds = 0;
    // Setting the same value again must not reset the sum, or the view's time would jump back to
    // the start.
    if (seconds == m_FixedFrameTime) return;
    m_FixedFrameTime = seconds;
    m_FixedTimeSum = 0;
    if (seconds > 0)
        LogInfo(LogCategory::Core,
                "Fixed frame time: {:.4f} s ({:.0f} fps) for the app, the UI, the audio and the views", seconds,
                1 / seconds);
    else
        LogInfo(LogCategory::Core, "Fixed frame time off: the measured time again");
}

int Application::Run() {
    const Clock::time_point start = Clock::now();
    // Comes before OnStartup, so the program can already build itself from the saved values there.
    if (m_Settings.Enabled) ReadSettings(m_Settings.Document);
    OnStartup();
    LogInfo(LogCategory::Core, "App startup (OnStartup) took {:.0f} ms", Seconds(Clock::now() - start) * 1000);
    OfferCrashReport();

    // The clocks start after OnStartup, so the time spent loading isn't part of the first frame or
    // of the first FPS figure.
    m_LoopStart = m_LastFrame = m_LastFrameEnd = m_LastTitle = Clock::now();
    RequestProfileZones(true);
    const auto runFrame = [this] {
        try {
            return RunFrame();
        } catch (const std::exception&) {
            // A lost GPU is explained in the log by now. The run still ends in good order and keeps the settings.
            if (!m_Renderer->GetDevice().IsLost()) throw;
            // The same code as in RenderFrame, which handles a loss that shows without an
            // exception.
            m_ExitCode = 4;
            return false;
        }
    };
    // The request is tested before each frame: a program that asks to quit in OnStartup gets no
    // frame at all, and one that asks in Update still finishes that frame.
    while (!m_QuitRequested && runFrame()) {
    }

    LogInfo(LogCategory::Core, "Main loop ended after {} frames", m_Frames);
    // EndWithProgram is called in any case, but its code counts only while m_ExitCode is still 0,
    // so an earlier failure isn't covered up.
    if (const int exitCode = m_Benchmark->EndWithProgram(); m_ExitCode == 0) m_ExitCode = exitCode;
    Shutdown();
    // This calls the program's WriteSettings once more after its Shutdown, so Shutdown must leave
    // intact whatever WriteSettings reads.
    WriteEngineSections();
    m_Settings.SaveNow();
    return m_ExitCode;
}

// One turn. The order matters: the sizes are settled before anything is laid out, input is read
// before Update, and all debug windows must be drawn before m_DebugUi->EndFrame.
bool Application::RunFrame() {
    BeginProfileFrame();
    if (!PumpMessages()) return false;

    const Clock::time_point now = Clock::now();
    // The 0 means no fixed time here: this value stays the real one, merely clamped, for whatever
    // must run at true speed.
    m_MeasuredTime = FrameTime(static_cast<float>(Seconds(now - std::exchange(m_LastFrame, now))), 0);
    m_FrameTime = FrameTime(m_MeasuredTime, m_FixedFrameTime);

    FollowSizes();
    // A minimized turn leaves before Update and rendering, and m_Frames doesn't count it. It still
    // has to end the profile frame begun above, and it sleeps 16 ms so that the loop doesn't spin.
    if (m_Window->IsMinimized()) {
        // Moves the end mark along, or the first frame after restoring would be recorded as long
        // as the whole pause.
        m_LastFrameEnd = now;
        m_Devices.PollGamepads(m_MeasuredTime, false); // or a pad would shake on
        m_Devices.ClearFrame();
        EndProfileFrame();
        std::this_thread::sleep_for(std::chrono::milliseconds(16));
        return true;
    }
    UpdateInput();
    HandleEngineActions();
    {
        const ProfileScope zone("Update");
        BeginDebugUi();
        BeginUi();
        ParticleTextureRegistry::Instance().LoadPending(m_FixedFrameTime > 0);
        m_AssetLoader->UploadPending(*m_Renderer);
        PollChangedFiles();
        Update(m_FrameTime);
        // Follows Update, so audio settings changed there are applied in the same frame.
        UpdateSound();
        BurnCpuTime();
        DrawEngineWindows();
    }
    {
        const SceneView view = BuildScene();
        // Sets the insets of the game's UI, so it precedes m_Ui->Render.
        DrawOverlay();
        m_Ui->Render();
        m_DebugUi->EndFrame();
        const ProfileScope zone("Render submit");
        RenderFrame(view);
    }
    {
        const ProfileScope zone("Frame cap wait");
        // The wait falls into the next turn's measured time, because that is taken from one
        // PumpMessages to the next.
        m_FrameLimiter.Wait(m_Renderer->GetFrameRateCap());
    }
    EndFrame();
    return true;
}

// ---- Messages, sizes and input ----

bool Application::PumpMessages() {
    const ProfileScope zone("Messages");
    Platform::Message message;
    // Empties the whole queue in each frame. Dispatching may destroy the window, which is why the
    // handle is checked at the end.
    while (Platform::PeekMessage(message)) {
        if (message.Id == Platform::WM_QUIT) return false;
        Platform::DispatchMessage(message);
    }
    if (Platform::IsQuitAsked()) {
        Log(LogLevel::Warn, LogCategory::Core, "Asked to quit by a signal: ending in order (another one ends at once)");
        if (IsUnattendedRun()) m_ExitCode = 1; // what it was started for isn't done
        return false;
    }
    return m_Window->GetHandle() != nullptr;
}

// Handles two separate causes: a resized window, which changes the picture only while no fixed
// size is set, and a size asked for through ChangeRenderSize.
void Application::FollowSizes() {
    const auto windowWidth = static_cast<std::uint32_t>(m_Window->GetWidth());
    const auto windowHeight = static_cast<std::uint32_t>(m_Window->GetHeight());
    if (m_Window->TakeResized()) {
        if (m_FixedRenderSize != RenderSize{})
            CheckRenderSize();
        else
            m_Renderer->Resize(windowWidth, windowHeight);
    }
    // Takes the request out, so it is carried out once. A size equal to the present one costs no
    // resize.
    const std::optional<RenderSize> size = std::exchange(m_RenderSizeChange, std::nullopt);
    if (!size || *size == m_FixedRenderSize) return;
    m_FixedRenderSize = *size;
    if (size->Width > 0 && size->Height > 0) {
        m_Renderer->Resize(size->Width, size->Height);
        CheckRenderSize();
    } else {
        m_Renderer->Resize(windowWidth, windowHeight);
        LogInfo(LogCategory::Core, "Render size follows the window again ({}x{})", windowWidth, windowHeight);
    }
}

void Application::ChangeRenderSize(RenderSize size) {
    // One zero side is enough: 1920 x 0 also goes back to the size of the start. The change waits
    // for the next FollowSizes, as this frame may already be laid out for the old size; of several
    // calls in one frame the last one wins.
    m_RenderSizeChange = size.Width == 0 || size.Height == 0 ? m_StartRenderSize : size;
}

void Application::CheckRenderSize() const {
    const auto [width, height] = m_FixedRenderSize;
    const int windowWidth = m_Window->GetWidth(), windowHeight = m_Window->GetHeight();
    // One side too small is enough for the warning: 1920x1080 in a window of 1920x1000 gets it.
    // Nothing is changed here, only logged.
    if (windowWidth < static_cast<int>(width) || windowHeight < static_cast<int>(height))
        Log(LogLevel::Warn, LogCategory::Core,
            "The window is {}x{}, smaller than the fixed render size {}x{} (the display is too small for it?): the "
            "image is scaled down on screen, screenshots stay {}x{}",
            windowWidth, windowHeight, width, height, width, height);
    else
        LogInfo(LogCategory::Core, "Render size {}x{} (fixed), window {}x{}", width, height, windowWidth, windowHeight);
}

void Application::UpdateInput() {
    // Pads are polled with the real time, while the snapshot for the actions gets the program's
    // time, so a fixed frame time governs what the program sees.
    m_Devices.PollGamepads(m_MeasuredTime, m_Window->IsFocused());
    InputState state;
    m_Devices.Snapshot(state, m_FrameTime);
    // The problem report comes first, as it can be open over a running benchmark.
    m_Input.ModalContext = IsReportingProblem() ? "Dialog" : IsBenchmarking() ? "Benchmark" : "";
    m_Input.Update(state);
    m_DebugUi->SetGamepad(m_Devices.Pads.Unsilenced(),
                          !m_Devices.MouseCaptured && !m_Input.PadReserved && !m_BlockInput);
}

void Application::HandleEngineActions() {
    const auto isPressed = [this](const char* action) { return m_Input.GetAction(action).IsPressed(); };
    const bool savesTrace = isPressed("SaveTrace"), togglesFullscreen = isPressed("ToggleFullscreen");
    // m_Frames counts finished frames, so the one under way has the number m_Frames + 1: a value
    // of 100 starts the trace once 99 frames are done.
    if (savesTrace || (m_TraceAtFrame != 0 && m_Frames + 1 == m_TraceAtFrame)) SaveTrace();
    if (togglesFullscreen) m_Window->SetFullscreen(!m_Window->IsFullscreen());
    // The program sees nothing of what the player does in the engine's own windows, nor the engine's keys.
    const bool hasWindow = IsReportingProblem() || IsBenchmarking();
    if (hasWindow) m_Devices.Pads.Silence();
    // Clears the devices, not the actions that UpdateInput has worked out: DrawEngineWindows still
    // asks for ReportProblem and StopBenchmark later in the frame.
    if (hasWindow || savesTrace || togglesFullscreen || isPressed("ReportProblem")) m_Devices.ClearFrame();
}

void Application::SaveTrace() {
    const std::filesystem::path file =
        GetReportsFolder() / "Traces" / fmt::format("{}_{}.json", SessionProductName(), FormatLocalTime(true));
    if (m_TraceFrames > 0) RequestTrace(m_TraceFrames, file);
    Log(LogLevel::Info, LogCategory::Perf, "Recording a trace of the next {} frame(s)", m_TraceFrames);
}

// ---- Update ----

void Application::BeginDebugUi() {
    RenderSize size = m_FixedRenderSize;
    if (size == RenderSize{})
        size = {static_cast<std::uint32_t>(m_Window->GetWidth()), static_cast<std::uint32_t>(m_Window->GetHeight())};
    // The debug windows get the real time, so they stay usable at normal speed when the program
    // runs on a fixed one.
    m_DebugUi->BeginFrame(size, m_MeasuredTime);
}

void Application::OpenDebugWindows() {
    m_DebugUi->OpenWindows();
}

void Application::BeginUi() {
    const RenderSize size = m_Renderer->GetOutputSize();
    UI::FrameDesc frame{m_Devices, m_Input};
    // Needs BeginDebugUi to have run in this frame, since the pointer comes from there.
    frame.Pointer = m_DebugUi->GetPointer();
    frame.FrameTime = m_FrameTime;
    frame.Width = static_cast<float>(size.Width);
    frame.Height = static_cast<float>(size.Height);
    frame.PointerAllowed = frame.NavigationAllowed = !IsReportingProblem() && !IsBenchmarking();
    m_Ui->BeginFrame(frame);
}

void Application::PollChangedFiles() {
    if (!m_FileWatcher) return;
    const std::vector<std::filesystem::path> changed = m_FileWatcher->TakeSettled();
    if (changed.empty()) return;

    const ProfileScope zone("Hot reload");
    bool shaders = false;
    // Shader files are only noted here and reloaded once after the loop, however many changed.
    // Other files are offered one by one, and an exception from one doesn't keep the rest from
    // their turn.
    for (const std::filesystem::path& file : changed) {
        switch (ClassifyChangedFile(file, GetDataRoots().Engine / "Shaders")) {
        case ChangedFile::Ignored:
            break;
        case ChangedFile::Shader:
            Log(LogLevel::Info, LogCategory::Shader, "Hot reload: {} changed", ToUtf8(file.filename()));
            shaders = true;
            break;
        case ChangedFile::Asset:
            Log(LogLevel::Info, LogCategory::Assets, "Hot reload: {} changed", ToUtf8(file));
            try {
                // The program is asked first. The message appears only if it declines and the UI
                // doesn't reload the file itself.
                if (!OnFileChanged(file) && !BelongsToUi(file))
                    Log(LogLevel::Info, LogCategory::Assets, "  It counts from the next start on");
            } catch (const std::exception& error) {
                // A half-written file must not end the run in which it is being edited.
                Log(LogLevel::Error, LogCategory::Assets, "Hot reload: {}: {}", ToUtf8(file), error.what());
            }
            break;
        }
    }
    if (!shaders) return;
    try {
        m_Renderer->ReloadShaders();
    } catch (const std::exception& error) {
        // The old pipelines draw on until the mistake is mended.
        Log(LogLevel::Error, LogCategory::Shader, "{}", error.what());
    }
}

void Application::BurnCpuTime() {
    if (!(m_CpuLoadPercent > 0)) return;
    const Clock::time_point start = Clock::now();
    // The base is in milliseconds, the result in seconds: 8 ms at 50 percent give 8 * 50 / 100 /
    // 1000 = 0.004 s. The base starts at 0, so the first frame burns next to nothing.
    const double wanted = m_CpuLoadBase * static_cast<double>(m_CpuLoadPercent) / 100 / 1000;
    while (Seconds(Clock::now() - start) < wanted) Platform::PauseProcessor();
    // Keeps the time really burnt, in milliseconds, for EndFrame to take off again. Otherwise the
    // load would count as work and grow from frame to frame.
    m_CpuLoadSpent = Seconds(Clock::now() - start) * 1000;
}

// ---- The picture ----

float Application::GetAspectRatio() const {
    return m_Renderer->GetAspectRatio();
}

void Application::ApplyCamera(SceneView& view, const Camera& camera) const {
    view.View = camera.ViewMatrix();
    view.Projection = camera.ProjectionMatrix(GetAspectRatio());
    view.CameraPosition = camera.Position;
}

SceneView Application::BuildScene() {
    const ProfileScope zone("Scene build");
    SceneView view;
    // Adds 0 while no fixed time is set. With one, the view's time is a plain sum of steps, so it
    // doesn't depend on the speed of the machine.
    m_FixedTimeSum += m_FixedFrameTime;
    view.Time = static_cast<float>(m_FixedFrameTime > 0 ? m_FixedTimeSum : Seconds(Clock::now() - m_LoopStart));
    view.DeltaTime = m_FrameTime;
    Camera camera;
    camera.Position = {0, 3, -8};
    // The slope from 3 up and 8 back to the origin: about -0.36 radians or -20.6 degrees, well
    // within the limit of 89 degrees. RenderScene can replace this camera.
    camera.Pitch = std::clamp(std::atan2(-3.0f, 8.0f), -1.553343f, 1.553343f);
    ApplyCamera(view, camera);
    RenderScene(view);
    return view;
}

void Application::RenderFrame(const SceneView& view) {
    m_Renderer->Render(view);
    // A quit already under way keeps its exit code. Otherwise a lost or stalled device ends the
    // loop after this frame with code 4.
    if (m_QuitRequested || !(m_Renderer->GetDevice().IsLost() || m_Renderer->IsStalled())) return;
    m_QuitRequested = true;
    m_ExitCode = 4;
}

// ---- After the frame ----

void Application::EndFrame() {
    m_Devices.ClearFrame();
    EndProfileFrame();
    // With 12 ms busy and 4 ms of them burnt, the base is 8 ms again, so the load stays steady.
    if (m_CpuLoadPercent > 0)
        m_CpuLoadBase = std::max(0.0, FrameCpuBusy(PublishedProfileZones()).Milliseconds - m_CpuLoadSpent);

    RecordFrame();
    if (++m_Frames == 1)
        LogInfo(LogCategory::Core, "First frame done {:.2f} s after the process started",
                Logger::Get().SecondsSinceStart());
    ActOnTests();
    SaveSettingsNowAndThen();
    UpdateTitle();
}

void Application::RecordFrame() {
    const auto threads = static_cast<std::size_t>(JobSystem::ThreadCount());
    m_JobThreads.resize(threads);
    m_JobStatistics.resize(threads);
    for (std::size_t thread = 0; thread < threads; ++thread) {
        const JobThreadStatistics now = JobSystem::Statistics(static_cast<int>(thread));
        // The job system's figures are running totals, so a frame's share is the difference from
        // the last call: 5,000,000 to 8,000,000 ns make 3 ms.
        const JobThreadStatistics before = std::exchange(m_JobStatistics[thread], now);
        m_JobThreads[thread] = {static_cast<float>(now.Nanoseconds - before.Nanoseconds) * 1e-6f,
                                now.Jobs - before.Jobs};
    }

    FrameTimings frame;
    frame.Now = Logger::Get().SecondsSinceStart();
    // From end to end, so that it is the time of these very zones.
    const Clock::time_point end = Clock::now();
    // Unlike m_MeasuredTime this isn't clamped: a hitch of 300 ms is recorded as 300 ms.
    frame.FrameMs = static_cast<float>(Seconds(end - std::exchange(m_LastFrameEnd, end)) * 1000);
    frame.Zones = PublishedProfileZones();
    frame.GpuPasses = m_Renderer->GpuPassTimings();
    m_FrameStats.SetWindow(static_cast<float>(m_Overlay.HistorySeconds));
    m_FrameStats.Record(frame, m_JobThreads, m_Overlay.Visible);
    m_Benchmark->RecordFrame(frame, m_Renderer->GetStatistics());

    // The renderer's figures are passed as a function, so they are gathered only if the monitor
    // calls it.
    m_FrameMonitor.Update(frame, [this]() -> RendererReport {
        return {m_Renderer->GetStatistics(), m_Renderer->GetMemoryStatistics(), m_Renderer->QueryVideoMemory(),
                m_Renderer->IsVsyncPaced()};
    });
}

void Application::ActOnTests() {
    constexpr int kTestFrame = 30;
    // The count rises by one before each call, so this passes once in a run.
    if (m_Frames != kTestFrame) return;
    if (const TestCrash crash = RequestedTestCrash(); crash != TestCrash::None) CrashOnPurpose(crash);
    if (AudioOutput* output = Audio::Get().Output.get(); output && CommandLine::Has("--test-audio-device-lost")) {
        Log(LogLevel::Info, LogCategory::Audio, "Audio output: simulating a lost device (--test-audio-device-lost)");
        output->LoseDevice();
    }
    if (CommandLine::Has("--test-device-removed")) {
        Log(LogLevel::Warn, LogCategory::Renderer, "Removing the GPU device on purpose (--test-device-removed)");
        m_Renderer->GetDevice().Get()->RemoveDevice();
    }
}

void Application::WriteWindowSection(JsonValue& document) {
    // A placement without a size, as when the window is gone, leaves the last known one in force
    // for the final save.
    if (const WindowPlacement now = m_Window->GetPlacement(); now.Width > 0 && now.Height > 0) m_Placement = now;
    if (m_OptionsPlacement) {
        // By the first call the window manager has put the window where it wants it.
        if (m_OptionsPlacement->Width == 0) m_OptionsPlacement = m_Placement;
        // While the window stands where the options put it, the section isn't touched and the
        // player's saved placement survives. After the first change the options are forgotten, and
        // even moving back is saved.
        if (*m_OptionsPlacement == m_Placement) return;
        m_OptionsPlacement.reset();
    }
    JsonValue window = JsonValue::MakeObject();
    window.Set("x", m_Placement.X);
    window.Set("y", m_Placement.Y);
    window.Set("width", m_Placement.Width);
    window.Set("height", m_Placement.Height);
    window.Set("maximized", m_Placement.Maximized);
    window.Set("fullscreen", m_Placement.Fullscreen);
    document.Set("window", std::move(window));
}

void Application::WriteEngineSections() {
    // Without a preferred adapter this goes in as an empty value, so the section also records that
    // none is chosen.
    JsonValue adapter;
    if (m_PreferredAdapter.IsSet()) {
        adapter.Set("vendorId", m_PreferredAdapter.VendorId);
        adapter.Set("deviceId", m_PreferredAdapter.DeviceId);
        adapter.Set("name", m_PreferredAdapter.Name);
    }
    JsonValue display = JsonValue::MakeObject();
    display.Set("adapter", std::move(adapter));

    JsonValue audio = JsonValue::MakeObject();
    m_Audio.Write(audio);

    JsonValue& document = m_Settings.Document;
    WriteWindowSection(document);
    document.Set("overlay", WriteOverlaySettings(m_Overlay));
    document.Set("audio", std::move(audio));
    document.Set("display", std::move(display));
    // Comes last, so the program finds the engine's sections already in the document.
    WriteSettings(document);
}

void Application::SaveSettingsNowAndThen() {
    constexpr float kInterval = 0.25f, kRest = 1;
    m_SettingsTime += m_MeasuredTime;
    // The time keeps adding up during a benchmark, so the first look after it comes at once.
    if (m_SettingsTime < kInterval || !m_Settings.Enabled || IsBenchmarking()) return;
    WriteEngineSections();
    // Passes on the time really gone by, not the interval: frames of 0.1 s give 0.3.
    m_Settings.SavePeriodically(std::exchange(m_SettingsTime, 0.0f), kRest);
    // Stays set until the program says that the player has read it, so it asks again at each later
    // look.
    if (m_Settings.Untold) m_Settings.Untold = !TellUnsavedSettings();
}

void Application::UpdateTitle() {
    ++m_TitleFrames;
    const Clock::time_point now = Clock::now();
    const double seconds = Seconds(now - m_LastTitle);
    if (seconds < 1) return;
    m_LastTitle = now;
    // At least one second and one frame have passed here, so neither division meets a zero: 90
    // frames in 1.5 s give 60 FPS and 16.67 ms.
    m_Fps = static_cast<float>(std::exchange(m_TitleFrames, 0) / seconds);
    m_Window->SetTitle(fmt::format("{}  |  {:.0f} FPS  ({:.2f} ms)", m_Desc.Title, m_Fps, 1000 / m_Fps));
}

} // namespace Engine
