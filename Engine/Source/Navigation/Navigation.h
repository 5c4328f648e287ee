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

/// A collider as it stood when a mesh was built.
struct NavSource {
    ColliderId Collider;
    Pose Placement;
    Bounds Box;
    bool IsInside = false;   ///< Wholly within the region; else the mesh shows only a part of it, or nothing.
    std::uint64_t Build = 0; ///< See Navigation::BuildCount.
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
    /// All colliders on the mesh's layers at the last build, by their index: what has moved since isn't in the mesh
    /// yet.
    std::vector<NavSource> Sources;
    std::uint64_t BuildCount = 0;
    double LastBuildMilliseconds = 0;

private:
    void RememberSources(const CollisionWorld& world);
    void ResnapAgents(std::span<const std::uint32_t> changedTiles);

    NavNodePool m_Nodes{8192};
    std::vector<NavPolyRef> m_Corridor;
};

} // namespace Engine
