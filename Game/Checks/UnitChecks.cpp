/*
 * Drives the ground-unit checks from one entry, which passes a single Checker through group after
 * group and hands back its failure count. The groups defined here look at data and bookkeeping:
 * weapon files, marker names, a test map, mission scores, the unit manager and repeatable seeds.
 * The simulated fights it calls are defined in UnitFightChecks.cpp. Groups build their own
 * managers, missions or scenes, so apart from the Checker and the mech class nothing carries over
 * from one to the next. Inside a group the order does matter: weapons are loaded before they are
 * read, and a mission is started before its kills are recorded.
 */
#include "Checks/UnitChecks.h"
#include "Checks/UnitFixtures.h"

#include "AI/EnemyMarkers.h"
#include "Controls/KyrellTuning.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Missions/MissionState.h"
#include "Scene/SceneFile.h"
#include "Units/UnitMarkers.h"
#include "World/GameWorld.h"

using DirectX::XMFLOAT3;

// The suite's entry, with the data that units are made of and the operations of their manager.

int RunUnitChecks(const CheckRun& run) {
    // The fights below share this one class, so the hits and damage they expect are those of a
    // medium mech.
    const MechClass mechClass = run.Medium();
    Checker checker{"Units"};
    CheckUnitData(checker);
    CheckTurrets(checker, mechClass);
    CheckTanks(checker, mechClass);
    CheckLightVehicles(checker, mechClass);
    CheckTurretWreck(checker, mechClass);
    CheckKillScores(checker);
    CheckUnitManager(checker);
    CheckSeeds(checker, mechClass);

    if (checker.Failures == 0)
        LogGame("Units: every check passed");
    else
        ErrorGame("Units: {} checks failed", checker.Failures);
    // Zero means that the whole suite passed; the log lines above only repeat the result for a
    // reader.
    return checker.Failures;
}

