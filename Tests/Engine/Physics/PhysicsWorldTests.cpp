/*
 * Runs small scenes through the physics world and checks where bodies end up, how fast they are
 * and whether they sleep. Most tests add bodies, step a sixtieth of a second at a time and then
 * read the bodies by the index they got when added. Ground comes from up to three sources: the
 * built-in plane, static boxes, and a collision world that the physics world only points to. Two
 * tests compare whole runs bit for bit, so the scenes they share draw their random numbers afresh,
 * in the same order, on each run.
 */
#include "Core/JobSystem.h"
#include "Physics/PhysicsWorld.h"
#include "RandomScenes.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

// The length of one inner step, so a call of Step with it advances the world by a single step.
constexpr float kFrame = 1.0f / 60;

// Steps one by one, because a single call with the whole time would be cut off after four steps.
void Simulate(PhysicsWorld& world, int steps) {
    for (int i = 0; i < steps; ++i) world.Step(kFrame);
}

// ---- Bodies -------------------------------------------------------------------------------------------------------

TEST(PhysicsWorld, StepsWholeSixtiethsOfASecond) {
    PhysicsWorld world;
    world.Step(0);
    world.Step(-1);
    EXPECT_EQ(world.StepCount(), 0u);
    // 0.01 s is less than a sixtieth and is saved up. The second call makes it 0.02 s, enough for
    // one step with about 0.003 s left over.
    world.Step(0.01f);
    EXPECT_EQ(world.StepCount(), 0u);
    world.Step(0.01f);
    EXPECT_EQ(world.StepCount(), 1u);
    world.Step(1);
    EXPECT_EQ(world.StepCount(), 5u); // No more than four at a time.
    for (int i = 0; i < 120; ++i) world.Step(1.0f / 120);
    // 120 halves of a step make 60, and 5 + 60 = 65. The count fits only if the time beyond the
    // four steps was dropped, not kept for later calls.
    EXPECT_EQ(world.StepCount(), 65u);
}

TEST(PhysicsWorld, DrawsBetweenTheLastTwoPoses) {
    PhysicsWorld world;
    world.Gravity = {};
    const std::uint32_t box = world.AddBox({0, 5, 0}, {1, 2, 3}, 0, {60, 0, 0});
    const std::uint32_t ball = world.AddSphere({0, 9, 0}, 0.25f);
    // One step is taken, which brings the box to x = 1, and half a step is left over. The drawn
    // pose lies halfway between 0 and 1.
    world.Step(1.5f * kFrame);
    const DirectX::XMFLOAT4X4 pose = world.GetInterpolatedPose(box);
    EXPECT_NEAR(pose(3, 0), 0.5f, 0.01f);
    EXPECT_NEAR(pose(0, 0), 1, 1e-5f);
    // The matrix holds the full size as its scale, which can be read off the diagonal because the
    // box is not turned. The ball of radius 0.25 gets its diameter, 0.5.
    EXPECT_NEAR(pose(1, 1), 2, 1e-5f);
    EXPECT_NEAR(pose(2, 2), 3, 1e-5f);
    EXPECT_NEAR(world.GetInterpolatedPose(ball)(0, 0), 0.5f, 1e-6f);
}

TEST(PhysicsWorld, BodiesThatCantMoveBecomeStatic) {
    PhysicsWorld world;
    // No motion is asked for, but a mesh can't be moved, so the body is turned static when it is
    // added.
    const std::uint32_t mesh = world.AddBody({.Shape = CollisionShape::MakeMesh(RandomScenes().Mesh(5, 1, 1))});
    EXPECT_EQ(world.Bodies()[mesh].Motion, MotionType::Static);
    world.AddBody({.Shape = CollisionShape::MakeMesh(nullptr), .Position = {0, 5, 0}}); // Nothing to touch.
    const std::uint32_t thin = world.AddBox({0, 5, 0}, {0, 2, 0});
    // Sides of zero are raised to a thousandth, of which this is half, so the box keeps a volume
    // and can still move.
    EXPECT_EQ(world.Bodies()[thin].Shapes[0].Shape.HalfExtents, (XMFLOAT3{0.0005f, 1, 0.0005f}));
    EXPECT_EQ(world.Bodies()[thin].Motion, MotionType::Moving);
    const std::uint32_t heavy = world.AddSphere({}, 1, {}, 77);
    EXPECT_FLOAT_EQ(world.Bodies()[heavy].Mass, 77);
    // Without a given mass the volume decides: 1 * 2 * 3 at a density of 150 gives 900. The ball
    // below uses 250 with a volume of 4.18879 for radius 1.
    EXPECT_NEAR(world.Bodies()[world.AddBox({0, 9, 0}, {1, 2, 3})].Mass, 900, 0.1f);
    EXPECT_NEAR(world.Bodies()[world.AddSphere({0, 20, 0}, 1)].Mass, 250 * 4.18879f, 0.1f);
    // Steps with all of them in the world, the one with the null mesh included.
    Simulate(world, 2);
}

// ---- Falling and resting ------------------------------------------------------------------------------------------

