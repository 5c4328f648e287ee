/*
 * Builds one navigation tile from the colliders that touch it. Usually these are rasterized into a
 * height field, which is filtered, made compact and eroded by the agent's radius; free ground is
 * then covered with rectangles, and their sides are walked to find links and border edges. The
 * order matters, since the linker reads the polygon numbers that the rectangles leave in the
 * field. A tile that upright boxes cover completely takes a shortcut through a single column. The
 * mesh and the input are only read and each thread has its own working memory, so tiles can be
 * built in parallel.
 */
#include "Navigation/NavCompactField.h"
#include "Navigation/NavMeshBuilder.h"
#include "Navigation/NavRasterizer.h"

#include "Core/Log.h"

#include <algorithm>
#include <chrono>
#include <cmath>

namespace Engine {

namespace {

/// What a build works in; kept from tile to tile.
struct TileScratch {
    NavHeightfield Heights;
    NavCompactField Field;
    std::vector<std::uint32_t> Covered; ///< Spans of the rectangle that grows, row by row.
    std::vector<const NavBuildInput::Collider*> Colliders;
};

TileScratch& GetTileScratch() {
    // One for each thread, so parallel builds don't share it. It still holds the last tile's data,
    // and each build must reset the parts that it uses.
    thread_local TileScratch s_Scratch;
    return s_Scratch;
}

/// Covers the free ground of a tile with rectangles that fit a plane.
class RectangleGrower {
public:
    RectangleGrower(const NavTileFrame& frame, const NavMeshSettings& settings, TileScratch& scratch, NavTile& tile)
        : m_Frame(frame), m_Field(scratch.Field), m_Covered(scratch.Covered), m_Tile(tile) {
        // A height of 0.1 in cell heights, rounded up and at least 1: cells 0.04 high give 3.
        m_Tolerance = std::max(1, static_cast<int>(std::ceil(0.1f / frame.CellHeight)));
        // The clamp stays below 90 degrees, where the tangent has no bound.
        const float slope = std::tan(std::clamp(settings.MaxSlopeDegrees, 0.0f, 89.0f) * 0.017453292f);
        // The greatest rise from one cell to the next. At 45 degrees, cells 0.3 wide and 0.08 high
        // give 3.75, so 3. The cap is applied before the cast, so that a huge value still fits an
        // int.
        m_MaxStep = static_cast<int>(std::min(std::floor(slope * frame.CellSize / frame.CellHeight), 65535.0f));
    }

    /// False when the tile can't hold all polygons.
    bool Run() {
        bool complete = true;
        // Only cells of the tile itself start a rectangle; the border around it is there for the
        // neighbours' sake.
        const int first = m_Frame.BorderCells, end = first + m_Frame.TileSize;
        for (int z = first; z < end; ++z) {
            for (int x = first; x < end; ++x) {
                const std::uint32_t cell = m_Field.CellIndex(x, z);
                for (std::uint32_t span = m_Field.FirstSpan(cell); span < m_Field.EndSpan(cell); ++span) {
                    if (!m_Field.Spans[span].IsFree()) continue;
                    // When the tile is full the scan goes on, but spans that are still free stay
                    // without a polygon.
                    if (m_Tile.Polys.size() < kMaxNavTilePolys)
                        Grow(x, z, span);
                    else
                        complete = false;
                }
            }
        }
        return complete;
    }

private:
    void Grow(int x, int z, std::uint32_t seed) {
        // Starts from the first free span in scan order, grows along x as far as it can and only
        // then along z, so the width is settled before any row is added.
        const int y = m_Field.Spans[seed].Y, end = m_Frame.BorderCells + m_Frame.TileSize;
        const std::uint32_t cell = m_Field.CellIndex(x, z);
        m_Covered.assign(1, seed);

        // To the right along the first row, which gives the slope along x.
        int width = 1, slopeX = 0;
        for (; x + width < end; ++width) {
            const std::uint32_t next = m_Field.Neighbour(m_Field.Spans[m_Covered.back()], cell + width - 1, 2);
            if (next == NavCompactField::kNone || !m_Field.Spans[next].IsFree()) break;
            const int nextY = m_Field.Spans[next].Y;
            if (width == 1) {
                // The first step sets the slope that the rest of the row is held to. Starting at
                // height 10 with a step to 12, the cell at distance 3 should be at 16, and a
                // tolerance of 1 accepts 15 to 17.
                slopeX = nextY - y;
                if (std::abs(slopeX) > m_MaxStep) break;
            }
            if (std::abs(nextY - (y + width * slopeX)) > m_Tolerance) break;
            m_Covered.push_back(next);
        }

        // Then row by row, while the whole row fits.
        int depth = 1, slopeZ = 0;
        while (z + depth < end && AddRow(cell, y, width, depth, slopeX, slopeZ)) ++depth;
        // A row that failed halfway has left some spans at the end; they don't belong to the
        // rectangle.
        m_Covered.resize(static_cast<std::size_t>(width) * depth);
        AddPoly(x, z, width, depth);
    }

