/*
 * Runs an InputSystem over hand-made frames and checks actions, contexts, prompts, conflicts,
 * capture and saved bindings. The fixture loads one set of bindings into Input and keeps an
 * InputState; a test changes that state, Step passes it to Update and clears the new presses, and
 * the actions are read afterwards. Whether an action counts depends on its map, which the context
 * stack, the modal context and the map's own flags switch on or off. The last test reads the
 * engine's own bindings file instead.
 */
#include "Input/InputSystem.h"

#include "Core/Paths.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <tuple>

using namespace Engine;

namespace {

// S is bound five times on purpose: with Ctrl for Save, and plain for Back, Drive, Choose and
// Hint. Hint has sharesKeys and so stays out of the conflict list. The Cockpit context makes
// Playing and Menu active together, which turns keys shared between those maps into conflicts.
constexpr const char* kBindings = R"({
    "maps": [
        {"name": "Playing", "actions": [
            {"name": "Save", "bindings": ["Ctrl+S"]},
            {"name": "Back", "bindings": ["S"]},
            {"name": "Drive", "type": "VECTOR2", "bindings": [
                {"input": "W", "part": "up"}, {"input": "A", "part": "left"},
                {"input": "S", "part": "down"}, {"input": "D", "part": "right"}, "Pad.LeftStick"]},
            {"name": "Turn", "type": "axis", "bindings": [{"input": "Q", "scale": 90, "perSecond": true}]},
            {"name": "Fire", "bindings": ["Mouse.Left", "Pad.RightTrigger"]},
            {"name": "Cheat", "development": true, "bindings": ["C"]}]},
        {"name": "Menu", "actions": [{"name": "Choose", "bindings": ["Enter", "S"]},
                                     {"name": "Hint", "bindings": ["S"], "sharesKeys": true}]},
        {"name": "Program", "global": true, "actions": [{"name": "Shoot", "bindings": ["F12"]}]},
        {"name": "Always", "always": true, "actions": [{"name": "Quit", "bindings": ["Alt+Q"]}]}],
    "contexts": {"Cockpit": ["Playing", "Menu"]}
})";

class InputSystemTest : public testing::Test {
protected:
    InputSystemTest() {
        std::string errors;
        EXPECT_TRUE(Input.ParseBindings(*JsonValue::Parse(kBindings), errors)) << errors;
        Input.SetActiveMap("Playing");
        State.FrameTime = 0.1f;
    }

    /// One frame in which these keys are newly pressed and stay held.
    void Press(std::initializer_list<int> keys) {
        for (const int key : keys)
            State.KeyDown[static_cast<std::size_t>(key)] = State.KeyPressed[static_cast<std::size_t>(key)] = 1;
        Step();
    }
    // Resetting the state also resets the frame time, so it is set again for perSecond bindings,
    // which depend on it.
    void ReleaseAll() {
        State = {};
        State.FrameTime = 0.1f;
        Step();
    }
    // New presses last one frame but KeyDown stays, so calling Step again means that the keys are
    // still held.
    void Step() {
        Input.Update(State);
        State.KeyPressed.fill(0);
        State.MousePressed.fill(0);
    }

    InputSystem Input;
    InputState State;
};

TEST_F(InputSystemTest, ModifiersHideThePlainKey) {
    // 17 is Ctrl. Once Ctrl+S matches an active action, plain S must stay silent, in Back as well
    // as in the down part of Drive.
    Press({17});
    Press({'S'});
    EXPECT_TRUE(Input.GetAction("Save").IsPressed());
    EXPECT_FALSE(Input.GetAction("Back").Down);
    EXPECT_EQ(Input.GetAction("Drive").Y, 0);

    ReleaseAll();
    EXPECT_TRUE(Input.GetAction("Save").IsReleased());
    Press({16, 'S'});
    EXPECT_TRUE(Input.GetAction("Back").IsPressed()) << "no action has Shift+S";
    Step();
    EXPECT_TRUE(Input.GetAction("Back").IsDown());
    EXPECT_FALSE(Input.GetAction("Back").IsPressed());

    Input.KeysBlocked = true;
    Step();
    EXPECT_FALSE(Input.GetAction("Back").Down);
}

