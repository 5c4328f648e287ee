/*
 * Replays each console action with a simulated pilot and reports whether his hand arrives in time,
 * works the control, clicks once and returns without touching the furniture. CheckConsoleReplay
 * picks the actions and hands each to ReplayAction, which starts a fresh pilot, steps him through
 * every frame and condenses what it saw into a Replay. The caller turns each Replay into entries
 * in lists of failures, one list per kind. A report passes when its lists are empty, so one bad
 * action fails the report but doesn't stop the others from being replayed.
 */
#include "Checks/CockpitActions.h"

#include "Cockpit/ControlShapes.h"
#include "Cockpit/PilotFigure.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

using DirectX::XMFLOAT3;
using Engine::Length;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

// The four seconds hold for a kCheckStep of 1/120 s, as 480 / 120 = 4; another step changes how
// long the pilot is watched.
constexpr int kReplayFrames = 480; // 4 s
constexpr float kTouch = 0.003f;   // of an arm and the furniture

// Gestures not listed here are left out of the replay, so a new console gesture has to be added to
// be checked.
bool IsConsoleGesture(HandGesture gesture) {
    switch (gesture) {
    case HandGesture::Poke:
    case HandGesture::Flip:
    case HandGesture::GuardedFlip:
    case HandGesture::GuardedHold:
    case HandGesture::Turn:
    case HandGesture::Pull:
    case HandGesture::Scripted:
        return true;
    default:
        return false;
    }
}

/// The first point of an arm that is inside the furniture.
std::string FirstBoneInFurniture(const PilotPose& pose, std::size_t hand, bool skipFingers) {
    const XMFLOAT3 &elbow = pose.Elbow[hand], &wrist = pose.Wrist[hand];
    // The order matters: the first five points are the arm and hand, the last three the
    // fingertips, which can then be left off by taking a shorter span.
    const std::pair<const char*, XMFLOAT3> bones[] = {{"elbow", elbow},
                                                      {"forearm", (elbow + wrist) * 0.5f},
                                                      {"wrist", wrist},
                                                      {"palm", pose.Grip[hand]},
                                                      {"knuckles", pose.Knuckle[hand]},
                                                      {"index", pose.IndexTip[hand]},
                                                      {"thumb", pose.ThumbTip[hand]},
                                                      {"fingers", pose.FingerTip[hand]}};
    for (const auto& [name, point] : std::span(bones).first(skipFingers ? 5 : 8))
        if (InsideCabinFurniture(point, kTouch))
            return fmt::format("{} at ({:.2f}, {:.2f}, {:.2f})", name, point.x, point.y, point.z);
    // An empty text means that no point touched.
    return {};
}

/// What one action's replay showed.
struct Replay {
    // Stays negative when the hand never gets there, which the caller reports as late.
    float Arrived = -1; ///< Seconds.
    float HandLength = 0;
    float Moved = 0;
    int Clicks = 0;
    // OtherStayed starts true because each frame can only clear it.
    bool Returned = false, OtherStayed = true;
    std::string Touched;
};

/// Asks for an action and watches the pilot for four seconds; nothing when he doesn't take it up.
std::optional<Replay> ReplayAction(const CockpitAction& action, const CockpitControl& control, const Grip* grip) {
    // The left hand serves the left console and the right hand every other place. The other hand's
    // index is 1 minus this one.
    const std::size_t hand = control.Place == ControlPlace::LeftConsole ? 0 : 1, other = 1 - hand;
    // The last element stands for the whole control: with a Count of 3 it is element 2.
    const int element = control.Count - 1;
    PilotAtWork pilot(grip);
    // The pilot's constructor sets only the grips, so their travel is filled in here, before the
    // first step.
    if (grip) pilot.Controls.Travel = grip->Travel;
    pilot.Step();
    const bool throttle = action.Name == "Throttle";
    // A knob is asked for its last detent, so 4 detents give the value 3; other kinds are asked
    // for 1.
    const float value = control.Kind == ControlKind::Knob ? static_cast<float>(control.Detents - 1) : 1;
    // The throttle is driven through the inputs instead of by a request, so it can't be refused
    // here.
    if (throttle)
        pilot.Inputs.ThrottleActive = true;
    else if (!pilot.Hands.RequestAction(action.Name, element, value))
        return std::nullopt;

    Replay replay;
    for (int frame = 1; frame <= kReplayFrames; ++frame) {
        const float time = static_cast<float>(frame) * kCheckStep;
        // The ramp reaches 0.5 after 0.2 s and stays at 1 from 0.4 s on. Input and control get the
        // same value before the step.
        if (throttle) pilot.Inputs.Throttle = pilot.Controls.Throttle = std::min(time, 0.4f) * 2.5f;
        // The override input is held for the first 0.6 s and then let go, which leaves the rest of
        // the replay for the hand's return.
        pilot.Inputs.Override = action.Name == "Override" && time < 0.6f;
        pilot.Step();
        // Only events from this control in its own sound count. A control without a sound
        // therefore ends with 0 clicks, which the caller reports as wrong.
        replay.Clicks += static_cast<int>(std::ranges::count_if(pilot.Hands.Events(), [&](const ControlEvent& event) {
            return event.Control == control.Id && !control.Sound.empty() && event.Sound == control.Sound;
        }));
        // A control without elements keeps Moved at 0, and the caller leaves it out of the test
        // for still controls.
        if (control.FirstElement >= 0) {
            const ConsoleElement& state =
                pilot.Controls.Elements[static_cast<std::size_t>(control.FirstElement + element)];
            // The peak over all frames is kept, so a button that is pressed and springs back still
            // counts as moved.
            replay.Moved = std::max({replay.Moved, std::abs(state.Value), state.Guard, state.Press});
        }

        const PilotReach& reach = pilot.Hands.Reach();
        const PilotPose pose = PosePilot(&pilot.Controls, time, &reach);
        // The hand's length is measured once, in the first frame of full reach, when the arm is
        // stretched to the control.
        if (replay.Arrived < 0 && reach.Hands[hand].Reach >= 1) {
            replay.Arrived = time;
            replay.HandLength = Length(pose.Wrist[hand] - pose.Grip[hand]);
        }
        // The resting point is worked out from this frame's controls, so a grip that moves with
        // its stick carries the hand along without counting as a stray. The hand may be up to 5 mm
        // off.
        const XMFLOAT3 home = GripPalmPoint(pilot.Controls, static_cast<int>(other));
        replay.OtherStayed &= reach.Hands[other].Reach == 0 && Length(pose.Grip[other] - home) < 0.005f;
        // Past 0.8 of the reach the fingertips are no longer tested, as they have to touch the
        // control. The first touch is kept for the report.
        if (replay.Touched.empty()) replay.Touched = FirstBoneInFurniture(pose, hand, reach.Hands[hand].Reach > 0.8f);
    }
    // Judged after the last frame only; it doesn't tell when the hand came back.
    replay.Returned = !pilot.Hands.HandBusy(static_cast<int>(hand)) && pilot.Hands.Reach().Hands[hand].Reach == 0;
    return replay;
}

} // namespace

