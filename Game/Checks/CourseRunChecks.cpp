/*
 * Plays the test course from the first gate to the debrief and compares the runner's state,
 * results and texts on the way. One run passes through the speed lane, the firing range, the
 * guards and the finish, and each section starts where the one before left the player and the
 * runner. Time passes only through Step, at 60 frames a second, so waits are given as frame
 * counts. The time limit and the marked spawn group get runs of their own, on shortened copies of
 * the course.
 */
#include "Checks/CourseFixtures.h"

#include "Missions/CourseTexts.h"
#include "Missions/MissionText.h"

using enum CourseEvent::Type;

namespace {

/// The test course's run: a player on its first gate, with the range's nearest dummy in place.
struct TestRun : CourseFixture {
    explicit TestRun(const Course& course) {
        Mechs.Dummies = {{"Target dummy 100 m", {0, 0, -500}}};
        Runner.Load(course, Triggers);
    }
    /// As never begun when the course has fewer of them.
    ObjectiveState Objective(std::size_t index) const {
        // A missing objective gives a default state, so the check that asked for it fails instead
        // of reading out of range.
        const auto& states = Runner.Tracker.States();
        return index < states.size() ? states[index] : ObjectiveState();
    }
};

// Needs a fresh run and leaves it in station 2, with the player just past gate 2.
void CheckSpeedLane(Checker& checker, TestRun& run) {
    CourseRunner& runner = run.Runner;
    CheckReport(checker, "Begin: waiting for gate 1, the script's 8 triggers added, nothing spawned",
                runner.State == CourseRunnerState::Waiting && runner.ExpectedGate == 1 &&
                    run.Triggers.Zones().size() == 8 && run.Mechs.Requests.empty());
    run.Step();
    CheckReport(checker,
                "the spawn is on gate 1: station 1 'Speed lane' starts on the first frame, its end gate 2 expected",
                run.Has(StationStarted, 0) && runner.State == CourseRunnerState::Running && runner.StationIndex == 0 &&
                    runner.ExpectedGate == 2);
    // The first frame and these 60 make 61, or 1.017 s. The tolerance of 0.02 s is slightly more
    // than one frame of 0.0167 s.
    run.StepAt(0, -575, 60);
    CheckReport(checker, "the station timer runs (about 1 s), the reach objective still open",
                IsWithin(runner.StationClock, 61 * kCourseStep, 0.02f) && !runner.Tracker.AllDone());
    // The jump from -575 to -508 passes gate 2 while the objective is open, so the gate must
    // refuse to end the station.
    run.StepAt(0, -508);
    CheckReport(checker, "gate 2 with the objective left: refused, the station goes on",
                run.Has(EndGateRefused, 0) && runner.State == CourseRunnerState::Running && !run.Has(StationFinished));
    run.StepAt(0, -545);
    CheckReport(checker, "reaching the firing position completes the objective", runner.Tracker.AllDone());

    // Back in front of gate 2, so that the next jump passes it once more, this time with the
    // objective done.
    run.StepAt(0, -580);
    // Read one frame early, with that frame added, because the crossing also starts station 2 and
    // the clock is then no longer station 1's.
    const float expected = runner.StationClock + kCourseStep;
    run.StepAt(0, -508);
    CheckReport(checker, "gate 2 ends station 1 and starts station 2 'Firing range' in the same frame (the same gate)",
                run.Has(StationFinished, 0) && run.Has(StationStarted, 1) && runner.StationIndex == 1 &&
                    runner.State == CourseRunnerState::Running && runner.ExpectedGate == 3);
    const StationResult result = runner.Results().empty() ? StationResult{} : runner.Results()[0];
    // The station takes 65 frames, about 1.083 s. That is 23.917 s under par, so 23.917 x 20 + 200
    // gives about 678 points before rounding.
    CheckReport(checker,
                fmt::format("station 1's result: {} under the 25 s par, 1 of 1 objectives, 200 + 20/s under par = {} "
                            "points",
                            StationTime(runner, 0), result.Points),
                IsWithin(result.Time, expected, 0.02f) && result.ObjectivesDone == 1 && result.ObjectivesTotal == 1 &&
                    !result.TimedOut && result.Points == RoundPoints((25 - result.Time) * 20 + 200));
}

// Takes over in station 2, straight after CheckSpeedLane, and leaves the run in station 3 with its
// guards spawned.
void CheckFiringRange(Checker& checker, TestRun& run) {
    CheckReport(checker, "station 2 has no spawn group: nothing asked of the spawner yet", run.Mechs.Requests.empty());
    // 310 frames are 5.17 s, a little more than the 5 s that the post must be held.
    run.StepAt(0, -470, 310);
    // Noted before the dummy is killed, so the hold has to be complete on its own.
    const bool held = run.Objective(1).Done;
    run.Mechs.Kill("Target dummy 100 m");
    // A kill only changes the spawner's list; the runner needs a frame to take notice.
    run.Step();
    CheckReport(checker, "station 2: the post held 5 s and the 100 m dummy destroyed complete both objectives",
                held && run.Runner.Tracker.AllDone());
    // The jump from -470 to -308 passes gate 3, which ends one station and starts the next, as
    // gate 2 did.
    run.StepAt(0, -308);
    const std::vector<SpawnRequest>& requests = run.Mechs.Requests;
    CheckReport(checker,
                "gate 3 ends station 2 and starts station 3 'The guards': the spawn group asked for (2 enemy mechs, no "
                "marker)",
                run.Has(StationFinished, 1) && run.Has(StationStarted, 2) && requests.size() == 1 &&
                    requests[0].Name == "Guards" && requests[0].Count == 2 && !requests[0].HasPlace &&
                    run.Mechs.Spawned.size() == 2);
    CheckReport(checker, "station 2's result points the repair station Pit",
                run.Runner.Results().size() == 2 && run.Runner.Results()[1].ObjectivesDone == 2);
}

void CheckGuards(Checker& checker, TestRun& run) {
    // The guards were asked for without a place, so the fake spawner has put them at z -250, where
    // the player now stands.
    run.StepAt(0, -250, 60);
    CheckReport(checker, "the destroy objective sees the 2 guards",
                run.Objective(0).Total == 2 && run.Objective(0).Left == 2);
    run.Mechs.Kill("Guards");
    // One frame is enough for the destroy objective, but not for the two that take time, so
    // AllDone must still be false.
    run.StepAt(20, -200);
    CheckReport(checker, "the guards down: destroy done, survive and scan still running",
                run.Objective(0).Done && !run.Runner.Tracker.AllDone());
    // 1200 frames are 20 s at 60 frames a second.
    run.StepAt(20, -200, 1200);
    CheckReport(checker, "20 s at the relay: survive and scan done", run.Runner.Tracker.AllDone());
    const std::vector<std::string> lines = CourseHudLines(run.Runner);
    // Five lines: the title, one for each of the three objectives, and the way to the gate. The
    // size is tested first, so the indexing behind it stays in range.
    CheckReport(checker,
                "the HUD lines: 'STATION 3/3  The guards' with the timer and par, three [x] objectives, 'Go to gate 4'",
                lines.size() == 5 && lines[0].starts_with("STATION 3/3  The guards") &&
                    lines[0].find("par 02:00") != std::string::npos && lines[1].starts_with("[x]") &&
                    lines[4] == "Go to gate 4");
}

void CheckFinish(Checker& checker, TestRun& run) {
    const CourseRunner& runner = run.Runner;
    // The jump from -200 to -8 passes gate 4. Cleared must hold Guards alone, so the stations
    // without a group may not have cleared anything.
    run.StepAt(0, -8);
    CheckReport(checker, "gate 4 ends station 3 and finishes the course; the group despawned",
                run.Has(CourseFinished) && runner.State == CourseRunnerState::Finished &&
                    run.Mechs.Cleared == std::vector<std::string>{"Guards"} && run.Mechs.Spawned.empty());

    int points = 0;
    float time = 0;
    for (const StationResult& result : runner.Results()) {
        points += result.Points;
        time += result.Time;
    }
    // The rank is worked out again from the summed points, so a total and a rank that don't belong
    // together fail here.
    CheckReport(checker,
                fmt::format("the total is the stations' sum ({} points, {}), the rank {} by the table, passed", points,
                            FormatClock(time), RankLetter(runner.RankIndex)),
                runner.Results().size() == 3 && runner.TotalPoints == points &&
                    IsWithin(runner.CourseTime, time, 0.01f) &&
                    runner.RankIndex == CourseRankIndex(points, runner.Course.RankThresholds) && runner.Passed);
    const std::vector<std::string> lines = CourseDebriefLines(runner);
    // Seven lines: the title, three stations, the time, the total and the rank.
    CheckReport(checker,
                "the debrief's course section: the title, a line per station, the time, the total and the rank",
                lines.size() == 7 && lines[0] == "COURSE  Proving ground test course" &&
                    lines[1].starts_with(" 1. Speed lane") && lines[4].starts_with("COURSE TIME") &&
                    lines[5].starts_with("COURSE TOTAL") &&
                    lines[6].starts_with(fmt::format("COURSE RANK {}  PASSED", RankLetter(runner.RankIndex))));
    run.Step(10);
    CheckReport(checker, "after the finish nothing changes",
                runner.State == CourseRunnerState::Finished && runner.Events.empty());
}

// The course is taken by value, so cutting it down doesn't touch the caller's. With one station
// left, the end of that station is also the end of the course.
void CheckTimeLimit(Checker& checker, Course course) {
    course.Stations.resize(1);
    course.Stations[0].TimeLimit = 1;
    course.Stations[0].Par = 0.5f;
    TestRun run(course);
    // 70 frames are 1.17 s, past the limit of 1 s. The player never leaves the starting place, so
    // only the clock can end the station.
    run.Step(70);
    const CourseRunner& runner = run.Runner;
    const StationResult result = runner.Results().empty() ? StationResult{} : runner.Results()[0];
    // Rank index 4 is D: 0 points are not negative, so they don't fall to E.
    CheckReport(checker,
                "a 1 s time limit ends the station timed out: the objective failed, 0 points, the course finished and "
                "failed",
                runner.State == CourseRunnerState::Finished && runner.Results().size() == 1 && result.TimedOut &&
                    result.Points == 0 && result.ObjectivesDone == 0 && !runner.Passed && runner.RankIndex == 4);
    run.Runner.Abandon(run.Spawner());
    CheckReport(checker, "Abandon despawns and goes idle", runner.State == CourseRunnerState::Idle);
}

void CheckMarkedGroup(Checker& checker, Course course) {
    course.Stations.resize(1);
    // Added to the copy alone. The fake spawner brings only enemy mechs, so this group shows up as
    // a request with the marker's place resolved, while no unit appears.
    course.Stations[0].Spawns.push_back({.Name = "Guns", .Kind = "turret", .Marker = "Relay", .Count = 2});
    TestRun run(course);
    run.Step();
    const std::vector<SpawnRequest>& requests = run.Mechs.Requests;
    CheckReport(checker,
                "a turret group asks the spawner with the marker's position (this fake spawner has no map units: "
                "nothing); the station runs",
                requests.size() == 1 && requests[0].Kind == "turret" && requests[0].HasPlace &&
                    IsWithin(requests[0].Position.z, -200, 0.01f) && run.Mechs.Spawned.empty() &&
                    run.Runner.State == CourseRunnerState::Running);
}

} // namespace

// The first four sections share one run and must keep this order. The last two build their own, so
// they don't depend on where it ended.
void CheckCourseRun(Checker& checker, const Course& course) {
    TestRun run(course);
    CheckSpeedLane(checker, run);
    CheckFiringRange(checker, run);
    CheckGuards(checker, run);
    CheckFinish(checker, run);
    CheckTimeLimit(checker, course);
    CheckMarkedGroup(checker, course);
}
