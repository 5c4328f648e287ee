/*
 * Drives a MechController frame by frame with made-up input and compares the state it reports with
 * numbers worked out by hand. Field joins the controller with the boxes around it and counts
 * footsteps; its Run repeats one input for a span of time. Orders that act once, such as a toggle,
 * a dash or a jump, therefore get a run of a single frame, and a longer run then lets them play
 * out. Later tests send random input and absurd classes through the same update, and repeat the
 * basics with the engine's walker.
 */
#include "Game/Mech/ChangeMech.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"
#include "Mech/MechHeat.h"

#include <gtest/gtest.h>

#include <fmt/format.h>

#include <cmath>
#include <random>

namespace {

constexpr float kFrame = 1.0f / 60.0f;

/// A mech on an empty field, or among boxes.
struct Field {
    // The mech starts at the origin. Heading 0 looks along +z and 90 along +x, which the positions
    // expected below rely on.
    explicit Field(const MechClass& mechClass = StandardClass("Medium"), float heading = 0) {
        Mech.Reset(mechClass, {}, heading);
    }

    // Seconds are rounded to whole frames: kFrame gives 1 and 0.1 s gives 6. The input goes into
    // each of them, so a toggle in a longer run would switch back and forth.
    void Run(float seconds, const MechInput& input = {}) {
        for (int frames = static_cast<int>(std::lround(seconds * 60)); frames > 0; --frames) {
            // The last argument is how far the field reaches from the origin; 10000 keeps its edge
            // out of the way.
            Mech.Update(kFrame, input, Boxes, 10000);
            // The state holds the footsteps of the latest update, so they have to be added up
            // frame by frame.
            Footsteps += Mech.State().Footsteps.size();
        }
    }

    MechController Mech;
    std::vector<Aabb> Boxes;
    std::size_t Footsteps = 0;
};

MechInput Throttle(float axis) {
    return {.ThrottleAxis = axis};
}
// Asks for speeds directly instead of moving the throttle. Walk(0) is therefore an order to stand,
// whereas an empty MechInput leaves the throttle where it was.
MechInput Walk(float forward, float lateral = 0) {
    return {.SpeedMode = true, .RequestedSpeed = forward, .RequestedLateral = lateral, .AccelRate = 3, .BrakeRate = 3};
}

} // namespace

TEST(MechDrive, ThrottleStepsThroughDetentsAndSlidesWhenHeld) {
    Field field;
    field.Run(kFrame, Throttle(1));
    EXPECT_EQ(ThrottleDetentName(field.Mech.State()), "1/3");
    // The key has to be let go in between, or the next press would count as the same one still
    // held.
    field.Run(0.1f);
    // The press steps from 1/3 to 2/3, and holding it then slides the throttle on. Between two
    // detents the name is empty.
    field.Run(0.4f, Throttle(1));
    EXPECT_GT(field.Mech.State().Throttle, 2.0f / 3.0f);
    EXPECT_EQ(ThrottleDetentName(field.Mech.State()), "");
    field.Run(0.1f);
    field.Run(kFrame, Throttle(-1));
    EXPECT_EQ(ThrottleDetentName(field.Mech.State()), "2/3");
    // A weak axis makes no step and slides at once: 0.3 of the axis for 0.5 s at half the throttle
    // range a second adds 0.075.
    field.Run(0.5f, Throttle(0.3f));
    EXPECT_NEAR(field.Mech.State().Throttle, 2.0f / 3.0f + 0.075f, 0.001f);
    field.Run(kFrame, {.FullStop = true});
    EXPECT_EQ(ThrottleDetentName(field.Mech.State()), "Stop");
    field.Mech.SetThrottle(3);
    EXPECT_EQ(field.Mech.State().Throttle, 1);
}

