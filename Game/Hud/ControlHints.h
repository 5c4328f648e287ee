#pragma once

#include "UI/DrawList.h"

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Engine {
class InputSystem;
namespace UI {
struct PaintContext;
}
} // namespace Engine

/// Actions with what they do, in their order.
using KeyHints = std::vector<std::pair<std::string, std::string>>;

/// Prints one line of hints into a panel of notes, and goes on below where it gets too long.
void DrawKeyHints(const Engine::InputSystem& input, const KeyHints& hints);

/// Lists the keys of the player's main actions for a mech class in a small window, and gives its place. On a closed
/// cockpit's wall it leaves lamps and screens free.
Engine::UI::Rect DrawControlHints(const Engine::InputSystem& input, const Engine::UI::PaintContext& context,
                                  std::string_view mechClass, bool mouseCaptured, bool onWall);
