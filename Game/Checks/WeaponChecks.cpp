/*
 * Checks the cannon and the laser: their numbers, shell drop, rate of fire, heat, recoil, blocked
 * muzzle and spread. Where a shot at a target matters, a Duel plays shooter and target together;
 * other checks step a shell, a mech or a WeaponSystem by itself. CheckWeapons loads both
 * definitions and stops if either is absent, since what follows dereferences them.
 * CheckMuzzleAndSpread loads the cannon again for itself, so the two can be called independently.
 * Time runs at 120 steps a second, which is where the step counts and rate factors come from.
 */
#include "Checks/ClassFixtures.h"
#include "Checks/GunFixtures.h"

#include "Combat/Shell.h"
#include "Mech/BodyGeometry.h"
#include "Mech/WorldCast.h"
#include "Physics/CollisionWorld.h"
#include "Physics/VectorMath.h"

using DirectX::XMFLOAT3;
using Engine::operator-;

namespace {

// Forward is the world's +z, whatever way a mech faces.
constexpr XMFLOAT3 Ahead(const XMFLOAT3& point, float up, float forward) {
    return {point.x, point.y + up, point.z + forward};
}

// ---- Cannon and laser ----------------------------------------------------------------------------------------------

void CheckNumbers(Checker& checker, const WeaponDef& cannon, const WeaponDef& laser) {
    // Compares exactly, so the literals below have to change together with the weapon files. The
    // definition keeps its damage type as a plain number, hence the cast.
    const auto has = [](const WeaponDef& weapon, DamageType type, float damage, float cycle, float range, float heat,
                        int ammo) {
        return weapon.DamageType == static_cast<int>(type) && weapon.Damage == damage &&
               weapon.CooldownSeconds == cycle && weapon.Range == range && weapon.HeatPerShot == heat &&
               weapon.Ammo == ammo;
    };
    CheckReport(checker, "cannon: 120 ballistic, one per 4 s, 1,200 m, 14 heat (#186), 30 rounds",
                cannon.Is(WeaponKind::Shell) && has(cannon, DamageType::Ballistic, 120, 4, 1200, 14, 30));
    CheckReport(checker, "laser: 60 energy over 1 s, one per 3 s, 500 m, 18 heat, no ammo",
                laser.Is(WeaponKind::Beam) && laser.BeamSeconds == 1 &&
                    has(laser, DamageType::Energy, 60, 3, 500, 18, 0));
}

// Fires a shell level from 50 m up into an empty world and compares its fall with half the gravity
// times the time squared.
void CheckDrop(Checker& checker, const WeaponDef& cannon) {
    WeaponSystem::Shell shell{.Position = {0, 50, 0}, .Velocity = {0, 0, cannon.ShellSpeed}};
    while (shell.Alive && shell.Position.z < cannon.Range) shell.Step(cannon, kCheckStep, {});
    // The time comes from where the shell really stopped, which can be slightly beyond the range,
    // so the formula and the simulation are compared at the same moment.
    const float seconds = shell.Position.z / cannon.ShellSpeed;
    const float drop = 0.5f * cannon.Gravity * seconds * seconds;
    CheckNear(checker, "cannon drop at 1,200 m", 50 - shell.Position.y, drop, "m");
    CheckReport(checker, fmt::format("cannon drop is visible at 1,200 m ({:.1f} m)", drop), drop > 10);
}

/// What one shot of the laser does when it leaves the target after a time.
float LaserDamageOver(const MechClass& mechClass, const WeaponDef& laser, float onTarget) {
    Duel duel(mechClass, {MakeMount(laser, MechSection::LeftArm, 1)});
    // The trigger is down in the first step alone; the beam then burns on for its 1 s, which 1.5 s
    // covers. On target for 0.5 s, it should do half of its 60 damage.
    for (float time = 0; time < 1.5f; time += kCheckStep) duel.Step({.Group1 = time == 0}, time < onTarget);
    return duel.Damage;
}

// Fires both weapons together from one mech, so the heat adds up in one WeaponSystem while each
// mount keeps its own cycle.
void CheckRateOfFire(Checker& checker, const MechClass& mechClass, const WeaponDef& cannon, const WeaponDef& laser) {
    Duel duel(mechClass, {MakeMount(cannon, MechSection::RightArm, 1), MakeMount(laser, MechSection::LeftArm, 2)});
    const WeaponMount &cannonMount = duel.Weapons.Mounts[0], &laserMount = duel.Weapons.Mounts[1];
    int cannonShots = 0, laserShots = 0;
    float recoil = 0;
    // 1019 steps are just under 8.5 s: after the cannon's third shot at 8 s and before the laser's
    // fourth at 9 s.
    for (int step = 0; step < 1019; ++step) {
        duel.Step({.Group1 = true, .Group2 = true});
        cannonShots += cannonMount.Fired;
        laserShots += laserMount.Fired;
        // The jolt is read in the step of the shot, before it can die away. Each shot overwrites
        // it, so the last one is judged.
        if (cannonMount.Fired) recoil = duel.Shooter.State().HitJolt;
    }
    CheckReport(checker,
                fmt::format("held for 8.5 s: cannon fires 3 times (0, 4, 8 s), laser 3 (0, 3, 6 s): {} and {}",
                            cannonShots, laserShots),
                cannonShots == 3 && laserShots == 3);
    CheckReport(checker, fmt::format("cannon ammo 30 -> {}", cannonMount.AmmoLeft), cannonMount.AmmoLeft == 27);
    // 3 x 14 + 3 x 18 = 96 heat.
    CheckNear(checker, "heat made (3 x 14 + 3 x 18)", duel.Weapons.HeatGenerated,
              3 * laser.HeatPerShot + 3 * cannon.HeatPerShot, "");
    CheckNear(checker, "each cannon shot rocks the torso", recoil, cannon.RecoilDegrees, "deg");

    // A copy with a single round. In 9 s a loaded cannon would fire at 0, 4 and 8 s, so one shot
    // proves that the ammunition stopped it.
    WeaponDef lastRound = cannon;
    lastRound.Ammo = 1;
    Duel empty(mechClass, {MakeMount(lastRound, MechSection::RightArm, 1)});
    for (float time = 0; time < 9; time += kCheckStep) empty.Step({.Group1 = true});
    CheckReport(checker, "an empty cannon stops firing", empty.Shots == 1);
}

void CheckRecoil(Checker& checker, const MechClass& mechClass, const WeaponDef& cannon) {
    MechController mech = PlaceMech(mechClass);
    // A 90 degree turn is asked for so that the torso is still twisting throughout the
    // measurement.
    DriveStep(mech, {.AimYawDelta = 90});
    mech.Recoil(cannon.RecoilDegrees, cannon.RecoilSeconds);
    const float before = TorsoTwist(mech.State());
    for (int step = 0; step < 30; ++step) DriveStep(mech);
    // 30 steps are a quarter of a second, so the twist is multiplied by 4 to get degrees per
    // second. This relies on the recoil lasting at least that long.
    CheckNear(checker, "twist rate while recoiling (half)", (TorsoTwist(mech.State()) - before) * 4,
              0.5f * mechClass.TorsoTwistRate, "deg/s");
}

} // namespace

