#pragma once

#include "Audio/AudioSettings.h"
#include "Core/HardwareProfile.h"
#include "Core/JobSystem.h"
#include "Input/InputDevices.h"
#include "Input/InputSystem.h"
#include "Input/Window.h"
#include "Settings/GraphicsPresetSelector.h"
#include "Settings/SettingsFile.h"
#include "Tools/FrameLimiter.h"
#include "Tools/FrameMonitor.h"
#include "Tools/FrameStats.h"
#include "Tools/OverlaySettings.h"
#include "View/SceneView.h"

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace Engine {

class AssetLoader;
class Benchmark;
class BenchmarkSource;
class DebugUi;
class FileWatcher;
class ProblemReporter;
class UiOutput;
struct Camera;
struct OverlayInfo;
namespace UI {
class System;
}

struct ApplicationDesc {
    std::string Title;
    int Width = 1600, Height = 900; ///< Of the window's client area.
    Engine::RenderSize RenderSize;  ///< 0 x 0 follows the window.
    bool DebugLayer = false;
    bool Vsync = true;
};

/// The base of every program on the engine. Constructing it brings the engine up, Run is the frame loop, destroying it
/// takes the engine down. A program derives from it and overrides what it wants to do.
class Application {
public:
    explicit Application(ApplicationDesc desc);
    virtual ~Application();
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;

    /// Runs frames until the window closes or the program asks to quit, and returns the exit code.
    int Run();

    /// The program sees this time for each frame instead of the measured one; 0 gives the measured one back.
    void SetFixedFrameTime(float seconds);
    /// A fixed time wins; a measured one is at most a tenth of a second.
    static float FrameTime(float measured, float fixed);

protected:
    // ---- What a program overrides, in the order of the calls ----

    /// Once, before OnStartup, in runs that use saved settings.
    virtual void ReadSettings(const JsonValue&) {}
    /// Once, before the first frame.
    virtual void OnStartup() {}
    /// Each frame.
    virtual void Update(float /*frameTime*/) {}
    /// Each frame, after Update: puts what is to be seen into the view.
    virtual void RenderScene(SceneView&) {}
    /// Adds the program's own sections; called several times a second.
    virtual void WriteSettings(JsonValue&) {}
    /// The settings couldn't be saved. True when the player has read so; else it is asked again.
    virtual bool TellUnsavedSettings() { return true; }
    /// The program's settings for a problem report.
    virtual JsonValue SettingsSnapshot() { return JsonValue::MakeObject(); }
    /// Gives the pointer back to the player, for a dialog.
    virtual void ReleaseMouse() {}
    /// Adds the program's own figures to the performance overlay, in frames that show it.
    virtual void DescribeOverlay(OverlayInfo&) {}
    /// A file of the data folders was saved while the program runs. True when the program reads it again.
    virtual bool OnFileChanged(const std::filesystem::path&) { return false; }
    /// Once, after the last frame.
    virtual void Shutdown() {}

    /// Call it in Update before the first debug window (Dear ImGui): frames without any are spared their cost.
    void OpenDebugWindows();
    /// Opens the form in which the player describes a problem. Until it closes, the program gets no input.
    void ReportProblem();
    bool IsReportingProblem() const;
    /// Opens the benchmark over the program's tests, or starts it when the command line says all. Until it closes, the
    /// source plays them and the program gets no input. A benchmark of the command line ends the program.
    void OpenBenchmark(BenchmarkSource& source);
    bool IsBenchmarking() const;
    /// Renders at this size from the next frame on, whatever the window's; 0 x 0 goes back to the size of the start.
    void ChangeRenderSize(RenderSize size);
    /// Sets the view's matrices and position from a camera.
    void ApplyCamera(SceneView& view, const Camera& camera) const;

    // ---- The engine's parts, in the order in which they start ----

    ApplicationDesc m_Desc; ///< With the version in the title.
    RenderSize m_FixedRenderSize, m_StartRenderSize;
    std::unique_ptr<Window> m_Window;
    InputDevices m_Devices;
    InputSystem m_Input;
    SettingsFile m_Settings;
    std::unique_ptr<Renderer> m_Renderer;
    std::unique_ptr<AssetLoader> m_AssetLoader;
    std::unique_ptr<FileWatcher> m_FileWatcher; ///< None when nothing may be reloaded.
    std::unique_ptr<DebugUi> m_DebugUi;
    std::unique_ptr<ProblemReporter> m_ProblemReporter;
    std::unique_ptr<Benchmark> m_Benchmark;
    std::unique_ptr<UiOutput> m_UiOutput;
    std::unique_ptr<UI::System> m_Ui; ///< The game's own. Programs update their screens in Update.
    bool m_BlockInput = false;        ///< Keeps the window's input from debug windows and devices.

    FrameStats m_FrameStats;
    HardwareProfile m_Hardware;
    GraphicsPresetTable m_PresetTable;
    GraphicsRecommendation m_Recommendation;
    OverlaySettings m_Overlay;
    AdapterIdentity m_PreferredAdapter; ///< For the next start.
    AudioSettings m_Audio;              ///< Changes are heard from the next frame on.

    // ---- The run ----

    /// One turn of the loop; false when the window is gone.
    bool RunFrame();

    bool m_QuitRequested = false; ///< Ends the loop after this frame.
    int m_ExitCode = 0;
    float m_Fps = 0;
    std::int64_t m_TraceAtFrame = 0; ///< Starts a trace by itself at this frame; 0: none.
    int m_TraceFrames = 1;           ///< That one trace covers.
    float m_CpuLoadPercent = 0;      ///< Wastes so much of the last frame's processor time, to try out slower machines.

private:
    using Clock = std::chrono::steady_clock;

    // Start-up, in order.
    void CreateWindow();
    void LoadSettings(bool isPlaced);
    void StartInput();
    void LoadBindings();
    void CreateRenderer(const SimulatedLimits& limits);
    void DetectHardware(const SimulatedLimits& limits);
    void WatchFiles();
    void StartUi();
    void StartSound();
    void OfferCrashReport();

    bool HandleDebugUiMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam);
    bool IsInputBlocked(std::uint32_t message) const;

    // A frame, in order.
    bool PumpMessages();
    void FollowSizes();
    void UpdateInput();
    void HandleEngineActions();
    void BeginDebugUi();
    void BeginUi();
    void PollChangedFiles();
    void BurnCpuTime();
    void UpdateSound();
    void DrawEngineWindows();
    SceneView BuildScene();
    void DrawOverlay();
    void RenderFrame(const SceneView& view);
    void EndFrame();
    void RecordFrame();
    void ActOnTests();
    void SaveSettingsNowAndThen();
    void UpdateTitle();

    float GetAspectRatio() const;
    void CheckRenderSize() const;
    void SaveTrace();
    void WriteEngineSections();
    void WriteWindowSection(JsonValue& document);

    std::optional<RenderSize> m_RenderSizeChange; ///< For the next frame.
    Clock::time_point m_LoopStart, m_LastFrame, m_LastFrameEnd, m_LastTitle;
    std::int64_t m_Frames = 0;
    int m_TitleFrames = 0;
    float m_MeasuredTime = 0, m_FrameTime = 0; ///< Since the frame before, and what the program sees of it.
    float m_FixedFrameTime = 0;
    double m_FixedTimeSum = 0;
    float m_SettingsTime = 0; ///< Since the settings were last looked at.
    double m_CpuLoadBase = 0, m_CpuLoadSpent = 0;
    WindowPlacement m_Placement; ///< As last known.
    /// Where this run's options put the window. Until the player changes that, his settings keep what they have.
    std::optional<WindowPlacement> m_OptionsPlacement;

    VideoMemory m_VideoMemory; ///< As the overlay shows it, now and then asked for.
    double m_VideoMemoryTime = -1;
    std::vector<JobThreadLoad> m_JobThreads;
    std::vector<JobThreadStatistics> m_JobStatistics; ///< At the last frame.
    AudioSettings m_AppliedAudio, m_LoggedAudio;
    float m_AudioChangeTime = 0; ///< Since the last change.
    FrameMonitor m_FrameMonitor;
    FrameLimiter m_FrameLimiter;
};

} // namespace Engine
