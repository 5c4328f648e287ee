#pragma once

#include "Navigation/NavMesh.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace Engine {

/// The sizes that the build of one tile works with. It looks at a square of cells: the tile and a border around it.
struct NavTileFrame {
    /// Distances to an edge are counted up to one cell less: so wide an agent fits nowhere.
    static constexpr int kMaxRadiusCells = 128;

    NavTileFrame(const NavMesh& mesh, std::uint32_t column, std::uint32_t row);

    /// World coordinate of the line between a cell and the next, on the x or the z axis.
    float LineX(int cell) const { return static_cast<float>(OriginCellX + cell + 1) * CellSize + BoundsMin.x; }
    float LineZ(int cell) const { return static_cast<float>(OriginCellZ + cell + 1) * CellSize + BoundsMin.z; }

    /// The cell at a world coordinate; -1 takes all before the field and the last cell all behind it. Counted from the
    /// region's corner, so that neighbouring tiles agree about what lies on a line.
    int CellAtX(float x) const { return CellAt(x - BoundsMin.x, OriginCellX); }
    int CellAtZ(float z) const { return CellAt(z - BoundsMin.z, OriginCellZ); }

    float CellSize, CellHeight;
    DirectX::XMFLOAT3 BoundsMin, BoundsMax;
    int TileSize;
    int RadiusCells, BorderCells;
    int Size;                     ///< Cells along the field's side.
    int OriginCellX, OriginCellZ; ///< The field's first cell, counted from the region's corner.
    int MaxSpanHeight;
    int ClimbCells, HeightCells; ///< In cell heights.
    float WalkableCosine;        ///< Of the steepest slope.
    Bounds Box;                  ///< The field in the world.

private:
    int CellAt(float along, int origin) const {
        const float cell = std::floor(along * (1 / CellSize)) - static_cast<float>(origin);
        return static_cast<int>(std::clamp(cell, -1.0f, static_cast<float>(Size - 1)));
    }
};

/// A solid stretch of a column, in cell heights above the region's floor.
struct NavSpan {
    std::uint16_t Bottom = 0, Top = 0;
    bool Walkable = false; ///< One can stand on its top.
    std::uint32_t Next = 0xFFFFFFFF;
};

/// What is solid in a tile: for every cell a column of spans, from the bottom up and never touching each other.
class NavHeightfield {
public:
    static constexpr std::uint32_t kNone = 0xFFFFFFFF;

    /// Starts empty. The memory is kept from tile to tile.
    void Reset(const NavTileFrame& frame);

    /// Adds a stretch and merges what it touches. Tops within the threshold count as one surface: it can be walked on
    /// when either can.
    void AddSpan(int column, int row, int bottom, int top, bool walkable, int mergeThreshold);

    /// Makes low obstacles on walkable ground walkable, and tops without room above them not.
    void FilterSpans(const NavTileFrame& frame);

    std::uint32_t First(std::size_t cell) const { return m_Columns[cell]; }
    const NavSpan& operator[](std::uint32_t span) const { return m_Spans[span]; }
    std::uint64_t SpanCount() const { return m_Count; }

private:
    int m_Size = 0;
    std::vector<std::uint32_t> m_Columns; ///< The lowest span of every cell.
    std::vector<NavSpan> m_Spans;
    std::uint32_t m_Free = kNone;
    std::uint64_t m_Count = 0;
};

/// The lowest and highest point of one solid thing in every cell, for things that fill what is between.
class NavSolidColumns {
public:
    void Reset(const NavTileFrame& frame);
    void Add(int column, int row, int bottom, int top, bool walkable, int mergeThreshold);
    /// Fills the columns of the field and starts again.
    void MoveTo(NavHeightfield& field, int mergeThreshold);

private:
    struct Column {
        std::int32_t Lowest = INT32_MAX, Highest = -1000000;
        bool Walkable = false;
    };

    int m_Size = 0;
    std::vector<Column> m_Columns;
    int m_MinX = 0, m_MaxX = -1, m_MinZ = 0, m_MaxZ = -1; ///< What was touched.
};

/// The piece of a triangle in one cell, as heights in cells.
struct NavCellPiece {
    int Column, Row, Bottom, Top;
    bool IsAbove; ///< Over the region's top, and held there.
};

/// Cuts a triangle along the cells of the field and lists its pieces.
void CutIntoCells(const NavTileFrame& frame, std::span<const DirectX::XMFLOAT3, 3> triangle,
                  std::vector<NavCellPiece>& pieces);

/// The heights that a stretch between two world heights covers.
struct NavCellHeights {
    NavCellHeights(const NavTileFrame& frame, float low, float high);
    int Bottom, Top;
};

} // namespace Engine
