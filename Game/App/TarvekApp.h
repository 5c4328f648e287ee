#pragma once

#include "App/BenchmarkScenes.h"
#include "App/GameStage.h"
#include "App/HandlingReport.h"
#include "App/RunCapture.h"
#include "Application/Application.h"
#include "Assets/SceneModelLoader.h"
#include "Controls/GameOptions.h"
#include "Controls/GameSettings.h"
#include "Hud/HudOptions.h"
#include "Menus/GameMenus.h"

#include <string_view>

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
    bool TellUnsavedSettings() override;
    Engine::JsonValue SettingsSnapshot() override;
    void ReleaseMouse() override;
    bool OnFileChanged(const std::filesystem::path& file) override;
    void Shutdown() override;

private:
    // ---- Start (TarvekAppStartup.cpp) ----

    BootStage ChooseFirstStage() const;
    void LoadStartMap(BootStage first);
    void LoadControls();
    void ChooseGraphics();
    void StartBoot(BootStage first);
    void StartFilm();

    // ---- Frames (TarvekAppUpdate.cpp) ----

    void UpdateLobby(float dt);
    void UpdateControls(const GameStep& step);
    /// What the mission wants of the other rooms.
    void FollowMission();
    void DrawHud(const GameStep& step, float bars = 0);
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
    /// The mission that has just ended, from its beginning.
    void PlayAgain();
    void ReturnToMainMenu();

    // ---- What several rooms do together (TarvekApp.cpp) ----

    void CaptureMouse();
    void EnterGame(std::string_view map);
    /// The player takes the sticks.
    void BeginPlay();
    void SwitchControlProfile(int index, bool announce);
    void RememberControlProfile(const ControlProfile& profile);
    void UnlockClassic();
    void ApplyOptions();
    Engine::GraphicsPreset CurrentPreset() const;

protected:
    GameOptions m_Options;
    GameSettings m_GameSettings;
    Engine::GraphicsPresetSelector m_PresetSelector;

    Engine::SceneModelLoader m_ModelLoader{*m_Renderer, *m_AssetLoader};

    // The rooms, the lowest first: each may know those before it.
    GameStage m_Stage{m_Options, m_GameSettings, m_Input, m_Devices};
    GameMenus m_Menus{MenuRooms()};

private:
    CheckRunner m_RunAllChecks;
    Recordings m_Recordings{m_Options, m_Renderer.get()};
    RunCapture m_Capture{m_Options};
    BenchmarkScenes m_BenchmarkScenes{BenchmarkStage()};

    Engine::JsonValue m_HeldSettings = Engine::JsonValue::MakeObject(); ///< Written back unread by check runs.
    HudOptionsTaker m_HudOptions;
    bool m_HangarShown = false; ///< In the last picture.
};
