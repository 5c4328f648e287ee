/*
 * Turns the command line and the saved settings into a running game: devices first, then the map,
 * the mech, the controls and the range, then the graphics and menus, and at last the first screen,
 * boot sequence, film or benchmark. The first stage is chosen early because the start map depends
 * on it. Much of the order in OnStartup is a dependency, so a step should be moved only after
 * checking what it reads.
 */
#include "App/TarvekApp.h"

#include "Bodies/CyclopsModel.h"
#include "Bodies/Plates.h"
#include "Core/CommandLine.h"
#include "Mech/GameLog.h"
#include "Menus/GameSettingsFile.h"
#include "World/MechDraws.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kAfternoon = 15.5f; // o'clock

void ChooseGamepads(const GameOptions& options, Engine::Gamepads& pads) {
    // Running pads are started again with a library name that is not meant to be found, so the run
    // takes the same path as a machine without GameInput. Fake pads are left alone.
    if (options.NoGameInput && pads.IsRunning() && !pads.IsFake()) {
        pads.Start({.Library = "GameInput-missing-for-no-gameinput.dll"});
        LogGame("Gamepads: GameInput.dll counted as missing (--no-gameinput): backend {} ({})", pads.BackendName(),
                pads.Reason());
    }
    if (!pads.IsRunning())
        LogGame("Gamepads: no gamepad for this run ({}): keyboard and mouse only",
                options.NoGamepad ? "--no-gamepad" : "--gamepad-backend=none");
    LogGame("Gamepads: backend {} ({}), {} connected; the last device starts as keyboard and mouse", pads.BackendName(),
            pads.Reason(), pads.ConnectedCount());
}

void ChooseController(const GameOptions& options, MechController& mech) {
    // The game's own drive mode needs no switch, and a handling report keeps the controller as it
    // is.
    if (options.Controller == DriveMode::Game || options.HandlingReport) return;
    mech.SetWalkerMode(options.Controller);
    LogGame("Controller: {} (the walker trial, #35)", "engine");
}

} // namespace

// How a run becomes a game: what the command line and the settings ask for, in the order in which things need each
// other.
void TarvekApp::OnStartup() {
    ChooseGamepads(m_Options, m_Devices.Pads);
    // Must be set before ChooseFirstStage, which passes it on.
    m_Stage.Lobby.Unattended = m_Stage.IsScripted() || m_Recordings.IsFilming() || Engine::IsUnattendedRun();
    const BootStage first = ChooseFirstStage();
    LoadStartMap(first);
    UploadCyclopsModel(*m_Renderer);
    m_Stage.Seat.Cockpit.Body.Load(*m_Renderer);
    if (!m_Options.CyclopsModelPath.empty()) WriteCyclopsModel(m_Options.CyclopsModelPath);
    m_Stage.Sortie.You.Mech.LoadClasses();
    // Needs both the classes loaded just above and the world from LoadStartMap.
    m_Stage.Sortie.You.Mech.PlaceAtSpawn(m_Stage.Sortie.Field.World);
    ChooseController(m_Options, m_Stage.Sortie.You.Mech.Controller);
    LoadControls();
    m_Stage.Sortie.Range.ResetTargetRange(m_Stage.Sortie.You, m_Stage.Sortie.Field);
    m_Stage.Prepare();
    m_Stage.Seat.View.ChooseStartView(m_Stage.Sortie.You);
    // The report runs here and asks for the end of the run, but startup still goes on to its last
    // line.
    if (m_Options.HandlingReport) { // it judges the boxes that are hit
        m_ExitCode = ReportHandling(m_Options, m_Stage.Sortie.You, m_RunAllChecks);
        m_QuitRequested = true;
    }
    UploadPlates(*m_Renderer);
    ShapeWeapons();

    m_Input.SetActiveMap("Playing");
    // Without an option the time of day is set to the afternoon, whatever the render settings held
    // before.
    m_GameSettings.Render.TimeOfDay = m_Options.TimeOfDay.value_or(kAfternoon);
    ChooseGraphics();
    if (const std::optional<int> palette = m_Options.HudPalette) {
        HudOptions& hud = m_GameSettings.Options.Hud;
        // The palette from the command line is used for this run while the player's own is kept
        // beside it: with 1 saved and 3 asked for, Palette becomes 3 and SavedPalette 1.
        // ApplyOptions follows, so it already sees the new one.
        hud.SavedPalette = std::exchange(hud.Palette, *palette);
    }
    ApplyOptions();

    // Has to come before OpenFirstScreen, StartBoot and OpenBenchmark, which may all lead into the
    // menus.
    m_Menus.Initialize(*m_Ui, *m_Window, *m_Renderer);

    if (first == BootStage::Game && !m_Stage.IsShowcase()) {
        if (m_Stage.IsScripted())
            m_Stage.TakeOpeningPose();
        else if (!m_Options.ShowTuning)
            CaptureMouse();
        // Comes after the mouse is captured, so that a pause menu or hangar opened here can
        // release it again.
        OpenFirstScreen();
    }
    if (first != BootStage::Game) StartBoot(first);
    if (m_Recordings.IsFilming()) StartFilm();
    if (Engine::CommandLine::Has("--benchmark")) OpenBenchmark(m_BenchmarkScenes);
}

