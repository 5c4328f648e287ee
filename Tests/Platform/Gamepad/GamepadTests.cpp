/*
 * Plugs in a virtual SDL controller, moves its controls and checks that ReadGamepad reports them
 * in XInput's terms, and nothing before it is attached or after it is gone.
 */
#include "Platform/Gamepad/Gamepad.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

using namespace Platform;

namespace {

// The library's own virtual device goes the whole way that a real pad goes.
TEST(Gamepad, ReadsAPadWhileItIsPluggedIn) {
    GamepadReading reading;
    EXPECT_FALSE(ReadGamepad(0, reading));
    // The number of users is itself the first index out of range.
    EXPECT_FALSE(ReadGamepad(kGamepadUsers, reading));

    const int device = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, SDL_CONTROLLER_AXIS_MAX,
                                                 SDL_CONTROLLER_BUTTON_MAX, 0);
    ASSERT_GE(device, 0);
    SDL_Joystick* stick = SDL_JoystickOpen(device);
    ASSERT_TRUE(ReadGamepad(0, reading));
    EXPECT_EQ(reading.Buttons, 0);
    EXPECT_EQ(GetGamepadKind(0), 1);

    SDL_JoystickSetVirtualButton(stick, SDL_CONTROLLER_BUTTON_A, 1);
    SDL_JoystickSetVirtualButton(stick, SDL_CONTROLLER_BUTTON_BACK, 1);
    // SDL counts downwards as positive, XInput upwards. Negating -32768 would give 32768, one more
    // than 16 bits can hold, so 32767 is expected.
    SDL_JoystickSetVirtualAxis(stick, SDL_CONTROLLER_AXIS_LEFTY, -32768);
    SDL_JoystickSetVirtualAxis(stick, SDL_CONTROLLER_AXIS_TRIGGERRIGHT, 32767);
    ASSERT_TRUE(ReadGamepad(0, reading));
    EXPECT_EQ(reading.Buttons, XINPUT_GAMEPAD_A | XINPUT_GAMEPAD_BACK);
    EXPECT_EQ(reading.LeftY, 32767) << "up is positive";
    EXPECT_EQ(reading.RightTrigger, 255);

    SDL_JoystickClose(stick);
    SDL_JoystickDetachVirtual(device);
    EXPECT_FALSE(ReadGamepad(0, reading));
    CloseGamepads();
    EXPECT_EQ(GetGamepadKind(0), 0);
    // Closing again with nothing open has to be harmless.
    CloseGamepads();
}

} // namespace
