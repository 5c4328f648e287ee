/*
 * Drives screens frame by frame with made-up keys and pointer states and checks focus, clicks,
 * scrolling, sounds and reloaded files. A test sets the state of a device, runs frames on a screen
 * and reads what they left behind; a new tree gets a frame first, so that its widgets have places
 * before keys or pointer look for them. The later tests edit real files in a temporary folder and
 * run frames until the changes have been noticed.
 */
#include "Engine/UI/UiFixture.h"
#include "Platform/Window/Messages.h"
#include "Support/TemporaryFolder.h"

#include <algorithm>

using namespace Engine;
using namespace Engine::UI;
using namespace Platform;

namespace {

// At scale 1 this puts "a" at x 0 to 100 and "b" at 110 to 210, both at y 0 to 40. Below follow
// "off" at y 50, "s" at 100 and "c" at 150. The pointer tests rely on it: (20, 20) is on "a",
// (150, 20) on "b" and (150, 70) on "off".
constexpr const char* kGrid = R"({"type": "stack", "gap": 10, "children": [
    {"type": "stack", "direction": "horizontal", "gap": 10, "children": [
        {"type": "button", "id": "a", "width": 100, "height": 40}, {"type": "button", "id": "b", "width": 100, "height": 40}]},
    {"type": "button", "id": "off", "height": 40, "enabled": false},
    {"type": "slider", "id": "s", "height": 40, "width": 210},
    {"type": "button", "id": "c", "height": 40, "width": 100}]})";

class SystemTest : public UiFixture {
protected:
    SystemTest() {
        Shown.SetRoot(Parse(kGrid));
        // The id is captured by value, since the loop variable changes; the literal it points to
        // outlives the widgets.
        for (const char* id : {"a", "b", "c"}) Shown.Find(id)->OnClick = [this, id] { Clicks.emplace_back(id); };
        Frame(Shown);
    }

    Screen Shown;
    std::vector<std::string> Clicks;
};

TEST_F(SystemTest, TheScaleFollowsViewDpiAndPlayer) {
    const auto scale = [this](float width, float height, float dpi, float user) {
        Width = width;
        Height = height;
        Ui.DpiScaleOverride = dpi;
        Ui.UserScale = user;
        BeginFrame();
        return Ui.GetContext().Scale;
    };
    // Twice 1920 by 1080 gives 2. For 800 by 600 the height alone would give 600 / 1080, about
    // 0.56, but the scale goes no lower than 0.75; a DPI scale of 2 doubles that to 1.5. However
    // much the player asks for, 8 is the end.
    EXPECT_EQ(scale(3840, 2160, 1, 1), 2);
    EXPECT_EQ(scale(800, 600, 0, 1), 0.75f);
    EXPECT_EQ(scale(800, 600, 2, 1), 1.5f);
    EXPECT_EQ(scale(1920, 1080, 1, 100), 8);
}

TEST_F(SystemTest, ScreensLeaveTheSidesToOthers) {
    Shown.SetRoot(Parse(R"({"type": "panel", "padding": 10, "children": [
        {"type": "button", "id": "wide", "widthPercent": 100, "height": 40}]})"));
    Ui.LeftInset = 100;
    Ui.RightInset = 300;
    Frame(Shown);
    // The root still covers the full width, so its background reaches behind the insets; only its
    // content moves in. The insets are added unscaled, while the padding is multiplied by the
    // scale.
    EXPECT_EQ(Shown.GetRoot()->GetRect().Width, Width) << "the background";
    const float padding = 10 * Ui.GetContext().Scale;
    EXPECT_EQ(Shown.Find("wide")->GetRect().X, 100 + padding);
    EXPECT_EQ(Shown.Find("wide")->GetRect().Right(), Width - 300 - padding);
}

TEST_F(SystemTest, KeysMoveTheFocusAndGoRoundOnlyUpAndDown) {
    // Each step starts from the focus the last one left, so the order matters. Right at the end of
    // the row stays on "b", down skips the disabled button, and down from "c" goes round to "a".
    const std::pair<int, const char*> steps[] = {{VK_RIGHT, "b"}, {VK_RIGHT, "b"}, {VK_LEFT, "a"}, {VK_DOWN, "s"},
                                                 {VK_LEFT, "s"}, // The slider keeps it.
                                                 {VK_DOWN, "c"},  {VK_DOWN, "a"},  {VK_UP, "c"},   {VK_RETURN, "c"}};
    for (const auto& [key, id] : steps) {
        Press(Shown, key);
        EXPECT_EQ(Shown.GetFocusId(), id);
    }
    EXPECT_EQ(Clicks, std::vector<std::string>{"c"});
    // Of the nine keys, six move the focus and tick: to b, a, s, c, a and c. The second right, the
    // left on the slider and the return key do not.
    EXPECT_EQ(std::ranges::count(Sounds, "MenuTick"), 6);
}

