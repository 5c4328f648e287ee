#pragma once

#include "Bodies/WalkingLegs.h"

/// How the Cyclops carries its body on its legs.
struct CyclopsPose {
    float Unit = 1;      ///< Height / 12.
    float Hip = 0;       ///< Above the mech's position.
    float Base = 0;      ///< Of the upper body, above the position.
    float WalkShare = 0; ///< 0 standing .. 1 walking.
    float WalkBlend = 0; ///< 0 walking .. 1 at the pace of a run.
    float Phase = 0;     ///< Of the stride, 0..1.
    float WalkLean = 0;  ///< Degrees that the torso leans into its walk.
    DirectX::XMMATRIX Legs, Torso;
    std::array<LegPose, 2> Feet; ///< Left, right.
};

/// The pose of this moment. Asking twice at the same time gives the same feet.
CyclopsPose CyclopsLegPose(const MechState& mech);

struct CyclopsFoot {
    DirectX::XMFLOAT3 Position; ///< On the ground.
    float Heading = 0;
    bool Planted = false;
};
/// Where the left and the right foot stand, or are about to.
std::array<CyclopsFoot, 2> CyclopsFootSummary(const MechState& mech);
