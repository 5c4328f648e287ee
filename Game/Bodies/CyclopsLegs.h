#pragma once

#include "Platform/Math/DirectXMath.h"

#include <array>

class MechController;

// The Cyclops sets its feet down and leaves them there: it steps when it has turned or moved too far from them, instead
// of sliding over the ground. So each mech's feet are remembered from one pose to the next. Main thread only.

/// The clock of animated bodies, in seconds. The game sets it once a frame.
float AnimationClock();
void SetAnimationClock(float seconds);

struct CyclopsLeg {
    DirectX::XMFLOAT3 Hip, Knee, Ankle;
    DirectX::XMFLOAT3 Foot; ///< Under the sole.
    float Heading = 0;      ///< Of the foot, in degrees.
    float Lift = 0;         ///< Above the ground it stands on.
    bool Stepping = false;
};

struct CyclopsPose {
    float Unit = 1;      ///< Height / 12.
    float Hip = 0;       ///< Above the mech's position.
    float Base = 0;      ///< Of the upper body, above the position.
    float WalkShare = 0; ///< 0 standing .. 1 walking.
    float WalkBlend = 0; ///< 0 walking .. 1 at the pace of a run.
    float Phase = 0;     ///< Of the stride, 0..1.
    float WalkLean = 0;  ///< Degrees that the torso leans into its walk.
    DirectX::XMMATRIX Legs, Torso;
    std::array<CyclopsLeg, 2> Feet; ///< Left, right.
};

/// The pose of this moment. Asking twice at the same time gives the same feet.
CyclopsPose CyclopsLegPose(const MechController& mech);

struct CyclopsFoot {
    DirectX::XMFLOAT3 Position; ///< On the ground.
    float Heading = 0;
    bool Planted = false;
};
/// Where the left and the right foot stand, or are about to.
std::array<CyclopsFoot, 2> CyclopsFootSummary(const MechController& mech);

/// Lets the feet start anew, as after a restart of the mech.
void ForgetFootPlants(const MechController& mech);
