/*
 * Turns triangles into columns of solid spans for one tile, measured in whole cells and cell
 * heights. NavTileFrame derives the sizes once, and the other parts read them from there.
 * CutIntoCells slices a triangle into rows and then into cells and appends a height range for each
 * piece. Such ranges can enter NavHeightfield directly through AddSpan, or be gathered in
 * NavSolidColumns, whose MoveTo hands them on as filled columns. Both containers need Reset before
 * anything is added, and FilterSpans belongs after the last span, since it judges a top by its
 * neighbours in the column.
 */
#include "Navigation/NavHeightfield.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using DirectX::XMFLOAT3;

namespace {

/// The whole number of steps, kept within what the field can hold.
int Steps(float steps, int most) {
    // NaN fails the comparison and gives 0. The limit is applied while the value is still a float,
    // as converting one beyond the range of int is undefined.
    return steps >= 0 ? static_cast<int>(std::min(steps, static_cast<float>(most))) : 0;
}

} // namespace

NavTileFrame::NavTileFrame(const NavMesh& mesh, std::uint32_t column, std::uint32_t row)
    : CellSize(mesh.Settings.CellSize),
      CellHeight(mesh.Settings.CellHeight),
      BoundsMin(mesh.Settings.BoundsMin),
      BoundsMax(mesh.Settings.BoundsMax),
      TileSize(mesh.Settings.TileSize) {
    const NavMeshSettings& settings = mesh.Settings;
    // Radius and height round up and the climb rounds down, so rounding errs against the agent. A
    // radius of 0.35 with cells of 0.2 is 1.75 cells, hence 2; the border is then 5 cells, and a
    // tile of 64 gets a field of 74.
    RadiusCells = Steps(std::ceil(settings.AgentRadius / CellSize), kMaxRadiusCells);
    BorderCells = RadiusCells + 3;
    Size = TileSize + 2 * BorderCells;
    // The field starts in the border, before the tile itself: with tiles of 64 and a border of 5,
    // column 1 starts at cell 59 and column 0 at -5.
    OriginCellX = TileSize * static_cast<int>(column) - BorderCells;
    OriginCellZ = TileSize * static_cast<int>(row) - BorderCells;
    // NavSpan stores heights in 16 bits, which sets the limit of 65535.
    MaxSpanHeight = Steps(std::ceil((BoundsMax.y - BoundsMin.y) / CellHeight), 65535);
    ClimbCells = Steps(std::floor(settings.AgentClimb / CellHeight), 65535);
    HeightCells = Steps(std::ceil(settings.AgentHeight / CellHeight), 65535);
    WalkableCosine = std::cos(std::clamp(settings.MaxSlopeDegrees, 0.0f, 89.9f) * 0.017453292f);

    const float border = static_cast<float>(BorderCells) * CellSize, width = static_cast<float>(TileSize) * CellSize;
    const NavTile& tile = mesh.Tiles[row * mesh.TilesX + column];
    const float x = tile.OriginX, z = tile.OriginZ;
    Box = {{x - border, BoundsMin.y, z - border}, {x + width + border, BoundsMax.y, z + width + border}};
}

NavCellHeights::NavCellHeights(const NavTileFrame& frame, float low, float high) {
    const auto steps = [&](float height) { return (height - frame.BoundsMin.y) / frame.CellHeight; };
    // Compared as floats: heights from files may be beyond any integer.
    const float most = static_cast<float>(frame.MaxSpanHeight);
    // The range grows outward to whole steps: 3.2 to 5.005 becomes 3 to 5. A flat piece at exactly
    // 4 would be empty and gets 4 to 5. At the region's top the outer limit wins, so Bottom and
    // Top may both be MaxSpanHeight.
    Bottom = static_cast<int>(std::clamp(std::floor(steps(low)), 0.0f, most));
    // A surface that lies exactly on a step isn't raised by rounding.
    Top = std::min(std::max(static_cast<int>(std::clamp(std::ceil(steps(high) - 0.01f), 0.0f, most)), Bottom + 1),
                   frame.MaxSpanHeight);
}

// ---- Columns of spans ----

void NavHeightfield::Reset(const NavTileFrame& frame) {
    m_Size = frame.Size;
    const auto cells = static_cast<std::size_t>(frame.Size) * frame.Size;
    m_Columns.assign(cells, kNone);
    m_Spans.clear();
    m_Spans.reserve(2 * cells);
    // The free list holds indices into m_Spans, so it has to be emptied along with it.
    m_Free = kNone;
    m_Count = 0;
}

