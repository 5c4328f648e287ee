/*
 * Two small test rigs place mechs, wire a weapon system to heat or to power and feed it fixed time
 * steps. In a duel, a hit comes back from the weapon update through the World.OnHit callback into
 * TakeShot, which books the damage and passes it on to the target. Both rigs hold pointers to
 * their own members, so they must stay where they were built.
 */
#include "Checks/GunFixtures.h"

#include "Checks/ClassFixtures.h"

#include "Combat/MechHits.h"

GunStand::GunStand(const MechClass& mechClass, const WeaponDef& gun) : Mech(PlaceMech(mechClass)) {
    Heat.Reset(mechClass);
    Weapons.Heat = &Heat;
    Weapons.SetMounts({MakeMount(gun, MechSection::RightArm, 1)});
}

int GunStand::Step(bool trigger) {
    Weapons.Update(kCheckStep, Mech, nullptr, {.Group1 = trigger}, {0, 8, 400}, {});
    return Weapons.ShotsThisFrame;
}

Duel::Duel(const MechClass& mechClass, std::vector<WeaponMount> mounts)
    : Shooter(PlaceMech(mechClass)), Target(mechClass, {0, 0, 100}, 180) {
    Shooter.State().SectionBoxes(ShooterBoxes);
    Power.Reset(mechClass);
    Weapons.Power = &Power;
    Weapons.SetMounts(std::move(mounts));
    TargetHealth.Reset(mechClass);
    TargetHeat.Reset(mechClass);
    World.Targets = {&Target.Target, 1};
    World.OwnBoxes = ShooterBoxes;
    World.OnHit = [this](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        TakeShot(hit, damage, type, weapon);
    };
}

void Duel::Step(const WeaponTriggers& triggers, bool onTarget) {
    DriveStep(Shooter);
    const float scale = Power.Factors().Damage;
    Weapons.Update(kCheckStep, Shooter, nullptr, triggers, {0, onTarget ? 8.3f : 300.0f, 100}, World);
    // A step without a shot keeps the scale, so damage that lands later is still measured against
    // the last shot fired.
    if (Weapons.ShotsThisFrame > 0) m_DamageScale = scale;
    Shots += Weapons.ShotsThisFrame;
}

void Duel::Shoot(float seconds) {
    Step({.Group1 = true});
    // The trigger step has already used one kCheckStep, so the rest is shortened by it.
    StepFor(*this, seconds - kCheckStep);
}

void Duel::TakeShot(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
    LastHit = hit;
    LastDamage = damage;
    Damage += damage;
    // A beam comes in shares, and so does the heat that it brings.
    const IncomingHit incoming{
        .Where = hit, .Damage = damage, .Type = type, .FullDamage = weapon.Damage * m_DamageScale};
    TakeHit(Target.Mech, TargetHealth, TargetHeat, nullptr, incoming);
}
