/*
 * Tests collision shapes from rays through mass, distances, sweeps and contacts to hit arcs. Some
 * tests compare against tables worked out by hand; others draw random scenes and compare two
 * independent ways to the same answer, such as a height field against a mesh of its triangles.
 * Distances and contacts share one convention: the normal points from the second shape towards the
 * first, and a negative separation means overlap.
 */
#include "Physics/Contacts.h"
#include "Physics/ConvexQueries.h"
#include "Physics/DoubleMath.h"
#include "Physics/HeightField.h"
#include "Physics/HitArc.h"
#include "RandomScenes.h"

#include <gmock/gmock.h>

namespace Engine {
namespace {

constexpr XMFLOAT3 kUp{0, 1, 0};

/// A cube as a hull, to compare with the box.
std::shared_ptr<const ConvexHull> MakeCubeHull(float half) {
    ConvexHull hull;
    // The bits of i choose the signs of x, y and z: i = 5 gives (half, -half, half).
    for (int i = 0; i < 8; ++i)
        hull.Vertices.push_back({i & 1 ? half : -half, i & 2 ? half : -half, i & 4 ? half : -half});
    for (int axis = 0; axis < 3; ++axis) {
        XMFLOAT3 normal;
        At(normal, axis) = 1;
        // The cube is centred on the origin, so both faces of an axis lie at the same distance
        // along their outward normals.
        hull.Planes.push_back({normal, half});
        hull.Planes.push_back({-normal, half});
        // One normal stands for two opposite faces, since they span the same axis.
        hull.FaceNormals.push_back(normal);
    }
    // A cube's edges run parallel to its face normals, so the same three directions serve for
    // both.
    hull.EdgeDirections = hull.FaceNormals;
    hull.LocalBounds = {{-half, -half, -half}, {half, half, half}};
    return std::make_shared<const ConvexHull>(hull);
}

CollisionShape MakeHull(float half) {
    CollisionShape shape{.Kind = ShapeKind::Hull};
    shape.Hull = MakeCubeHull(half);
    return shape;
}

// ---- Rays ---------------------------------------------------------------------------------------------------------

TEST(ShapeRays, EnterWhereTheyShould) {
    const CollisionShape sphere = CollisionShape::MakeSphere(1), capsule = CollisionShape::MakeCapsule(0.5f, 1);
    const CollisionShape box = CollisionShape::MakeBox({1, 2, 3}), hull = MakeHull(1);
    struct Case {
        const CollisionShape& Shape;
        XMFLOAT3 Origin, Direction;
        float Distance; ///< -1: misses.
        XMFLOAT3 Normal;
    };
    // Distances count in lengths of the direction: from z = -5 the unit sphere is 4 away, but only
    // 2 with a direction of length 2. The limit is 10, so the start at -12, which would need 11,
    // misses. A ray that starts inside hits at 0 with a normal against its direction. The
    // capsule's top is at 1 + 0.5, so from y = 5 it is 3.5 away.
    for (const Case& c : std::initializer_list<Case>{
             {sphere, {0, 0, -5}, {0, 0, 1}, 4, {0, 0, -1}},
             {sphere, {0, 0, -5}, {0, 0, 2}, 2, {0, 0, -1}},
             {sphere, {0, 0, -12}, {0, 0, 1}, -1, {}},
             {sphere, {0.2f, 0, 0}, {0, 0, 1}, 0, {0, 0, -1}},
             {sphere, {0, 1, 0}, {0, 1, 0}, 0, {0, -1, 0}}, // On the surface counts as inside.
             {capsule, {0, 5, 0}, {0, -1, 0}, 3.5f, {0, 1, 0}},
             {capsule, {-5, 0.5f, 0}, {1, 0, 0}, 4.5f, {-1, 0, 0}},
             {capsule, {0, 0.9f, 0.1f}, {1, 0, 0}, 0, {-1, 0, 0}},
             {box, {0, 0, -9}, {0, 0, 1}, 6, {0, 0, -1}},
             {box, {1, 0, -9}, {0, 0, 1}, 6, {0, 0, -1}}, // Along a face.
             {box, {1.1f, 0, -9}, {0, 0, 1}, -1, {}},
             {box, {0, 0, 0}, {0, 1, 0}, 0, {0, -1, 0}},
             {hull, {0, -5, 0.3f}, {0, 1, 0}, 4, {0, -1, 0}},
             {hull, {0, 0, 0}, {0, 1, 0}, 0, {0, -1, 0}},
         }) {
        RayHit hit;
        EXPECT_EQ(c.Shape.RayCast(c.Origin, c.Direction, 10, hit), c.Distance >= 0);
        if (c.Distance < 0) continue;
        EXPECT_FLOAT_EQ(hit.Distance, c.Distance);
        EXPECT_NEAR(Length(hit.Normal - c.Normal), 0, 1e-5f);
    }
}

TEST(ShapeRays, AreExactFromAfar) {
    RandomScenes random;
    for (const CollisionShape& shape : {CollisionShape::MakeSphere(0.5f), CollisionShape::MakeCapsule(0.5f, 2)})
        for (int i = 0; i < 500; ++i) {
            // Aims a little beside or within the edge, from 900 m.
            const float angle = random.Number(0, 6.28f), aim = i % 2 ? 0.49f : 0.51f;
            // side is horizontal and perpendicular to the direction, so the ray passes the centre
            // at exactly aim. At 900 the squared distance is 810000, where floats are 0.0625
            // apart, too coarse beside a squared radius of 0.25; a plain quadratic in floats would
            // confuse 0.49 with 0.51.
            const XMFLOAT3 direction{std::sin(angle), 0, std::cos(angle)}, side{direction.z, 0, -direction.x};
            RayHit hit;
            ASSERT_EQ(shape.RayCast(side * aim - direction * 900, direction, 1000, hit), aim < 0.5f) << i;
            if (aim < 0.5f) {
                // The ray meets the round side 0.49 from the axis of a radius of 0.5, so the
                // normal leans 0.49 / 0.5 = 0.98 towards side.
                EXPECT_NEAR(Dot(hit.Normal, side), 0.98f, 0.001f);
            }
        }
}

TEST(ShapeRays, MeetHeightFieldsLikeTheirTriangles) {
    RandomScenes random;
    std::vector<float> heights(20 * 30);
    for (float& height : heights) height = random.Number(0, 3);
    const HeightField field(20, 30, 0.7f, heights);
    std::vector<XMFLOAT3> vertices;
    std::vector<std::uint32_t> indices;
    // Asking for the field's own bounds yields all its triangles, which become a mesh with
    // unshared vertices as the reference.
    field.ForTrianglesInBox(field.LocalBounds,
                            [&](const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c, std::uint32_t) {
                                for (const XMFLOAT3& vertex : {a, b, c}) {
                                    indices.push_back(static_cast<std::uint32_t>(vertices.size()));
                                    vertices.push_back(vertex);
                                }
                            });
    // 20 by 30 samples make 19 by 29 squares, each with two triangles and so six indices.
    ASSERT_EQ(indices.size(), 19u * 29 * 6);
    const auto mesh = MakeTriangleMesh(vertices, indices);
    for (int i = 0; i < 500; ++i) {
        // The field measures 13.3 by 20.3 with heights from 0 to 3. The wider ranges let rays
        // start beside, above and below it as well as within.
        const XMFLOAT3 origin{random.Number(-3, 16), random.Number(-1, 5), random.Number(-3, 23)};
        // Every ninth ray goes straight down, so that directions with zero components are covered
        // too.
        const XMFLOAT3 direction = i % 9 ? random.Direction() : XMFLOAT3{0, -1, 0};
        RayHit hit, onMesh;
        const bool expected = mesh->RayCast(origin, direction, 40, onMesh);
        ASSERT_EQ(field.RayCast(origin, direction, 40, hit), expected) << i;
        if (expected) {
            EXPECT_NEAR(hit.Distance, onMesh.Distance, 1e-4f);
        }
    }
}

// ---- Mass ---------------------------------------------------------------------------------------------------------

TEST(MassProperties, OfSingleShapes) {
    struct Case {
        CollisionShape Shape;
        float Mass;
        XMFLOAT3 Inertia;
    };
    // With density 1 the masses are volumes: the capsule is a cylinder of 1.5708 plus a sphere of
    // 0.5236. The sphere's inertia is 2/5 of its mass at radius 1, and the unit cube's is 1/6. The
    // hull has to match the box.
    for (const Case& c : {Case{CollisionShape::MakeSphere(1), 4.1887903f, {1.6755161f, 1.6755161f, 1.6755161f}},
                          Case{CollisionShape::MakeCapsule(0.5f, 1), 2.0943952f, {1.3940818f, 0.2487094f, 1.3940818f}},
                          Case{CollisionShape::MakeBox({0.5f, 0.5f, 0.5f}), 1, {0.16666667f, 0.16666667f, 0.16666667f}},
                          Case{MakeHull(0.5f), 1, {0.16666667f, 0.16666667f, 0.16666667f}}}) {
        MassProperties mass;
        ASSERT_TRUE(c.Shape.ComputeMass(1, mass));
        EXPECT_NEAR(mass.Mass, c.Mass, 1e-5f);
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j) EXPECT_NEAR(mass.Inertia.m[i][j], i == j ? At(c.Inertia, i) : 0, 1e-5f);
    }
    MassProperties mass;
    // A triangle mesh has no mass to compute, so the call must report failure.
    EXPECT_FALSE(CollisionShape::MakeMesh(RandomScenes().Mesh(4, 1, 1)).ComputeMass(1, mass));
}

TEST(MassProperties, TwoHalvesMakeAWhole) {
    MassProperties whole, half, sum;
    CollisionShape::MakeBox({1, 2, 3}).ComputeMass(5, whole);
    CollisionShape::MakeBox({2, 1, 1.5f}).ComputeMass(5, half); // Lies on its side.
    // A quarter turn about z swaps x and y, turning half extents (2, 1, 1.5) into (1, 2, 1.5). Two
    // of these at z = 1.5 and -1.5 fill the whole box of (1, 2, 3).
    const XMFLOAT4 upright{0, 0, std::sqrt(0.5f), std::sqrt(0.5f)};
    sum.Add(half, {{7, 0, 1.5f}, upright});
    sum.Add(half, {{7, 0, -1.5f}, upright});
    EXPECT_FLOAT_EQ(sum.Mass, whole.Mass);
    EXPECT_NEAR(Length(sum.Center - XMFLOAT3{7, 0, 0}), 0, 1e-5f);
    // The sum lies at x = 7 but must equal a box at the origin, so inertia is taken about the
    // common centre of mass. About the origin, the offset would add 240 * 49 to two of the
    // diagonal entries.
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) EXPECT_NEAR(sum.Inertia.m[i][j], whole.Inertia.m[i][j], 1e-2f);
}

