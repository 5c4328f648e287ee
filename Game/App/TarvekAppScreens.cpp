#include "App/TarvekApp.h"

#include "Hud/MissionReadings.h"
#include "Mech/GameLog.h"
#include "UI/System.h"

// The rooms' doors to each other, and what is open in place of play.

CourseRun::Rooms TarvekApp::CourseRooms() {
    return {m_Options, m_Battlefield, m_Player, m_Sides, m_Opponents, m_Wingmen, m_Units.Manager};
}

MissionRun::Rooms TarvekApp::MissionRooms() {
    return {m_Options, m_GameSettings, m_Battlefield, m_Player, m_Sides, m_Opponents, m_Wingmen, m_Units, m_Course};
}

GameMenus::Rooms TarvekApp::MenuRooms() {
    return {m_Options, m_GameSettings, m_Player, m_Battlefield,    m_Seat.View,
            m_Input,   m_Devices,      m_Audio,  m_PresetSelector, m_PreferredAdapter};
}

// ---- Menus ----

void TarvekApp::OpenFirstScreen() {
    if (m_Options.PauseMenu || m_Options.OptionsTab >= 0) OpenPauseMenu(m_Options.OptionsTab);
    if (m_Options.HangarMenu) OpenHangar(m_Options.HangarTab);
    if (m_Options.Mission.empty()) return;
    if (const CampaignMission* mission = m_Menus.Campaign.Find(m_Options.Mission)) StartCampaignMission(*mission);
}

void TarvekApp::OpenPauseMenu(int tab) {
    m_Menus.OpenPause(tab);
    ReleaseMouse();
}

void TarvekApp::OpenHangar(int tab) {
    m_Menus.OpenHangar(tab);
    ReleaseMouse();
}

bool TarvekApp::UpdateMenus(float dt) {
    if (IsPlaying() && !m_Menus.IsOpen() && !IsScripted() && m_Input.GetAction("Pause").IsPressed()) OpenPauseMenu(-1);
    if (!m_Menus.Hangar.IsOpen() && !(IsPlaying() && m_Menus.IsOpen())) return false;
    ActOn(m_Menus.Update(dt, IsPlaying()));
    return true;
}

void TarvekApp::ActOn(const MenuRequests& chosen) {
    if (chosen.Profile) SwitchControlProfile(*chosen.Profile, true);
    if (chosen.ApplyOptions) ApplyOptions();
    if (chosen.Quit) m_QuitRequested = true;
    if (chosen.Resume) {
        m_Input.SetActiveMap("Playing");
        CaptureMouse();
    }
    if (chosen.LeaveGame) ReturnToMainMenu();
    if (chosen.BackToMenu) {
        m_Input.SetActiveMap("Paused");
        m_Lobby.ReturnToMenu();
    }
    if (chosen.BackToTitle) m_Lobby.ReturnToTitle();
    if (!chosen.Map.empty()) EnterGame(chosen.Map);
    if (chosen.Mission) StartCampaignMission(*chosen.Mission);
}

// ---- Missions ----

bool TarvekApp::UpdateBriefing(const GameStep& step) {
    if (!m_Briefing.IsOpen()) return false;
    OpenDebugWindows();
    const MissionReadout mission = DescribeMission(m_Missions, m_Course, m_Wingmen.Squad);
    const MissionBriefing::Outcome outcome =
        m_Briefing.Update({step, m_Player, m_Battlefield, m_Range, m_Wingmen, mission}, m_Seat, m_Devices.Pads.Merged(),
                          m_Ui->GetContext());
    if (outcome != MissionBriefing::Outcome::StaysOpen) CaptureMouse();
    if (outcome == MissionBriefing::Outcome::MissionOver && m_Menus.Campaign.Running) ReturnToMainMenu();
    PassOn(step.Out);
    return true;
}

void TarvekApp::StartCampaignMission(const CampaignMission& mission) {
    const std::string map = mission.MapExists() ? mission.Map : std::string(kProvingGround);
    LogGame("Campaign: {}mission {:02} {} on {}", mission.Stub ? "stub " : "", mission.Number, mission.Title, map);
    m_Lobby.Finish();
    if (const std::optional<int> profile = m_Menus.Campaign.ChooseProfile(m_Player))
        SwitchControlProfile(*profile, false);
    m_Menus.Campaign.Begin(mission, m_Player, m_Battlefield, m_Sides, m_Missions);
    m_Seat.Overlay.Banner = m_Menus.Campaign.Banner;
    LoadMap(map);
    StartOnMap();
    if (!m_Opponents.IsActive()) SpawnEnemy({});
    BeginPlay();
}

void TarvekApp::ReturnToMainMenu() {
    if (m_Menus.Campaign.Running) {
        m_Menus.Campaign.Leave(m_Sides, m_Missions);
        m_Seat.Overlay.Banner.clear();
        SwitchControlProfile(m_Player.Controls.ChooseProfile(), false);
    }
    m_Missions.EndMission();
    m_Opponents.Clear(m_Battlefield);
    LoadMap(kProvingGround);
    m_Input.SetActiveMap("Paused");
    ReleaseMouse();
    m_Lobby.ReturnToMenu();
}
