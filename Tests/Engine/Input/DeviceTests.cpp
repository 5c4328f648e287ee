/*
 * Feeds window messages, fake gamepads and window positions into the device layer and checks the
 * state that comes out. Messages gather in InputDevices until Snapshot copies them into an
 * InputState; ClearFrame then drops what belongs to one frame and keeps what is held. The pad
 * tests share a fixture with two fake pads, where changes to a pad show up at the next Poll as
 * merged state. The window tests call DisableDisplay first and read back client areas, placements
 * and the messages passed to a handler.
 */
#include "Input/InputDevices.h"
#include "Input/Window.h"

#include "Platform/Window/Cursor.h"
#include "Platform/Window/Monitors.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace Engine;
using namespace Platform;

namespace {

TEST(InputDevices, TurnsMessagesIntoAFrame) {
    InputDevices devices;
    // Bit 30 of a key message's lParam says that the key was already down, which marks
    // auto-repeat.
    const std::intptr_t repeat = 1 << 30;
    devices.HandleMessage(WM_KEYDOWN, 'W', 1);
    devices.HandleMessage(WM_SYSKEYDOWN, 'E', 1);
    devices.HandleMessage(WM_KEYDOWN, 9999, 1);
    devices.HandleMessage(WM_RBUTTONDOWN, 0, 0);
    devices.HandleMessage(WM_RBUTTONUP, 0, 0);
    // The wheel delta is a signed value in the upper 16 bits of wParam, 120 to a notch, so -240 is
    // read as -2.
    devices.HandleMessage(WM_MOUSEWHEEL, static_cast<std::uintptr_t>(static_cast<std::uint16_t>(-240)) << 16, 0);
    // Movements add up to 5 - 1 = 4 and -2 - 1 = -3; the third has its flag set and must not be
    // added.
    for (const RawMouse raw : {RawMouse{5, -2}, RawMouse{-1, -1}, RawMouse{9000, 9000, true}})
        devices.HandleMessage(WM_INPUT, raw.WParam(), raw.LParam());

    InputState state;
    devices.Snapshot(state, 0.5f);
    EXPECT_TRUE(state.KeyDown['W'] && state.KeyPressed['W'] && state.KeyPressed['E']);
    EXPECT_TRUE(state.MousePressed[1] && state.MouseDown[1]) << "a click within one frame";
    EXPECT_EQ(state.Wheel, -2);
    EXPECT_EQ(state.MouseX, 4);
    EXPECT_EQ(state.MouseY, -3);

    devices.ClearFrame();
    devices.Snapshot(state, 0.5f);
    EXPECT_FALSE(state.MouseDown[1]) << "its release comes with the next frame";
    devices.HandleMessage(WM_KEYDOWN, 'W', repeat);
    EXPECT_TRUE(devices.KeyDown['W'] && !devices.KeyPressed['W']);
    // Without the focus the window gets no key-up, so a held key would stay down unless it is
    // dropped here.
    devices.HandleMessage(WM_KILLFOCUS, 0, 0);
    EXPECT_FALSE(devices.KeyDown['W']);
}

// Alt goes down a frame earlier and is let go in the same frame as Enter goes down. The snapshot
// still has to show Alt as held, or a fast Alt+Enter would be lost; the release appears after the
// next ClearFrame.
TEST(InputDevices, KeepsAQuickChordTogether) {
    InputDevices devices;
    InputState state;
    devices.HandleMessage(WM_SYSKEYDOWN, VK_MENU, 1);
    devices.ClearFrame();
    devices.HandleMessage(WM_SYSKEYDOWN, VK_RETURN, 1);
    devices.HandleMessage(WM_KEYUP, VK_MENU, 1);
    devices.Snapshot(state, 0);
    EXPECT_TRUE(state.KeyDown[VK_MENU] && state.KeyPressed[VK_RETURN]);
    devices.ClearFrame();
    devices.Snapshot(state, 0);
    EXPECT_FALSE(state.KeyDown[VK_MENU]);
}

class FakePads : public testing::Test {
protected:
    FakePads() {
        Devices.Pads.Start({GamepadBackend::Fake});
        Pads.ConnectFakePad(0, PadStyle::Xbox, "First", 0x045E, 0x02FD);
        Pads.ConnectFakePad(1, PadStyle::PlayStation, "");
    }
    InputDevices Devices;
    Gamepads& Pads = Devices.Pads;
};

TEST_F(FakePads, FollowThePadUsedLast) {
    Pads.Poll(0.1f, true);
    EXPECT_FALSE(Pads.WasUsed());
    EXPECT_EQ(Pads.ActivePadInfo().Name, "First");

    Pads.GetFakePad(1)->Pulse = 1u << PadB;
    Devices.PollGamepads(0.1f, true);
    EXPECT_TRUE(Devices.UsingPad);
    EXPECT_TRUE(Pads.Merged().IsDown(PadB));
    EXPECT_EQ(Pads.Merged().Style, PadStyle::PlayStation);
    EXPECT_EQ(Pads.ActivePadInfo().Name, "PlayStation controller");
    Devices.PollGamepads(0.1f, true);
    EXPECT_FALSE(Pads.Merged().IsDown(PadB));
    EXPECT_TRUE(Devices.UsingPad) << "until something else is used";

    // Small movements must not take over from the pad: 2 leaves it in use, -4 ends that, so the
    // distance counts and not just the direction.
    Devices.MouseX = 2;
    Devices.PollGamepads(0.1f, true);
    EXPECT_TRUE(Devices.UsingPad) << "a nudge of the mouse";
    Devices.MouseX = -4;
    Devices.PollGamepads(0.1f, true);
    EXPECT_FALSE(Devices.UsingPad);

    // Unplugged in the middle of a press: released.
    Pads.GetFakePad(1)->Held = 1u << PadA;
    Pads.Poll(0.1f, true);
    EXPECT_TRUE(Pads.Merged().IsDown(PadA));
    Pads.DisconnectFakePad(1);
    Pads.Poll(0.1f, true);
    EXPECT_FALSE(Pads.Merged().IsDown(PadA));
    EXPECT_EQ(Pads.ConnectedCount(), 1);
}

TEST_F(FakePads, ShapeSticksAndTriggers) {
    const auto shaped = [&](float x, float y, float trigger) {
        Pads.GetFakePad(0)->Axes = {x, y, 0, 0, trigger, 0};
        Pads.Poll(0.1f, true);
        return Pads.Merged().Axes;
    };
    EXPECT_EQ(shaped(0.15f, 0, 0.08f), (std::array<float, 6>{}));
    EXPECT_FLOAT_EQ(shaped(-1, 0, 1)[PadLeftStickX], -1);
    // With 0.15 cut off at the bottom, 0.575 becomes (0.575 - 0.15) / 0.85 = 0.5, which is then
    // raised to the power 1.6 and gives about 0.33. The trigger fits a cut at 0.08 and stays
    // linear: (0.54 - 0.08) / 0.92 = 0.5.
    EXPECT_FLOAT_EQ(shaped(0, 0.575f, 0.54f)[PadLeftStickY], std::pow(0.5f, 1.6f));
    EXPECT_FLOAT_EQ(Pads.Merged().Axes[PadLeftTrigger], 0.5f);
    const auto corner = shaped(1, 1, 0);
    // Pushed into the corner, the raw length is about 1.41; it is limited to 1 so that a diagonal
    // is no stronger than a straight push.
    EXPECT_FLOAT_EQ(std::hypot(corner[0], corner[1]), 1);
    Pads.Poll(0.1f, false);
    EXPECT_EQ(Pads.Merged().Axes, (std::array<float, 6>{})) << "without the focus";
}

TEST_F(FakePads, StaySilentUntilLetGo) {
    FakePad& pad = *Pads.GetFakePad(0);
    pad.Held = 1u << PadA;
    pad.Axes = {0, 1, 0, 0, 0, 1};
    Pads.Poll(0.1f, true);
    // Acts at once on the merged state, without waiting for a Poll, while Unsilenced keeps the
    // real one.
    Pads.Silence();
    EXPECT_EQ(Pads.Merged().Buttons, 0u);
    EXPECT_TRUE(Pads.Merged().Connected && Pads.Unsilenced().IsDown(PadA));

    // B is new and gets through, but A stays hidden because it has been down since Silence.
    pad.Held |= 1u << PadB;
    pad.Axes = {1, 0, 0, 0, 0, 0};
    Pads.Poll(0.1f, true);
    EXPECT_EQ(Pads.Merged().Buttons, 1u << PadB);
    EXPECT_EQ(Pads.Merged().Axes, (std::array<float, 6>{})) << "the stick was turned, but not let go";

    // One poll at rest lifts the silence, so the same inputs count again when next used.
    pad.Held = 0;
    pad.Axes = {};
    Pads.Poll(0.1f, true);
    pad.Held = 1u << PadA;
    pad.Axes = {1, 0, 0, 0, 0, 1};
    Pads.Poll(0.1f, true);
    EXPECT_TRUE(Pads.Merged().IsDown(PadA));
    EXPECT_EQ(Pads.Merged().Axes, Pads.Unsilenced().Axes);
}

TEST_F(FakePads, RumbleForItsTimeAndNotInTheBackground) {
    FakePad& pad = *Pads.GetFakePad(0);
    // Strengths are clamped to the range 0 to 1, so 2 becomes 1 and -1 becomes 0.
    Pads.Rumble(2, -1, 0.5f);
    EXPECT_EQ(pad.RumbleLow, 1);
    EXPECT_EQ(pad.RumbleHigh, 0);
    Pads.Poll(0.3f, true);
    EXPECT_EQ(pad.RumbleLow, 1);
    Pads.Poll(0.3f, true);
    EXPECT_EQ(pad.RumbleLow, 0);
    Pads.Rumble(1, 1, 9);
    Pads.Poll(0.1f, false);
    EXPECT_EQ(pad.RumbleHigh, 0);
    Pads.Rumble(1, 1, 9);
    EXPECT_EQ(pad.RumbleHigh, 0) << "still in the background";

    Pads.Poll(0.1f, true);
    Pads.Rumble(1, 1, 0.5f);
    Pads.ConnectFakePad(1, PadStyle::Generic, "Other");
    // Makes the second pad the active one while the first still rumbles; the 0.1 + 0.5 seconds
    // that follow must still stop the first.
    Pads.GetFakePad(1)->Pulse = 1;
    Pads.Poll(0.1f, true);
    Pads.Poll(0.5f, true);
    EXPECT_EQ(pad.RumbleHigh, 0) << "although another pad is in use by now";
    Pads.Stop();
    EXPECT_STREQ(Pads.BackendName(), "none");
    EXPECT_EQ(Pads.GetPadInfo(0).Backend, "none");
}

TEST(WindowPosition, ComesFromTheFirstSoundSource) {
    // Sources rank option, variable, unattended default; an unreadable one adds a warning and the
    // next is tried.
    const auto describe = [](std::optional<std::string> option, std::optional<std::string> variable, bool quiet) {
        const WindowPositionChoice choice = ChooseWindowPosition(option, variable, quiet);
        std::string text =
            choice.Position.Valid ? DescribeWindowPosition(choice.Position) + " " + choice.Source : "none";
        for (const std::string& warning : choice.Warnings) text += "; " + warning;
        return text;
    };
    EXPECT_EQ(describe(" 10 , -20 ", "left", false), "10,-20 --window-pos");
    EXPECT_EQ(describe("CENTRE", {}, true), "center --window-pos");
    EXPECT_EQ(describe("12345678,0", "left", false),
              "left MIREVAULT_WINDOW_POS; Ignoring --window-pos=12345678,0: expected X,Y, right, left or center");
    EXPECT_EQ(describe({}, "up\x01", true),
              "right unattended run; Ignoring MIREVAULT_WINDOW_POS=up?: expected X,Y, right, left or center");
    EXPECT_EQ(describe({}, "  ", false), "none");
    for (const char* text : {"1", "1,", "-,1", "1,2,3", "+1,2", ""})
        EXPECT_FALSE(ParseWindowPosition(text).Valid) << text;
}

class MainWindow : public testing::Test {
protected:
    MainWindow() { DisableDisplay(); }
};

TEST_F(MainWindow, StaysInTheWorkArea) {
    Engine::Window window({"Test", 800, 600, ParseWindowPosition("right"), false});
    const auto area = [&] { return window.GetHandle()->GetClientArea(); };
    EXPECT_EQ(area(), (Rect{1120, 240, 1920, 840}));
    EXPECT_TRUE(window.Place(ParseWindowPosition("10,-20")));
    EXPECT_EQ(area(), (Rect{10, 0, 810, 600}));

    window.RestorePlacement({100, 100, 2500, 1400});
    EXPECT_TRUE(window.TakeResized());
    // Centring 2500 pixels in 1920 would start at -290; the position is held at 0 instead.
    EXPECT_TRUE(window.Place(ParseWindowPosition("center")));
    EXPECT_EQ(area().Left, 0) << "larger than the work area";
    EXPECT_EQ(area().Top, 0);
}

TEST_F(MainWindow, RemembersItsPlaceThroughFullscreen) {
    Engine::Window window({"Test", 800, 600, ParseWindowPosition("0,0")});
    window.SetFullscreen(true);
    EXPECT_EQ(window.GetWidth(), 1920);
    const Engine::WindowPlacement placement = window.GetPlacement();
    EXPECT_TRUE(placement.Fullscreen);
    EXPECT_EQ(placement.Width, 800);
    EXPECT_FALSE(window.Place(ParseWindowPosition("right")));
    window.SetFullscreen(false);
    EXPECT_EQ(window.GetHeight(), 600);

    window.RestorePlacement({10, 10, 199, 600});
    EXPECT_EQ(window.GetWidth(), 800) << "too small to be meant";
    window.RestorePlacement({50000, 10, 640, 480, true});
    EXPECT_EQ(window.GetWidth(), 1920);
    EXPECT_EQ(window.GetPlacement().X, 0) << "off every monitor: only the size counts";
    window.GetHandle()->SetPlacement({{0, 0, 640, 480}, ShowState::Minimized}, false);
    EXPECT_TRUE(window.GetPlacement().Maximized) << "it comes back so";
    // 2147483000 twice is more than a 32-bit int holds, so a right edge computed as X plus width
    // in that type would overflow.
    window.RestorePlacement({2147483000, 10, 2147483000, 480});
    EXPECT_EQ(window.GetHeight(), 480);
}

TEST_F(MainWindow, HandsMessagesOnButNotTheBeep) {
    Engine::Window window({"Test", 800, 600, {}});
    std::vector<std::uint32_t> seen;
    window.AddMessageHandler([&](Platform::Window&, std::uint32_t message, std::uintptr_t, std::intptr_t) {
        seen.push_back(message);
        return message == WM_CLOSE;
    });
    // An unhandled WM_SYSCHAR, as Alt+Enter sends, makes the default window procedure beep, so it
    // is swallowed before the handlers and is absent from seen.
    window.GetHandle()->Send(WM_SYSCHAR, 13);
    window.GetHandle()->Send(WM_CHAR, 'a');
    window.GetHandle()->Send(WM_SYSKEYUP, VK_MENU);
    EXPECT_EQ(window.GetHandle()->Send(WM_CLOSE), 1) << "consumed: the window stays";
    EXPECT_NE(window.GetHandle(), nullptr);
    EXPECT_EQ(seen, (std::vector<std::uint32_t>{WM_CHAR, WM_SYSKEYUP, WM_CLOSE}));
}

} // namespace
