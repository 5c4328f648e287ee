/*
 * Checks the texture pipeline from raw RGBA pixels to a cooked texture on disk. Settings and a
 * usage hint resolve to a format, BuildTextureData turns pixels into a chain of levels in that
 * format, WriteDds and ReadDds carry the chain through bytes, and ImportTexture joins these steps
 * behind a cache and a meta file. MakePixels supplies the picture in each group of tests, so a
 * change to its pattern moves the quality figures they expect. Order matters in the import tests:
 * the first import of a file has to miss the cache before a second can hit it.
 */
#include "Assets/DdsFile.h"
#include "Assets/TextureImport.h"
#include "Assets/TextureLevels.h"
#include "Core/AssetDatabase.h"
#include "Platform/Pictures/Picture.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

#include <cstring>
#include <random>

namespace Engine {
namespace {

using testing::HasSubstr;

// Red climbs from left to right and green from top to bottom, so swapped axes or channels would
// show up in a comparison. At a width of 8, red runs 0, 31, 63 and so on up to 223.
std::vector<std::uint8_t> MakePixels(std::uint32_t width, std::uint32_t height, std::uint8_t alpha = 255) {
    std::vector<std::uint8_t> pixels(std::size_t{4} * width * height);
    for (std::uint32_t i = 0; i < width * height; ++i) {
        pixels[4 * i] = static_cast<std::uint8_t>(i % width * 255 / width);
        pixels[4 * i + 1] = static_cast<std::uint8_t>(i / width * 255 / height);
        pixels[4 * i + 2] = 60;
        pixels[4 * i + 3] = 255;
    }
    // Just the first pixel takes the requested alpha, so a single texel below 255 has to be enough
    // to count as transparency.
    pixels[3] = alpha;
    return pixels;
}

// ---- Settings ----

TEST(TextureImportSettingsTest, TheFormatFollowsFromUseAndPixels) {
    struct Case {
        const char* Compression;
        const char* Usage;
        TextureUsage Hint;
        std::uint8_t Alpha;
        std::uint32_t Side;
        TextureKind Kind;
        bool Srgb;
    };
    constexpr auto kColor = TextureUsage::Color;
    // One pixel with alpha 254 moves automatic colour from Bc7 to Bc3, while data stays Bc7 with
    // the same pixel. An unknown name such as brotli acts like auto, and an explicit usage beats
    // the hint. A side of 30 is no multiple of the 4-texel block, so it falls back to Rgba8 even
    // when bc1 is asked for.
    for (const Case& c : {Case{"auto", "auto", kColor, 255, 8, TextureKind::Bc7, true},
                          Case{"auto", "auto", kColor, 254, 8, TextureKind::Bc3, true},
                          Case{"brotli", "auto", kColor, 254, 8, TextureKind::Bc3, true},
                          Case{"auto", "auto", TextureUsage::Normal, 255, 8, TextureKind::Bc5, false},
                          Case{"auto", "auto", TextureUsage::Data, 254, 8, TextureKind::Bc7, false},
                          Case{"auto", "color", TextureUsage::Normal, 255, 8, TextureKind::Bc7, true},
                          Case{"bc7", "normal", kColor, 255, 8, TextureKind::Bc7, false},
                          Case{"bc1", "auto", kColor, 0, 8, TextureKind::Bc1, true},
                          Case{"bc1", "auto", kColor, 255, 30, TextureKind::Rgba8, true},
                          Case{"none", "auto", kColor, 255, 8, TextureKind::Rgba8, true}}) {
        // Srgb goes in as true and comes out false for normals and data, even where the format is
        // named outright.
        const TextureImportSettings settings = ResolveTextureUsage({c.Compression, true, true, c.Usage}, c.Hint);
        EXPECT_EQ(settings.ChooseKind(MakePixels(c.Side, c.Side, c.Alpha), c.Side, c.Side), c.Kind)
            << c.Compression << ' ' << c.Usage;
        EXPECT_EQ(settings.Srgb, c.Srgb) << c.Compression << ' ' << c.Usage;
    }
    // The default usage is left out of the text; the normal usage below is appended to it.
    EXPECT_EQ(TextureImportSettings().KeyText(), "compression=auto srgb=true mips=true");
    EXPECT_EQ((TextureImportSettings{"bc5", false, false, "normal"}.KeyText()),
              "compression=bc5 srgb=false mips=false usage=normal");
}

// ---- Levels ----

TEST(TextureLevelsTest, EveryFormatKeepsThePicture) {
    const std::vector<std::uint8_t> pixels = MakePixels(36, 20, 250);
    struct Case {
        const char* Compression;
        // Bit mask of the channels to compare, with red lowest: 7 is red, green and blue, and 15
        // adds alpha. A format is measured on what it stores, so bc4 uses 1 and bc5 uses 3.
        unsigned Channels;
        double Least; ///< dB
    };
    for (const Case& c : {Case{"none", 15, 100}, Case{"bc1", 7, 33}, Case{"bc3", 15, 33}, Case{"bc4", 1, 50},
                          Case{"bc5", 3, 50}, Case{"bc7", 15, 35}}) {
        const TextureData texture = BuildTextureData(pixels, 36, 20, {c.Compression, false, true, "color"});
        ASSERT_TRUE(texture.IsValid());
        // Halving rounds down and ends at one texel: 36 x 20, 18 x 10, 9 x 5, 4 x 2, 2 x 1, 1 x 1.
        EXPECT_EQ(texture.Levels.size(), 6u);
        for (std::size_t i : {0, 2}) { // The second is 9 x 5: blocks that reach beyond its edge.
            const TextureLevel& level = texture.Levels[i];
            // The reference is shrunk in the same way as the texture, so the loss measured is that
            // of the encoding and not of the shrinking.
            const std::vector<std::uint8_t> source = GenerateMips(pixels, 36, 20, false)[i].Bytes,
                                            decoded = DecodeTextureLevel(texture.Kind, level);
            ASSERT_EQ(decoded.size(), source.size());
            // The small level squeezes the same ramps into a quarter of the width, so neighbouring
            // texels differ more and a lower limit of 24 dB applies.
            EXPECT_GE(TexturePsnr(source, decoded, c.Channels), i == 0 ? c.Least : 24) << c.Compression;
        }
    }
    // The compared channels are off by 1, so the mean square error is 1 and the result is 20 *
    // log10(255) = 48.13 dB.
    EXPECT_NEAR(TexturePsnr(std::vector<std::uint8_t>(16, 5), std::vector<std::uint8_t>(16, 6), 7), 48.13, 0.01);
    EXPECT_EQ(BuildTextureData(pixels, 36, 20, {"none", false, false, "color"}).Levels.size(), 1u);
}

TEST(TextureLevelsTest, SmallerNormalMapsStillHoldDirections) {
    // Two leaning directions, whose average is too short.
    const std::vector<std::uint8_t> pixels{255, 128, 128, 255, 0, 128, 128, 9};
    const TextureData texture = BuildTextureData(pixels, 2, 1, {"none", false, true, "normal"});
    EXPECT_EQ(texture.Levels[0].Bytes, pixels);
    // Red averages to 127.5 and rounds to 128, like green and blue. That is 1/255 from the centre
    // on each axis, so stretching the direction to length one gives 0.577 per axis, stored as
    // (0.577 + 1) / 2 * 255 = 201. Alpha is no part of the direction and is simply averaged: (255
    // + 9) / 2 = 132.
    EXPECT_EQ(texture.Levels[1].Bytes, (std::vector<std::uint8_t>{201, 201, 201, 132}));
}

// ---- DDS files ----

TEST(DdsFileTest, WritesTheHeaderThatOthersRead) {
    const std::string file = WriteDds(BuildTextureData(MakePixels(8, 4), 8, 4, {"bc7", true, true, "color"}));
    // Copying the bytes avoids an unaligned read. The expected values assume a little-endian
    // machine, which is the byte order of DDS.
    const auto word = [&file](std::size_t offset) {
        std::uint32_t value;
        std::memcpy(&value, &file[offset], 4);
        return value;
    };
    EXPECT_EQ(file.substr(0, 4) + file.substr(84, 4), "DDS DX10");
    // Pairs of byte offset and value. Height 4 comes before width 8; 32 at offset 20 is the size
    // of the first level, two blocks of 16 bytes, and 4 at offset 28 is the number of levels.
    const std::pair<std::size_t, std::uint32_t> kWords[] = {
        {4, 124}, {8, 0xA1007},    {12, 4},  {16, 8},   {20, 32}, {24, 0},  {28, 4},  {76, 32}, {80, 4},
        {88, 0},  {108, 0x401008}, {112, 0}, {128, 99}, {132, 3}, {136, 0}, {140, 1}, {144, 0}};
    for (const auto& [offset, value] : kWords) EXPECT_EQ(word(offset), value) << offset;
    // Magic, header and second header take 4 + 124 + 20 = 148 bytes. The 8 x 4 level needs two
    // blocks, and 4 x 2, 2 x 1 and 1 x 1 still need a whole block each.
    EXPECT_EQ(file.size(), 148u + 32 + 16 + 16 + 16);

    // Bytes after the last level are ignored, and writing the result again gives the file without
    // them.
    const TextureData texture = ReadDds(file + "rest").value();
    EXPECT_TRUE(texture.IsValid() && texture.Srgb);
    EXPECT_EQ(texture.Kind, TextureKind::Bc7);
    EXPECT_EQ(WriteDds(texture), file);

    // A single uncompressed level has other flags, and offset 20 now holds 4, the bytes of its
    // one-texel row.
    const std::string plain = WriteDds({TextureKind::Rgba8, false, {{1, 1, {1, 2, 3, 4}}}});
    EXPECT_EQ(plain.substr(8, 2), "\x0F\x10");
    EXPECT_EQ(plain[20], 4);
    EXPECT_EQ(plain.substr(108, 4), std::string("\0\x10\0\0", 4));
}

TEST(DdsFileTest, ReadsOlderFilesAndRefusesOthers) {
    const std::string file = WriteDds({TextureKind::Bc1, false, {{4, 4, std::vector<std::uint8_t>(8)}}});
    // Overwrites bytes in a copy without moving what follows. A plain literal ends at its first
    // zero byte, so replacements that contain zeros are given with their length.
    const auto with = [&file](std::size_t offset, std::string_view bytes) {
        return std::string(file).replace(offset, bytes.size(), bytes);
    };
    // Without the second header the level begins earlier.
    for (const auto& [code, kind, srgb] :
         {std::tuple("DXT1", TextureKind::Bc1, true), std::tuple("ATI1", TextureKind::Bc4, false)}) {
        // Removing 20 bytes at 128 puts the level right behind the first header. These codes don't
        // state a colour space, so the reader picks one: sRGB for DXT1, linear for ATI1.
        const TextureData texture = ReadDds(with(84, code).erase(128, 20)).value();
        EXPECT_EQ(texture.Kind, kind);
        EXPECT_EQ(texture.Srgb, srgb);
    }
    EXPECT_EQ(ReadDds(with(28, std::string(4, '\0')))->Levels.size(), 1u) << "no count means one level";

    std::string error;
    // The intact file has 156 bytes, 148 of headers and one block of 8. So 127 misses the end of
    // the first header by one byte, 140 stops inside the second, and 155 lacks the last byte of
    // the block. A count of 2 asks for a level that has no data.
    const std::tuple<std::string, const char*> kRefused[] = {
        {file.substr(0, 127), "not a DDS file"},
        {with(0, "DDX"), "not a DDS file"},
        {with(4, "\x7B"), "not a DDS file"},
        {with(12, std::string_view("\0", 1)), "4 x 0"},
        {with(16, "\xFF\xFF\xFF\xFF"), "4294967295 x 4"},
        {with(80, "\x40"), "no code"},
        {with(84, "DXT3"), "format code"},
        {with(113, "\x02"), "not a single"},
        {with(132, "\x04"), "not a single"},
        {with(140, "\x02"), "not a single"},
        {with(128, "\x5F"), "format 95"},
        {with(28, "\x02"), "too early"},
        {file.substr(0, 140), "too early"},
        {file.substr(0, 155), "too early"},
    };
    for (const auto& [bytes, reason] : kRefused) {
        EXPECT_FALSE(ReadDds(bytes, &error)) << reason;
        EXPECT_THAT(error, HasSubstr(reason));
    }
}

TEST(DdsFileTest, ChainsEndAtOneTexel) {
    TextureData texture{TextureKind::Rgba8, false, {}};
    // A 1 x 1 texture can't shrink further, so the 15 surplus levels must be gone after the round
    // trip.
    for (int i = 0; i < 16; ++i) texture.Levels.push_back({1, 1, {0, 0, 0, 0}});
    EXPECT_EQ(ReadDds(WriteDds(texture))->Levels.size(), 1u);
}

// ---- Import ----

class TextureImportTest : public testing::Test {
protected:
    /// New in every run, so that no cache has it.
    static std::string MakeFile() {
        std::vector<std::uint8_t> pixels = MakePixels(32, 32);
        std::random_device random;
        for (std::size_t i = 0; i < 400; ++i) pixels[4 * i] = static_cast<std::uint8_t>(random());
        return Platform::EncodeJpeg({32, 32, pixels.data(), 128}, 1).value();
    }

