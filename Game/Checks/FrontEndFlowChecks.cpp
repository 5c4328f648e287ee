/*
 * Checks the menus without drawing them: that the layout files build with the rows the menus need,
 * and that pressing rows has the expected effect. CheckLayouts reads the layouts; MenuReplay sends
 * row ids to FrontEnd::HandleAction and reads the result from the current screen and from Events.
 * The replay's steps share one menu and one progress, so Run's order matters: LaunchMissions needs
 * the campaign screen that PickMissions leaves open, and StartAnew wipes the progress that
 * LaunchMissions recorded. KnowEveryRow joins the two halves by pressing the rows found in three
 * of the layouts.
 */
#include "Checks/Checker.h"
#include "Checks/MenuChecks.h"

#include "Core/Files.h"
#include "Core/Paths.h"
#include "Menus/FrontEnd.h"
#include "UI/LayoutFile.h"

#include <algorithm>

using namespace Engine::UI;

namespace {

/// A layout as the game would build it, and what was wrong with it.
struct Layout {
    // A file that can't be found, read or parsed leaves Root null and the reason in Error, so the
    // checks go on with a layout that simply lacks everything.
    explicit Layout(const char* name) {
        const std::string path = fmt::format("UI/Layouts/{}.json", name);
        const std::filesystem::path file = Engine::FindAssetPath(path);
        const std::optional<std::string> text = Engine::ReadFile(file);
        if (!text) {
            Error = file.empty() ? "no Assets/" + path : "can't read " + Engine::ToUtf8(file);
            return;
        }
        const std::optional<Engine::JsonValue> json = Engine::JsonValue::Parse(*text, &Error);
        const Engine::JsonValue* root = json ? json->Find("root") : nullptr;
        if (root)
            Root = ParseWidget(*root, &Error);
        else if (json)
            Error = "no root";
    }

    bool Has(std::initializer_list<std::string_view> ids) const {
        return Root && std::ranges::all_of(ids, [&](std::string_view id) { return Root->Find(id) != nullptr; });
    }
    // Both are asked for, so a tree that came with a complaint doesn't count as built.
    bool Builds() const { return Root && Error.empty(); }
    std::string Problem() const { return Error.empty() ? "" : fmt::format(" ({})", Error); }
    // Copies the ids, so the list stays valid when the layout and its widgets are gone, as with
    // the temporary one in Knows.
    std::vector<std::string> Rows() const {
        std::vector<Widget*> widgets;
        if (Root) Root->CollectFocusable(widgets);
        std::vector<std::string> ids;
        for (const Widget* widget : widgets) ids.push_back(widget->Id);
        return ids;
    }

