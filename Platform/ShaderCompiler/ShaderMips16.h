#pragma once

#include "Platform/ShaderCompiler/ShaderCalls.h"

/// Filtered samples of textures with four bytes a texel, for two blocks of 4 x 2 pixels at once. Nearly all that covers
/// a surface is one of those; every other texture takes the way over the program's services.
namespace {

typedef std::uint16_t Shares __attribute__((vector_size(64))); // fractions of 65536
typedef long long Eight __attribute__((vector_size(64)));
typedef char Places __attribute__((vector_size(64)));

constexpr int kFourBytesOnCurve = 29; // sRGB

OP Shares times(Shares a, Shares b) {
    typedef std::int16_t Signed __attribute__((vector_size(64)));
    return Shares(__builtin_ia32_pmulhuw512_mask(Signed(a), Signed(b), Signed{}, -1));
}
OP Shares mix(Shares a, Shares b, Shares weight) {
    return times(a, ~weight) + times(b, weight);
}

/// The same fraction for the four components of eight texels.
OP Shares spread(F weight, int half8) {
    constexpr Places kLowTwice = {0, 1, 0, 1, 0, 1, 0, 1, 8, 9, 8, 9, 8, 9, 8, 9, 0, 1, 0, 1, 0, 1,
                                  0, 1, 8, 9, 8, 9, 8, 9, 8, 9, 0, 1, 0, 1, 0, 1, 0, 1, 8, 9, 8, 9,
                                  8, 9, 8, 9, 0, 1, 0, 1, 0, 1, 0, 1, 8, 9, 8, 9, 8, 9, 8, 9};
    const Eight wide = __builtin_convertvector(half(truncate(weight * 65535.0f), half8), Eight);
    return Shares(__builtin_ia32_pshufb512_mask(Places(wide), kLowTwice, Places{}, -1));
}

/// The texels on both sides of a coordinate, and how far it lies towards the second.
struct Sides {
    I First, Second;
    F Weight;
};
OP Sides sidesof(F place, Address mode, F size) {
    const bool wraps = mode == Address::Wrap;
    if (wraps) place -= floor(place);
    // Also keeps what is no number from becoming an address.
    const F x = maxn(minn(place * size - 0.5f, size - (wraps ? 0.5f : 1.0f)), V(wraps ? -0.5f : 0.0f));
    const F whole = floor(x);
    const I first = truncate(whole), end = truncate(size), second = first + 1;
    if (wraps) return {first + (end & (first < 0)), second & (second < end), x - whole};
    return {first, second - (second == end ? I{} + 1 : I{}), x - whole};
}

/// Exact to about one in a thousand: enough to choose levels by.
OP float roughlog2(float x) {
    const int bits = asint(x);
    const float m = asfloat((bits & 0x7FFFFF) | 0x3F800000);
    return float((bits >> 23) - 127) + (((-0.08156f * m + 0.64514f) * m - 2.12067f) * m + 4.07008f) * m - 2.51299f;
}

/// Filtered texels of one level of each block, as the shares of their components: of the first eight lanes, and of the
/// others.
static void filter(const TextureLevel* const levels[2], const SamplerState& sampler, bool onCurve, F u, F v,
                   Shares o[2]) {
    const auto both = [&](std::uint32_t TextureLevel::*member) {
        return V(int(levels[0]->*member), int(levels[1]->*member));
    };
    const Sides x = sidesof(u, sampler.U, itof(both(&TextureLevel::Width)));
    const Sides y = sidesof(v, sampler.V, itof(both(&TextureLevel::Height)));
    const I pitch = both(&TextureLevel::RowPitch), upper = y.First * pitch, lower = y.Second * pitch;
    alignas(64) int first[4][16]; // bytes: the upper row's two texels, and the lower row's
    const bool apart = any(x.Second - x.First - 1);
    *reinterpret_cast<I*>(first[0]) = upper + x.First * 4;
    *reinterpret_cast<I*>(first[2]) = lower + x.First * 4;
    if (apart) {
        *reinterpret_cast<I*>(first[1]) = upper + x.Second * 4;
        *reinterpret_cast<I*>(first[3]) = lower + x.Second * 4;
    }
    for (int i = 0; i < 2; ++i) {
        const char* const data = reinterpret_cast<const char*>(levels[i]->Data);
        // Neighbours come in one piece, unless the texture's edge parts them.
        const auto load = [&](int row) {
            const int* const places = first[row] + i * 8;
            const auto pair = [&](int lane) { return *reinterpret_cast<const long long*>(data + places[lane]); };
            if (__builtin_expect(!apart, true))
                return Eight{pair(0), pair(1), pair(2), pair(3), pair(4), pair(5), pair(6), pair(7)};
            Eight texels;
            for (int lane = 0; lane < 8; ++lane)
                texels[lane] = *reinterpret_cast<const unsigned*>(data + places[lane]) |
                               static_cast<long long>(*reinterpret_cast<const int*>(data + places[lane + 16])) << 32;
            return texels;
        };
        // Each byte twice is the byte as a fraction of 16 bits.
        constexpr Places kTwice = {0,  0,  1,  1,  2, 2, 3,  3,  8,  8,  9, 9, 10, 10, 11, 11, 0,  0,  1,  1, 2, 2,
                                   3,  3,  8,  8,  9, 9, 10, 10, 11, 11, 0, 0, 1,  1,  2,  2,  3,  3,  8,  8, 9, 9,
                                   10, 10, 11, 11, 0, 0, 1,  1,  2,  2,  3, 3, 8,  8,  9,  9,  10, 10, 11, 11};
        const auto widen = [&](Eight pairs, int shift) {
            const Shares plain =
                Shares(__builtin_ia32_pshufb512_mask(Places(pairs), kTwice + char(shift), Places{}, -1));
            // Squares lie close enough to light to be mixed; alpha is never on the curve.
            constexpr Shares kAlpha = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1,
                                       0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1};
            return onCurve ? (kAlpha != 0 ? plain : times(plain, plain)) : plain;
        };
        const Eight above = load(0), below = load(2);
        const Shares right = spread(x.Weight, i), down = spread(y.Weight, i);
        o[i] = mix(mix(widen(above, 0), widen(above, 4), right), mix(widen(below, 0), widen(below, 4), right), down);
    }
}

