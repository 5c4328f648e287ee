#include "Menus/OptionsMenu.h"

#include "Audio/AudioSettings.h"
#include "Core/Paths.h"
#include "Input/Window.h"
#include "Mech/GameLog.h"
#include "UI/LayoutFile.h"

#include <algorithm>

using namespace Engine::UI;

namespace {

constexpr const char* kLayout = "UI/Layouts/TarvekOptions.json";

struct TabText {
    std::string_view Name, Title; ///< A title with "@" is a text's id.
};
constexpr std::array<TabText, OptionsMenu::kTabs> kTabTable{{{"game", "@options.tab.game"},
                                                             {"gameplay", "Gameplay"},
                                                             {"controls", "Controls"},
                                                             {"keybindings", "Keybindings"},
                                                             {"controller", "Controller"},
                                                             {"camera", "Camera"},
                                                             {"hud", "HUD"},
                                                             {"accessibility", "Accessibility"},
                                                             {"audio", "@options.tab.audio"},
                                                             {"display", "@options.tab.display"},
                                                             {"graphics", "@options.tab.graphics"},
                                                             {"ai", "AI"}}};

const TabText& TabAt(int tab) {
    return kTabTable[static_cast<std::size_t>(tab < 0 || tab >= OptionsMenu::kTabs ? OptionsMenu::kTabs - 1 : tab)];
}

void OnClick(Screen& screen, std::string_view id, std::function<void()> action) {
    if (Widget* widget = screen.Find(id)) widget->OnClick = std::move(action);
}

} // namespace

std::string_view OptionsTabName(int tab) {
    return kTabTable[static_cast<std::size_t>(std::clamp(tab, 0, OptionsMenu::kTabs - 1))].Name;
}

void OptionsMenu::Initialize(System& ui) {
    m_Ui = &ui;
    m_Pause.Binder = [this](Screen& screen) { BindPause(screen); };
    m_Options.Binder = [this](Screen& screen) { BindOptions(screen); };
    m_Options.OnTabStep = [this](int step) { StepTab(step); };
    m_Dialog.Binder = [this](Screen& screen) { BindDialog(screen); };
    ui.LoadLayout(m_Pause);
    ui.LoadLayout(m_Dialog);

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
    m_FromMainMenu = false;
    m_InOptions = tab >= 0;
    if (m_InOptions) {
        tab = std::min(tab, kTabs - 1);
        if (tab != m_Tab) m_Message.clear();
        m_Tab = tab;
        m_BuiltTab = -1;
        m_Options.SetFocus(nullptr);
    }
    m_Pause.SetFocus(nullptr);
    m_Dirty = true;
    LogGame("Menu: {}", m_InOptions ? fmt::format("options ({})", TabAt(m_Tab).Name) : "paused");
}

void OptionsMenu::OpenFromMainMenu() {
    m_Open = m_FromMainMenu = m_InOptions = m_Dirty = true;
    if (m_Tab != TabGame) m_Message.clear();
    m_Tab = TabGame;
    m_Options.SetFocus(nullptr);
    LogGame("Menu: options ({}) from the main menu", TabAt(m_Tab).Name);
}

void OptionsMenu::Close() {
    if (!m_Open) return;
    if (m_Rebind && m_Context.Input) m_Context.Input->StopCapture();
    m_Rebind.reset();
    m_DialogState.reset();
    m_Open = m_InOptions = m_FromMainMenu = false;
    LogGame("Menu: closed");
}

bool OptionsMenu::Back() {
    if (!m_Open) return false;
    if (m_Rebind && m_Context.Input) {
        m_Context.Input->StopCapture(); // the next frame says that it is cancelled
    } else if (m_DialogState) {
        CloseDialog();
    } else if (!m_InOptions) {
        Close();
        m_Requests.Resume = true;
    } else if (m_FromMainMenu) {
        Close();
        m_Requests.BackToFrontEnd = true;
    } else {
        m_InOptions = false;
        m_Message.clear();
        m_Pause.SetFocus("options");
    }
    return true;
}

// ---- Connecting the screens ----

