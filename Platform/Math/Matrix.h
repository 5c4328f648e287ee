/*
 * Builds, combines and applies 4x4 matrices held as four SSE registers, one for each row. Vectors
 * are rows on the left: a transform adds up the matrix rows, each scaled by one component, and a
 * product transforms the rows of its first factor by the second. Translations therefore sit in the
 * last row, and the left factor acts first. The projections map depth to the range from 0 to 1 in
 * a left-handed space.
 */
#pragma once

#include "Platform/Math/Vector.h"

namespace DirectX {

// The loads are unaligned, so the stored matrix may lie at an address that isn't a multiple of 16.
inline XMMATRIX XMLoadFloat4x4(const XMFLOAT4X4* source) {
    return {{_mm_loadu_ps(source->m[0]), _mm_loadu_ps(source->m[1]), _mm_loadu_ps(source->m[2]),
             _mm_loadu_ps(source->m[3])}};
}
inline void XMStoreFloat4x4(XMFLOAT4X4* target, FXMMATRIX matrix) {
    for (int i = 0; i < 4; ++i) _mm_storeu_ps(target->m[i], matrix.r[i]);
}

// Arguments go row by row; m30, m31 and m32 are the translation of an affine matrix.
inline XMMATRIX XMMatrixSet(float m00, float m01, float m02, float m03, float m10, float m11, float m12, float m13,
                            float m20, float m21, float m22, float m23, float m30, float m31, float m32, float m33) {
    return {{XMVectorSet(m00, m01, m02, m03), XMVectorSet(m10, m11, m12, m13), XMVectorSet(m20, m21, m22, m23),
             XMVectorSet(m30, m31, m32, m33)}};
}
inline XMMATRIX XMMatrixIdentity() { return XMMatrixSet(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1); }

// ---- Vectors through matrices ------------------------------------------------------------------------------------

/// v * M with all four components.
inline XMVECTOR XMVector4Transform(FXMVECTOR v, FXMMATRIX m) {
    // The sum is x * row 0 + y * row 1 + z * row 2 + w * row 3.
    XMVECTOR sum = _mm_mul_ps(XMVectorSplatX(v), m.r[0]);
    sum = _mm_add_ps(_mm_mul_ps(XMVectorSplatY(v), m.r[1]), sum);
    sum = _mm_add_ps(_mm_mul_ps(XMVectorSplatZ(v), m.r[2]), sum);
    return _mm_add_ps(_mm_mul_ps(XMVectorSplatW(v), m.r[3]), sum);
}
/// A point (w = 1), without the division by w.
inline XMVECTOR XMVector3Transform(FXMVECTOR v, FXMMATRIX m) {
    // Row 3 is added unscaled, which counts w as 1 whatever the vector holds there.
    XMVECTOR sum = _mm_add_ps(_mm_mul_ps(XMVectorSplatZ(v), m.r[2]), m.r[3]);
    sum = _mm_add_ps(_mm_mul_ps(XMVectorSplatY(v), m.r[1]), sum);
    return _mm_add_ps(_mm_mul_ps(XMVectorSplatX(v), m.r[0]), sum);
}
/// A point, divided by the resulting w.
inline XMVECTOR XMVector3TransformCoord(FXMVECTOR v, FXMMATRIX m) {
    const XMVECTOR result = XMVector3Transform(v, m);
    // After an affine matrix w is 1 and the division changes nothing; after a perspective one it
    // is the view depth. A w of 0 gives infinities or NaN.
    return _mm_div_ps(result, XMVectorSplatW(result));
}
/// A direction: the translation has no effect.
inline XMVECTOR XMVector3TransformNormal(FXMVECTOR v, FXMMATRIX m) {
    // Row 3 is left out and the vector's w is ignored. The length isn't restored, and under uneven
    // scaling surface normals need the inverse transpose instead.
    XMVECTOR sum = _mm_mul_ps(XMVectorSplatZ(v), m.r[2]);
    sum = _mm_add_ps(_mm_mul_ps(XMVectorSplatY(v), m.r[1]), sum);
    return _mm_add_ps(_mm_mul_ps(XMVectorSplatX(v), m.r[0]), sum);
}

// ---- Products and inverses ---------------------------------------------------------------------------------------

/// The transform `first` followed by `second`.
inline XMMATRIX XMMatrixMultiply(FXMMATRIX first, CXMMATRIX second) {
    // Each row of the product is a row of the first matrix sent through the second, so v * (A * B)
    // equals (v * A) * B. Swapping the factors changes the result in general.
    return {{XMVector4Transform(first.r[0], second), XMVector4Transform(first.r[1], second),
             XMVector4Transform(first.r[2], second), XMVector4Transform(first.r[3], second)}};
}
inline XMMATRIX operator*(FXMMATRIX first, CXMMATRIX second) { return XMMatrixMultiply(first, second); }

inline XMMATRIX XMMatrixTranspose(FXMMATRIX m) {
    // The macro transposes its arguments in place, so it works on a copy.
    XMMATRIX result = m;
    _MM_TRANSPOSE4_PS(result.r[0], result.r[1], result.r[2], result.r[3]);
    return result;
}

/// The inverse, and the determinant in every component when asked for. A singular matrix gives infinities.
inline XMMATRIX XMMatrixInverse(XMVECTOR* determinant, FXMMATRIX matrix) {
    XMFLOAT4X4 a;
    XMStoreFloat4x4(&a, matrix);
    // The s values are the 2x2 determinants of the upper two rows, the c values those of the lower
    // two. Both take their columns in the order 01, 02, 03, 12, 13, 23.
    const float s0 = a(0, 0) * a(1, 1) - a(1, 0) * a(0, 1), s1 = a(0, 0) * a(1, 2) - a(1, 0) * a(0, 2);
    const float s2 = a(0, 0) * a(1, 3) - a(1, 0) * a(0, 3), s3 = a(0, 1) * a(1, 2) - a(1, 1) * a(0, 2);
    const float s4 = a(0, 1) * a(1, 3) - a(1, 1) * a(0, 3), s5 = a(0, 2) * a(1, 3) - a(1, 2) * a(0, 3);
    const float c0 = a(2, 0) * a(3, 1) - a(3, 0) * a(2, 1), c1 = a(2, 0) * a(3, 2) - a(3, 0) * a(2, 2);
    const float c2 = a(2, 0) * a(3, 3) - a(3, 0) * a(2, 3), c3 = a(2, 1) * a(3, 2) - a(3, 1) * a(2, 2);
    const float c4 = a(2, 1) * a(3, 3) - a(3, 1) * a(2, 3), c5 = a(2, 2) * a(3, 3) - a(3, 2) * a(2, 3);
    // Each s meets the c of the two columns it doesn't use: s0 of columns 0 and 1 goes with c5 of
    // columns 2 and 3.
    const float det = s0 * c5 - s1 * c4 + s2 * c3 + s3 * c2 - s4 * c1 + s5 * c0;
    // Stored before the division, so a caller can recognise a singular matrix by a determinant of
    // 0.
    if (determinant) *determinant = XMVectorReplicate(det);
    const XMVECTOR k = XMVectorReplicate(1.0f / det);
    // The signed cofactors, already transposed, over the determinant. A scaling by 2, 4 and 5 has
    // determinant 40, and its first element becomes 4 * 5 / 40 = 0.5.
    return {{_mm_mul_ps(k, XMVectorSet(a(1, 1) * c5 - a(1, 2) * c4 + a(1, 3) * c3,
                                       -a(0, 1) * c5 + a(0, 2) * c4 - a(0, 3) * c3,
                                       a(3, 1) * s5 - a(3, 2) * s4 + a(3, 3) * s3,
                                       -a(2, 1) * s5 + a(2, 2) * s4 - a(2, 3) * s3)),
             _mm_mul_ps(k, XMVectorSet(-a(1, 0) * c5 + a(1, 2) * c2 - a(1, 3) * c1,
                                       a(0, 0) * c5 - a(0, 2) * c2 + a(0, 3) * c1,
                                       -a(3, 0) * s5 + a(3, 2) * s2 - a(3, 3) * s1,
                                       a(2, 0) * s5 - a(2, 2) * s2 + a(2, 3) * s1)),
             _mm_mul_ps(k, XMVectorSet(a(1, 0) * c4 - a(1, 1) * c2 + a(1, 3) * c0,
                                       -a(0, 0) * c4 + a(0, 1) * c2 - a(0, 3) * c0,
                                       a(3, 0) * s4 - a(3, 1) * s2 + a(3, 3) * s0,
                                       -a(2, 0) * s4 + a(2, 1) * s2 - a(2, 3) * s0)),
             _mm_mul_ps(k, XMVectorSet(-a(1, 0) * c3 + a(1, 1) * c1 - a(1, 2) * c0,
                                       a(0, 0) * c3 - a(0, 1) * c1 + a(0, 2) * c0,
                                       -a(3, 0) * s3 + a(3, 1) * s1 - a(3, 2) * s0,
                                       a(2, 0) * s3 - a(2, 1) * s1 + a(2, 2) * s0))}};
}
inline XMVECTOR XMMatrixDeterminant(FXMMATRIX matrix) {
    XMVECTOR determinant;
    // Works out the whole inverse as well and drops it; when only the inverse is wanted too, one
    // call of XMMatrixInverse gives both.
    XMMatrixInverse(&determinant, matrix);
    return determinant;
}

// ---- Transforms --------------------------------------------------------------------------------------------------

inline XMMATRIX XMMatrixTranslation(float x, float y, float z) {
    return XMMatrixSet(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1);
}
inline XMMATRIX XMMatrixTranslationFromVector(FXMVECTOR offset) {
    XMMATRIX result = XMMatrixIdentity();
    // The w of the offset is replaced, because the corner must be 1 for an affine matrix.
    result.r[3] = XMVectorSetW(offset, 1.0f);
    return result;
}
inline XMMATRIX XMMatrixScaling(float x, float y, float z) {
    return XMMatrixSet(x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1);
}
inline XMMATRIX XMMatrixRotationX(float angle) {
    const float s = std::sin(angle), c = std::cos(angle);
    // A positive quarter turn takes +Y to +Z.
    return XMMatrixSet(1, 0, 0, 0, 0, c, s, 0, 0, -s, c, 0, 0, 0, 0, 1);
}
inline XMMATRIX XMMatrixRotationY(float angle) {
    const float s = std::sin(angle), c = std::cos(angle);
    // A positive quarter turn takes +Z to +X, hence the minus sign in the first row and not in the
    // third.
    return XMMatrixSet(c, 0, -s, 0, 0, 1, 0, 0, s, 0, c, 0, 0, 0, 0, 1);
}
inline XMMATRIX XMMatrixRotationZ(float angle) {
    const float s = std::sin(angle), c = std::cos(angle);
    // A positive quarter turn takes +X to +Y.
    return XMMatrixSet(c, s, 0, 0, -s, c, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1);
}
inline XMMATRIX XMMatrixRotationQuaternion(FXMVECTOR quaternion) {
    XMFLOAT4 q;
    XMStoreFloat4(&q, quaternion);
    // These doubled products assume a unit quaternion; it isn't normalized here, and another
    // length would distort the result. A quarter turn about Z has z = w = 0.7071, so zz and zw are
    // 1 and the first row is (0, 1, 0), as in XMMatrixRotationZ.
    const float xx = 2 * q.x * q.x, yy = 2 * q.y * q.y, zz = 2 * q.z * q.z;
    const float xy = 2 * q.x * q.y, xz = 2 * q.x * q.z, yz = 2 * q.y * q.z;
    const float xw = 2 * q.x * q.w, yw = 2 * q.y * q.w, zw = 2 * q.z * q.w;
    return XMMatrixSet(1 - yy - zz, xy + zw, xz - yw, 0, xy - zw, 1 - xx - zz, yz + xw, 0, xz + yw, yz - xw,
                       1 - xx - yy, 0, 0, 0, 0, 1);
}
/// Roll about Z, then pitch about X, then yaw about Y.
inline XMMATRIX XMMatrixRotationRollPitchYaw(float pitch, float yaw, float roll) {
    const float sp = std::sin(pitch), cp = std::cos(pitch);
    const float sy = std::sin(yaw), cy = std::cos(yaw);
    const float sr = std::sin(roll), cr = std::cos(roll);
    // The product of the Z, X and Y rotations, in that order, multiplied out. The parameters come
    // in another order than the turns are applied. At a pitch of 90 degrees cp is 0, and roll and
    // yaw turn about the same axis.
    return XMMatrixSet(cr * cy + sr * sp * sy, sr * cp, sr * sp * cy - cr * sy, 0, cr * sp * sy - sr * cy, cr * cp,
                       sr * sy + cr * sp * cy, 0, cp * sy, -sp, cp * cy, 0, 0, 0, 0, 1);
}
inline XMMATRIX XMMatrixRotationAxis(FXMVECTOR axis, float angle) {
    // The axis may have any length but zero, since the quaternion built from it must be a unit
    // one. It holds the sine and cosine of half the angle.
    const XMVECTOR unit = XMVector3Normalize(axis);
    return XMMatrixRotationQuaternion(XMVectorSetW(XMVectorScale(unit, std::sin(0.5f * angle)),
                                                   std::cos(0.5f * angle)));
}
/// Scale, then rotation, then translation.
inline XMMATRIX XMMatrixAffineTransformation(FXMVECTOR scale, FXMVECTOR rotation, FXMVECTOR translation) {
    XMMATRIX result = XMMatrixRotationQuaternion(rotation);
    // Scaling the rows of the rotation equals multiplying by a scale matrix on the left, so the
    // scale acts along the object's own axes. Scaling columns would apply it after the rotation.
    result.r[0] = _mm_mul_ps(result.r[0], XMVectorSplatX(scale));
    result.r[1] = _mm_mul_ps(result.r[1], XMVectorSplatY(scale));
    result.r[2] = _mm_mul_ps(result.r[2], XMVectorSplatZ(scale));
    // Set last and unscaled, so neither scale nor rotation moves the offset.
    result.r[3] = XMVectorSetW(translation, 1.0f);
    return result;
}

// ---- Cameras -----------------------------------------------------------------------------------------------------

inline XMMATRIX XMMatrixLookToLH(FXMVECTOR eye, FXMVECTOR direction, FXMVECTOR up) {
    const XMVECTOR forward = XMVector3Normalize(direction);
    // Up needn't be a unit vector or at right angles to the direction, but if the two are parallel
    // the cross product is zero and there is no right axis. With up +Y and forward +Z this gives
    // +X.
    const XMVECTOR right = XMVector3Normalize(XMVector3Cross(up, forward));
    // Already of unit length, as both factors are unit vectors at right angles.
    const XMVECTOR above = XMVector3Cross(forward, right);
    const XMVECTOR back = XMVectorNegate(eye);
    // Written with the axes as rows, then transposed so that v * M takes the dot product with each
    // axis. The w parts move the eye to the origin: from (0, 0, -5) looking along +Z, the world's
    // origin gets a depth of 5.
    return XMMatrixTranspose({{XMVectorSetW(right, XMVectorGetX(XMVector3Dot(right, back))),
                               XMVectorSetW(above, XMVectorGetX(XMVector3Dot(above, back))),
                               XMVectorSetW(forward, XMVectorGetX(XMVector3Dot(forward, back))),
                               XMVectorSet(0, 0, 0, 1)}});
}
inline XMMATRIX XMMatrixLookAtLH(FXMVECTOR eye, FXMVECTOR focus, FXMVECTOR up) {
    // The focus must differ from the eye, or there is no direction to normalize.
    return XMMatrixLookToLH(eye, XMVectorSubtract(focus, eye), up);
}
/// Swapping the two planes reverses the depth range.
inline XMMATRIX XMMatrixPerspectiveFovLH(float fovY, float aspect, float nearZ, float farZ) {
    // The cotangent of half the vertical angle: 90 degrees gives 1, and a narrower view enlarges
    // the picture.
    const float height = std::cos(0.5f * fovY) / std::sin(0.5f * fovY);
    // The 1 in the third row copies the view depth into w for the later division. With planes at 1
    // and 5 the range is 1.25, so depth 1 gives 0 and depth 5 gives (6.25 - 1.25) / 5 = 1. The
    // planes must differ.
    const float range = farZ / (farZ - nearZ);
    return XMMatrixSet(height / aspect, 0, 0, 0, 0, height, 0, 0, 0, 0, range, 1, 0, 0, -range * nearZ, 0);
}
inline XMMATRIX XMMatrixPerspectiveOffCenterLH(float left, float right, float bottom, float top, float nearZ,
                                               float farZ) {
    // The edges are measured on the near plane. With left -1 and right 3 the shift is 0.5, so at a
    // near plane of 1, x = 3 lands on 1.5 - 0.5 = 1 and x = -1 on -1. Symmetric edges make the
    // shift vanish.
    const float width = 1.0f / (right - left), height = 1.0f / (top - bottom), range = farZ / (farZ - nearZ);
    return XMMatrixSet(2 * nearZ * width, 0, 0, 0, 0, 2 * nearZ * height, 0, 0, -(left + right) * width,
                       -(top + bottom) * height, range, 1, 0, 0, -range * nearZ, 0);
}
inline XMMATRIX XMMatrixOrthographicOffCenterLH(float left, float right, float bottom, float top, float nearZ,
                                                float farZ) {
    // Here w stays 1, so size doesn't depend on depth and depth grows linearly. Edges may be
    // swapped to flip an axis: with top 0 and bottom 600, y = 0 maps to 1 and y = 600 to -1.
    const float width = 1.0f / (right - left), height = 1.0f / (top - bottom), range = 1.0f / (farZ - nearZ);
    return XMMatrixSet(2 * width, 0, 0, 0, 0, 2 * height, 0, 0, 0, 0, range, 0, -(left + right) * width,
                       -(top + bottom) * height, -range * nearZ, 1);
}
inline XMMATRIX XMMatrixOrthographicLH(float width, float height, float nearZ, float farZ) {
    // A box centred on the view axis; its opposite edges cancel, so no sideways shift remains.
    return XMMatrixOrthographicOffCenterLH(-0.5f * width, 0.5f * width, -0.5f * height, 0.5f * height, nearZ, farZ);
}

} // namespace DirectX
