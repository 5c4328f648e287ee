/*
 * Puts turrets, tanks and light vehicles into small simulated scenes with a mech, lets time run,
 * and compares modes, shots, hits and distances with allowed ranges. Run passes a fixed time,
 * while Wait runs until a condition holds and gives the time it took; the checks read a result
 * below zero as "it never happened". Within a scene the state runs on from check to check, so the
 * later steps of a fight build on the earlier ones and can't be reordered freely. Where a fresh
 * start matters, such as one bearing against another, a new scene is built.
 */
#include "Checks/UnitFixtures.h"

#include "Mech/MechMath.h"

using DirectX::XMFLOAT3;

// How turrets, tanks and light vehicles fight a mech.

// ---- Turrets -------------------------------------------------------------------------------------------------------

namespace {

// 30 m wide, 9 m high and 2 m thick, halfway between a turret at the origin and a mech at z = 300.
// A straight line between the two crosses it at the mean of their heights, so it blocks the view
// as long as that mean is below 9 m.
constexpr Aabb kHighWall{{-15, 0, 149}, {15, 9, 151}};

void CheckTurretFire(Checker& checker, const MechClass& mechClass) {
    UnitScene scene(mechClass);
    scene.PlaceMech({0, 0, 300}, 180);
    const Turret& turret = scene.AddTurret({}, 0);
    const float acquired = scene.Wait(5, [&] { return turret.Mode == TurretMode::Tracking; });
    // The lower bound matters as much as the upper: a turret that tracks at once has skipped its
    // reaction time. One that never tracks fails as well.
    CheckReport(checker,
                fmt::format("a turret acquires a mech 300 m in front after its reaction time ({:.2f} s)", acquired),
                acquired >= 0.75f && acquired <= 1.2f);
    const float fired = scene.Wait(6, [&] { return turret.Weapon.TotalShots > 0; });
    // Turret and mech are in line along z and the turret's yaw is 0, so the mount's yaw is itself
    // the aiming error, with 3 degrees left for lead and scatter.
    CheckReport(checker,
                fmt::format("it fires once the mount is on the lead point ({:.2f} s later, mount {:.1f} deg)", fired,
                            turret.Weapon.Yaw),
                fired >= 0 && std::abs(turret.Weapon.Yaw) < 3);
    scene.Run(6);
    // A copy, because the wait below compares the growing count with it.
    const int shots = turret.Weapon.TotalShots;
    CheckReport(checker, fmt::format("its shells hit the mech ({} hits of {} shots in 6 s)", scene.Hits[0], shots),
                scene.Hits[0] >= 1);
    // From one shot to the next it's a second: only a reload takes longer.
    const float pause = scene.Wait(4, [&] { return turret.Weapon.TotalShots > shots; });
    // With the first shot at 0 s, the rounds leave at 0, 1, 2, 3 and 4 s and the reload lasts
    // until 8 s. The 6 s run ends with 5 shots, and the next comes about 2 s later, well over the
    // 1.05 s that rules out plain cooldown.
    CheckReport(checker, fmt::format("it reloads its magazine (5 rounds, then 4 s): {} shots in about 6 s", shots),
                shots >= 5 && shots <= 8 && pause > 1.05f);
    // 135 is half of 270, since the traverse is split evenly to both sides of the turret's own
    // facing. The wrap keeps the difference right across 180.
    CheckReport(checker, "its mount stays within the traverse",
                std::abs(Wrap180(turret.Weapon.Yaw - turret.Yaw)) <= 135);
}

// Counts the shots in 8 s at a mech 300 m away on the given bearing. The turret faces 0 at the
// origin, so the bearing is also the angle off its facing; the mech looks back at it, at 130 with
// a yaw of -50. Each call has its own scene, so the counts don't mix.
int ShotsAtBearing(const MechClass& mechClass, float bearing) {
    UnitScene scene(mechClass);
    scene.PlaceMech(PointAt(300, bearing), bearing - 180);
    const Turret& turret = scene.AddTurret({}, 0);
    scene.Run(8);
    return turret.Weapon.TotalShots;
}

void CheckTraverse(Checker& checker, const MechClass& mechClass) {
    UnitScene scene(mechClass);
    scene.PlaceMech({0, 0, -300}, 0);
    // The two turrets differ in name and side, and the 360 in the second name gives it the full
    // traverse. Seen from x = -40, the mech is about 172 degrees off this one's facing, far beyond
    // the 135 it can turn.
    const Turret& part = scene.AddTurret({-40, 0, 0}, 0, "Turret 270");
    const Turret& full = scene.AddTurret({40, 0, 0}, 0, "Turret 360");
    scene.Run(8);
    CheckReport(checker,
                fmt::format("a mech behind a 270 turret is outside its traverse: no shots ({}), idle ({})",
                            part.Weapon.TotalShots, part.State),
                part.Weapon.TotalShots == 0 && part.Mode == TurretMode::Idle);
    CheckReport(checker, fmt::format("a 360 turret beside it turns round and fires ({} shots)", full.Weapon.TotalShots),
                full.Weapon.TotalShots > 0);

    // Five degrees to either side of the 135 degree limit, so a small error in the traverse shows
    // up.
    const int inside = ShotsAtBearing(mechClass, 130), outside = ShotsAtBearing(mechClass, 140);
    CheckReport(checker,
                fmt::format("130 degrees off its facing is inside the 270 traverse ({} shots), 140 outside ({})",
                            inside, outside),
                inside > 0 && outside == 0);
}

void CheckWalls(Checker& checker, const MechClass& mechClass) {
    // Here the wall stands from the start, so the turret must never get as far as tracking. The
    // second scene covers losing a target it already has.
    UnitScene hidden(mechClass);
    hidden.AddWall(kHighWall);
    hidden.PlaceMech({0, 0, 300}, 180);
    const Turret& blind = hidden.AddTurret({}, 0);
    hidden.Run(6);
    CheckReport(checker,
                fmt::format("behind a 9 m wall the mech is never acquired ({}, {} shots)", blind.State,
                            blind.Weapon.TotalShots),
                blind.Mode == TurretMode::Idle && blind.Weapon.TotalShots == 0);

    UnitScene scene(mechClass);
    scene.PlaceMech({0, 0, 300}, 180);
    const Turret& turret = scene.AddTurret({}, 0);
    // The time isn't needed; the wait makes sure that the turret is in the middle of its fire when
    // the wall goes up.
    scene.Wait(8, [&] { return turret.Weapon.TotalShots > 0; });
    const int before = turret.Weapon.TotalShots;
    scene.AddWall(kHighWall);
    const float lost = scene.Wait(4, [&] { return turret.Mode == TurretMode::Idle; });
    scene.Run(3);
    const int after = turret.Weapon.TotalShots;
    // One more round is allowed because the turret may take up to 1.5 s to lose the target, and at
    // one shot a second the next is due within that time.
    CheckReport(checker,
                fmt::format("a wall put up between loses the target in {:.2f} s and stops the fire ({} shots before, "
                            "{} after)",
                            lost, before, after),
                lost >= 0 && lost <= 1.5f && after <= before + 1);
}

} // namespace