// Whoever walked over it used to push it along.
TEST(MechDrive, AWreckStaysWhereItCameToRest) {
    Field field;
    // It has to be moving when it is destroyed, so that it first slides or rolls to rest.
    field.Run(3, Walk(3, 3));
    ChangeMech(field.Mech, [](MechState& state) { state.Destroyed = true; });
    field.Run(8);
    const DirectX::XMFLOAT3 place = field.Mech.State().Position;
    // The box covers the wreck's centre, 1 m from its nearest sides. A mech that still stands
    // would be moved out of it, as the test with the box around the origin shows.
    field.Boxes = {{{place.x - 4, 0, place.z - 4}, {place.x + 1, 10, place.z + 1}}};
    field.Run(1);
    EXPECT_EQ(field.Mech.State().Position, place);
}

TEST(MechDrive, EveryClassReachesItsNumbers) {
    for (const char* name : {"Light", "Medium", "Heavy", "Paragon", "Warden", "Cyclops", "Bulwark"}) {
        SCOPED_TRACE(name);
        const MechClass design = StandardClass(name);
        Field field(design);
        field.Mech.SetThrottle(1);
        field.Run(12);
        EXPECT_FLOAT_EQ(field.Mech.State().Speed, design.TopSpeed());
        // The mech times its own run-up and stop. The tolerance of 0.05 s is three frames.
        EXPECT_NEAR(field.Mech.State().Clocks.TopSpeedSeconds, design.AccelerationSeconds, 0.05f);
        const float walked = field.Mech.State().Position.z;
        // Steps fall once a stride, so the count may be off by about one for the strides begun and
        // not finished.
        EXPECT_NEAR(static_cast<float>(field.Footsteps), walked / design.StrideLength, 1.01f);

        field.Mech.SetThrottle(0);
        field.Run(8);
        EXPECT_EQ(field.Mech.State().Speed, 0);
        EXPECT_NEAR(field.Mech.State().Clocks.StopSeconds, design.AccelerationSeconds * design.BrakeFraction, 0.05f);

        // One second of full turn from heading 0 makes the heading equal to the turn rate in
        // degrees a second.
        field.Run(1, {.TurnAxis = 1});
        EXPECT_NEAR(field.Mech.State().LegHeading, design.LegTurnRate, 0.1f);
        EXPECT_NEAR(field.Mech.State().Clocks.Turn.Rate, design.LegTurnRate, 0.1f);
        // The aim jumps to 90% of the twist range in one frame. That is far enough for the torso
        // to reach its full rate and still short of the stop.
        field.Run(kFrame, {.AimYawDelta = design.TorsoTwistRange * 0.9f});
        field.Run(0.5f);
        EXPECT_NEAR(field.Mech.State().Clocks.Twist.Rate, design.TorsoTwistRate, 0.1f);
    }
}

TEST(MechDrive, BracedMechsStandAndAim) {
    Field field;
    field.Mech.SetThrottle(1);
    field.Run(3);
    field.Run(kFrame, {.BraceToggle = true});
    EXPECT_EQ(field.Mech.State().Stance, MechStance::Bracing);
    // 480 frames of 0.2 degrees ask for 96 degrees of torso, while the turn axis must leave the
    // planted legs alone.
    field.Run(8, {.TurnAxis = 1, .AimYawDelta = 0.2f});
    EXPECT_EQ(field.Mech.State().Stance, MechStance::Braced);
    EXPECT_EQ(field.Mech.State().Speed, 0);
    EXPECT_EQ(field.Mech.State().LegHeading, 0);
    EXPECT_GT(field.Mech.State().TorsoHeading, 60);
    field.Run(kFrame, {.BraceToggle = true});
    EXPECT_EQ(field.Mech.State().Stance, MechStance::LeavingBrace);
    field.Run(1.1f);
    EXPECT_EQ(field.Mech.State().Stance, MechStance::Free);
    EXPECT_GT(field.Mech.State().Speed, 0) << "the throttle still stands";
}

