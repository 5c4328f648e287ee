/*
 * Runs a chase camera one frame at a time against a mech state built in memory, and checks where
 * the view ends up. The camera carries its boom length, follow angles, shake and look from one
 * Update to the next, so the order of calls within a test matters and each test starts with a new
 * camera. Only the boom test hands it collision worlds; the others look at the free camera, the
 * cockpit and the idle orbit.
 */
#include "Controls/ChaseCamera.h"

#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

constexpr float kFrame = 1.0f / 60.0f;

MechState StandingMech(float heading = 0) {
    MechState mech;
    mech.Class = StandardClass("Medium");
    mech.LegHeading = mech.TorsoHeading = mech.SightHeading = heading;
    return mech;
}

} // namespace

TEST(ChaseCamera, StandsBehindAboveAndBeside) {
    ChaseCamera camera;
    const MechState mech = StandingMech();
    camera.Update(kFrame, mech, nullptr, 1);
    EXPECT_NEAR(camera.Anchor.y, 11.04f, 0.001f);
    EXPECT_NEAR(camera.Position.x, 3, 0.001f);
    EXPECT_NEAR(camera.Position.y, 17.04f, 0.001f);
    EXPECT_NEAR(camera.Position.z, -18, 0.001f);
    EXPECT_NEAR(camera.Target.z, 60, 0.001f);
    camera.Shoulder = -1;
    // With HasPrevious cleared the next Update goes straight to the other shoulder, so a single
    // frame is enough to read -3 rather than a point on the way there.
    camera.HasPrevious = false;
    camera.Update(kFrame, mech, nullptr, 1);
    EXPECT_NEAR(camera.Position.x, -3, 0.001f);
}

TEST(ChaseCamera, ComesInAtOnceAndGoesOutSmoothly) {
    ChaseCamera camera;
    const MechState mech = StandingMech();
    Engine::CollisionWorld wall, open;
    // The wall lies between z -8 and -7, in the way of a camera that would stand at -18.
    BuildBoxColliders(wall, std::vector<Aabb>{{{-20, 0, -8}, {20, 40, -7}}});
    camera.Update(kFrame, mech, &open, 1);
    const float full = camera.BoomLength;
    camera.Update(kFrame, mech, &wall, 1);
    EXPECT_GT(camera.Position.z, -7);
    const float near = camera.BoomLength;
    camera.Update(kFrame, mech, &open, 1);
    EXPECT_GT(camera.BoomLength, near);
    // One free frame wins back some of the length, but less than 60 percent of it; the 300 frames
    // below, five seconds, bring the rest.
    EXPECT_LT(camera.BoomLength, full * 0.6f);
    for (int frame = 0; frame < 300; ++frame) camera.Update(kFrame, mech, &open, 1);
    EXPECT_NEAR(camera.BoomLength, full, 0.01f);
}

TEST(ChaseCamera, FollowsTheShortWayRound) {
    ChaseCamera camera;
    MechState mech = StandingMech(179);
    camera.Update(kFrame, mech, nullptr, 1);
    // From 179 to -175 is six degrees across the seam. The long way round would take the yaw down
    // towards 0.
    mech.TorsoHeading = -175;
    camera.Update(kFrame, mech, nullptr, 1);
    EXPECT_GT(std::abs(camera.Follow.Yaw), 175);
    // Without lag the target is reached at once. A step as long as the lag closes 1 - 1/e of the
    // gap, about 0.632.
    EXPECT_EQ(FollowLag(3, 10, 0, kFrame, 0), 10);
    EXPECT_NEAR(FollowLag(0, 1, 0, 0.2f, 0.2f), 1 - std::exp(-1.0f), 1e-5f);
}

TEST(ChaseCamera, ShakesWithTheSquareOfTheTrauma) {
    ChaseCamera camera;
    MechState mech = StandingMech();
    mech.Footsteps.push_back({.Strength = 1});
    // A frame of no length lets none of the trauma fade, so 0.45 squared, 0.2025, can be read
    // exactly.
    camera.Update(0, mech, nullptr, 1);
    EXPECT_NEAR(camera.Shake.Intensity, 0.45f * 0.45f, 0.001f);
    camera.AddHitShake(1);
    EXPECT_NEAR(camera.Shake.Trauma, 0.45f, 0.001f) << "only in the cockpit";
    // Left in the list, the same footstep would meet each Update below.
    mech.Footsteps.clear();
    for (int frame = 0; frame < 60; ++frame) camera.Update(kFrame, mech, nullptr, 1);
    EXPECT_EQ(camera.Shake.Trauma, 0);
}

