#pragma once

#include "UI/Context.h"

#include <string_view>

/// A colour of the HUD by its name in the theme, as the player's palette has it.
inline Engine::Color PaletteColour(const Engine::UI::Context& context, std::string_view name, float alpha = 1) {
    return context.Theme.ColorOrWhite(name).WithAlpha(alpha);
}
