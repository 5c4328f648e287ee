/*
 * Turns what the mech does into movements of hands and feet, and moves the console elements those
 * hands work. Update compares the frame's inputs with the last ones, makes requests of the
 * differences and deals them to two hands, each with its own queue. A hand goes from Idle through
 * Reaching, Working and Returning back to Idle; while Working it drives its element, and LetGo
 * settles the elements that no hand is working. m_Latched holds the values that stay after a hand
 * has gone. RequestAction can add requests between updates; pose and events are read after Update.
 */
#include "Cockpit/CockpitHands.h"

#include "Cockpit/ControlShapes.h"
#include "Cockpit/GripSet.h"

#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

constexpr float kLeastWork = 0.01f; // seconds
constexpr float kFootSeconds = 0.06f;
constexpr float kMostRecoil = 0.4f; // of a stick's travel

float Fall(float value, float step) {
    return std::max(0.0f, value - step);
}

/// A short push out and back, while its timer runs out.
float Swing(float timer, float seconds) {
    // A half sine: with 0.2 seconds, a timer of 0.2 gives 0, 0.1 gives 1, and 0 gives 0 again.
    return timer > 0 ? std::sin((1 - timer / std::max(0.001f, seconds)) * XM_PI) : 0;
}

/// Where the palm stops so that the fingers reach a surface.
XMFLOAT3 HandApproachPoint(const ControlTouch& touch, int hand) {
    // A fixed shoulder on the hand's own side. The palm ends 0.045 off the surface along its
    // normal and another 0.05 back towards that shoulder.
    const XMFLOAT3 shoulder{hand > 0 ? 0.2f : -0.2f, 0.96f, -0.14f};
    const XMFLOAT3 back = Engine::NormalizeOr(shoulder - touch.Point, {0, 1, 0});
    return touch.Point + touch.Normal * 0.045f + back * 0.05f;
}

/// Where the palm rests on its grip.
XMFLOAT3 GripPalm(const ControlDeflections& controls, int hand) {
    const XMFLOAT3 palm = GripForHand(controls, hand).MountPoint(hand);
    XMFLOAT3 placed;
    XMStoreFloat3(&placed, XMVector3TransformCoord(XMLoadFloat3(&palm),
                                                   GripBaseTransform(CockpitKind::Monitor, hand, controls).Matrix));
    return placed;
}

} // namespace

ConsoleElement* CockpitControlState::Request::StateIn(ControlDeflections& controls) const {
    // A negative FirstElement marks a control without console elements; its Slot must not be used,
    // as the index could fall below the array.
    return Control->FirstElement < 0 ? nullptr : &controls.Elements[Slot()];
}

bool CockpitControlState::RequestAction(std::string_view name, int element, float value) {
    const CockpitAction* action = FindCockpitAction(name);
    if (!action || !action->NotDiegetic.empty()) return false;
    if (action->Control.empty())
        for (int hand = 0; hand < 2; ++hand) {
            // m_Grips dates from the last Update; a null entry, as before the first one, stands
            // for the default grip. A binding on either hand answers the request without a reach.
            const Grip* grip = m_Grips[static_cast<std::size_t>(hand)];
            if ((grip ? *grip : SharedGripSet().DefaultGrip()).Binds(hand, name)) return true;
        }
    if (action->GripOnly) return false;
    const CockpitControl* control = FindCockpitControl(ControlForAction(name));
    if (!control) return false;
    // Pedals are accepted but not queued, because StepFeet moves them straight from the inputs.
    // For other controls the element is clamped, so 5 on a control of 3 becomes 2.
    if (control->Kind != ControlKind::Pedal)
        m_Requests.push_back({action, control, std::clamp(element, 0, control->Count - 1), value});
    return true;
}