namespace {

// Fills the caller's manager as a side effect: CheckUnitData goes on to spawn the map's units from
// the same one.
void CheckWeaponFiles(Checker& checker, UnitManager& units) {
    CheckReport(checker, "the weapon files load (Assets/Weapons/TurretCannon, TankGun, LightGun)", units.LoadWeapons());
    // The three names bind by position, so they rely on the order turret, tank, light. A fourth
    // weapon in the array would stop this line from compiling.
    const auto& [cannon, gun, light] = units.Weapons;
    // CheckTurretFire counts on these figures: five rounds a second apart take 4 s from first to
    // last, and then the reload begins.
    CheckReport(checker, "the turret's cannon is an autocannon (20 damage, one a second, 5-round magazines)",
                cannon.Damage == 20 && cannon.CooldownSeconds == 1 && cannon.Magazine == 5);
    CheckReport(checker, "the tank's gun is a slow heavy shell with a blast",
                gun.ShellSpeed <= 400 && gun.Damage >= 100 && gun.BlastRadius > 0);
    // Strictly below 20, so the turret's cannon, with exactly 20, falls on the other side of the
    // limit.
    CheckReport(checker, "the light gun's rounds are light (sparks, not explosions)", light.Damage < 20);
}

void CheckMarkerNames(Checker& checker) {
    // The last two names must give an empty result. "AA turret" contains the word, so a search for
    // it anywhere in the name, ignoring case, would fail here.
    CheckReport(checker,
                "a name picks its kind (\"Tank 2\", \"Light vehicle\", \"Turret 3 (360)\"; \"AA turret\" and \"Target "
                "dummy\" none)",
                UnitKindOf("Tank 2") == UnitKind::Tank && UnitKindOf("Light vehicle") == UnitKind::LightVehicle &&
                    UnitKindOf("Turret 3 (360)") == UnitKind::Turret && !UnitKindOf("AA turret") &&
                    !UnitKindOf("Target dummy"));
    // A number after the kind is a count and not a class, so "Enemy mech 2" has to give an empty
    // string, like the bare kind and a name of another kind.
    CheckReport(checker,
                "an enemy mech marker's class is the word after the kind (\"Enemy mech Cyclops 2\" -> Cyclops; "
                "\"Enemy mech 2\" -> none)",
                EnemyMarkerClass("Enemy mech Cyclops 2") == "Cyclops" && EnemyMarkerClass("Enemy mech 2").empty() &&
                    EnemyMarkerClass("Enemy mech").empty() && EnemyMarkerClass("Tank").empty());

    UnitManager units;
    // Traverse is read through Turret, hence the downcast from what Spawn returns. It is unchecked
    // and holds because the kind asked for is Turret.
    const auto traverseOf = [&](const char* name) {
        return static_cast<const Turret&>(*units.Spawn({.Kind = UnitKind::Turret, .Name = name})).Traverse;
    };
    CheckReport(checker, "a turret named with 360 turns all round, the others 270",
                traverseOf("Turret 2 (360)") == 360 && traverseOf("Turret") == 270);
}

void CheckEnemyMarkers(Checker& checker, const Engine::Scene& scene) {
    const std::vector<EnemyMarker> enemies = FindEnemyMarkers(scene);
    CheckReport(checker, fmt::format("the test map has 3 enemy mech markers ({})", enemies.size()),
                enemies.size() == 3);
    // The checks inside index three entries. With any other count the check above has already
    // failed, and these are skipped.
    if (enemies.size() == 3) {
        CheckReport(checker, "the markers name their classes (Cyclops, the default, Heavy)",
                    enemies[0].Class == "Cyclops" && enemies[1].Class.empty() && enemies[2].Class == "Heavy");
        CheckReport(checker, "markers within 40 m form a squad, the far one its own (squads 1, 1, 2)",
                    enemies[0].Squad == 1 && enemies[1].Squad == 1 && enemies[2].Squad == 2);
    }
    // Puts four markers in a row along x and returns the number of squads for a 40 m limit. At 30
    // m spacing they stand at 0, 30, 60 and 90, so the ends are 90 m apart: one squad is right
    // only if markers join through their neighbours.
    const auto countSquads = [](float spacing) {
        std::array<EnemyMarker, 4> chain;
        for (std::size_t i = 0; i < chain.size(); ++i) chain[i].Position.x = static_cast<float>(i) * spacing;
        return GroupEnemyMarkers(chain, 40);
    };
    const int near = countSquads(30), far = countSquads(50);
    CheckReport(checker, fmt::format("a chain of markers 30 m apart is one squad, 50 m apart four ({}, {})", near, far),
                near == 1 && far == 4);
}

} // namespace

void CheckUnitData(Checker& checker) {
    UnitManager units;
    units.SoundsEnabled = false;
    CheckWeaponFiles(checker, units);
    CheckMarkerNames(checker);

    Engine::Scene scene;
    std::string error;
    const std::filesystem::path path = FindMapPath("UnitsTest");
    // An empty path ends the test before the loader is called, and the message then shows empty
    // brackets. Everything below needs the scene, so a failed load counts as one failure and
    // leaves.
    if (path.empty() || !Engine::LoadSceneFile(path, scene, &error))
        return CheckReport(checker, fmt::format("Assets/Scenes/UnitsTest.scene.json loads ({})", error), false);
    scene.UpdateTransforms();
    const std::vector<UnitSpawn> markers = FindUnitMarkers(scene);
    const auto count = [&](UnitKind kind) { return std::ranges::count(markers, kind, &UnitSpawn::Kind); };
    const auto turrets = count(UnitKind::Turret), tanks = count(UnitKind::Tank),
               vehicles = count(UnitKind::LightVehicle);
    CheckReport(
        checker,
        fmt::format("the test map has 3 turrets, 2 tanks and 3 light vehicles ({}, {}, {})", turrets, tanks, vehicles),
        turrets == 3 && tanks == 2 && vehicles == 3);
    const auto tank = std::ranges::find(markers, "Tank 1", &UnitSpawn::Name);
    // The difference is wrapped because -180 and 180 are the same facing: -180 - 180 gives -360,
    // which wraps to 0. The test for end() comes first, so a missing marker fails the check
    // without being read.
    CheckReport(checker, "a marker's facing is its entity's yaw (Tank 1 faces 180)",
                tank != markers.end() && std::abs(Wrap180(tank->Yaw - 180)) < 0.5f);

    CheckEnemyMarkers(checker, scene);

    units.SpawnFromMarkers(markers, 166);
    // Eight is the 3 turrets, 2 tanks and 3 light vehicles counted above, and the contact list
    // must hold as many.
    CheckReport(checker,
                fmt::format("the map's markers spawn 8 units with ids from {} ({})", kFirstUnitId, units.Summary()),
                units.Units.size() == 8 && units.Find(kFirstUnitId) && units.GetContacts().size() == 8);
    const auto turret =
        std::ranges::find_if(units.Units, [](const auto& unit) { return unit->Spawn.Name == "Turret 2 (360)"; });
    // Null if the unit is missing or is no Turret, so the check below fails instead of reading
    // through a bad pointer.
    const auto* allRound = turret == units.Units.end() ? nullptr : dynamic_cast<const Turret*>(turret->get());
    CheckReport(checker, "the 360 turret has its full traverse", allRound && allRound->Traverse == 360);
}

