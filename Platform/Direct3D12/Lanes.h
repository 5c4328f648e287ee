#pragma once

#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <immintrin.h>

/// Small helpers over the shaders' vectors of eight.
namespace SoftwareDevice {

using Platform::Shaders::Float8;
using Int8 = Platform::Shaders::Int8;

inline __m256 Raw(Float8 v) {
    return (__m256)v;
}
inline __m256i Raw(Int8 v) {
    return (__m256i)v;
}
inline Float8 Splat(float v) {
    return (Float8)_mm256_set1_ps(v);
}
inline Int8 Splat(int v) {
    return (Int8)_mm256_set1_epi32(v);
}
inline Float8 ToFloat(Int8 v) {
    return (Float8)_mm256_cvtepi32_ps(Raw(v));
}
inline Float8 AsFloat(Int8 v) {
    return (Float8)v;
}
inline Int8 AsInt(Float8 v) {
    return (Int8)v;
}

/// a * b + c in one rounding.
inline Float8 Fma(Float8 a, Float8 b, Float8 c) {
    return (Float8)_mm256_fmadd_ps(Raw(a), Raw(b), Raw(c));
}

// Where a is not a number, the result is b.
inline Float8 Min(Float8 a, Float8 b) {
    return (Float8)_mm256_min_ps(Raw(a), Raw(b));
}
inline Float8 Max(Float8 a, Float8 b) {
    return (Float8)_mm256_max_ps(Raw(a), Raw(b));
}
inline Float8 Saturate(Float8 a) {
    return Min(Max(a, Splat(0.0f)), Splat(1.0f));
}

/// The second value in lanes whose mask is set, else the first.
inline Float8 Select(Float8 no, Float8 yes, Int8 mask) {
    return (Float8)_mm256_blendv_ps(Raw(no), Raw(yes), (__m256)mask);
}
inline Int8 Select(Int8 no, Int8 yes, Int8 mask) {
    return (Int8)_mm256_blendv_epi8(Raw(no), Raw(yes), Raw(mask));
}

/// One bit a lane, from the lanes' signs.
inline unsigned SignBits(Int8 v) {
    return unsigned(_mm256_movemask_ps((__m256)v));
}

/// Lanes of -1 where the bit is set.
inline Int8 MaskFromBits(unsigned bits) {
    const Int8 lane = {1, 2, 4, 8, 16, 32, 64, 128};
    return (Splat(int(bits)) & lane) == lane;
}

} // namespace SoftwareDevice
