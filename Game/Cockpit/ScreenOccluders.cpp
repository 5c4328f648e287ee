/*
 * Reduces solids in the world to convex outlines in window pixels, and tests whether such an
 * outline gets in the way of a place on a screen. BuildScreenSurfaces handles the cubes and balls
 * of a model and AddScreenSurface a solid given by its corners; both pass through AddIfSeen, which
 * sets the bounds and drops what can't matter. Projected points keep their depth undivided until
 * PlaceOf, so they can be added, scaled and cut in front of the eye. Outlines run clockwise, and
 * ScreenOccluder::Covers depends on that.
 */
#include "Cockpit/ScreenPanel.h"
#include "Cockpit/ScreenPlane.h"

#include "View/MeshData.h"

#include <algorithm>
#include <cmath>
#include <limits>

using DirectX::XMFLOAT2;
using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4X4;

namespace {

constexpr float kSmallest = 6;          // pixels both ways
constexpr float kCubeInSphere = 0.577f; // the side of the cube that fits into a ball 1 m across

PlanePoint operator+(const PlanePoint& a, const PlanePoint& b) {
    return {a.X + b.X, a.Y + b.Y, a.Depth + b.Depth};
}
PlanePoint operator*(const PlanePoint& a, double factor) {
    return {a.X * factor, a.Y * factor, a.Depth * factor};
}

/// A part's axes and centre, projected.
struct PartFrame {
    PlanePoint X, Y, Z, Centre;
};

/// Clockwise in the window.
std::vector<XMFLOAT2> ConvexHull(std::vector<XMFLOAT2> points) {
    // The hull is built in two walks over points sorted from left to right, so this order is
    // essential.
    std::sort(points.begin(), points.end(),
              [](const XMFLOAT2& a, const XMFLOAT2& b) { return a.x != b.x ? a.x < b.x : a.y < b.y; });
    const auto turn = [](const XMFLOAT2& a, const XMFLOAT2& b, const XMFLOAT2& c) {
        return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    };
    std::vector<XMFLOAT2> hull;
    // Drops the last points as long as they don't make a clockwise turn, which also removes
    // repeated points and those on a straight edge. The walk never shortens the hull below the
    // given least.
    const auto walk = [&](const XMFLOAT2& point, std::size_t least) {
        while (hull.size() > least && turn(hull[hull.size() - 2], hull.back(), point) <= 0) hull.pop_back();
        hull.push_back(point);
    };
    // This walk makes the upper edge in the window, and the next one comes back along the lower
    // edge. The size reached here protects the upper edge from the second walk, which begins at
    // the last point but one because the rightmost is already in.
    for (const XMFLOAT2& point : points) walk(point, 1);
    const std::size_t half = hull.size();
    for (std::size_t i = points.size(); i-- > 1;) walk(points[i - 1], half);
    // The way back ends on the leftmost point, which the hull already starts with.
    if (hull.size() > 1) hull.pop_back();
    return hull;
}

// The depth must be above zero; callers only pass points beyond kNearestDepth or on it.
XMFLOAT2 PlaceOf(const PlanePoint& point) {
    return {static_cast<float>(point.X / point.Depth), static_cast<float>(point.Y / point.Depth)};
}

/// Where a line from one side of the eye to the other comes into sight.
XMFLOAT2 PlaceWhereSeen(const PlanePoint& from, const PlanePoint& to) {
    // Finds the share of the way at which the depth equals kNearestDepth. The ends must lie on
    // different sides of it, or the division may fail.
    return PlaceOf(from + (to + from * -1) * ((kNearestDepth - from.Depth) / (to.Depth - from.Depth)));
}

std::vector<XMFLOAT2> OutlineOfCube(const PartFrame& frame, double half) {
    std::array<PlanePoint, 8> corners;
    // The bits 1, 2 and 4 of the index choose the side along X, Y and Z: corner 3 is at +X, +Y and
    // -Z.
    for (std::size_t i = 0; i < 8; ++i)
        corners[i] = frame.Centre + frame.X * (i & 1 ? half : -half) + frame.Y * (i & 2 ? half : -half) +
                     frame.Z * (i & 4 ? half : -half);
    std::vector<XMFLOAT2> points;
    for (std::size_t i = 0; i < 8; ++i) {
        if (corners[i].Depth > kNearestDepth) points.push_back(PlaceOf(corners[i]));
        for (const std::size_t axis : {1u, 2u, 4u}) {
            const PlanePoint &from = corners[i], &to = corners[i | axis];
            // An edge is taken only from its end without the bit, so from 3 to 7 but not back, and
            // only if it crosses the nearest depth. The crossing point then stands in for the
            // corner that can't be divided.
            if (i & axis || (from.Depth > kNearestDepth) == (to.Depth > kNearestDepth)) continue;
            points.push_back(PlaceWhereSeen(from, to));
        }
    }
    return points.size() < 3 ? std::vector<XMFLOAT2>{} : ConvexHull(std::move(points));
}

/// A ball under any scale is seen as an ellipse, as long as it is all in front of the eye.
std::vector<XMFLOAT2> OutlineOfSphere(const PartFrame& frame) {
    const auto& [x, y, z, o] = frame;
    // The root, halved, is how far the ball reaches towards the eye. If that comes too near, its
    // outline is no longer an ellipse, and a cube inside the ball, which can be cut, takes over.
    if (!(o.Depth - std::sqrt(x.Depth * x.Depth + y.Depth * y.Depth + z.Depth * z.Depth) / 2 > kNearestDepth))
        return OutlineOfCube(frame, kCubeInSphere / 2);
    // Entries of the matrix that describes all lines touching the ball's outline. The 4 comes from
    // the radius of one half, squared.
    const auto dual = [&](double PlanePoint::*a, double PlanePoint::*b) {
        return o.*a * o.*b - (x.*a * x.*b + y.*a * y.*b + z.*a * z.*b) / 4;
    };
    constexpr auto kX = &PlanePoint::X, kY = &PlanePoint::Y, kDepth = &PlanePoint::Depth;
    const double scale = 1 / dual(kDepth, kDepth);
    // The middle of the ellipse isn't the projected centre of the ball. With plain axes, a ball at
    // x 2 and depth 4 has its centre at 0.5 but its ellipse around 0.508.
    const double cx = dual(kX, kDepth) * scale, cy = dual(kY, kDepth) * scale;
    // With a, b and c a unit circle becomes the ellipse, slant included. Rounding can push the
    // values under the roots slightly below zero, hence the limits.
    const double a = std::sqrt(std::max(0.0, cx * cx - dual(kX, kX) * scale));
    const double b = a > 0 ? (cx * cy - dual(kX, kY) * scale) / a : 0;
    const double c = std::sqrt(std::max(0.0, cy * cy - dual(kY, kY) * scale - b * b));
    std::vector<XMFLOAT2> outline;
    for (int i = 0; i < 16; ++i) {
        // A polygon with 16 corners on the curve would cut inside it by about 2% at mid-edge. The
        // factor of 1.01 shares that out: corners lie 1% outside, and mid-edges about 1% inside.
        const double angle = i * (3.14159265358979 / 8), u = std::cos(angle) * 1.01, v = std::sin(angle) * 1.01;
        outline.push_back({static_cast<float>(cx + a * u), static_cast<float>(cy + b * u + c * v)});
    }
    return outline;
}

void AddIfSeen(ScreenOccluder occluder, float width, float height, std::vector<ScreenOccluder>& occluders) {
    if (occluder.Outline.size() < 3) return;
    const auto [left, right] = std::ranges::minmax(occluder.Outline, {}, &XMFLOAT2::x);
    const auto [top, bottom] = std::ranges::minmax(occluder.Outline, {}, &XMFLOAT2::y);
    occluder.Bounds = {left.x, top.y, right.x - left.x, bottom.y - top.y};
    const bool outside = right.x < 0 || bottom.y < 0 || left.x > width || top.y > height;
    // Only what is small in both directions is dropped: a rod 4 by 40 pixels stays.
    const bool tiny = occluder.Bounds.Width < kSmallest && occluder.Bounds.Height < kSmallest;
    if (!outside && !tiny) occluders.push_back(std::move(occluder));
}

} // namespace