    bool AddRow(std::uint32_t corner, int y, int width, int depth, int slopeX, int& slopeZ) {
        const std::uint32_t below = corner + static_cast<std::uint32_t>((depth - 1) * m_Frame.Size);
        // Where the previous row begins in the covered spans; each new cell is reached from the
        // one before it along z.
        const std::size_t firstBelow = static_cast<std::size_t>(width) * (depth - 1);
        for (int i = 0; i < width; ++i) {
            const std::uint32_t next = m_Field.Neighbour(m_Field.Spans[m_Covered[firstBelow + i]], below + i, 1);
            if (next == NavCompactField::kNone || !m_Field.Spans[next].IsFree()) return false;
            // The span must also be the neighbour of the last one in its own row. Otherwise the
            // row could hold cells that are reached from the row before but not from each other.
            if (i > 0 && m_Field.Neighbour(m_Field.Spans[m_Covered.back()], below + m_Frame.Size + i - 1, 2) != next)
                return false;
            const int nextY = m_Field.Spans[next].Y;
            // The first cell of the second row sets the slope along z, which the caller keeps for
            // the rows after it.
            if (i == 0 && depth == 1) {
                slopeZ = nextY - y;
                if (std::abs(slopeZ) > m_MaxStep) return false;
            }
            // Both slopes together predict the height: from 10, with 1 along x and 2 along z, the
            // cell at i 3 and depth 1 should be at 15.
            if (std::abs(nextY - (y + depth * slopeZ + i * slopeX)) > m_Tolerance) return false;
            m_Covered.push_back(next);
        }
        return true;
    }

    /// Fits a plane through the covered spans: over a full rectangle the offsets from its middle are independent.
    /// Heights count from the first span, so that flat ground comes out exactly flat.
    void AddPoly(int x, int z, int width, int depth) {
        const int base = m_Field.Spans[m_Covered[0]].Y;
        double sumY = 0, sumYX = 0, sumXX = 0, sumYZ = 0, sumZZ = 0; // In cells and cell heights.
        for (int i = 0; i < depth; ++i) {
            for (int j = 0; j < width; ++j) {
                NavCompactSpan& span = m_Field.Spans[m_Covered[static_cast<std::size_t>(i) * width + j]];
                // The polygon is pushed after the loops, so the size now is the number that it
                // will get.
                span.Poly = static_cast<std::uint16_t>(m_Tile.Polys.size());
                // Offsets are counted from the middle: a width of 3 gives -1, 0 and 1. Heights 0,
                // 2 and 4 over them make sumYX 4 and sumXX 2, a rise of 2 cell heights per cell.
                const double height = span.Y - base, alongX = j - 0.5 * (width - 1), alongZ = i - 0.5 * (depth - 1);
                sumY += height;
                sumYX += height * alongX;
                sumXX += alongX * alongX;
                sumYZ += height * alongZ;
                sumZZ += alongZ * alongZ;
            }
        }
        const double cellHeight = m_Frame.CellHeight, steepness = cellHeight / m_Frame.CellSize;
        const int minX = x - m_Frame.BorderCells, minZ = z - m_Frame.BorderCells;
        // Corners are cells of the tile without its border, the maximum lying one past the last
        // cell. They are stored in bytes, so the tile's size must fit one. A single column or row
        // has no offsets to divide by, and its slope is 0.
        m_Tile.Polys.push_back(
            {.MinX = static_cast<std::uint8_t>(minX),
             .MinZ = static_cast<std::uint8_t>(minZ),
             .MaxX = static_cast<std::uint8_t>(minX + width),
             .MaxZ = static_cast<std::uint8_t>(minZ + depth),
             .CenterY = static_cast<float>(m_Frame.BoundsMin.y + cellHeight * (base + sumY / (width * depth))),
             .SlopeX = width > 1 ? static_cast<float>(steepness * sumYX / sumXX) : 0,
             .SlopeZ = depth > 1 ? static_cast<float>(steepness * sumYZ / sumZZ) : 0});
    }

