/*
 * Turns the Kyrell tuning into magazines, melee times, shield blocking and damage factors for a
 * mech's weapons. ApplyKyrellWeaponRules may run every frame: times and blocking are simply set
 * again, while the mounts are replaced only when a magazine differs from the tuning. The
 * comparison and the change share the same filter and the same calculation, so after a change they
 * agree and the guns aren't loaded again.
 */
#include "Combat/KyrellWeapons.h"

#include "Mech/GameLog.h"
#include "Mech/MechMath.h"

#include <algorithm>
#include <cmath>

namespace {

int AtLeastOne(float value) {
    // Rounds to the nearest whole number and never below 1: 2.4 gives 2, and 0.3 gives 1.
    return static_cast<int>(std::lround(Limit(value, 1, 1e6f)));
}

bool TakesMagazines(const WeaponMount& mount) {
    return mount.Def.FiresShells() && !mount.Def.Thrown && !mount.Def.OwnMagazines;
}

KyrellMagazine MagazineOf(const WeaponDef& weapon) {
    return {weapon.Magazine, weapon.Ammo, weapon.ReloadSeconds, weapon.ManualReloadSeconds, weapon.LastReloadSeconds};
}

} // namespace

KyrellMagazine KyrellMagazineFor(const WeaponDef& weapon, const KyrellLockTuning& tuning) {
    // Damage alone decides between cannon and autocannon values. The total includes the first
    // magazine: 5 rounds with 4 magazines make 20. An autocannon has one reload time for all three
    // cases.
    const bool heavy = weapon.Damage >= kHeavyDamage;
    KyrellMagazine magazine;
    magazine.Rounds = AtLeastOne(heavy ? tuning.CannonRounds : tuning.AutocannonRounds);
    magazine.Total = magazine.Rounds * AtLeastOne(heavy ? tuning.CannonMagazines : tuning.AutocannonMagazines);
    magazine.ReloadSeconds = std::max(0.1f, heavy ? tuning.CannonReloadSeconds : tuning.AutocannonReloadSeconds);
    magazine.ManualReloadSeconds = heavy ? std::max(0.1f, tuning.CannonManualReloadSeconds) : magazine.ReloadSeconds;
    magazine.LastReloadSeconds = heavy ? std::max(0.1f, tuning.CannonLastReloadSeconds) : magazine.ReloadSeconds;
    return magazine;
}

bool KyrellMagazinesDiffer(std::span<const WeaponMount> mounts, const KyrellLockTuning& tuning) {
    return std::ranges::any_of(mounts, [&](const WeaponMount& mount) {
        return TakesMagazines(mount) && MagazineOf(mount.Def) != KyrellMagazineFor(mount.Def, tuning);
    });
}

bool ApplyKyrellMagazines(std::span<WeaponMount> mounts, const KyrellLockTuning& tuning) {
    bool changed = false;
    for (WeaponMount& mount : mounts) {
        if (!TakesMagazines(mount)) continue;
        const KyrellMagazine magazine = KyrellMagazineFor(mount.Def, tuning);
        // Compared before the fields below are overwritten, else no change would ever be seen.
        changed |= MagazineOf(mount.Def) != magazine;
        mount.Def.Magazine = magazine.Rounds;
        mount.Def.Ammo = magazine.Total;
        mount.Def.ReloadSeconds = magazine.ReloadSeconds;
        mount.Def.ManualReloadSeconds = magazine.ManualReloadSeconds;
        mount.Def.LastReloadSeconds = magazine.LastReloadSeconds;
    }
    return changed;
}

KyrellMeleeTiming KyrellMeleeTimingFor(const KyrellLockTuning& tuning) {
    return {std::max(0.05f, tuning.LungeSeconds), std::max(0.05f, tuning.MeleeStrikeSeconds),
            std::max(0.05f, tuning.MeleeRecoverySeconds)};
}

std::optional<KyrellShieldBlock> KyrellShieldBlockFor(const KyrellLockTuning& tuning) {
    if (tuning.ShieldAutoBlock < 0.5f) return std::nullopt;
    return KyrellShieldBlock{tuning.ShieldBlockArcDegrees, tuning.ShieldBlockCenterDegrees};
}

float UndetectedDamageFactor(bool shooterDetected, const KyrellLockTuning& tuning) {
    // Floored at 1, so tuning can't make an unnoticed shot weaker.
    return shooterDetected ? 1.0f : std::max(1.0f, tuning.UndetectedDamageMultiplier);
}

void ApplyKyrellWeaponRules(WeaponSystem& weapons, const KyrellLockTuning& tuning) {
    weapons.MeleeTimes = KyrellMeleeTimingFor(tuning);
    weapons.AutoBlock = KyrellShieldBlockFor(tuning);
    // Without this check SetMounts would run every frame, and guns would be loaded anew each time.
    if (!KyrellMagazinesDiffer(weapons.Mounts, tuning)) return;
    // The change is made on a copy, so that the weapon set takes it in through SetMounts.
    std::vector<WeaponMount> mounts = weapons.Mounts;
    ApplyKyrellMagazines(mounts, tuning);
    weapons.SetMounts(std::move(mounts));
    LogGame("Kyrell magazines on the loadout: cannon {} x {}, autocannon {} x {}", tuning.CannonRounds,
            tuning.CannonMagazines, tuning.AutocannonRounds, tuning.AutocannonMagazines);
}

// The mounts keep the Kyrell magazines here; only times, blocking and spread go back.
void ClearKyrellWeaponRules(WeaponSystem& weapons) {
    weapons.MeleeTimes.reset();
    weapons.AutoBlock.reset();
    weapons.SpreadScale = 1;
}
