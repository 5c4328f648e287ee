#pragma once

#include "Checks/MechFixtures.h"

#include "Combat/WeaponSystem.h"
#include "Mech/MechPower.h"

#include <array>
#include <vector>

/// A mech that fires one gun from its right arm over open ground, at the cost of its heat.
struct GunStand {
    GunStand(const MechClass& mechClass, const WeaponDef& gun);
    GunStand(const GunStand&) = delete;
    /// One step; gives the shots fired.
    int Step(bool trigger);

    MechController Mech;
    MechHeat Heat;
    WeaponSystem Weapons;
};

/// A mech at the origin that fires at another one 100 m ahead, and what came of it.
struct Duel {
    Duel(const MechClass& mechClass, std::vector<WeaponMount> mounts);
    Duel(const Duel&) = delete;

    /// Moves the shooter, then its weapons.
    void Step(const WeaponTriggers& triggers = {}, bool onTarget = true);
    /// Pulls the trigger of the first group for one step and goes on for the rest of the time.
    void Shoot(float seconds = 1.5f);

    MechController Shooter;
    std::array<SectionBox, 9> ShooterBoxes;
    MechPower Power;
    WeaponSystem Weapons;
    ShotWorld World;

    TargetMech Target;
    MechHealth TargetHealth;
    MechHeat TargetHeat;

    int Shots = 0;
    Hit LastHit;
    float LastDamage = 0, Damage = 0;

private:
    void TakeShot(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon);

    float m_DamageScale = 1; ///< Of the last shot.
};
