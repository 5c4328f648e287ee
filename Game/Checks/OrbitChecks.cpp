/*
 * Checks the camera that circles a mech left standing: when it may start, how far it goes round
 * and up, and how it returns. A rig steps one mech with two cameras, one that orbits and a
 * reference that doesn't, so any distance between them comes from the orbit alone. The same rig
 * passes through the start, circle, elevation and return checks in that order, and each begins
 * with the orbit angles the last one left. Look input goes either to the orbit or to the torso,
 * never to both.
 */
#include "Checks/ClassChecks.h"

#include "Checks/ClassFixtures.h"

#include "Controls/ChaseCamera.h"
#include "Physics/VectorMath.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

const MechInput kNeutral;
const MechInput kStickCentred{.SpeedMode = true};
const MechInput kLook{.AimYawDelta = 90 * kCheckStep}; // 90 degrees per second
// 400 degrees per second: the half second in CheckElevation asks for 200 degrees, so the camera is
// pushed against its limit and doesn't stop on the way.
const MechInput kLookUp{.AimPitchDelta = 400 * kCheckStep}, kLookDown{.AimPitchDelta = -400 * kCheckStep};
constexpr float kWalk = 2 / 3.0f; ///< Throttle.

void CheckStanding(Checker& checker, const MechClass& mechClass, const CameraTuning& tuning) {
    MechController mech = PlaceMech(mechClass);
    // Holds the mech by reference, so each call judges the state it is in at that moment.
    const auto isIdle = [&](const MechInput& input) { return ShouldIdleOrbit(input, mech.State(), tuning); };
    CheckReport(checker,
                "standing at rest with no input (and a KF profile's stick centred); not with the throttle, the legs' "
                "turn or the KF stick pushed",
                isIdle(kNeutral) && isIdle(kStickCentred) && !isIdle({.ThrottleAxis = 1}) &&
                    !isIdle({.TurnAxis = 0.5f}) && !isIdle({.SpeedMode = true, .RequestedSpeed = 3}));

    mech.SetThrottle(kWalk);
    DriveFor(mech, 2);
    const bool walking = isIdle(kNeutral);
    mech.SetThrottle(0);
    // Ten seconds leave time to slow to a stop; the speed reached is printed in the label below.
    DriveFor(mech, 10);
    const bool stopped = isIdle(kNeutral);
    // The toggle is given for a single step, then two seconds let the mech settle into the stance,
    // which the check confirms.
    DriveStep(mech, {.BraceToggle = true});
    DriveFor(mech, 2);
    CheckReport(checker,
                fmt::format("walking at 2/3 throttle isn't standing, stopped again it is ({:.2f} m/s), braced it isn't "
                            "(bracing keeps the aim)",
                            mech.State().Speed),
                !walking && stopped && !isIdle(kNeutral) && mech.State().Stance == MechStance::Braced);
}

/// A mech with the camera that orbits it, and one that never does.
struct OrbitRig {
    OrbitRig(const MechClass& mechClass, const CameraTuning& tuning) : Mech(PlaceMech(mechClass)) {
        // Both cameras need the same tuning, or they would differ without any orbit.
        Camera.Tuning = Reference.Tuning = tuning;
    }
    void Run(const MechInput& input, float seconds);

    // From the cockpit to the camera. The checks read a positive z as in front of the unit and a
    // negative one as behind it.
    XMFLOAT3 Offset() const { return Camera.Position - Camera.Anchor; }
    bool ShowsMech() const { return Camera.IsInView(Camera.Anchor); }

    MechController Mech;
    ChaseCamera Camera, Reference;
    float Turned = 0; ///< Degrees of look input that reached the torso.
};