// True as soon as the outline and the place overlap, not only when the place is wholly hidden.
// Both are convex, so they are apart exactly if the bounds are, or if one edge of the outline has
// all four corners of the place on its outer side.
bool ScreenOccluder::Covers(const Engine::UI::Rect& place) const {
    if (!AreOverlapping(Bounds, place)) return false;
    const XMFLOAT2 corners[] = {
        {place.X, place.Y}, {place.Right(), place.Y}, {place.X, place.Bottom()}, {place.Right(), place.Bottom()}};
    for (std::size_t i = 0; i < Outline.size(); ++i) {
        const XMFLOAT2 &a = Outline[i], &b = Outline[(i + 1) % Outline.size()];
        if (std::ranges::all_of(corners, [&](const XMFLOAT2& corner) {
                return (b.x - a.x) * (corner.y - a.y) < (b.y - a.y) * (corner.x - a.x);
            }))
            return false;
    }
    return true;
}

void AddScreenSurface(std::span<const XMFLOAT3> corners, const XMFLOAT4X4& viewProjection, float width, float height,
                      std::vector<ScreenOccluder>& occluders) {
    std::vector<PlanePoint> seen, behind;
    XMFLOAT3 sum;
    double depth = std::numeric_limits<float>::max();
    for (const XMFLOAT3& corner : corners) {
        const PlanePoint point = ProjectToWindow(corner, 1, viewProjection, width, height);
        (point.Depth > kNearestDepth ? seen : behind).push_back(point);
        sum = {sum.x + corner.x, sum.y + corner.y, sum.z + corner.z};
        // Corners behind the eye count too, so the depth of a solid that reaches back there can be
        // below zero.
        depth = std::min(depth, point.Depth);
    }
    if (seen.empty()) return;
    std::vector<XMFLOAT2> points;
    points.reserve(corners.size() * 2);
    for (const PlanePoint& point : seen) points.push_back(PlaceOf(point));
    // Of a solid that reaches behind the eye, lines along it do: its corners are listed round it, end by end.
    const std::size_t lines = behind.empty() ? 0 : std::max(seen.size(), behind.size());
    // The shorter list is stretched over the longer one: with four corners seen and two behind,
    // the latter are used in the order 0, 0, 1, 1.
    for (std::size_t i = 0; i < lines; ++i)
        points.push_back(PlaceWhereSeen(seen[i * seen.size() / lines], behind[i * behind.size() / lines]));
    const float share = 1 / static_cast<float>(corners.size());
    AddIfSeen({.Outline = ConvexHull(std::move(points)),
               .Reference = {sum.x * share, sum.y * share, sum.z * share},
               .Depth = static_cast<float>(depth)},
              width, height, occluders);
}

