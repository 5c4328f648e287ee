/*
 * Opens fonts by family, weight or file and checks the glyphs, measures, kerning and bitmaps they
 * give. Characters first become glyph numbers through FindGlyph, and those numbers are what the
 * measuring and drawing calls take. The last test damages a copy of an installed font again and
 * again and uses whatever still opens.
 */
#include "Platform/Fonts/FontFace.h"

#include "Support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

using Platform::FontFace;

namespace {

TEST(FontFaceTest, FamiliesOfOtherSystemsHaveStandInsAndUnknownOnesHaveNone) {
    for (const char* family : {"Segoe UI", "Arial", "Bahnschrift", "DejaVu Sans"})
        EXPECT_TRUE(FontFace::Open(family)) << family;
    EXPECT_FALSE(FontFace::Open("No Such Family"));
}

TEST(FontFaceTest, KnowsTheSignsOfEastAsia) {
    // One sign for each script: simplified Chinese, Japanese kana, Korean and traditional Chinese.
    // Glyph 0 stands for a missing sign.
    for (const auto& [family, sign] : {std::pair{"Microsoft YaHei UI", U'\u6218'},
                                       {"Yu Gothic UI", U'\u3042'},
                                       {"Malgun Gothic", U'\uD55C'},
                                       {"Microsoft JhengHei UI", U'\u6230'}}) {
        const std::unique_ptr<FontFace> face = FontFace::Open(family);
        ASSERT_TRUE(face) << family;
        EXPECT_NE(face->FindGlyph(sign), 0u) << family;
    }
}

TEST(FontFaceTest, DrawsGlyphsWhereTheMeasuresSay) {
    const std::unique_ptr<FontFace> face = FontFace::Open("Segoe UI");
    ASSERT_TRUE(face);
    FontFace::Bitmap bitmap;
    ASSERT_TRUE(face->Draw(face->FindGlyph('H'), 100, bitmap));
    // Top counts downwards from the baseline, so a letter 70 pixels high that stands on it has a
    // Top of -70.
    EXPECT_EQ(bitmap.Top, -bitmap.Height); // It stands on the baseline,
    // Measures come in font units and become pixels by size / units per em: an ascent of 2200 at
    // 2048 units is about 107 pixels at size 100.
    EXPECT_LT(bitmap.Height, 100 * face->GetAscent() / face->GetUnitsPerEm());
    EXPECT_LT(bitmap.Left + bitmap.Width, 100 * face->GetAdvance(face->FindGlyph('H')) / face->GetUnitsPerEm());
    EXPECT_EQ(bitmap.Coverage.size(), static_cast<std::size_t>(bitmap.Width * bitmap.Height));
    // The stems of an H at this size are wide enough to cover some pixels fully.
    EXPECT_EQ(std::ranges::max(bitmap.Coverage), 255);

    ASSERT_TRUE(face->Draw(face->FindGlyph('g'), 100, bitmap));
    EXPECT_GT(bitmap.Top + bitmap.Height, 0); // and this one hangs below it.
    // A space has nothing to draw, which Draw reports as false.
    EXPECT_FALSE(face->Draw(face->FindGlyph(' '), 100, bitmap));
    EXPECT_EQ(face->FindGlyph(0x10FFFF), 0u);
}

TEST(FontFaceTest, KernsWhateverTableTheFontUses) {
    for (const char* family : {"Segoe UI", "Bahnschrift", "Inter"}) {
        const std::unique_ptr<FontFace> face = FontFace::Open(family, 700);
        ASSERT_TRUE(face) << family;
        const auto kerning = [&](char a, char b) { return face->GetKerning(face->FindGlyph(a), face->FindGlyph(b)); };
        // Negative kerning moves the V closer to the A.
        EXPECT_LT(kerning('A', 'V'), 0) << family;
        EXPECT_EQ(kerning('H', 'H'), 0) << family;
    }
}

TEST(FontFaceTest, BolderIsWider) {
    const auto width = [](int weight) {
        const std::unique_ptr<FontFace> face = FontFace::Open("Segoe UI", weight);
        return face->GetAdvance(face->FindGlyph('m'));
    };
    EXPECT_LT(width(400), width(600));
    EXPECT_LT(width(600), width(700));
    // Weights beyond the range are clamped, so 5000 gives the same face as 950.
    EXPECT_EQ(width(5000), width(950));
}

TEST(FontFaceTest, DamagedFilesDoNoHarm) {
    const TemporaryFolder folder;
    const auto open = [&](std::string_view bytes) {
        return FontFace::OpenFile({folder.Write("Damaged.ttf", bytes), 0});
    };
    EXPECT_FALSE(FontFace::OpenFile({folder / "Missing.ttf", 0}));
    EXPECT_FALSE(open(""));
    EXPECT_FALSE(open("Not a font at all."));

    const std::string sound = TextOf(Platform::FindInstalledFont("Inter").Path);
    ASSERT_TRUE(open(sound));
    EXPECT_FALSE(open(sound.substr(0, 1000)));

    // Nonsense at the start of a table, where it says how long its lists are.
    std::mt19937 random(1);
    // Reads three bytes as a number, the highest byte first, as font files store them.
    const auto number = [&](std::size_t offset) {
        return std::size_t{static_cast<std::uint8_t>(sound[offset])} << 16 |
               std::size_t{static_cast<std::uint8_t>(sound[offset + 1])} << 8 |
               static_cast<std::uint8_t>(sound[offset + 2]);
    };
    // The count of tables is in bytes 4 and 5. Reading from byte 3 brings in one byte too many,
    // which the mask drops.
    const std::size_t tables = number(3) & 0xFFFF;
    int opened = 0;
    // Each table gets eight runs, each with other random damage.
    for (std::size_t run = 0; run < 8 * tables; ++run) {
        std::string bytes = sound;
        // The directory follows a header of 12 bytes and has 16 bytes per table, with the table's
        // offset in bytes 8 to 11. The lower three are enough for files below 16 MiB. Run 2 reads
        // at 12 + 32 + 9 = 53.
        const std::size_t table = number(12 + 16 * (run % tables) + 9);
        for (int i = 0; i < 40; ++i)
            bytes[std::min(table + random() % 300, bytes.size() - 1)] = static_cast<char>(random());
        const std::unique_ptr<FontFace> face = open(bytes);
        // Refusing a damaged file is a good answer too.
        if (!face) continue;
        ++opened;
        FontFace::Bitmap bitmap;
        for (char32_t letter = 'A'; letter < 'Z'; ++letter) {
            const std::uint32_t glyph = face->FindGlyph(letter);
            face->GetKerning(glyph, face->FindGlyph(letter + 1));
            face->Draw(glyph, 100, bitmap);
            EXPECT_LE(bitmap.Coverage.size(), 2048u * 2048);
        }
    }
    // Were every file refused, the loop above would have tested nothing but the opening.
    EXPECT_GT(opened, 0);
}

} // namespace
