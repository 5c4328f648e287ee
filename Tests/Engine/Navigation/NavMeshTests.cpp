/*
 * Builds walking meshes over small worlds of boxes, slopes, hulls and hills, and checks where an
 * agent may stand and where it may go. Some tests probe points just inside and just outside an
 * expected edge; others build one world in two ways and demand equal meshes from ExpectSameMesh.
 * Colliders and settings have to be in place before Build, since the mesh shows the world as it
 * was then.
 */
#include "Level.h"

#include "Core/JobSystem.h"
#include "Physics/ConvexView.h"
#include "Physics/HeightField.h"
#include "Physics/TriangleMesh.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace Engine {
namespace {

TEST(NavMesh, BringsItsGridIntoRange) {
    // The grid is square, so one width serves both axes. With 64 cells of 0.2 m a tile is 12.8 m
    // wide, and 100 m need 7.8 of them, rounded up to 8. Tile sizes of 4 and 300 are brought to 8
    // and 250, and a cell size of 0 to 0.01. No width or a negative one still gives one tile, and
    // too many tiles give none.
    struct Case {
        std::int32_t TileSize;
        float CellSize, Width;
        std::int32_t GotTileSize;
        float GotCellSize;
        std::uint32_t Tiles;
    };
    for (const Case& c :
         {Case{64, 0.2f, 100, 64, 0.2f, 8}, Case{4, 0.2f, 16, 8, 0.2f, 10}, Case{300, 0.2f, 100, 250, 0.2f, 2},
          Case{100, 0, 10, 100, 0.01f, 10}, Case{64, 0.2f, 0, 64, 0.2f, 1}, Case{64, 0.2f, -5, 64, 0.2f, 1},
          Case{64, 0.7f, 448, 64, 0.7f, 10}, // Ten tiles fill it, though 0.7 isn't a float.
          Case{8, 0.01f, 1000, 8, 0.01f, 0}, // More tiles than references can name.
          Case{8, 0.01f, 1e9f, 8, 0.01f, 0}}) {
        NavMesh mesh;
        NavMeshSettings settings{.BoundsMin = {0, 0, 0}, .BoundsMax = {c.Width, 10, c.Width}};
        settings.TileSize = c.TileSize;
        settings.CellSize = c.CellSize;
        mesh.InitTileGrid(settings);
        EXPECT_EQ(mesh.Settings.TileSize, c.GotTileSize);
        EXPECT_EQ(mesh.Settings.CellSize, c.GotCellSize);
        EXPECT_EQ(mesh.TilesX, c.Tiles) << c.Width;
        EXPECT_EQ(mesh.Tiles.size(), c.Tiles * c.Tiles);
    }
}

TEST(NavMesh, OpenGroundIsOnePolygonATile) {
    Level level;
    const NavBuildSummary summary = level.Build();
    // 40 m in tiles of 12.8 m make four a side, the last ones cut short.
    EXPECT_EQ(summary.Tiles, 16u);
    EXPECT_EQ(summary.Polygons, 16u);
    // Tile 5 is the second along both axes, so it is a full 64 cells wide and has a neighbour on
    // each of its four sides.
    const NavPoly& poly = level.Nav.Mesh.Tiles[5].Polys.at(0);
    EXPECT_EQ(poly.MaxX, 64);
    EXPECT_NEAR(poly.CenterY, 0, 0.051f);
    EXPECT_EQ(poly.ExternalLinkCount, 4);
    // The edge of the ground is an edge like any other.
    EXPECT_TRUE(level.IsOnMesh({0.41f, 0, 20}));
    EXPECT_FALSE(level.IsOnMesh({0.3f, 0, 20}));
}

TEST(NavMesh, KeepsTheAgentOffWalls) {
    Level level;
    level.AddBox({20, 0, 10}, {21, 3, 30});
    level.AddBox({5, 0, 5}, {8, 3, 8}, kLayerCharacters); // Doesn't count.
    level.Build();
    // The same two cells are kept from the wall, whose faces are at x = 20 and 21, so the mesh
    // ends at 19.6 and goes on at 21.4.
    EXPECT_TRUE(level.IsOnMesh({19.35f, 0, 20}));
    EXPECT_FALSE(level.IsOnMesh({19.75f, 0, 20}));
    EXPECT_FALSE(level.IsOnMesh({21.25f, 0, 20}));
    EXPECT_TRUE(level.IsOnMesh({21.65f, 0, 20}));
    EXPECT_TRUE(level.IsOnMesh({6, 0, 6}));
}

TEST(NavMesh, HousesTallerThanTheRegionAreSolid) {
    // Upright, and turned by 45 degrees about the vertical axis. The turned box reaches about 7.1
    // m from its middle, to x = 12.9, so the point at x = 10 stays free both times.
    for (const XMFLOAT4& turn : {XMFLOAT4{0, 0, 0, 1}, XMFLOAT4{0, 0.38268343f, 0, 0.92387953f}}) {
        Level level;
        // The box stands on the ground and ends at 200 m, while the region ends at 10. Its roof is
        // never seen, yet the ground under it must be closed.
        level.World.AddCollider(
            {.Shape = CollisionShape::MakeBox({5, 100, 5}), .Position = {20, 100, 20}, .Rotation = turn});
        level.Build();
        EXPECT_FALSE(level.IsOnMesh({20, 0, 20}));
        EXPECT_TRUE(level.IsOnMesh({10, 0, 20}));
    }
}

TEST(NavMesh, WalksUpWhatTheAgentCanClimb) {
    struct Case {
        float Step; ///< Height of each of four steps, a metre and a half deep.
        bool Climbs;
    };
    for (const Case& c : {Case{0.3f, true}, Case{0.5f, false}}) {
        Level level;
        for (int i = 0; i < 4; ++i) {
            const float start = 10 + 1.5f * static_cast<float>(i);
            // The steps span the level, so there is no way round them. The last one runs on to the
            // far edge, which gives the path a landing to end on.
            level.AddBox({start, 0, 0}, {i == 3 ? 40 : start + 1.5f, c.Step * static_cast<float>(i + 1), 40});
        }
        level.Build();
        // Level::Path returns nothing for a way that ends short, so steps too high to climb show
        // as an empty path.
        const std::vector<XMFLOAT3> path = level.Path({5, 0, 20}, {30, 4 * c.Step, 20});
        EXPECT_EQ(!path.empty(), c.Climbs);
        // Without a path the expected height is compared with itself, so this only tests the case
        // that climbs.
        EXPECT_NEAR(path.empty() ? 4 * c.Step : path.back().y, 4 * c.Step, 0.1f);
    }
}

/// A slope of triangles across the level, from x = 10 to 20.
std::shared_ptr<const TriangleMesh> MakeRamp(float degrees, bool faceDown) {
    // The factor turns degrees into radians. The ramp is 10 m long, so its height is ten times the
    // tangent.
    const float height = 10 * std::tan(degrees * 0.017453292f);
    const std::vector<XMFLOAT3> corners{{10, 0, 0}, {20, height, 0}, {20, height, 40}, {10, 0, 40}};
    // The two lists hold the same triangles wound in opposite directions, which mustn't matter to
    // the mesh.
    return MakeTriangleMesh(corners, faceDown ? std::vector<std::uint32_t>{0, 1, 2, 0, 2, 3}
                                              : std::vector<std::uint32_t>{0, 2, 1, 0, 3, 2});
}

TEST(NavMesh, FollowsSlopesUpToTheSteepest) {
    for (const auto& [degrees, walkable] : {std::pair{30.0f, true}, {40.0f, true}, {50.0f, false}}) {
        for (const bool faceDown : {false, true}) {
            Level level;
            // Even 50 degrees rise only 0.24 m over a cell of 0.2 m, less than this climb, so it
            // must be the steepness that rules the slope out.
            level.Nav.Settings.AgentClimb = 0.5f;
            level.World.AddCollider({.Shape = CollisionShape::MakeMesh(MakeRamp(degrees, faceDown))});
            level.Build();
            XMFLOAT3 point;
            const float y = 5 * std::tan(degrees * 0.017453292f);
            const NavPolyRef ref = level.Nav.Mesh.FindNearestPoly({15, y, 20}, {0.1f, 0.3f, 0.1f}, &point);
            ASSERT_EQ(ref != kNoNavPoly, walkable) << degrees;
            if (!walkable) continue;
            EXPECT_NEAR(point.y, y, 0.2f);
            // The slope is the rise per metre, which is the tangent of the angle.
            EXPECT_NEAR(level.Nav.Mesh.GetPoly(ref).SlopeX, std::tan(degrees * 0.017453292f), 0.08f);
        }
    }
}

// Too steep to stand on and a little off the ground, but no higher than a step.
TEST(NavMesh, StepsOverARidgeThatIsLowEnough) {
    // The flanks are 0.15 m wide. With a top of 0.3 m they rise 0.18 m, about 50 degrees, which is
    // too steep to stand on, so the agent can only step across. The ridge spans the level, and
    // there is no way round it.
    for (const auto& [height, crosses] : {std::pair{0.3f, true}, {0.8f, false}}) {
        const std::vector<XMFLOAT3> corners{{15, 0.12f, 0},  {15.15f, height, 0},  {15.3f, 0.12f, 0},
                                            {15, 0.12f, 40}, {15.15f, height, 40}, {15.3f, 0.12f, 40}};
        Level level;
        level.World.AddCollider(
            {.Shape = CollisionShape::MakeMesh(MakeTriangleMesh(corners, {{0, 3, 1, 1, 3, 4, 1, 4, 2, 2, 4, 5}}))});
        level.Build();
        EXPECT_EQ(!level.Path({5, 0, 20}, {25, 0, 20}).empty(), crosses) << height;
    }
}

TEST(NavMesh, NeedsRoomAboveTheAgent) {
    Level level;
    level.AddBox({10, 1.5f, 0}, {20, 2, 40}); // Too low to walk under, and a roof to walk on.
    // Its underside is at 2 m, which is just enough room, while 1.5 m above isn't.
    level.AddBox({30, 2.0f, 0}, {35, 2.5f, 40});
    level.Build();
    EXPECT_FALSE(level.IsOnMesh({15, 0, 20}));
    EXPECT_TRUE(level.IsOnMesh({15, 2, 20}));
    EXPECT_TRUE(level.IsOnMesh({32, 0, 20}));
    EXPECT_TRUE(level.IsOnMesh({32, 2.5f, 20}));
    // The low slab spans the level and its roof is too high to climb, so the way is closed both
    // under and over it.
    EXPECT_TRUE(level.Path({5, 0, 20}, {25, 0, 20}).empty());
    EXPECT_FALSE(level.Path({25, 0, 20}, {38, 0, 20}).empty());
}

// Compares floats exactly and in order, so the two meshes must come from the same arithmetic, not
// merely look alike. A failed ASSERT only leaves this function; a caller that has to stop too
// wraps the call in ASSERT_NO_FATAL_FAILURE.
void ExpectSameMesh(const NavMesh& a, const NavMesh& b) {
    ASSERT_EQ(a.Tiles.size(), b.Tiles.size());
    for (std::size_t i = 0; i < a.Tiles.size(); ++i) {
        const NavTile &s = a.Tiles[i], &t = b.Tiles[i];
        ASSERT_EQ(s.Polys.size(), t.Polys.size()) << "tile " << i;
        for (std::size_t k = 0; k < s.Polys.size(); ++k) {
            const NavPoly &p = s.Polys[k], &q = t.Polys[k];
            ASSERT_EQ(std::tie(p.MinX, p.MinZ, p.MaxX, p.MaxZ, p.CenterY, p.SlopeX, p.SlopeZ),
                      std::tie(q.MinX, q.MinZ, q.MaxX, q.MaxZ, q.CenterY, q.SlopeX, q.SlopeZ))
                << "tile " << i << ", polygon " << k;
        }
        for (const auto links : {&NavTile::InternalLinks, &NavTile::ExternalLinks}) {
            ASSERT_EQ((s.*links).size(), (t.*links).size()) << "tile " << i;
            for (std::size_t k = 0; k < (s.*links).size(); ++k) {
                const NavLink &p = (s.*links)[k], &q = (t.*links)[k];
                ASSERT_EQ(std::tie(p.Ref, p.Min, p.Max, p.Side), std::tie(q.Ref, q.Min, q.Max, q.Side));
            }
        }
    }
}

/// Boxes of all sizes, some of them on the lines between cells.
void AddRandomBoxes(Level& level, std::uint32_t seed, int count, const XMFLOAT4& rotation) {
    // The generator's sequence is laid down by the standard, but that of the library's
    // distributions isn't. Working out the numbers by hand keeps a seed's boxes the same
    // everywhere.
    std::mt19937 random(seed);
    const auto number = [&](float low, float high) {
        // The upper 24 bits fit a float exactly and are scaled to a fraction from 0 to just under
        // 1.
        const float value = low + (high - low) * static_cast<float>(random() >> 8) * 0x1p-24f;
        // About one number in three is rounded to a multiple of 0.2, the lines between cells,
        // where rounding errors would show.
        return random() % 3 ? value : std::round(value * 5) * 0.2f;
    };
    for (int i = 0; i < count; ++i) {
        const XMFLOAT3 half{number(0.1f, 3), number(0.05f, 2), number(0.1f, 3)};
        const XMFLOAT3 center{number(-2, 42), number(-1.5f, 3), number(-2, 42)};
        level.World.AddCollider({.Shape = CollisionShape::MakeBox(half), .Position = center, .Rotation = rotation});
    }
}

// Upright boxes skip most of the work, and tiles of nothing else nearly all of it. Turned by half a circle they are the
// same boxes and take the long way.
TEST(NavMesh, UprightBoxesGiveWhatCuttingThemWould) {
    // The seed is the number of boxes as well, so the first round compares bare ground.
    for (std::uint32_t seed = 0; seed < 30; ++seed) {
        Level quick, thorough;
        AddRandomBoxes(quick, seed, static_cast<int>(seed), {0, 0, 0, 1});
        AddRandomBoxes(thorough, seed, static_cast<int>(seed), {0, 1, 0, 0});
        // The ground comes last in both.
        thorough.Nav.Settings.GroundHeight.reset();
        thorough.Nav.Mesh.InitTileGrid(thorough.Nav.Settings);
        // The settings no longer name a ground height here, so the ground is added by hand: a box
        // with its top at 0 that covers the region, turned by half a circle like the others.
        NavBuildInput input = GatherNavColliders(thorough.World, thorough.Nav.Settings);
        const XMFLOAT3 half{20, 1, 20};
        input.Colliders.push_back(
            {CollisionShape::MakeBox(half), {{20, -1, 20}, {0, 1, 0, 0}}, {{0, -2, 0}, {40, 0, 40}}});
        BuildNavMeshTiles(thorough.Nav.Mesh, input, false);
        quick.Build();
        SCOPED_TRACE(seed);
        ASSERT_NO_FATAL_FAILURE(ExpectSameMesh(quick.Nav.Mesh, thorough.Nav.Mesh));
    }
}

TEST(NavMesh, TakesEveryKindOfShape) {
    const auto build = [](const CollisionShape& shape, const Pose& pose) {
        Level level;
        level.World.AddCollider({.Shape = shape, .Position = pose.Position, .Rotation = pose.Rotation});
        level.Build();
        // Moves the mesh out of the level, which ends here; a member would otherwise be copied.
        return std::move(level.Nav.Mesh);
    };
    // Near x = 13 and z = 12 the shapes lie across the tile borders at 12.8 m, so the links
    // between tiles are compared too.
    const Pose turned{{13, 1, 12}, {0, 0.38268343f, 0, 0.92387953f}};

    // Round things count as the boxes around them.
    const CollisionShape box = CollisionShape::MakeBox({2, 2, 2});
    // Turning a sphere changes nothing, so the box it is compared with stays upright.
    ExpectSameMesh(build(CollisionShape::MakeSphere(2), turned), build(box, {turned.Position}));

    // The same cube as `box`, given by its corners and faces. The three lowest bits of i choose
    // the signs of a corner, and every axis gives two faces 2 m from the middle.
    ConvexHull cube{.LocalBounds = {{-2, -2, -2}, {2, 2, 2}}};
    for (int i = 0; i < 8; ++i)
        cube.Vertices.push_back({i & 1 ? 2.0f : -2.0f, i & 2 ? 2.0f : -2.0f, i & 4 ? 2.0f : -2.0f});
    for (const XMFLOAT3& normal : {XMFLOAT3{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
        cube.Planes.push_back({normal, 2});
        cube.Planes.push_back({-normal, 2});
    }
    CollisionShape hull{.Kind = ShapeKind::Hull};
    hull.Hull = std::make_shared<ConvexHull>(cube);
    ExpectSameMesh(build(hull, turned), build(box, turned));

    // Hills as samples and as triangles.
    constexpr int kCount = 12;
    std::vector<float> heights;
    std::vector<XMFLOAT3> corners;
    std::vector<std::uint32_t> indices;
    for (std::uint32_t i = 0; i < kCount * kCount; ++i) {
        const float x = static_cast<float>(i % kCount), z = static_cast<float>(i / kCount);
        heights.push_back(1.5f + 1.5f * std::sin(x) * std::cos(0.7f * z));
        corners.push_back({2 * x, heights.back(), 2 * z});
        // The last column and row have no neighbour to form a square with. Each square is split
        // from corner 0 to corner kCount + 1, as the height field must split it too, or the
        // surfaces would differ between the samples.
        if (i % kCount + 1 < kCount && i / kCount + 1 < kCount)
            for (const std::uint32_t corner : {0, kCount, kCount + 1, 0, kCount + 1, 1}) indices.push_back(i + corner);
    }
    CollisionShape hills{.Kind = ShapeKind::HeightField};
    hills.Heights = std::make_shared<HeightField>(kCount, kCount, 2.0f, heights);
    const NavMesh mesh = build(hills, turned);
    // Guards against an empty comparison: flat ground would give a single polygon here.
    EXPECT_GT(mesh.Tiles[5].Polys.size(), 5u);
    ExpectSameMesh(mesh, build(CollisionShape::MakeMesh(MakeTriangleMesh(corners, indices)), turned));
}

TEST(NavMesh, ItsTilesDontShow) {
    for (std::uint32_t seed = 0; seed < 20; ++seed) {
        Level tiled, whole;
        // 25 cells are 5 m, so this level has eight tiles a side; the other one holds all 200
        // cells in a single tile.
        tiled.Nav.Settings.TileSize = 25;
        whole.Nav.Settings.TileSize = 200;
        for (Level* level : {&tiled, &whole}) {
            AddRandomBoxes(*level, seed, 60, {0, 0, 0, 1});
            AddRandomBoxes(*level, seed + 100, 20, {0, 0.38268343f, 0, 0.92387953f});
            level->Build();
        }
        std::mt19937 random(seed);
        const auto point = [&] {
            // The middle of a cell. On a line between two cells the reach of IsOnMesh would touch
            // both.
            const auto middle = [&] { return 0.2f * static_cast<float>(random() % 200) + 0.1f; };
            return XMFLOAT3{middle(), 0, middle()};
        };
        for (int i = 0; i < 200; ++i) {
            const XMFLOAT3 from = point(), to = point();
            ASSERT_EQ(tiled.IsOnMesh(from), whole.IsOnMesh(from)) << seed << ": " << from.x << ", " << from.z;
            if (!tiled.IsOnMesh(from) || !tiled.IsOnMesh(to)) continue;
            ASSERT_EQ(tiled.Path(from, to).empty(), whole.Path(from, to).empty()) << seed;
        }
    }
}

TEST(NavMesh, RemembersWhatItWasBuiltFrom) {
    Level level;
    const ColliderId gone = level.AddBox({1, 0, 1}, {2, 1, 2});
    const ColliderId wall = level.AddBox({10, 0, 10}, {12, 3, 12}),
                     prop = level.AddBox({0, 0, 0}, {1, 1, 1}, kLayerProps);
    // The first crosses the region's edge at x = 40 and the second lies wholly outside. Both are
    // remembered, but neither counts as inside.
    const ColliderId across = level.AddBox({38, 0, 5}, {41, 1, 6}), far = level.AddBox({90, 0, 5}, {91, 1, 6});
    level.AddBox({20, 0, 20}, {21, 1, 21}, kLayerHitboxes);
    level.World.RemoveCollider(gone);
    level.Build();
    // Moves the wall after the build. The source has to keep the old place until the next build,
    // or nobody could tell that the mesh is out of date.
    level.World.SetColliderPose(wall, {.Position = {30, 1.5f, 30}});

    const auto& sources = level.Nav.Sources;
    ASSERT_EQ(sources.size(), 4);
    const ColliderId expected[] = {wall, prop, across, far};
    for (std::size_t i = 0; i < sources.size(); ++i) {
        EXPECT_EQ(sources[i].Collider, expected[i]);
        EXPECT_EQ(sources[i].IsInside, i < 2) << i;
        EXPECT_EQ(sources[i].Build, 1);
    }
    EXPECT_EQ(sources[0].Placement.Position, (XMFLOAT3{11, 1.5f, 11})) << "as it stood";

    level.Build();
    EXPECT_EQ(level.Nav.Sources[0].Placement.Position, (XMFLOAT3{30, 1.5f, 30}));
    EXPECT_EQ(level.Nav.Sources[0].Build, 2);
}

TEST(NavMesh, IsTheSameForAnyNumberOfWorkers) {
    Level alone, shared;
    for (Level* level : {&alone, &shared}) AddRandomBoxes(*level, 5, 60, {0, 0.38268343f, 0, 0.92387953f});
    // The first mesh is built without workers and the second with seven. The last Stop leaves none
    // behind for later tests.
    JobSystem::Stop();
    alone.Build();
    JobSystem::Start(7);
    shared.Build();
    JobSystem::Stop();
    ExpectSameMesh(alone.Nav.Mesh, shared.Nav.Mesh);
    EXPECT_EQ(alone.Path({1, 0, 1}, {39, 0, 39}).size(), shared.Path({1, 0, 1}, {39, 0, 39}).size());
}

TEST(NavMesh, FindsTheNearestPointInTheBox) {
    Level level;
    level.AddBox({10, 0, 10}, {20, 4, 20});
    level.Build();
    // These values show that a failed search leaves the point untouched.
    XMFLOAT3 point{7, 7, 7};
    // The search box lies wholly within the building, below its roof and above the ground, so
    // there is nothing to find.
    EXPECT_EQ(level.Nav.Mesh.FindNearestPoly({15, 1.5f, 15}, {2, 0.5f, 2}, &point), kNoNavPoly);
    EXPECT_EQ(point.x, 7);
    EXPECT_EQ(level.Nav.Mesh.FindNearestPoly({-9, 0, 5}, {5, 5, 5}), kNoNavPoly);
    EXPECT_EQ(level.Nav.Mesh.FindNearestPoly({NAN, 0, 5}, {5, 5, 5}), kNoNavPoly);
    // The box reaches from x = 8 to 14. The nearest mesh in it ends 0.4 m before the wall at 10,
    // and z needs no change.
    ASSERT_NE(level.Nav.Mesh.FindNearestPoly({11, 0, 15}, {3, 2, 3}, &point), kNoNavPoly);
    EXPECT_NEAR(point.x, 9.6f, 0.21f);
    EXPECT_FLOAT_EQ(point.z, 15);
    EXPECT_FALSE(level.Nav.Mesh.IsValidPolyRef(kNoNavPoly));
    EXPECT_FALSE(level.Nav.Mesh.IsValidPolyRef(0x3FFF));
}

} // namespace
} // namespace Engine
