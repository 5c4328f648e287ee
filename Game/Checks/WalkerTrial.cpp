/*
 * Puts each mech class through speed, turning, stance, wall, step and ramp trials and logs what
 * was measured. A trial places a mech, sets its throttle or input, steps it until a condition
 * holds or a time has passed, and reads the controller's state. Phases within a trial often go on
 * with the same mech, so their order matters. A last measurement times controller updates on a
 * loaded map. Both entry points return 0 whatever the numbers are.
 */
#include "Checks/ClassChecks.h"

#include "Checks/ClassFixtures.h"

#include "Gameplay/Walker.h"
#include "Mech/GameLog.h"
#include "Physics/CollisionWorld.h"
#include "World/GameWorld.h"

// How the run's drive moves a mech, in numbers that two runs lay side by side: one with the game's own drive, one with
// the engine's walker ("--controller=engine"). Nothing here is right or wrong.

namespace {

const MechInput kTurn{.TurnAxis = 1};

bool IsEngineDrive() {
    return GetDefaultDriveMode() == DriveMode::EngineWalker;
}

template <typename... Arguments>
void LogTrial(const MechClass& mechClass, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    // The text is formatted first and passed on as an argument, so braces in the finished text
    // aren't read as a format again. The drive's label leads the line, to tell the two runs apart.
    LogGame("Trial ({}): {}: {}", IsEngineDrive() ? "engine" : "tarvek", mechClass.Name,
            fmt::format(format, std::forward<Arguments>(arguments)...));
}

struct Stop {
    float Distance = 0, Seconds = 0;
};
/// Cuts the throttle of a mech that walks along +z and waits until it stands.
Stop StopFrom(MechController& mech) {
    // The wait ends on a speed of exactly 0, so the controller has to settle there and not merely
    // come close. Only z is compared, which is the whole distance just for a mech that walks
    // straight along z.
    mech.SetThrottle(0);
    const float start = mech.State().Position.z;
    const float seconds = DriveUntil(mech, [&] { return mech.State().Speed == 0; });
    return {mech.State().Position.z - start, seconds};
}

// One mech goes through all the phases: up to top speed, stop, two thirds, stop, full reverse,
// forward again. Each phase starts from the state that the one before it left, so they can't be
// reordered freely.
void MeasureSpeed(const MechClass& mechClass) {
    MechController mech = PlaceMech(mechClass);
    mech.SetThrottle(1);
    const float toTop = DriveUntil(mech, [&] { return IsAtTopSpeed(mech.State()); });
    // The position itself is taken as the distance, which relies on the mech having started at z =
    // 0.
    const float distance = mech.State().Position.z, top = mech.State().Speed * kKmh;
    const Stop full = StopFrom(mech);
    mech.SetThrottle(2 / 3.0f);
    // The margin lets the wait end although the speed may settle a hair below the target: with a
    // top speed of 15 m/s it ends at 9.999 instead of 10.
    DriveUntil(mech, [&] { return mech.State().Speed >= mechClass.TopSpeed() * 2 / 3 - 0.001f; });
    const Stop partial = StopFrom(mech);
    mech.SetThrottle(-1);
    // Long enough for the reverse speed to settle. The sign is turned round below so that the log
    // shows a positive speed.
    DriveFor(mech, 20);
    const float reverse = -mech.State().Speed * kKmh;
    mech.SetThrottle(1);
    // Counts both the braking from reverse and the first step with forward speed, since a speed of
    // 0 doesn't end the wait.
    const float turned = DriveUntil(mech, [&] { return mech.State().Speed > 0; });
    LogTrial(mechClass,
             "speed: 0 -> top {:.2f} s over {:.1f} m, top {:.2f} km/h, full -> stop {:.2f} s over {:.1f} m, 2/3 -> "
             "stop over {:.1f} m, reverse {:.2f} km/h, full reverse to moving forward {:.2f} s",
             toTop, distance, top, full.Seconds, full.Distance, partial.Distance, reverse, turned);
}

/// The width of the half circle that a mech walks with its legs fully turned.
float MeasureTurningCircle(MechController& mech) {
    constexpr float kLongest = 120; ///< Seconds; a mech whose legs don't turn never comes round.
    const DirectX::XMFLOAT3 start = mech.State().Position;
    float turned = 0, width = 0;
    for (float time = 0; turned < 180 && time < kLongest; time += kCheckStep) {
        const float before = mech.State().LegHeading;
        DriveStep(mech, kTurn);
        // The difference is wrapped because the heading may jump at the half turn: from 179 to
        // -179 is -358, which wraps to the 2 degrees really turned. This holds as long as a single
        // step turns less than 180 degrees.
        turned += Wrap180(mech.State().LegHeading - before);
        // On a circle the distance from the start is greatest after half a turn, where it equals
        // the diameter. With a radius of 20 m it is 28.3 m after 90 degrees and 40 m after 180.
        width = std::max(width, std::hypot(mech.State().Position.x - start.x, mech.State().Position.z - start.z));
    }
    return width;
}

void MeasureTurning(const MechClass& mechClass) {
    MechController standing = PlaceMech(mechClass);
    // One second of turning from heading 0 makes the heading itself the rate in degrees per
    // second, as the log line uses it.
    DriveFor(standing, 1, kTurn);
    MechController walking = AtTopSpeed(mechClass);
    const float before = walking.State().LegHeading;
    DriveFor(walking, 1, kTurn);
    const float atSpeed = Wrap180(walking.State().LegHeading - before);
    // The mech has already turned for a second, so the circle is measured with the legs in their
    // turn and not while they start it.
    const float circle = MeasureTurningCircle(walking);

    MechController mech = PlaceMech(mechClass);
    const float range = mechClass.TorsoTwistRange;
    // A single step asks for the whole twist, and the torso then follows at its own pace. That
    // step is outside the wait, so kCheckStep is added to the time. A range of 90 degrees covered
    // in 1.5 s in total gives 60 deg/s.
    DriveStep(mech, {.AimYawDelta = range});
    const float twisting = DriveUntil(mech, [&] { return TorsoTwist(mech.State()) >= range - 0.001f; }) + kCheckStep;
    DriveStep(mech, {.CentreTorso = true});
    // As with the twist, the step that gave the order is added to the time. The wait relies on
    // that step having set the flag, or it would end at once.
    const float centring = DriveUntil(mech, [&] { return !mech.State().Centring; }) + kCheckStep;
    LogTrial(mechClass,
             "turning: legs {:.2f} deg/s standing, {:.2f} deg/s at top speed, turning circle {:.1f} m across; torso "
             "{:.2f} deg/s, centering {:.2f} deg/s",
             standing.State().LegHeading, atSpeed, circle, range / twisting, range / centring);
}

void MeasureStances(const MechClass& mechClass) {
    MechController crouched = AtTopSpeed(mechClass);
    DriveStep(crouched, {.CrouchToggle = true});
    // Time for the speed to fall from the top to the crouched pace, which is what gets logged.
    DriveFor(crouched, 20);

    MechController braced = AtTopSpeed(mechClass);
    DriveStep(braced, {.BraceToggle = true});
    // Taken after the step with the toggle, so the stopping distance leaves that one step out.
    const float start = braced.State().Position.z;
    const float stopping = DriveUntil(braced, [&] { return braced.State().Speed == 0; });
    // This wait begins where the one for the standstill ended, so the two times add up to the
    // whole manoeuvre.
    const float bracing = DriveUntil(braced, [&] { return braced.State().Stance == MechStance::Braced; });

    MechController both = AtTopSpeed(mechClass);
    DriveStep(both, {.CrouchToggle = true});
    // The crouch gets two seconds before the brace is asked for, and the brace then gets fifteen.
    // Only the stance at the end decides between "braces" and "refused".
    DriveFor(both, 2);
    DriveStep(both, {.BraceToggle = true});
    DriveFor(both, 15);
    LogTrial(mechClass,
             "stances: crouched {:.2f} km/h; brace from top speed stops in {:.2f} s over {:.1f} m, braced {:.2f} s "
             "later; brace while crouched: {}",
             crouched.State().Speed * kKmh, stopping, braced.State().Position.z - start, bracing,
             both.State().Stance == MechStance::Braced ? "braces" : "refused");
}

// ---- Obstacles -----------------------------------------------------------------------------------------------------

void MeasureWallHeadOn(const MechClass& mechClass) {
    // The near face is at z = 60 and the wall is 100 m wide, so a mech walking along +z meets it
    // squarely.
    const Aabb wall{{-50, 0, 60}, {50, 15, 62}};
    const std::span<const Aabb> walls(&wall, 1);
    MechController mech = PlaceMech(mechClass);
    mech.SetThrottle(1);
    const float hit = DriveUntil(
        mech, [&] { return mech.State().BumpTimer > 0; }, 60, {}, walls);
    const float atOnce = mech.State().Speed * kKmh;
    DriveFor(mech, 0.5f, {}, walls);
    const float soon = mech.State().Speed * kKmh;
    DriveFor(mech, 3, {}, walls);
    // The radius is added because the position is the mech's middle: at z = 57 with a radius of
    // 2.5 m the gap is 0.5 m. The speed is that of 3.5 s after the hit, the sum of both drives.
    const float later = mech.State().Speed * kKmh, gap = 60 - (mech.State().Position.z + mechClass.Radius());
    const float before = mech.State().Position.z;
    mech.SetThrottle(-1);
    DriveFor(mech, 5, {}, walls);
    LogTrial(mechClass,
             "wall head on: hit after {:.2f} s, the frame after at {:.2f} km/h, 0.5 s later {:.2f} km/h, 3.5 s later "
             "{:.2f} km/h {:.2f} m from it; backs off {:.1f} m in 5 s",
             hit, atOnce, soon, later, gap, before - mech.State().Position.z);
}

// The wall runs along z with its near face at x = 10, so the angle lies between the mech's heading
// and the wall: 0 would be parallel to it, 90 head on. The wall is long enough for the mech to
// slide without reaching its end.
void MeasureWallAt(const MechClass& mechClass, float angle) {
    const Aabb wall{{10, 0, -500}, {12, 15, 2000}};
    const std::span<const Aabb> walls(&wall, 1);
    // Top speed times the full acceleration time is more than a steady acceleration covers, and 40
    // m come on top, so the mech is at top speed when it arrives. 15 m/s and 4 s give 100 m.
    const float runUp = mechClass.TopSpeed() * mechClass.AccelerationSeconds + 40;
    // Moves the start back from the wall by the sideways part of the run-up, plus a standoff that
    // grows with the mech's height. For a 12 m mech, a run-up of 100 m and a sideways part of 0.5,
    // it is 10 - 2.5 - 50 = -42.5.
    const float start = 10 - mechClass.Height / 12 * 2.5f - ForwardOf(angle).X * runUp;
    MechController mech = PlaceMech(mechClass, {start, 0, 0}, angle);
    mech.SetThrottle(1);
    DriveUntil(
        mech, [&] { return mech.State().BumpTimer > 0; }, 120, {}, walls);
    const float before = mech.State().Position.z;
    // Starts with the speed at the bump, so a mech that only gets faster afterwards still reports
    // that one.
    float lowest = mech.State().Speed;
    for (float time = 0; time < 3; time += kCheckStep) {
        DriveStep(mech, {}, walls);
        lowest = std::min(lowest, mech.State().Speed);
    }
    const float slide = mech.State().Position.z - before;
    LogTrial(mechClass,
             "wall at {:.0f} deg: slides {:.1f} m along it in 3 s ({:.1f} km/h), speed along the legs {:.2f} km/h "
             "(lowest {:.2f}), still blocked: {}",
             angle, slide, slide / 3 * kKmh, mech.State().Speed * kKmh, lowest * kKmh,
             YesNo(mech.State().BumpTimer > 0));
}

void MeasureStep(const MechClass& mechClass, float height) {
    constexpr float kEntry = 70, kExit = 94; ///< The stretch that is timed, with the step in it.
    const Aabb step{{-30, 0, 80}, {30, height, 84}};
    MechController mech = PlaceMech(mechClass);
    mech.SetThrottle(1);
    float time = 0, highest = 0, lowest = 1e9f, entry = -1, crossing = -1;
    // Goes on past the timed stretch to z = 100, so a mech that crosses passes kExit before the
    // loop ends. The time limit ends it for one that is blocked.
    while (mech.State().Position.z < 100 && time < 40) {
        DriveStep(mech, {}, {&step, 1});
        time += kCheckStep;
        highest = std::max(highest, mech.State().Position.y);
        if (mech.State().Position.z <= kEntry) continue;
        // Entry and crossing are each set once, at the first step beyond their mark; -1 means not
        // reached yet. The lowest speed is taken only between the marks, which keeps the start
        // from standing out of it.
        if (entry < 0) entry = time;
        if (mech.State().Position.z < kExit)
            lowest = std::min(lowest, mech.State().Speed);
        else if (crossing < 0)
            crossing = time - entry;
    }
    // A mech that got past the entry but not the exit counts as blocked as well. The flat time to
    // compare with is 24 m at top speed, 1.6 s at 15 m/s.
    if (crossing >= 0)
        LogTrial(mechClass,
                 "a {:.2f} m step: crosses, 24 m past it in {:.2f} s (flat: {:.2f} s), lowest speed {:.2f} km/h, "
                 "rises {:.2f} m",
                 height, crossing, (kExit - kEntry) / mechClass.TopSpeed(), lowest * kKmh, highest);
    else
        LogTrial(mechClass, "a {:.2f} m step: blocks it (stops {:.1f} m short, {:.2f} km/h)", height,
                 80 - (mech.State().Position.z + mechClass.Radius()), mech.State().Speed * kKmh);
}

// ---- Ramps ---------------------------------------------------------------------------------------------------------

/// A slab that climbs along +z from the origin, 80 m long and 60 m wide.
void AddRamp(Engine::CollisionWorld& world, float slope) {
    const DirectX::XMFLOAT3 half{30, 5, 40};
    // The slab's middle is placed so that the low edge of its top face lies on the origin. At 30
    // degrees the middle is at y = 20 - 4.33 = 15.67 and z = 2.5 + 34.64 = 37.14, and that edge
    // lies just as far below and behind it. The negative x in the rotation is what raises the +z
    // end.
    const float angle = slope * kRadiansPerDegree, c = std::cos(angle), s = std::sin(angle);
    world.AddCollider({.Shape = Engine::CollisionShape::MakeBox(half),
                       .Position = {0, half.z * s - half.y * c, half.y * s + half.z * c},
                       .Rotation = {-std::sin(angle / 2), 0, 0, std::cos(angle / 2)}});
}

/// The slope that the engine's walker feels underfoot, in degrees.
float FeltSlope(const MechController& mech) {
    const Engine::Walker* walker = mech.Walker().Get();
    if (!walker || !walker->Grounded) return 0;
    // The clamp keeps a normal that rounding made slightly longer than 1 from turning the arc
    // cosine into NaN. An upward part of 0.866 gives 30 degrees.
    return std::acos(std::clamp(walker->GroundNormal.y, -1.0f, 1.0f)) * kDegreesPerRadian;
}

void MeasureRamp(const MechClass& mechClass, float slope) {
    constexpr float kInto = 20; ///< Metres along the ground at which the ramp counts as climbed.
    Engine::CollisionWorld world;
    AddRamp(world, slope);
    // Tests the ramp itself before the mech walks it: a ray straight down must meet the slab at
    // the height that the slope gives, 3.53 m for 10 degrees. A miss is logged as -1.
    const auto ground = world.RayCast({0, 100, kInto}, {0, -1, 0}, 200);
    const float surface = ground ? ground->Point.y : -1, expected = kInto * std::tan(slope * kRadiansPerDegree);

    MechController mech;
    mech.SetWalker(&world, 0);
    mech.Reset(mechClass, {0, 0, -60}, 0);
    mech.SetThrottle(1);
    float climbed = 0, climbing = 0, felt = 0;
    // Ends when the mech is just above the height of the ramp 20 m in, has gone far beyond that
    // point, or has run out of time.
    for (float time = 0; mech.State().Position.y < expected + 0.01f && mech.State().Position.z < 60 && time < 30;
         time += kCheckStep) {
        const float before = mech.State().Position.z;
        DriveStep(mech);
        // Leaves out the flat run-up and the first half metre of height, so the average is that of
        // the slope alone. It counts distance over the ground, which at 40 degrees is only 0.77 of
        // the way along the surface.
        if (mech.State().Position.y <= 0.5f) continue;
        climbed += mech.State().Position.z - before;
        climbing += kCheckStep;
        felt = std::max(felt, FeltSlope(mech));
    }

    std::string result = "climbs it", down = "-";
    // Half a metre of slack: on the 10 degree ramp, a mech that ends above 3.03 m counts as having
    // climbed it.
    if (mech.State().Position.y > expected - 0.5f) {
        StopFrom(mech);
        // Half a turn at the legs' own rate, 2 s at 90 deg/s, so that the mech faces down the
        // ramp. It has to stand first, or it would walk a curve.
        DriveFor(mech, 180 / mechClass.LegTurnRate, kTurn);
        mech.SetThrottle(1);
        float fastest = 0;
        // Also notes the fastest speed each time it is asked, so the wait gives the peak of the
        // whole descent.
        const auto isDown = [&] {
            fastest = std::max(fastest, mech.State().Speed);
            return mech.State().Position.y < 0.5f;
        };
        DriveUntil(mech, isDown, 30);
        const Engine::Walker* walker = mech.Walker().Get();
        const bool falling = walker && walker->State == Engine::WalkerState::Falling;
        down = fmt::format("{:.2f} km/h at most{}", fastest * kKmh, falling ? " (falling)" : "");
    } else {
        result = fmt::format("stops at y = {:.2f}, z = {:.1f}", mech.State().Position.y, mech.State().Position.z);
    }
    LogTrial(mechClass,
             "a {:.0f} deg ramp (surface 20 m in at y = {:.2f}, expected {:.2f}): {}; {:.2f} km/h up it over the "
             "ground, slope read {:.1f} deg; down: {}",
             slope, surface, expected, result, climbing > 0 ? climbed / climbing * kKmh : 0, felt, down);
}

} // namespace

