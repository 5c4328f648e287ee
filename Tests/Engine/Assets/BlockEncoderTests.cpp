/*
 * Holds a plain scalar encoder for BC1, BC4 and BC7 and demands that the encoder working on many
 * blocks at once gives the same bits. The scalar encoders share one course: choose two ends, give
 * each texel its nearest index, solve for better ends from those indices, keep them only if the
 * error falls, then pack the bits. Because the comparison is exact, the order of float operations
 * and the handling of ties are part of the contract, and a change to one encoder needs the same
 * change in the other. A second test sends simple blocks through the decoder, so that the two
 * encoders can't merely agree on something wrong.
 */
#include "Assets/BlockDecoder.h"
#include "Assets/BlockEncoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>

namespace Engine {
namespace {

using Texel = std::array<float, 4>;
using Block = std::array<Texel, 16>;

// ---- The same fit, one block at a time and as plainly as it can be said ----

template <std::size_t N>
struct Line {
    // Ends along an axis, not the least and greatest of each channel: a channel that falls while
    // the widest one rises is greater in Low.
    std::array<float, N> Low, High;
};

// Finds the direction in which the texels spread most by multiplying a vector with their
// covariance again and again, then takes the outermost texels along it as ends. A flat block gets
// its mean for both ends.
template <std::size_t N>
Line<N> FitLine(const Block& block) {
    std::array<float, N> mean{}, axis{};
    for (std::size_t c = 0; c < N; ++c) {
        for (const Texel& texel : block) mean[c] += texel[c];
        mean[c] /= 16;
    }
    // Sums that aren't divided by 16: the direction is the same without it, but the thresholds
    // below are meant for sums.
    std::array<std::array<float, N>, N> covariance{};
    for (std::size_t a = 0; a < N; ++a)
        for (std::size_t b = 0; b < N; ++b)
            for (const Texel& texel : block) covariance[a][b] += (texel[a] - mean[a]) * (texel[b] - mean[b]);
    std::size_t widest = 0;
    for (std::size_t c = 1; c < N; ++c)
        if (covariance[c][c] > covariance[widest][widest]) widest = c;
    // The row of the widest channel is a start that can't be at right angles to the main
    // direction. With no spread the axis stays zero, and the loop below ends at its first step.
    if (covariance[widest][widest] >= 1e-6f) axis = covariance[widest];
    for (int i = 0; i < 8; ++i) {
        std::array<float, N> next{};
        float square = 0;
        for (std::size_t a = 0; a < N; ++a) {
            for (std::size_t b = 0; b < N; ++b) next[a] += covariance[a][b] * axis[b];
            square += next[a] * next[a];
        }
        // Guards the division by the length. A zero axis puts every texel at place 0, so both ends
        // become the mean.
        if (square < 1e-12f) {
            axis = {};
            break;
        }
        for (std::size_t c = 0; c < N; ++c) axis[c] = next[c] / std::sqrt(square);
    }
    // Zero is the place of the mean, which lies between the outermost texels, so starting there
    // doesn't widen the line.
    float low = 0, high = 0;
    for (const Texel& texel : block) {
        float place = 0;
        for (std::size_t c = 0; c < N; ++c) place += (texel[c] - mean[c]) * axis[c];
        low = std::min(low, place);
        high = std::max(high, place);
    }
    Line<N> line;
    for (std::size_t c = 0; c < N; ++c) {
        // An end lies on the axis and not on a texel, so it can leave the range of a byte.
        line.Low[c] = std::clamp(mean[c] + low * axis[c], 0.0f, 255.0f);
        line.High[c] = std::clamp(mean[c] + high * axis[c], 0.0f, 255.0f);
    }
    return line;
}

/// The best ends for given shares of the first one; false when there is no single answer.
template <std::size_t N>
bool Refit(const Block& block, const std::array<float, 16>& shares, std::array<float, N>& first,
           std::array<float, N>& second) {
    // Least squares: each texel should equal w * first + (1 - w) * second, and these sums form the
    // two equations for the ends. With eight shares of 1 and eight of 0, ww and vv are 8, wv is 0
    // and the determinant is 64, so each end becomes the mean of its eight texels.
    float ww = 0, vv = 0, wv = 0;
    for (const float w : shares) {
        ww += w * w;
        vv += (1 - w) * (1 - w);
        wv += w * (1 - w);
    }
    const float determinant = vv * ww - wv * wv;
    // Equal shares in all texels give 0 here: one mix can't tell two ends apart. The ends are then
    // left unwritten, and callers must not use them.
    if (std::fabs(determinant) < 1e-6f) return false;
    for (std::size_t c = 0; c < N; ++c) {
        float wp = 0, vp = 0;
        for (std::size_t i = 0; i < 16; ++i) {
            wp += shares[i] * block[i][c];
            vp += (1 - shares[i]) * block[i][c];
        }
        first[c] = std::clamp((wp * vv - vp * wv) / determinant, 0.0f, 255.0f);
        second[c] = std::clamp((vp * ww - wp * wv) / determinant, 0.0f, 255.0f);
    }
    return true;
}

// One attempt at a block: a pair of ends, the index of each texel and the summed squared error by
// which attempts are compared. BC1 and BC4 use only the first element of each end, BC7 all four.
struct Match {
    std::array<unsigned, 4> First{}, Second{}; ///< As they are stored.
    std::array<int, 16> Indices{};
    int Error = 0;
};

/// Gives every texel the nearest of its candidates.
template <std::size_t N>
void ChooseIndices(const Block& block, const std::vector<std::array<int, N>>& palette, Match& match,
                   const std::function<std::pair<int, int>(const Texel&)>& range = {}) {
    for (std::size_t i = 0; i < 16; ++i) {
        // Both limits are included. Without a range the whole palette is tried.
        const auto [from, to] = range ? range(block[i]) : std::pair(0, static_cast<int>(palette.size()) - 1);
        // More than any texel can reach: four channels that are off by 255 give 260100.
        int best = 1 << 30;
        for (int k = from; k <= to; ++k) {
            int error = 0;
            for (std::size_t c = 0; c < N; ++c) {
                const int difference = static_cast<int>(block[i][c]) - palette[static_cast<std::size_t>(k)][c];
                error += difference * difference;
            }
            // On a tie the lower index stays. The bits depend on it, so `>` in its place would
            // choose other indices.
            if (error >= best) continue;
            best = error;
            match.Indices[i] = k;
        }
        match.Error += best;
    }
}

// Rounds to the nearest step and caps it. The value must not be negative, as it becomes unsigned;
// the callers pass ends clamped to 0 to 255. For green, 130 * 0.24705882 is 32.1, which gives 32.
unsigned Quantize(float value, float scale, unsigned most) {
    return std::min(static_cast<unsigned>(std::floor(value * scale + 0.5f)), most);
}

Match MatchBc1(const Block& block, const std::array<float, 3>& first, const std::array<float, 3>& second) {
    Match match;
    std::array<int, 3> ends[2];
    for (int end = 0; end < 2; ++end) {
        const std::array<float, 3>& color = end == 0 ? first : second;
        const unsigned r = Quantize(color[0], 0.12156863f, 31), g = Quantize(color[1], 0.24705882f, 63),
                       b = Quantize(color[2], 0.12156863f, 31);
        (end == 0 ? match.First : match.Second)[0] = r << 11 | g << 5 | b;
        // Widens to 8 bits by repeating the top bits below, so that both 0 and the maximum are
        // met: 31 becomes 248 + 7 = 255, and a green of 32 becomes 128 + 2 = 130.
        ends[end] = {static_cast<int>(r << 3 | r >> 2), static_cast<int>(g << 2 | g >> 4),
                     static_cast<int>(b << 3 | b >> 2)};
    }
    std::vector<std::array<int, 3>> palette{ends[0], ends[1], {}, {}};
    for (std::size_t c = 0; c < 3; ++c) {
        // The two mixes at a third, rounded to the nearest: ends of 255 and 0 give 511 / 3 = 170
        // and 256 / 3 = 85.
        palette[2][c] = (2 * ends[0][c] + ends[1][c] + 1) / 3;
        palette[3][c] = (ends[0][c] + 2 * ends[1][c] + 1) / 3;
    }
    ChooseIndices<3>(block, palette, match);
    return match;
}

std::uint64_t EncodeBc1(const Block& block) {
    const Line<3> line = FitLine<3>(block);
    Match best = MatchBc1(block, line.High, line.Low);
    for (int i = 0; i < 2; ++i) {
        // The share of the first end for each index, in the order of the palette in MatchBc1.
        constexpr float kShares[] = {1, 0, 2.0f / 3, 1.0f / 3};
        std::array<float, 16> shares;
        for (std::size_t k = 0; k < 16; ++k) shares[k] = kShares[best.Indices[k]];
        std::array<float, 3> first, second;
        if (!Refit<3>(block, shares, first, second)) break;
        const Match match = MatchBc1(block, first, second);
        // An equal error stops the search too, so the earlier ends stay.
        if (match.Error >= best.Error) break;
        best = match;
    }
    std::uint64_t a = best.First[0], b = best.Second[0], indices = 0;
    for (std::size_t i = 0; i < 16; ++i) {
        // BC1 reads four colours only if the first end is the greater number. Ends in the wrong
        // order are exchanged, which turns index 0 into 1 and 2 into 3 and back. Equal ends mean
        // the other mode, where index 3 is transparent, so every index becomes 0.
        constexpr int kSwapped[] = {1, 0, 3, 2};
        const int index = a == b ? 0 : a < b ? kSwapped[best.Indices[i]] : best.Indices[i];
        indices |= static_cast<std::uint64_t>(index) << (2 * i);
    }
    // Only after the loop, which needs the old order to know whether to exchange the indices.
    if (a < b) std::swap(a, b);
    return a | b << 16 | indices << 32;
}

Match MatchBc4(const Block& block, int a, int b) {
    Match match;
    match.First[0] = static_cast<unsigned>(a);
    match.Second[0] = static_cast<unsigned>(b);
    std::vector<std::array<int, 1>> palette{{a}, {b}};
    // Indices 2 to 7 go from the first end to the second in sevenths, rounded to the nearest: 255
    // and 0 give (6 * 255 + 3) / 7 = 219 for index 2.
    for (int i = 1; i < 7; ++i) palette.push_back({((7 - i) * a + i * b + 3) / 7});
    ChooseIndices<1>(block, palette, match);
    return match;
}

// Encodes the first channel alone. One channel needs no axis, so its extremes are the first ends.
std::uint64_t EncodeBc4(const Block& block) {
    int high = 0, low = 255;
    for (const Texel& texel : block) {
        high = std::max(high, static_cast<int>(texel[0]));
        low = std::min(low, static_cast<int>(texel[0]));
    }
    // Times 257 puts the value in both end bytes and leaves the indices 0: 8 becomes 0x0808.
    if (high == low) return static_cast<std::uint64_t>(high) * 257;
    Match best = MatchBc4(block, high, low);
    for (int i = 0; i < 2 && best.Error > 0; ++i) {
        std::array<float, 16> shares;
        for (std::size_t k = 0; k < 16; ++k) {
            const int index = best.Indices[k];
            // Index 0 is all of the first end and 1 none of it; 2 to 7 hold 6/7 down to 1/7.
            shares[k] = index < 2 ? static_cast<float>(1 - index) : static_cast<float>(8 - index) / 7;
        }
        std::array<float, 1> first, second;
        if (!Refit<1>(block, shares, first, second)) break;
        const int a = static_cast<int>(std::floor(first[0] + 0.5f)), b = static_cast<int>(std::floor(second[0] + 0.5f));
        // Rounded ends can meet or cross. BC4 would then read a palette of another kind than
        // MatchBc4 builds, so the search ends with what it has.
        if (a <= b) break;
        const Match match = MatchBc4(block, a, b);
        if (match.Error >= best.Error) break;
        best = match;
    }
    std::uint64_t bits = best.First[0] | best.Second[0] << 8;
    for (std::size_t i = 0; i < 16; ++i) bits |= static_cast<std::uint64_t>(best.Indices[i]) << (16 + 3 * i);
    return bits;
}

// Shares of the second end in 64ths. The table mirrors itself, as entry k and entry 15 - k add up
// to 64; EncodeBc7 relies on that when it exchanges the ends.
constexpr int kWeights[] = {0, 4, 9, 13, 17, 21, 26, 30, 34, 38, 43, 47, 51, 55, 60, 64};

Match MatchBc7(const Block& block, const Line<4>& line, unsigned p0, unsigned p1) {
    Match match;
    Texel start, difference;
    float square = 0;
    for (std::size_t c = 0; c < 4; ++c) {
        const auto quantize = [](float value, unsigned p) {
            // Each end has seven bits per channel and one lowest bit p for all its channels, so
            // this finds the nearest 2 * field + p. With p = 1, 130 gives field 65 and so 131; 255
            // is met exactly, while p = 0 reaches only 254.
            const float field = std::floor((value - static_cast<float>(p)) * 0.5f + 0.5f);
            return static_cast<unsigned>(std::clamp(field, 0.0f, 127.0f)) * 2 + p;
        };
        match.First[c] = quantize(line.Low[c], p0);
        match.Second[c] = quantize(line.High[c], p1);
        start[c] = static_cast<float>(match.First[c]);
        difference[c] = static_cast<float>(match.Second[c]) - start[c];
        square += difference[c] * difference[c];
    }
    std::vector<std::array<int, 4>> palette(16);
    for (std::size_t k = 0; k < 16; ++k)
        for (std::size_t c = 0; c < 4; ++c)
            palette[k][c] = (static_cast<int>(match.First[c]) * (64 - kWeights[k]) +
                             static_cast<int>(match.Second[c]) * kWeights[k] + 32) >>
                            6;
    // Tries only the entries around the texel's place on the line, measured in 64ths like the
    // weights. At place 32 the last weight not above it is 30, at index 7, so indices 6 to 9 are
    // compared.
    ChooseIndices<4>(block, palette, match, [&](const Texel& texel) {
        float place = 0;
        for (std::size_t c = 0; c < 4; ++c) place += (texel[c] - start[c]) * difference[c];
        // Equal ends have no direction. All entries are then the same, and the tie goes to index
        // 0.
        place *= square > 0 ? 64 / square : 0;
        int below = 0;
        for (int k = 1; k < 16; ++k) below += static_cast<float>(kWeights[k]) <= place;
        return std::pair(std::max(below - 1, 0), std::min(below + 2, 15));
    });
    return match;
}

std::array<std::uint64_t, 2> EncodeBc7(const Block& block) {
    const bool opaque = std::all_of(block.begin(), block.end(), [](const Texel& texel) { return texel[3] == 255; });
    const auto tryParities = [&](const Line<4>& line) {
        // An alpha of 255 needs the lowest bit set in both ends, so an opaque block has only this
        // one pair to try.
        if (opaque) return MatchBc7(block, line, 1, 1);
        Match best = MatchBc7(block, line, 0, 0);
        for (const auto& [p0, p1] : {std::pair(1u, 0u), std::pair(0u, 1u), std::pair(1u, 1u)})
            if (const Match match = MatchBc7(block, line, p0, p1); match.Error < best.Error) best = match;
        return best;
    };
    Match best = tryParities(FitLine<4>(block));
    for (int i = 0; i < 2 && best.Error > 0; ++i) {
        std::array<float, 16> shares;
        for (std::size_t k = 0; k < 16; ++k) shares[k] = static_cast<float>(kWeights[best.Indices[k]]) / 64;
        Line<4> line;
        // The weights are shares of the second end, which is High. It therefore takes the place of
        // the first result, the opposite of what the names in Refit suggest.
        if (!Refit<4>(block, shares, line.High, line.Low)) break;
        const Match match = tryParities(line);
        if (match.Error >= best.Error) break;
        best = match;
    }
    // The index of the first texel is stored in three bits, so it must be below 8. Exchanging the
    // ends and mirroring the indices gives the same colours: 12 becomes 3.
    if (best.Indices[0] >= 8) {
        std::swap(best.First, best.Second);
        for (int& index : best.Indices) index = 15 - index;
    }

    std::array<std::uint64_t, 2> bits{};
    std::size_t next = 0;
    // Appends the lowest bits first and runs on from the first word into the second. The calls
    // below must add up to 128 bits: 7 + 56 + 2 + 3 + 60.
    const auto write = [&](std::uint64_t value, std::size_t count) {
        for (std::size_t i = 0; i < count; ++i, ++next) bits[next / 64] |= (value >> i & 1) << next % 64;
    };
    // Six zeros and a one: BC7 tells its mode by the place of the first set bit.
    write(1 << 6, 7);
    for (std::size_t c = 0; c < 4; ++c) {
        write(best.First[c] >> 1, 7);
        write(best.Second[c] >> 1, 7);
    }
    // The lowest bit is the same in all channels of an end, so the first channel speaks for all.
    write(best.First[0] & 1, 1);
    write(best.Second[0] & 1, 1);
    for (std::size_t i = 0; i < 16; ++i) write(static_cast<std::uint64_t>(best.Indices[i]), i == 0 ? 3 : 4);
    return bits;
}

// ---- Comparisons ----

/// Blocks of many kinds: flat, between two colours, noise, few levels, with and without alpha.
std::vector<Block> MakeBlocks() {
    // A fixed seed and a plain remainder give the same blocks in each run and with each standard
    // library, so a block number in a failure can be found again.
    std::mt19937 random(5);
    const auto number = [&](int most) { return static_cast<int>(random() % static_cast<unsigned>(most + 1)); };
    std::vector<Block> blocks(4000);
    for (std::size_t n = 0; n < blocks.size(); ++n) {
        Texel ends[2];
        for (Texel& end : ends)
            for (float& value : end) value = static_cast<float>(number(255));
        // Block 13 gets noise of 32, which shifts values by -16 to 16, and 255 steps between its
        // ends. One step leaves only the two ends, three steps leave four levels.
        const int noise = n % 5 == 0 ? 0 : 1 << n % 8, steps = n % 7 == 0 ? 1 : n % 7 == 1 ? 3 : 255;
        for (Texel& texel : blocks[n]) {
            const float place = static_cast<float>(number(steps)) / static_cast<float>(steps);
            for (std::size_t c = 0; c < 4; ++c)
                texel[c] = std::clamp(std::round(ends[0][c] + (ends[1][c] - ends[0][c]) * place) +
                                          static_cast<float>(number(noise) - noise / 2),
                                      0.0f, 255.0f);
            // Sends a third of the blocks through the opaque branch of BC7.
            if (n % 3 == 0) texel[3] = 255;
        }
        if (n % 11 == 0) blocks[n].fill(blocks[n][0]);
    }
    return blocks;
}

// Turns the blocks inside out: each lane holds one block, and each vector one channel of one
// texel. It reads kLaneCount blocks from the pointer, so that many must be there.
BlockTexels Load(const Block* blocks) {
    BlockTexels texels;
    for (std::size_t c = 0; c < 4; ++c)
        for (std::size_t i = 0; i < 16; ++i) {
            float values[kLaneCount];
            for (std::size_t lane = 0; lane < kLaneCount; ++lane) values[lane] = blocks[lane][i][c];
            texels[c][i] = Lanes::Load(values);
        }
    return texels;
}

TEST(BlockEncoderTest, EightBlocksAtOnceGetTheBitsOfEachByItself) {
    const std::vector<Block> blocks = MakeBlocks();
    for (std::size_t first = 0; first < blocks.size(); first += kLaneCount) {
        const BlockTexels texels = Load(&blocks[first]);
        const BlockWords bc1 = EncodeBc1Block(texels), bc4 = EncodeBc4Block(texels[0]);
        const auto [low, high] = EncodeBc7Block(texels);
        for (std::size_t lane = 0; lane < kLaneCount; ++lane) {
            const Block& block = blocks[first + lane];
            // The number in the message is that of the block within MakeBlocks, not of its lane.
            ASSERT_EQ(bc1[lane], EncodeBc1(block)) << first + lane;
            ASSERT_EQ(bc4[lane], EncodeBc4(block)) << first + lane;
            ASSERT_EQ((std::array{low[lane], high[lane]}), EncodeBc7(block)) << first + lane;
        }
    }
}

TEST(BlockEncoderTest, SimpleBlocksKeepTheirTexels) {
    Block flat, checker;
    flat.fill({8, 130, 33, 255}); // All of it can be said in 5, 6 and 5 bits.
    for (std::size_t i = 0; i < 16; ++i) checker[i] = i % 2 ? Texel{255, 255, 255, 255} : Texel{0, 0, 0, 1};
    // Only two blocks are given; the remaining lanes hold zeros and aren't checked.
    const std::array<Block, kLaneCount> blocks{flat, checker};
    const BlockTexels texels = Load(blocks.data());
    const BlockWords bc1 = EncodeBc1Block(texels), bc4 = EncodeBc4Block(texels[0]);
    const auto [low, high] = EncodeBc7Block(texels);

    EXPECT_EQ(bc1[0], 0x0C040C04u) << "equal ends, no indices";
    EXPECT_EQ(bc4[0], 0x0808u);
    EXPECT_EQ(bc4[1] & 0xFFFF, 0x00FFu) << "the greater end first";
    DecodedBlock decoded;
    for (std::size_t lane = 0; lane < 2; ++lane) {
        // Reads the word as bytes in memory order, which is the stored order on a little-endian
        // machine.
        DecodeBc1Block(reinterpret_cast<const std::uint8_t*>(&bc1[lane]), decoded);
        for (std::size_t i = 0; i < 16; ++i)
            for (std::size_t c = 0; c < 3; ++c) EXPECT_EQ(decoded[i][c], blocks[lane][i][c]);
        // Writes the single channel into alpha, yet it is compared with red, from which it was
        // encoded.
        DecodeBc4Block(reinterpret_cast<const std::uint8_t*>(&bc4[lane]), decoded, 3);
        for (std::size_t i = 0; i < 16; ++i) EXPECT_EQ(decoded[i][3], blocks[lane][i][0]);
        const std::uint64_t words[] = {low[lane], high[lane]};
        ASSERT_TRUE(DecodeBc7Block(reinterpret_cast<const std::uint8_t*>(words), decoded));
        // The shared lowest bit can't suit each channel: an opaque block needs it set, so the flat
        // block's 8 is stored as 9.
        for (std::size_t i = 0; i < 16; ++i)
            for (std::size_t c = 0; c < 4; ++c) EXPECT_NEAR(decoded[i][c], blocks[lane][i][c], 1);
    }

    // The first set bit is the sixth and not the seventh, so it names a mode that the decoder has
    // to refuse.
    const std::uint8_t otherMode[16] = {0x20};
    EXPECT_FALSE(DecodeBc7Block(otherMode, decoded));
    // Equal ends with index 3 for the first texel and 0 for the others: the first is transparent
    // black, the second opaque.
    const std::uint8_t hole[8] = {0, 0, 0, 0, 3};
    DecodeBc1Block(hole, decoded);
    EXPECT_EQ(decoded[0], (std::array<std::uint8_t, 4>{}));
    EXPECT_EQ(decoded[1][3], 255);
}

} // namespace
} // namespace Engine
