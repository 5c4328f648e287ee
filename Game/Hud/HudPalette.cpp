/*
 * Looks up replacement colours by name for the two colour-blind palettes, and the options' label
 * for each palette. Palette 0, and names without a row in the table, give nothing, which leaves
 * the theme's colour standing.
 */
#include "Hud/HudPalette.h"

namespace {

struct PaletteColor {
    std::string_view Name;
    Engine::Color RedGreen, BlueYellow;
};

// Friends and enemies never fall on two hues that look alike.
constexpr PaletteColor kColors[] = {
    {"enemy", {0.902f, 0.624f, 0, 1}, {0.902f, 0.098f, 0.294f, 1}},
    {"friendly", {0.337f, 0.706f, 0.914f, 1}, {0, 0.722f, 0.761f, 1}},
    {"good", {0.337f, 0.706f, 0.914f, 1}, {0, 0.722f, 0.761f, 1}},
    {"warn", {0.941f, 0.894f, 0.259f, 1}, {1, 0.549f, 0.62f, 1}},
    {"danger", {0.835f, 0.369f, 0, 1}, {0.78f, 0, 0.141f, 1}},
    {"accent", {0.902f, 0.624f, 0, 1}, {0.902f, 0.098f, 0.294f, 1}},
};

} // namespace

std::string_view HudPaletteLabel(int index) {
    constexpr std::string_view kLabels[] = {"Standard", "Red-green safe (deuteranopia, protanopia)",
                                            "Blue-yellow safe (tritanopia)"};
    // Clamped, so an index of 7 reads the last label and not past the array.
    return kLabels[std::clamp(index, 0, 2)];
}

std::optional<Engine::Color> PaletteOverride(int palette, std::string_view name) {
    if (palette != 1 && palette != 2) return std::nullopt;
    // The first match wins, so a name should have one row.
    for (const PaletteColor& color : kColors)
        if (color.Name == name) return palette == 1 ? color.RedGreen : color.BlueYellow;
    return std::nullopt;
}
