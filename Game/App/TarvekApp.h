#pragma once

#include "AI/Wingmen.h"
#include "App/RunCapture.h"
#include "Application/Application.h"
#include "Cockpit/CockpitFeeds.h"
#include "Cockpit/PlayerCameras.h"
#include "Cockpit/PlayerCockpit.h"
#include "Cockpit/PlayerLenses.h"
#include "Cockpit/PlayerView.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Hud/BriefingScreen.h"
#include "Hud/MechHud.h"
#include "Hud/PlayOverlay.h"
#include "Missions/CoursePilot.h"
#include "Missions/CourseRun.h"
#include "Missions/MissionRun.h"
#include "Menus/CampaignRun.h"
#include "Menus/FrontEnd.h"
#include "Menus/Hangar.h"
#include "Menus/Lobby.h"
#include "Menus/OptionsMenu.h"
#include "Player/Player.h"
#include "Range/TargetRange.h"
#include "Screens/CockpitDisplays.h"
#include "Units/Units.h"
#include "World/Battlefield.h"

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
    void Shutdown() override;

private:
    bool IsScripted() const { return m_Options.IsScripted(m_GameClipRun); }
    bool IsPlaying() const { return m_Lobby.IsPlaying(); }

    // ---- Start (TarvekAppStartup.cpp) ----

    void ChooseGamepads();
    void SetRunFlags();
    BootStage ChooseFirstStage() const;
    void LoadStartMap(BootStage first);
    void ChooseController();
    void LoadControls();
    void PrepareMech();
    void RunChecks();
    void RefuseToFilm();
    void ChooseGraphics();
    void TakeOpeningPose();
    void StartBoot(BootStage first);

    // ---- Frames and steps (TarvekAppUpdate.cpp) ----

    void UpdateLobby(float dt);
    void ResetScene();
    void UpdateTitleScene(float dt);
    void UpdateAttract(float dt);
    AttractView MakeAttractView() const;
    std::uint64_t AttractStateHash() const;
    /// Ears, dust and weather go where the picture is taken from.
    void FollowCamera(float dt, const Engine::Camera& camera);
    void UpdateControls(const GameStep& step);
    MechInput ReadDrive(const GameStep& step);
    /// Moves the world by one step.
    void StepGame(const GameStep& step, const MechInput& drive);
    /// Everybody enters the battlefield's list.
    void GatherFighters();
    void UpdateCockpit(const GameStep& step, const MechInput& drive);
    void UpdateView(const GameStep& step);
    void DrawOverlay(const GameStep& step);
    void UpdateLenses(const GameStep& step);
    void DrawCockpit(const GameStep& step, const MissionStartPage* startPage = nullptr);
    void BuildViewLens(Engine::SceneView& view);
    void StepCameraFeeds(Engine::SceneView& view);
    /// What the rooms had to say goes to screen, pad and view, and is forgotten.
    void PassOn(Feedback& feedback);
    /// Logs a text and shows it on the status line.
    void Say(std::string text);
    GameStep BeginStep(float dt, Feedback& feedback);
    void CountFrame(float dt);

    // ---- Enemies and wingmen (TarvekAppOpponents.cpp) ----

    void PrepareOpponents();
    /// The key that brings the enemy and sends it away.
    void ToggleEnemy(Feedback& out);
    void UpdateOpponents(const GameStep& step);
    /// The orders to the wingmen. While their menu is open, the sticks pick an order instead of moving the mech.
    void GiveOrders(const GameStep& step, MechInput& drive);
    WingmenLeader DescribeLeader() const;

    // ---- Courses and missions (TarvekAppMissions.cpp) ----

    CourseRun::Rooms CourseRooms();
    MissionRun::Rooms MissionRooms();
    void StartCourse();
    void UpdateMissions(const GameStep& step);
    void OpenBriefingMap(BriefingMode mode);
    std::vector<MapSighting> ListSightings() const;
    /// True while the map is open: it then owns the frame.
    bool UpdateBriefing(const GameStep& step);
    /// On the cockpit's main screen when the pilot sees all of it.
    void PlaceBriefing(const GameStep& step);
    void CloseBriefing();
    void DrawMissions();
    MissionReadout DescribeMission() const;

    // ---- Menus, hangar and campaign (TarvekAppMenus.cpp) ----

    void PrepareMenus();
    /// The screens that the command line opens in play.
    void OpenFirstScreen();
    /// Everything that is open in place of play. True when it owns the frame.
    bool UpdateScreens(float dt);
    void OpenPauseMenu(int tab);
    void UpdateOptionsMenu();
    OptionsMenuContext MakeOptionsContext();
    void ActOn(const OptionsMenuRequests& requests);
    void OpenHangar(int tab);
    Hangar::Info HangarInfo() const;
    void UpdateHangar(float dt);
    void OpenMainMenu();
    void UpdateMainMenu();
    FrontEndContext MakeMainMenuInfo();
    void StartMissionFromOption();
    void StartCampaignMission(const CampaignMission& mission);
    void TakeMissionsControls();
    void RecordCampaignResult();
    void ReturnToMainMenu();
    void SilenceMechs();

    // ---- What several rooms do together (TarvekApp.cpp) ----

    void CaptureMouse();
    void LoadMap(std::string_view name);
    /// A whole mech at the map's start, among fresh dummies.
    void StartOnMap();
    void EnterGame(std::string_view map);
    void SwitchControlProfile(int index, bool announce);
    void UnlockClassic();
    void ApplyOptions();
    int EffectiveDifficulty() const;

    GameOptions m_Options;
    GameSettings m_GameSettings;
    CheckRunner m_RunAllChecks;

    // The rooms, the lowest first: each may know those before it.
    Battlefield m_Battlefield;
    Player m_Player;
    Sides m_Sides{m_Options};
    Opponents m_Opponents{m_Options, m_Sides};
    Wingmen m_Wingmen{m_Options, m_Sides, m_Opponents};
    Units m_Units{m_Options, m_Sides, m_Opponents};
    TargetRange m_Range;
    CourseRun m_Course{CourseRooms()};
    MissionRun m_Missions{MissionRooms()};
    CoursePilot m_CoursePilot{m_Options};
    BriefingScreen m_Briefing;
    PlayerView m_View;
    PlayerCockpit m_Cockpit;
    PlayerCameras m_Cameras;
    PlayerLenses m_Lenses;
    CockpitFeeds m_Feeds;
    CockpitDisplays m_Displays;
    MechHud m_Hud;
    PlayOverlay m_PlayOverlay;
    Lobby m_Lobby;
    CampaignRun m_Campaign;
    FrontEnd m_FrontEnd;
    OptionsMenu m_OptionsMenu;
    Hangar m_Hangar;
    std::string m_ChallengeBest;
    std::vector<int> m_OfferedProfiles;           ///< Those in the options, by their place in the list.
    std::vector<Engine::GpuAdapterId> m_Adapters; ///< Asked for once.
    bool m_MenuJustOpened = false;                ///< The key that opened it must not close it again.
    bool m_HangarSeen = false;                    ///< The command line's view counts only the first time.
    RunCapture m_Capture;

    float m_GameClock = 0;                                              ///< Seconds of all frames.
    float m_StepClock = 0;                                              ///< Seconds of the game step.
    Engine::JsonValue m_HeldSettings = Engine::JsonValue::MakeObject(); ///< Written back unread by check runs.
    Engine::GraphicsPresetSelector m_PresetSelector;
    int m_TextSize = 1; ///< As last given to the UI, whose own scale may come from the command line.
    bool m_MouseCaptured = false;
    bool m_CaptureClick = false; ///< The click that captured the mouse is still held. It doesn't fire.
    bool m_CameraCut = false;
    bool m_ShowcaseRun = false, m_GameClipRun = false, m_BootRecording = false, m_UnattendedRun = false;
};
