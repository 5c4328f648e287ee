/*
 * Checks where widgets end up and how big they are. A table of trees goes through one
 * parameterised test, which measures each tree in a given room, arranges it and compares the
 * rectangles of the root and its children. Single tests then cover what a table can't show:
 * wrapping text, scrolling, the search for focusable widgets and the blending of styles.
 */
#include "Engine/UI/UiFixture.h"

#include <fmt/format.h>

using namespace Engine;
using namespace Engine::UI;

namespace {

struct LayoutCase {
    // Becomes part of the test's name, so it must be unique and made of letters and digits.
    const char* Name;
    float Scale;
    const char* Tree;
    std::vector<Rect> Rects; ///< Of the root and its children.
};

// GoogleTest finds this by the argument's type and shows the name instead of raw bytes when a case
// fails.
void PrintTo(const LayoutCase& layout, std::ostream* stream) {
    *stream << layout.Name;
}

class WidgetLayoutTest : public UiFixture, public testing::WithParamInterface<LayoutCase> {};

/// The root is measured in a view of 1000 x 600 pixels and arranged at its own size, or at "fill" over all of it.
TEST_P(WidgetLayoutTest, PlacesWidgets) {
    BeginFrame();
    PaintContext& context = Ui.GetContext();
    // Set after the frame has begun, so that the case has the last word on the scale.
    context.Scale = GetParam().Scale;
    const std::unique_ptr<Widget> root = Parse(GetParam().Tree);
    root->Measure(context, 1000, 600);
    // At "fill" the anchors work on the full view: anchor [1, 1] with margin 5 and offset [-10,
    // -20] puts a child of 100 x 50 at x = 1000 - 100 - 5 - 10 = 885 and y = 600 - 50 - 5 - 20 =
    // 525.
    root->Arrange(context,
                  root->Fill ? Rect{0, 0, 1000, 600} : Rect{0, 0, root->GetMeasuredWidth(), root->GetMeasuredHeight()});
    std::vector<Rect> rects{root->GetRect()};
    // Hidden children are listed too, with an empty rectangle. They take no gap: the column of the
    // second case is 5 + 20 + 4 + (2 + 20 + 2) + 4 + 20 + 5 = 82 high, with two gaps for three
    // visible children.
    for (const std::unique_ptr<Widget>& child : root->GetChildren()) rects.push_back(child->GetRect());
    // Stops here on a wrong count, as the loop would otherwise read past the shorter list.
    ASSERT_EQ(rects.size(), GetParam().Rects.size());
    for (std::size_t i = 0; i < rects.size(); ++i) {
        const Rect &got = rects[i], &wanted = GetParam().Rects[i];
        EXPECT_EQ(got, wanted) << fmt::format("{}: {} {} {} {}, wanted {} {} {} {}", i, got.X, got.Y, got.Width,
                                              got.Height, wanted.X, wanted.Y, wanted.Width, wanted.Height);
    }
}

// At scale 1.5 a width of 100 becomes 150 while 50 percent of 1000 stays 500; a minimum of 80
// beats a maximum of 40 and gives 120. Growth 1 and 3 split the 400 left of 500 into 100 and 300.
// Widths of 400 and 200 in a room of 300 are halved. Grid rows are as high as their highest cell:
// 30 + 10 + 20 + 10 + 5 = 75. In the wrapping row 40 + 10 + 50 just fits, so the third child
// starts below at 20 + 10 = 30.
const LayoutCase kCases[] = {
    {"FixedSizesScaleAndPercentagesDoNot",
     1.5f,
     R"({"type": "stack", "align": "start", "children": [
         {"width": 100, "height": 10}, {"widthPercent": 50, "height": 10},
         {"width": 10, "height": 10, "minWidth": 80, "maxWidth": 40}, {"width": 900, "height": 10, "maxWidthPercent": 60}]})",
     {{0, 0, 600, 60}, {0, 0, 150, 15}, {0, 15, 500, 15}, {0, 30, 120, 15}, {0, 45, 600, 15}}},
    {"AColumnAddsHeightsGapsAndMargins",
     1,
     R"({"type": "stack", "gap": 4, "padding": [3, 5], "width": 106, "children": [
         {"height": 20}, {"height": 20, "margin": [10, 2]}, {"height": 20, "visible": false}, {"height": 20, "width": 30}]})",
     {{0, 0, 106, 82}, {3, 5, 100, 20}, {13, 31, 80, 20}, {}, {3, 57, 30, 20}}},
    {"ARowSharesItsRoomByGrowth",
     1,
     R"({"type": "stack", "direction": "horizontal", "gap": 0, "width": 500, "height": 20, "children": [
         {"type": "spacer", "width": 100}, {"type": "spacer", "grow": 1}, {"type": "spacer", "grow": 3}]})",
     {{0, 0, 500, 20}, {0, 0, 100, 20}, {100, 0, 100, 20}, {200, 0, 300, 20}}},
    {"AnOverfullRowShrinksAll",
     1,
     R"({"type": "stack", "direction": "horizontal", "width": 300, "height": 20, "children": [
         {"width": 400}, {"width": 200}]})",
     {{0, 0, 300, 20}, {0, 0, 200, 20}, {200, 0, 100, 20}}},
    {"AnOverfullColumnShrinksOnlyThoseThatMay",
     1,
     R"({"type": "stack", "height": 100, "width": 10, "children": [{"height": 80}, {"height": 80, "shrink": true}]})",
     {{0, 0, 10, 100}, {0, 0, 10, 80}, {0, 80, 10, 20}}},
    {"StacksAlignAndJustify",
     1,
     R"({"type": "stack", "height": 100, "width": 50, "align": "center", "justify": "end", "children": [
         {"height": 10, "width": 21}, {"height": 10, "alignSelf": "stretch"}, {"height": 10, "width": 10, "alignSelf": "end"}]})",
     {{0, 0, 50, 100}, {15, 70, 21, 10}, {0, 80, 50, 10}, {40, 90, 10, 10}}},
    {"PanelsAnchorTheirChildren",
     1,
     R"({"fill": true, "children": [
         {"width": 100, "height": 50, "anchor": [0.5, 0.5]},
         {"width": 100, "height": 50, "anchor": [1, 1], "offset": [-10, -20], "margin": 5},
         {"width": 100, "height": 50, "anchor": [1, 0], "pivot": [0, 0]},
         {"fill": true, "margin": [1, 2, 3, 4]}]})",
     {{0, 0, 1000, 600}, {450, 275, 100, 50}, {885, 525, 100, 50}, {1000, 0, 100, 50}, {1, 2, 996, 594}}},
    {"AGridHasRowsAsHighAsTheyNeed",
     1,
     R"({"type": "grid", "columns": 2, "gap": 10, "width": 210, "children": [
         {"height": 10}, {"height": 30}, {"height": 20}, {"height": 20}, {"height": 5}]})",
     {{0, 0, 210, 75}, {0, 0, 100, 30}, {110, 0, 100, 30}, {0, 40, 100, 20}, {110, 40, 100, 20}, {0, 70, 100, 5}}},
    {"ARowThatWrapsGoesOnBelow",
     1,
     R"({"type": "stack", "direction": "horizontal", "wrapChildren": true, "gap": 10, "width": 100, "align": "end",
         "children": [{"width": 40, "height": 20}, {"width": 50, "height": 10}, {"width": 30, "height": 10}]})",
     {{0, 0, 100, 40}, {0, 0, 40, 20}, {50, 10, 50, 10}, {0, 30, 30, 10}}},
    {"AShareOfEndlessHeightIsNoHeight",
     1,
     R"({"type": "stack", "scroll": true, "height": 50, "width": 10, "children": [
         {"heightPercent": 50}, {"height": 20}]})",
     {{0, 0, 10, 50}, {0, 0, 10, 0}, {0, 0, 10, 20}}},
};
// The empty first argument leaves the tests without a prefix, and the lambda names them after
// their cases instead of by number.
INSTANTIATE_TEST_SUITE_P(, WidgetLayoutTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.Name); });

