/*
 * Drives single widgets with steps, activation and pointer presses, and checks the values they
 * write, the sounds they play and the pixels they leave. Widgets hang under a stack on a screen,
 * and Frame lays them out before a test uses their rectangles. The bar and the gauges are drawn
 * directly and read back from the painter's picture.
 */
#include "Engine/UI/UiFixture.h"
#include "UI/HudGauges.h"
#include "UI/MenuHelpers.h"

#include <cmath>

using namespace Engine;
using namespace Engine::UI;

namespace {

class WidgetsTest : public UiFixture {
protected:
    WidgetsTest() {
        auto root = std::make_unique<Widget>(WidgetKind::Stack);
        // Taken before the move: the screen owns the root from then on, and tests add their
        // widgets through this pointer.
        Root = root.get();
        Shown.SetRoot(std::move(root));
    }

    Screen Shown;
    Widget* Root = nullptr;
};

TEST_F(WidgetsTest, ASliderStepsAndFollowsThePointer) {
    float value = 0.5f;
    // The callbacks refer to a local variable, so the slider may not be used once the test body
    // has ended.
    SliderWidget& slider = *AddSlider(
        *Root, "s", "Value", 0, 1, 0.25f, [&] { return value; }, [&](float chosen) { value = chosen; });
    Frame(Shown);
    PaintContext& context = Ui.GetContext();
    // 0.5 goes to 0.75, then 1, then stays. The third step still counts as handled but makes no
    // sound, as nothing changed.
    EXPECT_TRUE(slider.Step(context, 1));
    EXPECT_TRUE(slider.Step(context, 1));
    EXPECT_TRUE(slider.Step(context, 1));
    EXPECT_EQ(value, 1);
    EXPECT_EQ(Sounds, (std::vector<std::string>{"MenuTick", "MenuTick"}));

    // The track begins in the middle of the row and ends before the value's text.
    const Rect& row = slider.GetRect();
    const float track = row.Width / 2 - std::round(row.Width / 2 * 0.3f);
    slider.PointerDown(context, row.CentreX() + 0.4f * track, row.CentreY());
    // 0.4 of the track lies nearest to the second step of 0.25.
    EXPECT_EQ(value, 0.5f);
    slider.PointerDrag(context, 5000, row.CentreY());
    EXPECT_EQ(value, 1);
    // A press on the label takes no hold of the track. Otherwise the drag to the middle, where the
    // track begins, would bring the value to 0.
    slider.PointerDown(context, row.X + 5, row.CentreY());
    slider.PointerDrag(context, row.CentreX(), row.CentreY());
    EXPECT_EQ(value, 1);
}

TEST_F(WidgetsTest, AChoiceWrapsOnlyWhenItMay) {
    int index = 2;
    ChoiceWidget& choice = *AddChoice(
        *Root, "c", "Choice", {"a", "b", "c"}, [&] { return index; }, [&](int chosen) { index = chosen; });
    PaintContext& context = Ui.GetContext();
    choice.Wrap = false;
    // At the end without wrapping the step is still handled, yet neither the value nor the sounds
    // change.
    EXPECT_TRUE(choice.Step(context, 1));
    EXPECT_EQ(index, 2);
    EXPECT_TRUE(Sounds.empty());
    choice.Wrap = true;
    choice.Step(context, 1);
    EXPECT_EQ(index, 0);
    choice.Step(context, -1);
    EXPECT_EQ(index, 2);
    index = -1; // Nothing chosen yet.
    // Gives the choice its rectangle, which the press below needs.
    Frame(Shown);
    choice.Activate(context);
    EXPECT_EQ(index, 0);
    // Just right of the middle a press goes one back, here from the first entry round to the last.
    choice.PointerDown(context, choice.GetRect().CentreX() + 5, 0);
    EXPECT_EQ(index, 2);
}

TEST_F(WidgetsTest, ACheckboxTurnsOnToTheRight) {
    bool value = false;
    int changes = 0;
    CheckboxWidget& checkbox = *AddToggle(*Root, "t", "Toggle", &value, [&] { ++changes; });
    PaintContext& context = Ui.GetContext();
    // To the left means off, which it is already: the input is handled without a change.
    EXPECT_TRUE(checkbox.Step(context, -1));
    EXPECT_EQ(changes, 0);
    checkbox.Step(context, 1);
    EXPECT_TRUE(value);
    checkbox.Activate(context);
    EXPECT_FALSE(value);
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(Sounds.size(), 2u);
}

TEST_F(WidgetsTest, WidgetsWithoutCallbacksDrawAndTakeInput) {
    for (const char* type :
         {"text", "image", "button", "checkbox", "slider", "choice", "progress", "separator", "custom"})
        Root->AddChild(CreateWidget(type));
    Frame(Shown);
    for (const std::unique_ptr<Widget>& widget : Root->GetChildren()) {
        widget->Step(Ui.GetContext(), 1);
        widget->Activate(Ui.GetContext());
        // Right of the middle of the screen, where sliders and choices take presses.
        widget->PointerDown(Ui.GetContext(), 1500, 10);
        widget->PointerDrag(Ui.GetContext(), 1500, 10);
    }
    EXPECT_TRUE(Sounds.empty());
}

TEST_F(WidgetsTest, UnchangedTextIsNotLaidOutAgain) {
    const std::unique_ptr<Widget> parsed = Parse(R"({"type": "stack", "width": 300, "align": "center", "children": [
        {"type": "text", "id": "t", "text": "Several words <key=Fire> that need more than one line of this narrow stack"}]})");
    int labels = 0;
    // Asked for the key's label whenever the text is laid out, so the calls count the layouts.
    Ui.GetContext().Hooks.KeyLabel = [&](std::string_view) {
        ++labels;
        return std::string("F");
    };
    for (int i = 0; i < 3; ++i) {
        parsed->Measure(Ui.GetContext(), 1000, 600);
        parsed->Arrange(Ui.GetContext(), {0, 0, 300, 300});
        parsed->Draw(Ui.GetContext());
    }
    EXPECT_EQ(labels, 1);
    Ui.RequestRebind();
    // Drawing alone must pick up the rebind, with no new measuring.
    parsed->Draw(Ui.GetContext());
    EXPECT_EQ(labels, 2);
}

