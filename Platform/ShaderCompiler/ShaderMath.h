#pragma once

#include "Platform/ShaderCompiler/ShaderLanes.h"

/// The part of ShaderRuntime.h that computes with floating-point numbers.
namespace {

// ---- Floating point -----------------------------------------------------------------------------------------------

// minf and maxf give the smaller or larger one; of a number and a not-a-number, the number. minn and maxn give their
// second operand when one is no number: where that is known to be a number, they do the same for less.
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

OP F rsqrt(F x) {
    return 1.0f / sqrt(x);
}
OP F round(F x) {
    return rounded<8>(x);
}
OP F floor(F x) {
    return rounded<9>(x);
}
OP F ceil(F x) {
    return rounded<10>(x);
}
OP F trunc(F x) {
    return rounded<11>(x);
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

} // namespace
