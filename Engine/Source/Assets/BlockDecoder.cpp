/*
 * Rebuilds the texels of compressed blocks: each decoder reads the block as 64-bit words, derives
 * a palette or a blend from two stored ends, and looks up an index of a few bits for each texel.
 * The BC4 decoder writes a single channel, so calls for different channels can fill the same
 * texels.
 */
#include "Assets/BlockDecoder.h"

#include <cstring>

namespace Engine {

namespace {

// memcpy works at any alignment; the shifts in the decoders expect the first byte in the lowest
// bits.
std::uint64_t ReadWord(const std::uint8_t* bytes) {
    std::uint64_t word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

std::array<unsigned, 3> UnpackRgb565(unsigned color) {
    const unsigned r = color >> 11, g = color >> 5 & 63, b = color & 31;
    // The top bits are repeated below, so that the full range is reached: 31 becomes 248 + 7 =
    // 255, and 16 becomes 132.
    return {r << 3 | r >> 2, g << 2 | g >> 4, b << 3 | b >> 2};
}

} // namespace

void DecodeBc1Block(const std::uint8_t* block, DecodedBlock& texels) {
    const std::uint64_t word = ReadWord(block);
    const unsigned first = word & 0xFFFF, second = word >> 16 & 0xFFFF;
    const std::array<unsigned, 3> a = UnpackRgb565(first), b = UnpackRgb565(second);
    std::array<std::array<std::uint8_t, 4>, 4> palette{};
    for (std::size_t c = 0; c < 3; ++c) {
        // The order of the ends is the mode: a greater first end gives two colours between them,
        // otherwise there is one, and index 3 is a black hole with alpha 0.
        const bool four = first > second;
        const unsigned colors[] = {a[c], b[c], four ? (2 * a[c] + b[c] + 1) / 3 : (a[c] + b[c] + 1) / 2,
                                   four ? (a[c] + 2 * b[c] + 1) / 3 : 0};
        for (std::size_t i = 0; i < 4; ++i) palette[i][c] = static_cast<std::uint8_t>(colors[i]);
    }
    for (std::size_t i = 0; i < 4; ++i) palette[i][3] = i == 3 && first <= second ? 0 : 255;
    for (std::size_t i = 0; i < 16; ++i) texels[i] = palette[word >> (32 + 2 * i) & 3];
}

void DecodeBc4Block(const std::uint8_t* block, DecodedBlock& texels, std::size_t channel) {
    const std::uint64_t word = ReadWord(block);
    const unsigned a = word & 255, b = word >> 8 & 255;
    unsigned palette[8] = {a, b};
    // Ends of 255 and 0 give six steps between, from 219 down to 36. In the other order there are
    // four steps, then 0, left from the initializer, and 255.
    if (a > b)
        for (unsigned i = 1; i < 7; ++i) palette[i + 1] = ((7 - i) * a + i * b + 3) / 7;
    else
        for (unsigned i = 1; i < 5; ++i) palette[i + 1] = ((5 - i) * a + i * b + 2) / 5;
    if (a <= b) palette[7] = 255;
    for (std::size_t i = 0; i < 16; ++i)
        texels[i][channel] = static_cast<std::uint8_t>(palette[word >> (16 + 3 * i) & 7]);
}

bool DecodeBc7Block(const std::uint8_t* block, DecodedBlock& texels) {
    static constexpr unsigned kWeights[16] = {0, 4, 9, 13, 17, 21, 26, 30, 34, 38, 43, 47, 51, 55, 60, 64};
    const std::uint64_t low = ReadWord(block), high = ReadWord(block + 8);
    // The lowest set bit tells the mode, so mode 6 has bit 6 set and the six below clear. Other
    // blocks leave the texels untouched.
    if ((low & 127) != 64) return false;
    for (std::size_t c = 0; c < 4; ++c) {
        // Seven bits per channel, and a lowest bit that all channels of an end share: the top bit
        // of the low word, or bit 0 of the high one for the second end.
        const unsigned first = (low >> (7 + 14 * c) & 127) << 1 | low >> 63;
        const unsigned second = (low >> (14 + 14 * c) & 127) << 1 | (high & 1);
        for (std::size_t i = 0; i < 16; ++i) {
            // The first index has only three bits, as bit 0 of this word is taken; the others have
            // four.
            const unsigned weight = kWeights[i == 0 ? high >> 1 & 7 : high >> (4 * i) & 15];
            texels[i][c] = static_cast<std::uint8_t>((first * (64 - weight) + second * weight + 32) >> 6);
        }
    }
    return true;
}

} // namespace Engine
