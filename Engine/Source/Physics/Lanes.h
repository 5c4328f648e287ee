/*
 * Wraps AVX registers so that arithmetic written once runs for eight independent problems. Lanes
 * holds one float of each problem, Lanes3 and Lanes4 combine such registers into vectors and
 * quaternions, and comparisons yield a LaneMask, with which Select replaces a branch. LoadRecords
 * brings eight records from memory into this layout, and StoreRecords takes them back; both rely
 * on Transpose. The processor needs AVX and FMA.
 */
#pragma once

#include <cstdint>
#include <immintrin.h>

namespace Engine {

inline constexpr int kLaneCount = 8;

/// Yes or no for each of eight problems.
struct LaneMask {
    /// Bit i for lane i.
    unsigned Bits() const { return static_cast<unsigned>(_mm256_movemask_ps(Register)); }

    // Comparisons set all bits of a lane or none. Bits and Select look only at the sign bit.
    __m256 Register;
};

inline LaneMask operator&(LaneMask a, LaneMask b) {
    return {_mm256_and_ps(a.Register, b.Register)};
}
inline LaneMask operator|(LaneMask a, LaneMask b) {
    return {_mm256_or_ps(a.Register, b.Register)};
}

/// Eight floats of eight independent problems, computed at once.
struct Lanes {
    // A plain `Lanes v;` leaves the register uninitialised.
    Lanes() = default;
    // Implicit, so that a float can stand in for eight equal lanes, as in v * 2.0f.
    Lanes(float value) : Register(_mm256_set1_ps(value)) {}
    Lanes(__m256 value) : Register(value) {}

    // Neither Load nor Store needs aligned memory, but both touch eight floats.
    static Lanes Load(const float* values) { return _mm256_loadu_ps(values); }
    void Store(float* values) const { _mm256_storeu_ps(values, Register); }
    float operator[](int lane) const { return reinterpret_cast<const float*>(this)[lane]; }