TEST(PhysicsWorld, FallsAsThingsFall) {
    PhysicsWorld world;
    const std::uint32_t ball = world.AddBody({.Shape = CollisionShape::MakeSphere(0.5f), .Position = {0, 100, 0}});
    Simulate(world, 60);
    EXPECT_NEAR(world.Bodies()[ball].LinearVelocity.y, -9.81f, 0.01f);
    // Sixty separate steps don't hit the exact 4.905: if the speed is updated before the place,
    // the fall is 9.81 * 1830 / 3600 = 4.99. The tolerance leaves room for that.
    EXPECT_NEAR(world.Bodies()[ball].Position.y, 100 - 0.5f * 9.81f, 0.1f);
}

TEST(PhysicsWorld, ADroppedCrateComesToRestAndSleeps) {
    PhysicsWorld world;
    const std::uint32_t crate = world.AddBox({0, 2, 0}, {1, 1, 1}, 30);
    std::vector<PhysicsWorld::ContactEvent> events;
    for (int i = 0; i < 240; ++i) {
        world.Step(kFrame);
        // Gathered after each step, so that the first impact is kept however long the crate goes
        // on settling.
        events.insert(events.end(), world.Events().begin(), world.Events().end());
    }
    ASSERT_FALSE(events.empty());
    EXPECT_EQ(events[0].Kind, PhysicsWorld::ContactEvent::Type::Impact);
    // -1 stands for something that is no body, here the ground.
    EXPECT_EQ(events[0].BodyB, -1);
    EXPECT_NEAR(events[0].Normal.y, 1, 1e-4f);
    // The crate's underside starts at 1.5, and the square root of 2 * 9.81 * 1.5 is 5.42.
    EXPECT_NEAR(events[0].Speed, 5.4f, 0.3f);
    const PhysicsWorld::Body& body = world.Bodies()[crate];
    EXPECT_FALSE(body.Awake);
    // Exactly zero, not just small: falling asleep clears what speed was left.
    EXPECT_EQ(body.LinearVelocity, XMFLOAT3{});
    EXPECT_NEAR(body.Position.y, 0.5f, 0.002f);
    EXPECT_EQ(world.Statistics().AwakeIslands, 0u);

    // Waking holds for the next step at least, but with nothing to disturb it the crate must be
    // asleep again within a second.
    world.WakeBody(crate);
    world.Step(kFrame);
    EXPECT_TRUE(body.Awake);
    Simulate(world, 60);
    EXPECT_FALSE(body.Awake);
}

TEST(PhysicsWorld, SomeThingsNeverSleep) {
    PhysicsWorld world;
    const CollisionShape box = CollisionShape::MakeBox({0.5f, 0.5f, 0.5f});
    // Bodies that touch sleep together or not at all, so this one also keeps the box on top of it
    // awake. The crate at x = 5 touches neither and may sleep.
    const std::uint32_t watch = world.AddBody({.Shape = box, .Position = {0, 0.5f, 0}, .CanSleep = false});
    const std::uint32_t crate = world.AddBody({.Shape = box, .Position = {5, 0.5f, 0}});
    const std::uint32_t neighbour = world.AddBody({.Shape = box, .Position = {0, 1.5f, 0}});
    Simulate(world, 240);
    EXPECT_TRUE(world.Bodies()[watch].Awake);
    EXPECT_TRUE(world.Bodies()[neighbour].Awake) << "it stands on something that may move";
    EXPECT_FALSE(world.Bodies()[crate].Awake);
}

TEST(PhysicsWorld, FallsWhenWhatCarriedItGoes) {
    PhysicsWorld world;
    const PhysicsWorld::StaticBox table{{-1, 0, -1}, {1, 2, 1}}, other{{9, 0, -1}, {11, 2, 1}};
    world.SetStaticBoxes({{table, other}});
    const std::uint32_t fallen = world.AddBox({0, 2.5f, 0}, {1, 1, 1}), stays = world.AddBox({10, 2.5f, 0}, {1, 1, 1});
    Simulate(world, 120);
    ASSERT_FALSE(world.Bodies()[fallen].Awake);
    const PhysicsWorld::StaticBox crushed{{-1, 0, -1}, {1, 0.5f, 1}};
    // The new list replaces the whole old one. Only the table differs, so what rests on the other
    // box must sleep on, which is checked before another step can hide it.
    world.SetStaticBoxes({{crushed, other}});
    EXPECT_FALSE(world.Bodies()[stays].Awake);
    Simulate(world, 120);
    // The crushed table ends at 0.5, and the crate's centre is half a metre above that.
    EXPECT_NEAR(world.Bodies()[fallen].Position.y, 1, 0.01f);
    EXPECT_NEAR(world.Bodies()[stays].Position.y, 2.5f, 0.01f);
}

TEST(PhysicsWorld, BallsBounceOnlyWhenFast) {
    for (const bool isFast : {true, false}) {
        PhysicsWorld world;
        world.Gravity = {};
        // The speed below which nothing bounces lies between 0.9 and 2. The fast ball returns with
        // 0.45 of its speed, 0.9; the slow one stops. Without gravity the speed after the impact
        // stays as it is until it is read.
        const std::uint32_t ball = world.AddSphere({0, 1, 0}, 0.5f, {0, isFast ? -2.0f : -0.9f, 0});
        Simulate(world, 60);
        const float speed = world.Bodies()[ball].LinearVelocity.y;
        EXPECT_NEAR(speed, isFast ? 0.45f * 2 : 0, 0.05f);
    }
}

