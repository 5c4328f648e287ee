/*
 * Finds ways over the navigation mesh in three steps that a caller runs in order. An A* search
 * over polygons gives a corridor, a funnel pulls a string through the edges between its polygons
 * to get corners, and a last pass drops corners that a straight walk makes needless. The search
 * keeps its nodes, hash table and queue in a pool that is emptied at the start of each search, so
 * two searches must not share one at the same time. The later steps work on the corridor and the
 * waypoints alone and don't need the pool.
 */
#include "Navigation/NavMeshPath.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Engine {

// ---- The pool ----

NavNodePool::NavNodePool(std::uint32_t maxNodes) : m_MaxNodes(std::max(maxNodes, 16u)) {
    // AddNode stops at this size, so adding a node never moves the others, and references to them
    // stay valid during a search.
    Nodes.reserve(m_MaxNodes);
    // A power of two lets probes wrap with a mask, and twice the nodes leaves at least half of the
    // slots free, which ends every probe in Find. 1000 nodes give 2048 slots, which is 11 bits and
    // a shift of 21.
    m_Slots.resize(std::bit_ceil(2 * m_MaxNodes));
    m_SlotShift = 32 - std::countr_zero(m_Slots.size());
}

void NavNodePool::Clear() {
    // The table is large and a search is often short. Slots are freed backwards, so that each is found along the same
    // chain that it was put in.
    for (std::size_t i = Nodes.size(); i-- > 0;) {
        std::uint32_t slot = HomeSlot(Nodes[i].Ref);
        while (m_Slots[slot] != i + 1) slot = (slot + 1) & static_cast<std::uint32_t>(m_Slots.size() - 1);
        m_Slots[slot] = 0;
    }
    Nodes.clear();
    // A search that reached its end early leaves entries waiting here.
    m_Open.clear();
}

std::int32_t NavNodePool::Find(NavPolyRef ref) const {
    // Linear probing: a free slot proves that the polygon has no node, because AddNode would have
    // used that slot.
    for (std::uint32_t slot = HomeSlot(ref); m_Slots[slot] != 0;
         slot = (slot + 1) & static_cast<std::uint32_t>(m_Slots.size() - 1))
        if (Nodes[m_Slots[slot] - 1].Ref == ref) return static_cast<std::int32_t>(m_Slots[slot] - 1);
    return -1;
}

std::int32_t NavNodePool::AddNode(NavPolyRef ref) {
    // A full pool is refused before the table is touched, so slots and nodes always agree.
    if (Nodes.size() >= m_MaxNodes) return -1;
    std::uint32_t slot = HomeSlot(ref);
    while (m_Slots[slot] != 0) slot = (slot + 1) & static_cast<std::uint32_t>(m_Slots.size() - 1);
    Nodes.push_back({.Ref = ref});
    // The size after the push is the node's index + 1, which keeps 0 for free slots.
    m_Slots[slot] = static_cast<std::uint32_t>(Nodes.size());
    return static_cast<std::int32_t>(Nodes.size() - 1);
}

void NavNodePool::PushOpen(OpenEntry entry) {
    // A binary heap with the smallest total on top. Larger parents move down into the hole and the
    // entry is written once: pushing 2 onto 3, 5, 4 moves 5 and then 3 down, and gives 2, 3, 4, 5.
    std::size_t hole = m_Open.size();
    m_Open.push_back(entry);
    for (; hole > 0 && m_Open[(hole - 1) / 2].Total > entry.Total; hole = (hole - 1) / 2)
        m_Open[hole] = m_Open[(hole - 1) / 2];
    m_Open[hole] = entry;
}

