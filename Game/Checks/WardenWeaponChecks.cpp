/*
 * Simulates the revolver cannon and the stun baton in fixed steps of kCheckStep and compares the
 * outcome with literal expectations. Both public checks first compare the given definition with
 * its intended numbers, then put the weapon to use. The revolver goes through a GunStand for its
 * cylinder and a braced shot, and through a bare WeaponSystem for its spread. The baton goes
 * through BatonSwing, which feeds the hits of a blade rig into the target's health and reactor
 * heat. The hand-written loops here update the weapons first and drive the mech after, within the
 * same step.
 */
#include "Checks/PatrolChecks.h"

#include "Checks/ClassFixtures.h"
#include "Checks/GunFixtures.h"
#include "Checks/MeleeFixtures.h"

#include "Combat/WeaponState.h"

using DirectX::XMFLOAT3;

// The Warden's revolver cannon and its stun baton.

namespace {

// Holds the trigger down and logs the time of each shot, then repeats the run for longer on a
// fresh stand to use up the ammunition.
void CheckCylinder(Checker& checker, const MechClass& warden, const WeaponDef& revolver) {
    GunStand stand(warden, revolver);
    stand.Weapons.Heat = nullptr; // the cylinder alone is judged
    const WeaponMount& mount = stand.Weapons.Mounts.front();
    std::vector<float> shots;
    std::string times;
    bool reloading = false, empty = false;
    for (float time = 0; time < 15; time += kCheckStep) {
        if (stand.Step(true) > 0) {
            times += fmt::format("{}{:.2f}", shots.empty() ? "" : ", ", time);
            shots.push_back(time);
        }
        // Adding up steps may miss 10 exactly, so the state is sampled within half a step of it.
        // 10 s lies well inside the reload, which runs from 6 s to 14 s.
        if (std::abs(time - 10) > kCheckStep / 2) continue;
        reloading = WeaponStateOf(mount, nullptr, false) == WeaponState::Reloading;
        empty = mount.Loaded == 0;
    }
    // The sixth shot falls at 5 x 1.2 = 6 s, and 8 s of reload put the seventh at 14 s. The
    // comparison also fails when the number of shots differs.
    constexpr float kExpected[] = {0, 1.2f, 2.4f, 3.6f, 4.8f, 6, 14};
    CheckReport(checker,
                fmt::format("held for 15 s: six shots 1.2 s apart, the 8 s reload, the seventh at 14 s ({})", times),
                std::ranges::equal(shots, kExpected, [](float a, float b) { return IsNear(a, b, 0.07f); }));
    CheckReport(checker, "reloading at 10 s: the cylinder empty, the weapon list says reloading", reloading && empty);
    // Seven shots leave 36 - 7 = 29 rounds, and AmmoLeft includes those still in the cylinder. The
    // eighth would come at 15.2 s, after the loop has ended.
    CheckReport(checker,
                fmt::format("after the reload: {} in the cylinder, {} rounds left", mount.Loaded, mount.AmmoLeft),
                mount.Loaded == 5 && mount.AmmoLeft == 29);

    GunStand all(warden, revolver);
    all.Weapons.Heat = nullptr;
    int fired = 0;
    // A full cylinder and its reload take 14 s, so the sixth cylinder starts at 70 s and fires its
    // last round at 76 s. 90 s therefore covers all 36 rounds.
    for (float time = 0; time < 90; time += kCheckStep) fired += all.Step(true);
    const WeaponMount& spent = all.Weapons.Mounts.front();
    CheckReport(checker, fmt::format("held for 90 s: {} shots, then empty", fired),
                fired == 36 && spent.AmmoLeft == 0 && WeaponStateOf(spent, nullptr, false) == WeaponState::Empty);
}

// Both guns sit on the same arm of one mech, so any difference in their braced spread comes from
// their definitions: the revolver brings its own factor of 0.15, the cannon gets 0.75.
void CheckSpread(Checker& checker, const MechClass& warden, const WeaponDef& revolver, const WeaponDef& cannon) {
    MechController mech = PlaceMech(warden);
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(revolver, MechSection::RightArm, 1), MakeMount(cannon, MechSection::RightArm, 2)});
    // Spread eases towards its new size over several updates, so time has to pass before it is
    // read. No trigger is held meanwhile.
    const auto wait = [&](float seconds) {
        for (float time = 0; time < seconds; time += kCheckStep) {
            weapons.Update(kCheckStep, mech, nullptr, {}, {0, 8, 100}, {});
            DriveStep(mech);
        }
    };
    wait(2);
    CheckMelee(checker, "revolver spread standing (deg)", weapons.Spread(weapons.Mounts[0]), 0.8f);
    // The toggle is sent for one step; the steps in wait then carry default input while the mech
    // settles into its brace. The revolver should end at 0.8 x 0.15 = 0.12 degrees.
    DriveStep(mech, {.BraceToggle = true});
    wait(4);
    CheckMelee(checker, "revolver spread braced (deg)", weapons.Spread(weapons.Mounts[0]), 0.8f * 0.15f);
    CheckMelee(checker, "cannon spread braced, as before (deg)", weapons.Spread(weapons.Mounts[1]),
               cannon.BaseSpread * 0.75f);
}