TEST(PhysicsWorld, FrictionHoldsOnGentleSlopesOnly) {
    // The ground's friction of 0.6 with the crate's 0.5 holds up to 28.7 degrees.
    for (const float degrees : {25.0f, 33.0f}) {
        PhysicsWorld world;
        const float angle = degrees * 0.0174532925f;
        // Gravity is tilted instead of the ground, which comes to the same. The two frictions
        // combine as the root of their product: the root of 0.6 * 0.5 is 0.548, the tangent of
        // 28.7 degrees.
        world.Gravity = {9.81f * std::sin(angle), -9.81f * std::cos(angle), 0};
        const std::uint32_t crate = world.AddBox({0, 0.5f, 0}, {1, 1, 1});
        Simulate(world, 120);
        const float way = world.Bodies()[crate].Position.x;
        EXPECT_TRUE(degrees < 28 ? way < 0.05f : way > 0.5f) << degrees << ": " << way;
    }
}

/// Runs until everything should be quiet: nothing may sink, fly off or fall over.
void ExpectStandsStill(PhysicsWorld& world, int steps, float tolerance) {
    std::vector<XMFLOAT3> start;
    for (const auto& body : world.Bodies()) start.push_back(body.Position);
    // The peak over all bodies and all steps, so a short jerk shows even if the pile has settled
    // again by the end.
    float fastest = 0;
    for (int i = 0; i < steps; ++i) {
        world.Step(kFrame);
        for (const auto& body : world.Bodies()) fastest = std::max(fastest, Length(body.LinearVelocity));
    }
    EXPECT_LT(fastest, 0.6f);
    for (std::size_t i = 0; i < start.size(); ++i)
        EXPECT_LT(Length(world.Bodies()[i].Position - start[i]), tolerance) << i;
    // The number of steps must leave enough time for the whole pile to fall asleep.
    EXPECT_EQ(world.Statistics().AwakeBodies, 0u);
}

TEST(PhysicsWorld, PilesStayStanding) {
    PhysicsWorld tower, wall, pyramid;
    for (int i = 0; i < 15; ++i) tower.AddBox({0, 0.5f + static_cast<float>(i), 0}, {1, 1, 1});
    // Laid like bricks: odd rows have one brick fewer and are shifted by 0.51, half the spacing,
    // so each of their bricks bridges a joint. The 0.02 between neighbours keeps them from
    // pressing on each other sideways.
    for (int row = 0; row < 12; ++row)
        for (int i = 0; i < 12 - row % 2; ++i)
            wall.AddBox({1.02f * static_cast<float>(i) + 0.51f * static_cast<float>(row % 2),
                         0.25f + 0.5f * static_cast<float>(row), 0},
                        {1, 0.5f, 0.5f});
    // Squares from 8 * 8 down to a single box, 204 in all. Shifting each storey by half the
    // spacing of 1.25 rests a box on the corners of four below it.
    for (int storey = 0; storey < 8; ++storey)
        for (int x = 0; x < 8 - storey; ++x)
            for (int z = 0; z < 8 - storey; ++z)
                pyramid.AddBox({1.25f * (static_cast<float>(x) + 0.5f * static_cast<float>(storey)),
                                0.5f + static_cast<float>(storey),
                                1.25f * (static_cast<float>(z) + 0.5f * static_cast<float>(storey))},
                               {1, 1, 1});
    ExpectStandsStill(tower, 600, 0.1f);
    ExpectStandsStill(wall, 600, 0.1f);
    ExpectStandsStill(pyramid, 600, 0.1f);
}

TEST(PhysicsWorld, CratesComeToRestOnUnevenGround) {
    RandomScenes random;
    CollisionWorld surroundings;
    const auto ground = MakeTerrain(20, 3, [&](float, float) { return random.Number(0, 0.45f); });
    surroundings.AddCollider({.Shape = CollisionShape::MakeMesh(ground)});
    PhysicsWorld world;
    // Without the plane the mesh alone has to hold the crates.
    world.GroundPlane = false;
    world.Surroundings = &surroundings;
    // A grid of ten by ten, from -27 to 27 with 6 between centres. The division by ten is one of
    // whole numbers and gives the row.
    for (int i = 0; i < 100; ++i)
        world.AddBox({6.0f * (i % 10) - 27, 1.5f, 6.0f * (i / 10) - 27},
                     {random.Number(0.6f, 2), random.Number(0.6f, 2), random.Number(0.6f, 2)}, random.Number(0, 90));
    Simulate(world, 600);
    EXPECT_EQ(world.Statistics().AwakeBodies, 0u);
}

// ---- Never through, never away ------------------------------------------------------------------------------------

