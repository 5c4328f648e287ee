/*
 * Polls game controllers through SDL and reports them in XInput's button bits and value ranges.
 * The functions that take a user number go through GetPad, which starts SDL's controller subsystem
 * on first use, refreshes the state and matches devices to slots. The slots and the open flag are
 * shared without a lock, so calls must stay on one thread. CloseGamepads resets both, and the next
 * call starts afresh.
 */
#include "Platform/Gamepad/Gamepad.h"

#include <SDL2/SDL.h>

#include <array>
#include <utility>

namespace Platform {

namespace {

// The index is the user number and null marks a free slot. A pad keeps its slot while it stays
// attached, even when others leave.
std::array<SDL_GameController*, kGamepadUsers> s_Pads{};
bool s_Open = false;

constexpr std::array<std::pair<SDL_GameControllerButton, GamepadButton>, 14> kButtons{{
    {SDL_CONTROLLER_BUTTON_DPAD_UP, XINPUT_GAMEPAD_DPAD_UP},
    {SDL_CONTROLLER_BUTTON_DPAD_DOWN, XINPUT_GAMEPAD_DPAD_DOWN},
    {SDL_CONTROLLER_BUTTON_DPAD_LEFT, XINPUT_GAMEPAD_DPAD_LEFT},
    {SDL_CONTROLLER_BUTTON_DPAD_RIGHT, XINPUT_GAMEPAD_DPAD_RIGHT},
    {SDL_CONTROLLER_BUTTON_START, XINPUT_GAMEPAD_START},
    {SDL_CONTROLLER_BUTTON_BACK, XINPUT_GAMEPAD_BACK},
    {SDL_CONTROLLER_BUTTON_LEFTSTICK, XINPUT_GAMEPAD_LEFT_THUMB},
    {SDL_CONTROLLER_BUTTON_RIGHTSTICK, XINPUT_GAMEPAD_RIGHT_THUMB},
    {SDL_CONTROLLER_BUTTON_LEFTSHOULDER, XINPUT_GAMEPAD_LEFT_SHOULDER},
    {SDL_CONTROLLER_BUTTON_RIGHTSHOULDER, XINPUT_GAMEPAD_RIGHT_SHOULDER},
    {SDL_CONTROLLER_BUTTON_A, XINPUT_GAMEPAD_A},
    {SDL_CONTROLLER_BUTTON_B, XINPUT_GAMEPAD_B},
    {SDL_CONTROLLER_BUTTON_X, XINPUT_GAMEPAD_X},
    {SDL_CONTROLLER_BUTTON_Y, XINPUT_GAMEPAD_Y},
}};

// Device indices shift as pads come and go, so the comparison uses the instance id, which stays
// with a connected device.
bool IsHeld(int device) {
    const SDL_JoystickID id = SDL_JoystickGetDeviceInstanceID(device);
    for (SDL_GameController* pad : s_Pads)
        if (pad && SDL_JoystickInstanceID(SDL_GameControllerGetJoystick(pad)) == id) return true;
    return false;
}

/// Drops the pads that were unplugged and gives new ones the free numbers.
void FindPads() {
    // Runs before the search so that a slot freed here can be given away in the same call.
    for (SDL_GameController*& pad : s_Pads)
        if (pad && !SDL_GameControllerGetAttached(pad)) SDL_GameControllerClose(std::exchange(pad, nullptr));

    const int devices = SDL_NumJoysticks();
    for (int device = 0; device < devices; ++device) {
        // Skips joysticks without a controller mapping, and pads that would otherwise take a
        // second slot.
        if (!SDL_IsGameController(device) || IsHeld(device)) continue;
        for (SDL_GameController*& pad : s_Pads) {
            if (pad) continue;
            // If opening fails the slot stays null and the next call tries again. With all slots
            // taken, a further pad waits until one is free.
            pad = SDL_GameControllerOpen(device);
            break;
        }
    }
}

SDL_GameController* GetPad(int user) {
    // The flag is set before the start, so this runs once until CloseGamepads clears it.
    if (!std::exchange(s_Open, true)) {
        // The engine itself keeps pads quiet while the window has no focus.
        SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
        // Hints must come before the subsystem starts. This one keeps SDL from installing its own
        // handlers for interrupt and terminate signals.
        SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
        // Tells SDL that the program has its own main function instead of SDL's wrapper.
        SDL_SetMainReady();
        SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER);
    }
    if (user < 0 || user >= kGamepadUsers) return nullptr;
    // Refreshes first, so that the attachment test and the values read afterwards are current.
    SDL_GameControllerUpdate();
    FindPads();
    return s_Pads[static_cast<std::size_t>(user)];
}

std::int16_t Axis(SDL_GameController* pad, SDL_GameControllerAxis axis) {
    return SDL_GameControllerGetAxis(pad, axis);
}

/// Up is positive here, down for the library.
std::int16_t Upwards(std::int16_t value) {
    // -32768 has no positive counterpart in 16 bits, so it becomes 32767 instead of wrapping back
    // to itself.
    return static_cast<std::int16_t>(value == -32768 ? 32767 : -value);
}

} // namespace

