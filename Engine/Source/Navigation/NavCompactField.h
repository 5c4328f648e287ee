#pragma once

#include "Navigation/NavHeightfield.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// A place to stand: the top of a walkable span and the room above it, in cell heights.
struct NavCompactSpan {
    static constexpr std::uint8_t kNoNeighbour = 255;
    static constexpr std::uint16_t kNoPoly = 0xFFFF;

    std::int32_t Y = 0, Ceiling = INT32_MAX;
    /// For each direction the place that one steps to: its number in the next cell.
    std::array<std::uint8_t, 4> Neighbours{kNoNeighbour, kNoNeighbour, kNoNeighbour, kNoNeighbour};
    std::uint8_t Distance = 0; ///< To the edge of the walkable ground: 2 a cell, 3 across a corner.
    bool Blocked = false;      ///< The edge is nearer than the agent is wide.
    std::uint16_t Poly = kNoPoly;

    bool IsFree() const { return !Blocked && Poly == kNoPoly; }
};

/// The directions in which cells are neighbours: -x, +z, +x, -z.
struct NavDirection {
    int X, Z;
};
inline constexpr std::array<NavDirection, 4> kNavDirections{{{-1, 0}, {0, 1}, {1, 0}, {0, -1}}};

/// The open space over a heightfield: where one can stand in each cell, and where one gets from there.
class NavCompactField {
public:
    void Build(const NavHeightfield& field, const NavTileFrame& frame);
    /// Blocks what is closer to an edge than the radius.
    void Erode(int radiusCells);

    std::uint32_t CellIndex(int x, int z) const { return static_cast<std::uint32_t>(x + z * m_Size); }
    std::uint32_t FirstSpan(std::uint32_t cell) const { return m_First[cell]; }
    std::uint32_t EndSpan(std::uint32_t cell) const { return m_First[cell] + m_Counts[cell]; }

    static constexpr std::uint32_t kNone = 0xFFFFFFFF;
    /// The span reached from one in a cell, or none.
    std::uint32_t Neighbour(const NavCompactSpan& span, std::uint32_t cell, int direction) const {
        const std::uint8_t number = span.Neighbours[direction];
        return number == NavCompactSpan::kNoNeighbour ? kNone : m_First[cell + Step(direction)] + number;
    }
    /// From a cell's index to that of the next.
    int Step(int direction) const { return kNavDirections[direction].X + kNavDirections[direction].Z * m_Size; }

    std::vector<NavCompactSpan> Spans; ///< Cell after cell, from the bottom up.

private:
    void LinkSpans(const NavTileFrame& frame);

    int m_Size = 0;
    std::vector<std::uint32_t> m_First;
    std::vector<std::uint8_t> m_Counts;
};

} // namespace Engine
