/*
 * Runs the open menu each frame and turns the player's choices into changed settings or into
 * requests for the game. Opening a menu sets m_JustOpened; the next update clears it and ignores
 * the back key once. An update describes the game's present state to the menu, lets it work, then
 * acts on its answer, either directly on the shared Rooms or by filling a MenuRequests. Initialize
 * has to come first, since the descriptions ask the renderer.
 */
#include "Menus/GameMenus.h"

#include "Cockpit/PlayerView.h"
#include "Controls/GameOptions.h"
#include "Controls/Rebinds.h"
#include "Core/NameTable.h"
#include "Core/Paths.h"
#include "Core/SystemInfo.h"
#include "Input/Window.h"
#include "Mech/GameLog.h"
#include "Missions/Sortie.h"
#include "Renderer/Renderer.h"
#include "Settings/SettingsFile.h"

#include <algorithm>
#include <utility>

namespace {

// Goes out as the map to load. The records know the course by another key, "challenge", which
// OpenMain looks up.
constexpr const char* kChallengeCourse = "ChallengeCourse";

} // namespace

// Only the addresses of the window and renderer are kept, so both must outlive the menus.
void GameMenus::Initialize(Engine::UI::System& ui, Engine::Window& window, const Engine::Renderer& renderer) {
    m_Window = &window;
    m_Renderer = &renderer;
    Options.Initialize(ui);
    Hangar.Initialize(ui);
    FrontEnd.Initialize(ui);
    Campaign.Load();
    // The saved paint goes on the mech now, so it shows even if the hangar is never opened.
    m_Rooms.Sortie.You.Mech.Paint = Hangar.PaintColour(m_Rooms.Settings.Hangar.Paint);
}

// Pause and hangar share this and differ only in the input map they pass. The control layer and
// the power menu are let go before the active map changes.
void GameMenus::LeavePlay(std::string_view inputMap) {
    Player& you = m_Rooms.Sortie.You;
    you.Controls.Layer.Lower(m_Rooms.Input);
    you.ClosePowerMenu(m_Rooms.Input);
    m_Rooms.Sortie.Wingmen.Radial = {}; // letting go of its button in a menu is no order
    m_Rooms.Input.SetActiveMap(inputMap);
    m_Rooms.Sortie.StopSounds();
    m_JustOpened = true;
}

// The hangar comes first: while it is open, the options get no update. Call this only while
// IsOpen, because with nothing open and playing true the options branch would report Resume.
MenuRequests GameMenus::Update(float dt, bool playing) {
    MenuRequests out;
    if (Hangar.IsOpen())
        UpdateHangar(dt, playing, out);
    else
        UpdateOptions(playing, out);
    return out;
}

// ---- Pause menu and options ----------------------------------------------------------------------------------------

void GameMenus::OpenPause(int tab, std::string_view unfinished) {
    // The text is copied because DescribeOptions reads it again in later frames, when the caller's
    // view may be gone.
    m_Unfinished = unfinished;
    LeavePlay("Paused");
    Options.Open(tab);
}

// Keys are handled before the menu's own update. Resume is read from the state at the end, so it
// doesn't matter whether a key or a button closed the menu.
void GameMenus::UpdateOptions(bool playing, MenuRequests& out) {
    const Engine::InputSystem& input = m_Rooms.Input;
    if (!std::exchange(m_JustOpened, false)) {
        // Opened from the main menu, the options have no play to resume, so that key does nothing
        // there. While a new binding is being captured, the resume key doesn't close the menu
        // either; the test then falls through to MenuBack.
        const bool resumes = input.GetAction("MenuResume").IsPressed() && !Options.IsFromMainMenu();
        if (resumes && !Options.IsCapturing())
            Options.Close();
        else if (input.GetAction("MenuBack").IsPressed())
            Options.Back();
    }
    // DescribeOptions also refills m_OfferedProfiles, which ActOn needs to translate the chosen
    // row, so the two belong to the same frame.
    ActOn(Options.Update(DescribeOptions()), out);
    // Has to follow ActOn, which sets LeaveGame: closing the options to leave the game must not
    // count as going back to play.
    out.Resume = playing && !Options.IsOpen() && !out.LeaveGame;
}