// Requests are gathered first and dealt out by HandOut, then LetGo settles the free elements
// before StepHand writes the worked ones. m_Last is replaced at the end, because RequestChanges
// and StepFeet look for edges against it.
void CockpitControlState::Update(const CockpitInputs& inputs, ControlDeflections& controls) {
    const float dt = std::max(0.0f, inputs.Dt);
    m_Events.clear();
    m_Grips = controls.Grips;

    if (m_Started && inputs.Placement == m_Last.Placement)
        RequestChanges(inputs);
    else
        TakeStartValues(inputs, controls);
    if (const CockpitControl* switches = FindCockpitControl("startupSwitches");
        inputs.StartupDark && switches && switches->FirstElement >= 0)
        for (int i = 0; i < switches->Count; ++i) {
            const auto slot = static_cast<std::size_t>(switches->FirstElement + i);
            // Both are set: with the latch left at 1, LetGo would move the switch back up.
            controls.Elements[slot].Value = m_Latched[slot] = 0;
        }

    // What waits is dropped, but a hand already on its way finishes its movement; StaysOn no
    // longer keeps it on a held control.
    if (inputs.Dead) {
        m_Requests.clear();
        for (Hand& hand : m_Hands) hand.Queue.clear();
    }
    HandOut(controls);
    LetGo(dt, controls);
    for (int hand = 0; hand < 2; ++hand) StepHand(hand, inputs, dt, controls);
    StepFeet(inputs.Dead ? CockpitInputs{} : inputs, dt, controls);
    StepBody(inputs, dt, controls);
    m_Last = inputs;
    m_Started = true;
}

// ---- What the hands are asked to do ----

/// In a mech that is new to him the controls stand from the first moment as it is.
void CockpitControlState::TakeStartValues(const CockpitInputs& inputs, ControlDeflections& controls) {
    if (m_Started) { // what was asked of the last one is off
        m_Hands = {};
        m_Requests.clear();
    }
    // Sets a latching element without a hand. Elements past the control's count are ignored, since
    // their slot could belong to another control.
    const auto set = [&](std::string_view action, int element, float value) {
        const CockpitControl* control = FindCockpitControl(ControlForAction(action));
        if (control && control->Latching && control->FirstElement >= 0 && element < control->Count)
            ApplyControlAtOnce({FindCockpitAction(action), control, element, value}, controls);
    };
    set("Crouch", 0, inputs.Crouched ? 1.0f : 0.0f);
    set("Hatch", 0, inputs.Hatch ? 1.0f : 0.0f);
    for (int i = 0; i < 3; ++i) set("PowerMenu", i, static_cast<float>(inputs.PowerSplit[static_cast<std::size_t>(i)]));
    const CockpitControl* switches = FindCockpitControl("startupSwitches");
    // Stage 2 throws switches 0, 1 and 2; outside a startup, at -1, the whole row is thrown.
    const int thrown = inputs.StartupStage >= 0 ? inputs.StartupStage + 1 : switches ? switches->Count : 0;
    for (int i = 0; i < thrown; ++i) set("Startup", i, 1);
}

void CockpitControlState::RequestChanges(const CockpitInputs& inputs) {
    const auto follow = [this](std::string_view action, bool now, bool before) {
        // A change asks for a hand, not the state itself, so a crouch held for many frames gives
        // one reach.
        if (now != before) RequestAction(action, 0, now ? 1.0f : 0.0f);
    };
    follow("Crouch", inputs.Crouched, m_Last.Crouched);
    follow("Hatch", inputs.Hatch, m_Last.Hatch);
    if (inputs.SensorMode != m_Last.SensorMode) RequestAction("CycleSensors", 0, static_cast<float>(inputs.SensorMode));
    if (inputs.Camera != m_Last.Camera)
        RequestAction(inputs.Camera > m_Last.Camera ? "CameraNext" : "CameraPrevious", 0,
                      static_cast<float>(inputs.Camera));
    for (std::size_t i = 0; i < inputs.PowerSplit.size(); ++i)
        if (inputs.PowerSplit[i] != m_Last.PowerSplit[i])
            RequestAction("PowerMenu", static_cast<int>(i), static_cast<float>(inputs.PowerSplit[i]));
    if (inputs.StartupStage != m_Last.StartupStage && inputs.StartupStage >= 0)
        RequestAction("Startup", inputs.StartupStage);
    if (inputs.Override && !m_Last.Override) RequestAction("Override");
    if (inputs.CleanLens) RequestAction("CleanLens");
    RequestThrottle(inputs);
}

