#pragma once

#include "Controls/CameraTuning.h"
#include "Controls/GameSettings.h"
#include "Core/HardwareProfile.h"
#include "Menus/OptionsRows.h"
#include "UI/System.h"

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
struct AudioSettings;
struct GpuAdapterId;
class Window;
} // namespace Engine

/// What the options show and edit. The game fills it for every frame; what is null is missing in this run.
struct OptionsMenuContext {
    struct Profile {
        std::string Name, Description;
    };

    std::string_view Unfinished; ///< What ends when the player leaves: "mission". Empty: he may go without a question.

    GameSettings* Settings = nullptr;
    Engine::AudioSettings* Audio = nullptr;
    Engine::InputSystem* Input = nullptr;

    Engine::Window* Window = nullptr;
    bool WindowLocked = false; ///< The run needs the window as it is.
    std::span<const Engine::GpuAdapterId> Adapters;
    Engine::AdapterIdentity PreferredAdapter; ///< For the next start.
    const Engine::GraphicsPresetSelector* Presets = nullptr;
    bool HasRaytracing = false, HasHdrOutput = false;
    bool* ShowPerformance = nullptr; ///< The engine's overlay with the frame rate.

    std::vector<Profile> Profiles; ///< Those that the player may choose.
    int CurrentProfile = 0, DefaultProfile = 0;
    std::string ProfileName;
    bool IsClassic = false;
    std::vector<std::string> ProfileActions; ///< That the current profile binds.
    std::optional<CameraTuning> Camera;      ///< The current profile's.

    int PadCount = 0;
    Engine::PadStyle PadStyle = Engine::PadStyle::Xbox;
    const Engine::GamepadState* Pad = nullptr;
    std::string PadName;
    std::string PadInput; ///< How pads are read.
};

/// What the game does for the menu after a frame.
struct OptionsMenuRequests {
    bool Resume = false;
    bool MainMenu = false;       ///< Leave the game.
    bool BackToFrontEnd = false; ///< The options were opened from there.
    bool Quit = false, ReportProblem = false;
    bool Benchmark = false;                         ///< Measure the game's speed.
    std::optional<Engine::AdapterIdentity> Adapter; ///< For the next start; empty is automatic.
    std::optional<Engine::GraphicsPreset> Preset;
    std::optional<int> Profile; ///< An index into the context's profiles.
    bool SettingsChanged = false, BindingsChanged = false;
};

/// The pause menu and the options. The game opens them, calls Update every frame while they are open, and does what the
/// requests ask.
class OptionsMenu {
public:
    enum Tab : int {
        TabGame,
        TabGameplay,
        TabControls,
        TabKeybindings,
        TabController,
        TabCamera,
        TabHud,
        TabAccessibility,
        TabAudio,
        TabDisplay,
        TabGraphics,
        TabAi,
        kTabs
    };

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
    bool IsFromMainMenu() const { return m_FromMainMenu; }
    /// Waiting for the key of a new binding.
    bool IsCapturing() const { return m_Rebind.has_value(); }

    OptionsMenuRequests Update(const OptionsMenuContext& context);

    Engine::UI::Screen& GetScreen() { return m_InOptions ? m_Options : m_Pause; }

private:
    struct Rebind {
        std::string Action;
        int Index = -1; ///< -1 adds one.
        bool Pad = false;
        float TimeLeft = 6;
    };
    /// What the pages were built for; another value builds them again.
    struct Seen {
        int Width = 0, Height = 0;
        bool Fullscreen = false;
        int PadCount = -1;
        Engine::PadStyle PadStyle = Engine::PadStyle::Xbox;
        std::string PadName;

        bool operator==(const Seen&) const = default;
    };

    // ---- Screens (OptionsMenu.cpp) ----

