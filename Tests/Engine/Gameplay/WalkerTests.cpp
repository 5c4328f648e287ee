/*
 * Drives a Walker through Update with a time step, input and an optional CollisionWorld, and
 * checks its throttle, gait, torso, states, saving and collisions. Without a world it stands on
 * flat ground at height 0. Throttle and state carry over between updates, while Events and
 * Footfalls hold only what the latest one produced, so tests that count them collect after each
 * call. The last test covers WalkerCollision, which assembles a world from a level and the map's
 * boxes.
 */
#include "Gameplay/Walker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace Engine {
namespace {

constexpr float kDt = 1.0f / 60;

// The same input goes into every update, which amounts to holding a key down; a single press needs
// one Update of its own.
void Advance(Walker& walker, float seconds, const WalkerInput& input = {}, const CollisionWorld* world = nullptr) {
    for (int i = 0; i < static_cast<int>(std::lround(seconds / kDt)); ++i) walker.Update(kDt, input, world);
}

bool HasEvent(const Walker& walker, WalkerEvent::Type kind) {
    return std::ranges::any_of(walker.Events, [kind](const WalkerEvent& event) { return event.Kind == kind; });
}

// Flat ground whose top is at height 0: the slab is centred at -1 and reaches 1 up.
struct Level : CollisionWorld {
    Level() { AddBoxCollider(*this, {0, -1, 0}, {200, 1, 200}, false); }
};

TEST(WalkerTest, ThrottleStepsThroughItsDetentsAndRampsWhileHeld) {
    Walker walker;
    // The second update, without input, releases the axis, so that the next push counts as a new
    // press and not as holding on.
    const auto push = [&](float axis) {
        walker.Update(kDt, {.ThrottleAxis = axis}, nullptr);
        walker.Update(kDt, {}, nullptr);
        return walker.Throttle;
    };
    // 0.34 lies just above the detent at 1/3, so a push up goes to 2/3 and one down to 1/3. Below
    // 0 there are no thirds: the next step is full reverse.
    walker.SetThrottle(0.34f);
    EXPECT_FLOAT_EQ(push(1), 2.0f / 3);
    EXPECT_FLOAT_EQ(push(1), 1);
    walker.SetThrottle(0.34f);
    EXPECT_FLOAT_EQ(push(-1), 1.0f / 3);
    EXPECT_FLOAT_EQ(push(-1), 0);
    EXPECT_FLOAT_EQ(push(-1), -1);

    walker.SetThrottle(0);
    // Held for 0.3 seconds the throttle has taken just its first detent; as the hold goes on it
    // starts to ramp.
    Advance(walker, 0.3f, {.ThrottleAxis = 1});
    EXPECT_FLOAT_EQ(walker.Throttle, 1.0f / 3);
    Advance(walker, 0.5f, {.ThrottleAxis = 1});
    EXPECT_GT(walker.Throttle, 0.5f);
}

TEST(WalkerTest, ReachesTopSpeedInItsTimeAndStopsBeforeItReverses) {
    Walker walker;
    walker.SetThrottle(1);
    Advance(walker, 6.1f);
    EXPECT_FLOAT_EQ(walker.Speed, 26.0f / 3.6f);
    EXPECT_EQ(walker.State, WalkerState::Walking);
    EXPECT_GT(walker.Position.z, 15);

    // So slow that one update of braking would carry the speed past zero. It must stop at exactly
    // 0 first, and only later updates build up reverse speed.
    walker.Speed = 0.01f;
    walker.SetThrottle(-1);
    walker.Update(kDt, {}, nullptr);
    EXPECT_EQ(walker.Speed, 0);
    EXPECT_EQ(walker.WindUp, 0);
    Advance(walker, 1);
    EXPECT_LT(walker.Speed, 0);
}

TEST(WalkerTest, PutsDownOneFootPerStrideAndAlternates) {
    Walker walker;
    walker.SetThrottle(1);
    walker.Speed = 26.0f / 3.6f;
    std::vector<Footfall> feet;
    const float start = walker.Position.z;
    for (int i = 0; i < 600; ++i) {
        walker.Update(kDt, {}, nullptr);
        feet.insert(feet.end(), walker.Footfalls.begin(), walker.Footfalls.end());
    }
    // Ten seconds at 7.22 cover about 72.2, which at one foot per 4.5 makes 16 footfalls.
    EXPECT_EQ(feet.size(), static_cast<std::size_t>((walker.Position.z - start) / 4.5f));
    for (std::size_t i = 0; i < feet.size(); ++i) {
        EXPECT_EQ(feet[i].Left, i % 2 == 0);
        EXPECT_FLOAT_EQ(feet[i].Position.x, feet[i].Left ? -1.3f : 1.3f);
    }
}

TEST(WalkerTest, TorsoFollowsTheAimWithinItsLimitAndReturnsWhenCentred) {
    Walker walker;
    // The input asks for more than the limit of 100, so the aim is cut there at once, while the
    // torso follows at 55 degrees a second, under one degree per update.
    walker.Update(kDt, {.TorsoAxis = 150}, nullptr);
    EXPECT_TRUE(walker.AimLimited);
    EXPECT_FLOAT_EQ(walker.AimYaw, 100);
    EXPECT_NEAR(walker.TorsoTwist, 55 * kDt, 1e-4f);
    Advance(walker, 2);
    EXPECT_FLOAT_EQ(walker.TorsoTwist, 100);
    EXPECT_FALSE(walker.AimLimited);

    // One update with Centre is enough to start the return, which runs at one and a half times the
    // normal rate: 100 / 82.5 takes about 1.2 seconds.
    walker.Update(kDt, {.Centre = true}, nullptr);
    EXPECT_FLOAT_EQ(walker.AimYaw, walker.LegYaw);
    EXPECT_NEAR(walker.TorsoTwist, 100 - 1.5f * 55 * kDt, 1e-3f);
    Advance(walker, 1.3f);
    EXPECT_FALSE(walker.Centering);
    EXPECT_EQ(walker.TorsoTwist, 0);
}

TEST(WalkerTest, StatesAllowWhatTheirRulesSay) {
    Walker walker;
    EXPECT_TRUE(walker.Request(WalkerRequest::Brace));
    Advance(walker, 1.1f);
    EXPECT_EQ(walker.BraceAmount, 1);
    // A braced walker may not crouch. Asking for Brace again is what releases it, and the refusal
    // appears in Events at once, without an Update.
    EXPECT_FALSE(walker.Request(WalkerRequest::Crouch));
    EXPECT_TRUE(HasEvent(walker, WalkerEvent::Type::Refused));
    EXPECT_TRUE(walker.Request(WalkerRequest::Brace));
    Advance(walker, 1.1f);
    EXPECT_EQ(walker.State, WalkerState::Standing);

    EXPECT_TRUE(walker.Request(WalkerRequest::Boost, {1, 0}));
    Advance(walker, 1);
    EXPECT_NEAR(walker.Position.x, 4.5f, 1e-3f);
    EXPECT_FALSE(walker.Request(WalkerRequest::Boost, {1, 0})) << "still cooling down";

    EXPECT_TRUE(walker.Request(WalkerRequest::KnockDown));
    Advance(walker, 1.6f);
    EXPECT_EQ(walker.State, WalkerState::GettingUp);
    Advance(walker, 4.1f);
    EXPECT_EQ(walker.State, WalkerState::Standing);

    EXPECT_TRUE(walker.Request(WalkerRequest::Destroy));
    // Input must not bring a destroyed walker back into another state.
    walker.Update(kDt, {.Brace = true, .Boost = true}, nullptr);
    EXPECT_EQ(walker.State, WalkerState::Destroyed);
    EXPECT_FALSE(walker.Request(WalkerRequest::Count));
}

TEST(WalkerTest, StompStrikesOnceAheadOfTheFeet) {
    Walker walker;
    int impacts = 0;
    for (int i = 0; i < 120; ++i) {
        // The stomp is asked for in the first update only. The other updates let it play out and
        // would reveal a second impact.
        walker.Update(kDt, {.Stomp = i == 0}, nullptr);
        for (const WalkerEvent& event : walker.Events) {
            if (event.Kind != WalkerEvent::Type::StompImpact) continue;
            ++impacts;
            EXPECT_FLOAT_EQ(event.Position.z, 4.5f / 4);
        }
    }
    EXPECT_EQ(impacts, 1);
    EXPECT_EQ(walker.State, WalkerState::Standing);
}

TEST(WalkerTest, SavedStateComesBackAndBadOnesDoNoHarm) {
    Walker walker;
    walker.SetThrottle(1);
    Advance(walker, 3, {.TurnAxis = 1, .TorsoAxis = 1});
    Walker copy;
    ASSERT_TRUE(copy.LoadState(*JsonValue::Parse(walker.SaveState().Dump())));
    // Comparing the dumps covers every field that is saved, after a trip through text.
    EXPECT_EQ(copy.SaveState().Dump(), walker.SaveState().Dump());

    // Fields that are absent do not stop the load, and odd values are repaired one by one: an
    // unknown state becomes Standing, 270 degrees wraps to -90 and a twist of 500 is cut to 100.
    JsonValue odd = JsonValue::MakeObject();
    odd.Set("state", 12);
    odd.Set("legYaw", 270);
    odd.Set("torsoTwist", 500);
    EXPECT_TRUE(copy.LoadState(odd));
    EXPECT_EQ(copy.State, WalkerState::Standing);
    EXPECT_EQ(copy.LegYaw, -90);
    EXPECT_EQ(copy.TorsoTwist, 100);

    // A version that is not understood is refused before anything is applied, so the yaw of 10
    // must not show up.
    odd.Set("version", 2);
    odd.Set("legYaw", 10);
    EXPECT_FALSE(copy.LoadState(odd));
    EXPECT_EQ(copy.LegYaw, -90);
}

TEST(WalkerTest, ClimbsALowLedgeAndStopsAtAHighOneWithOneBump) {
    for (const float height : {1.5f, 2.0f}) {
        Level world;
        // The box's near face is at z = 15 and its top at the given height, so the two runs lie on
        // either side of the highest step the walker can climb.
        AddBoxCollider(world, {0, height / 2, 30}, {20, height / 2, 15}, false);
        Walker walker;
        walker.Update(kDt, {}, &world);
        walker.SetThrottle(1);
        int bumps = 0;
        for (int i = 0; i < 360; ++i) {
            walker.Update(kDt, {}, &world);
            bumps += static_cast<int>(std::ranges::count(walker.Events, WalkerEvent::Type::Bump, &WalkerEvent::Kind));
        }
        if (height < 1.8f) {
            EXPECT_NEAR(walker.Position.y, height, 0.06f);
            EXPECT_GT(walker.Position.z, 16);
            EXPECT_EQ(bumps, 0);
        } else {
            EXPECT_NEAR(walker.Position.y, 0, 0.06f);
            // It halts 2.5 short of the face at 15. Pushing on against the ledge adds no further
            // bumps.
            EXPECT_NEAR(walker.Position.z, 12.5f, 0.3f);
            EXPECT_EQ(bumps, 1);
            EXPECT_LT(walker.Speed, 1);
        }
    }
}

TEST(WalkerTest, SlidesAlongAWallThatItMeetsAtAnAngleAtAnyFrameRate) {
    Level world;
    // The wall's face is at x = 20, so a walker held 2.5 away slides along at 17.5.
    AddBoxCollider(world, {21, 8, 0}, {1, 8, 150}, false);
    for (const float rate : {30.0f, 60.0f, 240.0f}) {
        SCOPED_TRACE(rate);
        for (const float angle : {30.0f, 60.0f}) {
            Walker walker;
            walker.LegYaw = angle;
            walker.SetThrottle(1);
            const auto walk = [&](int seconds) {
                for (int i = 0; i < seconds * static_cast<int>(rate); ++i) walker.Update(1 / rate, {}, &world);
            };
            walk(15);
            EXPECT_TRUE(walker.Bumped);
            const float before = walker.Position.z;
            walk(3);

            const float radians = DirectX::XMConvertToRadians(angle);
            // The speed drops by the share that points into the wall. At 30 degrees half of 7.22
            // is left, at 60 degrees about 0.97, and of that only the part along z moves the
            // walker.
            const float left = (1 - std::sin(radians)) * walker.Params.TopSpeed / 3.6f;
            EXPECT_NEAR(walker.Speed, left, 0.1f);
            EXPECT_NEAR(walker.Position.z - before, 3 * left * std::cos(radians), 0.3f);
            EXPECT_NEAR(walker.Position.x, 17.5f, 0.1f);
        }
    }
}

TEST(WalkerTest, StopsCalmlyOnStairsThatAreTooSteep) {
    Level world;
    for (int i = 0; i < 6; ++i) {
        // Each step is 1.8 high but only 1.6 deep, and the first face is at z = 10.
        const float top = 1.8f * static_cast<float>(i + 1);
        AddBoxCollider(world, {0, top / 2, 60 + 1.6f * static_cast<float>(i)}, {50, top / 2, 50}, false);
    }
    for (const float rate : {30.0f, 144.0f}) {
        SCOPED_TRACE(rate);
        Walker walker;
        walker.SetThrottle(1);
        int bumps = 0;
        for (int i = 0; i < 12 * static_cast<int>(rate); ++i) {
            const DirectX::XMFLOAT3 before = walker.Position;
            walker.Update(1 / rate, {}, &world);
            // Checked on each update, so that jittering back and forth or sinking shows up even if
            // the final position looks right.
            ASSERT_GT(walker.Position.z, before.z - 0.01f);
            ASSERT_GT(walker.Position.y, before.y - 0.02f);
            bumps += static_cast<int>(std::ranges::count(walker.Events, WalkerEvent::Type::Bump, &WalkerEvent::Kind));
        }
        EXPECT_GT(walker.Position.z, 7);
        EXPECT_LE(bumps, 5);
    }
}

TEST(WalkerTest, WalksUpAWalkableRampOnly) {
    for (const float slope : {25.0f, 40.0f}) {
        Level world;
        const float half = DirectX::XMConvertToRadians(slope) / 2;
        // The quaternion takes half the angle, and its negative x turns the box so that it rises
        // towards +z, in the walker's way.
        world.AddCollider({.Shape = CollisionShape::MakeBox({20, 1, 40}),
                           .Position = {0, 0, 45},
                           .Rotation = {-std::sin(half), 0, 0, std::cos(half)}});
        Walker walker;
        walker.SetThrottle(1);
        Advance(walker, 12, {}, &world);
        if (slope < 30)
            EXPECT_GT(walker.Position.y, 10);
        else
            EXPECT_LT(walker.Position.y, 4);
        EXPECT_TRUE(walker.Grounded);
    }
}

TEST(WalkerTest, ALandingTooFastKnocksDown) {
    // Falls from 3.2 and 3.4 land at about 7.92 and 8.17, just below and above the knock-down
    // speed of 8.
    for (const float height : {3.2f, 3.4f}) {
        Walker walker;
        walker.Position.y = height;
        walker.Update(kDt, {}, nullptr);
        EXPECT_EQ(walker.State, WalkerState::Falling);
        while (!walker.Grounded) walker.Update(kDt, {}, nullptr);
        // A landing can come with other events in the same update, so it is looked for at the end
        // of the list and otherwise taken from the front.
        const float impact = walker.Events.back().Kind == WalkerEvent::Type::Landing ? walker.Events.back().Value
                                                                                     : walker.Events.front().Value;
        EXPECT_NEAR(impact, std::sqrt(2 * 9.81f * height), 0.2f);
        EXPECT_EQ(walker.KnockedDown, impact > 8);
        // A knocked-down walker also reports Falling, although it is on the ground; KnockedDown
        // tells the two apart.
        EXPECT_EQ(walker.State, impact > 8 ? WalkerState::Falling : WalkerState::Standing);
    }
}

TEST(WalkerTest, WalksOffACliffIntoAFall) {
    Level world;
    AddBoxCollider(world, {0, 4, 0}, {20, 4, 10}, false);
    Walker walker;
    walker.Position.y = 8;
    walker.SetThrottle(1);
    while (walker.Grounded && walker.Position.z < 50) walker.Update(kDt, {}, &world);
    EXPECT_EQ(walker.State, WalkerState::Falling);
    // Losing the ground at the edge must not drop the walker straight to the floor 8 below. The
    // fall then takes about 1.3 seconds and lands at 12.5, well above the knock-down speed.
    EXPECT_GT(walker.Position.y, 6);
    Advance(walker, 1.5f, {}, &world);
    EXPECT_TRUE(walker.Grounded);
    EXPECT_TRUE(walker.KnockedDown);
    EXPECT_NEAR(walker.Position.y, 0, 0.06f);
}

TEST(WalkerCollisionTest, RebuildsForTheLevelButOnlyReplacesWhatMoves) {
    WalkerCollision collision;
    const Bounds boxes[] = {{{0, 0, 0}, {1, 1, 1}}, {{5, 0, 5}, {6, 1, 6}}};
    EXPECT_EQ(collision.Sync({}, 100, nullptr, 0), nullptr);

    const CollisionWorld* world = collision.Sync(boxes, 100, nullptr, 0);
    ASSERT_NE(world, nullptr);
    // Two boxes and five colliders for the map itself, whose boundary at 100 stops the ray below.
    EXPECT_EQ(world->ColliderCount(), 7u);
    EXPECT_FLOAT_EQ(world->RayCast({50, 5, 50}, {1, 0, 0}, 200)->Point.x, 100);

    Level level;
    // Neither of these two may be copied: a hitbox and a loose object are no part of what the
    // walker collides with here.
    level.AddCollider({.Layer = kLayerHitboxes});
    level.AddCollider({.Loose = true});
    const CollisionWorld* first = collision.Sync(boxes, 100, &level, 1);
    EXPECT_EQ(first->ColliderCount(), 7u) << "the level's ground, five of the map's, one moving box";
    EXPECT_EQ(collision.Sync(boxes, 100, &level, 1), first);
    // The last argument says how many of the boxes the level already contains, so they are not
    // added twice. With 1 of 2 one box remains; 9 is more than there are, and none does.
    EXPECT_EQ(collision.Sync(boxes, 100, &level, 9)->ColliderCount(), 6u);
    AddBoxCollider(level, {9, 0, 9}, {1, 1, 1}, false);
    // Sync notices that the level has gained a collider since the last call and rebuilds, even
    // though the arguments are the same.
    EXPECT_EQ(collision.Sync(boxes, 100, &level, 1)->ColliderCount(), 8u);
}

} // namespace
} // namespace Engine
