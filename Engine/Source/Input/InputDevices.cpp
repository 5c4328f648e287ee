/*
 * Collects window messages and pad readings into the input state of one frame. HandleMessage adds
 * up presses, movement and wheel as messages arrive, PollGamepads reads the pads and decides which
 * device is in use, and Snapshot copies it all into an InputState. ClearFrame must come after
 * those two, since both read the presses and movement it wipes.
 */
#include "Input/InputDevices.h"

#include "Platform/Window/Cursor.h"

#include <cmath>

namespace Engine {

using namespace Platform;

bool InputDevices::HandleMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam) {
    const auto press = [&](std::size_t button) { MouseDown[button] = MousePressed[button] = 1; };
    switch (message) {
    case WM_MOVE:
    case WM_SIZE:
        // The box that confines the pointer is fixed on the screen and doesn't follow the window,
        // so it is set anew.
        if (MouseCaptured) CentreCursor();
        break;
    case WM_KILLFOCUS:
        // Their releases will go to another window.
        KeyDown.fill(0);
        MouseDown.fill(0);
        break;
    case WM_INPUT:
        // Absolute reports give a position, not a movement, and can't be added up.
        if (const RawMouse raw = RawMouse::FromMessage(wParam, lParam); !raw.Absolute) {
            MouseX += static_cast<float>(raw.X);
            MouseY += static_cast<float>(raw.Y);
        }
        break;
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
        if (wParam >= KeyDown.size()) break;
        KeyDown[wParam] = 1;
        // Bit 30 says that the key was already down, so this is a repeat: the key is held but not
        // pressed again.
        if ((lParam & 1 << 30) != 0) break;
        KeyPressed[wParam] = 1;
        // VK_SHIFT, VK_CONTROL and VK_MENU are 16, 17 and 18, so i runs through Shift, Ctrl and
        // Alt.
        for (std::size_t i = 0; i < m_ChordModifiers.size(); ++i) m_ChordModifiers[i] |= KeyDown[VK_SHIFT + i];
        break;
    case WM_KEYUP:
    case WM_SYSKEYUP:
        if (wParam < KeyDown.size()) KeyDown[wParam] = 0;
        break;
    case WM_LBUTTONDOWN:
        press(0);
        break;
    case WM_RBUTTONDOWN:
        press(1);
        break;
    case WM_MBUTTONDOWN:
        press(2);
        break;
    case WM_LBUTTONUP:
        MouseDown[0] = 0;
        break;
    case WM_RBUTTONUP:
        MouseDown[1] = 0;
        break;
    case WM_MBUTTONUP:
        MouseDown[2] = 0;
        break;
    case WM_MOUSEWHEEL:
        // The high word is signed and counts 120 per notch: 65416 is -120 as 16 bits, one notch
        // back. Finer wheels add fractions.
        Wheel += static_cast<float>(static_cast<std::int16_t>(HighWord(wParam))) / 120;
        break;
    default:
        break;
    }
    return false;
}

void InputDevices::PollGamepads(float frameTime, bool focused) {
    Pads.Poll(frameTime, focused);

    // A nudge of the desk is no use of the mouse.
    bool used = Wheel != 0 || std::abs(MouseX) + std::abs(MouseY) > 3;
    for (const std::uint8_t pressed : KeyPressed) used |= pressed != 0;
    for (const std::uint8_t pressed : MousePressed) used |= pressed != 0;
    // Keyboard and mouse win over a pad used in the same frame. When nothing is used, the last
    // answer stands.
    UsingPad = !used && (UsingPad || Pads.WasUsed());
}

void InputDevices::Snapshot(InputState& state, float frameTime) const {
    // A tap that is over before the frame ends is held for this one frame: else triggers would miss it.
    const auto withTaps = [](auto held, const auto& pressed) {
        // The array is passed by value, so the taps are mixed into the copy and KeyDown itself
        // stays as it is.
        for (std::size_t i = 0; i < held.size(); ++i) held[i] |= pressed[i];
        return held;
    };
    state.KeyDown = withTaps(KeyDown, KeyPressed);
    // Gives back modifiers already released, so that InputSystem still sees the chord.
    for (std::size_t i = 0; i < m_ChordModifiers.size(); ++i) state.KeyDown[VK_SHIFT + i] |= m_ChordModifiers[i];
    state.KeyPressed = KeyPressed;
    state.MouseDown = withTaps(MouseDown, MousePressed);
    state.MousePressed = MousePressed;
    state.MouseX = MouseX;
    state.MouseY = MouseY;
    state.Wheel = Wheel;
    state.Pad = Pads.Merged();
    state.FrameTime = frameTime;
    state.UsingPad = UsingPad;
    state.LastPadStyle = Pads.LastStyle();
}

void InputDevices::ClearFrame() {
    KeyPressed.fill(0);
    m_ChordModifiers.fill(0);
    MousePressed.fill(0);
    MouseX = MouseY = Wheel = 0;
}

void InputDevices::CentreCursor() {
    if (!Window || !Window->IsOpen()) return;
    const Rect area = Window->GetClientArea();
    const Point centre{(area.Left + area.Right) / 2, (area.Top + area.Bottom) / 2};
    SetCursorPosition(centre);
    // A small box keeps clicks from landing in another window. Looking around isn't hindered, as
    // movement comes from WM_INPUT and not from the pointer's position.
    const Rect box{centre.X - 4, centre.Y - 4, centre.X + 4, centre.Y + 4};
    ClipCursor(&box);
}

void InputDevices::ReleaseMouse() {
    if (!MouseCaptured) return;
    ClipCursor(nullptr);
    // ShowCursor counts its calls, and the pointer is visible from 0 up, so one call may not be
    // enough. The early return above keeps repeated calls from raising the count further.
    while (ShowCursor(true) < 0) {
    }
    MouseCaptured = false;
}

} // namespace Engine
