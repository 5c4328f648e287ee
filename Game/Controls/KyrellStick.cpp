/*
 * Turns one frame of input into a KyrellPilot: the drive vector goes past the dead zone, while the
 * one for boosts stays raw and may come from a script. Read ages the push timer, asks
 * IsDoublePush, and only then stores the stick for the next frame. Gestures compare two frames, so
 * Read has to run once a frame; a second call would take a fresh push for a held one.
 */
#include "Controls/KyrellStick.h"

#include <cmath>
#include <utility>

namespace {

constexpr float kPushedOut = 0.6f; ///< Of the stick's way.

} // namespace

GroundVector PastDeadZone(float x, float y, float deadZone) {
    const float length = std::hypot(x, y);
    // The tiny second limit keeps a centred stick from dividing by zero when the dead zone is 0.
    if (length <= deadZone || length <= 0.000001f) return {};
    // With a dead zone of 0.2, a push of 0.6 gives (0.6 - 0.2) / 0.8 = 0.5. A corner of (1, 1) is
    // capped at length 1.
    const float scale = std::min(1.0f, (length - deadZone) / std::max(0.001f, 1.0f - deadZone)) / length;
    return {x * scale, y * scale};
}

KyrellPilot KyrellStick::Read(const ControlFrame& frame, const KyrellDriveTuning& tuning, bool modern) {
    KyrellPilot pilot;
    pilot.Dt = std::max(0.0f, frame.Dt);
    pilot.Heat = frame.Heat;
    pilot.Mech = frame.Mech;
    pilot.ShutDown = frame.Mech && frame.Mech->State().Stance == MechStance::PoweredDown;
    pilot.Able = frame.Mech && !pilot.ShutDown && !frame.Mech->State().Held;

    float x = 0, y = 0;
    bool pressed = false, held = false;
    if (frame.Input) {
        const Engine::InputAction& drive = frame.Input->GetAction("Drive");
        x = Limit(drive.ValueX(), -1, 1);
        y = Limit(drive.ValueY(), -1, 1);
        pilot.Run = frame.Input->GetAction("Run").IsDown();
        const Engine::InputAction& vernier = frame.Input->GetAction("Vernier");
        pressed = vernier.IsPressed();
        if (modern) {
            const Engine::InputAction& boost = frame.Input->GetAction("Boost");
            pressed = pressed || boost.IsPressed();
            held = vernier.IsDown() || boost.IsDown();
        }
    }
    if (frame.ScriptedForward != 0) {
        x = 0;
        y = Limit(frame.ScriptedForward, -1, 1);
    }
    // Busy elsewhere, the stick moves nothing. What it does is still remembered: a stick that is held out when the mech
    // gets it back wasn't pushed then.
    const float heldForward = y, heldLength = std::hypot(x, y);
    if (!frame.DriveEnabled) x = y = 0;
    const GroundVector stick = PastDeadZone(x, y, tuning.StickDeadZone);
    pilot.Side = stick.X;
    pilot.Forward = stick.Z;

    // A scripted boost brings its own direction, even while the drive is disabled.
    pilot.MoveX = frame.ScriptedBoost ? frame.ScriptedStickX : x;
    pilot.MoveY = frame.ScriptedBoost ? frame.ScriptedStickY : y;
    pilot.MoveLength = std::hypot(pilot.MoveX, pilot.MoveY);
    if (pilot.MoveLength > 0.001f) {
        pilot.MoveSide = pilot.MoveX / pilot.MoveLength;
        pilot.MoveForward = pilot.MoveY / pilot.MoveLength;
    }

    const bool scriptHeld = modern && frame.ScriptedBoost;
    // A script only holds, so the first frame of its hold counts as the press.
    pilot.BoostPressed = pressed || (scriptHeld && !m_ScriptHeld);
    pilot.BoostHeld = held || scriptHeld;
    m_ScriptHeld = scriptHeld;

    if (m_PushTimer >= 0) m_PushTimer += pilot.Dt;
    pilot.DoublePushed = modern && IsDoublePush(pilot, tuning.DoubleTapSeconds);
    pilot.PulledBack = pilot.Run && y < -kPushedOut && m_LastForward >= -kPushedOut;
    m_LastForward = heldForward;
    m_LastLength = frame.DriveEnabled ? pilot.MoveLength : heldLength;
    return pilot;
}

/// Two pushes of the stick the same way, soon after each other.
bool KyrellStick::IsDoublePush(const KyrellPilot& pilot, float soonSeconds) {
    if (pilot.MoveLength <= kPushedOut || m_LastLength > kPushedOut) return false;
    const bool soon = m_PushTimer >= 0 && m_PushTimer <= soonSeconds;
    const float alike = pilot.MoveSide * m_PushSide + pilot.MoveForward * m_PushForward;
    // A push that fails the test still counts as the first of the next pair.
    m_PushTimer = 0;
    m_PushSide = pilot.MoveSide;
    m_PushForward = pilot.MoveForward;
    // Both directions have length 1, so 0.5 lets the second push stray up to 60 degrees from the
    // first.
    return soon && alike >= 0.5f;
}
