#pragma once

#include <cstdint>
#include <immintrin.h>

namespace Engine {

/// Eight floats of eight independent problems, computed at once. Arithmetic and comparisons work lane by lane.
using Lanes = float __attribute__((vector_size(32)));
using LaneMask = std::int32_t __attribute__((vector_size(32)));
inline constexpr int kLaneCount = 8;

inline Lanes Splat(float value) {
    return Lanes{} + value;
}
inline Lanes Min(Lanes a, Lanes b) {
    return _mm256_min_ps(a, b);
}
inline Lanes Max(Lanes a, Lanes b) {
    return _mm256_max_ps(a, b);
}
inline Lanes SquareRoot(Lanes v) {
    return _mm256_sqrt_ps(v);
}
inline Lanes Select(LaneMask mask, Lanes yes, Lanes no) {
    return _mm256_blendv_ps(no, yes, reinterpret_cast<__m256>(mask));
}

struct Lanes3 {
    Lanes x{}, y{}, z{};
};

inline Lanes3 operator+(const Lanes3& a, const Lanes3& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
inline Lanes3 operator-(const Lanes3& a, const Lanes3& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
inline Lanes3 operator*(const Lanes3& v, Lanes factor) {
    return {v.x * factor, v.y * factor, v.z * factor};
}
inline Lanes Dot(const Lanes3& a, const Lanes3& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
inline Lanes3 Cross(const Lanes3& a, const Lanes3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

inline Lanes3 Select(LaneMask mask, const Lanes3& yes, const Lanes3& no) {
    return {Select(mask, yes.x, no.x), Select(mask, yes.y, no.y), Select(mask, yes.z, no.z)};
}

struct Lanes4 {
    Lanes x{}, y{}, z{}, w{};
};

inline Lanes3 Rotate(const Lanes4& q, const Lanes3& v) {
    const Lanes3 axis{q.x, q.y, q.z};
    const Lanes3 cross = Cross(axis, v);
    const Lanes3 twice = cross + cross;
    return v + twice * q.w + Cross(axis, twice);
}

/// Rows and columns swapped: eight records of eight numbers become eight numbers of eight records, and back.
inline void Transpose(Lanes (&rows)[8]) {
    const __m256 a0 = _mm256_unpacklo_ps(rows[0], rows[1]), a1 = _mm256_unpackhi_ps(rows[0], rows[1]);
    const __m256 a2 = _mm256_unpacklo_ps(rows[2], rows[3]), a3 = _mm256_unpackhi_ps(rows[2], rows[3]);
    const __m256 a4 = _mm256_unpacklo_ps(rows[4], rows[5]), a5 = _mm256_unpackhi_ps(rows[4], rows[5]);
    const __m256 a6 = _mm256_unpacklo_ps(rows[6], rows[7]), a7 = _mm256_unpackhi_ps(rows[6], rows[7]);
    const __m256 b0 = _mm256_shuffle_ps(a0, a2, 0x44), b1 = _mm256_shuffle_ps(a0, a2, 0xEE);
    const __m256 b2 = _mm256_shuffle_ps(a1, a3, 0x44), b3 = _mm256_shuffle_ps(a1, a3, 0xEE);
    const __m256 b4 = _mm256_shuffle_ps(a4, a6, 0x44), b5 = _mm256_shuffle_ps(a4, a6, 0xEE);
    const __m256 b6 = _mm256_shuffle_ps(a5, a7, 0x44), b7 = _mm256_shuffle_ps(a5, a7, 0xEE);
    rows[0] = _mm256_permute2f128_ps(b0, b4, 0x20);
    rows[1] = _mm256_permute2f128_ps(b1, b5, 0x20);
    rows[2] = _mm256_permute2f128_ps(b2, b6, 0x20);
    rows[3] = _mm256_permute2f128_ps(b3, b7, 0x20);
    rows[4] = _mm256_permute2f128_ps(b0, b4, 0x31);
    rows[5] = _mm256_permute2f128_ps(b1, b5, 0x31);
    rows[6] = _mm256_permute2f128_ps(b2, b6, 0x31);
    rows[7] = _mm256_permute2f128_ps(b3, b7, 0x31);
}

} // namespace Engine