// ---- Distances ----------------------------------------------------------------------------------------------------

TEST(ConvexQueries, KnownDistances) {
    const CollisionShape ball = CollisionShape::MakeSphere(1), box = CollisionShape::MakeBox({1, 1, 1});
    const auto distance = [](const CollisionShape& a, const XMFLOAT3& at, const CollisionShape& b) {
        return ConvexSignedDistance(ShapeView(a, {at}), ShapeView(b, {}));
    };
    EXPECT_FLOAT_EQ(distance(ball, {3, 0, 0}, ball).Distance, 1);
    const SignedDistance deep = distance(ball, {1.5f, 0, 0}, ball);
    EXPECT_FLOAT_EQ(deep.Distance, -0.5f);
    // The balls overlap from x = 0.5 to 1. The point is on the surface of the second one, at 1,
    // not in the middle.
    EXPECT_EQ(deep.Normal, (XMFLOAT3{1, 0, 0}));
    EXPECT_EQ(deep.Point, (XMFLOAT3{1, 0, 0}));
    // Equal centres give no direction to separate along, so up is the expected fallback, with both
    // radii as the depth.
    EXPECT_FLOAT_EQ(distance(ball, {}, ball).Distance, -2);
    EXPECT_EQ(distance(ball, {}, ball).Normal, kUp);
    // The boxes overlap by 2 in x, 0.25 in y and 1.7 in z; the shallowest axis decides the
    // distance and the normal.
    EXPECT_NEAR(distance(box, {0, 1.75f, 0.3f}, box).Distance, -0.25f, 1e-6f);
    EXPECT_EQ(distance(box, {0, 1.75f, 0.3f}, box).Normal, kUp);
    // The nearest parts are two edges, 1 apart in both x and y.
    EXPECT_NEAR(distance(box, {3, 3, 0}, box).Distance, std::sqrt(2.0f), 1e-6f);
}

