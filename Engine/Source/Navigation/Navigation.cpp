/*
 * Builds the mesh from the colliders of a world and finds paths on it. A build also records which
 * colliders it saw and puts the agents back on the mesh, since the polygons they refer to may have
 * changed. A path query snaps both ends to polygons, searches a corridor between them and turns it
 * into corners. The search nodes and the corridor are members that every query overwrites.
 */
#include "Navigation/Navigation.h"

#include "Core/JobSystem.h"

#include <algorithm>
#include <numeric>

namespace Engine {

using DirectX::XMFLOAT3;

NavBuildSummary Navigation::Build(const CollisionWorld& world) {
    if (Mesh.TilesX == 0) Mesh.InitTileGrid(Settings);
    const NavBuildInput input = GatherNavColliders(world, Settings);
    const NavBuildSummary summary = BuildNavMeshTiles(Mesh, input, JobSystem::ThreadCount() > 0);
    LastBuildMilliseconds = summary.Milliseconds;
    RememberSources(world);

    // A full build changes every tile. The indices must ascend, because ResnapAgents searches them
    // by halves.
    std::vector<std::uint32_t> all(Mesh.Tiles.size());
    std::iota(all.begin(), all.end(), 0u);
    ResnapAgents(all);
    return summary;
}

bool Navigation::FindPath(const XMFLOAT3& start, const XMFLOAT3& end, std::vector<XMFLOAT3>& path, bool* partial) {
    // Emptied before anything can fail, so a caller never finds the corners of an earlier path.
    path.clear();
    if (partial) *partial = false;
    constexpr XMFLOAT3 kReach{2, 2, 2};
    XMFLOAT3 from, to;
    const NavPolyRef first = Mesh.FindNearestPoly(start, kReach, &from);
    const NavPolyRef last = Mesh.FindNearestPoly(end, kReach, &to);
    if (first == kNoNavPoly || last == kNoNavPoly) return false;

    const NavPathResult result = FindPolyPath(m_Nodes, Mesh, first, last, from, to, m_Corridor);
    if (result == NavPathResult::None) return false;
    StraightenPath(Mesh, from, to, m_Corridor, path);
    SkipNeedlessCorners(Mesh, from, path);
    if (partial) *partial = result == NavPathResult::Partial;
    return !path.empty();
}

void Navigation::RememberSources(const CollisionWorld& world) {
    const XMFLOAT3 &low = Settings.BoundsMin, &high = Settings.BoundsMax;
    ++BuildCount;
    Sources.clear();
    for (std::uint32_t i = 0; i < world.Colliders().size(); ++i) {
        const ColliderDesc& collider = world.Colliders()[i];
        // Bit n of the mask stands for layer n: a mask of 5 takes layers 0 and 2. The & 31 keeps
        // the shift within 32 bits.
        if (!collider.IsLive() || !(Settings.LayerMask >> (collider.Layer & 31) & 1)) continue;
        const Bounds box = collider.Shape.WorldBounds(collider.GetPose());
        const bool isInside = box.Min.x >= low.x && box.Min.y >= low.y && box.Min.z >= low.z && box.Max.x <= high.x &&
                              box.Max.y <= high.y && box.Max.z <= high.z;
        Sources.push_back({world.GetColliderId(i), collider.GetPose(), box, isInside, BuildCount});
    }
}

void Navigation::ResnapAgents(std::span<const std::uint32_t> changedTiles) {
    const auto isStale = [&](NavPolyRef ref) {
        // The upper bits of a reference are its tile. In a rebuilt tile the same number may mean
        // another polygon, so the reference counts as stale even if it still looks valid.
        return std::binary_search(changedTiles.begin(), changedTiles.end(), ref >> kNavPolyBits) ||
               !Mesh.IsValidPolyRef(ref);
    };
    for (NavAgent& agent : Agents) {
        if (!agent.Active) continue;
        if (isStale(agent.Poly)) {
            // Wide agents search farther: a radius of 0.35 stays at 2, a radius of 1 gives 4. The
            // position itself moves to the point found.
            const float reach = std::max(2.0f, 4 * agent.Radius);
            agent.Poly =
                Mesh.FindNearestPoly(agent.Position, {reach, std::max(2.0f, agent.Height), reach}, &agent.Position);
        }
        if (agent.TargetPoly != kNoNavPoly && isStale(agent.TargetPoly))
            agent.TargetPoly = Mesh.FindNearestPoly(agent.Target, {2, 3, 2}, &agent.Target);

        const bool touched = std::any_of(agent.Corridor.begin(), agent.Corridor.end(), [&](NavPolyRef ref) {
            return ref != kNoNavPoly &&
                   std::binary_search(changedTiles.begin(), changedTiles.end(), ref >> kNavPolyBits);
        });
        // Comes after the target was snapped, so an agent whose target has no polygon any more
        // doesn't ask for a new way.
        if (touched || agent.ReplanOnRebuild)
            agent.ReplanRequested = agent.TargetPoly != kNoNavPoly && agent.State == NavAgent::Status::Walking;
        if (agent.ReplanRequested) agent.Corridor.clear();
    }
}

} // namespace Engine
