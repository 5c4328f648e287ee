/*
 * Compresses several 4 x 4 blocks at once, one in each lane, so blocks differ by masks and not by
 * branches. Each encoder starts from two ends, matches the texels to the palette between them,
 * lets Refit derive new ends from the indices, and keeps them in the lanes where the error fell.
 * The palettes repeat the decoder's rounding, so the errors are those of the decoded block. At the
 * end each lane is packed into words of its own.
 */
#include "Assets/BlockEncoder.h"

#include "Assets/BlockFit.h"

namespace Engine {

using namespace BlockFit;

namespace {

BlockChannel Select(LaneMask mask, const BlockChannel& yes, const BlockChannel& no) {
    BlockChannel result;
    for (std::size_t i = 0; i < 16; ++i) result[i] = Engine::Select(mask, yes[i], no[i]);
    return result;
}

template <std::size_t N>
Color<N> Select(LaneMask mask, const Color<N>& yes, const Color<N>& no) {
    Color<N> result;
    for (std::size_t c = 0; c < N; ++c) result[c] = Engine::Select(mask, yes[c], no[c]);
    return result;
}

Lanes Square(Lanes v) {
    return v * v;
}

// ---- BC1 ----

struct Bc1Match {
    Color<3> Ends[2]; ///< Of 5, 6 and 5 bits.
    BlockChannel Indices;
    Lanes Error = 0;
};

// The factors are 31/255 and 63/255: a red of 128 gives 15.56 and so 16. The clamp keeps each
// field within its bits even if an end leaves 0 to 255.
Color<3> PackRgb565(const Color<3>& color) {
    return {Clamp(Round(color[0] * 0.12156863f), 0, 31), Clamp(Round(color[1] * 0.24705882f), 0, 63),
            Clamp(Round(color[2] * 0.12156863f), 0, 31)};
}

// Repeats the top bits in float arithmetic, as the decoder does with shifts: 16 becomes 128 + 4 =
// 132.
Color<3> UnpackRgb565(const Color<3>& color) {
    return {color[0] * 8 + Floor(color[0] * 0.25f), color[1] * 4 + Floor(color[1] * 0.0625f),
            color[2] * 8 + Floor(color[2] * 0.25f)};
}

// Builds the palette from the quantized ends, so the error includes the loss of their bits. It is
// the one of four colours whichever end is greater; PackBc1 puts them in order.
Bc1Match MatchBc1Palette(const BlockTexels& texels, const Color<3>& first, const Color<3>& second) {
    Bc1Match match{{PackRgb565(first), PackRgb565(second)}, {}};
    Color<3> palette[4] = {UnpackRgb565(match.Ends[0]), UnpackRgb565(match.Ends[1])};
    for (std::size_t c = 0; c < 3; ++c) {
        palette[2][c] = Floor((palette[0][c] * 2 + palette[1][c] + 1) / 3);
        palette[3][c] = Floor((palette[0][c] + palette[1][c] * 2 + 1) / 3);
    }
    for (std::size_t i = 0; i < 16; ++i) {
        Lanes best = 1e30f, index = 0;
        for (int entry = 0; entry < 4; ++entry) {
            const Color<3>& color = palette[entry];
            const Lanes error =
                Square(texels[0][i] - color[0]) + Square(texels[1][i] - color[1]) + Square(texels[2][i] - color[2]);
            // This must come before best is lowered. The strict comparison leaves ties to the
            // lower index, so equal ends give 0 throughout.
            index = Engine::Select(error < best, static_cast<float>(entry), index);
            best = Min(best, error);
        }
        match.Indices[i] = index;
        match.Error += best;
    }
    return match;
}

/// How much of the first end each index takes: 1, 0, 2/3, 1/3.
BlockChannel Bc1Shares(const BlockChannel& indices) {
    BlockChannel shares;
    for (std::size_t i = 0; i < 16; ++i)
        shares[i] = Engine::Select(indices[i] >= 2, (4 - indices[i]) / 3, 1 - indices[i]);
    return shares;
}

// The floats are whole numbers, so the casts lose nothing. Equal ends go without indices: the
// decoder then reads index 3 as a hole, while index 0 gives the wanted colour.
std::uint64_t PackBc1(const Bc1Match& match, int lane) {
    std::uint64_t ends[2];
    for (int end = 0; end < 2; ++end) {
        const auto field = [&](std::size_t c) { return static_cast<std::uint64_t>(match.Ends[end][c][lane]); };
        ends[end] = field(0) << 11 | field(1) << 5 | field(2);
    }
    std::uint64_t indices = 0;
    for (std::size_t i = 0; i < 16; ++i) indices |= static_cast<std::uint64_t>(match.Indices[i][lane]) << (2 * i);

    // The order of the ends tells the mode of four colours from the one with a hole.
    if (ends[0] == ends[1]) return ends[0] | ends[1] << 16;
    // Swapping the ends exchanges index 0 with 1 and 2 with 3, a flip of each low bit: ends 5 and
    // 9 are stored as 9 and 5, and index 2, nearer to 5, becomes 3.
    if (ends[0] < ends[1]) return ends[1] | ends[0] << 16 | (indices ^ 0x55555555) << 32;
    return ends[0] | ends[1] << 16 | indices << 32;
}

// ---- BC4 ----

struct Bc4Match {
    Lanes Ends[2];
    BlockChannel Indices;
    Lanes Error = 0;
};

/// The first end must be the greater one.
Bc4Match MatchBc4Palette(const BlockChannel& values, Lanes first, Lanes second) {
    Bc4Match match{{first, second}, {}};
    Lanes palette[8] = {first, second};
    // Entry i takes 8 - i parts of the first end and i - 1 of the second: between 255 and 0, entry
    // 2 is (6 * 255 + 3) / 7, so 219.
    for (int i = 2; i < 8; ++i)
        palette[i] = Floor((first * static_cast<float>(8 - i) + second * static_cast<float>(i - 1) + 3) / 7);
    for (std::size_t i = 0; i < 16; ++i) {
        Lanes best = 1e30f, index = 0;
        for (int entry = 0; entry < 8; ++entry) {
            const Lanes error = Square(values[i] - palette[entry]);
            index = Engine::Select(error < best, static_cast<float>(entry), index);
            best = Min(best, error);
        }
        match.Indices[i] = index;
        match.Error += best;
    }
    return match;
}

/// How much of the first end each index takes: 1, 0, then down from 6/7 to 1/7.
BlockChannel Bc4Shares(const BlockChannel& indices) {
    BlockChannel shares;
    for (std::size_t i = 0; i < 16; ++i)
        shares[i] = Engine::Select(indices[i] >= 2, (8 - indices[i]) / 7, 1 - indices[i]);
    return shares;
}

// A smaller first end would switch the decoder to the palette with fixed 0 and 255. Equal ends do
// so too, but index 0 still means the first end, so the indices stay 0.
std::uint64_t PackBc4(const Bc4Match& match, int lane) {
    const auto first = static_cast<std::uint64_t>(match.Ends[0][lane]);
    const auto second = static_cast<std::uint64_t>(match.Ends[1][lane]);
    std::uint64_t block = first | second << 8;
    if (first == second) return block;
    for (std::size_t i = 0; i < 16; ++i) block |= static_cast<std::uint64_t>(match.Indices[i][lane]) << (16 + 3 * i);
    return block;
}

// ---- BC7 ----

struct Bc7Match {
    Color<4> Ends[2]; ///< Of 8 bits, the lowest being the end's parity.
    BlockChannel Indices;
    Lanes Error = 0;
};

/// The sixteen steps between two ends, in 64ths: 0, 4, 9, 13 ... 64.
Lanes Bc7Weight(Lanes index) {
    // Matches the decoder's table: index 2 gives 8.53 and so 9. The weights of an index and of 15
    // minus it add up to 64, on which PackBc7 relies.
    return Round(index * (64.0f / 15));
}

/// The nearest end that has the parity, 0 or 1, in all channels.
Color<4> QuantizeBc7End(const Color<4>& end, float parity) {
    Color<4> result;
    // An end of 200.6 becomes 201 with parity 1 and 200 with parity 0. Parity 1 spans 1 to 255,
    // parity 0 spans 0 to 254.
    for (std::size_t c = 0; c < 4; ++c) result[c] = Clamp(Round((end[c] - parity) * 0.5f), 0, 127) * 2 + parity;
    return result;
}

// Projects each texel onto the line between the ends and measures four indices round that place
// instead of all sixteen. The ends must be quantized already, as they are stored unchanged.
Bc7Match MatchBc7Mode6(const BlockTexels& texels, const Color<4>& first, const Color<4>& second) {
    Bc7Match match{{first, second}, {}};
    Color<4> difference, start;
    for (std::size_t c = 0; c < 4; ++c) {
        difference[c] = second[c] - first[c];
        // The added half makes the Floor below round, as the decoder's + 32 does before its shift.
        start[c] = first[c] + 0.5f;
    }
    const Lanes length = Dot<4>(difference, difference);
    // Dividing by the squared length gives places in 64ths. Equal ends would divide by 0, so their
    // texels all get place 0.
    const Lanes scale = Engine::Select(length > 0, 64 / length, 0);

    for (std::size_t i = 0; i < 16; ++i) {
        Color<4> offset;
        for (std::size_t c = 0; c < 4; ++c) offset[c] = texels[c][i] - first[c];
        // The step just below the texel's place on the line; the rounding of the palette can favour its neighbours.
        const Lanes place = Floor(Dot<4>(offset, difference) * scale);
        // Place 32 gives 487 / 64 and so 7, and the loop tries 6 to 9. Places beyond the ends are
        // held at 0 or 15.
        const Lanes below = Clamp(Floor((place * 15 + 7) * (1.0f / 64)), 0, 15);

        Lanes best = 1e30f, index = 0;
        for (int step = -1; step <= 2; ++step) {
            const Lanes candidate = Clamp(below + static_cast<float>(step), 0, 15);
            const Lanes weight = Bc7Weight(candidate) * (1.0f / 64);
            Lanes error = 0;
            for (std::size_t c = 0; c < 4; ++c)
                error += Square(texels[c][i] - Floor(start[c] + difference[c] * weight));
            index = Engine::Select(error < best, candidate, index);
            best = Min(best, error);
        }
        match.Indices[i] = index;
        match.Error += best;
    }
    return match;
}

void Take(LaneMask mask, const Bc7Match& match, Bc7Match& best) {
    for (int end = 0; end < 2; ++end) best.Ends[end] = Select(mask, match.Ends[end], best.Ends[end]);
    best.Indices = Select(mask, match.Indices, best.Indices);
    best.Error = Engine::Select(mask, match.Error, best.Error);
}

/// Tries the parities of both ends. Opaque blocks keep their alpha only when both are odd.
Bc7Match MatchBc7Parities(const BlockTexels& texels, const Ends<4>& ends, LaneMask hasAlpha) {
    const Color<4> oddLow = QuantizeBc7End(ends.Low, 1), oddHigh = QuantizeBc7End(ends.High, 1);
    const Bc7Match odd = MatchBc7Mode6(texels, oddLow, oddHigh);
    if (hasAlpha.Bits() == 0) return odd;

    const Color<4> evenLow = QuantizeBc7End(ends.Low, 0), evenHigh = QuantizeBc7End(ends.High, 0);
    Bc7Match best = MatchBc7Mode6(texels, evenLow, evenHigh);
    for (const Bc7Match& match :
         {MatchBc7Mode6(texels, oddLow, evenHigh), MatchBc7Mode6(texels, evenLow, oddHigh), odd})
        Take(match.Error < best.Error, match, best);
    // Lanes without alpha keep the odd pair even when another has less error, since an even end
    // can't exceed an alpha of 254.
    Bc7Match result = odd;
    Take(hasAlpha, best, result);
    return result;
}

void PackBc7(const Bc7Match& match, int lane, std::uint64_t& low, std::uint64_t& high) {
    std::uint64_t indices[16];
    for (std::size_t i = 0; i < 16; ++i) indices[i] = static_cast<std::uint64_t>(match.Indices[i][lane]);
    // The first index has no room for its top bit: the line is turned round when it is set.
    const bool turn = indices[0] >= 8;
    // 15 - index reaches the same colour from the other end: 9 with weight 38 becomes 6 with
    // weight 26, which fits into three bits.
    const Color<4>&first = match.Ends[turn], &second = match.Ends[!turn];

    low = 1 << 6;
    for (std::size_t c = 0; c < 4; ++c) {
        low |= static_cast<std::uint64_t>(first[c][lane]) >> 1 << (7 + 14 * c);
        low |= static_cast<std::uint64_t>(second[c][lane]) >> 1 << (14 + 14 * c);
    }
    // Only the parity survives this shift. Red can speak for all channels, as QuantizeBc7End gives
    // them the same one.
    low |= static_cast<std::uint64_t>(first[0][lane]) << 63;
    high = static_cast<std::uint64_t>(second[0][lane]) & 1;
    for (std::size_t i = 0; i < 16; ++i) high |= (turn ? 15 - indices[i] : indices[i]) << (i == 0 ? 1 : 4 * i);
}

} // namespace

BlockWords EncodeBc1Block(const BlockTexels& texels) {
    const Ends<3> line = FitLine<3>(texels);
    Bc1Match best = MatchBc1Palette(texels, line.High, line.Low);
    LaneMask active = best.Error >= 0;
    for (int i = 0; i < kRefinements; ++i) {
        const BlockChannel shares = Bc1Shares(best.Indices);
        const Refit refit(shares);
        Color<3> first, second;
        for (std::size_t c = 0; c < 3; ++c) refit.Solve(texels[c], first[c], second[c]);
        const Bc1Match match = MatchBc1Palette(texels, first, second);
        // A lane that doesn't improve is out for good: its indices stay, so another refit would
        // only repeat the result. Lanes without a solution were matched along with the rest and
        // are dropped here.
        active = active & refit.IsSolvable() & (match.Error < best.Error);
        if (active.Bits() == 0) break;
        for (int end = 0; end < 2; ++end) best.Ends[end] = Select(active, match.Ends[end], best.Ends[end]);
        best.Indices = Select(active, match.Indices, best.Indices);
        best.Error = Engine::Select(active, match.Error, best.Error);
    }

    BlockWords blocks;
    for (int lane = 0; lane < kLaneCount; ++lane) blocks[static_cast<std::size_t>(lane)] = PackBc1(best, lane);
    return blocks;
}

BlockWords EncodeBc4Block(const BlockChannel& values) {
    Lanes highest = 0, lowest = 255;
    for (const Lanes value : values) {
        highest = Max(highest, value);
        lowest = Min(lowest, value);
    }
    Bc4Match best = MatchBc4Palette(values, highest, lowest);
    LaneMask active = highest > lowest;
    for (int i = 0; i < kRefinements; ++i) {
        active = active & (best.Error > 0);
        if (active.Bits() == 0) break;
        const BlockChannel shares = Bc4Shares(best.Indices);
        const Refit refit(shares);
        Lanes first, second;
        refit.Solve(values, first, second);
        // Rounded before the match, because MatchBc4Palette takes the ends as they are and PackBc4
        // cuts off fractions.
        first = Round(first);
        second = Round(second);
        const Bc4Match match = MatchBc4Palette(values, first, second);
        // first > second keeps the order that PackBc4 needs; ends that met or crossed are given
        // up, whatever their error.
        active = active & refit.IsSolvable() & (first > second) & (match.Error < best.Error);
        best.Ends[0] = Engine::Select(active, first, best.Ends[0]);
        best.Ends[1] = Engine::Select(active, second, best.Ends[1]);
        best.Indices = Select(active, match.Indices, best.Indices);
        best.Error = Engine::Select(active, match.Error, best.Error);
    }

    BlockWords blocks;
    for (int lane = 0; lane < kLaneCount; ++lane) blocks[static_cast<std::size_t>(lane)] = PackBc4(best, lane);
    return blocks;
}

std::array<BlockWords, 2> EncodeBc7Block(const BlockTexels& texels) {
    Lanes alpha = 255;
    for (const Lanes value : texels[3]) alpha = Min(alpha, value);
    const LaneMask hasAlpha = alpha < 255;

    Bc7Match best = MatchBc7Parities(texels, FitLine<4>(texels), hasAlpha);
    LaneMask active = best.Error > 0;
    for (int i = 0; i < kRefinements && active.Bits() != 0; ++i) {
        BlockChannel shares;
        // The weight counts towards the second end, here High, so High comes first in Solve. In
        // BC1 and BC4 the shares belong to the first end.
        for (std::size_t texel = 0; texel < 16; ++texel) shares[texel] = Bc7Weight(best.Indices[texel]) * (1.0f / 64);
        const Refit refit(shares);
        Ends<4> ends;
        for (std::size_t c = 0; c < 4; ++c) refit.Solve(texels[c], ends.High[c], ends.Low[c]);
        const Bc7Match match = MatchBc7Parities(texels, ends, hasAlpha);
        active = active & refit.IsSolvable() & (match.Error < best.Error);
        Take(active, match, best);
        // Exact lanes leave, and the loop stops once none is active.
        active = active & (best.Error > 0);
    }

    std::array<BlockWords, 2> blocks;
    for (int lane = 0; lane < kLaneCount; ++lane) {
        const auto i = static_cast<std::size_t>(lane);
        PackBc7(best, lane, blocks[0][i], blocks[1][i]);
    }
    return blocks;
}

} // namespace Engine