TEST_F(InputSystemTest, ActionsRestWithoutInput) {
    Press({'W'});
    ReleaseAll();
    EXPECT_TRUE(Input.GetAction("Drive").IsReleased());
    for (int i = 0; i < 3; ++i) {
        Step();
        EXPECT_FALSE(Input.GetAction("Drive").IsReleased());
    }
    Input.SetActiveMap("Menu");
    Step();
    EXPECT_FALSE(Input.GetAction("Drive").Active);
    EXPECT_TRUE(Input.GetAction("Choose").Active);
    Input.ModalContext = "Always";
    Step();
    EXPECT_FALSE(Input.GetAction("Choose").Active);
}

TEST_F(InputSystemTest, RestIsNeverNoticed) {
    // Its contexts change each frame, so that it has no rest.
    InputSystem restless;
    std::string errors;
    restless.ParseBindings(*JsonValue::Parse(kBindings), errors);
    restless.SetActiveMap("Playing");

    std::mt19937 random(3);
    const auto both = [&](const auto& change) {
        change(Input);
        change(restless);
    };
    for (int frame = 0; frame < 20'000; ++frame) {
        const std::size_t key = std::array<std::size_t, 5>{'W', 'S', 'Q', 17, 27}[random() % 5];
        // 12 of the 24 outcomes change nothing, which gives Input stretches without change, and
        // three clear the state, so that held keys do not pile up.
        switch (random() % 24) {
        case 0:
            State.KeyDown[key] = State.KeyPressed[key] = 1;
            break;
        case 1: // down and up within the frame
            State.KeyPressed[key] = 1;
            break;
        case 2:
            State.MouseDown[0] = State.MousePressed[0] = 1;
            break;
        case 3:
            State.Pad.Axes[random() % kPadAxes] = 0.9f;
            break;
        case 4:
            both([&](InputSystem& input) { input.SetActiveMap(key == 'W' ? "Menu" : "Cockpit"); });
            break;
        case 5:
            both([&](InputSystem& input) { input.ModalContext = key == 'W' ? "Menu" : ""; });
            break;
        case 6:
            both([&](InputSystem& input) { input.StartCapture(key == 'W'); });
            break;
        case 7:
            both([](InputSystem& input) { input.TakeCapturedBinding(); });
            break;
        case 8:
            both([](InputSystem& input) { input.StopCapture(); });
            break;
        case 9:
        case 10:
        case 11:
            State = {};
            State.FrameTime = 0.1f;
            break;
        default:
            break;
        }
        // The push and pop leave the context stack as it was, so a difference between the two
        // systems can come from resting alone. This system has to be updated before Step, because
        // Step clears the new presses in the State they share.
        restless.PushContext("Any");
        restless.PopContext("Any");
        restless.Update(State);
        Step();
        for (std::size_t i = 0; i < Input.Actions().size(); ++i) {
            const auto state = [](const InputAction& action) {
                return std::tuple(action.Active, action.Down, action.Pressed, action.Released, action.X, action.Y);
            };
            ASSERT_EQ(state(Input.Actions()[i]), state(restless.Actions()[i])) << frame << Input.Actions()[i].Name;
        }
    }
}

TEST_F(InputSystemTest, ValuesFollowPartsScalesAndTime) {
    Press({'W', 'A', 'Q'});
    EXPECT_EQ(Input.GetAction("Drive").ValueX(), -1);
    EXPECT_EQ(Input.GetAction("Drive").ValueY(), 1);
    // 90 per second over a frame of 0.1 seconds is 9.
    EXPECT_FLOAT_EQ(Input.GetAction("Turn").ValueX(), 9);

    State = {};
    // The trigger is set to 0.6 once and left there. Nothing in the test marks it as newly
    // pressed, yet Fire is pressed in the first frame and merely down in the second, so the press
    // has to come from comparing frames.
    State.Pad.Axes = {0.25f, -0.125f, 0, 0, 0, 0.6f};
    Step();
    EXPECT_EQ(Input.GetAction("Drive").X, 0.25f);
    EXPECT_EQ(Input.GetAction("Drive").Y, -0.125f);
    EXPECT_TRUE(Input.GetAction("Drive").Down);
    EXPECT_TRUE(Input.GetAction("Fire").Pressed);
    Step();
    EXPECT_TRUE(Input.GetAction("Fire").Down);
    EXPECT_FALSE(Input.GetAction("Fire").Pressed);
}

