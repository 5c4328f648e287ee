#pragma once

#include "Mech/MechHealth.h"
#include "Mech/WeaponMount.h"

#include <cstdint>
#include <string_view>

/// What the weapon lists say of a mount.
enum class WeaponState : std::int32_t {
    Destroyed,
    ShutDown,
    Firing,
    Empty,
    TooHot,
    Blocked,
    Reloading,
    Ready,
    WindingUp,
    Striking,
    Recovering,
    InReach,
    Up, // this and the next four: shields
    Down,
    Raising,
    Lowering,
    Broken,
    SpinningUp,
};

/// "too hot"; empty for other numbers.
std::string_view WeaponStateName(WeaponState state);

/// Without a health no section counts as lost. A mech is shut down while its reactor doesn't run.
WeaponState WeaponStateOf(const WeaponMount& mount, const MechHealth* health, bool shutDown);
