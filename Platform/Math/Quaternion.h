/*
 * Builds, combines and applies rotations held as quaternions, and takes matrices apart into scale,
 * rotation and translation. The functions share no state: values come in and go out in registers.
 * Matrix rows are read as the turned axes, so a quaternion taken from a matrix turns a vector just
 * as a row vector times that matrix does. Turning and blending assume length 1 without checking
 * it, so a long chain of products needs XMQuaternionNormalize now and then.
 */
#pragma once

#include "Platform/Math/Matrix.h"

namespace DirectX {

// Quaternions are (x, y, z, w) with w the real part.

inline XMVECTOR XMQuaternionIdentity() { return XMVectorSet(0, 0, 0, 1); }
// Flips the sign bits of x, y and z. At length 1 this is already the inverse.
inline XMVECTOR XMQuaternionConjugate(FXMVECTOR q) { return _mm_xor_ps(q, _mm_setr_ps(-0.0f, -0.0f, -0.0f, 0.0f)); }
inline XMVECTOR XMQuaternionNormalize(FXMVECTOR q) { return XMVector4Normalize(q); }
inline XMVECTOR XMQuaternionDot(FXMVECTOR a, FXMVECTOR b) { return XMVector4Dot(a, b); }
inline XMVECTOR XMQuaternionInverse(FXMVECTOR q) {
    const XMVECTOR lengthSq = XMVector4Dot(q, q);
    // The negated comparison catches NaN as well as length 0, and both give the zero quaternion.
    if (!(XMVectorGetX(lengthSq) > 0.0f)) return XMVectorZero();
    return _mm_div_ps(XMQuaternionConjugate(q), lengthSq);
}

/// The rotation `first` followed by the rotation `second`.
inline XMVECTOR XMQuaternionMultiply(FXMVECTOR first, FXMVECTOR second) {
    // The product is second * first, as the right factor acts on a vector first; hence the crossed
    // loads.
    XMFLOAT4 a, b;
    XMStoreFloat4(&a, second);
    XMStoreFloat4(&b, first);
    return XMVectorSet(a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y, a.w * b.y - a.x * b.z + a.y * b.w + a.z * b.x,
                       a.w * b.z + a.x * b.y - a.y * b.x + a.z * b.w, a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z);
}

/// The axis must have length 1.
inline XMVECTOR XMQuaternionRotationNormal(FXMVECTOR axis, float angle) {
    // Half the angle, because the quaternion acts on a vector from both sides: a quarter turn
    // about Z is (0, 0, 0.707, 0.707).
    const float sine = std::sin(0.5f * angle);
    return XMVectorSetW(XMVectorScale(axis, sine), std::cos(0.5f * angle));
}
inline XMVECTOR XMQuaternionRotationAxis(FXMVECTOR axis, float angle) {
    return XMQuaternionRotationNormal(XMVector3Normalize(axis), angle);
}

/// Roll about Z, then pitch about X, then yaw about Y.
inline XMVECTOR XMQuaternionRotationRollPitchYaw(float pitch, float yaw, float roll) {
    const float sp = std::sin(0.5f * pitch), cp = std::cos(0.5f * pitch);
    const float sy = std::sin(0.5f * yaw), cy = std::cos(0.5f * yaw);
    const float sr = std::sin(0.5f * roll), cr = std::cos(0.5f * roll);
    return XMVectorSet(sp * cy * cr + cp * sy * sr, cp * sy * cr - sp * cy * sr, cp * cy * sr - sp * sy * cr,
                       cp * cy * cr + sp * sy * sr);
}

/// The rotation of a matrix without scale.
inline XMVECTOR XMQuaternionRotationMatrix(FXMMATRIX matrix) {
    XMFLOAT4X4 m;
    XMStoreFloat4x4(&m, matrix);
    // The trace is 4w² - 1. A branch is chosen whose own component is at least about 0.5, so the
    // divisor s, four times that component, stays near 2 or above. A half turn about X has the
    // diagonal (1, -1, -1): the trace is -1, s = 4 and the result (1, 0, 0, 0).
    const float trace = m(0, 0) + m(1, 1) + m(2, 2);
    if (trace > 0.0f) {
        const float s = 2.0f * std::sqrt(trace + 1.0f);
        return XMVectorSet((m(1, 2) - m(2, 1)) / s, (m(2, 0) - m(0, 2)) / s, (m(0, 1) - m(1, 0)) / s, 0.25f * s);
    }
    if (m(0, 0) >= m(1, 1) && m(0, 0) >= m(2, 2)) {
        const float s = 2.0f * std::sqrt(1.0f + m(0, 0) - m(1, 1) - m(2, 2));
        return XMVectorSet(0.25f * s, (m(0, 1) + m(1, 0)) / s, (m(0, 2) + m(2, 0)) / s, (m(1, 2) - m(2, 1)) / s);
    }
    if (m(1, 1) >= m(2, 2)) {
        const float s = 2.0f * std::sqrt(1.0f + m(1, 1) - m(0, 0) - m(2, 2));
        return XMVectorSet((m(0, 1) + m(1, 0)) / s, 0.25f * s, (m(1, 2) + m(2, 1)) / s, (m(2, 0) - m(0, 2)) / s);
    }
    const float s = 2.0f * std::sqrt(1.0f + m(2, 2) - m(0, 0) - m(1, 1));
    return XMVectorSet((m(0, 2) + m(2, 0)) / s, (m(1, 2) + m(2, 1)) / s, 0.25f * s, (m(0, 1) - m(1, 0)) / s);
}

/// Along the shorter arc.
inline XMVECTOR XMQuaternionSlerp(FXMVECTOR from, FXMVECTOR to, float t) {
    float cosine = XMVectorGetX(XMVector4Dot(from, to));
    // q and -q are the same rotation, so a negative cosine means that the other sign of `to` lies
    // nearer.
    const float sign = cosine < 0.0f ? -1.0f : 1.0f;
    cosine *= sign;
    float a = 1.0f - t, b = t;
    // Close together the sine nears 0 and would spoil the division, so the linear weights stay.
    // This also keeps a cosine rounded above 1 away from the square root.
    if (cosine < 1.0f - 0.00001f) {
        const float sine = std::sqrt(1.0f - cosine * cosine);
        const float angle = std::atan2(sine, cosine);
        a = std::sin(a * angle) / sine;
        b = std::sin(b * angle) / sine;
    }
    return _mm_add_ps(XMVectorScale(from, a), XMVectorScale(to, sign * b));
}

// The axis comes back unnormalized: its x, y, z have the length sin(angle / 2), and w is still in
// it. The clamp keeps a w rounded past 1 from making acos return NaN.
inline void XMQuaternionToAxisAngle(XMVECTOR* axis, float* angle, FXMVECTOR q) {
    *axis = q;
    *angle = 2.0f * std::acos(std::fmin(1.0f, std::fmax(-1.0f, XMVectorGetW(q))));
}

inline XMVECTOR XMVector3Rotate(FXMVECTOR v, FXMVECTOR q) {
    // Computes v + 2w(q × v) + 2q × (q × v), which spares two full products. With a quarter turn
    // about Z, (1, 0, 0) becomes (0, 1, 0).
    const XMVECTOR twice = XMVectorScale(XMVector3Cross(q, v), 2.0f);
    const XMVECTOR turned = _mm_add_ps(v, _mm_mul_ps(twice, XMVectorSplatW(q)));
    return _mm_blend_ps(_mm_add_ps(turned, XMVector3Cross(q, twice)), _mm_setzero_ps(), 8);
}
inline XMVECTOR XMVector3InverseRotate(FXMVECTOR v, FXMVECTOR q) {
    return XMVector3Rotate(v, XMQuaternionConjugate(q));
}

/// Splits a transform into scale, rotation and translation; false when it has none (a skewed matrix).
inline bool XMMatrixDecompose(XMVECTOR* scale, XMVECTOR* rotation, XMVECTOR* translation, FXMMATRIX matrix) {
    constexpr float kTiny = 0.0001f;
    *translation = XMVectorSetW(matrix.r[3], 0.0f);

    // The longest axis is the most trustworthy: the others are straightened against it.
    XMVECTOR axes[3];
    float lengths[3];
    for (int i = 0; i < 3; ++i) {
        axes[i] = XMVectorSetW(matrix.r[i], 0.0f);
        lengths[i] = XMVectorGetX(XMVector3Length(axes[i]));
    }
    // Sorts the axes by length: a longest, b next, c shortest. On a tie of the longest, the lower
    // index wins.
    int a = 0;
    if (lengths[1] > lengths[a]) a = 1;
    if (lengths[2] > lengths[a]) a = 2;
    int b = (a + 1) % 3, c = (a + 2) % 3;
    if (lengths[c] > lengths[b]) {
        const int swap = b;
        b = c;
        c = swap;
    }

    const XMVECTOR unit[3] = {XMVectorSet(1, 0, 0, 0), XMVectorSet(0, 1, 0, 0), XMVectorSet(0, 0, 1, 0)};
    // Directions of flattened axes are made up, while `lengths` keeps the measured value for the
    // scale.
    if (lengths[a] < kTiny) axes[a] = unit[a];
    axes[a] = XMVector3Normalize(axes[a]);
    if (lengths[b] < kTiny) {
        XMFLOAT3 direction;
        XMStoreFloat3(&direction, XMVectorAbs(axes[a]));
        // Crossing with the unit axis that a leans on least gives a result at least 0.8 long,
        // never near 0.
        const int least = direction.x < direction.y ? (direction.x < direction.z ? 0 : 2)
                                                    : (direction.y < direction.z ? 1 : 2);
        axes[b] = XMVector3Cross(axes[a], unit[least]);
    }
    axes[b] = XMVector3Normalize(axes[b]);
    if (lengths[c] < kTiny) axes[c] = XMVector3Cross(axes[a], axes[b]);
    axes[c] = XMVector3Normalize(axes[c]);

    float determinant = XMVectorGetX(XMVector3Dot(axes[0], XMVector3Cross(axes[1], axes[2])));
    // A mirrored matrix has no rotation. Negating one axis together with its length leaves their
    // product unchanged and makes the rest a proper rotation.
    if (determinant < 0.0f) {
        lengths[a] = -lengths[a];
        axes[a] = XMVectorNegate(axes[a]);
        determinant = -determinant;
    }
    *scale = XMVectorSet(lengths[0], lengths[1], lengths[2], 0.0f);
    // Perpendicular unit axes give 1. Off by more than 0.01 means skew; scale and translation are
    // then already written, but the rotation is not.
    if ((determinant - 1.0f) * (determinant - 1.0f) > kTiny) return false;
    *rotation = XMQuaternionRotationMatrix({{axes[0], axes[1], axes[2], XMVectorSet(0, 0, 0, 1)}});
    return true;
}

} // namespace DirectX
