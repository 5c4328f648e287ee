#include "Menus/OptionsMenu.h"

#include "Audio/AudioSettings.h"
#include "Core/Paths.h"
#include "Input/Window.h"
#include "Mech/GameLog.h"
#include "Menus/MenuNames.h"
#include "UI/LayoutFile.h"

#include <algorithm>

using namespace Engine::UI;

namespace {

constexpr const char* kLayout = "UI/Layouts/TarvekOptions.json";

/// A title with "@" is a text's id.
constexpr std::array<std::string_view, kOptionsTabs> kTabTitles{"@options.tab.game",
                                                                "Gameplay",
                                                                "Controls",
                                                                "Keybindings",
                                                                "Controller",
                                                                "Camera",
                                                                "HUD",
                                                                "Accessibility",
                                                                "@options.tab.audio",
                                                                "@options.tab.display",
                                                                "@options.tab.graphics",
                                                                "AI"};

void OnClick(Screen& screen, std::string_view id, std::function<void()> action) {
    if (Widget* widget = screen.Find(id)) widget->OnClick = std::move(action);
}

} // namespace

void OptionsMenu::Initialize(System& ui) {
    m_State.Ui = &ui;
    m_Pages.OnJump = [this](int tab) { JumpToTab(tab); };
    m_Pause.Binder = [this](Screen& screen) { BindPause(screen); };
    m_Options.Binder = [this](Screen& screen) { BindOptions(screen); };
    m_Options.OnTabStep = [this](int step) { StepTab(step); };
    ui.LoadLayout(m_Pause);
    m_Dialog.LoadLayout();

    const std::filesystem::path path = Engine::FindAssetPath(kLayout);
    std::string error = fmt::format("no Assets/{}", kLayout);
    if (!path.empty() && LoadLayoutFile(m_Options, path, &error)) return;
    Engine::Log(Engine::LogLevel::Error, Engine::LogCategory::UI,
                "Layout TarvekOptions not loaded ({}): the engine's Options layout", error);
    ui.LoadLayout(m_Options);
}

// ---- Opening and leaving ----

void OptionsMenu::Open(int tab) {
    m_Open = true;
    m_State.FromMainMenu = false;
    m_InOptions = tab >= 0;
    if (m_InOptions) {
        tab = std::min(tab, kOptionsTabs - 1);
        if (tab != m_State.Tab) m_State.Message.clear();
        m_State.Tab = tab;
        m_BuiltTab = -1;
        m_Options.SetFocus(nullptr);
    }
    m_Pause.SetFocus(nullptr);
    m_State.Dirty = true;
    LogGame("Menu: {}", m_InOptions ? fmt::format("options ({})", OptionsTabName(m_State.Tab)) : "paused");
}

void OptionsMenu::OpenFromMainMenu() {
    m_Open = m_State.FromMainMenu = m_InOptions = m_State.Dirty = true;
    if (m_State.Tab != TabGame) m_State.Message.clear();
    m_State.Tab = TabGame;
    m_BuiltTab = -1;
    m_Options.SetFocus(nullptr);
    LogGame("Menu: options ({}) from the main menu", OptionsTabName(m_State.Tab));
}

void OptionsMenu::Close() {
    if (!m_Open) return;
    m_Keybindings.Abandon();
    m_Dialog.Close();
    m_Open = m_InOptions = m_State.FromMainMenu = false;
    LogGame("Menu: closed");
}

bool OptionsMenu::Back() {
    if (!m_Open) return false;
    if (m_Keybindings.IsCapturing() && m_State.Context.Input) {
        m_Keybindings.Cancel();
    } else if (m_Dialog.IsOpen()) {
        m_Dialog.Close();
    } else if (!m_InOptions) {
        Close();
        m_State.Requests.Resume = true;
    } else if (m_State.FromMainMenu) {
        Close();
        m_State.Requests.BackToFrontEnd = true;
    } else {
        m_InOptions = false;
        m_State.Message.clear();
        m_Pause.SetFocus("options");
    }
    return true;
}

// ---- Connecting the screens ----