TEST_F(SystemTest, StepsAlongARowBelowAWideList) {
    // "back" is centred at x 100, the list at 600 and "start" at 900. Going by distance alone,
    // right from "back" would choose the list above, which is nearer, instead of the neighbour in
    // the same row.
    Shown.SetRoot(Parse(R"({"type": "stack", "width": 1200, "children": [
        {"type": "button", "id": "list", "width": 1200, "height": 20},
        {"type": "stack", "direction": "horizontal", "gap": 600, "children": [
            {"type": "button", "id": "back", "width": 200, "height": 40},
            {"type": "button", "id": "start", "width": 200, "height": 40}]}]})"));
    Frame(Shown);
    Shown.SetFocus(Shown.Find("back"));
    Press(Shown, VK_RIGHT);
    EXPECT_EQ(Shown.GetFocusId(), "start");
    Press(Shown, VK_LEFT);
    EXPECT_EQ(Shown.GetFocusId(), "back");
}

TEST_F(SystemTest, AHeldKeyRepeats) {
    Shown.SetRoot(std::make_unique<Widget>(WidgetKind::Stack));
    int steps = 0;
    // Forty buttons are more than the steps taken here, so the focus does not come round to the
    // start.
    for (int i = 0; i < 40; ++i) AddButton(*Shown.GetRoot(), std::to_string(i), "x", {})->OnFocus = [&] { ++steps; };
    Frame(Shown);
    // The first frame may already have focused a button, which is not a step.
    steps = 0;
    Devices.KeyDown[VK_DOWN] = 1;
    for (int i = 0; i < 30; ++i) Frame(Shown);
    // The third step comes at 0.465 s and a fourth would come at 0.55 s, so the thirty frames have
    // to end between the two.
    EXPECT_EQ(steps, 3); // At once, after 0.38 s, and after another 0.085 s.

    Devices.KeyDown[VK_DOWN] = 0;
    Frame(Shown);
    // The key was down and up again before the frame looked, so KeyDown is still 0 and only
    // KeyPressed tells of it.
    Devices.KeyPressed[VK_DOWN] = 1; // A tap within one frame.
    Frame(Shown);
    EXPECT_EQ(steps, 4);

    Devices.KeyDown[VK_DOWN] = 1;
    // The key goes down while frames begin without showing a screen. When the screen returns, that
    // hold must not count as a press, nor start repeating during the sixty frames.
    for (int i = 0; i < 3; ++i) BeginFrame(); // The player walks: no screen is open.
    for (int i = 0; i < 60; ++i) Frame(Shown);
    EXPECT_EQ(steps, 4) << "he holds it for his legs";
}

TEST_F(SystemTest, ModifiersAndCapturesKeepKeysFromTheMenu) {
    int tabs = 0;
    Shown.OnTabStep = [&](int step) { tabs += step; };
    Press(Shown, 'E');
    Press(Shown, VK_NEXT);
    Press(Shown, 'Q');
    // E and Page Down step forward and Q steps back: 1 + 1 - 1 = 1.
    EXPECT_EQ(tabs, 1);
    // While Alt is held, letters and the return key are kept from the menu, but Page Down still
    // steps.
    Devices.KeyDown[VK_MENU] = 1;
    Press(Shown, 'E');
    Press(Shown, VK_RETURN);
    EXPECT_EQ(tabs, 1);
    Press(Shown, VK_NEXT);
    EXPECT_EQ(tabs, 2);
    Devices.KeyDown[VK_MENU] = 0;

    Input.StartCapture(false);
    Press(Shown, VK_RETURN);
    Input.StopCapture();
    Press(Shown, VK_RETURN); // The frame after the capture still belongs to it.
    EXPECT_TRUE(Clicks.empty());
    Press(Shown, VK_RETURN);
    EXPECT_EQ(Clicks.size(), 1u);

    // The new key may be one of the menu's, and is held as long as the player likes.
    Input.StartCapture(false);
    Devices.KeyDown[VK_DOWN] = 1;
    Frame(Shown);
    Input.StopCapture();
    // Forty frames are longer than the repeat delay. The key that was down when the capture ended
    // stays ignored until it is let go; after that it moves the focus again.
    for (int frame = 0; frame < 40; ++frame) Frame(Shown);
    EXPECT_EQ(Shown.GetFocusId(), "a");
    Devices.KeyDown[VK_DOWN] = 0;
    Frame(Shown);
    Press(Shown, VK_DOWN);
    EXPECT_EQ(Shown.GetFocusId(), "s");

    // Or it is a mouse button, pressed over the row that it is for.
    int cleared = 0;
    Shown.Find("b")->OnSecondary = [&] { ++cleared; };
    Input.StartCapture(false);
    PointAt(Shown, 150, 20);
    Input.StopCapture();
    // The click arrives in the first frame after the capture, with the pointer already over "b".
    // It belongs to the capture, and the button still being down in the next frame must not make
    // up for it.
    Pointer.SecondaryDown = Pointer.SecondaryClicked = true;
    Frame(Shown);
    Pointer.SecondaryClicked = false;
    Frame(Shown);
    EXPECT_EQ(cleared, 0);
}

