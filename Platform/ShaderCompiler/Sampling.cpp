/*
 * Samples textures in software for eight lanes at once: a view, a sampler and a query go in, and
 * colours, comparison results or levels come out. SampleTexture tries the quick readers first and
 * falls back on the general path when they don't apply or decline. That path turns cube directions
 * into a face and a place on it, measures the footprint, derives a level from it, finds the texels
 * along each axis, then reads and blends them. Borders go in per texel before blending, and the
 * view's swizzle comes after filtering in ordinary sampling. Comparisons and gathers share a
 * reader for the four texels around a coordinate. No state outlives a call.
 */
#include "Platform/ShaderCompiler/FastSampling.h"
#include "Platform/ShaderCompiler/Texturing.h"

#include <algorithm>
#include <cmath>

namespace Platform::Shaders {
namespace {

// ---- Along one axis ------------------------------------------------------------------------------------------------

/// The texels on both sides of a coordinate, and how far it lies towards the second.
struct Axis {
    // Both indices have been through Settle, so they lie within the level even where the
    // coordinate didn't. Without linear filtering Second repeats First.
    Int8 First, Second;
    Float8 Weight;
    // Lane masks, set in Border mode alone. In the other modes they stay zero, so BlendBorder
    // leaves the texels as they are.
    Int8 FirstOutside = {}, SecondOutside = {}; // with borders
};

/// Folds a coordinate into the range that the texture covers; borders and clamping come later, by texel.
Float8 Fold(Float8 u, Address mode) {
    switch (mode) {
    case Address::Wrap:
        return u - Floor(u);
    case Address::Mirror: {
        // The pattern repeats every two units, hence the halving. 1.25 gives 0.625, then 1.25, and
        // the smaller of 1.25 and 0.75 is 0.75; -0.25 gives 0.875, then 1.75, and folds to 0.25.
        const Float8 pair = u * 0.5f;
        const Float8 t = (pair - Floor(pair)) * 2.0f;
        return Min(t, 2.0f - t);
    }
    case Address::MirrorOnce:
        // Reflects about zero and nothing more. What lies beyond 1 is held at the last texel by
        // Settle.
        return Abs(u);
    default:
        return u;
    }
}

// Wrapping corrects by one size at most, which is enough because FindTexels hands over indices no
// further out than that: with four texels, -1 becomes 3 and 4 becomes 0. The final clamp runs in
// every mode, Border too, so that lanes about to receive the border colour still read from an
// address within the level.
Int8 Settle(Int8 texel, Address mode, int size) {
    if (mode == Address::Wrap) texel = Select(texel < 0, texel + size, Select(texel >= size, texel - size, texel));
    return Min(Max(texel, Splat(0)), Splat(size - 1));
}

// Turns a coordinate into one or two texel indices and a weight. Texel centres lie at halves, so
// linear filtering steps back by half a texel: 0.5 on four texels gives 2.0, then 1.5, which is
// texels 1 and 2 with a weight of 0.5.
template <bool kLinear>
Axis FindTexels(Float8 u, Address mode, int size, int offset) {
    const auto extent = float(size);
    Float8 x = Fold(u, mode) * extent + float(offset);
    if (kLinear) x -= 0.5f;
    // An offset can push a wrapped coordinate out by more than one size, which the single
    // correction in Settle couldn't undo. Without an offset the folded coordinate is at most half
    // a texel below zero.
    if (mode == Address::Wrap && offset) x = x - Floor(x / extent) * extent;
    // Keeps what is no number, or out of all bounds, from becoming an address.
    x = Max(Min(x, Splat(extent + 1.0f)), Splat(-2.0f));
    const Float8 whole = Floor(x);
    Axis axis;
    axis.Weight = x - whole;
    // Truncating is exact here, for negative values too, because the value has already been
    // rounded down.
    const Int8 first = Truncate(whole), second = first + 1;
    if (mode == Address::Border) {
        // The masks must be taken before Settle, which pulls every index inside and so hides which
        // ones were out.
        axis.FirstOutside = (first < 0) | (first >= size);
        axis.SecondOutside = (second < 0) | (second >= size);
    }
    axis.First = Settle(first, mode, size);
    axis.Second = kLinear ? Settle(second, mode, size) : axis.First;
    return axis;
}

// ---- One level ----------------------------------------------------------------------------------------------------

/// What all accesses to one level of a texture share.
struct Surface {
    // For all but volumes this already points at the view's first slice.
    const std::byte* Data;
    // Points into the view, which must therefore outlive the surface.
    const TextureLevel* Level;
    Int8 SliceOffset; // bytes, in each lane
};

Surface SurfaceOf(const ResourceView& view, int level, const TextureQuery& query) {
    const TextureLevel& mip = view.Levels[level];
    Surface surface{mip.Data, &mip, {}};
    // Volumes pick their slices through the third coordinate in ReadPoint and ReadLinear, so
    // neither the first slice nor a slice offset applies to them.
    if (view.Kind == ViewKind::Texture3D) return surface;
    surface.Data += view.FirstSlice * mip.SlicePitch;
    if (query.Arrayed) {
        const Float8 last = Splat(float(std::max<int>(int(view.SliceCount), 1) - 1));
        // Rounds to the nearest slice and holds it within the view: 1.4 becomes 1.9 and then 1,
        // while 1.5 becomes 2. The upper limit is a whole number, so rounding down after the clamp
        // can't leave the range. A slice count of zero counts as one.
        const Int8 slice = Truncate(Floor(Max(Min(query.Slice + 0.5f, last), Float8{})));
        surface.SliceOffset = slice * std::int32_t(mip.SlicePitch);
    }
    return surface;
}

// Works on single texels before they are blended, so a linear filter fades between the edge and
// the border colour. Reorder runs afterwards and therefore swizzles the border colour as well.
void BlendBorder(Int8 outside, const SamplerState& sampler, Float8 texel[4]) {
    if (!Any(outside)) return;
    for (int i = 0; i < 4; ++i) texel[i] = Select(outside, Splat(sampler.Border[i]), texel[i]);
}

template <TexelFormat kFormat>
void ReadPoint(const Surface& surface, const SamplerState& sampler, const Float8* uv, const int* offset, int count,
               Float8 out[4]) {
    const TextureLevel& mip = *surface.Level;
    constexpr int kBytes = LayoutOf(kFormat).Bytes;
    const Axis x = FindTexels<false>(uv[0], sampler.U, int(mip.Width), offset[0]);
    // The place is a byte offset in each lane, to which every further axis adds its own pitch. The
    // masks are joined in the same way: being out on one axis is enough to get the border colour.
    Int8 place = surface.SliceOffset + x.First * kBytes;
    Int8 outside = x.FirstOutside;
    if (count > 1) {
        const Axis y = FindTexels<false>(uv[1], sampler.V, int(mip.Height), offset[1]);
        place += y.First * std::int32_t(mip.RowPitch);
        outside |= y.FirstOutside;
    }
    if (count > 2) {
        const Axis z = FindTexels<false>(uv[2], sampler.W, int(mip.Depth), offset[2]);
        place += z.First * std::int32_t(mip.SlicePitch);
        outside |= z.FirstOutside;
    }
    ReadTexels<kFormat>(surface.Data, place, out);
    BlendBorder(outside, sampler, out);
}

template <TexelFormat kFormat>
void ReadLinear(const Surface& surface, const SamplerState& sampler, const Float8* uv, const int* offset, int count,
                Float8 out[4]) {
    const TextureLevel& mip = *surface.Level;
    constexpr int kBytes = LayoutOf(kFormat).Bytes;
    const Axis x = FindTexels<true>(uv[0], sampler.U, int(mip.Width), offset[0]);
    // Unused axes stay zero, so they add nothing to the offset, mark no lane as outside and need
    // no special case in the reads.
    Axis y{}, z{};
    if (count > 1) y = FindTexels<true>(uv[1], sampler.V, int(mip.Height), offset[1]);
    if (count > 2) z = FindTexels<true>(uv[2], sampler.W, int(mip.Depth), offset[2]);

    // Blends two neighbours along the first axis. The mask passed in says which lanes are already
    // outside on the other axes, and each of the two texels adds its own.
    const auto row = [&](Int8 base, Int8 outside, Float8 result[4]) {
        Float8 right[4];
        ReadTexels<kFormat>(surface.Data, base + x.First * kBytes, result);
        ReadTexels<kFormat>(surface.Data, base + x.Second * kBytes, right);
        BlendBorder(outside | x.FirstOutside, sampler, result);
        BlendBorder(outside | x.SecondOutside, sampler, right);
        for (int i = 0; i < 4; ++i) result[i] += (right[i] - result[i]) * x.Weight;
    };
    // Blends two rows, or gives back the single row when the texture has one dimension. Volumes
    // call it twice, for eight texels in all.
    const auto plane = [&](Int8 base, Int8 outside, Float8 result[4]) {
        const auto pitch = std::int32_t(mip.RowPitch);
        row(base + y.First * pitch, outside | y.FirstOutside, result);
        if (count < 2) return;
        Float8 below[4];
        row(base + y.Second * pitch, outside | y.SecondOutside, below);
        for (int i = 0; i < 4; ++i) result[i] += (below[i] - result[i]) * y.Weight;
    };
    if (count < 3) {
        plane(surface.SliceOffset, Int8{}, out);
        return;
    }
    const auto pitch = std::int32_t(mip.SlicePitch);
    Float8 behind[4];
    // The slice offset can be left out, since SurfaceOf keeps it zero for volumes.
    plane(z.First * pitch, z.FirstOutside, out);
    plane(z.Second * pitch, z.SecondOutside, behind);
    for (int i = 0; i < 4; ++i) out[i] += (behind[i] - out[i]) * z.Weight;
}

// ---- Levels -------------------------------------------------------------------------------------------------------

int DimensionsOf(const ResourceView& view) {
    // Cubes count as two, because FindFace replaces their direction by a place on a face before
    // they are sampled.
    return view.Kind == ViewKind::Texture1D ? 1 : view.Kind == ViewKind::Texture3D ? 3 : 2;
}

/// Where a cube's direction points: its face, and the place on it.
void FindFace(TextureQuery& query) {
    const Float8 x = query.Coordinates[0], y = query.Coordinates[1], z = query.Coordinates[2];
    const Float8 ax = Abs(x), ay = Abs(y), az = Abs(z);
    // Exactly one axis is chosen in each lane: on a tie x goes before y, and y before z.
    const Int8 onX = (ax >= ay) & (ax >= az), onY = ~onX & (ay >= az);
    const Float8 major = Select(onX, ax, Select(onY, ay, az));
    const Int8 negative = Select(onX, x, Select(onY, y, z)) < 0.0f;
    // The direction (1, 0.5, 0) lies on x and is positive, so s is 0 and t is -0.5. With a scale
    // of 0.5 that lands at (0.5, 0.25) on face 0.
    const Float8 s = Select(onX, Select(negative, z, -z), Select(onY, x, Select(negative, -x, x)));
    const Float8 t = Select(onY, Select(negative, -z, z), -y);
    const Float8 scale = 0.5f / major;
    // A comparison sets all bits of a lane, so masking with 1 adds one for negative directions.
    // The faces thus run +x, -x, +y, -y, +z, -z from 0 to 5.
    const Float8 face = Select(onX, Float8{}, Select(onY, Splat(2.0f), Splat(4.0f))) + ToFloat(negative & 1);
    // Each cube of an array takes six slices: -y in cube 2 is 3 + 12 = 15. This overwrites the
    // slice and the coordinates, so it may run just once per query, on the caller's own copy.
    query.Slice = face + (query.Arrayed ? Floor(query.Slice + 0.5f) * 6.0f : Float8{});
    query.Coordinates[0] = s * scale + 0.5f;
    query.Coordinates[1] = t * scale + 0.5f;
    // Makes SurfaceOf apply the face as a slice, even when the cube isn't part of an array.
    query.Arrayed = true;
}

/// How a pixel's footprint lies on the texture.
struct Footprint {
    Float8 Level;                  // before bias and limits
    int Taps = 1;                  // along the long side
    // The whole side in texture coordinates, not yet divided among the taps.
    Float8 StepU = {}, StepV = {}; // the long side
};

Footprint FindFootprint(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query) {
    const TextureLevel& top = view.Levels[0];
    const float size[3] = {float(top.Width), float(top.Height), float(top.Depth)};
    const int count = DimensionsOf(view);
    Float8 lengthX = {}, lengthY = {}, dx[3], dy[3];
    for (int i = 0; i < count; ++i) {
        const bool given = query.Choice == LevelChoice::Gradients;
        dx[i] = given ? query.Dx[i] : DifferenceX(query.Coordinates[i]);
        dy[i] = given ? query.Dy[i] : DifferenceY(query.Coordinates[i]);
        // Squared lengths in texels of the top level, summed over the axes. Staying squared saves
        // the roots until the logarithm, where a factor of one half does the same job.
        lengthX += dx[i] * dx[i] * (size[i] * size[i]);
        lengthY += dy[i] * dy[i] * (size[i] * size[i]);
    }
    Footprint footprint;
    const Float8 longest = Max(lengthX, lengthY);
    if (sampler.MaxAnisotropy > 1 && count == 2) {
        // Squared lengths: four times is twice as long.
        const Float8 shortest = Max(Min(lengthX, lengthY), Splat(1e-12f));
        const Float8 most = longest / shortest;
        const int limit = std::min<int>(sampler.MaxAnisotropy, kMostTaps);
        // One number of taps serves all lanes, so the most stretched lane decides. Lanes whose
        // long side covers no more than one texel have no say, nor do those with an extreme ratio.
        float ratio = 1;
        for (int i = 0; i < kLanes; ++i)
            if (longest[i] > 1.0f && most[i] < 1e12f) ratio = std::max(ratio, most[i]);
        // The 0.1 keeps a slight excess from costing another tap: a squared ratio of 4.2 has a
        // root of about 2.05 and still gets two taps. The result is at least 1, whatever the
        // sampler's limit.
        footprint.Taps = std::clamp(int(std::ceil(std::sqrt(ratio) - 0.1f)), 1, std::max(limit, 1));
        const Int8 alongX = lengthX >= lengthY;
        footprint.StepU = Select(alongX, dx[0], dy[0]);
        footprint.StepV = Select(alongX, dx[1], dy[1]);
        // Each tap covers its part of the long side, and the level follows the larger of that part
        // and the short side. When the limit cuts the taps, the level rises instead: 16 texels by
        // 1 with four taps gives 256 / 16 = 16 squared, about level 2.
        const Float8 share = longest * (1.0f / float(footprint.Taps * footprint.Taps));
        footprint.Level = 0.5f * RoughLog2(Max(Max(share, shortest), Splat(1e-12f)));
        return footprint;
    }
    // Half the logarithm of the square is the logarithm of the length: 64 squared texels are 8 in
    // length, about level 3. The small minimum keeps zero out of the logarithm when the
    // coordinates don't change.
    footprint.Level = 0.5f * RoughLog2(Max(longest, Splat(1e-12f)));
    return footprint;
}

// When the limits cross, the upper one wins: with four levels, a least level of 5 yields 3 if the
// sampler allows that much. The outcome is never below zero, so it can serve as an index into the
// levels.
Float8 LimitLevel(const ResourceView& view, const SamplerState& sampler, Float8 level) {
    const float least = std::max(sampler.MinLod, view.MinLod);
    const float most = std::min(sampler.MaxLod, float(view.LevelCount - 1));
    return Max(Min(level, Splat(most)), Splat(std::max(std::min(least, most), 0.0f)));
}

template <TexelFormat kFormat>
void ReadLevel(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query, int level, bool linear,
               Float8 out[4]) {
    const Surface surface = SurfaceOf(view, level, query);
    const int count = DimensionsOf(view);
    if (linear)
        ReadLinear<kFormat>(surface, sampler, query.Coordinates, query.Offset, count, out);
    else
        ReadPoint<kFormat>(surface, sampler, query.Coordinates, query.Offset, count, out);
}

/// Samples at each lane's own level. Neighbours nearly always share theirs.
template <TexelFormat kFormat>
void ReadLevels(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query, Float8 level,
                Int8 magnified, Float8 out[4]) {
    // A single filter serves all eight lanes: one magnified lane is enough to choose the
    // magnifying filter for the rest.
    const bool linear = (Any(magnified) ? sampler.Magnify : sampler.Minify) == Filter::Linear;
    const bool between = sampler.Mip == Filter::Linear;
    // Between levels, 2.6 becomes level 2 with a weight of 0.6; otherwise it is rounded to level
    // 3. The limited level doesn't exceed the last one, so rounding can't go past it either.
    const Float8 from = Floor(between ? level : level + 0.5f);
    const Float8 weight = between ? level - from : Float8{};
    const Int8 whole = Truncate(from);
    // Holds the lanes still to be served. Each turn takes the level of the lowest one, reads all
    // eight lanes there and keeps those that share it. That lane always matches itself, so the
    // loop ends: levels 1, 1, 1, 1, 2, 2, 2, 2 take two turns.
    for (std::uint32_t rest = 0xFF; rest;) {
        const int at = whole[__builtin_ctz(rest)];
        const Int8 here = whole == at;
        Float8 texel[4];
        ReadLevel<kFormat>(view, sampler, query, at, linear, texel);
        // The second read is skipped when no lane of this turn needs it, and the last level has no
        // successor to blend with.
        if (Any(here & (weight > 0.0f)) && at + 1 < view.LevelCount) {
            Float8 next[4];
            ReadLevel<kFormat>(view, sampler, query, at + 1, linear, next);
            for (int i = 0; i < 4; ++i) texel[i] += (next[i] - texel[i]) * weight;
        }
        const std::uint32_t lanes = Bits(here);
        if (lanes == 0xFF) {
            std::copy_n(texel, 4, out);
            return;
        }
        for (int i = 0; i < 4; ++i) out[i] = Select(here, texel[i], out[i]);
        rest &= ~lanes;
    }
}

void Reorder(const ResourceView& view, Float8 result[4]) {
    constexpr std::uint32_t kPlain = 0x03020100;
    // The four selectors are compared as one number, in which the lowest byte is the first
    // channel. Most of the work is saved when they are already in order.
    if (reinterpret_cast<const std::uint32_t&>(view.Swizzle) == kPlain) return;
    // The copy is needed because the channels are rewritten in place. Selector 4 gives zero, and 5
    // or anything above gives one.
    const Float8 source[6] = {result[0], result[1], result[2], result[3], Float8{}, Splat(1.0f)};
    for (int i = 0; i < 4; ++i) result[i] = source[std::min<int>(view.Swizzle[i], 5)];
}

// Relies on the order of the kinds in the enumeration. The check for levels matters as well: later
// code reads level 0 and computes the last level without asking again.
bool IsTexture(const ResourceView& view) {
    return view.Kind >= ViewKind::Texture1D && view.Kind <= ViewKind::TextureCube && view.LevelCount > 0;
}

template <TexelFormat kFormat>
void SampleAs(const ResourceView& view, const SamplerState& sampler, TextureQuery& query, Float8 result[4]) {
    if (query.Choice == LevelChoice::Level) {
        ReadLevels<kFormat>(view, sampler, query, LimitLevel(view, sampler, query.Level + sampler.LodBias),
                            query.Level <= 0.0f, result);
        return;
    }
    const Footprint footprint = FindFootprint(view, sampler, query);
    Float8 wanted = footprint.Level + sampler.LodBias;
    if (query.Choice == LevelChoice::Bias) wanted += query.Level;
    const Float8 level = LimitLevel(view, sampler, wanted);
    if (footprint.Taps == 1) {
        ReadLevels<kFormat>(view, sampler, query, level, wanted <= 0.0f, result);
        return;
    }
    // The loop overwrites the query's coordinates for each tap, so the centre has to be kept here.
    const Float8 u = query.Coordinates[0], v = query.Coordinates[1];
    const float share = 1.0f / float(footprint.Taps);
    Float8 sum[4] = {};
    for (int i = 0; i < footprint.Taps; ++i) {
        // Spreads the taps evenly about the centre: four of them lie at -0.375, -0.125, 0.125 and
        // 0.375 of the long side.
        const float along = (float(i) + 0.5f) * share - 0.5f;
        query.Coordinates[0] = u + footprint.StepU * along;
        query.Coordinates[1] = v + footprint.StepV * along;
        Float8 texel[4];
        // More than one tap means that some lane is minified, so no lane is reported as magnified.
        ReadLevels<kFormat>(view, sampler, query, level, Int8{}, texel);
        for (int j = 0; j < 4; ++j) sum[j] += texel[j];
    }
    for (int j = 0; j < 4; ++j) result[j] = sum[j] * share;
}

// The pixels of a block lie close together, so one level and one footprint serve all eight.
bool SampleQuickly(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query, Float8 out[4]) {
    const Float8 u = query.Coordinates[0], v = query.Coordinates[1];
    const bool nearest = sampler.Magnify == Filter::Point;
    // Point filtering is served here for a single level. With several, false sends the caller down
    // the general path.
    if (view.LevelCount == 1 && nearest) ReadNearest(view, sampler, 0, u, v, out);
    if (nearest) return view.LevelCount == 1;
    if (view.LevelCount == 1) return ReadBilinear(view, sampler, 0, u, v, out);

    const TextureLevel& top = view.Levels[0];
    const auto width = float(top.Width), height = float(top.Height);
    const bool given = query.Choice == LevelChoice::Gradients;
    const Float8 ux = (given ? query.Dx[0] : DifferenceX(u)) * width,
                 vx = (given ? query.Dx[1] : DifferenceX(v)) * height;
    const Float8 uy = (given ? query.Dy[0] : DifferenceY(u)) * width,
                 vy = (given ? query.Dy[1] : DifferenceY(v)) * height;
    const Float8 alongX = ux * ux + vx * vx, alongY = uy * uy + vy * vy;
    // A 2 x 2 that the triangle doesn't touch may lie far out: the smaller footprint is the true one.
    const int at = alongX[0] + alongY[0] <= alongX[2] + alongY[2] ? 0 : 2;
    // From here on one lane speaks for the whole block, and the level and the taps are plain
    // numbers.
    const float longest = std::max(alongX[at], alongY[at]), shortest = std::min(alongX[at], alongY[at]);

    int taps = 1;
    float area = longest;
    if (sampler.MaxAnisotropy > 1 && longest > 1) {
        // Adds taps until they nearly cover the long side, stopping early by a factor of 1.5 on
        // the squares. For squared lengths of 64 and 1, six taps give 54 and seven give 73.5, so
        // it stops at seven if the limit allows.
        const int limit = std::min<int>(sampler.MaxAnisotropy, kMostTaps);
        while (taps < limit && float(taps * taps) * shortest * 1.5f < longest) ++taps;
        area = std::max(longest / float(taps * taps), shortest);
    }
    const float least = std::max({sampler.MinLod, view.MinLod, 0.0f});
    const float most = std::min(sampler.MaxLod, float(view.LevelCount - 1));
    const float bias = sampler.LodBias + (query.Choice == LevelChoice::Bias ? query.Level[at] : 0);
    const float wanted = 0.5f * RoughLog2(Splat(std::max(1e-12f, area)))[0] + bias;
    const float level = std::max(std::min(least, most), std::min(most, wanted));
    if (taps == 1) {
        const int lower = sampler.Mip == Filter::Linear ? int(level) : int(level + 0.5f);
        // A weight above zero means that the level lies below the last one, so the next level that
        // the trilinear read needs exists.
        const float weight = sampler.Mip == Filter::Linear ? level - float(lower) : 0;
        return weight == 0 ? ReadBilinear(view, sampler, lower, u, v, out)
                           : ReadTrilinear(view, sampler, lower, weight, u, v, out);
    }

    // Along the long side of the footprint. The taps share out the two levels between them instead of reading both.
    const bool isX = alongX[at] >= alongY[at];
    // The differences were scaled to texels above; dividing by the size turns them back into
    // texture coordinates.
    const float stepU = (isX ? ux : uy)[at] / width, stepV = (isX ? vx : vy)[at] / height;
    const float share = 1 / float(taps);
    Float8 sum[4] = {};
    for (int i = 0; i < taps; ++i) {
        const float along = (float(i) + 0.5f) * share;
        // Shifts each tap's level by its place along the side, so that the share of taps reading
        // the upper level matches the fraction. Level 1.25 with four taps gives 1.375, 1.625,
        // 1.875 and 2.125: three read level 1 and one reads level 2.
        const float shift = sampler.Mip == Filter::Linear ? along : 0.5f;
        const int tapLevel = std::min(int(level + shift), int(most));
        Float8 texel[4];
        if (!ReadBilinear(view, sampler, tapLevel, u + stepU * (along - 0.5f), v + stepV * (along - 0.5f), texel))
            return false;
        for (int j = 0; j < 4; ++j) sum[j] += texel[j];
    }
    for (int j = 0; j < 4; ++j) out[j] = sum[j] * share;
    return true;
}

Float8 Passes(Comparison comparison, Float8 reference, Float8 texel) {
    // Masks are all ones or all zeros, and 0x3F800000 is the bit pattern of 1.0f, so each lane
    // becomes 1 or 0 and can be blended.
    const auto number = [](Int8 mask) { return AsFloat(mask & 0x3F800000); };
    switch (comparison) {
    case Comparison::Less:
        return number(reference < texel);
    case Comparison::Equal:
        return number(reference == texel);
    case Comparison::LessEqual:
        return number(reference <= texel);
    case Comparison::Greater:
        return number(reference > texel);
    case Comparison::NotEqual:
        return number(reference != texel);
    case Comparison::GreaterEqual:
        return number(reference >= texel);
    case Comparison::Always:
        return Splat(1.0f);
    default:
        return Float8{};
    }
}

/// The four texels around a coordinate, in the order of the platform's gathers: lower left, lower right, upper right,
/// upper left. Gives the weights of the right and the lower ones.
void ReadCorners(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query, int level,
                 int component, Float8 corners[4], Float8& right, Float8& lower) {
    const Surface surface = SurfaceOf(view, level, query);
    const TextureLevel& mip = *surface.Level;
    const Axis x = FindTexels<true>(query.Coordinates[0], sampler.U, int(mip.Width), query.Offset[0]);
    const Axis y = FindTexels<true>(query.Coordinates[1], sampler.V, int(mip.Height), query.Offset[1]);
    right = x.Weight;
    lower = y.Weight;
    WithFormat(view.Format, [&]<TexelFormat kFormat>() {
        constexpr int kBytes = LayoutOf(kFormat).Bytes;
        const auto pitch = std::int32_t(mip.RowPitch);
        const auto read = [&](Int8 column, Int8 row, Int8 outside) {
            Float8 texel[4];
            ReadTexels<kFormat>(surface.Data, surface.SliceOffset + column * kBytes + row * pitch, texel);
            BlendBorder(outside, sampler, texel);
            // Swizzling before the pick makes the component count in the view's order. Callers
            // must not apply Reorder again.
            Reorder(view, texel);
            return texel[component];
        };
        corners[0] = read(x.First, y.Second, x.FirstOutside | y.SecondOutside);
        corners[1] = read(x.Second, y.Second, x.SecondOutside | y.SecondOutside);
        corners[2] = read(x.Second, y.First, x.SecondOutside | y.FirstOutside);
        corners[3] = read(x.First, y.First, x.FirstOutside | y.FirstOutside);
    });
}

// Picks one level for all eight lanes, that of lane 0. The added half makes the final truncation
// round to the nearest: 2.6 becomes 3.1 and then 3.
int FirstLevelOf(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query) {
    if (view.LevelCount == 1) return 0;
    if (query.Choice == LevelChoice::Level)
        return int(LimitLevel(view, sampler, query.Level + sampler.LodBias + 0.5f)[0]);
    return int(LimitLevel(view, sampler, FindFootprint(view, sampler, query).Level + sampler.LodBias + 0.5f)[0]);
}

} // namespace

void SampleTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& given, Float8* result) {
    if (!IsTexture(view)) {
        std::fill_n(result, 4, Float8{});
        return;
    }
    // The quick readers are handed no texel offsets, so a query that has them must take the
    // general path.
    const bool moved = given.Offset[0] || given.Offset[1];
    if (given.Choice != LevelChoice::Level && !given.Arrayed && !moved && IsQuickToSample(view, sampler) &&
        SampleQuickly(view, sampler, given, result)) {
        Reorder(view, result);
        return;
    }
    if (view.Kind == ViewKind::Texture3D && view.LevelCount == 1 && !moved && !given.Offset[2] &&
        ReadVolume(view, sampler, given.Coordinates, result)) {
        Reorder(view, result);
        return;
    }
    // A copy, because FindFace and the taps in SampleAs change the query.
    TextureQuery query = given;
    if (view.Kind == ViewKind::TextureCube) FindFace(query);
    WithFormat(view.Format, [&]<TexelFormat kFormat>() { SampleAs<kFormat>(view, sampler, query, result); });
    Reorder(view, result);
}