void OptionsMenu::BindPause(Screen& screen) {
    OnClick(screen, "resume", [this] {
        Close();
        m_State.Requests.Resume = true;
    });
    OnClick(screen, "options", [this] {
        m_InOptions = m_State.Dirty = true;
        m_BuiltTab = -1;
        m_Options.SetFocus(nullptr);
    });
    OnClick(screen, "report", [this] { m_State.Requests.ReportProblem = true; });
    OnClick(screen, "quit", [this] { Leave([this] { m_State.Requests.Quit = true; }); });
    OnClick(screen, "mainMenu", [this] {
        Leave([this] {
            Close();
            m_State.Requests.MainMenu = true;
        });
    });
    // A layout may have rows that this game has no use for.
    for (const char* id : {"saveGame", "loadGame"})
        if (Widget* widget = screen.Find(id)) widget->Visible = false;
}

void OptionsMenu::BindOptions(Screen& screen) {
    constexpr int kTabsInRow = 6;
    if (Widget* tabs = screen.Find("tabs")) {
        tabs->ClearChildren();
        Widget* row = nullptr;
        for (int tab = 0; tab < kOptionsTabs; ++tab) {
            if (tab % kTabsInRow == 0) row = AddHorizontalStack(*tabs, "tabs");
            Widget* button = AddButton(
                *row, fmt::format("tab.{}", tab), TabTitle(tab), [this, tab] { SelectTab(tab); }, "tab");
            button->Grow = 1;
            button->Selected = tab == m_State.Tab;
        }
    }
    OnClick(screen, "back", [this] { Back(); });
    OnClick(screen, "resetTab", [this] { ShowResetConfirmation(); });
    m_State.Dirty = true;
}

/// Nobody loses what he has begun by one wrong key.
void OptionsMenu::Leave(std::function<void()> leave) {
    if (m_State.Context.Unfinished.empty()) return leave();
    m_Dialog.Open(fmt::format("The {} isn't finished. Leave it?", m_State.Context.Unfinished), "Leave",
                  std::move(leave));
}

// ---- Tabs ----

std::string OptionsMenu::TabTitle(int tab) {
    return std::string(m_State.Ui->GetContext().Resolve(kTabTitles[static_cast<std::size_t>(tab)]));
}

void OptionsMenu::SelectTab(int tab) {
    if (tab == m_State.Tab) return;
    m_State.Tab = tab;
    m_State.Dirty = true;
    m_State.Message.clear();
}

void OptionsMenu::StepTab(int step) {
    if (m_Dialog.IsOpen() || m_Keybindings.IsCapturing()) return;
    JumpToTab((m_State.Tab + step + kOptionsTabs) % kOptionsTabs);
}

/// The page chooses its own focus.
void OptionsMenu::JumpToTab(int tab) {
    SelectTab(tab);
    m_Options.SetFocus(nullptr);
}

void OptionsMenu::ShowResetConfirmation() {
    m_Dialog.Open(fmt::format("Reset the {} tab to its defaults?", TabTitle(m_State.Tab)), "Reset",
                  [this, tab = m_State.Tab] { ResetTab(tab); });
}

void ResetSettings(GameSettings& settings, int tab) {
    const GameSettings defaults;
    PlayerOptions& options = settings.Options;
    switch (tab) {
    case TabGame:
        settings.CameraShake = defaults.CameraShake;
        settings.SkipIntros = defaults.SkipIntros;
        break;
    case TabGameplay:
        options.Gameplay = {};
        break;
    case TabCamera:
        options.Camera = {};
        break;
    case TabHud:
        options.Hud = {};
        break;
    case TabAccessibility:
        options.Accessibility = {};
        settings.CameraShake = defaults.CameraShake;
        break;
    case TabDisplay:
        settings.Render.Vsync = defaults.Render.Vsync;
        settings.Render.FrameRateCap = defaults.Render.FrameRateCap;
        settings.Render.HdrOutput = defaults.Render.HdrOutput;
        settings.Render.PaperWhiteNits = defaults.Render.PaperWhiteNits;
        break;
    case TabAi:
        settings.Ai = defaults.Ai;
        break;
    default:
        break;
    }
}

