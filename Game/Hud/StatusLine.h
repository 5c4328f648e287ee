#pragma once

#include <string_view>

namespace Engine::UI {
struct Context;
class TextCache;
} // namespace Engine::UI

/// Shows what has just happened, in the middle of the picture. The height is a share of the picture's, from its top.
void DrawStatusLine(std::string_view text, float height, Engine::UI::Context& context, Engine::UI::TextCache& texts);