void CheckTurrets(Checker& checker, const MechClass& mechClass) {
    CheckTurretFire(checker, mechClass);
    CheckTraverse(checker, mechClass);
    CheckWalls(checker, mechClass);
}

void CheckTurretWreck(Checker& checker, const MechClass& mechClass) {
    UnitScene scene(mechClass);
    scene.PlaceMech({0, 0, -300}, 0);
    Turret& turret = scene.AddTurret({}, 180);
    scene.Step();
    // Armor and structure make 340. With the 120 damage that CheckLightVehicles uses for a cannon
    // shell, two shells give 240 and the third gets to 360.
    const int shells = ShellsToDestroy(turret);
    CheckReport(checker, fmt::format("a turret takes 3 cannon shells (220 armor, 120 structure): {}", shells),
                shells == 3);
    // Gives the barrel time to sink before its pitch is read.
    scene.Run(3);
    CheckReport(
        checker,
        fmt::format("its wreck stays solid, its barrel droops ({:.0f} deg), no more shots", turret.Weapon.Pitch),
        turret.IsObstacle() && turret.Weapon.Pitch < -10 && turret.Weapon.ShotsThisFrame == 0 &&
            turret.Mode == TurretMode::Wreck);
    CheckReport(checker, "the wreck is still a target for shells to stop on", !turret.HitBoxes().empty());
    std::vector<Aabb> obstacles;
    scene.Units.AppendObstacles(obstacles);
    // The turret is the scene's only unit, so a single box must be its wreck. A tank's wreck is
    // treated the other way: CheckTankArmour expects it not to be solid.
    CheckReport(checker, "a turret's wreck is in the mechs' colliders", obstacles.size() == 1);
    // Comes last, because it undoes the destruction that the checks above depend on.
    for (const auto& unit : scene.Units.Units) unit->Reset();
    CheckReport(checker, "a respawn repairs it on its marker",
                !turret.Destroyed && turret.StructureFraction() == 1 && turret.Mode == TurretMode::Idle);
}

