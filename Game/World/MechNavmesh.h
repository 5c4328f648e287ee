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

    /// The walkable point nearest to one that lies up to 12 m off the mesh. Path searches need both ends on it.
    std::optional<DirectX::XMFLOAT3> NearestPoint(const DirectX::XMFLOAT3& point) const;
    Engine::Navigation& GetNavigation() { return m_Navigation; }
    /// What the last build came to.
    const Engine::NavBuildSummary& Summary() const { return m_Summary; }

private:
    Engine::Navigation m_Navigation;
    Engine::NavBuildSummary m_Summary;
};