TEST(PhysicsWorld, FastThingsDontPassThroughThinWalls) {
    CollisionWorld surroundings;
    surroundings.AddCollider({.Shape = CollisionShape::MakeBox({0.05f, 5, 5}), .Position = {10, 5, 0}});
    // Two triangles without any thickness, so there is no inside from which a thing that got in
    // could be pushed back out.
    const auto sheet = MakeTriangleMesh(std::vector<XMFLOAT3>{{0, 0, -5}, {0, 10, -5}, {0, 0, 5}, {0, 10, 5}},
                                        std::vector<std::uint32_t>{0, 1, 2, 2, 1, 3});
    surroundings.AddCollider({.Shape = CollisionShape::MakeMesh(sheet), .Position = {-10, 0, 0}});
    // At 290 a ball moves 4.8 in a step, while the walls are 0.1 thick. Looking only at the places
    // before and after a step would miss them.
    for (const float speed : {30.0f, 120.0f, 290.0f}) {
        PhysicsWorld world;
        world.Surroundings = &surroundings;
        const PhysicsWorld::StaticBox box{{-5, 0, 9.9f}, {5, 10, 10}};
        world.SetStaticBoxes({&box, 1});
        world.AddSphere({0, 5, 0}, 0.1f, {speed, 0, 0});
        world.AddSphere({0, 4, 0}, 0.1f, {-speed, 0, 0});
        world.AddBox({0, 3, 0}, {0.2f, 0.2f, 0.2f}, 20, {0, 0, speed});
        world.AddBox({0, 6, 0}, {0.2f, 0.2f, 0.2f}, 45, {speed, 0, 0});
        world.AddSphere({0, 50, 0}, 0.1f, {0, -speed, 0});
        for (std::uint32_t i = 0; i < world.Bodies().size(); ++i) world.GetBody(i).Mask = 1; // Not each other.
        for (int i = 0; i < 120; ++i) {
            world.Step(kFrame);
            for (const auto& body : world.Bodies()) {
                // Checked after each step and for both directions at once: the wall stands at 10
                // and the sheet at -10.
                ASSERT_LT(std::fabs(body.Position.x), 10) << speed;
                ASSERT_LT(body.Position.z, 10) << speed;
                ASSERT_GT(body.Position.y, 0) << speed;
            }
        }
    }
}

TEST(PhysicsWorld, NothingLeavesAClosedRoom) {
    // Thrown about, things spin and hit several walls in a step.
    constexpr float kHalf = 8, kOuter = 8.2f, kHeight = 18;
    // The side walls start below the ground and end above the ceiling's lower face, so they leave
    // no gap along the edges. The floor is the built-in plane.
    const PhysicsWorld::StaticBox walls[] = {{{-kOuter, -1, -kOuter}, {-kHalf, 20, kOuter}},
                                             {{kHalf, -1, -kOuter}, {kOuter, 20, kOuter}},
                                             {{-kHalf, -1, -kOuter}, {kHalf, 20, -kHalf}},
                                             {{-kHalf, -1, kHalf}, {kHalf, 20, kOuter}},
                                             {{-kOuter, kHeight, -kOuter}, {kOuter, 20, kOuter}}};
    RandomScenes random;
    PhysicsWorld world;
    world.SetStaticBoxes(walls);
    for (int i = 0; i < 200; ++i) {
        const float size = random.Number(0.1f, 0.5f);
        const CollisionShape shapes[] = {CollisionShape::MakeSphere(size), CollisionShape::MakeCapsule(size, size),
                                         CollisionShape::MakeBox({size, 0.3f, 0.2f})};
        const Pose pose = random.MakePose(6);
        world.AddBody({.Shape = shapes[i % 3],
                       .Position = pose.Position + XMFLOAT3{0, 9, 0},
                       .Rotation = pose.Rotation,
                       .LinearVelocity = random.Direction() * 100,
                       .AngularVelocity = random.Point(20),
                       .Restitution = 0.4f,
                       .Mask = 1}); // Not each other.
    }
    Simulate(world, 120);
    for (const auto& body : world.Bodies()) {
        EXPECT_LT(std::max(std::fabs(body.Position.x), std::fabs(body.Position.z)), kHalf);
        EXPECT_TRUE(body.Position.y > 0 && body.Position.y < kHeight) << body.Position.y;
    }
}

TEST(PhysicsWorld, SpinningCapsulesStayAboveAMesh) {
    CollisionWorld surroundings;
    surroundings.AddCollider(
        {.Shape = CollisionShape::MakeMesh(MakeTerrain(60, 2, [](float, float) { return 0.0f; }))});
    RandomScenes random;
    PhysicsWorld world;
    world.GroundPlane = false;
    world.Surroundings = &surroundings;
    for (int i = 0; i < 1000; ++i) {
        const Pose pose = random.MakePose(20);
        world.AddBody({.Shape = CollisionShape::MakeCapsule(random.Number(0.1f, 0.4f), random.Number(0.2f, 0.8f)),
                       .Position = pose.Position + XMFLOAT3{0, 30, 0},
                       .Rotation = pose.Rotation,
                       .LinearVelocity = {random.Number(-20, 20), -random.Number(10, 100), random.Number(-20, 20)},
                       .AngularVelocity = random.Point(20),
                       .Mask = 1}); // Not each other.
    }
    Simulate(world, 240);
    int fallen = 0;
    for (const auto& body : world.Bodies())
        fallen += body.Position.y < 0 && std::max(std::fabs(body.Position.x), std::fabs(body.Position.z)) < 59;
    EXPECT_LE(fallen, 2) << "only what turns half round within a step may get through";
}

