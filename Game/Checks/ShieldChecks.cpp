/*
 * Lands hits on shielded mechs and checks how much the shield takes and how much reaches the
 * sections. Each check builds its own ShieldRig, holds the shield up for a while, strikes through
 * TakeFrom and reads the DamageResult. A shield on the arm has to be raised first and covers the
 * front; one on the shoulder works without orders and covers its own side. CheckShields makes one
 * mount of each kind and passes it to the checks.
 */
#include "Checks/MeleeFixtures.h"

#include "Combat/PlayerTriggers.h"

#include <cmath>

namespace {

using namespace MechSection;

// ---- A shield that is raised ---------------------------------------------------------------------------------------

void CheckRaising(Checker& checker, const MechClass& mechClass, const WeaponMount& shield) {
    ShieldRig rig(mechClass, {shield});
    const DamageResult lowered = rig.TakeFrom(0, CenterTorso, 50);
    CheckReport(checker,
                fmt::format("lowered: a front hit goes to the section (shield took {:.0f}), the list says {}",
                            lowered.ShieldAbsorbed, WeaponStateName(rig.State())),
                lowered.ShieldAbsorbed == 0 && lowered.ArmourTaken == 50 && rig.State() == WeaponState::Down);

    const float raise = shield.Def.RaiseSeconds;
    // The raise is split in two so that a hit can land in between. The second half gets 0.02 s
    // extra, so that stepping in whole frames can't leave the shield just short of up.
    rig.Raise(raise / 2);
    const float taken = rig.TakeFrom(0, CenterTorso, 10).ShieldAbsorbed;
    const WeaponState halfway = rig.State();
    rig.Raise(raise / 2 + 0.02f);
    CheckReport(checker,
                fmt::format("raising takes {:.1f} s: halfway it doesn't block ({}; took {:.0f}), then {}", raise,
                            WeaponStateName(halfway), taken, WeaponStateName(rig.State())),
                taken == 0 && halfway == WeaponState::Raising && rig.State() == WeaponState::Up);
}

void CheckFrontArc(Checker& checker, const MechClass& mechClass, const WeaponMount& shield) {
    bool fits = true;
    std::string bearings;
    for (int bearing = -180; bearing < 180; bearing += 5) {
        // A new rig for each bearing keeps the pool full. The arc holds 25 of the tested bearings,
        // and that many hits of 30 on one shield would break it and make later bearings look
        // uncovered.
        ShieldRig rig(mechClass, {shield});
        rig.Raise(1);
        const DamageResult result = rig.TakeFrom(static_cast<float>(bearing), CenterTorso, 30);
        const bool blocked = result.ShieldAbsorbed > 0;
        if (blocked) bearings += fmt::format("{}{}", bearings.empty() ? "" : " ", bearing);
        // Both ends of the arc, -60 and 60, count as covered. The hit goes wholly to the shield or
        // wholly to the armour, and one wrong bearing fails the check for good.
        fits &= blocked == (std::abs(bearing) <= 60) && result.ArmourTaken == (blocked ? 0 : 30);
    }
    CheckReport(
        checker,
        fmt::format("front hits only: raised, it takes hits from {} degrees (the front arc: -60 to 60)", bearings),
        fits);
}

// Traces one pool of 200 through three hits. The first takes 90 and leaves 110. The second, of
// 150, takes those 110 and passes on 40, a share of about 73% blocked. The third finds the shield
// broken and puts its 20 on the armour.
void CheckPool(Checker& checker, const MechClass& mechClass, const WeaponMount& shield) {
    ShieldRig rig(mechClass, {shield});
    rig.Raise(1);
    // Reads the current armour on each call. The message subtracts what the second and third hits
    // took, which leaves the loss from the first, expected to be 0.
    const auto armour = [&] { return rig.Health.Armour[CenterTorso][MechFacing::Front]; };
    const float whole = armour();
    const DamageResult first = rig.TakeFrom(0, CenterTorso, 90, DamageType::Impact);
    const float pool = rig.Weapons.Mounts.front().ShieldHealth;
    const DamageResult second = rig.TakeFrom(0, CenterTorso, 150, DamageType::Impact);
    // Read before the next step, so the shield must count as broken from the hit itself and not a
    // frame later.
    const WeaponState broken = rig.State();
    rig.Step();
    const DamageResult third = rig.TakeFrom(0, CenterTorso, 20, DamageType::Impact);
    CheckReport(checker,
                fmt::format("pool: 90 -> {:.0f} left, section untouched ({:.0f}); 150 -> broken ({}), {:.0f} on the "
                            "armor (blocked {:.0f}%); then {:.0f} on the shield",
                            pool, whole - armour() - second.ArmourTaken - third.ArmourTaken, WeaponStateName(broken),
                            second.ArmourTaken, second.ShieldShare * 100, third.ShieldAbsorbed),
                first.ShieldAbsorbed == 90 && first.ShieldShare == 1 && first.ArmourTaken == 0 && IsNear(pool, 110) &&
                    IsNear(second.ShieldAbsorbed, 110) && IsNear(second.ArmourTaken, 40) &&
                    broken == WeaponState::Broken && third.ShieldAbsorbed == 0 && third.ArmourTaken == 20);
}

void CheckWhatItStops(Checker& checker, const MechClass& mechClass, const WeaponMount& shield, const WeaponDef& blade) {
    ShieldRig rig(mechClass, {shield});
    rig.Raise(1);
    // Energy costs the pool 80% of its damage, 60 x 0.8 = 48, while the impact hits in CheckPool
    // cost it all of theirs.
    const DamageResult energy = rig.TakeFrom(0, CenterTorso, 60, DamageType::Energy);
    // The shield is still up and the hit comes from straight ahead, so only the section explains
    // why nothing is blocked.
    const DamageResult legs = rig.TakeFrom(0, Legs, 30);
    CheckReport(checker,
                fmt::format("a 60 energy hit takes {:.0f} off the pool (80%); a hit on the legs isn't covered (took "
                            "{:.0f})",
                            energy.ShieldAbsorbed, legs.ShieldAbsorbed),
                IsNear(energy.ShieldAbsorbed, 48) && energy.ExtraHeat == 0 && legs.ShieldAbsorbed == 0 &&
                    legs.ArmourTaken == 30);

    // A second rig, because the first has already lost part of its pool.
    ShieldRig struck(mechClass, {shield});
    struck.Raise(1);
    // Moves the shielded mech 10 m ahead and turns it to face back, so that the strike arrives on
    // the front that the shield covers.
    struck.Mech.Reset(mechClass, {0, 0, 10}, 180);
    struck.Step();
    struck.Step();
    // The blade swings at this dummy, which has the same class, place and heading as the shielded
    // rig. The callback passes each hit on to the rig, where the shield is. The dummy must outlive
    // the attacker, which is given the address of its target.
    const TargetMech dummy(mechClass, {0, 0, 10}, 180);
    DamageResult result;
    float burst = 0;
    BladeRig attacker(PlaceMech(mechClass).State(), blade, {&dummy.Target, 1});
    // Has to be set before Swing, which delivers the hits. The heat burst is worked out from the
    // result, so the damage must be applied first.
    attacker.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
        result = struck.Take(hit, damage, type);
        burst = HitHeat(result, damage, weapon);
    };
    attacker.Swing();
    const float through = result.ArmourTaken + result.StructureTaken;
    CheckReport(checker,
                fmt::format("a strike on a raised shield: the shield took {:.0f}, the sections {:.0f}, heat burst "
                            "{:.0f}",
                            result.ShieldAbsorbed, through, burst),
                result.ShieldAbsorbed == blade.Damage && result.ArmourTaken == 0 && burst == 0);
}

