#pragma once

#include <cstdint>
#include <string>

namespace Platform {

/// How many pads the system tells apart, numbered from 0.
constexpr int kGamepadUsers = 4;

enum GamepadButton : std::uint16_t {
    XINPUT_GAMEPAD_DPAD_UP = 0x0001,
    XINPUT_GAMEPAD_DPAD_DOWN = 0x0002,
    XINPUT_GAMEPAD_DPAD_LEFT = 0x0004,
    XINPUT_GAMEPAD_DPAD_RIGHT = 0x0008,
    XINPUT_GAMEPAD_START = 0x0010,
    XINPUT_GAMEPAD_BACK = 0x0020,
    XINPUT_GAMEPAD_LEFT_THUMB = 0x0040,
    XINPUT_GAMEPAD_RIGHT_THUMB = 0x0080,
    XINPUT_GAMEPAD_LEFT_SHOULDER = 0x0100,
    XINPUT_GAMEPAD_RIGHT_SHOULDER = 0x0200,
    XINPUT_GAMEPAD_A = 0x1000,
    XINPUT_GAMEPAD_B = 0x2000,
    XINPUT_GAMEPAD_X = 0x4000,
    XINPUT_GAMEPAD_Y = 0x8000,
};

/// A pad as it stands now, unshaped. Sticks point right and up for positive values.
struct GamepadReading {
    std::uint16_t Buttons = 0;
    std::uint8_t LeftTrigger = 0, RightTrigger = 0;
    std::int16_t LeftX = 0, LeftY = 0, RightX = 0, RightY = 0;
};

/// False when no such pad is connected. The first call opens the pads that are there; main thread only, like the rest.
bool ReadGamepad(int user, GamepadReading& reading);
/// The kind of device: 1 a gamepad, 2 a racing wheel, 3 an arcade stick, 4 a flight stick, 5 a dance pad, 6 a guitar,
/// 8 a drum kit, 19 an arcade pad. 0 when no such pad is connected.
int GetGamepadKind(int user);
/// The USB number of the pad's maker, 0 when unknown.
std::uint16_t GetGamepadVendor(int user);
/// Sets both motors, from 0 to 65535, until the next call.
void RumbleGamepad(int user, std::uint16_t low, std::uint16_t high);
/// Lets go of every pad; the next reading opens them again.
void CloseGamepads();

} // namespace Platform