TEST(MechDrive, CrouchCapsTheSpeedAndTheHeight) {
    Field field;
    field.Mech.SetThrottle(1);
    // Crouching is a toggle: a second frame of it would make the mech stand up again.
    field.Run(kFrame, {.CrouchToggle = true});
    field.Run(8);
    EXPECT_NEAR(field.Mech.State().Speed, field.Mech.State().TopSpeed() / 3.0f, 0.001f);
    EXPECT_FLOAT_EQ(field.Mech.State().CurrentHeight(), 9);
}

TEST(MechDrive, TorsoStaysWithinItsTwist) {
    Field field;
    // 120 frames of 5 degrees ask for 600, and both sight and torso stop at the Medium's limit of
    // 100.
    field.Run(2, {.AimYawDelta = 5});
    EXPECT_NEAR(field.Mech.State().SightHeading, 100, 0.001f);
    EXPECT_GT(field.Mech.State().TwistLimitTimer, 0.5f);
    EXPECT_NEAR(field.Mech.State().TorsoHeading, 100, 0.001f);
    // One frame starts the centring, which goes on without further input and ends by itself.
    field.Run(kFrame, {.CentreTorso = true});
    field.Run(2);
    EXPECT_LT(std::abs(field.Mech.State().TorsoHeading), 0.5f);
    EXPECT_FALSE(field.Mech.State().Centring);

    field.Mech.SetHandling({.TorsoLocked = true});
    // With the torso locked the aim has no effect, and the torso has exactly the heading of the
    // turning legs.
    field.Run(1, {.TurnAxis = 1, .AimYawDelta = 1});
    EXPECT_EQ(field.Mech.State().TorsoHeading, field.Mech.State().LegHeading);
}

TEST(MechDrive, WallsStopAndLowBoxesDoNot) {
    Field field;
    // The first box is 1.7 m high and gets walked over, the second is 1.9 m and acts as a wall.
    // The mech's radius is 2.5 m, so it stops at 30 - 2.5 = 27.5.
    field.Boxes = {{{-5, 0, 10}, {5, 1.7f, 11}}, {{-20, 0, 30}, {20, 1.9f, 40}}};
    field.Mech.SetThrottle(1);
    field.Run(15);
    EXPECT_NEAR(field.Mech.State().Position.z, 27.5f, 0.001f);
    EXPECT_GT(field.Mech.State().BumpTimer, 0);
    EXPECT_LT(field.Mech.State().Speed, 0.1f);

    // Straight out across the nearest side, the first on a tie.
    Field inside;
    inside.Boxes = {{{-4, 0, -4}, {4, 9, 4}}};
    inside.Run(kFrame);
    // From the middle all four sides are 4 m away, and -x comes first: -4 - 2.5 = -6.5.
    EXPECT_NEAR(inside.Mech.State().Position.x, -6.5f, 0.001f);

    Field edge;
    edge.Mech.SetThrottle(1);
    // Run has a fixed field size, so the mech is updated directly here. The edge at 50 stops its
    // hull and not its centre: 50 - 2.5 = 47.5.
    for (int frame = 0; frame < 1200; ++frame) edge.Mech.Update(kFrame, {}, {}, 50);
    EXPECT_EQ(edge.Mech.State().Position.z, 47.5f);
    EXPECT_LT(edge.Mech.State().Speed, 0.1f);
}

TEST(MechDrive, SlidesAlongAWallThatItMeetsAtAnAngle) {
    const float top = StandardClass("Medium").TopSpeed();
    for (const bool speedMode : {false, true}) {
        SCOPED_TRACE(speedMode);
        for (const float angle : {30.0f, 60.0f}) {
            Field field(StandardClass("Medium"), angle);
            // The wall is 1000 m long, so that the mech doesn't slide past its end within the 28
            // s.
            field.Boxes = {{{20, 0, -500}, {22, 15, 500}}};
            field.Mech.SetThrottle(1);
            const MechInput input = speedMode ? Walk(top) : MechInput{};
            field.Run(25, input);
            EXPECT_GT(field.Mech.State().BumpTimer, 0);
            // Measuring starts after 25 s, when the approach is over and the slide is steady.
            const float before = field.Mech.State().Position.z;
            field.Run(3, input);

            // The wall takes its share of the speed once, however long the mech leans on it.
            const float share = 1 - std::sin(angle * kRadiansPerDegree);
            EXPECT_NEAR(field.Mech.State().Speed, share * top, 0.01f);
            EXPECT_NEAR(field.Mech.State().Position.z - before, 3 * share * top * std::cos(angle * kRadiansPerDegree),
                        0.2f);
            EXPECT_NEAR(field.Mech.State().Position.x, 17.5f, 0.001f);
        }
    }
}