TEST(ConvexQueries, DistancesAgreeWithProjections) {
    // The gap between two convex shapes is the widest one that any direction shows.
    RandomScenes random;
    for (int i = 0; i < 200; ++i) {
        const ShapeView a(random.ConvexShape(), random.MakePose(2)), b(random.ConvexShape(), random.MakePose(2));
        const SignedDistance gap = ConvexSignedDistance(a, b);
        const auto gapAlong = [&](const XMFLOAT3& direction) {
            const Double3 d = ToDouble(direction);
            // Takes the lowest point of a along the direction minus the highest of b. The support
            // points leave out the rounding, so both radii come off afterwards: unit balls 3 apart
            // give 3 - 1 - 1 = 1.
            return static_cast<float>(Dot(SupportPoint(a, -d), d) - Dot(SupportPoint(b, d), d)) - a.Radius - b.Radius;
        };
        // Together these bound the result from both sides: its own normal must show the gap, and
        // no sampled direction may show a wider one. For overlapping shapes this is the least
        // depth, negated.
        EXPECT_NEAR(gapAlong(gap.Normal), gap.Distance, 1e-4f) << i;
        for (int j = 0; j < 200; ++j) EXPECT_LE(gapAlong(random.Direction()), gap.Distance + 1e-4f) << i;
    }
}

