/*
 * Checks from the outside which colliders the world lets in, how their ids age, and what rays,
 * sweeps and overlap queries find. The first tests place a few unit cubes at round coordinates, so
 * the expected distances can be worked out by hand. The tests on the random world have no such
 * numbers: they put the same question to a fresh world for each live collider and compare the
 * nearest hit or the count with the answer of the full world. The last two read one world from
 * several threads and walk through its tree.
 */
#include "RandomScenes.h"

#include <gmock/gmock.h>

#include <set>
#include <thread>

namespace Engine {
namespace {

using ::testing::ElementsAre;

// Half extents of 0.5 make a unit cube, so its faces lie 0.5 from the position: a box at z = 3
// shows a ray from the origin its face at 2.5.
ColliderDesc MakeBoxAt(const XMFLOAT3& position, std::uint8_t layer = kLayerWorld) {
    return {.Shape = CollisionShape::MakeBox({0.5f, 0.5f, 0.5f}), .Position = position, .Layer = layer};
}

TEST(CollisionWorld, RefusesInvalidShapes) {
    CollisionWorld world;
    // Zero, infinite and NaN sizes, one flat side, a negative length, and kinds that need data but
    // come without it. The last takes its kind from a bare number.
    for (const CollisionShape& shape :
         {CollisionShape::MakeSphere(0), CollisionShape::MakeSphere(HUGE_VALF), CollisionShape::MakeSphere(NAN),
          CollisionShape::MakeBox({1, 0, 1}), CollisionShape::MakeCapsule(1, -1), CollisionShape::MakeMesh(nullptr),
          CollisionShape{.Kind = ShapeKind::Hull}, CollisionShape{.Kind = ShapeKind::HeightField},
          CollisionShape{.Kind = ShapeKind{6}}})
        EXPECT_FALSE(world.AddCollider({.Shape = shape}));
    EXPECT_EQ(world.ColliderCount(), 0u);
}

TEST(CollisionWorld, KeepsOutWhatStandsNowhere) {
    CollisionWorld world;
    // The boxes stand at x = 0, 2, ... 18, so the one in slot 3 is at x = 6, which the check after
    // the refused move relies on.
    for (int i = 0; i < 10; ++i) world.AddCollider(MakeBoxAt({2.0f * static_cast<float>(i), 0, 0}));
    EXPECT_FALSE(world.AddCollider(MakeBoxAt({NAN, 0, 0})));
    EXPECT_FALSE(world.AddCollider(MakeBoxAt({0, HUGE_VALF, 0})));
    ColliderDesc turned = MakeBoxAt({});
    turned.Rotation.w = NAN;
    EXPECT_FALSE(world.AddCollider(turned));
    const ColliderId stays = world.GetColliderId(3);
    // One NaN coordinate is enough to refuse the whole pose, and the collider must keep its old
    // one rather than take over the valid parts.
    world.SetColliderPose(stays, {{0, NAN, 0}});
    EXPECT_EQ(world.FindCollider(stays)->Position, (XMFLOAT3{6, 0, 0}));

    std::vector<OverlapHit> hits;
    // The furthest box ends at x = 18.5, well within the radius of 30. Ten hits show that none of
    // the refused colliders or poses left a trace in the tree.
    EXPECT_EQ(world.Overlap(CollisionShape::MakeSphere(30), {}, hits), 10u);
}

TEST(CollisionWorld, IdsGoStaleWithTheirCollider) {
    CollisionWorld world;
    const ColliderId first = world.AddCollider(MakeBoxAt({}));
    world.RemoveCollider(first);
    EXPECT_EQ(world.FindCollider(first), nullptr);

    const ColliderId second = world.AddCollider(MakeBoxAt({0, 0, 5}));
    // The freed slot is used again with a generation one higher. That difference is what tells the
    // old id from the new one, as both have the same index.
    EXPECT_EQ(second, (ColliderId{first.Index, first.Generation + 1}));
    // The stale id points at the slot where the second box now lives, so neither call may touch
    // it. Index 77 was never handed out and must be ignored too.
    world.SetColliderPose(first, {{9, 9, 9}});
    world.RemoveCollider(first);
    world.RemoveCollider({77, 0});
    ASSERT_NE(world.FindCollider(second), nullptr);
    EXPECT_EQ(world.FindCollider(second)->Position, (XMFLOAT3{0, 0, 5}));
    world.Clear();
    EXPECT_EQ(world.ColliderCount(), 0u);
}

TEST(CollisionWorld, OnlyWideMovesOfMovingCollidersTouchTheTree) {
    CollisionWorld world;
    ColliderDesc desc = MakeBoxAt({});
    desc.Moving = true;
    const ColliderId moving = world.AddCollider(desc);
    // The box is copied because the move below may change the node. The tree keeps a moving
    // collider in a box with some room to spare: a move of 0.05 fits into it, one of 0.5 does not.
    const Bounds box = world.Tree().Nodes()[world.FindCollider(moving)->TreeNode].Box;
    world.SetColliderPose(moving, {{0.05f, 0, 0}});
    EXPECT_EQ(world.Tree().Nodes()[world.FindCollider(moving)->TreeNode].Box, box);
    world.SetColliderPose(moving, {{0.5f, 0, 0}});
    EXPECT_NE(world.Tree().Nodes()[world.FindCollider(moving)->TreeNode].Box, box);
}

TEST(CollisionWorld, RaysHitTheNearestAcceptedCollider) {
    CollisionWorld world;
    const ColliderId near = world.AddCollider(MakeBoxAt({0, 0, 3}, kLayerProps));
    const ColliderId far = world.AddCollider(MakeBoxAt({0, 0, 6}));

    // The direction has length 7, yet the distance is 3 - 0.5 = 2.5: it is measured in world
    // units, not in multiples of the direction.
    const auto hit = world.RayCast({}, {0, 0, 7}, 100);
    ASSERT_TRUE(hit);
    EXPECT_EQ(hit->Collider, near);
    EXPECT_EQ(hit->Layer, kLayerProps);
    EXPECT_FLOAT_EQ(hit->Distance, 2.5f);
    EXPECT_EQ(hit->Normal, (XMFLOAT3{0, 0, -1}));

    EXPECT_EQ(world.RayCast({}, {0, 0, 1}, 100, {.LayerMask = 1})->Collider, far);
    EXPECT_EQ(world.RayCast({}, {0, 0, 1}, 100, {.Ignore = near})->Collider, far);
    std::vector<ColliderId> asked;
    // The mask is applied before the callback, so the callback hears of the props box alone. Its
    // refusal then leaves the ray without a hit.
    const QueryFilter filter{.LayerMask = 1u << kLayerProps, .Accept = [&](ColliderId id, const ColliderDesc&) {
                                 asked.push_back(id);
                                 return false;
                             }};
    EXPECT_FALSE(world.RayCast({}, {0, 0, 1}, 100, filter));
    EXPECT_THAT(asked, ElementsAre(near));

    std::vector<QueryHit> hits;
    EXPECT_EQ(world.RayCastAll({0, 0, 10}, {0, 0, -1}, 100, hits), 2u);
    // The vector still holds the hits of the first call, but the result must be two again, not
    // four. Seen from z = 10 the order turns round: the far box is hit at 3.5 and the near one at
    // 6.5.
    EXPECT_EQ(world.RayCastAll({0, 0, 10}, {0, 0, -1}, 100, hits), 2u);
    EXPECT_THAT((std::vector{hits[0].Collider, hits[1].Collider}), ElementsAre(far, near));
}

TEST(CollisionWorld, HitsNameTheTriangleOfTheMesh) {
    // Three steps of a stair; the second triangle is none, but counts.
    const std::vector<XMFLOAT3> vertices = {{0, 0, 0}, {0, 0, 2}, {2, 0, 0}, {4, 1, 0}, {4, 1, 2}, {6, 1, 0}};
    CollisionWorld world;
    // Feature must be the triangle's place in the list given here, even if the empty one is
    // dropped on the way: the upper step is 2, not 1. Raised by 5, the steps lie at y = 5 and y =
    // 6, both within the ray's reach from 9 down to 0.
    world.AddCollider({.Shape = CollisionShape::MakeMesh(
                           MakeTriangleMesh(vertices, std::vector<std::uint32_t>{0, 1, 2, 0, 0, 0, 3, 4, 5})),
                       .Position = {0, 5, 0}});
    const auto below = [&](float x) { return world.RayCast({x, 9, 0.5f}, {0, -1, 0}, 9); };
    const CollisionShape ball = CollisionShape::MakeSphere(0.2f);
    for (const auto& [x, source] : {std::pair{0.5f, 0u}, {4.5f, 2u}}) {
        ASSERT_TRUE(below(x));
        EXPECT_EQ(below(x)->Feature, source);
        EXPECT_EQ(world.ShapeCast(ball, {{x, 9, 0.5f}}, {0, -1, 0}, 9)->Feature, source);
        std::vector<OverlapHit> hits;
        // The ball sits on the point that the ray found. One hit is expected, as an overlap
        // reports the collider with one of its triangles.
        ASSERT_EQ(world.Overlap(ball, {below(x)->Point}, hits), 1u);
        EXPECT_EQ(hits[0].Feature, source);
    }
}

TEST(CollisionWorld, QueriesWithoutAWayFindNothingButCount) {
    CollisionWorld world;
    world.AddCollider(MakeBoxAt({}));
    // No direction, no length and a length that is not a number: each gives no hit, but still
    // counts as a query.
    EXPECT_FALSE(world.RayCast({0, 0, -5}, {}, 10));
    EXPECT_FALSE(world.RayCast({0, 0, -5}, {0, 0, 1}, 0));
    EXPECT_FALSE(world.RayCast({0, 0, -5}, {0, 0, 1}, NAN));
    EXPECT_EQ(world.RayQueries(), 3u);
    EXPECT_TRUE(world.RayCast({0, 0, -5}, {0, 0, 1}, 4.5f)); // Just reaches it.

    // A mesh can be hit but not be the shape that asks: sweeping or overlapping with one finds
    // nothing.
    const CollisionShape mesh = CollisionShape::MakeMesh(RandomScenes().Mesh(10, 1, 1));
    std::vector<OverlapHit> hits;
    EXPECT_FALSE(world.ShapeCast(mesh, {}, {0, 0, 1}, 10));
    EXPECT_EQ(world.Overlap(mesh, {}, hits), 0u);
}

TEST(CollisionWorld, ShapeCastsStopAtTheSurface) {
    CollisionWorld world;
    world.AddCollider(MakeBoxAt({0, 0, 5}));
    const CollisionShape ball = CollisionShape::MakeSphere(0.5f);

    const auto hit = world.ShapeCast(ball, {}, {0, 0, 1}, 10);
    ASSERT_TRUE(hit);
    // The distance is that of the ball's centre: the box begins at 4.5 and the ball's radius is
    // 0.5, so it stops at 4. The touching point lies on the box's face, and the normal points back
    // at the ball.
    EXPECT_NEAR(hit->Distance, 4, 2e-4f);
    EXPECT_NEAR(hit->Point.z, 4.5f, 1e-3f);
    EXPECT_NEAR(hit->Normal.z, -1, 1e-5f);
    EXPECT_FALSE(hit->StartedInside);

    EXPECT_FALSE(world.ShapeCast(ball, {}, {0, 0, 1}, 3.9f));
    // With its centre on the face, half of the ball is in the box from the start.
    EXPECT_TRUE(world.ShapeCast(ball, {{0, 0, 4.5f}}, {0, 0, 1}, 1)->StartedInside);
    EXPECT_FALSE(world.ShapeCast(ball, {{0, 0, 4}}, {0, 0, -1}, 1)); // Touches it, but leaves.
}

TEST(CollisionWorld, RemembersTheLastQueriesWhenAsked) {
    CollisionWorld world;
    world.AddCollider(MakeBoxAt({0, 0, 3}));
    world.RecordQueries = true;
    // One ray more than the 48 that are kept, so the one from x = 0 drops out and the list runs
    // from the oldest, x = 1, to the newest, x = 48.
    for (int i = 0; i < 49; ++i) (void)world.RayCast({static_cast<float>(i), 0, 0}, {0, 0, 1}, 10);
    const auto queries = world.GetRecordedQueries();
    ASSERT_EQ(queries.size(), 48u);
    EXPECT_EQ(queries.front().Start.Position.x, 1);
    EXPECT_EQ(queries.back().Start.Position.x, 48);
    // This ray passes far beside the box, so its end is the full length of 10.
    EXPECT_EQ(queries.back().End, (XMFLOAT3{48, 0, 10}));
}

/// A world of everything, changed a few times so that the tree has been rebuilt by hand.
class RandomWorld : public ::testing::Test {
protected:
    void SetUp() override {
        std::vector<ColliderId> ids;
        const auto mesh = Random.Mesh(60, 4, 2);
        for (int i = 0; i < 600; ++i) {
            const Pose pose = Random.MakePose(12);
            ids.push_back(
                World.AddCollider({.Shape = i % 40 == 0 ? CollisionShape::MakeMesh(mesh) : Random.ConvexShape(),
                                   .Position = pose.Position,
                                   .Rotation = pose.Rotation,
                                   .Layer = static_cast<std::uint8_t>(i % 8),
                                   .Moving = i % 3 == 0}));
        }
        // Takes out 120 of the 600, which leaves free slots and nodes behind.
        for (std::size_t i = 0; i < ids.size(); i += 5) World.RemoveCollider(ids[i]);
        // Where i is a multiple of 15 the id has just gone stale, and the move must do nothing.
        // The others get a new place and turn, whether marked as moving or not.
        for (std::size_t i = 0; i < ids.size(); i += 3) World.SetColliderPose(ids[i], Random.MakePose(12));
    }

