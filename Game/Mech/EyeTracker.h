#pragma once

#include "Platform/Math/Storage.h"

#include <optional>

/// A mech's eye, which turns by itself on the torso: it snaps onto a new target, follows it, and sweeps when it has
/// none. Angles are degrees, positive to the right.
struct EyeTracker {
    float Yaw = 0;            ///< Relative to the torso.
    float SweepDirection = 1; ///< The side it sweeps to.
    bool Tracking = false;    ///< A target was there in the last step.
    bool Locked = false;      ///< The eye is on it.
    bool Snapping = false;    ///< The fast turn of the first sight.
    float SnapTimer = 0;
    float LockPulse = 0;     ///< 1 on locking, then falls.
    bool JustLocked = false; ///< In this very step.
    float TurnSpeed = 0;     ///< Degrees per second in the last step.
};

/// Advances the eye by one step. Headings are the world's; without a target the eye sweeps, leaning towards the look
/// heading.
void TrackEye(EyeTracker& eye, float dt, float torsoHeading, const DirectX::XMFLOAT3& position,
              const std::optional<DirectX::XMFLOAT3>& target, const std::optional<float>& lookHeading = {});
