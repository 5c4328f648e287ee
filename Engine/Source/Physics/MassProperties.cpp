/*
 * Computes mass, centre of mass and inertia of collision shapes and merges them into totals.
 * Spheres, capsules and boxes use closed formulas, hulls are summed from tetrahedra, and meshes
 * and height fields are refused. An inertia is held about the centre of mass stored beside it,
 * which lets MassProperties::Add turn a part, shift both sides to the common centre and sum them.
 */
#include "Physics/CollisionShape.h"
#include "Physics/ConvexView.h"
#include "Physics/MatrixMath.h"
#include "Physics/VectorMath.h"

namespace Engine {
namespace {

constexpr float kPi = 3.1415927f;

XMFLOAT3X3 Diagonal(float x, float y, float z) {
    return {{{x, 0, 0}, {0, y, 0}, {0, 0, z}}};
}

/// The inertia about a point away from the centre of mass.
XMFLOAT3X3 ShiftInertia(XMFLOAT3X3 inertia, float mass, const XMFLOAT3& offset) {
    // Valid only for an inertia about the centre of mass. With mass 2 and offset (3, 0, 0), xx
    // gains nothing while yy and zz gain 18.
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j)
            inertia.m[i][j] += mass * ((i == j ? LengthSquared(offset) : 0) - At(offset, i) * At(offset, j));
    }
    return inertia;
}

/// Sums tetrahedra from the middle to every triangle of every face.
bool ComputeHullMass(const ConvexHull& hull, float density, MassProperties& properties) {
    if (hull.Vertices.empty()) return false;
    XMFLOAT3 middle;
    for (const XMFLOAT3& vertex : hull.Vertices) middle += vertex;
    middle = middle * (1.0f / static_cast<float>(hull.Vertices.size()));

    float volume = 0;
    XMFLOAT3 first;
    XMFLOAT3X3 second;
    for (const ConvexHull::Plane& plane : hull.Planes) {
        XMFLOAT3 polygon[ConvexHull::kMaxFaceVertices];
        const int count = hull.FacePolygon(plane, polygon);
        // The face is cut into a fan from its first corner, so fewer than three corners add
        // nothing. Determinants are signed: faces have to be wound so that the sum comes out
        // positive, or the volume test below rejects the hull.
        for (int i = 2; i < count; ++i) {
            const XMFLOAT3 a = polygon[0] - middle, b = polygon[i - 1] - middle, c = polygon[i] - middle;
            const XMFLOAT3 sum = a + b + c;
            const float determinant = Dot(a, Cross(b, c));
            volume += determinant / 6;
            first += sum * (determinant / 24);
            for (int k = 0; k < 3; ++k)
                for (int l = 0; l < 3; ++l)
                    second.m[k][l] +=
                        determinant / 120 *
                        (At(a, k) * At(a, l) + At(b, k) * At(b, l) + At(c, k) * At(c, l) + At(sum, k) * At(sum, l));
        }
    }
    if (volume <= 1e-12f) return false;

    const XMFLOAT3 offset = first * (1 / volume);
    properties.Mass = density * volume;
    properties.Center = middle + offset;
    float trace = 0;
    for (int k = 0; k < 3; ++k) {
        for (int l = 0; l < 3; ++l) {
            // The sums were taken about middle, so the share due to offset comes off first.
            // Inertia is then trace minus covariance: equal covariances c on the diagonal give 3c
            // - c = 2c.
            const float covariance = density * second.m[k][l] - properties.Mass * At(offset, k) * At(offset, l);
            properties.Inertia.m[k][l] = -covariance;
            if (k == l) trace += covariance;
        }
    }
    for (int k = 0; k < 3; ++k) properties.Inertia.m[k][k] += trace;
    return true;
}

} // namespace

bool CollisionShape::ComputeMass(float density, MassProperties& properties) const {
    // Cleared first, so that a false return leaves nothing stale; ComputeHullMass writes only
    // after its last check.
    properties = {};
    switch (Kind) {
    case ShapeKind::Sphere: {
        const float mass = density * 1.3333334f * kPi * Radius * Radius * Radius;
        const float inertia = 0.4f * mass * Radius * Radius;
        properties = {mass, {}, Diagonal(inertia, inertia, inertia)};
        return true;
    }
    case ShapeKind::Capsule: {
        const float r2 = Radius * Radius, length = 2 * HalfHeight;
        const float cylinder = density * kPi * r2 * length;
        const float caps = density * 1.3333334f * kPi * r2 * Radius;
        // The capsule stands along y. At length 0 the cylinder vanishes and the sphere's 0.4 * r2
        // remains.
        const float across = caps * (0.4f * r2 + 0.25f * length * length + 0.375f * length * Radius) +
                             cylinder * (0.25f * r2 + length * length / 12);
        properties = {cylinder + caps, {}, Diagonal(across, 0.5f * cylinder * r2 + 0.4f * caps * r2, across)};
        return true;
    }
    case ShapeKind::Box: {
        const float x = HalfExtents.x, y = HalfExtents.y, z = HalfExtents.z;
        const float mass = 8 * density * x * y * z, third = mass / 3;
        properties = {mass, {}, Diagonal(third * (y * y + z * z), third * (x * x + z * z), third * (x * x + y * y))};
        return true;
    }
    case ShapeKind::Hull:
        return Hull && ComputeHullMass(*Hull, density, properties);
    case ShapeKind::Mesh:
    case ShapeKind::HeightField:
        break;
    }
    return false;
}

void MassProperties::Add(const MassProperties& part, const Pose& pose) {
    const float mass = Mass + part.Mass;
    if (!(mass > 0)) return;
    const XMFLOAT3X3 inertia = RotateInertia(RotationMatrix(pose.Rotation), part.Inertia);
    const XMFLOAT3 partCenter = ToWorld(pose, part.Center);
    const XMFLOAT3 center = (Center * Mass + partCenter * part.Mass) * (1 / mass);

    // Both shifts need the old Mass and Center, so those are stored last. Mass 1 at x = 0 and mass
    // 3 at x = 4 centre on 3, and yy gains 1 * 9 + 3 * 1 = 12.
    Inertia = ShiftInertia(Inertia, Mass, Center - center);
    const XMFLOAT3X3 shifted = ShiftInertia(inertia, part.Mass, partCenter - center);
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) Inertia.m[i][j] += shifted.m[i][j];
    Mass = mass;
    Center = center;
}

} // namespace Engine
