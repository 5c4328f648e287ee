/*
 * Checks the challenge course and its map, first as data and then by playing it with a simulated
 * player. CheckChallengeCourse loads both and stops early if either fails; the checks on design,
 * places and par then read them without running the course. CheckLanes and CheckRange share one
 * ChallengeRun through the first three stations, and a second run, started at the fifth, passes
 * through the turret, tank and mech checks. Within a run each check starts at the gate where the
 * one before it stopped, so their order must stay. The fourth station is entered only in a
 * separate run, for its par with wingmen.
 */
#include "Checks/ChallengeRun.h"

#include "Checks/MechFixtures.h"
#include "Mech/MechController.h"
#include "Missions/CourseTexts.h"
#include "Missions/MissionText.h"
#include "Scene/SceneFile.h"

namespace {

// CheckDesign compares these with the course's station names by std::ranges::equal, so a station
// added, dropped or moved fails it as surely as a renamed one.
constexpr std::array<std::string_view, 8> kStations{"Speed lane",   "Obstacle lane", "Firing range", "Cover duel",
                                                    "Turret alley", "Tank street",   "The squad",    "The boss"};

// ---- The files -----------------------------------------------------------------------------------------------------

void CheckDesign(Checker& checker, const Course& course, const TriggerSystem& map) {
    CheckReport(checker,
                fmt::format("the course: 8 stations in order (speed lane ... the boss) on ChallengeCourse, par {}, no "
                            "triggers of its own",
                            FormatClock(course.TotalPar())),
                std::ranges::equal(course.Stations, kStations, {}, &CourseStation::Name) &&
                    course.Map == "ChallengeCourse" && course.Triggers.empty() && course.TotalPar() > 600);
    // Holds one text per problem; the report gives their number but quotes just the first, which
    // is read only when the list isn't empty.
    const std::vector<std::string> problems = ValidateCourse(course, map);
    CheckReport(checker,
                fmt::format("it validates against the map's triggers ({} problems{})", problems.size(),
                            problems.empty() ? "" : ": " + problems[0]),
                problems.empty());
    CheckReport(checker,
                fmt::format("the map: 26 gates, the firing position, 5 repair stations, {} markers",
                            map.CountKind(TriggerKind::Marker)),
                map.CountKind(TriggerKind::Gate) == 26 && map.Find("Firing position", TriggerKind::Zone) >= 0 &&
                    map.CountKind(TriggerKind::RepairStation) == 5);
}

// Gathers what is missing in one string, so that a single report names each gap instead of
// stopping at the first. A station without its start or end gate is skipped, and its spawn groups
// then don't count towards the 12.
void CheckPlaces(Checker& checker, const Course& course, const TriggerSystem& map) {
    std::string problems;
    int groups = 0;
    for (const CourseStation& station : course.Stations) {
        const int start = map.Find(station.StartGate, TriggerKind::Gate);
        const int end = map.Find(station.EndGate, TriggerKind::Gate);
        if (start < 0 || end < 0) {
            problems += fmt::format(" {}: its gates;", station.Name);
            continue;
        }
        // The range comes from the gate numbers on the map, ends included: a station from gate 7
        // to gate 12 has 7, 8, 9, 10, 11 and 12 looked up.
        for (int gate = map.Zones()[start].GateNumber; gate <= map.Zones()[end].GateNumber; ++gate)
            if (map.FindGate(gate) < 0) problems += fmt::format(" {}: gate {};", station.Name, gate);
        for (const CourseSpawnGroup& group : station.Spawns) {
            ++groups;
            if (map.Find(group.Marker, TriggerKind::Marker) < 0)
                problems += fmt::format(" {}: marker '{}';", station.Name, group.Marker);
        }
    }
    CheckReport(checker,
                fmt::format("every station's gates (1 to 26 in order) and its {} spawn groups' markers are on the "
                            "map{}",
                            groups, problems),
                problems.empty() && groups == 12);
}

/// Drives the Medium down the speed lane, straight ahead and flat out. Without the class nobody drives.
void CheckSpeedLanePar(Checker& checker, const Course& course, const TriggerSystem& map, const Engine::Scene& scene,
                       const MechClass* medium) {
    const int first = map.FindGate(1), last = map.FindGate(7);
    const Engine::Entity spawn = scene.FindByName("Mech Spawn");
    // Below zero means the gate hasn't been reached. If nobody drives, both stay at -1 and the
    // report fails on entered >= 0, although run comes out as 0.
    float entered = -1, left = -1;
    if (medium && first >= 0 && last >= 0 && scene.IsValid(spawn)) {
        const Engine::Transform start = Engine::TransformFromMatrix(scene.GetWorldMatrix(spawn));
        MechController mech;
        mech.Reset(*medium, {start.Position.x, 0, start.Position.z}, start.Rotation.y);
        mech.SetThrottle(1);
        // Ends at the first step inside gate 7, or after 200 simulated seconds, so a mech that
        // misses the gate can't keep the check running forever.
        for (float time = 0; left < 0 && time < 200; time += kCourseStep) {
            mech.Update(kCourseStep, {}, {}, 1000);
            if (entered < 0 && map.Zones()[first].Contains(mech.State().Position)) entered = time;
            if (map.Zones()[last].Contains(mech.State().Position)) left = time;
        }
    }
    // The par has to lie between the run and 3 s above it. With a run of 33.4 s, pars of 34 to 36
    // pass, 33 is too short and 37 too generous.
    const float run = left - entered, par = course.Stations.empty() ? 0 : course.Stations[0].Par;
    CheckReport(checker,
                fmt::format("the speed lane's par ({:.0f} s) is the Medium's run at full throttle ({:.1f} s, 600 m at "
                            "{:.0f} km/h) rounded up, within 3 s",
                            par, run, medium ? medium->TopSpeedKmh : 0),
                !course.Stations.empty() && entered >= 0 && left > entered && par >= run && run + 3 >= par);
}

// ---- The first three stations --------------------------------------------------------------------------------------

/// The result of a station, an empty one when it has none.
StationResult ResultOf(const CourseRunner& runner, std::size_t station) {
    // The index counts from 0 while the report texts count stations from 1. The bounds test
    // matters when a station wasn't finished: the caller's conditions then fail on default values
    // instead of reading past the end.
    return station < runner.Results().size() ? runner.Results()[station] : StationResult{};
}

/// What a station gives for its time, and what for everything else.
int ExpectedPoints(const StationResult& result, float perSecond, float rest) {
    // The max keeps a time over par from costing points. With a par of 40 s, a time of 35.5 s, 20
    // per second and a rest of 500, it is 4.5 * 20 + 500 = 590.
    return RoundPoints(std::max(0.0f, result.Par - result.Time) * perSecond + rest);
}

// Gate 7 both ends station 1 and starts station 2, which is why the runner is expected to be
// Running at index 1 straight after it, with no pause between the two.
void CheckLanes(Checker& checker, ChallengeRun& run) {
    CourseRunner& runner = run.Runner;
    run.DriveTo({1, 2, 3, 4, 5, 6, 7});
    const StationResult speed = ResultOf(runner, 0);
    CheckReport(checker,
                fmt::format("station 1 through gates 1 to 7 in order: {} for 600 m, {} points (500 + 20/s under par)",
                            StationTime(runner, 0), speed.Points),
                IsWithin(speed.Time, 600 / kTravelSpeed, 1) && speed.Points == ExpectedPoints(speed, 20, 500) &&
                    runner.StationIndex == 1 && runner.State == CourseRunnerState::Running);
    // Taken out of order on purpose. The expected gate must stay at 8, so the next drive goes
    // through 8 and then 9 again.
    run.DriveTo({9});
    CheckReport(checker, "in the obstacle lane, gate 9 before gate 8 counts nothing (gate 8 still next)",
                runner.ExpectedGate == 8);

    run.DriveTo({8, 9, 10});
    // Both values are copied before the knock and no step runs in between, so the whole 3 s
    // difference comes from KnockedProp. The penalty must show in the running clock as well as in
    // its own total.
    const float penalty = runner.PenaltyTime, clock = runner.StationClock;
    const bool charged = runner.KnockedProp();
    CheckReport(checker, "a knocked barrel adds the lane's 3 s",
                charged && IsWithin(runner.PenaltyTime, penalty + 3, 0.001f) &&
                    IsWithin(runner.StationClock, clock + 3, 0.001f));
    run.DriveTo({11, 12});
    const StationResult obstacles = ResultOf(runner, 1);
    CheckReport(checker,
                fmt::format("station 2 (gates 7 to 12, the slalom, round the wall, under the gantry): {} with a 3 s "
                            "penalty, {} points",
                            StationTime(runner, 1), obstacles.Points),
                obstacles.PropsKnocked == 1 && IsWithin(obstacles.PenaltyTime, 3, 0.001f) && obstacles.Points >= 500 &&
                    runner.StationIndex == 2);
}

// Needs the target dummies that CheckChallengeCourse adds to this run, since it destroys them by
// name, and starts with the runner past gate 12.
void CheckRange(Checker& checker, ChallengeRun& run) {
    CourseRunner& runner = run.Runner;
    run.TravelTo({-820, 0, 190});
    // The flag is true for hits 0, 4 and 8, which gives the 3 sections among 12 hits that the HUD
    // line and the result must show.
    for (int hit = 0; hit < 12; ++hit) runner.RecordHit(hit % 4 == 0);
    run.Mechs.Kill("Target dummy 200 m");
    run.Step(1800);
    run.Mechs.Kill("Target dummy (moving) 400 m");
    run.Step();
    const std::vector<std::string> lines = CourseHudLines(runner);
    CheckReport(checker, "the range's HUD counts the hits (12, 3 sections) and both dummies destroyed",
                lines.size() >= 2 && lines[1].starts_with("Hits 12  sections 3") && runner.Tracker.AllDone());
    run.DriveTo({13});
    const StationResult range = ResultOf(runner, 2);
    // 740 is the part that doesn't depend on time, for two dummies, 12 hits and 3 sections; 10
    // points per second under par come on top. Unlike station 1, this one leaves the runner
    // between stations.
    CheckReport(checker,
                fmt::format("station 3 (the firing range): {}, 2 of 2 dummies, 12 hits: {} points; the three in {}",
                            StationTime(runner, 2), range.Points, FormatClock(runner.CourseTime)),
                range.ObjectivesDone == 2 && range.Hits == 12 && range.Sections == 3 &&
                    range.Points == ExpectedPoints(range, 10, 740) &&
                    runner.State == CourseRunnerState::BetweenStations && runner.CourseTime > 0);
}

// ---- From the fifth station to the end -----------------------------------------------------------------------------

void CheckTurretAlley(Checker& checker, ChallengeRun& run) {
    CourseRunner& runner = run.Runner;
    CheckReport(checker, "--station=5 skips four stations (recorded as skipped), gate 16 next",
                runner.Results().size() == 4 && runner.Results()[0].Skipped && runner.ExpectedGate == 16 &&
                    runner.State == CourseRunnerState::BetweenStations);
    // Sets the position directly instead of travelling, so no time passes. DriveTo then measures
    // its distance to gate 16 from here.
    run.Player = {-600, 0, 780};
    run.DriveTo({16});
    // An iterator into the live unit list. It is used only in the next report, before the units
    // are removed at the end of the alley, and the test against end() has to come before it is
    // dereferenced.
    const auto gun =
        std::ranges::find_if(run.Units.Units, [](const auto& unit) { return unit->Spawn.Name == "Guns 2"; });
    const int marker = run.Triggers.Find("Gun 2", TriggerKind::Marker);
    CheckReport(checker,
                fmt::format("turret alley: 4 turrets from its markers (Guns 1-4: {}), standing on them, all alive",
                            run.Units.Summary()),
                run.CountUnits(UnitKind::Turret) == 4 && gun != run.Units.Units.end() && marker >= 0 &&
                    IsWithin((*gun)->Position.x, run.Triggers.Zones()[marker].Position.x, 0.01f) &&
                    run.Spawner().CountAlive("Guns") == 4);
    // The full name picks one member, whereas "Guns" stands for the whole group in CountAlive,
    // which is why 4 becomes 3.
    run.Destroy("Guns 2");
    CheckReport(checker, "one destroyed: the group counts 3 alive", run.Spawner().CountAlive("Guns") == 3);
    run.DriveTo({17, 18, 19, 20});
    const StationResult alley = ResultOf(runner, 4);
    std::vector<CourseTarget> targets;
    run.Spawner().AppendTargets(targets);
    // 650 is 500 plus 150 for the one kill, a lower bound because time under par can add more. The
    // spawner must also offer no targets once the station is over.
    CheckReport(checker,
                fmt::format("through the chicane (gates 17-19) to gate 20: 1 kill, {} points (500 + 150 a kill + 10/s "
                            "under par); the turrets gone",
                            alley.Points),
                alley.Kills == 1 && alley.Points >= 650 && run.Units.Units.empty() && targets.empty());
}

void CheckTankStreet(Checker& checker, ChallengeRun& run) {
    // A reference to the runner's own tracker, so the same name shows the new state after each
    // drive or step.
    const ObjectiveTracker& tracker = run.Runner.Tracker;
    run.DriveTo({21});
    CheckReport(checker, "tank street: 2 battle tanks and 3 light vehicles; the destroy objective sees the 2 tanks",
                run.CountUnits(UnitKind::Tank) == 2 && run.CountUnits(UnitKind::LightVehicle) == 3 &&
                    tracker.States().size() == 1 && tracker.States()[0].Total == 2);
    // Takes down both tanks by their group name, then a single light vehicle out of three. The
    // objective's total of 2 covers the tanks alone, so it can be done while two harassers are
    // still alive.
    run.Destroy("Tanks");
    run.Destroy("Harassers 1");
    run.Step();
    CheckReport(checker, "both tanks destroyed: the objective done (a light vehicle down too)",
                tracker.AllDone() && run.Spawner().CountAlive("Harassers") == 2);
    run.DriveTo({22});
    const StationResult street = ResultOf(run.Runner, 5);
    // 1,000 plus 3 * 50 gives the lower bound of 1,150; the light vehicle counts as a kill
    // although the objective doesn't ask for it.
    CheckReport(
        checker,
        fmt::format("gate 22: 3 kills, {} points (1,000 + 50 a kill + 10/s under par), every unit gone", street.Points),
        street.Kills == 3 && street.Points >= 1150 && run.Units.Units.empty());
}

void CheckMechFights(Checker& checker, ChallengeRun& run) {
    // Refers to the fixture's live list, so back() is the newest request each time it is read: the
    // squad after gate 23, the boss after gate 25. The empty() test must stay in front of it.
    const std::vector<SpawnRequest>& requests = run.Mechs.Requests;
    run.DriveTo({23});
    CheckReport(checker, "the squad: 3 Cyclops with the Kyrell kit asked of the enemy-mech spawner at the Squad marker",
                !requests.empty() && requests.back().Class == "Cyclops" && requests.back().Loadout == "kyrell" &&
                    requests.back().Count == 3 && requests.back().HasPlace && run.Spawner().CountAlive("Squad") == 3);
    run.Destroy("Squad");
    run.Step();
    run.DriveTo({24, 25});
    CheckReport(checker, "the boss: a Heavy at the Boss marker, the squad gone",
                !requests.empty() && requests.back().Class == "Heavy" && requests.back().Name == "Boss" &&
                    run.Mechs.CountAlive("Squad") == 0);
    run.Destroy("Boss");
    run.Step();
    run.DriveTo({26});
    const CourseRunner& runner = run.Runner;
    const std::vector<std::string> lines = CourseDebriefLines(runner);
    CheckReport(
        checker,
        fmt::format("gate 26 finishes it: {} points, rank {}, FAILED (stations skipped); the debrief lists them "
                    "as skipped",
                    runner.TotalPoints, RankLetter(runner.RankIndex)),
        runner.State == CourseRunnerState::Finished && !runner.Passed && lines.size() >= 9 &&
            lines[1].find("skipped") != std::string::npos && lines[8].starts_with(" 8. The boss"));
}

// ---- Wingmen and ranks ---------------------------------------------------------------------------------------------

void CheckWingmenPar(Checker& checker, const Course& course, const Engine::Scene& scene) {
    // Uses a run of its own because the wingmen flag changes the par. The flag is set before
    // StartFromStation, whose index 3 is the fourth station, the cover duel.
    ChallengeRun run(course, scene);
    run.Runner.WithWingmen = true;
    run.Runner.StartFromStation(3, run.Triggers);
    run.Player = {-820, 0, 300};
    run.DriveTo({14});
    const CourseStation* station = run.Runner.CurrentStation();
    const std::vector<std::string> lines = CourseHudLines(run.Runner);
    // The expected par is the factor times the file's par, rounded to whole seconds: 0.7 * 93 =
    // 65.1 would give 65. The station pointer and the station count are tested before either is
    // used.
    CheckReport(checker,
                fmt::format("with wingmen the cover duel's par is x{:.1f}: {}", course.WingmenParFactor,
                            station ? FormatClock(station->Par) : "-"),
                station && course.Stations.size() > 3 && course.WingmenParFactor < 1 &&
                    IsWithin(station->Par, std::round(course.WingmenParFactor * course.Stations[3].Par), 0.01f) &&
                    !lines.empty() && lines[0].find("(wingmen)") != std::string::npos);
}

void CheckRanks(Checker& checker, const Course& course) {
    const RankTable& ranks = course.RankThresholds;
    const auto rankOf = [&](float points) { return CourseRankIndex(static_cast<int>(points), ranks); };
    // Tries the edges of the table: a threshold itself earns its rank and one point less drops to
    // the next. Index 0 is S and 3 is C, the pass rank; 5 lies below D, the last threshold.
    CheckReport(checker,
                fmt::format("the rank table: S from {:.0f}, A {:.0f}, B {:.0f}, C {:.0f}, D {:.0f}; a pass needs C and "
                            "every station",
                            ranks[0], ranks[1], ranks[2], ranks[3], ranks[4]),
                rankOf(ranks[0]) == 0 && rankOf(ranks[0] - 1) == 1 && rankOf(ranks[3]) == 3 &&
                    rankOf(ranks[4] - 1) == 5 && course.PassRank == 3 && course.PassAllStations);
}

} // namespace

