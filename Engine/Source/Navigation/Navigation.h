#pragma once

#include "Navigation/NavMeshBuilder.h"
#include "Navigation/NavMeshPath.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Engine {

/// Somebody on the mesh whose place and way are kept right when the mesh is built again.
struct NavAgent {
    enum class Status : std::uint8_t { Idle, Walking, Arrived };

    float Radius = 0.35f, Height = 1.75f;
    DirectX::XMFLOAT3 Position;
    NavPolyRef Poly = kNoNavPoly;
    DirectX::XMFLOAT3 Target;
    NavPolyRef TargetPoly = kNoNavPoly; ///< None while it has no target.
    bool ReplanOnRebuild = false;       ///< Wants a new way after every build, not only when its own was touched.
    std::vector<NavPolyRef> Corridor;
    Status State = Status::Idle;
    bool Active = false;
    bool ReplanRequested = false; ///< Its way is gone: it needs a new one.
};

/// The ways of one kind of walker through a level.
///
///     Navigation navigation;
///     navigation.Settings.AgentRadius = 4;
///     navigation.Settings.GroundHeight = 0;
///     navigation.Build(world);
///     if (navigation.FindPath(from, to, corners, &partial)) ...
///
/// Used by one thread; Build spreads its work over the job system.
class Navigation {
public:
    /// Meshes the colliders as they stand. The grid is made by the first build; after a change of the settings make it
    /// again: navigation.Mesh.InitTileGrid(navigation.Settings).
    NavBuildSummary Build(const CollisionWorld& world);

    /// The corners of a path, the end included and the start not. Both ends must be within 2 m of the mesh. False when
    /// there is no path at all; partial tells that it only leads as near to the end as one can get.
    bool FindPath(const DirectX::XMFLOAT3& start, const DirectX::XMFLOAT3& end, std::vector<DirectX::XMFLOAT3>& path,
                  bool* partial = nullptr);

    NavMeshSettings Settings;
    NavMesh Mesh;
    std::vector<NavAgent> Agents;
    double LastBuildMilliseconds = 0;

private:
    void ResnapAgents(std::span<const std::uint32_t> changedTiles);

    NavNodePool m_Nodes{8192};
    std::vector<NavPolyRef> m_Corridor;
};

} // namespace Engine
