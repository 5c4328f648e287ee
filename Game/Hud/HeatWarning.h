#pragma once

#include "UI/DrawList.h"

namespace Engine::UI {
struct Context;
class TextCache;
} // namespace Engine::UI
class MechHeat;

/// Tells how hot the player's reactor is, once that matters. The clock drives its pulse, in seconds. The context has
/// the HUD's scale and opacity. Gives the place that it took.
Engine::UI::Rect DrawHeatWarning(const MechHeat& heat, float clock, Engine::UI::Context& context,
                                 Engine::UI::TextCache& texts);