void CheckWeapons(Checker& checker, const MechClass& mechClass) {
    const std::optional<WeaponDef> cannon = LoadWeaponDef("Cannon"), laser = LoadWeaponDef("Laser");
    CheckReport(checker, "weapons: the cannon and laser files load", cannon && laser);
    if (!cannon || !laser) return;
    CheckNumbers(checker, *cannon, *laser);
    CheckDrop(checker, *cannon);
    CheckNear(checker, "laser held on target for 1 s", LaserDamageOver(mechClass, *laser, 1), laser->Damage, "damage");
    CheckNear(checker, "laser on target for 0.5 s", LaserDamageOver(mechClass, *laser, 0.5f), laser->Damage / 2,
              "damage");
    CheckRateOfFire(checker, mechClass, *cannon, *laser);
    CheckRecoil(checker, mechClass, *cannon);

    MechHealth armless;
    armless.Reset(mechClass);
    // Armour and structure together are exactly what it takes to destroy the arm.
    armless.ApplyDamage(MechSection::RightArm, MechFacing::Front, mechClass.ArmArmor + mechClass.ArmStructure,
                        DamageType::Ballistic);
    Duel duel(mechClass, {MakeMount(*cannon, MechSection::RightArm, 1)});
    // The damaged health is passed straight to the weapons instead of going through Step, so the
    // duel itself stays intact for the shot that follows.
    duel.Weapons.Update(kCheckStep, duel.Shooter, &armless, {.Group1 = true}, {0, 8.3f, 100}, duel.World);
    CheckReport(checker, "a destroyed right arm's cannon doesn't fire", duel.Weapons.ShotsThisFrame == 0);

    duel.Shoot(1);
    const Hit& hit = duel.LastHit;
    CheckReport(checker,
                fmt::format("a cannon shell at 100 m hits: {} ({}) for {:.0f}", SectionName(hit.Section),
                            FacingName(hit.Facing), duel.LastDamage),
                hit.TargetId == 7 && hit.Facing == MechFacing::Front && duel.LastDamage == cannon->Damage);
}