TEST(ConvexQueries, SweepsEndWhereShapesTouch) {
    RandomScenes random;
    int hits = 0;
    for (int i = 0; i < 300; ++i) {
        ShapeView moving(random.ConvexShape(), random.MakePose(5));
        const ShapeView fixed(random.ConvexShape(), random.MakePose(1));
        const XMFLOAT3 sweep = random.Point(8);
        // Pairs that touch or overlap at the start have no clear path to check.
        if (ConvexSignedDistance(moving, fixed).Distance <= 0) continue;
        const SweepHit hit = SweepConvex(moving, sweep, fixed, 1e-4f);
        const float end = hit.Hit ? hit.Fraction : 1;
        // Samples the path up to just before the hit, or all of it after a miss, so a sweep that
        // passes through the other shape unnoticed fails here.
        for (float t = 0; t < end - 1e-3f; t += 0.02f) {
            moving.Offset = sweep * t;
            EXPECT_GT(ConvexSignedDistance(moving, fixed).Distance, 0) << i << " at " << t;
        }
        if (!hit.Hit) continue;
        moving.Offset = sweep * hit.Fraction;
        // The sweep may stop within its tolerance of 1e-4; the wider limit leaves room for
        // rounding.
        EXPECT_NEAR(ConvexSignedDistance(moving, fixed).Distance, 0, 3e-4f) << i;
        ++hits;
    }
    // Without enough real hits the touching check above would hardly have run.
    EXPECT_GT(hits, 10);
}

// ---- Contacts -----------------------------------------------------------------------------------------------------