int CheckChallengeCourse(const CheckRun& checkRun) {
    Checker checker{"Course: challenge"};
    const std::filesystem::path coursePath = CoursePath("challenge"), mapPath = FindMapPath("ChallengeCourse");
    // Stays as the message when no course path is found, because LoadCourse isn't called then and
    // can't fill it in.
    std::string error = "not found";
    const auto course = coursePath.empty() ? std::nullopt : LoadCourse(coursePath, &error);
    CheckReport(checker, "Assets/Courses/challenge.course.json loads" + (course ? "" : ": " + error),
                course.has_value());
    Engine::Scene scene;
    const bool loaded = !mapPath.empty() && LoadSceneFile(mapPath, scene);
    CheckReport(checker, "Assets/Scenes/ChallengeCourse.scene.json loads", loaded);
    // The later checks need both files, so this gives up with a count above zero.
    if (!course || !loaded) return checker.Failures + 1;
    // CheckSpeedLanePar takes the mech's start from a world matrix, so the transforms have to be
    // updated after loading and before the checks.
    scene.UpdateTransforms();

    TriggerSystem map;
    map.LoadFromScene(scene);
    CheckDesign(checker, *course, map);
    CheckPlaces(checker, *course, map);
    CheckSpeedLanePar(checker, *course, map, scene, FindClass(checkRun.Classes, "Medium"));

    // Shared by the next two checks. Only this run gets the map's dummies, as the firing range is
    // the station that shoots at them.
    ChallengeRun run(*course, scene);
    for (const DummyPlacement& dummy : FindTargetDummies(scene))
        run.Mechs.Dummies.push_back({dummy.Name, dummy.Position});
    run.Player = {-820, 0, -950};
    CheckLanes(checker, run);
    CheckRange(checker, run);
    // A fresh run with its own runner, units and results. Index 4 is the fifth station, so four
    // skipped results are there before the first gate.
    ChallengeRun late(*course, scene);
    late.Runner.StartFromStation(4, late.Triggers);
    CheckTurretAlley(checker, late);
    CheckTankStreet(checker, late);
    CheckMechFights(checker, late);
    CheckWingmenPar(checker, *course, scene);
    CheckRanks(checker, *course);
    return checker.Failures;
}