TEST(MechDrive, StandsWhenItsWayIsSquareToAWall) {
    // All four ways lead along +z. Facing -90 the mech's right is +z, facing 90 its left is, and
    // at -45 equal parts forward and right add up to it. The checks thus cover forward, sideways
    // and mixed walking with one wall.
    const std::pair<float, MechInput> cases[] = {{0, Walk(3)}, {-90, Walk(0, 3)}, {90, Walk(0, -3)}, {-45, Walk(2, 2)}};
    for (const auto& [heading, input] : cases) {
        SCOPED_TRACE(heading);
        Field field(StandardClass("Medium"), heading);
        field.Boxes = {{{-500, 0, 10}, {500, 15, 12}}};
        field.Run(8, input);
        EXPECT_GT(field.Mech.State().BumpTimer, 0);
        const DirectX::XMFLOAT3 place = field.Mech.State().Position;
        field.Run(1, input);
        EXPECT_NEAR(field.Mech.State().Position.x, place.x, 0.01f);
        // The face at 10 less the radius of 2.5. Velocity along the wall has to vanish too, or the
        // mech would creep sideways.
        EXPECT_NEAR(field.Mech.State().Position.z, 7.5f, 0.001f);
        EXPECT_NEAR(field.Mech.State().Velocity().X, 0, 0.01f);
    }
}

TEST(MechDrive, WhatIsOverheadHoldsItDown) {
    for (const char* name : {"Medium", "Cyclops"}) {
        SCOPED_TRACE(name);
        const MechClass design = StandardClass(name);
        Field field(design);
        // It ducks before the ceiling appears, so that the box comes down over a mech that already
        // fits below.
        field.Run(kFrame, {.CrouchToggle = true});
        field.Run(1);
        field.Boxes = {{{-9, design.Height - 1, -1}, {9, 20, 3}}};
        // This toggle orders it to stand up, but the underside is 1 m below its full height. It
        // rises as far as it can and must not be moved out sideways.
        field.Run(kFrame, {.CrouchToggle = true});
        field.Run(1);
        EXPECT_EQ(field.Mech.State().Position, DirectX::XMFLOAT3());
        EXPECT_NEAR(field.Mech.State().CurrentHeight(), design.Height - 1, 0.1f);
        // 100 is more than the crouch cap allows, so the wanted speed shows the cap itself. The
        // mech counts as crouched although its last order was to stand.
        field.Run(kFrame, Walk(100));
        EXPECT_NEAR(field.Mech.State().WantedSpeed, design.CrouchSpeedCap * field.Mech.State().TopSpeed(), 0.01f)
            << "ducked is slow, whatever holds it down";
        field.Boxes.clear();
        field.Run(1);
        EXPECT_EQ(field.Mech.State().CrouchAmount, 0) << "it stands up as soon as it can";

        // A jump ends at the underside, and on what lies below only if the head has room there.
        for (const float room : {3.0f, 1.0f}) {
            Field jump(design);
            jump.Boxes = {{{-9, design.Height + room, -1}, {9, 20, 3}}, {{-1, 0, -1}, {1, 1.7f, 1}}};
            // Without a ceiling a jump at 12 m/s would rise 144 / 19.62 = 7.3 m, well past both
            // rooms.
            jump.Run(kFrame, {.SpeedMode = true, .JumpSpeed = 12});
            jump.Run(2, Walk(0));
            // With 3 m of room the feet clear the low box and come down on its top at 1.7. With 1
            // m they never get that high, so the mech returns to the ground.
            EXPECT_EQ(jump.Mech.State().Position, DirectX::XMFLOAT3(0, room > 1.7f ? 1.7f : 0, 0));
            EXPECT_NEAR(jump.Mech.State().LastRise, room, 0.02f);
        }
    }
}

