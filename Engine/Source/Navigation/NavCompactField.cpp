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
        for (std::uint32_t i = field.First(cell); i != NavHeightfield::kNone && m_Counts[cell] < 255;) {
            const NavSpan& span = field[i];
            i = span.Next;
            if (!span.Walkable) continue;
            Spans.push_back({.Y = span.Top, .Ceiling = i == NavHeightfield::kNone ? INT32_MAX : field[i].Bottom});
            ++m_Counts[cell];
        }
    }
    LinkSpans(frame);
}

void NavCompactField::LinkSpans(const NavTileFrame& frame) {
    for (int z = 0; z < m_Size; ++z) {
        for (int x = 0; x < m_Size; ++x) {
            const std::uint32_t cell = CellIndex(x, z);
            for (std::uint32_t i = m_First[cell]; i < EndSpan(cell); ++i) {
                NavCompactSpan& span = Spans[i];
                for (int direction = 0; direction < 4; ++direction) {
                    const int nextX = x + kNavDirections[direction].X, nextZ = z + kNavDirections[direction].Z;
                    if (nextX < 0 || nextZ < 0 || nextX >= m_Size || nextZ >= m_Size) continue;
                    const std::uint32_t next = cell + Step(direction);
                    for (std::uint32_t j = m_First[next]; j < EndSpan(next); ++j) {
                        const NavCompactSpan& other = Spans[j];
                        const std::int64_t room =
                            std::int64_t{std::min(span.Ceiling, other.Ceiling)} - std::max(span.Y, other.Y);
                        if (room < frame.HeightCells || std::abs(other.Y - span.Y) > frame.ClimbCells) continue;
                        span.Neighbours[direction] = static_cast<std::uint8_t>(j - m_First[next]);
                        break;
                    }
                }
            }
        }
    }
}

void NavCompactField::Relax(NavCompactSpan& span, std::uint32_t cell, int direction, int turn) const {
    const std::uint32_t next = Neighbour(span, cell, direction);
    if (next == kNone) return;
    int distance = std::min<int>(span.Distance, Spans[next].Distance + 2);
    const std::uint32_t corner = Neighbour(Spans[next], cell + Step(direction), turn);
    if (corner != kNone) distance = std::min(distance, Spans[corner].Distance + 3);
    span.Distance = static_cast<std::uint8_t>(distance);
}

void NavCompactField::Erode(int radiusCells) {
    for (NavCompactSpan& span : Spans) {
        const auto& n = span.Neighbours;
        span.Distance = std::max({n[0], n[1], n[2], n[3]}) == NavCompactSpan::kNoNeighbour ? 0 : 255;
    }

    // Once from the low corner to the high one and once back.
    const auto cells = static_cast<std::uint32_t>(m_First.size());
    for (std::uint32_t cell = 0; cell < cells; ++cell) {
        for (std::uint32_t i = m_First[cell]; i < EndSpan(cell); ++i) {
            if (Spans[i].Distance == 0) continue;
            Relax(Spans[i], cell, 0, 3);
            Relax(Spans[i], cell, 3, 2);
        }
    }
    for (std::uint32_t cell = cells; cell-- > 0;) {
        for (std::uint32_t i = m_First[cell]; i < EndSpan(cell); ++i) {
            if (Spans[i].Distance == 0) continue;
            Relax(Spans[i], cell, 2, 1);
            Relax(Spans[i], cell, 1, 0);
        }
    }
    for (NavCompactSpan& span : Spans) span.Blocked = span.Distance < 2 * radiusCells;
}

} // namespace Engine