void CheckBracedShot(Checker& checker, const MechClass& warden, const MechClass& medium, const WeaponDef& revolver) {
    GunStand stand(warden, revolver);
    const TargetMech target(medium, {0, 0, 100}, 180);
    Hit struck;
    float damage = 0;
    // The callback just records the hit and its damage; nothing is taken off the target's health.
    const ShotWorld world{
        nullptr, {&target.Target, 1}, -1, {}, [&](const Hit& hit, float amount, DamageType, const WeaponDef&) {
            struck = hit;
            damage = amount;
        }};
    DriveStep(stand.Mech, {.BraceToggle = true});
    DriveFor(stand.Mech, 2);
    for (float time = 0; time < 3; time += kCheckStep) {
        // The trigger is down for a single step, 2 s into the loop, so the weapon has had time to
        // steady. The remaining second lets the shell cover the 100 m.
        const bool trigger = time >= 2 && time < 2 + kCheckStep;
        stand.Weapons.Update(kCheckStep, stand.Mech, nullptr, {.Group1 = trigger}, {0, 8.3f, 100}, world);
        DriveStep(stand.Mech);
    }
    CheckReport(checker,
                fmt::format("a braced shot at 100 m hits the medium: {} ({}) for {:.0f}", SectionName(struck.Section),
                            FacingName(struck.Facing), damage),
                damage == revolver.Damage && struck.TargetId == target.Target.Id && struck.Facing == MechFacing::Front);
    // The Warden's heat is scaled by 100 / 80, so the 10 heat of a shot shows as 12.5.
    CheckMelee(checker, "a shot's heat on the Warden (10 x 100 / 80, #186)", stand.Heat.Heat,
               revolver.HeatPerShot * 100 / 80);
}

/// One swing of the baton at a mech ahead, and what it did to that mech's reactor.
struct BatonSwing {
    // The whole swing runs in the constructor, so the members hold the finished result afterwards.
    // The starting heat is set after the reset, which would otherwise wipe it.
    BatonSwing(const MechClass& warden, const WeaponDef& baton, const MechClass& targetClass, float distance,
               float heat = 0)
        : Target(targetClass, {0, 0, distance}, 180) {
        Health.Reset(targetClass);
        Heat.Reset(targetClass);
        Heat.Heat = heat;
        BladeRig rig(PlaceMech(warden).State(), baton, {&Target.Target, 1}, MechSection::LeftArm);
        // Damage is applied first because HitHeat needs its result. The callback refers to this
        // object's members, which is fine as the rig ends with the constructor.
        rig.OnHit = [&](const Hit& hit, float damage, DamageType type, const WeaponDef& weapon) {
            const DamageResult result =
                ApplyMeleeHit(Health, nullptr, hit, damage, type, Target.Mech.State().TorsoHeading, nullptr);
            Heat.AddHeat(HitHeat(result, damage, weapon), HeatSource::Weapons);
        };
        rig.Swing();
        Hits = rig.Hits;
        Damage = rig.Damage;
    }

    TargetMech Target;
    MechHealth Health;
    MechHeat Heat;
    int Hits = 0;
    float Damage = 0;
};

} // namespace

void CheckRevolver(Checker& checker, const MechClass& warden, const MechClass& medium, const WeaponDef& revolver,
                   const WeaponDef& cannon) {
    // Floats are compared exactly, so whoever changes a number in the weapon's definition has to
    // change it here too.
    CheckReport(checker,
                "revolver cannon: a 110 ballistic shell, 6-round cylinder, 1.2 s between shots, 8 s reload, 36 rounds, "
                "700 m, 10 heat (#186), 0.8 degree spread, x 0.15 braced",
                revolver.Is(WeaponKind::Shell) && revolver.DamageType == 0 && revolver.Damage == 110 &&
                    revolver.Magazine == 6 && revolver.CooldownSeconds == 1.2f && revolver.ReloadSeconds == 8 &&
                    revolver.Ammo == 36 && revolver.Range == 700 && revolver.HeatPerShot == 10 &&
                    revolver.BaseSpread == 0.8f && revolver.BracedSpread == 0.15f);
    CheckReport(checker, "the cannon has no magazine (a shot every 4 s, as before)",
                cannon.Magazine == 0 && cannon.BracedSpread == 0);
    CheckCylinder(checker, warden, revolver);
    CheckSpread(checker, warden, revolver, cannon);
    CheckBracedShot(checker, warden, medium, revolver);
}