// At 10 frames a second its first step is 6 m long.
TEST(MechDrive, NoPushIsTooFastForAWall) {
    // Long frames are the hard case: a step of 6 m would end beyond the walls of 0 and 1 m and
    // inside the one of 4 m. The path has to be checked, and not just its end.
    for (const float frame : {0.1f, 1 / 15.0f, kFrame})
        for (const float thickness : {0.0f, 1.0f, 4.0f}) {
            SCOPED_TRACE(fmt::format("{} m at {} s a frame", thickness, frame));
            MechController mech;
            mech.Reset(StandardClass("Warden"), {}, 0);
            // The push is 19 m along +z; the direction follows the distance as x and z.
            mech.Push(19, 0, 1);
            const Aabb wall{{-50, 0, 3}, {50, 15, 3 + thickness}};
            std::size_t footsteps = 0;
            for (float time = 0; time < 3; time += frame) {
                // The update takes its own frame length here, which is why the test doesn't go
                // through Field.
                mech.Update(frame, {}, {&wall, 1}, 1000);
                footsteps += mech.State().Footsteps.size();
            }
            EXPECT_NEAR(mech.State().Position.z, 3 - mech.State().Class.Radius(), 0.001f);
            EXPECT_EQ(footsteps, 0u) << "its legs didn't move";
        }
}

TEST(MechDrive, AWedgedMechStands) {
    Field field;
    // The opening is 1.4 radii wide and the mech 2 radii, so its front goes in until it touches
    // both corners. Being moved off one corner must not throw it against the other for good.
    const float radius = field.Mech.State().Class.Radius(), gap = 0.7f * radius;
    field.Boxes = {{{-50, 0, 10}, {-gap, 20, 40}}, {{gap, 0, 10}, {50, 20, 40}}};
    field.Mech.SetThrottle(1);
    field.Run(20);
    const float place = field.Mech.State().Position.z;
    field.Run(1);
    EXPECT_NEAR(field.Mech.State().Position.z, place, 0.01f);
    EXPECT_LT(field.Mech.State().Speed, 0.1f);
}

TEST(MechDrive, FallsOffARoofAndLandsOnBothFeet) {
    Field field;
    field.Boxes = {{{-10, 0, -10}, {10, 5, 10}}};
    // Puts it on the roof, whose edge is 10 m ahead.
    field.Mech.CarryTo({0, 5, 0});
    field.Run(4, Walk(5));
    field.Run(2, Walk(5));
    // The second run goes on along the ground, so a landing counted twice would show.
    EXPECT_EQ(field.Mech.State().Landings, 1);
    EXPECT_EQ(field.Mech.State().Position.y, 0);
    EXPECT_NEAR(field.Mech.State().LandingDrop, 5, 0.001f);
    // A free fall of 5 m ends at the square root of 2 * 9.81 * 5, about 9.9 m/s.
    EXPECT_NEAR(field.Mech.State().LandingSpeed, std::sqrt(2 * 9.81f * 5), 0.2f);
}