/// Samples as the texture unit does, at the level and along the line that the coordinates' changes from pixel to pixel
/// ask for. The pixels of a block lie close together, so one level and one footprint serve all of them.
OP void samplemips(const ResourceView& view, const SamplerState& sampler, F u, F v, F ux, F vx, F uy, F vy, F bias,
                   F o[4]) {
    const TextureLevel& top = view.Levels[0];
    const float width = float(int(top.Width)), height = float(int(top.Height));
    const F alongX = ux * ux * (width * width) + vx * vx * (height * height);
    const F alongY = uy * uy * (width * width) + vy * vy * (height * height);
    int lanes[2];
    float longest[2], shortest[2];
    int taps = 1;
    for (int i = 0; i < 2; ++i) {
        // A 2 x 2 that the triangle doesn't touch may lie far out: the smaller footprint is the true one.
        const int first = i * 8;
        const int at = alongX[first] + alongY[first] <= alongX[first + 2] + alongY[first + 2] ? first : first + 2;
        lanes[i] = at;
        longest[i] = maxn(alongX[at], alongY[at]);
        shortest[i] = minn(alongX[at], alongY[at]);
        const int limit = mini(sampler.MaxAnisotropy, kMostTaps);
        while (taps < limit && longest[i] > 1 && float(taps * taps) * shortest[i] * 1.5f < longest[i]) ++taps;
    }
    const float least = maxn(maxn(sampler.MinLod, view.MinLod), 0.0f);
    const float most = minn(sampler.MaxLod, float(view.LevelCount - 1));
    const bool between = sampler.Mip == Filter::Linear, onCurve = view.Format == kFourBytesOnCurve;
    float level[2];
    for (int i = 0; i < 2; ++i) {
        const float area = taps > 1 ? maxn(longest[i] / float(taps * taps), shortest[i]) : longest[i];
        const float wanted = 0.5f * roughlog2(maxn(area, 1e-12f)) + sampler.LodBias + bias[lanes[i]];
        level[i] = maxn(minn(least, most), minn(wanted, most)); // the last, should it be no number
    }

    Shares sum[2];
    if (taps == 1) {
        const float shift = between ? 0 : 0.5f;
        const int lower[] = {int(level[0] + shift), int(level[1] + shift)};
        const TextureLevel* const near[] = {&view.Levels[lower[0]], &view.Levels[lower[1]]};
        filter(near, sampler, onCurve, u, v, sum);
        const float rest[] = {level[0] - float(lower[0]), level[1] - float(lower[1])};
        if (between && (rest[0] > 0 || rest[1] > 0)) {
            const TextureLevel* const far[] = {near[0] + (rest[0] > 0), near[1] + (rest[1] > 0)};
            Shares next[2];
            filter(far, sampler, onCurve, u, v, next);
            for (int i = 0; i < 2; ++i)
                sum[i] = mix(sum[i], next[i], Shares{} + std::uint16_t(int(rest[i] * 65535.0f)));
        }
    } else {
        // Along the long side of the footprint. The taps share out the two levels between them instead of reading both.
        const float share = 1 / float(taps);
        const bool isX[] = {alongX[lanes[0]] >= alongY[lanes[0]], alongX[lanes[1]] >= alongY[lanes[1]]};
        const float stepU[] = {(isX[0] ? ux : uy)[lanes[0]], (isX[1] ? ux : uy)[lanes[1]]};
        const float stepV[] = {(isX[0] ? vx : vy)[lanes[0]], (isX[1] ? vx : vy)[lanes[1]]};
        const I second = kLane > 7;
        const F u1 = sel(second, V(stepU[1]), V(stepU[0])), v1 = sel(second, V(stepV[1]), V(stepV[0]));
        const Shares part = Shares{} + std::uint16_t(65536 / taps);
        sum[0] = sum[1] = Shares{};
        for (int i = 0; i < taps; ++i) {
            const float along = (float(i) + 0.5f) * share, shift = between ? along : 0.5f;
            const TextureLevel* const levels[] = {&view.Levels[mini(int(level[0] + shift), int(most))],
                                                  &view.Levels[mini(int(level[1] + shift), int(most))]};
            Shares tap[2];
            filter(levels, sampler, onCurve, u + u1 * (along - 0.5f), v + v1 * (along - 0.5f), tap);
            for (int k = 0; k < 2; ++k) sum[k] += times(tap[k], part);
        }
    }

    const auto words = [&](int which) {
        constexpr I kEven = {0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30};
        return __builtin_shuffle(I(sum[0]), I(sum[1]), kEven + which);
    };
    const I redGreen = words(0), blueAlpha = words(1);
    // Every step drops a fraction: full white would come out a little darker.
    const auto number = [](I word) { return minn(itof(word) * (1 / 65523.0f), V(1.0f)); };
    o[0] = number(redGreen & 0xFFFF);
    o[1] = number(shr(redGreen, V(16)));
    o[2] = number(blueAlpha & 0xFFFF);
    o[3] = number(shr(blueAlpha, V(16)));
    if (!onCurve) return;
    for (int i = 0; i < 3; ++i) {
        const F s = sqrt(o[i]);
        o[i] =
            s * (s * (s * (s * (s * 0.7494645593f - 1.7751368360f) + 1.7676699786f) + 0.1953403622f) + 0.0664129442f);
    }
}