// Walks the column upward, takes out the spans that the new one overlaps or touches, and puts one
// span over them all in their place. That keeps the column sorted and its spans apart. Bottom and
// top must fit into 16 bits.
void NavHeightfield::AddSpan(int column, int row, int bottom, int top, bool walkable, int mergeThreshold) {
    std::uint32_t& first = m_Columns[column + static_cast<std::size_t>(row) * m_Size];
    std::uint32_t previous = kNone, next = first;
    while (next != kNone && m_Spans[next].Bottom <= top) {
        NavSpan& span = m_Spans[next];
        const std::uint32_t after = span.Next;
        if (span.Top < bottom) {
            previous = next;
        } else {
            // The higher top decides, unless the two are close. With a threshold of 2, a walkable
            // top at 20 stays walkable over an unwalkable one at 19, but not when merged with an
            // unwalkable one at 25. This has to happen before top is raised.
            if (std::abs(top - span.Top) <= mergeThreshold)
                walkable |= span.Walkable;
            else if (span.Top > top)
                walkable = span.Walkable;
            bottom = std::min<int>(bottom, span.Bottom);
            top = std::max<int>(top, span.Top);

            (previous == kNone ? first : m_Spans[previous].Next) = after;
            // Next now serves the free list, which is why the successor was read first.
            span.Next = m_Free;
            m_Free = next;
        }
        next = after;
    }

    std::uint32_t added = m_Free;
    if (added != kNone) {
        m_Free = m_Spans[added].Next;
    } else {
        // Growing the vector may move the spans. The links are indices and first refers into
        // m_Columns, so both stay valid.
        added = static_cast<std::uint32_t>(m_Spans.size());
        m_Spans.emplace_back();
    }
    m_Spans[added] = {static_cast<std::uint16_t>(bottom), static_cast<std::uint16_t>(top), walkable, next};
    (previous == kNone ? first : m_Spans[previous].Next) = added;
}

void NavHeightfield::FilterSpans(const NavTileFrame& frame) {
    for (const std::uint32_t first : m_Columns) {
        // What the span below was before this filter touched it: one may step onto a low thing, not onto a second.
        bool wasWalkable = false;
        int below = 0;
        for (std::uint32_t i = first; i != kNone; i = m_Spans[i].Next) {
            NavSpan& span = m_Spans[i];
            // SpanCount stays 0 until this has run, and a second run would count the spans again.
            ++m_Count;
            const bool stepUp = wasWalkable && span.Top - below <= frame.ClimbCells;
            // Read before the flag changes. With a climb of 7, a walkable top at 10 makes one at
            // 16 walkable, but a top at 20 still sees the old flag of the one at 16.
            wasWalkable = span.Walkable;
            below = span.Top;
            span.Walkable |= stepUp;
            // Lack of room overrides the step up. It isn't carried upward: ground beneath a low
            // ledge loses its own top but can still make the ledge walkable.
            if (span.Next != kNone && m_Spans[span.Next].Bottom - span.Top < frame.HeightCells) span.Walkable = false;
        }
    }
}

// ---- Solid things ----

void NavSolidColumns::Reset(const NavTileFrame& frame) {
    m_Size = frame.Size;
    m_Columns.assign(static_cast<std::size_t>(frame.Size) * frame.Size, {});
    // An inverted rectangle means that nothing was touched, so the loops of MoveTo don't run.
    m_MinX = m_MinZ = frame.Size;
    m_MaxX = m_MaxZ = -1;
}

void NavSolidColumns::Add(int column, int row, int bottom, int top, bool walkable, int mergeThreshold) {
    Column& cell = m_Columns[column + static_cast<std::size_t>(row) * m_Size];
    // Needs the highest top from before this piece. With a threshold of 2 and a highest top of 10,
    // a top of 13 replaces the flag, 8 to 12 can only turn it on, and 7 leaves it alone.
    if (top > cell.Highest + mergeThreshold)
        cell.Walkable = walkable;
    else if (top >= cell.Highest - mergeThreshold)
        cell.Walkable |= walkable;
    cell.Lowest = std::min(cell.Lowest, bottom);
    cell.Highest = std::max(cell.Highest, top);
    m_MinX = std::min(m_MinX, column);
    m_MaxX = std::max(m_MaxX, column);
    m_MinZ = std::min(m_MinZ, row);
    m_MaxZ = std::max(m_MaxZ, row);
}

void NavSolidColumns::MoveTo(NavHeightfield& field, int mergeThreshold) {
    for (int z = m_MinZ; z <= m_MaxZ; ++z) {
        for (int x = m_MinX; x <= m_MaxX; ++x) {
            Column& cell = m_Columns[x + static_cast<std::size_t>(z) * m_Size];
            // An untouched cell inside the rectangle still has Lowest above Highest and adds
            // nothing.
            if (cell.Highest >= cell.Lowest)
                field.AddSpan(x, z, cell.Lowest, cell.Highest, cell.Walkable, mergeThreshold);
            cell = {};
        }
    }
    m_MinX = m_MinZ = m_Size;
    m_MaxX = m_MaxZ = -1;
}