TEST_F(SystemTest, ThePointerFocusesAndClicks) {
    Click(Shown, 150, 20);
    EXPECT_EQ(Shown.GetFocusId(), "b");
    EXPECT_EQ(Clicks, std::vector<std::string>{"b"});
    Click(Shown, 150, 70); // The disabled button.
    EXPECT_EQ(Shown.GetFocusId(), "b");

    // Let go elsewhere, nothing happens.
    PointAt(Shown, 20, 20);
    // Pressed on "a" and released over "b": a click needs both on the same widget, so neither
    // button gets one.
    Pointer.PrimaryDown = Pointer.PrimaryClicked = true;
    Frame(Shown);
    Pointer.PrimaryClicked = false;
    PointAt(Shown, 150, 20);
    Pointer.PrimaryDown = false;
    Pointer.PrimaryReleased = true;
    Frame(Shown);
    EXPECT_EQ(Clicks.size(), 1u);

    int cleared = 0;
    Shown.Find("b")->OnSecondary = [&] { ++cleared; };
    // A secondary click counts when it is pressed, with no release needed. The delete key does the
    // same for the focused widget, which makes two.
    Pointer = {.Valid = true, .X = 150, .Y = 20, .SecondaryClicked = true};
    Frame(Shown);
    Pointer = {};
    Shown.SetFocus("b");
    Press(Shown, VK_DELETE);
    EXPECT_EQ(cleared, 2);
}

TEST_F(SystemTest, ADragThatBeganElsewhereMovesNoFocus) {
    // Runs the same drag with either button, chosen through a pointer to the member.
    for (bool PointerState::*button : {&PointerState::PrimaryDown, &PointerState::SecondaryDown}) {
        Shown.SetFocus("a");
        PointAt(Shown, 900, 900);
        // The button goes down over empty space. While it is held, passing over "b" leaves the
        // focus alone; the first move after letting go takes it there.
        Pointer.*button = true;
        PointAt(Shown, 800, 900);
        PointAt(Shown, 150, 20);
        EXPECT_EQ(Shown.GetFocusId(), "a");
        Pointer.*button = false;
        PointAt(Shown, 160, 20);
        EXPECT_EQ(Shown.GetFocusId(), "b");
    }
}

TEST_F(SystemTest, AWidgetIsLitUntilThePointerLeavesItOrAKeyTakesOver) {
    const Widget& b = *Shown.Find("b");
    const auto expectLit = [&](float hover, float focus) {
        // Sixty frames are enough for the fades to reach their ends, so the amounts can be
        // compared exactly.
        for (int i = 0; i < 60; ++i) Frame(Shown);
        EXPECT_EQ(b.HoverAmount, hover);
        EXPECT_EQ(b.FocusAmount, focus);
    };
    PointAt(Shown, 150, 20);
    // Hover and focus light are separate: pointing at "b" focuses it too, yet FocusAmount stays 0
    // as long as the pointer leads.
    expectLit(1, 0);
    PointAt(Shown, 900, 900);
    expectLit(0, 0);
    // Left and then right bring the focus back to "b" by key, which is what turns the focus light
    // on.
    Press(Shown, VK_LEFT);
    Press(Shown, VK_RIGHT);
    expectLit(0, 1);
}

