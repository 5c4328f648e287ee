/*
 * Runs the hangar menu: the layout is wired once, then each frame passes input to the viewer and
 * the preview, refreshes the texts and lets the screen handle its widgets. All of it shares Hall;
 * a change that affects the rows sets Hall.Dirty, and the next Refresh rebuilds the list once.
 * Hall.State points at the caller's record only while Open or Update runs. What the caller has to
 * learn, such as the closing, waits in Hall.Result until Update hands it out. Initialize has to
 * come first, since the frame uses m_Ui and the loaded layout.
 */
#include "Menus/Hangar.h"

#include "Mech/GameLog.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>

using namespace Engine::UI;

namespace {

// In the order of Hangar::Tab, which indexes it. A tab added to the enum without a caption here
// still compiles and gets an empty one.
constexpr std::array<std::string_view, Hangar::kTabs> kTabCaptions{"Mech select", "Loadout", "Armour",
                                                                   "Paint",       "Pilot",   "Motions"};
constexpr float kLift = 0.12f;      // the disc above the floor
constexpr float kMechPlace = 0.64f; // across the picture, beside the panel

} // namespace

// The callbacks capture this and m_Ui is a plain pointer, so the hangar has to stay at its address
// and the UI system has to outlive it.
void Hangar::Initialize(System& ui) {
    m_Ui = &ui;
    Hall.Data = LoadHangarData();
    m_Screen.Binder = [this](Screen& screen) { Bind(screen); };
    // Adding kTabs keeps the sum from going negative: a step of -1 from tab 0 gives (0 - 1 + 6) %
    // 6 = 5.
    m_Screen.OnTabStep = [this](int step) {
        if (!m_Pilot.IsTyping()) SetTab((m_Tab + step + kTabs) % kTabs, true);
    };
    ui.LoadLayout(m_Screen);
    m_Screen.SetFocus(nullptr);
    Hall.Preview.LoadEffects();
}

// Clears the tab buttons before adding them, so binding the screen again doesn't double them.
// Widgets that the layout lacks are skipped.
void Hangar::Bind(Screen& screen) {
    if (Widget* tabs = screen.Find("tabs")) {
        tabs->ClearChildren();
        for (int tab = 0; tab < kTabs; ++tab) {
            Widget* button = AddButton(
                *tabs, fmt::format("tab.{}", tab), kTabCaptions[static_cast<std::size_t>(tab)],
                [this, tab] { SetTab(tab, false); }, "tab");
            button->Grow = 1;
            button->Selected = tab == m_Tab;
        }
    }
    if (Widget* back = screen.Find("back")) back->OnClick = [this] { Close(); };
    Hall.Dirty = true;
}

// ---- Opening and leaving ----

void Hangar::Open(int tab, const HangarInfo& info, HangarState& state) {
    m_Open = true;
    Hall.Info = info;
    Hall.State = &state;
    m_Tab = std::clamp(tab, 0, kTabs - 1);
    // Without classes the upper bound is max(0, -1) = 0; std::clamp is undefined when the upper
    // bound lies below the lower.
    Hall.BayClass = std::clamp(info.CurrentClass, 0, std::max(0, static_cast<int>(Hall.Info.Classes.size()) - 1));
    Hall.Viewer.Reset();
    m_Pilot.StopTyping();
    m_PanelHidden = false;
    Hall.Status.clear();
    Hall.PaintId = state.Paint;
    Hall.ShowOnTurntable(Hall.BayClass);
    // The record is the caller's and may not live on after this call; Update sets the pointer anew
    // each frame.
    Hall.State = nullptr;
    m_Screen.SetFocus(nullptr);
    // Matches no tab, so the first rebuild scrolls the list back to its top.
    m_BuiltTab = -1;
    Hall.Dirty = true;
    LogGame("Menu: hangar ({})", HangarTabName(m_Tab));
}

bool Hangar::Close() {
    if (!m_Open) return false;
    if (m_PanelHidden) {
        m_PanelHidden = false;
    } else if (m_Pilot.IsTyping()) {
        m_Pilot.StopTyping();
        Hall.Dirty = true;
    } else {
        m_Open = false;
        // Update returns this on its next call, although m_Open is already false by then.
        Hall.Result.Closed = true;
        LogGame("Menu: hangar closed");
    }
    return true;
}

// Expects a tab within 0..kTabs - 1, as both callers pass. Choosing the tab that is already open
// rebuilds nothing. Dropping the focus lets RebuildList pick a row of the new tab; a clicked tab
// button keeps it.
void Hangar::SetTab(int tab, bool dropFocus) {
    if (tab != m_Tab) {
        Hall.Dirty = true;
        m_Pilot.StopTyping();
        LogGame("Hangar: tab {}", HangarTabName(tab));
    }
    m_Tab = tab;
    if (dropFocus) m_Screen.SetFocus(nullptr);
}

// ---- The frame ----

