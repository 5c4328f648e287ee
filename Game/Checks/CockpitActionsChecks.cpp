/*
 * Checks that the pilot's hands, feet and body act out what the mech is told to do, and that they
 * never change the game itself. The first checks compare data: the controls file, the actions the
 * profiles bind and the places where a hand can do them. The next ones set inputs on a
 * PilotAtWork, step it and read the controls and the pose. The last two play the same drive with
 * and without animation and measure the cost of a frame.
 */
#include "Checks/CockpitActions.h"
#include "Checks/CockpitChecks.h"
#include "Checks/ControlFixtures.h"

#include "Cockpit/ControlShapes.h"
#include "Cockpit/PilotFigure.h"
#include "Controls/ControlProfile.h"
#include "Mech/GameLog.h"

#include <cmath>
#include <set>

using namespace DirectX;

namespace {

void CheckFileLoads(Checker& checker) {
    const CockpitControls& cockpit = SharedCockpitControls();
    // Counts the controls whose BuiltIn is false, the ones the file adds itself.
    const auto own = std::ranges::count(cockpit.Controls, false, &CockpitControl::BuiltIn);
    // The element count is held against kConsoleElements, the room there is for the elements of
    // all controls together.
    CheckReport(checker,
                fmt::format("Assets/Cockpits/Controls.json loads: {} controls ({} of them new, {} elements of {}), {} "
                            "action rows, {} problems",
                            cockpit.Controls.size(), own, cockpit.ElementCount, kConsoleElements,
                            cockpit.Actions.size(), cockpit.Problems.size()),
                cockpit.Problems.empty() && own >= 10 && cockpit.ElementCount <= kConsoleElements &&
                    cockpit.Actions.size() >= 40);
}

/// Every action that any control profile binds for a pilot.
std::set<std::string> BoundPilotActions() {
    // A set, because several profiles bind the same action and it should be judged once.
    std::set<std::string> names;
    ControlProfileList profiles;
    profiles.Load();
    for (int profile = 0; profile < static_cast<int>(profiles.Profiles.size()); ++profile) {
        // A new input system for each profile, so bindings of one don't linger in the next.
        Engine::InputSystem input;
        // A profile that can't be applied adds nothing; if too many fail, the minimum of 30
        // actions in CheckRows shows it.
        if (!LoadPlayingBindings(input) || !profiles.ApplyControlProfile(profile, input)) continue;
        for (const Engine::InputAction& action : input.Actions())
            if ((action.Map == "Mech" || action.Map == "Kyrell" || action.Map == "Routing") && !action.Bindings.empty())
                names.insert(action.Name);
    }
    return names;
}

/// Where the action would have to be done, when neither the grip nor the consoles have a place for it.
std::string NoPlaceOn(const Grip* grip, const CockpitAction& row) {
    // An absent grip gives no complaint here, since CheckRows demands both grips itself. Rows
    // marked GripOnly aren't looked up on the consoles.
    if (!grip || row.GripOnly) return {};
    // A button on either hand's grip is enough, but only for a row that names no control of its
    // own; one that does must have that control.
    if (row.Control.empty() && (grip->Binds(0, row.Name) || grip->Binds(1, row.Name))) return {};
    const std::string_view control = ControlForAction(row.Name);
    // The name "sticks" stands for the sticks themselves and is accepted without a lookup.
    if (control == "sticks" || FindCockpitControl(control)) return {};
    return fmt::format(" {} ({}: '{}')", row.Name, grip->Name, control);
}

// Sorts each bound action into one of three groups: done by a gesture, marked as not diegetic, or
// missing. A row with neither a gesture nor such a mark counts as missing.
void CheckRows(Checker& checker, const Grip* foundry, const Grip* tee) {
    const std::set<std::string> actions = BoundPilotActions();
    int gestures = 0, notDiegetic = 0;
    std::string missing, nowhere;
    for (const std::string& name : actions) {
        const CockpitAction* row = FindCockpitAction(name);
        if (row && !row->NotDiegetic.empty()) {
            ++notDiegetic;
        } else if (row && row->Gesture != HandGesture::None) {
            ++gestures;
            // Both grips are asked, because an action that has a button on one may need a console
            // control with the other.
            nowhere += NoPlaceOn(foundry, *row) + NoPlaceOn(tee, *row);
        } else {
            missing += " " + name;
        }
    }
    CheckReport(
        checker,
        fmt::format("every one of the {} actions the profiles bind in their Mech, Kyrell and Routing maps has a "
                    "row: {} gestures, {} not diegetic by design{}",
                    actions.size(), gestures, notDiegetic, ListAfter("; missing:", missing)),
        missing.empty() && actions.size() >= 30);
    // The null checks belong to the result: without a grip its rows would all pass for want of
    // anything to test.
    CheckReport(checker,
                fmt::format("each lands on a grip button or a control the monitor cell has, with the Foundry grips and "
                            "with the T-handle{}",
                            ListAfter("; nowhere:", nowhere)),
                nowhere.empty() && foundry && tee);
}

/// The place of one of a control's elements.
float ValueOf(const PilotAtWork& pilot, const CockpitControl& control, int element = 0) {
    // The elements of all controls lie in one flat array, and a control owns a run of it: with a
    // FirstElement of 5, its element 2 is at index 7. The index isn't checked against the
    // control's size.
    return pilot.Controls.Elements[static_cast<std::size_t>(control.FirstElement + element)].Value;
}

// Asks for more than the left hand can do at once and checks that the queue stays at its limit,
// yet all controls reach their places in the end.
void CheckQueue(Checker& checker, const Grip& grip) {
    const CockpitControls& cockpit = SharedCockpitControls();
    const CockpitControl *knobs = FindCockpitControl("powerKnobs"), *lever = FindCockpitControl("crouchLever");
    if (!knobs || !lever) return;
    PilotAtWork pilot(&grip);
    // One step with the inputs at rest comes first, so that the next step sees the preset and the
    // crouch as changes.
    pilot.Step();
    pilot.Inputs.PowerSplit = {4, 1, 1};
    pilot.Inputs.Crouched = true;
    pilot.Step();
    // Read straight after the request, before the hand has had time to work the queue down.
    const int queued = pilot.Hands.QueueLength(0);
    pilot.Step(600);
    const float guns = ValueOf(pilot, *knobs), legs = ValueOf(pilot, *knobs, 1), systems = ValueOf(pilot, *knobs, 2);
    CheckReport(
        checker,
        fmt::format("a preset (4/1/1) and a crouch at once: the left hand queues {} (at most {}), and 5 s later "
                    "the knobs stand at {:.1f} / {:.1f} / {:.1f} and the lever at {:.1f}",
                    queued, cockpit.Timing.Queue, guns, legs, systems, ValueOf(pilot, *lever)),
        queued == cockpit.Timing.Queue && IsNear(guns, 4, 0.05f) && IsNear(legs, 1, 0.05f) &&
            IsNear(systems, 1, 0.05f) && IsNear(ValueOf(pilot, *lever), 1, 0.05f) && !pilot.Hands.HandBusy(0));
}

// Presses the pedals in three ways, by brace, boost and run, with a pause after the brace so that
// the release can be measured too.
void CheckFeet(Checker& checker) {
    PilotAtWork pilot;
    // A reference that follows the live pedals; states needed later are copied out of it below.
    const std::array<float, 2>& pedals = pilot.Controls.PedalStamp;
    pilot.Step();
    pilot.Inputs.Brace = true;
    pilot.Step(36);
    const std::array<float, 2> braced = pedals;
    // The pose is taken while both pedals are down, the moment at which the legs reach furthest,
    // and is tested for collisions at the end.
    const PilotPose pose = PosePilot(&pilot.Controls, 0, &pilot.Hands.Reach());
    pilot.Inputs.Brace = false;
    pilot.Step(60);
    const float after = std::max(pedals[0], pedals[1]);
    pilot.Inputs.Vernier = true;
    pilot.Step(24);
    const std::array<float, 2> boost = pedals;
    const float pressed = pilot.Hands.Reach().BoostPress;
    pilot.Inputs.Vernier = false;
    pilot.Inputs.Run = true;
    // Only the run is on by now. The report reads the live pedals, the right one down and the left
    // one up.
    pilot.Step(60);

    CheckReport(
        checker,
        fmt::format("the feet: braced, both pedals down ({:.2f}, {:.2f}), up again after ({:.2f}); a boost stomps "
                    "both ({:.2f}, {:.2f}) and presses the body {:.1f} cm into the seat; a run presses the "
                    "right one ({:.2f}) and not the left ({:.2f})",
                    braced[0], braced[1], after, boost[0], boost[1], pressed * 100, pedals[1], pedals[0]),
        std::min(braced[0], braced[1]) > 0.95f && after < 0.05f && std::min(boost[0], boost[1]) > 0.9f &&
            pressed > 0.7f * SharedCockpitControls().Timing.BoostPressMetres && pedals[1] > 0.95f && pedals[0] < 0.05f);
    // Each joint is a pair, one for each leg, and both are tested against the furniture.
    const bool clear =
        std::ranges::none_of(std::array{pose.Knee, pose.Ankle, pose.Toe}, [](const PilotPose::Pair& joints) {
            return InsideCabinFurniture(joints[0], 0) || InsideCabinFurniture(joints[1], 0);
        });
    CheckReport(checker, "pedals down, the boots, ankles and knees are clear of the console's base and the seat",
                clear);
}

void CheckBody(Checker& checker) {
    PilotAtWork pilot;
    // Poses the pilot anew at each call. A smaller z is further back in the seat.
    const auto chest = [&] { return PosePilot(&pilot.Controls, 0, &pilot.Hands.Reach()).Chest.z; };
    const XMFLOAT2& rightStick = pilot.Controls.StickOffset[1];
    pilot.Step();
    const float before = chest();
    pilot.Hands.Flinch(1);
    pilot.Step(12);
    const float thrown = before - chest();
    // These 24 steps follow the first 12, so the flinch is read 0.3 s after the hit and must have
    // ended exactly.
    pilot.Step(24);
    const float flinch = pilot.Hands.Reach().Flinch;

    // The kick is on for a single step, as a melee swing would trigger it; the stick has to finish
    // the movement by itself.
    pilot.Inputs.ThrustKick = true;
    pilot.Step();
    pilot.Inputs.ThrustKick = false;
    float thrust = 0;
    // The stick goes out and comes back within these frames, so the peak is collected along the
    // way and the rest position read afterwards.
    for (int frame = 0; frame < 36; ++frame) {
        pilot.Step();
        thrust = std::max(thrust, rightStick.y);
    }
    const float rest = rightStick.y;
    pilot.Inputs.Recoil = 2;
    pilot.Step();
    // Backward is negative on the stick, so the sign is turned to report the pull as a positive
    // share.
    const float pull = -pilot.Controls.StickOffset[0].y;
    CheckReport(
        checker,
        fmt::format("a hit throws the chest {:.1f} cm back at 0.1 s and it's over by 0.3 s ({:.3f}); a melee swing "
                    "thrusts the right stick {:.2f} of its travel forward and back ({:.2f}); 2 degrees of "
                    "recoil pull the sticks back {:.2f}",
                    thrown * 100, flinch, thrust, rest, pull),
        thrown > 0.02f && flinch == 0 && thrust > 0.9f * SharedCockpitControls().Timing.ThrustShare &&
            std::abs(rest) < 0.0001f && pull > 0.05f);
}

// With the hands switched off the controls must still show the state. The lever is compared with
// exactly 1 after one step, which leaves no room for a gradual movement.
void CheckWithoutAnimation(Checker& checker) {
    const CockpitControl* lever = FindCockpitControl("crouchLever");
    if (!lever) return;
    PilotAtWork pilot;
    pilot.Hands.Active = false;
    pilot.Step();
    pilot.Inputs.Crouched = true;
    pilot.Step();
    CheckReport(checker,
                "with the animation off the hands stay on the grips and the crouch lever still latches at once",
                !pilot.Hands.HandBusy(0) && pilot.Hands.Reach().Hands[0].Reach == 0 && ValueOf(pilot, *lever) == 1);
}

// ---- The same game with and without hands ----

struct DrivenMech {
    // The flag decides only whether the hands are animated; the mech is placed the same way for
    // both.
    DrivenMech(const MechClass& mechClass, bool animated) : Mech(PlaceMech(mechClass)) {
        Pilot.Hands.Active = animated;
    }