class WidgetTreeTest : public UiFixture {};

TEST_F(WidgetTreeTest, TextWrapsInTheRoomThatItGets) {
    BeginFrame();
    const std::unique_ptr<Widget> root = Parse(R"({"type": "stack", "width": 200, "align": "start", "children": [
        {"type": "text", "text": "A sentence that is much too long for a single line of this width"},
        {"type": "text", "text": "short"}]})");
    // The stack's own width of 200 limits the text, not the 1000 offered. At least three times the
    // height of the short text means at least three lines.
    root->Measure(Ui.GetContext(), 1000, 600);
    const Widget &longText = *root->GetChildren()[0], &shortText = *root->GetChildren()[1];
    EXPECT_LE(longText.GetMeasuredWidth(), 200);
    EXPECT_GE(longText.GetMeasuredHeight(), 3 * shortText.GetMeasuredHeight());
}

TEST_F(WidgetTreeTest, ScrollingStaysWithinTheContent) {
    BeginFrame();
    const std::unique_ptr<Widget> root =
        Parse(R"({"type": "stack", "scroll": true, "height": 100, "width": 50, "children": [
        {"height": 80}, {"height": 80}, {"height": 80, "id": "last"}]})");
    // Scroll limits are settled by a full layout, so every change below is followed by both
    // passes.
    const auto arrange = [&] {
        root->Measure(Ui.GetContext(), 1000, 600);
        root->Arrange(Ui.GetContext(), {0, 0, 50, 100});
    };
    arrange();
    EXPECT_EQ(root->GetContentHeight(), 240);
    root->Find("last")->ScrollIntoView();
    // The content ends at 240 and the view is 100 high, so 140 would do. The request goes 8
    // further and isn't limited until the next layout.
    EXPECT_EQ(root->GetScrollOffset(), 148);
    arrange();
    EXPECT_EQ(root->GetScrollOffset(), 140);
    // The last child begins at 160 in the content, less 140 scrolled.
    EXPECT_EQ(root->Find("last")->GetRect().Y, 20);
    root->GetChildren()[1]->Visible = root->GetChildren()[2]->Visible = false;
    arrange();
    // Only 80 of content is left in a view of 100, so nothing remains to scroll.
    EXPECT_EQ(root->GetScrollOffset(), 0);
}

