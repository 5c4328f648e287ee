/*
 * Gives generated shader code one name for each operation, with overloads for vectors of all lanes
 * and for single values. Conditions are masks of 0 and -1 in vectors and bool in single values;
 * sel, inverse, both, either, differ and same take both forms. Integers are kept in signed types,
 * and the operation chosen decides whether their bits count as unsigned. Several single-value
 * versions run the vector one and take lane 0, so that both give the same result.
 */
#pragma once

#include "Platform/ShaderCompiler/ShaderVectors.h"

/// What the generated code of shaders is written in: the operations of HLSL on all lanes, and the same on single values
/// for what is equal in all lanes. Only compiled shaders include this file. It goes without the compiler's own header
/// of vector instructions, which would take longer to read than a shader to compile.
namespace {

typedef const char* Bytes;

// ---- Lanes and masks ----------------------------------------------------------------------------------------------

OP F V(F x) {
    return x;
}
OP I V(I x) {
    return x;
}
// True becomes -1, a mask with all bits set, rather than 1.
OP I V(bool x) {
    return V(-int(x));
}

// Turns bit i of set into the mask of lane i: 5 gives -1 in lanes 0 and 2, and 0 elsewhere.
OP I lanes(std::uint32_t set) {
    return (V(int(set)) & (V(1) << kLane)) != 0;
}
// The value in the lowest lane that the mask holds: with lanes 2 and 5 set, lane 2. The extra bit
// at kWidth keeps the count of zeros defined for an empty mask, which then wraps round to lane 0.
OP int first(I x, I m) {
    return x[__builtin_ctz(bits(m) | 1u << kWidth) & (kWidth - 1)];
}

/// Whether the lanes of a mask hold the same value.
OP bool agree(I x, I m) {
    // Differences outside the mask are cut away, so an empty mask counts as agreeing.
    return !any((x ^ V(first(x, m))) & m);
}

OP float sel(bool m, float a, float b) {
    return m ? a : b;
}
OP int sel(bool m, int a, int b) {
    return m ? a : b;
}
OP bool sel(bool m, bool a, bool b) {
    return m ? a : b;
}

OP F asfloat(I x) {
    return F(x);
}
OP F asfloat(F x) {
    return x;
}
OP float asfloat(int x) {
    return __builtin_bit_cast(float, x);
}
OP float asfloat(float x) {
    return x;
}
OP I asint(F x) {
    return I(x);
}
OP I asint(I x) {
    return x;
}
OP int asint(float x) {
    return __builtin_bit_cast(int, x);
}
OP int asint(int x) {
    return x;
}

OP I inverse(I m) {
    return ~m;
}
OP bool inverse(bool m) {
    return !m;
}
OP I both(I a, I b) {
    return a & b;
}
OP bool both(bool a, bool b) {
    return a && b;
}
OP I either(I a, I b) {
    return a | b;
}
OP bool either(bool a, bool b) {
    return a || b;
}
OP I differ(I a, I b) {
    return a ^ b;
}
OP bool differ(bool a, bool b) {
    return a != b;
}
// Works bit by bit, so it gives a proper mask only for operands that are 0 or -1.
OP I same(I a, I b) {
    return ~(a ^ b);
}
OP bool same(bool a, bool b) {
    return a == b;
}

/// Defines the single-value twin of an operation on eight lanes, with the same result.
#define ALSO_SCALAR(name)                                                                                              \
    OP float name(float x) {                                                                                           \
        return name(V(x))[0];                                                                                          \
    }
#define ALSO_SCALAR2(name)                                                                                             \
    OP float name(float x, float y) {                                                                                  \
        return name(V(x), V(y))[0];                                                                                    \
    }

// ---- Integers -----------------------------------------------------------------------------------------------------

template <typename T>
OP T shl(T x, T n) {
    return x << (n & 31);
}
template <typename T>
OP T sar(T x, T n) {
    return x >> (n & 31);
}
// Goes through unsigned lanes so that zeros move in from the top: shr(-1, 28) is 15, where sar
// gives -1.
OP I shr(I x, I n) {
    return I(U(x) >> U(n & 31));
}
OP int shr(int x, int n) {
    return int(unsigned(x) >> (n & 31));
}

OP I mini(I a, I b) {
    return a < b ? a : b;
}
OP I maxi(I a, I b) {
    return a > b ? a : b;
}
OP I minu(I a, I b) {
    return U(a) < U(b) ? a : b;
}
OP I maxu(I a, I b) {
    return U(a) > U(b) ? a : b;
}
OP int mini(int a, int b) {
    return a < b ? a : b;
}
OP int maxi(int a, int b) {
    return a > b ? a : b;
}
OP int minu(int a, int b) {
    return unsigned(a) < unsigned(b) ? a : b;
}
OP int maxu(int a, int b) {
    return unsigned(a) > unsigned(b) ? a : b;
}

// The sign bit counts as the highest value bit, so -1 is the greatest number: ltu(1, -1) holds.
OP I ltu(I a, I b) {
    return U(a) < U(b);
}
OP I leu(I a, I b) {
    return U(a) <= U(b);
}
OP bool ltu(int a, int b) {
    return unsigned(a) < unsigned(b);
}
OP bool leu(int a, int b) {
    return unsigned(a) <= unsigned(b);
}

template <typename T>
OP auto gtu(T a, T b) {
    return ltu(b, a);
}
template <typename T>
OP auto geu(T a, T b) {
    return leu(b, a);
}
// The upper bound is applied last and wins if low is above high.
template <typename T>
OP T clampi(T x, T low, T high) {
    return mini(maxi(x, low), high);
}
template <typename T>
OP T clampu(T x, T low, T high) {
    return minu(maxu(x, low), high);
}

// Dividing by zero gives all ones, as the platform has it. There is no vector instruction: doubles hold every quotient.
OP int divu(int a, int b) {
    return b ? int(unsigned(a) / unsigned(b)) : -1;
}
OP int remu(int a, int b) {
    return b ? int(unsigned(a) % unsigned(b)) : -1;
}
OP int divi(int a, int b) {
    return b == 0 ? -1 : b == -1 ? -a : a / b;
}
// A divisor of -1 gives 0 without dividing, because the least int divided by -1 overflows and
// traps on x86.
OP int remi(int a, int b) {
    return b == 0 ? -1 : b == -1 ? 0 : a % b;
}
static I divu(I a, I b) {
    I result;
    for (int i = 0; i < kWidth; ++i) {
        const double q = double(unsigned(a[i])) / double(unsigned(b[i]));
        // The detour through long long is needed for quotients above the int range, such as
        // 4294967295 / 1. A zero divisor makes q infinite or NaN, which mustn't be converted, so
        // the cast is evaluated only for other divisors.
        result[i] = b[i] ? int(unsigned(static_cast<long long>(q))) : -1;
    }
    return result;
}
static I divi(I a, I b) {
    I result;
    for (int i = 0; i < kWidth; ++i) {
        const double q = double(a[i]) / double(b[i]);
        // The least int divided by -1 is 2147483648, which fits a long long and wraps back to the
        // least int.
        result[i] = b[i] ? int(static_cast<long long>(q)) : -1;
    }
    return result;
}
// Zero needs its own case: a - divu(a, 0) * 0 would give a instead of all ones.
OP I remu(I a, I b) {
    return sel(b == 0, V(-1), a - divu(a, b) * b);
}
// The quotient is cut towards zero, so the remainder takes the sign of a: -7 and 2 give -7 + 6 =
// -1.
OP I remi(I a, I b) {
    return sel(b == 0, V(-1), a - divi(a, b) * b);
}

OP int countbits(int x) {
    return __builtin_popcount(unsigned(x));
}
// Sums bits in pairs, then in fours, then in bytes; the multiplication gathers the four byte
// counts in the top byte. 0xFF goes through 0xAA, 0x44 and 0x08 to 8.
OP I countbits(I x) {
    x = x - (shr(x, V(1)) & 0x55555555);
    x = (x & 0x33333333) + (shr(x, V(2)) & 0x33333333);
    x = (x + shr(x, V(4))) & 0x0F0F0F0F;
    return shr(x * 0x01010101, V(24));
}
// Swaps neighbouring bits, then pairs, fours, bytes and halves, so 1 becomes 0x80000000. T{} + 1
// makes a count of either type, in all lanes for a vector.
template <typename T>
OP T reversebits(T x) {
    x = (shr(x, T{} + 1) & 0x55555555) | ((x & 0x55555555) << 1);
    x = (shr(x, T{} + 2) & 0x33333333) | ((x & 0x33333333) << 2);
    x = (shr(x, T{} + 4) & 0x0F0F0F0F) | ((x & 0x0F0F0F0F) << 4);
    x = (shr(x, T{} + 8) & 0x00FF00FF) | ((x & 0x00FF00FF) << 8);
    return shr(x, T{} + 16) | (x << 16);
}
OP int lowbit(int x) {
    return x ? __builtin_ctz(unsigned(x)) : -1;
}
// Counts from bit 0 upwards, so 8 gives 3. Zero is caught first because the builtin is undefined
// for it.
OP int highbit(int x) {
    return x ? 31 - __builtin_clz(unsigned(x)) : -1;
}
static I lowbit(I x) {
    for (int i = 0; i < kWidth; ++i) x[i] = lowbit(x[i]);
    return x;
}
static I highbit(I x) {
    for (int i = 0; i < kWidth; ++i) x[i] = highbit(x[i]);
    return x;
}
template <typename T>
OP T highbits(T x) {
    // The exclusive or inverts negative values and leaves others alone: -8 becomes 7 and gives 2.
    // Both 0 and -1 give -1.
    return highbit(x ^ (x >> 31));
} // of signed values: the first bit that differs from the sign

// A count of 8 gives 0xFF. A full 32 needs its own case, because count & 31 would make it an empty
// mask.
template <typename T>
OP T fieldmask(T count) {
    return sel(count == 32, T{} - 1, (T{} + 1 << (count & 31)) - 1);
}
// Takes count bits from offset upwards, filled with zeros: fieldu(0xABCD, 4, 8) is 0xBC.
template <typename T>
OP T fieldu(T x, T offset, T count) {
    return shr(x, offset) & fieldmask(count);
}
// Moves the field to the top and back so that its highest bit becomes the sign: fieldi(0xF0, 4, 4)
// is -1. With a count of 0 the shift of 32 would act as 0 and let the whole value through, hence
// the case of its own.
template <typename T>
OP T fieldi(T x, T offset, T count) {
    const T left = T{} + 32 - count;
    return sel(count == 0, T{}, sar(shl(shr(x, offset), left), left));
}
// Bits of insert beyond the field are dropped: fieldinsert(0xFFFF, 0, 4, 8) is 0xF00F.
template <typename T>
OP T fieldinsert(T x, T insert, T offset, T count) {
    const T mask = shl(fieldmask(count), offset);
    return (x & ~mask) | (shl(insert, offset) & mask);
}

// ---- Conversions --------------------------------------------------------------------------------------------------

OP F itof(I x) {
    return __builtin_convertvector(x, F);
}
OP float itof(int x) {
    return float(x);
}
// The vector conversion is signed, so each half of 16 bits is converted by itself. Both are exact
// as floats, and only the sum rounds.
OP F utof(I x) {
    return itof(shr(x, V(16))) * 65536.0f + itof(x & 0xFFFF);
}
OP float utof(int x) {
    return float(unsigned(x));
}

/// Saturates, and turns what is no number into 0.
OP I ftoi(F x) {
    return sel(x >= 2147483648.0f, V(0x7FFFFFFF), truncate(x)) & (x == x);
}
OP I ftou(F x) {
    // Brings the upper half of the unsigned range into signed reach and puts the top bit back
    // afterwards: 3000000000 becomes 852516352, then 3000000000 again.
    const I high = truncate(x - 2147483648.0f) ^ V(int(0x80000000));
    const I whole = sel(x >= 2147483648.0f, high, truncate(x));
    // The comparison with 0 fails for negative values and for NaN, so both give 0.
    return sel(x >= 4294967296.0f, V(-1), whole) & (x > 0.0f);
}
OP int ftoi(float x) {
    return ftoi(V(x))[0];
}
OP int ftou(float x) {
    return ftou(V(x))[0];
}

// The constant holds the bits of 1.0f, so x must be a mask of 0 or -1.
OP F btof(I x) {
    return F(x & 0x3F800000);
}

OP F halftof(I x) {
    return fromhalf(__builtin_convertvector(x & 0xFFFF, Half));
}
// The mask keeps the upper 16 bits clear, even where widening would extend a sign: -1.0 gives
// 0xBC00.
OP I ftohalf(F x) {
    return __builtin_convertvector(tohalf(x), I) & 0xFFFF;
}
OP float halftof(int x) {
    return halftof(V(x))[0];
}
OP int ftohalf(float x) {
    return ftohalf(V(x))[0];
}

} // namespace
