/*
 * Sets tanks, turrets and light vehicles on a small field at sixty steps a second and checks how
 * they move, aim, shoot and die. Before each update the field's Run lists afresh whom the units
 * can see and hit, then hands that to the UnitManager together with the walls. The tests of
 * weapons, factions, ids and the blind spot tank leave the field out and call UnitWeapon,
 * UnitManager or BlindSpotTank directly.
 */
#include "Mech/CameraHealth.h"
#include "Mech/FighterIds.h"
#include "Mech/MechController.h"
#include "Mech/MechMath.h"
#include "Mech/WorldCast.h"
#include "Units/BlindSpotTank.h"
#include "Units/LightVehicle.h"
#include "Units/Tank.h"
#include "Units/Turret.h"
#include "Units/UnitManager.h"

#include "Physics/CollisionWorld.h"

#include <gtest/gtest.h>

namespace {

using DirectX::XMFLOAT3;

/// Units on open ground, with one point that all of them fight. Of each other they know only once there are sides.
struct Field {
    Field() { Units.SoundsEnabled = false; }

    template <typename Unit>
    Unit& Add(UnitKind kind, const XMFLOAT3& position, float yaw, std::string name = {}) {
        // The cast isn't checked, so Unit has to be the class that belongs to kind. Spawn returns
        // null once the manager is full, so a field must stay below kMaxUnits.
        return static_cast<Unit&>(*Units.Spawn({kind, position, yaw, std::move(name)}));
    }
    void AddWall(const Aabb& box) {
        // A wall is needed twice: as a box among the obstacles handed to the units, and as a
        // collider in the world.
        Walls.push_back(box);
        BuildBoxColliders(World, {&box, 1});
    }
    void Run(float seconds) {
        for (float time = 0; time < seconds; time += 1 / 60.0f) {
            UnitFrame frame{.Dt = 1 / 60.0f, .Collision = &World, .Obstacles = Walls, .HalfExtent = 1000};
            std::vector<UnitContact> contacts;
            std::vector<HitTarget> targets;
            if (Enemy) contacts.push_back(*Enemy);
            // Without sides the units are neither contacts nor targets, so they take no notice of
            // each other and their shots can't hit one another.
            if (Sides) {
                for (const auto& unit : Units.Units)
                    contacts.push_back({.Id = unit->Id,
                                        .AimPoint = unit->AimPoint(),
                                        .Position = unit->Position,
                                        .Radius = unit->Radius(),
                                        .Destroyed = unit->Destroyed,
                                        .Faction = unit->Faction});
                Units.AppendHitTargets(targets);
                frame.Relations = &*Sides;
            }
            // Handed over only now that the lists are complete, as a vector that grows may move
            // its contents. Both lists last until the update is done.
            frame.Contacts = contacts;
            frame.Shots.Targets = targets;
            frame.Shots.Collision = &World;
            Units.Update(frame);
            // Called after each step, so a test can catch something that happens only on the way.
            if (Watch) Watch();
        }
    }
    void PlaceEnemy(const XMFLOAT3& position) {
        Enemy = {.Id = 0, .AimPoint = {position.x, 8, position.z}, .Position = position, .Radius = 2.5f};
    }

    Engine::CollisionWorld World;
    std::vector<Aabb> Walls;
    UnitManager Units;
    std::optional<UnitContact> Enemy;
    std::optional<FactionRelations> Sides;
    std::function<void()> Watch;
};

Hit HitOn(const GroundUnit& unit) {
    Hit hit;
    hit.TargetId = unit.Id;
    hit.Section = MechSection::CenterTorso;
    return hit;
}

} // namespace

TEST(Turret, GunNeverSwingsThroughItsDeadArc) {
    Field field;
    const Turret& turret = field.Add<Turret>(UnitKind::Turret, {}, 0);
    float farthest = 0;
    // Keeps the widest swing of all the steps, not just where the gun comes to rest.
    field.Watch = [&] { farthest = std::max(farthest, std::abs(turret.Weapon.Yaw)); };
    // From 130 to -130 the short way is 100 degrees across the back, through the dead arc beyond
    // 135. The gun has to take the 260 degrees round the front instead.
    for (const float bearing : {130.0f, -130.0f}) {
        const GroundVector place = ForwardOf(bearing) * 200;
        field.PlaceEnemy({place.X, 0, place.Z});
        field.Run(8);
        EXPECT_NEAR(turret.Weapon.Yaw, bearing, 2);
    }
    EXPECT_LE(farthest, 135);
}