void CheckWeaponsBehind(Checker& checker, const MechClass& mechClass, const WeaponMount& shield,
                        const WeaponDef& laser) {
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon");
    // The laser shares the left arm with the shield and the cannon sits on the other arm, so a
    // raised shield should block only the laser. If the cannon fails to load, an empty definition
    // takes its mount and the rig can still be built.
    ShieldRig rig(mechClass,
                  {shield, MakeMount(laser, LeftArm, 2), MakeMount(cannon.value_or(WeaponDef{}), RightArm, 1)});
    rig.Raise(1);
    // Both triggers are held, so a count of exactly one shot shows that one of the two weapons was
    // held back.
    rig.Step({.Group1 = true, .Group2 = true});
    const int raised = rig.Weapons.ShotsThisFrame;
    const WeaponState state = rig.State(1);
    HoldShields(rig.Weapons, false);
    // Gives the shield half a second to come down. Only the laser's trigger is pulled afterwards,
    // so the one shot can't be the cannon's.
    rig.StepFor(0.5f);
    rig.Step({.Group2 = true});
    const int lowered = rig.Weapons.ShotsThisFrame;
    CheckReport(checker,
                fmt::format("raised: its arm's laser says {} and only the cannon fires ({} shot); lowered, the laser "
                            "fires ({})",
                            WeaponStateName(state), raised, lowered),
                state == WeaponState::Blocked && raised == 1 && lowered == 1);
}

