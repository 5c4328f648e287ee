#pragma once

#include "Combat/WeaponSystem.h"

#include <limits>

/// A single shell that flies by itself, for the guns of ground units and for probes. It flies exactly like the shells
/// of a weapon set.
struct WeaponSystem::Shell {
    DirectX::XMFLOAT3 Position, Velocity;
    float Age = 0;      ///< Seconds.
    float Distance = 0; ///< Metres flown.
    bool Alive = true;
    int Number = 0; ///< Tells it apart from the gun's other shells.

    /// Flies on for dt seconds and gives what it struck; then, or at the end of its range, it isn't alive any more.
    std::optional<Hit> Step(const WeaponDef& weapon, float dt, const ShotWorld& world);
};

/// The ground under every map, for shots that fall from one point to another.
std::optional<Hit> HitGround(const DirectX::XMFLOAT3& origin, const DirectX::XMFLOAT3& direction, float distance);

/// Hurts every target near a blast but the one that was struck.
void ApplyShotBlast(const DirectX::XMFLOAT3& centre, const WeaponDef& weapon, float damageScale, const ShotWorld& world,
                    int struckId);

/// A file may name a type that doesn't exist: that hurts like a plain shell.
inline DamageType DamageTypeOf(const WeaponDef& weapon) {
    return weapon.DamageType >= 0 && weapon.DamageType <= 3 ? static_cast<DamageType>(weapon.DamageType)
                                                            : DamageType::Ballistic;
}

inline constexpr float kShellLifetime = 600; ///< Seconds.

/// Metres of flight after which a shell is gone: half as far again as its weapon's range. What is thrown as far as it
/// can go always comes down.
inline float FlightPath(const WeaponDef& weapon) {
    return weapon.Thrown ? std::numeric_limits<float>::infinity() : 1.5f * weapon.Range;
}
