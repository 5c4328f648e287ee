#include "App/TarvekApp.h"

#include "Bodies/CyclopsModel.h"
#include "Bodies/Plates.h"
#include "Core/CommandLine.h"
#include "Mech/GameLog.h"
#include "Menus/GameSettingsFile.h"

#include <algorithm>
#include <cmath>

// How a run becomes a game: what the command line and the settings ask for, in the order in which things need each
// other.
void TarvekApp::OnStartup() {
    ChooseGamepads();
    m_Unattended = IsScripted() || m_Recordings.IsFilming() || Engine::IsUnattendedRun();
    const BootStage first = ChooseFirstStage();
    LoadStartMap(first);
    UploadCyclopsModel(*m_Renderer);
    m_Seat.Cockpit.Body.Load(*m_Renderer);
    if (!m_Options.CyclopsModelPath.empty()) WriteCyclopsModel(m_Options.CyclopsModelPath);
    m_Sortie.You.Mech.LoadClasses();
    m_Sortie.You.Mech.PlaceAtSpawn(m_Sortie.Field.World);
    ChooseController();
    LoadControls();
    m_Sortie.Range.ResetTargetRange(m_Sortie.You, m_Sortie.Field);
    PrepareSortie();
    m_Seat.View.ChooseStartView(m_Sortie.You);
    if (m_Options.HandlingReport) RunChecks(); // they judge the boxes that are hit
    UploadPlates(*m_Renderer);

    m_Input.SetActiveMap("Playing");
    ChooseGraphics();
    m_GameSettings.Render.TimeOfDay = m_Options.TimeOfDay.value_or(15.5f);
    if (m_Options.HudPalette) m_GameSettings.Options.Hud.Palette = *m_Options.HudPalette;
    ApplyOptions();

    m_Menus.Initialize(*m_Ui, *m_Window, *m_Renderer);

    if (first == BootStage::Game && !IsShowcase()) {
        TakeOpeningPose();
        OpenFirstScreen();
    }
    if (first != BootStage::Game) StartBoot(first);
    if (m_Recordings.IsFilming()) StartFilm();
    if (Engine::CommandLine::Has("--benchmark")) OpenBenchmark(m_BenchmarkScenes);
}

void TarvekApp::ChooseGamepads() {
    Engine::Gamepads& pads = m_Devices.Pads;
    if (m_Options.NoGameInput && pads.IsRunning() && !pads.IsFake()) {
        pads.Start({.Library = "GameInput-missing-for-no-gameinput.dll"});
        LogGame("Gamepads: GameInput.dll counted as missing (--no-gameinput): backend {} ({})", pads.BackendName(),
                pads.Reason());
    }
    if (!pads.IsRunning())
        LogGame("Gamepads: no gamepad for this run ({}): keyboard and mouse only",
                m_Options.NoGamepad ? "--no-gamepad" : "--gamepad-backend=none");
    LogGame("Gamepads: backend {} ({}), {} connected; the last device starts as keyboard and mouse", pads.BackendName(),
            pads.Reason(), pads.ConnectedCount());
}

BootStage TarvekApp::ChooseFirstStage() const {
    if (Engine::CommandLine::Has("--benchmark")) return BootStage::Menu; // it plays behind the menus
    return BootStartStage({.BootGiven = m_Options.Boot || m_Recordings.Films(FilmKind::Boot),
                           .Unattended = m_Unattended,
                           .GameOptions = m_Options.HandlingReport || m_Options.PlayDirectly,
                           .SkipIntros = m_Options.SkipIntros || m_GameSettings.SkipIntros,
                           .Stage = m_Options.FirstStage});
}

void TarvekApp::LoadStartMap(BootStage first) {
    m_Sortie.Field.World.Models.LoadModel = [this](const auto& file) { return m_ModelLoader.Load(file); };
    m_Sortie.Field.World.People.Renderer = m_Renderer.get();
    if (!m_Options.MapName.empty())
        m_Sortie.LoadMap(m_Options.MapName);
    else
        m_Sortie.LoadMap(first == BootStage::Game && !IsShowcase() ? "TestGround" : "ProvingGround");
}

void TarvekApp::ChooseController() {
    if (m_Options.Controller == DriveMode::Game || m_Options.HandlingReport) return;
    m_Sortie.You.Mech.Controller.SetDriveMode(m_Options.Controller);
    LogGame("Controller: {} (the walker trial, #35)", "engine");
}

void TarvekApp::LoadControls() {
    m_Sortie.You.Controls.Load();
    m_Lobby.UnlockCode.Unlocked = m_GameSettings.ClassicUnlocked;
    m_Lobby.Boot.ClassicBadge = m_GameSettings.ClassicUnlocked;
    SwitchControlProfile(m_Sortie.You.Controls.ChooseProfile(), false);
}

