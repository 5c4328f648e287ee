/*
 * Moves, confines, hides and shapes the mouse pointer through SDL, in screen coordinates. Without
 * a display, position and clip live in the statics here, so that callers read back what they set.
 * With one, ClipCursor chooses between a mouse rectangle on the focused window and relative mode,
 * and SetCursorPosition leaves the pointer alone while relative mode lasts.
 */
#include "Platform/Window/Cursor.h"

#include "Platform/Window/Display.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <array>

namespace Platform {

namespace {

/// A box of no more than this holds the pointer still.
constexpr int kStandingBox = 16;

Point s_OffscreenPosition;
Rect s_Clip;
bool s_Clipped = false;
int s_ShowCount = 0;

SDL_Window* FocusedWindow() {
    SDL_Window* window = SDL_GetKeyboardFocus();
    return window ? window : SDL_GetMouseFocus();
}

} // namespace

Point GetCursorPosition() {
    if (!StartDisplay()) return s_OffscreenPosition;
    Point position;
    SDL_GetGlobalMouseState(&position.X, &position.Y);
    return position;
}

void SetCursorPosition(Point position) {
    if (!StartDisplay()) {
        if (s_Clipped) {
            // Right lies outside the box: with Left 0 and Right 800, 900 becomes 799. The max
            // keeps an empty box from giving clamp an upper bound below the lower one.
            position.X = std::clamp(position.X, s_Clip.Left, std::max(s_Clip.Left, s_Clip.Right - 1));
            position.Y = std::clamp(position.Y, s_Clip.Top, std::max(s_Clip.Top, s_Clip.Bottom - 1));
        }
        s_OffscreenPosition = position;
        return;
    }
    if (SDL_GetRelativeMouseMode()) return;
    // Moving it inside the window leaves no trace in the mouse's own movement.
    if (SDL_Window* window = FocusedWindow()) {
        int left = 0, top = 0, width = 0, height = 0;
        SDL_GetWindowPosition(window, &left, &top);
        SDL_GetWindowSize(window, &width, &height);
        if (position.X >= left && position.Y >= top && position.X < left + width && position.Y < top + height) {
            SDL_WarpMouseInWindow(window, position.X - left, position.Y - top);
            return;
        }
    }
    SDL_WarpMouseGlobal(position.X, position.Y);
}

void ClipCursor(const Rect* area) {
    s_Clipped = area != nullptr;
    s_Clip = area ? *area : Rect{};
    if (!StartDisplay()) {
        SetCursorPosition(s_OffscreenPosition);
        return;
    }
    const bool standing = area && area->Width() <= kStandingBox && area->Height() <= kStandingBox;
    // Relative mode holds the pointer while the mouse's movement still arrives; it is switched
    // only on a change.
    if (standing != (SDL_GetRelativeMouseMode() == SDL_TRUE)) SDL_SetRelativeMouseMode(standing ? SDL_TRUE : SDL_FALSE);

    SDL_Window* window = FocusedWindow();
    if (!window) return;
    if (!area || standing) {
        SDL_SetWindowMouseRect(window, nullptr);
        return;
    }
    int left = 0, top = 0;
    SDL_GetWindowPosition(window, &left, &top);
    // SDL wants the rectangle relative to the window: with the window at 100, an area from 300
    // starts at 200.
    const SDL_Rect inside{area->Left - left, area->Top - top, area->Width(), area->Height()};
    SDL_SetWindowMouseRect(window, &inside);
}

int ShowCursor(bool show) {
    s_ShowCount += show ? 1 : -1;
    if (StartDisplay()) SDL_ShowCursor(s_ShowCount >= 0 ? SDL_ENABLE : SDL_DISABLE);
    return s_ShowCount;
}

void SetCursorShape(CursorShape shape) {
    if (!StartDisplay()) return;
    // In the order of CursorShape, whose values index it.
    static constexpr std::array kShapes{
        SDL_SYSTEM_CURSOR_ARROW,    SDL_SYSTEM_CURSOR_IBEAM,  SDL_SYSTEM_CURSOR_SIZEALL,
        SDL_SYSTEM_CURSOR_SIZENS,   SDL_SYSTEM_CURSOR_SIZEWE, SDL_SYSTEM_CURSOR_SIZENESW,
        SDL_SYSTEM_CURSOR_SIZENWSE, SDL_SYSTEM_CURSOR_HAND,   SDL_SYSTEM_CURSOR_NO};
    static std::array<SDL_Cursor*, kShapes.size()> s_Cursors{};
    static CursorShape s_Shape = CursorShape::Arrow;
    // The pointer starts as the arrow, so asking for that first does nothing.
    if (shape == s_Shape) return;
    s_Shape = shape;
    SDL_Cursor*& cursor = s_Cursors[static_cast<std::size_t>(shape)];
    // Made at first use and kept; if that fails, the pointer keeps its look.
    if (!cursor) cursor = SDL_CreateSystemCursor(kShapes[static_cast<std::size_t>(shape)]);
    if (cursor) SDL_SetCursor(cursor);
}

} // namespace Platform
