#pragma once

#include "Input/InputDevices.h"
#include "Input/InputSystem.h"
#include "UI/PaintContext.h"
#include "UI/Screen.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace Engine::UI {

/// The pointer as the window last reported it, in pixels of the view.
struct PointerState {
    bool Valid = false; ///< Over the view, and not over a debug window.
    float X = 0, Y = 0;
    bool PrimaryDown = false, PrimaryClicked = false, PrimaryReleased = false;
    bool SecondaryDown = false, SecondaryClicked = false;
    float Wheel = 0; ///< Notches.
};

struct FrameDesc {
    const InputDevices& Devices;
    const InputSystem& Input;
    PointerState Pointer;
    float FrameTime = 0; ///< Seconds.
    float Width = 0, Height = 0;
    // False while one of the engine's own windows is open.
    bool PointerAllowed = true, NavigationAllowed = true;
};

/// Where the UI's data lies. What is missing is empty.
struct UiFolders {
    std::filesystem::path Theme;             ///< The file; layouts lie beside it, in the folder "Layouts".
    std::vector<std::filesystem::path> Text; ///< The engine's first, so that the game's texts override them.

    static UiFolders Find();
};

struct FrameStatistics {
    std::size_t Vertices = 0, Indices = 0, Commands = 0;
    int Screens = 0, Reloads = 0;
};

/// The game's user interface: fonts, theme, texts and the frame's draw list. Each frame, in this order: BeginFrame;
/// UpdateScreen for what is shown, and whatever else draws through the context; Render. Main thread only.
class System {
public:
    /// The output must outlive the system. Without a window, a layout unit is a pixel of a 1080-line picture. Throws
    /// std::runtime_error when the machine has no fonts.
    explicit System(Output& output, Platform::Window* window = nullptr, UiFolders folders = UiFolders::Find());
    ~System();
    System(const System&) = delete;
    System& operator=(const System&) = delete;

    void BeginFrame(const FrameDesc& frame);
    bool LoadLayout(Screen& screen);
    /// Screens cover those updated before them; only the topmost one should be interactive.
    void UpdateScreen(Screen& screen, bool interactive);
    /// Hands the frame to the output.
    void Render();

    /// "en", "pseudo" or a language of the string tables. False when there were problems; English fills the gaps.
    bool SelectLanguage(std::string_view code);
    /// Another variant of the theme's colours, such as "colorblind". False when the theme has none of that name.
    bool SetPalette(std::string_view name);
    /// Has every screen bound and every text laid out again.
    void RequestRebind() { ++m_Context.TextRevision; }

    PaintContext& GetContext() { return m_Context; }
    FontSet& GetFonts() { return m_Fonts; }
    Theme& GetTheme() { return m_Theme; }
    TextTables& GetTexts() { return m_Texts; }
    DrawList& GetDrawList() { return m_DrawList; }
    const KeyColors& GetKeyColors() const { return m_Context.Hooks.Keys; }
    /// Of this frame, as the screens see it.
    const PointerState& GetPointer() const { return m_Record.Pointer; }
    /// Whether the player moves through the menus by keys or pad in this frame.
    bool IsNavigating() const { return m_Record.Horizontal != 0 || m_Record.Vertical != 0 || m_Record.Activate; }
    const FrameStatistics& GetStatistics() const { return m_Statistics; }

    std::function<void(std::string_view sound)> PlaySound; ///< "MenuClick" and "MenuTick".
    float UserScale = 1;                                   ///< The player's text size, for the whole UI.
    float LeftInset = 0, RightInset = 0;                   ///< Pixels at the sides that screens leave to others.
    float DpiScaleOverride = 0;                            ///< 0: the window's.
    bool HotReload = true;                                 ///< Follow changes of theme, texts and layouts.

private:
    /// What the devices ask of the interactive screen this frame.
    struct InputRecord {
        PointerState Pointer;
        bool PointerMoved = false;
        int Horizontal = 0, Vertical = 0; ///< -1 is left and up.
        bool Activate = false, Clear = false;
        int Tab = 0;
    };
    struct Repeat {
        bool Held = false;
        float Timer = 0;
    };

    float ComputeScale(float width, float height);
    void LoadTheme();
    void RefreshKeyColors();
    void PollChangedFiles(float frameTime);
    std::vector<std::filesystem::file_time_type> TextFileTimes() const;
    void PollLayout(Screen& screen);
    void Layout(Widget& root);

    void GatherInput(const FrameDesc& frame);
    void GatherNavigation(const FrameDesc& frame);

    /// Input goes by the places of the widgets, so new ones need theirs first.
    void PlaceNewWidgets(Screen& screen);
    void HandleInput(Screen& screen);
    /// True when the frame's input is used up.
    bool HandlePointer(Screen& screen);
    bool HandleStep(Screen& screen);
    /// Shows what no focus leads to, such as a closing hint. False at the end of the list.
    bool ScrollOn(Widget& list, int direction);
    bool ReadOn(Screen& screen, const Widget& from, const Widget* next);
    void HandleButtons(Screen& screen);
    void Animate(Widget& widget);

    Output& m_Output;
    Platform::Window* m_Window;
    FontSet m_Fonts;
    Theme m_Theme;
    TextTables m_Texts;
    DrawList m_DrawList;
    PaintContext m_Context;

    UiFolders m_Folders;
    std::filesystem::file_time_type m_ThemeTime{};
    std::string m_Language; ///< As it was asked for, also while its file is broken and the texts are English.
    std::vector<std::filesystem::file_time_type> m_TextTimes;
    float m_ReloadTime = 0;

    Platform::Rect m_WindowArea; ///< For which the scale was asked.
    float m_DpiScale = 1;

    const InputSystem* m_Input = nullptr; ///< Of the frame.
    InputRecord m_Record;
    std::array<Repeat, 4> m_Repeats{}; ///< Up, down, left, right.
    std::uint32_t m_PadButtons = 0;    ///< Of the last frame.
    Point m_PointerPlace{-1, -1};
    int m_LastUsingPad = -1, m_LastPadStyle = -1;
    bool m_WasCapturing = false;
    bool m_HadScreen = false; ///< Whether the last frame had one to move about in.
    FrameStatistics m_Statistics;
};

} // namespace Engine::UI
