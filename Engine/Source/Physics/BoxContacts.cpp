#include "Physics/BoxContacts.h"

#include "Physics/VectorMath.h"

#include <algorithm>
#include <cstddef>

namespace Engine {
namespace {

constexpr float kFaceAlignment = 0.85f; ///< How squarely a face must look along an axis to carry the contact.
constexpr float kTieBreak = 1e-4f;      ///< Metres by which an axis must be better to win against one that comes later.
constexpr float kClearlyBetter = 0.005f; ///< Metres.
constexpr float kDeep = -0.02f;          ///< Where boxes rest, a change of the axis would keep them awake.

/// The axis along which two boxes are farthest apart, or leave each other soonest, for many pairs.
struct BoxAxes {
    BoxAxes(const BoxContacts::Pair* pairs, int count);

    Lanes3 AxesA[3], AxesB[3];
    Lanes3 HalfA, HalfB;
    Lanes3 Way;       ///< From A's centre to B's.
    Lanes Separation; ///< Along the best face normal; negative when the boxes penetrate.
    Lanes Face{};     ///< 0 to 2: an axis of A; 3 to 5: of B; -1: two edges are better.
};

void LoadBoxes(const BoxContacts::Pair* pairs, int count, const ShapePose* BoxContacts::Pair::*side, Lanes3& center,
               Lanes3 (&axes)[3], Lanes3& half) {
    // Both records hold more than is asked for: eight numbers are read from where these begin.
    static_assert(offsetof(CollisionShape, HalfExtents) + 32 <= sizeof(CollisionShape));
    static_assert(offsetof(Pose, Rotation) == 12 && offsetof(ShapePose, Pose) + 32 <= sizeof(ShapePose));
    const auto boxOf = [&](int lane) -> const ShapePose& { return *(pairs[std::min(lane, count - 1)].*side); };
    Lanes size[8], pose[8];
    LoadRecords(size, [&](int lane) { return &boxOf(lane).Shape->HalfExtents.x; });
    LoadRecords(pose, [&](int lane) { return &boxOf(lane).Pose.Position.x; });
    half = {size[0], size[1], size[2]};
    center = {pose[0], pose[1], pose[2]};
    const Lanes x = pose[3], y = pose[4], z = pose[5], w = pose[6];
    const Lanes xx = 2 * x * x, yy = 2 * y * y, zz = 2 * z * z;
    const Lanes xy = 2 * x * y, xz = 2 * x * z, yz = 2 * y * z;
    const Lanes xw = 2 * x * w, yw = 2 * y * w, zw = 2 * z * w;
    axes[0] = {1 - yy - zz, xy + zw, xz - yw};
    axes[1] = {xy - zw, 1 - xx - zz, yz + xw};
    axes[2] = {xz + yw, yz - xw, 1 - xx - yy};
}

BoxAxes::BoxAxes(const BoxContacts::Pair* pairs, int count) {
    Lanes3 centerA, centerB;
    LoadBoxes(pairs, count, &BoxContacts::Pair::A, centerA, AxesA, HalfA);
    LoadBoxes(pairs, count, &BoxContacts::Pair::B, centerB, AxesB, HalfB);
    Way = centerB - centerA;

    Lanes cosine[3][3], absolute[3][3], wayA[3], wayB[3];
    for (int i = 0; i < 3; ++i) {
        wayA[i] = Dot(Way, AxesA[i]);
        wayB[i] = Dot(Way, AxesB[i]);
        for (int j = 0; j < 3; ++j) {
            cosine[i][j] = Dot(AxesA[i], AxesB[j]);
            absolute[i][j] = Absolute(cosine[i][j]);
        }
    }
    const Lanes halfA[3] = {HalfA.x, HalfA.y, HalfA.z}, halfB[3] = {HalfB.x, HalfB.y, HalfB.z};

    Separation = -1e30f;
    const auto tryFace = [&](int face, Lanes separation) {
        const LaneMask isBetter = separation > Separation + (face == 3 ? -kTieBreak : kTieBreak);
        Separation = Select(isBetter, separation, Separation);
        Face = Select(isBetter, static_cast<float>(face), Face);
    };
    for (int i = 0; i < 3; ++i)
        tryFace(i, Absolute(wayA[i]) - halfA[i] - absolute[i][0] * halfB[0] - absolute[i][1] * halfB[1] -
                       absolute[i][2] * halfB[2]);
    for (int j = 0; j < 3; ++j)
        tryFace(3 + j, Absolute(wayB[j]) - halfB[j] - absolute[0][j] * halfA[0] - absolute[1][j] * halfA[1] -
                           absolute[2][j] * halfA[2]);

    // Two edges that cross. Their axis only counts when no face looks along it: then the face carries the contact.
    for (int i = 0; i < 3; ++i) {
        const int i1 = (i + 1) % 3, i2 = (i + 2) % 3;
        for (int j = 0; j < 3; ++j) {
            const int j1 = (j + 1) % 3, j2 = (j + 2) % 3;
            const Lanes length = SquareRoot(Max(1 - cosine[i][j] * cosine[i][j], 1e-12f));
            const Lanes alignment = Max(Max(absolute[i1][j], absolute[i2][j]), Max(absolute[i][j1], absolute[i][j2]));
            const Lanes reach = halfA[i1] * absolute[i2][j] + halfA[i2] * absolute[i1][j] +
                                halfB[j1] * absolute[i][j2] + halfB[j2] * absolute[i][j1];
            const Lanes separation = (Absolute(wayA[i2] * cosine[i1][j] - wayA[i1] * cosine[i2][j]) - reach) / length;
            const LaneMask carries = (alignment < kFaceAlignment * length) & (separation > Separation + kTieBreak);
            // A face looks along it, but perhaps another one than the best so far: that needs a closer look.
            const LaneMask isDoubtful =
                (length > 0.1f) & (separation > Separation + kClearlyBetter) & (Separation < kDeep);
            const LaneMask isBetter = carries | isDoubtful;
            Separation = Select(isBetter, separation, Separation);
            Face = Select(isBetter, -1, Face);
        }
    }
}

XMFLOAT3 Lift(const Lanes3& v, int lane) {
    return {v.x[lane], v.y[lane], v.z[lane]};
}

/// A corner of a face as seen from another: across it, along it and above it.
struct FacePoint {
    float U, V, Height;
};

/// Keeps the part of a polygon on one side of a line across U or V.
int ClipAtLine(const FacePoint* points, int count, float FacePoint::*axis, float sign, float limit, FacePoint* output) {
    int kept = 0;
    const FacePoint* previous = &points[count - 1];
    float before = limit - sign * previous->*axis;
    for (int i = 0; i < count; ++i) {
        const FacePoint& point = points[i];
        const float inside = limit - sign * point.*axis;
        if ((before >= 0) != (inside >= 0)) {
            const float t = before / (before - inside);
            output[kept++] = {previous->U + (point.U - previous->U) * t, previous->V + (point.V - previous->V) * t,
                              previous->Height + (point.Height - previous->Height) * t};
        }
        if (inside >= 0) output[kept++] = point;
        previous = &point;
        before = inside;
    }
    return kept;
}

/// Cuts the other box's face down to what lies over the reference face. False when that finds no contact, or when the
/// boxes meet somewhere else than the axis says.
bool ClipFaces(const BoxContacts::Pair& pair, const BoxAxes& axes, int lane) {
    const int face = static_cast<int>(axes.Face[lane]);
    const bool referenceIsB = face >= 3;
    const int axis = face % 3, uAxis = (axis + 1) % 3, vAxis = (axis + 2) % 3;
    const Lanes3* reference = referenceIsB ? axes.AxesB : axes.AxesA;
    const Lanes3* incident = referenceIsB ? axes.AxesA : axes.AxesB;
    const XMFLOAT3 half = Lift(referenceIsB ? axes.HalfB : axes.HalfA, lane);
    const XMFLOAT3 otherHalf = Lift(referenceIsB ? axes.HalfA : axes.HalfB, lane);
    const XMFLOAT3 way = referenceIsB ? -Lift(axes.Way, lane) : Lift(axes.Way, lane);

    // The reference face looks at the other box.
    const XMFLOAT3 axisDirection = Lift(reference[axis], lane);
    const XMFLOAT3 normal = Dot(axisDirection, way) >= 0 ? axisDirection : -axisDirection;
    const XMFLOAT3 u = Lift(reference[uAxis], lane), v = Lift(reference[vAxis], lane);

    // The face of the other box that looks back most squarely.
    XMFLOAT3 others[3];
    float squareness[3];
    for (int i = 0; i < 3; ++i) {
        others[i] = Lift(incident[i], lane);
        squareness[i] = Dot(others[i], normal);
    }
    int back = std::fabs(squareness[1]) > std::fabs(squareness[0]) ? 1 : 0;
    if (std::fabs(squareness[2]) > std::fabs(squareness[back])) back = 2;
    const int side1 = (back + 1) % 3, side2 = (back + 2) % 3;
    const XMFLOAT3 center = way - others[back] * (squareness[back] > 0 ? At(otherHalf, back) : -At(otherHalf, back));
    const XMFLOAT3 edge1 = others[side1] * At(otherHalf, side1), edge2 = others[side2] * At(otherHalf, side2);

    const auto project = [&](const XMFLOAT3& p) { return FacePoint{Dot(p, u), Dot(p, v), Dot(p, normal)}; };
    const FacePoint c = project(center), e = project(edge1), f = project(edge2);
    const auto corner = [&](float s, float t) {
        return FacePoint{c.U + s * e.U + t * f.U, c.V + s * e.V + t * f.V, c.Height + s * e.Height + t * f.Height};
    };
    FacePoint buffers[2][8] = {{corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)}};
    const float halfU = At(half, uAxis), halfV = At(half, vAxis);
    const float reachU = std::fabs(e.U) + std::fabs(f.U), reachV = std::fabs(e.V) + std::fabs(f.V);
    int count = 4, buffer = 0;
    const auto clip = [&](bool isNeeded, float FacePoint::*line, float sign, float limit) {
        if (!isNeeded || count == 0) return;
        count = ClipAtLine(buffers[buffer], count, line, sign, limit, buffers[1 - buffer]);
        buffer = 1 - buffer;
    };
    clip(c.U + reachU > halfU, &FacePoint::U, 1, halfU);
    clip(c.U - reachU < -halfU, &FacePoint::U, -1, halfU);
    clip(c.V + reachV > halfV, &FacePoint::V, 1, halfV);
    clip(c.V - reachV < -halfV, &FacePoint::V, -1, halfV);