    std::unique_ptr<Widget> Root;
    std::string Error;
};

// Both the order the layout must have and the rows PressEveryRow goes through. A row added here
// needs a case in DidItsJob too, or it's noted as an unknown row.
const std::vector<std::string> kMainRows{"continue", "campaign", "contracts", "provingGround", "challengeCourse",
                                         "hangar",   "options",  "quit",      "report"};

void CheckLayouts(Checker& checker) {
    const Layout main("TarvekMainMenu");
    CheckReport(checker, fmt::format("the main menu layout builds{}", main.Problem()), main.Builds());
    // Null if the layout didn't build. Continue starts out hidden and is shown before Rows is
    // compared, as it's the first of kMainRows.
    Widget* row = main.Root ? main.Root->Find("continue") : nullptr;
    CheckReport(checker, "Continue is hidden until a mission is started", row && !row->Visible);
    if (row) row->Visible = true;
    CheckReport(checker,
                "the main menu has the rows Continue, Campaign, Contracts, Proving Ground, Hangar, Options, Quit (and "
                "Report a Problem), in that order",
                main.Rows() == kMainRows);

    const Layout campaign("TarvekCampaign");
    CheckReport(checker, fmt::format("the campaign layout builds{}", campaign.Problem()), campaign.Builds());
    CheckReport(
        checker, "the campaign screen has chapters, missions, a detail panel, Launch, New campaign and Back",
        campaign.Has({"chapters", "missions", "detail", "brief", "objectives", "launch", "newCampaign", "back"}));

    const Layout contracts("TarvekContracts");
    CheckReport(checker, fmt::format("the contracts layout builds{}", contracts.Problem()), contracts.Builds());
    // Has comes first: it makes sure that there is a Root with a launch row before this is
    // dereferenced.
    CheckReport(checker, "the contracts screen has the description, the status and a disabled Launch, and Back",
                contracts.Has({"description", "status", "launch", "back"}) && !contracts.Root->Find("launch")->Enabled);
    const Layout notice("TarvekNotice");
    CheckReport(checker, fmt::format("the notice layout builds{}", notice.Problem()), notice.Builds());

    const std::string text = MainMenuRowDescription("contracts", {});
    const auto says = [&](const char* part) { return text.find(part) != std::string::npos; };
    CheckReport(checker, "the contracts text says what they are and 'not yet'",
                (says("one to four") || says("1 to 4")) && says("modifier") && says("Not yet"));
}

/// Presses the menus' buttons without drawing them.
class MenuReplay {
public:
    // The menu gets pointers, so it sees what the steps record in m_Progress, and the campaign has
    // to outlive the replay. ReadNames looks for the profile's name in the Proving Ground hint.
    MenuReplay(Checker& checker, const Campaign& campaign) : m_Checker(checker), m_Campaign(campaign) {
        m_Menu.Context.Campaign = &campaign;
        m_Menu.Context.Progress = &m_Progress;
        m_Menu.Context.Profile = "Classic";
    }

    void Run() {
        OpenMain();
        Expect("the main menu opens", m_Menu.Current == FrontEndScreen::Main);
        PressEveryRow();
        GoBack();
        PickMissions();
        if (At(12)) LaunchMissions();
        StartAnew();
        KnowEveryRow();
        ReadNames();
    }

private:
    void Expect(const std::string& label, bool ok) { CheckReport(m_Checker, label, ok); }
    // Clears the events after showing the screen, so what a step finds there comes from its own
    // presses.
    void OpenMain() {
        m_Menu.Show(FrontEndScreen::Main);
        m_Menu.Events = {};
    }
    bool IsClosed() const { return !m_Menu.IsOpen(); }
    const CampaignMission* At(int number) const { return m_Campaign.At(number); }

    /// Whether a row did what it is there for; `expected` then says what that is.
    bool DidItsJob(const std::string& row, std::string& expected) const {
        const FrontEndEvents& events = m_Menu.Events;
        // Sets `expected` whether or not the row did its job, so the caller can say what was
        // missing. It's left empty just for a row that isn't listed.
        const auto is = [&](const char* text, bool done) {
            expected = text;
            return done;
        };
        if (row == "campaign") return is("the campaign screen", m_Menu.Current == FrontEndScreen::Campaign);
        if (row == "contracts") return is("the contracts screen", m_Menu.Current == FrontEndScreen::Contracts);
        if (row == "provingGround") return is("ProvingGround and closed", events.ProvingGround && IsClosed());
        // Both this row and the next close the menu, so the events have to tell them apart: the
        // challenge course mustn't raise ProvingGround as well.
        if (row == "challengeCourse")
            return is("ChallengeCourse and closed", events.ChallengeCourse && !events.ProvingGround && IsClosed());
        if (row == "hangar") return is("Hangar (the app's OpenHangar)", events.Hangar);
        if (row == "options") return is("Options", events.Options);
        if (row == "quit") return is("Quit", events.Quit);
        if (row == "report") return is("ReportProblem", events.Report);
        return is("", false);
    }

