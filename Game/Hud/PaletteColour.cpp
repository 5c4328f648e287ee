/*
 * Replaces certain HUD colours, found by name, when one of the two special palettes is chosen.
 */
#include "Hud/PaletteColour.h"

#include <algorithm>

std::optional<Engine::Color> PaletteOverride(int palette, std::string_view name) {
    struct Entry {
        std::string_view Name;
        Engine::Color Colors[2]; ///< Of the palettes 1 and 2.
    };
    // Friends and enemies never fall on two hues that look alike.
    static constexpr Entry kEntries[] = {
        {"enemy", {{0.902f, 0.624f, 0, 1}, {0.902f, 0.098f, 0.294f, 1}}},
        {"friendly", {{0.337f, 0.706f, 0.914f, 1}, {0, 0.722f, 0.761f, 1}}},
        {"good", {{0.337f, 0.706f, 0.914f, 1}, {0, 0.722f, 0.761f, 1}}},
        {"warn", {{0.941f, 0.894f, 0.259f, 1}, {1, 0.549f, 0.62f, 1}}},
        {"danger", {{0.835f, 0.369f, 0, 1}, {0.78f, 0, 0.141f, 1}}},
        {"accent", {{0.902f, 0.624f, 0, 1}, {0.902f, 0.098f, 0.294f, 1}}},
    };
    // Palettes 1 and 2 pick columns 0 and 1 below; for any other number the caller keeps its own
    // colour.
    if (palette < 1 || palette > 2) return std::nullopt;
    const auto entry = std::ranges::find(kEntries, name, &Entry::Name);
    // The name must match exactly. An unlisted one, such as "text", also gives nothing, so it
    // looks the same in every palette.
    return entry == std::end(kEntries) ? std::nullopt : std::optional(entry->Colors[palette - 1]);
}