TEST(Tank, TwoWithOneGoalComeToRest) {
    Field field;
    field.AddWall({{-10, 0, 99.5f}, {10, 2, 100.5f}});
    field.PlaceEnemy({0, 0, -300});
    // The two stand as mirror images behind the wall, twelve metres to either side, so neither is
    // closer to a place in its middle.
    const Tank& a = field.Add<Tank>(UnitKind::Tank, {-12, 0, 118}, 180);
    const Tank& b = field.Add<Tank>(UnitKind::Tank, {12, 0, 118}, 180);
    field.Run(20);
    EXPECT_EQ(a.Mode, TankMode::Holding);
    EXPECT_EQ(b.Mode, TankMode::Holding);
    // Both at rest isn't enough; they must not have settled on the same spot.
    EXPECT_GT(GroundDistance(a.Position, b.Position), 4);
}

TEST(Tank, AColumnSpreadsOutBehindItsWallAndSparesItsOwn) {
    Field field;
    // Makes the tanks contacts and targets for one another, which the check on firing through
    // friends depends on.
    field.Sides.emplace();
    field.AddWall({{-12, 0, 29.5f}, {12, 2, 30.5f}});
    field.PlaceEnemy({0, 0, 300});
    // Has to come before the tanks are added under no faction of their own, as they then take this
    // one.
    field.Units.SetSides("column", {}, {});
    std::vector<const Tank*> column;
    for (const float z : {10.0f, -4.0f, -18.0f}) column.push_back(&field.Add<Tank>(UnitKind::Tank, {0, 0, z}, 0));

    field.Run(1);
    // The three stand in one line towards the enemy, so only the first has a clear shot.
    EXPECT_EQ(column[0]->Weapon.TotalShots, 1);
    EXPECT_EQ(column[1]->Weapon.TotalShots + column[2]->Weapon.TotalShots, 0) << "through those in front";
    field.Run(25);
    for (const Tank* tank : column) {
        EXPECT_EQ(tank->Mode, TankMode::Holding);
        EXPECT_GT(tank->Weapon.TotalShots, 1);
        for (const Tank* other : column) {
            if (tank == other) continue;
            EXPECT_GT(std::abs(tank->Position.x - other->Position.x), 4) << "they stand in line";
        }
    }
}

TEST(Tank, AWreckRollsToAHaltAndIsSilent) {
    Field field;
    field.AddWall({{-10, 0, 39.5f}, {10, 2, 40.5f}});
    field.PlaceEnemy({0, 0, 300});
    Tank& tank = field.Add<Tank>(UnitKind::Tank, {}, 0);
    field.Run(3);
    // It has to be moving when it is hit, or coming to a halt would show nothing.
    ASSERT_GT(tank.Speed(), 5);
    tank.ApplyHit(HitOn(tank), 1000, DamageType::Ballistic);
    const float before = tank.Position.z;
    const int shots = tank.Weapon.TotalShots;
    field.Run(10);
    // The wreck must roll on for more than a metre, not stop dead where it was hit.
    EXPECT_GT(tank.Position.z, before + 1);
    EXPECT_EQ(tank.Speed(), 0);
    EXPECT_FALSE(tank.IsObstacle());
    EXPECT_EQ(tank.Weapon.TotalShots, shots);
}

TEST(LightVehicle, GetsPastAWall) {
    Field field;
    field.AddWall({{-30, 0, 28}, {30, 6, 32}});
    field.PlaceEnemy({0, 0, -40});
    // Starts 80 metres from the enemy, with a wall 60 metres wide and 6 high across the straight
    // way.
    const LightVehicle& vehicle = field.Add<LightVehicle>(UnitKind::LightVehicle, {0, 0, 40}, 180);
    field.Run(20);
    EXPECT_LT(GroundDistance(vehicle.Position, field.Enemy->Position), 130);
    EXPECT_GT(vehicle.Weapon.TotalShots, 0);
}

TEST(UnitWeapon, CountsMagazinesAndAmmunition) {
    WeaponDef def;
    def.CooldownSeconds = 1;
    def.ReloadSeconds = 4;
    def.Magazine = 2;
    def.Ammo = 3;
    def.BaseSpread = 0;
    UnitWeapon gun;
    gun.Arm(def, 1);
    std::vector<int> shotAt;
    // Ticks last 0.1 s and the trigger is pulled in each, so the gun alone decides when it fires.
    // With two rounds in the magazine and three in all, the second shot follows after the cooldown
    // of 10 ticks, the third after the reload of 40, and then nothing more for the rest of the
    // 200.
    for (int tick = 0; tick < 200; ++tick) {
        gun.Step(0.1f, {});
        gun.Fire({}, {0, 0, 2});
        if (gun.ShotsThisFrame > 0) shotAt.push_back(tick);
    }
    ASSERT_EQ(shotAt.size(), 3u);
    // One tick of slack, since steps of 0.1 don't add up exactly.
    EXPECT_NEAR(shotAt[1] - shotAt[0], 10, 1);
    EXPECT_NEAR(shotAt[2] - shotAt[1], 40, 1);
}

