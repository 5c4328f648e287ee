#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

#include "Combat/WeaponState.h"
#include "Combat/WeaponSystem.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"

#include <span>
#include <vector>

// What the melee checks share: a mech that swings a blade, and one that carries shields.

/// Measured against expected values, as all melee checks print them.
inline void CheckMelee(Checker& checker, std::string_view label, float measured, float expected) {
    CheckExpected(checker, label, measured, expected, 0.01f);
}

/// A mech that swings one blade at the targets around it, and what came of it.
struct BladeRig {
    /// The targets must outlive the rig.
    BladeRig(const MechState& mech, const WeaponDef& blade, std::span<const HitTarget> targets = {},
             int slot = MechSection::RightArm);
    BladeRig(const BladeRig&) = delete;

    void Step(bool trigger = false);
    /// Pulls the trigger for one step and waits until the blade is back.
    void Swing();
    WeaponState State() const;

    MechController Mech;
    const MechHealth* Health = nullptr;
    MechHeat Heat;
    MechPower Power;
    WeaponSystem Weapons;
    ShotWorld World;
    HitHandler OnHit; ///< Told after the record below is made.

    int Swings = 0, Hits = 0, LevelHits = 0;
    Hit LastHit;
    float Damage = 0;
    DamageType Type = DamageType::Ballistic;
    WeaponDef HitWeapon;
};

/// A mech at the origin that looks along +z and carries shields.
struct ShieldRig {
    ShieldRig(const MechClass& mechClass, std::vector<WeaponMount> mounts);
    ShieldRig(const ShieldRig&) = delete;

    void Step(const WeaponTriggers& triggers = {});
    void StepFor(float seconds);
    /// Holds the shields up for so long, and on.
    void Raise(float seconds);
    WeaponState State(std::size_t mount = 0) const;

    DamageResult Take(const Hit& hit, float damage, DamageType type = DamageType::Ballistic);
    /// A hit that comes from a bearing off the torso.
    DamageResult TakeFrom(float bearing, int section, float damage, DamageType type = DamageType::Ballistic);

    MechController Mech;
    MechHealth Health;
    WeaponSystem Weapons;
};

// MeleeHitChecks.cpp: where a blade strikes and what that does.
void CheckStrikes(Checker& checker, const MechClass& mechClass, const WeaponDef& blade);
void CheckMeleePower(Checker& checker, const MechClass& mechClass, const WeaponDef& blade);
void CheckHitEffects(Checker& checker, const MechClass& mechClass, const WeaponDef& blade);

// ShieldChecks.cpp and ShieldBashChecks.cpp.
void CheckShields(Checker& checker, const MechClass& mechClass, const WeaponDef& blade, const WeaponDef& shield,
                  const WeaponDef& shoulderShield, const WeaponDef& laser);
void CheckShieldBash(Checker& checker, const MechClass& mechClass, const WeaponDef& shield,
                     const WeaponDef& shoulderShield);
