#pragma once

#include "Hud/HudPalette.h"
#include "Hud/HudStyle.h"

#include "UI/PaintContext.h"

#include <optional>
#include <string_view>

/// A colour of the HUD by its name in the theme, as the player's palette has it.
inline Engine::Color PaletteColour(const Engine::UI::PaintContext& context, std::string_view name, float alpha = 1) {
    const std::optional<Engine::Color> override = PaletteOverride(GetHudStyle().Palette, name);
    return (override ? *override : context.Theme.ColorOrWhite(name)).WithAlpha(alpha);
}