    void BindPause(Engine::UI::Screen& screen);
    void BindOptions(Engine::UI::Screen& screen);
    void BindDialog(Engine::UI::Screen& screen);
    void SelectTab(int tab);
    void StepTab(int step);
    void JumpToTab(int tab);
    std::string TabTitle(int tab);
    void Refresh();
    void RebuildList();
    Seen Look() const;
    void ShowMessage(std::string text, bool warning = false);
    void OpenDialog(std::string message, std::string confirm, std::function<void()> action);
    void CloseDialog();
    void Leave(std::function<void()> leave);
    void ShowResetConfirmation();
    void ResetTab(int tab);

    // ---- The pages (OptionsPages.cpp, OptionsEnginePages.cpp) ----

    void BuildList(Engine::UI::Widget& list);
    const OptionsMenuContext::Profile* CurrentProfile() const;
    void BuildGame(OptionsRows& rows);
    void BuildGameplay(OptionsRows& rows);
    void BuildControls(OptionsRows& rows);
    void BuildController(OptionsRows& rows);
    void BuildCamera(OptionsRows& rows);
    void BuildHud(OptionsRows& rows);
    void BuildAccessibility(OptionsRows& rows);
    void BuildAudio(OptionsRows& rows);
    void BuildDisplay(OptionsRows& rows);
    void BuildWindowRows(OptionsRows& rows);
    void BuildFrameRateRows(OptionsRows& rows);
    void BuildAdapterRows(OptionsRows& rows);
    void BuildPerformanceRows(OptionsRows& rows);
    void BuildGraphics(OptionsRows& rows);
    void BuildPresetRows(OptionsRows& rows);
    void BuildAi(OptionsRows& rows);
    void AddPaletteRow(OptionsRows& rows, std::string_view id);
    std::string Text(std::string_view id, const std::vector<std::string>& arguments = {});

    // ---- Rebinding (OptionsKeybindings.cpp) ----

    void BuildKeybindings(Engine::UI::Widget& list);
    bool IsListed(const Engine::InputAction& action) const;
    bool IsProfileAction(const Engine::InputAction& action) const;
    void AddBindingRow(Engine::UI::Widget& list, const Engine::InputAction& action);
    void AddBindingCell(Engine::UI::Widget& row, const Engine::InputAction& action, bool pad);
    void BeginRebind(const std::string& action, int index, bool pad, bool axis);
    void UpdateRebind(float dt);
    void StoreBinding(const Rebind& rebind, const Engine::InputBinding& binding);
    void RemoveBinding(const std::string& action, int index);
    void ResetActionBindings(const std::string& action);
    void BindingsChanged();
    std::string BindingName(const Engine::InputBinding& binding);

    Engine::UI::System* m_Ui = nullptr;
    Engine::UI::Screen m_Pause{"PauseMenu"}, m_Options{"Options"}, m_Dialog{"Dialog"};
    OptionsMenuContext m_Context; ///< Of the last frame.
    OptionsMenuRequests m_Requests;

    bool m_Open = false;
    bool m_InOptions = false; ///< Not on the pause menu.
    bool m_FromMainMenu = false;
    bool m_Dirty = true; ///< The page has to be built again.
    int m_Tab = 0;
    int m_BuiltTab = -1;     ///< Whose rows stand in the list.
    std::string m_NextFocus; ///< On the page when it is built again; empty: as before.
    Seen m_Seen;
    std::optional<Seen> m_LoggedPad;
    std::vector<OptionsRows::Condition> m_Conditions;
    std::optional<Engine::AdapterIdentity> m_PendingAdapter; ///< Until the game has taken it over.

    std::optional<Rebind> m_Rebind;
    std::string m_Message;
    bool m_MessageIsWarning = false;

    struct Dialog {
        std::string Message;
        std::string Confirm; ///< Empty: nothing to answer, it only waits.
        std::function<void()> Action;
    };
    std::optional<Dialog> m_DialogState;
};

/// The name of an options page, as ParseOptionsTab reads it.
std::string_view OptionsTabName(int tab);
