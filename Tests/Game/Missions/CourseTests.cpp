/*
 * Moves a player between numbered gates and checks when the course runner starts, ends and fails
 * its stations. Each jump is one step: the trigger system turns the position into events, and the
 * runner reads them right after. Further tests cover the targets that objectives see, the reading
 * of course files with errors or wild values, and the shape of a turned trigger zone.
 */
#include "Missions/CourseRunner.h"

#include "Core/Json.h"
#include "Missions/CourseTexts.h"
#include "Missions/CourseUnitSpawner.h"
#include "Units/UnitManager.h"

#include <gtest/gtest.h>

namespace {

constexpr float kStep = 1.0f / 60;

// With no unit ever spawned or alive, a station's end depends only on gates, time and objectives.
struct NobodyComes : UnitSpawner {
    int SpawnGroup(const SpawnRequest&) override { return 0; }
    void ClearGroup(std::string_view) override {}
    int CountAlive(std::string_view) const override { return 0; }
    void AppendTargets(std::vector<CourseTarget>&) const override {}
};

/// Gates a hundred metres apart along x, and a player who jumps between them.
struct GateRun {
    explicit GateRun(std::initializer_list<std::string_view> names) {
        // Raised before each use, so the gates stand at 100, 200, 300 in the order of their names.
        float x = 0;
        for (const std::string_view name : names)
            Triggers.Add(*ParseTriggerZone(name, {x += 100, 0, 0}, {2, 1, 2}, 0, false));
    }
    // One call is one step of a sixtieth of a second. The triggers must be updated first, or the
    // runner would read the events of the step before. Nothing between the old and the new place
    // is touched.
    void GoTo(float x) {
        const TriggerUnit player{.Position = {x, 0, 0}};
        Triggers.Update(kStep, {&player, 1});
        Runner.HandleEvents({.Seconds = kStep, .Player = player.Position, .Triggers = Triggers.Events()}, Triggers,
                            Spawner);
    }

    TriggerSystem Triggers;
    CourseRunner Runner;
    NobodyComes Spawner;
};

// An empty name means that the station has no gate at that end.
Course Lane(std::string start, std::string end) {
    Course course;
    course.Stations = {{.Name = "Lane", .StartGate = std::move(start), .EndGate = std::move(end), .Par = 60}};
    return course;
}

// The text must be well-formed JSON, as the parse result is used unchecked; only its content may
// be wrong.
std::string ErrorOf(std::string_view json) {
    std::string error;
    EXPECT_FALSE(ParseCourse(*Engine::JsonValue::Parse(json), &error)) << json;
    return error;
}

} // namespace

// Whoever drives straight to the end has not run the lane.
TEST(CourseTest, DoesNotEndAtItsLastGateWhenTheWayBetweenWasSkipped) {
    GateRun run{"Waypoint 1", "Waypoint 2", "Waypoint 3"};
    run.Runner.Load(Lane("1", "3"), run.Triggers);
    run.GoTo(100);
    run.GoTo(300);
    EXPECT_EQ(run.Runner.State, CourseRunnerState::Running);
    EXPECT_EQ(CourseHudLines(run.Runner).back(), "Go to gate 2  (to gate 3)");
    run.GoTo(200);
    run.GoTo(300);
    EXPECT_EQ(run.Runner.State, CourseRunnerState::Finished);
}

TEST(CourseTest, IgnoresGatesWithoutANumber) {
    GateRun run{"Waypoint Start", "Waypoint 1"};
    EXPECT_EQ(run.Triggers.NextGate(), 1);
    // The gate without a number stands here, being first in the list; "Waypoint 1" is at 200.
    run.GoTo(100);
    EXPECT_TRUE(run.Triggers.Events().empty());
}