TEST(Contacts, ABoxOnABoxStandsOnItsCorners) {
    const CollisionShape small = CollisionShape::MakeBox({0.5f, 0.5f, 0.5f}),
                         large = CollisionShape::MakeBox({5, 1, 5});
    // One box sinks in by 0.01 and the other hovers by 0.005. Both are within the margin of 0.02,
    // so both need contacts.
    for (const float gap : {-0.01f, 0.005f}) {
        ContactManifold manifold;
        ASSERT_TRUE(CollideConvex({&small, {{1, 1.5f + gap, 2}}}, {&large, {}}, 0.02f, manifold));
        EXPECT_EQ(manifold.Normal, kUp);
        ASSERT_EQ(manifold.Count, 4);
        for (const auto& point : manifold.Points) {
            EXPECT_NEAR(point.Separation, gap, 1e-5f);
            // Contact positions lie halfway between the surfaces: the large box ends at y = 1 and
            // the small one begins at 1 + gap.
            EXPECT_NEAR(point.Position.y, 1 + 0.5f * gap, 1e-5f);
            EXPECT_NEAR(std::fabs(point.Position.x - 1), 0.5f, 1e-5f);
            EXPECT_NEAR(std::fabs(point.Position.z - 2), 0.5f, 1e-5f);
        }
        // Seen from the other side it is the same contact.
        ASSERT_TRUE(CollideConvex({&large, {}}, {&small, {{1, 1.5f + gap, 2}}}, 0.02f, manifold));
        EXPECT_EQ(manifold.Normal, -kUp);
        EXPECT_EQ(manifold.Count, 4);
    }
    ContactManifold manifold;
    // The lower face is at 1.03, and a gap of 0.03 exceeds the margin.
    EXPECT_FALSE(CollideConvex({&small, {{0, 1.53f, 0}}}, {&large, {}}, 0.02f, manifold));
}

TEST(Contacts, EdgesAndRoundThingsHaveFewerPoints) {
    const CollisionShape floor = CollisionShape::MakeBox({5, 1, 5});
    const CollisionShape box = CollisionShape::MakeBox({0.5f, 0.5f, 0.5f}), ball = CollisionShape::MakeSphere(0.5f);
    const CollisionShape capsule = CollisionShape::MakeCapsule(0.5f, 1);
    // Quaternions hold half the angle: 0.3926991 is 22.5 degrees, so eighth turns by 45 and stands
    // the box on an edge. The quarter turn lays the capsule along x.
    const XMFLOAT4 eighth{0, 0, std::sin(0.3926991f), std::cos(0.3926991f)},
        quarter{0, 0, std::sqrt(0.5f), std::sqrt(0.5f)};
    struct Case {
        const CollisionShape& Shape;
        Pose Place;
        int Points;
    };
    for (const Case& c : {Case{box, {{0, 1 + std::sqrt(0.5f), 0}, eighth}, 2}, Case{ball, {{0, 1.5f, 0}}, 1},
                          Case{capsule, {{0, 2.5f, 0}}, 1}, Case{capsule, {{0, 1.5f, 0}, quarter}, 2}}) {
        ContactManifold onBox, onPlane;
        ASSERT_TRUE(CollideConvex({&c.Shape, c.Place}, {&floor, {}}, 0.01f, onBox));
        // This plane, y = 1, coincides with the top of the floor box, so both routines must find
        // the same contacts.
        ASSERT_TRUE(CollidePlane({&c.Shape, c.Place}, kUp, 1, 0.01f, onPlane));
        for (const ContactManifold& manifold : {onBox, onPlane}) {
            EXPECT_EQ(manifold.Count, c.Points);
            EXPECT_NEAR(manifold.Normal.y, 1, 1e-5f);
            EXPECT_NEAR(manifold.Deepest(), 0, 1e-4f);
        }
    }
}

TEST(Contacts, TrianglesThatFaceTheSameWayShareAManifold) {
    const std::vector<XMFLOAT3> vertices = {{-5, 0, -5}, {5, 0, -5}, {-5, 0, 5}, {5, 0, 5}, {5, 5, -5}, {5, 5, 5}};
    // The first two triangles form a floor at y = 0 facing up, the last two a wall at x = 5 facing
    // -x.
    const auto corner = MakeTriangleMesh(vertices, std::vector<std::uint32_t>{0, 2, 1, 1, 2, 3, 1, 3, 4, 4, 3, 5});
    const CollisionShape box = CollisionShape::MakeBox({0.5f, 0.5f, 0.5f});
    ContactManifold manifolds[8];
    // The box straddles the diagonal between both floor triangles, yet must get one manifold with
    // four corners.
    ASSERT_EQ(CollideWithCollider({&box, {{0, 0.49f, 0}}}, CollisionShape::MakeMesh(corner), {}, 0.02f, manifolds), 1);
    EXPECT_EQ(manifolds[0].Count, 4);
    EXPECT_NEAR(manifolds[0].Normal.y, 1, 1e-5f);
    // The box reaches x = 5.02, so it is 0.02 into the wall but only 0.01 into the floor.
    ASSERT_EQ(CollideWithCollider({&box, {{4.52f, 0.49f, 0}}}, CollisionShape::MakeMesh(corner), {}, 0.02f, manifolds),
              2);
    EXPECT_NEAR(manifolds[0].Normal.x, -1, 1e-5f); // The deeper one comes first.
    // With no room for manifolds the count is 0, although the box overlaps the floor.
    EXPECT_EQ(CollideWithCollider({&box, {}}, CollisionShape::MakeMesh(corner), {}, 0.02f, {}), 0);
}

