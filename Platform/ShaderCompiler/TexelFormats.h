/*
 * Decodes texels from memory into four registers of eight lanes, one register for each component.
 * WithFormat turns a format number known at run time into a template argument, and LayoutOf
 * describes that format at compile time. DecodeTexels fetches 32-bit words from the source it is
 * given, GatheredWords for scattered texels or AdjacentWords for two runs of four, and takes the
 * components out of them. A new format needs a number in the enum, a case in LayoutOf and one in
 * WithFormat, and a branch in DecodeTexels if its components are unequal.
 */
#pragma once

#include "Platform/ShaderCompiler/LaneMath.h"

namespace Platform::Shaders {

/// The numbers of DXGI_FORMAT that shaders read and write.
enum class TexelFormat : std::uint16_t {
    Unknown = 0,
    RGBA32Typeless = 1,
    RGBA32Float = 2,
    RGBA32Uint = 3,
    RGBA32Sint = 4,
    RGB32Typeless = 5,
    RGB32Float = 6,
    RGB32Uint = 7,
    RGB32Sint = 8,
    RGBA16Float = 10,
    RGBA16Unorm = 11,
    RGBA16Uint = 12,
    RGBA16Snorm = 13,
    RGBA16Sint = 14,
    RG32Typeless = 15,
    RG32Float = 16,
    RG32Uint = 17,
    RG32Sint = 18,
    RGB10A2Unorm = 24,
    RGB10A2Uint = 25,
    RG11B10Float = 26,
    RGBA8Unorm = 28,
    RGBA8Srgb = 29,
    RGBA8Uint = 30,
    RGBA8Snorm = 31,
    RGBA8Sint = 32,
    RG16Float = 34,
    RG16Unorm = 35,
    RG16Uint = 36,
    RG16Snorm = 37,
    RG16Sint = 38,
    R32Typeless = 39,
    D32Float = 40,
    R32Float = 41,
    R32Uint = 42,
    R32Sint = 43,
    RG8Unorm = 49,
    RG8Uint = 50,
    RG8Snorm = 51,
    RG8Sint = 52,
    R16Float = 54,
    D16Unorm = 55,
    R16Unorm = 56,
    R16Uint = 57,
    R16Snorm = 58,
    R16Sint = 59,
    R8Unorm = 61,
    R8Uint = 62,
    R8Snorm = 63,
    R8Sint = 64,
    A8Unorm = 65,
    BGRA8Unorm = 87,
    BGRX8Unorm = 88,
    BGRA8Srgb = 91,
    BGRX8Srgb = 93,
};

// Selects the conversion in DecodeTexels: the first four kinds end as floats, while Uint and Sint
// keep integer bits, Sint with its sign extended.
enum class ComponentKind : std::uint8_t { Float, Half, Unorm, Snorm, Uint, Sint };

/// How a texel of equal components is stored. Formats with unequal ones have Bits 0.
struct TexelLayout {
    std::uint8_t Bits, Components; // of one component
    ComponentKind Kind;
    std::uint8_t Bytes; // of a texel
};

constexpr TexelLayout LayoutOf(TexelFormat format) {
    using enum TexelFormat;
    using enum ComponentKind;
    switch (format) {
    case RGBA32Float:
        return {32, 4, Float, 16};
    // Typeless and signed integers of 32 bits share Uint: a full word has no sign to extend, so
    // its bits pass through unchanged.
    case RGBA32Typeless:
    case RGBA32Uint:
    case RGBA32Sint:
        return {32, 4, Uint, 16};
    case RGB32Float:
        return {32, 3, Float, 12};
    case RGB32Typeless:
    case RGB32Uint:
    case RGB32Sint:
        return {32, 3, Uint, 12};
    case RGBA16Float:
        return {16, 4, Half, 8};
    case RGBA16Unorm:
        return {16, 4, Unorm, 8};
    case RGBA16Uint:
        return {16, 4, Uint, 8};
    case RGBA16Snorm:
        return {16, 4, Snorm, 8};
    case RGBA16Sint:
        return {16, 4, Sint, 8};
    case RG32Float:
        return {32, 2, Float, 8};
    case RG32Typeless:
    case RG32Uint:
    case RG32Sint:
        return {32, 2, Uint, 8};
    case RGBA8Unorm:
        return {8, 4, Unorm, 4};
    case RGBA8Uint:
        return {8, 4, Uint, 4};
    case RGBA8Snorm:
        return {8, 4, Snorm, 4};
    case RGBA8Sint:
        return {8, 4, Sint, 4};
    case RG16Float:
        return {16, 2, Half, 4};
    case RG16Unorm:
        return {16, 2, Unorm, 4};
    case RG16Uint:
        return {16, 2, Uint, 4};
    case RG16Snorm:
        return {16, 2, Snorm, 4};
    case RG16Sint:
        return {16, 2, Sint, 4};
    case D32Float:
    case R32Float:
        return {32, 1, Float, 4};
    case R32Typeless:
    case R32Uint:
    case R32Sint:
        return {32, 1, Uint, 4};
    case RG8Unorm:
        return {8, 2, Unorm, 2};
    case RG8Uint:
        return {8, 2, Uint, 2};
    case RG8Snorm:
        return {8, 2, Snorm, 2};
    case RG8Sint:
        return {8, 2, Sint, 2};
    case R16Float:
        return {16, 1, Half, 2};
    case D16Unorm:
    case R16Unorm:
        return {16, 1, Unorm, 2};
    case R16Uint:
        return {16, 1, Uint, 2};
    case R16Snorm:
        return {16, 1, Snorm, 2};
    case R16Sint:
        return {16, 1, Sint, 2};
    case R8Unorm:
        return {8, 1, Unorm, 1};
    case R8Uint:
        return {8, 1, Uint, 1};
    case R8Snorm:
        return {8, 1, Snorm, 1};
    case R8Sint:
        return {8, 1, Sint, 1};
    case RGB10A2Unorm:
    case RGB10A2Uint:
    case RG11B10Float:
    case RGBA8Srgb:
    case A8Unorm:
    case BGRA8Unorm:
    case BGRX8Unorm:
    case BGRA8Srgb:
    case BGRX8Srgb:
        // Kind means nothing here, as even RGB10A2Uint and RG11B10Float carry Unorm, so Bits has
        // to be tested first. Bytes still counts: it sends the single byte of A8Unorm through the
        // aligned read of GatherSmall.
        return {0, 4, Unorm, std::uint8_t(format == A8Unorm ? 1 : 4)};
    default:
        return {0, 0, Uint, 0};
    }
}

/// From the stored curve of sRGB to light: a polynomial that stays within half a step of eight bits.
inline Float8 SrgbToLinear(Float8 s) {
    return s * (s * (s * (s * (s * 0.7494645593f - 1.7751368360f) + 1.7676699786f) + 0.1953403622f) + 0.0664129442f);
}

/// The word that holds the texel of a small format, for texels that may end the resource: a texel of one or two bytes
/// is read through the aligned word around it, which never leaves the resource's last 4 bytes.
template <int kBytes>
inline Int8 GatherSmall(const std::byte* base, Int8 offset) {
    if constexpr (kBytes >= 4) {
        return GatherWords(base, offset);
    } else {
        // The base needn't be aligned, so its misalignment moves into the offsets. With a base 2
        // bytes past a word boundary and offset 5, shift is 2 and place is 7: the word at 4 is
        // read and moved right by 3 * 8 = 24 bits, which brings the wanted byte to the bottom.
        const auto shift = std::int32_t(reinterpret_cast<std::uintptr_t>(base) & 3);
        const Int8 place = offset + shift;
        const Int8 word = GatherWords(base - shift, place & ~3);
        // Bytes of neighbouring texels can remain above the wanted ones, so the caller has to
        // mask. A two-byte texel must begin at an even address, because from place 3 its second
        // byte would lie in the next word.
        return Int8(_mm256_srlv_epi32(Raw(word), Raw((place & 3) * 8)));
    }
}

/// The 32-bit words that eight texels consist of, wherever they lie.
template <int kBytes>
struct GatheredWords {
    const std::byte* Base;
    Int8 Offset;

