/*
 * Finds the contact points between a convex shape and another convex shape, a plane or a triangle.
 * Against shapes and triangles the closest gap comes first and rejects what is beyond the margin;
 * its normal then picks the face, edge or corner each side offers. Where a face carries the
 * contact, the other feature is clipped to its outline and thinned out to four points; otherwise a
 * single point is kept. Against a plane the vertices are measured directly. Results go into the
 * caller's manifold, and nothing is kept between calls.
 */
#include "Physics/Contacts.h"

#include "Physics/ConvexQueries.h"
#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {
namespace {

// A hull face brings up to 64 points and each cut of a convex polygon adds at most one.
// ClipPolygon drops what would go past the end.
constexpr int kMaxFeaturePoints = 72;
constexpr float kFaceAlignment = 0.85f; ///< How squarely a face must look at the other shape to carry the contact.

/// The part of a shape that reaches farthest in a direction: a corner, an edge or a face.
struct ContactFeature {
    ContactFeature() {}

    union {
        XMFLOAT3 Points[kMaxFeaturePoints];
    };
    int Count = 0;
    XMFLOAT3 FaceNormal;
    float Alignment = 0; ///< Cosine between the face's normal and the direction; 0 without a face.
    float Radius = 0;
};

// Takes the axis where the direction is strongest, the first among equals. For (0.1, -0.9, 0.4)
// that is y with sign -1, u is z, v is x and the alignment 0.9. The corners go round the outline,
// as clipping needs.
void AddBoxFace(const XMFLOAT3& half, const XMFLOAT3& direction, ContactFeature& feature) {
    int axis = 0;
    if (std::fabs(direction.y) > std::fabs(direction.x)) axis = 1;
    if (std::fabs(direction.z) > std::fabs(At(direction, axis))) axis = 2;
    const float sign = At(direction, axis) >= 0 ? 1.0f : -1.0f;
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    constexpr float kSigns[4][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
    for (const auto& [signU, signV] : kSigns) {
        XMFLOAT3 corner;
        At(corner, axis) = sign * At(half, axis);
        At(corner, u) = signU * At(half, u);
        At(corner, v) = signV * At(half, v);
        feature.Points[feature.Count++] = corner;
    }
    feature.FaceNormal = {};
    At(feature.FaceNormal, axis) = sign;
    feature.Alignment = std::fabs(At(direction, axis));
}

void AddHullFace(const ConvexHull& hull, const XMFLOAT3& direction, ContactFeature& feature) {
    const ConvexHull::Plane* best = nullptr;
    for (const ConvexHull::Plane& plane : hull.Planes)
        if (!best || Dot(plane.Normal, direction) > Dot(best->Normal, direction)) best = &plane;
    if (!best) return;
    feature.Count = hull.FacePolygon(*best, std::span<XMFLOAT3, ConvexHull::kMaxFaceVertices>(feature.Points, 64));
    feature.FaceNormal = best->Normal;
    feature.Alignment = feature.Count > 2 ? Dot(best->Normal, direction) : 0;
}

/// A capsule shows both ends up to a slope (the sine of its angle).
void SupportFeature(const ShapePose& shape, const XMFLOAT3& worldDirection, float maxCapsuleSlope,
                    ContactFeature& feature) {
    // The search runs in the shape's own frame. The direction must have unit length, or the
    // alignment is no cosine, and the feature must be new, since most kinds append their points.
    const XMFLOAT3 direction = RotateByQuaternion(Conjugate(shape.Pose.Rotation), worldDirection);
    const float half = shape.Shape->HalfHeight;
    switch (shape.Shape->Kind) {
    case ShapeKind::Sphere:
        feature.Points[feature.Count++] = {};
        feature.Radius = shape.Shape->Radius;
        break;
    case ShapeKind::Capsule:
        // The y part is the sine of the capsule's tilt against the surface. A limit of 1 shows
        // both ends at nearly every tilt, 0.05 only up to about 2.9 degrees.
        if (std::fabs(direction.y) < maxCapsuleSlope) {
            feature.Points[feature.Count++] = {0, -half, 0};
            feature.Points[feature.Count++] = {0, half, 0};
        } else {
            feature.Points[feature.Count++] = {0, direction.y > 0 ? half : -half, 0};
        }
        feature.Radius = shape.Shape->Radius;
        break;
    case ShapeKind::Box:
        AddBoxFace(shape.Shape->HalfExtents, direction, feature);
        break;
    case ShapeKind::Hull:
        AddHullFace(*shape.Shape->Hull, direction, feature);
        break;
    case ShapeKind::Mesh:
    case ShapeKind::HeightField:
        break;
    }
    for (int i = 0; i < feature.Count; ++i) feature.Points[i] = ToWorld(shape.Pose, feature.Points[i]);
    feature.FaceNormal = RotateByQuaternion(shape.Pose.Rotation, feature.FaceNormal);
}

/// Keeps the part of a point, a segment or a polygon on the positive side of a plane.
int ClipPolygon(const XMFLOAT3* points, int count, const XMFLOAT3& planePoint, const XMFLOAT3& normal,
                XMFLOAT3* output) {
    const auto side = [&](const XMFLOAT3& point) { return Dot(point - planePoint, normal); };
    // Called only when one of a and b is negative and the other isn't, so the divisor can't be
    // zero. With a = -1 and b = 3 the cut lies a quarter of the way from p to q.
    const auto cross = [](const XMFLOAT3& p, const XMFLOAT3& q, float a, float b) {
        return p + (q - p) * (a / (a - b));
    };
    if (count == 1) {
        output[0] = points[0];
        return side(points[0]) >= 0 ? 1 : 0;
    }
    // A segment is no closed loop: the code for polygons would go over its one edge twice and put
    // out the cut twice.
    if (count == 2) {
        const float a = side(points[0]), b = side(points[1]);
        if (a < 0 && b < 0) return 0;
        output[0] = a < 0 ? cross(points[0], points[1], a, b) : points[0];
        output[1] = b < 0 ? cross(points[0], points[1], a, b) : points[1];
        return 2;
    }

    int kept = 0;
    float a = side(points[0]);
    for (int i = 0; i < count; ++i) {
        const XMFLOAT3 &p = points[i], &q = points[i + 1 < count ? i + 1 : 0];
        const float b = side(q);
        if (a >= 0 && kept < kMaxFeaturePoints) output[kept++] = p;
        if ((a >= 0) != (b >= 0) && kept < kMaxFeaturePoints) output[kept++] = cross(p, q, a, b);
        a = b;
    }
    return kept;
}

/// Cuts the incident feature down to what lies over the reference face.
bool ClipFeatures(const ContactFeature& reference, const ContactFeature& incident, bool referenceIsB, float margin,
                  ContactManifold& manifold) {
    const XMFLOAT3& normal = reference.FaceNormal;
    XMFLOAT3 centroid;
    for (int i = 0; i < reference.Count; ++i) centroid += reference.Points[i];
    centroid = centroid * (1.0f / static_cast<float>(reference.Count));

    // ClipPolygon can't work in place, so the cuts alternate between two buffers; the first one
    // reads the incident feature itself.
    struct Buffer {
        Buffer() {}
        union {
            XMFLOAT3 Points[kMaxFeaturePoints];
        };
    } buffers[2];
    const XMFLOAT3* polygon = incident.Points;
    int count = incident.Count;
    for (int i = 0; i < reference.Count && count > 0; ++i) {
        const XMFLOAT3& corner = reference.Points[i];
        XMFLOAT3 inwards = Cross(normal, reference.Points[i + 1 < reference.Count ? i + 1 : 0] - corner);
        // The outline may run either way round: a box face on the negative side of its axis is
        // wound opposite to one on the positive side. The centroid tells which way is inwards.
        if (Dot(centroid - corner, inwards) < 0) inwards = -inwards;
        XMFLOAT3* output = buffers[i & 1].Points;
        count = ClipPolygon(polygon, count, corner, inwards, output);
        polygon = output;
    }

    ContactManifold::Point contacts[kMaxFeaturePoints];
    int contactCount = 0;
    for (int i = 0; i < count; ++i) {
        // Heights start at the bare face, and the radii bring the surfaces closer. A capsule of
        // radius 0.5 with its axis 0.4 above a box face has a separation of -0.1; its point moves
        // down by 0.45 to -0.05, midway between 0 and -0.1.
        const float height = Dot(polygon[i] - reference.Points[0], normal);
        const float separation = height - incident.Radius - reference.Radius;
        if (separation < margin)
            contacts[contactCount++] = {polygon[i] - normal * ((incident.Radius + height - reference.Radius) * 0.5f),
                                        separation};
    }
    if (contactCount == 0) return false;
    // The face normal points out of the reference shape, so it is flipped when that is A: manifold
    // normals run from B to A.
    manifold.Normal = referenceIsB ? normal : -normal;
    manifold.Count = ReduceContacts({contacts, static_cast<std::size_t>(contactCount)}, normal);
    std::copy_n(contacts, manifold.Count, manifold.Points);
    return true;
}

void SetSinglePoint(const SignedDistance& gap, ContactManifold& manifold) {
    manifold.Normal = gap.Normal;
    manifold.Points[0] = {gap.Point + gap.Normal * (0.5f * gap.Distance), gap.Distance};
    manifold.Count = 1;
}

} // namespace

float ContactManifold::Deepest() const {
    float deepest = FLT_MAX;
    for (int i = 0; i < Count; ++i) deepest = std::min(deepest, Points[i].Separation);
    return deepest;
}

int ReduceContacts(std::span<ContactManifold::Point> points, const XMFLOAT3& normal) {
    const int count = static_cast<int>(points.size());
    if (count <= ContactManifold::kMaxPoints) return count;

    int a = 0;
    for (int i = 1; i < count; ++i)
        if (points[i].Separation < points[a].Separation) a = i;

    const auto distanceSquared = [&](int i, int j) { return LengthSquared(points[i].Position - points[j].Position); };
    int b = 0;
    for (int i = 1; i < count; ++i)
        if (distanceSquared(a, i) > distanceSquared(a, b)) b = i;

    // The points that span the most area to either side of the line from a to b.
    const XMFLOAT3 line = points[b].Position - points[a].Position;
    // Twice the signed area of the triangle a, b, i as seen along the normal; the sign tells the
    // side of the line.
    const auto areaTo = [&](int i) { return Dot(Cross(line, points[i].Position - points[a].Position), normal); };
    int c = 0;
    for (int i = 1; i < count; ++i)
        if (std::fabs(areaTo(i)) > std::fabs(areaTo(c))) c = i;
    const float areaC = areaTo(c);
    int d = -1;
    float largest = 0;
    for (int i = 0; i < count; ++i) {
        const float area = areaTo(i);
        // Only points across the line from c qualify. When there are none, or all lie on one line
        // so that areaC is 0, d stays -1 and the point farthest from those chosen is taken
        // instead.
        if (area * areaC < 0 && std::fabs(area) > largest) {
            largest = std::fabs(area);
            d = i;
        }
    }
    if (d < 0) {
        float farthest = -1;
        for (int i = 0; i < count; ++i) {
            const float nearest = std::min({distanceSquared(i, a), distanceSquared(i, b), distanceSquared(i, c)});
            if (nearest > farthest) {
                farthest = nearest;
                d = i;
            }
        }
    }

    // Gathered apart, as writing straight to the front could overwrite points still to be read. An
    // index may have been chosen twice: five points in one spot leave just one.
    ContactManifold::Point kept[ContactManifold::kMaxPoints];
    int chosen[ContactManifold::kMaxPoints], keptCount = 0;
    for (const int i : {a, b, c, d}) {
        if (std::find(chosen, chosen + keptCount, i) != chosen + keptCount) continue;
        chosen[keptCount] = i;
        kept[keptCount++] = points[i];
    }
    std::copy_n(kept, keptCount, points.begin());
    return keptCount;
}

bool CollideConvex(const ShapePose& a, const ShapePose& b, float margin, ContactManifold& manifold) {
    const ShapeView viewA(*a.Shape, a.Pose), viewB(*b.Shape, b.Pose);
    const SignedDistance gap = ConvexSignedDistance(viewA, viewB);
    if (!(gap.Distance < margin)) return false;

    // The higher end of a capsule counts too when it is within the margin: as soon as the other one has hit the ground,
    // it will whip round.
    ContactFeature featureA, featureB;
    SupportFeature(a, -gap.Normal, 1, featureA);
    SupportFeature(b, gap.Normal, 1, featureB);
    // Only a real polygon that looks squarely at the other shape can be clipped against, and the
    // other needs at least two points. Of two good faces the better aligned one is the reference,
    // B among equals.
    const bool hasFaceA = featureA.Count >= 3 && featureA.Alignment >= kFaceAlignment;
    const bool hasFaceB = featureB.Count >= 3 && featureB.Alignment >= kFaceAlignment;
    if ((hasFaceA || hasFaceB) && featureA.Count >= 2 && featureB.Count >= 2) {
        const bool referenceIsB = hasFaceB && (!hasFaceA || featureB.Alignment >= featureA.Alignment);
        if (referenceIsB ? ClipFeatures(featureB, featureA, true, margin, manifold)
                         : ClipFeatures(featureA, featureB, false, margin, manifold))
            return true;
    }
    // Also reached when clipping leaves nothing, so a gap within the margin always yields a
    // contact.
    SetSinglePoint(gap, manifold);
    return true;
}

void LevelSeam(const ShapePose& a, const ShapePose& b, const ContactManifold& surface, float margin,
               ContactManifold& manifold) {
    constexpr float kSameDirection = 0.999995f; // Fast things take off from a slope of a single degree.
    constexpr float kLevel = 0.002f;            // Metres.
    if (Dot(manifold.Normal, surface.Normal) > kSameDirection) return;
    ContactFeature face;
    SupportFeature(b, surface.Normal, 1, face);
    const ContactManifold::Point& met = surface.Points[0];
    // The met point lies halfway between the surfaces, so half the separation leads back to the
    // surface. With a separation of -0.01 it is 0.005 below a floor at 0, and a level face of b
    // gives 0.005 - 0.005 = 0. A face more than 0.002 higher leaves the manifold alone.
    if (face.Alignment < kSameDirection ||
        Dot(face.Points[0] - met.Position, surface.Normal) + 0.5f * met.Separation > kLevel)
        return;

    ContactFeature underside;
    SupportFeature(a, -surface.Normal, 1, underside);
    if (!ClipFeatures(face, underside, true, margin, manifold)) manifold.Count = 0;
}

bool CollidePlane(const ShapePose& shape, const XMFLOAT3& normal, float offset, float margin,
                  ContactManifold& manifold) {
    const ShapeView view(*shape.Shape, shape.Pose);
    ContactManifold::Point contacts[ConvexHull::kMaxFaceVertices];
    std::size_t count = 0;
    for (const XMFLOAT3& vertex : view.Vertices) {
        const float height = Dot(normal, vertex) - offset;
        if (height - view.Radius < margin)
            contacts[count++] = {vertex - normal * ((height + view.Radius) * 0.5f), height - view.Radius};
    }
    if (count == 0) return false;
    manifold.Normal = normal;
    manifold.Count = ReduceContacts({contacts, count}, normal);
    std::copy_n(contacts, manifold.Count, manifold.Points);
    return true;
}

bool CollideTriangle(const ShapePose& shape, const XMFLOAT3& a, const XMFLOAT3& b, const XMFLOAT3& c,
                     const XMFLOAT3* up, float margin, ContactManifold& manifold) {
    const ShapeView view(*shape.Shape, shape.Pose);
    const SignedDistance gap = ConvexSignedDistance(view, TriangleView(a, b, c));
    if (!(gap.Distance < margin)) return false;

    XMFLOAT3 face = NormalizeOr(Cross(b - a, c - a), {0, 1, 0}, 1e-12f);
    // Ground keeps the side that agrees with up; any other triangle has two sides and shows the
    // one the gap's normal points to.
    if (Dot(face, up ? *up : gap.Normal) < 0) face = -face;
    // Without an up direction the face counts only within about 45 degrees of the gap's normal; a
    // shape beside an edge of the triangle gets the single point.
    if (up || Dot(gap.Normal, face) > 0.7f) {
        ContactFeature feature;
        SupportFeature(shape, -face, 0.05f, feature);
        if (feature.Count > 1) {
            ContactFeature triangle;
            triangle.Points[0] = a;
            triangle.Points[1] = b;
            triangle.Points[2] = c;
            triangle.Count = 3;
            triangle.FaceNormal = face;
            triangle.Alignment = 1;
            if (ClipFeatures(triangle, feature, true, margin, manifold)) return true;
        } else if (up && Dot(gap.Normal, face) <= 0) {
            // The gap's normal points away from the upper side here and would push the shape on
            // through. Along the face's normal, a sphere of radius 0.5 with its centre 0.2 below
            // gets a separation of -0.7 and a point 0.35 below the surface.
            const XMFLOAT3 vertex = view.Vertices[0];
            const float separation = Dot(vertex - a, face) - view.Radius;
            manifold.Normal = face;
            manifold.Points[0] = {vertex - face * (0.5f * separation + view.Radius), separation};
            manifold.Count = 1;
            return separation < margin;
        }
    }
    SetSinglePoint(gap, manifold);
    return true;
}

} // namespace Engine
