/*
 * Drives every class through its paces and compares what it does with the numbers in its own file.
 * Each check places a fresh mech and steps it through orders whose order matters, since speed,
 * heading and clocks carry over from one to the next. RunClassChecks gives each class its own
 * Checker, named after it, and also runs the file and camera checks that are defined elsewhere.
 */
#include "Checks/ClassChecks.h"

#include "Checks/ClassFixtures.h"

namespace {

// One mech goes through start, stop and reverse, so each part begins where the one before ended:
// braking is timed from top speed, reverse starts from a standstill.
void CheckSpeeds(Checker& checker, const MechClass& mechClass) {
    MechController mech = PlaceMech(mechClass);
    mech.SetThrottle(1);
    // If the mech never gets there, the drive ends after 60 s and that time fails the comparison.
    const float acceleration = DriveUntil(mech, [&] { return IsAtTopSpeed(mech.State()); });
    CheckNear(checker, "0 -> top", acceleration, mechClass.AccelerationSeconds, "s");
    CheckNear(checker, "HUD stopwatch", mech.State().Clocks.TopSpeedSeconds, mechClass.AccelerationSeconds, "s");
    CheckNear(checker, "top speed", mech.State().Speed * kKmh, mechClass.TopSpeedKmh, "km/h");

    mech.SetThrottle(0);
    const float braking = DriveUntil(mech, [&] { return mech.State().Speed <= 0; });
    // The fraction is of the time to accelerate: 0.45 of 4 s would be 1.8 s.
    CheckNear(checker, "full -> stop", braking, mechClass.BrakeFraction * mechClass.AccelerationSeconds, "s");

    mech.SetThrottle(-1);
    DriveFor(mech, 30);
    // Backward speed is negative, hence the sign.
    CheckNear(checker, "reverse speed", -mech.State().Speed * kKmh, mechClass.ReverseSpeedKmh, "km/h");
}

void CheckThrottle(Checker& checker, const MechClass& mechClass) {
    MechController mech = PlaceMech(mechClass);
    // A press is one step with the axis held and one with it released, so that the next press
    // counts as new.
    const auto press = [&](float axis, int times) {
        for (int i = 0; i < times; ++i) {
            DriveStep(mech, {.ThrottleAxis = axis});
            DriveStep(mech);
        }
    };
    // The throttle moves in thirds: three presses up from 0 give 1, two down leave 1/3.
    press(1, 3);
    CheckNear(checker, "throttle after 3 presses up", mech.State().Throttle, 1, "");
    press(-1, 2);
    CheckNear(checker, "throttle after 2 presses down", mech.State().Throttle, 1 / 3.0f, "");
    DriveStep(mech, {.FullStop = true});
    CheckNear(checker, "throttle after full stop", mech.State().Throttle, 0, "");
}

void CheckTurns(Checker& checker, const MechClass& mechClass) {
    MechController standing = PlaceMech(mechClass);
    DriveFor(standing, 1, {.TurnAxis = 1});
    // The heading starts at 0 and turns for 1 s, so it equals the rate.
    CheckNear(checker, "leg turn, standing", standing.State().LegHeading, mechClass.LegTurnRate, "deg/s");
    MechController walking = AtTopSpeed(mechClass);
    const float before = walking.State().LegHeading;
    DriveFor(walking, 1, {.TurnAxis = 1});
    CheckNear(checker, "leg turn, full speed", Wrap180(walking.State().LegHeading - before),
              mechClass.FullSpeedTurn * mechClass.LegTurnRate, "deg/s");

    MechController mech = PlaceMech(mechClass);
    const float range = mechClass.TorsoTwistRange;
    // Asks for 50 degrees more than the torso can twist, to see the sight stop at the limit while
    // the torso still follows.
    DriveStep(mech, {.AimYawDelta = range + 50});
    CheckReport(checker, "aim past the twist range warns", mech.State().TwistLimitTimer > 0);
    CheckNear(checker, "aim stops at the range", Wrap180(mech.State().SightHeading - mech.State().LegHeading), range,
              "deg");
    // The step that gave the aim has already twisted the torso but lies before the stopwatch
    // starts, so it is added. The same holds for centring below.
    const float twisting = DriveUntil(mech, [&] { return TorsoTwist(mech.State()) >= range - 0.001f; }) + kCheckStep;
    CheckNear(checker, "torso twist rate", range / twisting, mechClass.TorsoTwistRate, "deg/s");
    DriveStep(mech, {.CentreTorso = true});
    const float centring = DriveUntil(mech, [&] { return !mech.State().Centring; }) + kCheckStep;
    CheckNear(checker, "center torso rate", range / centring, 1.5f * mechClass.TorsoTwistRate, "deg/s");
}

void CheckStances(Checker& checker, const MechClass& mechClass) {
    MechController crouched = AtTopSpeed(mechClass);
    DriveStep(crouched, {.CrouchToggle = true});
    // Toggled at top speed, so the mech needs time to slow down to its crouched speed.
    DriveFor(crouched, 20);
    CheckNear(checker, "crouched speed", crouched.State().Speed * kKmh, mechClass.TopSpeedKmh / 3, "km/h");

    MechController braced = AtTopSpeed(mechClass);
    DriveStep(braced, {.BraceToggle = true});
    DriveFor(braced, 20);
    // Taken once the mech has come to rest; a second of full turn must then leave it exactly the
    // same.
    const float heading = braced.State().LegHeading;
    DriveFor(braced, 1, {.TurnAxis = 1});
    CheckReport(checker, "braced: stopped, legs don't turn",
                braced.State().Stance == MechStance::Braced && braced.State().Speed == 0 &&
                    braced.State().LegHeading == heading);
}

void CheckObstacles(Checker& checker, const MechClass& mechClass) {
    MechController mech = PlaceMech(mechClass);
    mech.SetThrottle(1);
    // 40 m wide, so the mech can't pass beside it, and 5 cm lower than what it can step over.
    const Aabb step{{-20, 0, 20}, {20, mechClass.StepOverHeight - 0.05f, 21}};
    std::size_t footsteps = 0;
    // The time limit ends the loop for a mech that gets stuck.
    for (float time = 0; mech.State().Position.z < 60 && time < 60; time += kCheckStep) {
        DriveStep(mech, {}, {&step, 1});
        footsteps += mech.State().Footsteps.size();
    }
    CheckReport(checker, "walks over a box just under the step-over height", mech.State().Position.z >= 60);
    // Only whole strides count: at 4.5 m a stride, 60 m give 13.3 and so 13 footsteps. Up to 33
    // footsteps the 3 % are less than one, so the count must be exact.
    CheckNear(checker, "footsteps over 60 m", static_cast<float>(footsteps), std::floor(60 / mechClass.StrideLength),
              "");

    // Back to the start, or the mech would already be past the house.
    mech.Reset(mechClass, {}, 0);
    mech.SetThrottle(1);
    const Aabb house{{-20, 0, 20}, {20, 7.5f, 21}};
    DriveFor(mech, 20, {}, {&house, 1});
    // Stopped short of the near wall and all but standing, not just slow to arrive.
    CheckReport(checker, "a 7.5 m house blocks it",
                mech.State().Position.z < 20 && std::abs(mech.State().Speed) < 0.5f);
}

// ---- The cockpit's readouts ----------------------------------------------------------------------------------------

void CheckReadouts(Checker& checker, const MechClass& mechClass, std::string_view which) {
    // A readout of 0 means that the clock never measured, so it fails whatever was set. Otherwise
    // 5 % is allowed.
    const auto check = [&](std::string_view label, float readout, float set) {
        CheckReport(checker, fmt::format("readout {} ({}): {:.2f}, set {:.2f}", label, which, readout, set),
                    readout > 0 && std::abs(readout - set) <= 0.05f * set);
    };
    MechController mech = PlaceMech(mechClass);
    DriveFor(mech, 1, {.TurnAxis = 1});
    check("leg turn", mech.State().Clocks.Turn.Rate, mechClass.LegTurnRate);

    DriveStep(mech, {.AimYawDelta = 0.9f * mechClass.TorsoTwistRange});
    // Reads the rate in mid-twist. With a range of 100 degrees at 50 a second, the aim is at 90
    // and the torso has come about 50 after 1 s.
    DriveFor(mech, 0.5f * mechClass.TorsoTwistRange / mechClass.TorsoTwistRate);
    check("twist", mech.State().Clocks.Twist.Rate, mechClass.TorsoTwistRate);

    mech.SetThrottle(1);
    DriveUntil(mech, [&] { return IsAtTopSpeed(mech.State()); });
    check("0 -> top", mech.State().Clocks.TopSpeedSeconds, mechClass.AccelerationSeconds);

    // Follows directly on the run to top speed, because the stop is timed from there.
    DriveStep(mech, {.FullStop = true});
    DriveUntil(mech, [&] { return mech.State().Speed == 0; });
    check("full -> stop", mech.State().Clocks.StopSeconds, mechClass.BrakeFraction * mechClass.AccelerationSeconds);
}

/// Numbers that no file holds, so that a readout can't know them from elsewhere.
MechClass Tuned(MechClass mechClass) {
    mechClass.TopSpeedKmh *= 1.2f;
    // A second quicker but not below 1.5 s: 4 s become 3, 2 s become 1.5.
    mechClass.AccelerationSeconds = std::max(1.5f, mechClass.AccelerationSeconds - 1);
    mechClass.BrakeFraction = 0.45f;
    mechClass.LegTurnRate += 10;
    mechClass.TorsoTwistRate += 15;
    return mechClass;
}

} // namespace

int RunClassChecks(const CheckRun& run) {
    int failures = 0;
    for (const MechClass& mechClass : run.Classes) {
        Checker checker{mechClass.Name};
        CheckSpeeds(checker, mechClass);
        CheckThrottle(checker, mechClass);
        CheckTurns(checker, mechClass);
        CheckStances(checker, mechClass);
        CheckObstacles(checker, mechClass);
        CheckReadouts(checker, mechClass, "as set");
        // Repeated with other numbers, which a readout that just shows fixed values would fail.
        CheckReadouts(checker, Tuned(mechClass), "tuned");
        CheckClassFile(checker, mechClass, run.Camera);
        CheckChaseCamera(checker, mechClass, run.Camera);
        failures += checker.Failures;
    }
    return failures;
}
