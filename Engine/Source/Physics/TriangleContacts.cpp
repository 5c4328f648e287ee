/*
 * Turns the contacts between one shape and many triangles into a few manifolds, one for each
 * direction. Add is called for each triangle and Write once after the last. Contacts on a face go
 * straight into the group of their direction. Those on edges and corners wait, because only the
 * full set of triangles shows whether a neighbour covers the edge. Write decides on them, then
 * hands out the groups from the deepest to the shallowest, each with its points reduced.
 */
#include "Physics/TriangleContacts.h"

#include "Physics/ConvexQueries.h"
#include "Physics/DoubleMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {
namespace {

// The cosine of about 2.6 degrees.
constexpr float kSameDirection = 0.999f;     ///< For contacts that share a group.
// The cosine of about 0.18 degrees.
constexpr float kExactlyAligned = 0.999995f; ///< Fast things take off from a slope of a single degree.
constexpr float kFlat = 0.001f;              ///< Metres by which a surface may bend and still count as flat.

} // namespace

// Also empties a group that is taken over. Separation is negative in depth, so Deepest starts at
// the largest value and falls with each point.
void TriangleContacts::Group::Open(const XMFLOAT3& normal) {
    Normal = normal;
    Count = 0;
    Deepest = FLT_MAX;
}

/// When there are too many points, those that carry the shape must stay. Else it rocks for ever on uneven ground.
void TriangleContacts::Group::DropHoveringPoints() {
    constexpr float kTouching = 0.002f;
    if (Count <= ContactManifold::kMaxPoints) return;
    // Moves the carrying points to the front, so that cutting the count drops the others.
    const auto carriesEnd = std::partition(
        Points, Points + Count, [](const ContactManifold::Point& point) { return point.Separation < kTouching; });
    // Fewer than three points span no area, so then all stay and ReduceContacts chooses. Of six
    // points with four touching, those four remain.
    if (carriesEnd - Points >= 3) Count = static_cast<int>(carriesEnd - Points);
}

// The side follows from the order of the corners and may face away from the shape, so callers turn
// it as they need.
XMFLOAT3 TriangleContacts::Triangle::Normal() const {
    return Normalize(Cross(Corners[1] - Corners[0], Corners[2] - Corners[0]));
}

// Exact comparison works for neighbours because equal corners in the collider's frame go through
// the same pose and come out equal.
bool TriangleContacts::Triangle::HasCorner(const XMFLOAT3& point) const {
    return point == Corners[0] || point == Corners[1] || point == Corners[2];
}

// How far the triangle reaches beyond the point along the direction. For one of its own corners
// this is 0 when no other is higher.
float TriangleContacts::Triangle::RiseAbove(const XMFLOAT3& point, const XMFLOAT3& direction) const {
    return std::max(
        {Dot(Corners[0] - point, direction), Dot(Corners[1] - point, direction), Dot(Corners[2] - point, direction)});
}

TriangleContacts::TriangleContacts(const ShapePose& shape, const Pose& collider, float margin)
    : m_Shape(shape), m_Collider(collider), m_Up(RotateByQuaternion(collider.Rotation, {0, 1, 0})), m_Margin(margin) {}

void TriangleContacts::Add(const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c, bool isGround) {
    const Triangle triangle{{ToWorld(m_Collider, a), ToWorld(m_Collider, b), ToWorld(m_Collider, c)}};
    const XMFLOAT3(&corners)[3] = triangle.Corners;
    ContactManifold manifold;
    if (!CollideTriangle(m_Shape, corners[0], corners[1], corners[2], isGround ? &m_Up : nullptr, m_Margin, manifold))
        return;

    // Takes the absolute value because the triangle may be wound either way. Contacts that lean
    // from the face come from an edge or a corner.
    const bool isOnFace = std::fabs(Dot(triangle.Normal(), manifold.Normal)) > kExactlyAligned;
    if (m_Shape.Shape->Kind == ShapeKind::Capsule) {
        ContactManifold ends;
        // Replaces the normal contact altogether, and the triangle isn't remembered for Write.
        if (FindPiercingEnd(triangle, ends)) return AddToGroup(ends);
        // One point can't hold a capsule level, so the ends over the triangle are looked for too.
        // On a face they replace the point; at an edge they are added, and the edge contact still
        // waits for Write.
        if (manifold.Count == 1 && FindCapsuleEnds(triangle, manifold.Normal, ends)) {
            if (isOnFace) {
                manifold = ends;
            } else {
                AddToGroup(ends);
            }
        }
    }

    // Without room to remember the triangle, its edge contact couldn't be judged later, so it is
    // taken as it is.
    const bool hasRoom = m_TriangleCount < kMaxTriangles;
    if (isOnFace || !hasRoom) {
        AddToGroup(manifold);
    } else {
        // Refers to the place where the triangle is stored just below, so these steps belong
        // together. A triangle has at most one edge contact.
        m_EdgeContacts[m_EdgeContactCount++] = {m_TriangleCount, manifold.Normal, manifold.Points[0]};
    }
    if (hasRoom) m_Triangles[m_TriangleCount++] = triangle;
}