void SampleTexture2D(const ResourceView& view, const SamplerState& sampler, Float8 u, Float8 v, Float8* result) {
    TextureQuery query;
    query.Coordinates[0] = u;
    query.Coordinates[1] = v;
    SampleTexture(view, sampler, query, result);
}

void SampleTextureLevel2D(const ResourceView& view, const SamplerState& sampler, Float8 u, Float8 v, Float8 level,
                          Float8* result) {
    // Nearly always all lanes want the whole level 0.
    const Float8 wanted = level + sampler.LodBias;
    // A single level answers every request. Otherwise all eight lanes must want level 0 or less,
    // and neither lower limit may lift them above it. The upper limit needs no check, since levels
    // are never held below zero.
    const bool top = view.LevelCount == 1 || (Bits(wanted <= 0.0f) == 0xFF && sampler.MinLod <= 0 && view.MinLod <= 0);
    if (top && IsQuickToSample(view, sampler)) {
        const bool nearest = sampler.Magnify == Filter::Point;
        if (nearest) ReadNearest(view, sampler, 0, u, v, result);
        if (nearest || ReadBilinear(view, sampler, 0, u, v, result)) {
            Reorder(view, result);
            return;
        }
    }
    TextureQuery query;
    query.Coordinates[0] = u;
    query.Coordinates[1] = v;
    query.Level = level;
    query.Choice = LevelChoice::Level;
    SampleTexture(view, sampler, query, result);
}

