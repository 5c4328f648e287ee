#pragma once

#include "Combat/WeaponSystem.h"

#include "Controls/KyrellTuning.h"

// What the Kyrell control models change about a mech's weapons.

/// The magazines of one shell gun.
struct KyrellMagazine {
    int Rounds = 0; ///< In one magazine.
    int Total = 0;
    float ReloadSeconds = 0, ManualReloadSeconds = 0, LastReloadSeconds = 0;

    bool operator==(const KyrellMagazine&) const = default;
};
KyrellMagazine KyrellMagazineFor(const WeaponDef& weapon, const KyrellLockTuning& tuning);
bool KyrellMagazinesDiffer(std::span<const WeaponMount> mounts, const KyrellLockTuning& tuning);
/// True when any mount changed.
bool ApplyKyrellMagazines(std::span<WeaponMount> mounts, const KyrellLockTuning& tuning);

KyrellMeleeTiming KyrellMeleeTimingFor(const KyrellLockTuning& tuning);
/// Nothing when shields must be raised by hand.
std::optional<KyrellShieldBlock> KyrellShieldBlockFor(const KyrellLockTuning& tuning);
/// How much more a hit hurts whose shooter the target never noticed.
float UndetectedDamageFactor(bool shooterDetected, const KyrellLockTuning& tuning);

/// Puts a weapon set under the rules, every frame. Mounts whose magazines change are loaded anew, which is logged.
void ApplyKyrellWeaponRules(WeaponSystem& weapons, const KyrellLockTuning& tuning);
/// Takes the rules off again; the owner then sets the loadout's own mounts.
void ClearKyrellWeaponRules(WeaponSystem& weapons);
