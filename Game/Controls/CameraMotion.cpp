/*
 * Works out the motions that are laid over the player's view: a delayed follow, a turned head, an
 * orbit about an idle mech and a shake. Each struct holds its own state and gets the frame's time
 * from its caller, so the motions don't depend on one another. Input adds angles through the Turn
 * methods, and the Return methods let them fade once nothing holds them. The free functions keep
 * no state.
 */
#include "Controls/CameraMotion.h"

#include "Controls/CameraTuning.h"

#include <algorithm>
#include <cmath>

using DirectX::XMFLOAT3;

// ---- Following -----------------------------------------------------------------------------------------------------

float FollowLag(float current, float target, float targetStep, float dt, float seconds) {
    // A zero, negative or NaN time gives the target itself, so neither division below meets a
    // zero.
    if (!(seconds > 0) || !(dt > 0)) return target;
    // The distance by which the follower trails in the long run: the target's rate times
    // `seconds`.
    const float lag = targetStep / dt * seconds;
    // The gap to that trailing place shrinks exponentially, so the result doesn't hang on the
    // frame rate. From 0 with target 10, step 10, dt 0.1 and seconds 0.2, the lag is 20 and the
    // result -10 + 0.607 * 20 = 2.1.
    return (target - lag) + std::exp(-dt / seconds) * (current - (target - targetStep) + lag);
}

void ViewFollow::Update(float dt, float targetYaw, float targetPitch, float seconds) {
    // Relative to the view, so that it always turns the short way.
    Yaw = Wrap180(Yaw + FollowLag(0, Wrap180(targetYaw - Yaw), Wrap180(targetYaw - LastTargetYaw), dt, seconds));
    Pitch = FollowLag(Pitch, targetPitch, targetPitch - LastTargetPitch, dt, seconds);
    // Only now, since both steps above are measured from the last targets.
    LastTargetYaw = targetYaw;
    LastTargetPitch = targetPitch;
}

// Sets the last targets too, or the next Update would take the jump for a movement of the target.
void ViewFollow::Snap(float targetYaw, float targetPitch) {
    Yaw = LastTargetYaw = targetYaw;
    Pitch = LastTargetPitch = targetPitch;
}

// ---- The pilot's head ----------------------------------------------------------------------------------------------

void HeadLook::Turn(float yaw, float pitch, const LookLimits& limits) {
    // The limits are positive sizes. Pitch grows downward, so Up bounds the negative side.
    Yaw = Limit(Yaw + yaw, -limits.Yaw, limits.Yaw);
    Pitch = Limit(Pitch + pitch, -limits.Up, limits.Down);
}

void HeadLook::Return(float dt, float seconds) {
    if (Held) return;
    const float kept = 1.0f - BlendShare(dt, seconds);
    Yaw *= kept;
    Pitch *= kept;
}

// With no look the terms cancel to zero. A level look 90 degrees to the right, with 0.09 back,
// gives x 0.09 and z -0.09; the lean sets in there and is full at 120 degrees.
XMFLOAT3 HeadOffsetFor(const CameraTuning& tuning, float lookYaw, float lookPitch) {
    // The eye turns about the neck; beyond a quarter turn the shoulders help.
    const float pitch = lookPitch * kRadiansPerDegree, yaw = lookYaw * kRadiansPerDegree;
    const float down = tuning.CockpitNeckDown, back = tuning.CockpitNeckBack;
    const float reach = std::cos(pitch) * back + std::sin(pitch) * down;
    const float lean =
        std::copysign(tuning.CockpitShoulderLean, lookYaw) * SmoothStep((std::abs(lookYaw) - 90.0f) / 30.0f);
    return {std::sin(yaw) * reach + lean, std::cos(pitch) * down - std::sin(pitch) * back - down,
            std::cos(yaw) * reach - back};
}

// ---- The idle orbit ------------------------------------------------------------------------------------------------

void IdleOrbit::Count(float dt, bool idle, const CameraTuning& tuning) {
    IdleTime = idle ? IdleTime + dt : 0;
    // The test against zero keeps a delay of 0 from starting the orbit in a step that isn't idle.
    Orbiting = IdleTime > 0 && IdleTime >= tuning.IdleOrbitDelay;
}

