/*
 * Carries out what the pause menu, the hangar, the front end and the campaign ask for. Their
 * updates return requests, which become changes of settings, class, profile, input map, mouse and
 * world here. m_MenuJustOpened is shared by these screens: opening one sets it and the next update
 * takes it, so the key press that opened a screen isn't also read as Back. A campaign start puts
 * controls, class, sides and plan in place before it loads the map, and the return to the main
 * menu takes the campaign's changes back.
 */
#include "App/TarvekApp.h"

#include "Controls/PadLayer.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Core/SystemInfo.h"
#include "Mech/GameLog.h"
#include "Missions/CourseRecords.h"
#include "Renderer/Renderer.h"
#include "World/GameWorld.h"

#include <algorithm>
#include <utility>

// What the menus, the hangar and the campaign ask for, carried out.
namespace {

// Besides being a choice of its own, this map stands in for a mission map that doesn't exist and
// is loaded on the way back to the main menu.
constexpr const char* kProvingGround = "ProvingGround";
constexpr const char* kChallengeCourse = "ChallengeCourse";
constexpr const char* kMissionProfile = "KF-Modern";

std::string DescribeLogs() {
    return fmt::format("The logs of every run lie in\n{}\nSend the newest one, with a few words on what happened.",
                       Engine::GetLogsFolder().string());
}

} // namespace

void TarvekApp::PrepareMenus() {
    m_OptionsMenu.Initialize(*m_Ui);
    m_Hangar.Initialize(*m_Ui);
    m_FrontEnd.Initialize(*m_Ui);
    m_Campaign.Load();
    m_Player.Mech.Paint = m_Hangar.PaintColour(m_GameSettings.Hangar.Paint);
}

void TarvekApp::OpenFirstScreen() {
    if (m_Options.PauseMenu || m_Options.OptionsTab >= 0) OpenPauseMenu(m_Options.OptionsTab);
    // These options can be combined. OpenHangar closes the options menu, so with both given the
    // hangar is the one left open.
    if (m_Options.HangarMenu) OpenHangar(m_Options.HangarTab);
    if (!m_Options.Mission.empty()) StartMissionFromOption();
}

// True means that a screen used up this frame and the frame has been counted. The hangar is asked
// before IsPlaying because it can also be open outside a game, where the pause menu isn't handled
// here.
bool TarvekApp::UpdateScreens(float dt) {
    if (m_Hangar.IsOpen()) {
        UpdateHangar(dt);
    } else if (!IsPlaying()) {
        return false;
    } else if (m_OptionsMenu.IsOpen()) {
        UpdateOptionsMenu();
    } else if (m_Input.GetAction("Pause").IsPressed() && !IsScripted()) {
        OpenPauseMenu(-1);
        // The menu is updated in the frame that opens it. The flag set by OpenPauseMenu keeps that
        // update from reading the keys.
        UpdateOptionsMenu();
    } else {
        return false;
    }
    CountFrame(dt);
    return true;
}

void TarvekApp::SilenceMechs() {
    m_Player.Mech.Sounds.StopAll();
}

// ---- Pause menu and options ----

void TarvekApp::OpenPauseMenu(int tab) {
    // A raised layer is lowered before the input map changes, so it isn't left up beneath the
    // menu.
    if (m_Player.Controls.Layer.Raised) m_Player.Controls.Layer.Lower(m_Input);
    m_OptionsMenu.Open(tab);
    m_Input.SetActiveMap("Paused");
    ReleaseMouse();
    SilenceMechs();
    m_MenuJustOpened = true;
}

void TarvekApp::UpdateOptionsMenu() {
    if (!std::exchange(m_MenuJustOpened, false)) {
        // Resume leads back into play, so it doesn't count when the menu was opened from the main
        // menu. While the menu is capturing, it doesn't close the menu either, but a Back press is
        // still passed on.
        const bool resumes = m_Input.GetAction("MenuResume").IsPressed() && !m_OptionsMenu.IsFromMainMenu();
        if (resumes && !m_OptionsMenu.IsCapturing())
            m_OptionsMenu.Close();
        else if (m_Input.GetAction("MenuBack").IsPressed())
            m_OptionsMenu.Back();
    }
    ActOn(m_OptionsMenu.Update(MakeOptionsContext()));
    // This is checked after ActOn, since a request may have led to the main menu. Input and mouse
    // go back to play if the menu is closed, a game is running and the hangar isn't open.
    if (m_OptionsMenu.IsOpen() || !IsPlaying() || m_Hangar.IsOpen()) return;
    m_Input.SetActiveMap("Playing");
    CaptureMouse();
}