void CheckLosingIt(Checker& checker, const MechClass& mechClass, const WeaponMount& shield) {
    ShieldRig dark(mechClass, {shield}), armless(mechClass, {shield});
    dark.Raise(1);
    dark.Mech.PowerDown();
    // The drop isn't instant, so the rig runs for as long as a full raise takes, and a little
    // more, before the hit.
    dark.StepFor(shield.Def.RaiseSeconds + 0.05f);
    const float shutDown = dark.TakeFrom(0, CenterTorso, 30).ShieldAbsorbed;

    armless.Raise(1);
    // Exactly the arm's armour plus its structure, which is just enough to destroy it.
    armless.Health.ApplyDamage(LeftArm, MechFacing::Front, mechClass.ArmArmor + mechClass.ArmStructure,
                               DamageType::Ballistic);
    // Lets the weapons run a frame with the arm gone before the shield is tried and its state
    // read.
    armless.Step();
    const float lost = armless.TakeFrom(0, CenterTorso, 30).ShieldAbsorbed;
    CheckReport(checker,
                fmt::format("shut down, the raised shield drops (took {:.0f}); its arm destroyed, it's gone (took "
                            "{:.0f}, {})",
                            shutDown, lost, WeaponStateName(armless.State())),
                shutDown == 0 && lost == 0 && armless.State() == WeaponState::Destroyed);
}

// ---- A shield that hangs on the shoulder ---------------------------------------------------------------------------

void CheckShoulderShield(Checker& checker, const MechClass& mechClass, const WeaponMount& shield) {
    // Each call makes a fresh rig and never raises anything, so whatever is absorbed shows that
    // the shield works by itself.
    const auto takenAt = [&](float bearing, int section) {
        return ShieldRig(mechClass, {shield}).TakeFrom(bearing, section, 30).ShieldAbsorbed;
    };
    // Negative bearings come from the left, the side the shield hangs on. It has to cover the left
    // torso and left arm from there, but no other section tried from that side, nor the left torso
    // from the front or the right.
    const float torso = takenAt(-90, LeftTorso), arm = takenAt(-60, LeftArm), farTorso = takenAt(-90, RightTorso),
                center = takenAt(-90, CenterTorso), front = takenAt(0, LeftTorso), right = takenAt(90, LeftTorso);
    const WeaponState state = ShieldRig(mechClass, {shield}).State();
    // A mech with only this shield has none to raise, so HasActiveShield must say no even though
    // the state reads Up.
    CheckReport(checker,
                fmt::format("shoulder shield: passive ({}); from the left on the left torso {:.0f}, left arm {:.0f}; "
                            "the right torso {:.0f}, the center {:.0f}; from the front {:.0f}, from the right {:.0f}",
                            WeaponStateName(state), torso, arm, farTorso, center, front, right),
                state == WeaponState::Up && torso == 30 && arm == 30 && farTorso == 0 && center == 0 && front == 0 &&
                    right == 0 && !HasActiveShield({&shield, 1}));
}

} // namespace

void CheckShields(Checker& checker, const MechClass& mechClass, const WeaponDef& blade, const WeaponDef& shield,
                  const WeaponDef& shoulderShield, const WeaponDef& laser) {
    // The checks take this mount by const reference and put it in rigs of their own, so a pool
    // drained in one check is full again in the next.
    const WeaponMount onArm = MakeMount(shield, LeftArm, 0);
    CheckRaising(checker, mechClass, onArm);
    CheckFrontArc(checker, mechClass, onArm);
    CheckPool(checker, mechClass, onArm);
    CheckWhatItStops(checker, mechClass, onArm, blade);
    CheckWeaponsBehind(checker, mechClass, onArm, laser);
    CheckLosingIt(checker, mechClass, onArm);
    CheckShoulderShield(checker, mechClass, MakeMount(shoulderShield, LeftTorso, 0));
}
