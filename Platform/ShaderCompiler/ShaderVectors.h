/*
 * Gives shader code one set of vector operations that reads the same whether a vector has 8 or 16
 * lanes. SHADER_LANES picks one of two branches, which define the same wrappers over AVX-512 or
 * over AVX2 and F16C. Comparisons yield integer masks, and sel, any, bits and the gathers take
 * those masks back in.
 */
#pragma once

#include "Platform/ShaderCompiler/ShaderServices.h"

/// The vectors that compiled shaders compute with, and the processor's instructions that the compiler has no operator
/// for. A shader sets SHADER_LANES to 16 before it includes this, where the processor can do as many.
#ifndef SHADER_LANES
#define SHADER_LANES 8
#endif

// Inlined even without optimisation, so that a wrapper costs no call.
#define OP static inline __attribute__((always_inline))

namespace {

using namespace Platform::Shaders;

constexpr int kWidth = SHADER_LANES;
typedef float F __attribute__((vector_size(kWidth * 4)));
typedef std::int32_t I __attribute__((vector_size(kWidth * 4))); // also unsigned values, and masks of 0 and -1
typedef std::uint32_t U __attribute__((vector_size(kWidth * 4)));
typedef std::int16_t Half __attribute__((vector_size(kWidth * 2)));

#if SHADER_LANES == 16

constexpr I kLane = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
constexpr int kAll = 0xFFFF, kRounding = 4; // every lane; as the thread is set to round

OP F V(float x) {
    return F{x, x, x, x, x, x, x, x, x, x, x, x, x, x, x, x};
}
OP I V(int x) {
    return I{x, x, x, x, x, x, x, x, x, x, x, x, x, x, x, x};
}

/// One value for each half.
OP I V(int a, int b) {
    // V(0, 1) has 0 in lanes 0 to 7 and 1 in lanes 8 to 15.
    return I{a, a, a, a, a, a, a, a, b, b, b, b, b, b, b, b};
}

// Bit n is the sign of lane n, so a lane holding 1 counts as unset here although any() sees it.
OP std::uint32_t bits(I m) {
    return std::uint16_t(__builtin_ia32_cvtd2mask512(m));
}
OP bool any(I m) {
    return __builtin_ia32_ptestmd512(m, m, kAll) != 0;
}
OP I sel(I m, I a, I b) {
    return m ? a : b; // which lets the compiler keep a fresh comparison in a mask register
}

// A NaN in either operand yields b, so the order matters: minn(NaN, 1) is 1, minn(1, NaN) is NaN.
OP F minn(F a, F b) {
    return __builtin_ia32_minps512_mask(a, b, F{}, kAll, kRounding);
}
OP F maxn(F a, F b) {
    return __builtin_ia32_maxps512_mask(a, b, F{}, kAll, kRounding);
}
// Unlike minn, this prefers the number when one operand is a quiet NaN.
OP F minf(F a, F b) {
    return __builtin_ia32_rangeps512_mask(a, b, 0b0100, F{}, kAll, kRounding);
}
OP F maxf(F a, F b) {
    return __builtin_ia32_rangeps512_mask(a, b, 0b0101, F{}, kAll, kRounding);
}
OP F sqrt(F x) {
    return __builtin_ia32_sqrtps512_mask(x, F{}, kAll, kRounding);
}
// The mode is a template parameter because the instruction encodes it as an immediate.
template <int kMode>
OP F rounded(F x) {
    return __builtin_ia32_rndscaleps_mask(x, kMode, F{}, kAll, kRounding);
}
// Rounds towards zero, -2.9 to -2. NaN and values out of range become 0x80000000.
OP I truncate(F x) {
    return __builtin_ia32_cvttps2dq512_mask(x, I{}, kAll, kRounding);
}
OP F fromhalf(Half x) {
    return __builtin_ia32_vcvtph2ps512_mask(x, F{}, kAll, kRounding);
}
OP Half tohalf(F x) {
    return __builtin_ia32_vcvtps2ph512_mask(x, 0, Half{}, kAll);
}

// Offsets count bytes. Lanes outside the mask aren't read and give 0.
OP F gatherf(const char* base, I offset, I m) {
    return __builtin_ia32_gathersiv16sf(F{}, base, offset, bits(m), 1);
}
OP I gatheri(const char* base, I offset, I m) {
    return __builtin_ia32_gathersiv16si(I{}, base, offset, bits(m), 1);
}

#else

typedef long long Q __attribute__((vector_size(32)));

constexpr I kLane = {0, 1, 2, 3, 4, 5, 6, 7};

OP F V(float x) {
    return F{x, x, x, x, x, x, x, x};
}
OP I V(int x) {
    return I{x, x, x, x, x, x, x, x};
}

OP std::uint32_t bits(I m) {
    return std::uint32_t(__builtin_ia32_movmskps256(F(m)));
}
OP bool any(I m) {
    return !__builtin_ia32_ptestz256(Q(m), Q(m));
}
// The blend looks at sign bits and takes its second operand where they are set, hence b before a.
OP I sel(I m, I a, I b) {
    return I(__builtin_ia32_blendvps256(F(b), F(a), F(m)));
}

OP F minn(F a, F b) {
    return __builtin_ia32_minps256(a, b);
}
OP F maxn(F a, F b) {
    return __builtin_ia32_maxps256(a, b);
}
// minn already yields b for a NaN in a, so only a NaN in b needs the blend back to a.
OP F minf(F a, F b) {
    return __builtin_ia32_blendvps256(a, minn(a, b), F(b == b));
}
OP F maxf(F a, F b) {
    return __builtin_ia32_blendvps256(a, maxn(a, b), F(b == b));
}
OP F sqrt(F x) {
    return __builtin_ia32_sqrtps256(x);
}
template <int kMode>
OP F rounded(F x) {
    return __builtin_ia32_roundps256(x, kMode);
}
OP I truncate(F x) {
    return __builtin_ia32_cvttps2dq256(x);
}
OP F fromhalf(Half x) {
    return __builtin_ia32_vcvtph2ps256(x);
}
OP Half tohalf(F x) {
    return __builtin_ia32_vcvtps2ph256(x, 0);
}

OP F gatherf(const char* base, I offset, I m) {
    return __builtin_ia32_gathersiv8sf(F{}, reinterpret_cast<const float*>(base), offset, F(m), 1);
}
OP I gatheri(const char* base, I offset, I m) {
    return __builtin_ia32_gathersiv8si(I{}, reinterpret_cast<const int*>(base), offset, m, 1);
}

#endif

// These casts keep the bits and convert nothing.
OP F sel(I m, F a, F b) {
    return F(sel(m, I(a), I(b)));
}

} // namespace
