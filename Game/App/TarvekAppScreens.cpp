/*
 * Handles what stands in front of play: menus, hangar, briefings and the start and end of campaign
 * missions. Menus hand back their choices as MenuRequests, which ActOn carries out, whether they
 * come from the pause menu, the hangar or the lobby. UpdateMenus and UpdateBriefing return true
 * when they have taken the frame, and the game step is then left out. Opening a menu releases the
 * mouse, and the way back into play captures it again.
 */
#include "App/TarvekApp.h"

#include "Mech/GameLog.h"
#include "UI/System.h"
#include "World/Acoustics.h"

// What is open in place of play.

GameMenus::Rooms TarvekApp::MenuRooms() {
    return {m_Options, m_GameSettings, m_Stage.Sortie,   m_Stage.Seat.View,  m_Input,
            m_Devices, m_Audio,        m_PresetSelector, m_PreferredAdapter, m_Overlay.Visible};
}

// Lends the benchmark the game's stage through callbacks that hold this, so the app must outlive
// them.
BenchmarkScenes::Stage TarvekApp::BenchmarkStage() {
    return {
        .Load =
            [this](std::string_view map, int enemies, float demoTime) {
                m_Stage.Sortie.LoadMap(map);
                m_Stage.Reset(enemies);
                // Set after Reset, and as a whole: the demo's other fields return to their
                // defaults along with the new clock.
                m_Stage.Lobby.Demo = {.Clock = demoTime};
            },
        .Play = [this](int steps) { m_Stage.PlayDemo(steps); },
        .Leave =
            [this] {
                m_Menus.Options.Close();
                m_Stage.Sortie.LoadMap(kProvingGround);
                m_Stage.Reset(0);
                m_Stage.Lobby.ReturnToMenu();
            },
        .DescribePreset = [this] { return std::string(m_PresetSelector.PresetLabel(m_GameSettings.Graphics.Preset)); },
        .Options = m_GameSettings.Render};
}

// ---- Menus ----

void TarvekApp::OpenFirstScreen() {
    // The three requests do not exclude each other; a mission is looked up last, and a name that
    // the campaign does not know starts nothing.
    if (m_Options.PauseMenu || m_Options.OptionsTab >= 0) OpenPauseMenu(m_Options.OptionsTab);
    if (m_Options.HangarMenu) OpenHangar(m_Options.HangarTab);
    if (m_Options.Mission.empty()) return;
    if (const CampaignMission* mission = m_Menus.Campaign.Find(m_Options.Mission)) StartCampaignMission(*mission);
}

void TarvekApp::OpenPauseMenu(int tab) {
    m_Menus.OpenPause(tab, m_Stage.Sortie.Unfinished());
    m_Stage.Briefing.Interrupt();
    ReleaseMouse();
}

void TarvekApp::OpenHangar(int tab) {
    m_Menus.OpenHangar(tab);
    ReleaseMouse();
}

bool TarvekApp::UpdateMenus(float dt) {
    if (m_Stage.IsShowcase()) return false; // no key gets into a film
    // Nobody can fight while he describes a problem.
    const bool pauses = IsReportingProblem() || (m_Input.GetAction("Pause").IsPressed() &&
                                                 !m_Stage.Briefing.TakesPause(m_Devices.Pads.Merged()));
    if (m_Stage.IsPlaying() && !m_Menus.IsOpen() && !m_Stage.IsScripted() && pauses) OpenPauseMenu(-1);
    // The hangar is updated here whether or not a game is on, the other menus during play. Outside
    // play the main menu gets its update from UpdateLobby instead.
    if (!m_Menus.Hangar.IsOpen() && !(m_Stage.IsPlaying() && m_Menus.IsOpen())) return false;
    ActOn(m_Menus.Update(dt, m_Stage.IsPlaying()));
    return true;
}

// More than one request may be set, and they are carried out in the order below. A profile has to
// be a valid index into Profiles.
void TarvekApp::ActOn(const MenuRequests& chosen) {
    if (chosen.Profile) {
        const ControlProfile& profile =
            m_Stage.Sortie.You.Controls.Profiles.Profiles[static_cast<std::size_t>(*chosen.Profile)];
        // A mission can refuse a profile. The choice is then remembered for later, the present
        // controls stay, and a message says so.
        if (m_Menus.Campaign.Allows(profile)) {
            SwitchControlProfile(*chosen.Profile, true);
        } else {
            RememberControlProfile(profile);
            m_Menus.Options.ShowMessage("Controls: " + profile.DisplayName + " after this mission");
        }
    }
    if (chosen.ApplyOptions) ApplyOptions();
    if (chosen.Quit) m_QuitRequested = true;
    if (chosen.ReportProblem) ReportProblem();
    if (chosen.Benchmark) OpenBenchmark(m_BenchmarkScenes);
    if (chosen.Resume) {
        m_Input.SetActiveMap("Playing");
        if (!m_Stage.Briefing.IsOpen()) CaptureMouse(); // else it is for the map
    }
    if (chosen.LeaveGame) ReturnToMainMenu();
    if (chosen.BackToMenu) {
        m_Input.SetActiveMap("Paused");
        m_Stage.Lobby.ReturnToMenu();
    }
    if (chosen.BackToTitle) m_Stage.Lobby.ReturnToTitle();
    if (!chosen.Map.empty()) EnterGame(chosen.Map);
    if (chosen.Mission) StartCampaignMission(*chosen.Mission);
}

