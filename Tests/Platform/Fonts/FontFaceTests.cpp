#include "Platform/Fonts/FontFace.h"

#include <gtest/gtest.h>

#include <algorithm>

using Platform::FontFace;

namespace {

TEST(FontFaceTest, FamiliesOfOtherSystemsHaveStandInsAndUnknownOnesHaveNone) {
    for (const char* family : {"Segoe UI", "Arial", "Bahnschrift", "DejaVu Sans"})
        EXPECT_TRUE(FontFace::Open(family)) << family;
    EXPECT_FALSE(FontFace::Open("No Such Family"));
}

TEST(FontFaceTest, DrawsGlyphsWhereTheMeasuresSay) {
    const std::unique_ptr<FontFace> face = FontFace::Open("Segoe UI");
    ASSERT_TRUE(face);
    FontFace::Bitmap bitmap;
    ASSERT_TRUE(face->Draw(face->FindGlyph('H'), 100, bitmap));
    EXPECT_EQ(bitmap.Top, -bitmap.Height); // It stands on the baseline,
    EXPECT_LT(bitmap.Height, 100 * face->GetAscent() / face->GetUnitsPerEm());
    EXPECT_LT(bitmap.Left + bitmap.Width, 100 * face->GetAdvance(face->FindGlyph('H')) / face->GetUnitsPerEm());
    EXPECT_EQ(bitmap.Coverage.size(), static_cast<std::size_t>(bitmap.Width * bitmap.Height));
    EXPECT_EQ(std::ranges::max(bitmap.Coverage), 255);

    ASSERT_TRUE(face->Draw(face->FindGlyph('g'), 100, bitmap));
    EXPECT_GT(bitmap.Top + bitmap.Height, 0); // and this one hangs below it.
    EXPECT_FALSE(face->Draw(face->FindGlyph(' '), 100, bitmap));
    EXPECT_EQ(face->FindGlyph(0x10FFFF), 0u);
}

TEST(FontFaceTest, KernsWhateverTableTheFontUses) {
    for (const char* family : {"Segoe UI", "Bahnschrift", "Inter"}) {
        const std::unique_ptr<FontFace> face = FontFace::Open(family, 700);
        ASSERT_TRUE(face) << family;
        const auto kerning = [&](char a, char b) { return face->GetKerning(face->FindGlyph(a), face->FindGlyph(b)); };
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
    EXPECT_EQ(width(5000), width(950));
}

} // namespace