TEST_F(WidgetTreeTest, HiddenWidgetsAreFoundButNotUsed) {
    const std::unique_ptr<Widget> root = Parse(R"({"type": "stack", "children": [
        {"type": "button", "id": "a"},
        {"type": "stack", "visible": false, "children": [{"type": "button", "id": "hidden"}]},
        {"type": "stack", "enabled": false, "children": [{"type": "button", "id": "b"}]},
        {"type": "button", "id": "off", "enabled": false}]})");
    EXPECT_NE(root->Find("hidden"), nullptr);
    std::vector<Widget*> usable;
    root->CollectFocusable(usable);
    // A hidden parent takes its children out, but a disabled one doesn't: "b" is still collected.
    // Only a button that is disabled itself is left out.
    EXPECT_EQ(usable, (std::vector<Widget*>{root->Find("a"), root->Find("b")}));
}

TEST_F(WidgetTreeTest, DisabledWidgetsShowNoHover) {
    Ui.GetTheme().LoadJson(*JsonValue::Parse(R"({"styles": {"button": {
        "radius": 1, "hover": {"radius": 11}, "disabled": {"radius": 5}, "selected": {"radius": 3}}}})"),
                           Ui.GetFonts());
    ButtonWidget button;
    button.HoverAmount = 0.5f;
    // Half way from 1 to 11. Selected, the blend starts from 3 instead and gives 7.
    EXPECT_EQ(button.ResolveStyle(Ui.GetContext()).Radius, 6);
    button.Selected = true;
    EXPECT_EQ(button.ResolveStyle(Ui.GetContext()).Radius, 7);
    button.Enabled = false;
    // The disabled style wins outright, although the button is still selected and half hovered.
    EXPECT_EQ(button.ResolveStyle(Ui.GetContext()).Radius, 5);
}

} // namespace
