/*
 * Builds a compact map of the floors one can stand on in a tile and marks those too near an edge.
 * Build copies the walkable spans of the height field into one array, cell after cell, and links
 * each to the spans one can step to in the four neighbouring cells. Erode then needs these links:
 * it spreads the distance from the nearest edge over them in two passes and blocks the spans that
 * lie within the radius.
 */
#include "Navigation/NavCompactField.h"

#include <algorithm>

namespace Engine {

void NavCompactField::Build(const NavHeightfield& field, const NavTileFrame& frame) {
    m_Size = frame.Size;
    const auto cells = static_cast<std::size_t>(m_Size) * m_Size;
    m_First.resize(cells);
    m_Counts.assign(cells, 0);
    Spans.clear();
    for (std::size_t cell = 0; cell < cells; ++cell) {
        m_First[cell] = static_cast<std::uint32_t>(Spans.size());
        // Stops at 255 spans because the counts are bytes. A cell's list has to run from low to
        // high, as the following span is taken for the ceiling.
        for (std::uint32_t i = field.First(cell); i != NavHeightfield::kNone && m_Counts[cell] < 255;) {
            const NavSpan& span = field[i];
            i = span.Next;
            if (!span.Walkable) continue;
            // The next span bounds the room even if it isn't walkable itself. A top of 10 under a
            // bottom of 18 leaves 8 cells of room; the topmost span is open upwards.
            Spans.push_back({.Y = span.Top, .Ceiling = i == NavHeightfield::kNone ? INT32_MAX : field[i].Bottom});
            ++m_Counts[cell];
        }
    }
    LinkSpans(frame);
}

void NavCompactField::LinkSpans(const NavTileFrame& frame) {
    // Local copies: the compiler can't know that writing a neighbour's number leaves the members alone.
    const int size = m_Size, heightCells = frame.HeightCells, climbCells = frame.ClimbCells;
    const std::uint32_t* const firsts = m_First.data();
    const std::uint8_t* const counts = m_Counts.data();
    NavCompactSpan* const spans = Spans.data();

    // Returns the place within the neighbouring cell, not in Spans, of the lowest span that fits.
    // For floors 10 and 12 under ceilings 30 and 20 the shared room is 20 - 12 = 8 and the climb
    // 2. The room is 64 bits wide because INT32_MAX minus a negative floor would overflow an int.
    const auto link = [=](NavCompactSpan& span, std::uint32_t next) {
        const std::uint32_t first = firsts[next], count = counts[next];
        for (std::uint32_t i = 0; i < count; ++i) {
            const NavCompactSpan& other = spans[first + i];
            const std::int64_t room = std::int64_t{std::min(span.Ceiling, other.Ceiling)} - std::max(span.Y, other.Y);
            if (room >= heightCells && std::abs(other.Y - span.Y) <= climbCells) return static_cast<std::uint8_t>(i);
        }
        return NavCompactSpan::kNoNeighbour;
    };
    std::uint32_t cell = 0;
    for (int z = 0; z < size; ++z) {
        for (int x = 0; x < size; ++x, ++cell) {
            for (std::uint32_t i = firsts[cell], end = i + counts[cell]; i < end; ++i) {
                NavCompactSpan& span = spans[i];
                // Cells lie row by row along x. Directions 0 to 3 are x - 1, z + 1, x + 1 and z -
                // 1; Erode relies on this order. Sides on the tile's border are left as the span
                // was created.
                if (x > 0) span.Neighbours[0] = link(span, cell - 1);
                if (z + 1 < size) span.Neighbours[1] = link(span, cell + size);
                if (x + 1 < size) span.Neighbours[2] = link(span, cell + 1);
                if (z > 0) span.Neighbours[3] = link(span, cell - size);
            }
        }
    }
}

void NavCompactField::Erode(int radiusCells) {
    for (NavCompactSpan& span : Spans) {
        const auto& n = span.Neighbours;
        // One missing neighbour makes a span an edge. The test relies on kNoNeighbour being
        // greater than any real place in a cell.
        span.Distance = std::max({n[0], n[1], n[2], n[3]}) == NavCompactSpan::kNoNeighbour ? 0 : 255;
    }

    // Once from the low corner to the high one and once back. Each time the neighbours already passed, and the ones
    // across the corner from them, say how far the edge is at most.
    const std::uint32_t* const firsts = m_First.data();
    const std::uint8_t* const counts = m_Counts.data();
    NavCompactSpan* const spans = Spans.data();
    const auto relax = [=, this](NavCompactSpan& span, std::uint32_t cell, int direction, int turn) {
        if (span.Neighbours[direction] == NavCompactSpan::kNoNeighbour) return;
        const std::uint32_t next = cell + Step(direction);
        const NavCompactSpan& other = spans[firsts[next] + span.Neighbours[direction]];
        // A straight step costs 2 and a diagonal one 3, close to the true ratio of 1.41. The
        // diagonal cell is reached through the straight neighbour's own link. Distances only
        // shrink from 255, so they fit in the byte.
        int distance = std::min<int>(span.Distance, other.Distance + 2);
        if (other.Neighbours[turn] != NavCompactSpan::kNoNeighbour)
            distance = std::min(distance, spans[firsts[next + Step(turn)] + other.Neighbours[turn]].Distance + 3);
        span.Distance = static_cast<std::uint8_t>(distance);
    };
    const auto cells = static_cast<std::uint32_t>(m_First.size());
    for (std::uint32_t cell = 0; cell < cells; ++cell) {
        for (std::uint32_t i = firsts[cell], end = i + counts[cell]; i < end; ++i) {
            if (spans[i].Distance == 0) continue;
            // Takes x - 1 with the corner x - 1, z - 1, then z - 1 with the corner x + 1, z - 1:
            // the four cells already passed. The way back covers the other four.
            relax(spans[i], cell, 0, 3);
            relax(spans[i], cell, 3, 2);
        }
    }
    for (std::uint32_t cell = cells; cell-- > 0;) {
        for (std::uint32_t i = firsts[cell], end = i + counts[cell]; i < end; ++i) {
            if (spans[i].Distance == 0) continue;
            relax(spans[i], cell, 2, 1);
            relax(spans[i], cell, 1, 0);
        }
    }
    // Twice the radius, as a straight step counts 2. With radius 2 the distances 0, 2 and 3 are
    // blocked and 4 stays free; radius 0 blocks nothing, and from 128 on everything is blocked.
    for (NavCompactSpan& span : Spans) span.Blocked = span.Distance < 2 * radiusCells;
}

} // namespace Engine
