/*
 * Fills the heightfield of one tile with the cells that colliders cover. Add takes one of three
 * ways: meshes and height fields go into the field triangle by triangle as thin shells, upright
 * boxes are worked out axis by axis without cutting, and the rest becomes triangles whose pieces
 * are gathered in the scratch columns and moved to the field when the shape is complete. The
 * scratch memory belongs to the thread, not to the rasterizer, so only one rasterizer at a time
 * may be at work on a thread.
 */
#include "Navigation/NavRasterizer.h"

#include "Physics/ConvexView.h"
#include "Physics/HeightField.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace Engine {

namespace {

/// The 12 triangles of a posed box.
void BoxTriangles(const XMFLOAT3& half, const Pose& pose, std::vector<XMFLOAT3>& triangles) {
    std::array<XMFLOAT3, 8> corners;
    // The bits of the index choose the sides: 1 for x, 2 for y, 4 for z. Corner 5 thus lies at +x,
    // -y, +z.
    for (int i = 0; i < 8; ++i)
        corners[i] = ToWorld(pose, {i & 1 ? half.x : -half.x, i & 2 ? half.y : -half.y, i & 4 ? half.z : -half.z});
    // Each row goes around its face, so that corners 0, 1, 2 and 0, 2, 3 split it along a
    // diagonal.
    constexpr int kFaces[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
    for (const auto& face : kFaces)
        for (const int i : {0, 1, 2, 0, 2, 3}) triangles.push_back(corners[face[i]]);
}

/// The faces of a hull as fans, in the world.
void TriangulateHull(const ConvexHull& hull, const Pose& pose, std::vector<XMFLOAT3>& triangles) {
    const XMFLOAT3 size = hull.LocalBounds.Max - hull.LocalBounds.Min;
    // Grows with the longest side: a hull of 10 m allows 1 mm. The lower limit keeps it above zero
    // for a hull without any size.
    const float tolerance = std::max({size.x, size.y, size.z, 0.001f}) * 1e-4f;

    struct Corner {
        float Angle;
        XMFLOAT3 Point;
    };
    std::vector<Corner> corners;
    for (const ConvexHull::Plane& plane : hull.Planes) {
        corners.clear();
        XMFLOAT3 center{};
        for (const XMFLOAT3& vertex : hull.Vertices) {
            // A face gets its corners by their distance to its plane, so a vertex where several
            // faces meet is taken by each of them.
            if (std::fabs(Dot(plane.Normal, vertex) - plane.Offset) > tolerance) continue;
            corners.push_back({0, vertex});
            center += vertex;
        }
        // Fewer than three corners span no area. The check also guards the division and corners[0]
        // below.
        if (corners.size() < 3) continue;

        // Around the face's middle.
        center = center * (1.0f / static_cast<float>(corners.size()));
        // Two directions within the face, by which each corner gets an angle around the middle.
        // Sorted by it, the corners follow the outline, which the fan needs: in the order of the
        // vertices its triangles could overlap.
        const XMFLOAT3 right = Normalize(corners[0].Point - center), up = Cross(plane.Normal, right);
        for (Corner& corner : corners)
            corner.Angle = std::atan2(Dot(up, corner.Point - center), Dot(right, corner.Point - center));
        std::stable_sort(corners.begin(), corners.end(),
                         [](const Corner& a, const Corner& b) { return a.Angle < b.Angle; });
        // All triangles start at corner 0: five corners give 0 1 2, 0 2 3 and 0 3 4.
        for (std::size_t i = 2; i < corners.size(); ++i)
            for (const std::size_t corner : {std::size_t{0}, i - 1, i})
                triangles.push_back(ToWorld(pose, corners[corner].Point));
    }
}

NavRasterizer::Scratch& GetScratch() {
    // One for each thread, so tiles can be built side by side without a lock, and the vectors keep
    // their memory for the next tile.
    thread_local NavRasterizer::Scratch s_Scratch;
    return s_Scratch;
}

} // namespace

NavRasterizer::NavRasterizer(const NavTileFrame& frame, NavHeightfield& field)
    : m_Frame(frame), m_Field(field), m_Scratch(GetScratch()) {
    // The scratch outlives the tile, so its columns must be set to this frame before a solid is
    // added.
    m_Scratch.Solids.Reset(frame);
}

void NavRasterizer::Add(const NavBuildInput::Collider& collider) {
    const CollisionShape& shape = collider.Shape;
    if (shape.Kind == ShapeKind::Mesh || shape.Kind == ShapeKind::HeightField) {
        AddSurface(collider);
        return;
    }
    // AddUprightBox marks the whole inside as walkable. A box that rises over the region's top
    // therefore goes through AddSolid, which leaves the pieces up there unwalkable.
    if (const std::optional<Bounds> box = GetUprightBox(collider); box && box->Max.y <= m_Frame.BoundsMax.y) {
        AddUprightBox(*box);
        return;
    }

    std::vector<XMFLOAT3>& triangles = m_Scratch.Triangles;
    triangles.clear();
    if (shape.Kind == ShapeKind::Box) {
        BoxTriangles(shape.HalfExtents, collider.Placement, triangles);
    } else if (shape.Kind == ShapeKind::Hull) {
        // Without hull data the list stays empty, and AddSolid then adds no pieces.
        if (shape.Hull) TriangulateHull(*shape.Hull, collider.Placement, triangles);
    } else {
        // Other kinds are filled as their bounding box, without a rotation: from 2 to 6 on an axis
        // gives a half size of 2 around 4.
        BoxTriangles((collider.Box.Max - collider.Box.Min) * 0.5f,
                     {.Position = (collider.Box.Min + collider.Box.Max) * 0.5f}, triangles);
    }
    AddSolid(triangles);
}

bool NavRasterizer::IsWalkable(std::span<const XMFLOAT3, 3> triangle) const {
    // The normal's y over its length is 1 for a floor and 0 for a wall. Its sign is dropped, so
    // the order of the corners doesn't matter and a face that looks down passes as well. Triangles
    // with next to no area are never walkable, which also avoids a division by zero.
    const XMFLOAT3 normal = Cross(triangle[1] - triangle[0], triangle[2] - triangle[0]);
    const float length = Length(normal);
    return length > 1e-12f && std::fabs(normal.y) / length >= m_Frame.WalkableCosine;
}

void NavRasterizer::AddSurface(const NavBuildInput::Collider& collider) {
    // The field as the shape sees it.
    const Bounds& field = m_Frame.Box;
    // Inside out at first, so that the first Union yields just the first corner.
    Bounds local{{INFINITY, INFINITY, INFINITY}, {-INFINITY, -INFINITY, -INFINITY}};
    // Under a rotation any of the eight corners can be the outermost one, so two of them would not
    // do. The local box holds the whole field and may be larger than it.
    for (int i = 0; i < 8; ++i) {
        const XMFLOAT3 corner{i & 1 ? field.Max.x : field.Min.x, i & 2 ? field.Max.y : field.Min.y,
                              i & 4 ? field.Max.z : field.Min.z};
        const XMFLOAT3 point = ToLocal(collider.Placement, corner);
        local = Union(local, {point, point});
    }

    const auto add = [&](const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c) {
        const std::array<XMFLOAT3, 3> triangle{ToWorld(collider.Placement, a), ToWorld(collider.Placement, b),
                                               ToWorld(collider.Placement, c)};
        // Judged after the pose is applied, since a tilted mesh has other slopes than its own
        // data.
        const bool walkable = IsWalkable(triangle);
        ++m_TriangleCount;
        m_Scratch.Pieces.clear();
        CutIntoCells(m_Frame, triangle, m_Scratch.Pieces);
        // A shell has no inside to close, so pieces above the region are dropped here, while
        // AddSolid keeps them.
        for (const NavCellPiece& piece : m_Scratch.Pieces)
            if (!piece.IsAbove)
                m_Field.AddSpan(piece.Column, piece.Row, piece.Bottom, piece.Top, walkable, m_Frame.ClimbCells);
    };
    if (collider.Shape.Mesh)
        collider.Shape.Mesh->ForTrianglesInBox(local, [&](const TriangleMesh::Triangle& t) { add(t.A, t.B, t.C); });
    else if (collider.Shape.Heights)
        collider.Shape.Heights->ForTrianglesInBox(
            local, [&](const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c, std::uint32_t) { add(a, b, c); });
}

void NavRasterizer::AddSolid(std::span<const XMFLOAT3> triangles) {
    // Written as i + 2 < size because size - 2 would wrap around for an empty list.
    for (std::size_t i = 0; i + 2 < triangles.size(); i += 3) {
        const std::span<const XMFLOAT3, 3> triangle(triangles.data() + i, 3);
        const bool walkable = IsWalkable(triangle);
        ++m_TriangleCount;
        m_Scratch.Pieces.clear();
        CutIntoCells(m_Frame, triangle, m_Scratch.Pieces);
        // A roof over the region's top still closes the house below it; nobody walks on it.
        for (const NavCellPiece& piece : m_Scratch.Pieces)
            m_Scratch.Solids.Add(piece.Column, piece.Row, piece.Bottom, piece.Top, walkable && !piece.IsAbove,
                                 m_Frame.ClimbCells);
    }
    // Once for the whole shape: a column reaches from its lowest to its highest point, and these
    // are known only after the last triangle.
    m_Scratch.Solids.MoveTo(m_Field, m_Frame.ClimbCells);
}

// ---- Upright boxes: nearly everything on a map, so they skip the cutting. The result is the same. ----

std::optional<Bounds> GetUprightBox(const NavBuildInput::Collider& collider) {
    const XMFLOAT4& q = collider.Placement.Rotation;
    // Compared exactly, so only an unrotated box counts. A quarter turn also leaves a box in line
    // with the axes, but it takes the way over the triangles.
    if (collider.Shape.Kind != ShapeKind::Box || q.x != 0 || q.y != 0 || q.z != 0 || q.w != 1) return std::nullopt;
    const XMFLOAT3 &center = collider.Placement.Position, &half = collider.Shape.HalfExtents;
    return Bounds{center - half, center + half};
}

bool CoversField(const NavTileFrame& frame, const Bounds& box) {
    // The sides must lie more than one cell outside, so that no column of the field belongs to the
    // rim. With cells of 0.25 and a field from 0 to 16, the box must start below -0.25 and end
    // beyond 16.25.
    const float margin = frame.CellSize;
    return box.Min.x < frame.Box.Min.x - margin && box.Max.x > frame.Box.Max.x + margin &&
           box.Min.z < frame.Box.Min.z - margin && box.Max.z > frame.Box.Max.z + margin &&
           box.Max.y <= frame.BoundsMax.y;
}

NavCellHeights FlatBoxHeights(const NavTileFrame& frame, const Bounds& box) {
    NavCellHeights heights(frame, box.Max.y, box.Max.y);
    // A bottom below the region is left out, and only the cells at the top remain. Otherwise both
    // ranges are joined: 0 to 1 and 7 to 8 give 0 to 8.
    if (box.Min.y >= frame.BoundsMin.y) {
        const NavCellHeights bottom(frame, box.Min.y, box.Min.y);
        heights.Bottom = std::min(heights.Bottom, bottom.Bottom);
        heights.Top = std::max(heights.Top, bottom.Top);
    }
    return heights;
}

namespace {

/// How a box lies over the cells of one axis.
enum Cover : std::uint8_t {
    kInside = 1, ///< The cell holds a part of the box, however thin.
    kFace = 2,   ///< One of its two faces across the axis touches the cell.
};

/// One axis of the field: which cell a coordinate lies in, and where a cell ends.
template <typename CellAt, typename Line>
struct CellAxis {
    /// Marks what a box reaches, as cutting it along the lines would: a line belongs to both its cells.
    void Cover(float low, float high, std::vector<std::uint8_t>& cells) const {
        std::fill(cells.begin(), cells.end(), std::uint8_t{0});
        Mark(low, high, kInside, cells);
        Mark(low, low, kFace, cells);
        Mark(high, high, kFace, cells);
    }

