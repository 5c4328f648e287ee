/*
 * Runs the menu as a small state machine: Current names the open screen, clicks come in by widget
 * id, and HandleAction interprets them for that screen. Actions that concern the rest of the game
 * are not carried out here but noted in Events, which Refresh hands over and clears. Initialize
 * must come first, as Refresh uses the UI system it stores. Refresh is then called once a frame:
 * it takes over the context, fills in the texts and updates the current screen, after the one that
 * lies behind a notice or a question.
 */
#include "Menus/FrontEnd.h"

#include "Core/NameTable.h"
#include "Mech/GameLog.h"
#include "UI/Widgets.h"

#include <algorithm>
#include <charconv>

using namespace Engine::UI;

namespace {

// Indexed by the value of FrontEndScreen, like the array in CurrentScreen, so both must keep the
// order of the enum. The names also serve as row ids: Back focuses the main menu row called
// "campaign" or "contracts".
constexpr std::array<std::string_view, 6> kScreens{"none", "main", "campaign", "contracts", "notice", "confirm"};
constexpr std::string_view kMainRows[] = {"continue", "campaign", "contracts", "provingGround", "challengeCourse",
                                          "hangar",   "options",  "quit",      "report"};

constexpr const char* kContractsText =
    "Contracts are the replayable missions for one to four pilots: a map from the campaign, an objective rolled from "
    "the design's list (destroy a target, defend a position through waves, escort a convoy, scan three points, assault "
    "a base) and a modifier or two on top: a jammed radar, a night drop, a heat wave, no repairs. The pay is credits "
    "for the hangar and challenges for the paint shop.";
constexpr const char* kContractsStatus =
    "Not yet. The board opens when the campaign maps and the co-op lobby are built (milestone 0.5.0, Content "
    "complete). "
    "Until then the campaign's missions and the proving ground are the places to fight.";

std::string_view NameOf(FrontEndScreen screen) {
    return kScreens[static_cast<std::size_t>(screen)];
}

} // namespace

std::optional<FrontEndScreen> ParseFrontEndScreen(std::string_view name) {
    // The name "none" is known but is no screen to open, so it gives an empty result just like an
    // unknown name.
    const std::optional<FrontEndScreen> screen = Engine::FindName<FrontEndScreen>(kScreens, name);
    return screen == FrontEndScreen::None ? std::nullopt : screen;
}

// ---- Connecting the screens ----

void FrontEnd::Initialize(System& ui) {
    m_Ui = &ui;
    m_Main.Binder = [this](Screen& screen) { BindMain(screen); };
    m_Contracts.Binder = [this](Screen& screen) { BindContracts(screen); };
    m_Notice.Binder = [this](Screen& screen) { BindNotice(screen); };
    m_Confirm.Binder = [this](Screen& screen) { BindConfirm(screen); };
    for (Screen* screen : {&m_Main, &m_Contracts, &m_Notice, &m_Confirm}) ui.LoadLayout(*screen);
    Campaign.Initialize(ui, [this](std::string_view id) { HandleAction(id); });
}

void FrontEnd::Bind(Screen& screen, std::string_view id) {
    // The id is copied into a string, because the handler lives on after the view passed in may
    // have ended.
    if (Widget* widget = screen.Find(id)) widget->OnClick = [this, name = std::string(id)] { HandleAction(name); };
}

void FrontEnd::BindMain(Screen& screen) {
    for (const std::string_view row : kMainRows) {
        Bind(screen, row);
        // Here the view itself can be kept: it points to a literal in kMainRows.
        if (Widget* widget = screen.Find(row)) widget->OnFocus = [this, row] { m_FocusedRow = row; };
    }
}

void FrontEnd::BindContracts(Screen& screen) {
    if (auto* text = screen.Find<TextWidget>("description")) text->SetText(kContractsText);
    if (auto* text = screen.Find<TextWidget>("status")) text->SetText(kContractsStatus);
    if (Widget* launch = screen.Find("launch")) launch->Enabled = false;
    Bind(screen, "back");
}