TEST_F(InputSystemTest, ContextsDecideWhichMapsCount) {
    // Global and always maps come first, then those of the context. PowerMenu is neither a context
    // nor a map in the bindings and simply stands for a map of that name.
    const auto active = [&](const char* context) {
        Input.SetActiveMap(context);
        Step();
        std::string maps;
        for (const std::string& map : Input.ActiveMaps()) maps += map + " ";
        return maps;
    };
    EXPECT_EQ(active("Menu"), "Program Always Menu ");
    EXPECT_EQ(active("Cockpit"), "Program Always Playing Menu ");
    EXPECT_EQ(active("PowerMenu"), "Program Always PowerMenu ");

    Input.PushContext("Playing");
    Input.PopContext("Menu"); // warns, and leaves it
    EXPECT_EQ(Input.ContextStack(), (std::vector<std::string>{"PowerMenu", "Playing"}));
    Input.PopContext("Playing");
    EXPECT_EQ(Input.ContextStack(), (std::vector<std::string>{"PowerMenu"}));

    // A modal context shuts out the context stack and the global map but not the always map, so
    // F12 does nothing either.
    Input.ModalContext = "Dialog";
    EXPECT_EQ(active("Playing"), "Always Dialog ");
    Press({'W', 123});
    EXPECT_FALSE(Input.GetAction("Drive").IsDown());
    EXPECT_FALSE(Input.GetAction("Shoot").IsDown());
    // An unknown name gives an action at rest instead of failing, whereas FindAction returns null
    // for one.
    EXPECT_FALSE(Input.GetAction("Nothing of the kind").IsDown());
}

TEST_F(InputSystemTest, DescribesBindingsForTheDeviceInUse) {
    EXPECT_EQ(Input.BindingText("Drive", false), "WASD");
    EXPECT_EQ(Input.BindingText("Drive", true), "Left Stick");
    EXPECT_EQ(Input.BindingText("Back", true), "-");
    // An action without a binding to show is left out of a list of prompts, but leaves a dash in
    // running text. A tag that is not closed is kept as it is.
    EXPECT_EQ(Input.PromptText({{"Fire", "Fire"}, {"Cheat", "Cheat"}, {"Save", "Save"}}),
              "[Left Mouse] Fire   [Ctrl+S] Save");
    EXPECT_EQ(Input.PromptText("Press <key=Fire> or <key=Cheat> <b"), "Press Left Mouse or - <b");

    std::vector<InputBinding>& drive = Input.FindAction("Drive")->Bindings;
    for (int i = 0; i < 4; ++i)
        drive[static_cast<std::size_t>(i)].Code = std::array{38, 37, 40, 39}[static_cast<std::size_t>(i)];
    EXPECT_EQ(Input.BindingText("Drive", false), "Up/Left/Down/Right");

    State.UsingPad = true;
    State.LastPadStyle = PadStyle::PlayStation;
    Step();
    EXPECT_EQ(Input.PromptText("<key=Fire> <key=Pad.LeftShoulder>"), "R2 L1");
    EXPECT_EQ(Input.BindingText("Pad.LeftShoulder", true), "-") << "no action";
}

TEST_F(InputSystemTest, FindsActionsThatShareABinding) {
    EXPECT_EQ(Input.DescribeConflicts(),
              (std::vector<std::string>{"Back and Drive: S", "Back and Choose: S", "Drive and Choose: S"}))
        << "Playing and Menu share a context";
    const InputBinding f12{BindingType::Key, 123};
    const auto conflicts = Input.FindConflicts(Input.GetAction("Choose"), f12);
    ASSERT_EQ(conflicts.size(), 1u);
    EXPECT_EQ(conflicts[0]->Name, "Shoot") << "a global map is active with every other";
}

TEST_F(InputSystemTest, CapturesTheNextInput) {
    // Inputs held when the capture starts must not be taken, so it first sees them held, then let
    // go, and still has to be waiting.
    const auto capture = [&](bool pad, bool stick = false) {
        Input.StartCapture(pad, stick);
        Step(); // something may still be held from the menu
        ReleaseAll();
        EXPECT_TRUE(Input.IsCapturing());
    };
    const auto taken = [&] {
        const auto binding = Input.TakeCapturedBinding();
        EXPECT_FALSE(Input.IsCapturing());
        return binding ? BindingToString(*binding) : "none";
    };

    Press({'W'});
    capture(false);
    Press({'J'});
    EXPECT_FALSE(Input.GetAction("Drive").Active) << "until the binding is taken";
    EXPECT_EQ(taken(), "J");

    capture(false);
    Press({27});
    EXPECT_EQ(taken(), "none");

    // A modifier may be the start of a chord, so the capture waits: Ctrl and then K gives Ctrl+K,
    // while a modifier let go alone becomes the binding itself.
    capture(false);
    Press({17});
    EXPECT_TRUE(Input.IsCapturing());
    Press({'K'});
    EXPECT_EQ(taken(), "Ctrl+K");

    capture(false);
    Press({16});
    ReleaseAll();
    EXPECT_EQ(taken(), "Shift") << "let go alone";

    capture(true);
    State.Pad.Buttons = 1u << PadY | 1u << PadMenu;
    Step();
    EXPECT_EQ(taken(), "Pad.Y");

    // With the second flag, movement on one axis gives the whole stick; -0.7 shows that a negative
    // direction counts too.
    capture(true, true);
    State.Pad.Axes[PadRightStickY] = -0.7f;
    Step();
    EXPECT_EQ(taken(), "Pad.RightStick");
}

