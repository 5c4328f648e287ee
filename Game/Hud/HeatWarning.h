#pragma once

#include "UI/DrawList.h"

#include <span>

namespace Engine::UI {
struct Context;
class TextCache;
} // namespace Engine::UI
class MechHeat;

/// Tells how hot the player's reactor is, once that matters. The clock drives its pulse, in seconds. The context has
/// the HUD's scale and opacity. It gives way to panels, and gives its own place.
Engine::UI::Rect DrawHeatWarning(const MechHeat& heat, float clock, std::span<const Engine::UI::Rect> panels,
                                 Engine::UI::Context& context, Engine::UI::TextCache& texts);