TEST(MechDrive, DashHopPushAndHold) {
    Field field;
    // One frame orders the dash. It then covers its 6 m to the right by itself, although the next
    // input asks the mech to stand.
    field.Run(kFrame, {.SpeedMode = true, .DashDistance = 6, .DashSeconds = 0.5f, .DashForward = 0, .DashLateral = 1});
    field.Run(1, Walk(0));
    EXPECT_NEAR(field.Mech.State().Position.x, 6, 0.001f);

    // Without a direction there is nothing to push along, and the result is 0.
    EXPECT_EQ(field.Mech.Push(1, 0, 0), 0);
    // The length of the direction doesn't matter: (0, -3) with a distance of 2 moves it 2 m toward
    // -z.
    field.Mech.Push(2, 0, -3);
    field.Run(3);
    EXPECT_NEAR(field.Mech.State().Position.z, -2, 0.02f);
    for (const bool wreck : {false, true}) {
        ChangeMech(field.Mech, [&](MechState& state) { state.Destroyed = wreck; });
        field.Footsteps = 0;
        field.Mech.Push(20, 0, 1);
        field.Run(3);
        // A standing mech takes steps while it is pushed, a wreck slides without them.
        EXPECT_EQ(field.Footsteps > 0, !wreck);
    }
    ChangeMech(field.Mech, [](MechState& state) { state.Destroyed = false; });

    field.Run(kFrame, {.SpeedMode = true, .JumpSpeed = 5});
    EXPECT_TRUE(field.Mech.State().Airborne);
    field.Run(2, Walk(0));
    // The rise is v * v / 2g: 25 / 19.62 is about 1.27 m.
    EXPECT_NEAR(field.Mech.State().LastRise, 25 / (2 * 9.81f), 0.05f);

    // Seized in mid-air, it burns no longer.
    field.Run(0.1f,
              {.SpeedMode = true, .Boost = 1, .BoostSpeed = 5, .BoostAccel = 9, .JumpSpeed = 5, .HoverThrust = 9});
    EXPECT_GT(field.Mech.State().ThrustShare, 0);
    field.Mech.SetHeld(true);
    EXPECT_EQ(field.Mech.State().ThrustShare + field.Mech.State().Shake + field.Mech.State().BoostAmount, 0);
    const DirectX::XMFLOAT3 before = field.Mech.State().Position;
    // A held mech turns its drive input into struggle. The throttle of -0.7 counts by its size,
    // and the smaller turn of 0.2 isn't added. The aim still moves the torso.
    field.Run(1, {.ThrottleAxis = -0.7f, .TurnAxis = 0.2f, .AimYawDelta = 1});
    EXPECT_EQ(field.Mech.State().Position, before);
    EXPECT_FLOAT_EQ(field.Mech.State().Struggle, 0.7f);
    EXPECT_GT(field.Mech.State().TorsoHeading, 0);
}

TEST(MechDrive, StaggeredAndStumblingMechsTakeNoDriveOrders) {
    Field field;
    field.Mech.Stagger(0.5f);
    // A shorter stagger doesn't cut a longer one short, so the timer stays at 0.5.
    field.Mech.Stagger(0.2f);
    EXPECT_EQ(field.Mech.State().StaggerTimer, 0.5f);
    // 0.4 s ends within the stagger, so the order to walk mustn't have had any effect yet.
    field.Run(0.4f, Walk(5));
    EXPECT_EQ(field.Mech.State().Speed, 0);

    field.Mech.StandOn({.StumbleChance = 1});
    field.Run(20, Walk(field.Mech.State().TopSpeed()));
    EXPECT_GT(field.Mech.State().Stumbles, 2);
}

TEST(MechDrive, ResetKeepsTheHandlingAndWrapsTheHeading) {
    Field field;
    field.Mech.SetHandling({.TurnScale = 1.5f});
    field.Mech.SetThrottle(1);
    field.Run(2);
    // The class handed in is read from the state that is being reset. A heading of -190 wraps to
    // 170.
    field.Mech.Reset(field.Mech.State().Class, {1, 2, 3}, -190);
    EXPECT_EQ(field.Mech.State().Handling.TurnScale, 1.5f);
    EXPECT_EQ(field.Mech.State().Speed, 0);
    EXPECT_EQ(field.Mech.State().TorsoHeading, 170);
    // 540 is half a turn, which is stored as -180 and not 180: headings run from -180 up to but
    // not including 180.
    field.Mech.Reset(field.Mech.State().Class, {}, 540);
    EXPECT_EQ(field.Mech.State().LegHeading, -180);
}

