#pragma once

#include <string_view>

namespace Engine {
class InputSystem;
}

/// Lists the keys of the player's main actions for a mech class in a small window.
void DrawControlHints(const Engine::InputSystem& input, std::string_view mechClass, bool showHints, bool mouseCaptured);
