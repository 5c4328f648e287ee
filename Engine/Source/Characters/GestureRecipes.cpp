/*
 * Poses a rig for gestures, idling and a jump, none of which moves the root. Each bake reads its
 * parameters once and gives SampleRecipe a lambda that works out the pose from the time alone, so
 * moments don't depend on one another. Waving and idling run on sines that close over the cycle,
 * pointing holds one pose, and the jump is put together from eased ramps that overlap in time.
 */
#include "Characters/Rig.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

// Motions on the spot.

namespace Engine::Recipes {

namespace {

// Eases from 0 to 1 with flat ends, so that ramps start and stop without a jerk: 0.25 gives about
// 0.16 and 0.5 gives 0.5. Shares outside the range are clamped, so a ramp holds its end value
// before and after its time.
float Smooth(float share) {
    const float x = std::clamp(share, 0.0f, 1.0f);
    return (3 - 2 * x) * x * x;
}

/// The arm that a gesture asks for: one on that side, or any.
struct GestureArm {
    // Zero counts as the positive side. The search compares Side exactly, so it finds arms whose
    // Side is 1 or -1.
    GestureArm(const Rig& rig, float side) : Side(side < 0 ? -1.0f : 1.0f) {
        const auto arm = std::ranges::find(rig.Arms, Side, &RigArm::Side);
        if (arm != rig.Arms.end())
            Arm = *arm;
        else if (!rig.Arms.empty())
            Arm = rig.Arms.front();
    }

