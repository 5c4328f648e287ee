/*
 * Feeds themes as JSON text or files to a Theme and asks it for colours, styles and fonts by name.
 * The fixture gives every test a fresh Theme and FontSet, so nothing carries over. Mistakes inside
 * a theme are gathered into one string while the rest still counts; a file that can't be used at
 * all must leave the earlier theme in place.
 */
#include "UI/FontSet.h"
#include "UI/Theme.h"

#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace Engine;
using namespace Engine::UI;
using testing::HasSubstr;

namespace {

class ThemeTest : public testing::Test {
protected:
    /// The problems of a theme.
    std::string Load(const char* text) {
        std::string error;
        const bool isClean = Look.LoadJson(JsonValue::Parse(text).value(), Fonts, &error);
        // The result and the text must agree: true exactly when no problem was written.
        EXPECT_EQ(isClean, error.empty());
        return error;
    }

    FontSet Fonts;
    Theme Look;
};

TEST_F(ThemeTest, ColoursAreLiteralsOrNamesWithAFactor) {
    Load(R"({"palettes": {"default": {"panel": "#80808080"}}})");
    EXPECT_EQ(Look.Color("#fFf"), (Color{1, 1, 1, 1}));
    // 0x80 is 128 of 255, so the alpha is slightly more than a half.
    EXPECT_EQ(Look.Color("#ff000080"), (Color{1, 0, 0, 128 / 255.0f}));
    // Four digits are no valid length, and a factor works only behind a name, not behind a
    // literal.
    for (const char* wrong : {"#ffff", "#ggg", "", "#", "nothing", "#fff/0.5"})
        EXPECT_FALSE(Look.Color(wrong)) << wrong;
    // The factor multiplies the palette's own alpha: 128 * 0.5 = 64. One that isn't a number
    // counts as 0, but the colour is still found.
    EXPECT_FLOAT_EQ(Look.Color("panel/0.5")->A, 64 / 255.0f);
    EXPECT_FLOAT_EQ(Look.Color("panel/x")->A, 0);
}

TEST_F(ThemeTest, PalettesReplaceOnlyWhatTheyName) {
    Load(R"({"palettes": {"default": {"good": "#00ff00", "text": "#111111"}, "colorblind": {"good": "#0000ff"}}})");
    ASSERT_TRUE(Look.SetPalette("colorblind", Fonts));
    EXPECT_EQ(Look.Color("good"), (Color{0, 0, 1, 1}));
    EXPECT_EQ(Look.Color("text"), Look.Color("#111"));
    EXPECT_FALSE(Look.SetPalette("other", Fonts));
    EXPECT_EQ(Look.GetPalette(), "colorblind");
    // Going back must bring the green again, so a palette may not overwrite the default's entries.
    Look.SetPalette("default", Fonts);
    EXPECT_EQ(Look.Color("good"), (Color{0, 1, 0, 1}));
}

TEST_F(ThemeTest, StylesInheritFieldsAndStates) {
    EXPECT_EQ(Load(R"({
        "fonts": {"big": {"size": 40}},
        "styles": {
            "default": {"radius": 3, "hover": {"radius": 9}, "padding": [4, 8]},
            "button": {"font": "big", "radius": 5, "disabled": {"opacity": 0.5}},
            "small": {"extends": "button", "fontSize": 12, "padding": [1, 2, 3]}}})"),
              "");
    // Fields come from "small", then "button", then "default". The hover radius stays 9 because
    // only "default" names one, and a padding of three numbers is dropped without a report, which
    // leaves [4, 8].
    const Style& small = Look.Style("small");
    EXPECT_EQ(small.Normal.Radius, 5);
    EXPECT_EQ(small.Hover.Radius, 9);
    EXPECT_EQ(small.Normal.FontSize, 12);
    EXPECT_EQ(small.Disabled.Opacity, 0.5f);
    EXPECT_EQ(small.Normal.Padding, (Insets{4, 8, 4, 8}));
    EXPECT_EQ(Look.Style("button").Normal.FontSize, 40);
    EXPECT_EQ(Look.Style("unknown").Normal.Radius, 3);
}

TEST_F(ThemeTest, MistakesAreReportedAndTheRestCounts) {
    const std::string problems = Load(R"({
        "palettes": {"default": {"panel": "blue", "text": "#fff"}},
        "styles": {
            "default": {"text": "text"},
            "a": {"extends": "b", "radius": 1},
            "b": {"extends": "a", "radius": 2},
            "c": {"extends": "gone", "font": "none", "border": "panel", "radius": 7}}})");
    EXPECT_EQ(problems,
              "palette 'default': 'panel' isn't a colour; style 'a' extends itself; style 'b' extends itself; "
              "style 'c' extends 'gone', which doesn't exist; unknown font 'none'; unknown colour 'panel'");
    // A circle of styles costs them only the inheritance; their own fields stay.
    EXPECT_EQ(Look.Style("a").Normal.Radius, 1);
    EXPECT_EQ(Look.Style("c").Normal.Radius, 7);
}

TEST_F(ThemeTest, AFileThatCannotBeUsedChangesNothing) {
    const TemporaryFolder folder;
    Load(R"({"palettes": {"default": {"good": "#00ff00"}}})");
    std::string error;
    EXPECT_FALSE(Look.Load(folder / "none.json", Fonts, &error));
    EXPECT_THAT(error, HasSubstr("can't read "));
    EXPECT_FALSE(Look.Load(folder.Write("broken.json", "{\n{"), Fonts, &error));
    EXPECT_THAT(error, HasSubstr("broken.json: line 2"));
    EXPECT_FALSE(Look.Load(folder.Write("new.json", R"({"version": 2})"), Fonts, &error));
    // The whole text is compared, so each load must replace the error of the one before.
    EXPECT_EQ(error, "theme file version 2 is newer than this build reads (up to 1)");
    EXPECT_TRUE(Look.Color("good"));
}

TEST_F(ThemeTest, AnEmptyThemeHasABodyFont) {
    Load("{}");
    EXPECT_EQ(Look.Font("body"), Fonts.AddFont("Segoe UI"));
    EXPECT_EQ(Look.FontSize("body"), 20);
    EXPECT_EQ(Look.FontSize("other"), 20);
    EXPECT_EQ(Look.Style("button").Normal.FontSize, 20);
}

TEST_F(ThemeTest, TheGamesThemeIsClean) {
    std::string error;
    // The path is relative, so the tests must run where Assets lies.
    EXPECT_TRUE(Look.Load("Assets/UI/Theme.json", Fonts, &error)) << error;
    EXPECT_TRUE(Look.SetPalette("colorblind", Fonts));
}

} // namespace
