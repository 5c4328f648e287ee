/*
 * Drives mechs over ground with given factors and checks braking, gliding, turning, cooling and
 * stumbling. The helpers at the top place a fresh mech, step it by kCheckStep and return a
 * measurement, so nothing carries over from one run to the next. The checks below take their
 * factors from the surface table, and mostly judge the ratio or difference between hard ground and
 * another surface rather than a bare figure.
 */
#include "Checks/GroundFixtures.h"

namespace {

/// The metres that a mech needs to stop from its full speed on this ground.
float StoppingDistance(const MechClass& mechClass, const GroundFactors& ground, bool bySpeeds) {
    MechController mech = PlaceMech(mechClass);
    if (bySpeeds) {
        DriveOn(ground, mech, 12, FullSpeedAhead(mechClass));
    } else {
        mech.SetThrottle(1);
        // The run-up grows as the ground's factor falls: a class that needs 5 s gets 5 / 0.5 + 4 =
        // 14 s at a factor of 0.5. The floor of 0.1 keeps a factor of zero from making the run-up
        // endless.
        DriveOn(ground, mech, mechClass.AccelerationSeconds / std::max(0.1f, ground.Acceleration) + 4);
        mech.SetThrottle(0);
    }
    const float start = mech.State().Position.z;
    const MechInput braking = bySpeeds ? StickReleased(mechClass) : MechInput{};
    // Ends at a speed of exactly zero. A mech that never gets there is cut off after 30 s, and the
    // result is then the distance covered so far.
    for (float time = 0; mech.State().Speed != 0 && time < 30; time += kCheckStep) StepOn(ground, mech, braking);
    return mech.State().Position.z - start;
}

/// The metres that a mech slides on after a boost of a second.
float BoostGlide(const MechClass& mechClass, const GroundFactors& ground) {
    MechController mech = PlaceMech(mechClass);
    MechInput burn = StickReleased(mechClass);
    burn.Boost = 1;
    burn.BoostSpeed = 20;
    burn.BoostAccel = 60;
    DriveOn(ground, mech, 1, burn);
    // Read after the burn, so the metres covered under thrust don't count.
    const float start = mech.State().Position.z;
    DriveOn(ground, mech, 4, StickReleased(mechClass));
    return mech.State().Position.z - start;
}

/// Heat per second that a standing mech sheds on this ground.
float HeatShed(const MechClass& mechClass, const GroundFactors& ground) {
    ReactorMech mech(mechClass);
    mech.Mech.StandOn(ground);
    return CoolingRate(mech);
}

struct DebrisWalk {
    bool IsWhole() const { return Steps >= 500; }

    int Steps = 0, Stumbles = 0, RunningSteps = 0;
};
/// Walks 500 steps over a debris field, or as many as it takes in twenty minutes.
DebrisWalk WalkDebris(const MechClass& mechClass, const GroundFactors& ground, float throttle) {
    MechController mech = PlaceMech(mechClass);
    mech.SetThrottle(throttle);
    DriveOn(ground, mech, mechClass.AccelerationSeconds + 2);
    // The run-up can trip the mech too, so its stumbles are taken off at the end; its footsteps
    // aren't counted.
    const int before = mech.State().Stumbles;
    DebrisWalk walk;
    for (float time = 0; !walk.IsWhole() && time < 1200; time += kCheckStep) {
        // Judged before the step, because a stumble in that step cuts the speed. The bar is 80% of
        // what this ground allows: with a top speed of 20 m/s and a ground factor of 0.7 that is
        // 11.2 m/s, so 2/3 throttle, some 9.3 m/s, is a walk. Steps during a stumble don't count
        // as running.
        const bool running = std::abs(mech.State().Speed) > mech.State().TopSpeed() * 0.8f * ground.Speed &&
                             mech.State().StumbleTimer <= 0;
        StepOn(ground, mech);
        const int steps = static_cast<int>(mech.State().Footsteps.size());
        walk.Steps += steps;
        if (running) walk.RunningSteps += steps;
    }
    walk.Stumbles = mech.State().Stumbles - before;
    return walk;
}

void CheckStumble(Checker& checker, const MechClass& medium) {
    // Appears in the report text alone. The drives below bracket it by their own figures: still
    // stumbling after 0.38 s, over after 0.48 s.
    constexpr float kSeconds = 0.4f;
    MechController mech = PlaceMech(medium);
    mech.SetThrottle(1);
    DriveOn({}, mech, medium.AccelerationSeconds + 1);
    const float speed = mech.State().Speed, heading = mech.State().LegHeading;
    mech.Stumble();
    const float left = mech.State().Speed;
    // Throttle stays at 1 and a turn is ordered as well, so both would show if the stumble let
    // them through.
    DriveOn({}, mech, 0.38f, {.TurnAxis = 1});
    const bool held = mech.State().StumbleTimer > 0 && mech.State().LegHeading == heading &&
                      IsClose(mech.State().Speed, left, 0.001f);
    DriveOn({}, mech, 0.1f);
    CheckReport(checker,
                fmt::format("a stumble: {:.1f} -> {:.1f} km/h at once, no turn or speed-up for {:.1f} s, then on again",
                            speed * kKmh, left * kKmh, kSeconds),
                held && IsNear(left, speed / 2) && mech.State().StumbleTimer <= 0 && mech.State().Speed > left);
}

} // namespace