    void Mark(float low, float high, std::uint8_t mark, std::vector<std::uint8_t>& cells) const {
        // A face has no extent along its axis, so it would fail the test below, which asks for a
        // part with some length.
        const bool isPoint = low == high;
        for (int i = Cell(low), last = Cell(high); i <= last; ++i) {
            const float end = End(i);
            if (low <= end && i >= 0 && (isPoint || low < std::min(high, end))) cells[i] |= mark;
            if (high < end) return;
            // The rest of the box starts where this cell ends. With cells that end at 1, 2 and 3,
            // a box from 0.5 to 2 marks the first two; at the third nothing is left of it.
            low = std::max(low, end);
        }
    }

    CellAt Cell;
    Line End;
};
template <typename CellAt, typename Line>
CellAxis(CellAt, Line) -> CellAxis<CellAt, Line>;

} // namespace

void NavRasterizer::AddUprightBox(const Bounds& box) {
    // Counted as if the box had been cut, so the total doesn't depend on the way taken.
    m_TriangleCount += kBoxTriangles;
    m_Scratch.CoverX.resize(m_Frame.Size);
    m_Scratch.CoverZ.resize(m_Frame.Size);
    const CellAxis alongX{[&](float x) { return m_Frame.CellAtX(x); }, [&](int cell) { return m_Frame.LineX(cell); }};
    const CellAxis alongZ{[&](float z) { return m_Frame.CellAtZ(z); }, [&](int cell) { return m_Frame.LineZ(cell); }};
    alongX.Cover(box.Min.x, box.Max.x, m_Scratch.CoverX);
    alongZ.Cover(box.Min.z, box.Max.z, m_Scratch.CoverZ);

    // The inside is known by its flat top and bottom, the rim by the sides as well.
    const NavCellHeights sides(m_Frame, box.Min.y, box.Max.y), inside = FlatBoxHeights(m_Frame, box);
    for (int z = 0; z < m_Frame.Size; ++z) {
        const std::uint8_t coverZ = m_Scratch.CoverZ[z];
        if (coverZ == 0) continue;
        for (int x = 0; x < m_Frame.Size; ++x) {
            const std::uint8_t coverX = m_Scratch.CoverX[x];
            // A cell is inside when the box has a part in it on both axes. It is on the rim when a
            // face across one axis meets a part along the other. With kInside | kFace on x and
            // kInside on z it is both; with kFace alone on x it is only rim.
            const bool isInside = coverX & coverZ & kInside;
            const bool isRim = (coverX & kFace && coverZ & kInside) || (coverX & kInside && coverZ & kFace);
            if (!isInside && !isRim) continue;
            NavCellHeights heights = isInside ? inside : sides;
            // Such a cell holds flat faces and a side, so it gets the wider range of the two.
            if (isInside && isRim) {
                heights.Bottom = std::min(heights.Bottom, sides.Bottom);
                heights.Top = std::max(heights.Top, sides.Top);
            }
            // A cell that only a side touches gets no floor from this box, as a wall is not
            // walkable.
            m_Field.AddSpan(x, z, heights.Bottom, heights.Top, isInside, m_Frame.ClimbCells);
        }
    }
}

} // namespace Engine
