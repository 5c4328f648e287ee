/*
 * Moves the sticks, grip buttons and hands of the player's cockpit and draws the cabin and pilot
 * from them. Update runs first the sticks, then the grips, then the hands, which take the finished
 * Controls as input and give back events to log and sound. Hear and the scripted beats only leave
 * requests and flags, to be picked up later. The drawing and outline methods are const and share
 * SeatPilot, so the picture and the occluders come from the same pose.
 */
#include "Cockpit/PlayerCockpit.h"

#include "Cockpit/CockpitInterior.h"
#include "Cockpit/CockpitShell.h"
#include "Cockpit/ControlShapes.h"
#include "Cockpit/GripSet.h"
#include "Cockpit/GripShapes.h"
#include "Cockpit/PilotFigure.h"

#include "Cockpit/PlayerView.h"
#include "Controls/GameOptions.h"
#include "Controls/KyrellControlModel.h"
#include "Input/InputSystem.h"
#include "Mech/GameLog.h"
#include "Physics/VectorMath.h"
#include "Player/Player.h"

#include <algorithm>
#include <cmath>
#include <iterator>

using Engine::operator-;

namespace {

// The place in this list is the order's number: Hear turns a name into it and UpdateCockpitActions
// turns it back. Moving an entry therefore changes which order is given.
constexpr std::string_view kOrderActions[] = {"OrderAttack", "OrderRally",   "OrderScatter",
                                              "OrderHalt",   "OrderRetreat", "OrderFireAtWill"};

constexpr float kClickVolume = 0.6f; ///< Of a control under the pilot's hand: below everything that warns him.

void LogEvent(const ControlEvent& event) {
    constexpr std::string_view kHands[] = {"left hand", "right hand", "feet"};
    // Hand 0 is the left, 1 the right and 2 the feet; the clamp keeps any other number inside the
    // table.
    LogGame("Cockpit action: {} -> {} ({}, {}; sound {})", event.Action, event.Control, HandGestureName(event.Gesture),
            kHands[std::clamp(event.Hand, 0, 2)], event.Sound.empty() ? "none" : event.Sound);
}

} // namespace

// ---- Scripted runs ----

void PlayerCockpit::PlayCockpitBeats(const GameStep& step, Player& player, MechInput& drive) {
    constexpr float kFirst = 1, kEvery = 2.5f; // seconds
    constexpr std::size_t kRounds = 4;
    // Counted down before the early returns, so that an override still ends after the last beat.
    m_OverrideLeft = std::max(0.0f, m_OverrideLeft - step.Dt);
    const std::vector<std::string>& beats = m_Options.CockpitActions;
    // With an empty list this is 0 >= 0 and returns, which also keeps the modulo below from
    // dividing by zero.
    if (!step.Scripted || m_BeatsPlayed >= kRounds * beats.size()) return;
    m_BeatClock += step.Dt;
    // Beat n, from 0, is due at 1 + 2.5 n seconds. A list of two beats is played four times, eight
    // beats in all, with the last at 18.5 seconds.
    if (m_BeatClock < kFirst + kEvery * static_cast<float>(m_BeatsPlayed)) return;
    const std::string& beat = beats[m_BeatsPlayed++ % beats.size()];
    LogGame("--cockpit-action: {} at {:.1f} s", beat, m_BeatClock);
    PlayBeat(beat, step, player, drive);
}

// Beats take effect by different roads: some act on the mech at once, some set toggles in the
// drive input, which must therefore still be unused, some raise a flag for the owner, and the rest
// ask the hands for an action.
void PlayerCockpit::PlayBeat(std::string_view beat, const GameStep& step, Player& player, MechInput& drive) {
    if (beat == "coolant") {
        player.Mech.FlushCoolant(step.Out);
    } else if (beat == "power") {
        constexpr PowerSplit kAssault{4, 1, 1}, kRun{1, 4, 1};
        // From kAssault it asks for kRun and from any other split for kAssault, so that a repeated
        // beat has something to change.
        player.Mech.Power.Request(player.Mech.Power.Split == kAssault ? kRun : kAssault);
    } else if (beat == "crouch") {
        drive.CrouchToggle = true;
    } else if (beat == "brace") {
        drive.BraceToggle = true;
    } else if (beat == "sensors") {
        int& mode = player.Targeting.Sensors.Mode;
        if (player.IsKyrell()) mode = NextSensorMode(mode);
    } else if (beat == "order") {
        OrderBeatDue = true;
    } else if (beat == "override") {
        // Stands in for a held key for 1.5 seconds: UpdateCockpitActions treats any time left as
        // the Override button being down.
        m_OverrideLeft = 1.5f;
    } else if (beat == "hatch") {
        HatchBeatDue = true;
    } else if (beat == "wipe") {
        Hands.RequestAction("CleanLens");
    } else if (beat == "reload") {
        Hands.RequestAction("ManualReload");
    } else if (beat == "code") {
        Hands.RequestAction("LaunchBattleCode");
    } else {
        WarnGame("--cockpit-action: no beat {} (coolant, power, crouch, brace, sensors, order, override, hatch, wipe, "
                 "reload, code)",
                 beat);
    }
}

