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
struct ScreenReadouts;

/// Actions with what they do, in their order.
using KeyHints = std::vector<std::pair<std::string, std::string>>;

/// The actions that help the pilot most as things stand, for whoever doesn't know the keys yet.
std::vector<std::string_view> FindTimelyActions(const ScreenReadouts& readouts);

/// Prints one line of hints into a panel of notes, and goes on below where it gets too long. Timely ones stand out.
void DrawKeyHints(const Engine::InputSystem& input, const Engine::UI::PaintContext& context, const KeyHints& hints,
                  const std::vector<std::string_view>& timely);

/// Lists the keys of the player's main actions for a mech class in a small window, and gives its place.
Engine::UI::Rect DrawControlHints(const Engine::InputSystem& input, const Engine::UI::PaintContext& context,
                                  std::string_view mechClass, const std::vector<std::string_view>& timely,
                                  bool mouseCaptured);