int TriangleContacts::Write(std::span<ContactManifold> manifolds) {
    // Must come before the sorting, since these contacts can open groups, replace them or make
    // them deeper.
    for (int i = 0; i < m_EdgeContactCount; ++i) AddEdgeContact(m_EdgeContacts[i]);

    Group* order[kMaxGroups];
    for (int i = 0; i < m_GroupCount; ++i) {
        int place = i;
        // Insertion sort by depth; the groups themselves stay where they are.
        for (; place > 0 && order[place - 1]->Deepest > m_Groups[i].Deepest; --place) order[place] = order[place - 1];
        order[place] = &m_Groups[i];
    }
    // When the caller has less room, the shallowest groups are left out.
    const int count = std::min(m_GroupCount, static_cast<int>(manifolds.size()));
    for (int i = 0; i < count; ++i) {
        Group& group = *order[i];
        group.DropHoveringPoints();
        manifolds[i].Normal = group.Normal;
        manifolds[i].Count = ReduceContacts({group.Points, static_cast<std::size_t>(group.Count)}, group.Normal);
        std::copy_n(group.Points, manifolds[i].Count, manifolds[i].Points);
    }
    return count;
}

void TriangleContacts::AddToGroup(const ContactManifold& manifold) {
    Group* group = FindGroup(manifold);
    if (!group) return;
    for (int i = 0; i < manifold.Count; ++i) {
        // A full group is thinned out first, so a new point always finds room.
        if (group->Count == kMaxGroupPoints)
            group->Count = ReduceContacts({group->Points, kMaxGroupPoints}, group->Normal);
        group->Points[group->Count++] = manifold.Points[i];
        group->Deepest = std::min(group->Deepest, manifold.Points[i].Separation);
    }
}

/// The group of the manifold's direction. When all are taken, the shallowest makes room for something deeper.
TriangleContacts::Group* TriangleContacts::FindGroup(const ContactManifold& manifold) {
    for (int i = 0; i < m_GroupCount; ++i)
        if (Dot(m_Groups[i].Normal, manifold.Normal) > kSameDirection) return &m_Groups[i];
    Group* group = &m_Groups[m_GroupCount];
    if (m_GroupCount < kMaxGroups) {
        ++m_GroupCount;
    } else {
        // The shallowest group is the one with the largest separation.
        group = std::max_element(m_Groups, m_Groups + kMaxGroups,
                                 [](const Group& a, const Group& b) { return a.Deepest < b.Deepest; });
        // Judged by the first point alone. Null tells AddToGroup to drop the manifold.
        if (manifold.Points[0].Separation >= group->Deepest) return nullptr;
    }
    group->Open(manifold.Normal);
    return group;
}

/// The ends of a capsule that are over the triangle. When it falls fast on one of them, the other follows at once.
bool TriangleContacts::FindCapsuleEnds(const Triangle& triangle, const XMFLOAT3& towards,
                                       ContactManifold& manifold) const {
    const ShapeView view(*m_Shape.Shape, m_Shape.Pose);
    const XMFLOAT3(&corners)[3] = triangle.Corners;
    const XMFLOAT3 normal = triangle.Normal();
    // Turned to the side that the contact pushes to, so heights count from there.
    manifold.Normal = Dot(normal, towards) < 0 ? -normal : normal;
    for (const XMFLOAT3& end : view.Vertices) {
        const auto isInside = [&](const XMFLOAT3& from, const XMFLOAT3& to) {
            // Distance from the edge in metres, positive inside. The small tolerance keeps an end
            // that lies on a seam from being missed by both triangles.
            return Dot(Cross(Normalize(to - from), end - from), normal) > -kFlat;
        };
        // The point is put halfway between the surface of the capsule and the triangle. An end
        // 0.48 above with radius 0.5 has a separation of -0.02, and its point lies 0.01 below the
        // triangle.
        const float height = Dot(end - corners[0], manifold.Normal), separation = height - view.Radius;
        if (height > 0 && separation < m_Margin && isInside(corners[0], corners[1]) &&
            isInside(corners[1], corners[2]) && isInside(corners[2], corners[0]))
            manifold.Points[manifold.Count++] = {end - manifold.Normal * (0.5f * (height + view.Radius)), separation};
    }
    return manifold.Count > 0;
}