void CheckGroundStopping(Checker& checker, const MechClass& medium) {
    const GroundFactors mud = FactorsOn("mud", medium), snow = FactorsOn("snow", medium);
    GroundFactors hard;
    hard.Speed = mud.Speed; // both stop from the same speed
    const float onHard = StoppingDistance(medium, hard, false), inMud = StoppingDistance(medium, mud, false);
    CheckReport(checker,
                fmt::format("throttle: stopping from {:.1f} km/h takes {:.1f} m on hard ground, {:.1f} m in mud "
                            "(traction x{:.2f})",
                            mud.Speed * medium.TopSpeedKmh, onHard, inMud, mud.Traction),
                inMud > 1.5f * onHard);
    const float rampOnHard = StoppingDistance(medium, hard, true), rampInMud = StoppingDistance(medium, mud, true);
    CheckReport(checker,
                fmt::format("direct drive (#184's 2D ramp): stopping takes {:.1f} m on hard ground, {:.1f} m in mud",
                            rampOnHard, rampInMud),
                rampInMud > 1.5f * rampOnHard);

    const float glide = BoostGlide(medium, {}), mudGlide = BoostGlide(medium, mud),
                snowGlide = BoostGlide(medium, snow);
    CheckReport(checker,
                fmt::format("boost glide after a 20 m/s burn: {:.1f} m on hard ground, {:.1f} m in mud, {:.1f} m on "
                            "snow",
                            glide, mudGlide, snowGlide),
                mudGlide > 1.5f * glide && snowGlide > mudGlide);

    MechController turning = PlaceMech(medium);
    // From a heading of zero, the degrees after one second are also the rate in degrees a second.
    DriveOn(mud, turning, 1, {.TurnAxis = 1});
    CheckReport(checker,
                fmt::format("leg turn standing in mud: {:.1f} deg/s (class {:.0f} x {:.2f})",
                            turning.State().LegHeading, medium.LegTurnRate, mud.Turn),
                IsClose(turning.State().LegHeading, medium.LegTurnRate * mud.Turn, 0.03f));
}

void CheckGroundWaterCooling(Checker& checker, const MechClass& medium) {
    const float dry = HeatShed(medium, {});
    const float water = HeatShed(medium, FactorsOn("water", medium)), mud = HeatShed(medium, FactorsOn("mud", medium));
    // Judged as differences, so the class's own cooling on hard ground cancels out: water must add
    // 2.94 to 3.06, mud 0.475 to 0.525.
    CheckReport(checker,
                fmt::format("standing in water sheds {:.2f} heat/s, {:+.2f} over hard ground ({:.2f}; mud {:+.2f}): +3",
                            water, water - dry, dry, mud - dry),
                IsClose(water - dry, 3, 0.02f) && IsClose(mud - dry, 0.5f, 0.05f));
}

void CheckGroundDebris(Checker& checker, const MechClass& medium) {
    const GroundFactors rubble = FactorsOn("rubble", medium);
    const DebrisWalk walk = WalkDebris(medium, rubble, 2 / 3.0f);
    CheckReport(checker, fmt::format("a debris field: walking (2/3 throttle) 500 steps, {} stumbles", walk.Stumbles),
                walk.IsWhole() && walk.Stumbles == 0 && walk.RunningSteps == 0);
    const DebrisWalk run = WalkDebris(medium, rubble, 1);
    // Stumbles per running step: 32 in 400 give 0.08. At least 300 such steps are asked for below,
    // since chance moves the rate of a short run too far for a margin of 0.03. No running steps
    // give 0 rather than a division by zero.
    const float rate =
        run.RunningSteps > 0 ? static_cast<float>(run.Stumbles) / static_cast<float>(run.RunningSteps) : 0;
    CheckReport(checker,
                fmt::format("a debris field: running, {} stumbles in {} running steps ({:.1f}%: 8% +/- 3)",
                            run.Stumbles, run.RunningSteps, rate * 100),
                IsNear(rate, rubble.StumbleChance, 0.03f) && run.RunningSteps >= 300);
    CheckStumble(checker, medium);
}
