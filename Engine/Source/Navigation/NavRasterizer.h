#pragma once

#include "Navigation/NavHeightfield.h"
#include "Navigation/NavMeshBuilder.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace Engine {

/// Turns colliders into the solid spans of one tile. Boxes, hulls and round shapes are filled from their lowest to
/// their highest point; meshes and height fields are thin shells.
class NavRasterizer {
public:
    NavRasterizer(const NavTileFrame& frame, NavHeightfield& field);

    void Add(const NavBuildInput::Collider& collider);
    std::uint64_t TriangleCount() const { return m_TriangleCount; }

    /// Memory that is kept from tile to tile.
    struct Scratch {
        NavSolidColumns Solids;
        std::vector<NavCellPiece> Pieces;
        std::vector<DirectX::XMFLOAT3> Triangles; ///< Three corners each.
        std::vector<std::uint8_t> CoverX, CoverZ;
    };

private:
    void AddSurface(const NavBuildInput::Collider& collider);
    void AddSolid(std::span<const DirectX::XMFLOAT3> triangles);
    void AddUprightBox(const Bounds& box);
    bool IsWalkable(std::span<const DirectX::XMFLOAT3, 3> triangle) const;

    const NavTileFrame& m_Frame;
    NavHeightfield& m_Field;
    Scratch& m_Scratch;
    std::uint64_t m_TriangleCount = 0;
};

/// The corners of a box collider that stands in line with the axes.
std::optional<Bounds> GetUprightBox(const NavBuildInput::Collider& collider);

/// Whether such a box reaches across the whole field, so that every column gets the same from it.
bool CoversField(const NavTileFrame& frame, const Bounds& box);

/// What such a box fills away from its rim.
NavCellHeights FlatBoxHeights(const NavTileFrame& frame, const Bounds& box);

inline constexpr std::uint64_t kBoxTriangles = 12;

} // namespace Engine