// ---- Each frame ----

void PlayerCockpit::Hear(const Feedback& feedback) {
    for (const std::string& action : feedback.Works) {
        // Orders go by number through GiveOrder, so OrderHalt becomes 3; everything else is asked
        // of the hands by name.
        const auto order = std::ranges::find(kOrderActions, action);
        if (order != std::end(kOrderActions))
            GiveOrder(static_cast<int>(order - std::begin(kOrderActions)));
        else
            Hands.RequestAction(action);
    }
    for (const float jolt : feedback.Jolts) Hands.Flinch(jolt);
}

void PlayerCockpit::Update(const GameStep& step, Player& player, const PlayerView& view, const MechInput& drive) {
    m_Clock += step.Dt;
    // A destroyed mech gets an empty input, which lets go of the sticks. This must run before
    // UpdateCockpitActions, because that clears the m_Order that the sticks still need to see.
    MoveSticks(step, player, player.Mech.Health.IsDestroyed() ? MechInput{} : drive);
    UpdateGrips(step, player);
    UpdateCockpitActions(step, player, view, drive);
    for (const ControlEvent& event : Hands.Events()) {
        LogEvent(event);
        // Other cockpits have no consoles, so nothing to click.
        if (!event.Sound.empty() && player.Mech.Sounds.InCockpitView && view.Chase.Cockpit == CockpitKind::Monitor)
            player.Mech.Sounds.Play(event.Sound, {}, kClickVolume);
    }
}

void PlayerCockpit::MoveSticks(const GameStep& step, const Player& player, const MechInput& drive) {
    // As the player's thumb holds it, whatever the stick's share in the aim.
    const auto thumb = [&](std::string_view name, int side) {
        const Engine::InputAction* action = step.Input.FindAction(name);
        if (!action || player.Mech.Health.IsDestroyed()) return DirectX::XMFLOAT2();
        // The action's value already has the binding's scale in it, and the step time too if it
        // counts per second. Dividing by both gives back the thumb's own deflection: with a scale
        // of 2 and a step of 0.02, a value of 0.04 becomes 1. A negative scale loses its sign the
        // same way.
        DirectX::XMFLOAT2 value{action->ValueX(), action->ValueY()};
        for (const Engine::InputBinding& binding : action->Bindings)
            if (binding.Type == Engine::BindingType::PadStick && binding.Code == side) {
                // The floor keeps a step of no length from dividing by zero.
                const float time = binding.PerSecond ? std::max(0.0001f, step.Dt) : 1;
                // An axis with hardly any scale is left as it is, since it can't be divided back.
                if (std::abs(binding.ScaleX) > 0.001f) value.x /= binding.ScaleX * time;
                if (std::abs(binding.ScaleY) > 0.001f) value.y /= binding.ScaleY * time;
                // Only the first binding to this stick is undone; a second one would divide the
                // value again.
                break;
            }
        return value;
    };
    // The left hand goes with the orders that the mech gets, whoever gives them.
    const float top = std::max(0.1f, player.Mech.Class().TopSpeed());
    // In speed mode the drive holds speeds, which become shares of the top speed: 15 of 30 puts
    // the stick at 0.5. The floor of 0.1 in top guards against a class with no speed. Otherwise
    // the axes are used as they are.
    const DirectX::XMFLOAT2 wanted = drive.SpeedMode
                                         ? DirectX::XMFLOAT2{drive.RequestedLateral / top, drive.RequestedSpeed / top}
                                         : DirectX::XMFLOAT2{drive.TurnAxis, drive.ThrottleAxis};
    Controls.Update({.Drive = wanted,
                     .AimYawDelta = drive.AimYawDelta,
                     .AimPitchDelta = drive.AimPitchDelta,
                     .Throttle = player.Mech.Controller.State().Throttle,
                     .FullStop = drive.FullStop,
                     .SensorMode = player.IsKyrell() ? player.Targeting.Sensors.Mode : 0,
                     .Order = m_Order,
                     .Pad = step.Input.UsingPad,
                     .PadLeft = thumb("Drive", 0),
                     .PadRight = thumb("Aim", 1),
                     .Dt = step.Dt});
}