std::vector<ScreenOccluder> BuildScreenSurfaces(const GreyboxParts& parts, const XMFLOAT4X4& viewProjection,
                                                float width, float height) {
    std::vector<ScreenOccluder> occluders;
    for (const GreyboxPart& part : parts) {
        // The eye sits inside the pilot's helmet, which he doesn't see.
        if (!part.VisibleToCamera) continue;
        const auto mesh = static_cast<Engine::MeshHandle>(part.Mesh);
        // Outlines exist for cubes and balls only; a part with another mesh hides nothing.
        if (mesh != Engine::kCubeMesh && mesh != Engine::kSphereMesh) continue;

        // Rows 0 to 2 are the part's axes and are projected as directions. Row 3 is its position,
        // so only there is w 1.
        const auto row = [&](int k) {
            return ProjectToWindow({part.World.m[k][0], part.World.m[k][1], part.World.m[k][2]}, k == 3, viewProjection,
                                   width, height);
        };
        const PartFrame frame{row(0), row(1), row(2), row(3)};
        // How far a ball in this frame reaches towards the eye. One of 1 m at depth 3 gets a depth
        // of 2.5, as does a cube of that size that faces the eye squarely.
        const double reach = std::hypot(frame.X.Depth, frame.Y.Depth, frame.Z.Depth) / 2;
        AddIfSeen({.Outline = mesh == Engine::kCubeMesh ? OutlineOfCube(frame, 0.5) : OutlineOfSphere(frame),
                   .Reference = {part.World.m[3][0], part.World.m[3][1], part.World.m[3][2]},
                   .Depth = static_cast<float>(frame.Centre.Depth - reach)},
                  width, height, occluders);
    }
    return occluders;
}