NavNodePool::OpenEntry NavNodePool::PopOpen() {
    // The heap must not be empty; callers ask HasOpen first.
    const OpenEntry first = m_Open.front(), last = m_Open.back();
    m_Open.pop_back();
    if (m_Open.empty()) return first;

    // The hole sinks to the bottom, and the last entry rises from there.
    std::size_t hole = 0;
    for (std::size_t child; (child = 2 * hole + 1) < m_Open.size(); hole = child) {
        // The smaller child moves up. Popping 1, 3, 2, 5 lifts the 2 to the top, and the 5 lands
        // in the hole that it left: 2, 3, 5. Sinking first saves comparing the last entry on each
        // level, since it mostly belongs near the bottom anyway.
        if (child + 1 < m_Open.size() && m_Open[child + 1].Total <= m_Open[child].Total) ++child;
        m_Open[hole] = m_Open[child];
    }
    for (; hole > 0 && m_Open[(hole - 1) / 2].Total > last.Total; hole = (hole - 1) / 2)
        m_Open[hole] = m_Open[(hole - 1) / 2];
    m_Open[hole] = last;
    return first;
}

// ---- The search ----

namespace {

/// One search, from the start towards the end.
class PolySearch {
public:
    PolySearch(NavNodePool& pool, const NavMesh& mesh, NavPolyRef end, const XMFLOAT3& endPosition)
        : m_Pool(pool), m_Mesh(mesh), m_End(end), m_EndPosition(endPosition) {}

    /// The end's node, or -1 when it can't be reached.
    std::int32_t Run(NavPolyRef start, const XMFLOAT3& position) {
        // The pool must have been cleared, or the start might get no node or a second one.
        const std::int32_t index = m_Pool.AddNode(start);
        NavNode& first = m_Pool.Nodes[index];
        first.Position = position;
        first.Total = Length(position - m_EndPosition) * kEstimateScale;
        m_Pool.PushOpen({first.Total, index});

        // An improved node is pushed again instead of being moved within the heap, so it can wait
        // here more than once. If its total fell from 12 to 10, the entry with 10 closes it and
        // the one with 12 is skipped later.
        while (m_Pool.HasOpen()) {
            const NavNodePool::OpenEntry entry = m_Pool.PopOpen();
            NavNode& node = m_Pool.Nodes[entry.Node];
            if (node.Closed || entry.Total != node.Total) continue; // Left behind by an improvement.
            node.Closed = true;
            // The search stops when the end is taken from the queue, not when it is first reached,
            // as a shorter way to it may still be waiting.
            if (node.Ref == m_End) return entry.Node;
            Expand(entry.Node);
        }
        // The queue also runs dry when the pool is full and no further polygons can be added, so
        // -1 doesn't prove that no way exists.
        return -1;
    }

    /// The node of the polygon that comes nearest to the end.
    std::int32_t FindNearest() const {
        std::int32_t nearest = -1;
        float best = INFINITY;
        for (std::size_t i = 0; i < m_Pool.Nodes.size(); ++i) {
            // Measured from the closest point of the whole polygon, not from where the path enters
            // it. Open nodes count as well as closed ones, and on a tie the one reached first
            // stays.
            const float distance =
                Length(m_Mesh.ClosestPointOnPoly(m_Pool.Nodes[i].Ref, m_EndPosition) - m_EndPosition);
            if (distance >= best) continue;
            best = distance;
            nearest = static_cast<std::int32_t>(i);
        }
        return nearest;
    }

private:
    static constexpr float kEstimateScale = 0.999f; ///< Keeps rounding from making the estimate too long.

    void Expand(std::int32_t index) {
        // A copy, so that Follow can write to the pool while its input stays the same.
        const NavNode node = m_Pool.Nodes[index];
        const NavPolyRef parent = node.Parent >= 0 ? m_Pool.Nodes[node.Parent].Ref : kNoNavPoly;
        // The reference's high bits name the tile. A polygon's links lie together in the tile's
        // two lists, each range given by a first index and a count.
        const NavTile& tile = m_Mesh.Tiles[node.Ref >> kNavPolyBits];
        const NavPoly& poly = m_Mesh.GetPoly(node.Ref);
        for (std::uint32_t i = 0; i < poly.InternalLinkCount; ++i)
            Follow(index, node, parent, tile.InternalLinks[poly.FirstInternalLink + i]);
        for (std::uint32_t i = 0; i < poly.ExternalLinkCount; ++i)
            Follow(index, node, parent, tile.ExternalLinks[poly.FirstExternalLink + i]);
    }