void OptionsMenu::ResetTab(int tab) {
    ResetSettings(*m_State.Context.Settings, tab);
    switch (tab) {
    case TabControls:
        m_State.Requests.Profile = m_State.Context.DefaultProfile;
        break;
    case TabKeybindings:
        m_Keybindings.ResetAll();
        break;
    case TabAudio:
        if (!m_State.Context.Audio) break;
        m_State.Context.Audio->Volume = Engine::AudioSettings().Volume;
        m_State.Context.Audio->Muted = {};
        break;
    case TabGraphics:
        m_State.Requests.Preset = Engine::GraphicsPreset::Auto;
        break;
    default:
        break;
    }
    const bool isEngineTab = tab == TabAudio || tab == TabDisplay || tab == TabGraphics;
    if (!isEngineTab && tab != TabControls && tab != TabKeybindings) m_State.Requests.SettingsChanged = true;
    m_State.ShowMessage(fmt::format("{}: back to the defaults", TabTitle(tab)));
    LogGame("Options: {} tab reset to the defaults", OptionsTabName(tab));
}

// ---- The frame ----

OptionsMenuRequests OptionsMenu::Update(const OptionsMenuContext& context) {
    m_State.Context = context;
    if (m_Open && m_InOptions) {
        m_Keybindings.UpdateRebind(m_State.Ui->GetContext().FrameTime);
        Refresh();
        m_State.Ui->UpdateScreen(m_Options, !m_Dialog.IsOpen());
    } else if (m_Open) {
        m_Pause.EnsureFocus();
        m_State.Ui->UpdateScreen(m_Pause, !m_Dialog.IsOpen());
    }
    if (m_Open) m_Dialog.Update();
    return std::exchange(m_State.Requests, {});
}

void OptionsMenu::Refresh() {
    if (Widget* tabs = m_Options.Find("tabs")) {
        int index = 0;
        for (const auto& row : tabs->GetChildren())
            for (const auto& button : row->GetChildren()) button->Selected = index++ == m_State.Tab;
    }
    const bool usesPad = m_State.Context.Input && m_State.Context.Input->UsingPad;
    if (auto* hint = m_Options.Find<TextWidget>("tabHint"))
        hint->SetText(usesPad ? "@options.tabHintPad" : "@options.tabHintKeys");
    if (Widget* reset = m_Options.Find("resetTab")) {
        reset->Visible = m_State.Tab != TabController;
        reset->Enabled = !m_Keybindings.IsCapturing();
    }
    if (auto* message = m_Options.Find<TextWidget>("message")) {
        message->SetText(fmt::format("<c={}>{}</c>", m_State.MessageIsWarning ? "warn" : "good", m_State.Message));
        message->Visible = !m_State.Message.empty();
    }

    m_Pages.WatchDevices();
    if (std::exchange(m_State.Dirty, false)) RebuildList();
    m_Pages.EnableRows();
}

void OptionsMenu::RebuildList() {
    Widget* list = m_Options.Find("list");
    if (!list) return;
    list->ClearChildren();
    if (std::exchange(m_BuiltTab, m_State.Tab) != m_State.Tab) list->SetScrollOffset(0);
    m_Pages.BuildList(*list);
    if (m_State.Tab == TabKeybindings) m_Keybindings.BuildKeybindings(*list);
    m_Pages.EnableRows();

    if (m_Keybindings.IsCapturing()) return; // nothing takes the focus now: it comes back to the same binding

    Widget* focus = m_Options.GetFocus();
    const std::string id = m_State.NextFocus.empty() ? m_Options.GetFocusId() : std::exchange(m_State.NextFocus, {});
    if (!focus && !id.empty()) focus = m_Options.Find(id);
    if (!focus || !focus->IsFocusable()) {
        std::vector<Widget*> rows;
        list->CollectFocusable(rows);
        if (rows.empty()) return m_Options.SetFocus(fmt::format("tab.{}", m_State.Tab));
        focus = rows.front();
    }
    m_Options.SetFocus(focus);
}
