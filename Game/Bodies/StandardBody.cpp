#include "Bodies/BodyParts.h"

#include "Mech/MechState.h"

namespace {

using namespace MechSection;

constexpr BodySurface kFrameGrey{{0.08f, 0.085f, 0.09f, 1}};
constexpr BodySurface kLegDark{{0.045f, 0.05f, 0.055f, 1}};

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
constexpr int kBoxKinds[] = {0, 0, 0, 0, 1, 1, 1, 1};
constexpr BodyDetail kVisor[] = {{{Head, {0, 4.5f, 1.95f}, {2.2f, 0.55f, 0.12f}}, 2}};

} // namespace

void BuildStandardBody(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    const BodyDamage damage(options.Health);
    const BodyFrames frames(mech, mech.Class.Height / 12);
    const float unit = frames.Unit, hip = mech.HipHeight();

    const BodySurface leg = damage.Show(Legs, kLegDark);
    for (const LegPose& pose : PoseLegs(mech, kLeg.Measures, frames.Unit, hip))
        AddLeg(parts, pose, frames.Unit, kLeg, {leg, leg, leg, leg});
    AddGreyboxBox(parts, frames.Legs, {0, hip + 0.3f * unit, 0}, {3.4f * unit, 1.2f * unit, 2.6f * unit},
                  damage.Show(Legs, kFrameGrey));

    const BodySurface surfaces[] = {{options.Paint ? *options.Paint : kDefaultPaint}, kFrameGrey, {kGlowBlue, 1.2f}};
    AddUpperBody(parts, frames, options, surfaces, kBoxKinds, kVisor);
}
