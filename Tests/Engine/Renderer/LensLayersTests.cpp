/*
 * Checks how drops, splats and frost on the lens are packed into one array of words for the
 * shader, and when there is nothing to pack. Block calls BuildItems and reads the result back
 * through the offsets in its header, so the tests see the layout the shader depends on. Besides
 * the layout, they cover the limits on items, tile entries and frost size, and input that must be
 * corrected or ignored.
 */
#include "View/LensLayers.h"

#include <bit>
#include <gtest/gtest.h>
#include <limits>

namespace Engine {
namespace {

LensDrop DropAt(float x, float y, float radius) {
    LensDrop drop;
    drop.X = x;
    drop.Y = y;
    drop.Radius = radius;
    drop.Opacity = 1;
    return drop;
}

/// The packed record, read as the shader reads it.
struct Block {
    std::vector<std::uint32_t> Words;
    LensBuildStats Stats;
    // Has to stay below Words and Stats: members are initialised in this order, and the call that
    // sets Built fills the other two.
    bool Built;

    explicit Block(const LensLayers& lens, std::uint32_t quality = 3)
        : Built(lens.BuildItems(quality, 1600, 900, 1, Words, &Stats)) {}

    float Item(std::uint32_t item, std::uint32_t word) const {
        // Word 9 of the header says where the items begin; each takes 12 words.
        return std::bit_cast<float>(Words[Words[9] + item * 12 + word]);
    }
    std::vector<std::uint32_t> Tile(std::uint32_t column, std::uint32_t row) const {
        // Word 7 leads to a table with two words for each tile, row by row with 32 to a row: the
        // first entry and the number of entries. Entries are item numbers in the list that word 8
        // leads to.
        const std::uint32_t* entry = &Words[Words[7] + 2 * (column + row * 32)];
        const auto first = Words.begin() + Words[8] + entry[0];
        return {first, first + entry[1]};
    }
};

TEST(LensLayers, DrawNothingWhenClean) {
    LensLayers lens;
    EXPECT_FALSE(lens.HasAny());
    EXPECT_FALSE(Block(lens).Built);
    lens.Drops = {DropAt(0.5f, 0.5f, 0.1f)};
    EXPECT_TRUE(lens.HasAny());
    EXPECT_FALSE(Block(lens, 0).Built);
    lens.Strength = 0;
    EXPECT_FALSE(lens.HasAny());
    lens.EffectSwitchB = true; // A camera's own faults don't need weather.
    EXPECT_TRUE(lens.HasAny());

    LensLayers frozen;
    frozen.FrostColumns = frozen.FrostRows = 0x10000; // Their product doesn't fit into 32 bits.
    // In 32 bits the product would wrap to 0, which a single value would seem to cover.
    frozen.Frost = {1};
    EXPECT_FALSE(frozen.HasAny());
}

TEST(LensLayers, KeepTheLargestDropsInOrder) {
    LensLayers lens;
    // The first 88 drops are the smaller ones, which leaves exactly the 512 that the highest
    // quality keeps. Item 0 must then be drop 88 and item 511 drop 599.
    for (int i = 0; i < 600; ++i)
        lens.Drops.push_back(DropAt(static_cast<float>(i) / 600, 0.5f, i % 600 < 88 ? 0.001f : 0.002f));
    const Block high(lens);
    EXPECT_EQ(high.Stats.Drops, 512u);
    EXPECT_FLOAT_EQ(high.Item(0, 0), 88.0f / 600);
    EXPECT_FLOAT_EQ(high.Item(511, 0), 599.0f / 600);
    EXPECT_EQ(Block(lens, 1).Stats.Drops, 128u);

    lens.Splats.resize(300, {0.5f, 0.5f, 0.05f, 1});
    const Block both(lens, 1);
    EXPECT_EQ(both.Stats.Splats, 256u);
    EXPECT_EQ(both.Words[both.Words[9] + 7], 2u);
    EXPECT_EQ(both.Words.size(), both.Stats.Words);
}

TEST(LensLayers, SortItemsIntoTiles) {
    LensLayers lens;
    // The first drop lies in the middle of the corner tile of a 32 x 18 grid. The second is off
    // the right edge, so it counts as an item but is in no tile.
    lens.Drops = {DropAt(0.5f / 32, 0.5f / 18, 0.001f), DropAt(1.2f, 0.5f, 0.01f), DropAt(0.5f, 0.5f, 0.001f)};
    LensDrop& running = lens.Drops[2];
    running.Running = true;
    running.VelocityY = 5;
    running.Trail = 0.25f;
    const Block block(lens);
    EXPECT_EQ(block.Words[2], 3u);
    EXPECT_EQ(block.Tile(0, 0), std::vector<std::uint32_t>{0});
    EXPECT_TRUE(block.Tile(31, 9).empty());
    // The drop itself is in row 9, as 0.5 * 18 = 9. It moves down, so its trail lies above it and
    // reaches row 5.
    EXPECT_EQ(block.Tile(16, 5), std::vector<std::uint32_t>{2});
    EXPECT_FLOAT_EQ(block.Item(2, 5), 0.25f);

    // 576 tiles under each of these: the last ones no longer fit.
    lens.Drops.assign(30, DropAt(0.5f, 0.5f, 2));
    const Block full(lens);
    EXPECT_EQ(full.Stats.TileEntries, 16384u);
    // 30 * 576 = 17280 entries are wanted, so 896 are dropped and counted.
    EXPECT_EQ(full.Stats.DroppedTileEntries, 30 * 576u - 16384);
}

TEST(LensLayers, TakeFrostOfAnySize) {
    LensLayers lens;
    lens.FrostColumns = 100;
    lens.FrostRows = 40;
    lens.Frost.assign(4000, 0.25f);
    // Row 1, column 1 of a grid 100 wide. Packed, it is still row 1, column 1, though rows are now
    // 64 wide: extra columns are cut off, not squeezed in. Values are held to 0 to 1, and NaN
    // becomes 0.
    lens.Frost[101] = 7;
    lens.Frost[102] = std::numeric_limits<float>::quiet_NaN();
    const Block block(lens);
    EXPECT_EQ(block.Words[4], 64u);
    EXPECT_EQ(block.Words[5], 40u);
    EXPECT_EQ(std::bit_cast<float>(block.Words[32 + 64 + 1]), 1);
    EXPECT_EQ(std::bit_cast<float>(block.Words[32 + 64 + 2]), 0);
    // 3999 values don't fill 100 x 40, so the frost is ignored as a whole. The fog keeps something
    // to build, so there is a header to read.
    lens.Frost.pop_back();
    lens.Fog = 1;
    EXPECT_EQ(Block(lens).Words[4], 0u);
}

TEST(LensLayers, KnowQualitiesByName) {
    EXPECT_EQ(ParseLensQuality("OFF"), 0u);
    EXPECT_EQ(ParseLensQuality("Medium"), 2u);
    EXPECT_EQ(ParseLensQuality("2"), 2u);
    // The results are optionals, so "OFF" above is a valid 0, while these have no value at all.
    EXPECT_FALSE(ParseLensQuality("4") || ParseLensQuality("very high") || ParseLensQuality(""));
}

} // namespace
} // namespace Engine
