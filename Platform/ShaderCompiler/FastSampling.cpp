/*
 * Samples texture levels for eight places at once with AVX2 instructions. FindCorners turns the
 * coordinates into byte offsets of the upper and lower texel pairs and two weights; the reader for
 * the format loads the texels there and mixes them into one register per channel. When FindCorners
 * refuses, the caller gets false and has to sample by other means. IsQuickToSample has to be asked
 * before ReadBilinear, ReadTrilinear and ReadNearest, which don't check the address modes
 * themselves, whereas ReadDepths and ReadVolume check what they need.
 */
#include "Platform/ShaderCompiler/FastSampling.h"

namespace Platform::Shaders {
namespace {

using enum TexelFormat;

// Neighbouring texels are loaded in pairs, which takes half as many loads. The lanes 0, 1, 4, 5 go into one register
// and 2, 3, 6, 7 into the other: a shuffle of both then brings one half of each pair back into order.
struct Halves {
    // Each 64-bit quarter belongs to one lane: first its left and right texel, after filtering
    // bytes its four channels of 16 bits.
    __m256i Outer, Inner;
};

__m256i Interleave(Int8 x) {
    // Swaps the middle quarters, so that the lower half holds lanes 0, 1, 4, 5 as Outer does and
    // the upper half 2, 3, 6, 7 as Inner does.
    return _mm256_permute4x64_epi64(Raw(x), 0b11'01'10'00);
}

Halves LoadPairs(const std::byte* base, Int8 offset) {
    // One by one: many processors take longer to gather them.
    alignas(32) std::int32_t places[kLanes];
    _mm256_store_si256(reinterpret_cast<__m256i*>(places), Raw(offset));
    const auto load = [&](int lane) {
        const __m128i first = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(base + places[lane]));
        return _mm_loadh_pd(_mm_castsi128_pd(first), reinterpret_cast<const double*>(base + places[lane + 1]));
    };
    return {_mm256_castpd_si256(_mm256_set_m128d(load(4), load(0))),
            _mm256_castpd_si256(_mm256_set_m128d(load(6), load(2)))};
}

Int8 LowWords(const Halves& pairs) {
    // In each half this takes words 0 and 2 of Outer, then of Inner, which gives lanes 0 to 3 and
    // 4 to 7. HighWords does the same with words 1 and 3.
    return Int8(_mm256_castps_si256(
        _mm256_shuffle_ps(_mm256_castsi256_ps(pairs.Outer), _mm256_castsi256_ps(pairs.Inner), 0b10'00'10'00)));
}
Int8 HighWords(const Halves& pairs) {
    return Int8(_mm256_castps_si256(
        _mm256_shuffle_ps(_mm256_castsi256_ps(pairs.Outer), _mm256_castsi256_ps(pairs.Inner), 0b11'01'11'01)));
}

/// The corner texels' places and the weights of the second ones.
struct Corners {
    Int8 Left, Upper, Lower; // bytes for the rows
    Float8 Right, Down;
};

// Texel centres lie at half places, hence the 0.5 taken off: the whole part is then the first
// texel and the rest the weight of the second. Any mode but Wrap is treated as clamping, so others
// must be sorted out beforehand. Corners may be partly filled when this returns false.
template <int kBytes>
bool FindCorners(const TextureLevel& mip, const SamplerState& sampler, Float8 u, Float8 v, Corners& corners) {
    const auto width = std::int32_t(mip.Width), height = std::int32_t(mip.Height);
    if (width < 2 || height < 2) return false;
    if (sampler.U == Address::Wrap) {
        const Float8 x = (u - Floor(u)) * float(width) - 0.5f;
        const Float8 whole = Floor(x);
        corners.Right = x - whole;
        corners.Left = Truncate(whole);
        // Across the seam the two columns aren't neighbours in memory, so one load can't fetch
        // both. With a width of 4, u = 0.05 gives x = -0.3 and Left = -1; one such lane makes all
        // eight fail.
        if (Any((corners.Left < 0) | (corners.Left > width - 2))) return false;
    } else {
        const Float8 x = Max(Min(u * float(width) - 0.5f, Splat(float(width - 1))), Float8{});
        // Left stops one short of the last texel so that the pair stays inside the row, and Right
        // makes up for it: with a width of 4, u = 1 gives x = 3, Left = 2 and Right = 1.
        corners.Left = Min(Truncate(x), Splat(width - 2));
        corners.Right = x - ToFloat(corners.Left);
    }
    Int8 upper, lower;
    if (sampler.V == Address::Wrap) {
        // Rows are loaded separately, so the seam is no obstacle here. The limits keep the whole
        // part between -1 and height - 1.
        const Float8 y = Max(Min((v - Floor(v)) * float(height) - 0.5f, Splat(float(height) - 0.5f)), Splat(-0.5f));
        const Float8 whole = Floor(y);
        corners.Down = y - whole;
        upper = Truncate(whole);
        lower = upper + 1;
        // A comparison sets all bits of a lane or none, so the masks change only the rows outside.
        // With a height of 4, v = 0 gives y = -0.5 and rows -1 and 0, which become 3 and 0 with
        // half the weight each.
        upper += (upper < 0) & height;
        lower &= lower < height;
    } else {
        const Float8 y = Max(Min(v * float(height) - 0.5f, Splat(float(height - 1))), Float8{});
        upper = Min(Truncate(y), Splat(height - 2));
        corners.Down = y - ToFloat(upper);
        lower = upper + 1;
    }
    const auto pitch = std::int32_t(mip.RowPitch);
    // Left counts texels up to here and bytes from here on, which both row offsets rely on.
    corners.Left *= kBytes;
    corners.Upper = upper * pitch + corners.Left;
    corners.Lower = lower * pitch + corners.Left;
    return true;
}

Float8 Blend(Float8 a, Float8 b, Float8 weight) {
    return a + (b - a) * weight;
}

/// One byte per texel, as letters have.
void ReadShades(const TextureLevel& mip, const Corners& corners, Float8 out[4]) {
    // A whole word holds both neighbours, unless it would reach behind the texture.
    const Int8 last = Splat(std::int32_t(mip.RowPitch * mip.Height) - 4);
    const auto row = [&](Int8 offset) {
        // Moving the start back keeps the load inside, and the shift drops the bytes in front. In
        // a level of 16 bytes, last is 12: offset 14 loads from 12 and shifts by 16 bits, which
        // leaves bytes 14 and 15 at the bottom.
        const Int8 start = Min(offset, last);
        const Int8 words = Int8(_mm256_i32gather_epi32(reinterpret_cast<const int*>(mip.Data), Raw(start), 1));
        const Int8 pair = Int8(_mm256_srlv_epi32(Raw(words), Raw((offset - start) * 8)));
        return Blend(ToFloat(pair & 255), ToFloat((pair >> 8) & 255), corners.Right);
    };
    out[0] = Blend(row(corners.Upper), row(corners.Lower), corners.Down) * (1 / 255.0f);
    out[1] = out[2] = Float8{};
    out[3] = Splat(1.0f);
}

/// One word per texel, seen as a float.
void ReadFloats(const TextureLevel& mip, const Corners& corners, Float8 out[4]) {
    const Halves upper = LoadPairs(mip.Data, corners.Upper), lower = LoadPairs(mip.Data, corners.Lower);
    const Float8 above = Blend(AsFloat(LowWords(upper)), AsFloat(HighWords(upper)), corners.Right);
    const Float8 below = Blend(AsFloat(LowWords(lower)), AsFloat(HighWords(lower)), corners.Right);
    out[0] = Blend(above, below, corners.Down);
    out[1] = out[2] = Float8{};
    out[3] = Splat(1.0f);
}

// Four bytes per texel are filtered as fractions of 16 bits. Colours on the sRGB curve are squared before they are
// mixed, which brings them close enough to light, and get the exact curve afterwards.

__m256i MixFractions(__m256i a, __m256i b, __m256i weight) {
    // Flipping all bits gives 65535 - weight, so the two products can't overflow when added. Each
    // is cut to its upper 16 bits: at half weight, two whites of 65535 give 32767 + 32766 = 65533.
    const __m256i rest = _mm256_xor_si256(weight, _mm256_set1_epi16(-1));
    return _mm256_add_epi16(_mm256_mulhi_epu16(a, rest), _mm256_mulhi_epu16(b, weight));
}

template <bool kCurve>
[[gnu::always_inline]] inline Halves FilterBytes(const TextureLevel& mip, const Corners& corners) {
    const auto spread = [](Float8 weight) {
        // The weights take the lane order of the pairs, then each is widened to 64 bits and its
        // two bytes are repeated four times, once per channel.
        const __m256i order = Interleave(Truncate(weight * 65535.0f));
        const __m256i repeat = _mm256_setr_epi8(0, 1, 0, 1, 0, 1, 0, 1, 8, 9, 8, 9, 8, 9, 8, 9, 0, 1, 0, 1, 0, 1, 0, 1,
                                                8, 9, 8, 9, 8, 9, 8, 9);
        return Halves{_mm256_shuffle_epi8(_mm256_cvtepu32_epi64(_mm256_castsi256_si128(order)), repeat),
                      _mm256_shuffle_epi8(_mm256_cvtepu32_epi64(_mm256_extracti128_si256(order, 1)), repeat)};
    };
    // Each byte twice is the byte as a fraction of 16 bits; alpha is never on the curve.
    const auto widen = [](__m256i pair, int shift) {
        // A shift of 0 picks bytes 0 to 3 of each pair, the left texel, and 4 picks the right one.
        // A byte of 0x80 becomes 0x8080.
        const __m256i twice = _mm256_add_epi8(_mm256_setr_epi8(0, 0, 1, 1, 2, 2, 3, 3, 8, 8, 9, 9, 10, 10, 11, 11, 0, 0,
                                                               1, 1, 2, 2, 3, 3, 8, 8, 9, 9, 10, 10, 11, 11),
                                              _mm256_set1_epi8(char(shift)));
        const __m256i fraction = _mm256_shuffle_epi8(pair, twice);
        if constexpr (!kCurve) return fraction;
        const __m256i squared = _mm256_mulhi_epu16(fraction, fraction);
        return _mm256_blend_epi16(squared, fraction, 0b1000'1000);
    };
    const auto filter = [&](__m256i upper, __m256i lower, __m256i right, __m256i down) {
        return MixFractions(MixFractions(widen(upper, 0), widen(upper, 4), right),
                            MixFractions(widen(lower, 0), widen(lower, 4), right), down);
    };

    const Halves upper = LoadPairs(mip.Data, corners.Upper), lower = LoadPairs(mip.Data, corners.Lower);
    const Halves right = spread(corners.Right), down = spread(corners.Down);
    return {filter(upper.Outer, lower.Outer, right.Outer, down.Outer),
            filter(upper.Inner, lower.Inner, right.Inner, down.Inner)};
}

/// Every mix drops a fraction: white is what full white comes out as at worst.
template <bool kCurve>
[[gnu::always_inline]] inline void FinishBytes(const Halves& mixed, float white, Float8 out[4]) {
    const Int8 redGreen = LowWords(mixed), blueAlpha = HighWords(mixed);
    // White loses less at some weights than at others: with both at 0 it comes out as 65533, which
    // divided by 65531 is above 1, hence the limit.
    const auto number = [&](Int8 word) { return Min(ToFloat(word) * (1 / white), Splat(1.0f)); };
    out[0] = number(redGreen & 0xFFFF);
    out[1] = number(Int8(_mm256_srli_epi32(Raw(redGreen), 16)));
    out[2] = number(blueAlpha & 0xFFFF);
    out[3] = number(Int8(_mm256_srli_epi32(Raw(blueAlpha), 16)));
    // The root undoes the squaring in FilterBytes, so that the exact curve gets a value on the
    // sRGB scale again.
    if constexpr (kCurve)
        for (int i = 0; i < 3; ++i) out[i] = SrgbToLinear(Sqrt(out[i]));
}

template <bool kCurve>
void ReadBytes(const TextureLevel& mip, const Corners& corners, Float8 out[4]) {
    // One mix across and one down take white from 65535 to 65533 and then to 65531 at worst.
    FinishBytes<kCurve>(FilterBytes<kCurve>(mip, corners), 65531, out);
}

// The levels are mixed while they are still 16-bit fractions, so the conversion to floats and the
// curve run only once. This third mix can take white down to 65529.
template <bool kCurve>
void ReadBytes(const TextureLevel mips[2], const Corners corners[2], float weight, Float8 out[4]) {
    const Halves near = FilterBytes<kCurve>(mips[0], corners[0]), far = FilterBytes<kCurve>(mips[1], corners[1]);
    // The cast to short keeps the bits, which MixFractions reads as unsigned: a weight of 1 is
    // 65535, stored as -1.
    const __m256i share = _mm256_set1_epi16(static_cast<short>(static_cast<int>(weight * 65535)));
    FinishBytes<kCurve>({MixFractions(near.Outer, far.Outer, share), MixFractions(near.Inner, far.Inner, share)}, 65529,
                        out);
}

/// Four halves per texel: a pair fills half a register, and all lanes are turned over at the end.
void ReadHalves(const TextureLevel& mip, const Corners& corners, Float8 out[4]) {
    const auto load = [&](std::int32_t offset) {
        return _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(mip.Data + offset)));
    };
    // Where texels are larger than pixels, as in a room's light, nearly all lanes lie between the same four.
    if (!Any(corners.Upper != corners.Upper[0])) {
        alignas(32) float start[8], rise[8];
        const __m256 above = load(corners.Upper[0]), below = load(corners.Lower[0]);
        _mm256_store_ps(start, above);
        _mm256_store_ps(rise, _mm256_sub_ps(below, above));
        // The lanes share the texels but not the weights, so each channel is spread over a
        // register and mixed down the left column (i) and the right one (i + 4), then across.
        for (int i = 0; i < 4; ++i) {
            const auto column = [&](int j) {
                return _mm256_fmadd_ps(_mm256_broadcast_ss(rise + j), Raw(corners.Down),
                                       _mm256_broadcast_ss(start + j));
            };
            const __m256 first = column(i), second = column(i + 4);
            out[i] = Float8(_mm256_fmadd_ps(_mm256_sub_ps(second, first), Raw(corners.Right), first));
        }
        return;
    }
    alignas(32) std::int32_t upper[kLanes], lower[kLanes];
    alignas(32) float right[kLanes], down[kLanes];
    _mm256_store_si256(reinterpret_cast<__m256i*>(upper), Raw(corners.Upper));
    _mm256_store_si256(reinterpret_cast<__m256i*>(lower), Raw(corners.Lower));
    _mm256_store_ps(right, Raw(corners.Right));
    _mm256_store_ps(down, Raw(corners.Down));
    __m128 lane[kLanes];
    // Here each lane has its own texels. Both columns are mixed downwards in one register, whose
    // halves are then mixed across.
    for (int i = 0; i < kLanes; ++i) {
        const __m256 above = load(upper[i]), below = load(lower[i]);
        const __m256 column = _mm256_fmadd_ps(_mm256_sub_ps(below, above), _mm256_broadcast_ss(down + i), above);
        const __m128 first = _mm256_castps256_ps128(column), second = _mm256_extractf128_ps(column, 1);
        lane[i] = _mm_fmadd_ps(_mm_sub_ps(second, first), _mm_broadcast_ss(right + i), first);
    }
    TurnOver(lane, out);
}

} // namespace

bool IsQuickToSample(const ResourceView& view, const SamplerState& sampler) {
    // ReadBilinear and ReadNearest take any format without a case of its own for a single float,
    // so a format may join this list only together with its case there.
    const auto format = TexelFormat(view.Format);
    const auto quick = [](Address mode) { return mode == Address::Wrap || mode == Address::Clamp; };
    // With equal filters it doesn't matter whether the texture is shrunk or enlarged. The first
    // slice must be 0 because ReadBilinear and ReadNearest start at the level's data without
    // adding a slice.
    return view.Kind == ViewKind::Texture2D && sampler.Minify == sampler.Magnify && quick(sampler.U) &&
           quick(sampler.V) && view.FirstSlice == 0 &&
           (format == RGBA8Unorm || format == RGBA8Srgb || format == RGBA16Float || format == R32Float ||
            format == D32Float || format == R8Unorm);
}

void ReadNearest(const ResourceView& view, const SamplerState& sampler, int level, Float8 u, Float8 v, Float8 out[4]) {
    const TextureLevel& mip = view.Levels[level];
    const auto texel = [](Float8 coordinate, Address mode, std::uint32_t size) {
        // Wrapping turns -0.1 into 0.9, which is texel 3 of 4. The limits below matter at a
        // clamped coordinate of 1, where 4 becomes 3.
        if (mode == Address::Wrap) coordinate -= Floor(coordinate);
        return Truncate(Max(Min(coordinate * float(size), Splat(float(size - 1))), Float8{}));
    };
    const Int8 x = texel(u, sampler.U, mip.Width);
    const Int8 row = texel(v, sampler.V, mip.Height) * std::int32_t(mip.RowPitch);
    switch (TexelFormat(view.Format)) {
    case RGBA8Unorm:
        return ReadTexels<RGBA8Unorm>(mip.Data, row + x * 4, out);
    case RGBA8Srgb:
        return ReadTexels<RGBA8Srgb>(mip.Data, row + x * 4, out);
    case RGBA16Float:
        return ReadTexels<RGBA16Float>(mip.Data, row + x * 8, out);
    case R8Unorm:
        return ReadTexels<R8Unorm>(mip.Data, row + x, out);
    default:
        return ReadTexels<R32Float>(mip.Data, row + x * 4, out);
    }
}

bool ReadDepths(const ResourceView& view, const SamplerState& sampler, int level, Float8 u, Float8 v, Int8 slice,
                Float8 depths[4], Float8& right, Float8& lower) {
    const TextureLevel& mip = view.Levels[level];
    const auto format = TexelFormat(view.Format);
    const auto quick = [](Address mode) { return mode == Address::Wrap || mode == Address::Clamp; };
    Corners corners;
    // FindCorners would take any other mode for clamping, so those are refused first.
    if ((format != R32Float && format != D32Float) || !quick(sampler.U) || !quick(sampler.V) ||
        !FindCorners<4>(mip, sampler, u, v, corners))
        return false;
    // The view's first slice goes into the pointer, while each lane's own slice is added to its
    // offsets.
    const std::byte* base = mip.Data + view.FirstSlice * mip.SlicePitch;
    const Halves above = LoadPairs(base, corners.Upper + slice), below = LoadPairs(base, corners.Lower + slice);
    depths[0] = AsFloat(LowWords(above));
    depths[1] = AsFloat(HighWords(above));
    depths[2] = AsFloat(LowWords(below));
    depths[3] = AsFloat(HighWords(below));
    right = corners.Right;
    lower = corners.Down;
    return true;
}

bool ReadVolume(const ResourceView& view, const SamplerState& sampler, const Float8 place[3], Float8 out[4]) {
    const TextureLevel& mip = view.Levels[0];
    const auto depth = std::int32_t(mip.Depth);
    Corners corners;
    if (TexelFormat(view.Format) != RGBA16Float || sampler.Magnify != Filter::Linear ||
        sampler.Minify != Filter::Linear || sampler.U != Address::Clamp || sampler.V != Address::Clamp ||
        sampler.W != Address::Clamp || depth < 2 || !FindCorners<8>(mip, sampler, place[0], place[1], corners))
        return false;
    const Float8 z = Max(Min(place[2] * float(depth) - 0.5f, Splat(float(depth - 1))), Float8{});
    // The last slice is reached by weight, as the last column is: with a depth of 4, place[2] = 1
    // gives z = 3, slice 2 and a weight of 1.
    const Int8 slice = Min(Truncate(z), Splat(depth - 2));
    const auto pitch = std::int32_t(mip.SlicePitch);
    corners.Upper += slice * pitch;
    corners.Lower += slice * pitch;
    Float8 behind[4];
    ReadHalves(mip, corners, out);
    // One slice further lie the texels right behind, with the same weights across and down.
    corners.Upper += pitch;
    corners.Lower += pitch;
    ReadHalves(mip, corners, behind);
    const Float8 weight = z - ToFloat(slice);
    for (int i = 0; i < 4; ++i) out[i] = Blend(out[i], behind[i], weight);
    return true;
}

bool ReadBilinear(const ResourceView& view, const SamplerState& sampler, int level, Float8 u, Float8 v, Float8 out[4]) {
    const TextureLevel& mip = view.Levels[level];
    const auto format = TexelFormat(view.Format);
    Corners corners;
    if (format == RGBA16Float) {
        if (!FindCorners<8>(mip, sampler, u, v, corners)) return false;
        ReadHalves(mip, corners, out);
        return true;
    }
    if (format == R8Unorm) {
        // ReadShades loads whole words, so the level must hold at least one.
        if (!FindCorners<1>(mip, sampler, u, v, corners) || mip.RowPitch * mip.Height < 4) return false;
        ReadShades(mip, corners, out);
        return true;
    }
    // The remaining formats have four bytes per texel, which the template argument must match
    // because it scales the columns.
    if (!FindCorners<4>(mip, sampler, u, v, corners)) return false;
    if (format == RGBA8Unorm)
        ReadBytes<false>(mip, corners, out);
    else if (format == RGBA8Srgb)
        ReadBytes<true>(mip, corners, out);
    else
        ReadFloats(mip, corners, out);
    return true;
}

bool ReadTrilinear(const ResourceView& view, const SamplerState& sampler, int level, float weight, Float8 u, Float8 v,
                   Float8 out[4]) {
    const auto format = TexelFormat(view.Format);
    if (format != RGBA8Unorm && format != RGBA8Srgb) {
        Float8 next[4];
        // These formats are filtered to floats level by level; level + 1 has to exist.
        if (!ReadBilinear(view, sampler, level, u, v, out) || !ReadBilinear(view, sampler, level + 1, u, v, next))
            return false;
        for (int i = 0; i < 4; ++i) out[i] = Blend(out[i], next[i], Splat(weight));
        return true;
    }
    const TextureLevel* mips = &view.Levels[level];
    Corners corners[2];
    // The levels differ in size, so the same u and v give other offsets and weights in each, and
    // either can fail at its seam.
    if (!FindCorners<4>(mips[0], sampler, u, v, corners[0]) || !FindCorners<4>(mips[1], sampler, u, v, corners[1]))
        return false;
    if (format == RGBA8Unorm)
        ReadBytes<false>(mips, corners, weight, out);
    else
        ReadBytes<true>(mips, corners, weight, out);
    return true;
}

} // namespace Platform::Shaders
