#pragma once

#include "Physics/ConvexQueries.h"

#include <cmath>

namespace Engine {

inline Double3 ToDouble(const DirectX::XMFLOAT3& v) {
    return {v.x, v.y, v.z};
}
inline DirectX::XMFLOAT3 ToFloat(const Double3& v) {
    return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
}

inline Double3 operator+(const Double3& a, const Double3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline Double3 operator-(const Double3& a, const Double3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline Double3 operator-(const Double3& v) {
    return {-v.x, -v.y, -v.z};
}
inline Double3 operator*(const Double3& v, double factor) {
    return {v.x * factor, v.y * factor, v.z * factor};
}
inline double Dot(const Double3& a, const Double3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline Double3 Cross(const Double3& a, const Double3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline double LengthSquared(const Double3& v) {
    return Dot(v, v);
}
// A zero vector comes back unchanged, since dividing by its length would give NaN; the result
// therefore has unit length only for a nonzero input.
inline Double3 Normalize(const Double3& v) {
    const double length = std::sqrt(Dot(v, v));
    return length > 0 ? v * (1.0 / length) : v;
}

} // namespace Engine
