#pragma once

#include "Menus/OptionsRows.h"
#include "Menus/OptionsState.h"

#include <functional>

/// The rows of the options' pages, but for the keybindings. They show and edit the player's values themselves.
class OptionsPages {
public:
    explicit OptionsPages(OptionsState& state) : m_State(state) {}

    /// Fills an empty list with the rows of the state's tab.
    void BuildList(Engine::UI::Widget& list);
    /// A window or a pad that has changed asks for a new page.
    void WatchDevices();
    /// Some rows can be used only while others are on.
    void EnableRows();

    /// A row opens another tab.
    std::function<void(int tab)> OnJump;

private:
    /// What the page was built for besides the player's values.
    struct Devices {
        int Width = 0, Height = 0;
        bool Fullscreen = false;
        int PadCount = -1;
        Engine::PadStyle PadStyle = Engine::PadStyle::Xbox;
        std::string PadName;

        bool operator==(const Devices&) const = default;
    };
    Devices LookAtDevices() const;
    const OptionsMenuContext::Profile* ChosenProfile() const;

    // ---- The game's settings (OptionsPages.cpp) ----

    void BuildGame(OptionsRows& rows);
    void BuildGameplay(OptionsRows& rows);
    void BuildControls(OptionsRows& rows);
    void BuildController(OptionsRows& rows);
    void BuildCamera(OptionsRows& rows);
    void BuildHud(OptionsRows& rows);
    void BuildAccessibility(OptionsRows& rows);
    void AddPaletteRow(OptionsRows& rows, std::string_view id);

    // ---- The engine's settings (OptionsEnginePages.cpp) ----

    void BuildAudio(OptionsRows& rows);
    void BuildDisplay(OptionsRows& rows);
    void BuildWindowRows(OptionsRows& rows);
    void BuildFrameRateRows(OptionsRows& rows);
    void BuildAdapterRows(OptionsRows& rows);
    void BuildPerformanceRows(OptionsRows& rows);
    void BuildGraphics(OptionsRows& rows);
    void BuildPresetRows(OptionsRows& rows);
    void BuildAi(OptionsRows& rows);

    OptionsState& m_State;
    std::vector<OptionsRows::Condition> m_Conditions;
    Devices m_Devices;
    std::optional<Devices> m_LoggedPad;
    std::optional<Engine::AdapterIdentity> m_PendingAdapter; ///< Until the game has taken it over.
};