OptionsMenuContext GameMenus::DescribeOptions() {
    // An empty list counts as not asked yet, so a renderer that reports no adapters is asked again
    // each frame.
    if (m_Adapters.empty()) m_Adapters = m_Renderer->ListAdapters();
    OptionsMenuContext context;
    context.Unfinished = m_Unfinished;
    context.Settings = &m_Rooms.Settings;
    context.Audio = &m_Rooms.Audio;
    context.Input = &m_Rooms.Input;
    context.Window = m_Window;
    context.WindowLocked = !m_Rooms.Options.CapturePath.empty();
    context.Adapters = m_Adapters;
    context.PreferredAdapter = m_Rooms.PreferredAdapter;
    context.Presets = &m_Rooms.Presets;
    context.HasRaytracing = m_Renderer->SupportsRayTracing();
    context.HasHdrOutput = m_Renderer->SupportsHdrOutput();
    context.ShowPerformance = &m_Rooms.ShowPerformance;
    DescribeControls(context);
    DescribePad(context);
    return context;
}

// Rows in the menu count only the available profiles, so they differ from places in the list. With
// profiles 0, 1 and 2 and 1 unavailable, m_OfferedProfiles becomes {0, 2}; a chosen profile 2 is
// then row 1, and ActOn turns row 1 back into 2.
void GameMenus::DescribeControls(OptionsMenuContext& context) {
    const ControlProfileList& list = m_Rooms.Sortie.You.Controls.Profiles;
    // A campaign mission may run with other controls than the player's saved choice. The saved one
    // is marked then, not the one in use.
    const int chosen = Campaign.Running ? list.FindAvailable(m_Rooms.Settings.ControlProfile) : list.Current;
    m_OfferedProfiles.clear();
    for (int index = 0; index < static_cast<int>(list.Profiles.size()); ++index) {
        if (!list.IsAvailable(index)) continue;
        const ControlProfile& profile = list.Profiles[static_cast<std::size_t>(index)];
        // The size before push_back is the row this profile is about to take.
        if (index == chosen) context.ChosenProfile = static_cast<int>(m_OfferedProfiles.size());
        if (index == list.DefaultIndex) context.DefaultProfile = static_cast<int>(m_OfferedProfiles.size());
        m_OfferedProfiles.push_back(index);
        context.Profiles.push_back({profile.DisplayName, profile.Description});
    }
    // Name and actions are those of the profile in use, which in a campaign mission can differ
    // from the marked row.
    if (const ControlProfile* profile = list.CurrentProfile()) {
        context.ProfileName = profile->DisplayName;
        context.IsClassic = Engine::EqualsIgnoringCase(profile->Id, "Classic");
        context.ProfileActions = ProfileActionNames(*profile);
    }
    context.Camera = m_Rooms.View.GetProfileTuning();
}

void GameMenus::DescribePad(OptionsMenuContext& context) const {
    const Engine::Gamepads& pads = m_Rooms.Devices.Pads;
    const Engine::PadInfo pad = pads.ActivePadInfo();
    context.PadCount = pads.ConnectedCount();
    context.PadStyle = pad.Connected ? pad.Style : pads.LastStyle();
    context.Pad = &pads.Merged();
    context.PadName = pad.Name;
    context.PadInput = pads.IsRunning() ? pads.BackendName() : "off";
    // The option overrides what is plugged in. With 2 and no pad connected, the menu sees one pad
    // of style 2; with -1 it sees none, even if two are connected, and the style stays as found.
    if (const std::optional<int>& style = m_Rooms.Options.PadStyle) {
        context.PadCount = *style < 0 ? 0 : std::max(1, context.PadCount);
        if (*style >= 0) context.PadStyle = static_cast<Engine::PadStyle>(*style);
    }
}

