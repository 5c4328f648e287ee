#pragma once

#include "Physics/ConvexView.h"

namespace Engine {

/// Distances are found in double precision: thin and far shapes leave too few bits otherwise.
struct Double3 {
    double x = 0, y = 0, z = 0;
};

/// The vertex farthest along the direction, the first among equals, without the radius.
Double3 SupportPoint(const ConvexView& view, const Double3& direction);

struct GjkResult {
    bool Overlapping = false;
    double Distance = 0;
    Double3 PointA, PointB; ///< The closest points.
};

/// The distance between two views without their radii.
GjkResult GjkDistance(const ConvexView& a, const ConvexView& b);

struct SignedDistance {
    float Distance = 0;                ///< Negative when the shapes penetrate; with the radii.
    DirectX::XMFLOAT3 Normal{0, 1, 0}; ///< Unit length, from B towards A.
    DirectX::XMFLOAT3 Point;           ///< On B's surface.
};

SignedDistance ConvexSignedDistance(const ConvexView& a, const ConvexView& b);

/// The axis along which two overlapping views leave each other soonest, from B towards A, without their radii.
struct Penetration {
    Double3 Axis;
    double Depth = 0;
};

Penetration PenetrationAxis(const ConvexView& a, const ConvexView& b);

struct SweepHit {
    bool Hit = false;
    float Fraction = 0; ///< Of the sweep.
    DirectX::XMFLOAT3 Normal{0, 1, 0};
    DirectX::XMFLOAT3 Point;
    bool StartedInside = false;
};

/// Moves A along the sweep until it comes within the margin of B. Shapes that touch from the start without coming
/// closer give no hit. A's offset stays where the search ended.
SweepHit SweepConvex(ConvexView& a, const DirectX::XMFLOAT3& sweep, const ConvexView& b, float margin);

} // namespace Engine
