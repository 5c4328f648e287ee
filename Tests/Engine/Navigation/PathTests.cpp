/*
 * Finds ways over built meshes and checks their length, their corners and how they end, with and
 * without off-mesh links. Two tests go below Navigation::FindPath and call StraightenPath and
 * FindPolyPath themselves, to see broken corridors and a full node pool. The agent tests rebuild
 * the mesh under agents that hold references into the old one. The last two judge paths from
 * outside, by a plain grid search and by casting boxes through the world.
 */
#include "Level.h"

#include "Core/Paths.h"
#include "Scene/SceneColliders.h"
#include "Scene/SceneFile.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cmath>
#include <queue>
#include <random>

namespace Engine {
namespace {

TEST(Path, GoesStraightOverOpenGround) {
    Level level;
    level.Build();
    // The ends lie in other tiles than the start, so the paths cross several polygons and still
    // mustn't bend at their borders.
    for (const XMFLOAT3& end : {XMFLOAT3{3, 0, 4}, XMFLOAT3{38, 0, 3}, XMFLOAT3{30, 0, 38}, XMFLOAT3{38, 0, 21}}) {
        const std::vector<XMFLOAT3> path = level.Path({2, 0, 3}, end);
        ASSERT_GE(path.size(), 2u);
        EXPECT_NEAR(PathLength(path), Length(end - XMFLOAT3{2, 0, 3}), 0.1f) << end.x << ", " << end.z;
    }
}

// Allows for one cell of 0.2 m along both axes and ignores the height.
MATCHER_P2(HasCorner, x, z, "") {
    return std::any_of(arg.begin(), arg.end(),
                       [&](const XMFLOAT3& p) { return std::fabs(p.x - x) < 0.21f && std::fabs(p.z - z) < 0.21f; });
}

TEST(Path, TurnsAtTheCornersOfAWall) {
    Level level;
    // The wall leaves a gap only from x = 30 to 40.
    level.AddBox({0, 0, 19}, {30, 3, 21});
    level.Build();
    const std::vector<XMFLOAT3> path = level.Path({10, 0, 10}, {10, 0, 30});
    // The corners lie 0.4 m off the wall's end. It is 20.4 m across and 8.6 m along to the first,
    // 2.8 m to the second and the same way back: about 47 m, with 5 % to spare.
    EXPECT_LT(PathLength(path), 1.05f * (2 * std::hypot(20.4f, 8.6f) + 2.8f));
    EXPECT_THAT(path, HasCorner(30.4f, 18.6f));
    EXPECT_THAT(path, HasCorner(30.4f, 21.4f));
}

TEST(Path, SaysWhenItEndsShort) {
    Level level;
    // Path and flag start with leftovers, to show that a failed search clears both.
    std::vector<XMFLOAT3> path{{1, 2, 3}};
    bool partial = true;
    EXPECT_FALSE(level.Nav.FindPath({5, 0, 5}, {6, 0, 6}, path, &partial)); // Nothing is built.
    EXPECT_TRUE(path.empty());
    EXPECT_FALSE(partial);

    level.AddBox({0, 0, 19}, {40, 3, 21});
    level.Build();
    // A way that ends short still returns true; only the flag tells it from a whole one.
    EXPECT_TRUE(level.Nav.FindPath({10, 0, 10}, {12, 0, 30}, path, &partial));
    EXPECT_TRUE(partial);
    EXPECT_FLOAT_EQ(path.back().x, 12); // As near as one can get.
    // The wall's face is at z = 19, and the mesh ends 0.4 m before it.
    EXPECT_NEAR(path.back().z, 18.6f, 0.21f);
    // A start that isn't near the mesh is a failure and not a partial way, so the flag is cleared
    // again.
    EXPECT_FALSE(level.Nav.FindPath({10, 2.5f, 10}, {12, 0, 15}, path, &partial)); // Too high up.
    EXPECT_FALSE(partial);
}

TEST(Path, TakesOffMeshLinks) {
    Level level;
    level.AddBox({0, 0, 19}, {40, 3, 21});
    level.Build();
    // The wall closes the level from side to side, so the link is the only way across.
    level.Nav.Mesh.AddOffMeshLink({.Start = {30, 0, 17}, .End = {30, 0, 23}, .Bidirectional = false});
    for (int build = 0; build < 2; ++build) {
        const std::vector<XMFLOAT3> path = level.Path({10, 0, 10}, {10, 0, 30});
        EXPECT_THAT(path, HasCorner(30, 17)) << build;
        EXPECT_TRUE(!path.empty() && path.back().z == 30);
        EXPECT_TRUE(level.Path({10, 0, 30}, {10, 0, 10}).empty()); // One way only.
        level.Build();                                             // The link stays.
    }
}

TEST(Path, PassesOverACheapLinkThatLeadsNowhereNew) {
    Level level;
    level.Build();
    // The first tile reaches to 12.8 m, so both ends lie in its one polygon. The link is cheap,
    // but using it mustn't bend the straight way of 37 m.
    level.Nav.Mesh.AddOffMeshLink({.Start = {2, 0, 2}, .End = {11, 0, 2}, .CostScale = 0.1f}); // In one polygon.
    EXPECT_NEAR(PathLength(level.Path({1, 0, 1}, {38, 0, 1})), 37, 0.1f);
}

TEST(Path, TakesALinkOnlyWhereItIsWorthItsCost) {
    // Over the link the way is 7 + 6 + 7 = 20 m, round the wall about 47 m, so a limit of 25 m
    // tells them apart. At a scale of 20 the way round must win.
    for (const auto& [scale, jumps] : {std::pair{1.0f, true}, {20.0f, false}}) {
        Level level;
        level.AddBox({0, 0, 19}, {30, 3, 21});
        level.Build();
        level.Nav.Mesh.AddOffMeshLink({.Start = {10, 0, 17}, .End = {10, 0, 23}, .CostScale = scale});
        EXPECT_EQ(PathLength(level.Path({10, 0, 10}, {10, 0, 30})) < 25, jumps) << scale;
    }
}

TEST(Path, EndsWhereItsCorridorBreaks) {
    Level level;
    level.Build();
    const NavMesh& mesh = level.Nav.Mesh;
    const NavPolyRef first = mesh.FindNearestPoly({5, 0, 5}, {1, 1, 1}),
                     second = mesh.FindNearestPoly({18, 0, 5}, {1, 1, 1});
    std::vector<XMFLOAT3> waypoints;
    // The third reference names no polygon. The way then ends in the last good one, whose middle
    // is at 19.2 m since the tile runs from 12.8 to 25.6, and the result is the number of
    // waypoints.
    EXPECT_EQ(StraightenPath(mesh, {5, 0, 5}, {39, 0, 5}, {first, second, 0x1234567}, waypoints), 1u);
    EXPECT_NEAR(waypoints[0].x, 19.2f, 0.01f); // The middle of the second.
    EXPECT_EQ(StraightenPath(mesh, {5, 0, 5}, {39, 0, 5}, {}, waypoints), 0u);

    NavNodePool pool(64);
    // Filled beforehand, to show that a search from an invalid polygon empties it.
    std::vector<NavPolyRef> corridor{1};
    EXPECT_EQ(FindPolyPath(pool, mesh, kNoNavPoly, first, {}, {}, corridor), NavPathResult::None);
    EXPECT_TRUE(corridor.empty());
}

TEST(Path, AFullPoolStillLeadsTowardsTheEnd) {
    Level level;
    // Tiles of 8 cells are 1.6 m wide, which makes 25 * 25 = 625 polygons. A pool of 16 nodes runs
    // out long before the end.
    level.Nav.Settings.TileSize = 8;
    level.Build();
    NavNodePool pool(16);
    std::vector<NavPolyRef> corridor;
    const NavMesh& mesh = level.Nav.Mesh;
    const XMFLOAT3 start{2, 0, 2}, end{38, 0, 30};
    EXPECT_EQ(FindPolyPath(pool, mesh, mesh.FindNearestPoly(start, {1, 1, 1}), mesh.FindNearestPoly(end, {1, 1, 1}),
                           start, end, corridor),
              NavPathResult::Partial);
    // The corridor must lead some way towards the end and not just name the start.
    EXPECT_GT(corridor.size(), 3u);
}

TEST(Agents, FollowANewMesh) {
    Level level;
    level.Build();
    const auto makeAgent = [&](NavAgent::Status state) {
        NavAgent agent{.Position = {10, 0, 10}, .Target = {30, 0, 30}, .State = state, .Active = true};
        // These references belong to the mesh as it is now. The build below replaces it, so agents
        // have to be given new ones.
        agent.Poly = level.Nav.Mesh.FindNearestPoly(agent.Position, {1, 1, 1});
        agent.TargetPoly = level.Nav.Mesh.FindNearestPoly(agent.Target, {1, 1, 1});
        agent.Corridor = {agent.Poly, agent.TargetPoly};
        return agent;
    };
    level.Nav.Agents = {makeAgent(NavAgent::Status::Walking), makeAgent(NavAgent::Status::Arrived)};
    level.AddBox({9, 0, 9}, {10.5f, 3, 12}); // On top of them.
    level.Build();
    for (const NavAgent& agent : level.Nav.Agents) {
        EXPECT_TRUE(level.IsOnMesh(agent.Position));
        // The box ends at x = 10.5 and the mesh starts 0.4 m further on. That is the nearest free
        // ground: 0.9 m away, against 1.4 m on the other near sides.
        EXPECT_NEAR(agent.Position.x, 10.9f, 0.21f);
        EXPECT_TRUE(level.Nav.Mesh.IsValidPolyRef(agent.TargetPoly));
    }
    // Only the walking agent needs a new way, so its corridor is dropped. The one that has arrived
    // keeps its own.
    EXPECT_TRUE(level.Nav.Agents[0].ReplanRequested);
    EXPECT_TRUE(level.Nav.Agents[0].Corridor.empty());
    EXPECT_FALSE(level.Nav.Agents[1].ReplanRequested);
    EXPECT_EQ(level.Nav.Agents[1].Corridor.size(), 2u);
}

TEST(Agents, PlanAnewAfterABuildThatLeftTheirWayAloneOnlyWhenAsked) {
    Level level;
    level.Build();
    // The agents differ only in ReplanOnRebuild. Nothing in the world changes between the builds,
    // so a new plan can come only from that wish.
    for (const bool wants : {false, true}) {
        NavAgent agent{.Position = {10, 0, 10}, .Target = {30, 0, 30}, .ReplanOnRebuild = wants};
        agent.TargetPoly = level.Nav.Mesh.FindNearestPoly(agent.Target, {1, 1, 1});
        agent.State = NavAgent::Status::Walking;
        agent.Active = true;
        level.Nav.Agents.push_back(agent);
    }
    level.Build();
    EXPECT_FALSE(level.Nav.Agents[0].ReplanRequested);
    EXPECT_TRUE(level.Nav.Agents[1].ReplanRequested);
}

// ---- The reference: a search over a fine grid of points that keep their distance from every wall ----

struct Wall {
    float MinX, MinZ, MaxX, MaxZ;