TEST(PhysicsWorld, ThingsDontStumbleOverTheEdgesOfAMesh) {
    const auto heightOf = [](float x, float z) { return 0.4f * std::sin(0.15f * x) * std::cos(0.1f * z); };
    CollisionWorld surroundings;
    surroundings.AddCollider({.Shape = CollisionShape::MakeMesh(MakeTerrain(60, 2, heightOf))});
    // A quarter turn about x, which lays the capsule's long axis along z, so that it rolls when it
    // moves along x.
    const XMFLOAT4 lying{std::sqrt(0.5f), 0, 0, std::sqrt(0.5f)};
    for (const float speed : {8.0f, 20.0f}) {
        PhysicsWorld world;
        world.GroundPlane = false;
        world.Surroundings = &surroundings;
        world.AddBox({-50, 0.5f, 0}, {1, 1, 1}, 20, {speed, 0, 1});
        world.AddSphere({-50, 0.4f, 9}, 0.4f, {speed, 0, 2});
        world.AddBody({.Shape = CollisionShape::MakeCapsule(0.3f, 0.6f),
                       .Position = {-50, 0.3f, -9},
                       .Rotation = lying,
                       .LinearVelocity = {speed, 0, 0}});
        const float heights[] = {0.5f, 0.4f, 0.3f};
        // In the order in which the bodies were added: each centre's height above the ground while
        // it rests or rolls.
        for (int i = 0; i < 150; ++i) {
            world.Step(kFrame);
            // The first half second is left out. At x = -50, z = 0 the ground lies at about
            // -0.375, so the box starts in the air and has to land first.
            for (std::size_t j = 0; j < 3 && i > 30; ++j) {
                const XMFLOAT3& position = world.Bodies()[j].Position;
                ASSERT_NEAR(position.y - heightOf(position.x, position.z), heights[j], 0.06f) << speed << ", " << j;
            }
        }
        // The ball must also get on, not just stay down: at 8 it can roll 20 in these 2.5 seconds,
        // to -30 at best, and at 20 it can roll 50, to 0.
        EXPECT_GT(world.Bodies()[1].Position.x, speed > 10 ? -20 : -40);
    }
}

TEST(PhysicsWorld, ThingsSlideOverSlabsAsOverOneFloor) {
    // The same floor three ways: one big box, 1200 static boxes, or as many colliders. The big one
    // has no seams and serves as the measure for the other two; the last name is the number of
    // kinds.
    enum Floor { kWhole, kStaticBoxes, kColliders, kFloors };
    const XMFLOAT4 lying{std::sqrt(0.5f), 0, 0, std::sqrt(0.5f)};
    for (const float speed : {8.0f, 20.0f}) {
        std::vector<XMFLOAT3> places[kFloors];
        for (const Floor floor : {kWhole, kStaticBoxes, kColliders}) {
            CollisionWorld surroundings;
            std::vector<PhysicsWorld::StaticBox> boxes;
            for (float x = -60; x < 60; x += 2)
                for (float z = -20; z < 20; z += 2)
                    if (floor == kColliders) {
                        surroundings.AddCollider(
                            {.Shape = CollisionShape::MakeBox({1, 0.5f, 1}), .Position = {x + 1, -0.5f, z + 1}});
                    } else if (floor == kStaticBoxes) {
                        boxes.push_back({{x, -1, z}, {x + 2, 0, z + 2}});
                    }
            if (floor == kWhole) boxes = {{{-60, -1, -20}, {60, 0, 20}}};

            PhysicsWorld world;
            world.GroundPlane = false;
            world.Surroundings = &surroundings;
            world.SetStaticBoxes(boxes);
            world.AddBox({-50, 0.5f, 0.3f}, {1, 1, 1}, 0, {speed, 0, 0});
            world.AddBox({-50, 0.25f, 8.3f}, {1, 0.5f, 1}, 20, {speed, 0, 1});
            world.AddSphere({-50, 0.4f, -8.7f}, 0.4f, {speed, 0, 1});
            world.AddBody({.Shape = CollisionShape::MakeCapsule(0.3f, 0.6f),
                           .Position = {-50, 0.3f, -15},
                           .Rotation = lying,
                           .LinearVelocity = {speed, 0, 0}});
            for (int i = 0; i < 150; ++i) {
                world.Step(kFrame);
                // Keeps the four places of each step one after another, so entry i belongs to step
                // i / 4 and body i % 4, and the runs can be compared entry by entry.
                for (const auto& body : world.Bodies()) places[floor].push_back(body.Position);
            }
        }
        for (const Floor floor : {kStaticBoxes, kColliders})
            for (std::size_t i = 0; i < places[kWhole].size(); ++i)
                ASSERT_LT(Length(places[floor][i] - places[kWhole][i]), 0.1f) << floor << ", " << speed << ", " << i;
    }
}

TEST(PhysicsWorld, LowKerbsStopThings) {
    PhysicsWorld world;
    world.GroundPlane = false;
    // The second slab is 0.02 higher. Whatever lets things glide over seams between level slabs
    // must not let them glide over this.
    const PhysicsWorld::StaticBox boxes[] = {{{-10, -1, -5}, {0, 0, 5}}, {{0, -1, -5}, {10, 0.02f, 5}}};
    world.SetStaticBoxes(boxes);
    world.AddBox({-1, 0.5f, 0}, {1, 1, 1}, 0, {3, 0, 0});
    Simulate(world, 120);
    // The crate's front face stops at the kerb at x = 0, so its centre stays half its width before
    // it.
    EXPECT_NEAR(world.Bodies()[0].Position.x, -0.5f, 0.02f);
}

