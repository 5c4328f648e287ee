#pragma once

#include <array>
#include <cstdint>

namespace Engine {

/// Whose names a pad's buttons bear.
enum class PadStyle : std::uint8_t { Xbox, PlayStation, Generic };

/// The bit numbers of a pad's buttons, also used by bindings.
enum PadButton : int {
    PadA,
    PadB,
    PadX,
    PadY,
    PadLeftShoulder,
    PadRightShoulder,
    PadView,
    PadMenu,
    PadLeftStickClick,
    PadRightStickClick,
    PadUp,
    PadDown,
    PadLeft,
    PadRight,
    kPadButtons
};

enum PadAxis : int {
    PadLeftStickX,
    PadLeftStickY,
    PadRightStickX,
    PadRightStickY,
    PadLeftTrigger,
    PadRightTrigger,
    kPadAxes
};

/// One pad, or all of them merged, after the dead zones: sticks from -1 to 1, triggers from 0 to 1.
struct GamepadState {
    bool Connected = false;
    PadStyle Style = PadStyle::Xbox;
    std::uint32_t Buttons = 0;
    std::array<float, kPadAxes> Axes{};

    bool IsDown(PadButton button) const { return (Buttons >> button & 1) != 0; }
};

/// What keyboard, mouse and pads say in one frame. Keys go by their virtual-key codes, mouse buttons are left, right
/// and middle; "pressed" means that it went down this frame.
struct InputState {
    std::array<std::uint8_t, 256> KeyDown{}, KeyPressed{};
    std::array<std::uint8_t, 3> MouseDown{}, MousePressed{};
    float MouseX = 0, MouseY = 0; ///< movement in counts
    float Wheel = 0;              ///< in notches
    GamepadState Pad;
    float FrameTime = 0;   ///< seconds
    bool UsingPad = false; ///< the last device used was a pad
    PadStyle LastPadStyle = PadStyle::Xbox;

    /// Whether nothing is held, pressed or moved.
    bool IsIdle() const {
        unsigned keys = 0;
        for (std::size_t key = 0; key < KeyDown.size(); ++key) keys |= KeyDown[key] | KeyPressed[key];
        constexpr std::array<std::uint8_t, 3> kUp{};
        return keys == 0 && MouseDown == kUp && MousePressed == kUp && MouseX == 0 && MouseY == 0 && Wheel == 0 &&
               Pad.Buttons == 0 && Pad.Axes == std::array<float, kPadAxes>{};
    }
};

} // namespace Engine
