/*
 * Moves shields and blades through a frame and answers what they stop or strike. UpdateShield
 * poses a shield from its Raised value, which AbsorbWithShields later reads to decide whether the
 * shield may take part of a hit. Swing runs a blade through wind-up, strike and recovery, calling
 * SweepBlade for the part of the strike that falls in the frame. SweepBlade records the hit and
 * passes it on through the world's OnHit. ArmAngle turns the arm to match either weapon. All state
 * lives in the mounts, so a blade's Cooldown, HeatLocked and Blocked must be up to date before
 * Swing runs.
 */
#include "Combat/Shell.h"
#include "Combat/WeaponFrame.h"

#include "Mech/BodyGeometry.h"
#include "Mech/MechPower.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <cmath>

// The weapons of a set that never launch anything: shields and blades.

using DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator*;

namespace {

XMFLOAT3 Flat(const GroundVector& v) {
    return {v.X, 0, v.Z};
}

/// What decides which hits a shield meets. A shield that blocks by itself covers the same side of the mech on either
/// arm.
WeaponDef CoverOf(const WeaponMount& mount, const std::optional<KyrellShieldBlock>& autoBlock) {
    WeaponDef cover;
    cover.Kind = mount.Def.Kind;
    cover.CoversLegs = mount.Def.CoversLegs;
    cover.SideOnly = mount.Def.SideOnly;
    cover.BlockArc = autoBlock ? autoBlock->Arc : mount.Def.BlockArc;
    cover.BlockOffset = autoBlock ? SideOfBodyPoint(mount.Slot) * autoBlock->Centre : mount.Def.BlockOffset;
    return cover;
}

/// The swing angle under times that may not be the weapon's own.
float AngleOf(const WeaponMount& mount, const KyrellMeleeTiming& times) {
    // SwingAngle takes its times from a weapon definition, so a temporary one carries the arc of
    // the mount and the times in force. PhaseLeft must have been counted down from those same
    // times, or the angle would jump.
    WeaponDef timed;
    timed.Arc = mount.Def.Arc;
    timed.WindUpSeconds = times.WindUp;
    timed.StrikeSeconds = times.Strike;
    timed.RecoverySeconds = times.Recovery;
    return SwingAngle(timed, mount.Slot, mount.Phase, mount.PhaseLeft);
}

} // namespace

// ---- Shields -------------------------------------------------------------------------------------------------------

void UpdateShield(WeaponMount& mount, const MechState& mech, bool raise, float dt) {
    // Raised runs from 0 to 1, and a full raise takes RaiseSeconds: with 0.5 s and a frame of 0.1
    // s it moves by 0.2. The lower bound keeps a raise time of zero from dividing by zero.
    if (mount.Def.Passive)
        mount.Raised = 1;
    else
        mount.Raised = MoveToward(mount.Raised, raise ? 1.0f : 0.0f, dt / std::max(0.001f, mount.Def.RaiseSeconds));

    // On the shoulder it hangs at the side; on an arm it swings from the side to the front.
    const float scale = mech.Class.Height / 12, side = SideOfBodyPoint(mount.Slot), raised = mount.Raised;
    const float heading = mech.TorsoHeading;
    const XMFLOAT3 pivot = ShoulderPoint(mech, mount.Slot);
    const XMFLOAT3 forward = Flat(ForwardOf(heading)), right = Flat(RightOf(heading)), up{0, 1, 0};
    mount.ShieldHeading = heading;
    // A torso shield keeps one pose whatever Raised says, so the arm's swing below is skipped.
    if (mount.Slot == MechSection::LeftTorso || mount.Slot == MechSection::RightTorso) {
        mount.ShieldCentre = pivot + right * (side * 0.5f * scale) + forward * (-0.2f * scale) + up * (2.4f * scale);
        mount.ShieldSize = {0.25f * scale, 1.3f * scale, 1.7f * scale};
        return;
    }
    // ArmAngle uses the same 35 degrees; change both together, or the arm and its shield part
    // ways.
    const XMFLOAT3 arm = Flat(ForwardOf(heading - side * 35 * raised));
    mount.ShieldCentre = pivot + arm * ((0.75f - 0.15f * raised) * 4 * scale) + forward * (0.9f * scale * raised) +
                         right * (side * 0.9f * scale * (1 - raised)) + up * (0.4f * scale * raised);
    // The box trades width for depth as it comes up. At scale 1 it goes from 0.2 wide and 1.6
    // deep, edge-on at the side, to 1.6 wide and 0.2 deep, flat across the front.
    mount.ShieldSize = {(0.2f * (1 - raised) + 1.6f * raised) * scale, 2.4f * scale,
                        (1.6f * (1 - raised) + 0.2f * raised) * scale};
}

