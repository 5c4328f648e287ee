#pragma once

#include <algorithm>

// The sides of a mech as the HUD writes them. The weaker a side's armour, the more its colour warns.

/// "FRONT", "SIDE" or "REAR"
inline const char* FacingWord(int facing) {
    constexpr const char* kWords[] = {"FRONT", "SIDE", "REAR"};
    return kWords[std::clamp(facing, 0, 2)];
}
inline const char* FacingColor(int facing) {
    constexpr const char* kColors[] = {"good", "warn", "danger"};
    return facing >= 0 && facing < 3 ? kColors[facing] : "text";
}
