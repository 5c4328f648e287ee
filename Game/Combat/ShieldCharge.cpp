/*
 * Runs a charge behind a shield and works out what a strike costs both sides. Update is meant for
 * each frame: it arms or disarms, raises the shield if need be, and returns a Contact once
 * something lies within the frame's travel. That Contact then feeds BashLevel for a wall, or
 * BashStrikeDamage and after it SettleBash for a target. It names the shield by index, so the
 * mounts must keep their order until it is settled.
 */
#include "Combat/ShieldCharge.h"

#include "Combat/PlayerTriggers.h"
#include "Combat/WeaponSystem.h"

#include "Mech/GameLog.h"
#include "Mech/MechController.h"
#include "Mech/MechHeat.h"

#include <algorithm>

namespace {

constexpr float kLightVehicleDamage = 10000;

// Only motion along the charge counts. Charging at 20 m/s, a target that flees at 5 closes at 15,
// one that comes on at 5 closes at 25, and sideways motion changes nothing.
float ClosingSpeed(const ShieldCharge::Contact& contact, const BashTarget& target) {
    return (contact.Velocity - target.Velocity).Dot(contact.Direction);
}

} // namespace

// Mount order decides between several shields. One whose pool is empty is passed over, so a shield
// spent in a strike disarms the charge at the next update unless another can take its place.
std::optional<std::size_t> FindBashShield(const WeaponSystem& weapons) {
    const auto shield = std::ranges::find_if(weapons.Mounts, [](const WeaponMount& mount) {
        return mount.Def.Is(WeaponKind::Shield) && mount.Def.BashDamage > 0 && mount.ShieldHealth > 0 &&
               !mount.Destroyed;
    });
    if (shield == weapons.Mounts.end()) return std::nullopt;
    return static_cast<std::size_t>(shield - weapons.Mounts.begin());
}

std::optional<ShieldCharge::Contact> ShieldCharge::Update(float dt, bool wanted, WeaponSystem& weapons,
                                                          const MechState& mech, const ShotWorld& world) {
    const std::optional<std::size_t> index = FindBashShield(weapons);
    const GroundVector velocity = mech.Velocity();
    const float speed = velocity.Length();
    const bool armed = wanted && index;
    if (armed != m_Armed) {
        m_Armed = armed;
        LogGame("Shield bash: {} ({} at {:.1f} m/s)", armed ? "armed, leading with the shield" : "disarmed",
                index ? weapons.Mounts[*index].Def.Name : "no shield", speed);
    }
    if (!armed) {
        // Lowers the shields only if this charge raised them; a shield that was already held up
        // stays as it was.
        if (m_RaisedShields) HoldShields(weapons, false);
        m_RaisedShields = false;
        return std::nullopt;
    }

    const WeaponDef& shield = weapons.Mounts[*index].Def;
    if (!shield.Passive && !weapons.ShieldHeld()) {
        HoldShields(weapons, true);
        m_RaisedShields = true;
    }
    // The test against zero also protects the division below when the shield's minimum speed is
    // zero.
    if (!(speed > 0) || speed < shield.BashMinSpeed) return std::nullopt;
    const GroundVector direction = velocity * (1 / speed);
    // The reach is the way covered in this frame: 1 m at 20 m/s and 0.05 s.
    const std::optional<Hit> hit = ShieldBash(mech, direction.X, direction.Z, speed * dt, world);
    if (!hit) return std::nullopt;
    return Contact{*hit, direction, velocity, *index};
}

void BashLevel(const ShieldCharge::Contact& contact, const WeaponSystem& weapons, MechController& mech) {
    mech.StopDrift();
    mech.Stagger(weapons.Mounts[contact.Shield].Def.BashStaggerSeconds * 0.5f);
    LogGame("Shield bash: into the level at {:.1f} m/s, stopped (no damage)", contact.Velocity.Length());
}

float BashStrikeDamage(const ShieldCharge::Contact& contact, const WeaponSystem& weapons, const MechState& mech,
                       const BashTarget& target) {
    const float damage =
        BashDamage(weapons.Mounts[contact.Shield].Def, ClosingSpeed(contact, target), mech.Class.Mass, target.Mass);
    // A floor, not a fixed value, and only for a strike that hurts at all: zero damage stays zero
    // even against a light vehicle.
    return damage > 0 && target.IsLightVehicle ? std::max(damage, kLightVehicleDamage) : damage;
}

void SettleBash(const ShieldCharge::Contact& contact, WeaponSystem& weapons, MechController& mech,
                const BashTarget& target, float damage) {
    WeaponMount& mount = weapons.Mounts[contact.Shield];
    const WeaponDef& shield = mount.Def;
    mech.StopDrift();
    mech.Push(1, -contact.Direction.X, -contact.Direction.Z);
    if (shield.BashHeat > 0 && weapons.Heat) weapons.Heat->AddHeat(shield.BashHeat, HeatSource::Boost);
    // The shield pays a share of the damage it deals: 200 damage at a share of 0.25 takes 50 from
    // its pool. The inner limit keeps negative damage from refilling the pool, the outer one stops
    // it at zero.
    mount.ShieldHealth = std::max(0.0f, mount.ShieldHealth - std::max(0.0f, damage) * shield.BashSelfShieldShare);
    LogGame(
        "Shield bash: {} on target {} ({}, {}) at {:.1f} m/s closing, {:.0f} t on {:.0f} t: {:.1f} damage, knockback "
        "{:.1f} m, stagger {:.2f} s; heat +{:.1f}, the shield's pool {:.0f}",
        shield.Name, contact.Where.TargetId, SectionName(contact.Where.Section), FacingName(contact.Where.Facing),
        ClosingSpeed(contact, target), mech.State().Class.Mass, target.Mass, damage,
        KnockbackAmount(BashWeapon(shield), target.Mass), shield.BashStaggerSeconds, shield.BashHeat,
        mount.ShieldHealth);
}