/// One reach for a movement of the lever, however long that lasts.
void CockpitControlState::RequestThrottle(const CockpitInputs& inputs) {
    const bool moved = inputs.ThrottleActive && std::abs(inputs.Throttle - m_Last.Throttle) > 0.0001f;
    if (!moved) {
        m_ThrottleIdle += std::max(0.0f, inputs.Dt);
        return;
    }
    // Movement resets the idle time, so a lever moved without a pause of ThrottleIdleSeconds gets
    // a single reach. StaysOn reads the same time to decide when the hand leaves.
    if (m_ThrottleIdle >= SharedCockpitControls().Timing.ThrottleIdleSeconds) RequestAction("Throttle");
    m_ThrottleIdle = 0;
}

// Each request takes the first case that fits: done at once when inactive, merged into the work in
// hand, merged into a waiting request, started by an idle hand, queued, or done at once when the
// queue is full. Merging keeps the latest value, so a knob asked for 1, then 2, then 3 needs no
// second reach.
void CockpitControlState::HandOut(ControlDeflections& controls) {
    for (const Request& request : m_Requests) {
        Hand& hand = m_Hands[request.Control->Place == ControlPlace::LeftConsole ? 0 : 1];
        const bool atWork = hand.State == HandState::Reaching || hand.State == HandState::Working;
        const auto waiting =
            std::ranges::find_if(hand.Queue, [&](const Request& other) { return other.IsSameElement(request); });
        if (!Active) {
            ApplyControlAtOnce(request, controls);
        } else if (atWork && hand.Work.IsSameElement(request)) {
            hand.Work.Value = request.Value;
            if (hand.State == HandState::Working && !hand.Work.Action->Hold) {
                // The work starts over from where the element stands now, which avoids a jump back
                // to the old start value. A held action keeps its timer.
                const ConsoleElement* element = request.StateIn(controls);
                hand.StartValue = element ? element->Value : 0;
                hand.Timer = 0;
            }
        } else if (waiting != hand.Queue.end()) {
            waiting->Value = request.Value;
        } else if (hand.State == HandState::Idle) {
            Start(hand, request);
        } else if (static_cast<int>(hand.Queue.size()) < SharedCockpitControls().Timing.Queue) {
            hand.Queue.push_back(request);
        } else {
            ApplyControlAtOnce(request, controls);
        }
    }
    m_Requests.clear();
}

void CockpitControlState::ApplyControlAtOnce(const Request& request, ControlDeflections& controls) {
    ConsoleElement* element = request.StateIn(controls);
    if (!element) return;
    // The latch must follow the value, or LetGo would undo it in the next frames.
    if (request.Control->Latching) element->Value = m_Latched[request.Slot()] = request.Value;
    if (request.Control->Kind == ControlKind::Button || request.Control->Kind == ControlKind::GuardedToggle)
        element->Lit = 1;
}

