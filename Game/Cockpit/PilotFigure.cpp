/*
 * Works out where the joints of a seated pilot lie for given controls, and how long the bones are.
 * PosePilot sets the trunk first, then on each side the shoulder, the arm, the fingers and the
 * leg, and later steps read the points that earlier ones left in the pose. Arms and legs go
 * through SolvePilotLimb, which bends two bones of fixed length towards a target and tells whether
 * they get there. The lengths are measured on the mannequin once and then shared.
 */
#include "Cockpit/PilotFigure.h"

#include "Cockpit/CockpitDimensions.h"
#include "Cockpit/GripSet.h"

#include "Characters/BakedCharacter.h"
#include "Mech/MechMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

using namespace DirectX;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;
using Engine::operator+=;
using Engine::operator-=;

namespace {

constexpr float kMannequinHeight = 1.8f;
constexpr float kPalmToWrist = 0.075f;
constexpr float kLeanOnGrip = 0.1f; // how far a shoulder follows a grip, metres
constexpr XMFLOAT3 kUp{0, 1, 0};

// A vector without length gives straight up.
XMFLOAT3 Unit(const XMFLOAT3& v) {
    return Engine::NormalizeOr(v, kUp);
}

// Share 0 gives the first point and 1 the second; it isn't clamped.
XMFLOAT3 Blend(const XMFLOAT3& from, const XMFLOAT3& to, float share) {
    return from + (to - from) * share;
}

XMFLOAT3 PointIn(FXMMATRIX frame, const XMFLOAT3& point) {
    XMFLOAT3 placed;
    XMStoreFloat3(&placed, XMVector3TransformCoord(XMLoadFloat3(&point), frame));
    return placed;
}

/// A hand's grip in the monitor cockpit's space. Other cockpits count from the pilot's eye.
XMMATRIX GripInCabin(CockpitKind kind, int hand, const ControlDeflections& controls) {
    const XMMATRIX frame = GripBaseTransform(kind, hand, controls).Matrix;
    return kind == CockpitKind::Monitor ? frame : frame * XMMatrixTranslation(kCabinEye.x, kCabinEye.y, kCabinEye.z);
}

/// Poses one arm and the fingers of its hand.
class ArmPoser {
public:
    // The shoulder has to be in the pose already. A reach of zero counts as none, so the rest of
    // the class only tests the pointer.
    ArmPoser(PilotPose& pose, int hand, const ControlDeflections& controls, const PilotReach::Hand* reach,
             CockpitKind kind)
        : m_Pose(pose),
          m_Hand(static_cast<std::size_t>(hand)),
          m_Side(hand > 0 ? 1.0f : -1.0f),
          m_Controls(controls),
          m_Grip(GripForHand(controls, hand)),
          m_Frame(GripInCabin(kind, hand, controls)),
          m_Reach(reach && reach->Reach > 0 ? reach : nullptr) {}

    // Has to run before PoseFingers, which reads the palm and the wrist. Returns whether the wrist
    // gets to its place.
    bool PoseArm() {
        const PilotSkeleton& bones = CachedPilotSkeleton();
        const XMFLOAT3 palm = m_Reach ? m_Reach->Palm : PointIn(m_Frame, m_Grip.MountPoint(static_cast<int>(m_Hand)));
        XMFLOAT3& shoulder = m_Pose.Shoulder[m_Hand];
        m_Pose.Grip[m_Hand] = palm;

        // A far grip draws the shoulder along.
        XMFLOAT3 wrist = palm - Unit(palm - shoulder) * kPalmToWrist;
        // Leaning starts before the arm is quite straight. With bones of 0.30 and 0.27 m the limit
        // is 0.553 m; a wrist 0.60 m away is 0.047 m too far, and the shoulder moves by that, up
        // to the allowed lean.
        const float excess = Engine::Length(wrist - shoulder) - 0.97f * (bones.UpperArm + bones.Forearm);
        if (excess > 0) {
            const float lean = m_Reach ? SharedCockpitControls().Timing.ShoulderLeanMetres : kLeanOnGrip;
            shoulder += Unit(wrist - shoulder) * std::min(lean, excess);
            wrist = palm - Unit(palm - shoulder) * kPalmToWrist;
        }
        // The elbow points outwards, a little down and back.
        const PilotLimb arm = SolvePilotLimb(shoulder, bones.UpperArm, bones.Forearm, wrist, {m_Side, -0.25f, -0.3f});
        m_Pose.Elbow[m_Hand] = arm.Middle;
        m_Pose.Wrist[m_Hand] = arm.End;
        return arm.Reached;
    }

