/*
 * Builds widgets from short JSON texts and checks both the resulting tree and the error text. Two
 * tests turn a parsed value straight into widgets; the last one loads files into a screen that
 * already has content, and there a file that fails must leave the earlier widgets in place.
 */
#include "Engine/UI/UiFixture.h"
#include "Support/TemporaryFolder.h"

#include <gmock/gmock.h>

using namespace Engine;
using namespace Engine::UI;
using testing::HasSubstr;

namespace {

// The text has to be valid JSON, as value() is taken without a check; mistakes in the fields go to
// error.
std::unique_ptr<Widget> ParseWith(const char* text, std::string& error) {
    return ParseWidget(JsonValue::Parse(text).value(), &error);
}

TEST(LayoutFile, MistakesAreReportedAndTheRestIsBuilt) {
    std::string error;
    const std::unique_ptr<Widget> root = ParseWith(R"({"type": "stack", "colour": 1, "width": "wide", "children": [
        {"type": "pane", "children": [{"type": "text"}]},
        {"type": "text", "size": 4, "text": "kept", "margin": [1, 2, 3]}]})",
                                                   error);
    // Messages are joined in the order of the text. The unknown pane is dropped together with its
    // children, so one child remains. A width that is a word and a margin of three numbers are not
    // reported and leave the defaults.
    EXPECT_EQ(error, "unknown field 'colour' on a stack; unknown widget type 'pane'; unknown field 'size' on a text");
    ASSERT_TRUE(root);
    ASSERT_EQ(root->GetChildren().size(), 1u);
    EXPECT_EQ(dynamic_cast<TextWidget&>(*root->GetChildren()[0]).Text, "kept");
    EXPECT_EQ(root->GetChildren()[0]->Margin, Insets{});
    EXPECT_EQ(root->Width, Widget::kUnset);

    error.clear();
    // Type names are case-sensitive, and an unknown type at the root leaves no widget at all.
    EXPECT_FALSE(ParseWith(R"({"type": "Text"})", error));
    EXPECT_EQ(error, "unknown widget type 'Text'");
}

TEST(LayoutFile, SomeDefaultsFollowFromOtherFields) {
    std::string error;
    const auto parse = [&](const char* text) { return ParseWith(text, error); };
    // A spacer takes the free room unless it is given a size.
    EXPECT_EQ(parse(R"({"type": "spacer"})")->Grow, 1);
    EXPECT_EQ(parse(R"({"type": "spacer", "width": 10})")->Grow, 0);
    EXPECT_TRUE(parse(R"({"scroll": true})")->Shrink);
    EXPECT_FALSE(parse(R"({"scroll": true, "shrink": false})")->Shrink);
    EXPECT_EQ(parse(R"({"columns": 0})")->Columns, 1);
    // 1e30 does not fit an int, so it is held at the largest one; converting it directly would be
    // undefined.
    EXPECT_EQ(parse(R"({"columns": 1e30})")->Columns, 2147483647);
    // The pivot follows the anchor until the file names one itself.
    EXPECT_EQ(parse(R"({"anchor": [1, 0.5]})")->Pivot, (Point{1, 0.5f}));
    EXPECT_EQ(parse(R"({"anchor": [1, 0.5], "pivot": [0, 0]})")->Pivot, (Point{0, 0}));
    EXPECT_EQ(parse(R"({"padding": [4, 8]})")->Padding, (Insets{4, 8, 4, 8}));
    // Insets of three numbers are not understood, and the padding stays unset rather than zero.
    EXPECT_FALSE(parse(R"({"padding": [1, 2, 3]})")->Padding);
    const auto labelShare = [&](const char* text) { return dynamic_cast<RowWidget&>(*parse(text)).LabelShare; };
    // 150 is held at a share of 1. A number in quotes is no number, so the default of 0.5 stays.
    EXPECT_EQ(labelShare(R"({"type": "slider", "labelWidth": 150})"), 1);
    EXPECT_EQ(labelShare(R"({"type": "slider", "labelWidth": "40"})"), 0.5f);
    EXPECT_EQ(error, "");
}

TEST(LayoutFile, AFileThatCannotBeUsedLeavesTheScreen) {
    const TemporaryFolder folder;
    Screen screen("Test");
    int bound = 0;
    // Counts how often the screen is bound. It ends at 1, so none of the failed loads below ran
    // the binder.
    screen.Binder = [&](Screen&) { ++bound; };
    ASSERT_TRUE(LoadLayoutFile(screen, folder.Write("a.json", R"({"root": {"type": "button", "id": "a"}})")));
    EXPECT_EQ(screen.GetFocusId(), "a");

    // Each pair is a file's text and a part of the message it must cause.
    const std::pair<const char*, const char*> files[] = {
        {"{\n]", "line 2"},
        {R"({"version": 2, "root": {}})", "layout file version 2 is newer than this build reads (up to 1)"},
        {R"({"version": 0.5, "root": {}})", "layout file has an invalid \"version\" (a whole number from 1)"},
        {"{}", "no \"root\" widget"},
        {R"({"root": {"type": "pane"}})", "unknown widget type 'pane'"},
    };
    for (const auto& [text, expected] : files) {
        std::string error;
        EXPECT_FALSE(LoadLayoutFile(screen, folder.Write("b.json", text), &error));
        EXPECT_THAT(error, HasSubstr("b.json: "));
        EXPECT_THAT(error, HasSubstr(expected));
    }
    EXPECT_EQ(bound, 1);
    EXPECT_TRUE(screen.Find<ButtonWidget>("a"));
}

} // namespace