void FrontEnd::BindNotice(Screen& screen) {
    Bind(screen, "back");
}

void FrontEnd::BindConfirm(Screen& screen) {
    if (auto* text = screen.Find<TextWidget>("message"))
        text->SetText("Start a new campaign?\nEvery mission's result and the chassis unlocked so far are forgotten.");
    if (auto* confirm = screen.Find<TextWidget>("confirm")) confirm->SetText("New campaign");
    Bind(screen, "confirm");
    Bind(screen, "cancel");
}

Screen* FrontEnd::CurrentScreen() {
    // The null entry stands for a closed menu, so callers that may run then have to test the
    // result.
    Screen* screens[] = {nullptr, &m_Main, &Campaign.Screen, &m_Contracts, &m_Notice, &m_Confirm};
    return screens[static_cast<std::size_t>(Current)];
}

// ---- From screen to screen ----

void FrontEnd::Show(FrontEndScreen screen) {
    // The campaign needs a chapter and a mission picked as well, so it has its own way in; null
    // lets it find the mission to go on with.
    if (screen == FrontEndScreen::Campaign) return OpenCampaign(nullptr);
    m_ReturnTo = FrontEndScreen::Main;
    m_Dirty = true;
    // None is turned into the main menu, which is why the result of CurrentScreen can be used
    // below without a test.
    Current = screen == FrontEndScreen::None ? FrontEndScreen::Main : screen;
    CurrentScreen()->SetFocus(nullptr);
    // With no row remembered, the hint shows the keys until a row gets the focus.
    if (Current == FrontEndScreen::Main) m_FocusedRow.clear();
    LogGame("Menu: {}", Current == FrontEndScreen::Main ? "main menu" : NameOf(Current));
}

void FrontEnd::ShowMainMenu(std::string_view row) {
    Show(FrontEndScreen::Main);
    // Comes after Show, which clears the focus.
    m_Main.SetFocus(row);
}

void FrontEnd::OpenCampaign(const CampaignMission* mission) {
    Current = FrontEndScreen::Campaign;
    m_Dirty = true;
    // Progress can change without changing the number of missions done, as when a mission was
    // launched but not finished. The cards' own key wouldn't notice that.
    Campaign.Invalidate();
    if (!mission) mission = Campaign.PickedMission();
    if (mission) Campaign.PickChapter(mission->Chapter);
    // Must follow PickChapter, which picks a mission of its own when the chapter changes and would
    // otherwise override this one.
    Campaign.PickMission(mission);
    Campaign.Screen.SetFocus(nullptr);
    LogGame("Menu: campaign ({}{})", Context.Campaign ? fmt::format("chapter {}", Campaign.Chapter + 1) : "no data",
            Campaign.Picked ? ", " + Campaign.Picked->Id : "");
}

void FrontEnd::ShowNotice(std::string title, std::string text) {
    m_NoticeTitle = std::move(title);
    m_NoticeText = std::move(text);
    // A second notice replaces the text of the first but keeps its way back; otherwise Back would
    // lead from the notice to itself. With the menu closed, the way back is the main menu.
    if (Current != FrontEndScreen::Notice) m_ReturnTo = IsOpen() ? Current : FrontEndScreen::Main;
    Current = FrontEndScreen::Notice;
    m_Dirty = true;
    m_Notice.SetFocus(nullptr);
    LogGame("Menu: notice: {}", m_NoticeTitle);
}

void FrontEnd::Close() {
    Current = FrontEndScreen::None;
    LogGame("Menu: closed");
}

