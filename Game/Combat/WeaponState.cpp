/*
 * Boils the many fields of a mount down to one state and its name for display. WeaponStateOf first
 * rules out a lost section, then asks the function for the weapon's kind. Each of those checks its
 * conditions in order of precedence, and the first that holds wins, so reordering the checks
 * changes what is shown.
 */
#include "Combat/WeaponState.h"

#include "Combat/WeaponSystem.h"

#include "Mech/Melee.h"

#include <iterator>

namespace {

using enum WeaponState;

WeaponState ShieldState(const WeaponMount& mount, bool shutDown) {
    // A broken shield says so even while it is up or being raised.
    if (!(mount.ShieldHealth > 0)) return Broken;
    if (mount.Raised >= 1) return Up;
    if (mount.Raised <= 0 && !mount.RaiseHeld) return Down;
    return mount.RaiseHeld && !shutDown ? Raising : Lowering;
}

WeaponState BladeState(const WeaponMount& mount, bool shutDown) {
    if (shutDown) return ShutDown;
    // The phase comes before heat and blocking, because those keep a swing from starting but don't
    // stop one under way.
    switch (mount.Phase) {
    case SwingPhase::WindUp:
        return WindingUp;
    case SwingPhase::Strike:
        return Striking;
    case SwingPhase::Recovery:
        return Recovering;
    case SwingPhase::Idle:
        break;
    }
    if (mount.HeatLocked) return TooHot;
    if (mount.Blocked) return Blocked;
    if (mount.Cooldown > 0) return Reloading;
    return mount.TargetInReach ? InReach : Ready;
}

WeaponState GunState(const WeaponMount& mount, bool shutDown) {
    if (shutDown) return ShutDown;
    if (mount.BeamLeft > 0) return Firing;
    // Spent ammunition is reported ahead of heat, blocking and cooldown, which may hold at the
    // same time.
    if (mount.Def.Ammo > 0 && mount.AmmoLeft <= 0) return Empty;
    // Nobody reloads it before the pilot asks.
    if (mount.Def.Magazine > 0 && mount.Loaded <= 0 && !WeaponSystem::IsReloading(mount)) return Empty;
    if (mount.HeatLocked) return TooHot;
    if (mount.Blocked) return Blocked;
    if (mount.Def.SpinUpSeconds > 0 && mount.Spinning) return mount.Spin < 1 ? SpinningUp : Firing;
    return mount.Cooldown > 0 ? Reloading : Ready;
}

} // namespace

std::string_view WeaponStateName(WeaponState state) {
    // In the order of the enumerators, which serve as indices; a new state needs its name at the
    // same place. A negative number turns into a huge index and gives the empty name.
    constexpr std::string_view kNames[] = {
        "destroyed", "shut down",  "firing",   "empty", "too hot", "blocked", "reloading", "ready",  "winding up",
        "striking",  "recovering", "in reach", "up",    "down",    "raising", "lowering",  "broken", "spinning up"};
    const auto index = static_cast<std::size_t>(state);
    return index < std::size(kNames) ? kNames[index] : std::string_view{};
}

WeaponState WeaponStateOf(const WeaponMount& mount, const MechHealth* health, bool shutDown) {
    const bool isOnSection = mount.Slot >= 0 && mount.Slot < MechSection::Count;
    if (health && isOnSection && health->Structure[static_cast<std::size_t>(mount.Slot)] <= 0) return Destroyed;
    switch (mount.Def.Use()) {
    case WeaponUse::Shield:
        return ShieldState(mount, shutDown);
    case WeaponUse::Blade:
        return BladeState(mount, shutDown);
    case WeaponUse::Gun:
    case WeaponUse::None:
        break;
    }
    return GunState(mount, shutDown);
}
