#pragma once

#include "Mech/Hit.h"
#include "Mech/WeaponDef.h"

#include <optional>

struct MechState;

// What blades, claws and shields share: swings, blocks, knockback and the shield bash.

/// The shields of a mech as a hit meets them. The weapon set is one.
class ShieldSet {
public:
    virtual ~ShieldSet() = default;
    /// Takes the shields' part of a hit. Returns the damage left and what the shields took.
    virtual float AbsorbWithShields(const Hit& hit, float damage, DamageType type, float torsoHeading,
                                    const MechHealth* health, float* taken) = 0;
};

/// The arm's angle from the torso heading at a moment of a swing, in degrees.
float SwingAngle(const WeaponDef& weapon, int bodyPoint, SwingPhase phase, float timeLeft);

/// The first thing that a blade of this reach meets on its way from one heading to another. A positive pitch aims down.
std::optional<Hit> MeleeSweep(const DirectX::XMFLOAT3& origin, float fromHeading, float toHeading, float pitch,
                              float reach, const ShotWorld& world);

/// Whether a swing of the weapon at this body point would meet a target now.
bool MeleeTargetInReach(const MechState& mech, int bodyPoint, const WeaponDef& weapon, const ShotWorld& world);

/// Whether a raised shield at the body point stands in the hit's way.
bool ShieldCovers(const WeaponDef& shield, int bodyPoint, const Hit& hit, float torsoHeading);

/// Applies any hit to a mech: shields first, then the open hatch, then armour and structure. A beam's share kills
/// through the hatch when the whole beam would.
DamageResult ApplyMeleeHit(MechHealth& health, ShieldSet* shields, const Hit& hit, float damage, DamageType type,
                           float torsoHeading, const MechState* target, float fullDamage = 0);

/// The heat that a hit puts into its target.
float HitHeat(const DamageResult& result, float damage, const WeaponDef& weapon);
/// How far a melee hit pushes a mech of this mass, in metres.
float KnockbackAmount(const WeaponDef& weapon, float targetMass);

/// What a mech charging along the direction runs its shield into within the reach.
std::optional<Hit> ShieldBash(const MechState& controller, float directionX, float directionZ, float extraReach,
                              const ShotWorld& world);
float BashDamage(const WeaponDef& shield, float closingSpeed, float ownMass, float targetMass);
/// The shield as the melee weapon that its bash is.
WeaponDef BashWeapon(const WeaponDef& shield);
