/*
 * Finds where a ray first meets a solid or a triangle, and lets a shape choose the test for its
 * kind. The tests for solids first settle whether the origin is inside, or find it out by meeting
 * no entry face, and otherwise report the nearest entry. Box, hull and ClipRayToBox cut the ray
 * down plane by plane until the stretch inside remains or is empty. The tests for single forms
 * write their hit only on success, which lets RayCapsule try several parts with one result.
 */
#include "Physics/RayTests.h"

#include "Physics/HeightField.h"
#include "Physics/TriangleMesh.h"
#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {
namespace {

// Below this a ray counts as parallel, which avoids dividing by almost nothing. RayCapsule
// compares it with a squared length, the others with a plain component.
constexpr float kParallel = 1e-12f;

RayHit InsideHit(const XMFLOAT3& direction) {
    return {0, -Normalize(direction), 0};
}

} // namespace

bool RaySphere(const XMFLOAT3& origin, const XMFLOAT3& direction, const XMFLOAT3& center, float radius,
               float maxDistance, RayHit& hit) {
    const XMFLOAT3 m = origin - center;
    // Squared distance to the centre less the squared radius: 0 or below means inside or on the
    // surface.
    const float c = Dot(m, m) - radius * radius;
    if (c <= 0) {
        hit = InsideHit(direction);
        return true;
    }
    const float a = Dot(direction, direction), b = Dot(m, direction);
    // From outside, a ray that leads away from the centre can't hit. A direction without length
    // can't either.
    if (b > 0 || a <= 0) return false;
    // Measured where the ray passes the centre: from a far origin, the digits of a small sphere would be lost.
    const float middle = -b / a;
    const XMFLOAT3 nearest = m + direction * middle;
    // The square of half the chord that the ray cuts from the sphere; negative when it passes by.
    const float inside = radius * radius - Dot(nearest, nearest);
    if (inside < 0) return false;
    // Half the chord back from the middle. From (0, 0, -5) along (0, 0, 2) at radius 1, the middle
    // is at 2.5 and half the chord is 0.5, so t is 2, which is 4 m.
    const float t = middle - std::sqrt(inside / a);
    if (t > maxDistance) return false;
    // Rounding can put t just below 0 for an origin almost on the surface.
    hit = {std::max(t, 0.0f), Normalize(m + direction * t), 0};
    return true;
}

bool RayCapsule(const XMFLOAT3& origin, const XMFLOAT3& direction, float halfHeight, float radius, float maxDistance,
                RayHit& hit) {
    // The closest height on the capsule's inner segment; an origin within the radius of that point
    // is inside.
    const float nearest = std::clamp(origin.y, -halfHeight, halfHeight);
    const float across = origin.x * origin.x + origin.z * origin.z;
    if ((origin.y - nearest) * (origin.y - nearest) + across <= radius * radius) {
        hit = InsideHit(direction);
        return true;
    }

    bool found = false;
    // Squared speed across the axis. A ray along the axis can only enter through the round ends.
    const float k = direction.x * direction.x + direction.z * direction.z;
    if (k > kParallel) {
        const float middle = -(origin.x * direction.x + origin.z * direction.z) / k;
        const float x = origin.x + middle * direction.x, z = origin.z + middle * direction.z;
        const float inside = radius * radius - x * x - z * z;
        if (inside >= 0) {
            const float t = middle - std::sqrt(inside / k);
            // The side counts only between the ends. A negative t means that the ray starts within
            // the endless cylinder but above or below the capsule, where an end is hit first.
            if (t >= 0 && t <= maxDistance && std::fabs(origin.y + t * direction.y) <= halfHeight) {
                hit = {t, Normalize({origin.x + t * direction.x, 0, origin.z + t * direction.z}), 0};
                // Shortening the range lets an end replace this hit only when it is no farther
                // away.
                maxDistance = t;
                found = true;
            }
        }
    }
    for (const float end : {-halfHeight, halfHeight}) {
        if (!RaySphere(origin, direction, {0, end, 0}, radius, maxDistance, hit)) continue;
        maxDistance = hit.Distance;
        found = true;
    }
    return found;
}

bool RayBox(const XMFLOAT3& origin, const XMFLOAT3& direction, const XMFLOAT3& halfExtents, float maxDistance,
            RayHit& hit) {
    // The entry is the last of the near faces that the ray crosses. An axis still at -1 after the
    // loop means that none lies ahead, so the origin is inside.
    float entry = 0;
    int entryAxis = -1;
    float entrySign = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const float from = At(origin, axis), along = At(direction, axis), half = At(halfExtents, axis);
        // A ray along a pair of faces never crosses them: it is between them all the way or not at
        // all.
        if (std::fabs(along) < kParallel) {
            if (from < -half || from > half) return false;
            continue;
        }
        // t1 belongs to the low face, whose normal is negative. When the ray runs the other way,
        // it meets the high face first and the sign turns.
        float t1 = (-half - from) / along, t2 = (half - from) / along, sign = -1;
        if (t1 > t2) {
            std::swap(t1, t2);
            sign = 1;
        }
        // From here the range also ends where the ray leaves the box. With half extents of 1, from
        // (-3, 0, 0) along x, the entry is 2, the exit 4 and the normal (-1, 0, 0).
        maxDistance = std::min(maxDistance, t2);
        if (t1 > entry) {
            entry = t1;
            entryAxis = axis;
            entrySign = sign;
        }
        // Also rejects a box behind the origin, whose exit is below 0 while the entry starts
        // there.
        if (maxDistance < entry) return false;
    }
    if (entryAxis < 0) {
        hit = InsideHit(direction);
    } else {
        hit = {entry, {}, 0};
        At(hit.Normal, entryAxis) = entrySign;
    }
    return true;
}