/// The end of a capsule that has spun through the triangle. It belongs where the middle still is.
bool TriangleContacts::FindPiercingEnd(const Triangle& triangle, ContactManifold& manifold) const {
    const ShapeView view(*m_Shape.Shape, m_Shape.Pose);
    // A capsule's core has just its two ends, so their average is the middle.
    if (view.Vertices.size() != 2) return false;
    const XMFLOAT3(&corners)[3] = triangle.Corners;
    const XMFLOAT3 middle = (view.Vertices[0] + view.Vertices[1]) * 0.5f, face = triangle.Normal();
    // The side of the middle decides where the capsule belongs.
    const float side = Dot(middle - corners[0], face), above = std::fabs(side);
    const XMFLOAT3 normal = side < 0 ? -face : face;
    for (const XMFLOAT3& end : view.Vertices) {
        const float height = Dot(end - corners[0], normal);
        // Skips ends on the right side. A middle exactly on the plane tells no side.
        if (height >= 0 || above <= 0) continue;
        // Where the axis passes through the plane. With the middle 0.3 above and the end 0.1
        // below, that is three quarters of the way to the end.
        const XMFLOAT3 crossing = middle + (end - middle) * (above / (above - height));
        const auto isInside = [&](const XMFLOAT3& from, const XMFLOAT3& to) {
            return Dot(Cross(Normalize(to - from), crossing - from), face) > -kFlat;
        };
        if (!isInside(corners[0], corners[1]) || !isInside(corners[1], corners[2]) || !isInside(corners[2], corners[0]))
            continue;
        manifold.Normal = normal;
        // Height is negative here: 0.1 behind with radius 0.2 gives -0.3, enough to bring the
        // whole end back.
        manifold.Points[0] = {end - normal * (0.5f * (height + view.Radius)), height - view.Radius};
        manifold.Count = 1;
        // The other end needs no test, as the middle lies between them and it must be in front.
        return true;
    }
    return false;
}

/// An edge or a corner only counts where the surface around it doesn't come closer to the shape.
void TriangleContacts::AddEdgeContact(const EdgeContact& contact) {
    const Triangle& triangle = m_Triangles[contact.Triangle];
    XMFLOAT3 touched[3];
    int touchedCount = 0;
    // The topmost corners along the contact's normal: one for a corner, two for an edge. The
    // highest always qualifies, so the first entry is set.
    for (const XMFLOAT3& corner : triangle.Corners)
        if (triangle.RiseAbove(corner, contact.Normal) < kFlat) touched[touchedCount++] = corner;

    bool isHidden = false, isSlope = false;
    for (int i = 0; i < m_TriangleCount && !isSlope; ++i) {
        const Triangle& other = m_Triangles[i];
        // A neighbour that doesn't rise beyond the touched feature can't come closer to the shape
        // than it does.
        if (i == contact.Triangle || other.RiseAbove(touched[0], contact.Normal) < kFlat) continue;
        // Only a triangle that shares the whole touched feature continues the surface there.
        if (!std::all_of(touched, touched + touchedCount, [&](const XMFLOAT3& p) { return other.HasCorner(p); }))
            continue;
        isHidden = true;
        const XMFLOAT3 face = other.Normal();
        // Looks from the neighbour's plane, turned towards the shape. If this triangle rises above
        // it, the two form a hollow and this one is the slope.
        isSlope = triangle.RiseAbove(touched[0], Dot(face, contact.Normal) < 0 ? -face : face) >= kFlat;
    }
    // The neighbour carries the shape. On level ground a contact that leans at a seam ends here,
    // as this triangle rises 0 above its neighbour's plane; otherwise things would stumble over
    // seams.
    if (isHidden && !isSlope) return;

    ContactManifold manifold;
    manifold.Normal = contact.Normal;
    manifold.Points[0] = contact.Point;
    manifold.Count = 1;
    if (isSlope) MoveToFace(triangle, manifold);
    // Moving to the face can widen the separation beyond the margin.
    if (manifold.Points[0].Separation < m_Margin) AddToGroup(manifold);
}

/// What comes to the foot of a slope will meet the slope and not its edge.
void TriangleContacts::MoveToFace(const Triangle& triangle, ContactManifold& manifold) const {
    XMFLOAT3 face = triangle.Normal();
    if (Dot(face, manifold.Normal) < 0) face = -face;
    const ShapeView view(*m_Shape.Shape, m_Shape.Pose);
    // The point of the core that reaches farthest towards the slope; the radius is taken off
    // below.
    const XMFLOAT3 nearest = ToFloat(SupportPoint(view, -ToDouble(face)));
    const float height = Dot(nearest - triangle.Corners[0], face), separation = height - view.Radius;
    manifold.Normal = face;
    // What reaches behind the slope does so beside it.
    ContactManifold::Point& point = manifold.Points[0];
    // A depth is limited to that of the edge contact: -0.3 behind the face with -0.01 at the edge
    // gives -0.01, which avoids a violent push. A gap is kept as measured.
    point = {nearest - face * (0.5f * (height + view.Radius)),
             separation < 0 ? std::max(separation, point.Separation) : separation};
}

} // namespace Engine