// ---- Muzzle and spread ---------------------------------------------------------------------------------------------

namespace {

// Builds a fresh collision world from the buildings and tests the line from the right arm to the
// aim point. Either a building or the shooter's own section boxes can block it.
bool IsMuzzleBlocked(const MechState& shooter, const XMFLOAT3& aimPoint, std::span<const Aabb> buildings = {}) {
    std::array<SectionBox, 9> boxes;
    shooter.SectionBoxes(boxes);
    Engine::CollisionWorld world;
    BuildBoxColliders(world, buildings);
    return IsFireLineBlocked(BodyPoint(shooter, MechSection::RightArm), aimPoint,
                             {.Collision = &world, .OwnBoxes = boxes});
}

void CheckMuzzle(Checker& checker, const MechClass& mechClass, const WeaponDef& cannon) {
    const MechController shooter = PlaceMech(mechClass);
    const XMFLOAT3 muzzle = BodyPoint(shooter.State(), MechSection::RightArm);
    // Two walls of the same size, 1 m deep, differ in distance alone. The aim point 200 m ahead
    // lies beyond both, so each stands across the line of fire.
    const Aabb near{{-10, 0, muzzle.z + 5}, {10, 20, muzzle.z + 6}};
    const Aabb far{{-10, 0, muzzle.z + 50}, {10, 20, muzzle.z + 51}};
    const XMFLOAT3 ahead = Ahead(muzzle, 0, 200);
    CheckReport(checker, "blocked: a building 5 m in front of the muzzle",
                IsMuzzleBlocked(shooter.State(), ahead, {&near, 1}));
    CheckReport(checker, "not blocked: a building 50 m out (the shot just hits it)",
                !IsMuzzleBlocked(shooter.State(), ahead, {&far, 1}));
    CheckReport(checker, "not blocked: open ground ahead", !IsMuzzleBlocked(shooter.State(), ahead));
    CheckReport(checker, "blocked: aiming behind, through the mech's own body",
                IsMuzzleBlocked(shooter.State(), {0, muzzle.y, -50}));

    Engine::CollisionWorld world;
    BuildBoxColliders(world, {&near, 1});
    Duel duel(mechClass, {MakeMount(cannon, MechSection::RightArm, 1)});
    // The wall must be in place before the first step. The world is declared ahead of the duel, so
    // it outlives the pointer kept there.
    duel.World.Collision = &world;
    for (float time = 0; time < 1; time += kCheckStep) duel.Step({.Group1 = true});
    CheckReport(checker, "a blocked weapon doesn't fire (and says so)",
                duel.Shots == 0 && duel.Weapons.Mounts[0].Blocked);
}

// Sends the toggle for one step and then gives the mech 2 s to finish bracing.
MechController Braced(const MechClass& mechClass) {
    MechController mech = PlaceMech(mechClass);
    DriveStep(mech, {.BraceToggle = true});
    DriveFor(mech, 2);
    return mech;
}

void CheckSpread(Checker& checker, const MechClass& mechClass, const WeaponDef& cannon) {
    CheckNear(checker, "spread standing", MotionSpreadOf(PlaceMech(mechClass).State()), 1, "x");
    CheckNear(checker, "spread at full speed", MotionSpreadOf(AtTopSpeed(mechClass).State()), 1.5f, "x");
    MechController walking = PlaceMech(mechClass);
    // One third is the highest throttle without a penalty. 20 s of driving let the mech reach its
    // steady speed first.
    walking.SetThrottle(1 / 3.0f);
    DriveFor(walking, 20);
    CheckNear(checker, "spread at 1/3 throttle (not above it)", MotionSpreadOf(walking.State()), 1, "x");
    CheckNear(checker, "spread braced", MotionSpreadOf(Braced(mechClass).State()), 0.75f, "x");

    // The mech isn't driven in the loop, so its state stays at top speed and just the weapons'
    // steadiness changes.
    MechController running = AtTopSpeed(mechClass);
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(cannon, MechSection::RightArm, 1)});
    for (float time = 0; time < 2; time += kCheckStep)
        weapons.Update(kCheckStep, running, nullptr, {}, {0, 8, 200}, {});
    CheckNear(checker, "the spread eases to the moving size", weapons.Steadiness.Motion, 1.5f, "x");
}