void IdleOrbit::Turn(float yaw, float pitch, const CameraTuning& tuning) {
    if (!Orbiting) return;
    // Pitch is an offset from the tuning's own elevation, so the limits are shifted by it. Height
    // 6 and distance 18 give 18.4 degrees, and limits of -5 and 70 become -23.4 and 51.6. Zero
    // stays within the range, because Return ends there.
    const float elevation = std::atan2(tuning.Height, std::max(0.01f, tuning.Distance)) * kDegreesPerRadian;
    Yaw = Wrap180(Yaw + yaw);
    Pitch = Limit(Pitch + pitch, std::min(0.0f, tuning.IdleOrbitMinElevation - elevation),
                  std::max(0.0f, tuning.IdleOrbitMaxElevation - elevation));
}

void IdleOrbit::Return(float dt, float seconds) {
    if (Orbiting || (Yaw == 0 && Pitch == 0)) return;
    const float kept = 1.0f - BlendShare(dt, seconds);
    Yaw *= kept;
    Pitch *= kept;
    // Ends the fade at exactly zero, which ChaseCamera tests for to leave the orbit's sums out.
    if (std::abs(Yaw) < 0.01f && std::abs(Pitch) < 0.01f) Yaw = Pitch = 0;
}

bool ShouldIdleOrbit(const MechInput& input, const MechState& mech, const CameraTuning& tuning) {
    const auto asked = [](float value) { return std::abs(value) > 0.01f; };
    if (asked(input.ThrottleAxis) || asked(input.TurnAxis) || input.FullStop) return false;
    // These requests count only in speed mode.
    if (input.SpeedMode && (asked(input.RequestedSpeed) || asked(input.RequestedLateral) || input.DashDistance > 0 ||
                            input.Boost > 0 || input.JumpSpeed > 0))
        return false;

    const bool changingStance = mech.Stance == MechStance::Bracing || mech.Stance == MechStance::Braced ||
                                mech.Stance == MechStance::LeavingBrace;
    if (changingStance || asked(mech.Throttle) || mech.Airborne || mech.KnockTimer > 0) return false;
    // The largest of the four speeds decides, so each must be below the limit.
    return std::max({std::abs(mech.Speed), std::abs(mech.LateralSpeed), mech.PushVelocity.Length(),
                     mech.DriftVelocity.Length()}) < tuning.IdleOrbitSpeed;
}

// ---- Shaking -------------------------------------------------------------------------------------------------------

namespace {

/// A lasting wobble in -1..1, another one for each channel.
float ShakeNoise(float clock, float channel) {
    // The weights add up to 1.9, so the division keeps the sum within -1..1. The channel only
    // shifts the phases.
    return (0.6f * std::sin(2.31f * clock + 1.7f * channel) + std::sin(clock + channel) +
            0.3f * std::sin(4.73f * clock + 2.9f * channel)) /
           1.9f;
}

} // namespace

void ViewShake::Add(float amount) {
    Trauma = std::min(1.0f, Trauma + amount);
}

void ViewShake::Update(float dt, std::span<const FootstepEvent> footsteps, float factor, const CameraTuning& tuning) {
    for (const FootstepEvent& step : footsteps) Add(tuning.TraumaPerStep * step.Strength);
    // After the steps are added, so a new step already loses this frame's decay: 0.45 falls to
    // 0.43 at 60 frames per second.
    Trauma = std::max(0.0f, Trauma - dt * tuning.TraumaDecay);
    // The factor scales what is felt and leaves Trauma alone.
    Intensity = Limit(Trauma * Trauma * factor, 0, 1);

    Clock += dt;
    const float clock = Clock * tuning.ShakeFrequency;
    const float offset = tuning.ShakeOffset * Intensity, angle = tuning.ShakeAngle * Intensity;
    Offset = {ShakeNoise(clock, 1) * offset, ShakeNoise(clock, 2) * offset * 1.5f, ShakeNoise(clock, 3) * offset};
    Yaw = ShakeNoise(clock, 4) * angle;
    Pitch = ShakeNoise(clock, 5) * angle;
}