// ---- Scores --------------------------------------------------------------------------------------------------------

void CheckKillScores(Checker& checker) {
    const KyrellBriefingTuning tuning;
    MissionState mission;
    // The mission has to be running before kills are recorded; the idle mission at the end shows
    // that they are dropped otherwise.
    mission.Start(DefaultMissionPlan("UnitsTest", {0, 0, -220}, 0, true, 400), tuning, false);
    RecordUnitKills(mission, {UnitKind::Tank, UnitKind::Tank, UnitKind::Turret, UnitKind::LightVehicle},
                    Relation::Hostile);

    const ScoreSheet sheet = BuildScoreSheet(mission.Tally, tuning);
    // A missing row gives -1, which matches none of the expected scores. The labels include the
    // count, so "x2" also proves that both tanks went into one row.
    const auto pointsOf = [&](std::string_view label) {
        const auto row = std::ranges::find(sheet.Rows, label, &ScoreSheet::Row::Label);
        return row == sheet.Rows.end() ? -1 : row->Points;
    };
    const int tanks = pointsOf("Tanks destroyed x2"), turret = pointsOf("Turrets destroyed x1"),
              vehicle = pointsOf("Light vehicles destroyed x1");
    CheckReport(checker,
                fmt::format("the debrief scores the kills per kind (tanks x2 {}, turret {}, light vehicle {})", tanks,
                            turret, vehicle),
                tanks == 400 && turret == 150 && vehicle == 50);
    // The tank row holds two kills, so it is halved to compare single ones: 400 / 2 = 200, above
    // 150, above 50.
    CheckReport(checker, "the kill points rank a tank above a turret above a light vehicle",
                tanks / 2 > turret && turret > vehicle);
    const std::vector<std::string> lines = mission.DebriefLines(tuning);
    CheckReport(checker, "the debrief's text lists them", std::ranges::any_of(lines, [](const std::string& line) {
                    return line.find("Tanks destroyed x2") != line.npos;
                }));
    // Never started, so its tally must stay empty after the kill.
    MissionState idle;
    RecordUnitKills(idle, {UnitKind::Tank}, Relation::Hostile);
    CheckReport(checker, "a kill outside a running mission scores nothing", idle.Tally.Extras.empty());
}

// ---- The manager ---------------------------------------------------------------------------------------------------