TEST(Contacts, GroundPushesUpWhatSankIntoIt) {
    const auto field = std::make_shared<const HeightField>(5, 5, 1.0f, std::vector<float>(25, 0));
    CollisionShape ground{.Kind = ShapeKind::HeightField};
    ground.Heights = field;
    const CollisionShape ball = CollisionShape::MakeSphere(0.25f);
    ContactManifold manifolds[8];
    // The ball's centre is already 0.1 below the surface. The normal must still point up, and the
    // depth includes the radius: -0.1 - 0.25 = -0.35.
    ASSERT_GT(CollideWithCollider({&ball, {{2.3f, -0.1f, 2.6f}}}, ground, {}, 0.02f, manifolds), 0);
    EXPECT_NEAR(manifolds[0].Normal.y, 1, 1e-5f);
    EXPECT_NEAR(manifolds[0].Points[0].Separation, -0.35f, 1e-5f);
}

TEST(Contacts, ReductionKeepsTheDeepestAndTheWidest) {
    // Four corners of a unit square, one of them deeper, then the middle of an edge and the
    // centre, which add no area.
    ContactManifold::Point points[6] = {{{0, 0, 0}, 0}, {{1, 0, 0}, 0},    {{1, 0, 1}, -0.1f},
                                        {{0, 0, 1}, 0}, {{0.5f, 0, 0}, 0}, {{0.5f, 0, 0.5f}, 0}};
    // Reduction works in place: the kept points move to the front, the deepest first.
    ASSERT_EQ(ReduceContacts(points, kUp), 4);
    EXPECT_EQ(points[0].Separation, -0.1f);
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(points[i].Position.x != 0.5f);
}

// ---- Arcs ---------------------------------------------------------------------------------------------------------

TEST(HitArc, TellsFrontSideAndRear) {
    const auto from = [](float degrees) { // A shot that arrives from there.
        const float angle = degrees * 0.0174532925f;
        // A shot travels away from where it came from, hence the signs: from(0) flies along -z and
        // strikes a front that faces +z.
        return XMFLOAT3{-std::sin(angle), 0, -std::cos(angle)};
    };
    struct Case {
        XMFLOAT3 Direction;
        float Front;
        HitArc Expected;
        float Angle;
    };
    // An arc of 90 reaches 45 degrees to either side, so 44.9 is front and -46 is side; the rear
    // begins beyond 135. A front of 360 takes in even 179. Vertical and zero directions have no
    // heading and count as side with angle 0.
    for (const Case& c : {Case{from(0), 90, HitArc::Front, 0}, Case{from(44.9f), 90, HitArc::Front, 44.9f},
                          Case{from(-46), 90, HitArc::Side, -46}, Case{from(135.1f), 90, HitArc::Rear, 135.1f},
                          Case{{0, -1, 0}, 90, HitArc::Side, 0}, Case{from(179), 360, HitArc::Front, 179},
                          Case{{}, 90, HitArc::Side, 0}}) {
        // No case expects 77, so a call that leaves the angle unwritten fails.
        float angle = 77;
        // The facing and up vectors have lengths 3 and 2 to show that they need not be normalized.
        EXPECT_EQ(IsInsideArc(c.Direction, {0, 0, 3}, {0, 2, 0}, c.Front, 90, &angle), c.Expected) << c.Angle;
        EXPECT_NEAR(angle, c.Angle, 1e-3f);
    }
}

} // namespace
} // namespace Engine
