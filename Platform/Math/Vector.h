/*
 * Wraps SSE and AVX instructions as small functions on four floats, from loading through
 * arithmetic to storing. Component x sits in the lowest lane, which the scalar reads use. Dot
 * products and lengths fill all four lanes, so that they can go straight into the next
 * multiplication or division; XMVectorGetX takes them out. Nothing here keeps state or reports
 * errors: division by zero gives infinity or NaN, except in the normalizing functions.
 */
#pragma once

#include "Platform/Math/Storage.h"

#include <cmath>

namespace DirectX {

// ---- Loading and storing -----------------------------------------------------------------------------------------

inline XMVECTOR XMVectorSet(float x, float y, float z, float w) { return _mm_setr_ps(x, y, z, w); }
inline XMVECTOR XMVectorReplicate(float value) { return _mm_set1_ps(value); }
inline XMVECTOR XMVectorZero() { return _mm_setzero_ps(); }
inline XMVECTOR XMVectorSplatOne() { return _mm_set1_ps(1.0f); }

// The other three lanes become 0.
inline XMVECTOR XMLoadFloat(const float* source) { return _mm_load_ss(source); }
inline XMVECTOR XMLoadFloat2(const XMFLOAT2* source) { return _mm_setr_ps(source->x, source->y, 0, 0); }
// Goes by component, as a load of 16 bytes would read past the 12 of the struct.
inline XMVECTOR XMLoadFloat3(const XMFLOAT3* source) { return _mm_setr_ps(source->x, source->y, source->z, 0); }
// The unaligned load is needed because XMFLOAT4 promises no more than the alignment of a float.
inline XMVECTOR XMLoadFloat4(const XMFLOAT4* source) { return _mm_loadu_ps(&source->x); }

inline float XMVectorGetX(FXMVECTOR v) { return _mm_cvtss_f32(v); }
// Moves the wanted lane to the lowest, the one that can be read as a float.
inline float XMVectorGetY(FXMVECTOR v) { return _mm_cvtss_f32(_mm_permute_ps(v, _MM_SHUFFLE(1, 1, 1, 1))); }
inline float XMVectorGetZ(FXMVECTOR v) { return _mm_cvtss_f32(_mm_permute_ps(v, _MM_SHUFFLE(2, 2, 2, 2))); }
inline float XMVectorGetW(FXMVECTOR v) { return _mm_cvtss_f32(_mm_permute_ps(v, _MM_SHUFFLE(3, 3, 3, 3))); }

// The last argument has a bit for each lane to replace: 1 is x, 2 is y, 4 is z and 8 is w.
inline XMVECTOR XMVectorSetX(FXMVECTOR v, float x) { return _mm_blend_ps(v, _mm_set1_ps(x), 1); }
inline XMVECTOR XMVectorSetY(FXMVECTOR v, float y) { return _mm_blend_ps(v, _mm_set1_ps(y), 2); }
inline XMVECTOR XMVectorSetZ(FXMVECTOR v, float z) { return _mm_blend_ps(v, _mm_set1_ps(z), 4); }
inline XMVECTOR XMVectorSetW(FXMVECTOR v, float w) { return _mm_blend_ps(v, _mm_set1_ps(w), 8); }

inline XMVECTOR XMVectorSplatX(FXMVECTOR v) { return _mm_permute_ps(v, _MM_SHUFFLE(0, 0, 0, 0)); }
inline XMVECTOR XMVectorSplatY(FXMVECTOR v) { return _mm_permute_ps(v, _MM_SHUFFLE(1, 1, 1, 1)); }
inline XMVECTOR XMVectorSplatZ(FXMVECTOR v) { return _mm_permute_ps(v, _MM_SHUFFLE(2, 2, 2, 2)); }
inline XMVECTOR XMVectorSplatW(FXMVECTOR v) { return _mm_permute_ps(v, _MM_SHUFFLE(3, 3, 3, 3)); }

inline void XMStoreFloat(float* target, FXMVECTOR v) { *target = XMVectorGetX(v); }
inline void XMStoreFloat2(XMFLOAT2* target, FXMVECTOR v) { *target = {XMVectorGetX(v), XMVectorGetY(v)}; }
inline void XMStoreFloat3(XMFLOAT3* target, FXMVECTOR v) {
    *target = {XMVectorGetX(v), XMVectorGetY(v), XMVectorGetZ(v)};
}
inline void XMStoreFloat4(XMFLOAT4* target, FXMVECTOR v) { _mm_storeu_ps(&target->x, v); }

// ---- Arithmetic by component -------------------------------------------------------------------------------------

inline XMVECTOR XMVectorAdd(FXMVECTOR a, FXMVECTOR b) { return _mm_add_ps(a, b); }
inline XMVECTOR XMVectorSubtract(FXMVECTOR a, FXMVECTOR b) { return _mm_sub_ps(a, b); }
inline XMVECTOR XMVectorMultiply(FXMVECTOR a, FXMVECTOR b) { return _mm_mul_ps(a, b); }
inline XMVECTOR XMVectorDivide(FXMVECTOR a, FXMVECTOR b) { return _mm_div_ps(a, b); }
inline XMVECTOR XMVectorScale(FXMVECTOR v, float factor) { return _mm_mul_ps(v, _mm_set1_ps(factor)); }
inline XMVECTOR XMVectorMultiplyAdd(FXMVECTOR a, FXMVECTOR b, FXMVECTOR c) {
    return _mm_add_ps(_mm_mul_ps(a, b), c);
}
// -0.0f is the sign bit alone: xor flips it, and in XMVectorAbs andnot clears it.
inline XMVECTOR XMVectorNegate(FXMVECTOR v) { return _mm_xor_ps(v, _mm_set1_ps(-0.0f)); }
inline XMVECTOR XMVectorAbs(FXMVECTOR v) { return _mm_andnot_ps(_mm_set1_ps(-0.0f), v); }
// When either operand is NaN, the instruction returns the second one, so the order of arguments
// matters here and in XMVectorMax.
inline XMVECTOR XMVectorMin(FXMVECTOR a, FXMVECTOR b) { return _mm_min_ps(a, b); }
inline XMVECTOR XMVectorMax(FXMVECTOR a, FXMVECTOR b) { return _mm_max_ps(a, b); }
// A NaN in v becomes low, so XMVectorSaturate turns it into 0. Where low is above high, high wins.
inline XMVECTOR XMVectorClamp(FXMVECTOR v, FXMVECTOR low, FXMVECTOR high) {
    return _mm_min_ps(_mm_max_ps(v, low), high);
}
inline XMVECTOR XMVectorSaturate(FXMVECTOR v) { return XMVectorClamp(v, _mm_setzero_ps(), _mm_set1_ps(1.0f)); }
inline XMVECTOR XMVectorSqrt(FXMVECTOR v) { return _mm_sqrt_ps(v); }
inline XMVECTOR XMVectorReciprocal(FXMVECTOR v) { return _mm_div_ps(_mm_set1_ps(1.0f), v); }
// t is not limited, so values outside 0 to 1 extrapolate. From 2 to 10, t = 0.25 gives 4.
inline XMVECTOR XMVectorLerp(FXMVECTOR a, FXMVECTOR b, float t) {
    return XMVectorMultiplyAdd(XMVectorSubtract(b, a), _mm_set1_ps(t), a);
}

// ---- Three components; scalar results stand in every component of the result ---------------------------------------

inline XMVECTOR XMVector3Dot(FXMVECTOR a, FXMVECTOR b) { return _mm_dp_ps(a, b, 0x7F); }
inline XMVECTOR XMVector3Cross(FXMVECTOR a, FXMVECTOR b) {
    // This shuffle reads y, z, x and leaves w. The subtraction then yields the result in the order
    // z, x, y, and the same shuffle puts it right, which saves a fourth one. X × Y gives (1, 0, 0)
    // first and (0, 0, 1) after it.
    const XMVECTOR aYzx = _mm_permute_ps(a, _MM_SHUFFLE(3, 0, 2, 1));
    const XMVECTOR bYzx = _mm_permute_ps(b, _MM_SHUFFLE(3, 0, 2, 1));
    const XMVECTOR zxy = _mm_sub_ps(_mm_mul_ps(a, bYzx), _mm_mul_ps(aYzx, b));
    return _mm_blend_ps(_mm_permute_ps(zxy, _MM_SHUFFLE(3, 0, 2, 1)), _mm_setzero_ps(), 8);
}
inline XMVECTOR XMVector3LengthSq(FXMVECTOR v) { return XMVector3Dot(v, v); }
inline XMVECTOR XMVector3Length(FXMVECTOR v) { return _mm_sqrt_ps(XMVector3Dot(v, v)); }

/// A vector of length 0 stays as it is.
inline XMVECTOR XMVector3Normalize(FXMVECTOR v) {
    const XMVECTOR length = XMVector3Length(v);
    // The division by 0 is let through, and the mask clears its NaN. A NaN length also fails the
    // comparison and gives 0. The w of v is divided by the length of the other three.
    const XMVECTOR isLong = _mm_cmpgt_ps(length, _mm_setzero_ps());
    return _mm_and_ps(_mm_div_ps(v, length), isLong);
}
// The normal must have length 1. (1, -1, 0) on the normal (0, 1, 0) has the dot product -1 and
// leaves as (1, 1, 0).
inline XMVECTOR XMVector3Reflect(FXMVECTOR incident, FXMVECTOR normal) {
    const XMVECTOR dot = XMVector3Dot(incident, normal);
    return _mm_sub_ps(incident, _mm_mul_ps(_mm_add_ps(dot, dot), normal));
}

inline XMVECTOR XMVector4Dot(FXMVECTOR a, FXMVECTOR b) { return _mm_dp_ps(a, b, 0xFF); }
inline XMVECTOR XMVector4Length(FXMVECTOR v) { return _mm_sqrt_ps(XMVector4Dot(v, v)); }
inline XMVECTOR XMVector4Normalize(FXMVECTOR v) {
    const XMVECTOR length = XMVector4Length(v);
    const XMVECTOR isLong = _mm_cmpgt_ps(length, _mm_setzero_ps());
    return _mm_and_ps(_mm_div_ps(v, length), isLong);
}

inline void XMScalarSinCos(float* sine, float* cosine, float angle) {
    *sine = std::sin(angle);
    *cosine = std::cos(angle);
}

} // namespace DirectX
