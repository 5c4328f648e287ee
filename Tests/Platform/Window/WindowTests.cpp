/*
 * Pins down what the windowing layer promises its callers: the messages an offscreen window sends
 * and their order, how a clipped pointer is held, how raw mouse motion travels in message
 * parameters, how red and blue change places, and which virtual key a key press becomes. The
 * window test records what reaches its procedure and compares whole lists, so a surplus message
 * fails it as surely as a missing one. The pointer test changes state outside any window object
 * and therefore lifts its clip again. The key tests feed hand-made SDL key data to VirtualKeyOf,
 * first single cases and then whole layouts.
 */
#include "Platform/Window/Cursor.h"
#include "Platform/Window/Monitors.h"
#include "Platform/Window/OffscreenWindow.h"
#include "Platform/Window/PixelCopy.h"
#include "Platform/Window/SdlKeys.h"

#include <SDL2/SDL_keyboard.h>
#include <gtest/gtest.h>

#include <array>
#include <map>
#include <string_view>

using namespace Platform;

namespace {

// The defaulted comparison lets whole vectors of messages be compared in one EXPECT_EQ, order
// included.
struct Received {
    std::uint32_t Id;
    std::uintptr_t WParam;
    std::intptr_t LParam;
    bool operator==(const Received&) const = default;
};

TEST(OffscreenWindow, TellsItsChangesAsTheSystemDoes) {
    std::vector<Received> messages;
    OffscreenWindow window({"Test", 800, 600, [&](Window& self, std::uint32_t id, std::uintptr_t w, std::intptr_t l) {
                                messages.push_back({id, w, l});
                                if (id == WM_DESTROY) PostQuitMessage(7);
                                return self.DefaultProcedure(id, w, l);
                            }});
    // On a 1920 by 1080 monitor: (1920 - 800) / 2 = 560 and (1080 - 600) / 2 = 240. Right and
    // bottom add the size, 1360 and 840.
    EXPECT_EQ(window.GetClientArea(), (Rect{560, 240, 1360, 840})) << "in the middle of the virtual monitor";

    window.Show(true);
    // Position and size both change here, so a move and a size message are expected, the move
    // first.
    window.SetClientArea({0, 0, 640, 600});
    // The window already stands at 0, 0, so maximizing tells of a new size and of no move.
    window.SetPlacement({{0, 0, 640, 600}, ShowState::Maximized}, false);
    // The same rectangle as before maximizing, yet it must bring a SIZE_RESTORED: the maximized
    // size lay in between.
    window.SetClientArea({0, 0, 640, 600});
    EXPECT_EQ(messages, (std::vector<Received>{{WM_SETFOCUS, 0, 0},
                                               {WM_MOVE, 0, 0},
                                               {WM_SIZE, SIZE_RESTORED, MakeWords(640, 600)},
                                               {WM_SIZE, SIZE_MAXIMIZED, MakeWords(1920, 1080)},
                                               {WM_SIZE, SIZE_RESTORED, MakeWords(640, 600)}}));

    // Closing destroys it, and the quit message comes when the queue is empty.
    messages.clear();
    PostMessage(window, WM_CLOSE);
    // Posted behind the close, so its window is gone when its turn comes. The list expected below
    // has no WM_KEYDOWN.
    PostMessage(window, WM_KEYDOWN, 'A');
    Message message;
    while (PeekMessage(message) && message.Id != WM_QUIT) DispatchMessage(message);
    EXPECT_EQ(message.Id, WM_QUIT);
    // The exit code that the handler gave PostQuitMessage on WM_DESTROY.
    EXPECT_EQ(message.WParam, 7u);
    // WM_QUIT is handed out once and doesn't stay in the queue.
    EXPECT_FALSE(PeekMessage(message));
    EXPECT_FALSE(window.IsOpen());
    EXPECT_EQ(messages, (std::vector<Received>{{WM_CLOSE, 0, 0}, {WM_DESTROY, 0, 0}, {WM_NCDESTROY, 0, 0}}));
}

TEST(OffscreenWindow, KeepsAClippedPointerInside) {
    DisableDisplay();
    // Right and bottom lie outside the box: x = 500 is held at 108 - 1 = 107, while y = 0 is
    // raised to the top edge, 100.
    const Rect box{100, 100, 108, 108};
    ClipCursor(&box);
    SetCursorPosition({500, 0});
    EXPECT_EQ(GetCursorPosition(), (Point{107, 100}));
    ClipCursor(nullptr);
    SetCursorPosition({500, 0});
    EXPECT_EQ(GetCursorPosition(), (Point{500, 0}));
}

TEST(RawMouse, SurvivesTheMessage) {
    // 70000 and 40000 don't fit a signed 16-bit half of a parameter, and the negative values lose
    // their sign if they are widened wrongly.
    for (const RawMouse raw : {RawMouse{-3, 70000}, RawMouse{40000, -1}, RawMouse{0, 0, true}}) {
        const RawMouse back = RawMouse::FromMessage(raw.WParam(), raw.LParam());
        EXPECT_EQ(back.X, raw.X);
        EXPECT_EQ(back.Y, raw.Y);
        EXPECT_EQ(back.Absolute, raw.Absolute);
    }
}

TEST(PixelCopy, SwapsEveryPixelOfARow) {
    // Eleven pixels a row is no multiple of four or eight, so a copy that works in such groups has
    // a remainder to get right.
    std::array<std::uint32_t, 2 * 11> source{};
    // The channels differ within a pixel and from pixel to pixel: i = 3 gives 0xFF035567 and must
    // come back as 0xFF675503. The highest value, 100 + 21, still fits a byte.
    for (std::uint32_t i = 0; i < source.size(); ++i) source[i] = 0xFF000000 | i << 16 | 0x5500 | (100 + i);
    std::array<std::uint32_t, 2 * 11> target{};
    CopySwappingRedAndBlue(target.data(), 11 * 4, source.data(), 11 * 4, 11, 2);
    for (std::uint32_t i = 0; i < source.size(); ++i) EXPECT_EQ(target[i], 0xFF000000 | (100 + i) << 16 | 0x5500 | i);
}

TEST(Keys, GoByPrintedLettersAndByPlaceOtherwise) {
    const auto key = [](SDL_Scancode place, SDL_Keycode printed, int modifiers = 0) {
        return VirtualKeyOf({place, printed, static_cast<std::uint16_t>(modifiers), 0});
    };
    EXPECT_EQ(key(SDL_SCANCODE_Q, 'a'), 'A') << "a French keyboard";
    // 0x439 is a Cyrillic letter, for which there is no virtual key of its own, so the place
    // decides.
    EXPECT_EQ(key(SDL_SCANCODE_Q, 0x439), 'Q') << "a Cyrillic one";
    EXPECT_EQ(key(SDL_SCANCODE_1, '&'), '1');
    EXPECT_EQ(key(SDL_SCANCODE_KP_8, SDLK_KP_8, KMOD_NUM), VK_NUMPAD0 + 8);
    EXPECT_EQ(key(SDL_SCANCODE_KP_8, SDLK_KP_8), VK_UP);
    EXPECT_EQ(key(SDL_SCANCODE_F12, SDLK_F12), 123);
    EXPECT_EQ(key(SDL_SCANCODE_UNKNOWN, 0), 0);
}

TEST(Keys, NoTwoOfALayoutWorkAsOne) {
    // What differs from the US layout.
    static const std::map<int, SDL_Keycode> layouts[] = {
        {{SDL_SCANCODE_M, ','},
         {SDL_SCANCODE_COMMA, ';'},
         {SDL_SCANCODE_PERIOD, ':'},
         {SDL_SCANCODE_SLASH, '!'},
         {SDL_SCANCODE_SEMICOLON, 'm'},
         {SDL_SCANCODE_MINUS, ')'},
         {SDL_SCANCODE_6, '-'}},                                                                               // French
        {{SDL_SCANCODE_SLASH, '-'}, {SDL_SCANCODE_MINUS, 0xDF}, {SDL_SCANCODE_Y, 'z'}, {SDL_SCANCODE_Z, 'y'}}, // German
        {{SDL_SCANCODE_W, ','},
         {SDL_SCANCODE_COMMA, 'w'},
         {SDL_SCANCODE_Z, ';'},
         {SDL_SCANCODE_SEMICOLON, 's'},
         {SDL_SCANCODE_S, 'o'},
         {SDL_SCANCODE_O, 'r'},
         {SDL_SCANCODE_R, 'p'},
         {SDL_SCANCODE_P, 'l'},
         {SDL_SCANCODE_L, 'n'},
         {SDL_SCANCODE_N, 'b'},
         {SDL_SCANCODE_B, 'x'},
         {SDL_SCANCODE_X, 'q'},
         {SDL_SCANCODE_Q, '\''},
         {SDL_SCANCODE_APOSTROPHE, 'z'}}, // Like Dvorak's
    };
    // Static, so that the lambda below can read it without a capture. It has to be set before
    // printed is called.
    static const std::map<int, SDL_Keycode>* s_Layout;
    const PrintedKeys printed = [](SDL_Scancode place) -> SDL_Keycode {
        // The space fills the place between backslash and semicolon, SDL_SCANCODE_NONUSHASH, and
        // keeps the characters after it aligned with their scancodes.
        constexpr std::string_view kPunctuation = "-=[]\\ ;'`,./"; // From SDL_SCANCODE_MINUS on.
        if (const auto key = s_Layout->find(place); key != s_Layout->end()) return key->second;
        if (place >= SDL_SCANCODE_MINUS) return kPunctuation[static_cast<std::size_t>(place - SDL_SCANCODE_MINUS)];
        // Digits, Return and the others between Z and minus print nothing here, unless the layout
        // names them, as the French one does with 6.
        return place <= SDL_SCANCODE_Z ? 'a' + place - SDL_SCANCODE_A : 0;
    };
    for (const auto& layout : layouts) {
        s_Layout = &layout;
        std::map<int, int> places;
        for (int i = SDL_SCANCODE_A; i <= SDL_SCANCODE_SLASH; ++i) {
            const auto place = static_cast<SDL_Scancode>(i);
            const int code = VirtualKeyOf({place, printed(place), 0, 0}, printed);
            // 0 means no virtual key, and several places may share that.
            if (code) {
                // emplace fails if an earlier place took the code already. The message then names
                // both places.
                EXPECT_TRUE(places.emplace(code, i).second) << code << ": " << places[code] << " and " << i;
            }
        }
        EXPECT_TRUE(places.contains(VK_OEM_COMMA) && places.contains('W'));
    }
}

} // namespace
