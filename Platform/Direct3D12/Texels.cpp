/*
 * Describes the texel formats in a table and writes colours into render targets, a block of 4 x 2
 * texels at a time. GetBlockWriter picks one function for a format and a blend rule; in it a
 * packer turns eight lanes per component into texels, and when the rule blends or leaves out
 * components, the target is first read back through the same packer. Colours travel as float lanes
 * throughout, and integer formats carry their raw bits in them, so those lanes mustn't go through
 * float arithmetic. EncodeTexel reuses the writers for a single texel.
 */
#include "Platform/Direct3D12/Texels.h"

#include "Platform/Direct3D12/Lanes.h"

#include <array>
#include <cmath>
#include <cstring>

namespace SoftwareDevice {

namespace {

// ---- Facts -------------------------------------------------------------------------------------------------------

constexpr std::array<FormatFacts, 100> MakeFacts() {
    using enum ComponentKind;
    // One hundred entries reach just to DXGI_FORMAT_BC7_UNORM_SRGB, which is 99. Formats not
    // listed below keep the defaults of FormatFacts.
    std::array<FormatFacts, 100> t;
    const auto add = [&](DXGI_FORMAT format, UINT8 bytes, UINT8 components, ComponentKind kind, bool target,
                         DXGI_FORMAT family,
                         bool srgb = false) { t[format] = {bytes, components, 1, kind, srgb, target, family}; };
    // Compressed blocks measure 4 x 4 texels, bytes counts a whole block, and none can be a render
    // target. The typeless ones are marked Unorm here, unlike the typeless formats given to add.
    const auto block = [&](DXGI_FORMAT format, UINT8 bytes, UINT8 components, DXGI_FORMAT family, bool srgb = false) {
        t[format] = {bytes, components, 4, Unorm, srgb, false, family};
    };

    // f is the family of the formats that follow: the typeless one, which all of its relatives
    // name, so that comparing families tells whether two formats belong together. R11G11B10 has no
    // typeless form and is its own family.
    DXGI_FORMAT f = DXGI_FORMAT_R32G32B32A32_TYPELESS;
    add(f, 16, 4, None, false, f);
    add(DXGI_FORMAT_R32G32B32A32_FLOAT, 16, 4, Float, true, f);
    add(DXGI_FORMAT_R32G32B32A32_UINT, 16, 4, Uint, true, f);
    add(DXGI_FORMAT_R32G32B32A32_SINT, 16, 4, Sint, true, f);
    f = DXGI_FORMAT_R32G32B32_TYPELESS;
    add(f, 12, 3, None, false, f);
    add(DXGI_FORMAT_R32G32B32_FLOAT, 12, 3, Float, false, f);
    add(DXGI_FORMAT_R32G32B32_UINT, 12, 3, Uint, false, f);
    add(DXGI_FORMAT_R32G32B32_SINT, 12, 3, Sint, false, f);
    f = DXGI_FORMAT_R16G16B16A16_TYPELESS;
    add(f, 8, 4, None, false, f);
    add(DXGI_FORMAT_R16G16B16A16_FLOAT, 8, 4, Float, true, f);
    add(DXGI_FORMAT_R16G16B16A16_UNORM, 8, 4, Unorm, true, f);
    add(DXGI_FORMAT_R16G16B16A16_UINT, 8, 4, Uint, true, f);
    add(DXGI_FORMAT_R16G16B16A16_SNORM, 8, 4, Snorm, false, f);
    add(DXGI_FORMAT_R16G16B16A16_SINT, 8, 4, Sint, true, f);
    f = DXGI_FORMAT_R32G32_TYPELESS;
    add(f, 8, 2, None, false, f);
    add(DXGI_FORMAT_R32G32_FLOAT, 8, 2, Float, true, f);
    add(DXGI_FORMAT_R32G32_UINT, 8, 2, Uint, true, f);
    add(DXGI_FORMAT_R32G32_SINT, 8, 2, Sint, true, f);
    f = DXGI_FORMAT_R10G10B10A2_TYPELESS;
    add(f, 4, 4, None, false, f);
    add(DXGI_FORMAT_R10G10B10A2_UNORM, 4, 4, Unorm, true, f);
    f = DXGI_FORMAT_R11G11B10_FLOAT;
    add(f, 4, 3, Float, true, f);
    f = DXGI_FORMAT_R8G8B8A8_TYPELESS;
    add(f, 4, 4, None, false, f);
    add(DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4, Unorm, true, f);
    add(DXGI_FORMAT_R8G8B8A8_UNORM_SRGB, 4, 4, Unorm, true, f, true);
    add(DXGI_FORMAT_R8G8B8A8_UINT, 4, 4, Uint, true, f);
    add(DXGI_FORMAT_R8G8B8A8_SNORM, 4, 4, Snorm, false, f);
    add(DXGI_FORMAT_R8G8B8A8_SINT, 4, 4, Sint, true, f);
    f = DXGI_FORMAT_R16G16_TYPELESS;
    add(f, 4, 2, None, false, f);
    add(DXGI_FORMAT_R16G16_FLOAT, 4, 2, Float, true, f);
    add(DXGI_FORMAT_R16G16_UNORM, 4, 2, Unorm, true, f);
    add(DXGI_FORMAT_R16G16_UINT, 4, 2, Uint, true, f);
    add(DXGI_FORMAT_R16G16_SNORM, 4, 2, Snorm, false, f);
    add(DXGI_FORMAT_R16G16_SINT, 4, 2, Sint, true, f);
    f = DXGI_FORMAT_R32_TYPELESS;
    add(f, 4, 1, None, false, f);
    add(DXGI_FORMAT_D32_FLOAT, 4, 1, Float, false, f);
    add(DXGI_FORMAT_R32_FLOAT, 4, 1, Float, true, f);
    add(DXGI_FORMAT_R32_UINT, 4, 1, Uint, true, f);
    add(DXGI_FORMAT_R32_SINT, 4, 1, Sint, true, f);
    f = DXGI_FORMAT_R8G8_TYPELESS;
    add(f, 2, 2, None, false, f);
    add(DXGI_FORMAT_R8G8_UNORM, 2, 2, Unorm, true, f);
    add(DXGI_FORMAT_R8G8_UINT, 2, 2, Uint, true, f);
    add(DXGI_FORMAT_R8G8_SNORM, 2, 2, Snorm, false, f);
    add(DXGI_FORMAT_R8G8_SINT, 2, 2, Sint, true, f);
    f = DXGI_FORMAT_R16_TYPELESS;
    add(f, 2, 1, None, false, f);
    add(DXGI_FORMAT_R16_FLOAT, 2, 1, Float, true, f);
    add(DXGI_FORMAT_R16_UNORM, 2, 1, Unorm, true, f);
    add(DXGI_FORMAT_R16_UINT, 2, 1, Uint, true, f);
    add(DXGI_FORMAT_R16_SNORM, 2, 1, Snorm, false, f);
    add(DXGI_FORMAT_R16_SINT, 2, 1, Sint, true, f);
    f = DXGI_FORMAT_R8_TYPELESS;
    add(f, 1, 1, None, false, f);
    add(DXGI_FORMAT_R8_UNORM, 1, 1, Unorm, true, f);
    add(DXGI_FORMAT_R8_UINT, 1, 1, Uint, true, f);
    add(DXGI_FORMAT_R8_SNORM, 1, 1, Snorm, false, f);
    add(DXGI_FORMAT_R8_SINT, 1, 1, Sint, true, f);
    f = DXGI_FORMAT_B8G8R8A8_TYPELESS;
    add(f, 4, 4, None, false, f);
    add(DXGI_FORMAT_B8G8R8A8_UNORM, 4, 4, Unorm, true, f);
    add(DXGI_FORMAT_B8G8R8A8_UNORM_SRGB, 4, 4, Unorm, true, f, true);
    // In DXGI's numbering the UNORM and the sRGB form come right after the typeless one: 70, 71
    // and 72 for BC1.
    for (const DXGI_FORMAT first : {DXGI_FORMAT_BC1_TYPELESS, DXGI_FORMAT_BC3_TYPELESS, DXGI_FORMAT_BC7_TYPELESS}) {
        const UINT8 bytes = first == DXGI_FORMAT_BC1_TYPELESS ? 8 : 16;
        block(first, bytes, 4, first);
        block(DXGI_FORMAT(first + 1), bytes, 4, first);
        block(DXGI_FORMAT(first + 2), bytes, 4, first, true);
    }
    block(DXGI_FORMAT_BC4_TYPELESS, 8, 1, DXGI_FORMAT_BC4_TYPELESS);
    block(DXGI_FORMAT_BC4_UNORM, 8, 1, DXGI_FORMAT_BC4_TYPELESS);
    block(DXGI_FORMAT_BC5_TYPELESS, 16, 2, DXGI_FORMAT_BC5_TYPELESS);
    block(DXGI_FORMAT_BC5_UNORM, 16, 2, DXGI_FORMAT_BC5_TYPELESS);
    return t;
}

constexpr std::array<FormatFacts, 100> kFacts = MakeFacts();

// ---- Packing eight colours ---------------------------------------------------------------------------------------
// A packer turns the colours of a 4 x 2 block into the target's texels and back. Store writes the marked lanes; the
// lower four lanes are the first row.

Int8 ToUnorm(Float8 v, float scale) {
    // Adding a half before cutting off rounds to nearest: 0.5 at scale 255 gives 127.5 + 0.5, so
    // 128.
    return (Int8)_mm256_cvttps_epi32(Raw(Saturate(v) * Splat(scale) + Splat(0.5f)));
}

float EncodeSrgb(float v) {
    return v <= 0.0031308f ? v * 12.92f : 1.055f * std::pow(v, 1 / 2.4f) - 0.055f;
}
float DecodeSrgb(float v) {
    return v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f);
}
template <float (*Curve)(float)>
Float8 ApplyCurve(Float8 v) {
    // Clamped first, as the curves are used for 0 to 1 here. The power function takes one lane at
    // a time, which makes sRGB targets dearer than plain ones.
    v = Saturate(v);
    for (int i = 0; i < 8; ++i) v[i] = Curve(v[i]);
    return v;
}

/// Texels of 1, 2 or 4 bytes: the packer gives each as an integer.
template <typename Packer, typename Texel>
struct Small {
    // Texels of four bytes are stored as two whole rows of 16 bytes. Lanes without a mark are
    // written back with what was read, so nothing else may write to the same block meanwhile.
    // Smaller texels go one by one and leave unmarked ones untouched.
    static void Store(std::byte* block, UINT pitch, const Float8 colour[4], Int8 mask) {
        Int8 texels = Packer::Pack(colour);
        if constexpr (sizeof(Texel) == 4) {
            auto* row0 = reinterpret_cast<__m128i*>(block);
            auto* row1 = reinterpret_cast<__m128i*>(block + pitch);
            if (SignBits(mask) != 0xFF) texels = Select(LoadTexels(block, pitch), texels, mask);
            _mm_storeu_si128(row0, _mm256_castsi256_si128(Raw(texels)));
            _mm_storeu_si128(row1, _mm256_extracti128_si256(Raw(texels), 1));
        } else {
            for (int i = 0; i < 8; ++i) {
                const Texel texel = Texel(texels[i]);
                if (mask[i]) std::memcpy(block + (i >> 2) * pitch + (i & 3) * sizeof(Texel), &texel, sizeof(Texel));
            }
        }
    }
    static void Load(const std::byte* block, UINT pitch, Float8 colour[4]) {
        Packer::Unpack(LoadTexels(block, pitch), colour);
    }
    static Int8 LoadTexels(const std::byte* block, UINT pitch) {
        if constexpr (sizeof(Texel) == 4) {
            return (Int8)_mm256_setr_m128i(_mm_loadu_si128(reinterpret_cast<const __m128i*>(block)),
                                           _mm_loadu_si128(reinterpret_cast<const __m128i*>(block + pitch)));
        } else {
            Int8 texels;
            for (int i = 0; i < 8; ++i) {
                Texel texel;
                std::memcpy(&texel, block + (i >> 2) * pitch + (i & 3) * sizeof(Texel), sizeof(Texel));
                texels[i] = texel;
            }
            return texels;
        }
    }
};

template <bool Bgra, bool Srgb>
struct PackRgba8 {
    // Only the places of red and blue differ: opaque red is 0xFF0000FF as RGBA and 0xFFFF0000 as
    // BGRA. Alpha never goes through the sRGB curve, neither in Pack nor in Unpack.
    static constexpr int kRed = Bgra ? 16 : 0, kBlue = Bgra ? 0 : 16;
    static Int8 Pack(const Float8 c[4]) {
        Float8 rgb[3] = {c[0], c[1], c[2]};
        if constexpr (Srgb)
            for (Float8& v : rgb) v = ApplyCurve<EncodeSrgb>(v);
        return ToUnorm(rgb[0], 255) << kRed | ToUnorm(rgb[1], 255) << 8 | ToUnorm(rgb[2], 255) << kBlue |
               ToUnorm(c[3], 255) << 24;
    }
    static void Unpack(Int8 t, Float8 c[4]) {
        const auto part = [&](int shift) { return ToFloat((t >> shift) & 255) * Splat(1 / 255.0f); };
        c[0] = part(kRed), c[1] = part(8), c[2] = part(kBlue), c[3] = part(24);
        // Decoding makes blending work on linear light.
        if constexpr (Srgb)
            for (int i = 0; i < 3; ++i) c[i] = ApplyCurve<DecodeSrgb>(c[i]);
    }
};

struct PackRgb10A2 {
    static Int8 Pack(const Float8 c[4]) {
        // Alpha has just two bits, so four steps: 0.5 is stored as 2 and read back as 0.667.
        return ToUnorm(c[0], 1023) | ToUnorm(c[1], 1023) << 10 | ToUnorm(c[2], 1023) << 20 | ToUnorm(c[3], 3) << 30;
    }
    static void Unpack(Int8 t, Float8 c[4]) {
        for (int i = 0; i < 3; ++i) c[i] = ToFloat((t >> (10 * i)) & 1023) * Splat(1 / 1023.0f);
        c[3] = ToFloat((t >> 30) & 3) * Splat(1 / 3.0f);
    }
};

/// Floats of five exponent bits without a sign.
struct PackR11G11B10 {
    static Int8 ToHalfBits(Float8 v) {
        // Negative values become 0, as the format can't hold them. The eight halves are widened to
        // one per 32-bit lane, where Shorten and the shifts can work on them.
        return (Int8)_mm256_cvtepu16_epi32(_mm256_cvtps_ph(Raw(Max(v, Splat(0.0f))), _MM_FROUND_TO_NEAREST_INT));
    }
    static Float8 FromHalfBits(Int8 v) {
        // Packing saturates to 16 bits, so each lane must already lie within 0 to 0xFFFF; callers
        // mask for that.
        return (Float8)_mm256_cvtph_ps(
            _mm_packus_epi32(_mm256_castsi256_si128(Raw(v)), _mm256_extracti128_si256(Raw(v), 1)));
    }
    /// Drops mantissa bits with rounding, without running over into infinity.
    static Int8 Shorten(Int8 half, int bits) {
        // Adding half of the last kept step rounds, and a carry into the exponent is right for
        // floats. The greatest finite half, 0x7BFF, would go to 0x7C07 >> 4 = 0x7C0, which is
        // infinity; it's held at 0x7BF. A half that was infinity already, 0x7C00, stays so.
        const Int8 rounded = (half + (1 << (bits - 1))) >> bits;
        const Int8 limit = Splat(0x7BFF >> bits);
        return Select(rounded, limit, (rounded > limit) & (half < 0x7C00));
    }
    static Int8 Pack(const Float8 c[4]) {
        // A half has ten mantissa bits. Red and green keep six and lose four, blue keeps five and
        // loses five.
        return Shorten(ToHalfBits(c[0]), 4) | Shorten(ToHalfBits(c[1]), 4) << 11 | Shorten(ToHalfBits(c[2]), 5) << 22;
    }
    static void Unpack(Int8 t, Float8 c[4]) {
        c[0] = FromHalfBits((t & 0x7FF) << 4);
        c[1] = FromHalfBits(((t >> 11) & 0x7FF) << 4);
        c[2] = FromHalfBits(((t >> 22) & 0x3FF) << 5);
        c[3] = Splat(1.0f);
    }
};

struct PackRg16F {
    static Int8 Pack(const Float8 c[4]) { return PackHalf(c[0]) | PackHalf(c[1]) << 16; }
    static Int8 PackHalf(Float8 v) {
        // Zero extension keeps the upper 16 bits clear, so that the second component can be joined
        // with a plain or. Signs survive here, unlike in PackR11G11B10.
        return (Int8)_mm256_cvtepu16_epi32(_mm256_cvtps_ph(Raw(v), _MM_FROUND_TO_NEAREST_INT));
    }
    static void Unpack(Int8 t, Float8 c[4]) {
        c[0] = PackR11G11B10::FromHalfBits(t & 0xFFFF);
        c[1] = PackR11G11B10::FromHalfBits((t >> 16) & 0xFFFF);
        // Components the format lacks read as 0 and alpha as 1, so blend factors taken from the
        // target's alpha still work.
        c[2] = Splat(0.0f), c[3] = Splat(1.0f);
    }
};

struct PackR16F {
    static Int8 Pack(const Float8 c[4]) { return PackRg16F::PackHalf(c[0]); }
    static void Unpack(Int8 t, Float8 c[4]) {
        c[0] = PackR11G11B10::FromHalfBits(t & 0xFFFF);
        c[1] = c[2] = Splat(0.0f), c[3] = Splat(1.0f);
    }
};

/// One to four normalised components of Bits bits each.
template <int Bits, int Count>
struct PackUnorm {
    static constexpr float kScale = float((1 << Bits) - 1);
    static Int8 Pack(const Float8 c[4]) {
        Int8 t = ToUnorm(c[0], kScale);
        for (int i = 1; i < Count; ++i) t |= ToUnorm(c[i], kScale) << (Bits * i);
        return t;
    }
    static void Unpack(Int8 t, Float8 c[4]) {
        // The shift runs only for components below Count; for 16 bits the third would already
        // shift by 32, too far for an int.
        for (int i = 0; i < 4; ++i)
            c[i] =
                i < Count ? ToFloat((t >> (Bits * i)) & ((1 << Bits) - 1)) * Splat(1 / kScale) : Splat(float(i == 3));
    }
};

/// Components whose bits go in as they are: integers, and single 32-bit floats.
template <int Bits, int Count>
struct PackBits {
    // Bits & 31 keeps the shift valid in the arm that isn't chosen when Bits is 32; the mask is
    // then all ones.
    static constexpr int kMask = Bits == 32 ? -1 : (1 << (Bits & 31)) - 1;
    static Int8 Pack(const Float8 c[4]) {
        // The low bits are kept and signs aren't restored on reading: -1 goes into eight bits as
        // 0xFF and comes back as 255. That's enough for a component left out by the write mask,
        // which is stored again with the same bits.
        Int8 t = AsInt(c[0]) & kMask;
        for (int i = 1; i < Count; ++i) t |= (AsInt(c[i]) & kMask) << (Bits * i);
        return t;
    }
    static void Unpack(Int8 t, Float8 c[4]) {
        for (int i = 0; i < 4; ++i) c[i] = i < Count ? AsFloat((t >> (Bits * i)) & kMask) : Splat(float(i == 3));
    }
};

/// Four 16-bit components.
template <bool Float>
struct Wide16 {
    static __m128i Narrow(Float8 v) {
        if constexpr (Float) return _mm256_cvtps_ph(Raw(v), _MM_FROUND_TO_NEAREST_INT);
        // Without this mask the saturating pack would turn -1 into 0 rather than 0xFFFF.
        const Int8 bits = AsInt(v) & 0xFFFF;
        return _mm_packus_epi32(_mm256_castsi256_si128(Raw(bits)), _mm256_extracti128_si256(Raw(bits), 1));
    }
    static void Store(std::byte* block, UINT pitch, const Float8 colour[4], Int8 mask) {
        const __m128i r = Narrow(colour[0]), g = Narrow(colour[1]), b = Narrow(colour[2]), a = Narrow(colour[3]);
        // Turns four lists of components into texels. The first step pairs r0 g0 r1 g1 and so on,
        // with lanes 0 to 3 in rg0 and ba0; the second joins the pairs to r0 g0 b0 a0, r1 g1 b1
        // a1. The four texels of a row fill 32 bytes.
        const __m128i rg0 = _mm_unpacklo_epi16(r, g), rg1 = _mm_unpackhi_epi16(r, g);
        const __m128i ba0 = _mm_unpacklo_epi16(b, a), ba1 = _mm_unpackhi_epi16(b, a);
        __m256i row0 = _mm256_setr_m128i(_mm_unpacklo_epi32(rg0, ba0), _mm_unpackhi_epi32(rg0, ba0));
        __m256i row1 = _mm256_setr_m128i(_mm_unpacklo_epi32(rg1, ba1), _mm_unpackhi_epi32(rg1, ba1));
        auto* to0 = reinterpret_cast<__m256i*>(block);
        auto* to1 = reinterpret_cast<__m256i*>(block + pitch);
        if (SignBits(mask) != 0xFF) {
            // Sign extension stretches each lane's mark over the eight bytes of its texel. The
            // blend looks at the top bit of every byte, so marks have to be all ones or all zeros.
            const __m256i mask0 = _mm256_cvtepi32_epi64(_mm256_castsi256_si128(Raw(mask)));
            const __m256i mask1 = _mm256_cvtepi32_epi64(_mm256_extracti128_si256(Raw(mask), 1));
            row0 = _mm256_blendv_epi8(_mm256_loadu_si256(to0), row0, mask0);
            row1 = _mm256_blendv_epi8(_mm256_loadu_si256(to1), row1, mask1);
        }
        _mm256_storeu_si256(to0, row0);
        _mm256_storeu_si256(to1, row1);
    }
    static void Load(const std::byte* block, UINT pitch, Float8 colour[4]) {
        for (int i = 0; i < 8; ++i) {
            const std::byte* texel = block + (i >> 2) * pitch + (i & 3) * 8;
            const __m128i bits = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(texel));
            // Integers are widened without sign and carried as bits, as in PackBits.
            const __m128 values = Float ? _mm_cvtph_ps(bits) : _mm_castsi128_ps(_mm_cvtepu16_epi32(bits));
            for (int c = 0; c < 4; ++c) colour[c][i] = values[c];
        }
    }
};

