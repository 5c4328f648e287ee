#pragma once

#include <optional>

class WeaponSystem;

/// What the pad's motors do.
struct PadRumble {
    float Low = 0, High = 0; ///< 0..1.
    float Seconds = 0;
};
std::optional<PadRumble> WeaponRumble(const WeaponSystem& weapons);