/// Whether samplemips knows how to sample it.
OP bool hasmips(const ResourceView& view, const SamplerState& sampler) {
    const auto quick = [](Address mode) { return mode == Address::Wrap || mode == Address::Clamp; };
    return view.Kind == ViewKind::Texture2D && view.LevelCount && !view.FirstSlice &&
           (view.Format == kFourBytes || view.Format == kFourBytesOnCurve) && isinorder(view) &&
           sampler.Minify == Filter::Linear && sampler.Magnify == Filter::Linear && quick(sampler.U) &&
           quick(sampler.V);
}

/// A sample for pixels that choose the level by themselves.
static void samplepixels(const ResourceView& view, const SamplerState& sampler, LevelChoice choice, F u, F v, F ux,
                         F vx, F uy, F vy, F bias, F o[4]) {
    if (__builtin_expect(hasmips(view, sampler), true)) {
        samplemips(view, sampler, u, v, ux, vx, uy, vy, bias, o);
        return;
    }
    Query q;
    q.Coordinates[0] = u, q.Coordinates[1] = v;
    q.Dx[0] = ux, q.Dx[1] = vx, q.Dy[0] = uy, q.Dy[1] = vy;
    q.Level = bias;
    q.Choice = choice;
    sample(view, sampler, q, o);
}

} // namespace