void TarvekApp::PrepareSortie() {
    Feedback feedback;
    m_Sortie.Prepare(feedback);
    PassOn(feedback);
}

void TarvekApp::RunChecks() {
    SetDefaultDriveMode(m_Options.Controller);
    const ControlProfileList& profiles = m_Sortie.You.Controls.Profiles;
    const int classic = profiles.Find("Classic");
    const ControlProfile* profile = classic >= 0 ? &profiles.Profiles[static_cast<std::size_t>(classic)] : nullptr;
    const CameraTuning camera = profile && profile->HasOwnCamera ? profile->Camera : LoadCameraTuning();
    const ControlProfile* current = profiles.CurrentProfile();
    LogGame("Handling report on the {} controller; no saved settings read; the run's profile {}; the class and camera "
            "checks on Classic's camera ({:.0f} m behind, {:.0f} up, {:.0f} right)",
            m_Options.Controller == DriveMode::EngineWalker ? "engine" : "tarvek",
            current ? current->DisplayName : "none", camera.Distance, camera.Height, camera.RightOffset);

    const int failures =
        m_RunAllChecks ? m_RunAllChecks(m_Sortie.You.Mech.Roster, camera, m_Options.RecordControlsGolden) : 0;
    SetDefaultDriveMode(DriveMode::Game);
    m_QuitRequested = true;
    m_ExitCode = std::min(failures, 255); // all that the system keeps of an exit code; 256 would read as success
}

void TarvekApp::ChooseGraphics() {
    using namespace Engine;
    m_PresetSelector.Init(m_PresetTable, m_Recommendation, m_Renderer->SupportsRayTracing(), m_Hardware);
    m_PresetSelector.ChooseAtStart(m_GameSettings.Graphics, m_GameSettings.Render,
                                   UsesSavedSettings() && !m_Options.HandlingReport);
    LogGame("Graphics preset: {}; AI quality: {} (#165: Low / Medium / High fly the rule-based pilot's easy / normal / "
            "hard band until the neural pilots, #60; Auto and Off follow the Gameplay difficulty)",
            m_PresetSelector.PresetLabel(m_GameSettings.Graphics.Preset),
            AiTierName(static_cast<int>(m_GameSettings.Ai)));
    if (const auto preset = std::exchange(m_PresetSelector.GpuChangeNotice, std::nullopt))
        Say(fmt::format("New graphics card or driver: {} recommended (Esc > Options > Graphics)",
                        GraphicsPresetLabel(*preset)));
}

/// Scripted runs start with something to see; a player gets the mouse.
void TarvekApp::TakeOpeningPose() {
    if (!IsScripted()) {
        if (!m_Options.ShowTuning) CaptureMouse();
        return;
    }
    PlayerControls& controls = m_Sortie.You.Controls;
    controls.AimYawLeft = m_Options.AimYaw;
    controls.AimPitchLeft = m_Options.AimPitch;
    if (m_Options.HandlingReport) return;
    if (m_Options.Bash)
        controls.AimYawLeft = 0;
    else if (m_Options.Melee || m_Options.Grab)
        m_Sortie.Range.PlaceBeforeNearestDummy(m_Sortie.You, 0);
    else if (!m_Options.Orbit && !(m_Recordings.Films(FilmKind::GameClip) && m_Options.GameClip))
        m_Sortie.You.Mech.Controller.SetThrottle(m_Options.Walk ? 1.0f : 2.0f / 3);
}

void TarvekApp::StartBoot(BootStage first) {
    m_Input.SetActiveMap("Paused");
    ReleaseMouse();
    const bool filmed = m_Recordings.Films(FilmKind::Boot);
    if (filmed || (m_Options.Boot && !m_Options.FirstStage)) m_Capture.Hold(); // until the end of the loop
    if (filmed) m_Lobby.ClosingSeconds = BootFilm::kClosingSeconds;
    m_Lobby.StartBoot(first, m_Unattended);
}

void TarvekApp::StartFilm() {
    SetFixedFrameTime(FilmSound::kFrameTime);
    if (IsShowcase() && !m_Options.CaptureAfterGiven) m_Capture.Hold(); // until the last film is done
    if (IsShowcase() && !m_Options.Wingmen) m_Options.Wingmen = 0;      // nobody walks into the picture
    if (const FilmOutcome outcome = m_Recordings.Start(m_Sortie.You.Controls.Profiles); outcome.Done) EndRun(outcome);
}