TEST(CourseTest, RefusesToWaitForAGateWithoutANumber) {
    Course course = Lane("Start", "");
    course.Stations[0].TimeLimit = 90;
    // The gate exists, so the one complaint expected is about its missing number.
    course.Triggers = {*ParseTriggerZone("Waypoint Start", {}, {2, 1, 2}, 0, false)};
    EXPECT_EQ(ValidateCourse(course, {}), std::vector<std::string>{"station 1 'Lane': its gate 'Start' has no number"});
}

TEST(CourseTest, DoesNothingWithoutStations) {
    GateRun run{"Waypoint 1"};
    run.Runner.Load({}, run.Triggers);
    run.GoTo(100);
    EXPECT_EQ(run.Runner.State, CourseRunnerState::Waiting);
}

TEST(CourseTest, AGateCountsForWhoStandsThereWhenTheTimeIsUp) {
    GateRun run{"Waypoint 1", "Waypoint 2"};
    Course course = Lane("1", "2");
    // No zone is called "Nowhere", so the objective stays open and only the clock can end this
    // station, after three steps.
    course.Stations[0].TimeLimit = 3 * kStep;
    course.Stations[0].Objectives = {{.Kind = ObjectiveKind::Reach, .Text = "?", .Zone = "Nowhere"}};
    course.Stations.push_back({.Name = "Next",
                               .StartGate = "2",
                               .Par = 60,
                               .Objectives = {{.Kind = ObjectiveKind::Survive, .Text = "?", .Seconds = 60}}});
    run.Runner.Load(course, run.Triggers);
    run.GoTo(100);
    // The player enters gate 2 on the first of these steps, while the first station is still
    // running. When its time runs out he is already inside, and that must be enough to start the
    // next station.
    for (int step = 0; step < 4; ++step) run.GoTo(200);
    EXPECT_EQ(run.Runner.Results().size(), 1u);
    EXPECT_EQ(run.Runner.StationIndex, 1);
    EXPECT_EQ(run.Runner.State, CourseRunnerState::Running);
}

TEST(CourseTest, StationsWithoutGatesFollowEachOtherAtOnce) {
    GateRun run{};
    Course course = Lane("", "");
    course.Stations.push_back(course.Stations[0]);
    // The first station has neither gates nor objectives and is over in the step that starts it.
    // This objective holds the second one open, so that the runner can be seen there.
    course.Stations[1].Objectives = {{.Kind = ObjectiveKind::Survive, .Seconds = 60}};
    run.Runner.Load(course, run.Triggers);
    run.GoTo(0);
    EXPECT_EQ(run.Runner.StationIndex, 1);
    EXPECT_EQ(run.Runner.State, CourseRunnerState::Running);
}

// Without a time limit nothing else would ever end it.
TEST(CourseTest, AStationThatCannotBeWonAnyMoreIsOver) {
    GateRun run{"Waypoint 1"};
    Course course = Lane("1", "");
    course.Stations[0].PointsForFinish = 5000;
    // The zone doesn't exist and can't be reached. Surviving takes two steps: it is still open
    // after the first visit to the gate and done after the second, and then nothing is left to
    // win. The points for finishing must not be paid.
    course.Stations[0].Objectives = {{.Kind = ObjectiveKind::Reach, .Text = "?", .Zone = "Nowhere"},
                                     {.Kind = ObjectiveKind::Survive, .Seconds = 2 * kStep}};
    course.PassRank = 5;
    run.Runner.Load(course, run.Triggers);
    run.GoTo(100);
    EXPECT_EQ(run.Runner.State, CourseRunnerState::Running) << "the other objective is still open";
    run.GoTo(100);
    ASSERT_EQ(run.Runner.State, CourseRunnerState::Finished);
    EXPECT_EQ(run.Runner.Results()[0].Outcome(), "failed");
    EXPECT_EQ(run.Runner.TotalPoints, 0);
    EXPECT_FALSE(run.Runner.Passed);
}

