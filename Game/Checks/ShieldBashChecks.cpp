/*
 * Plays shield charges through the combat code and compares what they do to both mechs with the
 * shields' tuning numbers. Bash runs one charge, at a dummy or at a wall, and returns a BashRun
 * that the checks read. After a hit it hands the dummy's state to MeasureStun, which plays it
 * forward to measure the slide and the stun. CheckShieldBash loads the two shields and must keep
 * the game's drive active around all of it. The remaining checks cover the stance, the choice of
 * shield and a bash on a raised shield.
 */
#include "Checks/MeleeFixtures.h"

#include "Combat/ShieldCharge.h"
#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"

#include <cmath>

namespace {

/// One charge from rest at a dummy 12 m ahead, and what it left behind.
struct BashRun {
    // At most one of the two is set, and either ends the charge. If both stay false, the charge
    // ran its full 2 s without a result.
    bool Connected = false, StoppedByWall = false;
    // This and the fields down to TwistHalf are filled in by a hit that did damage and otherwise
    // keep their defaults.
    Hit Where;
    float Damage = 0;
    DamageResult Result;
    float Knockback = 0;    ///< Metres that the dummy slid.
    float StunSeconds = 0;  ///< Until its legs answered.
    bool TwistHalf = false; ///< Its torso turned at half rate meanwhile.
    float SpeedAfter = 0;   ///< The attacker's boost.
    bool Rebound = false, Staggered = false;
    float Heat = 0, ExpectedHeat = 0;
    float Pool = 0; ///< Left in the attacker's shield.
};

// Needs the dummy's state straight after the knockback, before it has been updated. The slide and
// the stun are measured on separate copies, so the drive orders of the second can't add to the
// distance of the first.
void MeasureStun(BashRun& run, const MechState& struck) {
    MechController sliding = struck;
    DriveFor(sliding, 2);
    run.Knockback =
        std::hypot(sliding.State().Position.x - struck.Position.x, sliding.State().Position.z - struck.Position.z);

    MechController ordered = struck;
    const float torso = ordered.State().TorsoHeading;
    // Orders full speed on every step and counts the time until the legs move at all. The 3 s
    // limit ends the loop for a target that never answers.
    for (run.StunSeconds = 0; std::abs(ordered.State().Speed) <= 0.001f && run.StunSeconds < 3;
         run.StunSeconds += kCheckStep) {
        // Comparing with exactly 0 works because the counter starts at 0 and has not been added to
        // yet. The turn is ordered and measured on this step alone.
        const bool first = run.StunSeconds == 0;
        ordered.Update(kCheckStep,
                       {.AimYawDelta = first ? 60.0f : 0.0f,
                        .SpeedMode = true,
                        .RequestedSpeed = struck.TopSpeed(),
                        .AccelRate = struck.TopSpeed()},
                       {}, kOpenGround);
        // Half the twist rate times one step is the most that the torso may turn. Wrap180 keeps
        // the difference small when the heading crosses 180 degrees.
        if (first)
            run.TwistHalf = std::abs(Wrap180(ordered.State().TorsoHeading - torso)) <=
                            struck.Class.TorsoTwistRate * 0.5f * kCheckStep + 0.001f;
    }
}

// On each step the charge looks for a contact first and the mech moves afterwards, so a hit is
// settled from the speed the attacker arrived with. A level replaces the dummy instead of joining
// it.
BashRun Bash(const MechClass& attacker, const MechClass& target, const WeaponDef& shield, float speed,
             const Engine::CollisionWorld* level = nullptr) {
    MechController mech = PlaceMech(attacker);
    MechHeat heat;
    heat.Reset(attacker);
    WeaponSystem weapons;
    // The weapon system adds to this local heat through the pointer, which is how the cost of the
    // bash can be read back at the end.
    weapons.Heat = &heat;
    weapons.SetMounts({MakeMount(shield, MechSection::RightTorso, 0)});

    TargetMech dummy = MakeDummy(target, 12);
    MechHealth health;
    health.Reset(target);
    ShotWorld world{.Collision = level, .OwnId = 1};
    if (!level) world.Targets = {&dummy.Target, 1};

    BashRun run;
    ShieldCharge charge;
    for (float time = 0; time < 2 && !run.Connected && !run.StoppedByWall; time += kCheckStep) {
        const std::optional<ShieldCharge::Contact> contact =
            charge.Update(kCheckStep, true, weapons, mech.State(), world);
        // A negative target id means that the level was hit, not a mech.
        if (contact && contact->Where.TargetId < 0) {
            BashLevel(*contact, weapons, mech);
            run.StoppedByWall = true;
        } else if (contact) {
            // Built before the knockback, so the damage and the settling both work with the
            // velocity the target had at the moment of contact.
            const BashTarget struck{.Velocity = dummy.Mech.State().Velocity(), .Mass = target.Mass};
            run.Damage = BashStrikeDamage(*contact, weapons, mech.State(), struck);
            // A contact without damage, as from a charge below the minimum speed, doesn't count as
            // a hit, and the loop goes on.
            run.Connected = run.Damage > 0;
            if (run.Connected) {
                run.Where = contact->Where;
                run.Result = ApplyMeleeHit(health, nullptr, run.Where, run.Damage, DamageType::Impact,
                                           dummy.Mech.State().TorsoHeading, nullptr);
                dummy.Mech.Knockback(run.Where, BashWeapon(shield));
                // Settles the attacker's side and needs the final damage, since its shield pays a
                // share of it: 15% of 30 is 4.5.
                SettleBash(*contact, weapons, mech, struck, run.Damage);
            }
        }
        // After a hit or a stop the input stays empty, so that this last step doesn't boost the
        // attacker again and hide that it was stopped. Until then the huge acceleration brings the
        // boost to the wanted speed almost at once, which lets the caller choose the speed of
        // impact.
        MechInput input;
        if (!run.Connected && !run.StoppedByWall)
            input = {.SpeedMode = true, .Boost = 1, .BoostSpeed = speed, .BoostAccel = 1e6f};
        mech.Update(kCheckStep, input, {}, kOpenGround);
    }
    // The loop never updates the dummy, so its state is still the one that the knockback left.
    if (run.Connected) MeasureStun(run, dummy.Mech.State());

    run.SpeedAfter = mech.State().DriftSpeed();
    run.Rebound = !mech.State().PushVelocity.IsZero() || run.StoppedByWall;
    run.Staggered = mech.State().StaggerTimer > 0;
    run.Heat = heat.Heat;
    // Heat is held as a percentage of the capacity: 6 heat on a capacity of 120 would show as 5.
    // The lower bound of 1 avoids a division by zero.
    run.ExpectedHeat = shield.BashHeat * 100 / std::max(1.0f, attacker.HeatCapacity);
    run.Pool = weapons.Mounts.front().ShieldHealth;
    return run;
}

// Compares exactly, because the later checks repeat many of these values as literals (30 damage,
// 16 m/s, 7 m, 0.9 s). A change to the shields' tuning has to be carried into those as well.
void CheckNumbers(Checker& checker, const WeaponDef& shoulder, const WeaponDef& arm, const WeaponDef& testShield,
                  const WeaponDef& testShoulder) {
    CheckReport(checker,
                fmt::format("bash: the Cyclops's shoulder: damage {:.0f}, ref {:.0f} m/s, min {:.0f} m/s, knockback "
                            "{:.1f} m, stagger {:.2f} s, recovery {:.2f} s, miss +{:.2f} s, heat {:.0f}, own pool "
                            "share {:.2f}",
                            shoulder.BashDamage, shoulder.BashRefSpeed, shoulder.BashMinSpeed, shoulder.BashKnockback,
                            shoulder.BashStaggerSeconds, shoulder.BashRecoverySeconds, shoulder.BashMissRecovery,
                            shoulder.BashHeat, shoulder.BashSelfShieldShare),
                shoulder.BashDamage == 30 && shoulder.BashRefSpeed == 16 && shoulder.BashMinSpeed == 6 &&
                    shoulder.BashKnockback == 7 && shoulder.BashStaggerSeconds == 0.9f &&
                    shoulder.BashRecoverySeconds == 0.35f && shoulder.BashMissRecovery == 0.25f &&
                    shoulder.BashHeat == 6 && shoulder.BashSelfShieldShare == 0.15f);
    CheckReport(checker,
                fmt::format("bash: the Paragon's arm shield: damage {:.0f}, knockback {:.1f} m, stagger {:.2f} s, heat "
                            "{:.0f}; the test shield the same; the test shoulder shield can't bash",
                            arm.BashDamage, arm.BashKnockback, arm.BashStaggerSeconds, arm.BashHeat),
                arm.BashDamage == 24 && arm.BashKnockback == 5 && arm.BashStaggerSeconds == 0.7f && arm.BashHeat == 5 &&
                    testShield.BashDamage == 24 && testShoulder.BashDamage == 0);

    const MechController cyclops = PlaceMech(StandardClass("Cyclops"));
    const float side = cyclops.State().TorsoHeadingToward(shoulder.BlockOffset, 0);
    const float front = cyclops.State().TorsoHeadingToward(-arm.BlockOffset, 0);
    // The shoulder shield sits at -90 from the direction of travel, so travelling at -60 asks for
    // -150. The torso can't turn that far and stops at the end of its twist range.
    const float most = cyclops.State().TorsoHeadingToward(shoulder.BlockOffset, -60);
    CheckReport(checker,
                fmt::format("bash stance: the shoulder shield turns the torso to {:.0f} deg (travel 0), an arm shield "
                            "{:.0f}; travelling -60 the shoulder wants -150, clamped to the twist range: {:.0f}",
                            side, front, most),
                IsNear(side, -90) && IsNear(front, 0) && IsNear(most, -cyclops.State().Class.TorsoTwistRange));
}

void CheckStrike(Checker& checker, const MechClass& mechClass, const WeaponDef& shield) {
    // 16 m/s is the shield's reference speed and both mechs have the same mass, so neither factor
    // changes the base damage of 30.
    const BashRun full = Bash(mechClass, mechClass, shield, 16);
    CheckReport(checker,
                fmt::format("bash at full boost speed on a 75 t dummy: {:.1f} damage (expected 30 +-5%) on its {} "
                            "({}), melee",
                            full.Damage, SectionName(full.Where.Section), FacingName(full.Where.Facing)),
                full.Connected && std::abs(full.Damage - 30) <= 1.5f && full.Where.Facing == MechFacing::Front &&
                    full.Where.Section != MechSection::Legs &&
                    full.Result.ArmourTaken + full.Result.StructureTaken > 29);
    CheckReport(checker, fmt::format("bash: knockback {:.2f} m (expected 7 +-0.5)", full.Knockback),
                std::abs(full.Knockback - 7) <= 0.5f);
    // The stun is counted in whole steps, so it can miss 0.9 s by a little; the tolerance is about
    // 0.021 s.
    CheckReport(checker,
                fmt::format("bash: the target's legs take no orders for {:.3f} s (expected 0.9), its twist at half "
                            "speed ({})",
                            full.StunSeconds, YesNo(full.TwistHalf)),
                std::abs(full.StunSeconds - 0.9f) <= 1 / 48.0f && full.TwistHalf);
    // A full hit of 30 damage leaves the shield's pool at 140 - 4.5 = 135.5.
    CheckReport(checker,
                fmt::format("bash: the attacker stops (boost {:.2f} m/s after) and rebounds; its heat +{:.2f} "
                            "(bashHeat 6 through the capacity: {:.2f}); its shield's pool {:.1f} (140 - 15% of the "
                            "damage)",
                            full.SpeedAfter, full.Heat, full.ExpectedHeat, full.Pool),
                full.SpeedAfter == 0 && full.Rebound && full.Heat > 0 && IsNear(full.Heat, full.ExpectedHeat) &&
                    IsNear(full.Pool, shield.ShieldArmor - 0.15f * full.Damage));

    // 8 m/s is half the reference speed and should give half the damage, about 15. 5 m/s is below
    // the minimum of 6 and should give none.
    const BashRun half = Bash(mechClass, mechClass, shield, 8), slow = Bash(mechClass, mechClass, shield, 5);
    const float share = half.Damage / std::max(0.001f, full.Damage);
    CheckReport(checker, fmt::format("bash at half speed: {:.1f} damage ({:.2f}x the full)", half.Damage, share),
                half.Connected && std::abs(share - 0.5f) <= 0.02f);
    CheckReport(checker,
                fmt::format("bash below 6 m/s (5): nothing ({}, {:.0f} damage)",
                            slow.Connected ? "connected" : "no connect", slow.Damage),
                !slow.Connected && slow.Damage == 0);

    // Only the name and the mass differ from the attacker's class, so any change in the result
    // comes from the mass.
    MechClass small = mechClass;
    small.Name = "40 t";
    small.Mass = 40;
    const BashRun light = Bash(mechClass, small, shield, 16);
    // The mass ratio is 75 / 40 = 1.875, still under the limit of 2, so the slide is 13.125 m and
    // the damage 56.25.
    constexpr float kSlide = 7 * 75 / 40.0f, kCapped = 30 * 75 / 40.0f;
    CheckReport(checker,
                fmt::format("bash on a 40 t target: knockback {:.2f} m (more than the 75 t's {:.2f}; 7 x 75 / 40 = "
                            "{:.2f}), damage {:.1f} (x 75 / 40 capped at 2: {:.1f})",
                            light.Knockback, full.Knockback, kSlide, light.Damage, kCapped),
                light.Connected && light.Knockback > full.Knockback + 1 && std::abs(light.Knockback - kSlide) <= 0.6f &&
                    std::abs(light.Damage - kCapped) <= 0.1f);
    // Both limits apply here: 40 / 16 = 2.5 is cut to 1.5 and 95 / 40 = 2.375 is cut to 2, which
    // makes 30 x 1.5 x 2 = 90.
    CheckMelee(checker, "bash numbers: a heavy (95 t) on a 40 t is capped at 2x the mass; 1.5x the speed at most",
               BashDamage(shield, 40, 95, 40), 90);
}

void CheckWall(Checker& checker, const MechClass& mechClass, const WeaponDef& shield) {
    Engine::CollisionWorld level;
    // A slab 1 m thick that begins 6 m ahead and is wide and tall enough to stand across the whole
    // path.
    BuildBoxColliders(level, std::array{Aabb{{-10, 0, 6}, {10, 20, 7}}});
    const BashRun wall = Bash(mechClass, mechClass, shield, 16, &level);
    CheckReport(checker,
                fmt::format("bash into a wall: stopped ({}), no damage ({:.0f}), boost {:.2f} m/s after, the attacker "
                            "staggered ({})",
                            YesNo(wall.StoppedByWall), wall.Damage, wall.SpeedAfter, YesNo(wall.Staggered)),
                wall.StoppedByWall && !wall.Connected && wall.Damage == 0 && wall.SpeedAfter == 0 && wall.Staggered);
}

void CheckWorkingShield(Checker& checker, const WeaponDef& shield, const WeaponDef& testShoulder) {
    WeaponSystem whole, broken, lost, plain;
    for (WeaponSystem* weapons : {&whole, &broken, &lost})
        weapons->SetMounts({MakeMount(shield, MechSection::RightTorso, 0)});
    // The mounts exist only after SetMounts, so the damage to them has to come after it. Apart
    // from that one change each, the broken and the lost shield equal the whole one.
    broken.Mounts.front().ShieldHealth = 0;
    lost.Mounts.front().Destroyed = true;
    plain.SetMounts({MakeMount(testShoulder, MechSection::LeftTorso, 0)});
    CheckReport(checker,
                "bash needs a working shield: a whole one can; none, broken (pool 0), lost (its side gone) or one "
                "without bash numbers can't",
                FindBashShield(whole) && !FindBashShield(broken) && !FindBashShield(lost) && !FindBashShield(plain) &&
                    !FindBashShield({}));
}

void CheckRaisedShield(Checker& checker, const MechClass& mechClass, const WeaponDef& shield,
                       const WeaponDef& testShield) {
    ShieldRig target(mechClass, {MakeMount(testShield, MechSection::LeftArm, 0)});
    // Holds the shield a little longer than it takes to rise, so that it is fully up when the bash
    // lands.
    target.Raise(testShield.RaiseSeconds + 0.05f);
    // At the reference speed and with equal masses this is the plain 30, and all of it should end
    // in the shield.
    const float damage = BashDamage(shield, 16, 75, 75);
    const DamageResult result = target.TakeFrom(0, MechSection::CenterTorso, damage, DamageType::Impact);
    const float through = result.ArmourTaken + result.StructureTaken;
    CheckReport(checker,
                fmt::format("bash on a raised shield facing it: the shield took {:.1f} of {:.1f}, the sections {:.1f}",
                            result.ShieldAbsorbed, damage, through),
                IsNear(result.ShieldAbsorbed, damage) && through == 0);
}

} // namespace

void CheckShieldBash(Checker& checker, const MechClass& mechClass, const WeaponDef& shield,
                     const WeaponDef& shoulderShield) {
    // Has to be a named local: the scope lasts until the function returns, which covers every
    // check below and the early return.
    const GameDriveScope drive; // only the game's own drive knows staggering
    const std::optional<WeaponDef> cyclops = LoadWeaponDef("CyclopsShield"), paragon = LoadWeaponDef("ParagonShield");
    CheckReport(checker, "bash: the Cyclops's and the Paragon's shields load", cyclops && paragon);
    // The checks below dereference both definitions, so nothing more can run if either failed to
    // load.
    if (!cyclops || !paragon) return;
    CheckNumbers(checker, *cyclops, *paragon, shield, shoulderShield);
    CheckStrike(checker, mechClass, *cyclops);
    CheckWall(checker, mechClass, *cyclops);
    CheckWorkingShield(checker, *cyclops, shoulderShield);
    CheckRaisedShield(checker, mechClass, *cyclops, shield);
}