    Int8 operator()(int word) const { return GatherSmall<kBytes>(Base, Offset + word * 4); }
};

/// The same for texels that lie side by side, four and four.
template <int kBytes>
struct AdjacentWords {
    // Upper fills lanes 0 to 3 and Lower lanes 4 to 7, and 4 * kBytes bytes are read from each.
    // Only texels of 4, 8 or 16 bytes fit, as any size but 4 and 8 is handled as 16.
    const std::byte *Upper, *Lower;

    Int8 operator()(int word) const {
        // Takes 16 bytes of each run, without need of alignment. The shuffles below work within
        // each half of a register, so the two runs don't mix.
        const auto load = [&](int place) {
            const auto at = [&](const std::byte* run) {
                return _mm_loadu_ps(reinterpret_cast<const float*>(run + place * 16));
            };
            return _mm256_insertf128_ps(_mm256_castps128_ps256(at(Upper)), at(Lower), 1);
        };
        if constexpr (kBytes == 4) return Int8(_mm256_castps_si256(load(0)));
        if constexpr (kBytes == 8) {
            // For each run, outer holds x0 y0 x1 y1 and inner x2 y2 x3 y3. The even places give
            // word 0, x0 x1 x2 x3, and the odd ones word 1.
            const __m256 outer = load(0), inner = load(1);
            return Int8(_mm256_castps_si256(word == 0 ? _mm256_shuffle_ps(outer, inner, 0b10'00'10'00)
                                                      : _mm256_shuffle_ps(outer, inner, 0b11'01'11'01)));
        }
        // Each register holds one whole texel of each run, so a word is one column of a 4 by 4
        // transposition. For word 2, unpackhi gives a2 b2 a3 b3 and c2 d2 c3 d3, whose low pairs
        // join to a2 b2 c2 d2.
        const __m256 a = load(0), b = load(1), c = load(2), d = load(3);
        const __m256 ab = word < 2 ? _mm256_unpacklo_ps(a, b) : _mm256_unpackhi_ps(a, b);
        const __m256 cd = word < 2 ? _mm256_unpacklo_ps(c, d) : _mm256_unpackhi_ps(c, d);
        return Int8(_mm256_castps_si256(word % 2 == 0 ? _mm256_shuffle_ps(ab, cd, 0b01'00'01'00)
                                                      : _mm256_shuffle_ps(ab, cd, 0b11'10'11'10)));
    }
};

/// Turns four components of each lane into a register for each component.
inline void TurnOver(const __m128 lanes[kLanes], Float8 out[4]) {
    // Lane i goes into the low half and lane i + 4 into the high one, because the steps below stay
    // within halves. That way out[0] gets the first components of lanes 0 to 7 in order.
    const auto join = [lanes](int i) {
        return _mm256_insertf128_ps(_mm256_castps128_ps256(lanes[i]), lanes[i + 4], 1);
    };
    const __m256 a = join(0), b = join(1), c = join(2), d = join(3);
    const __m256 lowAB = _mm256_unpacklo_ps(a, b), lowCD = _mm256_unpacklo_ps(c, d);
    const __m256 highAB = _mm256_unpackhi_ps(a, b), highCD = _mm256_unpackhi_ps(c, d);
    out[0] = Float8(_mm256_shuffle_ps(lowAB, lowCD, 0b01'00'01'00));
    out[1] = Float8(_mm256_shuffle_ps(lowAB, lowCD, 0b11'10'11'10));
    out[2] = Float8(_mm256_shuffle_ps(highAB, highCD, 0b01'00'01'00));
    out[3] = Float8(_mm256_shuffle_ps(highAB, highCD, 0b11'10'11'10));
}

/// Whether offsets are those of two runs of four neighbours, as in a row of threads or a block of pixels.
template <int kBytes>
inline bool AreAdjacent(Int8 offset) {
    const Int8 first = Int8(_mm256_shuffle_epi32(Raw(offset), 0));
    // Each run is measured from its own first lane, so with 4 bytes the offsets 100 104 108 112
    // and 500 504 508 512 pass, wherever the second run lies. One repeated, skipped or reversed
    // offset fails the whole test.
    return Bits(offset - first == Int8{0, 1, 2, 3, 0, 1, 2, 3} * kBytes) == 0xFF;
}

/// Eight texels, each in its lane; integers as their bits. Components that the format lacks read as 0, 0, 0, 1.
template <TexelFormat kFormat, typename Words>
inline void DecodeTexels(const Words& words, Float8 out[4]) {
    using enum TexelFormat;
    constexpr TexelLayout kLayout = LayoutOf(kFormat);
    constexpr bool kIntegers = kLayout.Kind == ComponentKind::Uint || kLayout.Kind == ComponentKind::Sint;
    const auto byteOf = [](Int8 word, int shift) { return ToFloat((word >> shift) & 255) * (1 / 255.0f); };

    if constexpr (kLayout.Bits) {
        constexpr int kPerWord = 32 / kLayout.Bits;
        // A shift by 32 isn't allowed, so 32 bits take -1 instead; the % 32 keeps the count valid
        // in the arm that isn't chosen.
        constexpr std::int32_t kMask = kLayout.Bits == 32 ? -1 : (1 << (kLayout.Bits % 32)) - 1;
        Int8 word = {};
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
            if (i >= kLayout.Components) {
                // An integer format needs the bits of the integer 1 in its fourth component, which
                // differ from those of 1.0f.
                out[i] = i < 3 ? Float8{} : kIntegers ? AsFloat(Splat(1)) : Splat(1.0f);
                continue;
            }
            // Fetches a word only when the last one is used up: with 16 bits, components 0 and 1
            // come from word 0, and 2 and 3 from word 1, at shifts 0 and 16.
            if (i % kPerWord == 0) word = words(i / kPerWord);
            const int shift = i % kPerWord * kLayout.Bits;
            const Int8 plain = Int8(_mm256_srli_epi32(Raw(word), shift)) & kMask;
            // Moves the component to the top of the lane and back, which copies its sign
            // downwards: 0xFE of 8 bits becomes 0xFE000000, then -2.
            const Int8 extended = (plain << (32 - kLayout.Bits)) >> (32 - kLayout.Bits);
            // Unorm divides by the full mask, so 255 gives 1. Snorm divides 8 bits by 127, so -128
            // would give about -1.008; Max holds it at -1, the value of -127.
            if constexpr (kLayout.Kind == ComponentKind::Float)
                out[i] = AsFloat(word);
            else if constexpr (kLayout.Kind == ComponentKind::Half)
                out[i] = HalfToFloat(Narrow(plain));
            else if constexpr (kLayout.Kind == ComponentKind::Unorm)
                out[i] = ToFloat(plain) * (1.0f / float(kMask));
            else if constexpr (kLayout.Kind == ComponentKind::Snorm)
                out[i] = Max(ToFloat(extended) * (1.0f / float(kMask >> 1)), Splat(-1.0f));
            else
                out[i] = AsFloat(kLayout.Kind == ComponentKind::Sint ? extended : plain);
        }
    } else if constexpr (kFormat == RGBA8Srgb || kFormat == BGRA8Srgb || kFormat == BGRX8Srgb ||
                         kFormat == BGRA8Unorm || kFormat == BGRX8Unorm) {
        // In the swapped orders blue is the lowest byte, so red, with i = 0, is taken from bit 8 *
        // 2 = 16.
        constexpr bool kSwapped = kFormat != RGBA8Srgb, kOpaque = kFormat == BGRX8Srgb || kFormat == BGRX8Unorm;
        const Int8 word = words(0);
        for (int i = 0; i < 3; ++i) {
            const Float8 value = byteOf(word, 8 * (kSwapped ? 2 - i : i));
            out[i] = kFormat == BGRA8Unorm || kFormat == BGRX8Unorm ? value : SrgbToLinear(value);
        }
        // Alpha is stored without the curve, so it doesn't pass through SrgbToLinear. Opaque
        // formats ignore their top byte.
        out[3] = kOpaque ? Splat(1.0f) : byteOf(word, 24);
    } else if constexpr (kFormat == RGB10A2Unorm || kFormat == RGB10A2Uint) {
        const Int8 word = words(0);
        for (int i = 0; i < 4; ++i) {
            const Int8 value = (word >> (10 * i)) & (i < 3 ? 1023 : 3);
            out[i] = kFormat == RGB10A2Uint ? AsFloat(value) : ToFloat(value) * (i < 3 ? 1 / 1023.0f : 1 / 3.0f);
        }
    } else if constexpr (kFormat == RG11B10Float) {
        // The bits of halves without their sign and with a shorter end.
        const Int8 word = words(0);
        // Red and green have 6 fraction bits where a half has 10, hence << 4; blue has 5, hence <<
        // 5. For 1.0, red's 0x3C0 and blue's 0x1E0 both become 0x3C00.
        out[0] = HalfToFloat(Narrow((word & 0x7FF) << 4));
        out[1] = HalfToFloat(Narrow(((word >> 11) & 0x7FF) << 4));
        out[2] = HalfToFloat(Narrow(((word >> 22) & 0x3FF) << 5));
        out[3] = Splat(1.0f);
    } else if constexpr (kFormat == A8Unorm) {
        out[0] = out[1] = out[2] = Float8{};
        // The mask is needed because the word can hold bytes of other texels above the lowest.
        out[3] = ToFloat(words(0) & 255) * (1 / 255.0f);
    } else {
        // For Unknown the fourth component is 0 as well, and words isn't called, so no memory is
        // read.
        out[0] = out[1] = out[2] = out[3] = Float8{};
    }
}

template <TexelFormat kFormat>
inline void ReadTexels(const std::byte* base, Int8 offset, Float8 out[4]) {
    // Suits any offsets, since each lane reads its own words; the texels needn't be neighbours.
    DecodeTexels<kFormat>(GatheredWords<LayoutOf(kFormat).Bytes>{base, offset}, out);
}

/// Calls a function template with the format as a constant.
template <typename Function>
inline decltype(auto) WithFormat(std::uint16_t format, Function&& function) {
    using enum TexelFormat;
    // The function is compiled once for each case, and all of these instances must return the same
    // type, as decltype(auto) deduces a single one.
    switch (TexelFormat(format)) {
#define FORMAT(name)                                                                                                   \
    case name:                                                                                                         \
        return function.template operator()<name>();
        FORMAT(RGBA32Typeless)
        FORMAT(RGBA32Float)
        FORMAT(RGBA32Uint)
        FORMAT(RGBA32Sint)
        FORMAT(RGB32Typeless)
        FORMAT(RGB32Float)
        FORMAT(RGB32Uint)
        FORMAT(RGB32Sint)
        FORMAT(RGBA16Float)
        FORMAT(RGBA16Unorm)
        FORMAT(RGBA16Uint)
        FORMAT(RGBA16Snorm)
        FORMAT(RGBA16Sint)
        FORMAT(RG32Typeless)
        FORMAT(RG32Float)
        FORMAT(RG32Uint)
        FORMAT(RG32Sint)
        FORMAT(RGB10A2Unorm)
        FORMAT(RGB10A2Uint)
        FORMAT(RG11B10Float)
        FORMAT(RGBA8Unorm)
        FORMAT(RGBA8Srgb)
        FORMAT(RGBA8Uint)
        FORMAT(RGBA8Snorm)
        FORMAT(RGBA8Sint)
        FORMAT(RG16Float)
        FORMAT(RG16Unorm)
        FORMAT(RG16Uint)
        FORMAT(RG16Snorm)
        FORMAT(RG16Sint)
        FORMAT(R32Typeless)
        FORMAT(D32Float)
        FORMAT(R32Float)
        FORMAT(R32Uint)
        FORMAT(R32Sint)
        FORMAT(RG8Unorm)
        FORMAT(RG8Uint)
        FORMAT(RG8Snorm)
        FORMAT(RG8Sint)
        FORMAT(R16Float)
        FORMAT(D16Unorm)
        FORMAT(R16Unorm)
        FORMAT(R16Uint)
        FORMAT(R16Snorm)
        FORMAT(R16Sint)
        FORMAT(R8Unorm)
        FORMAT(R8Uint)
        FORMAT(R8Snorm)
        FORMAT(R8Sint)
        FORMAT(A8Unorm)
        FORMAT(BGRA8Unorm)
        FORMAT(BGRX8Unorm)
        FORMAT(BGRA8Srgb)
        FORMAT(BGRX8Srgb)
#undef FORMAT
    default:
        // A number without a case above, such as 9, runs as Unknown, for which DecodeTexels gives
        // zeros.
        return function.template operator()<Unknown>();
    }
}

} // namespace Platform::Shaders
