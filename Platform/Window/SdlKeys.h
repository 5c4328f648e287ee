#pragma once

#include <SDL2/SDL_keyboard.h>

namespace Platform {

/// What is printed on the key at a place.
using PrintedKeys = SDL_Keycode (*)(SDL_Scancode place);

/// The virtual-key code of a key, 0 when it has none. No two keys that print something share one.
int VirtualKeyOf(const SDL_Keysym& key, PrintedKeys printed = SDL_GetKeyFromScancode);

} // namespace Platform
