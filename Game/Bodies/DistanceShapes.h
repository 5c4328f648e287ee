#pragma once

#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

// Solids as distance functions: negative inside, positive outside, about as far as the surface is. A shape that stands
// elsewhere is asked at the point less its centre.

namespace Shapes {

using V3 = DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator-;
using Engine::operator*;

/// A vector without length points up.
inline V3 UnitOrUp(const V3& v) {
    const float length = Engine::Length(v);
    return length > 1e-9f ? V3{v.x / length, v.y / length, v.z / length} : V3{0, 1, 0};
}

/// b are the half extents with the rounded edge included.
inline float RoundBox(const V3& p, const V3& b, float edge) {
    const V3 q{std::abs(p.x) - b.x + edge, std::abs(p.y) - b.y + edge, std::abs(p.z) - b.z + edge};
    const V3 outside{std::max(q.x, 0.0f), std::max(q.y, 0.0f), std::max(q.z, 0.0f)};
    return Engine::Length(outside) + std::min(std::max({q.x, q.y, q.z}), 0.0f) - edge;
}

inline float Ellipsoid(const V3& p, const V3& radii) {
    const float k0 = Engine::Length({p.x / radii.x, p.y / radii.y, p.z / radii.z});
    const float k1 = Engine::Length({p.x / (radii.x * radii.x), p.y / (radii.y * radii.y), p.z / (radii.z * radii.z)});
    return k1 > 1e-9f ? k0 * (k0 - 1) / k1 : -std::min({radii.x, radii.y, radii.z});
}

/// About the y axis.
inline float RoundCylinder(const V3& p, float radius, float halfHeight, float edge) {
    const float dx = std::sqrt(p.x * p.x + p.z * p.z) - radius + edge, dy = std::abs(p.y) - halfHeight + edge;
    const float ox = std::max(dx, 0.0f), oy = std::max(dy, 0.0f);
    return std::min(std::max(dx, dy), 0.0f) + std::sqrt(ox * ox + oy * oy) - edge;
}
inline float RoundCylinderX(const V3& p, float radius, float halfHeight, float edge) {
    return RoundCylinder({p.y, p.x, p.z}, radius, halfHeight, edge);
}
inline float RoundCylinderZ(const V3& p, float radius, float halfHeight, float edge) {
    return RoundCylinder({p.x, p.z, p.y}, radius, halfHeight, edge);
}

/// From a, of one radius, to b, of another.
inline float CappedCone(const V3& p, const V3& a, const V3& b, float radiusA, float radiusB) {
    const V3 axis = b - a, toPoint = p - a;
    const float widening = radiusB - radiusA, baba = Engine::Dot(axis, axis), papa = Engine::Dot(toPoint, toPoint);
    const float paba = Engine::Dot(toPoint, axis) / baba;
    const float x = std::sqrt(std::max(papa - paba * paba * baba, 0.0f));
    const float cax = std::max(0.0f, x - (paba < 0.5f ? radiusA : radiusB)), cay = std::abs(paba - 0.5f) - 0.5f;
    const float f = std::clamp((widening * (x - radiusA) + paba * baba) / (widening * widening + baba), 0.0f, 1.0f);
    const float cbx = x - radiusA - f * widening, cby = paba - f;
    const float sign = cbx < 0 && cay < 0 ? -1.0f : 1.0f;
    return sign * std::sqrt(std::min(cax * cax + cay * cay * baba, cbx * cbx + cby * cby * baba));
}

inline float Capsule(const V3& p, const V3& a, const V3& b, float radius) {
    const V3 axis = b - a;
    const float t = std::clamp(Engine::Dot(p - a, axis) / Engine::Dot(axis, axis), 0.0f, 1.0f);
    return Engine::Length(p - a - axis * t) - radius;
}

inline float Sphere(const V3& p, const V3& centre, float radius) {
    return Engine::Length(p - centre) - radius;
}

/// The union of two solids with a fillet about `blend` wide where they meet.
inline float SmoothUnion(float a, float b, float blend) {
    const float h = std::clamp(0.5f + 0.5f * (b - a) / blend, 0.0f, 1.0f);
    return b + (a - b) * h - blend * h * (1 - h);
}

} // namespace Shapes