    const NavTileFrame& m_Frame;
    NavCompactField& m_Field;
    std::vector<std::uint32_t>& m_Covered;
    NavTile& m_Tile;
    int m_Tolerance, m_MaxStep; ///< In cell heights.
};

/// Walks around every polygon: what lies across becomes a link, or an edge for the neighbour tile to match.
class PolyLinker {
public:
    PolyLinker(const NavTileFrame& frame, const NavCompactField& field, NavTile& tile)
        : m_Frame(frame), m_Field(field), m_Tile(tile) {}

    void Run() {
        for (std::size_t i = 0; i < m_Tile.Polys.size(); ++i) {
            NavPoly& poly = m_Tile.Polys[i];
            // A polygon's links must lie together in the list, so all four sides are walked before
            // the next polygon begins.
            poly.FirstInternalLink = static_cast<std::uint32_t>(m_Tile.InternalLinks.size());
            for (const NavSide side : {NavSide::MinX, NavSide::MaxX, NavSide::MinZ, NavSide::MaxZ})
                WalkSide(static_cast<std::uint16_t>(i), poly, side);
            poly.InternalLinkCount = static_cast<std::uint16_t>(m_Tile.InternalLinks.size() - poly.FirstInternalLink);
        }
    }

private:
    void WalkSide(std::uint16_t index, const NavPoly& poly, NavSide side) {
        const bool alongZ = side == NavSide::MinX || side == NavSide::MaxX;
        const int first = alongZ ? poly.MinZ : poly.MinX, length = (alongZ ? poly.MaxZ : poly.MaxX) - first;
        // The line of cells just inside the side; the maximum is exclusive, hence the 1 less.
        const int fixed = side == NavSide::MinX   ? poly.MinX
                          : side == NavSide::MaxX ? poly.MaxX - 1
                          : side == NavSide::MinZ ? poly.MinZ
                                                  : poly.MaxZ - 1;
        // World position of the side's first corner, from which the links' ranges are measured.
        const float base = (alongZ ? m_Tile.OriginZ : m_Tile.OriginX) + static_cast<float>(first) * m_Frame.CellSize;

        std::uint16_t run = NavCompactSpan::kNoPoly;
        int runStart = 0;
        // Neighbouring cells that lead to the same polygon become one link. The extra turn at the
        // end finds nothing across and so closes the last run. With 4, 4, 7 across and cells of
        // 0.5, polygon 4 gets 0 to 1 and polygon 7 gets 1 to 1.5 from the base.
        for (int i = 0; i <= length; ++i) {
            std::uint16_t across = NavCompactSpan::kNoPoly;
            if (i < length)
                across = alongZ ? PolyAcross(index, side, fixed, first + i) : PolyAcross(index, side, first + i, fixed);
            if (across == run && i < length) continue;
            if (run != NavCompactSpan::kNoPoly)
                m_Tile.InternalLinks.push_back({.Ref = run,
                                                .Min = static_cast<float>(runStart) * m_Frame.CellSize + base,
                                                .Max = static_cast<float>(i) * m_Frame.CellSize + base,
                                                .Side = side});
            run = across;
            runStart = i;
        }
    }