OptionsMenuContext TarvekApp::MakeOptionsContext() {
    // The adapters are listed on first use and then kept, as the context is built anew for each
    // update of the menu.
    if (m_Adapters.empty()) m_Adapters = m_Renderer->ListAdapters();
    OptionsMenuContext context;
    context.Settings = &m_GameSettings;
    context.Audio = &m_Audio;
    context.Input = &m_Input;
    context.Window = m_Window.get();
    context.WindowLocked = !m_Options.CapturePath.empty();
    context.Adapters = m_Adapters;
    context.PreferredAdapter = m_PreferredAdapter;
    context.Presets = &m_PresetSelector;
    context.HasRaytracing = m_Renderer->SupportsRayTracing();
    context.HasHdrOutput = m_Renderer->SupportsHdrOutput();

    const ControlProfileList& list = m_Player.Controls.Profiles;
    // Maps the rows of the menu to indices in the full list, because unavailable profiles are
    // skipped. With profiles 0, 1 and 2 and 1 unavailable it holds 0 and 2, and a current profile
    // of 2 becomes row 1.
    m_OfferedProfiles.clear();
    for (int index = 0; index < static_cast<int>(list.Profiles.size()); ++index) {
        if (!list.IsAvailable(index)) continue;
        const ControlProfile& profile = list.Profiles[static_cast<std::size_t>(index)];
        // The size before the push is the row this profile is about to get.
        if (index == list.Current) context.CurrentProfile = static_cast<int>(m_OfferedProfiles.size());
        if (index == list.DefaultIndex) context.DefaultProfile = static_cast<int>(m_OfferedProfiles.size());
        m_OfferedProfiles.push_back(index);
        context.Profiles.push_back({profile.DisplayName, profile.Description});
    }
    if (const ControlProfile* profile = list.CurrentProfile()) {
        context.ProfileName = profile->DisplayName;
        context.IsClassic = Engine::EqualsIgnoringCase(profile->Id, "Classic");
        context.ProfileActions = ProfileActionNames(*profile);
    }
    context.Camera = m_View.GetProfileTuning();

    const Engine::Gamepads& pads = m_Devices.Pads;
    const Engine::PadInfo pad = pads.ActivePadInfo();
    context.PadCount = pads.ConnectedCount();
    // With no pad connected, the style of the last one is kept for the menu.
    context.PadStyle = pad.Connected ? pad.Style : pads.LastStyle();
    context.Pad = &pads.Merged();
    context.PadName = pad.Name;
    context.PadInput = pads.IsRunning() ? pads.BackendName() : "off";
    // The option overrides the real pads: a negative style pretends there are none, another value
    // sets the style and claims at least one pad.
    if (const std::optional<int>& style = m_Options.PadStyle) {
        context.PadCount = *style < 0 ? 0 : std::max(1, context.PadCount);
        if (*style >= 0) context.PadStyle = static_cast<Engine::PadStyle>(*style);
    }
    return context;
}