void PlayerCockpit::UpdateGrips(const GameStep& step, const Player& player) {
    const std::string_view unit = player.Mech.Class().Name;
    const CockpitDef& cockpit = CockpitFor(unit);
    // The grip is looked up again only when the mech, its cockpit's grips or the style changes.
    // The key must name everything that the choice depends on, or an old grip would stay in the
    // cabin.
    if (std::string key = fmt::format("{}|{}|{}", unit, cockpit.Grips, GripStyle); key != m_GripKey) {
        m_GripKey = std::move(key);
        const Grip& grip = SharedGripSet().GripFor(cockpit, GripStyle);
        // Both hands get the same grip, by pointer into the shared set.
        Controls.Grips = {&grip, &grip};
        Controls.Travel = grip.Travel;
        m_Bindings = ListGripBindings(grip, grip);
        LogGame("Grips: {} has the {} ({} action bindings on its buttons; style {})", unit, grip.Name,
                m_Bindings.size(), GripStyle.empty() ? "default" : GripStyle);
    }

    m_LiveActions.clear();
    // One entry for each binding, at the same index. All start as released, so an action that is
    // missing, unbound or inactive can't leave its button pressed.
    m_Held.assign(m_Bindings.size(), 0);
    for (std::size_t i = 0; i < m_Bindings.size(); ++i) {
        const std::string& name = m_Bindings[i].Action;
        const Engine::InputAction* action = step.Input.FindAction(name);
        if (!action || action->Bindings.empty() || !action->Active) continue;
        // An action on several buttons is listed once but gets its own m_Held entry for each
        // button. It counts as live in a destroyed mech too, though nothing is held there.
        if (std::ranges::find(m_LiveActions, name) == m_LiveActions.end()) m_LiveActions.push_back(name);
        m_Held[i] = action->IsDown() && !player.Mech.Health.IsDestroyed();
    }
    GripButtonPresses(Controls, m_Bindings, m_Held, SharedGripSet().Tuning, step.Dt);
}

void PlayerCockpit::UpdateCockpitActions(const GameStep& step, const Player& player, const PlayerView& view,
                                         const MechInput& drive) {
    for (const CockpitAction& action : SharedCockpitControls().Actions)
        if (action.AcceptPress)
            if (const Engine::InputAction* input = step.Input.FindAction(action.Name); input && input->IsPressed())
                Hands.RequestAction(action.Name);
    // -1 means that no order was given. The number is capped at the last order button before it is
    // used as an index.
    if (m_Order >= 0) {
        const int order = std::min(m_Order, kOrderButtons - 1);
        Hands.RequestAction(kOrderActions[order], order);
    }
    // Used up; otherwise the hand would be sent to the same button every frame.
    m_Order = -1;

    const MechState& mech = player.Mech.Controller.State();
    const StartupState& startup = player.Mech.Heat.Startup;
    const KyrellControlModel* kyrell = player.Controls.Kyrell();
    // Kept as a single yes or no, so that the kick below can tell the start of a thrust from its
    // going on.
    const bool thrusts = mech.BoostAmount > 0 || mech.ThrustShare > 0;
    // Most fields tell how things stand now, but CleanLens and ThrustKick are true only in the
    // step in which the wiping or thrust begins. Camera is moved up by one, so that -1, no camera
    // selected, becomes 0. StartupStage is -1 unless the mech is starting.
    Hands.Update({.Dt = step.Dt,
                  .Placement = player.Mech.Placements,
                  .Dead = player.Mech.Health.IsDestroyed(),
                  .Throttle = mech.Throttle,
                  .ThrottleActive = !drive.SpeedMode,
                  .Crouched = mech.Crouching,
                  .Brace = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced,
                  .Vernier = mech.Boosting || mech.BoostAmount > 0,
                  .Run = kyrell && kyrell->IsRunning(),
                  .Override = step.Input.GetAction("Override").IsDown() || m_OverrideLeft > 0,
                  .Hatch = HatchWanted || mech.HatchOpen > 0.5f,
                  .CleanLens = CleansLens && !m_WasCleaning,
                  .SensorMode = kyrell ? player.Targeting.Sensors.Mode : 0,
                  .Camera = view.Chase.SelectedCamera + 1,
                  .PowerSplit = player.Mech.Power.Split,
                  .StartupStage = startup.Phase == StartupPhase::Starting ? startup.CurrentStage : -1,
                  .StartupDark = startup.Phase == StartupPhase::Dark,
                  .ThrustKick = thrusts && !m_WasThrusting,
                  .Recoil = mech.HitJolt},
                 Controls);
    // Stored only after Hands.Update has compared them; any earlier and neither start would ever
    // be seen.
    m_WasCleaning = CleansLens;
    m_WasThrusting = thrusts;
}

// ---- The picture ----