TEST_F(SystemTest, TheWheelScrollsTheListUnderThePointer) {
    Shown.SetRoot(Parse(R"({"type": "stack", "children": [{"type": "stack", "id": "list", "scroll": true, "height": 200,
        "children": [{"height": 500}]}]})"));
    Frame(Shown);
    Pointer.Wheel = -1;
    PointAt(Shown, 50, 50);
    // One notch scrolls by 90. The content of 500 in a height of 200 leaves a range of 0 to 300,
    // so 90 is not cut short, whereas five notches back would pass the start and stop at 0.
    EXPECT_EQ(Shown.Find("list")->GetScrollOffset(), 90);
    Pointer.Wheel = 5;
    PointAt(Shown, 50, 50);
    EXPECT_EQ(Shown.Find("list")->GetScrollOffset(), 0);
}

TEST_F(SystemTest, WhatThereIsOnlyToReadIsReadOnTheWay) {
    Shown.SetRoot(Parse(R"({"type": "stack", "children": [{"type": "button", "id": "above", "height": 40},
        {"type": "stack", "id": "page", "scroll": true, "height": 100, "children": [{"height": 250}]},
        {"type": "button", "id": "below", "height": 40}]})"));
    Frame(Shown);
    // The page holds nothing to focus, and its 250 in a height of 100 can scroll by 150. Two
    // presses read to the end while the focus has not yet arrived; the third moves on. Going up
    // mirrors this.
    for (const auto& [key, end, focus] : {std::tuple{VK_DOWN, 150.0f, "below"}, {VK_UP, 0.0f, "above"}}) {
        for (int step = 0; step < 2; ++step) Press(Shown, key);
        EXPECT_EQ(Shown.Find("page")->GetScrollOffset(), end);
        EXPECT_NE(Shown.GetFocusId(), focus);
        Press(Shown, key);
        EXPECT_EQ(Shown.GetFocusId(), focus);
    }
}

TEST_F(SystemTest, CallbacksMayRebuildOrRemoveTheirScreen) {
    const auto rebuild = [this] {
        // This destroys the widget whose callback is running, so the code that called it must not
        // use that widget afterwards.
        Shown.GetRoot()->ClearChildren();
        AddButton(*Shown.GetRoot(), "new", "New", {});
    };
    // By the key, by the pointer, by focus, by a value and by the tab step.
    for (int way = 0; way < 6; ++way) {
        Shown.SetRoot(Parse(kGrid));
        for (const char* id : {"a", "b", "c"}) {
            // Only this way rebuilds on focus. In the others, merely gaining focus would replace
            // the grid before the input being tested arrives.
            if (way == 2) {
                Shown.Find(id)->OnFocus = rebuild;
            } else {
                Shown.Find(id)->OnClick = Shown.Find(id)->OnSecondary = rebuild;
            }
        }
        // The reference is good only until the first rebuild, so everything is set on the slider
        // before the next frame.
        SliderWidget& slider = *Shown.Find<SliderWidget>("s");
        slider.Get = [] { return 0.5f; };
        slider.Set = [rebuild](float) { rebuild(); };
        Shown.OnTabStep = [rebuild](int) { rebuild(); };
        Frame(Shown);
        Shown.SetFocus(way == 3 ? "s" : "a");
        if (way == 0) Press(Shown, VK_RETURN);
        if (way == 1) Click(Shown, 20, 20);
        if (way == 2) Press(Shown, VK_RIGHT);
        if (way == 3) Press(Shown, VK_RIGHT);
        if (way == 4) Press(Shown, 'E');
        if (way == 5) Press(Shown, VK_DELETE);
        // Takes the pointer away, so that what the click left behind cannot act on the new button.
        Pointer = {};
        Frame(Shown);
        EXPECT_FALSE(Shown.Find("a")) << way;
        EXPECT_EQ(Shown.GetFocusId(), "new") << way;
    }
    // Goes one step further: the callback removes the root itself, not just its children.
    Shown.Find("new")->OnClick = [this] { Shown.SetRoot(nullptr); };
    Press(Shown, VK_RETURN);
    EXPECT_FALSE(Shown.GetRoot());
}