    void PoseFingers() {
        const XMFLOAT3 palm = m_Pose.Grip[m_Hand], along = Unit(palm - m_Pose.Wrist[m_Hand]);
        m_Pose.Knuckle[m_Hand] = palm + along * 0.035f;
        // The order counts: the resting places come first, the buttons move single fingers from
        // there, and a reach blends over the result.
        RestOnGrip();
        const int spots = std::min(static_cast<int>(m_Grip.Spots.size()), kGripSpots);
        // A press of up to 0.05 doesn't draw the thumb from where it rests.
        m_ThumbPress = 0.05f;
        m_ThumbRests = false;
        for (int spot = 0; spot < spots; ++spot) RestOnButton(spot);
        if (m_Reach) ReachWithFingers(along);
    }

private:
    void RestOnGrip() {
        const XMFLOAT3 palm = m_Grip.MountPoint(static_cast<int>(m_Hand));
        m_Pose.IndexTip[m_Hand] = PointIn(m_Frame, palm + XMFLOAT3{0, 0.01f, 0.045f});
        // The offset across the grip is mirrored for the left hand.
        m_Pose.ThumbTip[m_Hand] = PointIn(m_Frame, palm + XMFLOAT3{-0.02f * m_Side, 0.06f, 0});
        m_Pose.FingerTip[m_Hand] = PointIn(m_Frame, palm + XMFLOAT3{0, -0.035f, 0.04f});
    }

    /// The finger of a button lies on it, or follows it in.
    void RestOnButton(int index) {
        const GripSpot& spot = m_Grip.Spots[static_cast<std::size_t>(index)];
        const XMFLOAT3 at = PointIn(m_Frame, m_Grip.SpotPoint(static_cast<int>(m_Hand), index));
        const XMFLOAT3 palm = m_Pose.Grip[m_Hand];
        const auto slot = static_cast<std::size_t>(index);
        const XMFLOAT2 hat = m_Controls.Hat[m_Hand][slot];
        // Whichever is strongest: a hat at (-0.6, 0.2) without a press counts as 0.6.
        const float press = std::max({std::abs(hat.x), std::abs(hat.y), m_Controls.Press[m_Hand][slot]});

        const bool indexButton = spot.Kind == GripSpotKind::Trigger || spot.Kind == GripSpotKind::Side;
        if (spot.Finger == GripFinger::Index && indexButton) {
            // A full press draws the finger 15 percent of the way to the palm: 9 mm for a button
            // 60 mm away.
            m_Pose.IndexTip[m_Hand] = Blend(at, palm, 0.15f * press);
        } else if (spot.Finger == GripFinger::Thumb) {
            // The thumb hovers 12 mm off the first of its buttons, and then goes to the one
            // pressed hardest. Presses of 0.3 and 0.7 send it to the second; on a tie the earlier
            // one keeps it.
            if (!m_ThumbRests) m_Pose.ThumbTip[m_Hand] = at + Unit(at - palm) * 0.012f;
            m_ThumbRests = true;
            if (press > m_ThumbPress) {
                m_Pose.ThumbTip[m_Hand] = at;
                m_ThumbPress = press;
            }
        } else if (press > 0.05f) {
            // An index button that is neither trigger nor side comes here too. Each pressed button
            // pulls on from where the last one left the fingertips.
            m_Pose.FingerTip[m_Hand] = Blend(m_Pose.FingerTip[m_Hand], at, press);
        }
    }

