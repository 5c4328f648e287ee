/*
 * Drives the weapon simulation through short staged fights and checks what comes out: shots, hits,
 * heat, beams, swings, shields and drawn items. A test typically arms a Shooter with mounts,
 * points its Aim and World at something, advances time with triggers held or released, then reads
 * the mounts, the collected Hits and the per-frame lists. World only refers to colliders, targets
 * and boxes that are locals of the test, so these must stay alive while time runs. Aim, World, the
 * mech and the live mounts may be changed between runs, and the next run works with the new
 * values. The last test instead loads the shipped weapon files and compares their heat by class.
 */
#include "CombatFixture.h"

#include "Combat/Shell.h"
#include "Combat/WeaponDraws.h"
#include "Combat/WeaponFlight.h"
#include "Combat/WeaponState.h"

#include "Mech/BodyGeometry.h"
#include "Mech/WorldCast.h"
#include "Physics/VectorMath.h"

#include "Core/Paths.h"
#include "View/SceneView.h"

#include <algorithm>
#include <filesystem>
#include <random>
#include <set>

using DirectX::XMFLOAT3;
using Engine::operator-;
using Engine::operator+;

namespace {

// Holds down group 1 only. It fires mounts made with 1 as their last argument; those made with 4
// answer to Group4, and the blades made with 3 to Melee.
constexpr WeaponTriggers kFire{.Group1 = true};

// Half a second between shots and no heat, so that a test can count shots by the clock without
// heat holding any back. Tests change just the fields they are about.
WeaponDef MakeGun() {
    WeaponDef gun;
    gun.CooldownSeconds = 0.5f;
    gun.HeatPerShot = 0;
    return gun;
}

// Follows five rounds through magazines of two: 2, 2 and a last one of 1. With 0.5 s between
// shots, rounds leave at about 0 and 0.5 s, the 2 s reload ends near 2.5 s, two more leave by 3 s,
// and the 4 s reload for the last magazine ends near 7 s. The run lengths stop just before and
// just after these moments, so changing a time in the gun means changing them too.
TEST(WeaponSystemTest, MagazinesEmptyAndReloadUntilNothingIsLeft) {
    WeaponDef gun = MakeGun();
    gun.Ammo = 5;
    gun.Magazine = 2;
    gun.ReloadSeconds = 2;
    gun.LastReloadSeconds = 4;
    Shooter shooter;
    shooter.Arm(MakeMount(gun, 5, 1));
    EXPECT_EQ(shooter.Mount().Loaded, 2);
    // Three rounds remain besides the two loaded; they count as two magazines because the
    // half-filled one is rounded up.
    EXPECT_EQ(WeaponSystem::MagazinesLeft(shooter.Mount()), 2);
    EXPECT_EQ(shooter.Run(0.6f, kFire), 2);
    EXPECT_TRUE(WeaponSystem::IsReloading(shooter.Mount()));
    EXPECT_EQ(shooter.Run(1.85f, kFire), 0);
    EXPECT_EQ(shooter.Run(0.8f, kFire), 2);
    EXPECT_TRUE(WeaponSystem::IsLastMagazine(shooter.Mount()));
    // The clock stands at about 6.95 s here, just short of the end of the long reload.
    EXPECT_EQ(shooter.Run(3.7f, kFire), 0) << "the last magazine takes longer";
    EXPECT_EQ(shooter.Run(20, kFire), 1);
    EXPECT_EQ(shooter.Mount().AmmoLeft, 0);
    // With no rounds left a manual reload is refused and reports false.
    EXPECT_FALSE(shooter.Weapons.ManualReload());

    shooter.Weapons.RefillMagazines();
    // Without AutoReload an empty magazine stays empty until ManualReload is called, even with the
    // trigger held.
    shooter.Weapons.AutoReload = false;
    EXPECT_EQ(shooter.Run(0.6f, kFire), 2);
    EXPECT_FALSE(WeaponSystem::IsReloading(shooter.Mount())) << "nobody has asked for it";
    EXPECT_EQ(WeaponStateOf(shooter.Mount(), nullptr, false), WeaponState::Empty);
    EXPECT_TRUE(shooter.Weapons.ManualReload()) << "also while the gun cools down";
    EXPECT_TRUE(WeaponSystem::IsReloading(shooter.Mount()));
    // Two of the three seconds go into the reload; the rest is enough for both rounds, 0.5 s
    // apart.
    EXPECT_EQ(shooter.Run(3, kFire), 2);
    EXPECT_EQ(shooter.Run(5, kFire), 0) << "nobody reloads";
}

TEST(WeaponSystemTest, GunsFlashOnlyWhenTheyHaveJustFired) {
    Shooter shooter;
    shooter.Arm(MakeMount(MakeGun(), MechSection::RightArm, 1));
    // Builds a new view at each call, so the count covers only the flashes that are lit at that
    // moment and nothing piles up between calls.
    const auto lights = [&] {
        Engine::SceneView view;
        AppendMuzzleFlashes(view, shooter.Weapons, shooter.Mech.State());
        return view.Lights.size();
    };
    EXPECT_EQ(lights(), 0u);
    shooter.Run(kStep, kFire);
    EXPECT_EQ(lights(), 1u);
    shooter.Run(0.1f, {});
    EXPECT_EQ(lights(), 0u);
}

// AmmoLeft includes the loaded rounds. One shot leaves 29 of 30, and the reload throws away the 9
// still in the magazine, which leaves 20.
TEST(WeaponSystemTest, ManualReloadDropsTheLoadedRounds) {
    WeaponDef gun = MakeGun();
    gun.Ammo = 30;
    gun.Magazine = 10;
    gun.ReloadSeconds = 1;
    Shooter shooter;
    shooter.Arm(MakeMount(gun, 5, 1));
    EXPECT_FALSE(shooter.Weapons.ManualReload()) << "still full";
    shooter.Run(0.1f, kFire);
    EXPECT_TRUE(shooter.Weapons.ManualReload());
    EXPECT_EQ(shooter.Mount().AmmoLeft, 20);
    EXPECT_FALSE(shooter.Weapons.ManualReload()) << "already at it";
    shooter.Run(2, {});
    // Makes the loaded rounds the only ones left. A reload would now throw away the last
    // ammunition, so it has to be refused.
    shooter.Mount().AmmoLeft = shooter.Mount().Loaded = 5;
    EXPECT_FALSE(shooter.Weapons.ManualReload()) << "he has no others";
}

// Ten seconds at a 0.1 s cooldown must give about 100 shots at any frame rate. If the time left
// over in a frame were lost, each shot would wait for a whole number of frames: at 12 frames a
// second that is 2 frames or 0.167 s, and only some 60 shots would come out.
TEST(WeaponSystemTest, TheRateOfFireDoesntFollowTheFrames) {
    for (const float frames : {12.0f, 47.0f, 60.0f, 144.0f}) {
        Shooter shooter;
        shooter.Weapons.Heat = nullptr;
        shooter.Arm(MakeMount({.Damage = 1, .CooldownSeconds = 0.1f, .HeatPerShot = 0}, MechSection::RightArm, 1));
        int shots = 0;
        for (int i = 0; i < static_cast<int>(10 * frames); ++i) {
            // Calls Update directly because the length of the frame is what is being tested here.
            shooter.Weapons.Update(1 / frames, shooter.Mech, nullptr, {.Group1 = true}, shooter.Aim, shooter.World);
            shots += shooter.Weapons.ShotsThisFrame;
        }
        EXPECT_NEAR(shots, 100, 1) << frames;
    }
}

// A shot is held back if its own heat would carry the reactor too far, not only once the reactor
// is too hot. With 20 per shot, 79 would rise to 99 and the gun fires; 85 would rise to 105 and it
// waits.
TEST(WeaponSystemTest, HeatHoldsTheShotThatWouldTripTheReactor) {
    WeaponDef gun = MakeGun();
    gun.HeatPerShot = 20;
    for (const auto& [heat, fires] : {std::pair(79.0f, true), std::pair(85.0f, false)}) {
        Shooter shooter;
        shooter.Arm(MakeMount(gun, 5, 1));
        shooter.Heat.Heat = heat;
        // Compares a count of shots with a bool, so true stands for exactly one shot; the 0.5 s
        // cooldown rules out a second one within 0.1 s.
        EXPECT_EQ(shooter.Run(0.1f, kFire), fires) << heat;
        EXPECT_EQ(shooter.Weapons.HeatGenerated, fires ? 20 : 0);
    }
}

TEST(WeaponSystemTest, LongBurstsGrowHotterUntilTheyPause) {
    WeaponDef gun = MakeGun();
    gun.CooldownSeconds = 0.1f;
    gun.HeatPerShot = 1;
    gun.SustainedHeatGrowth = 0.1f;
    Shooter shooter;
    // HeatGenerated goes on counting with no reactor attached, while no rising heat can interrupt
    // the long burst.
    shooter.Weapons.Heat = nullptr;
    shooter.Arm(MakeMount(gun, 5, 1));
    // Clears the counter and holds the trigger in half steps until some heat appears, which gives
    // the heat of a single shot. It fires that shot itself, so each measurement also prolongs the
    // burst, and it would loop forever with a gun that makes no heat.
    const auto heatOfNext = [&] {
        shooter.Weapons.HeatGenerated = 0;
        while (shooter.Weapons.HeatGenerated == 0) shooter.Run(kStep / 2, kFire);
        return shooter.Weapons.HeatGenerated;
    };
    EXPECT_EQ(heatOfNext(), 1);
    // Six seconds of fire bring the heat per shot to exactly one and a half times its start value.
    // The pause of 0.3 s that follows hardly lowers it, while the one of 0.6 s ends the burst and
    // the next shot costs 1 again.
    shooter.Run(6, kFire);
    EXPECT_FLOAT_EQ(heatOfNext(), 1.5f);
    shooter.Run(0.3f);
    EXPECT_GT(heatOfNext(), 1.4f);
    shooter.Run(0.6f);
    EXPECT_EQ(heatOfNext(), 1);
}

TEST(WeaponSystemTest, RotaryBarrelsSpinUpFirst) {
    Shooter shooter;
    shooter.Arm(LoadMount("RotaryCannon", 5, 1));
    // Stops just before the barrels are up to speed: they already turn, but no round has left.
    EXPECT_EQ(shooter.Run(0.59f, kFire), 0);
    EXPECT_TRUE(shooter.Mount().Spinning);
    EXPECT_GT(shooter.Run(1, kFire), 8);
    shooter.Run(0.3f);
    // Spin runs from 0 to 1 and falls gradually once the trigger is released. Losing 0.25 in 0.3 s
    // means that a full stop takes about 1.2 s.
    EXPECT_NEAR(shooter.Mount().Spin, 0.75f, 0.01f);
}

TEST(WeaponSystemTest, GunsWaitWhileSomethingCloseStandsInTheWay) {
    Shooter shooter;
    shooter.Arm(MakeMount(MakeGun(), 5, 1));
    const XMFLOAT3 muzzle = BodyPoint(shooter.Mech.State(), 5);
    Engine::CollisionWorld level;
    // The wall begins 10 in front of the muzzle and is 1 thick, so it crosses the line of fire
    // close to the gun.
    const Aabb wall{{-10, 0, muzzle.z + 10}, {10, 20, muzzle.z + 11}};
    BuildBoxColliders(level, {&wall, 1});
    shooter.World.Collision = &level;
    shooter.Run(0.1f, kFire);
    EXPECT_TRUE(shooter.Mount().Blocked);

    // The own body is in the way at any distance, a target never.
    shooter.World.Collision = nullptr;
    std::array<SectionBox, 9> body;
    shooter.Mech.State().SectionBoxes(body);
    shooter.World.OwnBoxes = body;
    // The line runs backwards from the muzzle and across to the other side, so it passes through
    // the mech's own boxes.
    EXPECT_TRUE(IsFireLineBlocked(muzzle, {-30, muzzle.y, -60}, shooter.World));
    const TargetMech target(7, {0, 0, 60}, 180);
    shooter.World.Targets = {&target.Target, 1};
    shooter.Aim = target.Boxes[2].Centre;
    // The blocked gun has not fired yet and so has no cooldown to wait for; it shoots as soon as
    // its line is free, although the target stands in that line.
    EXPECT_EQ(shooter.Run(0.1f, kFire), 1);
    shooter.Run(0.5f);
    ASSERT_EQ(shooter.Hits.size(), 1u);
    EXPECT_EQ(shooter.Hits[0].Where.TargetId, 7);
    // The target is turned by 180 degrees and looks back at the shooter, so the shell strikes its
    // front.
    EXPECT_EQ(shooter.Hits[0].Where.Facing, MechFacing::Front);
}

// Compares two ways of flying the same shell: inside the weapon system, frame by frame, and as a
// lone Shell stepped to its end. Both must agree on whether anything was hit, where, and on which
// target, section and side. A change to the flight code that treats shells in the system
// differently shows up here.
TEST(WeaponSystemTest, ShellsLandWhereTheSameShellFlownAloneLands) {
    Engine::CollisionWorld level;
    const Aabb houses[] = {
        {{-60, 0, 90}, {-30, 18, 110}}, {{20, 0, 200}, {70, 9, 205}}, {{-200, -2, -200}, {200, 0, 400}}};
    BuildBoxColliders(level, houses);
    const TargetMech first(7, {5, 0, 120}, 160), second(8, {-20, 0, 60}, 30);
    const HitTarget targets[] = {first.Target, second.Target};
    std::mt19937 random(31);
    // Takes the upper 24 bits of a draw, as many as a float holds exactly, and scales them into
    // low up to but not including high. The numbers of std::mt19937 are fixed by the standard
    // while those of the library distributions are not, so the shots are the same on every
    // platform.
    const auto draw = [&random](float low, float high) {
        return low + static_cast<float>(random() >> 8) * 0x1p-24f * (high - low);
    };
    Shooter shooter;
    shooter.World.Collision = &level;
    shooter.World.Targets = targets;
    int onTargets = 0, onLevel = 0;
    for (const char* name : {"Cannon", "MachineGun", "Bazooka"}) {
        WeaponMount mount = LoadMount(name, 5, 1);
        // Lets the gun fire again on each pass and keeps blasts from adding hits of their own,
        // since below exactly one hit is expected for a shell that strikes a target.
        mount.Def.CooldownSeconds = mount.Def.BlastRadius = mount.Def.HeatPerShot = 0;
        mount.Def.Magazine = mount.Def.Ammo = 0;
        shooter.Arm(mount);
        for (int shot = 0; shot < 150; ++shot) {
            const TargetMech& aimed = shot % 2 ? first : second;
            const SectionBox& box = aimed.Boxes[random() % 9];
            const float x = box.Centre.x + draw(-2, 2), y = box.Centre.y + draw(-2, 2);
            shooter.Aim = {x, y, box.Centre.z};
            shooter.Hits.clear();
            shooter.Weapons.Update(1.0f / 60, shooter.Mech, nullptr, kFire, shooter.Aim, shooter.World);
            // No shell left the gun on this pass, so there is nothing to compare.
            if (shooter.Weapons.Shots.empty()) continue;
            // Starts from the recorded position and velocity, which already contain the spread, so
            // both shells set out on the same path.
            WeaponSystem::Shell alone{.Position = shooter.Weapons.Shots[0].Position,
                                      .Velocity = shooter.Weapons.Shots[0].Velocity};
            // Overwritten at each step, so it ends up with the result of the last one. It stays
            // empty if the shell dies without touching anything.
            std::optional<Hit> expected;
            while (alone.Alive) expected = alone.Step(mount.Def, 1.0f / 60, shooter.World);

            std::optional<ShotImpact> impact;
            // Keeps the first impact only. It has to be called after each Update, the firing one
            // included, because a shell may land in the very frame in which it was fired.
            const auto look = [&] {
                if (!impact && !shooter.Weapons.Impacts.empty()) impact = shooter.Weapons.Impacts[0];
            };
            look();
            while (!shooter.Weapons.GetFlight()->Projectiles.empty()) {
                // Releases the triggers, so that no second shell joins the one being followed.
                shooter.Weapons.Update(1.0f / 60, shooter.Mech, nullptr, {}, shooter.Aim, shooter.World);
                look();
            }
            ASSERT_EQ(impact.has_value(), expected.has_value());
            if (!expected) continue;
            EXPECT_LT(Engine::Length(impact->Point - expected->Point), 0.001f);
            // A TargetId below zero means that the level was struck, which makes an impact but no
            // entry in Hits.
            ASSERT_EQ(shooter.Hits.size(), expected->TargetId >= 0 ? 1u : 0u);
            (expected->TargetId >= 0 ? onTargets : onLevel) += 1;
            if (expected->TargetId < 0) continue;
            EXPECT_EQ(shooter.Hits[0].Where.TargetId, expected->TargetId);
            EXPECT_EQ(shooter.Hits[0].Where.Section, expected->Section);
            EXPECT_EQ(shooter.Hits[0].Where.Facing, expected->Facing);
        }
    }
    // Makes sure that the comparison has seen plenty of both cases; otherwise the test could pass
    // with shots that strike nothing.
    EXPECT_GT(onTargets, 100);
    EXPECT_GT(onLevel, 30);
}

// A beam counts as one shot and spreads its damage over the time it burns. The trigger is held for
// 0.1 s only, yet the pieces must add up to the full Damage, so the beam burns on after the
// release.
TEST(WeaponSystemTest, BeamsBurnTheirDamageIntoWhatTheyTouch) {
    const TargetMech target(7, {0, 0, 60}, 180);
    Shooter shooter;
    shooter.World.Targets = {&target.Target, 1};
    shooter.Aim = target.Boxes[2].Centre;
    for (const char* name : {"Laser", "BeamRifle"}) {
        shooter.Hits.clear();
        shooter.Arm(LoadMount(name, 4, 1));
        EXPECT_EQ(shooter.Run(0.1f, kFire), 1);
        EXPECT_TRUE(shooter.Mount().BeamHit);
        // Impacts tells only of the last frame. An Accumulator near zero means that this frame has
        // just completed a simulation step, and only then is there an impact to see.
        EXPECT_EQ(shooter.Weapons.Impacts.size(), shooter.Weapons.GetFlight()->Accumulator < 0.001f ? 1u : 0u);
        EXPECT_EQ(shooter.Mount().BeamStart, BodyPoint(shooter.Mech.State(), 4));
        shooter.Run(1.5f);
        EXPECT_EQ(shooter.Mount().BeamLeft, 0);
        EXPECT_NEAR(shooter.TotalDamage(), shooter.Mount().Def.Damage, 0.01f);
    }
}

// The shell comes down at x = 0, between a mech at x = 5 and one at x = -14. It touches neither,
// so the one hit on the nearer mech comes from the blast alone and carries its own weapon name and
// damage type.
TEST(WeaponSystemTest, BlastsReachTheNeighbours) {
    const TargetMech near(7, {5, 0, 150}, 180), far(8, {-14, 0, 150}, 180);
    const HitTarget targets[] = {near.Target, far.Target};
    Shooter shooter;
    shooter.World.Targets = targets;
    shooter.Arm(LoadMount("Bazooka", 5, 1));
    shooter.Mount().Def.BaseSpread = 0;
    // Time of flight to the targets. The aim point is raised by the drop over that time, so the
    // shell arrives near the ground: at a speed of 150, for example, it flies for 1 s and falls
    // 4.9.
    const float time = 150 / shooter.Mount().Def.ShellSpeed;
    shooter.Aim = {0, 0.5f * 9.81f * time * time, 150};
    // Half a step with the trigger down is enough for one shell; the three seconds after it only
    // let the shell land.
    shooter.Run(kStep / 2, kFire);
    shooter.Run(3);
    ASSERT_EQ(shooter.Hits.size(), 1u);
    EXPECT_EQ(shooter.Hits[0].Where.TargetId, 7);
    EXPECT_TRUE(shooter.Hits[0].Where.Blast);
    EXPECT_EQ(shooter.Hits[0].Type, DamageType::Explosive);
    EXPECT_EQ(shooter.Hits[0].Weapon, "Bazooka blast");
    EXPECT_LT(shooter.Hits[0].Damage, 40);
}

TEST(WeaponSystemTest, ThrownChargesDropOntoTheAimPoint) {
    Shooter shooter;
    shooter.Arm(LoadMount("Cracker", 4, 4));
    shooter.Aim = {0, 0, 50};
    std::optional<XMFLOAT3> landed;
    for (int i = 0; i < 600 && !landed; ++i) {
        // Pulls the trigger on the first pass only, so the impact found belongs to the one charge
        // thrown.
        shooter.Run(kStep / 2, {.Group4 = i == 0});
        if (!shooter.Weapons.Impacts.empty()) landed = shooter.Weapons.Impacts[0].Point;
    }
    ASSERT_TRUE(landed);
    EXPECT_LT(Engine::Length(*landed - shooter.Aim), 4);
}

TEST(WeaponSystemTest, AChargeThrownOutOfReachComesDownToo) {
    Shooter shooter;
    shooter.Mech = PlaceMech("Heavy", {0, 4, 0}, 0); // so high that the farthest throw is longer than any shell's path
    shooter.Arm(LoadMount("Cracker", 4, 4));
    shooter.Run(kStep / 2, {.Group4 = true});
    ASSERT_EQ(shooter.Weapons.Shots.size(), 1u);
    WeaponSystem::Shell alone{.Position = shooter.Weapons.Shots[0].Position,
                              .Velocity = shooter.Weapons.Shots[0].Velocity};
    std::vector<XMFLOAT3> landed;
    // Runs on after the landing, so that a charge that lands twice is noticed as well as one that
    // never comes down.
    for (int i = 0; i < 1200; ++i) {
        shooter.Run(kStep / 2);
        for (const ShotImpact& impact : shooter.Weapons.Impacts) landed.push_back(impact.Point);
    }
    ASSERT_EQ(landed.size(), 1u);
    std::optional<Hit> expected;
    while (alone.Alive) expected = alone.Step(shooter.Mount().Def, kStep, shooter.World);
    ASSERT_TRUE(expected);
    // The charge has flown more than one and a half times the Range of its weapon, so flight must
    // not simply end at a multiple of that size.
    EXPECT_GT(alone.Distance, 1.5f * shooter.Mount().Def.Range);
    EXPECT_LT(Engine::Length(landed[0] - expected->Point), 0.01f);
}

TEST(WeaponSystemTest, AGunThatIsShotOffCoolsAndBlocksNothing) {
    Shooter shooter;
    MechHealth health;
    health.Reset(shooter.Mech.State().Class);
    shooter.Arm(MakeMount(MakeGun(), MechSection::RightArm, 1));
    // Passes the health along, since the loss of the arm reaches the weapons through it.
    const auto step = [&](const WeaponTriggers& triggers) {
        shooter.Weapons.Update(kStep, shooter.Mech, &health, triggers, shooter.Aim, shooter.World);
    };
    step(kFire);
    ASSERT_EQ(shooter.Mount().SinceShot, 0);
    SectionBox wall;
    // The near side of this box is 3 in front of the muzzle: its centre is 4 away and it reaches 1
    // to either side.
    wall.Centre = BodyPoint(shooter.Mech.State(), MechSection::RightArm) + XMFLOAT3{0, 0, 4};
    wall.HalfExtents = {2, 2, 1};
    shooter.World.OwnBoxes = {&wall, 1};
    step({});
    ASSERT_TRUE(shooter.Mount().Blocked);

    // The box is still in front of the gun. Blocked must clear because the arm is gone, not
    // because the way is free.
    health.Structure[MechSection::RightArm] = 0;
    for (int i = 0; i < 120; ++i) step({});
    EXPECT_TRUE(shooter.Mount().Destroyed);
    EXPECT_FALSE(shooter.Mount().Blocked);
    // SinceShot goes on counting on a destroyed mount; if it stood still, the gun would look as if
    // it had just fired for ever.
    EXPECT_NEAR(shooter.Mount().SinceShot, 1, 0.05f);
}

// Spread is the largest angle in degrees between a shell's path and the aim: 1 at rest, half as
// much again at top speed and three quarters when braced.
TEST(WeaponSystemTest, SpreadFollowsPaceAndStance) {
    WeaponDef gun = MakeGun();
    gun.BaseSpread = 1;
    gun.CooldownSeconds = 0;
    gun.Gravity = 0;
    Shooter shooter;
    shooter.Arm(MakeMount(gun, 5, 1));
    // A far point in the sky keeps the shells clear of the ground, and without gravity or cooldown
    // many of them can be measured quickly.
    shooter.Aim = {0, 3000, 3000};
    const XMFLOAT3 aimed = Engine::Normalize(shooter.Aim - BodyPoint(shooter.Mech.State(), 5));
    // Takes the maximum over many shots, which comes close to the edge of the cone but not quite
    // up to it, hence the tolerances. A dot product rounded slightly above 1 would turn acos into
    // NaN, so it is cut off at 1.
    const auto widest = [&] {
        float angle = 0;
        for (int i = 0; i < 1500; ++i) {
            shooter.Run(kStep / 2, kFire);
            for (const ShotRecord& shot : shooter.Weapons.Shots)
                angle =
                    std::max(angle, std::acos(std::min(1.0f, Engine::Dot(Engine::Normalize(shot.Velocity), aimed))));
        }
        return DirectX::XMConvertToDegrees(angle);
    };
    EXPECT_NEAR(widest(), 1, 0.03f);
    ChangeMech(shooter.Mech, [](MechState& state) { state.Speed = state.TopSpeed(); });
    // Lets time pass before measuring. Since widest keeps the maximum, a single shot with the
    // former spread would spoil the result.
    shooter.Run(3);
    EXPECT_NEAR(widest(), 1.5f, 0.05f);
    ChangeMech(shooter.Mech, [](MechState& state) {
        state.Speed = 0;
        state.Stance = MechStance::Braced;
    });
    shooter.Run(3);
    EXPECT_NEAR(widest(), 0.75f, 0.03f);
    // A BracedSpread of its own replaces the factor for the stance: the mech is still braced and
    // the result is 0.15, not three quarters of it.
    gun.BracedSpread = 0.15f;
    EXPECT_NEAR(shooter.Weapons.Spread(MakeMount(gun, 5, 1)), 0.15f, 0.001f);
}

TEST(WeaponSystemTest, TheSameSeedGivesTheSameBattle) {
    const auto fight = [](int seed) {
        const TargetMech target(7, {0, 0, 90}, 180);
        Shooter shooter;
        shooter.World.Targets = {&target.Target, 1};
        shooter.Aim = target.Boxes[2].Centre;
        shooter.Weapons.Seed = seed;
        shooter.Weapons.SetMounts({LoadMount("MachineGun", 5, 1), LoadMount("HeadGuns", 0, 1)});
        shooter.Run(3, kFire);
        // Three numbers for each hit, compared exactly, so the smallest difference in order, place
        // or damage counts. More than 50 numbers means at least 17 hits.
        std::vector<float> story;
        for (const auto& hit : shooter.Hits)
            story.insert(story.end(), {hit.Where.Point.x, hit.Where.Point.y, hit.Damage});
        return story;
    };
    EXPECT_GT(fight(3).size(), 50u);
    EXPECT_EQ(fight(3), fight(3));
    EXPECT_NE(fight(3), fight(4));
}

TEST(WeaponSystemTest, NonsenseWeaponsNeitherHangNorHurtTheirMech) {
    // Zeros, tiny, huge and negative numbers in every key, for every kind of weapon.
    const char* keys[] = {"damageType",
                          "damage",
                          "cooldownSeconds",
                          "range",
                          "heatPerShot",
                          "ammo",
                          "beamSeconds",
                          "shellSpeed",
                          "gravity",
                          "baseSpread",
                          "recoilDegrees",
                          "recoilSeconds",
                          "magazine",
                          "reloadSeconds",
                          "bracedSpread",
                          "blastRadius",
                          "blastDamage",
                          "spinUpSeconds",
                          "spinDownSeconds",
                          "spinHeat",
                          "sustainedHeatGrowth",
                          "reach",
                          "arc",
                          "windUpSeconds",
                          "strikeSeconds",
                          "recoverySeconds",
                          "knockback",
                          "shieldArmor",
                          "blockArc",
                          "raiseSeconds"};
    // Stands 10 away, within the Reach of 12 set below, so melee weapons have something to strike
    // unless the tested key changes their reach.
    const TargetMech target(7, {0, 0, 10}, 180);
    // Four kinds, 30 keys and 5 values make 600 short fights, each with a single odd value. The
    // large and small ones fit into a float, but their squares don't: 1e30 becomes infinite and
    // 1e-30 becomes zero.
    for (int kind = 0; kind < 4; ++kind)
        for (const char* key : keys)
            for (const double value : {0.0, -1.0, 1e-30, 1e30, -1e30}) {
                WeaponDef weapon;
                weapon.Kind = static_cast<WeaponKind>(kind);
                weapon.Reach = 12;
                Engine::JsonValue object = Engine::JsonValue::MakeObject();
                object.Set(key, value);
                ParseWeaponDef(object, weapon);
                Shooter shooter;
                shooter.World.Targets = {&target.Target, 1};
                shooter.Aim = {0, 8, 12};
                shooter.Arm(MakeMount(weapon, 5, 1));
                shooter.Run(0.7f, kFire);
                const MechState& mech = shooter.Mech.State();
                // One infinite or NaN member makes the whole sum non-finite, so a single check
                // covers all four. A loop that never ends would show as a test that doesn't
                // finish.
                ASSERT_TRUE(std::isfinite(mech.HitJolt + mech.JoltTimer + shooter.Heat.Heat + shooter.Mount().Cooldown))
                    << kind << " " << key << " " << value;
            }
}

// The mech is destroyed while its laser still burns. The beam must go out at once, and neither
// held triggers nor the melee key may start anything new.
TEST(WeaponSystemTest, WrecksHoldTheirFire) {
    Shooter shooter;
    shooter.Weapons.SetMounts({LoadMount("MachineGun", 5, 1), LoadMount("Laser", 4, 1), LoadMount("HeatAxe", 4, 3)});
    EXPECT_GT(shooter.Run(0.5f, kFire), 1);
    EXPECT_GT(shooter.Weapons.Mounts[1].BeamLeft, 0);
    ChangeMech(shooter.Mech, [](MechState& state) { state.Destroyed = true; });
    EXPECT_EQ(shooter.Run(1, {.Group1 = true, .Melee = true}), 0);
    EXPECT_EQ(shooter.Weapons.Mounts[1].BeamLeft, 0);
    EXPECT_EQ(shooter.Weapons.Mounts[2].Phase, SwingPhase::Idle);
}

// ---- Blades and shields -------------------------------------------------------------------------------------------

TEST(WeaponSystemTest, ABladeStrikesOnceInItsSwing) {
    const TargetMech target(7, {0, 0, 10}, 180);
    Shooter shooter;
    shooter.World.Targets = {&target.Target, 1};
    shooter.Arm(LoadMount("TestBlade", 5, 3));
    // Runs without a trigger first: whether a target is in reach is known before any swing.
    shooter.Run(kStep / 2);
    EXPECT_TRUE(shooter.Mount().TargetInReach);
    shooter.Run(kStep / 2, {.Melee = true});
    EXPECT_EQ(shooter.Weapons.SwingsThisFrame, 1);
    // Long enough for the wind-up to be over and the strike to be under way.
    shooter.Run(0.36f);
    EXPECT_EQ(shooter.Mount().Phase, SwingPhase::Strike);
    EXPECT_NE(shooter.Weapons.ArmAngle(5), 0);
    // The key stays down for two seconds, yet the target is struck only once.
    shooter.Run(2, {.Melee = true});
    ASSERT_EQ(shooter.Hits.size(), 1u);
    EXPECT_EQ(shooter.Hits[0].Damage, 90);
    EXPECT_EQ(shooter.Hits[0].Type, DamageType::Impact);
    EXPECT_GE(shooter.Weapons.MeleeEngagement, 0);
    // MeleeEngagement falls back to -1 some seconds after the last swing.
    shooter.Run(6.5f);
    EXPECT_EQ(shooter.Weapons.MeleeEngagement, -1);

    shooter.Mount().HandFull = true;
    shooter.Run(1, {.Melee = true});
    EXPECT_TRUE(shooter.Mount().Blocked);
    EXPECT_EQ(shooter.Hits.size(), 1u) << "a claw that holds something doesn't swing";
}

TEST(WeaponSystemTest, ShieldsTakeWhatTheyCover) {
    Shooter shooter;
    shooter.Weapons.SetMounts({LoadMount("TestShield", 4, 0), LoadMount("Cannon", 4, 1)});
    Hit hit;
    hit.Section = MechSection::CenterTorso;
    // The direction is that of the shot's flight, so this one comes from the front.
    hit.Direction = {0, 0, -1};
    float taken = 0;
    // Returns the damage that gets past the shields and puts what they took into taken. It reads
    // hit by reference, so a changed direction counts at the next call.
    const auto absorb = [&](float damage) {
        return shooter.Weapons.AbsorbWithShields(hit, damage, DamageType::Explosive, 0, nullptr, &taken);
    };
    EXPECT_EQ(absorb(100), 100) << "not raised yet";
    shooter.Mount().RaiseHeld = true;
    shooter.Run(0.45f, kFire);
    EXPECT_EQ(shooter.Mount().Raised, 1);
    EXPECT_TRUE(shooter.Weapons.Mounts[1].Blocked) << "its own arm's gun waits behind it";
    shooter.Mount().ShieldHealth = 50;
    // Explosive damage wears the shield at 0.7 of its amount, so 50 health stop 50 / 0.7 = 71.4
    // points and 28.6 of the 100 get through. taken counts shield health, hence 50.
    EXPECT_NEAR(absorb(100), 100 - 50 / 0.7f, 0.01f);
    EXPECT_EQ(taken, 50);
    EXPECT_EQ(shooter.Mount().ShieldHealth, 0);

    shooter.Mount().ShieldHealth = 200;
    hit.Direction = {0, 0, 1};
    EXPECT_EQ(absorb(100), 100) << "from behind";

    // Blocking by itself, to the mech's left.
    shooter.Mount().Raised = 0;
    // Works although Raised is 0. The first shot flies to the right and back, so it comes from 45
    // degrees left of the front and is stopped; the second comes from 45 degrees right and passes
    // in full.
    shooter.Weapons.AutoBlock = KyrellShieldBlock{90, -45};
    hit.Direction = {0.7f, 0, -0.7f};
    EXPECT_EQ(absorb(100), 0);
    hit.Direction = {-0.7f, 0, -0.7f};
    EXPECT_EQ(absorb(100), 100);
}

TEST(WeaponSystemTest, DrawsWhatGlows) {
    Shooter shooter;
    // The cannon sits on another section than the shield, so the shield doesn't hold its fire.
    shooter.Weapons.SetMounts({LoadMount("BeamBlade", 5, 3), LoadMount("TestShield", 4, 0), LoadMount("Cannon", 3, 1)});
    const auto count = [&] {
        Engine::SceneItems items;
        shooter.Weapons.CollectDrawItems(items);
        return items.size();
    };
    shooter.Run(kStep / 2);
    EXPECT_EQ(count(), 1u) << "the shield";
    shooter.Run(0.4f, {.Group1 = true, .Melee = true});
    EXPECT_EQ(count(), 3u) << "a swung beam blade and a shell in flight";
}

TEST(WeaponSystemTest, AShieldKeepsItsMeshAsItTurnsToTheFront) {
    Shooter shooter;
    shooter.Arm(LoadMount("TestShield", 4, 0));
    std::set<std::int32_t> meshes;
    float narrowest = 100, widest = 0;
    for (int frame = 0; frame < 200; ++frame) {
        // Raises and lowers the shield in turns of 50 frames. At about 0.015 s a frame that is
        // some 0.75 s each way, enough to pass through the whole movement.
        shooter.Mount().RaiseHeld = frame % 100 < 50;
        shooter.Weapons.Update(0.011f + 0.0013f * static_cast<float>(frame % 7), shooter.Mech, nullptr, {}, shooter.Aim,
                               shooter.World);
        GreyboxParts parts;
        shooter.Weapons.CollectHeldItems(parts, nullptr);
        ASSERT_EQ(parts.size(), 1u);
        meshes.insert(parts[0].Mesh);
        narrowest = std::min(narrowest, parts[0].World(0, 0));
        widest = std::max(widest, parts[0].World(0, 0));
    }
    // A mesh made anew for each pose would add an entry per frame; the one shared mesh is
    // stretched and turned by its World matrix instead.
    EXPECT_EQ(meshes.size(), 1u);
    EXPECT_GT(widest, 7 * narrowest) << "its size is in its place";
}

TEST(WeaponSystemTest, ABeamNeverShowsWhereItBurntBefore) {
    Shooter shooter;
    shooter.Weapons.Heat = nullptr;
    shooter.Arm(LoadMount("Laser", 4, 1));
    float place = 0;
    int burns = 0;
    for (int frame = 0; frame < 144 * 60; ++frame) {
        shooter.Weapons.Update(1 / 144.0f, shooter.Mech, nullptr, kFire, shooter.Aim, shooter.World);
        const WeaponMount& laser = shooter.Mount();
        if (!laser.Fired) continue;
        ++burns;
        EXPECT_NEAR(laser.BeamStart.x, place, 10) << "burn " << burns;
        // Moves the mech by 50 after each burn and remembers the new place. A beam that still
        // showed its former start would be 50 off, far beyond the tolerance of 10, which leaves
        // room for the arm beside the mech's middle.
        ChangeMech(shooter.Mech, [&](MechState& mech) { mech.Position.x = place += 50; });
    }
    // Ensures that several burns were really compared within the simulated minute.
    EXPECT_GT(burns, 5);
}

TEST(WeaponSystemTest, ABladeHangsFromItsBodyAndGoesColdWithIt) {
    Shooter shooter;
    shooter.Weapons.SetMounts({LoadMount("StunBaton", 4, 3)});
    shooter.Run(kStep / 2);
    // Collects the items afresh from the current mech state, so a changed pose shows without
    // running the weapons again.
    const auto blade = [&] {
        Engine::SceneItems items;
        shooter.Weapons.CollectDrawItems(items, &shooter.Mech.State());
        return items.Of(nullptr).at(0);
    };
    // World(3, 1) is the height of the blade and World(2, 1) the upward part of its long axis: 0
    // when it lies level, negative when it points down. The matrix includes the size, so the value
    // can go below -1.
    const float level = blade().World(3, 1);
    EXPECT_NEAR(blade().World(2, 1), 0, 1e-4f);
    EXPECT_GT(blade().Emission, 0);
    EXPECT_TRUE(blade().CastsShadows) << "it is steel, however hot";

    ChangeMech(shooter.Mech, [](MechState& state) { state.Slump = 1; });
    EXPECT_LT(blade().World(3, 1), level - 1);
    EXPECT_LT(blade().World(2, 1), -1);
    ChangeMech(shooter.Mech, [](MechState& state) { state.Destroyed = true; });
    EXPECT_EQ(blade().Emission, 0);
}

// ---- The weapon files ---------------------------------------------------------------------------------------------

TEST(WeaponFileTest, HeatGrowsWithTheClassOfTheWeapon) {
    struct Range {
        // Starts inside out, so the first value added sets the lower end whatever it is.
        float Low = 1e9f, High = 0;
        void Add(float value) {
            Low = std::min(Low, value);
            High = std::max(High, value);
        }
    };
    std::array<Range, 7> perShot, perSecond;
    // Looks up one known file to find the folder, then tests whatever lies in it. A new weapon
    // file is therefore checked without touching this test, and a file that doesn't load as a
    // weapon fails it.
    const std::filesystem::path folder = Engine::FindAssetPath("Weapons/Cannon.json").parent_path();
    int files = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        const auto weapon = LoadWeaponDef(entry.path().stem().string());
        ASSERT_TRUE(weapon) << entry.path();
        ++files;
        const int weaponClass = ClassifyWeapon(*weapon);
        // Class 6 is exactly the weapons whose shots make no heat.
        EXPECT_EQ(weapon->HeatPerShot == 0, weaponClass == 6) << weapon->Name;
        EXPECT_GT(weapon->Mass, 0) << weapon->Name;
        perShot[static_cast<std::size_t>(weaponClass)].Add(weapon->HeatPerShot);
        perSecond[static_cast<std::size_t>(weaponClass)].Add(weapon->HeatPerSecond());
    }
    EXPECT_GE(files, 15);
    EXPECT_EQ(WeaponClassName(1), "automatic");
    // Classes 0 and 1 are compared by heat per second, the following ones by heat per shot. The
    // ranges may not even touch: the hottest weapon of one class has to stay below the coolest of
    // the next.
    EXPECT_LT(perSecond[0].High, perSecond[1].Low);
    EXPECT_GT(perSecond[1].Low, 6) << "an automatic weapon outheats a standing mech";
    EXPECT_LT(perShot[1].High, perShot[2].Low);
    EXPECT_LT(perShot[2].High, perShot[3].Low);
    EXPECT_GT(perShot[4].Low, std::max(perShot[0].High, perShot[1].High));
}

} // namespace