// Fires thousands of shots and measures each one's angle from the aim. The definition is taken by
// value, so the changes below don't reach the caller.
void CheckCone(Checker& checker, const MechClass& mechClass, WeaponDef cannon) {
    constexpr int kShots = 4000;
    cannon.Range = 1; // a shell that has left is of no more interest
    // With 0 the weapon doesn't run out of ammunition, and without a cooldown a shot can leave in
    // each step.
    cannon.Ammo = 0;
    cannon.CooldownSeconds = 0;
    MechController shooter = PlaceMech(mechClass);
    const XMFLOAT3 muzzle = BodyPoint(shooter.State(), MechSection::RightArm), aimPoint = Ahead(muzzle, 500, 500);
    const XMFLOAT3 aim = Engine::Normalize(aimPoint - muzzle);
    WeaponSystem weapons;
    weapons.SetMounts({MakeMount(cannon, MechSection::RightArm, 1)});
    const float cone = weapons.Spread(weapons.Mounts[0]);

    float widest = 0, sum = 0;
    int shots = 0;
    while (shots < kShots) {
        weapons.Update(kCheckStep, shooter, nullptr, {.Group1 = true}, aimPoint, {});
        // Without a shot the count would stand still and the loop wouldn't end. Leaving early
        // keeps shots below kShots, which fails the check.
        if (weapons.Shots.empty()) break;
        // The cross product keeps small angles exact.
        const XMFLOAT3 way = Engine::Normalize(weapons.Shots[0].Velocity);
        // The cross product of two unit vectors has the sine of their angle as its length.
        // Rounding can push it above 1, where asin has no result, hence the limit.
        const float angle = std::asin(std::min(1.0f, Engine::Length(Engine::Cross(aim, way)))) * kDegreesPerRadian;
        widest = std::max(widest, angle);
        sum += angle;
        ++shots;
    }
    CheckReport(checker, fmt::format("spread: no shot outside the cone (widest {:.3f} of {:.1f} deg)", widest, cone),
                shots == kShots && widest <= cone + 0.001f);
    // Shots spread evenly over a disc lie on average 2/3 of the radius from its centre: 0.2
    // degrees for a 0.3 degree cone. Picking the radius evenly would crowd the middle and give
    // half.
    CheckNear(checker, "spread: the average shot is 2/3 of the way out", sum / kShots, cone * 2 / 3, "deg");
}

} // namespace

void CheckMuzzleAndSpread(Checker& checker, const MechClass& mechClass) {
    // If loading fails, a default definition takes its place, so there is no empty optional to
    // dereference.
    const WeaponDef cannon = LoadWeaponDef("Cannon").value_or(WeaponDef{});
    CheckMuzzle(checker, mechClass, cannon);
    CheckSpread(checker, mechClass, cannon);
    CheckCone(checker, mechClass, cannon);

    Duel braced(mechClass, {MakeMount(cannon, MechSection::RightArm, 1)});
    // The braced mech replaces the duel's own shooter before the step that fires, so the jolt read
    // afterwards is already the reduced one.
    braced.Shooter = Braced(mechClass);
    braced.Step({.Group1 = true});
    CheckNear(checker, "braced cannon recoil (60%)", braced.Shooter.State().HitJolt, 0.6f * cannon.RecoilDegrees,
              "deg");
}