// ---- Tanks ---------------------------------------------------------------------------------------------------------

namespace {

/// To the first wall, then, badly hit, to the one behind.
void CheckTankCover(Checker& checker, const MechClass& mechClass) {
    UnitScene scene(mechClass);
    // Both walls are 2 m high and 1 m thick, at z = 100 and z = 200. The mech is at z = -300, so
    // cover lies on the side with the larger z. The tank starts just behind the first wall, and
    // the second is left for the retreat.
    scene.AddWall({{-10, 0, 99.5f}, {10, 2, 100.5f}});
    scene.AddWall({{-10, 0, 199.5f}, {10, 2, 200.5f}});
    scene.PlaceMech({0, 0, -300}, 0);
    Tank& tank = scene.AddTank({4, 0, 112}, 180);
    const auto isHolding = [&] { return tank.Mode == TankMode::Holding; };
    // Signed angle between the hull and the direction to the mech, 0 when it faces it. It reads
    // the live scene, so each call gives the present value.
    const auto offThreat = [&] { return Wrap180(scene.BearingToMech(tank) - tank.Yaw); };

    scene.Step();
    // The goal must lie past the wall's far face (100.5), nearer to it than the tank's start
    // (112), and within the wall's 10 m half width, or the wall would not cover it.
    CheckReport(checker,
                fmt::format("a tank picks a hull-down cover point on the wall's far side from the threat (goal "
                            "({:.1f}, {:.1f}), state {})",
                            tank.Goal.x, tank.Goal.z, tank.State),
                tank.Goal.z > 100.5f && tank.Goal.z < 112 && std::abs(tank.Goal.x) <= 10);
    const float arrived = scene.Wait(20, isHolding);
    const float toGoal = GroundDistance(tank.Position, tank.Goal);
    CheckReport(checker,
                fmt::format("it drives there and holds ({:.1f} s; at ({:.1f}, {:.1f}), {:.1f} m from the goal)",
                            arrived, tank.Position.x, tank.Position.z, toGoal),
                arrived >= 0 && toGoal <= 3.5f);
    scene.Run(4);
    CheckReport(checker, fmt::format("holding, its hull faces the threat ({:.1f} deg off)", offThreat()),
                std::abs(offThreat()) <= 10);
    const float fired = scene.Wait(10, [&] { return tank.Weapon.TotalShots > 0; });
    // A positive pitch means a raised gun; the drooping barrel in CheckTurretWreck is negative.
    CheckReport(checker,
                fmt::format("it fires its main gun over the wall at the mech 400 m out ({:.1f} s; turret {:.1f}, gun "
                            "pitch {:.1f})",
                            fired, tank.Weapon.Yaw, tank.Weapon.Pitch),
                fired >= 0 && tank.Weapon.Pitch > 0.5f);
    scene.Run(8);
    const int shots = tank.Weapon.TotalShots;
    // If the first shot only came at the end of the wait, the 8 s after it leave room for one more
    // at 6 s, so two is the least. Shots during the earlier 4 s of holding can add to that.
    CheckReport(checker, fmt::format("one shot per reload (6 s): {} shots in about 14 s", shots),
                shots >= 2 && shots <= 4);
    CheckReport(checker,
                fmt::format("its heavy shells reach the mech ({} hits, {:.0f} damage, blasts included)", scene.Hits[0],
                            scene.Damage[0]),
                scene.Hits[0] >= 1);

    DamageResult ignored;
    // Applied to Health directly instead of by shells. The amount has to bring the structure below
    // 40% and still leave the tank alive, since the retreat is what comes next.
    tank.Health.CarryDamage(MechSection::CenterTorso, 100, ignored);
    // Taken before the tank moves off, as the base for the distance gained.
    const float start = scene.DistanceToMech(tank);
    // Lets the tank change its mode before the wait for Holding below, which would otherwise end
    // at once on the old state.
    scene.Step();
    CheckReport(checker,
                fmt::format("below 40% structure it retreats (state {}, goal ({:.1f}, {:.1f}))", tank.State,
                            tank.Goal.x, tank.Goal.z),
                tank.Mode == TankMode::Retreating && tank.Goal.z > 200.5f);
    float worst = 0, further = 0;
    // The condition doubles as a sampler: it records the worst angle and the largest gain in
    // distance on its way to the answer.
    const float away = scene.Wait(40, [&] {
        worst = std::max(worst, std::abs(offThreat()));
        further = std::max(further, scene.DistanceToMech(tank) - start);
        return isHolding();
    });
    CheckReport(checker,
                fmt::format("it reaches the cover behind ({:.1f} s, {:.0f} m further from the threat)", away, further),
                away >= 0 && further >= 25);
    // The new cover lies directly away from the mech, so staying within 90 degrees means that the
    // tank backs away instead of turning round.
    CheckReport(checker, fmt::format("it keeps its front to the threat all the way (at worst {:.0f} deg off)", worst),
                worst <= 90);
}

void CheckTankArmour(Checker& checker, const MechClass& mechClass) {
    UnitScene scene(mechClass);
    scene.PlaceMech({0, 0, -300}, 0);
    // Two tanks with the same facing, because each is shot until it is destroyed and so can give
    // just one count.
    Tank &a = scene.AddTank({-20, 0, 0}, 180), &b = scene.AddTank({20, 0, 0}, 180);
    scene.Step();
    // The second argument picks the side that is hit: 1 the front, -1 the rear.
    const int front = ShellsToDestroy(a, 1), rear = ShellsToDestroy(b, -1);
    CheckReport(checker, fmt::format("a tank's front takes 4 cannon shells, its rear 2 ({} and {})", front, rear),
                front == 4 && rear == 2);
    scene.Step();
    CheckReport(checker, "a dead tank is a wreck: not solid, still a target, scored as destroyed",
                !a.IsObstacle() && !a.HitBoxes().empty() && a.State == "destroyed");

    // A copy of the place before the push, as the tank's own position changes during the run. The
    // mech is set down 2 m beside it.
    const XMFLOAT3 before = a.Position;
    scene.PlaceMech({before.x - 2, 0, before.z}, 0);
    scene.Run(1);
    const float moved = GroundDistance(before, a.Position);
    CheckReport(checker, fmt::format("a mech walking into the wreck shoves it ({:.1f} m)", moved), moved >= 1);
}

} // namespace