TEST_F(InputSystemTest, SurvivesMistakesInBindingsFiles) {
    std::string errors;
    // False means that something was wrong, not that nothing was loaded: Move is added with X, the
    // binding that could be read. A map name already in use is refused along with its actions, so
    // Lost does not exist.
    EXPECT_FALSE(Input.ParseBindings(*JsonValue::Parse(R"({"maps": [
        {"name": "Menu", "actions": [{"name": "Lost"}]},
        {"actions": []},
        {"name": "New", "actions": [{"name": "Move", "type": "trigger", "bindings": ["X", "Nose"]}, {"name": "Fire"}, {}]}]})"),
                                     errors));
    EXPECT_EQ(errors,
              "map 'Menu' twice; a map without a name; Move: unknown type 'trigger'; Move: unknown input 'Nose'; "
              "action 'Fire' twice; an action without a name in 'New'");
    EXPECT_EQ(Input.FindAction("Lost"), nullptr);
    EXPECT_EQ(Input.GetAction("Move").Bindings.size(), 1u);

    errors.clear();
    EXPECT_FALSE(Input.ParseBindings(*JsonValue::Parse(R"({"version": 2, "maps": [{"name": "Later"}]})"), errors));
    EXPECT_EQ(errors, "bindings file version 2 is newer than this build reads (up to 1)");

    std::string error;
    EXPECT_FALSE(Input.LoadBindingsFile("/no/such/file.json", &error));
    EXPECT_EQ(error, "file not found: /no/such/file.json");
}

TEST_F(InputSystemTest, KeepsThePlayersChangesApart) {
    // Actions that equal their defaults are not saved. An emptied list is a change too and is
    // written as [], or Back would get its default again on loading.
    Input.FindAction("Back")->Bindings.clear();
    Input.FindAction("Fire")->Bindings[0].Code = 1;
    const JsonValue saved = Input.SaveBindings();
    EXPECT_EQ(
        saved.Dump(),
        JsonValue::Parse(R"({"version": 1, "bindings": {"Back": [], "Fire": ["Mouse.Right", "Pad.RightTrigger"]}})")
            ->Dump());

    Input.ResetBindings();
    EXPECT_EQ(Input.SaveBindings().Find("bindings")->AsObject().size(), 0u);
    Input.ApplySavedBindings(saved);
    EXPECT_EQ(Input.SaveBindings().Dump(), saved.Dump());

    // What can't be read keeps the bindings; what is no longer there is passed over.
    Input.ResetBindings("Fire");
    // One unreadable entry rejects the whole list, so Fire does not end up with W alone; Save is a
    // string where a list is expected.
    Input.ApplySavedBindings(
        *JsonValue::Parse(R"({"bindings": {"Fire": ["W", "Nose"], "Save": "W", "Gone": [], "Cheat": ["C"]}})"));
    Input.ApplySavedBindings(*JsonValue::Parse(R"({"version": 2, "bindings": {"Fire": []}})"));
    EXPECT_EQ(Input.GetAction("Fire").Bindings, Input.GetAction("Fire").DefaultBindings);
    EXPECT_EQ(Input.GetAction("Save").Bindings.size(), 1u);
    EXPECT_TRUE(Input.GetAction("Cheat").Bindings.empty());
}

TEST(EngineBindings, HaveWhatTheFrameLoopAsksFor) {
    InputSystem input;
    std::string error;
    ASSERT_TRUE(input.LoadBindingsFile(FindAssetPath("Input/Engine.json"), &error)) << error;
    // GetAction accepts unknown names, so it is the check for bindings that catches an action
    // renamed in or missing from the file.
    for (const char* action : {"SaveTrace", "ToggleFullscreen", "ReportProblem", "StopBenchmark"})
        EXPECT_FALSE(input.GetAction(action).Bindings.empty()) << action;
    EXPECT_TRUE(input.DescribeConflicts().empty());
}

} // namespace
