#pragma once

#include "Navigation/Navigation.h"

#include <optional>

struct MechClass;

/// The ways of one mech class through the map: as wide as it is, over what it steps over.
class MechNavmesh {
public:
    /// Replaces an earlier mesh. The map reaches from -halfExtent to halfExtent.
    void Build(const Engine::CollisionWorld& world, float halfExtent, const MechClass& mechClass);
    bool IsBuilt() const { return !m_Navigation.Mesh.Tiles.empty(); }

    /// The walkable point nearest to one that lies up to so many metres off the mesh. Before a mesh is built every
    /// point will do.
    std::optional<DirectX::XMFLOAT3> Snap(const DirectX::XMFLOAT3& point, float reach) const;
    /// An end for a path search: both must be on the mesh.
    std::optional<DirectX::XMFLOAT3> NearestPoint(const DirectX::XMFLOAT3& point) const { return Snap(point, 12); }
    /// As near to a place as somebody who is sent there can get: it may lie in the middle of a ship's hull.
    std::optional<DirectX::XMFLOAT3> NearestGoal(const DirectX::XMFLOAT3& place) const { return Snap(place, 80); }
    /// Whether a mech can walk from the one to the other.
    bool HasWay(const DirectX::XMFLOAT3& from, const DirectX::XMFLOAT3& to);
    Engine::Navigation& GetNavigation() { return m_Navigation; }
    /// What the last build came to.
    const Engine::NavBuildSummary& Summary() const { return m_Summary; }

private:
    Engine::Navigation m_Navigation;
    Engine::NavBuildSummary m_Summary;
};
