#include "Platform/Window/ErrorBox.h"

#include "Platform/Window/Display.h"

#include <SDL2/SDL_messagebox.h>

namespace Platform {

bool ShowErrorBox(const std::string& title, const std::string& text) {
    return StartDisplay() && SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title.c_str(), text.c_str(), nullptr) == 0;
}

} // namespace Platform