void CheckUnitManager(Checker& checker) {
    UnitManager units;
    units.SoundsEnabled = false;
    const GroundUnit* tank = units.Spawn({UnitKind::Tank, {10, 0, 20}, 90});
    const GroundUnit* turret = units.Spawn({UnitKind::Turret, {-10, 0, 20}, 0, "Gate turret"});
    const GroundUnit* vehicle = units.Spawn({UnitKind::LightVehicle, {0, 0, 50}});
    CheckReport(checker, "Spawn names the unit by kind and count (\"Tank 1\") or as given (\"Gate turret\")",
                tank->Spawn.Name == "Tank 1" && turret->Spawn.Name == "Gate turret" &&
                    vehicle->Spawn.Name == "Light vehicle 1");
    CheckReport(checker, "a spawned unit stands where it was put, facing as told, with the next id",
                tank->Position.x == 10 && tank->Yaw == 90 && turret->Id == tank->Id + 1);
    // Labels count per kind and leave out a given name: "Gate turret" is listed as TURRET 1.
    const std::vector<GroundContact> contacts = units.GetContacts();
    CheckReport(checker, "GetContacts lists them for the HUD and the pilots (TANK 1, TURRET 1, LIGHT VEHICLE 1)",
                contacts.size() == 3 && contacts[0].Label == "TANK 1" && contacts[1].Label == "TURRET 1" &&
                    contacts[2].Label == "LIGHT VEHICLE 1");
    // Copied now, because the turret pointer must not be used once the unit has been removed.
    const int gone = turret->Id;
    // The two calls run from left to right, so the second looks for a name that is already gone.
    const bool removed = units.Despawn("Gate turret"), again = units.Despawn("Gate turret");
    CheckReport(checker, "Despawn by name removes it; an unknown name is false",
                removed && !again && units.Units.size() == 2 && !units.Find(gone));
    // The manager holds its units through smart pointers, so the tank's address outlasts the
    // removal of its neighbour.
    CheckReport(checker, "Find by id and IsUnitId", units.Find(tank->Id) == tank && IsUnitId(tank->Id));
    // A kind with no units left drops out of the text, as the turret does here.
    CheckReport(checker, fmt::format("the summary reads \"{}\"", units.Summary()),
                units.Summary() == "1 tank, 1 light vehicle");
}

// ---- Seeds ---------------------------------------------------------------------------------------------------------

namespace {

/// A short fight, told to the last digit.
std::string TraceFight(const MechClass& mechClass) {
    UnitScene scene(mechClass);
    scene.PlaceMech({}, 0);
    // One unit of each kind, so the trace covers wheels, tracks and a fixed mount in the same
    // fight.
    const UnitSpawn markers[] = {{UnitKind::LightVehicle, {0, 0, 80}, 180, "V"},
                                 {UnitKind::Turret, {60, 0, 100}, 180, "T"},
                                 {UnitKind::Tank, {-60, 0, 120}, 180, "K"}};
    scene.Units.SpawnFromMarkers(markers, 7);
    scene.Run(6);
    std::string trace;
    // Units are written in the manager's order, so a change in that order alters the trace too.
    for (const auto& unit : scene.Units.Units)
        trace += fmt::format("{:.4f},{:.4f},{:.3f},{};", unit->Position.x, unit->Position.z, unit->Yaw,
                             unit->Weapon.TotalShots);
    return trace + fmt::format("hits {} damage {:.2f}", scene.Hits[0], scene.Damage[0]);
}

} // namespace

void CheckSeeds(Checker& checker, const MechClass& mechClass) {
    // Each call builds a new scene, so state left over from the first fight that steered the
    // second would show as a difference.
    CheckReport(checker, "the same seed runs the same fight bit for bit",
                TraceFight(mechClass) == TraceFight(mechClass));

    UnitManager units;
    units.LoadWeapons();
    // A new gun per call makes front() its first shell, so the three results differ by seed and
    // not by how much was fired before.
    const auto shoot = [&](int seed) {
        UnitWeapon gun;
        gun.Arm(units.Weapons[0], seed);
        gun.Fire({0, 2, 0}, {0, 0, 1});
        return gun.Shells.front().Velocity;
    };
    const XMFLOAT3 seven = shoot(7), eight = shoot(8), again = shoot(7);
    // The aim is straight along z, so scatter shows in x and y. The repeated seed has to match in
    // the whole velocity, without tolerance.
    CheckReport(checker, "another seed scatters the shots differently, the same seed the same",
                (seven.x != eight.x || seven.y != eight.y) && seven == again);
}
