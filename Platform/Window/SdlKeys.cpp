#include "Platform/Window/SdlKeys.h"

#include "Platform/Window/Messages.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace Platform {

namespace {

/// By place on the keyboard, with the names of the US layout.
constexpr std::array<std::uint8_t, SDL_NUM_SCANCODES> MakeKeyTable() {
    std::array<std::uint8_t, SDL_NUM_SCANCODES> keys{};
    for (int letter = 0; letter < 26; ++letter) keys[SDL_SCANCODE_A + letter] = static_cast<std::uint8_t>('A' + letter);
    for (int digit = 1; digit < 10; ++digit) {
        keys[SDL_SCANCODE_1 + digit - 1] = static_cast<std::uint8_t>('0' + digit);
        keys[SDL_SCANCODE_KP_1 + digit - 1] = static_cast<std::uint8_t>(VK_NUMPAD0 + digit);
    }
    keys[SDL_SCANCODE_0] = '0';
    keys[SDL_SCANCODE_KP_0] = VK_NUMPAD0;
    for (int key = 0; key < 12; ++key) {
        keys[SDL_SCANCODE_F1 + key] = static_cast<std::uint8_t>(VK_F1 + key);
        keys[SDL_SCANCODE_F13 + key] = static_cast<std::uint8_t>(VK_F1 + 12 + key);
    }
    keys[SDL_SCANCODE_BACKSPACE] = VK_BACK;
    keys[SDL_SCANCODE_TAB] = VK_TAB;
    keys[SDL_SCANCODE_RETURN] = keys[SDL_SCANCODE_KP_ENTER] = VK_RETURN;
    keys[SDL_SCANCODE_LSHIFT] = keys[SDL_SCANCODE_RSHIFT] = VK_SHIFT;
    keys[SDL_SCANCODE_LCTRL] = keys[SDL_SCANCODE_RCTRL] = VK_CONTROL;
    keys[SDL_SCANCODE_LALT] = keys[SDL_SCANCODE_RALT] = VK_MENU;
    keys[SDL_SCANCODE_PAUSE] = VK_PAUSE;
    keys[SDL_SCANCODE_CAPSLOCK] = VK_CAPITAL;
    keys[SDL_SCANCODE_ESCAPE] = VK_ESCAPE;
    keys[SDL_SCANCODE_SPACE] = VK_SPACE;
    keys[SDL_SCANCODE_PAGEUP] = VK_PRIOR;
    keys[SDL_SCANCODE_PAGEDOWN] = VK_NEXT;
    keys[SDL_SCANCODE_END] = VK_END;
    keys[SDL_SCANCODE_HOME] = VK_HOME;
    keys[SDL_SCANCODE_LEFT] = VK_LEFT;
    keys[SDL_SCANCODE_UP] = VK_UP;
    keys[SDL_SCANCODE_RIGHT] = VK_RIGHT;
    keys[SDL_SCANCODE_DOWN] = VK_DOWN;
    keys[SDL_SCANCODE_PRINTSCREEN] = VK_SNAPSHOT;
    keys[SDL_SCANCODE_INSERT] = VK_INSERT;
    keys[SDL_SCANCODE_DELETE] = VK_DELETE;
    keys[SDL_SCANCODE_LGUI] = VK_LWIN;
    keys[SDL_SCANCODE_RGUI] = VK_RWIN;
    keys[SDL_SCANCODE_APPLICATION] = VK_APPS;
    keys[SDL_SCANCODE_KP_MULTIPLY] = VK_MULTIPLY;
    keys[SDL_SCANCODE_KP_PLUS] = VK_ADD;
    keys[SDL_SCANCODE_KP_MINUS] = VK_SUBTRACT;
    keys[SDL_SCANCODE_KP_PERIOD] = VK_DECIMAL;
    keys[SDL_SCANCODE_KP_DIVIDE] = VK_DIVIDE;
    keys[SDL_SCANCODE_NUMLOCKCLEAR] = VK_NUMLOCK;
    keys[SDL_SCANCODE_SCROLLLOCK] = VK_SCROLL;
    keys[SDL_SCANCODE_SEMICOLON] = VK_OEM_1;
    keys[SDL_SCANCODE_EQUALS] = VK_OEM_PLUS;
    keys[SDL_SCANCODE_COMMA] = VK_OEM_COMMA;
    keys[SDL_SCANCODE_MINUS] = VK_OEM_MINUS;
    keys[SDL_SCANCODE_PERIOD] = VK_OEM_PERIOD;
    keys[SDL_SCANCODE_SLASH] = VK_OEM_2;
    keys[SDL_SCANCODE_GRAVE] = VK_OEM_3;
    keys[SDL_SCANCODE_LEFTBRACKET] = VK_OEM_4;
    keys[SDL_SCANCODE_BACKSLASH] = VK_OEM_5;
    keys[SDL_SCANCODE_RIGHTBRACKET] = VK_OEM_6;
    keys[SDL_SCANCODE_APOSTROPHE] = VK_OEM_7;
    keys[SDL_SCANCODE_NONUSBACKSLASH] = VK_OEM_102;
    return keys;
}

constexpr auto kKeys = MakeKeyTable();

/// What the number pad's keys 0 to 9 do without Num Lock.
constexpr std::array<std::uint8_t, 10> kPadKeys{VK_INSERT, VK_END,   VK_DOWN, VK_NEXT, VK_LEFT,
                                                0x0C,      VK_RIGHT, VK_HOME, VK_UP,   VK_PRIOR};

/// Punctuation with a code of its own, as the US layout prints it.
constexpr struct {
    char Printed;
    std::uint8_t Code;
} kPunctuation[] = {{';', VK_OEM_1},      {'=', VK_OEM_PLUS}, {',', VK_OEM_COMMA}, {'-', VK_OEM_MINUS},
                    {'.', VK_OEM_PERIOD}, {'/', VK_OEM_2},    {'`', VK_OEM_3},     {'[', VK_OEM_4},
                    {'\\', VK_OEM_5},     {']', VK_OEM_6},    {'\'', VK_OEM_7}};

/// The code of what is printed on a key, 0 when that has none. Digits stay in their row, whatever it prints.
int PrintedCode(SDL_Scancode place, SDL_Keycode printed) {
    if (place >= SDL_SCANCODE_1 && place <= SDL_SCANCODE_0) return 0;
    if (printed >= 'a' && printed <= 'z') return printed - 'a' + 'A';
    for (const auto& key : kPunctuation)
        if (key.Printed == printed) return key.Code;
    return 0;
}

/// The key that prints what a code stands for, if any does.
SDL_Scancode FindPrinted(int code, PrintedKeys printed) {
    for (int place = SDL_SCANCODE_A; place <= SDL_SCANCODE_SLASH; ++place)
        if (PrintedCode(static_cast<SDL_Scancode>(place), printed(static_cast<SDL_Scancode>(place))) == code)
            return static_cast<SDL_Scancode>(place);
    return SDL_SCANCODE_UNKNOWN;
}

} // namespace

int VirtualKeyOf(const SDL_Keysym& key, PrintedKeys printed) {
    if (key.scancode < 0 || key.scancode >= SDL_NUM_SCANCODES) return 0;
    // Letters and punctuation go by what is printed on them, so that bindings read the same on every layout.
    if (const int code = PrintedCode(key.scancode, key.sym)) return code;

    int code = kKeys[key.scancode];
    // A key that prints something else has the code of its place, or of the place that the code's own key left.
    for (SDL_Scancode owner = FindPrinted(code, printed);
         code && owner != SDL_SCANCODE_UNKNOWN && owner != key.scancode; owner = FindPrinted(code, printed))
        code = kKeys[owner];
    if (key.mod & KMOD_NUM) return code;
    if (code >= VK_NUMPAD0 && code <= VK_NUMPAD9) return kPadKeys[code - VK_NUMPAD0];
    return code == VK_DECIMAL ? VK_DELETE : code;
}

} // namespace Platform