    void ReachWithFingers(const XMFLOAT3& along) {
        const XMFLOAT3 palm = m_Pose.Grip[m_Hand], touch = m_Reach->Target, normal = m_Reach->TargetNormal;
        const XMFLOAT3 across = Unit(Engine::Cross(normal, along));
        // For a gesture not listed below, the index finger alone touches the target while the
        // others stay near the palm.
        XMFLOAT3 index = touch, thumb = palm + along * 0.01f + across * (0.03f * m_Side);
        XMFLOAT3 fingers = palm + along * 0.03f - normal * 0.035f;
        switch (m_Reach->Gesture) {
        case HandGesture::Ride: // the whole hand closes around it
        case HandGesture::Pull:
            index = touch + across * 0.012f;
            thumb = touch - across * 0.022f;
            fingers = touch;
            break;
        case HandGesture::Flip: // between thumb and index
        case HandGesture::GuardedFlip:
        case HandGesture::Turn:
        case HandGesture::Scripted:
            index = touch + across * 0.009f;
            thumb = touch - across * 0.012f;
            break;
        default:
            break;
        }
        // As the reach grows, the tips slide from the grip to their targets without a jump.
        const float share = SmoothStep(m_Reach->Reach);
        const auto move = [share](XMFLOAT3& tip, const XMFLOAT3& to) { tip = Blend(tip, to, share); };
        move(m_Pose.IndexTip[m_Hand], index);
        move(m_Pose.ThumbTip[m_Hand], thumb);
        move(m_Pose.FingerTip[m_Hand], fingers);
    }

    PilotPose& m_Pose;
    std::size_t m_Hand;
    float m_Side;
    const ControlDeflections& m_Controls;
    const Grip& m_Grip;
    XMMATRIX m_Frame;
    const PilotReach::Hand* m_Reach; ///< None while the hand holds its grip.
    // The strongest press the thumb has followed so far, starting from the threshold.
    float m_ThumbPress = 0;
    bool m_ThumbRests = false;
};

bool PoseLeg(PilotPose& pose, std::size_t side, const ControlDeflections& controls) {
    const PilotSkeleton& bones = CachedPilotSkeleton();
    const float out = side > 0 ? 1.0f : -1.0f;
    pose.Hip[side] = {out * bones.HipX, pose.Pelvis.y - 0.03f, pose.Pelvis.z + 0.02f};
    const CockpitRect pedal = PedalPlate(static_cast<int>(side), controls);
    // A stamp and a held pedal don't add up; the larger one counts.
    const float press = Limit(std::max(controls.Pedal[side], controls.PedalStamp[side]), 0, 1);
    // Off the plate on the pilot's side: up +y × right +x gives -z, and the pilot faces +z.
    const XMFLOAT3 off = Unit(Engine::Cross(pedal.Up, pedal.Right));
    pose.Toe[side] = pedal.Centre + pedal.Up * 0.11f + off * 0.04f;
    // The ankle is 0.09 m off the plate at rest and 0.115 m at full press.
    const XMFLOAT3 ankle = pedal.Centre - pedal.Up * 0.06f + off * (0.09f + 0.025f * press);
    const PilotLimb leg = SolvePilotLimb(pose.Hip[side], bones.Thigh, bones.Shin, ankle, {0, 1, 0.2f});
    pose.Knee[side] = leg.Middle;
    pose.Ankle[side] = leg.End;
    return leg.Reached;
}

} // namespace

// A joint's offset from its parent is as long as the parent's bone, so the forearm joint gives the
// upper arm. Only the right side is measured and serves for both. A missing joint gives zero.
PilotSkeleton MeasurePilotSkeleton() {
    const Engine::Skeleton& mannequin = Engine::LoadMannequin().Skeleton;
    const float scale = PilotSkeleton{}.Height / kMannequinHeight;
    const auto offset = [&](std::string_view name) {
        const int joint = mannequin.FindJoint(name);
        return joint < 0 ? XMFLOAT3() : mannequin.Joints[static_cast<std::size_t>(joint)].Bind.Position * scale;
    };
    return {.UpperArm = Engine::Length(offset("lowerarm_r")),
            .Forearm = Engine::Length(offset("hand_r")),
            .Thigh = Engine::Length(offset("calf_r")),
            .Shin = Engine::Length(offset("foot_r")),
            .ShoulderX = std::abs(offset("upperarm_r").x),
            .HipX = std::abs(offset("thigh_r").x)};
}