    /// The polygon that one steps into from a cell of the tile; across the tile's border the edge is noted instead.
    std::uint16_t PolyAcross(std::uint16_t index, NavSide side, int x, int z) {
        constexpr int kDirections[] = {0, 2, 3, 1}; // By side.
        const int direction = kDirections[static_cast<int>(side)], border = m_Frame.BorderCells;
        const std::uint32_t cell = m_Field.CellIndex(x + border, z + border);
        // A column can hold several floors; the right span is the one that carries this polygon's
        // number.
        std::uint32_t own = m_Field.FirstSpan(cell);
        while (own < m_Field.EndSpan(cell) && m_Field.Spans[own].Poly != index) ++own;
        if (own == m_Field.EndSpan(cell)) return NavCompactSpan::kNoPoly;

        const std::uint32_t next = m_Field.Neighbour(m_Field.Spans[own], cell, direction);
        if (next == NavCompactField::kNone || m_Field.Spans[next].Blocked) return NavCompactSpan::kNoPoly;
        // Outside the tile the neighbour lies in the border, which has no polygons of this tile.
        // Both heights are noted so that the edge can be matched later, and no internal link is
        // made.
        const int nextX = x + kNavDirections[direction].X, nextZ = z + kNavDirections[direction].Z;
        if (nextX >= 0 && nextZ >= 0 && nextX < m_Frame.TileSize && nextZ < m_Frame.TileSize)
            return m_Field.Spans[next].Poly;

        // If x didn't change, the step went along z and the side runs along x; otherwise it runs
        // along z.
        const int along = nextX == x ? x : z;
        AddBoundaryEdge(
            {index, side, static_cast<std::uint8_t>(along), 1, m_Field.Spans[own].Y, m_Field.Spans[next].Y});
        return NavCompactSpan::kNoPoly;
    }

    void AddBoundaryEdge(const NavBoundaryEdge& edge) {
        // WalkSide comes along a side in order, so only the last edge can be continued: one that
        // starts at 4 with length 3 takes in a cell at 7. Any change of height starts a new edge,
        // and 255 is the most that the length can hold.
        if (!m_Tile.BoundaryEdges.empty()) {
            NavBoundaryEdge& last = m_Tile.BoundaryEdges.back();
            if (last.Poly == edge.Poly && last.Side == edge.Side && last.InsideY == edge.InsideY &&
                last.OutsideY == edge.OutsideY && last.Start + last.Length == edge.Start && last.Length < 255) {
                ++last.Length;
                return;
            }
        }
        m_Tile.BoundaryEdges.push_back(edge);
    }

