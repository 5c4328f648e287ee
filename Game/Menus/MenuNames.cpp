/*
 * Translates between names and page numbers, and keeps the hangar's view within bounds. A page's
 * number is its place in the table, so a table must keep the order of the tabs. Unknown names are
 * reported as -1 or as no value, while the way back clamps and so has a name for any number.
 */
#include "Menus/MenuNames.h"

#include "Core/NameTable.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

constexpr std::string_view kOptionsTabNames[] = {"game",       "gameplay", "controls", "keybindings",
                                                 "controller", "camera",   "hud",      "accessibility",
                                                 "audio",      "display",  "graphics", "ai"};
constexpr std::string_view kHangarTabNames[] = {"mechs", "loadout", "armour", "paint", "pilot", "motions"};

std::string_view NameOf(std::span<const std::string_view> names, int tab) {
    // With twelve names, -1 gives the first and 99 the last.
    return names[static_cast<std::size_t>(std::clamp(tab, 0, static_cast<int>(names.size()) - 1))];
}

} // namespace

int ParseOptionsTab(std::string_view name) {
    return Engine::FindName<int>(kOptionsTabNames, name).value_or(-1);
}

std::string_view OptionsTabName(int tab) {
    return NameOf(kOptionsTabNames, tab);
}

int ParseHangarTab(std::string_view name) {
    if (const std::optional<int> tab = Engine::FindName<int>(kHangarTabNames, name)) return *tab;
    // Further spellings for pages whose own names are "mechs" and "armour"; they must follow those
    // if the table is reordered.
    if (Engine::EqualsIgnoringCase(name, "mech") || Engine::EqualsIgnoringCase(name, "select")) return 0;
    return Engine::EqualsIgnoringCase(name, "armor") ? 2 : -1;
}

std::string_view HangarTabName(int tab) {
    return NameOf(kHangarTabNames, tab);
}

std::optional<int> ParsePadStyle(std::string_view text) {
    constexpr std::string_view kStyles[] = {"xbox", "playstation", "generic"};
    return Engine::FindName<int>(kStyles, text);
}

HangarView ClampHangarView(HangarView view) {
    // Clamping would let a NaN through, so anything not finite is replaced first.
    const auto finite = [](float value, float otherwise) { return std::isfinite(value) ? value : otherwise; };
    // The yaw wraps instead of stopping: 270 becomes -90. Pitch and zoom stop at their ends.
    return {std::remainder(finite(view.Yaw, 0), 360.0f), std::clamp(finite(view.Pitch, 0), -10.0f, 70.0f),
            std::clamp(finite(view.Zoom, 1), 0.6f, 1.6f)};
}
