/*
 * Checks what watchers see and hear in a collision world. Line of sight is tested first as a free
 * function that counts its rays; then targets, watchers and reported noises go into a Perception,
 * and its Update writes the results into the watchers. What was heard stays there until a later
 * update replaces it, so the steps of the hearing test build on each other.
 */
#include "Scene/Perception.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

constexpr std::uint32_t kEverything = 0xFFFFFFFF;

/// A wall 1 m thick across the z axis, 10 m away.
void AddWall(CollisionWorld& world, float height = 20) {
    // The box takes half extents, so the wall stands on the ground and spans z from 9.5 to 10.5.
    world.AddCollider(
        {.Shape = CollisionShape::MakeBox({20, 0.5f * height, 0.5f}), .Position = {0, 0.5f * height, 10}});
}

TEST(LineOfSight, IsBlockedByWhatStandsBetween) {
    CollisionWorld world;
    AddWall(world);
    int rays = 0;
    EXPECT_FALSE(HasLineOfSight(&world, {0, 1, 0}, {0, 1, 20}, kEverything, &rays));
    // A mask of 2 leaves the wall out, so the ray passes.
    EXPECT_TRUE(HasLineOfSight(&world, {0, 1, 0}, {0, 1, 20}, 2, &rays));
    // The target lies 0.1 m inside the wall's face at 9.5, yet counts as seen.
    EXPECT_TRUE(HasLineOfSight(&world, {0, 1, 0}, {0, 1, 9.6f}, kEverything, &rays)); // The target's own skin.
    EXPECT_TRUE(HasLineOfSight(&world, {0, 1, 10}, {0, 1, 10.1f}, kEverything, &rays));
    EXPECT_EQ(rays, 4);
    // Without a world nothing can block the view, and no ray is counted.
    EXPECT_TRUE(HasLineOfSight(nullptr, {0, 1, 0}, {0, 1, 20}, kEverything, &rays));
    EXPECT_EQ(rays, 4);
}

TEST(Perception, SeesInItsConeAndAllRoundNearby) {
    struct Case {
        DirectX::XMFLOAT3 Target;
        float Wall; ///< Height; 0 for none.
        bool Seen;
    };
    // Watchers look along +z by default. (5, 4) is about 51 degrees off that axis and is seen, (5,
    // 1) about 79 degrees and is not; 1 m behind is near enough to notice, 5 m is not. The 1.8 m
    // target shows above a wall of 1.5 m.
    for (const Case& c : {Case{{0, 0, 5}, 0, true}, Case{{0, 0, -1}, 0, true}, Case{{0, 0, -5}, 0, false},
                          Case{{0, 0, 25}, 0, false}, Case{{5, 0, 4}, 0, true}, Case{{5, 0, 1}, 0, false},
                          Case{{0, 0, 15}, 20, false}, Case{{0, 0, 15}, 1.5f, true}}) {
        CollisionWorld world;
        if (c.Wall > 0) AddWall(world, c.Wall);
        Perception perception;
        const std::uint32_t eye = perception.AddWatcher({});
        perception.Targets = {{42, c.Target, 1.8f}};
        perception.Update(0.01f, &world);
        EXPECT_EQ(perception.Watchers[eye].SeesTarget, c.Seen) << c.Target.x << ", " << c.Target.z;
        // 0 stands for nobody, so a target with the id 0 could not be told from none.
        EXPECT_EQ(perception.Watchers[eye].SeenId, c.Seen ? 42u : 0u);
    }
}

TEST(Perception, WatchersTakeTurns) {
    Perception perception;
    perception.Targets = {{1, {0, 0, 5}, 1.8f}};
    for (int i = 0; i < 3; ++i) perception.AddWatcher({});
    for (int i = 0; i < 3; ++i) EXPECT_FLOAT_EQ(perception.Watchers[i].Countdown, 0.025f * static_cast<float>(i));
    perception.Watchers[1].Active = false;
    EXPECT_EQ(perception.AddWatcher({}), 1u);
    // The freed index 1 is used again, but the delay goes on from the number of watchers added:
    // the fourth gets 3 * 0.025.
    EXPECT_FLOAT_EQ(perception.Watchers[1].Countdown, 0.075f);
}

TEST(Perception, HearsTheLoudestNoiseOfAFrame) {
    CollisionWorld world;
    AddWall(world);
    Perception perception;
    const std::uint32_t ear = perception.AddWatcher({});
    const auto heard = [&]() -> const Perception::Watcher& { return perception.Watchers[ear]; };

    perception.ReportEvent({0, 1.6f, 5}, 20, "near");
    perception.ReportEvent({0, 1.6f, -15}, 20, "far");
    perception.Update(0.1f, &world);
    EXPECT_EQ(heard().HeardName, "near");
    // Loudness falls evenly with distance: 1 - 5 / 20 = 0.75, while "far" would reach 1 - 15 / 20
    // = 0.25.
    EXPECT_FLOAT_EQ(heard().Loudness, 0.75f);

    // A wall halves how far it carries: 15 m is too far for a noise of 20 m.
    perception.ReportEvent({0, 1.6f, 15}, 20, "muffled");
    perception.Update(0.1f, &world);
    EXPECT_EQ(heard().HeardName, "near");
    perception.ReportEvent({0, 1.6f, 15}, 40, "blast");
    perception.Update(0.1f, &world);
    EXPECT_EQ(heard().HeardName, "blast");
    // Behind the wall 40 m become 20, so 1 - 15 / 20 = 0.25. It replaces the louder 0.75 because
    // only noises of the same update compete.
    EXPECT_FLOAT_EQ(heard().Loudness, 0.25f);

    // More reports than the history holds: it stays at 16 entries with the newest at the back,
    // while the update empties the pending events.
    for (int i = 0; i < 20; ++i) perception.ReportEvent({}, 1, std::to_string(i));
    perception.Update(0.1f, &world);
    EXPECT_EQ(perception.History().size(), 16u);
    EXPECT_EQ(perception.History().back().Name, "19");
    EXPECT_TRUE(perception.Events().empty());
}

} // namespace
} // namespace Engine
