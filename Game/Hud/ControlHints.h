#pragma once

#include <string_view>

namespace Engine {
class InputSystem;
namespace UI {
class Theme;
}
} // namespace Engine

/// Lists the keys of the player's main actions for a mech class in a small window.
void DrawControlHints(const Engine::InputSystem& input, const Engine::UI::Theme& theme, std::string_view mechClass,
                      bool mouseCaptured);
