#pragma once

#include "Core/Json.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// What a weapon is. A new kind needs a row in TraitsOf() and, if it shoots in a way of its own, a case where
/// WeaponSystem fires; the compiler names both. Files may hold other numbers: such a weapon does nothing.
enum class WeaponKind : std::int32_t { Beam, Shell, Melee, Shield };

/// How a mech uses a weapon, which is all that most rules, sounds and displays ask.
enum class WeaponUse { None, Gun, Blade, Shield };

struct WeaponTraits {
    WeaponUse Use = WeaponUse::None;
    std::string_view Word = "?";               ///< What the hangar calls it.
    std::string_view FireSound = "CannonFire"; ///< For weapons that bring no sound of their own.
    bool Burns = false;                        ///< See WeaponDef::Burns().
};

WeaponTraits TraitsOf(WeaponKind kind);

/// One weapon as read from Assets/Weapons/<name>.json. The fields are named and ordered by their keys; seconds, metres
/// and degrees.
struct WeaponDef {
    std::string Name = "Weapon"; ///< Shown, and the stem of its sounds.
    WeaponKind Kind = WeaponKind::Shell;
    int DamageType = 0; ///< A ::DamageType.
    float Damage = 100;
    float CooldownSeconds = 4;
    float Range = 1000;
    float HeatPerShot = 10;
    int Ammo = 0; ///< 0: unlimited.
    float BeamSeconds = 1;
    float ShellSpeed = 600;
    float Gravity = 9.81f;
    float BaseSpread = 0;
    float RecoilDegrees = 0;
    float RecoilSeconds = 0;
    int Magazine = 0; ///< 0: none.
    float ReloadSeconds = 0;
    float ManualReloadSeconds = 0;
    float LastReloadSeconds = 0;
    float BracedSpread = 0;
    float BlastRadius = 0;
    float BlastDamage = 0;
    bool Thrown = false; ///< Lobbed in an arc.
    bool OwnMagazines = false;
    float SpinUpSeconds = 0;
    float SpinDownSeconds = 1;
    float SpinHeat = 0;
    float SustainedHeatGrowth = 0;
    float SustainedHeatMax = 1.5f;
    float Mass = 0;
    int Slots = 1;

    // Melee.
    float Reach = 0;
    float Arc = 90;
    float WindUpSeconds = 0.3f;
    float StrikeSeconds = 0.25f;
    float RecoverySeconds = 0.5f;
    float HitHeat = 0; ///< Put into the mech that is hit.
    float Knockback = 0;
    bool ShowBlade = true;

    // Shields.
    float ShieldArmor = 0;
    float BlockArc = 120;
    float BlockOffset = 0;
    bool Passive = false; ///< Always up.
    float RaiseSeconds = 0.4f;
    bool CoversLegs = false;
    bool SideOnly = false;
    float BashDamage = 0;
    float BashRefSpeed = 16;
    float BashMinSpeed = 6;
    float BashKnockback = 0;
    float BashStaggerSeconds = 0;
    float BashRecoverySeconds = 0.35f;
    float BashMissRecovery = 0.25f;
    float BashHeat = 0;
    float BashSelfShieldShare = 0;
    float HitStagger = 0; ///< Seconds of stagger that a hit inflicts.

    bool Is(WeaponKind kind) const { return Kind == kind; }
    WeaponUse Use() const { return TraitsOf(Kind).Use; }
    bool IsGun() const { return Use() == WeaponUse::Gun; }
    /// Burns what it strikes, a share of the damage each frame, instead of hitting once.
    bool Burns() const { return TraitsOf(Kind).Burns; }
    /// Shots that need time to get there.
    bool FiresShells() const { return IsGun() && !Burns(); }
    /// Heat per second of continuous use.
    float HeatPerSecond() const;
    /// The factor of the heat per shot after so many seconds of sustained fire.
    float SustainedHeatFactor(float seconds) const;
};

/// Fills the fields whose keys are there with the right type.
void ParseWeaponDef(const Engine::JsonValue& object, WeaponDef& weapon);
/// Reads Assets/Weapons/<name>.json; a failure is logged and gives nothing.
std::optional<WeaponDef> LoadWeaponDef(std::string_view name);