    void Follow(std::int32_t index, const NavNode& node, NavPolyRef parent, const NavLink& link) {
        // Going straight back to the parent can't help.
        if (link.Ref == parent || !m_Mesh.IsValidPolyRef(link.Ref)) return;

        XMFLOAT3 position;
        float step = 0;
        if (link.Side == NavSide::OffMesh) {
            const OffMeshLink& jump = m_Mesh.OffMeshLinks[link.OffMeshLink];
            // A link can be taken from either end. The walk to its entry counts in full and the
            // link by its scale: 3 to the entry and a link of 10 at scale 0.5 make a step of 8.
            const bool forward = jump.StartRef == node.Ref;
            const XMFLOAT3& entry = forward ? jump.Start : jump.End;
            position = forward ? jump.End : jump.Start;
            step = Length(node.Position - entry) + Length(entry - position) * jump.CostScale;
        } else {
            position = CrossEdge(node, link);
            step = Length(node.Position - position);
        }

        float estimate = Length(position - m_EndPosition);
        // In the end's polygon the rest is a straight line, so it counts as real cost and nothing
        // is left to estimate. The end's total is then the full length of its path, comparable
        // with the totals of waiting nodes.
        if (link.Ref == m_End) {
            step += estimate;
            estimate = 0;
        } else {
            estimate *= kEstimateScale;
        }
        const float cost = node.Cost + step;
        std::int32_t next = m_Pool.Find(link.Ref);
        // The totals decide, not the costs: a way may be shorter so far and enter at a worse place. Rounding and cheap
        // off-mesh links can let a total fall along a way, which must not turn back into itself.
        if (next >= 0 && (cost + estimate >= m_Pool.Nodes[next].Total || LeadsThrough(index, next))) return;
        // With a full pool new polygons are dropped, but known ones can still be improved.
        if (next < 0 && (next = m_Pool.AddNode(link.Ref)) < 0) return;

        NavNode& reached = m_Pool.Nodes[next];
        reached.Cost = cost;
        reached.Position = position;
        reached.Parent = index;
        // A closed node opens again when a better way to it turns up; its neighbours are then
        // looked at once more with the new cost.
        reached.Closed = false;
        reached.Total = cost + estimate;
        m_Pool.PushOpen({reached.Total, next});
    }

    /// Whether the way to a node passes another.
    bool LeadsThrough(std::int32_t node, std::int32_t other) const {
        while (node >= 0 && node != other) node = m_Pool.Nodes[node].Parent;
        // The climb ends at the start, whose parent is -1. A node counts as lying on its own way,
        // so a link back to the same polygon is refused too.
        return node >= 0;
    }

    /// The point of the shared edge over which the way to the end is shortest, as far as this edge knows. Over open
    /// ground that is the straight line; a walk to the nearest point of each edge would go around corners instead, and
    /// make the search look at far more ground.
    XMFLOAT3 CrossEdge(const NavNode& node, const NavLink& link) const {
        const NavMesh::Rect rect = m_Mesh.PolyRect(node.Ref);
        const bool alongZ = link.Side == NavSide::MinX || link.Side == NavSide::MaxX;
        const float line = link.Side == NavSide::MinX   ? rect.MinX
                           : link.Side == NavSide::MaxX ? rect.MaxX
                           : link.Side == NavSide::MinZ ? rect.MinZ
                                                        : rect.MaxZ;
        const XMFLOAT3 &from = node.Position, &to = m_EndPosition;
        // Distances to the edge's line carry no sign, so an end on the near side is treated as if
        // mirrored across it, which gives the shortest way that touches the line.
        const float before = std::fabs((alongZ ? from.x : from.z) - line),
                    after = std::fabs((alongZ ? to.x : to.z) - line), both = before + after;
        const float start = alongZ ? from.z : from.x, end = alongZ ? to.z : to.x;
        // From x 2 over an edge at x 4 to an end at x 10, before is 2 and both is 8, so a quarter
        // of the way along z is done at the edge: z 0 to 8 gives 2. The clamp keeps the point on
        // the part that the two polygons share. With both points on the line there is nothing to
        // divide by, and the start's place is used.
        const float along = std::clamp(both > 0 ? start + (end - start) * (before / both) : start, link.Min, link.Max);
        const float x = alongZ ? line : along, z = alongZ ? along : line;
        // Each polygon has its own plane, and the two may differ a little at the edge, so the
        // height is their mean.
        return {x, 0.5f * (m_Mesh.PolyHeight(node.Ref, x, z) + m_Mesh.PolyHeight(link.Ref, x, z)), z};
    }