TEST(PhysicsWorld, ThingsThatStartInsideEachOtherPartGently) {
    PhysicsWorld world;
    // Thirty unit boxes in nearly the same place: no two centres are more than 0.2 apart in x or
    // 0.58 in z, so all overlap.
    for (int i = 0; i < 30; ++i)
        world.AddBox({0.1f * static_cast<float>(i % 3), 0.6f, 0.02f * static_cast<float>(i)}, {1, 1, 1});
    for (int i = 0; i < 600; ++i) {
        world.Step(kFrame);
        for (const auto& body : world.Bodies()) {
            // Pushing them apart in one go would turn the depth into speed. The limits hold in
            // each step: nothing may shoot away or be pressed into the ground.
            ASSERT_LT(Length(body.LinearVelocity), 15);
            ASSERT_GT(body.Position.y, 0.2f);
        }
    }
}

/// Everything at once: shapes of every kind fall on a mesh floor, with a blast and a mech walking through.
void RunMixedScene(PhysicsWorld& world, CollisionWorld& surroundings, int steps) {
    // Made anew on each call, so that two runs drop the same bodies on the same floor and can be
    // compared.
    RandomScenes random;
    const auto floor = MakeTerrain(20, 2, [&](float, float) { return random.Number(0.1f, 0.6f); });
    surroundings.AddCollider({.Shape = CollisionShape::MakeMesh(floor)});
    world.Surroundings = &surroundings;
    for (int i = 0; i < 250; ++i) {
        const Pose pose = random.MakePose(4);
        PhysicsWorld::BodyDesc desc{.Shape = random.ConvexShape(),
                                    .Position = pose.Position + XMFLOAT3{0, 12, 0},
                                    .Rotation = pose.Rotation,
                                    .Density = 200,
                                    .Restitution = 0.2f,
                                    .AngularDamping = 0.3f};
        // Every tenth body is made of two parts: a bar and a ball at its end, 1 along x from the
        // body's centre.
        if (i % 10 == 0)
            desc.Shapes = {{CollisionShape::MakeBox({1, 0.2f, 0.2f}), {}},
                           {CollisionShape::MakeSphere(0.4f), {{1, 0, 0}}}};
        world.AddBody(desc);
    }
    world.Character = {.Active = true, .Position = {-15, 0, 0}, .Radius = 1, .Height = 4, .PushLimit = 20000};
    for (int i = 0; i < steps; ++i) {
        // After two seconds, when the heap has had time to come down.
        if (i == 120) world.ApplyBlast({0, 0.5f, 0}, 5, 10);
        // The caller moves the character itself and also states the velocity, so the two must
        // agree. At 4 for 400 steps it walks 26.7, from -15 to 11.7, and then stands.
        world.Character.Velocity = {i < 400 ? 4.0f : 0, 0, 0};
        world.Character.Position.x += world.Character.Velocity.x * kFrame;
        world.Step(kFrame);
    }
}

TEST(PhysicsWorld, AMixedHeapStaysOnItsGround) {
    PhysicsWorld world;
    CollisionWorld surroundings;
    RunMixedScene(world, surroundings, 900);
    for (const auto& body : world.Bodies()) {
        EXPECT_LT(Length(body.LinearVelocity), 10);
        // The terrain's heights begin at 0.1, so a centre below that would be under the floor.
        EXPECT_GT(body.Position.y, 0.1f);
        EXPECT_LT(body.Position.y, 12);
    }
}

/// A pyramid, which many threads solve together, with a plough that goes through it.
void RunPyramidScene(PhysicsWorld& world) {
    // A storey holds (9 - storey) squared boxes, 285 in all. The remainder gives the column and
    // the whole division the row; 0.6 is half the spacing.
    for (int storey = 0; storey < 9; ++storey)
        for (int i = 0; i < (9 - storey) * (9 - storey); ++i)
            world.AddBox(
                {0.6f * storey + 1.2f * (i % (9 - storey)), 0.5f + storey, 0.6f * storey + 1.2f * (i / (9 - storey))},
                {1, 1, 1});
    const std::uint32_t plough = world.AddBody({.Shape = CollisionShape::MakeBox({1, 1, 1}),
                                                .Position = {-3, 1, 5},
                                                .LinearVelocity = {4, 0, 0.5f},
                                                .Motion = MotionType::Kinematic});
    world.ApplyBlast({5, 8, 5}, 3, 6);
    Simulate(world, 150);
    // Being kinematic, the plough isn't slowed by what it hits: 4 for 2.5 seconds brings it from
    // -3 to 7, right into the pyramid.
    EXPECT_GT(world.GetBody(plough).Position.x, 5);
}

TEST(PhysicsWorld, TheSameWithAnyNumberOfWorkers) {
    std::vector<std::vector<PhysicsWorld::Body>> results;
    // The two runs with seven workers differ in nothing but the timing of their threads, so they
    // catch results that depend on who finishes first.
    for (const int workers : {0, 1, 7, 7}) {
        JobSystem::Start(workers);
        PhysicsWorld mixed, pyramid;
        CollisionWorld surroundings;
        RunMixedScene(mixed, surroundings, 300);
        RunPyramidScene(pyramid);
        JobSystem::Stop();
        // Copied because the worlds end with this round of the loop. The mixed scene's 250 bodies
        // come first, so an index from 250 on in a failure message belongs to the pyramid.
        results.push_back(mixed.Bodies());
        results.back().insert(results.back().end(), pyramid.Bodies().begin(), pyramid.Bodies().end());
    }
    for (std::size_t run = 1; run < results.size(); ++run)
        for (std::size_t i = 0; i < results[0].size(); ++i) {
            // Compared without tolerance: a difference in the last bit would grow with each
            // contact.
            ASSERT_EQ(results[run][i].GetPose(), results[0][i].GetPose()) << "run " << run << ", body " << i;
            ASSERT_EQ(results[run][i].AngularVelocity, results[0][i].AngularVelocity);
        }
}