    float Side; ///< The one asked for.
    // A copy of the arm found, else of the rig's first; with no arms at all it keeps its defaults.
    // Its own Side may differ from the one asked for.
    RigArm Arm;
};

} // namespace

AnimationClip BakePoint(const Rig& rig, const CharacterClip& clip, const Parameters& parameters) {
    const GestureArm gesture(rig, parameters.Get("side"));
    const RigArm& arm = gesture.Arm;
    const float raise = parameters.Get("raise"), elbow = parameters.Get("elbow"), look = parameters.Get("look");
    return SampleRecipe(rig, clip, parameters.Get("cycle"), [&](float, Frame& frame) {
        frame.Turn(arm.Shoulder) = {-raise, 0, 5 * arm.Side};
        frame.Turn(arm.Elbow) = {-elbow, 0, 0};
        // The head follows the side asked for even when the other arm has to stand in, while the
        // shoulder above uses the arm's own side.
        frame.Turn(rig.Head) = {0, look * gesture.Side, 0};
    });
}

AnimationClip BakeWave(const Rig& rig, const CharacterClip& clip, const Parameters& parameters) {
    const GestureArm gesture(rig, parameters.Get("side"));
    const RigArm& arm = gesture.Arm;
    const float cycle = parameters.Get("cycle"), raise = parameters.Get("raise"), wave = parameters.Get("wave");
    return SampleRecipe(rig, clip, cycle, [&](float time, Frame& frame) {
        const float swing = wave * std::sin(DirectX::XM_2PI * time / cycle);
        frame.Turn(arm.Shoulder) = {-10, 0, raise * arm.Side};
        frame.Turn(arm.Elbow) = {0, 0, arm.Side * swing};
        // The hand adds to the forearm's swing: a wave of 30 moves the elbow by up to 30 and the
        // hand by 12 more.
        frame.Turn(arm.Hand) = {0, 0, arm.Side * 0.4f * swing};
        frame.Turn(rig.Head) = {0, 0, -4 * gesture.Side};
    });
}

AnimationClip BakeIdle(const Rig& rig, const CharacterClip& clip, const Parameters& parameters) {
    const float cycle = parameters.Get("cycle"), breathing = parameters.Get("breathing");
    const float sway = parameters.Get("sway"), look = parameters.Get("look"), armOut = parameters.Get("armOut");
    const float elbow = parameters.Get("elbow"), knee = parameters.Get("knee");
    return SampleRecipe(rig, clip, cycle, [&](float time, Frame& frame) {
        const float beat = DirectX::XM_2PI * time / cycle;
        const float breath = breathing * std::sin(beat);
        if (!rig.Spine.empty()) frame.Turn(rig.Spine.front()) = {breath, 0, 0};
        // With a single spine joint, front and back are the same, and this would overwrite the
        // breath set just before.
        if (rig.Spine.size() > 1) frame.Turn(rig.Spine.back()) = {-2.0f / 3 * breath, 0, 0};
        frame.Turn(rig.Head) = {0, look * std::sin(beat), 0};
        for (const RigArm& arm : rig.Arms) {
            frame.Turn(arm.Shoulder) = {4.0f / 3 * breath, 0, (armOut - breath) * arm.Side};
            frame.Turn(arm.Elbow) = {-elbow, 0, 0};
        }
        for (const RigLeg& leg : rig.Legs) {
            frame.Turn(leg.Hip) = {-0.5f * knee, 0, 0};
            frame.Turn(leg.Knee) = {knee, 0, 0};
            // Hip, knee and ankle add up to zero, which keeps the foot level however far the knee
            // bends.
            frame.Turn(leg.Ankle) = {-0.5f * knee, 0, 0};
        }
        // The cosine puts the sway a quarter of a cycle away from the breath, so the body is in
        // the middle when the breath is at its fullest.
        frame.PelvisPosition.x += sway * std::cos(beat);
        // A breath of 1.5 lowers the pelvis by 0.006 and one of -1.5 raises it by 0.002.
        frame.PelvisPosition.y -= 0.002f + breath / 1.5f * 0.004f;
    });
}

AnimationClip BakeJump(const Rig& rig, const CharacterClip& clip, const Parameters& parameters) {
    const float crouch = parameters.Get("crouch"), tuck = parameters.Get("tuck");
    const float airTime = parameters.Get("airTime"), armRaise = parameters.Get("armRaise");
    // The crouch and the push-off take the first 0.3 seconds. With an airTime of 0.8 the feet land
    // at 1.1 and the clip ends at 1.3.
    const float landing = airTime + 0.3f;
    return SampleRecipe(rig, clip, airTime + 0.5f, [&](float time, Frame& frame) {
        // Down and up again, tuck in the air, and down once more on landing.
        const float pushOff = Smooth((time - 0.15f) / 0.15f);
        // Each product is a rise times a fall. The first crouch is deepest at 0.15 and gone at
        // 0.3; the second is deepest 0.08 after landing and gone 0.2 after it, just as the clip
        // ends.
        const float crouching = Smooth(time / 0.15f) * (1 - pushOff) +
                                Smooth((time - landing) / 0.08f) * (1 - Smooth((time - landing - 0.08f) / 0.12f));
        // For an airTime of 0.8 the tuck is full from 0.45 to 0.8 and over by 0.95. Below 0.4 it
        // would still be opening at the landing.
        const float tucking = Smooth((time - 0.3f) / 0.15f) * (1 - Smooth((time - (0.3f + 0.625f * airTime)) / 0.15f));
        const float armsUp = pushOff * (1 - Smooth((time - (landing - 0.1f)) / 0.2f));

        const float bend = tuck * tucking + crouch * crouching;
        for (const RigLeg& leg : rig.Legs) {
            frame.Turn(leg.Hip) = {-bend, 0, 0};
            // Twice the hip's angle folds the shin back under the body.
            frame.Turn(leg.Knee) = {2 * bend, 0, 0};
            frame.Turn(leg.Ankle) = {-0.8f * bend, 0, 0};
        }
        // Scaled so that a crouch of 45 and a tuck of 50 give a depth of 1, which the spine and
        // pelvis offsets below are measured for.
        const float crouchDepth = crouch / 45 * crouching, tuckDepth = tuck / 50 * tucking;
        if (!rig.Spine.empty()) frame.Turn(rig.Spine.front()) = {10 * tuckDepth + 25 * crouchDepth, 0, 0};
        for (const RigArm& arm : rig.Arms) {
            frame.Turn(arm.Shoulder) = {30 * crouching - armRaise * armsUp, 0, arm.Side * 10};
            frame.Turn(arm.Elbow) = {-20, 0, 0};
        }
        // The pelvis only goes down here; the rise through the air is not part of this pose.
        frame.PelvisPosition.y -= 0.3f * crouchDepth + 0.1f * tuckDepth;
        frame.PelvisPosition.z -= 0.08f * crouchDepth;
    });
}

} // namespace Engine::Recipes
