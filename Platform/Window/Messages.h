#pragma once

#include <cstdint>

/// The window messages and virtual-key codes, with the platform's own numbers: callers filter by ranges of them, and
/// bindings files store the keys.
namespace Platform {

enum WindowMessage : std::uint32_t {
    WM_DESTROY = 0x0002,
    WM_MOVE = 0x0003, ///< lParam: x and y of the client area on the screen, 16 bits each
    WM_SIZE = 0x0005, ///< wParam: a SizeKind; lParam: width and height of the client area, 16 bits each
    WM_SETFOCUS = 0x0007,
    WM_KILLFOCUS = 0x0008,
    WM_CLOSE = 0x0010,
    WM_QUIT = 0x0012,          ///< wParam: the exit code
    WM_DISPLAYCHANGE = 0x007E, ///< wParam: bits per pixel; lParam: width and height
    WM_NCDESTROY = 0x0082,
    WM_NCMOUSEMOVE = 0x00A0,
    WM_INPUT = 0x00FF,   ///< unpack with RawMouse::FromMessage
    WM_KEYDOWN = 0x0100, ///< wParam: a VirtualKey; lParam bit 30: it was already down
    WM_KEYUP = 0x0101,
    WM_CHAR = 0x0102,       ///< wParam: one Unicode character, whole
    WM_SYSKEYDOWN = 0x0104, ///< as WM_KEYDOWN, while Alt is held
    WM_SYSKEYUP = 0x0105,
    WM_SYSCHAR = 0x0106,
    WM_MOUSEMOVE = 0x0200, ///< lParam: x and y in the client area, signed 16 bits each
    WM_LBUTTONDOWN = 0x0201,
    WM_LBUTTONUP = 0x0202,
    WM_RBUTTONDOWN = 0x0204,
    WM_RBUTTONUP = 0x0205,
    WM_MBUTTONDOWN = 0x0207,
    WM_MBUTTONUP = 0x0208,
    WM_MOUSEWHEEL = 0x020A,  ///< wParam's high word: the turn, 120 a notch, positive away from the user
    WM_XBUTTONDOWN = 0x020B, ///< wParam's high word: 1 or 2
    WM_XBUTTONUP = 0x020C,
    WM_MOUSEHWHEEL = 0x020E,
    WM_ENTERSIZEMOVE = 0x0231,
    WM_EXITSIZEMOVE = 0x0232,
    WM_MOUSELEAVE = 0x02A3,
    WM_DPICHANGED = 0x02E0, ///< wParam: the new resolution in both words
};

enum SizeKind : std::uintptr_t { SIZE_RESTORED = 0, SIZE_MINIMIZED = 1, SIZE_MAXIMIZED = 2 };

/// Letters and digits are their own capital characters.
enum VirtualKey : std::uint8_t {
    VK_BACK = 0x08,
    VK_TAB = 0x09,
    VK_RETURN = 0x0D,
    VK_SHIFT = 0x10,
    VK_CONTROL = 0x11,
    VK_MENU = 0x12,
    VK_PAUSE = 0x13,
    VK_CAPITAL = 0x14,
    VK_ESCAPE = 0x1B,
    VK_SPACE = 0x20,
    VK_PRIOR = 0x21,
    VK_NEXT = 0x22,
    VK_END = 0x23,
    VK_HOME = 0x24,
    VK_LEFT = 0x25,
    VK_UP = 0x26,
    VK_RIGHT = 0x27,
    VK_DOWN = 0x28,
    VK_SNAPSHOT = 0x2C,
    VK_INSERT = 0x2D,
    VK_DELETE = 0x2E,
    VK_LWIN = 0x5B,
    VK_RWIN = 0x5C,
    VK_APPS = 0x5D,
    VK_NUMPAD0 = 0x60,
    VK_NUMPAD9 = 0x69,
    VK_MULTIPLY = 0x6A,
    VK_ADD = 0x6B,
    VK_SUBTRACT = 0x6D,
    VK_DECIMAL = 0x6E,
    VK_DIVIDE = 0x6F,
    VK_F1 = 0x70,
    VK_F24 = 0x87,
    VK_NUMLOCK = 0x90,
    VK_SCROLL = 0x91,
    VK_OEM_1 = 0xBA, ///< ;
    VK_OEM_PLUS = 0xBB,
    VK_OEM_COMMA = 0xBC,
    VK_OEM_MINUS = 0xBD,
    VK_OEM_PERIOD = 0xBE,
    VK_OEM_2 = 0xBF, ///< /
    VK_OEM_3 = 0xC0, ///< `
    VK_GAMEPAD_B = 0xC4,
    VK_OEM_4 = 0xDB, ///< [
    VK_OEM_5 = 0xDC, ///< backslash
    VK_OEM_6 = 0xDD, ///< ]
    VK_OEM_7 = 0xDE, ///< '
    VK_OEM_102 = 0xE2,
};

constexpr std::uint16_t LowWord(std::uintptr_t value) {
    return static_cast<std::uint16_t>(value);
}
constexpr std::uint16_t HighWord(std::uintptr_t value) {
    return static_cast<std::uint16_t>(value >> 16);
}
constexpr std::intptr_t MakeWords(int low, int high) {
    return static_cast<std::intptr_t>(static_cast<std::uint16_t>(low) |
                                      static_cast<std::uint32_t>(static_cast<std::uint16_t>(high)) << 16);
}

/// A movement of the mouse itself, in counts, before the system's pointer speed and the screen's edges.
struct RawMouse {
    int X = 0, Y = 0;
    bool Absolute = false; ///< a tablet or a remote desktop: X and Y are a place, no movement

    std::uintptr_t WParam() const { return Absolute; }
    std::intptr_t LParam() const {
        return static_cast<std::intptr_t>(static_cast<std::uint32_t>(X) |
                                          static_cast<std::uint64_t>(static_cast<std::uint32_t>(Y)) << 32);
    }
    static RawMouse FromMessage(std::uintptr_t wParam, std::intptr_t lParam) {
        const auto bits = static_cast<std::uint64_t>(lParam);
        return {static_cast<int>(static_cast<std::uint32_t>(bits)),
                static_cast<int>(static_cast<std::uint32_t>(bits >> 32)), (wParam & 1) != 0};
    }
};

} // namespace Platform
