#pragma once

#include <vector>

/// A rectangle on the screen, in pixels; y grows downwards.
struct ScreenBox {
    float Left = 0, Top = 0, Right = 0, Bottom = 0;

    /// Boxes that only touch don't overlap.
    bool Overlaps(const ScreenBox& other) const {
        return Right > other.Left && other.Right > Left && Bottom > other.Top && other.Bottom > Top;
    }
};

struct ScreenPoint {
    float X = 0, Y = 0;
};

struct MapLabelSpot {
    ScreenBox Box;
    bool HasLeader = false; ///< The label is too far from its mark to be read without a line.
    ScreenPoint LeaderFrom, LeaderTo;
    bool Placed = false;
};

/// Finds free spots for the names on a map, each close to its mark. Lives for one drawing.
///
///     MapLabelPlacer placer{.View = canvas};
///     placer.Reserve(x, y, 5); // no name may cover this mark
///     if (const MapLabelSpot spot = placer.Place(x, y, 5, width, height); spot.Placed) ...
struct MapLabelPlacer {
    /// The first free spot, nearest ring first, from the right-hand side on. The spot is then taken.
    MapLabelSpot Place(float x, float y, float markRadius, float width, float height);
    void Reserve(float x, float y, float radius) {
        Occupied.push_back({x - radius, y - radius, x + radius, y + radius});
    }

    ScreenBox View; ///< Labels stay inside; an empty view has no bounds.
    std::vector<ScreenBox> Occupied;
    std::vector<ScreenBox> PlacedBoxes; ///< The labels alone.
};