    ContactManifold::Point contacts[8];
    int contactCount = 0;
    float deepest = FLT_MAX;
    const XMFLOAT3 origin = referenceIsB ? pair.B->Pose.Position : pair.A->Pose.Position;
    for (int i = 0; i < count; ++i) {
        const FacePoint& point = buffers[buffer][i];
        const float separation = point.Height - At(half, axis);
        if (!(separation < pair.Margin)) continue;
        deepest = std::min(deepest, separation);
        contacts[contactCount++] = {origin + u * point.U + v * point.V + normal * (point.Height - 0.5f * separation),
                                    separation};
    }
    if (contactCount == 0) return false;

    // When the boxes are apart, the nearest points may lie elsewhere, and then the normal isn't this one.
    constexpr float kNearEnough = 0.001f;
    const float separation = axes.Separation[lane];
    if (separation > 0 && deepest - separation > kNearEnough && separation < kFaceAlignment * deepest) return false;

    ContactManifold& manifold = *pair.Manifold;
    manifold.Normal = referenceIsB ? normal : -normal;
    manifold.Count = ReduceContacts({contacts, static_cast<std::size_t>(contactCount)}, normal);
    std::copy_n(contacts, manifold.Count, manifold.Points);
    return true;
}

} // namespace

void BoxContacts::Finish() {
    if (m_Count == 0) return;
    const BoxAxes axes(m_Pairs, m_Count);
    for (int i = 0; i < m_Count; ++i) {
        const Pair& pair = m_Pairs[i];
        *pair.Count = 0;
        if (axes.Separation[i] >= pair.Margin) continue;
        const bool found = (axes.Face[i] >= 0 && ClipFaces(pair, axes, i)) ||
                           CollideConvex(*pair.A, *pair.B, pair.Margin, *pair.Manifold);
        *pair.Count = found ? 1 : 0;
    }
    m_Count = 0;
}

} // namespace Engine