// Goes by the request to raise, not by the position: it is already true while the shield is still
// on its way up.
bool WeaponSystem::ShieldHeld() const {
    return std::ranges::any_of(Mounts, [](const WeaponMount& mount) {
        return mount.Def.Is(WeaponKind::Shield) && !mount.Def.Passive && mount.RaiseHeld;
    });
}

float WeaponSystem::AbsorbWithShields(const Hit& hit, float damage, DamageType type, float torsoHeading,
                                      const MechHealth* health, float* taken) {
    // The factor turns damage into shield health and back again below, so it may not be zero.
    const float factor = std::max(0.001f, FactorsOf(type).Armour);
    float total = 0;
    for (WeaponMount& mount : Mounts) {
        if (!(damage > 0)) break;
        if (!mount.Def.Is(WeaponKind::Shield) || !(mount.ShieldHealth > 0)) continue;
        // Without AutoBlock a shield has to be all the way up; one at 0.9 stops nothing.
        if (!AutoBlock && mount.Raised < 1) continue;
        if (health && mount.Slot >= 0 && mount.Slot < MechSection::Count &&
            health->Structure[static_cast<std::size_t>(mount.Slot)] <= 0)
            continue;

        if (!ShieldCovers(CoverOf(mount, AutoBlock), mount.Slot, hit, torsoHeading)) continue;

        // With factor 2, damage 10 and 15 health left, the shield takes 15 of the 20 points, and
        // (20 - 15) / 2 = 2.5 damage goes on to the next mount. The total handed out through taken
        // is in shield health, not in damage.
        const float absorbed = std::min(factor * damage, mount.ShieldHealth);
        mount.ShieldHealth -= absorbed;
        if (mount.ShieldHealth <= 0.0001f) mount.ShieldHealth = 0;
        damage = (factor * damage - absorbed) / factor;
        total += absorbed;
    }
    if (taken) *taken = total;
    return std::max(0.0f, damage);
}

float WeaponSystem::ArmAngle(int section) const {
    float angle = 0;
    // A blade in mid-swing decides at once, while a shield's angle waits until the remaining
    // mounts have been searched for such a blade.
    for (const WeaponMount& mount : Mounts) {
        if (mount.Slot != section) continue;
        if (mount.Def.Is(WeaponKind::Melee) && mount.Phase != SwingPhase::Idle) return mount.BladeAngle;
        if (mount.Def.Is(WeaponKind::Shield) && !mount.Def.Passive)
            angle = -SideOfBodyPoint(section) * 35 * mount.Raised;
    }
    return angle;
}

// ---- Blades --------------------------------------------------------------------------------------------------------