/// Two or four 32-bit components.
template <int Count>
struct Wide32 {
    static void Store(std::byte* block, UINT pitch, const Float8 colour[4], Int8 mask) {
        for (int i = 0; i < 8; ++i) {
            if (!mask[i]) continue;
            const float texel[4] = {colour[0][i], colour[1][i], colour[2][i], colour[3][i]};
            std::memcpy(block + (i >> 2) * pitch + (i & 3) * 4 * Count, texel, 4 * Count);
        }
    }
    static void Load(const std::byte* block, UINT pitch, Float8 colour[4]) {
        for (int i = 0; i < 8; ++i) {
            // With two components, blue stays 0 and alpha 1.
            float texel[4] = {0, 0, 0, 1};
            std::memcpy(texel, block + (i >> 2) * pitch + (i & 3) * 4 * Count, 4 * Count);
            for (int c = 0; c < 4; ++c) colour[c][i] = texel[c];
        }
    }
};

// ---- Blending ----------------------------------------------------------------------------------------------------

Float8 Factor(D3D12_BLEND blend, int component, const Float8 source[4], const Float8 target[4], const float factor[4]) {
    // Component 3 is alpha, so the colour cases give alpha there. factor is read just for the two
    // blend-factor cases.
    const Float8 one = Splat(1.0f);
    switch (blend) {
    case D3D12_BLEND_ZERO:
        return Splat(0.0f);
    case D3D12_BLEND_SRC_COLOR:
        return source[component];
    case D3D12_BLEND_INV_SRC_COLOR:
        return one - source[component];
    case D3D12_BLEND_SRC_ALPHA:
        return source[3];
    case D3D12_BLEND_INV_SRC_ALPHA:
        return one - source[3];
    case D3D12_BLEND_DEST_ALPHA:
        return target[3];
    case D3D12_BLEND_INV_DEST_ALPHA:
        return one - target[3];
    case D3D12_BLEND_DEST_COLOR:
        return target[component];
    case D3D12_BLEND_INV_DEST_COLOR:
        return one - target[component];
    case D3D12_BLEND_SRC_ALPHA_SAT:
        // Limits what is added to the room left in the target: source alpha 0.75 over target alpha
        // 0.5 gives 0.5.
        return component == 3 ? one : Min(source[3], one - target[3]);
    case D3D12_BLEND_BLEND_FACTOR:
        return Splat(factor[component]);
    case D3D12_BLEND_INV_BLEND_FACTOR:
        return one - Splat(factor[component]);
    default:
        return one;
    }
}

