/*
 * Lays out text with installed fonts and checks glyphs, the atlas they are stored in, line breaks,
 * alignment and markup. Every layout uses the fixture's fonts, style and hooks, so a test sets a
 * hook before it lays out. Expected widths are mostly measured from other layouts instead of
 * written as numbers, which keeps the tests independent of a font's exact measures. The atlas can
 * start over, and generation numbers tell which layouts were made before that.
 */
#include "UI/FontSet.h"
#include "UI/TextLayout.h"

#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>

using namespace Engine;
using namespace Engine::UI;

namespace {

class TextTest : public testing::Test {
protected:
    TextTest() { Style.Font = Fonts.AddFont("Segoe UI"); }

    TextLayout Layout(std::string_view text, float wrapWidth = 0, TextAlign align = TextAlign::Left) {
        return LayoutText(Fonts, text, Style, wrapWidth, align, &Hooks);
    }
    float Width(std::string_view text) { return Layout(text).Width; }

    FontSet Fonts;
    TextStyle Style;
    TextHooks Hooks;
};

// ---- Fonts ----

TEST_F(TextTest, FontsAreFoundByFamilyWeightAndSlant) {
    EXPECT_EQ(Fonts.AddFont("Segoe UI"), Style.Font);
    const std::uint32_t bold = Fonts.AddFont("Segoe UI", 700), italic = Fonts.AddFont("Segoe UI", 400, true);
    EXPECT_NE(bold, Style.Font);
    EXPECT_NE(italic, bold);
    const std::uint32_t unknown = Fonts.AddFont("No Such Family");
    EXPECT_EQ(Fonts.AddFont("No Such Family"), unknown);
    // An unknown family still gets an index of its own, but its letters are as wide as those of
    // Segoe UI, which stands in for it.
    EXPECT_EQ(Fonts.Glyph(unknown, 'A', 20).Advance, Fonts.Glyph(Style.Font, 'A', 20).Advance);
    EXPECT_THROW(Fonts.Glyph(99, 'A', 20), std::out_of_range);
    EXPECT_THROW(Fonts.Metrics(99, 20), std::out_of_range);
}

TEST_F(TextTest, SizesAreWholePixelsWithinBounds) {
    EXPECT_EQ(FontPixelSize(2.4f), 4);
    EXPECT_EQ(FontPixelSize(700), 512);
    EXPECT_EQ(FontPixelSize(std::nanf("")), 4);
    // Equal addresses show that both sizes share one stored glyph: 12.4 rounds to 12, while 12.6
    // below rounds to 13.
    EXPECT_EQ(&Fonts.Glyph(Style.Font, 'A', 12.4f), &Fonts.Glyph(Style.Font, 'A', 12));
    EXPECT_GT(Fonts.Glyph(Style.Font, 'A', 12.6f).Advance, Fonts.Glyph(Style.Font, 'A', 12.4f).Advance);
}

TEST_F(TextTest, GlyphsLieOnShelvesAfterTheWhiteBlock) {
    const GlyphInfo& glyph = Fonts.Glyph(Style.Font, 'H', 40);
    // The white block fills columns and rows 0 to 3 of the first page. The first glyph starts one
    // texel in from the left and at row 5, which leaves row 4 free below the block.
    EXPECT_EQ(glyph.U0 * GlyphAtlas::kPageSize, 1);
    EXPECT_EQ(glyph.V0 * GlyphAtlas::kPageSize, 5);
    EXPECT_FALSE(glyph.Missing);
    EXPECT_EQ(Fonts.Glyph(Style.Font, ' ', 40).Width, 0);
    EXPECT_GT(Fonts.Glyph(Style.Font, ' ', 40).Advance, 0);
    for (const std::size_t texel : {0, 3, GlyphAtlas::kPageSize * 3 + 3})
        EXPECT_EQ(Fonts.GetAtlas().GetPixels(0)[texel], 255);
}

TEST_F(TextTest, OtherFamiliesHelpOutWithCharacters) {
    const std::uint32_t condensed = Fonts.AddFont("Bahnschrift");
    EXPECT_FALSE(Fonts.Glyph(condensed, 0x25B2, 20).Missing); // A triangle, which text fonts lack.
    EXPECT_GT(Fonts.GetFallbackHits(), 0u);
    // This code point is a noncharacter in Unicode, so no other family can be expected to help
    // out.
    EXPECT_TRUE(Fonts.Glyph(condensed, 0x10FFFE, 20).Missing);
}

TEST_F(TextTest, AFullAtlasStartsOverAndTextsFollow) {
    const TextLayout before = Layout("Text");
    const std::uint32_t generation = Fonts.GetGeneration();
    // Each letter in each size is a glyph of its own, and large ones fill the pages soon. The
    // lower bound of 300 ends the loop if the atlas never starts over.
    for (int size = 512; Fonts.GetGeneration() == generation && size > 300; --size)
        for (char32_t letter = 'A'; letter <= 'Z'; ++letter) Fonts.Glyph(Style.Font, letter, static_cast<float>(size));
    EXPECT_EQ(Fonts.GetGeneration(), generation + 1);
    EXPECT_EQ(Fonts.GetAtlas().GetPageCount(), GlyphAtlas::kMaxPages);
    // Starting over clears the pages, so the white block has to be written again.
    EXPECT_EQ(Fonts.GetAtlas().GetPixels(0)[0], 255);
    // The old layout holds places in the atlas that are no longer its own. The differing
    // generation is the sign to lay the text out again.
    EXPECT_NE(before.Generation, Fonts.GetGeneration());
    EXPECT_EQ(Layout("Text").Generation, Fonts.GetGeneration());
}

// ---- Layout ----

TEST_F(TextTest, BreaksLinesAtSpacesAndLongWordsAnywhere) {
    const float room = Width("one two") + 2;
    const TextLayout wrapped = Layout("one two three", room);
    EXPECT_EQ(wrapped.Lines, 2u);
    // The space at which the line was broken does not count towards its width.
    EXPECT_EQ(wrapped.Width, Width("one two"));
    EXPECT_EQ(wrapped.Height, 2 * Layout("one").Height);
    EXPECT_FALSE(wrapped.BrokeWord);
    EXPECT_TRUE(Layout("onetwothree", room).BrokeWord);
    // Chinese characters can be parted without a space: two fit in a line, so four take two lines.
    EXPECT_EQ(Layout("漢字漢字", Layout("漢字").Width).Lines, 2u);
    EXPECT_EQ(Layout("three-two", Width("three-")).Lines, 2u);
}

TEST_F(TextTest, LineEndsCountAndSpacesAtThemDoNot) {
    EXPECT_EQ(Layout("").Lines, 1u);
    // "\r\n" is a single line end, and the "\n" at the close opens a third, empty line.
    EXPECT_EQ(Layout("a\r\nb\n").Lines, 3u);
    EXPECT_EQ(Width("ab   "), Width("ab"));
    EXPECT_GT(Width("   ab"), Width("ab"));
}

TEST_F(TextTest, AlignsLinesWithEachOther) {
    // The last glyph is the "i" alone on the second line, so its X shows how far that line was
    // moved. The left-aligned value serves as the base, because a glyph need not begin exactly at
    // 0.
    const auto indent = [this](TextAlign align) { return Layout("wide line\ni", 0, align).Glyphs.back().X; };
    const float free = Width("wide line") - Width("i");
    const float left = indent(TextAlign::Left);
    EXPECT_NEAR(indent(TextAlign::Centre), left + free / 2, 1.5f);
    EXPECT_NEAR(indent(TextAlign::Right), left + free, 1.5f);
}

TEST_F(TextTest, MarkupColoursWordsAndOtherTagsAreText) {
    Hooks.FindColor = [](std::string_view name) {
        return name == "accent" ? std::optional(Color{1, 0, 0, 1}) : std::nullopt;
    };
    const std::uint32_t white = PackColor({}), red = PackColor({1, 0, 0, 1}), green = PackColor({0, 1, 0, 1});
    const auto colors = [this](std::string_view text) {
        std::vector<std::uint32_t> result;
        for (const TextLayout::Glyph& glyph : Layout(text).Glyphs) result.push_back(glyph.Color);
        return result;
    };
    // Colours nest, and each closing tag returns to the one before. The surplus closing tag after
    // "e" is swallowed and changes nothing.
    EXPECT_EQ(colors("a<c=accent>b<c=#0F0>c</c>d</c>e</c>f"), (std::vector{white, red, green, red, white, white}));
    // An unknown colour name keeps the current colour, but the tag is still not shown.
    EXPECT_EQ(colors("<c=nothing>a</c>b"), (std::vector{white, white}));
    EXPECT_EQ(colors("<b>").size(), 3u);
    // A name this long is not accepted as a tag, so all of it is drawn: 3 + 70 + 1 = 74 glyphs.
    EXPECT_EQ(colors("<c=" + std::string(70, 'x') + ">").size(), 74u);
}

TEST_F(TextTest, KeysAreDrawnOnCaps) {
    Hooks.KeyLabel = [](std::string_view action) { return action == "Fire" ? "Left Mouse" : "?"; };
    const TextLayout text = Layout("Press <key=Fire> now");
    ASSERT_EQ(text.KeyCaps.size(), 1u);
    const TextLayout::KeyCap& cap = text.KeyCaps[0];
    EXPECT_GT(cap.X, Width("Press"));
    EXPECT_GE(cap.Y, 0);
    EXPECT_LE(cap.Y + cap.Height, text.Height);
    int inside = 0;
    for (const TextLayout::Glyph& glyph : text.Glyphs)
        inside += glyph.X >= cap.X && glyph.X + glyph.Width <= cap.X + cap.Width && glyph.Y >= cap.Y &&
                  glyph.Y + glyph.Height <= cap.Y + cap.Height;
    // "Left Mouse" has nine letters, and its space adds no glyph. All of them must lie within the
    // cap, and no letter of the words around it.
    EXPECT_EQ(inside, 9);
}

TEST_F(TextTest, BrokenUtf8ShowsReplacementsAndEnds) {
    // The byte announces a second one that never comes; decoding has to stop at the end of the
    // text.
    EXPECT_EQ(Layout("\xC3").Lines, 1u);
    // These three bytes encode a surrogate, which UTF-8 does not allow. Together they become one
    // replacement character, U+FFFD, as does the cut-off sequence below.
    EXPECT_EQ(Width("\xED\xA0\x80"), Width("\xEF\xBF\xBD"));
    EXPECT_EQ(Width("\xF0\x9F"), Width("\xEF\xBF\xBD"));
}

} // namespace