void WeaponSystem::Swing(WeaponMount& mount, const Frame& frame) {
    const WeaponDef& weapon = mount.Def;
    const MechState& mech = frame.Controller.State();
    const KyrellMeleeTiming times =
        MeleeTimes.value_or(KyrellMeleeTiming{weapon.WindUpSeconds, weapon.StrikeSeconds, weapon.RecoverySeconds});
    const bool off = !frame.AreWeaponsOn();
    // Losing the weapons in mid-swing skips what is left of the blow, but the blade still needs
    // its recovery.
    if (off && (mount.Phase == SwingPhase::WindUp || mount.Phase == SwingPhase::Strike)) {
        mount.Phase = SwingPhase::Recovery;
        mount.PhaseLeft = times.Recovery;
    }

    // Melee weapons know three triggers: their own, and those of the first two groups.
    const bool trigger = mount.Group == 1   ? frame.Triggers.Group1
                         : mount.Group == 3 ? frame.Triggers.Melee
                                            : frame.Triggers.Group2;
    if (mount.Phase == SwingPhase::Idle && trigger && mount.Cooldown <= 0 && !mount.Blocked && !mount.HeatLocked &&
        !off) {
        const PowerEffect power = Power ? Power->Factors() : PowerEffect{};
        AddWeaponHeat(power.ShotHeat * weapon.HeatPerShot);
        mount.Phase = SwingPhase::WindUp;
        mount.PhaseLeft = times.WindUp;
        // The cooldown covers at least the whole swing: times of 0.3, 0.2 and 0.5 s make it 1 s
        // even if the weapon asks for 0.6.
        mount.Cooldown = std::max(weapon.CooldownSeconds, times.WindUp + times.Strike + times.Recovery);
        // Fixed here, so that shifting power during the swing doesn't change its damage.
        mount.SwingDamageScale = power.Damage;
        mount.SwingHit = false;
        ++SwingsThisFrame;
    }

    // Time left over from one phase flows into the next. With 0.04 s of wind-up left and a frame
    // of 0.1 s, the strike gets 0.06 s at once, so even a long frame can't jump over the strike
    // without sweeping it.
    float left = frame.Dt;
    for (int pass = 0; pass < 8 && mount.Phase != SwingPhase::Idle; ++pass) {
        const float before = AngleOf(mount, times);
        const float step = std::min(left, mount.PhaseLeft);
        mount.PhaseLeft -= step;
        left -= step;
        // The sweep comes before the phase changes, since both angles have to be measured within
        // the strike.
        if (mount.Phase == SwingPhase::Strike && !mount.SwingHit)
            SweepBlade(mount, frame, before, AngleOf(mount, times));
        if (mount.PhaseLeft > 0) break;
        switch (mount.Phase) {
        case SwingPhase::WindUp:
            mount.Phase = SwingPhase::Strike;
            mount.PhaseLeft = times.Strike;
            break;
        case SwingPhase::Strike:
            mount.Phase = SwingPhase::Recovery;
            mount.PhaseLeft = times.Recovery;
            break;
        case SwingPhase::Recovery:
        case SwingPhase::Idle:
            mount.Phase = SwingPhase::Idle;
            mount.PhaseLeft = 0;
            break;
        }
    }
    mount.BladeAngle = mount.Phase == SwingPhase::Idle ? 0.0f : AngleOf(mount, times);

    const float scale = mech.Class.Height / 12, pitch = Limit(mech.AimPitch, -25, 25) * kRadiansPerDegree;
    const XMFLOAT3 pivot = ShoulderPoint(mech, mount.Slot);
    XMFLOAT3 direction = Flat(ForwardOf(mech.TorsoHeading + mount.BladeAngle) * std::cos(pitch));
    // A positive pitch looks down. With the cosine on the level part the direction keeps length 1.
    direction.y = -std::sin(pitch);
    mount.BladeBase = pivot + direction * (4 * scale);
    // The tip stays at least 0.5 beyond the base, even for a weapon whose reach is shorter than
    // the arm.
    mount.BladeTip = pivot + direction * std::max(4 * scale + 0.5f, weapon.Reach);
    mount.TargetInReach = mount.Phase == SwingPhase::Idle && MeleeTargetInReach(mech, mount.Slot, weapon, frame.World);
}

void WeaponSystem::SweepBlade(WeaponMount& mount, const Frame& frame, float fromAngle, float toAngle) {
    const MechState& mech = frame.Controller.State();
    const std::optional<Hit> hit = MeleeSweep(ShoulderPoint(mech, mount.Slot), mech.TorsoHeading + fromAngle,
                                              mech.TorsoHeading + toAngle, mech.AimPitch, mount.Def.Reach, frame.World);
    if (!hit) return;
    // Set for the level as well as for a target: a swing that meets a wall is spent and can't hit
    // a mech later in its arc.
    mount.SwingHit = true;
    const bool onTarget = hit->TargetId >= 0;
    MeleeHits.push_back({hit->TargetId, hit->Section, onTarget});
    Impacts.push_back({.Point = hit->Point, .HitTarget = onTarget, .Melee = true});
    if (!onTarget) return;
    ++MeleeHitsThisFrame;
    if (!frame.World.OnHit) return;
    // A copy, because scaling the mount's own damage would add up from swing to swing.
    WeaponDef powered = mount.Def; // as the power split made it: a strike's heat goes by its share of the whole damage
    powered.Damage *= mount.SwingDamageScale;
    frame.World.OnHit(*hit, powered.Damage, DamageTypeOf(powered), powered);
}