// ---- Missions ----

bool TarvekApp::UpdateBriefing(const GameStep& step) {
    if (!m_Stage.Briefing.IsOpen()) return false;
    if (m_Stage.Briefing.IsInLiveCockpit()) m_Stage.Clock += step.Dt; // its lamps blink on
    m_Stage.Sortie.StopSounds();                                      // the step that opened it was still heard
    OpenDebugWindows();
    const MissionBriefing::Outcome outcome =
        m_Stage.Briefing.Update(step, m_Stage.Sortie, m_Stage.Seat, m_Devices.Pads.Merged(), m_Ui->GetContext());
    // Comes before the outcomes below: ReturnToMainMenu releases the mouse again, so capturing it
    // afterwards would undo that.
    if (outcome != MissionBriefing::Outcome::StaysOpen) CaptureMouse();
    // A campaign mission may take other keys than the player is used to: he had better know when it starts.
    const ControlProfileList& profiles = m_Stage.Sortie.You.Controls.Profiles;
    // Added to a status text that is already there, and just when the mission's profile differs
    // from the one in the player's settings.
    if (m_Menus.Campaign.Running && outcome == MissionBriefing::Outcome::Closed && !step.Out.Status.empty() &&
        profiles.Current != profiles.FindAvailable(m_GameSettings.ControlProfile))
        step.Out.Status += "   Controls: " + profiles.CurrentProfile()->DisplayName;
    if (outcome == MissionBriefing::Outcome::MissionOver && m_Menus.Campaign.Running) ReturnToMainMenu();
    if (outcome == MissionBriefing::Outcome::Again) PlayAgain();
    // Update leaves the frame right after this method returns true, so the step's feedback has to
    // be passed on here or it would be lost.
    m_Stage.PassOn(step.Out);
    return true;
}

// A mission whose map is missing is played on the proving ground. Profile and campaign state are
// set before the map loads, and the enemy is looked for after Start, so that one is spawned just
// when the mission has brought none.
void TarvekApp::StartCampaignMission(const CampaignMission& mission) {
    const std::string map = mission.MapExists() ? mission.Map : std::string(kProvingGround);
    LogGame("Campaign: {}mission {:02} {} on {}", mission.Stub ? "stub " : "", mission.Number, mission.Title, map);
    m_Stage.Lobby.Finish();
    if (const std::optional<int> profile = m_Menus.Campaign.ChooseProfile(m_Stage.Sortie.You))
        SwitchControlProfile(*profile, false);
    m_Menus.Campaign.Begin(mission, m_Stage.Sortie);
    m_Stage.Seat.Overlay.Banner = m_Menus.Campaign.Banner;
    m_Stage.Sortie.LoadMap(map);
    m_Stage.Start();
    if (!m_Stage.Sortie.Enemies.IsActive()) m_Stage.SpawnEnemy({});
    BeginPlay();
}

void TarvekApp::PlayAgain() {
    // A campaign mission is started over completely, with its profile and map; free play restarts
    // on the map that is loaded.
    if (m_Menus.Campaign.Running) return StartCampaignMission(*m_Menus.Campaign.Running);
    m_Stage.Start();
    BeginPlay();
}

void TarvekApp::ReturnToMainMenu() {
    // The mission may have brought its own controls, so the player's profile is chosen anew once
    // the campaign has been left.
    if (m_Menus.Campaign.Running) {
        m_Menus.Campaign.Leave(m_Stage.Sortie);
        m_Stage.Seat.Overlay.Banner.clear();
        SwitchControlProfile(m_Stage.Sortie.You.Controls.ChooseProfile(), false);
    }
    // Puts the sun back to the time of day in the settings, since RenderScene adds this clock to
    // it.
    m_Stage.DayClock = 0;
    m_Stage.Seat.Overlay.ForgetNews();
    m_Stage.Sortie.Mission.EndMission();
    m_Stage.Sortie.Enemies.Clear(m_Stage.Sortie.Field);
    m_Stage.Sortie.LoadMap(kProvingGround);
    // Shaped from the world just loaded, so it has to follow LoadMap.
    ShapeAcoustics(m_Stage.Sortie.Field.World);
    m_Input.SetActiveMap("Paused");
    ReleaseMouse();
    m_Stage.Lobby.ReturnToMenu();
}