bool ReadGamepad(int user, GamepadReading& reading) {
    SDL_GameController* pad = GetPad(user);
    if (!pad) return false;
    // Clears old button bits before new ones are added. Without a pad the caller's reading stays
    // untouched.
    reading = {};
    for (const auto& [from, to] : kButtons)
        if (SDL_GameControllerGetButton(pad, from)) reading.Buttons |= to;
    // SDL's triggers run from 0 to 32767; dropping 7 bits gives 0 to 255, so 16384 becomes 128.
    reading.LeftTrigger = static_cast<std::uint8_t>(Axis(pad, SDL_CONTROLLER_AXIS_TRIGGERLEFT) >> 7);
    reading.RightTrigger = static_cast<std::uint8_t>(Axis(pad, SDL_CONTROLLER_AXIS_TRIGGERRIGHT) >> 7);
    reading.LeftX = Axis(pad, SDL_CONTROLLER_AXIS_LEFTX);
    reading.LeftY = Upwards(Axis(pad, SDL_CONTROLLER_AXIS_LEFTY));
    reading.RightX = Axis(pad, SDL_CONTROLLER_AXIS_RIGHTX);
    reading.RightY = Upwards(Axis(pad, SDL_CONTROLLER_AXIS_RIGHTY));
    return true;
}

int GetGamepadKind(int user) {
    SDL_GameController* pad = GetPad(user);
    if (!pad) return 0;
    switch (SDL_JoystickGetType(SDL_GameControllerGetJoystick(pad))) {
    case SDL_JOYSTICK_TYPE_WHEEL:
        return 2;
    case SDL_JOYSTICK_TYPE_ARCADE_STICK:
        return 3;
    case SDL_JOYSTICK_TYPE_FLIGHT_STICK:
        return 4;
    case SDL_JOYSTICK_TYPE_DANCE_PAD:
        return 5;
    case SDL_JOYSTICK_TYPE_GUITAR:
        return 6;
    case SDL_JOYSTICK_TYPE_DRUM_KIT:
        return 8;
    case SDL_JOYSTICK_TYPE_ARCADE_PAD:
        return 19;
    // Devices of unknown type count as gamepads too, since SDL has a controller mapping for them.
    default:
        return 1;
    }
}

std::uint16_t GetGamepadVendor(int user) {
    SDL_GameController* pad = GetPad(user);
    return pad ? SDL_GameControllerGetVendor(pad) : std::uint16_t{0};
}

void RumbleGamepad(int user, std::uint16_t low, std::uint16_t high) {
    // The library ends a rumble by itself; the longest that it knows is as good as "until the next call".
    constexpr std::uint32_t kLongest = 0xFFFF;
    // A new rumble replaces the running one, and zero for both motors stops it. The duration is in
    // milliseconds, about 65 seconds here.
    if (SDL_GameController* pad = GetPad(user)) SDL_GameControllerRumble(pad, low, high, kLongest);
}

void CloseGamepads() {
    // Without this test, a call before the first use or a second one in a row would quit a
    // subsystem that wasn't started here.
    if (!std::exchange(s_Open, false)) return;
    // Pads must be closed while the subsystem still runs.
    for (SDL_GameController*& pad : s_Pads)
        if (pad) SDL_GameControllerClose(std::exchange(pad, nullptr));
    SDL_QuitSubSystem(SDL_INIT_GAMECONTROLLER);
}

} // namespace Platform
