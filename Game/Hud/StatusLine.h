#pragma once

#include "UI/DrawList.h"

#include <string_view>

namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI

/// Shows what has just happened, in the middle of the picture, from `top` on and no wider than `width`, in pixels.
/// Gives the place that it took.
Engine::UI::Rect DrawStatusLine(std::string_view text, float top, float width, Engine::UI::PaintContext& context,
                                Engine::UI::TextCache& texts);