void TarvekApp::ActOn(const OptionsMenuRequests& requests) {
    const ControlProfileList& profiles = m_Player.Controls.Profiles;
    // The request holds a menu row, so it goes back through m_OfferedProfiles. In the example of 0
    // and 2 on offer, row 1 selects profile 2. Picking the current profile again does nothing.
    if (requests.Profile && *requests.Profile < static_cast<int>(m_OfferedProfiles.size())) {
        const int index = m_OfferedProfiles[static_cast<std::size_t>(*requests.Profile)];
        if (index != profiles.Current) SwitchControlProfile(index, true);
    }
    if (requests.Preset) {
        m_PresetSelector.Select(m_GameSettings.Graphics, m_GameSettings.Render, *requests.Preset);
        LogGame("Options: graphics preset {}", m_PresetSelector.PresetLabel(*requests.Preset));
    }
    // The choice is just remembered for the next start, and the renderer isn't touched here. An
    // empty name stands for the automatic choice.
    if (const auto& adapter = requests.Adapter;
        adapter && (adapter->Name != m_PreferredAdapter.Name || adapter->DeviceId != m_PreferredAdapter.DeviceId ||
                    adapter->VendorId != m_PreferredAdapter.VendorId)) {
        m_PreferredAdapter = *adapter;
        LogGame("Options: GPU for the next start: {}", adapter->Name.empty() ? "automatic" : adapter->Name);
    }
    // Bindings are stored under the current profile's id, after a profile request from the same
    // frame has been carried out. Runs without saved settings and handling reports write nothing.
    if (requests.BindingsChanged && profiles.CurrentProfile() && Engine::UsesSavedSettings() &&
        !m_Options.HandlingReport)
        SaveRebinds(m_Input, profiles.CurrentProfile()->Id, Engine::GetSavedFolder());
    if (requests.SettingsChanged || requests.BindingsChanged) ApplyOptions();

    if (requests.ReportProblem) m_OptionsMenu.ShowNotice(DescribeLogs());
    if (requests.Quit) m_QuitRequested = true;
    // Leaving the options for the front end goes before a request for the main menu, which also
    // ends the mission and reloads the map.
    if (requests.BackToFrontEnd) {
        m_FrontEnd.ShowMainMenu("options");
        m_MenuJustOpened = true;
    } else if (requests.MainMenu) {
        ReturnToMainMenu();
    }
}

// ---- Hangar ----

void TarvekApp::OpenHangar(int tab) {
    if (m_Player.Controls.Layer.Raised) m_Player.Controls.Layer.Lower(m_Input);
    m_OptionsMenu.Close();
    // The count is refreshed before Open, which is handed these settings.
    m_GameSettings.Hangar.MissionsCompleted = m_Campaign.Progress.CountDone();
    m_Hangar.Open(tab, HangarInfo(), m_GameSettings.Hangar);
    // The view, facing, motion and tour from the command line apply to the first opening. Later
    // openings in the same run skip this block.
    if (!std::exchange(m_HangarSeen, true)) {
        if (m_Options.HangarView) m_Hangar.SetView(*m_Options.HangarView);
        if (m_Options.HangarFacing) m_Hangar.SetFacing(*m_Options.HangarFacing);
        if (!m_Options.HangarMotion.empty()) m_Hangar.PlayMotion(m_Options.HangarMotion, m_Options.HangarMotionTime);
        m_Hangar.HidePanel(m_Options.HangarHidePanel);
        if (m_Options.HangarTour) m_Hangar.StartTour();
    }
    m_Input.SetActiveMap("Hangar");
    ReleaseMouse();
    SilenceMechs();
    m_CameraCut = m_MenuJustOpened = true;
}

Hangar::Info TarvekApp::HangarInfo() const {
    const PlayerMech& mech = m_Player.Mech;
    // A window without height counts as 1 pixel high, which keeps the aspect from dividing by
    // zero.
    const float height = static_cast<float>(std::max(1, m_Window->GetHeight()));
    // LoadoutOf holds a reference to the player's mech, so the info mustn't outlive it.
    return {.Classes = mech.Roster,
            .CurrentClass = mech.ClassIndex,
            .LoadoutOf = [&mech](const MechClass& each) { return mech.LoadoutMounts(each.Name, mech.LoadoutVariant); },
            .LoadoutVariant = mech.LoadoutVariant,
            .PadPrompts = m_Options.PadPrompt || m_Input.UsingPad,
            .Devices = &m_Devices,
            .Aspect = static_cast<float>(m_Window->GetWidth()) / height};
}