/// Whatever no hand works goes back to where it stays.
void CockpitControlState::LetGo(float dt, ControlDeflections& controls) {
    for (const CockpitControl& control : SharedCockpitControls().Controls) {
        for (int i = 0; control.FirstElement >= 0 && i < control.Count; ++i) {
            const Request here{nullptr, &control, i, 0};
            const auto worksHere = [&](const Hand& hand) {
                return hand.State == HandState::Working && hand.Work.IsSameElement(here);
            };
            if (std::ranges::any_of(m_Hands, worksHere)) continue;
            ConsoleElement& element = controls.Elements[here.Slot()];
            element.Press = Fall(element.Press, dt / 0.08f);
            element.Guard = Fall(element.Guard, dt / 0.15f);
            element.Lit = Fall(element.Lit, dt);
            // A knob with 4 detents spans 0 to 3 and may move 3 / 0.12 = 25 per second, so its
            // full travel takes 0.12 seconds, just as a two-way switch does.
            const float detents = static_cast<float>(std::max(control.Detents - 1, 1));
            element.Value = control.Latching ? MoveToward(element.Value, m_Latched[here.Slot()], dt / 0.12f * detents)
                                             : Fall(element.Value, dt / 0.1f);
        }
    }
}

// ---- One hand ----

void CockpitControlState::Start(Hand& hand, const Request& request) {
    hand.State = HandState::Reaching;
    hand.Timer = 0;
    hand.Work = request;
}

void CockpitControlState::StepHand(int index, const CockpitInputs& inputs, float dt, ControlDeflections& controls) {
    const CockpitTiming& timing = SharedCockpitControls().Timing;
    Hand& hand = m_Hands[static_cast<std::size_t>(index)];
    if (hand.State == HandState::Idle && !hand.Queue.empty()) {
        Start(hand, hand.Queue.front());
        hand.Queue.pop_front();
    }
    if (hand.State != HandState::Idle) hand.Timer += dt;

    if (hand.State == HandState::Reaching && hand.Timer >= timing.ReachSeconds) BeginWork(index, controls);
    if (hand.State == HandState::Working) {
        const bool stays = StaysOn(hand, inputs);
        // An open cover stays open, and its switch thrown, for as long as the pilot holds it.
        if (stays && hand.Work.Control->Kind == ControlKind::GuardedToggle)
            hand.Timer = std::min(hand.Timer, hand.WorkSeconds / 2);
        Animate(hand, std::min(1.0f, hand.Timer / hand.WorkSeconds), controls);
        if (hand.Timer >= hand.WorkSeconds && !stays) {
            hand.State = HandState::Returning;
            hand.Timer = 0;
            // Kept now, because LetGo may move the element once the hand is off it, and the way
            // back must start where the hand was.
            hand.LastPalm = HandApproachPoint(ControlGrabPoint(*hand.Work.Control, hand.Work.Element, controls), index);
        }
    }
    if (hand.State == HandState::Returning && hand.Timer >= timing.ReturnSeconds) {
        hand.State = HandState::Idle;
        hand.Timer = 0;
    }
    PoseHand(index, controls);
}

void CockpitControlState::BeginWork(int index, ControlDeflections& controls) {
    Hand& hand = m_Hands[static_cast<std::size_t>(index)];
    const Request& work = hand.Work;
    hand.State = HandState::Working;
    // Time past the reach counts towards the work: a timer of 0.34 with a reach of 0.3 starts the
    // work at 0.04.
    hand.Timer -= SharedCockpitControls().Timing.ReachSeconds;
    const ConsoleElement* element = work.StateIn(controls);
    hand.StartValue = element ? element->Value : 0;
    // The base time. For a knob it grows with the distance, so 0.2 seconds per detent from 0 to 3
    // gives 0.6.
    hand.WorkSeconds = std::max(kLeastWork, work.Action->Seconds);
    // Every detent takes its time.
    if (work.Control->Kind == ControlKind::Knob)
        hand.WorkSeconds = std::max(hand.WorkSeconds, std::abs(work.Value - hand.StartValue) * work.Action->Seconds);
    m_Events.push_back({work.Action->Name, work.Control->Id, work.Action->Gesture, index, work.Control->Sound});
}