void CheckTanks(Checker& checker, const MechClass& mechClass) {
    CheckTankCover(checker, mechClass);
    CheckTankArmour(checker, mechClass);
}

// ---- Light vehicles ------------------------------------------------------------------------------------------------

namespace {

// Follows one vehicle from its start in front of the mech to its orbit behind, and leaves it there
// alive for CheckBreakOff.
void CheckRaid(Checker& checker, UnitScene& scene, LightVehicle& vehicle) {
    float fastest = 0;
    bool fromFront = false;
    // Has to be called in each step, as ShotsThisFrame covers one frame. The flag stays set once a
    // shot has come from outside the rear arc.
    const auto watch = [&] {
        fromFront |= vehicle.Weapon.ShotsThisFrame > 0 && !vehicle.InRearArc;
        fastest = std::max(fastest, vehicle.Speed());
    };
    const float round = scene.Wait(20, [&] {
        watch();
        return vehicle.InRearArc;
    });
    // The bearing is 0 ahead of the mech and 180 straight behind, so 120 or more means within 60
    // degrees of its back, on either side.
    CheckReport(checker,
                fmt::format("a light vehicle in front circles round to the rear arc ({:.1f} s, bearing {:.0f})", round,
                            vehicle.Bearing),
                round >= 0 && std::abs(vehicle.Bearing) >= 120);
    // 90 km/h is 25 m/s; the limit of 23.75 m/s is 95% of it, or 85.5 km/h.
    CheckReport(checker, fmt::format("it gets up to 90 km/h ({:.0f} km/h)", fastest * 3.6f), fastest >= 23.75f);
    const float out = scene.DistanceToMech(vehicle);
    // The limits leave 15 m of slack at both ends of the 60 to 100 m band.
    CheckReport(checker, fmt::format("it keeps 60 to 100 m out ({:.0f} m)", out), out >= 45 && out <= 115);
    const float fired = scene.Wait(10, [&] {
        watch();
        return vehicle.Weapon.TotalShots > 0;
    });
    CheckReport(checker,
                fmt::format("it fires only from the rear arc ({:.1f} s after reaching it{})", fired,
                            fromFront ? "; FIRED FROM THE FRONT" : ""),
                fired >= 0 && !fromFront);
    scene.Run(6);
    CheckReport(checker,
                fmt::format("its bursts land light rounds on the mech ({} hits of {} rounds)", scene.Hits[0],
                            vehicle.Weapon.TotalShots),
                scene.Hits[0] >= 1);
    float behind = 0, total = 0;
    // The condition is always false, so the wait lasts its full 8 s and serves as a loop over the
    // steps. The share is taken from the summed steps, and 60% of 8 s is 4.8 s behind the mech.
    scene.Wait(8, [&] {
        total += UnitScene::kStep;
        behind += vehicle.InRearArc ? UnitScene::kStep : 0;
        return false;
    });
    CheckReport(checker, fmt::format("it stays behind most of the time ({:.0f}% of 8 s)", 100 * behind / total),
                behind / total >= 0.6f);
}

// Needs a vehicle that is alive and circling, as CheckRaid leaves it. The strikes are light, 5
// damage each, because it is the number of hits that should drive it off and not the harm done.
void CheckBreakOff(Checker& checker, UnitScene& scene, LightVehicle& vehicle) {
    StrikeUnit(vehicle, 5);
    StrikeUnit(vehicle, 5);
    scene.Step();
    CheckReport(checker, fmt::format("hit twice it breaks off ({})", vehicle.State),
                vehicle.Mode == VehicleMode::BreakingOff);
    const float out = scene.Wait(20, [&] { return vehicle.Mode == VehicleMode::Returning; });
    const float distance = scene.DistanceToMech(vehicle);
    // The distance is read at the moment the vehicle turns back, with 5 m of slack under the 220.
    CheckReport(checker, fmt::format("it runs out past {:.0f} m ({:.1f} s, {:.0f} m)", 220.0f, out, distance),
                out >= 0 && distance >= 215);
    // Both parts are needed: the mode alone wouldn't show that the vehicle has really closed in
    // from beyond 200 m.
    const float back =
        scene.Wait(30, [&] { return vehicle.Mode == VehicleMode::Circling && scene.DistanceToMech(vehicle) < 130; });
    CheckReport(checker, fmt::format("and comes back in to circle again ({:.1f} s)", back), back >= 0);
}

void CheckSwarm(Checker& checker, const MechClass& mechClass) {
    UnitScene scene(mechClass);
    scene.PlaceMech({}, 0);
    const LightVehicle* swarm[] = {&scene.AddVehicle({-12, 0, 90}, 180), &scene.AddVehicle({0, 0, 90}, 180),
                                   &scene.AddVehicle({12, 0, 90}, 180)};
    // The vehicles start 12 m apart in a row; these 2 s let them spread out before the gaps are
    // measured.
    scene.Run(2);
    float closest = 1e9f;
    scene.Wait(18, [&] {
        // The pairs are 0-1, 1-2 and 2-0, so each two vehicles are compared once per step.
        for (const int i : {0, 1, 2})
            closest = std::min(closest, GroundDistance(swarm[i]->Position, swarm[(i + 1) % 3]->Position));
        return false;
    });
    // 90 degrees is the whole rear half, a wider mark than the 120 in CheckRaid, and two of three
    // are enough because one may still be on its way round.
    const auto behind =
        std::ranges::count_if(swarm, [](const auto* vehicle) { return std::abs(vehicle->Bearing) >= 90; });
    CheckReport(checker,
                fmt::format("three vehicles swarm the same mech on different orbits and keep apart (closest {:.1f} m, "
                            "{} of 3 round the back after 20 s)",
                            closest, behind),
                closest >= 2.5f && behind >= 2);
}

} // namespace

void CheckLightVehicles(Checker& checker, const MechClass& mechClass) {
    UnitScene scene(mechClass);
    scene.PlaceMech({}, 0);
    LightVehicle& vehicle = scene.AddVehicle({0, 0, 80}, 180);
    CheckRaid(checker, scene, vehicle);
    // Must follow the raid and come before the 120 damage strike, which ends this vehicle.
    CheckBreakOff(checker, scene, vehicle);
    StrikeUnit(vehicle, 120);
    CheckReport(checker, "one cannon shell destroys a light vehicle", vehicle.Destroyed);
    // A new vehicle, since the first is destroyed and its hit count is no longer 0.
    LightVehicle& other = scene.AddVehicle({30, 0, 30}, 0);
    const DamageResult strike = StrikeUnit(other, 20, 1, DamageType::Impact);
    // The whole 20 must come off the armor, and the strike must count as one hit, so melee feeds
    // the same counter as shells.
    CheckReport(checker, "a melee strike takes its armor like a shot",
                strike.ArmourTaken == 20 && other.HitsTaken == 1);
    CheckSwarm(checker, mechClass);
}