HangarResult Hangar::Update(float dt, HangarState& state, const HangarInfo& info, const Engine::InputSystem& input) {
    Hall.Info = info;
    Hall.State = &state;
    if (m_Open && !Hall.Info.Classes.empty()) {
        // The class list comes anew with each call and may have become shorter than the one the
        // index was chosen from.
        Hall.ShownClass = std::min(Hall.ShownClass, static_cast<int>(Hall.Info.Classes.size()) - 1);
        m_Pilot.UpdateCallsignTyping();
        // Has to be read before HandleInput, which may bring the panel back.
        const bool wasHidden = m_PanelHidden;
        HandleInput(dt, input);
        Hall.Viewer.Update(dt);
        Hall.Preview.RefreshClass(Hall.Shown());
        Hall.Preview.Advance(dt);
        // Comes before UpdateScreen so that the widgets take input with this frame's rows, not
        // with those of a tab just left.
        Refresh();
        // What brings the panel back doesn't also use a row that the player hasn't seen.
        if (!m_PanelHidden) m_Ui->UpdateScreen(m_Screen, !wasHidden);
    }
    Hall.State = nullptr;
    // Emptied as it is returned, so each result reaches the caller once.
    return std::exchange(Hall.Result, {});
}

void Hangar::HandleInput(float dt, const Engine::InputSystem& input) {
    if (m_PanelHidden && m_Ui->IsNavigating()) m_PanelHidden = false;
    // While a callsign is typed its letters must not act as keys: P would pause the motion and H
    // would hide the panel.
    if (!m_Pilot.IsTyping()) {
        const bool wasSpinning = Hall.Viewer.Table.Spinning;
        Hall.Viewer.ReadActions(dt, input);
        // The rows of the motions tab are rebuilt when the spin changes by key or pad, since no
        // click on a row has done it.
        if (m_Tab == TabMotions && Hall.Viewer.Table.Spinning != wasSpinning) Hall.Dirty = true;
        if (input.GetAction("HangarPlay").IsPressed()) Hall.Preview.Paused = !Hall.Preview.Paused;
        if (input.GetAction("HangarHidePanel").IsPressed()) m_PanelHidden = !m_PanelHidden;
    }
    if (Hall.Info.Devices) HandleMouse();
}

// A hidden panel counts as no panel, so the whole picture then takes the mouse.
void Hangar::HandleMouse() {
    const PointerState& pointer = m_Ui->GetPointer();
    const Widget* panel = m_PanelHidden ? nullptr : m_Screen.Find("panel");
    const bool isOnPanel = panel && panel->GetRect().Contains(pointer.X, pointer.Y);
    Hall.Viewer.ReadMouse(*Hall.Info.Devices, pointer.Valid && !isOnPanel);
}

void Hangar::SetText(std::string_view id, std::string_view text) {
    if (auto* widget = m_Screen.Find<TextWidget>(id)) widget->SetText(text);
}

// Needs at least one class, because Hall.Shown() is read; Update checks that before calling.
void Hangar::Refresh() {
    if (Widget* tabs = m_Screen.Find("tabs")) {
        int index = 0;
        // Relies on the buttons standing in tab order, as Bind adds them.
        for (const auto& button : tabs->GetChildren()) button->Selected = index++ == m_Tab;
    }
    const bool pad = Hall.Info.PadPrompts;
    const std::string& name = Hall.Shown().Name;
    SetText("tabHint", pad ? "@options.tabHintPad" : "@options.tabHintKeys");
    SetText("status", Hall.Status.empty() ? fmt::format("Bay 1 · {}", name) : Hall.Status);
    SetText("mechName", name);
    SetText("mechLine", MechLine());
    SetText("orbitHint", pad ? fmt::format("Right stick: look · Triggers: zoom · R3: reset · View: hide\n"
                                           "Y + stick: turn · Y: next facing · L3: spin{}",
                                           m_Tab == TabMotions ? " · X: pause" : "")
                             : "WASD / right-drag: look · R / F / wheel: zoom · Home: reset · H: hide\n"
                               "Z / X / left-drag: turn · V: next facing · T: spin · P: pause");
    // The flag is cleared before the rebuild, so a change flagged while the rows are being built
    // leads to another rebuild in the next frame.
    if (std::exchange(Hall.Dirty, false)) RebuildList();
}

std::string_view Hangar::PaintName() const {
    const PaintScheme* scheme = Hall.Data.FindScheme(Hall.PaintId);
    return scheme ? std::string_view(scheme->Name) : "Factory Coat";
}

std::string Hangar::MechLine() const {
    const MechClass& mechClass = Hall.Shown();
    const ChassisRule* rule = Hall.Data.FindChassisRule(mechClass.Name);
    const Motion* motion = Hall.Preview.Current();
    const std::string playing = motion ? fmt::format(" · {}{}", motion->Name, Hall.Preview.Paused ? " (paused)" : "")
                                : Hall.Preview.Paused ? " · paused"
                                                      : "";
    return fmt::format("{} · {:.3g} m · {:.0f} t · {:.0f} km/h · {}\n{}{}",
                       rule && rule->Bonus ? "Bonus unit" : "Chassis", mechClass.Height, mechClass.Mass,
                       mechClass.TopSpeedKmh, PaintName(), Hall.Viewer.FacingLabel(), playing);
}