    void PressEveryRow() {
        // Gathers one note per failing row, such as " quit: expected Quit;", so a single check
        // covers the rows and passes if there's no note.
        std::string notes;
        for (const std::string& row : kMainRows) {
            if (row == "continue") continue;
            OpenMain();
            std::string expected;
            if (!m_Menu.HandleAction(row))
                notes += fmt::format(" {}: not a row;", row);
            else if (!DidItsJob(row, expected))
                notes += expected.empty() ? fmt::format(" {}: unknown row;", row)
                                          : fmt::format(" {}: expected {};", row, expected);
        }
        Expect(fmt::format("every main menu row does its job in a replay{}", notes), notes.empty());
    }

    void GoBack() {
        bool ok = true;
        // `&=` doesn't short-circuit, so Back is pressed even after an earlier failure and the
        // menu keeps in step with the rest.
        const auto returns = [&] { ok &= m_Menu.Back() && m_Menu.Current == FrontEndScreen::Main; };
        for (const char* row : {"contracts", "campaign"}) {
            OpenMain();
            m_Menu.HandleAction(row);
            returns();
        }
        // Shown twice over, yet one Back has to reach the main menu, so a second notice mustn't
        // return to the first.
        for (int notice = 0; notice < 2; ++notice) m_Menu.ShowNotice("Hangar", "Coming with #155");
        ok &= m_Menu.Current == FrontEndScreen::Notice;
        returns();
        ok &= m_Menu.Back() && IsClosed() && m_Menu.Events.BackToTitle;
        Expect("Back: contracts, campaign and the notice return to the main menu; the main menu goes to the title", ok);
        Expect("Back with nothing open does nothing", !m_Menu.Back());
    }

    void PickMissions() {
        OpenMain();
        m_Menu.HandleAction("campaign");
        Expect("the campaign screen opens on chapter 1 with mission 01 picked",
               m_Menu.Campaign.Chapter == 0 && m_Menu.Campaign.Picked == At(1));
        // Chapters count from 0, so this is the fourth tab. Going back to chapter 0 afterwards
        // leaves the campaign screen open for LaunchMissions.
        m_Menu.HandleAction("chapter.3");
        const bool there =
            m_Menu.Campaign.Chapter == 3 && m_Menu.Campaign.Picked && m_Menu.Campaign.Picked->Chapter == 3;
        m_Menu.HandleAction("chapter.0");
        Expect("chapter tabs change the chapter and pick its first mission", there && m_Menu.Campaign.Chapter == 0);
    }

    void Launch(int number) {
        m_Menu.HandleAction("mission." + At(number)->Id);
        // Drops what picking the mission may have raised, so the events read later come from
        // Launch alone.
        m_Menu.Events = {};
        m_Menu.HandleAction("launch");
    }

    void LaunchMissions() {
        // Nothing is done yet, so mission 2 is locked. It can still be picked; just the launch is
        // refused.
        Launch(2);
        Expect("Launch on a locked mission is refused (the screen stays)",
               m_Menu.Campaign.Picked == At(2) && !m_Menu.Events.Launch && m_Menu.Current == FrontEndScreen::Campaign);
        Launch(1);
        Expect("Launch on an unlocked mission reports it and closes the front end",
               m_Menu.Events.Launch == At(1) && IsClosed());
        // The replay records the play and the result itself, in the progress the menu points to;
        // with 01 done, 02 is next.
        m_Progress.CountPlay(At(1)->Id);
        m_Progress.RecordResult(*At(1), 1, 7000);
        OpenMain();
        m_Menu.HandleAction("continue");
        Expect("Continue launches the next unfinished mission (02)", m_Menu.Events.Launch == At(2) && IsClosed());
        m_Menu.OpenCampaign(At(2));
        Expect("OpenCampaign on a mission picks it on its chapter", m_Menu.Current == FrontEndScreen::Campaign &&
                                                                        m_Menu.Campaign.Picked == At(2) &&
                                                                        m_Menu.Campaign.Chapter == At(2)->Chapter);
        // Mission 12 is still locked by the progress, with just 01 done. The flag goes back to
        // false because the later steps use the same context.
        m_Menu.Context.UnlockAll = true;
        m_Menu.OpenCampaign(At(12));
        m_Menu.HandleAction("launch");
        Expect("--unlock-all launches mission 12", m_Menu.Events.Launch == At(12));
        m_Menu.Context.UnlockAll = false;
    }

