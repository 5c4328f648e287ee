/*
 * Unpacks one BC7 block of 128 bits into sixteen texels. The count of leading zero bits picks a
 * mode, and the mode's row in kModes says how many bits each following field takes. BitReader
 * hands these fields out one after the other, so the reads must keep the order of the format:
 * partition, rotation, selection, ends, lowest bits, indices. Each texel is then a blend of the
 * two ends of its subset. The tables are constant and nothing is kept between calls.
 */
#include "Platform/Direct3D12/Bc7.h"

#include <cstdint>
#include <cstring>
#include <utility>

namespace SoftwareDevice {

namespace {

// Who owns an extra lowest bit: nobody, each end by itself, or both ends of a subset together.
enum class Parity : std::uint8_t { None, OfEnd, OfSubset };

/// How a mode divides its bits.
struct Mode {
    int Subsets, PartitionBits, RotationBits, SelectionBits, ColorBits, AlphaBits;
    Parity LowestBit; ///< Of all channels, stored apart.
    int IndexBits, SecondIndexBits;
};

// Each row uses up the whole block, which is a good check after a change. Mode 6 takes 7 bits for
// its number, 4 channels * 2 ends * 7 = 56 for the ends, 2 lowest bits and 16 * 4 - 1 = 63 for the
// indices: 128 together.
constexpr Mode kModes[8] = {
    {3, 4, 0, 0, 4, 0, Parity::OfEnd, 3, 0}, {2, 6, 0, 0, 6, 0, Parity::OfSubset, 3, 0},
    {3, 6, 0, 0, 5, 0, Parity::None, 2, 0},  {2, 6, 0, 0, 7, 0, Parity::OfEnd, 2, 0},
    {1, 0, 2, 1, 5, 6, Parity::None, 2, 3},  {1, 0, 2, 0, 7, 8, Parity::None, 2, 2},
    {1, 0, 0, 0, 7, 7, Parity::OfEnd, 4, 0}, {2, 6, 0, 0, 5, 5, Parity::OfEnd, 2, 0},
};

/// The subset of each texel, the first one lowest: one bit for two subsets, two bits for three.
constexpr std::uint16_t kTwoSubsets[64] = {
    0xCCCC, 0x8888, 0xEEEE, 0xECC8, 0xC880, 0xFEEC, 0xFEC8, 0xEC80, 0xC800, 0xFFEC, 0xFE80, 0xE800, 0xFFE8,
    0xFF00, 0xFFF0, 0xF000, 0xF710, 0x008E, 0x7100, 0x08CE, 0x008C, 0x7310, 0x3100, 0x8CCE, 0x088C, 0x3110,
    0x6666, 0x366C, 0x17E8, 0x0FF0, 0x718E, 0x399C, 0xAAAA, 0xF0F0, 0x5A5A, 0x33CC, 0x3C3C, 0x55AA, 0x9696,
    0xA55A, 0x73CE, 0x13C8, 0x324C, 0x3BDC, 0x6996, 0xC33C, 0x9966, 0x0660, 0x0272, 0x04E4, 0x4E40, 0x2720,
    0xC936, 0x936C, 0x39C6, 0x639C, 0x9336, 0x9CC6, 0x817E, 0xE718, 0xCCF0, 0x0FCC, 0x7744, 0xEE22,
};
constexpr std::uint32_t kThreeSubsets[64] = {
    0xAA685050, 0x6A5A5040, 0x5A5A4200, 0x5450A0A8, 0xA5A50000, 0xA0A05050, 0x5555A0A0, 0x5A5A5050,
    0xAA550000, 0xAA555500, 0xAAAA5500, 0x90909090, 0x94949494, 0xA4A4A4A4, 0xA9A59450, 0x2A0A4250,
    0xA5945040, 0x0A425054, 0xA5A5A500, 0x55A0A0A0, 0xA8A85454, 0x6A6A4040, 0xA4A45000, 0x1A1A0500,
    0x0050A4A4, 0xAAA59090, 0x14696914, 0x69691400, 0xA08585A0, 0xAA821414, 0x50A4A450, 0x6A5A0200,
    0xA9A58000, 0x5090A0A8, 0xA8A09050, 0x24242424, 0x00AA5500, 0x24924924, 0x24499224, 0x50A50A50,
    0x500AA550, 0xAAAA4444, 0x66660000, 0xA5A0A5A0, 0x50A050A0, 0x69286928, 0x44AAAA44, 0x66666600,
    0xAA444444, 0x54A854A8, 0x95809580, 0x96969600, 0xA85454A8, 0x80959580, 0xAA141414, 0x96960000,
    0xAAAA1414, 0xA05050A0, 0xA0A5A5A0, 0x96000000, 0x40804080, 0xA9A8A9A8, 0xAAAAAA44, 0x2A4A5254,
};
/// The first texel of every subset saves the top bit of its index; so does texel 0.
constexpr std::uint8_t kSecondOfTwo[64] = {
    15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 2,  8, 2,  2, 8,
    8,  15, 2,  8,  2,  2,  8,  8,  2,  2,  15, 15, 6,  8,  2,  8,  15, 15, 2, 8,  2, 2,
    2,  15, 15, 6,  6,  2,  6,  8,  15, 15, 2,  2,  15, 15, 15, 15, 15, 2,  2, 15,
};
// These two tables serve the partitions of three subsets. The first texel of subset 0 is texel 0
// throughout and needs no table.
constexpr std::uint8_t kSecondOfThree[64] = {
    3, 3,  15, 15, 8, 3,  15, 15, 8,  8, 6,  6, 6,  5,  3,  3,  3, 3,  8, 15, 3, 3, 6, 10, 5, 8,  8, 6,  8,  5,  15, 15,
    8, 15, 3,  5,  6, 10, 8,  15, 15, 3, 15, 5, 15, 15, 15, 15, 3, 15, 5, 5,  5, 8, 5, 10, 5, 10, 8, 13, 15, 12, 3,  3,
};
constexpr std::uint8_t kThirdOfThree[64] = {
    15, 8, 8, 3,  15, 15, 3,  8,  15, 15, 15, 15, 15, 15, 15, 8,  15, 8,  15, 3,  15, 8,
    15, 8, 3, 15, 6,  10, 15, 15, 10, 8,  15, 3,  15, 10, 10, 8,  9,  10, 6,  15, 8,  15,
    3,  6, 6, 8,  15, 3,  15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 3,  15, 15, 8,
};

/// The share of the second end for each index, in 64ths.
constexpr std::uint8_t kWeights2[] = {0, 21, 43, 64};
constexpr std::uint8_t kWeights3[] = {0, 9, 18, 27, 37, 46, 55, 64};
constexpr std::uint8_t kWeights4[] = {0, 4, 9, 13, 17, 21, 26, 30, 34, 38, 43, 47, 51, 55, 60, 64};

// Any count of bits other than 2 or 3 is taken as 4. The index must fit that count, or the read
// leaves the table.
unsigned WeightOf(int indexBits, unsigned index) {
    return indexBits == 2 ? kWeights2[index] : indexBits == 3 ? kWeights3[index] : kWeights4[index];
}

/// Takes the block's bits from the lowest on.
class BitReader {
public:
    // Reads 16 bytes, which needn't be aligned. The first byte ends up lowest, as the machine is
    // little-endian.
    explicit BitReader(const std::byte* block) { std::memcpy(&m_Bits, block, sizeof m_Bits); }