    // State passes one way here, from the mech to the controls and on to the pilot. The mech moves
    // first, so the cockpit shows this frame's throttle and stance.
    void Step(const MechInput& drive) {
        DriveStep(Mech, drive);
        Pilot.Controls.Update({.Drive = {drive.TurnAxis, drive.ThrottleAxis},
                               .AimYawDelta = drive.AimYawDelta,
                               .Throttle = Mech.State().Throttle,
                               .FullStop = drive.FullStop,
                               .Dt = kCheckStep});
        CockpitInputs& inputs = Pilot.Inputs;
        inputs.Throttle = Mech.State().Throttle;
        inputs.ThrottleActive = true;
        inputs.Crouched = Mech.State().Crouching;
        inputs.Brace = Mech.State().Stance == MechStance::Bracing || Mech.State().Stance == MechStance::Braced;
        inputs.Recoil = Mech.State().HitJolt;
        Pilot.Step();
        // The pose isn't used, but it is worked out so that this part of the animation also runs
        // in the comparison.
        PosePilot(&Pilot.Controls, 0, &Pilot.Hands.Reach());
    }
    // Compared without tolerance: both mechs get the same input, so any difference at all means
    // the animation has reached into the game.
    bool StandsLike(const DrivenMech& other) const {
        const MechController &a = Mech, &b = other.Mech;
        return a.State().Position == b.State().Position && a.State().Speed == b.State().Speed &&
               a.State().LegHeading == b.State().LegHeading && a.State().TorsoHeading == b.State().TorsoHeading &&
               a.State().Throttle == b.State().Throttle && a.State().Stance == b.State().Stance &&
               a.State().Crouching == b.State().Crouching;
    }

