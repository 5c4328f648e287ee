/*
 * Pairs each mount with its present state and answers what the displays ask of it: usable or not,
 * which colour, low on rounds.
 */
#include "Hud/WeaponReadout.h"

#include "Hud/ScreenReadouts.h"
#include "Mech/MechHeat.h"
#include "Mech/MechState.h"

bool WeaponReadout::IsUsable() const {
    return State == WeaponState::Ready || State == WeaponState::InReach || State == WeaponState::Up;
}

// There is no default case, so a compiler can warn of a state not listed; such a state would show
// as danger.
const char* WeaponReadout::StateColor() const {
    switch (State) {
    case WeaponState::Ready:
    case WeaponState::InReach:
    case WeaponState::Up:
        return "good";
    case WeaponState::Reloading:
    case WeaponState::Recovering:
    case WeaponState::Raising:
    case WeaponState::Lowering:
        return "textDim";
    case WeaponState::Firing:
    case WeaponState::WindingUp:
    case WeaponState::Striking:
    case WeaponState::SpinningUp:
        return "accent";
    case WeaponState::TooHot:
        return "warn";
    case WeaponState::Destroyed:
        return "textMuted";
    case WeaponState::ShutDown:
    case WeaponState::Empty:
    case WeaponState::Blocked:
    case WeaponState::Down:
    case WeaponState::Broken:
        break;
    }
    return "danger";
}

bool IsLowOnRounds(const WeaponMount& mount) {
    const WeaponDef& weapon = mount.Def;
    // Weapons without a stock of rounds are never low.
    if (weapon.Ammo <= 0) return false;
    // Multiplying avoids the rounding of a division, and 4LL avoids overflow. Of 10 rounds, 2 are
    // low (8 <= 10) but 3 are not (12 > 10).
    return (weapon.Magazine > 0 && mount.AmmoLeft <= weapon.Magazine) || mount.AmmoLeft * 4LL <= weapon.Ammo;
}

// The results refer to the mounts, which must outlive them. Missing heat or mech records do not
// count as shut down.
std::vector<WeaponReadout> ReadWeapons(const ScreenReadouts& readouts) {
    const bool shutDown = (readouts.Heat && !readouts.Heat->IsRunning()) ||
                          (readouts.Mech && readouts.Mech->Stance == MechStance::PoweredDown);
    std::vector<WeaponReadout> weapons;
    weapons.reserve(readouts.Mounts.size());
    for (const WeaponMount& mount : readouts.Mounts)
        weapons.push_back({mount, WeaponStateOf(mount, readouts.Health, shutDown)});
    return weapons;
}
