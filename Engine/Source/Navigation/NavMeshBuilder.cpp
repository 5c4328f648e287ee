/*
 * Turns the solid things of a region into a linked navigation mesh. Colliders are first copied out
 * of the world, and the tiles are then built from that copy, each on its own, possibly on several
 * threads. Afterwards one thread moves them into a fresh mesh, completes their references and
 * links them, and the caller's mesh is replaced at the end.
 */
#include "Navigation/NavMeshBuilder.h"

#include "Core/ParallelFor.h"

#include <chrono>

namespace Engine {

using DirectX::XMFLOAT3;

NavBuildInput GatherNavColliders(const CollisionWorld& world, const NavMeshSettings& settings) {
    const Bounds region{settings.BoundsMin, settings.BoundsMax};
    NavBuildInput input;
    world.ForEachInBox(region, [&](std::uint32_t, const ColliderDesc& collider) {
        // The layer's low five bits choose the bit of the mask: layer 33 tests bit 1.
        if (!(settings.LayerMask >> (collider.Layer & 31) & 1)) return;
        const Bounds box = collider.Shape.WorldBounds(collider.GetPose());
        if (box.Overlaps(region)) input.Colliders.push_back({collider.Shape, collider.GetPose(), box});
    });

    // The ground is a box from the region's floor up to the ground height: floor -10 and height 2
    // give a half height of 6 and a middle at -4. Ground at or below the floor adds nothing.
    if (settings.GroundHeight && *settings.GroundHeight > region.Min.y) {
        const XMFLOAT3 half{0.5f * (region.Max.x - region.Min.x), 0.5f * (*settings.GroundHeight - region.Min.y),
                            0.5f * (region.Max.z - region.Min.z)};
        const Pose pose{.Position = {region.Min.x + half.x, region.Min.y + half.y, region.Min.z + half.z}};
        const CollisionShape ground = CollisionShape::MakeBox(half);
        if (ground.IsValid()) input.Colliders.push_back({ground, pose, ground.WorldBounds(pose)});
    }
    return input;
}

NavBuildSummary BuildNavMeshTiles(NavMesh& mesh, const NavBuildInput& input, bool useJobs) {
    const auto start = std::chrono::steady_clock::now();
    const std::size_t count = mesh.Tiles.size();
    if (count == 0) return {};
    // Each tile has its own slot in both arrays, so jobs never write to the same element.
    std::vector<NavTile> tiles(count);
    std::vector<NavTileStats> stats(count);
    const auto build = [&](int first, int end) {
        for (int i = first; i < end; ++i) {
            const auto tile = static_cast<std::uint32_t>(i);
            tiles[i] = BuildNavMeshTile(mesh, input, tile % mesh.TilesX, tile / mesh.TilesX, &stats[i]);
        }
    };
    if (useJobs)
        ParallelFor("NavMesh tiles", static_cast<int>(count), 1, build);
    else
        build(0, static_cast<int>(count));

    NavBuildSummary summary{.Tiles = count};
    for (const NavTileStats& tile : stats) {
        summary.Polygons += tile.Polygons;
        summary.Triangles += tile.Triangles;
        summary.CompactSpans += tile.CompactSpans;
    }

    // The new mesh takes the old one's place as a whole.
    NavMesh built;
    built.InitTileGrid(mesh.Settings);
    built.OffMeshLinks = std::move(mesh.OffMeshLinks);
    for (std::uint32_t i = 0; i < count; ++i) {
        // Until here a link holds a bare polygon number; the tile's number goes into the bits
        // above it.
        for (NavLink& link : tiles[i].InternalLinks) link.Ref |= i << kNavPolyBits;
        built.Tiles[i] = std::move(tiles[i]);
    }
    built.SnapOffMeshLinks();
    for (std::uint32_t i = 0; i < count; ++i) built.ConnectTile(i);
    mesh = std::move(built);

    summary.Milliseconds = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    return summary;
}

} // namespace Engine
