#pragma once

#include "Input/Gamepads.h"
#include "Input/InputState.h"

#include "Platform/Window/Window.h"

namespace Engine {

/// The raw state of keyboard, mouse and pads, fed by the window's messages. Game code reads it where it needs the
/// hardware itself; everything else asks the InputSystem for actions.
class InputDevices {
public:
    /// Always false: input never consumes a message.
    bool HandleMessage(std::uint32_t message, std::uintptr_t wParam, std::intptr_t lParam);
    void PollGamepads(float frameTime, bool focused);
    void Snapshot(InputState& state, float frameTime) const;
    /// Forgets what was pressed and moved this frame; what is held stays held.
    void ClearFrame();

    /// For mouse look: holds the pointer at the centre of the window.
    void CentreCursor();
    /// Ends mouse look: the pointer is free and visible again.
    void ReleaseMouse();

    Platform::Window* Window = nullptr;
    std::array<std::uint8_t, 256> KeyDown{}, KeyPressed{};
    std::array<std::uint8_t, 3> MouseDown{}, MousePressed{};
    float MouseX = 0, MouseY = 0; ///< movement this frame, in counts
    float Wheel = 0;              ///< in notches
    bool MouseCaptured = false;   ///< mouse look is on
    bool UsingPad = false;        ///< the last device used was a pad
    Gamepads Pads;

private:
    /// Shift, Ctrl and Alt, if one was held when a key went down this frame: a quick Alt+Enter can come and go within
    /// one.
    std::array<std::uint8_t, 3> m_ChordModifiers{};
};

} // namespace Engine