TEST_F(WidgetsTest, AProgressBarFillsWithItsValue) {
    ProgressWidget bar;
    bar.FillColor = Color{0, 1, 0, 1};
    const auto filled = [&](float value) {
        BeginFrame();
        bar.Value = value;
        bar.Arrange(Ui.GetContext(), {0, 0, 100, 10});
        bar.Draw(Ui.GetContext());
        Ui.Render();
        int count = 0;
        // Looks at twice the bar's width, so that a fill beyond its end would be counted as well.
        for (int x = 0; x < 200; ++x) count += Painter.GetPixel(x, 5).G > 0.9f;
        return count;
    };
    EXPECT_EQ(filled(-0.2f), 0);
    EXPECT_EQ(filled(0.25f), 25);
    EXPECT_EQ(filled(1.4f), 100);
}

TEST_F(WidgetsTest, GaugesFillFromTheirZeroLine) {
    Ui.GetTheme().LoadJson(*JsonValue::Parse(R"({"palettes": {"default": {
        "good": "#00ff00", "warn": "#ffff00", "danger": "#ff0000", "track": "#0000ff"}}})"),
                           Ui.GetFonts());
    HudGauges gauges;
    const auto at = [&](float throttle, float heat, int x, float share) {
        BeginFrame();
        gauges.DrawThrottle(Ui.GetContext(), {0, 0, 100, 400}, {throttle, 10, {}});
        gauges.DrawHeat(Ui.GetContext(), {200, 0, 100, 400}, heat);
        Ui.Render();
        // The gauges' tracks run from 40 to 360 of their 400 pixels, and the share counts from the
        // top: 0.1 is y 72, 0.9 is y 328.
        const Color color = Painter.GetPixel(x, static_cast<int>(40 + share * 320));
        // The test palette's four colours can be told apart by single channels; blue is asked
        // first, as the track has neither red nor green.
        return color.B > 0.5f ? "track" : color.R < 0.3f ? "good" : color.G > 0.5f ? "warn" : "danger";
    };
    EXPECT_STREQ(at(0.5f, 0, 50, 0.55f), "good");
    EXPECT_STREQ(at(0.5f, 0, 50, 0.1f), "track");
    EXPECT_STREQ(at(0.5f, 0, 50, 0.9f), "track");
    // Reverse fills downwards from the zero line, which lies between 0.55 and 0.9. At half
    // throttle the same spot is bare track.
    EXPECT_STREQ(at(-1, 0, 50, 0.9f), "warn");
    EXPECT_STREQ(at(0, 0.5f, 250, 0.9f), "good");
    EXPECT_STREQ(at(0, 0.5f, 250, 0.3f), "track");
    // Heat far beyond the full scale still ends at the top.
    EXPECT_STREQ(at(0, 5, 250, 0.05f), "danger");
}

TEST(MenuHelpers, NamesTheShareOfAStick) {
    TextTables texts;
    const std::vector<std::filesystem::path> folders{"Assets/Text"};
    ASSERT_TRUE(texts.LoadLanguage(folders, "en"));
    InputBinding binding{BindingType::PadStick, 0};
    // Compared with itself below, so the texts may rename the stick without breaking the test.
    const std::string stick = BindingLabel(texts, binding, false);
    binding.Part = BindingPart::Up;
    EXPECT_EQ(BindingLabel(texts, binding, false), stick + " up");
}

} // namespace