void GameMenus::ActOn(const OptionsMenuRequests& asked, MenuRequests& out) {
    GameSettings& settings = m_Rooms.Settings;
    const ControlProfileList& profiles = m_Rooms.Sortie.You.Controls.Profiles;
    // A request goes out only if something would change. If a mission uses profile 0 while the
    // saved choice is 2, picking 0 still counts, because it differs from the saved one.
    if (asked.Profile && *asked.Profile < static_cast<int>(m_OfferedProfiles.size())) {
        const int index = m_OfferedProfiles[static_cast<std::size_t>(*asked.Profile)];
        // In a campaign mission the one in use need not be the one that was chosen.
        if (index != profiles.Current || index != profiles.FindAvailable(settings.ControlProfile)) out.Profile = index;
    }
    if (asked.Preset) {
        m_Rooms.Presets.Select(settings.Graphics, settings.Render, *asked.Preset);
        LogGame("Options: graphics preset {}", m_Rooms.Presets.PresetLabel(*asked.Preset));
    }
    if (asked.Adapter) TakeAdapter(*asked.Adapter);
    // Bindings are stored under the profile in use. Without saved settings, or while a report is
    // handled, nothing is written, but ApplyOptions below is still set.
    if (asked.BindingsChanged && profiles.CurrentProfile() && Engine::UsesSavedSettings() &&
        !m_Rooms.Options.HandlingReport)
        SaveRebinds(m_Rooms.Input, profiles.CurrentProfile()->Id, Engine::GetSavedFolder());
    out.ApplyOptions = asked.SettingsChanged || asked.BindingsChanged;

    out.ReportProblem = asked.ReportProblem;
    out.Benchmark = asked.Benchmark;
    out.Quit = asked.Quit;
    // With BackToFrontEnd set there is no game to leave: the front end is shown again at its
    // options row.
    out.LeaveGame = asked.MainMenu && !asked.BackToFrontEnd;
    if (!asked.BackToFrontEnd) return;
    FrontEnd.ShowMainMenu("options");
    // Keeps the back key that closed the options from also acting on the main menu in the next
    // update.
    m_JustOpened = true;
}

// Picking the adapter that is already preferred changes and logs nothing. An empty name stands for
// the automatic choice.
void GameMenus::TakeAdapter(const Engine::AdapterIdentity& adapter) {
    Engine::AdapterIdentity& preferred = m_Rooms.PreferredAdapter;
    if (adapter.Name == preferred.Name && adapter.DeviceId == preferred.DeviceId &&
        adapter.VendorId == preferred.VendorId)
        return;
    preferred = adapter;
    LogGame("Options: GPU for the next start: {}", adapter.Name.empty() ? "automatic" : adapter.Name);
}

// ---- Hangar --------------------------------------------------------------------------------------------------------

void GameMenus::OpenHangar(int tab) {
    const GameOptions& options = m_Rooms.Options;
    LeavePlay("Hangar");
    // Update would go on with options left open as soon as the hangar closed.
    Options.Close();
    // Brought up to date before Open, which is handed these same hangar settings.
    m_Rooms.Settings.Hangar.MissionsCompleted = Campaign.Progress.CountDone();
    Hangar.Open(tab, DescribeHangar(), m_Rooms.Settings.Hangar);
    if (std::exchange(m_HangarSeen, true)) return;
    if (options.HangarView) Hangar.Hall.Viewer.View = ClampHangarView(*options.HangarView);
    if (options.HangarFacing) Hangar.Hall.Viewer.SetFacing(*options.HangarFacing);
    if (!options.HangarMotion.empty()) Hangar.PlayMotion(options.HangarMotion, options.HangarMotionTime);
    Hangar.HidePanel(options.HangarHidePanel);
    if (options.HangarTour) Hangar.Hall.Viewer.StartTour();
}

HangarInfo GameMenus::DescribeHangar() const {
    // LoadoutOf captures this reference, which names the sortie's own mech. It therefore stays
    // valid after the return, as long as the sortie lives, and reads the loadout variant at the
    // time of the call.
    const PlayerMech& mech = m_Rooms.Sortie.You.Mech;
    return {.Classes = mech.Roster,
            .CurrentClass = mech.ClassIndex,
            .LoadoutOf = [&mech](const MechClass& each) { return mech.LoadoutMounts(each.Name, mech.LoadoutVariant); },
            .LoadoutVariant = mech.LoadoutVariant,
            .PadPrompts = m_Rooms.Options.PadPrompt || m_Rooms.Input.UsingPad,
            .Devices = &m_Rooms.Devices,
            .Aspect = m_Renderer->GetAspectRatio()};
}