    TemporaryFolder m_Folder;
};

TEST_F(TextureImportTest, CooksOnceForEachFileAndSettings) {
    const std::string file = MakeFile();
    const std::filesystem::path path = m_Folder.Write("a.jpg", file);
    TextureCookStats stats;
    // Given no bytes, the import reads the file at the path.
    const TextureData texture = ImportTexture(path, {}, &stats).value();
    EXPECT_TRUE(texture.IsValid());
    EXPECT_EQ(texture.Kind, TextureKind::Bc7);
    EXPECT_FALSE(stats.Reused);
    EXPECT_GT(stats.Psnr, 30);
    EXPECT_EQ(stats.StoredBytes, texture.ByteCount());
    // What the six levels would take uncompressed: 4 * 1365 = 5460 bytes.
    EXPECT_EQ(stats.RgbaBytes, 4u * (1024 + 256 + 64 + 16 + 4 + 1));

    // No file exists at this path and the bytes are passed in, so the hit shows that the cache
    // goes by content and settings, not by name.
    const TextureData again = ImportTexture(m_Folder / "elsewhere.jpg", file, &stats).value();
    EXPECT_TRUE(stats.Reused);
    EXPECT_EQ(WriteDds(again), WriteDds(texture));

    // The first import wrote its settings down; they count from then on.
    AssetMeta meta = AssetDatabase::Get().LoadMeta(path, "texture").value();
    EXPECT_EQ(meta.Import.Dump(),
              JsonValue::Parse(R"({"compression": "auto", "srgb": true, "mips": true, "usage": "auto"})")->Dump());
    meta.Import.Set("mips", false);
    ASSERT_TRUE(AssetDatabase::Get().WriteMeta(path, meta));
    // Changed settings must miss the cache although the file is the same; otherwise the old chain
    // of six levels would come back.
    EXPECT_EQ(ImportTexture(path, {}, &stats)->Levels.size(), 1u);
    EXPECT_FALSE(stats.Reused);
}

TEST_F(TextureImportTest, TakesFinishedTexturesAsTheyAreAndRefusesTheRest) {
    const std::string dds = WriteDds({TextureKind::Bc4, false, {{4, 4, std::vector<std::uint8_t>(8, 7)}}});
    TextureCookStats stats;
    // The Normal hint doesn't turn Bc4 into Bc5: a DDS file is passed through byte for byte. It
    // counts as reused because nothing had to be cooked.
    EXPECT_EQ(WriteDds(ImportTexture(m_Folder.Write("a.dds", dds), {}, &stats, TextureUsage::Normal).value()), dds);
    EXPECT_TRUE(stats.Reused);
    EXPECT_TRUE(std::filesystem::exists(m_Folder / "a.dds.meta"));

    EXPECT_FALSE(ImportTexture(m_Folder / "missing.png"));
    // The magic without a header, and below it a JPEG cut off after 500 bytes, both end in an
    // empty result.
    EXPECT_FALSE(ImportTexture("", "DDS "));
    EXPECT_FALSE(ImportTexture("", MakeFile().substr(0, 500)));
}

} // namespace
} // namespace Engine