const PilotSkeleton& CachedPilotSkeleton() {
    static const PilotSkeleton skeleton = MeasurePilotSkeleton();
    return skeleton;
}

// Without controls everything is at rest, and without a reach both hands stay on their grips.
PilotPose PosePilot(const ControlDeflections* controls, float time, const PilotReach* reach, CockpitKind kind) {
    static const ControlDeflections atRest;
    if (!controls) controls = &atRest;
    const CockpitDimensions& cabin = StandardCockpitDimensions();

    // The trunk, with a breath every four seconds.
    PilotPose pose;
    // Between 0 and 1: full after one second, empty after three. It lifts the chest by up to 6 mm.
    const float breath = 0.5f + 0.5f * std::sin(time * XM_2PI * 0.25f);
    pose.Pelvis = {0, cabin.Seat.y + 0.12f, cabin.Seat.z - 0.12f};
    pose.Head = {cabin.Eye.x, cabin.Eye.y + 0.03f, cabin.Eye.z - 0.09f};
    pose.Neck = {0, pose.Head.y - 0.15f, pose.Head.z - 0.03f};
    pose.Chest = {0, pose.Neck.y - 0.07f + 0.006f * breath, pose.Neck.z - 0.02f};
    // Boost pushes the whole trunk back, while a flinch spares the pelvis: 0.04 moves the rest 20
    // mm down and 40 mm back. Shoulders and hips are derived from these points, so this has to
    // come before them.
    if (reach) {
        pose.Pelvis.z -= reach->BoostPress;
        for (XMFLOAT3* point : {&pose.Head, &pose.Neck, &pose.Chest}) {
            point->y -= 0.5f * reach->Flinch;
            point->z -= reach->BoostPress + reach->Flinch;
        }
    }

    pose.HandsOnGrips = pose.FeetOnPedals = true;
    for (std::size_t side = 0; side < 2; ++side) {
        const float out = side > 0 ? 1.0f : -1.0f;
        pose.Shoulder[side] = {out * CachedPilotSkeleton().ShoulderX, pose.Chest.y + 0.004f * breath, pose.Chest.z};
        ArmPoser arm(pose, static_cast<int>(side), *controls, reach ? &reach->Hands[side] : nullptr, kind);
        // Unlike &&, this still poses the second arm when the first one fell short.
        pose.HandsOnGrips &= arm.PoseArm();
        arm.PoseFingers();
        pose.FeetOnPedals &= PoseLeg(pose, side, *controls);
    }
    return pose;
}

PilotLimb SolvePilotLimb(const XMFLOAT3& root, float upper, float lower, XMFLOAT3 target, const XMFLOAT3& pole) {
    PilotLimb limb;
    const float distance = Engine::Length(target - root), longest = upper + lower;
    const XMFLOAT3 towards = Unit(target - root);
    // Keeps the limb from going quite straight. With bones of 0.8 m together, a target at 0.803 m
    // is drawn in to 0.796 m and still counts as reached; one at 0.81 m doesn't.
    if (distance > 0.995f * longest) {
        limb.Reached = distance <= longest + 0.005f;
        target = root + towards * (0.995f * longest);
    }
    // From a chain that is already bent the right way.
    const XMFLOAT3 middle = root + Unit(towards + Unit(pole) * 0.6f) * upper;
    const XMFLOAT3 end = middle + Unit(target - middle) * lower;
    const Engine::TwoBoneIkResult turns = Engine::SolveTwoBoneIk(root, middle, end, target, pole);
    // The root's turn carries the whole chain; the middle's turn comes on top, for the lower bone
    // only.
    limb.Middle = root + Engine::RotateByQuaternion(turns.RootRotation, middle - root);
    limb.End = limb.Middle + Engine::RotateByQuaternion(turns.MidRotation,
                                                        Engine::RotateByQuaternion(turns.RootRotation, end - middle));
    return limb;
}
