/*
 * Turns a few numbers into looping motion of a whole rig: a gait that travels forward and a turn
 * without travel. Both describe the pose at one moment in a lambda, hand it to SampleRecipe with
 * the length of the cycle, and then add the footstep events to the baked clip. Legs and arms
 * follow one shared beat and differ by their phase, so the landing share given to AddFootsteps has
 * to match the curve that moves the legs. Times are divided by the cycle, which must therefore be
 * above zero.
 */
#include "Characters/Rig.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>
#include <cmath>

// In the bind pose +z is forward and limbs hang down: a negative pitch swings a limb forward.

namespace Engine::Recipes {

namespace {

// Wraps a share of the cycle, negative ones too: 1.25 gives 0.25 and -0.25 gives 0.75.
float FractionOf(float value) {
    return value - std::floor(value);
}

/// Every foot lands once a cycle, at the same share of its own cycle.
void AddFootsteps(const Rig& rig, float cycle, float landing, AnimationClip& clip) {
    for (std::size_t i = 0; i < rig.Legs.size(); ++i) {
        const RigLeg& leg = rig.Legs[i];
        // Without an ankle there is no joint to name, and a negative index cast to size_t would
        // reach far outside Joints.
        if (leg.Ankle < 0) continue;
        // Phase 0.9 and landing 0.25 add up to 1.15, which wraps to 0.15 of the cycle and so keeps
        // the event inside the clip.
        clip.Events.push_back({.Time = FractionOf(leg.Phase + landing) * cycle,
                               .Name = "footstep",
                               .Joint = rig.Skeleton.Joints[static_cast<std::size_t>(leg.Ankle)].Name,
                               .Value = static_cast<float>(i)});
    }
}

} // namespace

AnimationClip BakeGait(const Rig& rig, const CharacterClip& clip, const Parameters& parameters) {
    const float cycle = parameters.Get("cycle"), speed = parameters.Get("speed");
    const float stride = parameters.Get("stride"), kneeBend = parameters.Get("knee");
    const float armSwing = parameters.Get("armSwing"), elbow = parameters.Get("elbow");
    const float armOut = parameters.Get("armOut"), lean = parameters.Get("lean"), bob = parameters.Get("bob");
    const float hipSway = parameters.Get("hipSway"), twist = parameters.Get("twist");
    // A lean of 12 on legs 0.82 long lowers the pelvis by 0.02; the drop grows in proportion to
    // both.
    const float leanDrop = rig.LegLength / 0.82f * (lean / 12 * 0.02f);
    const GaitFeet feet{.Cycle = cycle,
                        .Speed = speed,
                        .Duty = parameters.Get("duty"),
                        .FootLift = parameters.Get("footLift"),
                        .PlantFeet = parameters.Get("plantFeet") > 0.5f};

    const auto moment = [&](float time, Frame& frame) {
        const float beat = DirectX::XM_2PI * time / cycle;
        for (const RigLeg& leg : rig.Legs) {
            const float angle = beat - DirectX::XM_2PI * leg.Phase;
            const float swing = stride * std::sin(angle);
            // The cosine is positive while the sine rises, so the knee folds as the leg comes
            // forward and keeps a bend of 5 otherwise.
            const float knee = std::max(std::cos(angle), 0.0f) * kneeBend + 5;
            frame.Turn(leg.Hip) = {-swing, 0, 0};
            frame.Turn(leg.Knee) = {knee, 0, 0};
            // Hip and knee add up to knee - swing; the ankle takes back 0.6 of that to keep the
            // foot nearer to level.
            frame.Turn(leg.Ankle) = {(swing - knee) * 0.6f, 0, 0};
        }
        for (const RigArm& arm : rig.Arms) {
            const float angle = beat - DirectX::XM_2PI * arm.Phase;
            frame.Turn(arm.Shoulder) = {armSwing * std::sin(angle), 0, arm.Side * armOut};
            frame.Turn(arm.Elbow) = {-elbow, 0, 0};
        }
        // The trunk turns against the pelvis, most of all at the shoulders; the head looks ahead.
        const float sway = std::sin(beat);
        frame.Turn(rig.Pelvis) = {0, hipSway * sway, 0};
        for (std::size_t i = 0; i < rig.Spine.size(); ++i) {
            // A lone spine joint is first and last at once: it takes the whole lean and the full
            // twist.
            const float share = i + 1 == rig.Spine.size() ? 1.0f : 0.8f;
            frame.Turn(rig.Spine[i]) = {i == 0 ? lean : 0, -twist * share * sway, 0};
        }
        frame.Turn(rig.Head) = {-0.8f * lean, 0.6f * twist * sway, 0};
        // The doubled beat peaks twice a cycle, once for each half; a quarter in, when a leg of
        // phase 0 reaches farthest forward, it is at its lowest.
        frame.PelvisPosition.y += bob * std::cos(2 * beat) - leanDrop;
        frame.RootPosition.z += speed * time;
    };
    AnimationClip baked = SampleRecipe(rig, clip, cycle, moment, &feet);
    // A leg's sine peaks a quarter of a cycle after its phase, with the foot farthest forward.
    // Changing the swing curve means changing this share.
    AddFootsteps(rig, cycle, 0.25f, baked);
    return baked;
}

AnimationClip BakeTurn(const Rig& rig, const CharacterClip& clip, const Parameters& parameters) {
    const float cycle = parameters.Get("cycle"), knee = parameters.Get("knee");
    const float twist = parameters.Get("twist"), armSwing = parameters.Get("armSwing");

    const auto moment = [&](float time, Frame& frame) {
        const float beat = DirectX::XM_2PI * time / cycle;
        for (const RigLeg& leg : rig.Legs) {
            // Only the positive half of the sine lifts the foot; for the other half the leg stands
            // straight.
            const float step = std::max(std::sin(beat - DirectX::XM_2PI * leg.Phase), 0.0f);
            frame.Turn(leg.Hip) = {-0.5f * knee * step, 0, 0};
            frame.Turn(leg.Knee) = {knee * step, 0, 0};
            frame.Turn(leg.Ankle) = {-0.5f * knee * step, 0, 0};
        }
        for (const RigArm& arm : rig.Arms)
            frame.Turn(arm.Shoulder) = {armSwing * std::sin(beat - DirectX::XM_2PI * arm.Phase), 0, arm.Side * 6};
        frame.Turn(rig.Pelvis).y = 0.5f * twist;
        // The spine shares out half of the twist: 20 over four joints adds 2.5 to each, on top of
        // the pelvis's 10.
        for (const int joint : rig.Spine) frame.Turn(joint).y += 0.5f * twist / static_cast<float>(rig.Spine.size());
        frame.Turn(rig.Head).y = 0.3f * twist;
    };
    AnimationClip baked = SampleRecipe(rig, clip, cycle, moment);
    // The lift has come back to zero half a cycle after the leg's phase, and that is when the foot
    // lands.
    AddFootsteps(rig, cycle, 0.5f, baked);
    return baked;
}

} // namespace Engine::Recipes