bool RayHull(const XMFLOAT3& origin, const XMFLOAT3& direction, const ConvexHull& hull, float maxDistance,
             RayHit& hit) {
    float entry = 0;
    const ConvexHull::Plane* entryPlane = nullptr;
    for (const ConvexHull::Plane& plane : hull.Planes) {
        // The distance from the origin to the plane, positive on the hull's side. From y = 3
        // straight down onto a top plane at 1, inside is -2 and approach -1, so t is 2.
        const float approach = Dot(plane.Normal, direction), inside = plane.Offset - Dot(plane.Normal, origin);
        if (std::fabs(approach) < kParallel) {
            if (inside < 0) return false;
            continue;
        }
        const float t = inside / approach;
        // Running along with a plane's normal means leaving the hull there, running against it
        // means entering. The latest entry and the earliest exit bound the stretch inside.
        if (approach >= 0) {
            maxDistance = std::min(maxDistance, t);
        } else if (t > entry) {
            entry = t;
            entryPlane = &plane;
        }
        if (entry > maxDistance) return false;
    }
    hit = entryPlane ? RayHit{entry, entryPlane->Normal, 0} : InsideHit(direction);
    return true;
}

bool RayTriangle(const XMFLOAT3& origin, const XMFLOAT3& direction, const XMFLOAT3& a, const XMFLOAT3& b,
                 const XMFLOAT3& c, float maxDistance, float& distance) {
    const XMFLOAT3 edge1 = b - a, edge2 = c - a;
    const XMFLOAT3 p = Cross(direction, edge2);
    const float determinant = Dot(edge1, p);
    // Near 0 the ray runs along the triangle or the triangle has no area. The sign isn't tested,
    // so both sides can be hit.
    if (std::fabs(determinant) < 1e-20f) return false;
    const XMFLOAT3 s = origin - a;
    // u and v are the weights of b and c at the hit, and a has the rest. The point is inside when
    // none of the three is negative.
    const float u = Dot(s, p) / determinant;
    if (u < 0 || u > 1) return false;
    const XMFLOAT3 q = Cross(s, edge1);
    const float v = Dot(direction, q) / determinant;
    if (v < 0 || u + v > 1) return false;
    const float t = Dot(edge2, q) / determinant;
    // Negated so that NaN counts as a miss.
    if (!(t >= 0 && t <= maxDistance)) return false;
    distance = t;
    return true;
}

// The caller sets start and end beforehand, and they are only narrowed. They may have changed even
// when the result is false.
bool ClipRayToBox(const Bounds& box, const XMFLOAT3& origin, const XMFLOAT3& direction, float& start, float& end) {
    for (int axis = 0; axis < 3; ++axis) {
        const float from = At(origin, axis), along = At(direction, axis);
        const float low = At(box.Min, axis), high = At(box.Max, axis);
        if (std::fabs(along) < kParallel) {
            if (from < low || from > high) return false;
            continue;
        }
        const float t1 = (low - from) / along, t2 = (high - from) / along;
        // From [0, 10], a slab between 2 and 4 along a ray of unit speed leaves [2, 4]. A miss on
        // another axis pushes start past end.
        start = std::max(start, std::min(t1, t2));
        end = std::min(end, std::max(t1, t2));
    }
    return start <= end;
}

// Expects the ray in the shape's own frame. Kinds whose data is a pointer report a miss when it is
// null.
bool CollisionShape::RayCast(const XMFLOAT3& origin, const XMFLOAT3& direction, float maxDistance, RayHit& hit) const {
    switch (Kind) {
    case ShapeKind::Sphere:
        return RaySphere(origin, direction, {}, Radius, maxDistance, hit);
    case ShapeKind::Capsule:
        return RayCapsule(origin, direction, HalfHeight, Radius, maxDistance, hit);
    case ShapeKind::Box:
        return RayBox(origin, direction, HalfExtents, maxDistance, hit);
    case ShapeKind::Hull:
        return Hull && RayHull(origin, direction, *Hull, maxDistance, hit);
    case ShapeKind::HeightField:
        return Heights && Heights->RayCast(origin, direction, maxDistance, hit);
    case ShapeKind::Mesh:
        return Mesh && Mesh->RayCast(origin, direction, maxDistance, hit);
    }
    return false;
}

} // namespace Engine