void CheckStunBaton(Checker& checker, const MechClass& warden, const MechClass& medium, const WeaponDef& baton) {
    CheckReport(checker,
                "stun baton: melee, 20 damage, 7.5 m reach, 80 degree arc, 0.25 / 0.2 / 0.4 s, 2 s cooldown, 4 heat, a "
                "35 heat burst, 1 m knockback",
                baton.Is(WeaponKind::Melee) && baton.DamageType == 3 && baton.Damage == 20 && baton.Reach == 7.5f &&
                    baton.Arc == 80 && baton.WindUpSeconds == 0.25f && baton.StrikeSeconds == 0.2f &&
                    baton.RecoverySeconds == 0.4f && baton.CooldownSeconds == 2 && baton.HeatPerShot == 4 &&
                    baton.HitHeat == 35 && baton.Knockback == 1);

    BatonSwing near(warden, baton, medium, 6);
    // From cold the burst reaches about 35, far below 100, so the reactor must still run after an
    // update. The 0.5 slack leaves room for a step of cooling.
    near.Heat.Update(near.Target.Mech, near.Health, kCheckStep, false);
    CheckReport(checker,
                fmt::format("a medium 6 m ahead: {} hit for {:.0f}, its heat {:.0f}, shut down: {}", near.Hits,
                            near.Damage, near.Heat.Heat, YesNo(!near.Heat.IsRunning())),
                near.Hits == 1 && near.Damage == baton.Damage && IsNear(near.Heat.Heat, baton.HitHeat, 0.5f) &&
                    near.Heat.IsRunning());

    BatonSwing hot(warden, baton, medium, 6, 70);
    // 70 + 35 = 105 passes the limit of 100. The peak is read before the update can change it; the
    // update then shuts the reactor down, and the drive step lets the mech's stance follow.
    const float peak = hot.Heat.Heat;
    hot.Heat.Update(hot.Target.Mech, hot.Health, kCheckStep, false);
    DriveStep(hot.Target.Mech);
    const bool down = hot.Target.Mech.State().Stance == MechStance::PoweredDown;
    CheckReport(checker,
                fmt::format("a medium at 70 heat: the burst takes it to {:.0f}, shut down: {}", peak, YesNo(down)),
                peak >= 100 && !hot.Heat.IsRunning() && down);

    // A Warden takes the burst as 35 x 100 / 80 = 43.75 heat. At 12 m the other target is beyond
    // the 7.5 m reach.
    const BatonSwing own(warden, baton, warden, 5), far(warden, baton, medium, 12);
    CheckMelee(checker, fmt::format("on another Warden ({} hit): its heat", own.Hits), own.Heat.Heat,
               baton.HitHeat * 100 / 80);
    CheckReport(checker,
                fmt::format("a medium 12 m ahead is out of reach: {} hits, heat {:.0f}", far.Hits, far.Heat.Heat),
                far.Hits == 0 && far.Heat.Heat == 0);

    BladeRig rig(PlaceMech(warden).State(), baton, {}, MechSection::LeftArm);
    // A negative MeleeEngagement means that the baton is put away.
    const bool awayBefore = rig.Weapons.MeleeEngagement < 0;
    float out = 0;
    for (float time = 0; time < 12; time += kCheckStep) {
        rig.Step(time == 0);
        if (rig.Weapons.MeleeEngagement >= 0) out += kCheckStep;
    }
    // 0.25 + 0.2 + 0.4 + 5 gives 5.85 s, so the 12 s loop also sees the baton go away again. The
    // slack is there because time is counted in whole steps.
    const float expected = baton.StrikeSeconds + baton.WindUpSeconds + baton.RecoverySeconds + 5;
    CheckReport(
        checker,
        fmt::format("the baton is out from the swing until 5 s after it: {:.2f} s (expected {:.2f}), away again "
                    "after",
                    out, expected),
        awayBefore && IsNear(out, expected, 0.025f) && rig.Weapons.MeleeEngagement < 0);
}