    // A count of 0 gives 0 and takes nothing, so fields that a mode lacks can be read like the
    // others. The count must stay below 32.
    unsigned Take(int count) {
        const unsigned value = static_cast<unsigned>(m_Bits) & ((1u << count) - 1);
        m_Bits >>= count;
        return value;
    }

private:
    __extension__ unsigned __int128 m_Bits;
};

/// Which texels belong together.
struct Partition {
    int Subsets;
    unsigned Shape;

    unsigned SubsetOf(int texel) const {
        if (Subsets == 1) return 0;
        // One bit per texel for two subsets, two bits for three: texel 5 looks at bit 5, or at
        // bits 10 and 11.
        return Subsets == 2 ? kTwoSubsets[Shape] >> texel & 1 : kThreeSubsets[Shape] >> (2 * texel) & 3;
    }
    bool IsFirstOfSubset(int texel) const {
        return texel == 0 || (Subsets == 2 && texel == kSecondOfTwo[Shape]) ||
               (Subsets == 3 && (texel == kSecondOfThree[Shape] || texel == kThirdOfThree[Shape]));
    }
};

/// The two colours of each subset, as eight bits a channel.
struct Ends {
    unsigned Values[3][2][4] = {};

    Ends(BitReader& bits, const Mode& mode) {
        // The block stores all reds first, then all greens, blues and alphas, and within a channel
        // the ends subset by subset. That is why the channel is the outer loop.
        for (int channel = 0; channel < 4; ++channel)
            for (int i = 0; i < 2 * mode.Subsets; ++i)
                Values[i / 2][i % 2][channel] = bits.Take(channel < 3 ? mode.ColorBits : mode.AlphaBits);

        // Lives outside the loop because with OfSubset the second end uses the bit that was read
        // for the first one.
        unsigned parity = 0;
        for (int i = 0; i < 2 * mode.Subsets; ++i) {
            if (mode.LowestBit == Parity::OfEnd || (mode.LowestBit == Parity::OfSubset && i % 2 == 0))
                parity = bits.Take(1);
            for (int channel = 0; channel < 4; ++channel) {
                unsigned& value = Values[i / 2][i % 2][channel];
                int width = channel < 3 ? mode.ColorBits : mode.AlphaBits;
                // A mode without alpha bits is opaque.
                if (width == 0) {
                    value = 255;
                    continue;
                }
                // The lowest bit widens the value before it is stretched to eight bits. In mode 1,
                // six bits of 32 and a lowest bit of 0 make 64 in seven bits, which becomes 128 |
                // 64 >> 6 = 129.
                if (mode.LowestBit != Parity::None) value = value << 1 | parity, ++width;
                // The upper bits fill the lower ones, so that the greatest value becomes 255.
                value = value << (8 - width) | value >> (2 * width - 8);
            }
        }
    }
};

// A subset's first texel has one bit less, since the top bit of its index is known to be 0.
// Reading the full count there would shift all the indices after it.
void ReadWeights(BitReader& bits, const Partition& partition, int indexBits, unsigned weights[16]) {
    for (int i = 0; i < 16; ++i) weights[i] = WeightOf(indexBits, bits.Take(indexBits - partition.IsFirstOfSubset(i)));
}

} // namespace

void DecodeBc7(const std::byte* block, UINT texels[16]) {
    BitReader bits(block);
    int number = 0;
    while (number < 8 && bits.Take(1) == 0) ++number;
    // Eight zeros name no mode. Otherwise the loop has also taken the 1 that ended it, and the
    // reader stands at the first field.
    if (number == 8) {
        std::memset(texels, 0, 16 * sizeof *texels);
        return;
    }

    const Mode& mode = kModes[number];
    const Partition partition{mode.Subsets, bits.Take(mode.PartitionBits)};
    const unsigned rotation = bits.Take(mode.RotationBits), selection = bits.Take(mode.SelectionBits);
    const Ends ends(bits, mode);
    unsigned weights[2][16];
    ReadWeights(bits, partition, mode.IndexBits, weights[0]);
    if (mode.SecondIndexBits) ReadWeights(bits, partition, mode.SecondIndexBits, weights[1]);
    // With two sets of indices the selection bit says which one the colours use, and alpha gets
    // the other. In mode 4 a 1 gives the colours the finer 3-bit weights. With one set selection
    // is 0 and both share it; weights[1] then holds nothing and must not be read.
    const unsigned* colorWeights = weights[selection];
    const unsigned* alphaWeights = weights[mode.SecondIndexBits ? 1 - selection : 0];

    for (int i = 0; i < 16; ++i) {
        const auto& [first, second] = ends.Values[partition.SubsetOf(i)];
        unsigned channels[4];
        for (int c = 0; c < 4; ++c) {
            const unsigned weight = c < 3 ? colorWeights[i] : alphaWeights[i];
            // Adding 32, half of 64, rounds to the nearest value. Between 0 and 255 a weight of 21
            // gives (5355 + 32) >> 6 = 84.
            channels[c] = (first[c] * (64 - weight) + second[c] * weight + 32) >> 6;
        }
        // One of the colours can have taken the more precise place of alpha.
        if (rotation) std::swap(channels[3], channels[rotation - 1]);
        texels[i] = channels[0] | channels[1] << 8 | channels[2] << 16 | channels[3] << 24;
    }
}

} // namespace SoftwareDevice