void CheckConsoleReplay(Checker& checker, const Grip* grip) {
    constexpr float kPalmToWrist = 0.075f;
    const CockpitControls& cockpit = SharedCockpitControls();
    const float reachSeconds = cockpit.Timing.ReachSeconds;
    int replayed = 0;
    float worst = 0;
    std::string late, arm, still, wrong, notBack, moved, furniture;
    for (const CockpitAction& action : cockpit.Actions) {
        if (!IsConsoleGesture(action.Gesture)) continue;
        // An action that names no control and is bound on the held grip is skipped, as this replay
        // is about reaching for the console.
        if (grip && action.Control.empty() && (grip->Binds(0, action.Name) || grip->Binds(1, action.Name))) continue;
        const CockpitControl* control = FindCockpitControl(ControlForAction(action.Name));
        if (!control || control->Kind == ControlKind::Pedal) continue;

        ++replayed;
        const std::string name = " " + action.Name;
        const std::optional<Replay> replay = ReplayAction(action, *control, grip);
        if (!replay) {
            // A refused action has no measurements to judge, so it fails the arm's report alone,
            // though it still counts as replayed.
            arm += name + " (not triggered)";
            continue;
        }
        // A hand that never arrives has length 0, so it is 7.5 cm off and lands in both the late
        // list and the arm list.
        const float off = std::abs(replay->HandLength - kPalmToWrist);
        worst = std::max(worst, off);
        // One frame at 60 Hz is allowed on top of the reach time.
        if (replay->Arrived < 0 || replay->Arrived > reachSeconds + 1 / 60.0f)
            late += fmt::format("{} ({:.2f} s)", name, replay->Arrived);
        if (off > 0.01f) arm += fmt::format("{} (wrist {:.1f} cm from the palm)", name, replay->HandLength * 100);
        if (control->FirstElement >= 0 && replay->Moved < 0.2f) still += name;
        if (replay->Clicks != 1) wrong += fmt::format("{} ({})", name, replay->Clicks);
        if (!replay->Returned) notBack += name;
        if (!replay->OtherStayed) moved += name;
        if (!replay->Touched.empty()) furniture += fmt::format("{}: {};", name, replay->Touched);
    }

    // The minimum of 15 keeps the check from passing when the filters above let too few actions
    // through.
    CheckReport(checker,
                fmt::format("a replay of each of the {} console actions: the right hand is at its control within the "
                            "{:.2f} s reach{}",
                            replayed, reachSeconds, ListAfter("; late:", late)),
                late.empty() && replayed >= 15);
    CheckReport(checker,
                fmt::format("...the arm reaches it: the wrist {:.1f} cm or less off the hand's length from the palm{}",
                            worst * 100, ListAfter(";", arm)),
                arm.empty());
    CheckReport(checker,
                fmt::format("...the control moves under the finger (switch, cover, button, knob or lever){}",
                            ListAfter("; still:", still)),
                still.empty());
    CheckReport(checker, fmt::format("...one click event in its kind's sound for #145{}", ListAfter("; wrong:", wrong)),
                wrong.empty());
    const auto inBrackets = [](std::string_view heading, const std::string& list) {
        return list.empty() ? std::string() : fmt::format(" ({}:{})", heading, list);
    };
    CheckReport(checker,
                fmt::format("...the hand returns to its grip within 4 s{}; the other hand stays on its own{}",
                            inBrackets("not", notBack), inBrackets("moved", moved)),
                notBack.empty() && moved.empty());
    CheckReport(checker,
                fmt::format("...the elbow, forearm, wrist, palm and knuckles never pass through the seat, the armrests "
                            "or the consoles (the fingertips may touch the control){}",
                            ListAfter(":", furniture)),
                furniture.empty());
}
