#include "App/TarvekApp.h"

#include "Bodies/CyclopsModel.h"
#include "Core/CommandLine.h"
#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Mech/CockpitDef.h"
#include "Menus/GameSettingsFile.h"
#include "World/GroundSurfaces.h"

#include <algorithm>
#include <cmath>

// How a run becomes a game: what the command line and the settings ask for, in the order in which things need each
// other.
namespace {

using enum Engine::LogLevel;

template <typename... Arguments>
void LogGame(Engine::LogLevel level, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(level, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

} // namespace

void TarvekApp::OnStartup() {
    ChooseGamepads();
    SetRunFlags();
    const BootStage first = ChooseFirstStage();
    LoadStartMap(first);
    UploadCyclopsModel(*m_Renderer);
    if (!m_Options.CyclopsModelPath.empty()) WriteCyclopsModel(m_Options.CyclopsModelPath);
    LoadMechs();
    ChooseController();
    LoadControls();
    ResetTargetRange();
    PrepareMech();
    ChooseStartView();
    if (m_Options.HandlingReport) RunChecks();

    m_Input.SetActiveMap("Playing");
    ChooseGraphics();
    m_GameSettings.Render.TimeOfDay = m_Options.TimeOfDay.value_or(15.5f);
    if (m_Options.HudPalette) m_GameSettings.Options.Hud.Palette = *m_Options.HudPalette;
    ApplyOptions();

    if (m_ShowcaseRun || m_GameClipRun || m_BootRecording) RefuseToFilm();
    if (first == BootStage::Game && !m_ShowcaseRun) TakeOpeningPose();
    if (first != BootStage::Game) StartBoot(first);
}

void TarvekApp::ChooseGamepads() {
    Engine::Gamepads& pads = m_Devices.Pads;
    if (m_Options.NoGameInput && pads.IsRunning() && !pads.IsFake()) {
        pads.Start({.Library = "GameInput-missing-for-no-gameinput.dll"});
        LogGame(Info, "Gamepads: GameInput.dll counted as missing (--no-gameinput): backend {} ({})",
                pads.BackendName(), pads.Reason());
    }
    if (!pads.IsRunning())
        LogGame(Info, "Gamepads: no gamepad for this run ({}): keyboard and mouse only",
                m_Options.NoGamepad ? "--no-gamepad" : "--gamepad-backend=none");
    LogGame(Info, "Gamepads: backend {} ({}), {} connected; the last device starts as keyboard and mouse",
            pads.BackendName(), pads.Reason(), pads.ConnectedCount());
}

void TarvekApp::SetRunFlags() {
    const bool films = !m_Options.CaptureVideoPath.empty() && !m_Options.HandlingReport;
    m_ShowcaseRun = films && m_Options.Showcase;
    m_GameClipRun = films && !m_ShowcaseRun && (m_Options.GameClip || (m_Options.PlayDirectly && !m_Options.Boot));
    m_BootRecording = films && !m_ShowcaseRun && !m_GameClipRun;
    m_UnattendedRun = IsScripted() || m_BootRecording || m_ShowcaseRun || Engine::IsUnattendedRun();
}

BootStage TarvekApp::ChooseFirstStage() const {
    if (m_Options.HandlingReport || m_Options.PlayDirectly) return BootStage::Game;
    if (m_Options.FirstStage) return *m_Options.FirstStage;
    if (m_UnattendedRun && !m_Options.Boot && !m_BootRecording) return BootStage::Game;
    return m_Options.SkipIntros || m_GameSettings.SkipIntros ? BootStage::Title : BootStage::Studio;
}

void TarvekApp::LoadStartMap(BootStage first) {
    if (!m_Options.MapName.empty())
        LoadMap(m_Options.MapName);
    else
        LoadMap(first == BootStage::Game && !m_ShowcaseRun ? "TestGround" : "ProvingGround");
}

int TarvekApp::FindMechClass(std::string_view name) const {
    const auto found = std::ranges::find_if(
        m_Roster, [&](const MechClass& mechClass) { return Engine::EqualsIgnoringCase(mechClass.Name, name); });
    return found == m_Roster.end() ? -1 : static_cast<int>(found - m_Roster.begin());
}

void TarvekApp::LoadMechs() {
    m_Roster = LoadMechClasses();
    m_ClassIndex = std::min(m_ClassIndex, static_cast<int>(m_Roster.size()) - 1);
    if (const int index = FindMechClass(m_Options.MechClass); index >= 0) m_ClassIndex = index;
    m_ClassChosen = m_Options.MechClassGiven;

    const std::string& hangarMech = m_GameSettings.Hangar.Mech;
    if (!m_ClassChosen && !hangarMech.empty()) {
        if (const int index = FindMechClass(hangarMech); index >= 0) {
            m_ClassIndex = index;
            m_ClassChosen = true;
            LogGame(Info, "Hangar: the {} is in the bay (hangar.mech)", PlayerClass().Name);
        } else {
            LogGame(Warn, "Hangar: no mech class '{}' (hangar.mech): ignored", hangarMech);
        }
    }
    ResetPlayerMech();
}

void TarvekApp::ChooseController() {
    if (m_Options.Controller == DriveMode::Game || m_Options.HandlingReport) return;
    m_Player.SetWalkerMode(m_Options.Controller);
    m_Player.PushWalkerState();
    LogGame(Info, "Controller: {} (the walker trial, #35)", "engine");
}

void TarvekApp::LoadControls() {
    m_CameraTuning = LoadCameraTuning();
    RegisterKyrellControlModels();
    m_Profiles.Load();
    if (m_Options.ClassicHidden) m_Profiles.ClassicHidden = true;
    m_Profiles.ClassicUnlocked = m_GameSettings.ClassicUnlocked;
    m_UnlockCode.Unlocked = m_GameSettings.ClassicUnlocked;
    m_Boot.ClassicBadge = m_GameSettings.ClassicUnlocked;
    SwitchControlProfile(ChooseProfile(), false);
}

int TarvekApp::ChooseProfile() const {
    std::string wanted = m_GameSettings.ControlProfile;
    if (!m_Options.ControlProfile.empty()) {
        if (m_Profiles.Find(m_Options.ControlProfile) >= 0)
            wanted = m_Options.ControlProfile;
        else
            LogGame(Warn, "Control profile '{}' (--profile) isn't listed in Assets/Controls/Profiles.json: ignored",
                    m_Options.ControlProfile);
    }
    if (wanted.empty()) return m_Profiles.DefaultIndex;

    const int index = m_Profiles.Find(wanted);
    const std::string& fallback = m_Profiles.Profiles[static_cast<std::size_t>(m_Profiles.DefaultIndex)].DisplayName;
    if (index >= 0 && m_Profiles.IsAvailable(index)) return index;
    if (index < 0)
        LogGame(Warn, "Control profile '{}' (the setting) isn't listed: using {}", wanted, fallback);
    else
        LogGame(Warn, "Control profile '{}' is hidden until unlocked: using {}", wanted, fallback);
    return m_Profiles.DefaultIndex;
}

void TarvekApp::PrepareMech() {
    SetupPlayerWeapons();
    if (m_Options.Power) m_Power.SetNow(*m_Options.Power);
    if (m_Options.Difficulty)
        m_Difficulty = *m_Options.Difficulty;
    else if (Engine::UsesSavedSettings() && !m_Options.HandlingReport)
        m_Difficulty = EffectiveDifficulty();
    if (m_Options.Heat) m_Heat.Heat = *m_Options.Heat;
}

void TarvekApp::ChooseStartView() {
    ApplyCameraSettings();
    if (m_Options.CockpitView) m_ChaseCamera.ToggleView();
    if (m_Options.ViewCamera.empty()) return;
    const std::vector<CockpitCamera>& cameras = CockpitFor(PlayerClass().Name).Cameras;
    const auto isWanted = [&](const CockpitCamera& camera) { return camera.Name == m_Options.ViewCamera; };
    if (std::ranges::none_of(cameras, isWanted)) return;
    for (std::size_t step = 0; step < cameras.size(); ++step) {
        m_ChaseCamera.CycleCockpitCamera(cameras, 1, {});
        const int index = m_ChaseCamera.SelectedCamera;
        if (index >= 0 && isWanted(cameras[static_cast<std::size_t>(index)])) break;
    }
}

void TarvekApp::RunChecks() {
    SetDefaultDriveMode(m_Options.Controller);
    const int classic = m_Profiles.Find("Classic");
    const ControlProfile* profile = classic >= 0 ? &m_Profiles.Profiles[static_cast<std::size_t>(classic)] : nullptr;
    const CameraTuning camera = profile && profile->HasOwnCamera ? profile->Camera : LoadCameraTuning();
    const ControlProfile* current = m_Profiles.CurrentProfile();
    LogGame(Info,
            "Handling report on the {} controller; no saved settings read; the run's profile {}; the class and camera "
            "checks on Classic's camera ({:.0f} m behind, {:.0f} up, {:.0f} right)",
            m_Options.Controller == DriveMode::EngineWalker ? "engine" : "tarvek",
            current ? current->DisplayName : "none", camera.Distance, camera.Height, camera.RightOffset);

    const int failures = m_RunAllChecks ? m_RunAllChecks(m_Roster, camera, m_Options.RecordControlsGolden) : 0;
    SetDefaultDriveMode(DriveMode::Game);
    m_QuitRequested = true;
    m_ExitCode = std::min(failures, 255); // all that the system keeps of an exit code; 256 would read as success
}

/// Nothing records films yet. Such a run would never end by itself.
void TarvekApp::RefuseToFilm() {
    LogGame(Error, "{} was not filmed: this build has no video recorder", m_Options.CaptureVideoPath.string());
    m_QuitRequested = true;
    m_ExitCode = 1;
}

void TarvekApp::ChooseGraphics() {
    using namespace Engine;
    m_PresetSelector.Init(m_PresetTable, m_Recommendation, m_Renderer->SupportsRayTracing(), m_Hardware);
    m_PresetSelector.ChooseAtStart(m_GameSettings.Graphics, m_GameSettings.Render,
                                   UsesSavedSettings() && !m_Options.HandlingReport);
    LogGame(Info,
            "Graphics preset: {}; AI quality: {} (#165: Low / Medium / High fly the rule-based pilot's easy / normal / "
            "hard band until the neural pilots, #60; Auto and Off follow the Gameplay difficulty)",
            m_PresetSelector.PresetLabel(m_GameSettings.Graphics.Preset),
            AiTierName(static_cast<int>(m_GameSettings.Ai)));
    if (const auto preset = std::exchange(m_PresetSelector.GpuChangeNotice, std::nullopt))
        ShowStatus(fmt::format("New graphics card or driver: {} recommended (Esc > Options > Graphics)",
                               GraphicsPresetLabel(*preset)));
}

/// Scripted runs start with something to see; a player gets the mouse.
void TarvekApp::TakeOpeningPose() {
    if (!IsScripted()) {
        if (!m_Options.ShowTuning) CaptureMouse();
        return;
    }
    m_AimYawOffset = m_Options.AimYaw;
    m_AimPitchOffset = m_Options.AimPitch;
    if (m_Options.HandlingReport) return;
    if (m_Options.Bash)
        m_AimYawOffset = 0;
    else if (m_Options.Melee || m_Options.Grab)
        PlaceBeforeNearestDummy(0);
    else if (!m_Options.Orbit && !(m_GameClipRun && m_Options.GameClip))
        m_Player.SetThrottle(m_Options.Walk ? 1.0f : 2.0f / 3);
}
