/*
 * Builds the levels of a texture, packs them into blocks of 4 by 4 texels, and unpacks them again
 * to measure the loss. BuildTextureData picks one format for the whole texture, makes the smaller
 * levels, and encodes each in turn. The encoder takes eight blocks at a time, one in each SIMD
 * lane, and spreads these groups over the workers. BlockGrid gives encoder and decoder the same
 * order of blocks and texels, so they must keep sharing it.
 */
#include "Assets/TextureLevels.h"

#include "Assets/BlockDecoder.h"
#include "Assets/BlockEncoder.h"
#include "Core/ParallelFor.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Engine {

namespace {

/// Averages of directions are shorter than the directions.
void RestoreNormals(std::vector<std::uint8_t>& pixels) {
    for (std::size_t i = 0; i + 4 <= pixels.size(); i += 4) {
        float normal[3], square = 0;
        for (std::size_t c = 0; c < 3; ++c) {
            // Bytes from 0 to 255 stand for -1 to 1. An average of 128, 128, 191 is about 0.004,
            // 0.004, 0.498 with length 0.498; stretched to length 1 and rounded it becomes 129,
            // 129, 255.
            normal[c] = static_cast<float>(pixels[i + c]) / 127.5f - 1;
            square += normal[c] * normal[c];
        }
        const float length = std::sqrt(square);
        if (length < 0.0001f) continue;
        for (std::size_t c = 0; c < 3; ++c)
            pixels[i + c] =
                static_cast<std::uint8_t>(std::clamp((normal[c] / length + 1) * 127.5f + 0.5f, 0.0f, 255.0f));
    }
}

/// The blocks of a level, row by row from the top. At the edges they repeat the last column and row.
class BlockGrid {
public:
    // Columns and rows round up, so a width of 5 gives (5 + 3) / 4 = 2 columns.
    BlockGrid(std::uint32_t width, std::uint32_t height)
        : m_Width(width), m_Height(height), m_Columns((width + 3) / 4), m_Rows((height + 3) / 4) {}

    int BlockCount() const { return static_cast<int>(m_Columns * m_Rows); }

    /// The places of a block's texels in the level.
    std::array<std::size_t, 16> TexelsOf(int block) const {
        const std::uint32_t x0 = static_cast<std::uint32_t>(block) % m_Columns * 4;
        const std::uint32_t y0 = static_cast<std::uint32_t>(block) / m_Columns * 4;
        std::array<std::size_t, 16> texels;
        // Clamping repeats the edge: in a level of 2 by 1 the only block reads the places 0, 1, 1,
        // 1 four times over.
        for (std::uint32_t i = 0; i < 16; ++i)
            texels[i] = std::size_t{std::min(y0 + i / 4, m_Height - 1)} * m_Width + std::min(x0 + i % 4, m_Width - 1);
        return texels;
    }

private:
    std::uint32_t m_Width, m_Height, m_Columns, m_Rows;
};

/// Eight blocks from `first` on, one in each lane. After the last block it stands in for the missing ones.
BlockTexels LoadBlocks(std::span<const std::uint8_t> pixels, const BlockGrid& grid, int first) {
    // Sorted by texel and then by lane, so that each row fills one register. The aligned load
    // below needs the 32 bytes of alignment.
    alignas(32) std::uint32_t colors[16][kLaneCount];
    for (int lane = 0; lane < kLaneCount; ++lane) {
        // In a level of one block, every lane gets block 0; EncodeTextureLevel doesn't store the
        // surplus.
        const std::array<std::size_t, 16> texels = grid.TexelsOf(std::min(first + lane, grid.BlockCount() - 1));
        for (std::size_t i = 0; i < 16; ++i) std::memcpy(&colors[i][lane], &pixels[4 * texels[i]], 4);
    }
    BlockTexels texels;
    for (std::size_t i = 0; i < 16; ++i) {
        const __m256i packed = _mm256_load_si256(reinterpret_cast<const __m256i*>(colors[i]));
        for (std::size_t c = 0; c < 4; ++c) {
            // Red lies in the lowest byte. From 0xFF804020 a shift by 8 and the mask give green,
            // 0x40 or 64.
            const __m256i channel = _mm256_srli_epi32(packed, static_cast<int>(8 * c));
            texels[c][i] = _mm256_cvtepi32_ps(_mm256_and_si256(channel, _mm256_set1_epi32(255)));
        }
    }
    return texels;
}

/// The one or two words that the format has for a block.
std::array<BlockWords, 2> EncodeBlocks(TextureKind kind, const BlockTexels& texels) {
    // The order of the words is their order in memory, so Bc3 puts alpha before colour;
    // DecodeBlock must read them the same way. Formats with one word leave the second zero, and it
    // isn't stored.
    switch (kind) {
    case TextureKind::Bc1:
        return {EncodeBc1Block(texels)};
    case TextureKind::Bc3:
        return {EncodeBc4Block(texels[3]), EncodeBc1Block(texels)};
    case TextureKind::Bc4:
        return {EncodeBc4Block(texels[0])};
    case TextureKind::Bc5:
        return {EncodeBc4Block(texels[0]), EncodeBc4Block(texels[1])};
    default:
        return EncodeBc7Block(texels);
    }
}

bool DecodeBlock(TextureKind kind, const std::uint8_t* block, DecodedBlock& texels) {
    // Opaque black for the channels that the format lacks: Bc4 sets only red, so green and blue
    // stay 0 and alpha 255.
    texels.fill({0, 0, 0, 255});
    switch (kind) {
    case TextureKind::Bc1:
        DecodeBc1Block(block, texels);
        return true;
    case TextureKind::Bc3:
        // Alpha is decoded after the colours, so its values are the ones that stay.
        DecodeBc1Block(block + 8, texels);
        DecodeBc4Block(block, texels, 3);
        return true;
    case TextureKind::Bc4:
        DecodeBc4Block(block, texels, 0);
        return true;
    case TextureKind::Bc5:
        DecodeBc4Block(block, texels, 0);
        DecodeBc4Block(block + 8, texels, 1);
        return true;
    default:
        return DecodeBc7Block(block, texels);
    }
}

} // namespace

