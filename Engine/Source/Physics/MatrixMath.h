#pragma once

#include "Physics/VectorMath.h"

namespace Engine {

using DirectX::XMFLOAT3X3;

/// The matrix whose product with a column vector turns it as the quaternion does.
inline XMFLOAT3X3 RotationMatrix(const XMFLOAT4& q) {
    const float xx = 2 * q.x * q.x, yy = 2 * q.y * q.y, zz = 2 * q.z * q.z;
    const float xy = 2 * q.x * q.y, xz = 2 * q.x * q.z, yz = 2 * q.y * q.z;
    const float xw = 2 * q.x * q.w, yw = 2 * q.y * q.w, zw = 2 * q.z * q.w;
    return {{{1 - yy - zz, xy - zw, xz + yw}, {xy + zw, 1 - xx - zz, yz - xw}, {xz - yw, yz + xw, 1 - xx - yy}}};
}

/// M * v.
inline XMFLOAT3 Multiply(const XMFLOAT3X3& m, const XMFLOAT3& v) {
    return {m.m[0][0] * v.x + m.m[0][1] * v.y + m.m[0][2] * v.z, m.m[1][0] * v.x + m.m[1][1] * v.y + m.m[1][2] * v.z,
            m.m[2][0] * v.x + m.m[2][1] * v.y + m.m[2][2] * v.z};
}

/// R * I * transposed R: an inertia, or its inverse, in a turned frame.
inline XMFLOAT3X3 RotateInertia(const XMFLOAT3X3& r, const XMFLOAT3X3& inertia) {
    XMFLOAT3X3 turned, result;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            turned.m[i][j] = r.m[i][0] * inertia.m[0][j] + r.m[i][1] * inertia.m[1][j] + r.m[i][2] * inertia.m[2][j];
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result.m[i][j] = turned.m[i][0] * r.m[j][0] + turned.m[i][1] * r.m[j][1] + turned.m[i][2] * r.m[j][2];
    return result;
}

/// All zeros when the matrix has no inverse.
inline XMFLOAT3X3 Inverse(const XMFLOAT3X3& matrix) {
    const auto& m = matrix.m;
    const XMFLOAT3 x{m[0][0], m[0][1], m[0][2]}, y{m[1][0], m[1][1], m[1][2]}, z{m[2][0], m[2][1], m[2][2]};
    const XMFLOAT3 yz = Cross(y, z), zx = Cross(z, x), xy = Cross(x, y);
    const float determinant = Dot(x, yz);
    if (!(std::fabs(determinant) >= 1e-30f)) return {};
    const float k = 1 / determinant;
    return {{{yz.x * k, zx.x * k, xy.x * k}, {yz.y * k, zx.y * k, xy.y * k}, {yz.z * k, zx.z * k, xy.z * k}}};
}

} // namespace Engine