namespace {

/// A frame of wild input, the same for the same generator.
MechInput WildInput(std::mt19937& random) {
    // The distribution is made anew for each draw, so nothing but the generator carries over. The
    // order of the draws below matters: a new one in between changes all later input.
    const auto axis = [&] { return std::uniform_real_distribution<float>(-1, 1)(random); };
    MechInput input;
    input.ThrottleAxis = axis();
    input.TurnAxis = axis();
    input.AimYawDelta = axis() * 20;
    input.AimPitchDelta = axis() * 5;
    // An axis runs from -1 to 1, so above 0.98 is 1% of the frames. Crouching gets 2.5%, a dash
    // and a jump 5% each.
    input.BraceToggle = axis() > 0.98f;
    input.CrouchToggle = axis() > 0.95f;
    input.SpeedMode = axis() > 0;
    input.RequestedSpeed = axis() * 20;
    input.RequestedLateral = axis() * 20;
    input.DashDistance = axis() > 0.9f ? 6 : 0;
    // Half of these are negative, and some are close to zero. The drive has to cope with a dash of
    // such a length.
    input.DashSeconds = axis();
    input.Boost = axis();
    input.BoostSpeed = 16;
    input.BoostAccel = 45;
    input.JumpSpeed = axis() > 0.9f ? 8 : 0;
    input.HoverThrust = axis() * 20;
    input.AirAccel = axis() * 20;
    input.AirForward = axis();
    input.AirSpeed = 16;
    return input;
}

} // namespace

TEST(MechDrive, RunsRepeatToTheBit) {
    const auto run = [] {
        // Both runs build their own field and seed their own generator, so they share nothing that
        // could differ.
        Field field;
        field.Boxes = {{{-8, 0, 8}, {8, 4, 12}}, {{-40, 0, -12}, {40, 6, -9}}};
        // Stumbling by chance is switched on, because the drive's own randomness must repeat as
        // well.
        field.Mech.StandOn({.StumbleChance = 0.5f});
        std::mt19937 random(7);
        std::vector<float> trace;
        for (int frame = 0; frame < 3600; ++frame) {
            field.Mech.Update(kFrame, WildInput(random), field.Boxes, 60);
            const MechState& mech = field.Mech.State();
            trace.insert(trace.end(), {mech.Position.x, mech.Position.y, mech.Position.z, mech.LegHeading,
                                       mech.TorsoHeading, mech.Speed, mech.Shake});
        }
        return trace;
    };
    // The floats are compared exactly. A NaN would fail here too, as it doesn't equal itself.
    EXPECT_EQ(run(), run());
}

TEST(MechDrive, NonsenseClassesNeitherHangNorLoseTheMech) {
    // Zeros, tiny, huge and negative numbers in every key, one after the other and all together.
    const double values[] = {0, -1, 1e-30, 1e30, -1e30, 3.4e38};
    std::vector<MechClass> classes;
    for (const double value : values) {
        MechClass all;
        for (const MechClassField& field : MechClassFields()) {
            MechClass one;
            one.Name = fmt::format("{} {}", field.Key, value);
            // One class has a single field changed, while the other collects the value in field
            // after field.
            for (MechClass* target : {&one, &all}) {
                // A field is either a float or an int. A plain cast of 1e30 to int would be
                // undefined, so the int is saturated.
                if (field.Float)
                    target->*field.Float = static_cast<float>(value);
                else
                    target->*field.Int = Engine::SaturateToInt(value);
            }
            classes.push_back(one);
        }
        classes.push_back(all);
    }
    for (const MechClass& odd : classes) {
        for (const DriveMode mode : {DriveMode::Game, DriveMode::EngineWalker}) {
            Field field(odd);
            field.Mech.SetWalkerMode(mode);
            MechHeat heat;
            heat.Reset(odd);
            MechHealth health;
            health.Reset(odd);
            std::mt19937 random(3);
            for (int frame = 0; frame < 120; ++frame) {
                heat.AddHeat(2, HeatSource::Weapons);
                // Heat is stepped along with the drive, since it is set up from the same odd class
                // and acts on the mech.
                heat.Update(field.Mech, health, kFrame, false);
                field.Mech.Update(kFrame, WildInput(random), field.Boxes, 100);
                // A stride of nearly nothing would mean countless steps in one frame, so their
                // number must be limited.
                ASSERT_LE(field.Mech.State().Footsteps.size(), 64u);
                const MechState& mech = field.Mech.State();
                // One infinity or NaN spoils the whole sum, so a single check covers these
                // members.
                ASSERT_TRUE(std::isfinite(mech.Position.x + mech.Position.y + mech.Position.z + mech.LegHeading +
                                          mech.TorsoHeading + mech.Speed + heat.Heat))
                    << odd.Name;
            }
        }
    }
}