    __m256 Register;
};

inline Lanes operator+(Lanes a, Lanes b) {
    return _mm256_add_ps(a.Register, b.Register);
}
inline Lanes operator-(Lanes a, Lanes b) {
    return _mm256_sub_ps(a.Register, b.Register);
}
inline Lanes operator*(Lanes a, Lanes b) {
    return _mm256_mul_ps(a.Register, b.Register);
}
inline Lanes operator/(Lanes a, Lanes b) {
    return _mm256_div_ps(a.Register, b.Register);
}
// Flips the sign bit, so 0 becomes -0, which 0 - v wouldn't give.
inline Lanes operator-(Lanes v) {
    return _mm256_xor_ps(v.Register, _mm256_set1_ps(-0.0f));
}
inline Lanes& operator+=(Lanes& a, Lanes b) {
    return a = a + b;
}
inline Lanes& operator*=(Lanes& a, Lanes b) {
    return a = a * b;
}

// Multiplied and added with one rounding, on every machine: all that we run on can do it.
inline Lanes MultiplyAdd(Lanes a, Lanes b, Lanes sum) {
    return _mm256_fmadd_ps(a.Register, b.Register, sum.Register);
}
inline Lanes MultiplySubtract(Lanes a, Lanes b, Lanes from) { ///< from - a * b
    return _mm256_fnmadd_ps(a.Register, b.Register, from.Register);
}

// The comparisons are ordered: a lane with a NaN on either side gives no.
inline LaneMask operator>(Lanes a, Lanes b) {
    return {_mm256_cmp_ps(a.Register, b.Register, _CMP_GT_OQ)};
}
inline LaneMask operator>=(Lanes a, Lanes b) {
    return {_mm256_cmp_ps(a.Register, b.Register, _CMP_GE_OQ)};
}
inline LaneMask operator<(Lanes a, Lanes b) {
    return b > a;
}
inline LaneMask operator<=(Lanes a, Lanes b) {
    return b >= a;
}

// Min and Max return b in a lane where either side is NaN, so the order of the arguments matters.
inline Lanes Min(Lanes a, Lanes b) {
    return _mm256_min_ps(a.Register, b.Register);
}
inline Lanes Max(Lanes a, Lanes b) {
    return _mm256_max_ps(a.Register, b.Register);
}
inline Lanes Absolute(Lanes v) {
    return _mm256_andnot_ps(_mm256_set1_ps(-0.0f), v.Register);
}
inline Lanes SquareRoot(Lanes v) {
    return _mm256_sqrt_ps(v.Register);
}
// The blend takes its second operand where the mask is set, hence `no` first. Both values have
// been computed by then; a lane not chosen may hold anything.
inline Lanes Select(LaneMask mask, Lanes yes, Lanes no) {
    return _mm256_blendv_ps(no.Register, yes.Register, mask.Register);
}

struct Lanes3 {
    Lanes x, y, z;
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
inline Lanes3 MultiplyAdd(const Lanes3& v, Lanes factor, const Lanes3& sum) {
    return {MultiplyAdd(v.x, factor, sum.x), MultiplyAdd(v.y, factor, sum.y), MultiplyAdd(v.z, factor, sum.z)};
}
inline Lanes3 MultiplySubtract(const Lanes3& v, Lanes factor, const Lanes3& from) {
    return {MultiplySubtract(v.x, factor, from.x), MultiplySubtract(v.y, factor, from.y),
            MultiplySubtract(v.z, factor, from.z)};
}
inline Lanes Dot(const Lanes3& a, const Lanes3& b) {
    return MultiplyAdd(a.z, b.z, MultiplyAdd(a.y, b.y, a.x * b.x));
}
// One product of each component is rounded and the other is fused, so the cross product of
// parallel vectors can come out slightly off zero.
inline Lanes3 Cross(const Lanes3& a, const Lanes3& b) {
    return {MultiplySubtract(a.z, b.y, a.y * b.z), MultiplySubtract(a.x, b.z, a.z * b.x),
            MultiplySubtract(a.y, b.x, a.x * b.y)};
}
inline Lanes3 Select(LaneMask mask, const Lanes3& yes, const Lanes3& no) {
    return {Select(mask, yes.x, no.x), Select(mask, yes.y, no.y), Select(mask, yes.z, no.z)};
}

struct Lanes4 {
    Lanes x, y, z, w;
};

// Computes v + 2w(q x v) + q x 2(q x v), which is a rotation only for a unit quaternion. A quarter
// turn about z, with z = w = 0.7071, takes (1, 0, 0) to (1, 1, 0) + (-1, 0, 0) = (0, 1, 0).
inline Lanes3 Rotate(const Lanes4& q, const Lanes3& v) {
    const Lanes3 axis{q.x, q.y, q.z};
    const Lanes3 cross = Cross(axis, v);
    const Lanes3 twice = cross + cross;
    return MultiplyAdd(twice, q.w, v) + Cross(axis, twice);
}

/// Turns eight records of eight numbers into eight numbers for eight lanes. rowOf(lane) is where a record begins.
template <typename RowOf>
void LoadRecords(Lanes (&values)[8], const RowOf& rowOf);
/// The way back. A null record is left out.
template <typename RowOf>
void StoreRecords(const Lanes (&values)[8], const RowOf& rowOf);

/// Rows and columns swapped.
inline void Transpose(Lanes (&rows)[8]) {
    // Interleaves two neighbouring rows within each half of the register: low(0) is r0[0] r1[0]
    // r0[1] r1[1], then the same for columns 4 and 5.
    const auto low = [&](int i) { return _mm256_unpacklo_ps(rows[i].Register, rows[i + 1].Register); };
    const auto high = [&](int i) { return _mm256_unpackhi_ps(rows[i].Register, rows[i + 1].Register); };
    const __m256 a0 = low(0), a1 = high(0), a2 = low(2), a3 = high(2);
    const __m256 a4 = low(4), a5 = high(4), a6 = low(6), a7 = high(6);
    // 0x44 joins the lower pairs and 0xEE the upper ones, so b0 holds column 0 of rows 0 to 3 in
    // its lower half and column 4 in its upper half.
    const __m256 b0 = _mm256_shuffle_ps(a0, a2, 0x44), b1 = _mm256_shuffle_ps(a0, a2, 0xEE);
    const __m256 b2 = _mm256_shuffle_ps(a1, a3, 0x44), b3 = _mm256_shuffle_ps(a1, a3, 0xEE);
    const __m256 b4 = _mm256_shuffle_ps(a4, a6, 0x44), b5 = _mm256_shuffle_ps(a4, a6, 0xEE);
    const __m256 b6 = _mm256_shuffle_ps(a5, a7, 0x44), b7 = _mm256_shuffle_ps(a5, a7, 0xEE);
    // 0x20 joins the lower halves, giving columns 0 to 3, and 0x31 the upper halves, giving 4 to
    // 7. All rows have been read by now, so they can be overwritten.
    rows[0] = _mm256_permute2f128_ps(b0, b4, 0x20);
    rows[1] = _mm256_permute2f128_ps(b1, b5, 0x20);
    rows[2] = _mm256_permute2f128_ps(b2, b6, 0x20);
    rows[3] = _mm256_permute2f128_ps(b3, b7, 0x20);
    rows[4] = _mm256_permute2f128_ps(b0, b4, 0x31);
    rows[5] = _mm256_permute2f128_ps(b1, b5, 0x31);
    rows[6] = _mm256_permute2f128_ps(b2, b6, 0x31);
    rows[7] = _mm256_permute2f128_ps(b3, b7, 0x31);
}

// After the transpose, values[k] holds number k of every record. Unlike in StoreRecords, rowOf
// must give eight readable floats for each lane.
template <typename RowOf>
void LoadRecords(Lanes (&values)[8], const RowOf& rowOf) {
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) values[i] = Lanes::Load(rowOf(i));
    Transpose(values);
}

template <typename RowOf>
void StoreRecords(const Lanes (&values)[8], const RowOf& rowOf) {
    // Transpose works in place, so the caller's values are copied first.
    Lanes rows[8];
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) rows[i] = values[i];
    Transpose(rows);
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i)
        if (float* row = rowOf(i)) rows[i].Store(row);
}

} // namespace Engine
