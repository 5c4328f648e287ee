/*
 * Passes text to and from the system's clipboard through SDL, and keeps it in a string of its own
 * where no display starts.
 */
#include "Platform/Window/Clipboard.h"

#include "Platform/Window/Display.h"

#include <SDL2/SDL.h>

namespace Platform {

namespace {

std::string s_OwnText;

} // namespace

std::string GetClipboardText() {
    if (!StartDisplay()) return s_OwnText;
    char* text = SDL_GetClipboardText();
    std::string result = text ? text : "";
    // SDL hands over a copy, which must go back to its allocator.
    SDL_free(text);
    return result;
}

void SetClipboardText(const std::string& text) {
    if (StartDisplay())
        SDL_SetClipboardText(text.c_str());
    else
        s_OwnText = text;
}

bool OpenWithSystem(const std::string& target) {
    return StartDisplay() && SDL_OpenURL(target.c_str()) == 0;
}

} // namespace Platform
