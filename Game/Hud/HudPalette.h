#pragma once

#include "Core/NameTable.h"
#include "UI/Color.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>

/// The HUD's colour palettes, by their names in settings and on the command line: the standard one and two that
/// colour-blind players can tell apart.
inline constexpr std::array<std::string_view, 3> kHudPaletteNames{"standard", "red-green", "blue-yellow"};

inline std::string_view HudPaletteName(int index) {
    return kHudPaletteNames[static_cast<std::size_t>(std::clamp(index, 0, 2))];
}
/// In any letter case.
inline std::optional<int> ParseHudPalette(std::string_view text) {
    return Engine::FindName<int>(kHudPaletteNames, text);
}

/// For the options: "Red-green safe (deuteranopia, protanopia)".
std::string_view HudPaletteLabel(int index);
/// The colour that a palette puts in place of the theme's of this name; nothing where the theme's own holds.
std::optional<Engine::Color> PaletteOverride(int palette, std::string_view name);