void TarvekApp::UpdateHangar(float dt) {
    // The exchange stands on the left so that the flag is cleared even when Back isn't pressed.
    // The work of leaving waits for result.Closed below.
    if (!std::exchange(m_MenuJustOpened, false) && m_Input.GetAction("MenuBack").IsPressed()) m_Hangar.Close();
    const Hangar::Result result = m_Hangar.Update(dt, m_GameSettings.Hangar, HangarInfo(), m_Input);
    if (result.PickedClass) {
        // This marks the class as the player's own choice, which a profile's default mech no
        // longer replaces.
        m_Player.Mech.ClassChosen = true;
        m_Player.SetMechClass(*result.PickedClass, m_Battlefield);
    }
    if (result.StateChanged) m_Player.Mech.Paint = m_Hangar.PaintColour(m_GameSettings.Hangar.Paint);
    if (!result.Closed) return;
    m_CameraCut = true;
    // In a game the mech is refitted before control goes back to the pilot. Outside one, the lobby
    // takes over again.
    if (IsPlaying()) {
        m_Player.Refit(m_Battlefield);
        m_Input.SetActiveMap("Playing");
        CaptureMouse();
    } else {
        m_Input.SetActiveMap("Paused");
        m_Lobby.ReturnToMenu();
    }
}

// ---- Main menu ----

FrontEndContext TarvekApp::MakeMainMenuInfo() {
    const ControlProfile* profile = m_Player.Controls.Profiles.CurrentProfile();
    FrontEndContext info;
    // The front end gets pointers into m_Campaign, with null for a campaign that has no data.
    info.Campaign = m_Campaign.Data ? &*m_Campaign.Data : nullptr;
    info.Progress = &m_Campaign.Progress;
    info.UnlockAll = m_Options.UnlockAll;
    info.Profile = profile ? profile->DisplayName : "";
    info.Mech = m_Player.Mech.Class().Name;
    info.ChallengeBest = m_ChallengeBest;
    info.Version = Engine::VersionText();
    return info;
}

void TarvekApp::OpenMainMenu() {
    // The records are read again on each opening, so a best set since the last visit shows up.
    // Without saved settings or in a handling report nothing is loaded.
    CourseRecords records;
    if (Engine::UsesSavedSettings() && !m_Options.HandlingReport) records.Load(CourseRecordsPath());
    const CourseRecord* record = records.Find("challenge");
    m_ChallengeBest = record ? FormatCourseBest(record) : "";

    m_FrontEnd.Context = MakeMainMenuInfo();
    m_FrontEnd.Show(FrontEndScreen::Main);
    m_MenuJustOpened = true;

    // The command line may lead further, once.
    const std::string wanted = std::exchange(m_Options.Menu, {});
    if (wanted.empty()) return;
    // The hangar option is looked at before the name is parsed, so it wins over a screen name. An
    // unknown name leaves the main screen up with a warning.
    if (m_Options.HangarMenu)
        OpenHangar(m_Options.HangarTab);
    else if (const std::optional<FrontEndScreen> screen = ParseFrontEndScreen(wanted))
        m_FrontEnd.Show(*screen);
    else
        WarnGame("--menu: '{}' isn't main, campaign, contracts or hangar", wanted);
}

void TarvekApp::UpdateMainMenu() {
    // Options opened from here lie over the front end and take the whole update, so one key press
    // can't reach both.
    if (m_OptionsMenu.IsOpen()) return UpdateOptionsMenu();
    if (!m_FrontEnd.IsOpen()) return;
    if (!std::exchange(m_MenuJustOpened, false) && m_Input.GetAction("MenuBack").IsPressed()) m_FrontEnd.Back();
    const FrontEndEvents events = m_FrontEnd.Refresh(MakeMainMenuInfo(), m_Input);

    // Progress is saved before the requests below can leave the menu.
    if (events.ProgressChanged) m_Campaign.Save();
    if (events.Options) {
        m_OptionsMenu.OpenFromMainMenu();
        m_MenuJustOpened = true;
    }
    if (events.Hangar) OpenHangar(-1);
    if (events.Report) m_FrontEnd.ShowNotice("Report a problem", DescribeLogs());
    if (events.Quit) m_QuitRequested = true;
    // At most one destination is taken per update, with the proving ground first.
    if (events.ProvingGround) {
        EnterGame(kProvingGround);
    } else if (events.ChallengeCourse) {
        LogGame("Challenge course: {} on {} with the {}", kChallengeCourse, m_FrontEnd.Context.Profile,
                m_Player.Mech.Class().Name);
        EnterGame(kChallengeCourse);
    } else if (events.Launch) {
        StartCampaignMission(*events.Launch);
    } else if (events.BackToTitle) {
        m_Lobby.ReturnToTitle();
    }
}