TEST(MechWalker, DrivesTheSameMembers) {
    Field field;
    field.Mech.SetThrottle(1);
    field.Run(3);
    field.Mech.SetWalkerMode(DriveMode::EngineWalker);
    // Read after the switch and before the next update, so it is the speed that the walker starts
    // from.
    const float before = field.Mech.State().Speed;
    field.Run(10);
    EXPECT_GT(before, 2) << "the walker takes over in stride";
    EXPECT_NEAR(field.Mech.State().Speed, field.Mech.State().TopSpeed(), 0.001f);
    EXPECT_GT(field.Footsteps, 10u);

    field.Run(kFrame, {.BraceToggle = true});
    EXPECT_EQ(field.Mech.State().Stance, MechStance::Bracing);
    field.Run(1.1f);
    EXPECT_EQ(field.Mech.State().Stance, MechStance::Braced);
    field.Run(1, {.AimYawDelta = 0.5f});
    EXPECT_GT(field.Mech.State().TorsoHeading, 20);

    // A copy walks on its own.
    MechController copy = field.Mech;
    // The copy leaves its brace while the original stays braced, so the two can't share a walker.
    copy.Update(kFrame, {.BraceToggle = true}, {}, 10000);
    EXPECT_EQ(copy.State().Stance, MechStance::LeavingBrace);
    EXPECT_EQ(field.Mech.State().Stance, MechStance::Braced);
}

TEST(MechWalker, PowersDownHoldsAndComesBack) {
    Field field;
    field.Mech.SetWalkerMode(DriveMode::EngineWalker);
    field.Mech.SetThrottle(1);
    field.Run(3);
    field.Mech.PowerDown();
    // Without power the legs ignore the turn axis, and the mech sinks to its full slump of 1.
    field.Run(5, {.TurnAxis = 1});
    EXPECT_EQ(field.Mech.State().Speed, 0);
    EXPECT_EQ(field.Mech.State().LegHeading, 0);
    EXPECT_EQ(field.Mech.State().Slump, 1);
    field.Mech.PowerUp();
    field.Run(1, {.TurnAxis = 1});
    EXPECT_GT(field.Mech.State().LegHeading, 20);

    field.Mech.SetHeld(true);
    const DirectX::XMFLOAT3 held = field.Mech.State().Position;
    field.Run(1, {.ThrottleAxis = 1});
    EXPECT_EQ(field.Mech.State().Position, held);
    EXPECT_EQ(field.Mech.State().Struggle, 1);
    field.Mech.SetHeld(false);

    // Pushed against a wall, it stops in front of it.
    field.Boxes = {{{held.x + 3.5f, 0, held.z - 20}, {held.x + 6, 30, held.z + 20}}};
    field.Mech.Push(4, 1, 0);
    field.Run(3);
    EXPECT_NEAR(field.Mech.State().Position.x, held.x + 1, 0.05f);
}