    // Along an axis the distance is 0 between the edges and positive beyond them. A point 3 m past
    // one side and 4 m past another is 5 m away; one inside is at 0.
    float Distance(float x, float z) const {
        return std::hypot(std::max({MinX - x, x - MaxX, 0.0f}), std::max({MinZ - z, z - MaxZ, 0.0f}));
    }
};

/// The length of the shortest way over neighbouring points, diagonals included; infinite without one.
float SearchGrid(const std::vector<Wall>& walls, float radius, const XMFLOAT3& from, const XMFLOAT3& to) {
    constexpr int kSize = 201; // 0.2 m apart.
    constexpr float kStep = 0.2f;
    std::vector<char> isFree(kSize * kSize);
    for (int i = 0; i < kSize * kSize; ++i) {
        const float x = kStep * static_cast<float>(i % kSize), z = kStep * static_cast<float>(i / kSize);
        // The region's border counts as a wall. This also keeps the outermost points blocked for
        // any positive radius, on which the neighbour step below relies.
        isFree[i] = std::min({x, z, 40 - x, 40 - z}) >= radius;
        for (const Wall& wall : walls) isFree[i] &= wall.Distance(x, z) >= radius;
    }
    const auto at = [&](const XMFLOAT3& p) {
        return static_cast<int>(std::lround(p.x / kStep)) + static_cast<int>(std::lround(p.z / kStep)) * kSize;
    };
    std::vector<float> cost(kSize * kSize, INFINITY);
    // The queue hands out its largest entry first, so costs are stored negated to get the
    // cheapest.
    std::priority_queue<std::pair<float, int>> open;
    // A blocked start opens nothing, and the result stays infinite, as it does for a blocked end.
    if (isFree[at(from)]) open.emplace(-0.0f, at(from)), cost[at(from)] = 0;
    while (!open.empty()) {
        const auto [total, i] = open.top();
        open.pop();
        // A point may be queued several times as its cost falls; entries that have since been
        // beaten are skipped.
        if (-total > cost[i]) continue;
        for (int dz = -1; dz <= 1; ++dz) {
            for (int dx = -1; dx <= 1; ++dx) {
                const int next = i + dx + dz * kSize; // Free points never lie on the edge.
                const float through = cost[i] + kStep * std::hypot(static_cast<float>(dx), static_cast<float>(dz));
                // The step to the point itself costs nothing extra and is dropped by >=.
                if (!isFree[next] || through >= cost[next]) continue;
                cost[next] = through;
                open.emplace(-through, next);
            }
        }
    }
    return cost[at(to)];
}

TEST(Path, AgreesWithASearchOverAGrid) {
    int found = 0, blocked = 0;
    for (std::uint32_t seed = 0; seed < 12; ++seed) {
        std::mt19937 random(seed);
        const auto number = [&](float low, float high) {
            return low + (high - low) * static_cast<float>(random() >> 8) * 0x1p-24f;
        };
        Level level;
        // Lies between the two radii that the grid is searched with, 0.5 and 1.0 m.
        level.Nav.Settings.AgentRadius = 0.6f;
        std::vector<Wall> walls;
        for (int i = 0; i < 44; ++i) {
            const bool alongX = random() % 2;
            const float x = number(0, 40), z = number(0, 40), length = number(4, 14);
            walls.push_back({x, z, x + (alongX ? length : 0.5f), z + (alongX ? 0.5f : length)});
            level.AddBox({walls.back().MinX, 0, walls.back().MinZ}, {walls.back().MaxX, 3, walls.back().MaxZ});
        }
        level.Build();

        for (int i = 0; i < 5; ++i) {
            const XMFLOAT3 from{number(1, 39), 0, number(1, 39)}, to{number(1, 39), 0, number(1, 39)};
            // The mesh rounds to whole cells: what fits a wider agent must have a way, what stops a slimmer one
            // mustn't.
            const float wide = SearchGrid(walls, 1.0f, from, to), slim = SearchGrid(walls, 0.5f, from, to);
            if (!level.IsOnMesh(from) || !level.IsOnMesh(to)) continue;
            // From here on only pairs with both ends on the mesh count; the others have no way by
            // definition and would prove nothing.
            const std::vector<XMFLOAT3> path = level.Path(from, to);
            SCOPED_TRACE(fmt::format("seed {}, path {}", seed, i));
            ASSERT_TRUE(!path.empty() || !std::isfinite(wide));
            ASSERT_TRUE(path.empty() || std::isfinite(slim));
            ++(path.empty() ? blocked : found);
            if (path.empty()) continue;

            // Hardly longer than the grid's, and never through a wall.
            EXPECT_LT(PathLength(path), 1.02f * wide + 0.5f);
            for (std::size_t k = 1; k < path.size(); ++k) {
                const XMFLOAT3 way = path[k] - path[k - 1];
                // Samples a leg about every 0.1 m. The lower bound of 0.1 avoids a division by
                // zero for two equal corners.
                for (float t = 0; t <= 1; t += 0.1f / std::max(0.1f, Length(way))) {
                    const XMFLOAT3 point = path[k - 1] + way * t;
                    // The agent's radius is 0.6 m; one cell of 0.2 m is allowed for rounding.
                    for (const Wall& wall : walls) ASSERT_GT(wall.Distance(point.x, point.z), 0.4f);
                }
            }
        }
    }
    // Makes sure that the random walls gave both outcomes often enough for the checks above to
    // mean something.
    EXPECT_GT(found, 15);
    EXPECT_GE(blocked, 3);
}

// ---- The game's own ground ----

TEST(Path, LeadsAMechAcrossTheProvingGround) {
    Level level;
    Scene scene;
    ASSERT_TRUE(LoadSceneFile(FindAssetPath("Scenes/ProvingGround.scene.json"), scene));
    SceneColliders().Sync(scene, level.World);
    constexpr float kRadius = 2.5f, kClimb = 1.8f, kHalf = 600;
    level.Nav.Settings = {.BoundsMin = {-kHalf, -2, -kHalf},
                          .BoundsMax = {kHalf, 20, kHalf},
                          .CellSize = 1,
                          .AgentRadius = kRadius + 1.5f,
                          .AgentHeight = 12,
                          .AgentClimb = kClimb,
                          .GroundHeight = 0};
    level.Build();

    // Whether an upright box gets along at a height.
    const auto isFree = [&](float halfWidth, float height, const XMFLOAT3& from, const XMFLOAT3& to) {
        // The box is 10 m tall and its underside hangs 0.1 m above the given height, so it doesn't
        // catch on a floor there.
        const XMFLOAT3 start{from.x, height + 5.1f, from.z}, way{to.x - from.x, 0, to.z - from.z};
        return !level.World.ShapeCast(CollisionShape::MakeBox({halfWidth, 5, halfWidth}), {start}, way, Length(way),
                                      {.LayerMask = level.Nav.Settings.LayerMask});
    };
    std::mt19937 random(1);
    const auto point = [&] {
        // Up to 590 m to either side, which stays within the region's 600 m.
        const auto number = [&] { return 1180 * (static_cast<float>(random() >> 8) * 0x1p-24f - 0.5f); };
        const float x = number();
        return XMFLOAT3{x, 0, number()};
    };
    int detours = 0;
    for (int i = 0; i < 1000; ++i) {
        const XMFLOAT3 from = point(), to = point();
        if (!level.IsOnMesh(from) || !level.IsOnMesh(to)) continue;
        SCOPED_TRACE(fmt::format("{}, {} to {}, {}", from.x, from.z, to.x, to.z));
        const std::vector<XMFLOAT3> path = level.Path(from, to), back = level.Path(to, from);
        ASSERT_FALSE(path.empty() || back.empty());
        // At the height of the climb, what the mech can step onto doesn't block the box. Its
        // corners reach 0.7 * sqrt(2), about 0.99 of the radius, so the box stays within the
        // mech's circle.
        for (std::size_t k = 1; k < path.size(); ++k) ASSERT_TRUE(isFree(0.7f * kRadius, kClimb, path[k - 1], path[k]));

        // With nothing near the straight line, that is the way.
        const float straight = Length(to - from), length = PathLength(path);
        ASSERT_NEAR(length, PathLength(back), 0.01f * straight + 1);
        // A strip 13 m wide, tested right above the ground so that low things count too. When it
        // is clear, the path must be just its start and end.
        const bool isOpen = isFree(2 * kRadius + 1.5f, 0, from, to);
        ASSERT_TRUE(path.size() == 2 || !isOpen) << length << " for " << straight;
        // No detour on this ground should be longer than a fifth of the straight way plus 30 m.
        ASSERT_LT(length, 1.2f * straight + 30);
        detours += !isOpen;
    }
    // Without enough pairs that have something in the way, the test would only show straight
    // lines.
    EXPECT_GT(detours, 50);
}

} // namespace
} // namespace Engine