// ---- Campaign ----

void TarvekApp::StartMissionFromOption() {
    const CampaignMission* mission = m_Campaign.Data ? m_Campaign.Data->Find(m_Options.Mission) : nullptr;
    if (mission) return StartCampaignMission(*mission);
    WarnGame("--mission: no campaign mission '{}'{}", m_Options.Mission, m_Campaign.Data ? "" : " (no campaign data)");
}

// The controls come first, because SwitchControlProfile may affect the mech, and the mission's
// chassis has the last word on the class. The mech is rearmed at the end, with map and fighters in
// place.
void TarvekApp::StartCampaignMission(const CampaignMission& mission) {
    const std::string map = mission.MapExists() ? mission.Map : kProvingGround;
    LogGame("Campaign: {}mission {:02} {} on {}", mission.Stub ? "stub " : "", mission.Number, mission.Title, map);
    m_Campaign.Begin(mission);
    m_Lobby.Finish();
    TakeMissionsControls();
    const int chassis = m_Player.Mech.FindClass(mission.Chassis);
    // An unknown chassis gives a negative index, and the player keeps the mech he has.
    if (chassis >= 0 && chassis != m_Player.Mech.ClassIndex) {
        m_Player.Mech.ClassChosen = true;
        m_Player.SetMechClass(chassis, m_Battlefield);
    }
    m_Sides.SetSides(mission.Sides);
    // The callback keeps a reference to the mission, so that object has to live until FillPlan is
    // replaced or cleared. It is set before the map starts, to be ready when a plan is filled.
    m_Missions.FillPlan = [&mission](MissionPlan& plan) { ApplyCampaignMission(mission, plan); };
    LoadMap(map);
    StartOnMap();
    // A map that brings no active opponents gets one enemy, and the fighters are gathered again to
    // include it.
    if (!m_Opponents.IsActive()) {
        Feedback feedback;
        m_Opponents.SpawnEnemy({}, m_Player.Mech.Roster, m_Battlefield, feedback);
        PassOn(feedback);
        GatherFighters();
    }
    m_Player.Rearm(m_Battlefield);
    m_Input.SetActiveMap("Playing");
    CaptureMouse();
}

/// The debrief is due.
void TarvekApp::RecordCampaignResult() {
    const MissionState& mission = m_Missions.State;
    // Losing the mech counts as a defeat without a score. Other endings are scored from the tally
    // and passed on with rank and total.
    if (mission.EndReason == MissionEnd::MechDestroyed) return m_Campaign.Lose();
    const ScoreSheet sheet = BuildScoreSheet(mission.Tally, m_Missions.Tuning);
    m_Campaign.Finish(sheet.Rank, sheet.Total);
}

/// Missions need the Kyrell controls. The player's own profile stays the saved one.
void TarvekApp::TakeMissionsControls() {
    // A Kyrell profile the player already uses is kept, even if it isn't kMissionProfile.
    if (m_Player.IsKyrell()) return;
    const ControlProfileList& profiles = m_Player.Controls.Profiles;
    const int index = profiles.Find(kMissionProfile);
    if (index < 0) return WarnGame("Campaign: no {} profile: the mission has no mission layer", kMissionProfile);
    SwitchControlProfile(index, false);
    LogGame("Campaign: the mission runs on {} (the saved profile stays {})", profiles.CurrentProfile()->DisplayName,
            m_GameSettings.ControlProfile);
}

void TarvekApp::ReturnToMainMenu() {
    // These steps undo StartCampaignMission: the plan callback and the sides are cleared, and the
    // profile goes back to what ChooseProfile gives. A game outside the campaign has nothing of
    // this to undo.
    if (m_Campaign.Running) {
        m_Campaign.Leave();
        m_Missions.FillPlan = {};
        m_Sides.SetSides(std::nullopt);
        SwitchControlProfile(m_Player.Controls.ChooseProfile(), false);
    }
    m_Missions.EndMission();
    // The opponents are cleared before the map is replaced beneath them.
    m_Opponents.Clear(m_Battlefield);
    LoadMap(kProvingGround);
    m_Input.SetActiveMap("Paused");
    ReleaseMouse();
    m_Lobby.ReturnToMenu();
}