/// Whether the hand must stay on its control because the action goes on.
bool CockpitControlState::StaysOn(const Hand& hand, const CockpitInputs& inputs) const {
    if (!hand.Work.Action->Hold || inputs.Dead) return false;
    if (hand.Work.Action->Name == "Throttle")
        return m_ThrottleIdle < SharedCockpitControls().Timing.ThrottleIdleSeconds;
    return inputs.Override;
}

void CockpitControlState::Animate(const Hand& hand, float progress, ControlDeflections& controls) {
    ConsoleElement* element = hand.Work.StateIn(controls);
    if (!element) return;
    const float p = Limit(progress, 0, 1), wanted = hand.Work.Value;
    const bool latching = hand.Work.Control->Latching;
    const float turned = hand.StartValue + (wanted - hand.StartValue) * SmoothStep(p);
    switch (hand.Work.Control->Kind) {
    case ControlKind::Button:
        // Down by p = 0.25, held until 0.7, and up again at 1.
        element->Press = p < 0.7f ? SmoothStep(4 * p) : 1 - SmoothStep((p - 0.7f) / 0.3f);
        element->Lit = std::max(element->Lit, element->Press);
        break;
    case ControlKind::GuardedButton:
        // The cover is open at p = 0.5, then the button goes down until 0.7. Neither is taken back
        // here; LetGo drops both when the hand leaves.
        element->Guard = SmoothStep(2 * p);
        element->Press = p >= 0.5f ? SmoothStep((p - 0.5f) / 0.2f) : 0;
        break;
    case ControlKind::Toggle:
        // A latching switch flips at 0.4 and stays; a momentary one is on from 0.3 to 0.85.
        if (latching)
            element->Value = p < 0.4f ? hand.StartValue : wanted;
        else
            element->Value = p >= 0.3f && p < 0.85f ? 1 : 0;
        break;
    case ControlKind::GuardedToggle:
        // The cover is open at 0.25 and closes from 0.75. The switch is on around the middle,
        // which is why StepHand stops the timer at half while the hand stays.
        element->Guard = SmoothStep(p < 0.75f ? 4 * p : 4 * (1 - p));
        element->Value = p >= 0.35f && p < 0.65f ? 1 : 0;
        if (element->Value > 0) element->Lit = 1;
        break;
    case ControlKind::Knob:
        element->Value = turned;
        break;
    case ControlKind::Lever:
    case ControlKind::Handle:
        element->Value = latching ? turned : std::sin(p * XM_PI);
        break;
    default:
        break;
    }
    // Stored from the first frame of the work, so the value holds when LetGo takes over.
    if (latching) m_Latched[hand.Work.Slot()] = wanted;
}

void CockpitControlState::PoseHand(int index, const ControlDeflections& controls) {
    const Hand& hand = m_Hands[static_cast<std::size_t>(index)];
    PilotReach::Hand& pose = m_Reach.Hands[static_cast<std::size_t>(index)];
    pose = {};
    if (hand.State == HandState::Idle) return;

    const CockpitTiming& timing = SharedCockpitControls().Timing;
    const ControlTouch touch = ControlGrabPoint(*hand.Work.Control, hand.Work.Element, controls);
    // Both ends are worked out anew each frame, so the path follows a grip or an element that
    // moves meanwhile.
    const XMFLOAT3 home = GripPalm(controls, index), there = HandApproachPoint(touch, index);
    pose.Target = touch.Point;
    pose.TargetNormal = touch.Normal;
    pose.Gesture = hand.Work.Action->Gesture;

    // On its way the hand rises over what lies between.
    const auto travel = [&](const XMFLOAT3& from, const XMFLOAT3& to, float seconds) {
        // The share runs from 0 to 1; the lift is 0 at both ends and full at a share of 0.5.
        const float share = SmoothStep(hand.Timer / std::max(0.001f, seconds));
        pose.Palm = from + (to - from) * share;
        pose.Palm.y += std::sin(share * XM_PI) * timing.LiftMetres;
        return share;
    };
    switch (hand.State) {
    case HandState::Reaching:
        pose.Reach = travel(home, there, timing.ReachSeconds);
        break;
    case HandState::Returning:
        pose.Reach = 1 - travel(hand.LastPalm, home, timing.ReturnSeconds);
        break;
    default:
        pose.Reach = 1;
        pose.Palm = there;
        pose.Press = std::min(1.0f, hand.Timer / hand.WorkSeconds);
        break;
    }
}

