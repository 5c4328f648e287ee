#pragma once

#include "Cockpit/CockpitHands.h"
#include "Cockpit/ControlDeflections.h"

#include "Mech/CockpitDef.h"
#include "Platform/Math/DirectXMath.h"
#include "View/GreyboxPart.h"

#include <array>

// The pilot in his seat: posed each frame on grips and pedals, or reaching for a control, and drawn from balls and
// boxes. All points are in the cabin; pairs are left and right.

/// The pilot's measures, taken from the mannequin.
struct PilotSkeleton {
    float Height = 1.75f;
    float UpperArm = 0, Forearm = 0, Thigh = 0, Shin = 0;
    float ShoulderX = 0, HipX = 0; ///< Of the right joints.
};
PilotSkeleton MeasurePilotSkeleton();
/// The same, measured once.
const PilotSkeleton& CachedPilotSkeleton();

struct PilotPose {
    using Point = DirectX::XMFLOAT3;
    using Pair = std::array<Point, 2>;

    Point Pelvis, Chest, Neck, Head;
    Pair Shoulder, Elbow, Wrist, Grip; ///< Grip: what the palm holds.
    Pair Hip, Knee, Ankle, Toe;
    Pair Knuckle, ThumbTip, IndexTip, FingerTip; ///< FingerTip: of the other three together.
    bool HandsOnGrips = false, FeetOnPedals = false;
};

/// Poses the pilot at a time in seconds; he breathes. Without controls or reach he holds still grips. He sits the same
/// way in every kind of cockpit; only the grips stand elsewhere.
PilotPose PosePilot(const ControlDeflections* controls, float time, const PilotReach* reach = nullptr,
                    CockpitKind kind = CockpitKind::Monitor);

struct PilotLook {
    DirectX::XMFLOAT4 Color{0.085f, 0.092f, 0.062f, 1}; ///< Of the suit.
    bool ShowHead = false;    ///< Else the head, which the view looks out of, is only seen as a shadow.
    bool HarnessOnly = false; ///< The figure has a body of another kind.
};
void DrawPilot(DirectX::FXMMATRIX cabin, const PilotPose& pose, GreyboxParts& parts, const PilotLook& look = {});

/// A limb of two bones.
struct PilotLimb {
    DirectX::XMFLOAT3 Middle, End;
    bool Reached = true;
};
/// Bends a limb towards the pole so that it ends at the target, or as near as it comes.
PilotLimb SolvePilotLimb(const DirectX::XMFLOAT3& root, float upper, float lower, DirectX::XMFLOAT3 target,
                         const DirectX::XMFLOAT3& pole);