bool FrontEnd::Back() {
    // The result is false just when no menu is open. Leaving the main menu closes the menu and
    // raises BackToTitle; the other screens lead to another screen.
    switch (Current) {
    case FrontEndScreen::None:
        return false;
    case FrontEndScreen::Main:
        Close();
        Events.BackToTitle = true;
        return true;
    case FrontEndScreen::Campaign:
    case FrontEndScreen::Contracts:
        // The row is named after the screen being left, so this has to come before Current
        // changes.
        m_Main.SetFocus(NameOf(Current));
        Current = FrontEndScreen::Main;
        break;
    case FrontEndScreen::Notice:
        Current = m_ReturnTo;
        if (Current == FrontEndScreen::Main) m_Main.SetFocus("hangar");
        break;
    case FrontEndScreen::Confirm:
        Current = FrontEndScreen::Campaign;
        Campaign.Screen.SetFocus("newCampaign");
        break;
    }
    m_Dirty = true;
    LogGame("Menu: back to {}", NameOf(Current));
    return true;
}

// ---- What the buttons do ----

bool FrontEnd::HandleAction(std::string_view id) {
    // The same id can occur on several screens, so the current one decides its meaning: "launch"
    // starts a mission from the campaign but does nothing on the contracts screen, though it
    // counts as handled there.
    switch (Current) {
    case FrontEndScreen::Main:
        return HandleMain(id);
    case FrontEndScreen::Campaign:
        return HandleCampaign(id);
    case FrontEndScreen::Contracts:
    case FrontEndScreen::Notice:
        if (id == "back") return Back();
        return id == "launch";
    case FrontEndScreen::Confirm:
        return HandleConfirm(id);
    default:
        return false;
    }
}

bool FrontEnd::HandleMain(std::string_view id) {
    if (id == "continue") return ContinueCampaign();
    if (id == "campaign") {
        OpenCampaign(nullptr);
    } else if (id == "contracts") {
        Show(FrontEndScreen::Contracts);
    } else if (id == "provingGround") {
        Events.ProvingGround = true;
        Close();
        LogGame("Menu: proving ground");
    } else if (id == "challengeCourse") {
        Events.ChallengeCourse = true;
        Close();
        LogGame("Menu: challenge course");
    } else if (id == "hangar") {
        // The hangar and the options leave the menu open, unlike the two courses above, which
        // close it.
        Events.Hangar = true;
        LogGame("Menu: hangar");
    } else if (id == "options") {
        Events.Options = true;
        LogGame("Menu: options");
    } else if (id == "quit") {
        Events.Quit = true;
    } else if (id == "report") {
        Events.Report = true;
    } else {
        return false;
    }
    return true;
}

bool FrontEnd::ContinueCampaign() {
    const CampaignMission* next =
        Context.Campaign && Context.Progress ? NextMissionToPlay(*Context.Progress, *Context.Campaign) : nullptr;
    // Without campaign or progress, or with no mission left, there is nothing to launch, so the
    // campaign screen opens instead.
    if (!next) {
        OpenCampaign(nullptr);
        return true;
    }
    LogGame("Menu: continue: mission {:02} {}", next->Number, next->Title);
    // Close changes Current and leaves Events alone, so the mission is still there for the next
    // Refresh to return.
    Events.Launch = next;
    Close();
    return true;
}

bool FrontEnd::HandleCampaign(std::string_view id) {
    constexpr std::string_view kChapter = "chapter.", kMission = "mission.";
    if (id == "back") return Back();
    if (id == "launch") {
        Launch();
        return true;
    }
    if (id == "newCampaign") {
        Current = FrontEndScreen::Confirm;
        m_Confirm.SetFocus(nullptr);
        m_Dirty = true;
        LogGame("Menu: new campaign? (confirm)");
        return true;
    }
    if (id.starts_with(kChapter)) {
        const std::string_view digits = id.substr(kChapter.size());
        int chapter = 0;
        // "chapter.2" gives 2, the third tab. If there is no number to read, from_chars leaves the
        // 0 in place, and PickChapter clamps what lies outside the campaign.
        std::from_chars(digits.data(), digits.data() + digits.size(), chapter);
        Campaign.PickChapter(chapter);
        return true;
    }
    if (!id.starts_with(kMission) || !Context.Campaign) return false;
    const CampaignMission* mission = Context.Campaign->Find(id.substr(kMission.size()));
    if (!mission) return false;
    Campaign.PickMission(mission);
    // For an unlocked mission the focus moves on to the launch button, so that confirming again
    // starts it. For a locked one it stays, as that button is disabled.
    if (Campaign.IsUnlocked(*mission)) Campaign.Screen.SetFocus("launch");
    return true;
}