void OptionsMenu::BindPause(Screen& screen) {
    OnClick(screen, "resume", [this] {
        Close();
        m_Requests.Resume = true;
    });
    OnClick(screen, "options", [this] {
        m_InOptions = m_Dirty = true;
        m_BuiltTab = -1;
        m_Options.SetFocus(nullptr);
    });
    OnClick(screen, "report", [this] { m_Requests.ReportProblem = true; });
    OnClick(screen, "quit", [this] { Leave([this] { m_Requests.Quit = true; }); });
    OnClick(screen, "mainMenu", [this] {
        Leave([this] {
            Close();
            m_Requests.MainMenu = true;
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
        for (int tab = 0; tab < kTabs; ++tab) {
            if (tab % kTabsInRow == 0) row = AddHorizontalStack(*tabs, "tabs");
            AddButton(
                *row, fmt::format("tab.{}", tab), TabTitle(tab), [this, tab] { SelectTab(tab); }, "tab")
                ->Grow = 1;
        }
    }
    OnClick(screen, "back", [this] { Back(); });
    OnClick(screen, "resetTab", [this] { ShowResetConfirmation(); });
    m_Dirty = true;
}

void OptionsMenu::BindDialog(Screen& screen) {
    const bool asks = m_DialogState && !m_DialogState->Confirm.empty();
    if (auto* message = screen.Find<TextWidget>("message"))
        message->SetText(m_DialogState ? m_DialogState->Message : "");
    if (auto* confirm = screen.Find<ButtonWidget>("confirm")) {
        confirm->SetText(asks ? m_DialogState->Confirm : "");
        confirm->Visible = asks;
        confirm->OnClick = [this] {
            const std::function<void()> action = m_DialogState ? m_DialogState->Action : nullptr;
            CloseDialog();
            if (action) action();
        };
    }
    if (Widget* cancel = screen.Find("cancel")) {
        cancel->Visible = asks;
        cancel->OnClick = [this] { CloseDialog(); };
    }
}

void OptionsMenu::OpenDialog(std::string message, std::string confirm, std::function<void()> action) {
    m_DialogState = Dialog{std::move(message), std::move(confirm), std::move(action)};
    BindDialog(m_Dialog);
    m_Dialog.SetFocus(nullptr);
    m_Dialog.EnsureFocus();
}

void OptionsMenu::CloseDialog() {
    m_DialogState.reset();
    m_Dirty = true;
}

/// Nobody loses what he has begun by one wrong key.
void OptionsMenu::Leave(std::function<void()> leave) {
    if (m_Context.Unfinished.empty()) return leave();
    OpenDialog(fmt::format("The {} isn't finished. Leave it?", m_Context.Unfinished), "Leave", std::move(leave));
}

// ---- Tabs ----

std::string OptionsMenu::TabTitle(int tab) {
    return std::string(m_Ui->GetContext().Resolve(TabAt(tab).Title));
}

void OptionsMenu::SelectTab(int tab) {
    if (tab == m_Tab) return;
    m_Tab = tab;
    m_Dirty = true;
    m_Message.clear();
}

void OptionsMenu::StepTab(int step) {
    if (m_DialogState || m_Rebind) return;
    JumpToTab((m_Tab + step + kTabs) % kTabs);
}

/// The page chooses its own focus.
void OptionsMenu::JumpToTab(int tab) {
    SelectTab(tab);
    m_Options.SetFocus(nullptr);
}

void OptionsMenu::ShowResetConfirmation() {
    OpenDialog(fmt::format("Reset the {} tab to its defaults?", TabTitle(m_Tab)), "Reset",
               [this, tab = m_Tab] { ResetTab(tab); });
}

void OptionsMenu::ResetTab(int tab) {
    GameSettings& settings = *m_Context.Settings;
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
    case TabControls:
        m_Requests.Profile = m_Context.DefaultProfile;
        break;
    case TabKeybindings:
        if (!m_Context.Input) break;
        m_Context.Input->ResetBindings();
        BindingsChanged();
        LogGame("Options: every binding back to the {} profile's", m_Context.ProfileName);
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
    case TabAudio:
        if (!m_Context.Audio) break;
        m_Context.Audio->Volume = Engine::AudioSettings().Volume;
        m_Context.Audio->Muted = {};
        break;
    case TabDisplay:
        settings.Render.Vsync = defaults.Render.Vsync;
        settings.Render.FrameRateCap = defaults.Render.FrameRateCap;
        settings.Render.HdrOutput = defaults.Render.HdrOutput;
        settings.Render.PaperWhiteNits = defaults.Render.PaperWhiteNits;
        break;
    case TabGraphics:
        m_Requests.Preset = Engine::GraphicsPreset::Auto;
        break;
    case TabController:
        break;
    default:
        settings.Ai = AiTier::Auto;
    }
    const bool isEngineTab = tab == TabAudio || tab == TabDisplay || tab == TabGraphics;
    if (!isEngineTab && tab != TabControls && tab != TabKeybindings) m_Requests.SettingsChanged = true;
    ShowMessage(fmt::format("{}: back to the defaults", TabTitle(tab)));
    LogGame("Options: {} tab reset to the defaults", TabAt(tab).Name);
}

void OptionsMenu::ShowMessage(std::string text, bool warning) {
    m_Message = std::move(text);
    m_MessageIsWarning = warning;
    m_Dirty = true;
}

// ---- The frame ----

OptionsMenuRequests OptionsMenu::Update(const OptionsMenuContext& context) {
    m_Context = context;
    if (m_PendingAdapter && m_PendingAdapter->Name == context.PreferredAdapter.Name &&
        m_PendingAdapter->VendorId == context.PreferredAdapter.VendorId &&
        m_PendingAdapter->DeviceId == context.PreferredAdapter.DeviceId)
        m_PendingAdapter.reset();

    const bool hadDialog = m_DialogState.has_value(); // the key that opens one must not answer it
    if (m_Open && m_InOptions) {
        if (m_Rebind) UpdateRebind(m_Ui->GetContext().FrameTime);
        Refresh();
        m_Ui->UpdateScreen(m_Options, !m_DialogState);
    } else if (m_Open) {
        m_Pause.EnsureFocus();
        m_Ui->UpdateScreen(m_Pause, !m_DialogState);
    }
    if (m_Open && m_DialogState) m_Ui->UpdateScreen(m_Dialog, hadDialog && !m_DialogState->Confirm.empty());
    return std::exchange(m_Requests, {});
}

OptionsMenu::Seen OptionsMenu::Look() const {
    Seen seen;
    if (const Engine::Window* window = m_Context.Window; window && m_Tab == TabDisplay) {
        seen.Width = window->GetWidth();
        seen.Height = window->GetHeight();
        seen.Fullscreen = window->IsFullscreen();
    }
    if (m_Tab == TabController) {
        seen.PadCount = m_Context.PadCount;
        seen.PadStyle = m_Context.PadStyle;
        seen.PadName = m_Context.PadName;
    }
    return seen;
}

void OptionsMenu::Refresh() {
    if (Widget* tabs = m_Options.Find("tabs")) {
        int index = 0;
        for (const auto& row : tabs->GetChildren())
            for (const auto& button : row->GetChildren()) button->Selected = index++ == m_Tab;
    }
    const bool usesPad = m_Context.Input && m_Context.Input->UsingPad;
    if (auto* hint = m_Options.Find<TextWidget>("tabHint"))
        hint->SetText(usesPad ? "@options.tabHintPad" : "@options.tabHintKeys");
    if (Widget* reset = m_Options.Find("resetTab")) {
        reset->Visible = m_Tab != TabController;
        reset->Enabled = !m_Rebind;
    }
    if (auto* message = m_Options.Find<TextWidget>("message")) {
        message->SetText(fmt::format("<c={}>{}</c>", m_MessageIsWarning ? "warn" : "good", m_Message));
        message->Visible = !m_Message.empty();
    }

    if (Seen seen = Look(); seen != m_Seen) {
        m_Seen = std::move(seen);
        m_Dirty = true;
    }
    if (std::exchange(m_Dirty, false)) RebuildList();
    for (const OptionsRows::Condition& condition : m_Conditions) condition.Row->Enabled = condition.Holds();
}

void OptionsMenu::RebuildList() {
    Widget* list = m_Options.Find("list");
    if (!list) return;
    const bool keepsPlace = std::exchange(m_BuiltTab, m_Tab) == m_Tab && m_Tab == TabKeybindings;
    m_Conditions.clear();
    list->ClearChildren();
    if (!keepsPlace) list->SetScrollOffset(0);
    BuildList(*list);
    for (const OptionsRows::Condition& condition : m_Conditions) condition.Row->Enabled = condition.Holds();

    if (m_Rebind) return; // nothing takes the focus now: it comes back to the same binding

    Widget* focus = m_Options.GetFocus();
    const std::string id = m_NextFocus.empty() ? m_Options.GetFocusId() : std::exchange(m_NextFocus, {});
    if (!focus && !id.empty()) focus = m_Options.Find(id);
    if (!focus || !focus->IsFocusable()) {
        std::vector<Widget*> rows;
        list->CollectFocusable(rows);
        if (rows.empty()) return m_Options.SetFocus(fmt::format("tab.{}", m_Tab));
        focus = rows.front();
    }
    m_Options.SetFocus(focus);
}

std::string OptionsMenu::Text(std::string_view id, const std::vector<std::string>& arguments) {
    return m_Ui->GetContext().Texts.GetFormatted(id, arguments);
}
