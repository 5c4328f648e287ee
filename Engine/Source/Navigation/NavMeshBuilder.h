#pragma once

#include "Navigation/NavMesh.h"
#include "Physics/CollisionWorld.h"

#include <cstdint>
#include <vector>

namespace Engine {

/// The solid things that a mesh is built from, copied so that the world may go on.
struct NavBuildInput {
    struct Collider {
        CollisionShape Shape;
        Pose Placement;
        Bounds Box;
    };
    std::vector<Collider> Colliders;
};

/// The colliders inside the region and on the layers of the settings, and the ground when they name one.
NavBuildInput GatherNavColliders(const CollisionWorld& world, const NavMeshSettings& settings);

struct NavTileStats {
    std::uint64_t Triangles = 0, Spans = 0, CompactSpans = 0, Polygons = 0;
    double Milliseconds = 0;
};

/// Builds one tile without its links to others. References in it are indices of polygons.
NavTile BuildNavMeshTile(const NavMesh& mesh, const NavBuildInput& input, std::uint32_t column, std::uint32_t row,
                         NavTileStats* stats = nullptr);

struct NavBuildSummary {
    double Milliseconds = 0;
    std::uint64_t Tiles = 0, Polygons = 0, Triangles = 0, CompactSpans = 0;
};

/// Builds every tile of the mesh's grid, on all workers when jobs may be used, and links them. The result doesn't
/// depend on the workers. Off-mesh links stay.
NavBuildSummary BuildNavMeshTiles(NavMesh& mesh, const NavBuildInput& input, bool useJobs);

} // namespace Engine
