#pragma once

namespace Platform {

struct Point {
    int X = 0, Y = 0;

    bool operator==(const Point&) const = default;
};

/// A rectangle in pixels; right and bottom lie just outside it.
struct Rect {
    int Left = 0, Top = 0, Right = 0, Bottom = 0;

    int Width() const { return Right - Left; }
    int Height() const { return Bottom - Top; }
    bool IsEmpty() const { return Right <= Left || Bottom <= Top; }
    bool Touches(const Rect& other) const {
        return Left < other.Right && other.Left < Right && Top < other.Bottom && other.Top < Bottom;
    }
    bool operator==(const Rect&) const = default;
};

} // namespace Platform