// ---- Triangles ----

namespace {

struct Polygon {
    static constexpr int kMaxVertices = 12;

    void Add(const XMFLOAT3& vertex) {
        if (Count < kMaxVertices) Vertices[Count++] = vertex;
    }

    XMFLOAT3 Vertices[kMaxVertices];
    int Count = 0;
};

/// Splits a polygon at a line across an axis. What lies on the line belongs to both parts.
template <float XMFLOAT3::*Axis>
void Cut(const Polygon& polygon, float line, Polygon& below, Polygon& above) {
    below.Count = above.Count = 0;
    for (int i = 0, previous = polygon.Count - 1; i < polygon.Count; previous = i++) {
        const XMFLOAT3 &from = polygon.Vertices[previous], &to = polygon.Vertices[i];
        const float a = line - from.*Axis, b = line - to.*Axis;
        // An end on the line makes no crossing, as the tests below already put it into both parts.
        // From 1 to 4 with the line at 2, a is 1 and b is -2, so t is 1/3.
        if ((a < 0 && b > 0) || (a > 0 && b < 0)) {
            const float t = a / (a - b);
            const XMFLOAT3 crossing{from.x + (to.x - from.x) * t, from.y + (to.y - from.y) * t,
                                    from.z + (to.z - from.z) * t};
            below.Add(crossing);
            above.Add(crossing);
        }
        if (b >= 0) below.Add(to);
        if (b <= 0) above.Add(to);
    }
}

struct Range {
    float Min, Max;
};

template <float XMFLOAT3::*Axis>
Range Extent(const Polygon& polygon) {
    Range range{polygon.Vertices[0].*Axis, polygon.Vertices[0].*Axis};
    for (int i = 1; i < polygon.Count; ++i) {
        range.Min = std::min(range.Min, polygon.Vertices[i].*Axis);
        range.Max = std::max(range.Max, polygon.Vertices[i].*Axis);
    }
    return range;
}

} // namespace

void CutIntoCells(const NavTileFrame& frame, std::span<const XMFLOAT3, 3> triangle, std::vector<NavCellPiece>& pieces) {
    Polygon rest;
    for (const XMFLOAT3& vertex : triangle) rest.Add(vertex);
    const Range wholeX = Extent<&XMFLOAT3::x>(rest), wholeY = Extent<&XMFLOAT3::y>(rest),
                wholeZ = Extent<&XMFLOAT3::z>(rest);
    // Pulled down to the region's top, so that a triangle wholly above it isn't rejected for its
    // height; its pieces are marked IsAbove.
    const float lowest = std::min(wholeY.Min, frame.BoundsMax.y);
    if (!Bounds{{wholeX.Min, lowest, wholeZ.Min}, {wholeX.Max, wholeY.Max, wholeZ.Max}}.Overlaps(frame.Box)) return;

    Polygon row, restOfRow, cell, scratch;
    const int lastZ = frame.CellAtZ(wholeZ.Max);
    // Row -1 holds what lies before the field; it is cut off and dropped. What lies behind the
    // last row is left in rest.
    for (int z = frame.CellAtZ(wholeZ.Min); z <= lastZ; ++z) {
        Cut<&XMFLOAT3::z>(rest, frame.LineZ(z), row, scratch);
        // Swapped before the test, so that rest moves on even when the row is dropped.
        std::swap(rest, scratch);
        if (row.Count < 3 || z < 0) continue;

        const Range rowX = Extent<&XMFLOAT3::x>(row);
        const int lastX = frame.CellAtX(rowX.Max);
        restOfRow = row;
        for (int x = frame.CellAtX(rowX.Min); x <= lastX; ++x) {
            Cut<&XMFLOAT3::x>(restOfRow, frame.LineX(x), cell, scratch);
            std::swap(restOfRow, scratch);
            if (cell.Count < 3 || x < 0) continue;
            const Range height = Extent<&XMFLOAT3::y>(cell);
            // Without this, a piece below the floor would be clamped up to it and appear as ground
            // from 0 to 1.
            if (height.Max < frame.BoundsMin.y) continue;
            const NavCellHeights heights(frame, height.Min, height.Max);
            pieces.push_back({x, z, heights.Bottom, heights.Top, height.Min > frame.BoundsMax.y});
        }
    }
}

} // namespace Engine
