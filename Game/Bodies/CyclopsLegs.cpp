/*
 * Derives the Cyclops's stance from the mech's speed, stride and heading, then poses both feet
 * from it. The foot summary recomputes that same pose, so its ground points agree with the legs
 * that are drawn.
 */
#include "Bodies/CyclopsLegs.h"

#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"

using namespace DirectX;

CyclopsPose CyclopsLegPose(const MechState& mech) {
    CyclopsPose pose;
    pose.Unit = mech.Class.Height / 12;
    pose.Hip = mech.HipHeight();
    pose.Base = mech.CockpitHeight();
    pose.WalkShare = WalkShareOf(mech);
    // Below 40 percent of top speed this is 0, and from 70 percent it is 1; 55 percent gives the
    // midpoint. The floor of 0.1 prevents a division by zero.
    pose.WalkBlend = SmoothStep((std::abs(mech.Speed) / std::max(0.1f, mech.Class.TopSpeed()) - 0.4f) / 0.3f);
    pose.Phase = StridePhaseOf(mech);

    // It leans into its walk and breathes while it stands.
    pose.WalkLean = 5 * pose.WalkBlend + 1.5f * pose.WalkShare;
    const float breath = 0.025f * pose.Unit * (1 - pose.WalkShare) * std::sin(XM_2PI * 0.22f * AnimationClock());
    pose.Legs = HeadingFrame(mech.LegHeading, mech.Position);
    pose.Torso = Pitched(mech.SlumpAngle() - mech.HitJolt + pose.WalkLean, pose.Base,
                         XMMatrixTranslation(0, breath, 0) * HeadingFrame(mech.TorsoHeading, mech.Position));

    const LegMeasures legs{.HipOut = 1.1f,
                           .FootOut = 1.3f,
                           .Bone = 2.95f,
                           .AnkleHeight = 0.5f,
                           .StepHeight = 0.8f * (1 + 0.5f * pose.WalkBlend),
                           .KneeClearance = 0.6f,
                           .Sinks = true};
    pose.Feet = PoseLegs(mech, legs, pose.Unit, pose.Hip);
    return pose;
}

std::array<CyclopsFoot, 2> CyclopsFootSummary(const MechState& mech) {
    const CyclopsPose pose = CyclopsLegPose(mech);
    std::array<CyclopsFoot, 2> feet;
    for (std::size_t i = 0; i < feet.size(); ++i) {
        const LegPose& leg = pose.Feet[i];
        // Subtracting the lift drops a raised foot to the ground beneath it. Planted needs both no
        // step and a lift under 0.01.
        feet[i] = {{leg.Foot.x, leg.Foot.y - leg.Lift, leg.Foot.z}, leg.Heading, !leg.Stepping && leg.Lift < 0.01f};
    }
    return feet;
}
