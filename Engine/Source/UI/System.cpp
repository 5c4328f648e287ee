/*
 * Runs the game UI's frame: BeginFrame polls changed files, sets the scale and starts the draw
 * list, UpdateScreen adds one screen at a time, and Render hands the finished list to the output.
 * They have to be called in that order. All painting goes through one shared context, which refers
 * to the fonts, theme, texts and draw list kept here. Its text revision is compared with the one
 * each screen was bound at, and a difference makes UpdateScreen run that screen's binder again.
 */
#include "UI/System.h"

#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/Profile.h"
#include "Core/VirtualFileSystem.h"
#include "Platform/Window/Monitors.h"
#include "UI/LayoutFile.h"

#include <algorithm>
#include <cmath>

namespace Engine::UI {

namespace {

constexpr float kReloadSeconds = 0.5f;

/// The lowest time when the file can't be asked, as for those in paks.
std::filesystem::file_time_type FileTime(const std::filesystem::path& path) {
    // With an error code the call returns the lowest time instead of throwing, which PollLayout
    // relies on.
    std::error_code ignored;
    return std::filesystem::last_write_time(path, ignored);
}

} // namespace

UiFolders UiFolders::Find() {
    UiFolders folders;
    folders.Theme = FindAssetPath("UI/Theme.json");
    // The engine's folder comes first, because the game's strings are laid over it. When both
    // roots lead to the same folder, the normalised paths match and it is listed once.
    for (const std::filesystem::path& root : {GetDataRoots().Engine, GetDataRoots().Game}) {
        const std::filesystem::path folder = (root / "Assets/Text").lexically_normal();
        if (DirectoryExists(folder) && (folders.Text.empty() || folders.Text.back() != folder))
            folders.Text.push_back(folder);
    }
    return folders;
}

System::System(Output& output, Platform::Window* window, UiFolders folders)
    : m_Output(output),
      m_Window(window),
      m_Fonts(&output),
      m_Context{m_Fonts, m_Theme, m_Texts, m_DrawList},
      m_Folders(std::move(folders)) {
    m_Context.Hooks.FindColor = [this](std::string_view name) { return m_Theme.Color(name); };
    // Before the first BeginFrame there is no input to ask, so the action's own name stands in.
    // The hooks capture this object, which therefore has to stay where it is in memory.
    m_Context.Hooks.KeyLabel = [this](std::string_view action) {
        return m_Input ? m_Input->KeyLabel(action) : std::string(action);
    };
    // The member is looked up at each call, so it can be set or replaced after construction.
    m_Context.PlaySound = [this](std::string_view sound) {
        if (PlaySound) PlaySound(sound);
    };
    LoadTheme();
    SelectLanguage("en");
    Log(LogLevel::Info, LogCategory::UI, "Game UI: theme {}, text in {} ({}), fonts through DirectWrite",
        m_Folders.Theme.empty() ? "missing" : "Assets/UI/Theme.json", m_Texts.GetName(), m_Texts.GetCode());
}

System::~System() = default;

// ---- Data files ----

void System::LoadTheme() {
    if (m_Folders.Theme.empty()) {
        Log(LogLevel::Warn, LogCategory::UI, "No game UI theme (Assets/UI/Theme.json): plain defaults");
        m_Theme.LoadJson(JsonValue::MakeObject(), m_Fonts);
        return;
    }
    // Taken before the file is read: a save during the load then differs at the next poll and is
    // picked up.
    m_ThemeTime = FileTime(m_Folders.Theme);
    std::string error;
    if (!m_Theme.Load(m_Folders.Theme, m_Fonts, &error)) Log(LogLevel::Warn, LogCategory::UI, "Theme.json: {}", error);
    // One that couldn't be read at all still needs its fonts.
    if (m_Theme.GetRevision() == 0) m_Theme.LoadJson(JsonValue::MakeObject(), m_Fonts);
    RefreshKeyColors();
    RequestRebind();
}

bool System::SetPalette(std::string_view name) {
    if (!m_Theme.SetPalette(name, m_Fonts)) return false;
    RefreshKeyColors();
    RequestRebind();
    return true;
}

void System::RefreshKeyColors() {
    // The hooks hold copies of these colours, so they must be refreshed after every change of
    // theme or palette. A colour that the theme lacks keeps its present value.
    KeyColors& keys = m_Context.Hooks.Keys;
    keys.Fill = m_Theme.Color("keyBackground").value_or(keys.Fill);
    keys.Border = m_Theme.Color("keyBorder").value_or(keys.Border);
    keys.Text = m_Theme.Color("keyText").value_or(keys.Text);
}

bool System::SelectLanguage(std::string_view code) {
    // Both are compared, as after a failed load the tables may hold another language than the one
    // asked for.
    if (m_Texts.IsLoaded() && m_Texts.GetCode() == code && m_Language == code) return true;
    m_Language = code;
    std::string error;
    const bool isClean = m_Texts.LoadLanguage(m_Folders.Text, code, &error);
    if (isClean) {
        const std::string layers =
            m_Folders.Text.size() < 2
                ? ""
                : fmt::format(", the game's strings over the engine's ({} overridden)", m_Texts.GetOverridden().size());
        Log(LogLevel::Info, LogCategory::UI, "Language: {} ({}){}", m_Texts.GetName(), m_Texts.GetCode(), layers);
    } else {
        Log(LogLevel::Warn, LogCategory::UI, "Language '{}' not loaded cleanly ({}): using {}", code, error,
            m_Texts.GetName());
    }
    // Noted after a failure, too, so that a broken file is tried again only once it has changed,
    // not at every poll.
    m_TextTimes = TextFileTimes();
    RequestRebind();
    return isClean;
}

// For "de" and two folders these are four times: en, de, en, de. A missing file counts with the
// lowest time, so its appearance is noticed as a change.
std::vector<std::filesystem::file_time_type> System::TextFileTimes() const {
    std::vector<std::filesystem::file_time_type> times;
    for (const std::filesystem::path& folder : m_Folders.Text) {
        times.push_back(FileTime(folder / "en.json"));
        if (m_Language != "en") times.push_back(FileTime(folder / (m_Language + ".json")));
    }
    return times;
}

void System::PollChangedFiles(float frameTime) {
    m_ReloadTime += frameTime;
    if (!HotReload || m_ReloadTime < kReloadSeconds) return;
    m_ReloadTime = 0;
    if (!m_Folders.Theme.empty() && FileTime(m_Folders.Theme) != m_ThemeTime) {
        Log(LogLevel::Info, LogCategory::UI, "Theme.json changed: reloaded");
        LoadTheme();
        ++m_Statistics.Reloads;
    }
    if (!m_Folders.Text.empty() && TextFileTimes() != m_TextTimes) {
        // Without this, SelectLanguage would find the same language loaded and return early.
        m_Texts.Reset();
        // A copy, so that the view passed on doesn't point into the member that SelectLanguage
        // assigns.
        SelectLanguage(std::string(m_Language));
        Log(LogLevel::Info, LogCategory::UI, "Text tables changed: reloaded");
        ++m_Statistics.Reloads;
    }
}

// ---- The frame ----

float System::ComputeScale(float width, float height) {
    if (m_Window) {
        // Asking about monitors is slow, and the answer changes only when the window moves.
        const Platform::Rect area = m_Window->GetClientArea();
        if (area != m_WindowArea) {
            m_WindowArea = area;
            // 96 DPI is a scale of 1, so 144 gives 1.5.
            m_DpiScale = static_cast<float>(Platform::NearestMonitor(area).Dpi) / 96;
            if (!(m_DpiScale > 0)) m_DpiScale = 1;
        }
    }
    const float dpiScale = DpiScaleOverride > 0 ? DpiScaleOverride : m_DpiScale;
    // The layouts' measure is 1920 by 1080, and the tighter side decides. At a DPI scale of 1,
    // 2560 by 1440 gives 1.33, while 1280 by 720 would give 0.67 and is held at 0.75. The user's
    // scale comes after that floor and can go below it.
    const float scale = std::max(0.75f * dpiScale, std::min(height / 1080, width / 1920)) * UserScale;
    return std::clamp(scale, 0.35f, 8.0f);
}

void System::BeginFrame(const FrameDesc& frame) {
    const TraceScope trace("Game UI");
    // Cleared before polling, so that reloads count towards this frame.
    m_Statistics = {};
    PollChangedFiles(frame.FrameTime);

    // Prompts name the controls of the device in use.
    m_Input = &frame.Input;
    const int usingPad = frame.Input.UsingPad, padStyle = static_cast<int>(frame.Input.PadLabelStyle);
    if (usingPad != m_LastUsingPad || padStyle != m_LastPadStyle) {
        m_LastUsingPad = usingPad;
        m_LastPadStyle = padStyle;
        RequestRebind();
    }

    m_Context.Scale = ComputeScale(frame.Width, frame.Height);
    m_Context.FrameTime = frame.FrameTime;
    m_Context.ViewWidth = frame.Width;
    m_Context.ViewHeight = frame.Height;
    m_DrawList.Begin(frame.Width, frame.Height, m_Fonts.GetAtlas().GetTexture(0), GlyphAtlas::kWhiteTexel,
                     GlyphAtlas::kWhiteTexel);
    GatherInput(frame);
}

void System::Render() {
    m_Fonts.GetAtlas().Upload();
    // Counted before drawing, because the output may swap the list's arrays for its own.
    m_Statistics.Vertices = m_DrawList.Vertices.size();
    m_Statistics.Indices = m_DrawList.Indices.size();
    m_Statistics.Commands = m_DrawList.Commands.size();
    m_Output.Draw(m_DrawList);
}

// ---- Screens ----

bool System::LoadLayout(Screen& screen) {
    std::string error = "no Assets/UI folder";
    if (!m_Folders.Theme.empty()) {
        // Layouts are looked for beside the theme file, so without a theme none can be loaded.
        const std::filesystem::path path = m_Folders.Theme.parent_path() / "Layouts" / (screen.Layout + ".json");
        // The binder runs while the layout loads, with the texts of now.
        screen.m_BoundRevision = m_Context.TextRevision;
        if (LoadLayoutFile(screen, path, &error)) return true;
    }
    Log(LogLevel::Error, LogCategory::UI, "Layout {} not loaded: {}", screen.Layout, error);
    return false;
}

void System::PollLayout(Screen& screen) {
    if (!HotReload || screen.m_Path.empty()) return;
    screen.m_ReloadTime += m_Context.FrameTime;
    if (screen.m_ReloadTime < kReloadSeconds) return;
    screen.m_ReloadTime = 0;
    const std::filesystem::file_time_type time = FileTime(screen.m_Path);
    // The lowest time means that the file can't be asked just now, which is no reason to reload.
    if (time == std::filesystem::file_time_type::min() || time == screen.m_FileTime) return;

    std::string error;
    // Loading runs the binder, so the revision is set first; otherwise UpdateScreen would bind the
    // new tree a second time.
    screen.m_BoundRevision = m_Context.TextRevision;
    if (LoadLayoutFile(screen, screen.m_Path, &error)) {
        Log(LogLevel::Info, LogCategory::UI, "Layout {} changed: reloaded", screen.Layout);
        ++m_Statistics.Reloads;
    } else {
        Log(LogLevel::Warn, LogCategory::UI, "Layout {} changed but has a problem (kept the old one): {}",
            screen.Layout, error);
    }
}

void System::Layout(Widget& root) {
    // The background fills the insets, too.
    const std::optional<Insets> own = root.Padding;
    // The insets are in pixels and padding is in layout units: 100 pixels at a scale of 2 add 50.
    Insets padding = own.value_or(root.ResolveStyle(m_Context).Padding);
    padding.Left += LeftInset / m_Context.Scale;
    padding.Right += RightInset / m_Context.Scale;
    root.Padding = padding;
    root.Measure(m_Context, m_Context.ViewWidth, m_Context.ViewHeight);
    root.Arrange(m_Context, {0, 0, m_Context.ViewWidth, m_Context.ViewHeight});
    // Put back, or the insets would add up from frame to frame and a padding from the style would
    // become the widget's own.
    root.Padding = own;
}

void System::UpdateScreen(Screen& screen, bool interactive) {
    const TraceScope trace("Game UI"), screenTrace(screen.Layout.c_str());
    ++m_Statistics.Screens;
    PollLayout(screen);
    // Runs before layout and input, so that both see the rebuilt widgets. The binder may replace
    // the tree, hence the focus is restored by id.
    if (screen.m_BoundRevision != m_Context.TextRevision) {
        screen.m_BoundRevision = m_Context.TextRevision;
        if (screen.Binder) screen.Binder(screen);
        screen.RestoreFocus();
    }
    PlaceNewWidgets(screen);
    if (interactive) {
        m_HadScreen = true;
        HandleInput(screen);
    } else {
        // A screen without input lets go of both, so nothing stays lit or held down.
        screen.m_Hovered = screen.m_Pressed = {};
    }

    // Input may have replaced the tree, or taken it away.
    Widget* root = screen.GetRoot();
    if (!root) return;
    Layout(*root);
    m_Context.Focused = interactive ? screen.GetFocus() : nullptr;
    m_Context.Hovered = screen.m_Hovered.Get();
    m_Context.Pressed = screen.m_Pressed.Get();
    Animate(*root);
    root->Draw(m_Context);
    // These point into this screen's tree, which may be gone before the next screen is drawn.
    m_Context.Focused = m_Context.Hovered = m_Context.Pressed = nullptr;
}

void System::Animate(Widget& widget) {
    // A hidden widget and its children keep their amounts until they are shown again.
    if (!widget.Visible) return;
    const bool focused = m_Context.ShowFocus && &widget == m_Context.Focused;
    // Focus wins over hover, so a widget never heads for both highlights at once.
    const float focus = focused ? 1 : 0, hover = &widget == m_Context.Hovered && !focused ? 1 : 0;
    if (widget.FocusAmount != focus || widget.HoverAmount != hover) {
        // The lower limit avoids a division by zero for a style without transition. With 0.2
        // seconds and frames of 0.05, the step is 0.25 and the change takes four frames; approach
        // stops at the target.
        const float step = m_Context.FrameTime / std::max(0.001f, widget.GetStyle(m_Context).Transition);
        const auto approach = [step](float& amount, float target) {
            amount = amount < target ? std::min(target, amount + step) : std::max(target, amount - step);
        };
        approach(widget.FocusAmount, focus);
        approach(widget.HoverAmount, hover);
    }
    constexpr float kFlashSeconds = 0.15f;
    // Holds its value while pressed and fades after release: frames of 0.03 seconds take off 0.2
    // each, so a full flash lasts five.
    if (&widget != m_Context.Pressed)
        widget.PressAmount = std::max(0.0f, widget.PressAmount - m_Context.FrameTime / kFlashSeconds);
    for (const std::unique_ptr<Widget>& child : widget.GetChildren()) Animate(*child);
}

} // namespace Engine::UI