void FrontEnd::Launch() {
    // Tested here again, because the button's state dates from the last Refresh and the pick may
    // have changed since.
    if (!Campaign.Picked || !Campaign.IsUnlocked(*Campaign.Picked)) {
        LogGame("Menu: launch refused: {}", Campaign.Picked ? "locked" : "no mission picked");
        return;
    }
    LogGame("Menu: launch mission {:02} {}{}", Campaign.Picked->Number, Campaign.Picked->Title,
            Campaign.Picked->Stub ? " (stub)" : "");
    Events.Launch = Campaign.Picked;
    Close();
}

bool FrontEnd::HandleConfirm(std::string_view id) {
    // Goes through Back so that the focus returns to the button that asked the question.
    if (id == "cancel") return Back();
    if (id != "confirm") return false;
    ResetCampaign();
    return true;
}

void FrontEnd::ResetCampaign() {
    if (Context.Progress) {
        // The reset comes before PickedMission below, which reads the progress to find the mission
        // to start with.
        Context.Progress->Reset();
        Events.ProgressChanged = true;
    }
    m_Dirty = true;
    Campaign.Invalidate();
    Current = FrontEndScreen::Campaign;
    Campaign.PickChapter(0);
    // Needed even after PickChapter(0), which returns at once when the first chapter is already
    // current and then leaves the old pick.
    Campaign.PickMission(Campaign.PickedMission());
    Campaign.Screen.SetFocus(nullptr);
    LogGame("Menu: new campaign: progress reset");
}

// ---- The frame ----

FrontEndEvents FrontEnd::Refresh(const MainMenuInfo& context, const Engine::InputSystem& input) {
    // Replaced before anything else, so texts and handlers in this call work with this frame's
    // data. The pad flag comes from the input system and overrides the one passed in.
    Context = context;
    Context.Pad = input.UsingPad;
    // Taken and cleared at the start: a change of screen later in this call marks the next frame
    // as new, not this one.
    const bool isNew = std::exchange(m_Dirty, false);
    if (Current == FrontEndScreen::Main) RefreshMain();
    // The campaign is refreshed under the question too, as it is still updated behind it.
    if (Current == FrontEndScreen::Campaign || Current == FrontEndScreen::Confirm) Campaign.Refresh(KeyHints());
    if (Current == FrontEndScreen::Contracts)
        if (auto* hint = m_Contracts.Find<TextWidget>("hint")) hint->SetText(KeyHints());
    if (Current == FrontEndScreen::Notice) {
        // A notice over the main menu keeps that menu up to date. Over another screen, the notice
        // alone is updated.
        if (m_ReturnTo == FrontEndScreen::Main) {
            RefreshMain();
            m_Ui->UpdateScreen(m_Main, false);
        }
        if (auto* title = m_Notice.Find<TextWidget>("title")) title->SetText(m_NoticeTitle);
        if (auto* text = m_Notice.Find<TextWidget>("text")) text->SetText(m_NoticeText);
    }
    if (Current == FrontEndScreen::Confirm) m_Ui->UpdateScreen(Campaign.Screen, false);
    // Null when the menu is closed. Focus is settled before the update, since the screen may have
    // been opened with none.
    if (Screen* screen = CurrentScreen()) {
        screen->EnsureFocus();
        m_Ui->UpdateScreen(*screen, !isNew);
    }
    // Returns what has gathered since the last call and leaves an empty set, so an event is
    // reported once.
    return std::exchange(Events, {});
}

