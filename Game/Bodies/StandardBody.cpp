/*
 * Builds a mech from constant tables: the legs, the pelvis over them, then the upper body.
 * PoseLegs finds where both legs stand in the world and AddLeg plates them, while AddUpperBody
 * gets the boxes, the visor and the surfaces they pick from. Leg measures count in twelfths of the
 * mech's height.
 */
#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"

namespace {

using namespace MechSection;

constexpr BodySurface kFrameGrey{{0.08f, 0.085f, 0.09f, 1}};
constexpr BodySurface kLegDark{{0.045f, 0.05f, 0.055f, 1}};

// With a height of 12 the unit is 1: the feet stand 1.3 to each side, and a knee that would drop
// below 0.7 above the mech's position is turned outwards.
constexpr LegDesign kLeg{.Measures = {.HipOut = 1.1f,
                                      .FootOut = 1.3f,
                                      .Bone = 2.95f,
                                      .AnkleHeight = 0.5f,
                                      .StepHeight = 0.8f,
                                      .KneeClearance = 0.7f,
                                      .Sinks = true},
                         .Thigh = {1, 1},
                         .Shin = {0.8f, 0.8f},
                         .Foot = {1.6f, 0.5f, 2.6f},
                         .FootForward = 0.3f};

// Kinds: 0 paint, 1 frame, 2 glass.
constexpr BoxLook kBoxes[] = {{0, Plates::LeftFlank}, {0, Plates::Chest},   {0, Plates::RightFlank},
                              {0, Plates::Cabin},     {1, Plates::LensArm}, {1, Plates::GunArm},
                              {1, Plates::Launcher},  {1, Plates::Launcher}};
constexpr BodyDetail kVisor[] = {{{Head, {0, 4.5f, 1.95f}, {2.2f, 0.55f, 0.12f}}, 2, 0, Plates::Glass}};

} // namespace

void BuildStandardBody(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    const BodyDamage damage(options.Health);
    const BodyFrames frames(mech, mech.Class.Height / 12);
    const float unit = frames.Unit, hip = mech.HipHeight();

    const BodySurface paint{options.Paint ? *options.Paint : kDefaultPaint};
    const BodySurface leg = damage.Show(Legs, kLegDark);
    // PoseLegs remembers the feet by the mech's address, so a copy of the mech would start with
    // fresh ones.
    for (const LegPose& pose : PoseLegs(mech, kLeg.Measures, frames.Unit, hip))
        AddLeg(parts, pose, unit, kLeg, {leg, leg, leg, leg, damage.Show(Legs, paint)});
    // Row vectors take the left matrix first: the lift above the hip comes before the frame.
    AddPlate(parts, Plates::Pelvis, {3.4f, 1.2f, 2.6f}, unit,
             DirectX::XMMatrixTranslation(0, hip + 0.3f * unit, 0) * frames.Legs, damage.Show(Legs, kFrameGrey));

    const BodySurface surfaces[] = {paint, kFrameGrey, {kGlowBlue, 1.2f}};
    AddUpperBody(parts, frames, options, surfaces, kBoxes, kVisor);
}
