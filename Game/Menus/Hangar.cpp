#include "Menus/Hangar.h"

#include "Combat/HangarLoadout.h"
#include "Mech/GameLog.h"
#include "UI/WidgetBuilders.h"

#include <algorithm>
#include <cmath>

using namespace Engine::UI;

namespace {

constexpr std::array<std::string_view, Hangar::kTabs> kTabNames{"mechs", "loadout", "armour",
                                                                "paint", "pilot",   "motions"};
constexpr std::array<std::string_view, Hangar::kTabs> kTabCaptions{"Mech select", "Loadout", "Armour",
                                                                   "Paint",       "Pilot",   "Motions"};
constexpr float kLift = 0.12f;      // the disc above the floor
constexpr float kMechPlace = 0.64f; // across the picture, beside the panel

} // namespace

std::string_view HangarTabName(int tab) {
    return kTabNames[static_cast<std::size_t>(std::clamp(tab, 0, Hangar::kTabs - 1))];
}

void Hangar::Initialize(System& ui) {
    m_Ui = &ui;
    m_Data = LoadHangarData();
    m_Screen.Binder = [this](Screen& screen) { Bind(screen); };
    m_Screen.OnTabStep = [this](int step) {
        if (!m_Entry.IsOpen()) SetTab((m_Tab + step + kTabs) % kTabs, true);
    };
    ui.LoadLayout(m_Screen);
    m_Screen.SetFocus(nullptr);
    m_Preview.LoadEffects();
}

void Hangar::Bind(Screen& screen) {
    if (Widget* tabs = screen.Find("tabs")) {
        tabs->ClearChildren();
        for (int tab = 0; tab < kTabs; ++tab)
            AddButton(
                *tabs, fmt::format("tab.{}", tab), kTabCaptions[static_cast<std::size_t>(tab)],
                [this, tab] { SetTab(tab, false); }, "tab")
                ->Grow = 1;
    }
    if (Widget* back = screen.Find("back")) back->OnClick = [this] { Close(); };
    m_Dirty = true;
}

// ---- Opening and leaving ----

void Hangar::Open(int tab, const Info& info, HangarState& state) {
    m_Open = true;
    m_Info = &info;
    m_State = &state;
    m_Classes = info.Classes;
    m_Aspect = info.Aspect;
    m_Tab = std::clamp(tab, 0, kTabs - 1);
    m_BayClass = std::clamp(info.CurrentClass, 0, std::max(0, static_cast<int>(m_Classes.size()) - 1));
    Viewer.Reset();
    m_Entry = {};
    m_PanelHidden = false;
    m_Status.clear();
    m_PaintId = state.Paint;
    ShowOnTurntable(m_BayClass);
    m_Info = nullptr;
    m_State = nullptr;
    m_Screen.SetFocus(nullptr);
    m_Dirty = true;
    LogGame("Menu: hangar ({})", HangarTabName(m_Tab));
}

bool Hangar::Close() {
    if (!m_Open) return false;
    if (m_PanelHidden) {
        m_PanelHidden = false;
    } else if (m_Entry.IsOpen()) {
        m_Entry.Cancel();
        m_Dirty = true;
    } else {
        m_Open = false;
        m_Result.Closed = true;
        LogGame("Menu: hangar closed");
    }
    return true;
}

void Hangar::SetTab(int tab, bool dropFocus) {
    if (tab != m_Tab) {
        m_Dirty = true;
        m_Entry.Cancel();
        LogGame("Hangar: tab {}", HangarTabName(tab));
    }
    m_Tab = tab;
    if (dropFocus) m_Screen.SetFocus(nullptr);
}

void Hangar::ShowOnTurntable(int classIndex) {
    if (m_Classes.empty()) return;
    m_TurntableClass = std::clamp(classIndex, 0, static_cast<int>(m_Classes.size()) - 1);
    const MechClass& mechClass = TurntableClass();
    m_Mounts = m_Info && m_Info->LoadoutOf ? m_Info->LoadoutOf(mechClass) : std::vector<WeaponMount>();
    if (m_State && m_Info) ApplyHangarGroups(*m_State, mechClass.Name, m_Info->LoadoutVariant, m_Mounts);
    m_ArmouryOpen.assign(m_Mounts.size(), false);
    m_Preview.SetMech(mechClass, m_Mounts);
    m_Dirty = true;
    LogGame("Hangar: the {} on the turntable ({} mounts)", mechClass.Name, m_Mounts.size());
}

