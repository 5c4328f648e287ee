#pragma once

#include "Platform/ShaderCompiler/ShaderServices.h"

/// What the generated code of shaders is written in: the operations of HLSL on eight lanes, and the same on single
/// values for what is equal in all lanes. Only compiled shaders include this file. It goes without the compiler's own
/// header of vector instructions, which would take longer to read than a shader to compile.
namespace {

using namespace Platform::Shaders;

typedef Float8 F;
typedef Int8 I;
typedef std::uint32_t U __attribute__((vector_size(32)));
typedef const char* Bytes;
typedef long long Q __attribute__((vector_size(32)));
typedef std::int16_t Half8 __attribute__((vector_size(16)));
typedef float Float4 __attribute__((vector_size(16)));
typedef double D4 __attribute__((vector_size(32)));
typedef std::int32_t Int4 __attribute__((vector_size(16)));
typedef std::uint32_t Uint4 __attribute__((vector_size(16)));

#define OP static inline __attribute__((always_inline))

// ---- Lanes and masks ----------------------------------------------------------------------------------------------

OP F V(F x) {
    return x;
}
OP I V(I x) {
    return x;
}
OP F V(float x) {
    return F{x, x, x, x, x, x, x, x};
}
OP I V(int x) {
    return I{x, x, x, x, x, x, x, x};
}
OP I V(bool x) {
    return V(-int(x));
}

OP std::uint32_t bits(I m) {
    return std::uint32_t(__builtin_ia32_movmskps256(F(m)));
}
OP bool any(I m) {
    return !__builtin_ia32_ptestz256(Q(m), Q(m));
}
OP I lanes(std::uint32_t set) {
    return (V(int(set)) & I{1, 2, 4, 8, 16, 32, 64, 128}) != 0;
}
/// All lanes of the 2 x 2 pixels that have one of the given lanes.
OP I quads(std::uint32_t set) {
    return lanes((set & 0x33 ? 0x33 : 0) | (set & 0xCC ? 0xCC : 0));
}
OP int first(I x, I m) {
    return x[__builtin_ctz(bits(m) | 0x100) & 7];
}

/// Whether the lanes of a mask hold the same value.
OP bool agree(I x, I m) {
    return !any((x ^ V(first(x, m))) & m);
}

OP F sel(I m, F a, F b) {
    return __builtin_ia32_blendvps256(b, a, F(m));
}
OP I sel(I m, I a, I b) {
    return I(sel(m, F(a), F(b)));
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

// ---- Integers ------------------------------------------------------------------------------------------------------

template <typename T>
OP T shl(T x, T n) {
    return x << (n & 31);
}
template <typename T>
OP T sar(T x, T n) {
    return x >> (n & 31);
}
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
OP int remi(int a, int b) {
    return b == 0 ? -1 : b == -1 ? 0 : a % b;
}
static I divu(I a, I b) {
    I result;
    for (int i = 0; i < kLanes; ++i) {
        const double q = double(unsigned(a[i])) / double(unsigned(b[i]));
        result[i] = b[i] ? int(unsigned(static_cast<long long>(q))) : -1;
    }
    return result;
}
static I divi(I a, I b) {
    I result;
    for (int i = 0; i < kLanes; ++i) {
        const double q = double(a[i]) / double(b[i]);
        result[i] = b[i] ? int(static_cast<long long>(q)) : -1;
    }
    return result;
}
OP I remu(I a, I b) {
    return sel(b == 0, V(-1), a - divu(a, b) * b);
}
OP I remi(I a, I b) {
    return sel(b == 0, V(-1), a - divi(a, b) * b);
}

OP int countbits(int x) {
    return __builtin_popcount(unsigned(x));
}
OP I countbits(I x) {
    x = x - (shr(x, V(1)) & 0x55555555);
    x = (x & 0x33333333) + (shr(x, V(2)) & 0x33333333);
    x = (x + shr(x, V(4))) & 0x0F0F0F0F;
    return shr(x * 0x01010101, V(24));
}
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
OP int highbit(int x) {
    return x ? 31 - __builtin_clz(unsigned(x)) : -1;
}
static I lowbit(I x) {
    for (int i = 0; i < kLanes; ++i) x[i] = lowbit(x[i]);
    return x;
}
static I highbit(I x) {
    for (int i = 0; i < kLanes; ++i) x[i] = highbit(x[i]);
    return x;
}
template <typename T>
OP T highbits(T x) {
    return highbit(x ^ (x >> 31));
} // of signed values: the first bit that differs from the sign

template <typename T>
OP T fieldmask(T count) {
    return sel(count == 32, T{} - 1, (T{} + 1 << (count & 31)) - 1);
}
template <typename T>
OP T fieldu(T x, T offset, T count) {
    return shr(x, offset) & fieldmask(count);
}
template <typename T>
OP T fieldi(T x, T offset, T count) {
    const T left = T{} + 32 - count;
    return sel(count == 0, T{}, sar(shl(shr(x, offset), left), left));
}
template <typename T>
OP T fieldinsert(T x, T insert, T offset, T count) {
    const T mask = shl(fieldmask(count), offset);
    return (x & ~mask) | (shl(insert, offset) & mask);
}

// ---- Conversions
// -----------------------------------------------------------------------------------------------------

OP F itof(I x) {
    return __builtin_convertvector(x, F);
}
OP float itof(int x) {
    return float(x);
}
OP F utof(I x) {
    return itof(shr(x, V(16))) * 65536.0f + itof(x & 0xFFFF);
}
OP float utof(int x) {
    return float(unsigned(x));
}

OP I truncate(F x) {
    return __builtin_ia32_cvttps2dq256(x);
}
/// Saturates, and turns what is no number into 0.
OP I ftoi(F x) {
    return sel(x >= 2147483648.0f, V(0x7FFFFFFF), truncate(x)) & (x == x);
}
OP I ftou(F x) {
    const I high = truncate(x - 2147483648.0f) ^ V(int(0x80000000));
    const I whole = sel(x >= 2147483648.0f, high, truncate(x));
    return sel(x >= 4294967296.0f, V(-1), whole) & (x > 0.0f);
}
OP int ftoi(float x) {
    return ftoi(V(x))[0];
}
OP int ftou(float x) {
    return ftou(V(x))[0];
}

OP F btof(I x) {
    return F(x & 0x3F800000);
}

OP F halftof(I x) {
    return __builtin_ia32_vcvtph2ps256(__builtin_convertvector(x & 0xFFFF, Half8));
}
OP I ftohalf(F x) {
    return __builtin_convertvector(__builtin_ia32_vcvtps2ph256(x, 0), I) & 0xFFFF;
}
OP float halftof(int x) {
    return halftof(V(x))[0];
}
OP int ftohalf(float x) {
    return ftohalf(V(x))[0];
}

// ---- Floating point
// ----------------------------------------------------------------------------------------------------

// The smaller or larger one; of a number and a not-a-number, the number. The processor's instruction gives its second
// operand when one is no number, so that a second operand known to be a number needs no more.
OP F minn(F a, F b) {
    return __builtin_ia32_minps256(a, b);
}
OP F maxn(F a, F b) {
    return __builtin_ia32_maxps256(a, b);
}
OP F minf(F a, F b) {
    return sel(b == b, minn(a, b), a);
}
OP F maxf(F a, F b) {
    return sel(b == b, maxn(a, b), a);
}
OP float minn(float a, float b) {
    return a < b ? a : b;
}
OP float maxn(float a, float b) {
    return a > b ? a : b;
}
OP float minf(float a, float b) {
    return b == b ? minn(a, b) : a;
}
OP float maxf(float a, float b) {
    return b == b ? maxn(a, b) : a;
}

template <typename T>
OP T clampn(T x, T low, T high) {
    return minn(maxn(x, low), high);
}
template <typename T>
OP T clampf(T x, T low, T high) {
    return minf(maxf(x, low), high);
}

template <typename T>
OP auto equalornan(T a, T b) {
    return inverse((a < b) | (a > b));
}
template <typename T>
OP auto lessornan(T a, T b) {
    return inverse(a >= b);
}
template <typename T>
OP auto lessequalornan(T a, T b) {
    return inverse(a > b);
}
template <typename T>
OP auto greaterornan(T a, T b) {
    return inverse(a <= b);
}
template <typename T>
OP auto greaterequalornan(T a, T b) {
    return inverse(a < b);
}
template <typename T>
OP auto isnan(T x) {
    return x != x;
}

OP F absf(F x) {
    return F(I(x) & 0x7FFFFFFF);
}
OP float absf(float x) {
    return __builtin_fabsf(x);
}
template <typename T>
OP T absi(T x) {
    return sel(x < 0, -x, x);
}
OP F sign(F x) {
    return btof(x > 0.0f) - btof(x < 0.0f);
}
OP float sign(float x) {
    return float(x > 0) - float(x < 0);
}
OP I signi(I x) {
    return (x < 0) - (x > 0);
}
OP int signi(int x) {
    return int(x > 0) - int(x < 0);
}

OP F sqrt(F x) {
    return __builtin_ia32_sqrtps256(x);
}
OP F rsqrt(F x) {
    return 1.0f / sqrt(x);
}
OP F round(F x) {
    return __builtin_ia32_roundps256(x, 8);
}
OP F floor(F x) {
    return __builtin_ia32_roundps256(x, 9);
}
OP F ceil(F x) {
    return __builtin_ia32_roundps256(x, 10);
}
OP F trunc(F x) {
    return __builtin_ia32_roundps256(x, 11);
}
OP F frac(F x) {
    return x - floor(x);
}
ALSO_SCALAR(sqrt)
ALSO_SCALAR(rsqrt)
ALSO_SCALAR(round)
ALSO_SCALAR(floor)
ALSO_SCALAR(ceil)
ALSO_SCALAR(trunc)
ALSO_SCALAR(frac)

template <typename T>
OP auto isinf(T x) {
    return absf(x) == T{} + __builtin_inff();
}
template <typename T>
OP T modf(T x) {
    return x - trunc(x);
}
template <typename T>
OP T mad(T a, T b, T c) {
    return a * b + c;
}
template <typename T>
OP T radians(T x) {
    return x * 0.0174532925199432958f;
}
template <typename T>
OP T degrees(T x) {
    return x * 57.2957795130823209f;
}
template <typename T>
OP T step(T edge, T x) {
    return sel(x >= edge, T{} + 1, T{});
}
template <typename T>
OP T smoothstep(T low, T high, T x) {
    const T t = clampn((x - low) / (high - low), T{}, T{} + 1);
    return t * t * (3.0f - 2.0f * t);
}
template <typename T>
OP T refractk(T eta, T cosine) {
    return 1.0f - eta * eta * (1.0f - cosine * cosine);
}
template <typename T>
OP T refract(T in, T normal, T eta, T cosine, T k) {
    return sel(k < 0.0f, T{}, eta * in - (eta * cosine + sqrt(maxn(k, T{}))) * normal);
}
template <typename T>
OP T facing(T x, T side) {
    return sel(side < 0.0f, x, -x);
}
template <typename T>
OP T quantize(T x) {
    return halftof(ftohalf(x));
}
template <typename T>
OP auto packhalf(T x, T y) {
    return ftohalf(x) | (ftohalf(y) << 16);
}
template <typename T>
OP T fmod(T a, T b) {
    return a - b * trunc(a / b);
}
template <typename T>
OP T lerp(T a, T b, T t) {
    return a + (b - a) * t;
}

OP F exp2(F x) {
    // Two to the whole part through the exponent's bits, the rest through a polynomial.
    const F in = minn(maxn(x, V(-126.0f)), V(128.0f));
    const F whole = round(in);
    const F f = in - whole;
    F p = 1.535336188319500e-4f * f + 1.339887440266574e-3f;
    p = p * f + 9.618437357674640e-3f;
    p = p * f + 5.550332471162809e-2f;
    p = p * f + 2.402264791363012e-1f;
    p = p * f + 6.931472028550421e-1f;
    p = p * f + 1.0f;
    const I exponent = truncate(whole);
    const I half = exponent >> 1; // in two steps, as 2^128 has no bits of its own
    const F result = p * F((half + 127) << 23) * F((exponent - half + 127) << 23);
    return sel(x < -126.0f, F{}, sel(x == x, result, x));
}
OP F log2(F x) {
    const I raw = I(x);
    const I exponent = (raw - 0x3F3504F3) >> 23; // the rest lies between the roots of a half and of two
    const F m = F(raw - (exponent << 23)) - 1.0f;
    F p = 7.0376836292e-2f * m - 1.1514610310e-1f;
    p = p * m + 1.1676998740e-1f;
    p = p * m - 1.2420140846e-1f;
    p = p * m + 1.4249322787e-1f;
    p = p * m - 1.6668057665e-1f;
    p = p * m + 2.0000714765e-1f;
    p = p * m - 2.4999993993e-1f;
    p = p * m + 3.3333331174e-1f;
    const F squared = m * m;
    const F natural = p * m * squared - 0.5f * squared + m;
    const F result = itof(exponent) + natural * 1.44269504088896341f;
    const F infinity = V(__builtin_inff());
    const F edge = sel(x == 0.0f, -infinity, sel(x < 0.0f, V(__builtin_nanf("")), x));
    return sel((x < 1.17549435e-38f) | (x >= infinity) | (x != x), edge, result);
}
OP F exp(F x) {
    return exp2(x * 1.44269504088896341f);
}
OP F log(F x) {
    return log2(x) * 0.693147180559945309f;
}
static F pow(F x, F y) {
    return sel(y == 0.0f, V(1.0f), exp2(log2(x) * y));
}
ALSO_SCALAR(exp2)
ALSO_SCALAR(log2)
ALSO_SCALAR(exp)
ALSO_SCALAR(log)
ALSO_SCALAR2(pow)

/// Sine and cosine from one reduction to an eighth of the circle.
static void sincos(F x, F& sine, F& cosine) {
    const F magnitude = absf(x);
    const I octant = (truncate(magnitude * 1.27323954473516f) + 1) & ~1;
    const F y = itof(octant);
    const F r = ((magnitude - y * 0.78515625f) - y * 2.4187564849853515625e-4f) - y * 3.77489497744594108e-8f;
    const F z = r * r;
    const F c =
        ((2.443315711809948e-5f * z - 1.388731625493765e-3f) * z + 4.166664568298827e-2f) * z * z - 0.5f * z + 1.0f;
    const F s = ((-1.9515295891e-4f * z + 8.3321608736e-3f) * z - 1.6666654611e-1f) * z * r + r;
    const I swapped = (octant & 2) != 0;
    const I sineSign = (I(x) ^ (octant << 29)) & int(0x80000000);
    const I cosineSign = ((octant + 2) << 29) & int(0x80000000);
    sine = F(I(sel(swapped, c, s)) ^ sineSign);
    cosine = F(I(sel(swapped, s, c)) ^ cosineSign);
}
OP F sin(F x) {
    F s, c;
    sincos(x, s, c);
    return s;
}
OP F cos(F x) {
    F s, c;
    sincos(x, s, c);
    return c;
}
OP F tan(F x) {
    F s, c;
    sincos(x, s, c);
    return s / c;
}
static F atan(F x) {
    const F a = absf(x);
    const I large = a > 2.414213562373095f, middle = a > 0.4142135623730950f;
    const F r = sel(large, -1.0f / a, sel(middle, (a - 1.0f) / (a + 1.0f), a));
    const F base = sel(large, V(1.5707963267948966f), sel(middle, V(0.7853981633974483f), F{}));
    const F z = r * r;
    F p = 8.05374449538e-2f * z - 1.38776856032e-1f;
    p = p * z + 1.99777106478e-1f;
    p = p * z - 3.33329491539e-1f;
    return F(I(base + (p * z * r + r)) ^ (I(x) & int(0x80000000)));
}
static F atan2(F y, F x) {
    const F plain = atan(y / x);
    const F half = F(I(V(3.14159265358979f)) | (I(y) & int(0x80000000)));
    const F turned = sel(x < 0.0f, plain + half, plain);
    const F quarter = F(I(V(1.5707963267948966f)) | (I(y) & int(0x80000000)));
    return sel(x == 0.0f, sel(y == 0.0f, F{}, quarter), turned);
}
static F asin(F x) {
    const F a = absf(x);
    const I big = a > 0.5f;
    const F z = sel(big, 0.5f * (1.0f - a), a * a);
    const F r = sel(big, sqrt(z), a);
    F p = 4.2163199048e-2f * z + 2.4181311049e-2f;
    p = p * z + 4.5470025998e-2f;
    p = p * z + 7.4953002686e-2f;
    p = p * z + 1.6666752422e-1f;
    const F s = p * z * r + r;
    return F(I(sel(big, 1.5707963267948966f - (s + s), s)) ^ (I(x) & int(0x80000000)));
}
OP F acos(F x) {
    return 1.5707963267948966f - asin(x);
}
OP F sinh(F x) {
    return 0.5f * (exp(x) - exp(-x));
}
OP F cosh(F x) {
    return 0.5f * (exp(x) + exp(-x));
}
OP F tanh(F x) {
    const F e = exp(2.0f * minn(maxn(x, V(-10.0f)), V(10.0f)));
    return (e - 1.0f) / (e + 1.0f);
}
ALSO_SCALAR(sin)
ALSO_SCALAR(cos)
ALSO_SCALAR(tan)
ALSO_SCALAR(atan)
ALSO_SCALAR(asin)
ALSO_SCALAR(acos)
ALSO_SCALAR(sinh)
ALSO_SCALAR(cosh)
ALSO_SCALAR(tanh)
ALSO_SCALAR2(atan2)

OP I exponentof(F x) {
    return sel(x == 0.0f, I{}, ((I(x) >> 23) & 255) - 126);
}
OP F mantissaof(F x) {
    return sel(x == 0.0f, x, F((I(x) & int(0x807FFFFF)) | 0x3F000000));
}
OP int exponentof(float x) {
    return exponentof(V(x))[0];
}
ALSO_SCALAR(mantissaof)
template <typename T, typename N>
OP T ldexp(T x, N n) {
    return x * exp2(itof(n));
}

// ---- Pixels
// ------------------------------------------------------------------------------------------------------------

// The lanes of a block: 0 1 2 3 above 4 5 6 7.
OP F ddx(F x) {
    return __builtin_shuffle(x, I{1, 1, 3, 3, 5, 5, 7, 7}) - __builtin_shuffle(x, I{0, 0, 2, 2, 4, 4, 6, 6});
}
OP F ddy(F x) {
    return __builtin_shuffle(x, I{4, 5, 6, 7, 4, 5, 6, 7}) - __builtin_shuffle(x, I{0, 1, 2, 3, 0, 1, 2, 3});
}
OP F fwidth(F x) {
    return absf(ddx(x)) + absf(ddy(x));
}
OP float ddx(float) {
    return 0;
}
OP float ddy(float) {
    return 0;
}
OP float fwidth(float) {
    return 0;
}
OP F interpolate(const AttributePlane& a, F b1, F b2) {
    return a.Origin + b1 * a.ToVertex1 + b2 * a.ToVertex2;
}

// ---- Memory
// ------------------------------------------------------------------------------------------------------------

alignas(64) const char kZeros[4096] = {};
const ResourceView kNullView;
const SamplerState kNullSampler;

OP const ResourceView& viewof(const ResourceRange& range, int index) {
    return unsigned(index) < range.Count ? static_cast<const ResourceView*>(range.First)[index] : kNullView;
}
OP const SamplerState& samplerof(const ResourceRange& range, int index) {
    return unsigned(index) < range.Count ? static_cast<const SamplerState*>(range.First)[index] : kNullSampler;
}

OP float loadf(const char* p) {
    return *reinterpret_cast<const float*>(p);
}
OP int loadi(const char* p) {
    return *reinterpret_cast<const int*>(p);
}

/// An offset into constants, kept inside them.
OP int inside(int offset, int bytes, int size) {
    return unsigned(offset) <= unsigned(size - bytes) ? offset : 0;
}
OP I inside(I offset, int bytes, int size) {
    return sel(leu(offset, V(size - bytes)), offset, I{});
}

/// Where bytes of a buffer lie, or zeros when they lie outside.
OP const char* at(const ResourceView& v, int offset, unsigned bytes) {
    const bool there = v.Size >= bytes && unsigned(offset) <= v.Size - bytes;
    return there ? reinterpret_cast<const char*>(v.Data) + unsigned(offset) : kZeros;
}
OP I within(const ResourceView& v, I offset, unsigned bytes) {
    return v.Size >= bytes ? leu(offset, V(int(v.Size - bytes))) : I{};
}
OP F gatherf(const char* base, I offset, I m) {
    return __builtin_ia32_gathersiv8sf(F{}, reinterpret_cast<const float*>(base), offset, F(m), 1);
}
OP I gatheri(const char* base, I offset, I m) {
    return __builtin_ia32_gathersiv8si(I{}, reinterpret_cast<const int*>(base), offset, m, 1);
}
OP char* data(const ResourceView& v) {
    return reinterpret_cast<char*>(v.Data);
}

OP void scatter(char* base, I offset, I value, I m) {
    for (unsigned set = bits(m); set; set &= set - 1) {
        const int i = __builtin_ctz(set);
        *reinterpret_cast<int*>(base + unsigned(offset[i])) = value[i];
    }
}
OP void scatter(char* base, I offset, F value, I m) {
    scatter(base, offset, I(value), m);
}

template <AtomicOperation kOperation>
OP int atomic(int* p, int value, int expected) {
    constexpr int kOrder = __ATOMIC_RELAXED;
    if constexpr (kOperation == AtomicOperation::Add) return __atomic_fetch_add(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Sub) return __atomic_fetch_sub(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::And) return __atomic_fetch_and(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Or) return __atomic_fetch_or(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Xor) return __atomic_fetch_xor(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::Exchange) return __atomic_exchange_n(p, value, kOrder);
    if constexpr (kOperation == AtomicOperation::CompareExchange) {
        __atomic_compare_exchange_n(p, &expected, value, false, kOrder, kOrder);
        return expected;
    }
    int old = __atomic_load_n(p, kOrder);
    for (;;) {
        const int next = kOperation == AtomicOperation::Min    ? mini(old, value)
                         : kOperation == AtomicOperation::Max  ? maxi(old, value)
                         : kOperation == AtomicOperation::UMin ? minu(old, value)
                                                               : maxu(old, value);
        if (next == old || __atomic_compare_exchange_n(p, &old, next, false, kOrder, kOrder)) return old;
    }
}
/// Lane after lane, each seeing what the ones before it did.
template <AtomicOperation kOperation>
OP I atomics(char* base, I offset, I value, I expected, I m) {
    I old = {};
    for (unsigned set = bits(m); set; set &= set - 1) {
        const int i = __builtin_ctz(set);
        old[i] = atomic<kOperation>(reinterpret_cast<int*>(base + unsigned(offset[i])), value[i], expected[i]);
    }
    return old;
}

/// An array of a shader's own, in which each lane has its elements: floats or integers by their bits.
OP I pick(const I* array, I index, int size) {
    const I in = sel(ltu(index, V(size)), index, I{});
    return gatheri(reinterpret_cast<const char*>(array), in * 32 + I{0, 4, 8, 12, 16, 20, 24, 28}, V(true));
}
OP I pick(const I* array, int index, int size) {
    return array[unsigned(index) < unsigned(size) ? index : 0];
}
OP void put(I* array, I index, int size, I value, I m) {
    scatter(reinterpret_cast<char*>(array), index * 32 + I{0, 4, 8, 12, 16, 20, 24, 28}, value,
            m & ltu(index, V(size)));
}
OP void put(I* array, int index, int size, I value, I m) {
    if (unsigned(index) < unsigned(size)) array[index] = sel(m, value, array[index]);
}
/// A table of constants.
OP I pick(const int* table, I index, int size) {
    const I in = sel(ltu(index, V(size)), index, I{});
    return gatheri(reinterpret_cast<const char*>(table), in * 4, V(true));
}
OP int pick(const int* table, int index, int size) {
    return table[unsigned(index) < unsigned(size) ? index : 0];
}

OP TexelPlace moved(TexelPlace place, int x, int y, int z) {
    return {place.X + x, place.Y + y, place.Z + z, place.Level};
}

/// Traces rays whose last word packs flags (10 bits), instance mask (8 bits) and the number of the scene's resource.
static void trace(const ShaderContext& context, RayPacket& rays, F word, I m, RayHits& hits) {
    const I packed = truncate(word);
    rays.Flags = packed & 1023;
    rays.InstanceMask = (packed >> 10) & 255;
    rays.Active = bits(m);
    const auto& scene = *static_cast<const ResourceView*>(context.Resources[first(packed, m) >> 18].First);
    if (scene.Scene && rays.Active)
        scene.Scene->Trace(*scene.Scene, rays, hits);
    else
        hits.T = V(-1.0f);
}

} // namespace

/// Set when the shader is loaded.
static const Platform::Shaders::ShaderServices* services;

/// Four words of a raw buffer, or a texel of a typed one.
static inline void fetch(const ResourceView& view, I index, I m, F o[4]) {
    constexpr int kTypeless = 39;
    if (view.Kind != ViewKind::Buffer || (view.Format != 0 && view.Format != kTypeless) || !agree(index, m)) {
        services->Fetch(view, TexelPlace{index, V(0), V(0), V(0)}, o);
        return;
    }
    const Bytes words = at(view, first(index, m) * 16, 16);
    for (int i = 0; i < 4; ++i) o[i] = V(loadf(words + i * 4));
}
