#pragma once

#include "App/BenchmarkScenes.h"
#include "App/PlayMouse.h"
#include "App/RunCapture.h"
#include "Application/Application.h"
#include "Assets/SceneModelLoader.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Hud/HudOptions.h"
#include "Menus/GameMenus.h"
#include "Menus/Lobby.h"
#include "Missions/Sortie.h"
#include "Recordings/Recordings.h"
#include "Screens/MissionBriefing.h"
#include "Screens/PilotSeat.h"

#include <functional>
#include <span>
#include <string_view>

/// Runs every self-check suite over the game's classes and gives the number of failed checks.
using CheckRunner =
    std::function<int(std::span<const MechClass>, const CameraTuning& classicCamera, bool recordGolden)>;

/// The game. It conducts: each thing of play is a room of its own, with its state and its rules, and here they are
/// started and moved in their order. A room never knows the application; what it has to say comes back as Feedback.
class TarvekApp : public Engine::Application {
public:
    TarvekApp(GameOptions options, CheckRunner runAllChecks);
    ~TarvekApp() override;

protected:
    void ReadSettings(const Engine::JsonValue& document) override;
    void OnStartup() override;
    void Update(float frameTime) override;
    void RenderScene(Engine::SceneView& view) override;
    void WriteSettings(Engine::JsonValue& document) override;
    Engine::JsonValue SettingsSnapshot() override;
    void ReleaseMouse() override;
    bool OnFileChanged(const std::filesystem::path& file) override;
    void Shutdown() override;

private:
    bool IsScripted() const { return m_Options.IsScripted(m_Recordings.Films(FilmKind::GameClip)); }
    bool IsPlaying() const { return m_Lobby.IsPlaying(); }
    bool IsShowcase() const { return m_Recordings.Films(FilmKind::Showcase); }

    // ---- Start (TarvekAppStartup.cpp) ----

    void ChooseGamepads();
    BootStage ChooseFirstStage() const;
    void LoadStartMap(BootStage first);
    void ChooseController();
    void LoadControls();
    void PrepareSortie();
    void RunChecks();
    void ChooseGraphics();
    void TakeOpeningPose();
    void StartBoot(BootStage first);
    void StartFilm();

    // ---- Frames and steps (TarvekAppUpdate.cpp) ----

    void UpdateLobby(float dt);
    void ResetScene(int enemies);
    void UpdateTitleScene(float dt);
    void PlayDemo(int steps);
    void UpdateShowcase();
    /// Ears, dust and weather go where the picture is taken from.
    void FollowCamera(float dt, const Engine::Camera& camera);
    void UpdateControls(const GameStep& step);
    MechInput ReadDrive(const GameStep& step);
    void StepGame(const GameStep& step, const MechInput& drive);
    /// What the mission wants of the other rooms.
    void FollowMission();
    void UpdateView(const GameStep& step);
    void DrawHud(const GameStep& step);
    /// The HUD and what helps a player beside it.
    void DrawOverlay(const GameStep& step);
    /// What the rooms had to say goes to screen, pad and view, and is forgotten.
    void PassOn(Feedback& feedback);
    /// Logs a text and shows it on the status line.
    void Say(std::string text);
    GameStep BeginStep(float dt, Feedback& feedback);
    void CountFrame(float dt);
    /// The run has shown or filmed what it was made for. The picture that the command line asked for comes last.
    void EndRun(const FilmOutcome& outcome);

    // ---- What is open in place of play (TarvekAppScreens.cpp) ----

    GameMenus::Rooms MenuRooms();
    BenchmarkScenes::Stage BenchmarkStage();
    /// The screens that the command line opens in play.
    void OpenFirstScreen();
    /// True when a menu owns the frame.
    bool UpdateMenus(float dt);
    void ActOn(const MenuRequests& chosen);
    void OpenPauseMenu(int tab);
    void OpenHangar(int tab);
    /// True while the mission's map is open: it then owns the frame.
    bool UpdateBriefing(const GameStep& step);
    void StartCampaignMission(const CampaignMission& mission);
    void ReturnToMainMenu();

    // ---- What several rooms do together (TarvekApp.cpp) ----

    void CaptureMouse();
    void StartOnMap();
    void EnterGame(std::string_view map);
    /// The player takes the sticks.
    void BeginPlay();
    void SpawnEnemy(const Opponents::SpawnRequest& request);
    void SwitchControlProfile(int index, bool announce);
    /// For the showcase: the player's own keys stay as they are.
    void FilmControlProfile(int index);
    void UnlockClassic();
    void ApplyOptions();
    Engine::GraphicsPreset CurrentPreset() const;

    GameOptions m_Options;
    GameSettings m_GameSettings;
    CheckRunner m_RunAllChecks;

    Engine::SceneModelLoader m_ModelLoader{*m_Renderer, *m_AssetLoader};

    // The rooms, the lowest first: each may know those before it.
    Sortie m_Sortie{m_Options, m_GameSettings};
    PilotSeat m_Seat{m_Options, m_GameSettings};
    MissionBriefing m_Briefing;
    Lobby m_Lobby{m_Options};
    GameMenus m_Menus{MenuRooms()};
    Recordings m_Recordings{m_Options, m_Renderer.get()};
    RunCapture m_Capture{m_Options};
    BenchmarkScenes m_BenchmarkScenes{BenchmarkStage()};

    float m_GameClock = 0;                                              ///< Seconds of all frames.
    float m_StepClock = 0;                                              ///< Seconds of the game step.
    Engine::JsonValue m_HeldSettings = Engine::JsonValue::MakeObject(); ///< Written back unread by check runs.
    Engine::GraphicsPresetSelector m_PresetSelector;
    HudOptionsTaker m_HudOptions;
    PlayMouse m_Mouse;
    bool m_CameraCut = false;
    bool m_HangarShown = false; ///< In the last picture.
    bool m_Unattended = false;  ///< Nobody is at the keys.
};
