#pragma once

#include "Menus/OptionsDialog.h"
#include "Menus/OptionsKeybindings.h"
#include "Menus/OptionsPages.h"
#include "Menus/OptionsState.h"

/// Puts the settings on a tab of the options back to those of a fresh install. Bindings, sound and graphics have their
/// own ways.
void ResetSettings(GameSettings& settings, int tab);

/// The pause menu and the options. The game opens them, calls Update every frame while they are open, and does what the
/// requests ask.
class OptionsMenu {
public:
    void Initialize(Engine::UI::System& ui);
    /// The options at a tab, or the pause menu for a negative one.
    void Open(int tab);
    /// The options over the front end's main menu, to which they go back.
    void OpenFromMainMenu();
    void Close();
    /// One step back: out of a dialog, from the options to the pause menu, from there to the game. False when nothing
    /// is open.
    bool Back();
    bool IsOpen() const { return m_Open; }
    bool IsFromMainMenu() const { return m_State.FromMainMenu; }
    /// Waiting for the key of a new binding.
    bool IsCapturing() const { return m_Keybindings.IsCapturing(); }

    OptionsMenuRequests Update(const OptionsMenuContext& context);
    /// Whether the options themselves are open, not just the pause menu.
    bool IsInOptions() const { return m_Open && m_InOptions; }
    /// In a line of the options, until the player goes on.
    void ShowMessage(std::string text, bool warning = false) { m_State.ShowMessage(std::move(text), warning); }

    Engine::UI::Screen& GetScreen() { return m_InOptions ? m_Options : m_Pause; }

private:
    void BindPause(Engine::UI::Screen& screen);
    void BindOptions(Engine::UI::Screen& screen);
    void Leave(std::function<void()> leave);
    void SelectTab(int tab);
    void StepTab(int step);
    void JumpToTab(int tab);
    std::string TabTitle(int tab);
    void Refresh();
    void RebuildList();
    void ShowResetConfirmation();
    void ResetTab(int tab);

    OptionsState m_State;
    OptionsDialog m_Dialog{m_State};
    OptionsPages m_Pages{m_State};
    OptionsKeybindings m_Keybindings{m_State, m_Dialog};
    Engine::UI::Screen m_Pause{"PauseMenu"}, m_Options{"Options"};
    bool m_Open = false;
    bool m_InOptions = false; ///< Not on the pause menu.
    int m_BuiltTab = -1;      ///< Whose rows stand in the list.
};