Float8 CompareTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& given) {
    if (!IsTexture(view)) return Float8{};
    // Compares first and blends the outcomes, since a blend of depths would belong to no surface.
    // If the upper two pass and the lower two fail, a lower weight of 0.25 gives 0.75. The corners
    // here come upper row first, unlike those of ReadCorners.
    const auto mix = [&](Float8 depths[4], Float8 right, Float8 lower) {
        for (int i = 0; i < 4; ++i) depths[i] = Passes(sampler.Compare, given.Reference, depths[i]);
        const Float8 above = depths[0] + (depths[1] - depths[0]) * right;
        const Float8 below = depths[2] + (depths[3] - depths[2]) * right;
        return above + (below - above) * lower;
    };
    Float8 corners[4], right, lower;
    // Nearly all that is compared are shadow maps: one level, filtered.
    if (view.Kind == ViewKind::Texture2D && view.LevelCount == 1 && !given.Arrayed && !given.Offset[0] &&
        !given.Offset[1] && sampler.Magnify == Filter::Linear &&
        ReadDepths(view, sampler, 0, given.Coordinates[0], given.Coordinates[1], Int8{}, corners, right, lower))
        return mix(corners, right, lower);

    TextureQuery query = given;
    if (view.Kind == ViewKind::TextureCube) FindFace(query);
    const int level = FirstLevelOf(view, sampler, query);
    if (sampler.Magnify == Filter::Point && sampler.Minify == Filter::Point) {
        Float8 texel[4];
        WithFormat(view.Format,
                   [&]<TexelFormat kFormat>() { ReadLevel<kFormat>(view, sampler, query, level, false, texel); });
        return Passes(sampler.Compare, query.Reference, texel[0]);
    }
    if (view.Kind != ViewKind::Texture3D) {
        const TextureLevel& mip = view.Levels[level];
        // ReadDepths gets the offset as part of the coordinate: two texels on a width of 64 are
        // 0.03125.
        const Float8 u = query.Coordinates[0] + float(query.Offset[0]) / float(mip.Width);
        const Float8 v = query.Coordinates[1] + float(query.Offset[1]) / float(mip.Height);
        if (ReadDepths(view, sampler, level, u, v, SurfaceOf(view, level, query).SliceOffset, corners, right, lower))
            return mix(corners, right, lower);
    }
    // Takes the query with its original coordinates, because ReadCorners applies the offsets
    // itself.
    ReadCorners(view, sampler, query, level, 0, corners, right, lower);
    for (Float8& corner : corners) corner = Passes(sampler.Compare, query.Reference, corner);
    // These corners are in gather order, so the lower row blends from 0 to 1 and the upper one
    // from 3 to 2.
    const Float8 below = corners[0] + (corners[1] - corners[0]) * right;
    const Float8 above = corners[3] + (corners[2] - corners[3]) * right;
    return above + (below - above) * lower;
}

void GatherTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& given, Float8* result) {
    std::fill_n(result, 4, Float8{});
    if (!IsTexture(view)) return;
    TextureQuery query = given;
    if (view.Kind == ViewKind::TextureCube) FindFace(query);
    Float8 right, lower;
    // Gathers read level 0 whatever the query's level. The mask keeps the component within the
    // four channels, and the weights are dropped because nothing is blended.
    ReadCorners(view, sampler, query, 0, query.Component & 3, result, right, lower);
}

void GatherCompareTexture(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query,
                          Float8* result) {
    GatherTexture(view, sampler, query, result);
    // The four outcomes stay separate and in gather order; blending them is left to the caller.
    for (int i = 0; i < 4; ++i) result[i] = Passes(sampler.Compare, query.Reference, result[i]);
}

void QueryTextureLevel(const ResourceView& view, const SamplerState& sampler, const TextureQuery& query,
                       Float8* clampedAndRaw) {
    clampedAndRaw[0] = clampedAndRaw[1] = Float8{};
    if (!IsTexture(view)) return;
    // The raw level comes second in the output but has to be computed first, because the limited
    // one is derived from it.
    clampedAndRaw[1] = FindFootprint(view, sampler, query).Level + sampler.LodBias;
    clampedAndRaw[0] = LimitLevel(view, sampler, clampedAndRaw[1]);
}

} // namespace Platform::Shaders
