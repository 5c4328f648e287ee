#pragma once

#include "UI/DrawList.h"

#include <optional>
#include <span>
#include <string>

namespace Engine::UI {
struct PaintContext;
class TextCache;
} // namespace Engine::UI
class MechHeat;

/// How hot the player's reactor is, once that matters. The clock drives its pulse, in seconds.
struct HeatWarning {
    std::string Text;
    Engine::Color Color;
};
std::optional<HeatWarning> ReadHeatWarning(const MechHeat& heat, float clock, const Engine::UI::PaintContext& context);

/// Draws it over the view. The context has the HUD's scale and opacity. It gives way to panels, and gives its own
/// place.
Engine::UI::Rect DrawHeatWarning(const MechHeat& heat, float clock, std::span<const Engine::UI::Rect> panels,
                                 Engine::UI::PaintContext& context, Engine::UI::TextCache& texts);