// Each step first decides from the mech's present state whether it idles, then routes the look
// input, moves the mech, and last updates both cameras, so that they follow the same new state.
void OrbitRig::Run(const MechInput& input, float seconds) {
    // The small margin absorbs the rounding of the summed steps, which could otherwise add one
    // step too many.
    for (float time = 0; time < seconds - 0.0001f; time += kCheckStep) {
        Camera.CountIdle(kCheckStep, ShouldIdleOrbit(input, Mech.State(), Camera.Tuning));
        MechInput drive = input;
        if (Camera.Idle.Orbiting) {
            Camera.Orbit(input.AimYawDelta, input.AimPitchDelta);
            // What the orbit has used is taken from the copy that drives the mech, so the torso
            // stays still under the circling camera.
            drive.AimYawDelta = drive.AimPitchDelta = 0;
        }
        Turned += std::abs(drive.AimYawDelta);
        DriveStep(Mech, drive);
        Camera.Update(kCheckStep, Mech.State(), nullptr, 0);
        Reference.Update(kCheckStep, Mech.State(), nullptr, 0);
    }
}

void CheckStart(Checker& checker, OrbitRig& rig) {
    const CameraTuning& tuning = rig.Camera.Tuning;
    // One step gives both cameras a position to compare.
    rig.Run(kNeutral, kCheckStep);
    const XMFLOAT3 offset = rig.Reference.Position - rig.Reference.Anchor;
    CheckReport(checker,
                fmt::format("with no orbit the chase cam is where it was: {:.2f} m right, {:.2f} up, {:.2f} back of "
                            "the cockpit",
                            offset.x, offset.y, -offset.z),
                IsNear(offset.x, tuning.RightOffset) && IsNear(offset.y, tuning.Height) &&
                    IsNear(-offset.z, tuning.Distance) &&
                    Engine::Length(rig.Camera.Position - rig.Reference.Position) < 1e-5f);

    const float delay = tuning.IdleOrbitDelay;
    rig.Run(kLook, delay / 2);
    // Together the two runs end 0.05 s short of the delay: with a delay of 4 s, 2 + 1.95 = 3.95 s.
    // The orbit must not have begun yet, so the look input still turned the torso.
    rig.Run(kNeutral, delay / 2 - 0.05f);
    const bool turnsTorso = !rig.Camera.Idle.Orbiting && rig.Turned > 0;
    rig.Run(kNeutral, delay);
    const float turned = rig.Turned;
    rig.Run(kLook, 0.1f);
    // Comparing the floats exactly is right here, because adding zero leaves the sum unchanged.
    CheckReport(checker,
                fmt::format("the look input orbits after standing {:.2f} s (before, it turned the torso {:.1f} "
                            "degrees; after, none)",
                            delay, turned),
                turnsTorso && rig.Camera.Idle.Orbiting && rig.Turned == turned);
}

void CheckCircle(Checker& checker, OrbitRig& rig) {
    const CameraTuning& tuning = rig.Camera.Tuning;
    const float chase = Engine::Length({tuning.Distance, tuning.Height, tuning.RightOffset});
    // Completes the 0.1 s of orbit from CheckStart: 2 s at 90 degrees per second make 180.
    rig.Run(kLook, 1.9f);
    const float ahead = rig.Offset().z, distance = Engine::Length(rig.Offset());
    // The yaw is taken without its sign, since half a turn may be held as 180 or -180.
    CheckReport(checker,
                fmt::format("orbited {:.0f} degrees the camera is in front of the unit ({:.1f} m ahead), looking at "
                            "it, {:.2f} m from the cockpit (the chase cam's {:.2f})",
                            rig.Camera.Idle.Yaw, ahead, distance, chase),
                ahead > 0.9f * tuning.Distance && rig.ShowsMech() && IsNear(std::abs(rig.Camera.Idle.Yaw), 180, 0.5f) &&
                    IsNear(distance, chase, 0.01f));

    bool inView = true;
    for (int part = 0; part < 8; ++part) {
        // 22.5 degrees for each of eight parts, so visibility is tested all along the second half
        // turn and not just at its end. The yaw wraps, so a full circle reads as about 0 and not
        // 360.
        rig.Run(kLook, 0.25f);
        inView = inView && rig.ShowsMech();
    }
    const float behind = -rig.Offset().z;
    CheckReport(checker,
                fmt::format("on round to 360 degrees the unit stays in view and the camera is behind it again (orbit "
                            "{:.1f} degrees, {:.1f} m behind)",
                            rig.Camera.Idle.Yaw, behind),
                inView && std::abs(rig.Camera.Idle.Yaw) < 0.5f && behind > 0.9f * tuning.Distance);
}

