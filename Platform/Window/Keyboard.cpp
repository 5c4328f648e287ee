#include "Platform/Window/Keyboard.h"

#include <SDL2/SDL_keyboard.h>

namespace Platform {

// Reads Caps Lock from the modifier state that SDL keeps.
bool IsCapsLockOn() {
    return (SDL_GetModState() & KMOD_CAPS) != 0;
}

} // namespace Platform