TEST(PhysicsWorld, PilesDontChangeEachOther) {
    // Contacts are solved side by side in groups: who else is in a group must not show in the last bit.
    for (const int scene : {0, 3, 7, 29, 43}) {
        const auto addPile = [&](PhysicsWorld& world, float x) {
            RandomScenes random;
            // Draws some numbers and throws them away, so each scene starts elsewhere in the
            // sequence and gets another pile.
            for (int i = 0; i < scene; ++i) random.Number(0, 1);
            for (int i = 0; i < 40; ++i)
                world.AddBody({.Shape = random.ConvexShape(),
                               .Position = XMFLOAT3{x, 4 + 0.4f * static_cast<float>(i), 0} + random.Point(1),
                               .Rotation = random.MakePose(1).Rotation});
        };
        PhysicsWorld alone, crowded;
        addPile(alone, 0);
        // Fills the first 300 indices with a block of ten by three boxes, ten layers high. The
        // pile to compare is added next and so begins at body 300.
        for (int i = 0; i < 300; ++i)
            crowded.AddBox({-60.0f + 2 * (i % 10), 0.5f + i / 30, 2.0f * (i / 10 % 3)}, {1, 1, 1});
        addPile(crowded, 0);
        // This pile is just more company. It isn't compared, since at x = 64 the numbers round
        // differently than at 0.
        addPile(crowded, 64);
        Simulate(alone, 300);
        Simulate(crowded, 300);
        for (std::size_t i = 0; i < 40; ++i)
            ASSERT_EQ(alone.Bodies()[i].GetPose(), crowded.Bodies()[300 + i].GetPose()) << scene << ", " << i;
    }
}

// ---- Being pushed -------------------------------------------------------------------------------------------------

TEST(PhysicsWorld, KinematicBodiesCarryAndWake) {
    PhysicsWorld world;
    const std::uint32_t lift = world.AddBody(
        {.Shape = CollisionShape::MakeBox({2, 0.25f, 2}), .Position = {0, 1, 0}, .Motion = MotionType::Kinematic});
    const std::uint32_t crate = world.AddBox({0, 1.75f, 0}, {1, 1, 1});
    Simulate(world, 120);
    EXPECT_FALSE(world.Bodies()[crate].Awake); // A lift that stands lets things sleep.

    for (int i = 1; i <= 120; ++i) {
        // The target is set anew before each step, 0.01 further along and 0.02 higher. The first
        // move also has to wake the sleeping crate.
        world.GetBody(lift).HasTarget = true;
        world.GetBody(lift).Target = {{0.01f * static_cast<float>(i), 1 + 0.02f * static_cast<float>(i), 0}};
        world.Step(kFrame);
    }
    EXPECT_NEAR(world.Bodies()[lift].Position.y, 3.4f, 1e-4f);
    // The lift ends at 3.4; half its height of 0.25 and half the crate's of 0.5 make 4.15.
    EXPECT_NEAR(world.Bodies()[crate].Position.y, 4.15f, 0.03f);
    EXPECT_NEAR(world.Bodies()[crate].Position.x, 1.2f, 0.05f);
}

TEST(PhysicsWorld, TheCharacterShovesCratesAside) {
    PhysicsWorld world;
    const std::uint32_t crate = world.AddBox({2, 0.5f, 0.2f}, {1, 1, 1});
    Simulate(world, 120);
    ASSERT_FALSE(world.Bodies()[crate].Awake);
    // The crate has to be asleep by now, so that the character also has to wake it. The new value
    // starts Elapsed afresh, which is why it ends at 2 seconds and not at the 4 that the world has
    // run.
    world.Character = {.Active = true, .Velocity = {2, 0, 0}, .Radius = 0.5f, .Height = 3, .PushLimit = 5000};
    for (int i = 0; i < 120; ++i) {
        world.Character.Position.x += 2 * kFrame;
        world.Step(kFrame);
    }
    EXPECT_GT(world.Bodies()[crate].Position.x, 3);
    EXPECT_NEAR(world.Character.Elapsed, 2, 1e-3f);
}

TEST(PhysicsWorld, TheCharacterPushesOnlySoHard) {
    const auto pushedBy = [](float limit, float mass) {
        PhysicsWorld world;
        const std::uint32_t crate = world.AddBox({1.1f, 0.5f, 0}, {1, 1, 1}, DirectX::XMFLOAT4{0, 0, 0, 1}, {}, mass);
        world.Character = {.Active = true, .Velocity = {1, 0, 0}, .Radius = 0.5f, .Height = 3, .PushLimit = limit};
        for (int i = 0; i < 30; ++i) {
            // In 30 steps the character walks 0.5. There is 0.1 between it and the crate at first,
            // so a crate that gives way fully moves about 0.4.
            world.Character.Position.x += kFrame;
            world.Step(kFrame);
        }
        return world.Bodies()[crate].Position.x - 1.1f;
    };
    // What counts is the limit against the mass: 80 moves a crate of 100 but not one of 20000,
    // which takes the larger limit.
    EXPECT_GT(pushedBy(80, 100), 0.3f);
    EXPECT_LT(pushedBy(80, 20000), 0.05f);
    EXPECT_GT(pushedBy(80000, 20000), 0.3f);
}

