/*
 * Checks what the player reads about a course: the names on the map, the objective and orders in
 * the briefing, and the line on the first station. The label checks need no file and run first;
 * the others need the challenge course and are left out when it doesn't load. The plan checks also
 * run missions from a briefed plan, to see how its objective ends.
 */
#include "Checks/CourseFixtures.h"

#include "Controls/KyrellTuning.h"
#include "Missions/CourseTexts.h"
#include "Missions/MapLabelPlacer.h"
#include "Missions/MissionState.h"

namespace {

/// Whether every name lies on the canvas and covers neither another one nor a mark.
bool AreLegible(const MapLabelPlacer& placer, std::span<const ScreenBox> marks) {
    // True when no name was placed at all, so callers also ask for a minimum number of placed
    // names.
    const std::vector<ScreenBox>& labels = placer.PlacedBoxes;
    for (std::size_t i = 0; i < labels.size(); ++i) {
        const ScreenBox &box = labels[i], &view = placer.View;
        // Tests against the box of the current round. Only names after it are searched, since
        // earlier rounds have covered the pairs before: 12 names take 66 comparisons.
        const auto overlaps = [&](const ScreenBox& other) { return box.Overlaps(other); };
        if (box.Left < view.Left || box.Top < view.Top || box.Right > view.Right || box.Bottom > view.Bottom ||
            std::any_of(labels.begin() + static_cast<std::ptrdiff_t>(i) + 1, labels.end(), overlaps) ||
            std::ranges::any_of(marks, overlaps))
            return false;
    }
    return true;
}

void CheckLabels(Checker& checker) {
    MapLabelPlacer lone{.View = {0, 0, 800, 600}};
    lone.Reserve(100, 100, 7);
    const MapLabelSpot spot = lone.Place(100, 100, 7, 60, 14);
    // The mark at 100 reaches 7 to the side, so the name may start at 107 at the earliest. Its box
    // must span the mark's height of 100, which puts it beside the mark and not above or below.
    CheckReport(checker, "a lone mark's name goes to its right, no leader line",
                spot.Placed && !spot.HasLeader && spot.Box.Left >= 107 && spot.Box.Top < 100 && spot.Box.Bottom > 100);

    MapLabelPlacer crowd{.View = {0, 0, 800, 600}};
    // The marks sit 10 apart while the names are 70 wide, so a name directly to the right of its
    // mark would run across its neighbours. That forces the placer to look further away and to
    // draw leader lines.
    for (int i = 0; i < 12; ++i) crowd.Reserve(300 + 10 * static_cast<float>(i), 300, 4);
    // Taken before the first name is placed, so that it holds the reserved marks alone and no name
    // can be tested against itself.
    const std::vector<ScreenBox> marks = crowd.Occupied;
    int placed = 0, led = 0;
    for (int i = 0; i < 12; ++i) {
        const MapLabelSpot name = crowd.Place(300 + 10 * static_cast<float>(i), 300, 4, 70, 14);
        placed += name.Placed;
        led += name.HasLeader;
    }
    CheckReport(checker,
                fmt::format("twelve crowded marks: {} names placed ({} with a leader line), none over another name or "
                            "a mark, all on the canvas",
                            placed, led),
                placed >= 6 && led >= 1 && AreLegible(crowd, marks));

    // By area at most ten names fit, as 120 x 60 is 7200 and a name takes 50 x 14, or 700. Some of
    // the twenty must therefore be refused. No mark is reserved, so only the names and the edges
    // are tested.
    MapLabelPlacer small{.View = {0, 0, 120, 60}};
    placed = 0;
    for (int i = 0; i < 20; ++i) placed += small.Place(60, 30, 4, 50, 14).Placed;
    CheckReport(
        checker,
        fmt::format("twenty names on one mark in a small box: {} placed, the rest hidden, none overlapping", placed),
        placed >= 1 && placed <= 19 && AreLegible(small, {}));
}

MissionPlan MakePlan() {
    return DefaultMissionPlan("ChallengeCourse", {}, 0, false, 1000);
}

MissionState StartMission(const MissionPlan& plan) {
    MissionState mission;
    mission.Start(plan, KyrellBriefingTuning{}, false);
    return mission;
}

void CheckPlans(Checker& checker, const Course& course) {
    MissionPlan plan = MakePlan();
    // With true the course's orders go into the plan; the call with false further down must leave
    // the plan's own orders alone. Both leave a single objective.
    CourseBriefing(course, plan, true);
    const std::string text = plan.Objectives.empty() ? "" : plan.Objectives[0].Text;
    CheckReport(checker,
                fmt::format("a course's briefing: one objective naming the course ('{}'), no survive line, the orders "
                            "the course's",
                            text),
                plan.Objectives.size() == 1 && plan.Objectives[0].Kind == MissionGoal::Course &&
                    text.find("Challenge Course") != text.npos && text.find("8 stations") != text.npos &&
                    plan.Orders.starts_with("Challenge Course:"));
    MissionPlan own = MakePlan();
    own.Orders = "My own orders";
    CourseBriefing(course, own, false);
    CheckReport(checker, "a saved plan's own orders stay", own.Orders == "My own orders" && own.Objectives.size() == 1);

    // Three missions from the same plan, each with its own state, so that one ending can't
    // influence another.
    MissionState passed = StartMission(plan), failed = StartMission(plan), late = StartMission(plan);
    passed.Update({.Dt = 10});
    const bool stayedOpen = passed.EndReason == MissionEnd::None;
    // Has to be set before End, which settles the objective by it: the mission called failed ends
    // with the same Complete, but without this flag, and its objective fails.
    passed.CoursePassed = true;
    passed.End(MissionEnd::Complete);
    failed.End(MissionEnd::Complete);
    late.Update({.Dt = 1000000});
    CheckReport(checker,
                "the course objective: open while it runs, done when the course passes, failed when it fails or time "
                "runs out",
                stayedOpen && passed.EndReason == MissionEnd::Complete && passed.Progress[0].Done &&
                    failed.Progress[0].Failed && late.EndReason == MissionEnd::TimeUp && late.Progress[0].Failed);
}

} // namespace

int CheckCourseBriefing() {
    Checker checker{"Briefing"};
    CheckLabels(checker);
    const auto course = LoadCourse(CoursePath("challenge"));
    CheckReport(checker, "Assets/Courses/challenge.course.json loads", course.has_value());
    if (!course) return checker.Failures;
    CheckPlans(checker, *course);

    CourseFixture fixture;
    // Read before Load, to show that a runner without a course gives an empty line.
    const std::string before = CourseStatusLine(fixture.Runner);
    fixture.Runner.Load(*course, fixture.Triggers);
    const std::string line = CourseStatusLine(fixture.Runner);
    // Only the start of the line is compared, so more text may follow. The clocks are minutes and
    // seconds: a par of 85 s reads 01:25.
    CheckReport(checker, fmt::format("the briefing's station line: '{}' (none without a course)", line),
                before.empty() && line.starts_with("First: station 1 of 8, Speed lane (par 01:25, limit 03:00)"));
    return checker.Failures;
}