void FrontEnd::RefreshMain() {
    if (auto* row = m_Main.Find<TextWidget>("continue")) {
        const bool isStarted = Context.Progress && Context.Progress->IsStarted();
        const CampaignMission* next =
            isStarted && Context.Campaign ? NextMissionToPlay(*Context.Progress, *Context.Campaign) : nullptr;
        row->SetText(next ? fmt::format("Continue: {:02} {}", next->Number, next->Title) : "Continue: campaign done");
        // The exchange returns the former visibility, so the focus is restored in the frame in
        // which the row appears or disappears and is otherwise left alone.
        if (std::exchange(row->Visible, isStarted) != isStarted) m_Main.RestoreFocus();
    }
    if (Widget* row = m_Main.Find("campaign")) row->Enabled = Context.Campaign != nullptr;
    // Read after the row above may have moved the focus and before the hint is chosen. Without a
    // focused widget the last row stays remembered.
    if (const Widget* focused = m_Main.GetFocus()) m_FocusedRow = focused->Id;
    if (auto* hint = m_Main.Find<TextWidget>("hint")) {
        const std::string description = MainMenuRowDescription(m_FocusedRow, Context);
        hint->SetText(description.empty() ? KeyHints() : description);
    }
    if (auto* version = m_Main.Find<TextWidget>("version")) version->SetText(Context.Version);
}

std::string FrontEnd::KeyHints() const {
    // The question counts as well, since these hints are written to the campaign screen behind it.
    const bool hasChapters = Current == FrontEndScreen::Campaign || Current == FrontEndScreen::Confirm;
    return fmt::format("<key=MenuBack> back    {}{}",
                       !hasChapters  ? ""
                       : Context.Pad ? "LB / RB  chapters    "
                                     : "Q / E  chapters    ",
                       Context.Pad ? "D-pad and A  choose" : "Arrows and Enter  choose");
}

// Builds the hint for a main menu row from the context alone. Empty profile and mech names get a
// general wording, so the sentences stay whole. An unknown or empty row gives an empty text, which
// RefreshMain takes as the sign to show the keys instead.
std::string MainMenuRowDescription(std::string_view row, const MainMenuInfo& context) {
    const Campaign* campaign = context.Campaign;
    const std::string profile = context.Profile.empty() ? "the current profile" : context.Profile;
    const std::string mech = context.Mech.empty() ? "current mech" : context.Mech;
    if (row == "continue") {
        const CampaignMission* next =
            campaign && context.Progress ? NextMissionToPlay(*context.Progress, *campaign) : nullptr;
        return next ? fmt::format("Mission {:02} of {}: {}. Launch it from here.", next->Number,
                                  campaign->MissionCount(), next->Title)
                    : "Every mission is done.";
    }
    if (row == "campaign") {
        if (!campaign) return "The story missions. (No campaign data: Assets/Campaign/Campaign.json is missing.)";
        const int missions = campaign->MissionCount();
        // Missing progress counts as 0 missions done, so the row can be described as soon as there
        // is a campaign.
        return fmt::format("{}: {} story missions in {} chapters, briefings and escalating chassis. {} of {} done.",
                           campaign->Title, missions, campaign->Chapters.size(),
                           context.Progress ? context.Progress->CountDone() : 0, missions);
    }
    if (row == "provingGround")
        return fmt::format("The range: target dummies at 100 to 1,200 m. On {} with the {}.", profile, mech);
    if (row == "challengeCourse")
        return fmt::format("Eight timed stations from a speed lane to a boss duel: par times, points and a rank. On {} "
                           "with the {}. {}.",
                           profile, mech, context.ChallengeBest.empty() ? "No best yet" : context.ChallengeBest);
    if (row == "contracts") return "Co-op contracts for 1 to 4 pilots: random objectives and modifiers. Not yet.";
    if (row == "hangar") return "Your mech between missions: chassis, loadout, armour, paint and pilot.";
    if (row == "options") return "Game, controls, controller, audio, display, graphics and AI.";
    if (row == "quit") return "Back to the desktop.";
    if (row == "report") return "Send a problem report with the logs and a screenshot.";
    return {};
}