TEST(ChaseCamera, TheCockpitLooksAndZooms) {
    ChaseCamera camera;
    MechState mech = StandingMech();
    mech.Class.Name = "Prototype"; // has no cockpit of its own
    camera.ToggleView();
    camera.Update(kFrame, mech, nullptr, 1);
    EXPECT_EQ(camera.EffectiveFov(), 80);
    EXPECT_NEAR(camera.Position.y, 12 * 0.92f, 0.001f);
    camera.AddLook(300, -300);
    EXPECT_EQ(camera.Look.Yaw, 30) << "a plain cockpit's cone";
    EXPECT_EQ(camera.Look.Pitch, -30);
    camera.ZoomLevel = 2;
    for (int frame = 0; frame < 120; ++frame) camera.Update(kFrame, mech, nullptr, 1);
    EXPECT_NEAR(camera.Look.Yaw, 0, 0.1f);
    // Zoom divides the tangent of the half angle, not the angle: tan 40 / 4 is about 0.21, a view
    // of some 23.7 degrees instead of 20.
    EXPECT_NEAR(std::tan(camera.EffectiveFov() * 0.5f * kRadiansPerDegree), std::tan(40 * kRadiansPerDegree) / 4,
                0.001f);

    EXPECT_EQ(HeadOffsetFor(camera.Tuning, 0, 0), (DirectX::XMFLOAT3{0, 0, 0}));
    EXPECT_GT(HeadOffsetFor(camera.Tuning, 120, 0).x, 0.08f);
}

TEST(ChaseCamera, CamerasCyclePastTheLostOnes) {
    ChaseCamera camera;
    const std::vector<CockpitCamera> cameras{
        {.Name = "Main"}, {.Name = "Left", .Role = CameraRole::Feed}, {.Name = "Right", .Role = CameraRole::Feed}};
    const auto leftIsLost = [](const CockpitCamera& lost) { return lost.Name == "Left"; };
    // A step of 0 stays at -1. From there the cycle goes to the feeds and passes over Main at
    // index 0. Labels count from one, so index 1 reads CAM 2.
    camera.CycleCockpitCamera(cameras, 0, nullptr);
    EXPECT_EQ(camera.SelectedCamera, -1);
    camera.CycleCockpitCamera(cameras, 1, nullptr);
    EXPECT_EQ(FormatCameraLabel(camera, cameras), "CAM 2 - Left");
    camera.CycleCockpitCamera(cameras, -1, leftIsLost);
    EXPECT_EQ(camera.SelectedCamera, -1);
    camera.CycleCockpitCamera(cameras, 1, leftIsLost);
    EXPECT_EQ(camera.SelectedCamera, 2);
}

TEST(ChaseCamera, OrbitsAStandingMechOnly) {
    const CameraTuning tuning;
    MechState mech = StandingMech();
    EXPECT_TRUE(ShouldIdleOrbit({.AimYawDelta = 5}, mech, tuning));
    EXPECT_FALSE(ShouldIdleOrbit({.TurnAxis = 1}, mech, tuning));
    EXPECT_FALSE(ShouldIdleOrbit({.SpeedMode = true, .Boost = 1}, mech, tuning));
    mech.Speed = 0.6f;
    EXPECT_FALSE(ShouldIdleOrbit({}, mech, tuning));

    ChaseCamera camera;
    camera.Orbit(30, 10);
    EXPECT_EQ(camera.Idle.Yaw, 0);
    camera.Idle.Orbiting = true;
    // Yaw wraps, so 200 becomes -160. Pitch stops where the whole elevation is 70: the boom, 6 up
    // and 18 back, already rises atan(6 / 18) = 18.435 degrees, which leaves 51.565.
    camera.Orbit(200, 200);
    EXPECT_EQ(camera.Idle.Yaw, -160);
    EXPECT_NEAR(camera.Idle.Pitch, 70 - 18.435f, 0.01f);
}
