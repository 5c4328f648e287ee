/*
 * Steps weapons on a mech without running its drive, and collects what they did. BladeRig stands
 * for the attacker: a step updates the weapons, and hits come back through a callback that keeps
 * the last one and counts them. ShieldRig stands for the one being hit: its shields are raised
 * over time and blows are then applied to it directly. Counters are not reset between steps or
 * swings, so they add up over the life of a rig.
 */
#include "Checks/MeleeFixtures.h"

#include "Combat/PlayerTriggers.h"

BladeRig::BladeRig(const MechState& mech, const WeaponDef& blade, std::span<const HitTarget> targets, int slot)
    : Mech(mech) {
    Heat.Reset(mech.Class);
    Power.Reset(mech.Class);
    // Weapons gets pointers to members of this rig, and the callback below holds the rig itself,
    // so it has to stay where it was built.
    Weapons.Heat = &Heat;
    Weapons.Power = &Power;
    Weapons.SetMounts({MakeMount(blade, slot, 3)});
    World.Targets = targets;
    World.OwnId = 1;
    World.OnHit = [this](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        ++Hits;
        LastHit = hit;
        Damage = damage;
        Type = type;
        HitWeapon = weapon;
        // Called last, so that a check's own callback already finds the counters and the last hit
        // up to date.
        if (OnHit) OnHit(hit, damage, type, weapon);
    };
}

void BladeRig::Step(bool trigger) {
    Weapons.Update(kCheckStep, Mech, Health, {.Melee = trigger}, {}, World);
    Swings += Weapons.SwingsThisFrame;
    for (const MeleeHitRecord& strike : Weapons.MeleeHits) LevelHits += !strike.HitTarget;
}

void BladeRig::Swing() {
    const WeaponDef& blade = Weapons.Mounts.front().Def;
    const float length = blade.WindUpSeconds + blade.StrikeSeconds + blade.RecoverySeconds + 0.1f;
    // The trigger is down in the first step only. For the test blade this runs 0.35 + 0.25 + 0.5 +
    // 0.1 = 1.2 s, which is less than its cooldown of 2.5 s, so a second call right after it finds
    // the blade still reloading.
    for (float time = 0; time < length; time += kCheckStep) Step(time == 0);
}

WeaponState BladeRig::State() const {
    return WeaponStateOf(Weapons.Mounts.front(), nullptr, Mech.State().Stance == MechStance::PoweredDown);
}

ShieldRig::ShieldRig(const MechClass& mechClass, std::vector<WeaponMount> mounts) : Mech(PlaceMech(mechClass)) {
    Health.Reset(mechClass);
    Weapons.SetMounts(std::move(mounts));
    Step();
}

void ShieldRig::Step(const WeaponTriggers& triggers) {
    Weapons.Update(kCheckStep, Mech, &Health, triggers, {0, 8, 200}, {});
}

void ShieldRig::StepFor(float seconds) {
    // The small allowance prevents an extra step when the summed time lands just below the end.
    for (float time = 0; time < seconds - 0.0001f; time += kCheckStep) Step();
}

void ShieldRig::Raise(float seconds) {
    // The hold isn't released here, so the shields are still held after the call.
    HoldShields(Weapons, true);
    StepFor(seconds);
}

WeaponState ShieldRig::State(std::size_t mount) const {
    return WeaponStateOf(Weapons.Mounts[mount], &Health, false);
}

DamageResult ShieldRig::Take(const Hit& hit, float damage, DamageType type) {
    return ApplyMeleeHit(Health, &Weapons, hit, damage, type, Mech.State().TorsoHeading, nullptr);
}

DamageResult ShieldRig::TakeFrom(float bearing, int section, float damage, DamageType type) {
    const GroundVector from = ForwardOf(Mech.State().TorsoHeading + bearing);
    Hit hit;
    hit.TargetId = 7;
    hit.Section = section;
    // The bearing tells where the blow comes from, relative to the torso, and the direction is
    // where it goes. With the torso at 0, a blow from 90 degrees comes from +x and travels toward
    // -x.
    hit.Direction = {-from.X, 0, -from.Z};
    hit.Facing = FacingFromBearing(-from.X, -from.Z, Mech.State().TorsoHeading);
    return Take(hit, damage, type);
}