Float8 Combine(D3D12_BLEND_OP operation, Float8 source, Float8 sourceFactor, Float8 target, Float8 targetFactor) {
    switch (operation) {
    case D3D12_BLEND_OP_SUBTRACT:
        return source * sourceFactor - target * targetFactor;
    case D3D12_BLEND_OP_REV_SUBTRACT:
        return target * targetFactor - source * sourceFactor;
    case D3D12_BLEND_OP_MIN:
        // Minimum and maximum ignore the factors, as Direct3D lays down.
        return Min(source, target);
    case D3D12_BLEND_OP_MAX:
        return Max(source, target);
    default:
        // Usual transparency: source 0.8 with alpha 0.25 over 0.4 gives 0.8 * 0.25 + 0.4 * 0.75 =
        // 0.5.
        return source * sourceFactor + target * targetFactor;
    }
}

// Takes the rule and the factor only to have the same signature as WriteBlended, so that one
// BlockWriter can point to either.
template <typename Packer>
void WritePlain(std::byte* block, UINT pitch, const Float8 colour[4], Int8 mask, const BlendRule&, const float*) {
    Packer::Store(block, pitch, colour, mask);
}

/// Normalised targets blend with the colour as it can be stored.
template <typename Packer, bool Normalised>
void WriteBlended(std::byte* block, UINT pitch, const Float8 colour[4], Int8 mask, const BlendRule& rule,
                  const float* factor) {
    Float8 source[4], target[4], result[4];
    // Clamping has to come before the factors: an alpha of 2 would make the inverse factor -1.
    // Without blending the packer clamps by itself.
    for (int i = 0; i < 4; ++i) source[i] = Normalised && rule.Enabled ? Saturate(colour[i]) : colour[i];
    // Needed even without blending, since components outside the write mask keep the target's
    // value.
    Packer::Load(block, pitch, target);
    for (int i = 0; i < 4; ++i) {
        if (!(rule.WriteMask >> i & 1)) {
            result[i] = target[i];
        } else if (!rule.Enabled) {
            result[i] = source[i];
        } else {
            const bool alpha = i == 3;
            const D3D12_BLEND from = alpha ? rule.SourceAlpha : rule.SourceColour;
            const D3D12_BLEND to = alpha ? rule.DestinationAlpha : rule.DestinationColour;
            result[i] =
                Combine(alpha ? rule.AlphaOperation : rule.ColourOperation, source[i],
                        Factor(from, i, source, target, factor), target[i], Factor(to, i, source, target, factor));
        }
    }
    Packer::Store(block, pitch, result, mask);
}