void Hangar::RebuildList() {
    Widget* list = m_Screen.Find("list");
    if (!list) return;
    // The id is copied because ClearChildren removes the focused row; a pointer to it would be of
    // no use afterwards.
    const std::string before = m_Screen.GetFocusId();
    list->ClearChildren();
    // A rebuild of the same tab keeps its scroll position; another tab starts at the top.
    if (std::exchange(m_BuiltTab, m_Tab) != m_Tab) list->SetScrollOffset(0);
    BuildTab(*list);

    // The focus returns to the row with the same id if there still is one that can take it.
    // Otherwise the mech tab takes the row of Hall.BayClass, and failing that the first focusable
    // row is used.
    Widget* focus = before.empty() ? nullptr : m_Screen.Find(before);
    if ((!focus || !focus->IsFocusable()) && m_Tab == TabMechs)
        focus = m_Screen.Find(fmt::format("mech.{}", Hall.BayClass));
    if (!focus || !focus->IsFocusable()) {
        std::vector<Widget*> rows;
        list->CollectFocusable(rows);
        if (rows.empty()) return m_Screen.EnsureFocus();
        focus = rows.front();
    }
    m_Screen.SetFocus(focus);
}

void Hangar::BuildTab(Widget& list) {
    switch (m_Tab) {
    case TabMechs:
        return BuildMechs(Hall, m_Screen, list);
    case TabLoadout:
        return BuildLoadout(Hall, list);
    case TabArmour:
        return BuildArmour(Hall, list);
    case TabPaint:
        return BuildPaint(Hall, list);
    case TabPilot:
        return m_Pilot.BuildPilot(list);
    case TabMotions:
        return BuildMotions(Hall, list);
    default:
        return;
    }
}

// ---- For the command line ----

bool Hangar::PlayMotion(std::string_view name, std::optional<float> hold) {
    constexpr float kStep = 1 / 60.0f;
    const std::string unit = Hall.Info.Classes.empty() ? "unit" : Hall.Shown().Name;
    const int index = FindMotion(Hall.Preview.Motions, name);
    if (index < 0) {
        WarnGame("Hangar: the {} has no motion '{}'", unit, name);
        return false;
    }
    Hall.Preview.SelectMotion(index);
    // A copy, since stepping below may move the preview on to another motion while the log still
    // needs this one.
    const Motion motion = *Hall.Preview.Current();
    if (hold) {
        // The last step is a short one: a longer one could run past the motion's end.
        const float stop = std::min(*hold, motion.Seconds - 0.001f);
        Hall.Preview.Paused = false;
        // Also ends when the preview leaves the motion, as Time would then count for another one.
        // With 0.04 s to go the steps are 1/60, 1/60 and about 0.0067 s.
        while (stop - Hall.Preview.Time > 0.0001f && Hall.Preview.MotionIndex == index)
            Hall.Preview.Step(std::min(kStep, stop - Hall.Preview.Time));
        Hall.Preview.Paused = true;
    }
    LogGame("Hangar: playing {} on the {}{}", motion.Name, unit,
            hold ? fmt::format(", held at {:.2f} s", *hold) : std::string());
    Hall.Dirty = true;
    return true;
}

// ---- The picture ----

void Hangar::FixExposure(Engine::RenderOptions& render) {
    constexpr float kStops = 0.5f; // the hull in the lamps looks like its swatch
    // Acts only when automatic exposure was on and turns it off, so a second call on the same
    // options doesn't brighten them again.
    if (std::exchange(render.AutoExposure, false)) render.Exposure += kStops;
}

Engine::Camera Hangar::CameraPose() const {
    const float height = Hall.Info.Classes.empty() ? 12 : Hall.Shown().Height;
    // Only a mech above the floor moves the aim; one that sinks below it leaves the camera where
    // it was.
    const float lift = std::max(0.0f, Hall.Preview.Mech().Position.y);
    return HangarCameraPose(height, Hall.Viewer.View, Hall.Info.Aspect, m_PanelHidden ? 0.5f : kMechPlace, lift);
}

std::optional<DirectX::XMFLOAT4> Hangar::PaintColour(std::string_view scheme) const {
    const std::optional<Engine::Color> hull = Hall.Data.SchemeHullColour(scheme);
    if (!hull) return std::nullopt;
    return DirectX::XMFLOAT4{hull->R, hull->G, hull->B, hull->A};
}

void Hangar::Draw(Engine::SceneView& view) const {
    BuildHangarBay(view);
    const std::optional<DirectX::XMFLOAT4> paint = PaintColour(Hall.PaintId);
    // The pointer leads into the local optional and is good for this call only. Mech and effects
    // get the same yaw and lift, or the effects would come away from the mech.
    Hall.Preview.Draw(view.Items.Of(&Hall.Preview), Hall.Viewer.Table.Yaw, kLift, paint ? &*paint : nullptr);
    Hall.Preview.DrawEffects(view, Hall.Viewer.Table.Yaw, kLift);
}
