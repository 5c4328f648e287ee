#pragma once

struct SDL_Keysym;

namespace Platform {

/// The virtual-key code of a key, 0 when it has none.
int VirtualKeyOf(const SDL_Keysym& key);

} // namespace Platform