template <typename Packer, bool Normalised = false>
BlockWriter Choose(const BlendRule& rule) {
    // The plain writer fits only when all four components are written and nothing blends; then the
    // target's colours needn't be unpacked.
    return rule.Enabled || rule.WriteMask != 15 ? WriteBlended<Packer, Normalised> : WritePlain<Packer>;
}

} // namespace

const FormatFacts& GetFormatFacts(DXGI_FORMAT format) {
    // The cast makes negative values huge, so whatever lies outside the table gets entry 0,
    // DXGI_FORMAT_UNKNOWN.
    return kFacts[UINT(format) < kFacts.size() ? UINT(format) : 0];
}

DXGI_FORMAT GetStoredFormat(DXGI_FORMAT format) {
    const FormatFacts& facts = GetFormatFacts(format);
    // Block-compressed formats count as stored in eight-bit RGBA, BC4 and BC5 included, with sRGB
    // kept.
    if (facts.BlockSize == 1) return format;
    return facts.Srgb ? DXGI_FORMAT_R8G8B8A8_UNORM_SRGB : DXGI_FORMAT_R8G8B8A8_UNORM;
}

UINT GetStoredBytes(DXGI_FORMAT format) {
    return GetFormatFacts(GetStoredFormat(format)).Bytes;
}