// ---- The frame ----

Hangar::Result Hangar::Update(float dt, HangarState& state, const Info& info, const Engine::InputSystem& input) {
    m_State = &state;
    m_Info = &info;
    m_Input = &input;
    m_Classes = info.Classes;
    m_Aspect = info.Aspect;
    if (m_Open && !m_Classes.empty()) {
        m_TurntableClass = std::min(m_TurntableClass, static_cast<int>(m_Classes.size()) - 1);
        UpdateCallsign();
        HandleInput(dt);
        Viewer.Update(dt);
        m_Preview.RefreshClass(TurntableClass());
        m_Preview.Advance(dt);
        Refresh();
        if (!m_PanelHidden) m_Ui->UpdateScreen(m_Screen, true);
        Widget* target = m_ScrollTarget.Get();
        if (target && target == m_Screen.GetFocus()) target->ScrollIntoView();
        m_ScrollTarget = {};
    }
    m_State = nullptr;
    m_Info = nullptr;
    m_Input = nullptr;
    return std::exchange(m_Result, {});
}

void Hangar::HandleInput(float dt) {
    if (m_PanelHidden && m_Ui->IsNavigating()) m_PanelHidden = false;
    if (m_Input && !m_Entry.IsOpen()) {
        const bool wasSpinning = Viewer.Table.Spinning;
        Viewer.ReadActions(dt, *m_Input);
        if (m_Tab == TabMotions && Viewer.Table.Spinning != wasSpinning) m_Dirty = true;
        if (m_Input->GetAction("HangarPlay").IsPressed()) m_Preview.Paused = !m_Preview.Paused;
        if (m_Input->GetAction("HangarHidePanel").IsPressed()) m_PanelHidden = !m_PanelHidden;
    }
    if (m_Info->Devices) HandleMouse();
}

void Hangar::HandleMouse() {
    const PointerState& pointer = m_Ui->GetPointer();
    const Widget* panel = m_PanelHidden ? nullptr : m_Screen.Find("panel");
    const bool isOnPanel = panel && panel->GetRect().Contains(pointer.X, pointer.Y);
    Viewer.ReadMouse(*m_Info->Devices, pointer.Valid && !isOnPanel);
}

void Hangar::SetText(std::string_view id, std::string_view text) {
    if (auto* widget = m_Screen.Find<TextWidget>(id)) widget->SetText(text);
}

void Hangar::Refresh() {
    if (Widget* tabs = m_Screen.Find("tabs")) {
        int index = 0;
        for (const auto& button : tabs->GetChildren()) button->Selected = index++ == m_Tab;
    }
    const bool pad = m_Info->PadPrompts;
    const std::string& name = TurntableClass().Name;
    SetText("tabHint", pad ? "@options.tabHintPad" : "@options.tabHintKeys");
    SetText("status", m_Status.empty() ? fmt::format("Bay 1 · {}", name) : m_Status);
    SetText("mechName", name);
    SetText("mechLine", MechLine());
    SetText("orbitHint", pad ? "Right stick: look · Triggers: zoom · R3: reset · View: hide\n"
                               "Y + stick: turn · Y: next facing · L3: spin · X: pause"
                             : "WASD / right-drag: look · R / F / wheel: zoom · Home: reset · H: hide\n"
                               "Z / X / left-drag: turn · V: next facing · T: spin · P: pause");
    if (std::exchange(m_Dirty, false)) RebuildList();
}

std::string_view Hangar::PaintName() const {
    const PaintScheme* scheme = m_Data.FindScheme(m_PaintId);
    return scheme ? std::string_view(scheme->Name) : "Factory Coat";
}