    NavNodePool& m_Pool;
    const NavMesh& m_Mesh;
    const NavPolyRef m_End;
    const XMFLOAT3 m_EndPosition;
};

} // namespace

NavPathResult FindPolyPath(NavNodePool& pool, const NavMesh& mesh, NavPolyRef start, NavPolyRef end,
                           const XMFLOAT3& startPosition, const XMFLOAT3& endPosition,
                           std::vector<NavPolyRef>& corridor) {
    // Both are emptied before any return, so a failed call leaves no old corridor behind.
    corridor.clear();
    pool.Clear();
    if (!mesh.IsValidPolyRef(start) || !mesh.IsValidPolyRef(end)) return NavPathResult::None;
    if (start == end) {
        corridor.push_back(start);
        return NavPathResult::Complete;
    }

    PolySearch search(pool, mesh, end, endPosition);
    const std::int32_t last = search.Run(start, startPosition);
    const bool complete = last >= 0;
    // Parents lead from the last node back to the start, hence the reversal below. Without a
    // complete way the corridor leads to the nearest polygon, which may be the start itself.
    for (std::int32_t node = complete ? last : search.FindNearest(); node >= 0; node = pool.Nodes[node].Parent)
        corridor.push_back(pool.Nodes[node].Ref);
    std::reverse(corridor.begin(), corridor.end());
    return complete ? NavPathResult::Complete : NavPathResult::Partial;
}

// ---- Straightening ----

namespace {

// Checked between sections, so one section may overshoot it; StraightenPath cuts the rest off.
constexpr std::size_t kMaxWaypoints = 256;

struct Portal {
    XMFLOAT3 Left, Right;
};

// Twice the signed area of the triangle, seen from above; heights don't count. It is positive when
// b lies to the left of a as portals use the word, 0 when the three are in line.
float CrossOnGround(const XMFLOAT3& origin, const XMFLOAT3& a, const XMFLOAT3& b) {
    return (a.x - origin.x) * (b.z - origin.z) - (a.z - origin.z) * (b.x - origin.x);
}

bool IsSamePlace(const XMFLOAT3& a, const XMFLOAT3& b) {
    const float dx = b.x - a.x, dz = b.z - a.z;
    // The distance is squared, so the limit is 0.0001 on the ground. Height is ignored.
    return dx * dx + dz * dz < 1e-8f;
}

void Emit(const XMFLOAT3& point, std::vector<XMFLOAT3>& waypoints) {
    if (waypoints.empty() || !IsSamePlace(waypoints.back(), point)) waypoints.push_back(point);
}

/// Pulls a string through the portals; the first is the start and the last the end.
void FunnelPortals(const std::vector<Portal>& portals, std::vector<XMFLOAT3>& waypoints) {
    // The funnel is the wedge from the apex between left and right, and each portal may only
    // narrow it. The indices remember which portal each side came from, so the scan can resume
    // there after a bend.
    XMFLOAT3 apex = portals[0].Left, left = apex, right = portals[0].Right;
    std::size_t leftIndex = 0, rightIndex = 0;
    // The string bends at a corner and goes on from there.
    const auto turnAt = [&](XMFLOAT3 corner, std::size_t index) {
        apex = left = right = corner;
        leftIndex = rightIndex = index;
        Emit(apex, waypoints);
        return index;
    };

    for (std::size_t i = 1; i < portals.size(); ++i) {
        const XMFLOAT3 &nextLeft = portals[i].Left, &nextRight = portals[i].Right;
        // The right side moves only inwards; a portal end that would widen the wedge leaves it
        // alone.
        if (CrossOnGround(apex, right, nextRight) >= 0) {
            // A side that still lies on the apex has no direction, so it takes the next end as it
            // is. Otherwise the new right end must stay right of the left side. In x and z, with
            // the apex at 0, 0, left at 4, 1 and the next right end at 8, 4, the cross product is
            // 4 * 4 - 1 * 8 = 8, so the string bends at 4, 1.
            if (IsSamePlace(apex, right) || CrossOnGround(apex, left, nextRight) < 0) {
                right = nextRight;
                rightIndex = i;
            } else {
                // The scan goes back to the corner's portal and continues with the one after it,
                // because the portals since then were judged from the old apex.
                i = turnAt(left, leftIndex);
                continue;
            }
        }
        // The same for the left side, with the signs turned around.
        if (CrossOnGround(apex, left, nextLeft) <= 0) {
            if (IsSamePlace(apex, left) || CrossOnGround(apex, right, nextLeft) > 0) {
                left = nextLeft;
                leftIndex = i;
            } else {
                i = turnAt(right, rightIndex);
                continue;
            }
        }
    }
    Emit(portals.back().Left, waypoints);
}

XMFLOAT3 PolyMiddle(const NavMesh& mesh, NavPolyRef ref) {
    const NavMesh::Rect rect = mesh.PolyRect(ref);
    return {0.5f * (rect.MinX + rect.MaxX), mesh.GetPoly(ref).CenterY, 0.5f * (rect.MinZ + rect.MaxZ)};
}

} // namespace

