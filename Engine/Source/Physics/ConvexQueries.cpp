/*
 * Measures how far two convex views are apart or how deep they overlap, and sweeps one towards the
 * other. GjkDistance looks at the views without their radii; only if these overlap are separating
 * axes tried, and the radii are taken off the result at the end. The sweep repeats this
 * measurement, moving A by its offset each time.
 */
#include "Physics/ConvexQueries.h"

#include "Physics/DoubleMath.h"
#include "Physics/VectorMath.h"

#include <algorithm>

namespace Engine {
namespace {

struct Interval {
    Interval(const ConvexView& view, const Double3& axis) {
        for (const XMFLOAT3& vertex : view.Vertices) {
            const double along = Dot(ToDouble(vertex), axis);
            Min = std::min(Min, along);
            Max = std::max(Max, along);
        }
        const double offset = Dot(ToDouble(view.Offset), axis);
        Min += offset;
        Max += offset;
    }
    double Min = HUGE_VAL, Max = -HUGE_VAL;
};

/// Takes the axis, in one of its two directions, when the views leave each other sooner along it.
void TestSeparatingAxis(const ConvexView& a, const ConvexView& b, const Double3& candidate, Penetration& least) {
    const double length = std::sqrt(LengthSquared(candidate));
    if (length < 1e-9) return;
    const Double3 axis = candidate * (1.0 / length);
    const Interval alongA(a, axis), alongB(b, axis);
    // To leave along the axis, A must get its low end past B's high end. With A from 0 to 2 and B
    // from 1.5 to 4 that takes 4, the other way only 0.5, so the reversed axis wins.
    if (alongB.Max - alongA.Min < least.Depth) least = {axis, alongB.Max - alongA.Min};
    if (alongA.Max - alongB.Min < least.Depth) least = {-axis, alongA.Max - alongB.Min};
}

} // namespace

Penetration PenetrationAxis(const ConvexView& a, const ConvexView& b) {
    Penetration least{{}, HUGE_VAL};
    for (const XMFLOAT3& normal : a.FaceNormals) TestSeparatingAxis(a, b, ToDouble(normal), least);
    for (const XMFLOAT3& normal : b.FaceNormals) TestSeparatingAxis(a, b, ToDouble(normal), least);
    for (const XMFLOAT3& edgeA : a.EdgeDirections)
        for (const XMFLOAT3& edgeB : b.EdgeDirections)
            TestSeparatingAxis(a, b, Cross(ToDouble(edgeA), ToDouble(edgeB)), least);
    if (least.Depth < HUGE_VAL) return {least.Axis, std::max(least.Depth, 0.0)};

    // Points and parallel segments have no axis of their own: any that stands across them will do.
    const auto& edges = a.EdgeDirections.empty() ? b.EdgeDirections : a.EdgeDirections;
    if (edges.empty()) return {{0, 1, 0}, 0};
    const Double3 edge = ToDouble(edges[0]);
    const Double3 across = Cross(edge, {0, 1, 0});
    return {Normalize(LengthSquared(across) < 1e-12 ? Cross(edge, {1, 0, 0}) : across), 0};
}

SignedDistance ConvexSignedDistance(const ConvexView& a, const ConvexView& b) {
    const GjkResult gjk = GjkDistance(a, b);
    if (!gjk.Overlapping) {
        const Double3 normal = (gjk.PointA - gjk.PointB) * (1.0 / gjk.Distance);
        return {static_cast<float>(gjk.Distance) - a.Radius - b.Radius, ToFloat(normal),
                ToFloat(gjk.PointB + normal * b.Radius)};
    }
    const Penetration least = PenetrationAxis(a, b);
    // A's deepest vertex lies Depth inside B without its radius, so that distance plus the radius
    // leads out to B's surface.
    const Double3 deepest = SupportPoint(a, -least.Axis);
    return {-static_cast<float>(least.Depth) - a.Radius - b.Radius, ToFloat(least.Axis),
            ToFloat(deepest + least.Axis * (b.Radius + least.Depth))};
}

SweepHit SweepConvex(ConvexView& a, const XMFLOAT3& sweep, const ConvexView& b, float margin) {
    constexpr int kMaxSteps = 32;

    const XMFLOAT3 start = a.Offset;
    const float length = Length(sweep);
    float t = 0;
    for (int step = 0; step < kMaxSteps; ++step) {
        a.Offset = start + sweep * t;
        const SignedDistance gap = ConvexSignedDistance(a, b);
        const float approach = length > 0 ? -Dot(gap.Normal, sweep) / length : 0;
        if (gap.Distance <= margin) {
            if (step == 0 && approach <= 0.0001f) return {};
            return {true, t, gap.Normal, gap.Point, step == 0 && gap.Distance < -margin};
        }

        // The shapes can't meet before the gap has closed along its own normal.
        if (approach <= 1e-9f) return {};
        // Aiming at half the margin rather than at touching lets the search end inside the margin.
        // Head-on, with a sweep of length 2, a gap of 1 and a margin of 0.1, t grows by 0.95 / 2 =
        // 0.475 and leaves 0.05.
        t += (gap.Distance - 0.5f * margin) / (approach * length);
        if (t > 1) return {};
    }
    // Out of steps while still closing in: this counts as a hit at the place reached, even if the
    // gap is wider than the margin.
    a.Offset = start + sweep * t;
    const SignedDistance gap = ConvexSignedDistance(a, b);
    return {true, t, gap.Normal, gap.Point, false};
}

} // namespace Engine