TEST(CourseTest, ObjectivesKnowTheUnitsOfTheMap) {
    UnitManager units;
    // Targets go by the name without its bracketed parts, so an objective can simply ask for
    // "Turret 7".
    units.Spawn({.Kind = UnitKind::Turret, .Name = "Turret 7 (360) [authority]"});
    CourseUnitSpawner spawner(units);
    // No count is given, so one unit comes and is numbered after its group.
    spawner.SpawnGroup({.Kind = "tank", .Name = "Guards", .HasPlace = true});
    std::vector<CourseTarget> targets;
    spawner.AppendTargets(targets);
    ASSERT_EQ(targets.size(), 2u);
    EXPECT_EQ(targets[0].Name, "Guards 1");
    EXPECT_EQ(targets[1].Name, "Turret 7");

    // A friend in the zone to clear would keep the station from ending.
    TriggerSystem triggers;
    triggers.Add(*ParseTriggerZone("Trigger zone Yard", {}, {90, 1, 90}, 0, false));
    ObjectiveTracker tracker;
    tracker.Start(std::vector<ObjectiveDef>{{.Kind = ObjectiveKind::Destroy, .Zone = "Yard"},
                                            {.Kind = ObjectiveKind::Destroy, .Units = {"Turret 7"}}},
                  triggers);
    // Both targets are handed in, yet the zone may count only one of them. The second objective
    // finds the turret by its short name.
    tracker.Update({.Targets = targets}, triggers);
    EXPECT_EQ(tracker.States()[0].Total, 1);
    EXPECT_EQ(tracker.States()[1].Total, 1);
}

TEST(CourseTest, RefusesAFileWhole) {
    EXPECT_EQ(ErrorOf("[]"), "not a JSON object");
    // Cut down to a whole number, 1.5 would pass for version 1.
    EXPECT_EQ(ErrorOf(R"({"version": 1.5})"), "version 1.5 is newer than 1");
    EXPECT_EQ(ErrorOf(R"({"triggers": [{"name": "Markers 1"}]})"), "trigger 'Markers 1' isn't a trigger kind");
    EXPECT_EQ(ErrorOf(R"({"stations": [{"name": "A", "objectives": [{"text": "?"}]}]})"),
              "station 'A': objective kind '' isn't destroy, reach, hold, survive, scan or peace");
}

TEST(CourseTest, ReadsWildNumbersAsSomethingPlayable) {
    // A version given as text doesn't make the file too new. Numbers out of range are replaced one
    // by one instead of costing the whole course.
    const auto course = ParseCourse(*Engine::JsonValue::Parse(R"({"version": "2", "wingmenParFactor": 0,
        "triggers": [{"name": "Marker A", "radius": 4, "size": [1, 1, 1]}],
        "stations": [{"par": 1e300, "spawns": [{"count": 1e300}, {"count": -3}, {"count": 2.9}]}]})"));
    ASSERT_TRUE(course);
    EXPECT_FLOAT_EQ(course->WingmenParFactor, 0.1f);
    // With both a radius and a size given, the radius decides.
    EXPECT_TRUE(course->Triggers[0].Round);
    EXPECT_FLOAT_EQ(course->Triggers[0].Radius, 4);
    const std::vector<CourseSpawnGroup>& spawns = course->Stations[0].Spawns;
    EXPECT_EQ(course->Stations[0].Par, 0);
    // Too large a count stops at the largest int, a negative one becomes 1, and 2.9 loses its
    // fraction.
    EXPECT_EQ(spawns[0].Count, std::numeric_limits<int>::max());
    EXPECT_EQ(spawns[1].Count, 1);
    EXPECT_EQ(spawns[2].Count, 2);
}

TEST(TriggerZoneTest, HoldsAPointAlongItsOwnAxes) {
    // Turned by 45 degrees, the long side runs through (10, -10), about 14 m from the middle. The
    // other point is as far away across the narrow side of 4. Without the turn both would be
    // outside.
    const auto zone = ParseTriggerZone("Trigger zone Ramp", {}, {40, 1, 4}, 45, false);
    EXPECT_TRUE(zone->Contains({10, 0, -10}));
    EXPECT_FALSE(zone->Contains({10, 0, 10}));
}