std::string Hangar::MechLine() const {
    const MechClass& mechClass = TurntableClass();
    const ChassisRule* rule = m_Data.FindChassisRule(mechClass.Name);
    const Motion* motion = m_Preview.Current();
    const std::string playing = motion ? fmt::format(" · {}{}", motion->Name, m_Preview.Paused ? " (paused)" : "")
                                : m_Preview.Paused ? " · paused"
                                                   : "";
    return fmt::format("{} · {:.3g} m · {:.0f} t · {:.0f} km/h · {}\n{}{}",
                       rule && rule->Bonus ? "Bonus unit" : "Chassis", mechClass.Height, mechClass.Mass,
                       mechClass.TopSpeedKmh, PaintName(), Viewer.FacingLabel(), playing);
}

void Hangar::RebuildList() {
    Widget* list = m_Screen.Find("list");
    if (!list) return;
    const std::string before = m_Screen.GetFocusId();
    list->ClearChildren();
    list->SetScrollOffset(0);
    using Builder = void (Hangar::*)(Widget&);
    constexpr Builder kBuilders[] = {&Hangar::BuildMechs, &Hangar::BuildLoadout, &Hangar::BuildArmour,
                                     &Hangar::BuildPaint, &Hangar::BuildPilot,   &Hangar::BuildMotions};
    (this->*kBuilders[m_Tab])(*list);

    Widget* focus = before.empty() ? nullptr : m_Screen.Find(before);
    if ((!focus || !focus->IsFocusable()) && m_Tab == TabMechs)
        focus = m_Screen.Find(fmt::format("mech.{}", m_BayClass));
    if (!focus || !focus->IsFocusable()) {
        std::vector<Widget*> rows;
        list->CollectFocusable(rows);
        if (rows.empty()) return m_Screen.EnsureFocus();
        focus = rows.front();
    }
    m_ScrollTarget = focus;
    m_Screen.SetFocus(focus);
}

// ---- For the command line ----

bool Hangar::PlayMotion(std::string_view name, std::optional<float> hold) {
    constexpr float kStep = 1 / 60.0f;
    const std::string unit = m_Classes.empty() ? "unit" : TurntableClass().Name;
    const int index = FindMotion(m_Preview.Motions, name);
    if (index < 0) {
        WarnGame("Hangar: the {} has no motion '{}'", unit, name);
        return false;
    }
    m_Preview.SelectMotion(index);
    const Motion motion = *m_Preview.Current();
    if (hold) {
        // The last step is a short one: a longer one could run past the motion's end.
        const float stop = std::min(*hold, motion.Seconds - 0.001f);
        m_Preview.Paused = false;
        while (stop - m_Preview.Time > 0.0001f && m_Preview.MotionIndex == index)
            m_Preview.Step(std::min(kStep, stop - m_Preview.Time));
        m_Preview.Paused = true;
    }
    LogGame("Hangar: playing {} on the {}{}", motion.Name, unit,
            hold ? fmt::format(", held at {:.2f} s", *hold) : std::string());
    m_Dirty = true;
    return true;
}

// ---- The picture ----

void Hangar::FixExposure(Engine::RenderOptions& render) {
    constexpr float kStops = 0.5f; // the hull in the lamps looks like its swatch
    if (std::exchange(render.AutoExposure, false)) render.Exposure += kStops;
}

Engine::Camera Hangar::CameraPose() const {
    const float height = m_Classes.empty() ? 12 : TurntableClass().Height;
    const float lift = std::max(0.0f, m_Preview.Mech().Position.y);
    return HangarCameraPose(height, Viewer.View, m_Aspect, m_PanelHidden ? 0.5f : kMechPlace, lift);
}

std::optional<DirectX::XMFLOAT4> Hangar::PaintColour(std::string_view scheme) const {
    const std::optional<Engine::Color> hull = m_Data.SchemeHullColour(scheme);
    if (!hull) return std::nullopt;
    return DirectX::XMFLOAT4{hull->R, hull->G, hull->B, hull->A};
}

void Hangar::Draw(Engine::SceneView& view) const {
    BuildHangarBay(view);
    const std::optional<DirectX::XMFLOAT4> paint = PaintColour(m_PaintId);
    m_Preview.Draw(view.Items, Viewer.Table.Yaw, kLift, paint ? &*paint : nullptr);
    m_Preview.DrawEffects(view.Particles, view.Lights, Viewer.Table.Yaw, kLift);
}
