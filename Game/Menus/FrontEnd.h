#pragma once

#include "Menus/CampaignScreen.h"

#include <string>
#include <string_view>

/// What the menus show, handed in anew each frame.
struct MainMenuInfo : CampaignContext {
    std::string Profile; ///< The control profile's name.
    std::string Mech;
    std::string ChallengeBest; ///< Empty: the challenge course was never finished.
    std::string Version;
    bool Pad = false; ///< The last device used was a pad. The front end finds out by itself.
};

/// What the player chose, for the game to do.
struct FrontEndEvents {
    bool ProvingGround = false, ChallengeCourse = false;
    bool Options = false, Hangar = false;
    bool Quit = false, BackToTitle = false;
    bool Report = false;
    bool ProgressChanged = false; ///< It has to be saved.
    const CampaignMission* Launch = nullptr;
};

enum class FrontEndScreen : std::uint8_t { None, Main, Campaign, Contracts, Notice, Confirm };
/// "main", "campaign", "contracts", "notice" or "confirm", in any letter case.
std::optional<FrontEndScreen> ParseFrontEndScreen(std::string_view name);

/// The menus before play: main menu, campaign, contracts. They start nothing themselves: the game calls Refresh every
/// frame while they are open, and does what the events say.
class FrontEnd {
public:
    void Initialize(Engine::UI::System& ui);

    void Show(FrontEndScreen screen);
    /// The main menu with one of its rows focused, or the first.
    void ShowMainMenu(std::string_view row);
    /// With a mission picked; null picks the next to play.
    void OpenCampaign(const CampaignMission* mission);
    void ShowNotice(std::string title, std::string text);
    /// One screen back; from the main menu to the title. False when nothing is open.
    bool Back();
    /// Does what the button of this id does; false when the current screen has none.
    bool HandleAction(std::string_view id);

    FrontEndEvents Refresh(const MainMenuInfo& context, const Engine::InputSystem& input);

    bool IsOpen() const { return Current != FrontEndScreen::None; }
    /// Null while nothing is open.
    Engine::UI::Screen* CurrentScreen();

    FrontEndScreen Current = FrontEndScreen::None;
    MainMenuInfo Context;  ///< Of the last frame.
    FrontEndEvents Events; ///< Not handed out yet.
    CampaignScreen Campaign{Context};

private:
    void BindMain(Engine::UI::Screen& screen);
    void BindContracts(Engine::UI::Screen& screen);
    void BindNotice(Engine::UI::Screen& screen);
    void BindConfirm(Engine::UI::Screen& screen);
    void Bind(Engine::UI::Screen& screen, std::string_view id);
    void Close();
    bool HandleMain(std::string_view id);
    bool HandleCampaign(std::string_view id);
    bool HandleConfirm(std::string_view id);
    bool ContinueCampaign();
    void Launch();
    void ResetCampaign();
    void RefreshMain();
    std::string KeyHints() const;

    Engine::UI::System* m_Ui = nullptr;
    Engine::UI::Screen m_Main{"TarvekMainMenu"}, m_Contracts{"TarvekContracts"}, m_Notice{"TarvekNotice"},
        m_Confirm{"Dialog"};
    FrontEndScreen m_ReturnTo = FrontEndScreen::Main; ///< From the notice.
    std::string m_FocusedRow;                         ///< Of the main menu.
    std::string m_NoticeTitle, m_NoticeText;
    bool m_Dirty = true; ///< The screen has just changed: the same key mustn't act on the new one.
};

/// What a row of the main menu does, in a line.
std::string MainMenuRowDescription(std::string_view row, const MainMenuInfo& context);
