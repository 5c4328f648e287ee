#pragma once

#include "Platform/Math/Storage.h"

#include <algorithm>
#include <cmath>

// Arithmetic on the storage types, for code that works on a few vectors at a time. It is opt-in: no other header of
// this library includes it. Quaternions are (x, y, z, w) and turn a vector by q * v * conjugate(q).

namespace Engine {

using DirectX::XMFLOAT3;
using DirectX::XMFLOAT4;

inline XMFLOAT3 operator+(const XMFLOAT3& a, const XMFLOAT3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline XMFLOAT3 operator-(const XMFLOAT3& a, const XMFLOAT3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline XMFLOAT3 operator-(const XMFLOAT3& v) {
    return {-v.x, -v.y, -v.z};
}
inline XMFLOAT3 operator*(const XMFLOAT3& v, float factor) {
    return {v.x * factor, v.y * factor, v.z * factor};
}
inline XMFLOAT3& operator+=(XMFLOAT3& a, const XMFLOAT3& b) {
    return a = a + b;
}
inline XMFLOAT3& operator-=(XMFLOAT3& a, const XMFLOAT3& b) {
    return a = a - b;
}

inline float Dot(const XMFLOAT3& a, const XMFLOAT3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline XMFLOAT3 Cross(const XMFLOAT3& a, const XMFLOAT3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float LengthSquared(const XMFLOAT3& v) {
    return Dot(v, v);
}
inline float Length(const XMFLOAT3& v) {
    return std::sqrt(Dot(v, v));
}
inline float& At(XMFLOAT3& v, int axis) {
    return (&v.x)[axis];
}
inline float At(const XMFLOAT3& v, int axis) {
    return (&v.x)[axis];
}

/// A vector of length 0 stays as it is.
inline XMFLOAT3 Normalize(const XMFLOAT3& v) {
    const float length = Length(v);
    return length > 0 ? v * (1.0f / length) : v;
}

/// The fallback when the vector's length is at most `tiny` or not finite.
inline XMFLOAT3 NormalizeOr(const XMFLOAT3& v, const XMFLOAT3& fallback, float tiny = 1e-6f) {
    const float length = Length(v);
    return length > tiny && std::isfinite(length) ? v * (1.0f / length) : fallback;
}

inline XMFLOAT4 Conjugate(const XMFLOAT4& q) {
    return {-q.x, -q.y, -q.z, q.w};
}

inline XMFLOAT3 RotateByQuaternion(const XMFLOAT4& q, const XMFLOAT3& v) {
    const XMFLOAT3 axis{q.x, q.y, q.z};
    const XMFLOAT3 twice = Cross(axis, v) * 2.0f;
    return v + twice * q.w + Cross(axis, twice);
}

/// Where a point of something lies in the world. It has a Position and a Rotation, as a Pose or a body has.
template <typename Placed>
XMFLOAT3 ToWorld(const Placed& pose, const XMFLOAT3& point) {
    return RotateByQuaternion(pose.Rotation, point) + pose.Position;
}
/// The other way round: a point of the world as the thing sees it.
template <typename Placed>
XMFLOAT3 ToLocal(const Placed& pose, const XMFLOAT3& point) {
    return RotateByQuaternion(Conjugate(pose.Rotation), point - pose.Position);
}

/// The box around two boxes of any type with a Min and a Max.
template <typename Box>
Box Union(const Box& a, const Box& b) {
    return {{std::min(a.Min.x, b.Min.x), std::min(a.Min.y, b.Min.y), std::min(a.Min.z, b.Min.z)},
            {std::max(a.Max.x, b.Max.x), std::max(a.Max.y, b.Max.y), std::max(a.Max.z, b.Max.z)}};
}

/// The rotation b followed by the rotation a.
inline XMFLOAT4 MultiplyQuaternions(const XMFLOAT4& a, const XMFLOAT4& b) {
    return {a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y, a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x,
            a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w, a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z};
}

/// The identity when the quaternion is shorter than 1e-12.
inline XMFLOAT4 NormalizeQuaternion(const XMFLOAT4& q) {
    const float length = std::sqrt(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w);
    if (!(length >= 1e-12f)) return {0, 0, 0, 1};
    const float scale = 1.0f / length;
    return {q.x * scale, q.y * scale, q.z * scale, q.w * scale};
}

/// Two unit vectors that stand at right angles on a unit normal and on each other.
struct TangentBasis {
    explicit TangentBasis(const XMFLOAT3& normal)
        : First(std::fabs(normal.x) >= 0.57735f ? NormalizeOr({normal.y, -normal.x, 0}, {0, 1, 0}, 1e-12f)
                                                : NormalizeOr({0, normal.z, -normal.y}, {0, 1, 0}, 1e-12f)),
          Second(Cross(normal, First)) {}

    XMFLOAT3 First, Second;
};

} // namespace Engine