    const NavTileFrame& m_Frame;
    const NavCompactField& m_Field;
    NavTile& m_Tile;
};

/// Builds a tile in which every column is the same: open ground, or a roof. One column tells all about it.
void BuildUniformTile(const NavTileFrame& frame, TileScratch& scratch, NavTile& tile, NavTileStats& stats) {
    // Needs colliders that are all upright boxes covering the whole field, which the caller has
    // checked; the dereference below relies on it. Without colliders there are no spans, and the
    // tile stays empty.
    NavTileFrame column = frame;
    column.Size = 1;
    scratch.Heights.Reset(column);
    for (const NavBuildInput::Collider* collider : scratch.Colliders) {
        const NavCellHeights heights = FlatBoxHeights(frame, *GetUprightBox(*collider));
        scratch.Heights.AddSpan(0, 0, heights.Bottom, heights.Top, true, frame.ClimbCells);
        stats.Triangles += kBoxTriangles;
    }
    scratch.Heights.FilterSpans(frame);

    const auto size = static_cast<std::uint8_t>(frame.TileSize);
    // The counts are those of a full field, border included, although only one column is filled.
    const std::uint64_t cells = static_cast<std::uint64_t>(frame.Size) * frame.Size;
    stats.Spans = scratch.Heights.SpanCount() * cells;
    // Each walkable top that is left becomes a polygon over the whole tile, so several roofs above
    // each other give several polygons.
    for (std::uint32_t i = scratch.Heights.First(0); i != NavHeightfield::kNone; i = scratch.Heights[i].Next) {
        const NavSpan& span = scratch.Heights[i];
        if (!span.Walkable) continue;
        stats.CompactSpans += cells;
        const auto poly = static_cast<std::uint16_t>(tile.Polys.size());
        const double height = frame.BoundsMin.y + static_cast<double>(frame.CellHeight) * span.Top;
        tile.Polys.push_back({.MaxX = size, .MaxZ = size, .CenterY = static_cast<float>(height)});
        // The ground goes on at the same height in the border, so one edge for the whole side is
        // enough, with equal heights inside and outside.
        for (const NavSide side : {NavSide::MinX, NavSide::MaxX, NavSide::MinZ, NavSide::MaxZ})
            tile.BoundaryEdges.push_back({poly, side, 0, size, span.Top, span.Top});
    }
}

} // namespace

NavTile BuildNavMeshTile(const NavMesh& mesh, const NavBuildInput& input, std::uint32_t column, std::uint32_t row,
                         NavTileStats* stats) {
    const auto start = std::chrono::steady_clock::now();
    const NavTileFrame frame(mesh, column, row);
    TileScratch& scratch = GetTileScratch();
    // The grid already knows where the tile lies; only its origin is taken over.
    const NavTile& place = mesh.Tiles[row * mesh.TilesX + column];
    NavTile tile{.OriginX = place.OriginX, .OriginZ = place.OriginZ, .IsBuilt = true};
    NavTileStats count;

    scratch.Colliders.clear();
    // Stays true only while every collider that touches the tile is an upright box over the whole
    // field. One crate or ramp is enough for the full build.
    bool uniform = frame.RadiusCells < NavTileFrame::kMaxRadiusCells;
    for (const NavBuildInput::Collider& collider : input.Colliders) {
        if (!collider.Box.Overlaps(frame.Box)) continue;
        // Pointers into the input, which must outlive the build of this tile.
        scratch.Colliders.push_back(&collider);
        const std::optional<Bounds> box = GetUprightBox(collider);
        uniform = uniform && box && CoversField(frame, *box);
    }

    if (uniform) {
        BuildUniformTile(frame, scratch, tile, count);
    } else {
        scratch.Heights.Reset(frame);
        NavRasterizer rasterizer(frame, scratch.Heights);
        for (const NavBuildInput::Collider* collider : scratch.Colliders) rasterizer.Add(*collider);
        scratch.Heights.FilterSpans(frame);
        scratch.Field.Build(scratch.Heights, frame);
        // Must come before the rectangles, which would otherwise cover ground too close to a wall
        // for the agent's radius.
        scratch.Field.Erode(frame.RadiusCells);
        // A tile that ran out of polygons is still linked and used; only the ground beyond the
        // limit is missing.
        if (!RectangleGrower(frame, mesh.Settings, scratch, tile).Run())
            Log(LogLevel::Warn, LogCategory::AI, "Navmesh tile ({}, {}): more than {} polygons; the rest is left out",
                column, row, kMaxNavTilePolys);
        PolyLinker(frame, scratch.Field, tile).Run();
        // Polygons and time are filled in below, as they are for a uniform tile.
        count = {rasterizer.TriangleCount(), scratch.Heights.SpanCount(), scratch.Field.Spans.size(), 0, 0};
    }

    if (stats) {
        count.Polygons = tile.Polys.size();
        count.Milliseconds =
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
        *stats = count;
    }
    return tile;
}

} // namespace Engine
