/*
 * Places map labels by trying eight directions on each of three rings around a mark and taking the
 * first box that lies in the view and overlaps nothing occupied. Each placed box becomes occupied,
 * so earlier calls get the better spots, and marks have to be reserved before the labels that
 * should avoid them.
 */
#include "Missions/MapLabelPlacer.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr std::array<ScreenPoint, 8> kDirections{
    {{1, 0}, {-1, 0}, {0, -1}, {0, 1}, {1, -1}, {1, 1}, {-1, -1}, {-1, 1}}};
constexpr int kRings = 3;
constexpr float kGap = 3;
constexpr float kRingStep = 14;

/// Where the label begins along one axis when it lies on this side of the mark.
float Begin(float anchor, float side, float distance, float size) {
    if (side == 0) return std::round(anchor - size * 0.5f);
    // Anchor 100, distance 8 and size 40 give 108 on the positive side, and 52 on the other, where
    // the label ends at 92.
    return std::round(side > 0 ? anchor + distance : anchor - distance - size);
}

void AddLeader(MapLabelSpot& spot, float x, float y, float markRadius) {
    const float nearX = std::clamp(x, spot.Box.Left, spot.Box.Right);
    const float nearY = std::clamp(y, spot.Box.Top, spot.Box.Bottom);
    // The minimum prevents a division by zero when the mark's centre lies in the box.
    const float length = std::max(std::hypot(nearX - x, nearY - y), 0.001f);
    spot.HasLeader = true;
    spot.LeaderTo = {nearX, nearY};
    spot.LeaderFrom = {x + (nearX - x) / length * markRadius, y + (nearY - y) / length * markRadius};
}

} // namespace

MapLabelSpot MapLabelPlacer::Place(float x, float y, float markRadius, float width, float height) {
    const bool isBounded = View.Right > View.Left && View.Bottom > View.Top;
    for (int ring = 0; ring < kRings; ++ring) {
        // A mark of radius 5 gets rings at 8, 22 and 36.
        const float distance = markRadius + kGap + kRingStep * static_cast<float>(ring);
        for (const ScreenPoint& side : kDirections) {
            const float left = Begin(x, side.X, distance, width), top = Begin(y, side.Y, distance, height);
            const ScreenBox box{left, top, left + width, top + height};
            if (isBounded &&
                (box.Left < View.Left || box.Top < View.Top || box.Right > View.Right || box.Bottom > View.Bottom))
                continue;
            if (std::ranges::any_of(Occupied, [&](const ScreenBox& taken) { return taken.Overlaps(box); })) continue;

            MapLabelSpot spot{.Box = box, .Placed = true};
            if (ring > 0) AddLeader(spot, x, y, markRadius);
            Occupied.push_back(box);
            PlacedBoxes.push_back(box);
            return spot;
        }
    }
    return {};
}
