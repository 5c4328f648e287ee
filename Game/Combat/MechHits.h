#pragma once

#include "Combat/HitMarkers.h"
#include "Combat/TargetDummies.h"

#include "Mech/Hit.h"
#include "Mech/HitLog.h"
#include "Mech/WeaponDef.h"

#include <string>
#include <string_view>

class MechController;
class MechHeat;
class WeaponSystem;

// What a hit does to a mech, and how the player learns of it.

/// A hit as it reaches a mech. A beam or a blast deals its damage in shares; FullDamage then is the whole of it.
struct IncomingHit {
    const Hit& Where;
    float Damage = 0;
    DamageType Type = DamageType::Ballistic;
    float FullDamage = 0;              ///< 0: this isn't a share.
    const WeaponDef* Weapon = nullptr; ///< None for test shots.
    int Attacker = -1;
    std::string_view Faction; ///< Of an attacker who isn't on the player's side.
    DirectX::XMFLOAT3 From;   ///< Where the attacker stands.
    float SurpriseFactor = 1; ///< Of the damage to somebody who never noticed the attacker.

    bool Burns() const { return Weapon && Weapon->Burns(); }
    /// Shares make no messages of their own.
    bool IsWhole() const { return Damage >= WholeDamage(); }
    /// Of the shot that this is a share of, or 0.
    float WholeDamage() const { return FullDamage > 0 || !Burns() ? FullDamage : Weapon->Damage; }
};

/// Applies a hit through the mech's shields to its armour, structure, heat and balance.
DamageResult TakeHit(MechController& mech, MechHealth& health, MechHeat& heat, WeaponSystem* shields,
                     const IncomingHit& hit);

/// As new: armour, structure, heat, coolant, shields and magazines.
void RepairMech(const MechClass& mechClass, MechHealth& health, MechHeat& heat, WeaponSystem& weapons);

/// What the player's sight tells of a hit on a mech.
LandedHit DescribeLanded(const IncomingHit& hit, const DamageResult& result);

/// Logs what a hit took from the player.
void LogPlayerHit(const IncomingHit& hit, const DamageResult& result);

/// The proving ground's books.
struct RangeRecord {
    HitLog Log;
    float Clock = 0; ///< Seconds.
};

/// What the game shows of a hit on a dummy.
struct DummyHitReport {
    DamageResult Result;
    std::string Status; ///< "Cannon hit dummy 2: Center torso (front)"
};
/// Applies a player's hit to a dummy, books and logs it. A beam's shares are only logged when they destroy something.
DummyHitReport HitDummy(TargetDummy& dummy, const IncomingHit& hit, const DirectX::XMFLOAT3& player,
                        RangeRecord& range);

/// A shot of the nearest living dummy at the player, for tests of the player's armour.
std::optional<Hit> CastTestShot(const TargetDummies& dummies, const HitTarget& player,
                                const DirectX::XMFLOAT3& playerPosition, const Engine::CollisionWorld* world,
                                DirectX::XMFLOAT3* muzzle = nullptr);