    /// The same question to a world that holds only this collider.
    template <typename Question>
    void AskEachAlone(const Question& question) {
        for (const ColliderDesc& collider : World.Colliders()) {
            // Removed colliders leave their slots in the list, and these must not be asked.
            if (!collider.IsLive()) continue;
            CollisionWorld alone;
            alone.AddCollider(collider);
            question(alone);
        }
    }

    RandomScenes Random;
    CollisionWorld World;
};

TEST_F(RandomWorld, RaysAgreeWithAskingEveryCollider) {
    int hits = 0;
    for (int i = 0; i < 300; ++i) {
        // Every tenth ray goes straight down, with two components of exactly zero, which random
        // directions hardly ever give.
        const XMFLOAT3 origin = Random.Point(16), direction = i % 10 ? Random.Direction() : XMFLOAT3{0, -1, 0};
        // The mask 0x0F lets layers 0 to 3 through, half of the eight that SetUp deals out.
        const std::uint32_t mask = i % 2 ? 0xFFFFFFFF : 0x0F;
        float nearest = HUGE_VALF;
        std::size_t count = 0;
        AskEachAlone([&](const CollisionWorld& alone) {
            const auto hit = alone.RayCast(origin, direction, 30, {.LayerMask = mask});
            if (!hit) return;
            nearest = std::min(nearest, hit->Distance);
            ++count;
        });
        const auto hit = World.RayCast(origin, direction, 30, {.LayerMask = mask});
        ASSERT_EQ(hit.has_value(), nearest < HUGE_VALF);
        if (hit) {
            EXPECT_NEAR(hit->Distance, nearest, 1e-4f);
        }
        std::vector<QueryHit> all;
        // The full world lists a collider once however often the ray crosses it, so the number
        // must equal that of the lone worlds with a hit.
        EXPECT_EQ(World.RayCastAll(origin, direction, 30, all, {.LayerMask = mask}), count);
        hits += hit.has_value();
    }
    // Without this, rays that all miss would agree as well and the test would prove nothing.
    EXPECT_GT(hits, 50);
}

TEST_F(RandomWorld, SweepsAgreeWithAskingEveryCollider) {
    for (int i = 0; i < 150; ++i) {
        const CollisionShape shape = Random.ConvexShape();
        const Pose start = Random.MakePose(14);
        const XMFLOAT3 direction = Random.Direction();
        float nearest = HUGE_VALF;
        AskEachAlone([&](const CollisionWorld& alone) {
            if (const auto hit = alone.ShapeCast(shape, start, direction, 20))
                nearest = std::min(nearest, hit->Distance);
        });
        // Where a sweep stops within its margin depends a little on how far it could have gone.
        const auto hit = World.ShapeCast(shape, start, direction, 20);
        ASSERT_EQ(hit.has_value(), nearest < HUGE_VALF);
        if (hit) {
            EXPECT_NEAR(hit->Distance, nearest, 2e-3f);
        }
    }
}

TEST_F(RandomWorld, OverlapsAgreeWithAskingEveryCollider) {
    std::size_t total = 0;
    for (int i = 0; i < 200; ++i) {
        const CollisionShape shape = Random.ConvexShape();
        const Pose pose = Random.MakePose(14);
        std::size_t count = 0;
        std::vector<OverlapHit> hits;
        // The sum is right because each call returns the number of its own hits, not the size of
        // what the vector held before.
        AskEachAlone([&](const CollisionWorld& alone) { count += alone.Overlap(shape, pose, hits); });
        EXPECT_EQ(World.Overlap(shape, pose, hits), count);
        for (const OverlapHit& hit : hits) {
            EXPECT_GT(hit.Depth, 0);
            EXPECT_NEAR(Length(hit.Normal), 1, 1e-4f);
        }
        total += count;
    }
    EXPECT_GT(total, 100u);
}

TEST_F(RandomWorld, AnswersManyThreadsAtOnce) {
    // With recording on, the rays also write to shared state, so the threads meet there and not
    // just while reading the tree.
    World.RecordQueries = true;
    std::vector<std::optional<QueryHit>> expected;
    for (int i = 0; i < 200; ++i)
        expected.push_back(World.RayCast({0, 0, 0}, {std::sin(0.1f * i), 0.2f, std::cos(0.1f * i)}, 40));
    std::vector<std::thread> threads;
    std::atomic<int> wrong = 0;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 200; ++i) {
                const auto hit = World.RayCast({0, 0, 0}, {std::sin(0.1f * i), 0.2f, std::cos(0.1f * i)}, 40);
                // Distances are compared without tolerance, since the same ray through an
                // unchanged world must give the same bits on any thread.
                if (hit.has_value() != expected[i].has_value() || (hit && hit->Distance != expected[i]->Distance))
                    ++wrong;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST_F(RandomWorld, TheTreeStaysBalancedAndTight) {
    const auto& nodes = World.Tree().Nodes();
    std::size_t leaves = 0;
    for (const AabbTree::Node& node : nodes) {
        // A negative height marks a node that is not in use, whose children must not be followed.
        if (node.Height < 0) continue;
        if (node.IsLeaf()) {
            ++leaves;
            continue;
        }
        const AabbTree::Node &a = nodes[node.Child1], &b = nodes[node.Child2];
        EXPECT_EQ(node.Height, 1 + std::max(a.Height, b.Height));
        EXPECT_TRUE(node.Box.Contains(a.Box) && node.Box.Contains(b.Box));
    }
    EXPECT_EQ(leaves, World.ColliderCount());
    // The 480 leaves left by SetUp need a height of at least 9, as 2^8 is just 256. A tree that
    // had grown into a chain would come to 479.
    EXPECT_LT(nodes[World.Tree().Root()].Height, 20);
}

} // namespace
} // namespace Engine
