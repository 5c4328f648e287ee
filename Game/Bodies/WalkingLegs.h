#pragma once

#include "Platform/Math/DirectXMath.h"

#include <array>

struct MechState;

// Mechs set their feet down and leave them there: a foot steps with the stride, or when the mech has turned or moved
// too far from it, instead of sliding over the ground. So each mech's feet are remembered from one pose to the next.
// Main thread only.

/// The clock of animated bodies, in seconds. The game sets it once a frame.
float AnimationClock();
void SetAnimationClock(float seconds);

/// The measures of a class's legs, in its units.
struct LegMeasures {
    float HipOut; ///< From the middle.
    float FootOut;
    float Bone; ///< Length of the thigh and of the shin.
    float AnkleHeight;
    float StepHeight;    ///< Of a foot that swings with the stride.
    float KneeClearance; ///< How far the middle of a knee stays above the ground.
    bool Sinks;          ///< Into soft ground.
};

struct LegPose {
    DirectX::XMFLOAT3 Hip, Knee, Ankle;
    DirectX::XMFLOAT3 Hinge; ///< The axis that the knee turns about, to the right.
    DirectX::XMFLOAT3 Foot;  ///< Under the sole.
    float Heading = 0;       ///< Of the foot, in degrees.
    float Lift = 0;          ///< Above the ground it stands on.
    bool Stepping = false;
};

/// The left and the right leg at this moment. Units are `unit` metres; the hip is so many metres above the mech's
/// position. Asking twice at the same time gives the same feet.
std::array<LegPose, 2> PoseLegs(const MechState& mech, const LegMeasures& legs, float unit, float hip);

/// Where the knee points, in degrees.
float HingeHeading(const LegPose& leg);

/// 0 standing .. 1 walking.
float WalkShareOf(const MechState& mech);
/// How far through its stride a mech is, 0..1.
float StridePhaseOf(const MechState& mech);

/// Lets the feet start anew, as after a restart of the mech.
void ForgetFootPlants(const MechState& mech);
