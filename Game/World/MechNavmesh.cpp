/*
 * Builds the walkable mesh for one mech class from the collision world, then answers questions
 * about points and ways on it. Places from outside go through Snap first, and HasWay searches
 * between two snapped points.
 */
#include "World/MechNavmesh.h"

#include "Mech/GameLog.h"
#include "Mech/MechClass.h"

void MechNavmesh::Build(const Engine::CollisionWorld& world, float halfExtent, const MechClass& mechClass) {
    constexpr float kBorder = 20; // metres: the last tiles reach past the map
    m_Navigation = {};
    Engine::NavMeshSettings& settings = m_Navigation.Settings;
    const float extent = halfExtent + kBorder;
    settings.BoundsMin = {-extent, -2, -extent};
    settings.BoundsMax = {extent, mechClass.Height + 8, extent};
    settings.GroundHeight = 0;
    settings.CellSize = 1; // A mech doesn't thread needles, and maps are large.
    // The mesh ends this far from walls, so the extra 1.5 m keep a mech's paths clear of them.
    settings.AgentRadius = mechClass.Radius() + 1.5f;
    settings.AgentHeight = mechClass.Height;
    settings.AgentClimb = mechClass.StepOverHeight;
    settings.MaxSlopeDegrees = mechClass.MaxSlope;

    m_Summary = m_Navigation.Build(world);
    LogGame("Navmesh for the {} mech: {} tiles, {} polygons, {:.1f} ms (agent radius {:.1f} m, climb {:.1f} m)",
            mechClass.Name, m_Summary.Tiles, m_Summary.Polygons, m_Summary.Milliseconds, settings.AgentRadius,
            settings.AgentClimb);
}

std::optional<DirectX::XMFLOAT3> MechNavmesh::Snap(const DirectX::XMFLOAT3& point, float reach) const {
    if (!IsBuilt()) return point;
    DirectX::XMFLOAT3 nearest = point;
    // Only the sideways reach varies: up and down it stays 2, so a place high above the mesh finds
    // nothing even with NearestGoal's 80.
    if (m_Navigation.Mesh.FindNearestPoly(point, {reach, 2, reach}, &nearest) == Engine::kNoNavPoly)
        return std::nullopt;
    return nearest;
}

bool MechNavmesh::HasWay(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to) {
    const auto start = NearestPoint(from), end = NearestPoint(to);
    std::vector<DirectX::XMFLOAT3> way;
    bool partial = false;
    // A partial path stops short of the goal, so it counts as no way.
    return start && end && m_Navigation.FindPath(*start, *end, way, &partial) && !partial;
}
