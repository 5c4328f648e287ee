/*
 * Takes points of the world or of a glass to window pixels, and keeps them multiplied by their
 * depth as long as it can, because in that form they stay linear and can be mixed and cut even
 * behind the eye. The division by the depth comes last, for what lies no nearer than
 * kNearestDepth.
 */
#include "Cockpit/ScreenPlane.h"

#include <algorithm>
#include <array>
#include <limits>

using DirectX::XMFLOAT2;
using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4X4;
using Engine::UI::Rect;

PlanePoint ProjectToWindow(const XMFLOAT3& v, float w, const XMFLOAT4X4& viewProjection, float width, float height) {
    const auto column = [&](int k) {
        return static_cast<double>(v.x) * viewProjection.m[0][k] + static_cast<double>(v.y) * viewProjection.m[1][k] +
               static_cast<double>(v.z) * viewProjection.m[2][k] + static_cast<double>(w) * viewProjection.m[3][k];
    };
    const double depth = column(3);
    // Maps -1 to 1 onto 0 to width, with y turned over, all still times the depth: a column(0) of
    // 1 at depth 2 and a width of 1920 gives 2880, which is pixel 1440.
    return {(column(0) + depth) / 2 * width, (depth - column(1)) / 2 * height, depth};
}

std::optional<XMFLOAT2> PlaceInWindow(const XMFLOAT3& point, const XMFLOAT4X4& viewProjection, float width,
                                      float height) {
    const PlanePoint place = ProjectToWindow(point, 1, viewProjection, width, height);
    if (!(place.Depth > kNearestDepth)) return std::nullopt;
    return XMFLOAT2{static_cast<float>(place.X / place.Depth), static_cast<float>(place.Y / place.Depth)};
}

double Determinant(const PlaneMatrix& m) {
    return m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) - m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
           m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
}

PlaneMatrix Inverse(const PlaneMatrix& m) {
    // Needs a determinant other than 0; a face seen exactly edge-on has none.
    const double scale = 1 / Determinant(m);
    PlaneMatrix inverse;
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 3; ++column) {
            // Indices that wrap round give the cofactors their signs, and a and b come from the
            // column because the inverse needs them transposed.
            const std::size_t a = (column + 1) % 3, b = (column + 2) % 3, c = (row + 1) % 3, d = (row + 2) % 3;
            inverse[row][column] = (m[a][c] * m[b][d] - m[a][d] * m[b][c]) * scale;
        }
    return inverse;
}

std::optional<Rect> BoundsOnScreen(const ScreenPanel& panel, const Rect& part) {
    const std::array<PlanePoint, 4> corners{
        Transform(panel.ToScreen, part.X, part.Y), Transform(panel.ToScreen, part.Right(), part.Y),
        Transform(panel.ToScreen, part.Right(), part.Bottom()), Transform(panel.ToScreen, part.X, part.Bottom())};
    double left = std::numeric_limits<double>::infinity(), top = left, right = -left, bottom = -left;
    const auto add = [&](const PlanePoint& p) {
        left = std::min(left, p.X / p.Depth);
        right = std::max(right, p.X / p.Depth);
        top = std::min(top, p.Y / p.Depth);
        bottom = std::max(bottom, p.Y / p.Depth);
    };
    constexpr double kNear = kNearestDepth;
    for (std::size_t i = 0; i < 4; ++i) {
        const PlanePoint &from = corners[i], &to = corners[(i + 1) % 4];
        if (from.Depth > kNear) add(from);
        // An edge that crosses the nearest depth adds its crossing point: depths of 0.11 and -0.09
        // give a share of 0.5.
        if ((from.Depth > kNear) != (to.Depth > kNear)) {
            const double share = (kNear - from.Depth) / (to.Depth - from.Depth);
            add({from.X + (to.X - from.X) * share, from.Y + (to.Y - from.Y) * share, kNear});
        }
    }
    // With nothing in front, left is still plus and right minus infinity, so this catches that
    // case too.
    if (!(left < right && top < bottom)) return std::nullopt;
    return Rect{static_cast<float>(left), static_cast<float>(top), static_cast<float>(right - left),
                static_cast<float>(bottom - top)};
}