// The result is null for formats without a case, such as typeless and SNORM ones, so it has to be
// checked. Signed and unsigned integers share a writer because their bits are copied untouched.
// The template argument true marks normalised formats, whose sources are clamped before blending.
BlockWriter GetBlockWriter(DXGI_FORMAT format, const BlendRule& rule) {
    switch (format) {
    case DXGI_FORMAT_R8G8B8A8_UNORM:
        return Choose<Small<PackRgba8<false, false>, UINT>, true>(rule);
    case DXGI_FORMAT_R8G8B8A8_UNORM_SRGB:
        return Choose<Small<PackRgba8<false, true>, UINT>, true>(rule);
    case DXGI_FORMAT_B8G8R8A8_UNORM:
        return Choose<Small<PackRgba8<true, false>, UINT>, true>(rule);
    case DXGI_FORMAT_B8G8R8A8_UNORM_SRGB:
        return Choose<Small<PackRgba8<true, true>, UINT>, true>(rule);
    case DXGI_FORMAT_R10G10B10A2_UNORM:
        return Choose<Small<PackRgb10A2, UINT>, true>(rule);
    case DXGI_FORMAT_R11G11B10_FLOAT:
        return Choose<Small<PackR11G11B10, UINT>>(rule);
    case DXGI_FORMAT_R16G16B16A16_FLOAT:
        return Choose<Wide16<true>>(rule);
    case DXGI_FORMAT_R16G16B16A16_UINT:
    case DXGI_FORMAT_R16G16B16A16_SINT:
        return Choose<Wide16<false>>(rule);
    case DXGI_FORMAT_R32G32B32A32_FLOAT:
    case DXGI_FORMAT_R32G32B32A32_UINT:
    case DXGI_FORMAT_R32G32B32A32_SINT:
        return Choose<Wide32<4>>(rule);
    case DXGI_FORMAT_R32G32_FLOAT:
    case DXGI_FORMAT_R32G32_UINT:
    case DXGI_FORMAT_R32G32_SINT:
        return Choose<Wide32<2>>(rule);
    case DXGI_FORMAT_R16G16_FLOAT:
        return Choose<Small<PackRg16F, UINT>>(rule);
    case DXGI_FORMAT_R16G16_UNORM:
        return Choose<Small<PackUnorm<16, 2>, UINT>, true>(rule);
    case DXGI_FORMAT_R32_FLOAT:
    case DXGI_FORMAT_D32_FLOAT:
    case DXGI_FORMAT_R32_UINT:
    case DXGI_FORMAT_R32_SINT:
        return Choose<Small<PackBits<32, 1>, UINT>>(rule);
    case DXGI_FORMAT_R8G8B8A8_UINT:
    case DXGI_FORMAT_R8G8B8A8_SINT:
        return Choose<Small<PackBits<8, 4>, UINT>>(rule);
    case DXGI_FORMAT_R16G16_UINT:
    case DXGI_FORMAT_R16G16_SINT:
        return Choose<Small<PackBits<16, 2>, UINT>>(rule);
    case DXGI_FORMAT_R16_FLOAT:
        return Choose<Small<PackR16F, UINT16>>(rule);
    case DXGI_FORMAT_R16_UNORM:
        return Choose<Small<PackUnorm<16, 1>, UINT16>, true>(rule);
    case DXGI_FORMAT_R8G8_UNORM:
        return Choose<Small<PackUnorm<8, 2>, UINT16>, true>(rule);
    case DXGI_FORMAT_R16_UINT:
    case DXGI_FORMAT_R16_SINT:
        return Choose<Small<PackBits<16, 1>, UINT16>>(rule);
    case DXGI_FORMAT_R8G8_UINT:
    case DXGI_FORMAT_R8G8_SINT:
        return Choose<Small<PackBits<8, 2>, UINT16>>(rule);
    case DXGI_FORMAT_R8_UNORM:
        return Choose<Small<PackUnorm<8, 1>, UINT8>, true>(rule);
    case DXGI_FORMAT_R8_UINT:
    case DXGI_FORMAT_R8_SINT:
        return Choose<Small<PackBits<8, 1>, UINT8>>(rule);
    default:
        return nullptr;
    }
}

// bits holds floats for float and normalised formats, such as 0x3F800000 for 1.0, and plain
// integers for integer ones. texel needs room for the format's bytes, up to 16, and stays
// untouched when the format has no writer.
void EncodeTexel(DXGI_FORMAT format, const UINT bits[4], std::byte* texel) {
    const BlendRule plain;
    const BlockWriter write = GetBlockWriter(format, plain);
    if (!write) return;
    Float8 colour[4];
    for (int i = 0; i < 4; ++i) colour[i] = AsFloat(Splat(int(bits[i])));
    // Two rows of 64 bytes: four texels of the widest format, 16 bytes each. All eight come out
    // alike, so the first is enough.
    alignas(32) std::byte block[128] = {};
    write(block, 64, colour, Splat(-1), plain, nullptr);
    std::memcpy(texel, block, GetFormatFacts(format).Bytes);
}

} // namespace SoftwareDevice