TextureData BuildTextureData(std::span<const std::uint8_t> pixels, std::uint32_t width, std::uint32_t height,
                             const TextureImportSettings& settings) {
    // Chosen once, from the full size. Smaller levels keep the format even when blocks don't fit
    // them: 12 by 12 leads to 6 by 6, which takes 2 by 2 blocks.
    TextureData texture{settings.ChooseKind(pixels, width, height), settings.Srgb, {}};
    if (settings.Mips)
        texture.Levels = GenerateMips(pixels, width, height, settings.Srgb);
    else
        texture.Levels = {{width, height, {pixels.begin(), pixels.end()}}};
    for (std::size_t i = 0; i < texture.Levels.size(); ++i) {
        TextureLevel& level = texture.Levels[i];
        // The first level holds the picture's own normals and is left alone. This has to come
        // before the encoding, after which the bytes are blocks and no longer pixels.
        if (i > 0 && settings.Usage == "normal") RestoreNormals(level.Bytes);
        if (IsBlockKind(texture.Kind))
            level.Bytes = EncodeTextureLevel(texture.Kind, level.Bytes, level.Width, level.Height);
    }
    return texture;
}

std::vector<std::uint8_t> EncodeTextureLevel(TextureKind kind, std::span<const std::uint8_t> pixels,
                                             std::uint32_t width, std::uint32_t height) {
    if (!IsBlockKind(kind)) return {pixels.begin(), pixels.end()};
    constexpr int kGrain = 32 * kLaneCount;
    const BlockGrid grid(width, height);
    std::vector<std::uint8_t> bytes(TextureLevelBytes(kind, width, height));
    // For 8 by 8 texels, Bc1 has 32 bytes in 4 blocks, so 8 each or one word; Bc7 has 64, so 16
    // each or two words.
    const std::size_t blockBytes = bytes.size() / static_cast<std::size_t>(grid.BlockCount());
    // Each range writes only the bytes of its own blocks, so the workers need no lock.
    ParallelFor("Encode texture", grid.BlockCount(), kGrain, [&](int begin, int end) {
        for (int first = begin; first < end; first += kLaneCount) {
            const std::array<BlockWords, 2> blocks = EncodeBlocks(kind, LoadBlocks(pixels, grid, first));
            // Cuts off the lanes beyond the range: with 10 blocks in one range, the second group
            // starts at 8 and stores 2.
            const auto count = static_cast<std::size_t>(std::min(kLaneCount, end - first));
            std::uint8_t* target = &bytes[static_cast<std::size_t>(first) * blockBytes];
            for (std::size_t lane = 0; lane < count; ++lane)
                for (std::size_t word = 0; word < blockBytes / 8; ++word, target += 8)
                    std::memcpy(target, &blocks[word][lane], 8);
        }
    });
    return bytes;
}

std::vector<std::uint8_t> DecodeTextureLevel(TextureKind kind, const TextureLevel& level) {
    const std::uint64_t size = TextureLevelBytes(kind, level.Width, level.Height);
    // Also keeps a level without texels from dividing by a block count of zero below.
    if (size == 0 || level.Bytes.size() < size) return {};
    if (!IsBlockKind(kind)) return {level.Bytes.begin(), level.Bytes.begin() + static_cast<std::ptrdiff_t>(size)};

    const BlockGrid grid(level.Width, level.Height);
    const std::size_t blockBytes = size / static_cast<std::size_t>(grid.BlockCount());
    std::vector<std::uint8_t> pixels(std::size_t{4} * level.Width * level.Height);
    DecodedBlock texels;
    for (int block = 0; block < grid.BlockCount(); ++block) {
        // One block that can't be decoded gives up the whole level.
        if (!DecodeBlock(kind, &level.Bytes[static_cast<std::size_t>(block) * blockBytes], texels)) return {};
        // Backwards, so that the edge keeps its own texel and not those beyond.
        const std::array<std::size_t, 16> places = grid.TexelsOf(block);
        for (std::size_t i = 16; i-- > 0;) std::memcpy(&pixels[4 * places[i]], texels[i].data(), 4);
    }
    return pixels;
}

double TexturePsnr(std::span<const std::uint8_t> a, std::span<const std::uint8_t> b, unsigned channels) {
    std::uint64_t sum = 0, count = 0;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
        // The shift comes before the mask. With channels 3, byte 4 is red and counts, while byte 6
        // is blue, and 3 >> 2 leaves nothing.
        if (!(channels >> i % 4 & 1)) continue;
        const int difference = a[i] - b[i];
        sum += static_cast<std::uint64_t>(difference * difference);
        ++count;
    }
    // 65025 is 255 squared. If every counted byte is off by 5, the mean square is 25 and the
    // result 10 * log10(2601), about 34.2 dB. The fixed 100 avoids a division by zero, also when
    // there was nothing to compare.
    return sum == 0 ? 100 : 10 * std::log10(65025.0 * static_cast<double>(count) / static_cast<double>(sum));
}

} // namespace Engine
