#pragma once

#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <immintrin.h>

/// The few operations on eight lanes that the services of compiled shaders are written in.
namespace Platform::Shaders {

inline __m256 Raw(Float8 x) {
    return reinterpret_cast<__m256&>(x);
}
inline __m256i Raw(Int8 x) {
    return reinterpret_cast<__m256i&>(x);
}

inline Float8 Splat(float x) {
    return Float8{x, x, x, x, x, x, x, x};
}
inline Int8 Splat(std::int32_t x) {
    return Int8{x, x, x, x, x, x, x, x};
}

inline Float8 AsFloat(Int8 x) {
    return Float8(x);
}
inline Int8 AsInt(Float8 x) {
    return Int8(x);
}

inline bool Any(Int8 mask) {
    return !_mm256_testz_si256(Raw(mask), Raw(mask));
}
inline std::uint32_t Bits(Int8 mask) {
    return std::uint32_t(_mm256_movemask_ps(Raw(AsFloat(mask))));
}
inline Float8 Select(Int8 mask, Float8 yes, Float8 no) {
    return Float8(_mm256_blendv_ps(Raw(no), Raw(yes), Raw(AsFloat(mask))));
}
inline Int8 Select(Int8 mask, Int8 yes, Int8 no) {
    return AsInt(Select(mask, AsFloat(yes), AsFloat(no)));
}

// Of a not-a-number in the first operand, both give the second one.
inline Float8 Min(Float8 a, Float8 b) {
    return Float8(_mm256_min_ps(Raw(a), Raw(b)));
}
inline Float8 Max(Float8 a, Float8 b) {
    return Float8(_mm256_max_ps(Raw(a), Raw(b)));
}
inline Int8 Min(Int8 a, Int8 b) {
    return Int8(_mm256_min_epi32(Raw(a), Raw(b)));
}
inline Int8 Max(Int8 a, Int8 b) {
    return Int8(_mm256_max_epi32(Raw(a), Raw(b)));
}
inline Float8 Abs(Float8 x) {
    return AsFloat(AsInt(x) & 0x7FFFFFFF);
}
inline Float8 Floor(Float8 x) {
    return Float8(_mm256_floor_ps(Raw(x)));
}
inline Float8 Sqrt(Float8 x) {
    return Float8(_mm256_sqrt_ps(Raw(x)));
}
inline Int8 Truncate(Float8 x) {
    return Int8(_mm256_cvttps_epi32(Raw(x)));
}
inline Float8 ToFloat(Int8 x) {
    return Float8(_mm256_cvtepi32_ps(Raw(x)));
}
inline Float8 HalfToFloat(__m128i halves) {
    return Float8(_mm256_cvtph_ps(halves));
}

/// The low 16 bits of each lane.
inline __m128i Narrow(Int8 x) {
    const __m256i packed = _mm256_packus_epi32(Raw(x & 0xFFFF), _mm256_setzero_si256());
    return _mm256_castsi256_si128(_mm256_permute4x64_epi64(packed, 0x08));
}

inline Int8 GatherWords(const std::byte* base, Int8 offset) {
    return Int8(_mm256_i32gather_epi32(reinterpret_cast<const int*>(base), Raw(offset), 1));
}

/// The exponent to the base of two, exact to about one in a thousand: enough to choose mip levels by.
inline Float8 RoughLog2(Float8 x) {
    const Int8 bits = AsInt(x);
    const Float8 exponent = ToFloat((bits >> 23) - 127);
    const Float8 m = AsFloat((bits & 0x7FFFFF) | 0x3F800000);
    return exponent + (((-0.08156f * m + 0.64514f) * m - 2.12067f) * m + 4.07008f) * m - 2.51299f;
}

// Differences between neighbours in a block of 4 x 2 pixels.
inline Float8 DifferenceX(Float8 x) {
    return Float8(_mm256_sub_ps(_mm256_movehdup_ps(Raw(x)), _mm256_moveldup_ps(Raw(x))));
}
inline Float8 DifferenceY(Float8 x) {
    return Float8(
        _mm256_sub_ps(_mm256_permute2f128_ps(Raw(x), Raw(x), 0x11), _mm256_permute2f128_ps(Raw(x), Raw(x), 0x00)));
}

} // namespace Platform::Shaders