std::size_t StraightenPath(const NavMesh& mesh, const XMFLOAT3& start, const XMFLOAT3& end,
                           const std::vector<NavPolyRef>& corridor, std::vector<XMFLOAT3>& waypoints) {
    waypoints.clear();
    if (corridor.empty() || !mesh.IsValidPolyRef(corridor[0])) return 0;

    // An off-mesh link cuts the way into sections, each with a string of its own.
    XMFLOAT3 sectionStart = mesh.ClosestPointOnPoly(corridor[0], start);
    std::vector<Portal> portals;
    for (std::size_t i = 0; i < corridor.size() && waypoints.size() < kMaxWaypoints;) {
        // Start and end enter the funnel as portals without width.
        portals.assign(1, {sectionStart, sectionStart});
        const OffMeshLink* jump = nullptr;
        XMFLOAT3 sectionEnd;
        bool broken = false;
        while (i + 1 < corridor.size()) {
            Portal portal;
            // This value stands for no off-mesh link; FindPortal replaces it when the two polygons
            // are joined by one.
            std::uint16_t offMeshLink = 0xFFFF;
            // A corridor can be older than the mesh. Where it no longer holds together, the path
            // ends in the middle of the last polygon that was reached.
            broken = !mesh.IsValidPolyRef(corridor[i + 1]) ||
                     !mesh.FindPortal(corridor[i], corridor[i + 1], portal.Left, portal.Right, offMeshLink);
            if (broken) break;
            if (offMeshLink != 0xFFFF) {
                jump = &mesh.OffMeshLinks[offMeshLink];
                sectionEnd = portal.Left;
                break;
            }
            portals.push_back(portal);
            ++i;
        }
        // The end is moved onto the last polygon, so a partial corridor gives a path that stops as
        // near as that polygon allows.
        if (!jump) sectionEnd = mesh.ClosestPointOnPoly(corridor[i], broken ? PolyMiddle(mesh, corridor[i]) : end);
        portals.push_back({sectionEnd, sectionEnd});

        const std::size_t before = waypoints.size();
        FunnelPortals(portals, waypoints);
        // Emit drops a point at the same place on the ground, whatever its height. A link straight
        // up from 5, 0, 5 to an end at 5, 3, 5 would lose that end without this line.
        if (waypoints.size() == before) waypoints.push_back(sectionEnd);
        if (!jump) break;
        // The next section begins where the link lands, in the polygon after it.
        sectionStart = jump->StartRef == corridor[i] ? jump->End : jump->Start;
        ++i;
    }
    if (waypoints.size() > kMaxWaypoints) waypoints.resize(kMaxWaypoints);
    return waypoints.size();
}

// ---- Needless corners ----

