#pragma once

#include "Cockpit/ScreenPanel.h"

#include <optional>

// The mathematics between a flat face and the window. Double precision: a wide window takes floats a pixel off.

/// What is nearer to the eye, in metres, counts as behind it.
inline constexpr float kNearestDepth = 0.01f;

/// Window pixels times the depth.
struct PlanePoint {
    double X, Y, Depth;
};

inline PlanePoint Transform(const PlaneMatrix& m, double x, double y) {
    const auto column = [&](std::size_t k) { return x * m[0][k] + y * m[1][k] + m[2][k]; };
    return {column(0), column(1), column(2)};
}

/// A point (w = 1) or a direction (w = 0) of the world.
PlanePoint ProjectToWindow(const DirectX::XMFLOAT3& v, float w, const DirectX::XMFLOAT4X4& viewProjection, float width,
                           float height);
/// Where a point of the world is seen, in pixels; nothing for what lies behind the eye.
std::optional<DirectX::XMFLOAT2> PlaceInWindow(const DirectX::XMFLOAT3& point,
                                               const DirectX::XMFLOAT4X4& viewProjection, float width, float height);

double Determinant(const PlaneMatrix& m);
PlaneMatrix Inverse(const PlaneMatrix& m);

/// The box in the window round a part of the glass, as far as it lies in front of the eye.
std::optional<Engine::UI::Rect> BoundsOnScreen(const ScreenPanel& panel, const Engine::UI::Rect& part);