int RunWalkerTrial(const CheckRun& run) {
    for (const MechClass& mechClass : run.Classes) {
        MeasureSpeed(mechClass);
        MeasureTurning(mechClass);
        MeasureStances(mechClass);
        MeasureWallHeadOn(mechClass);
        for (const float angle : {30.0f, 60.0f}) MeasureWallAt(mechClass, angle);
        const float highest = mechClass.StepOverHeight;
        // Two of the heights lie 5 cm below and above the class's own limit, so a limit that is
        // off shows in that pair: for 1.2 m they are 1.15 and 1.25.
        for (const float height : {0.5f, 1.0f, highest - 0.05f, highest + 0.05f, 2.5f}) MeasureStep(mechClass, height);
        if (IsEngineDrive())
            for (const float slope : {10.0f, 20.0f, 28.0f, 32.0f, 40.0f}) MeasureRamp(mechClass, slope);
        else
            LogTrial(mechClass, "slopes: none (Tarvek's controller walks flat ground: a ramp isn't in its colliders, "
                                "the mech stays at y = 0)");
    }
    return 0;
}

int MeasureTestGround(const CheckRun& run) {
    constexpr int kSteps = 2400;
    const MechClass mechClass = run.Medium();
    GameWorld world;
    const std::filesystem::path map = FindMapPath("TestGround");
    // Without the map the measurement is left out silently, and that doesn't count as a failure.
    if (map.empty() || !world.LoadMap(map)) return 0;
    MechController mech;
    mech.SetWalker(&world.Collision, world.Obstacles.size());
    mech.Reset(mechClass, world.Spawn, 0);
    mech.SetThrottle(1);

    float blocked = 0;
    const double start = ThreadMilliseconds();
    for (int step = 0; step < kSteps; ++step) {
        // Weaves with a period of about 9 s, a little over two swings in the whole run. The time
        // comes from the step's number, so no rounding error builds up.
        const MechInput input{.TurnAxis = std::sin(0.7f * static_cast<float>(step) * kCheckStep)};
        mech.Update(kCheckStep, input, world.Obstacles, world.HalfExtent);
        if (mech.State().BumpTimer > 0) blocked += kCheckStep;
    }
    // Milliseconds become microseconds here and are divided by the steps in the log: 12 ms in all
    // would be 5 us an update. The figure includes the loop's own small work.
    const double microseconds = 1000 * (ThreadMilliseconds() - start);
    LogTrial(mechClass,
             "cost on the test ground: {:.1f} us an update (20 s weaving at full throttle, blocked {:.1f} s, ends at "
             "{:.0f}, {:.0f})",
             microseconds / kSteps, blocked, mech.State().Position.x, mech.State().Position.z);
    return 0;
}