namespace {

/// The length of the straight way over the ground from a point of a polygon to another point; infinite when something
/// is between them.
float MeasureStraightWay(const NavMesh& mesh, NavPolyRef ref, const XMFLOAT3& from, const XMFLOAT3& to) {
    // Follows the line from polygon to polygon and adds up the pieces on their planes, so climbs
    // count towards the length.
    const float dx = to.x - from.x, dz = to.z - from.z;
    XMFLOAT3 position = from;
    float length = 0;
    for (;;) {
        const NavMesh::Rect rect = mesh.PolyRect(ref);
        // Being inside the rectangle isn't enough: the target may be on another floor above or
        // below, so its height must be within half an agent's height too.
        if (to.x >= rect.MinX && to.x <= rect.MaxX && to.z >= rect.MinZ && to.z <= rect.MaxZ) {
            const bool isSameFloor =
                std::fabs(mesh.PolyHeight(ref, to.x, to.z) - to.y) < 0.5f * mesh.Settings.AgentHeight;
            return isSameFloor ? length + Length(to - position) : INFINITY;
        }

        // Out over the side that comes first, if there is ground behind it.
        const float shareX = dx == 0 ? INFINITY : ((dx > 0 ? rect.MaxX : rect.MinX) - from.x) / dx,
                    shareZ = dz == 0 ? INFINITY : ((dz > 0 ? rect.MaxZ : rect.MinZ) - from.z) / dz;
        const bool alongZ = shareX < shareZ;
        const NavSide side =
            alongZ ? (dx > 0 ? NavSide::MaxX : NavSide::MinX) : (dz > 0 ? NavSide::MaxZ : NavSide::MinZ);
        const float share = std::max(0.0f, std::min(shareX, shareZ)), x = from.x + dx * share, z = from.z + dz * share;
        const XMFLOAT3 exit{x, mesh.PolyHeight(ref, x, z), z};
        length += Length(exit - position);
        position = exit;

        const NavTile& tile = mesh.Tiles[ref >> kNavPolyBits];
        const NavPoly& poly = mesh.GetPoly(ref);
        const auto search = [&](const std::vector<NavLink>& links, std::uint32_t first, std::uint32_t count) {
            for (std::uint32_t i = first; i < first + count; ++i) {
                const NavLink& link = links[i];
                // Off-mesh links have a side of their own and so never match: a straight walk
                // doesn't use them.
                if (link.Side == side && (alongZ ? z : x) >= link.Min && (alongZ ? z : x) <= link.Max) return link.Ref;
            }
            return kNoNavPoly;
        };
        ref = search(tile.InternalLinks, poly.FirstInternalLink, poly.InternalLinkCount);
        if (ref == kNoNavPoly) ref = search(tile.ExternalLinks, poly.FirstExternalLink, poly.ExternalLinkCount);
        if (ref == kNoNavPoly) return INFINITY;
    }
}

} // namespace

void SkipNeedlessCorners(const NavMesh& mesh, const XMFLOAT3& start, std::vector<XMFLOAT3>& waypoints) {
    // Just enough to find the polygon under a point, not one beside it.
    const XMFLOAT3 reach{0.01f, 0.5f * mesh.Settings.AgentHeight, 0.01f};
    XMFLOAT3 from = start;
    NavPolyRef ref = mesh.FindNearestPoly(from, reach);
    std::size_t kept = 0;
    // When a corner goes, from and ref stay, so the next corner is judged from the last point
    // kept. The final waypoint is outside the loop and always remains.
    for (std::size_t i = 0; i + 1 < waypoints.size(); ++i) {
        const XMFLOAT3 corner = waypoints[i], &next = waypoints[i + 1];
        // Not over a hill that the way goes around. The little more is for rounding.
        const float around = 1.0001f * (Length(corner - from) + Length(next - corner));
        if (ref != kNoNavPoly && MeasureStraightWay(mesh, ref, from, next) <= around) continue;
        // kept never exceeds i, so writing in place can't overwrite a waypoint that is still to be
        // read.
        from = waypoints[kept++] = corner;
        ref = mesh.FindNearestPoly(from, reach);
    }
    if (waypoints.empty()) return;
    waypoints[kept++] = waypoints.back();
    waypoints.resize(kept);
}

} // namespace Engine
