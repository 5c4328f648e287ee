#include "Menus/MenuNames.h"

#include "Core/NameTable.h"

#include <algorithm>
#include <cmath>

int ParseOptionsTab(std::string_view name) {
    constexpr std::string_view kTabs[] = {"game", "gameplay",      "controls", "keybindings", "controller", "camera",
                                          "hud",  "accessibility", "audio",    "display",     "graphics",   "ai"};
    return Engine::FindName<int>(kTabs, name).value_or(-1);
}

int ParseHangarTab(std::string_view name) {
    constexpr std::string_view kTabs[] = {"mechs", "loadout", "armour", "paint", "pilot", "motions"};
    if (const std::optional<int> tab = Engine::FindName<int>(kTabs, name)) return *tab;
    if (Engine::EqualsIgnoringCase(name, "mech") || Engine::EqualsIgnoringCase(name, "select")) return 0;
    return Engine::EqualsIgnoringCase(name, "armor") ? 2 : -1;
}

std::optional<int> ParsePadStyle(std::string_view text) {
    constexpr std::string_view kStyles[] = {"xbox", "playstation", "generic"};
    return Engine::FindName<int>(kStyles, text);
}

HangarView ClampHangarView(HangarView view) {
    const auto finite = [](float value, float otherwise) { return std::isfinite(value) ? value : otherwise; };
    return {std::remainder(finite(view.Yaw, 0), 360.0f), std::clamp(finite(view.Pitch, 0), -10.0f, 70.0f),
            std::clamp(finite(view.Zoom, 1), 0.6f, 1.6f)};
}
