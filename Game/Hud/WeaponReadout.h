#pragma once

#include "Combat/WeaponState.h"

#include <string_view>
#include <vector>

struct ScreenReadouts;

/// One weapon as the HUD's list and the cockpit's weapons display show it.
struct WeaponReadout {
    const WeaponMount& Mount;
    WeaponState State = WeaponState::Ready;

    bool IsDestroyed() const { return State == WeaponState::Destroyed; }
    /// Its trigger does something now.
    bool IsUsable() const;
    std::string_view StateName() const { return WeaponStateName(State); }
    /// Of the theme.
    const char* StateColor() const;
};
/// Whether a gun has a quarter of its rounds left, or only its last magazine.
bool IsLowOnRounds(const WeaponMount& mount);
/// The player's weapons in the order of their mounts.
std::vector<WeaponReadout> ReadWeapons(const ScreenReadouts& readouts);
