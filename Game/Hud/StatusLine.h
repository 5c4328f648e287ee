#pragma once

#include <string_view>

namespace Engine::UI {
struct Context;
class TextCache;
} // namespace Engine::UI

/// Shows what has just happened, in one line high in the middle of the picture.
void DrawStatusLine(std::string_view text, Engine::UI::Context& context, Engine::UI::TextCache& texts);
