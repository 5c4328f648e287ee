/*
 * Carries a hit from impact to report. TakeHit deals damage, heat and push to a mech; HitDummy
 * wraps it for the proving ground and adds a line in the range log and a status text. LogPlayerHit
 * and DescribeLanded only read a finished DamageResult, so they belong after TakeHit. CastTestShot
 * works at the other end: it finds a hit on the player but doesn't apply it.
 */
#include "Combat/MechHits.h"

#include "Combat/Targeting.h"
#include "Combat/WeaponSystem.h"

#include "Mech/GameLog.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include <algorithm>

using DirectX::XMFLOAT3;
using Engine::Log;
using Engine::operator-;

namespace {

// Without a weapon, the extra heat shrinks to the part that got past the shield. With ExtraHeat 8,
// Damage 10, FullDamage 40 and ShieldShare 0.5, 5 of 40 come through and 1 is added. Testing that
// something came through also keeps a zero reference out of the division.
float HeatOf(const IncomingHit& hit, const DamageResult& result) {
    if (hit.Weapon) return HitHeat(result, hit.Damage, *hit.Weapon);
    const float through = (1 - result.ShieldShare) * hit.Damage;
    const float reference = hit.FullDamage > 0 ? hit.FullDamage : hit.Damage;
    return result.ExtraHeat > 0 && through > 0 ? result.ExtraHeat * std::min(1.0f, through / reference) : 0.0f;
}

} // namespace

// Shields may be null, as HitDummy passes them. The heat depends on the damage result, so it comes
// second; a hit without a weapon gives no push.
DamageResult TakeHit(MechController& mech, MechHealth& health, MechHeat& heat, WeaponSystem* shields,
                     const IncomingHit& hit) {
    const DamageResult result = ApplyMeleeHit(health, shields, hit.Where, hit.Damage, hit.Type,
                                              mech.State().TorsoHeading, &mech.State(), hit.WholeDamage());
    heat.AddHeat(HeatOf(hit, result), HeatSource::Hits);
    if (hit.Weapon) mech.Knockback(hit.Where, *hit.Weapon);
    return result;
}

void RepairMech(const MechClass& mechClass, MechHealth& health, MechHeat& heat, WeaponSystem& weapons) {
    health.Reset(mechClass);
    heat.Reset(mechClass);
    // Shield health is kept on the mounts, so resetting MechHealth doesn't bring it back.
    for (WeaponMount& mount : weapons.Mounts) mount.ShieldHealth = mount.Def.ShieldArmor;
    weapons.RefillMagazines();
}

LandedHit DescribeLanded(const IncomingHit& hit, const DamageResult& result) {
    // Losing a section is enough for Destroyed, even if the mech itself still stands.
    return {hit.Where.Facing, result.SectionDestroyed || result.PilotKilled ? LandedHit::Destroyed : LandedHit::Struck,
            result.ArmourTaken + result.StructureTaken};
}

void LogPlayerHit(const IncomingHit& hit, const DamageResult& result) {
    if (result.ShieldAbsorbed > 0 && hit.IsWhole())
        LogGame("Your shield took {:.0f} ({:.0f}% of the hit)", result.ShieldAbsorbed, result.ShieldShare * 100);
    // A beam's share, say 2 of 40, isn't whole and stays silent unless it destroys a section.
    if (hit.IsWhole() || result.SectionDestroyed)
        LogGame("You were hit: {} ({}), armor -{:.0f}, structure -{:.0f}", SectionName(hit.Where.Section),
                FacingName(hit.Where.Facing), result.ArmourTaken, result.StructureTaken);
}

DummyHitReport HitDummy(TargetDummy& dummy, const IncomingHit& hit, const XMFLOAT3& player, RangeRecord& range) {
    // Built once, to lend a name to hits without a weapon. TakeHit still sees the null pointer in
    // the hit, so it gives no push.
    static const WeaponDef s_TestShot = [] {
        WeaponDef shot;
        shot.Name = "Test shot";
        return shot;
    }();
    const WeaponDef& weapon = hit.Weapon ? *hit.Weapon : s_TestShot;
    const int number = TargetDummies::NumberOf(hit.Where.TargetId);
    DummyHitReport report;
    report.Result = TakeHit(dummy.Controller, dummy.Health, dummy.Heat, nullptr, hit);
    const DamageResult& result = report.Result;

    HitLine line;
    line.Weapon = weapon.Name;
    line.Dummy = number;
    line.Motion = DummyMotionName(dummy.Motion);
    line.Section = hit.Where.Section;
    line.Facing = hit.Where.Facing;
    line.Distance = GroundDistance(player, hit.Where.Point);
    line.Armour = result.ArmourTaken;
    line.Structure = result.StructureTaken;
    line.SectionDestroyed = result.SectionDestroyed;
    line.Destroyed = result.MechDestroyed;
    // Shares are booked here too, even those that the game log below passes over.
    range.Log.Add(line, range.Clock);

    report.Status = fmt::format("{} hit dummy {}: {} ({}){}{}", weapon.Name, number, SectionName(hit.Where.Section),
                                FacingName(hit.Where.Facing), result.SectionDestroyed ? ", section destroyed" : "",
                                result.PilotKilled     ? ", PILOT KILLED"
                                : result.MechDestroyed ? ", DESTROYED"
                                                       : "");
    if (!weapon.Burns() || result.SectionDestroyed)
        LogGame("{}: armor -{:.0f}, structure -{:.0f}", report.Status, result.ArmourTaken, result.StructureTaken);
    return report;
}

std::optional<Hit> CastTestShot(const TargetDummies& dummies, const HitTarget& player, const XMFLOAT3& playerPosition,
                                const Engine::CollisionWorld* world, XMFLOAT3* muzzle) {
    const TargetDummy* nearest = nullptr;
    for (const TargetDummy& dummy : dummies.Dummies) {
        if (!dummy.IsAlive()) continue;
        if (!nearest || GroundDistance(dummy.Controller.State().Position, playerPosition) <
                            GroundDistance(nearest->Controller.State().Position, playerPosition))
            nearest = &dummy;
    }
    if (!nearest) return std::nullopt;
    const XMFLOAT3 eye = PilotEye(nearest->Controller.State());
    const XMFLOAT3 way = TargetPoint(player.SectionBoxes(), playerPosition) - eye;
    // Set even when the shot then misses, but left alone when no dummy is alive.
    if (muzzle) *muzzle = eye;
    // The player is the only target in the cast, so other dummies don't stop the shot, while the
    // world can. The ray runs 10 m past the aim point, to reach a box that lies behind it.
    const std::optional<Hit> hit =
        CastRay(eye, Engine::NormalizeOr(way, {0, 0, 1}), Engine::Length(way) + 10, world, {&player, 1});
    return hit && hit->TargetId == player.Id ? hit : std::nullopt;
}
