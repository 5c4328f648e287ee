#pragma once

#include "Platform/Window/Geometry.h"

namespace Platform {

// The mouse pointer, in screen coordinates.
Point GetCursorPosition();
void SetCursorPosition(Point position);

/// Keeps the pointer inside a rectangle; null sets it free. In a box of a few pixels the pointer stands still and the
/// mouse's own movement goes on arriving as WM_INPUT.
void ClipCursor(const Rect* area);

/// Raises or lowers the display count and returns it; the pointer is visible while the count is 0 or more.
int ShowCursor(bool show);

enum class CursorShape { Arrow, TextInput, ResizeAll, ResizeNS, ResizeEW, ResizeNESW, ResizeNWSE, Hand, NotAllowed };
void SetCursorShape(CursorShape shape);

} // namespace Platform