void CheckElevation(Checker& checker, OrbitRig& rig) {
    const CameraTuning& tuning = rig.Camera.Tuning;
    // The orbit's pitch counts from the chase camera's own elevation, so that is added to compare
    // with the limits. A distance of 10 and a height of 5 give about 26.6 degrees.
    const float base = std::atan2(tuning.Height, std::max(0.01f, tuning.Distance)) * kDegreesPerRadian;
    // The sideways offset is left out because it doesn't change the height. With the radius of
    // 11.18 from 10 and 5, an elevation of 60 degrees gives 9.68 m.
    const float radius = std::hypot(tuning.Distance, tuning.Height);
    struct Reached {
        float Elevation, Height;
        bool Holds;
    };
    const auto pitch = [&](const MechInput& input, float limit) {
        rig.Run(input, 0.5f);
        const float elevation = base + rig.Camera.Idle.Pitch, height = rig.Offset().y;
        const bool holds = IsNear(elevation, limit, 0.01f) && rig.ShowsMech() &&
                           IsNear(height, std::sin(elevation * kRadiansPerDegree) * radius, 0.01f);
        return Reached{elevation, height, holds};
    };
    const Reached up = pitch(kLookUp, tuning.IdleOrbitMaxElevation);
    const Reached down = pitch(kLookDown, tuning.IdleOrbitMinElevation);
    CheckReport(checker,
                fmt::format("the pitch raises it to {:.0f} degrees ({:.1f} m over the cockpit) and lowers it to {:.0f} "
                            "({:.1f} m), the limits; the unit in view at both",
                            up.Elevation, up.Height, down.Elevation, down.Height),
                up.Holds && down.Holds);
}

void CheckReturn(Checker& checker, OrbitRig& rig) {
    const float seconds = rig.Camera.Tuning.IdleOrbitReturn;
    // The full circle ended near 0, so this second brings the yaw to about 90 degrees.
    rig.Run(kLook, 1);
    rig.Mech.SetThrottle(kWalk);
    rig.Run(kNeutral, kCheckStep);
    const bool ended = !rig.Camera.Idle.Orbiting;
    const float turned = rig.Turned;
    // Halfway through the return the yaw must lie between 0 and the 90 it came from, and the look
    // input must reach the torso again.
    rig.Run(kLook, seconds / 2);
    const float yaw = std::abs(rig.Camera.Idle.Yaw);
    const bool easing = yaw > 0 && yaw < 89 && rig.Turned > turned;
    // Ten times the return time, and at least a second, lets the easing finish. The check wants
    // the angles at exactly 0, not merely close to it.
    rig.Run(kNeutral, std::max(1.0f, 10 * seconds));
    const float apart = Engine::Length(rig.Camera.Position - rig.Reference.Position);
    CheckReport(checker,
                fmt::format("moving again eases it back behind the unit (the look input turns the torso again) and it "
                            "ends {:.4f} m from the chase cam that never orbited",
                            apart),
                ended && easing && rig.Camera.Idle.Yaw == 0 && rig.Camera.Idle.Pitch == 0 && apart < 0.0001f &&
                    Engine::Length(rig.Camera.Target - rig.Reference.Target) < 0.0001f);
}

} // namespace

int RunOrbitChecks(const CheckRun& run) {
    const MechClass mechClass = run.Medium();
    Checker checker{"Orbit"};
    CheckStanding(checker, mechClass, run.Camera);
    OrbitRig rig(mechClass, run.Camera);
    CheckStart(checker, rig);
    CheckCircle(checker, rig);
    CheckElevation(checker, rig);
    CheckReturn(checker, rig);

    ChaseCamera cockpit;
    cockpit.Tuning = run.Camera;
    cockpit.ToggleView();
    // The idle flag is passed in directly, so this camera needs no mech.
    for (int second = 0; second < 2; ++second) cockpit.CountIdle(1, true);
    CheckReport(checker, "the cockpit view never orbits (its own free look stays)", !cockpit.Idle.Orbiting);
    return checker.Failures;
}
