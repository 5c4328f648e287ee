/*
 * Checks the pilot's head and body in the cockpit, and the pad buttons that move his view. The
 * head checks ask for the eye's offset at given look angles, the body checks pose the figure and
 * measure its joints against the controls and the cabin, and the last ones put a camera or a
 * simulated pad through a few frames. Each finding goes to the shared Checker with its measured
 * numbers in the text, and RunPilotChecks returns how many failed. Lengths are in metres, with x
 * to the right, y up and z forward.
 */
#include "Checks/CockpitChecks.h"
#include "Checks/CockpitFixtures.h"
#include "Checks/ControlFixtures.h"
#include "Checks/PadPilot.h"

#include "Cockpit/PilotFigure.h"

#include <cmath>

using namespace DirectX;
using Engine::Length;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

namespace {

// ---- The head ----

void CheckNeck(Checker& checker, const ChaseCamera& head) {
    const CameraTuning& tuning = head.Tuning;
    // Looking straight ahead must give no offset at all, because the other checks add the offset
    // to the eye's resting place. Looking down has to lower the eye by more than 5 cm.
    const XMFLOAT3 down = HeadOffsetFor(head.Tuning, 0, tuning.CockpitLookDown);
    CheckReport(checker,
                fmt::format("the neck: looking {:.0f} degrees down moves the eye {:.1f} cm forward and {:.1f} cm down",
                            tuning.CockpitLookDown, down.z * 100, -down.y * 100),
                Length(HeadOffsetFor(head.Tuning, 0, 0)) < 0.00001f && down.z > 0 && down.y < -0.05f);
    // The eye must move further sideways than the shoulders' lean, so the neck has to add
    // something of its own. The left turn is held to the same distance on the other side.
    const XMFLOAT3 right = HeadOffsetFor(head.Tuning, tuning.CockpitLookYaw, 0);
    const XMFLOAT3 left = HeadOffsetFor(head.Tuning, -tuning.CockpitLookYaw, 0);
    CheckReport(checker,
                fmt::format("turning {:.0f} degrees right puts the eye {:.1f} cm right and {:.1f} cm back (the "
                            "shoulders lean it {:.0f} cm)",
                            tuning.CockpitLookYaw, right.x * 100, -right.z * 100, tuning.CockpitShoulderLean * 100),
                right.x > tuning.CockpitShoulderLean && right.z < 0 && left.x < -tuning.CockpitShoulderLean);
}

void CheckHeadClearance(Checker& checker, const ChaseCamera& head) {
    constexpr float kClear = 0.08f;
    const CameraTuning& tuning = head.Tuning;
    const CockpitDimensions& cabin = StandardCockpitDimensions();
    const XMFLOAT3 seat = cabin.Eye + XMFLOAT3{0, tuning.CockpitHeadUp, tuning.CockpitHeadForward};
    // The cabin is centred on x and its floor is at y 0, while its depth runs from BackZ to
    // FrontZ. The margin is taken off each wall and also handed to the furniture test.
    const auto isClear = [&](const XMFLOAT3& eye) {
        return std::abs(eye.x) < cabin.CabinSize.x / 2 - kClear && eye.y > kClear &&
               eye.y < cabin.CabinSize.y - kClear && eye.z > cabin.BackZ + kClear && eye.z < cabin.FrontZ - kClear &&
               !InsideCabinFurniture(eye, kClear);
    };

    // A range without width is looked at once.
    const float yawStep = tuning.CockpitLookYaw / 12, pitchStep = (tuning.CockpitLookDown + tuning.CockpitLookUp) / 15;
    // Twelve yaw steps to each side and the middle make 25, fifteen pitch steps make 16 with both
    // ends, so a full sweep is 400 looks. With one range at zero only 25 or 16 remain, which fails
    // the test for more than 100 below.
    const int yaws = yawStep > 0 ? 25 : 1, pitches = pitchStep > 0 ? 16 : 1;
    std::string touched;
    for (int i = 0; i < yaws; ++i)
        for (int j = 0; j < pitches; ++j) {
            const float yaw = yawStep * static_cast<float>(i) - tuning.CockpitLookYaw;
            const float pitch = pitchStep * static_cast<float>(j) - tuning.CockpitLookUp;
            // A later touch replaces an earlier one, so the report names the last bad look of the
            // sweep.
            if (!isClear(seat + HeadOffsetFor(head.Tuning, yaw, pitch)))
                touched = fmt::format(" (at {:.0f} / {:.0f} degrees)", yaw, pitch);
        }
    CheckReport(checker,
                fmt::format("the eye keeps 8 cm from every solid part and wall over {} looks round the range{}",
                            yaws * pitches, touched),
                touched.empty() && yaws * pitches > 100);
}

// ---- The body ----

void CheckHold(Checker& checker) {
    // Without controls the pilot must already hold the grips and rest on the pedals; the loop then
    // goes through the neutral stick and three corners.
    const PilotPose rest = PosePilot(nullptr, 0);
    bool reached = rest.HandsOnGrips && rest.FeetOnPedals;
    float worst = 0;
    for (const XMFLOAT2 stick : {XMFLOAT2{0, 0}, {1, 1}, {-1, -1}, {1, -1}}) {
        ControlDeflections controls;
        controls.Stick = {stick, stick};
        // The pedals are fully down in the two poses with the stick to the right and up in the
        // others, so both ends of their travel are tried along with the sticks.
        controls.Pedal.fill(stick.x > 0 ? 1.0f : 0.0f);
        const PilotPose pose = PosePilot(&controls, 1);
        reached &= pose.HandsOnGrips && pose.FeetOnPedals;
        for (int hand = 0; hand < 2; ++hand) {
            const auto side = static_cast<std::size_t>(hand);
            // Two errors share one limit of 1 cm: how far the grip is from the palm point, and how
            // far the wrist is from the grip beyond 8 cm. A wrist 8.5 cm away counts as 0.5 cm; a
            // nearer one goes below zero and drops out of the maximum.
            worst = std::max({worst, Length(pose.Grip[side] - GripPalmPoint(controls, hand)),
                              Length(pose.Wrist[side] - pose.Grip[side]) - 0.08f});
        }
    }
    CheckReport(checker,
                fmt::format("the pilot's hands stay on the sticks and the boots on the pedals through the sticks' and "
                            "pedals' travel (worst {:.1f} cm off)",
                            worst * 100),
                reached && worst < 0.01f);
}

void CheckBones(Checker& checker) {
    // The expected bones are shares of the height, so the check holds for other sizes too: at 1.8
    // m the upper arm is 0.28 m and the thigh 0.42 m, at 1.9 m about 0.296 m and 0.443 m.
    const PilotSkeleton bones = MeasurePilotSkeleton();
    CheckReport(
        checker,
        fmt::format("the pilot is the Mannequin's skeleton at {:.2f} m: upper arm {:.2f}, forearm {:.2f}, thigh "
                    "{:.2f}, shin {:.2f} m",
                    bones.Height, bones.UpperArm, bones.Forearm, bones.Thigh, bones.Shin),
        IsNear(bones.UpperArm, bones.Height * 0.28f / 1.8f) && IsNear(bones.Thigh, bones.Height * 0.42f / 1.8f) &&
            bones.ShoulderX > 0.1f);

    // Index 0 is the left side and 1 the right. The lengths are measured on the left arm and the
    // right leg, to within 2 mm, so that a joint pulled to its target can't stretch a bone
    // unnoticed.
    const PilotPose pose = PosePilot(nullptr, 0);
    const bool lengths = IsNear(Length(pose.Shoulder[0] - pose.Elbow[0]), bones.UpperArm, 0.002f) &&
                         IsNear(Length(pose.Elbow[0] - pose.Wrist[0]), bones.Forearm, 0.002f) &&
                         IsNear(Length(pose.Hip[1] - pose.Knee[1]), bones.Thigh, 0.002f) &&
                         IsNear(Length(pose.Knee[1] - pose.Ankle[1]), bones.Shin, 0.002f);
    CheckReport(checker, "the IK keeps the bones their length; the elbows bend out and the knees up",
                lengths && pose.Elbow[0].x < pose.Shoulder[0].x - 0.02f &&
                    pose.Elbow[1].x > pose.Shoulder[1].x + 0.02f &&
                    pose.Knee[0].y > (pose.Hip[0].y + pose.Ankle[0].y) / 2);

    // The margin is zero here, unlike the eye's 8 cm: the test takes the joints as points and says
    // nothing about the thickness of the limbs.
    const XMFLOAT3 &knee = pose.Knee[1], &elbow = pose.Elbow[1];
    CheckReport(checker,
                fmt::format("the knees and elbows are clear of the seat and the consoles (knee {:.2f}, {:.2f}, {:.2f}; "
                            "elbow {:.2f}, {:.2f}, {:.2f})",
                            knee.x, knee.y, knee.z, elbow.x, elbow.y, elbow.z),
                std::ranges::none_of(std::array{pose.Knee[0], pose.Elbow[0], knee, elbow},
                                     [](const XMFLOAT3& joint) { return InsideCabinFurniture(joint, 0); }));
}

void CheckFigure(Checker& checker) {
    GreyboxParts parts;
    const PilotPose rest = PosePilot(nullptr, 0);
    DrawPilot(XMMatrixIdentity(), rest, parts);
    // Counts the parts whose VisibleToCamera is false. They must still cast shadows, or the
    // pilot's shadow would have no head.
    const auto unseen = std::ranges::count(parts, false, &GreyboxPart::VisibleToCamera);
    CheckReport(checker,
                fmt::format("the body is {} parts; {} (the head, helmet and neck) unseen by the camera but all casting "
                            "shadows",
                            parts.size(), unseen),
                parts.size() >= 30 && unseen >= 3 && std::ranges::all_of(parts, &GreyboxPart::CastsShadows));
    // Both poses are at rest and differ only in their time, so any movement of the chest comes
    // from the breathing.
    const float breath = Length(PosePilot(nullptr, 1).Chest - rest.Chest);
    CheckReport(checker, fmt::format("it breathes: the chest moves {:.1f} mm in a second", breath * 1000),
                breath > 0.001f);

    constexpr int kFrames = 2000;
    std::size_t drawn = 0;
    const double start = ThreadMilliseconds();
    for (int frame = 0; frame < kFrames; ++frame) {
        // Clearing keeps the vector's memory, so growing it weighs on the first frames at most and
        // hardly shows in the average of 2000. The time differs from frame to frame, so the same
        // pose isn't just repeated.
        parts.clear();
        DrawPilot(XMMatrixIdentity(), PosePilot(nullptr, static_cast<float>(frame) * kCheckStep), parts);
        // The sum makes sure that a figure with no parts can't pass as a cheap one.
        drawn += parts.size();
    }
    const double cost = (ThreadMilliseconds() - start) / kFrames;
    CheckReport(checker,
                fmt::format("posing and drawing the pilot costs {:.4f} ms a frame on the CPU (budget 0.05)", cost),
                cost < 0.05 && drawn > 0);
}

// ---- What the pilot sees of himself ----

struct NamedPoint {
    const char* Name;
    // In the cabin's space; it goes through FromCabin before the camera is asked about it.
    XMFLOAT3 Point;
};

std::string MissingFromView(const CockpitView& view, std::initializer_list<NamedPoint> points) {
    std::string missing;
    for (const NamedPoint& point : points)
        if (!view.Camera.IsInView(view.FromCabin(point.Point))) missing += fmt::format(" {}", point.Name);
    // Callers take an empty result as a pass, so the prefix may only appear when at least one name
    // was collected.
    return ListAfter(": missing", missing);
}

void CheckLookingDown(Checker& checker, const MechClass& cyclops, const CameraTuning& tuning) {
    const PilotPose pose = PosePilot(nullptr, 0);
    CockpitView view(cyclops, tuning);
    view.Camera.Look.Held = true;
    view.Camera.AddLook(0, tuning.CockpitLookDown);
    view.Step();
    // There is no joint for the lap, so it is taken halfway between the left hip and knee and
    // moved to the middle of the seat.
    const XMFLOAT3 lap{0, (pose.Hip[0].y + pose.Knee[0].y) / 2, (pose.Hip[0].z + pose.Knee[0].z) / 2};
    std::string missing = MissingFromView(view, {{"lap", lap},
                                                 {"left knee", pose.Knee[0]},
                                                 {"right knee", pose.Knee[1]},
                                                 {"left boot", pose.Toe[0]},
                                                 {"right boot", pose.Toe[1]}});
    CheckReport(checker,
                fmt::format("looking {:.0f} degrees down shows the lap, the knees and the boots on the pedals{}",
                            tuning.CockpitLookDown, missing),
                missing.empty());
    // The eye is the cabin's eye point plus the offset the camera has after the step, so this has
    // to come before the next look is added.
    const float chest = Length(StandardCockpitDimensions().Eye + view.Camera.HeadOffset - pose.Chest);
    CheckReport(checker, fmt::format("the eye looking down is {:.0f} cm from the chest", chest * 100), chest > 0.12f);

    // AddLook is relative, so this brings the pitch from the full look down to 35 degrees: from 60
    // it would add -25.
    view.Camera.AddLook(0, 35 - tuning.CockpitLookDown);
    view.Step();
    missing = MissingFromView(view, {{"left hand", pose.Grip[0]},
                                     {"right hand", pose.Grip[1]},
                                     {"left knee", pose.Knee[0]},
                                     {"right knee", pose.Knee[1]}});
    CheckReport(checker, fmt::format("looking 35 degrees down shows the hands on the sticks and the knees{}", missing),
                missing.empty());
}

// ---- The pad's View button ----

struct ViewPress {
    int Switches = 0;
    float LookStart = -1; ///< Seconds from the press; -1: it never looked around.
};

/// Holds the button for some frames, and goes on a little after.
ViewPress HoldButton(PadPilot&& pilot, Engine::PadButton button, int frames) {
    ViewPress press;
    // The three extra frames let the release be seen. In the cockpit a tap can't be told from a
    // hold until the button is up, so the switch comes only then.
    for (int frame = 0; frame < frames + 3; ++frame) {
        pilot.Step(frame < frames ? PadBit(button) : 0);
        // Only the first frame of looking around is kept. The press is frame 0, so a start at once
        // gives 0, which differs from the -1 of no start.
        if (pilot.LooksAround() && press.LookStart < 0) press.LookStart = static_cast<float>(frame) * kCheckStep;
    }
    press.Switches = pilot.Switches;
    return press;
}

void CheckViewButton(Checker& checker, const CameraTuning& tuning) {
    using enum Engine::PadButton;
    // Twelve frames are the 0.1 s tap, so the 96 of a hold are 0.8 s. Each press gets a pilot of
    // its own, so nothing carries over from the one before.
    const ViewPress tap = HoldButton(PadPilot(tuning), PadView, 12);
    CheckReport(checker, "pad: a 0.1 s tap of View in the cockpit switches the camera once, without looking around",
                tap.Switches == 1 && tap.LookStart < 0);
    // The start may be off by 1/60 s, two frames. The hold setting has to stay under the 0.8 s for
    // which the button is down, or looking around wouldn't begin in time.
    const ViewPress hold = HoldButton(PadPilot(tuning), PadView, 96);
    CheckReport(checker,
                fmt::format("pad: holding View looks around from {:.2f} s (set {:.2f}) and doesn't switch the camera",
                            hold.LookStart, tuning.FreeLookHoldSeconds),
                hold.Switches == 0 && IsNear(hold.LookStart, tuning.FreeLookHoldSeconds, 1 / 60.0f));
    // The button is held as long as before, so a single switch also shows that it doesn't repeat
    // while the button is down.
    const ViewPress chase = HoldButton(PadPilot(tuning, ViewMode::Chase), PadView, 96);
    CheckReport(checker, "pad: in the chase view View switches the camera on the press, and nothing looks around",
                chase.Switches == 1 && chase.LookStart < 0);
    // The long click must start looking around after the press frame, hence the test for more than
    // 0. The short one is only required not to switch the camera.
    const ViewPress click = HoldButton(PadPilot(tuning, ViewMode::Cockpit, 1), PadRightStickClick, 96),
                    shortClick = HoldButton(PadPilot(tuning, ViewMode::Cockpit, 1), PadRightStickClick, 12);
    CheckReport(checker, "pad: the right stick's click held looks around; its taps never switch the camera",
                click.LookStart > 0 && click.Switches == 0 && shortClick.Switches == 0);
}

} // namespace

// Runs every check in turn with the camera tuning of this run and returns the number of failures.
// The head checks share one camera, of which they read just the tuning, so that must be set first.
// When the classes hold no Cyclops, the check of looking down is left out and doesn't count as a
// failure.
int RunPilotChecks(const CheckRun& run) {
    Checker checker{"Cockpit"};
    ChaseCamera head;
    head.Tuning = run.Camera;
    CheckNeck(checker, head);
    CheckHeadClearance(checker, head);
    CheckHold(checker);
    CheckBones(checker);
    CheckFigure(checker);
    if (const MechClass* cyclops = FindClass(run.Classes, "Cyclops")) CheckLookingDown(checker, *cyclops, run.Camera);
    CheckViewButton(checker, run.Camera);
    return checker.Failures;
}