// A benchmark goes before all other wishes; otherwise BootStartStage weighs the options and
// whether the run is unattended.
BootStage TarvekApp::ChooseFirstStage() const {
    if (Engine::CommandLine::Has("--benchmark")) return BootStage::Menu; // it plays behind the menus
    return BootStartStage({.BootGiven = m_Options.Boot || m_Recordings.Films(FilmKind::Boot),
                           .Unattended = m_Stage.Lobby.Unattended,
                           .GameOptions = m_Options.HandlingReport || m_Options.PlayDirectly,
                           .SkipIntros = m_Options.SkipIntros || m_GameSettings.SkipIntros,
                           .Stage = m_Options.FirstStage});
}

void TarvekApp::LoadStartMap(BootStage first) {
    Engine::SceneModels& models = m_Stage.Sortie.Field.World.Models;
    // The world loads models and textures through these callbacks, so they are set before the
    // first LoadMap. They hold this and need the app to outlive them.
    models.LoadModel = [this](const auto& file) { return m_ModelLoader.Load(file); };
    models.LoadTexture = [this](const auto& file) { return m_ModelLoader.LoadTexture(file); };
    // A named map wins. Otherwise a run that goes straight into play starts on TestGround, while
    // menus, intros and showcases get ProvingGround.
    if (!m_Options.MapName.empty())
        m_Stage.Sortie.LoadMap(m_Options.MapName);
    else
        m_Stage.Sortie.LoadMap(first == BootStage::Game && !m_Stage.IsShowcase() ? "TestGround" : "ProvingGround");
}

void TarvekApp::LoadControls() {
    m_Stage.Sortie.You.Controls.Load();
    m_Stage.Lobby.UnlockCode.Unlocked = m_GameSettings.ClassicUnlocked;
    m_Stage.Lobby.Boot.ClassicBadge = m_GameSettings.ClassicUnlocked;
    // The profiles must be loaded before one can be chosen.
    SwitchControlProfile(m_Stage.Sortie.You.Controls.ChooseProfile(), false);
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
    // The exchange empties the notice as it is read, so it is shown once.
    if (const auto preset = std::exchange(m_PresetSelector.GpuChangeNotice, std::nullopt))
        m_Stage.ShowStatus(fmt::format("New graphics card or driver: {} recommended (Esc > Options > Graphics)",
                                       GraphicsPresetLabel(*preset)));
}

void TarvekApp::StartBoot(BootStage first) {
    m_Input.SetActiveMap("Paused");
    ReleaseMouse();
    const bool filmed = m_Recordings.Films(FilmKind::Boot);
    // A boot that is filmed, or asked for without a certain first stage, holds the capture back.
    if (filmed || (m_Options.Boot && !m_Options.FirstStage)) m_Capture.Hold(); // until the end of the loop
    if (filmed) m_Stage.Lobby.ClosingSeconds = BootFilm::kClosingSeconds;
    m_Stage.Lobby.StartBoot(first);
}

void TarvekApp::StartFilm() {
    // A film gets the same time for each frame however long the drawing takes, which keeps picture
    // and sound together.
    SetFixedFrameTime(FilmSound::kFrameTime);
    if (m_Stage.IsShowcase() && !m_Options.CaptureAfterGiven) m_Capture.Hold(); // until the last film is done
    // A number of wingmen given on the command line is kept; zero is put in just where none was
    // given.
    if (m_Stage.IsShowcase() && !m_Options.Wingmen) m_Options.Wingmen = 0;      // nobody walks into the picture
    // A film can be done as soon as it is started, and the run is then ended at once.
    if (const FilmOutcome outcome = m_Recordings.Start(m_Stage.Sortie.You.Controls.Profiles); outcome.Done)
        EndRun(outcome);
}