TEST(PhysicsWorld, ImpulsesActWhereTheyHit) {
    PhysicsWorld world;
    world.Gravity = {};
    const std::uint32_t ball = world.AddSphere({0, 5, 0}, 1, {}, 10);
    // The point is given in the world, 1 above the centre. The push along x gives 20 / 10 = 2 of
    // speed, and its lever upwards turns the ball about negative z.
    world.ApplyImpulseAt(ball, {20, 0, 0}, {0, 6, 0});
    EXPECT_FLOAT_EQ(world.Bodies()[ball].LinearVelocity.x, 2);
    EXPECT_NEAR(world.Bodies()[ball].AngularVelocity.z, -5, 1e-4f); // 20 N s at 1 m over 0.4 * 10 kg m2.
    // There is no body 99, and all three calls must pass over that.
    world.ApplyImpulseAt(99, {1, 0, 0}, {});
    world.SetBodyVelocity(99, {}, {});
    world.WakeBody(99);
}

TEST(PhysicsWorld, BlastsThrowWhatIsNear) {
    PhysicsWorld world;
    const std::uint32_t near = world.AddBox({2, 0.5f, 0}, {1, 1, 1}), far = world.AddBox({9, 0.5f, 0}, {1, 1, 1});
    const std::uint32_t hit = world.AddSphere({-20, 5, 0}, 0.5f, {}, 2);
    Simulate(world, 60);
    world.ApplyBlast({0, 0.5f, 0}, 3, 10);
    // A blast without a radius does nothing; the speeds below come from the first one alone.
    world.ApplyBlast({}, 0, 10);
    // The nearest face is 1.5 m away: half the strength, outwards and a little up.
    EXPECT_NEAR(Length(world.Bodies()[near].LinearVelocity), 5, 0.1f);
    EXPECT_GT(world.Bodies()[near].LinearVelocity.x, 4);
    EXPECT_GT(world.Bodies()[near].LinearVelocity.y, 1);
    EXPECT_EQ(world.Bodies()[far].LinearVelocity.x, 0);

    // Clears the speed from the fall, so that just the blast shows. In its very centre there is no
    // way outwards, so the full strength goes up. Strength is a speed, not an impulse: the ball's
    // mass of 2 doesn't matter.
    world.SetBodyVelocity(hit, {}, {});
    world.ApplyBlast(world.Bodies()[hit].Position, 3, 10);
    EXPECT_NEAR(world.Bodies()[hit].LinearVelocity.y, 10, 0.1f);
}

TEST(PhysicsWorld, LayersDecideWhoMeets) {
    PhysicsWorld world;
    world.GroundPlane = true;
    const CollisionShape box = CollisionShape::MakeBox({0.5f, 0.5f, 0.5f});
    // The ghost's mask leaves out layer 0, the ground's, but not layer 5. It is the floor that
    // refuses layer 3, and a refusal from one side is enough.
    const std::uint32_t ghost = world.AddBody({.Shape = box, .Position = {0, 2, 0}, .Layer = 3, .Mask = ~1u});
    const std::uint32_t floor = world.AddBody({.Shape = CollisionShape::MakeBox({2, 0.5f, 2}),
                                               .Position = {0, 0.5f, 0},
                                               .Motion = MotionType::Static,
                                               .Layer = 5,
                                               .Mask = ~(1u << 3)});
    (void)floor;
    Simulate(world, 120);
    EXPECT_LT(world.Bodies()[ghost].Position.y, -5); // Neither the ground nor a body that won't meet its layer.
}

TEST(PhysicsWorld, ClearKeepsTheSurroundings) {
    PhysicsWorld world;
    // The second box has no height and is left out, which is why one static shape remains below.
    const PhysicsWorld::StaticBox boxes[] = {{{0, 0, 0}, {1, 1, 1}}, {{0, 0, 0}, {1, 0, 1}}};
    world.SetStaticBoxes(boxes);
    world.AddBody({.Position = {0, 5, 0}, .StartAsleep = true});
    Simulate(world, 3);
    EXPECT_EQ(world.Bodies()[0].Position.y, 5); // Asleep in the air until something wakes it.
    // Bodies go, but the static boxes and the step count stay. The next body gets index 0 again.
    world.Clear();
    EXPECT_EQ(world.StepCount(), 3u);
    EXPECT_EQ(world.StaticShapes().size(), 1u);
    world.AddBox({0.5f, 1.5f, 0.5f}, {0.9f, 0.9f, 0.9f});
    Simulate(world, 120);
    // The box's top at 1 and half the crate's height, 0.45. Had the boxes gone with the bodies, it
    // would lie on the ground at 0.45.
    EXPECT_NEAR(world.Bodies()[0].Position.y, 1.45f, 0.01f);
}

} // namespace
} // namespace Engine
