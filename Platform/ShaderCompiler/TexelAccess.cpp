/*
 * Reads, writes and atomically changes the texels of a ResourceView for eight lanes at once.
 * WithFormat turns the format known at run time into a template parameter, so that each format
 * gets its own conversion code. Reads and full writes first try whether the lanes form two runs of
 * four neighbours, which can be moved in whole registers, and otherwise gather or go lane by lane.
 * Lanes that lie outside read as zero, and their writes are dropped. FetchTexels2D is a shortcut
 * in front of FetchTexels for plain pictures.
 */
#include "Platform/ShaderCompiler/TexelFormats.h"
#include "Platform/ShaderCompiler/Texturing.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>

namespace Platform::Shaders {
namespace {

/// The address of one lane's texel, or null when it lies outside.
std::byte* TexelOf(const ResourceView& view, const TexelPlace& place, int lane, std::uint32_t bytes) {
    // Without a sign, a negative coordinate becomes a huge one, so a single upper bound rejects
    // both sides.
    const auto x = std::uint32_t(place.X[lane]), y = std::uint32_t(place.Y[lane]), z = std::uint32_t(place.Z[lane]);
    // x + 1 wraps to 0 for 0xFFFFFFFF, so that index is ruled out by itself. With 4 bytes a texel
    // and a size of 10, index 1 ends at byte 8 and passes, while index 2 would end at 12 and gives
    // null.
    if (view.Kind == ViewKind::Buffer)
        return std::uint64_t(x + 1) * bytes <= view.Size && x != ~0u ? view.Data + std::uint64_t(x) * bytes : nullptr;
    const auto level = std::uint32_t(place.Level[lane]);
    if (view.Kind < ViewKind::Texture1D || view.Kind > ViewKind::TextureCube || level >= view.LevelCount)
        return nullptr;
    const TextureLevel& mip = view.Levels[level];
    // A volume loses depth with each level, so z is held against the level's own depth. For other
    // kinds z counts the slices of the view.
    const std::uint32_t slices = view.Kind == ViewKind::Texture3D ? mip.Depth : view.SliceCount;
    if (x >= mip.Width || y >= mip.Height || z >= slices) return nullptr;
    // z is relative to the view, whose first slice may lie further into the resource.
    return mip.Data + (view.FirstSlice + z) * mip.SlicePitch + std::uint64_t(y) * mip.RowPitch +
           std::uint64_t(x) * bytes;
}

float LinearToSrgb(float x) {
    // The comparison fails for NaN, which therefore becomes 0.
    x = x > 0 ? std::min(x, 1.0f) : 0.0f;
    // The sRGB curve is a straight line near black and a power above it. 0.5 becomes about 0.735,
    // which is stored as 188 of 255.
    return x <= 0.0031308f ? x * 12.92f : 1.055f * std::pow(x, 1 / 2.4f) - 0.055f;
}

// Packs a float into 5 exponent bits and a short mantissa without a sign. A half has the same
// exponent and 10 mantissa bits, so dropping the lowest ones is enough: 1.0 is 0x3C00 as a half
// and 0x3C0 with 6 mantissa bits. Negative values and NaN become 0.
std::uint32_t ToSmallFloat(float x, int mantissaBits) {
    const std::uint32_t half = _cvtss_sh(x > 0 ? x : 0, 0);
    // 31 << mantissaBits is infinity. Finite values stop one below it, at the largest number of
    // the format, even where the half has already overflowed: 1000000 gives 1983 with 6 mantissa
    // bits, and infinity gives 1984.
    return std::min<std::uint32_t>(half >> (10 - mantissaBits), (31u << mantissaBits) - (std::isinf(x) ? 0 : 1));
}

template <TexelFormat kFormat>
void WriteTexel(std::byte* texel, const float value[4]) {
    using enum TexelFormat;
    // Formats with equal components have Bits set and are written one component at a time. Packed
    // ones have only Bytes and are put together in a word. A format with neither writes nothing.
    constexpr TexelLayout kLayout = LayoutOf(kFormat);
    // Clamps to 0 to 1, with NaN as 0, and rounds to the nearest step: 0.5 of 255 is 127.5 + 0.5,
    // so 128.
    const auto steps = [](float x, float most) {
        return std::uint32_t((x > 0 ? std::min(x, 1.0f) : 0.0f) * most + 0.5f);
    };
    if constexpr (kLayout.Bits) {
        for (int i = 0; i < kLayout.Components; ++i) {
            constexpr float kMost = float((std::uint64_t(1) << kLayout.Bits) - 1);
            // Integer and full float components keep this pattern, since shader integers travel as
            // the bits of a float. The copy below then takes the lowest bytes.
            std::uint32_t bits = std::bit_cast<std::uint32_t>(value[i]);
            if constexpr (kLayout.Kind == ComponentKind::Half) bits = _cvtss_sh(value[i], 0);
            if constexpr (kLayout.Kind == ComponentKind::Unorm) bits = steps(value[i], kMost);
            if constexpr (kLayout.Kind == ComponentKind::Snorm) {
                // With 8 bits the scale is 255 >> 1 = 127, so -1 becomes -127 and -128 is never
                // written. NaN needs its own case because clamp would let it through.
                const float in = value[i] == value[i] ? std::clamp(value[i], -1.0f, 1.0f) : 0.0f;
                bits = std::uint32_t(std::int32_t(std::lround(in * float(std::int64_t(kMost) >> 1))));
            }
            if constexpr (kLayout.Components == 1 && kLayout.Bits == 8)
                // A mark that several groups of a shader may set at once.
                std::atomic_ref(reinterpret_cast<std::uint8_t&>(*texel))
                    .store(std::uint8_t(bits), std::memory_order_relaxed);
            else
                std::memcpy(texel + i * kLayout.Bits / 8, &bits, kLayout.Bits / 8);
        }
    } else if constexpr (kLayout.Bytes) {
        // The first component goes into the lowest bits unless the format swaps red and blue.
        // RGB10A2 has its colours at bits 0, 10 and 20 and two bits of alpha at 30. RG11B10 has
        // 11, 11 and 10 bits, hence the shifts by 11 and 22.
        std::uint32_t word = 0;
        if constexpr (kFormat == RGB10A2Unorm)
            for (int i = 0; i < 4; ++i) word |= steps(value[i], i < 3 ? 1023 : 3) << (10 * i);
        else if constexpr (kFormat == RGB10A2Uint)
            for (int i = 0; i < 4; ++i)
                word |= (std::bit_cast<std::uint32_t>(value[i]) & (i < 3 ? 1023 : 3)) << (10 * i);
        else if constexpr (kFormat == RG11B10Float)
            word = ToSmallFloat(value[0], 6) | ToSmallFloat(value[1], 6) << 11 | ToSmallFloat(value[2], 5) << 22;
        else if constexpr (kFormat == A8Unorm)
            word = steps(value[3], 255);
        else {
            // Among the formats that get here, RGBA8Srgb alone has red in the lowest byte. For the
            // others red moves to bit 16 and blue to bit 0.
            constexpr bool kSwapped = kFormat != RGBA8Srgb;
            constexpr bool kCurve = kFormat == RGBA8Srgb || kFormat == BGRA8Srgb || kFormat == BGRX8Srgb;
            for (int i = 0; i < 3; ++i)
                word |= steps(kCurve ? LinearToSrgb(value[i]) : value[i], 255) << 8 * (kSwapped ? 2 - i : i);
            // Alpha is stored without the sRGB curve.
            word |= steps(value[3], 255) << 24;
        }
        std::memcpy(texel, &word, kLayout.Bytes);
    }
}

/// Texels that aren't scattered need no gathering. False when these are, or some lie outside.
template <TexelFormat kFormat>
bool FetchRuns(const ResourceView& view, const TexelPlace& place, Float8* result) {
    // Texels of other sizes are left to the caller's gathering.
    constexpr int kBytes = LayoutOf(kFormat).Bytes;
    if constexpr (kBytes != 4 && kBytes != 8 && kBytes != 16) {
        return false;
    } else {
        const Int8 z = place.Z, level = place.Level;
        // One base address has to serve all eight lanes, so they must share slice and level. Lane
        // 0 then stands for the rest.
        const Int8 same = (z == Splat(z[0])) & (level == Splat(level[0]));
        // The level is checked first, because the depth is looked up in Levels[level] right after.
        if (std::uint32_t(level[0]) >= view.LevelCount ||
            std::uint32_t(z[0]) >= (view.Kind == ViewKind::Texture3D ? view.Levels[level[0]].Depth : view.SliceCount))
            return false;
        const TextureLevel& mip = view.Levels[level[0]];
        const Int8 inside = (place.X >= 0) & (place.X < std::int32_t(mip.Width)) & (place.Y >= 0) &
                            (place.Y < std::int32_t(mip.Height)) & same;
        if (Bits(inside) != 0xFF) return false;
        const Int8 offset = place.X * kBytes + place.Y * std::int32_t(mip.RowPitch);
        if (!AreAdjacent<kBytes>(offset)) return false;
        const std::byte* base = mip.Data + (view.FirstSlice + std::uint32_t(z[0])) * mip.SlicePitch;
        // Lanes 0 and 4 give the starts of the two runs.
        DecodeTexels<kFormat>(AdjacentWords<kBytes>{base + offset[0], base + offset[4]}, result);
        return true;
    }
}

/// Whether all eight places lie in this level of a plain picture.
bool AreInside(const ResourceView& view, Int8 x, Int8 y, std::int32_t level) {
    // The caller computes addresses from the level's data alone, so a view that starts at a later
    // slice has to take the general way.
    if (view.Kind != ViewKind::Texture2D || std::uint32_t(level) >= view.LevelCount || view.FirstSlice != 0)
        return false;
    // Unsigned, so that what lies before the first texel lies far behind the last.
    const auto within = [](Int8 place, std::uint32_t size) {
        // AVX2 has no unsigned comparison, but a value that the minimum with size - 1 leaves
        // unchanged is no greater than it. With a size of 256, 255 stays and passes, while -1 is
        // cut to 255 and fails.
        return Int8(_mm256_min_epu32(Raw(place), Raw(Splat(std::int32_t(size) - 1)))) == place;
    };
    const TextureLevel& mip = view.Levels[level];
    return Bits(within(x, mip.Width) & within(y, mip.Height)) == 0xFF;
}

/// Packs eight texels and writes them as two runs. False for formats that are written one by one.
template <TexelFormat kFormat>
bool StoreRuns(std::byte* upper, std::byte* lower, const Float8* value) {
    using enum TexelFormat;
    const auto put = [](std::byte* target, __m128i texels) {
        // Unaligned, because a run may start at any texel of a row.
        _mm_storeu_si128(reinterpret_cast<__m128i*>(target), texels);
    };
    // The lower half of the register holds lanes 0 to 3, the first run.
    const auto putWords = [&](Int8 words) {
        put(upper, _mm256_castsi256_si128(Raw(words)));
        put(lower, _mm256_extracti128_si256(Raw(words), 1));
    };
    if constexpr (kFormat == RGBA16Float) {
        // Each half[i] holds one component of all eight texels. Interleaving 16 bits gives pairs
        // of red and green and of blue and alpha, and interleaving those by 32 bits gives whole
        // texels of 8 bytes. Two fit into a store, so each run takes two.
        __m128i half[4];
        for (int i = 0; i < 4; ++i) half[i] = _mm256_cvtps_ph(Raw(value[i]), 0);
        const __m128i redGreen[] = {_mm_unpacklo_epi16(half[0], half[1]), _mm_unpackhi_epi16(half[0], half[1])};
        const __m128i blueAlpha[] = {_mm_unpacklo_epi16(half[2], half[3]), _mm_unpackhi_epi16(half[2], half[3])};
        put(upper, _mm_unpacklo_epi32(redGreen[0], blueAlpha[0]));
        put(upper + 16, _mm_unpackhi_epi32(redGreen[0], blueAlpha[0]));
        put(lower, _mm_unpacklo_epi32(redGreen[1], blueAlpha[1]));
        put(lower + 16, _mm_unpackhi_epi32(redGreen[1], blueAlpha[1]));
        return true;
    } else if constexpr (kFormat == RG16Float) {
        // At 4 bytes a texel, one interleaving yields a whole run.
        const __m128i red = _mm256_cvtps_ph(Raw(value[0]), 0), green = _mm256_cvtps_ph(Raw(value[1]), 0);
        put(upper, _mm_unpacklo_epi16(red, green));
        put(lower, _mm_unpackhi_epi16(red, green));
        return true;
    } else if constexpr (kFormat == R32Float || kFormat == R32Uint || kFormat == R32Sint) {
        putWords(AsInt(value[0]));
        return true;
    } else if constexpr (kFormat == RGBA8Unorm) {
        // Scales and rounds as WriteTexel does, so that a texel doesn't depend on which way it was
        // written.
        Int8 words = {};
        for (int i = 0; i < 4; ++i)
            words |= Truncate(Min(Max(value[i], Float8{}), Splat(1.0f)) * 255.0f + 0.5f) << (8 * i);
        putWords(words);
        return true;
    } else {
        return false;
    }
}

/// Raw and structured buffers have no texels of their own: Platform.hlsli reads them as four words each.
void FetchWords(const ResourceView& view, Int8 index, Float8 result[4]) {
    constexpr int kBytes = 16;
    const Int8 there = (index >= 0) & (index < std::int32_t(view.Size / kBytes));
    // Lanes outside are read at element 0 below, which exists only if some lane is inside. An
    // empty buffer has to leave here.
    if (!Any(there)) {
        std::fill_n(result, 4, Float8{});
        return;
    }
    alignas(32) std::int32_t offsets[kLanes];
    // The mask turns the indices of outside lanes into 0 before they become addresses.
    _mm256_store_si256(reinterpret_cast<__m256i*>(offsets), Raw((index & there) * kBytes));
    __m128 words[kLanes];
    for (int i = 0; i < kLanes; ++i) words[i] = _mm_loadu_ps(reinterpret_cast<const float*>(view.Data + offsets[i]));
    // Eight rows of four words become four vectors of eight lanes.
    TurnOver(words, result);
    // Clears what the outside lanes took from element 0.
    for (int i = 0; i < 4; ++i) result[i] = AsFloat(AsInt(result[i]) & there);
}

} // namespace

void FetchTexels(const ResourceView& view, const TexelPlace& place, Float8* result) {
    const bool buffer = view.Kind == ViewKind::Buffer;
    // A view of no readable kind, or a texture without levels, gives zeros in all four components.
    if (!buffer && (view.Kind < ViewKind::Texture1D || view.Kind > ViewKind::TextureCube || !view.LevelCount)) {
        std::fill_n(result, 4, Float8{});
        return;
    }
    // Such a buffer has no format to decode, and X counts its elements of 16 bytes.
    if (buffer && (view.Format == 0 || TexelFormat(view.Format) == TexelFormat::R32Typeless)) {
        FetchWords(view, place.X, result);
        return;
    }
    WithFormat(view.Format, [&]<TexelFormat kFormat>() {
        constexpr std::uint32_t kBytes = LayoutOf(kFormat).Bytes;
        // A format without a size gives zeros, and the division by kBytes below isn't compiled for
        // it.
        if constexpr (kBytes == 0) {
            std::fill_n(result, 4, Float8{});
        } else if (buffer) {
            // A last texel that fits only in part doesn't count: 10 bytes hold two texels of 4
            // bytes.
            const auto count = std::int32_t(view.Size / kBytes);
            const Int8 there = (place.X >= 0) & (place.X < count);
            ReadTexels<kFormat>(view.Data, (place.X & there) * std::int32_t(kBytes), result);
            for (int i = 0; i < 4; ++i) result[i] = AsFloat(AsInt(result[i]) & there);
        } else if (!FetchRuns<kFormat>(view, place, result)) {
            // Each pass serves the lanes that share the level of the lowest lane left. With levels
            // 0, 0, 1, 1, 0, 0, 1, 1 the first pass takes mask 0x33 and leaves 0xCC for the
            // second. Neighbours mostly need one pass, and eight different levels need eight.
            for (std::uint32_t rest = 0xFF; rest;) {
                const int level = place.Level[__builtin_ctz(rest)];
                const Int8 here = place.Level == level;
                rest &= ~Bits(here);
                Int8 there = here;
                Float8 texels[4] = {};
                if (std::uint32_t(level) < view.LevelCount) {
                    const TextureLevel& mip = view.Levels[level];
                    const bool solid = view.Kind == ViewKind::Texture3D;
                    const auto slices = std::int32_t(solid ? mip.Depth : view.SliceCount);
                    there &= (place.X >= 0) & (place.X < std::int32_t(mip.Width)) & (place.Y >= 0) &
                             (place.Y < std::int32_t(mip.Height)) & (place.Z >= 0) & (place.Z < slices);
                    // Coordinates of lanes outside are zeroed, so that their offset stays within
                    // the level. The result is masked afterwards.
                    const Int8 offset = (place.X & there) * std::int32_t(kBytes) +
                                        (place.Y & there) * std::int32_t(mip.RowPitch) +
                                        (place.Z & there) * std::int32_t(mip.SlicePitch);
                    ReadTexels<kFormat>(mip.Data + view.FirstSlice * mip.SlicePitch, offset, texels);
                } else {
                    there = Int8{};
                }
                // Lanes of other levels keep what earlier passes gave them. A lane of this level
                // that lies outside gets zeros.
                for (int i = 0; i < 4; ++i) result[i] = Select(here, AsFloat(AsInt(texels[i]) & there), result[i]);
            }
        }
    });
}

// Passes over the screen read their neighbourhood texel by texel, dozens of times a pixel: rows of a known format go
// the shortest way.
void FetchTexels2D(const ResourceView& view, Int8 x, Int8 y, std::int32_t level, Float8* result) {
    using enum TexelFormat;
    const auto format = TexelFormat(view.Format);
    if (AreInside(view, x, y, level)) {
        const TextureLevel& mip = view.Levels[level];
        // The byte offset of each lane's row, which all the ways below share.
        const Int8 row = y * std::int32_t(mip.RowPitch);
        // Tells whether lanes 0 to 3 and lanes 4 to 7 are each neighbours in memory. The shuffle
        // copies the first offset of each half over that half, so at 8 bytes a texel the offsets
        // 80, 88, 96, 104 leave 0, 8, 16, 24. The two runs may lie anywhere relative to each
        // other, such as in two rows.
        const auto runs = [&](int bytes) {
            const Int8 offset = row + x * bytes;
            const Int8 steps = offset - Int8(_mm256_shuffle_epi32(Raw(offset), 0));
            return Bits(steps == Int8{0, 1, 2, 3, 0, 1, 2, 3} * bytes) == 0xFF;
        };
        const auto address = [&](int lane, int bytes) {
            return mip.Data + std::ptrdiff_t(row[lane]) + std::ptrdiff_t(x[lane]) * bytes;
        };
        if (format == RGBA16Float) {
            __m256i a, b; // the texels 0, 1, 4, 5 and 2, 3, 6, 7
            if (runs(8)) {
                const auto* upper = reinterpret_cast<const __m128i*>(address(0, 8));
                const auto* lower = reinterpret_cast<const __m128i*>(address(4, 8));
                // The first argument fills the upper half of the register, so a holds the first
                // two texels of both runs and b the last two.
                a = _mm256_loadu2_m128i(lower, upper);
                b = _mm256_loadu2_m128i(lower + 1, upper + 1);
            } else {
                // Reorders pairs of offsets to lanes 0, 1, 4, 5, 2, 3, 6, 7, so that the gathers
                // fill a and b just as the loads do.
                const __m256i order = _mm256_permute4x64_epi64(Raw(row + x * 8), 0b11'01'10'00);
                const auto* base = reinterpret_cast<const long long*>(mip.Data);
                a = _mm256_i32gather_epi64(base, _mm256_castsi256_si128(order), 1);
                b = _mm256_i32gather_epi64(base, _mm256_extracti128_si256(order, 1), 1);
            }
            // In the lower half, even gets texels 0 and 2 and odd gets 1 and 3, component by
            // component. Interleaving these gives red 0 to 3 followed by green 0 to 3, and the
            // upper half does the same for texels 4 to 7. The permutation then swaps the middle
            // quarters, which brings the eight reds together and the eight greens after them.
            const __m256i even = _mm256_unpacklo_epi16(a, b), odd = _mm256_unpackhi_epi16(a, b);
            const __m256i redGreen = _mm256_permute4x64_epi64(_mm256_unpacklo_epi16(even, odd), 0b11'01'10'00);
            const __m256i blueAlpha = _mm256_permute4x64_epi64(_mm256_unpackhi_epi16(even, odd), 0b11'01'10'00);
            result[0] = HalfToFloat(_mm256_castsi256_si128(redGreen));
            result[1] = HalfToFloat(_mm256_extracti128_si256(redGreen, 1));
            result[2] = HalfToFloat(_mm256_castsi256_si128(blueAlpha));
            result[3] = HalfToFloat(_mm256_extracti128_si256(blueAlpha, 1));
            return;
        }
        const bool isPair = format == RG16Float;
        if (isPair || format == R32Float || format == D32Float) {
            const Int8 words =
                runs(4) ? Int8(_mm256_loadu2_m128i(reinterpret_cast<const __m128i*>(address(4, 4)),
                                                   reinterpret_cast<const __m128i*>(address(0, 4))))
                        : Int8(_mm256_i32gather_epi32(reinterpret_cast<const int*>(mip.Data), Raw(row + x * 4), 1));
            // A pair has red in the low 16 bits and green in the high ones. A single component is
            // already a float.
            result[0] = isPair ? HalfToFloat(Narrow(words & 0xFFFF)) : AsFloat(words);
            // Components that the format lacks read as 0, and alpha as 1.
            result[1] = isPair ? HalfToFloat(Narrow(Int8(_mm256_srli_epi32(Raw(words), 16)))) : Float8{};
            result[2] = Float8{};
            result[3] = Splat(1.0f);
            return;
        }
    }
    // Other formats, and places of which some lie outside, take the general way with slice 0.
    FetchTexels(view, TexelPlace{x, y, Int8{}, Splat(level)}, result);
}

void StoreTexels(const ResourceView& view, const TexelPlace& place, const Float8* value, std::uint32_t lanes) {
    WithFormat(view.Format, [&]<TexelFormat kFormat>() {
        // A run writes all of its texels, so it can't be used when a lane is switched off.
        if (lanes == 0xFF) {
            constexpr std::uint32_t kBytes = LayoutOf(kFormat).Bytes;
            const Int8 steps = place.X - Int8(_mm256_shuffle_epi32(Raw(place.X), 0));
            // Zero where a lane has the row and slice of the first lane in its half.
            const Int8 rows = (place.Y ^ Int8(_mm256_shuffle_epi32(Raw(place.Y), 0))) |
                              (place.Z ^ Int8(_mm256_shuffle_epi32(Raw(place.Z), 0)));
            // With both ends of a run inside, all of it is.
            if (Bits((steps == Int8{0, 1, 2, 3, 0, 1, 2, 3}) & (rows == 0)) == 0xFF &&
                TexelOf(view, place, 3, kBytes) && TexelOf(view, place, 7, kBytes)) {
                std::byte* upper = TexelOf(view, place, 0, kBytes);
                std::byte* lower = TexelOf(view, place, 4, kBytes);
                // StoreRuns refuses formats it can't pack before writing anything, and the loop
                // below then does the work.
                if (upper && lower && StoreRuns<kFormat>(upper, lower, value)) return;
            }
        }
        // Clears the lowest set bit each time: 0b1010 serves lane 1, then lane 3. When lanes share
        // a texel, the highest one is written last.
        for (std::uint32_t rest = lanes; rest; rest &= rest - 1) {
            const int lane = __builtin_ctz(rest);
            const float texel[4] = {value[0][lane], value[1][lane], value[2][lane], value[3][lane]};
            if (std::byte* target = TexelOf(view, place, lane, LayoutOf(kFormat).Bytes))
                WriteTexel<kFormat>(target, texel);
        }
    });
}

// Works on texels of 32 bits and returns what each lane found before its change. Lanes run in
// order, so those that share a texel see each other's results: eight lanes that add 1 to a 5 get 5
// to 12 back, if nobody else interferes, and leave 13. Lanes that are off or outside return 0.
Int8 ChangeTexels(const ResourceView& view, const TexelPlace& place, AtomicOperation operation, Int8 value,
                  Int8 expected, std::uint32_t lanes) {
    Int8 old = {};
    for (std::uint32_t rest = lanes; rest; rest &= rest - 1) {
        const int lane = __builtin_ctz(rest);
        auto* target = reinterpret_cast<std::int32_t*>(TexelOf(view, place, lane, 4));
        if (!target) continue;
        const std::atomic_ref<std::int32_t> texel(*target);
        const std::int32_t operand = value[lane];
        std::int32_t before = texel.load(std::memory_order_relaxed);
        // A failed exchange puts the current value into before, so the next round computes after
        // anew from what is really there.
        for (;;) {
            std::int32_t after = operand;
            // Sums and differences wrap without a sign, where signed overflow would be undefined.
            const auto unsignedBefore = std::uint32_t(before), unsignedOperand = std::uint32_t(operand);
            switch (operation) {
            case AtomicOperation::Add:
                after = std::int32_t(unsignedBefore + unsignedOperand);
                break;
            case AtomicOperation::Sub:
                after = std::int32_t(unsignedBefore - unsignedOperand);
                break;
            case AtomicOperation::And:
                after = before & operand;
                break;
            case AtomicOperation::Or:
                after = before | operand;
                break;
            case AtomicOperation::Xor:
                after = before ^ operand;
                break;
            case AtomicOperation::Exchange:
                // after already holds the operand.
                break;
            case AtomicOperation::CompareExchange:
                // A mismatch leaves after equal to before, so nothing is stored.
                after = before == expected[lane] ? operand : before;
                break;
            case AtomicOperation::Min:
                after = std::min(before, operand);
                break;
            case AtomicOperation::Max:
                after = std::max(before, operand);
                break;
            case AtomicOperation::UMin:
                after = std::int32_t(std::min(unsignedBefore, unsignedOperand));
                break;
            case AtomicOperation::UMax:
                after = std::int32_t(std::max(unsignedBefore, unsignedOperand));
                break;
            }
            // A value that wouldn't change needs no store. Either way before is what the texel
            // held.
            if (after == before || texel.compare_exchange_weak(before, after, std::memory_order_relaxed)) break;
        }
        old[lane] = before;
    }
    return old;
}

void QueryTextureSize(const ResourceView& view, std::int32_t level, std::int32_t* sizes) {
    // Whatever isn't filled in below is answered with 0.
    std::fill_n(sizes, 5, 0);
    if (view.Kind == ViewKind::Buffer) {
        const std::uint32_t bytes =
            WithFormat(view.Format, []<TexelFormat kFormat>() { return std::uint32_t(LayoutOf(kFormat).Bytes); });
        // A format without a size would divide by zero.
        sizes[0] = bytes ? std::int32_t(view.Size / bytes) : 0;
        return;
    }
    if (view.Kind < ViewKind::Texture1D || view.Kind > ViewKind::TextureCube) return;
    // Set before the level is checked, so that asking for a missing level still tells how many
    // there are.
    sizes[4] = view.LevelCount;
    if (std::uint32_t(level) >= view.LevelCount) return;
    const TextureLevel& mip = view.Levels[level];
    sizes[0] = std::int32_t(mip.Width);
    sizes[1] = std::int32_t(mip.Height);
    sizes[2] = std::int32_t(mip.Depth);
    // A cube takes six slices, so 12 slices are reported as 2 cubes.
    sizes[3] = std::int32_t(view.Kind == ViewKind::TextureCube ? view.SliceCount / 6 : view.SliceCount);
}

} // namespace Platform::Shaders