void PlayerCockpit::AppendDraws(Engine::SceneView& view, const MechState& mech, const MechHeat& heat,
                                const ChaseCamera& camera) const {
    if (!camera.IsInCabin()) return;
    const DirectX::XMMATRIX cabin = DirectX::XMLoadFloat4x4(&camera.Cabin);
    if (mech.HatchOpen <= 0) { // rain, snow and smoke stay outside
        constexpr float kRoom = 1.4f;
        std::erase_if(view.Particles, [&](const Engine::ParticleDraw& particle) {
            // Large puffs are cleared from further away: one of size 2 reaches 0.8, so it goes
            // when its centre is within 2.2 of the camera.
            const float reach = 0.4f * particle.Size; // of a large puff through the walls
            return Engine::Length(particle.Position - view.CameraPosition) < kRoom + reach;
        });
    }
    GreyboxParts& parts = view.Items.Of(this);
    // The list may already hold parts, and the loop at the end must give the shelter only to those
    // added from here on.
    const std::size_t first = parts.size();
    if (camera.Cockpit == CockpitKind::Monitor) {
        const StartupState& startup = heat.Startup;
        const float dimmed = view.Daylight; // so as not to blind the pilot to the dark outside
        BuildCockpitInterior(cabin,
                             {.DisplaysLight = startup.DisplayLevel() * dimmed,
                              .BusLight = startup.ReactorLevel() * dimmed,
                              .EmergencyLight = startup.DarkLevel(),
                              .HatchOpen = mech.HatchOpen,
                              .Controls = &Controls,
                              .GripStyle = GripStyle,
                              .ShownActions = &m_LiveActions},
                             parts, view.Lights);
    } else {
        BuildShell(CockpitFor(mech.Class.Name), cabin, Controls, GripStyle, m_LiveActions, parts, view.Daylight);
    }
    // A cabin without windows gets no sun until its hatch opens, and the head that the view looks out of no shadow.
    // A trace of shelter stays: without any it would mirror its own hull, which the pilot doesn't see.
    const float shelter = camera.Cockpit == CockpitKind::Monitor ? std::clamp(1 - mech.HatchOpen, 0.001f, 1.0f) : 0;
    const SeatedPilot pilot = SeatPilot(camera);
    // The body is told whether any sun gets in. In the monitor cockpit a shut hatch gives a
    // shelter of 1 and so false; a hatch a quarter open gives 0.75 and true. The other kinds have
    // no shelter and are always true.
    Body.AppendDraws(pilot.Cabin, pilot.Pose, shelter < 1, view.Items.Of(&Body));
    for (std::size_t i = first; i < parts.size(); ++i) parts[i].Shelter = shelter;
}

PlayerCockpit::SeatedPilot PlayerCockpit::SeatPilot(const ChaseCamera& camera) const {
    PilotReach reach = Hands.Reach();
    DirectX::XMMATRIX cabin = DirectX::XMLoadFloat4x4(&camera.Cabin);
    // The pose is made in the monitor cabin's measures. The shift is applied before the cabin
    // matrix and brings the pilot's eye point to the origin of these cabins. Only the hands' reach
    // is dropped; the rest of it stays.
    if (camera.Cockpit != CockpitKind::Monitor) {
        reach.Hands = {}; // there are no consoles to reach for
        cabin = DirectX::XMMatrixTranslation(-kCabinEye.x, -kCabinEye.y, -kCabinEye.z) * cabin;
    }
    // Reads nothing that changes between two updates, so calls in the same frame with the same
    // camera agree. The reach is a local copy, lent for this call only.
    return {cabin, PosePilot(&Controls, m_Clock, &reach, camera.Cockpit)};
}

std::vector<ScreenOccluder> PlayerCockpit::OutlinePilot(const ChaseCamera& camera,
                                                        const DirectX::XMFLOAT4X4& viewProjection, float width,
                                                        float height) const {
    std::vector<ScreenOccluder> occluders;
    const SeatedPilot pilot = SeatPilot(camera);
    // Only the body is outlined here; FindOccluders adds the grips and controls.
    Body.AppendOccluders(pilot.Cabin, pilot.Pose, viewProjection, width, height, occluders);
    return occluders;
}

std::vector<ScreenOccluder> PlayerCockpit::FindOccluders(const ChaseCamera& camera,
                                                         const DirectX::XMFLOAT4X4& viewProjection, float width,
                                                         float height) const {
    // A list of its own, thrown away at the end: the grips and controls are built again just to be
    // projected onto the screen, and nothing is added to the scene.
    GreyboxParts parts;
    const DirectX::XMMATRIX cabin = DirectX::XMLoadFloat4x4(&camera.Cabin);
    DrawCockpitGrips(CockpitKind::Monitor, cabin, Controls, GripStyle, 1, m_LiveActions, parts);
    DrawCockpitControls(cabin, Controls, 1, parts);
    std::vector<ScreenOccluder> occluders = OutlinePilot(camera, viewProjection, width, height);
    // Goes behind the pilot's own outlines in the one list that the caller gets.
    std::ranges::move(BuildScreenSurfaces(parts, viewProjection, width, height), std::back_inserter(occluders));
    return occluders;
}