void GameMenus::UpdateHangar(float dt, bool playing, MenuRequests& out) {
    // The back key only asks the hangar to close. Its update still runs in this frame, so a last
    // pick or paint change is taken before result.Closed ends the visit.
    if (!std::exchange(m_JustOpened, false) && m_Rooms.Input.GetAction("MenuBack").IsPressed()) Hangar.Close();
    const HangarResult result = Hangar.Update(dt, m_Rooms.Settings.Hangar, DescribeHangar(), m_Rooms.Input);
    PlayerMech& mech = m_Rooms.Sortie.You.Mech;
    if (result.PickedClass) {
        mech.ClassChosen = true;
        m_Rooms.Sortie.You.SetMechClass(*result.PickedClass, m_Rooms.Sortie.Field);
    }
    if (result.StateChanged) mech.Paint = Hangar.PaintColour(m_Rooms.Settings.Hangar.Paint);
    if (!result.Closed) return;
    out.Resume = playing;
    // Without play to return to, the way leads to the main menu, and m_LeftHangar makes OpenMain
    // focus the hangar row there.
    out.BackToMenu = m_LeftHangar = !playing;
    if (playing) m_Rooms.Sortie.You.Refit(m_Rooms.Sortie.Field);
}

// ---- Main menu and campaign ----------------------------------------------------------------------------------------

MainMenuInfo GameMenus::MakeMainMenuInfo() {
    const ControlProfile* profile = m_Rooms.Sortie.You.Controls.Profiles.CurrentProfile();
    MainMenuInfo context;
    context.Campaign = Campaign.Data ? &*Campaign.Data : nullptr;
    context.Progress = &Campaign.Progress;
    context.Unsaved = Campaign.Unsaved;
    context.UnlockAll = m_Rooms.Options.UnlockAll;
    context.Profile = profile ? profile->DisplayName : "";
    context.Mech = m_Rooms.Sortie.You.Mech.Class().Name;
    // Set by OpenMain, so the records aren't read again every frame.
    context.ChallengeBest = m_ChallengeBest;
    context.Version = Engine::VersionText();
    return context;
}

// Records are loaded at each opening, so a course finished since the last visit shows its new
// best.
void GameMenus::OpenMain() {
    const GameOptions& options = m_Rooms.Options;
    CourseRun& courses = m_Rooms.Sortie.Course;
    courses.LoadRecords();
    const CourseRecord* record = courses.Records.Find("challenge");
    m_ChallengeBest = record ? FormatCourseBest(record) : "";

    FrontEnd.Context = MakeMainMenuInfo();
    FrontEnd.ShowMainMenu(std::exchange(m_LeftHangar, false) ? "hangar" : "");
    m_JustOpened = true;

    // The exchange stands first so that the first opening counts as seen even with no menu asked
    // for. The main menu is already up by now, so an unknown name only logs a warning and leaves
    // it there.
    if (std::exchange(m_MenuSeen, true) || options.Menu.empty()) return;
    if (options.HangarMenu)
        OpenHangar(options.HangarTab);
    else if (const std::optional<FrontEndScreen> screen = ParseFrontEndScreen(options.Menu))
        FrontEnd.Show(*screen);
    else
        WarnGame("--menu: '{}' isn't main, campaign, contracts or hangar", options.Menu);
}

// The options take the whole frame while open. They are told that nobody plays, so Resume stays
// false.
MenuRequests GameMenus::UpdateMain() {
    MenuRequests out;
    if (Options.IsOpen()) {
        UpdateOptions(false, out);
        return out;
    }
    if (!FrontEnd.IsOpen()) return out;
    // Going back comes before Refresh, which then works on the screen that results.
    if (!std::exchange(m_JustOpened, false) && m_Rooms.Input.GetAction("MenuBack").IsPressed()) FrontEnd.Back();
    const FrontEndEvents events = FrontEnd.Refresh(MakeMainMenuInfo(), m_Rooms.Input);

    if (events.ProgressChanged) {
        Campaign.Save();
        Campaign.TakeBackMech(Hangar.Hall.Data, m_Rooms.Settings.Hangar, m_Rooms.Sortie);
    }
    if (events.Options) {
        Options.OpenFromMainMenu();
        m_JustOpened = true;
    }
    if (events.Hangar) OpenHangar(-1);
    out.ReportProblem |= events.Report;
    out.Quit = events.Quit;
    // One destination at most goes out: the proving ground wins over the challenge course, and
    // that over a mission. A launch also cancels the return to the title.
    if (events.ProvingGround) {
        out.Map = kProvingGround;
    } else if (events.ChallengeCourse) {
        LogGame("Challenge course: {} on {} with the {}", kChallengeCourse, FrontEnd.Context.Profile,
                m_Rooms.Sortie.You.Mech.Class().Name);
        out.Map = kChallengeCourse;
    } else {
        out.Mission = events.Launch;
        out.BackToTitle = events.BackToTitle && !events.Launch;
    }
    return out;
}
