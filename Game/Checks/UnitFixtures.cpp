/*
 * Stages ground units against one mech and advances them in fixed steps. Each step offers the mech
 * as a contact and a target, adds the units as further targets, updates the units, and tallies
 * hits by target id. The mech is optional for stepping, but the distance and bearing queries need
 * it placed first. The free functions work without a scene: they strike a single unit, or set up a
 * manager of their own and hand its kills to a mission.
 */
#include "Checks/UnitFixtures.h"

#include "AI/Sides.h"
#include "Controls/GameOptions.h"
#include "Mech/MechMath.h"
#include "Mech/WorldCast.h"
#include "Missions/MissionState.h"
#include "Units/Units.h"

using DirectX::XMFLOAT3;

UnitScene::UnitScene(const MechClass& mechClass, int seed) : m_Class(mechClass) {
    Units.SoundsEnabled = false;
    Units.SpawnFromMarkers({}, seed);
}

void UnitScene::PlaceMech(const XMFLOAT3& position, float heading) {
    Mech = std::make_unique<TargetMech>(m_Class, position, heading, 0);
}

Turret& UnitScene::AddTurret(const XMFLOAT3& position, float yaw, std::string name) {
    // The cast is unchecked, so the kind spawned and the type returned must stay a pair, here and
    // in the two adders below.
    return static_cast<Turret&>(*Units.Spawn({UnitKind::Turret, position, yaw, std::move(name)}));
}
Tank& UnitScene::AddTank(const XMFLOAT3& position, float yaw) {
    return static_cast<Tank&>(*Units.Spawn({UnitKind::Tank, position, yaw}));
}
LightVehicle& UnitScene::AddVehicle(const XMFLOAT3& position, float yaw) {
    return static_cast<LightVehicle&>(*Units.Spawn({UnitKind::LightVehicle, position, yaw}));
}

void UnitScene::AddWall(const Aabb& box) {
    Walls.push_back(box);
    // Only the new box is passed, so walls added earlier don't get a second collider.
    BuildBoxColliders(World, {&box, 1});
}

void UnitScene::Step() {
    std::vector<UnitContact> contacts;
    std::vector<HitTarget> targets;
    // Without a mech the contact list stays empty and the units are the only targets.
    if (Mech) {
        const auto chest = std::ranges::find(Mech->Boxes, MechSection::CenterTorso, &SectionBox::Section);
        contacts.push_back({.Id = 0,
                            .AimPoint = chest->Centre,
                            .Position = Mech->Mech.State().Position,
                            .Facing = Mech->Mech.State().TorsoHeading,
                            .Radius = m_Class.Radius()});
        targets.push_back(Mech->Target);
    }
    Units.AppendHitTargets(targets);
    UnitFrame frame{.Dt = kStep, .Collision = &World, .Obstacles = Walls, .HalfExtent = 1000, .Contacts = contacts};
    // The frame refers to the local lists, so it must not outlive this step. The callback only
    // tallies and applies no damage to whoever was hit.
    frame.Shots = {&World, targets, -1, {}, [&](const Hit& hit, float amount, DamageType, const WeaponDef&) {
                       ++Hits[hit.TargetId];
                       Damage[hit.TargetId] += amount;
                   }};
    Units.Update(frame);
    Time += kStep;
}

float UnitScene::DistanceToMech(const GroundUnit& unit) const {
    return GroundDistance(unit.Position, Mech->Mech.State().Position);
}
float UnitScene::BearingToMech(const GroundUnit& unit) const {
    return BearingTo(unit.Position, Mech->Mech.State().Position);
}

DamageResult StrikeUnit(GroundUnit& unit, float damage, float directionZ, DamageType type) {
    Hit hit;
    hit.Point = unit.Center();
    hit.TargetId = unit.Id;
    hit.Section = MechSection::CenterTorso;
    hit.Facing = FacingFromBearing(0, directionZ, unit.Yaw);
    hit.Direction = {0, 0, directionZ};
    return unit.ApplyHit(hit, damage, type);
}

// A result of 10 also stands for a unit that outlasts ten shells. A unit that is already destroyed
// gives 0.
int ShellsToDestroy(GroundUnit& unit, float directionZ) {
    int shells = 0;
    while (!unit.Destroyed && shells < 10) {
        StrikeUnit(unit, 120, directionZ);
        ++shells;
    }
    return shells;
}

void RecordUnitKills(MissionState& mission, std::initializer_list<UnitKind> kinds, Relation toPlayer) {
    const GameOptions options;
    Sides sides(options);
    sides.Relations.Set(sides.Current.Player, sides.Current.Enemy, toPlayer);
    Units units(options, sides);
    units.Manager.SoundsEnabled = false;
    Feedback out;
    const Hit hit{.Section = MechSection::CenterTorso};
    // The damage is far beyond a normal shot's, so that one hit is enough for a kill. The kills
    // gather in the manager's owner and go to the mission in one pass afterwards.
    for (const UnitKind kind : kinds)
        units.TakeHit(units.Manager.Spawn({kind})->Id, {.Where = hit, .Damage = 1e6f, .Attacker = kPlayerId}, out);
    for (const ScoredKill& kill : units.Kills) mission.RecordKill(kill.Name, kill.Points);
}