TEST(UnitWeapon, AimsWhereAWalkerWillBe) {
    UnitWeapon gun;
    gun.Def.ShellSpeed = 400;
    gun.Def.Gravity = 9.81f;
    // The flight takes about a second, so the aim has to lead by about 20 metres and lie high
    // enough to make up for a drop of about 4.9.
    const XMFLOAT3 way = gun.AimDirection({}, {0, 0, 400}, {20, 0, 0});
    const float seconds = 400 / (way.z * 400); // until the shell is as far out as the walker
    EXPECT_NEAR(way.x * 400 * seconds, 20 * seconds, 0.1f);
    EXPECT_NEAR(way.y * 400 * seconds - 9.81f / 2 * seconds * seconds, 0, 0.1f);
}

TEST(UnitManager, SoundsTellOfHitsAndWrecks) {
    Field field;
    // The field switches sounds off when it is made, so this test has to switch them on again.
    field.Units.SoundsEnabled = true;
    LightVehicle& vehicle = field.Add<LightVehicle>(UnitKind::LightVehicle, {}, 0);
    vehicle.ApplyHit(HitOn(vehicle), 5, DamageType::Ballistic);
    field.Run(0.1f);
    // The deadly hit must count as a wreck only, which keeps UnitHit at 1.
    vehicle.ApplyHit(HitOn(vehicle), 500, DamageType::Ballistic);
    field.Run(0.1f);
    EXPECT_EQ(field.Units.SoundCounts["UnitHit"], 1);
    EXPECT_EQ(field.Units.SoundCounts["UnitWreck"], 1);
    EXPECT_EQ(vehicle.ApplyHit(HitOn(vehicle), 5, DamageType::Ballistic).ArmourTaken, 0);
    EXPECT_EQ(vehicle.HitsTaken, 2) << "a wreck takes nothing";
}

TEST(UnitManager, FactionsGoByAnyOfTheirNames) {
    UnitManager units;
    const auto idOf = [](std::string_view reference) {
        return std::string(reference == "syndicate" ? "corvane" : reference);
    };
    // Spawned before the sides are known, so SetSides has to go back and turn its faction into the
    // proper id.
    const GroundUnit* early = units.Spawn({.Kind = UnitKind::Turret, .Faction = "syndicate"});
    units.SetSides("greyline", {}, idOf);
    EXPECT_EQ(early->Faction, "corvane");
    EXPECT_EQ(units.Spawn({.Kind = UnitKind::Tank, .Faction = "syndicate"})->Faction, "corvane");
    // A unit without a faction joins the player's side given to SetSides.
    EXPECT_EQ(units.Spawn({.Kind = UnitKind::Tank})->Faction, "greyline");
}

TEST(UnitManager, IdsStayUnitIds) {
    UnitManager units;
    // Keeps one id taken while the others come and go.
    units.Spawn({.Kind = UnitKind::Tank, .Name = "stays"});
    // If ids simply counted up, a hundred spawns could run out of the range that IsUnitId accepts,
    // so those set free have to be used again.
    for (int i = 0; i < 100; ++i) {
        const GroundUnit* unit = units.Spawn({.Kind = UnitKind::Tank, .Name = "comes and goes"});
        ASSERT_TRUE(unit && IsUnitId(unit->Id)) << i;
        units.Despawn("comes and goes");
    }
    while (units.Units.size() < kMaxUnits) ASSERT_TRUE(units.Spawn({.Kind = UnitKind::Turret}));
    // With the manager full, Spawn has to return null.
    EXPECT_FALSE(units.Spawn({.Kind = UnitKind::Turret}));
    EXPECT_FALSE(units.Spawn({.Kind = static_cast<UnitKind>(7)}));
}

TEST(BlindSpotTank, StandsOnceBeforeThePlayerAndOnlyWhenAsked) {
    MechController player;
    // Facing 90 means looking along positive x, so ten metres ahead of 5, 5 is 15, 5.
    player.Reset(StandardClass("Medium"), {5, 0, 5}, 90);
    const std::optional<float> none, metres = 10;
    for (const std::optional<float>* ahead : {&none, &metres}) {
        UnitManager units;
        units.SoundsEnabled = false;
        BlindSpotTank tank(*ahead);
        // A second and a half of steps, in which the tank must appear, but not a second time.
        for (int i = 0; i < 90; ++i) tank.CheckBlindSpotTank(1 / 60.0f, player.State(), {}, units);
        ASSERT_EQ(units.Units.size(), ahead->has_value() ? 1u : 0u);
        if (units.Units.empty()) continue;
        EXPECT_NEAR(units.Units[0]->Position.x, 15, 0.001f);
        EXPECT_NEAR(units.Units[0]->Position.z, 5, 0.001f);
        EXPECT_EQ(units.Units[0]->Design.Kind, UnitKind::Tank);
    }
}