TEST_F(SystemTest, TheFocusSurvivesARebuiltTree) {
    // Binding makes new widgets with the same ids, so the focus can be carried over only by id.
    Shown.Binder = [](Screen& screen) {
        screen.GetRoot()->ClearChildren();
        for (const char* id : {"x", "y", "z"}) AddButton(*screen.GetRoot(), id, id, {});
    };
    Ui.RequestRebind();
    Frame(Shown);
    Shown.SetFocus("y");
    Ui.RequestRebind();
    Frame(Shown);
    // Compares pointers, not ids: the focus has to be on the new "y", as the old one is destroyed.
    EXPECT_EQ(Shown.GetFocus(), Shown.Find("y"));
    Input.UsingPad = true; // Another device has other prompts.
    // No rebind is requested here; the change of device alone runs this binder. It hides the
    // focused widget, and the focus moves to "x".
    Shown.Binder = [](Screen& screen) { screen.Find("y")->Visible = false; };
    Frame(Shown);
    EXPECT_EQ(Shown.GetFocusId(), "x");
}

class HotReloadTest : public UiFixture {
protected:
    // UiFixture needs the theme and text files when it is constructed, but a base is built before
    // the members. So the folder is made first and handed to the private constructor, which writes
    // the files while it builds the base and only then moves the folder into its member.
    HotReloadTest() : HotReloadTest(std::make_unique<TemporaryFolder>()) {}

    // Every write is stamped two seconds after the last one, so that edits in quick succession
    // still show as changes.
    void Write(const char* name, std::string_view text) {
        const std::filesystem::path path = Folder->Write(name, text);
        Time += std::chrono::seconds(2); // File times can be coarse.
        std::filesystem::last_write_time(path, Time);
    }
    void WaitForPoll() {
        // Four frames of 0.2 s let 0.8 s pass, which has to be longer than the time between two
        // looks at the files.
        for (int i = 0; i < 4; ++i) Frame(Shown, 0.2f);
    }

    std::unique_ptr<TemporaryFolder> Folder;
    std::filesystem::file_time_type Time = std::filesystem::file_time_type::clock::now();
    Screen Shown{"Sample"};

private:
    explicit HotReloadTest(std::unique_ptr<TemporaryFolder> folder)
        : UiFixture({folder->Write("UI/Theme.json", R"({"palettes": {"default": {"c": "#f00"}}})"),
                     {folder->Write("Text/en.json", R"({"strings": {"t": "old"}})").parent_path()}}),
          Folder(std::move(folder)) {
        Write("UI/Layouts/Sample.json", R"({"root": {"type": "button", "id": "first"}})");
        EXPECT_TRUE(Ui.LoadLayout(Shown));
    }
};

TEST_F(HotReloadTest, EditedFilesShowAtOnceAndBrokenOnesDoNot) {
    Write("UI/Layouts/Sample.json", R"({"root": {"type": "button", "id": "second"}})");
    Write("UI/Theme.json", R"({"palettes": {"default": {"c": "#0f0"}}})");
    Write("Text/en.json", R"({"strings": {"t": "new"}})");
    WaitForPoll();
    EXPECT_TRUE(Shown.Find("second"));
    EXPECT_EQ(Ui.GetTheme().Color("c"), (Color{0, 1, 0, 1}));
    EXPECT_EQ(Ui.GetTexts().Get("t"), "new");

    // Neither text is complete JSON, so the last good layout and theme stay in use.
    Write("UI/Layouts/Sample.json", R"({"root": )");
    Write("UI/Theme.json", "{");
    WaitForPoll();
    EXPECT_TRUE(Shown.Find("second"));
    EXPECT_EQ(Ui.GetTheme().Color("c"), (Color{0, 1, 0, 1}));
}

TEST_F(HotReloadTest, AMendedLanguageComesBack) {
    Write("Text/de.json", R"({"language": "Deutsch", "strings": {"t": "alt"}})");
    EXPECT_TRUE(Ui.SelectLanguage("de"));
    // The comma after the last string makes the file invalid. The texts fall back to English, but
    // the choice of German is remembered: once the file is mended, it returns without another
    // SelectLanguage.
    Write("Text/de.json", R"({"strings": {"t": "neu",}})");
    WaitForPoll();
    EXPECT_EQ(Ui.GetTexts().Get("t"), "old");
    Write("Text/de.json", R"({"language": "Deutsch", "strings": {"t": "neu"}})");
    WaitForPoll();
    EXPECT_EQ(Ui.GetTexts().Get("t"), "neu");
}

TEST_F(HotReloadTest, ALayoutThatIsMissingLeavesTheScreenEmpty) {
    Screen missing("Missing");
    EXPECT_FALSE(Ui.LoadLayout(missing));
    // A frame has to work for a screen without a root, too.
    Frame(missing);
    EXPECT_FALSE(missing.GetRoot());
}

} // namespace