    void StartAnew() {
        const CampaignProgress before = m_Progress;
        // Reopens the campaign screen and clears the events each time, so the three tries don't
        // depend on how the last one ended.
        const auto ask = [&] {
            m_Menu.OpenCampaign(nullptr);
            m_Menu.Events = {};
            m_Menu.HandleAction("newCampaign");
            return m_Menu.Current == FrontEndScreen::Confirm;
        };
        const auto isKept = [&] {
            return m_Progress == before && !m_Menu.Events.ProgressChanged && m_Menu.Current == FrontEndScreen::Campaign;
        };
        // Cancel and Back are tried before confirm, because confirm empties the progress they have
        // to keep.
        const bool cancelled = ask() && m_Menu.HandleAction("cancel") && isKept();
        const bool left = ask() && m_Menu.Back() && isKept();
        const bool confirmed =
            ask() && m_Menu.HandleAction("confirm") && !m_Progress.IsStarted() && m_Menu.Events.ProgressChanged;
        Expect("New campaign asks; cancel keeps the progress; confirm resets it and reports ProgressChanged",
               cancelled && confirmed);
        Expect("Back on the confirm cancels it", left);
    }

    // Shows the screen again before each row, since a press may leave it. Just HandleAction's
    // answer counts, not what the row does. A layout without rows fails, though all_of alone would
    // pass it.
    bool Knows(const char* layout, FrontEndScreen screen) {
        const std::vector<std::string> rows = Layout(layout).Rows();
        return !rows.empty() && std::ranges::all_of(rows, [&](const std::string& row) {
            m_Menu.Show(screen);
            return m_Menu.HandleAction(row);
        });
    }

    void KnowEveryRow() {
        Expect("every campaign screen row (launch, new campaign, back) is a row the model knows",
               Knows("TarvekCampaign", FrontEndScreen::Campaign));
        Expect("every contracts screen row is a row the model knows",
               Knows("TarvekContracts", FrontEndScreen::Contracts));
        Expect("the notice's Back is a row the model knows", Knows("TarvekNotice", FrontEndScreen::Notice));
    }

    void ReadNames() {
        // A capital letter, as in "Contracts", has to be accepted as well.
        Expect("--menu names parse (main, campaign, contracts) and others don't",
               ParseFrontEndScreen("main") == FrontEndScreen::Main &&
                   ParseFrontEndScreen("campaign") == FrontEndScreen::Campaign &&
                   ParseFrontEndScreen("Contracts") == FrontEndScreen::Contracts && !ParseFrontEndScreen("garage"));
        const auto says = [&](const char* row, std::string_view text) {
            return MainMenuRowDescription(row, m_Menu.Context).find(text) != std::string::npos;
        };
        const auto speaks = [&](const char* row) { return !MainMenuRowDescription(row, m_Menu.Context).empty(); };
        Expect("the row hints say what each row does",
               says("campaign", "12 story missions") && says("provingGround", "Classic") &&
                   says("challengeCourse", "No best yet") && says("contracts", "Not yet") && speaks("hangar") &&
                   speaks("options") && speaks("quit"));
    }

    Checker& m_Checker;
    const Campaign& m_Campaign;
    // Declared before m_Menu, whose context points to it, so it's destroyed after the menu.
    CampaignProgress m_Progress;
    FrontEnd m_Menu;
};

} // namespace

void CheckMenuScreens(Checker& checker, const Campaign& campaign) {
    CheckLayouts(checker);
    MenuReplay(checker, campaign).Run();
}
