/*
 * Turns a mech's eye by one step at a time, with its whole state in EyeTracker. With a target it
 * turns towards the bearing and works out the lock; without one it drops the lock and sweeps from
 * side to side.
 */
#include "Mech/EyeTracker.h"

#include "Mech/MechMath.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kReach = 75;     // degrees to either side
constexpr float kSnapRate = 900; // degrees per second
constexpr float kTrackRate = 240;
constexpr float kSweepRate = 45;
constexpr float kSweepReach = 60;
constexpr float kSnapSeconds = 0.3f;
constexpr float kPulseSeconds = 0.4f;

float TurnTowards(float from, float to, float limit) {
    return from + std::clamp(to - from, -limit, limit);
}

} // namespace

void TrackEye(EyeTracker& eye, float dt, float torsoHeading, const DirectX::XMFLOAT3& position,
              const std::optional<DirectX::XMFLOAT3>& target, const std::optional<float>& lookHeading) {
    const float before = eye.Yaw;
    eye.JustLocked = false;
    eye.LockPulse = std::max(0.0f, eye.LockPulse - dt / kPulseSeconds);

    if (target) {
        // Only the first step with a target starts a snap. It ends on locking or after
        // kSnapSeconds.
        if (!eye.Tracking) {
            eye.Snapping = true;
            eye.SnapTimer = kSnapSeconds;
        }
        eye.Tracking = true;
        const float world = DirectX::XMConvertToDegrees(std::atan2(target->x - position.x, target->z - position.z));
        const float bearing = Wrap180(world - torsoHeading);
        eye.Yaw =
            TurnTowards(before, std::clamp(bearing, -kReach, kReach), dt * (eye.Snapping ? kSnapRate : kTrackRate));
        eye.SnapTimer = std::max(0.0f, eye.SnapTimer - dt);
        // Tested against the unclamped bearing: a target at 90 degrees holds the eye at 75 without
        // a lock.
        const bool onTarget = std::abs(bearing) <= kReach && std::abs(bearing - eye.Yaw) <= 2;
        if (onTarget && !eye.Locked) {
            eye.JustLocked = true;
            eye.LockPulse = 1;
        }
        eye.Locked = onTarget;
        if (onTarget || eye.SnapTimer <= 0) eye.Snapping = false;
    } else {
        eye.Tracking = eye.Locked = eye.Snapping = false;
        const float lean = lookHeading ? Wrap180(*lookHeading - torsoHeading) : 0;
        // The lean is held to 15 degrees, so that 60 + 15 stays within the 75 of kReach.
        const float aim = eye.SweepDirection * kSweepReach + std::clamp(lean, -15.0f, 15.0f);
        eye.Yaw = TurnTowards(before, aim, dt * kSweepRate);
        if (std::abs(eye.Yaw - aim) < 0.001f) eye.SweepDirection = -eye.SweepDirection;
    }
    // A step of no length would divide by zero.
    eye.TurnSpeed = dt > 0 ? std::abs(eye.Yaw - before) / dt : 0;
}
