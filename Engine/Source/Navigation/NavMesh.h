#pragma once

#include "Physics/CollisionShape.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace Engine {

/// What a navigation mesh is built for: the region, the walker and the fineness. Metres and degrees.
struct NavMeshSettings {
    DirectX::XMFLOAT3 BoundsMin{-50, -5, -50}, BoundsMax{50, 30, 50};
    float CellSize = 0.2f; ///< Side of the squares that the ground is sampled in.
    float CellHeight = 0.05f;
    float AgentRadius = 0.35f;
    float AgentHeight = 1.75f;
    float AgentClimb = 0.35f; ///< The highest step that it walks up.
    float MaxSlopeDegrees = 45;
    /// Cells along a tile's side. Open ground is one polygon a tile: large tiles search fast.
    std::int32_t TileSize = 64;
    std::uint32_t LayerMask = 9; ///< Colliders of these layers count: the world and the props.
    /// Flat ground over the whole region at this height, for maps whose ground has no collider.
    std::optional<float> GroundHeight;
};

/// Names a polygon of a mesh: the tile's index above its own. It goes stale when the mesh is built again.
using NavPolyRef = std::uint32_t;
inline constexpr NavPolyRef kNoNavPoly = 0xFFFFFFFF;
inline constexpr std::uint32_t kNavPolyBits = 14;
inline constexpr std::uint32_t kMaxNavTiles = 1u << (32 - kNavPolyBits);
inline constexpr std::uint32_t kMaxNavTilePolys = (1u << kNavPolyBits) - 1;

/// The way by which a link leaves its polygon.
enum class NavSide : std::uint8_t { MinX, MaxX, MinZ, MaxZ, OffMesh };

/// A rectangle of cells under one plane. Cells count from the tile's corner; the maximums are one past the last.
struct NavPoly {
    std::uint8_t MinX = 0, MinZ = 0, MaxX = 0, MaxZ = 0;
    float CenterY = 0;            ///< Height of the plane over the rectangle's middle.
    float SlopeX = 0, SlopeZ = 0; ///< Rise per metre.
    std::uint32_t FirstInternalLink = 0;
    std::uint16_t InternalLinkCount = 0;
    std::uint16_t ExternalLinkCount = 0;
    std::uint32_t FirstExternalLink = 0;
};

struct NavLink {
    NavPolyRef Ref = kNoNavPoly; ///< Where it leads.
    float Min = 0, Max = 0;      ///< The shared edge in world coordinates: z on the x sides, x on the z sides.
    NavSide Side = NavSide::MinX;
    std::uint16_t OffMeshLink = 0xFFFF; ///< Index into NavMesh::OffMeshLinks.
};

/// A stretch of a polygon's side that lies on its tile's border, with walkable ground across. Heights in cell heights
/// above the region's floor.
struct NavBoundaryEdge {
    std::uint16_t Poly = 0;
    NavSide Side = NavSide::MinX;
    std::uint8_t Start = 0, Length = 0; ///< Cells along the border.
    std::int32_t InsideY = 0, OutsideY = 0;
};

struct NavTile {
    std::vector<NavPoly> Polys;
    std::vector<NavLink> InternalLinks; ///< Between polygons of the tile, polygon by polygon.
    std::vector<NavLink> ExternalLinks; ///< To other tiles and through off-mesh links; see NavMesh::ConnectTile.
    std::vector<NavBoundaryEdge> BoundaryEdges;
    float OriginX = 0, OriginZ = 0; ///< World coordinates of its lowest corner.
    bool IsBuilt = false;
};

/// A way between two points that isn't walked: a jump, a ladder, a lift.
struct OffMeshLink {
    DirectX::XMFLOAT3 Start, End;
    float Radius = 1; ///< How far each end may be from the mesh.
    bool Bidirectional = true;
    float CostScale = 1; ///< On its length, when paths are compared.

    // Found by the mesh.
    NavPolyRef StartRef = kNoNavPoly, EndRef = kNoNavPoly;
};

/// Where a walker can stand: a grid of square tiles with rectangles in them, linked where one can step across. Built by
/// BuildNavMeshTiles; any number of threads may ask it while nobody builds.
///
///     DirectX::XMFLOAT3 spot;
///     if (mesh.FindNearestPoly(wish, {3, 2, 3}, &spot) != kNoNavPoly) mech.Reset(mechClass, spot, heading);
class NavMesh {
public:
    /// Makes an empty grid for the settings, whose sizes are brought into range. One that would need too many tiles is
    /// refused with an error in the log, and the mesh has no tiles.
    void InitTileGrid(const NavMeshSettings& settings);

    /// The polygon that comes nearest to the centre within the box, and the nearest point on it. The point is left
    /// alone when there is none.
    NavPolyRef FindNearestPoly(const DirectX::XMFLOAT3& center, const DirectX::XMFLOAT3& halfExtents,
                               DirectX::XMFLOAT3* nearest = nullptr) const;

    bool IsValidPolyRef(NavPolyRef ref) const {
        const std::uint32_t tile = ref >> kNavPolyBits;
        return ref != kNoNavPoly && tile < Tiles.size() && (ref & kMaxNavTilePolys) < Tiles[tile].Polys.size();
    }

    // These need a valid reference.
    float PolyHeight(NavPolyRef ref, float x, float z) const;
    DirectX::XMFLOAT3 ClosestPointOnPoly(NavPolyRef ref, const DirectX::XMFLOAT3& point) const;
    /// The edge that a link crosses, its ends as seen by a walker who leaves the polygon. Both are the same point for
    /// an off-mesh link.
    void LinkPortal(NavPolyRef from, const NavLink& link, DirectX::XMFLOAT3& left, DirectX::XMFLOAT3& right) const;

    /// The edge between two polygons; false when no link leads from the one to the other. The index is that of the
    /// off-mesh link, or 0xFFFF.
    bool FindPortal(NavPolyRef from, NavPolyRef to, DirectX::XMFLOAT3& left, DirectX::XMFLOAT3& right,
                    std::uint16_t& offMeshLink) const;

    /// Adds a link and connects it at once.
    void AddOffMeshLink(const OffMeshLink& link);
    /// Finds the polygons under the ends of all off-mesh links.
    void SnapOffMeshLinks();
    /// Links a tile's polygons to the built tiles around it and through the off-mesh links, in place of its old ones.
    void ConnectTile(std::uint32_t tile);

    /// A polygon's rectangle in world coordinates.
    struct Rect {
        float MinX, MinZ, MaxX, MaxZ;
    };
    Rect PolyRect(NavPolyRef ref) const {
        const NavTile& tile = Tiles[ref >> kNavPolyBits];
        const NavPoly& poly = tile.Polys[ref & kMaxNavTilePolys];
        const float x = tile.OriginX, z = tile.OriginZ, cell = Settings.CellSize;
        return {x + static_cast<float>(poly.MinX) * cell, z + static_cast<float>(poly.MinZ) * cell,
                x + static_cast<float>(poly.MaxX) * cell, z + static_cast<float>(poly.MaxZ) * cell};
    }
    const NavPoly& GetPoly(NavPolyRef ref) const { return Tiles[ref >> kNavPolyBits].Polys[ref & kMaxNavTilePolys]; }

    NavMeshSettings Settings; ///< As the grid was made with.
    std::uint32_t TilesX = 0, TilesZ = 0;
    std::vector<NavTile> Tiles; ///< Row by row along x.
    std::vector<OffMeshLink> OffMeshLinks;
};

} // namespace Engine
