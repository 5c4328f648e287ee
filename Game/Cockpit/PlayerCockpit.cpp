#include "Cockpit/PlayerCockpit.h"

#include "Cockpit/CockpitInterior.h"
#include "Cockpit/CockpitShell.h"
#include "Cockpit/ControlShapes.h"
#include "Cockpit/GripSet.h"
#include "Cockpit/GripShapes.h"
#include "Cockpit/PilotFigure.h"

#include "Controls/ChaseCamera.h"
#include "Input/InputSystem.h"
#include "Mech/GameLog.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::string_view kOrderActions[] = {"OrderAttack", "OrderRally",   "OrderScatter",
                                              "OrderHalt",   "OrderRetreat", "OrderFireAtWill"};

void LogEvent(const ControlEvent& event) {
    constexpr std::string_view kHands[] = {"left hand", "right hand", "feet"};
    LogGame("Cockpit action: {} -> {} ({}, {}; sound {})", event.Action, event.Control, HandGestureName(event.Gesture),
            kHands[std::clamp(event.Hand, 0, 2)], event.Sound.empty() ? "none" : event.Sound);
}

} // namespace

void PlayerCockpit::Update(const CockpitMoment& frame) {
    m_Clock += frame.Dt;
    MoveSticks(frame);
    UpdateGrips(frame);
    UpdateCockpitActions(frame);
}

void PlayerCockpit::MoveSticks(const CockpitMoment& frame) {
    const Engine::InputSystem& input = frame.Input;
    const auto stick = [&](std::string_view name) {
        const Engine::InputAction* action = input.FindAction(name);
        return action ? DirectX::XMFLOAT2{action->ValueX(), action->ValueY()} : DirectX::XMFLOAT2();
    };
    const MechInput& drive = frame.Drive;
    Controls.Update({.Drive = stick("Drive"),
                     .AimYawDelta = drive.AimYawDelta,
                     .AimPitchDelta = drive.AimPitchDelta,
                     .Throttle = frame.Mech.Throttle,
                     .FullStop = drive.FullStop,
                     .SensorMode = frame.SensorMode,
                     .Order = m_Order,
                     .Dt = frame.Dt});
}

void PlayerCockpit::UpdateGrips(const CockpitMoment& frame) {
    const std::string& unit = frame.Mech.Class.Name;
    const CockpitDef& cockpit = CockpitFor(unit);
    if (std::string key = fmt::format("{}|{}|{}", unit, cockpit.Grips, GripStyle); key != m_GripKey) {
        m_GripKey = std::move(key);
        const Grip& grip = SharedGripSet().GripFor(cockpit, GripStyle);
        Controls.Grips = {&grip, &grip};
        Controls.Travel = grip.Travel;
        m_Bindings = ListGripBindings(grip, grip);
        LogGame("Grips: {} has the {} ({} action bindings on its buttons; style {})", unit, grip.Name,
                m_Bindings.size(), GripStyle.empty() ? "default" : GripStyle);
    }

    m_LiveActions.clear();
    m_Held.assign(m_Bindings.size(), 0);
    for (std::size_t i = 0; i < m_Bindings.size(); ++i) {
        const std::string& name = m_Bindings[i].Action;
        const Engine::InputAction* action = frame.Input.FindAction(name);
        if (!action || action->Bindings.empty() || !action->Active) continue;
        if (std::ranges::find(m_LiveActions, name) == m_LiveActions.end()) m_LiveActions.push_back(name);
        m_Held[i] = action->IsDown();
    }
    GripButtonPresses(Controls, m_Bindings, m_Held, SharedGripSet().Tuning, frame.Dt);
}

void PlayerCockpit::UpdateCockpitActions(const CockpitMoment& frame) {
    for (const CockpitAction& action : SharedCockpitControls().Actions)
        if (action.AcceptPress)
            if (const Engine::InputAction* input = frame.Input.FindAction(action.Name); input && input->IsPressed())
                Hands.RequestAction(action.Name);
    if (m_Order >= 0) {
        const int order = std::min(m_Order, kOrderButtons - 1);
        Hands.RequestAction(kOrderActions[order], order);
    }
    m_Order = -1;

    const MechController& mech = frame.Mech;
    const StartupState& startup = frame.Heat.Startup;
    const Engine::InputAction* override = frame.Input.FindAction("Override");
    Hands.Update({.Dt = frame.Dt,
                  .Throttle = mech.Throttle,
                  .ThrottleActive = !frame.Drive.SpeedMode,
                  .Crouched = mech.Crouching,
                  .Brace = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced,
                  .Vernier = mech.Boosting || mech.BoostAmount > 0,
                  .Run = frame.Running,
                  .Override = override && override->IsDown(),
                  .Hatch = frame.HatchWanted || mech.HatchOpen > 0.5f,
                  .CleanLens = frame.CleaningLens && !m_WasCleaning,
                  .SensorMode = frame.SensorMode,
                  .Camera = frame.View.SelectedCamera + 1,
                  .PowerSplit = frame.Power.Split,
                  .StartupStage = startup.Phase == StartupPhase::Starting ? startup.CurrentStage : -1,
                  .StartupDark = startup.Phase == StartupPhase::Dark,
                  .ThrustKick = frame.Striking && !m_WasStriking,
                  .Recoil = mech.HitJolt},
                 Controls);
    m_WasCleaning = frame.CleaningLens;
    m_WasStriking = frame.Striking;
    for (const ControlEvent& event : Hands.Events()) LogEvent(event);
}

void PlayerCockpit::AppendDraws(Engine::SceneView& view, const MechController& mech, const MechHeat& heat,
                                const ChaseCamera& camera) const {
    if (!camera.IsInCabin()) return;
    const DirectX::XMMATRIX cabin = DirectX::XMLoadFloat4x4(&camera.Cabin);
    if (camera.Cockpit != CockpitKind::Monitor) {
        BuildCockpitShell(CockpitFor(mech.Class.Name), cabin, Controls, GripStyle, m_LiveActions, view.Items);
        return;
    }
    const StartupState& startup = heat.Startup;
    BuildCockpitInterior(cabin,
                         {.DisplaysLight = startup.DisplayLevel(),
                          .BusLight = startup.ReactorLevel(),
                          .EmergencyLight = startup.DarkLevel(),
                          .HatchOpen = mech.HatchOpen,
                          .Controls = &Controls,
                          .GripStyle = GripStyle,
                          .ShownActions = &m_LiveActions},
                         view.Items, view.Lights);
    DrawPilot(cabin, PosePilot(&Controls, m_Clock, &Hands.Reach()), view.Items);
}

void PlayerCockpit::AppendHands(const ChaseCamera& camera, GreyboxParts& parts) const {
    const DirectX::XMMATRIX cabin = DirectX::XMLoadFloat4x4(&camera.Cabin);
    DrawPilot(cabin, PosePilot(&Controls, m_Clock, &Hands.Reach()), parts);
    DrawCockpitGrips(CockpitKind::Monitor, cabin, Controls, GripStyle, 1, m_LiveActions, parts);
    DrawCockpitControls(cabin, Controls, 1, parts);
}