    MechController Mech;
    PilotAtWork Pilot;
};

// Drives two mechs through the same script, one with animated hands, and compares them after each
// frame.
void CheckSameGame(Checker& checker, const MechClass& cyclops) {
    constexpr int kFrames = 960;
    DrivenMech animated(cyclops, true), plain(cyclops, false);
    int compared = 0, reaches = 0;
    std::string difference;
    // Stops at the first difference, so the message names the frame where it began and not one of
    // those that follow from it.
    for (int frame = 0; frame < kFrames && difference.empty(); ++frame) {
        const float time = static_cast<float>(frame) * kCheckStep;
        MechInput drive;
        // The script goes from full throttle to 0.3 after 3 s and to none after 5 s, while crouch,
        // full stop and brace come at set frames so that the hands have work to do.
        drive.ThrottleAxis = time < 3 ? 1.0f : time < 5 ? 0.3f : 0.0f;
        drive.TurnAxis = time > 0 && time < 4 ? 0.6f : 0.0f;
        drive.AimYawDelta = time < 1.5f ? 1 / 3.0f : 0.0f;
        drive.CrouchToggle = frame == 200 || frame == 500;
        drive.BraceToggle = frame == 700 || frame == 860;
        drive.FullStop = frame == 620;
        animated.Step(drive);
        plain.Step(drive);
        // Counts the frames in which a hand was away. More than 60 are required below, since two
        // runs without reaches would match and prove nothing.
        if (animated.Pilot.Hands.HandBusy(0) || animated.Pilot.Hands.HandBusy(1)) ++reaches;
        if (animated.StandsLike(plain))
            ++compared;
        else
            difference = fmt::format("; differs at frame {}", frame);
    }
    CheckReport(checker,
                fmt::format("the game state (position, speed, headings, throttle, stance, crouch) is identical over {} "
                            "frames with the animation on and off ({} frames of reaches on){}",
                            compared, reaches, difference),
                compared == kFrames && reaches > 60);
}

void CheckCost(Checker& checker, const Grip* grip) {
    constexpr int kFrames = 2000;
    PilotAtWork pilot(grip);
    GreyboxParts parts;
    int busy = 0;
    double spent = 0;
    for (int frame = 0; frame < kFrames; ++frame) {
        // Every 240 frames, from frame 1 on, the split flips between 4 and 2 for the first share
        // and 1 and 2 for the second, and a flush is asked for, to keep both hands occupied.
        if (frame % 240 == 1) {
            PowerSplit& split = pilot.Inputs.PowerSplit;
            split = {split[0] == 4 ? 2 : 4, split[1] == 1 ? 2 : 1, split[2]};
            pilot.Hands.RequestAction("CoolantFlush");
        }
        // The clock starts after the inputs are changed and covers the update, the pose and the
        // drawing together.
        const double start = ThreadMilliseconds();
        pilot.Step();
        // Emptied for each frame, so the count reported at the end is that of one pilot and not of
        // all frames.
        parts.clear();
        DrawPilot(XMMatrixIdentity(),
                  PosePilot(&pilot.Controls, static_cast<float>(frame) * kCheckStep, &pilot.Hands.Reach()), parts);
        spent += ThreadMilliseconds() - start;
        if (pilot.Hands.HandBusy(0) && pilot.Hands.HandBusy(1)) ++busy;
    }
    // The budget applies to the average over all frames; a single slow frame doesn't fail it.
    const double cost = spent / kFrames;
    CheckReport(checker,
                fmt::format("the actions' update and the pilot's pose and drawing cost {:.4f} ms a frame on the CPU "
                            "(budget 0.1; both hands busy {} of {} frames)",
                            cost, busy, kFrames),
                cost < 0.1 && busy > 100);

    GreyboxParts controls;
    const int count = DrawCockpitControls(XMMatrixIdentity(), pilot.Controls, 1, controls);
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    // Row 3 of the world matrix holds the translation, so this tests where each part is placed and
    // not how far it extends. The cell is centered on x, while y counts up from the floor.
    const bool inside = std::ranges::all_of(controls, [&](const GreyboxPart& part) {
        const float x = part.World(3, 0), y = part.World(3, 1), z = part.World(3, 2);
        return std::abs(x) < cabin.CabinSize.x / 2 && y > 0 && y < cabin.CabinSize.y && z > cabin.BackZ &&
               z < cabin.FrontZ;
    });
    // At least one item is required, because the test for being inside also passes on an empty
    // list.
    CheckReport(checker,
                fmt::format("the side consoles' controls are {} draw items (budget 70), all within the cell; the pilot "
                            "with fingers {} (budget 45)",
                            count, parts.size()),
                count >= 1 && count <= 70 && inside && parts.size() <= 45);
}

} // namespace

// Runs the checks in turn and returns the number that failed, 0 when all pass. The grips may be
// null: CheckRows reports that, while CheckQueue needs a real one and is left out. The comparison
// of the two drives runs only if the Cyclops is among the classes.
int RunCockpitActionsChecks(const CheckRun& run) {
    Checker checker{"Cockpit actions"};
    const Grip *foundry = SharedGripSet().FindGrip("foundry"), *tee = SharedGripSet().FindGrip("heavyTHandle");
    CheckFileLoads(checker);
    CheckRows(checker, foundry, tee);
    CheckConsoleReplay(checker, foundry);
    if (foundry) CheckQueue(checker, *foundry);
    CheckFeet(checker);
    CheckBody(checker);
    CheckWithoutAnimation(checker);
    if (const MechClass* cyclops = FindClass(run.Classes, "Cyclops")) CheckSameGame(checker, *cyclops);
    CheckCost(checker, foundry);
    LogGame("Cockpit actions: {} checks failed", checker.Failures);
    return checker.Failures;
}