// ---- Feet and body ----

void CockpitControlState::StepFeet(const CockpitInputs& inputs, float dt, ControlDeflections& controls) {
    const CockpitControls& cockpit = SharedCockpitControls();
    m_StampTimer = Fall(m_StampTimer, dt);
    if (!Active) {
        controls.PedalStamp = {};
        return;
    }
    const auto report = [&](std::string_view action, std::string_view pedal, HandGesture gesture) {
        m_Events.push_back({action, pedal, gesture, 2, cockpit.SoundOf(ControlKind::Pedal)});
    };
    // The timer keeps both pedals down for PedalStampSeconds, so a tap of one frame still shows.
    if (inputs.Vernier && !m_Last.Vernier) {
        m_StampTimer = cockpit.Timing.PedalStampSeconds;
        report("Vernier", "bothPedals", HandGesture::Stamp);
    }
    if (inputs.Brace && !m_Last.Brace) report("Brace", "bothPedals", HandGesture::Press);
    if (inputs.Run && !m_Last.Run) report("Run", "rightPedal", HandGesture::Press);

    // Running presses the right pedal alone, while brace and vernier press both.
    const float both = inputs.Brace || inputs.Vernier || m_StampTimer > 0 ? 1.0f : 0.0f;
    const float share = BlendShare(dt, kFootSeconds);
    controls.PedalStamp[0] += (both - controls.PedalStamp[0]) * share;
    controls.PedalStamp[1] += ((inputs.Run ? 1.0f : both) - controls.PedalStamp[1]) * share;
}

void CockpitControlState::StepBody(const CockpitInputs& inputs, float dt, ControlDeflections& controls) {
    const CockpitTiming& timing = SharedCockpitControls().Timing;
    // The sticks answer the thrusters and the recoil of the guns.
    if (inputs.ThrustKick && Active) m_ThrustTimer = timing.ThrustSeconds;
    m_ThrustTimer = Fall(m_ThrustTimer, dt);
    const float kick = Swing(m_ThrustTimer, timing.ThrustSeconds) * timing.ThrustShare;
    // The recoil is capped: a share of 0.1 per degree at 6 degrees would be 0.6 and becomes 0.4.
    const float recoil = Active ? Limit(timing.RecoilShare * inputs.Recoil, 0, kMostRecoil) : 0;
    // Recoil lowers both sticks, and the thrust raises the second one alone: a kick of 0.3 with a
    // recoil of 0.1 gives -0.1 and 0.2.
    controls.StickOffset = {XMFLOAT2{0, -recoil}, XMFLOAT2{0, kick - recoil}};

    m_FlinchTimer = Fall(m_FlinchTimer, dt);
    m_Reach.Flinch = Active ? Swing(m_FlinchTimer, timing.FlinchSeconds) * timing.FlinchMetres * m_FlinchStrength : 0;
    const float pressed = Active && inputs.Vernier ? timing.BoostPressMetres : 0;
    m_Reach.BoostPress += (pressed - m_Reach.BoostPress) * BlendShare(dt, std::max(0.001f, timing.BoostPressSeconds));
}

void CockpitControlState::Flinch(float strength) {
    strength = Limit(strength, 0, 1);
    // A weaker hit does not soften one still running: 0.3 after 0.8 stays 0.8. The timer restarts
    // either way.
    m_FlinchStrength = m_FlinchTimer > 0 ? std::max(m_FlinchStrength, strength) : strength;
    m_FlinchTimer = SharedCockpitControls().Timing.FlinchSeconds;
}
