/*
 * Checks the course script format and the saved best results, then adds up the failures of the
 * whole course suite. The test course is loaded once and handed as a constant to the file checks
 * and the run checks; the record checks need no course. Sections report to a Checker, and its
 * failure count is what finally decides between the pass and the error line in the log.
 */
#include "Checks/CourseFixtures.h"
#include "Checks/MissionChecks.h"
#include "Checks/TempCheckDirectory.h"

#include "Mech/GameLog.h"
#include "Missions/CourseRecords.h"

namespace {

// Made to be appended to a message: with problems it gives a colon and the first of them, without
// any it gives nothing.
std::string FirstOf(const std::vector<std::string>& problems) {
    return problems.empty() ? "" : ": " + problems[0];
}

void CheckFile(Checker& checker, const Course& course) {
    // Holds no zones, so every gate and marker that the script refers to must come from the
    // course's own triggers.
    const TriggerSystem noTriggers;
    // 235 s is the 03:55 of the label. Pass rank 3 is C, as the rank table further down has A at 1
    // and D at 4.
    CheckReport(checker,
                "the test course: 3 stations on the proving ground, 8 triggers of its own, par 03:55, pass at rank C "
                "with every station",
                course.Name == "test" && course.Map == "ProvingGround" && course.Stations.size() == 3 &&
                    course.Triggers.size() == 8 && IsWithin(course.TotalPar(), 235, 0.01f) && course.PassRank == 3 &&
                    course.PassAllStations);
    const std::vector<std::string> problems = ValidateCourse(course, noTriggers);
    CheckReport(
        checker,
        fmt::format("it validates against its own triggers ({} problems{})", problems.size(), FirstOf(problems)),
        problems.empty());

    auto copy = ParseCourse(course.ToJson());
    // The name is carried over by hand, so the round trip covers everything but the name. If
    // parsing failed, the empty optional compares unequal and the check fails.
    if (copy) copy->Name = course.Name;
    CheckReport(checker, "the script's JSON round trip is identical", copy == course);

    // Stays 0 when the course is too small for the edits below, so the check fails instead of
    // indexing past the end.
    std::size_t count = 0;
    Course broken = course;
    if (broken.Stations.size() >= 3 && !broken.Stations[2].Spawns.empty() &&
        broken.Stations[2].Objectives.size() >= 3) {
        // Four separate breaks, spread over the stations. The count must be exactly 4, so each has
        // to be found, and none may cause a follow-up problem.
        broken.Stations[1].EndGate = "9";
        broken.Stations[2].Spawns[0].Kind = "dragon";
        broken.Stations[0].Par = 1000;
        broken.Stations[2].Objectives[2].Marker = "Nowhere";
        count = ValidateCourse(broken, noTriggers).size();
    }
    CheckReport(checker,
                fmt::format("a missing gate, an unknown spawn kind, a par over the limit and a missing marker are 4 "
                            "problems ({})",
                            count),
                count == 4);

    std::string error;
    // The text is valid JSON, so the refusal has to come from ParseCourse, and its message must
    // name the kind that it didn't know.
    const auto conquest =
        Engine::JsonValue::Parse(R"({"stations": [{"name": "Hill", "objectives": [{"kind": "conquer"}]}]})");
    CheckReport(checker, "an unknown objective kind is refused at load",
                !ParseCourse(*conquest, &error) && error.find("conquer") != error.npos);
    const RankTable& ranks = course.RankThresholds;
    // A lower index is a better rank. 999 points still make D, and only a negative total drops to
    // E.
    CheckReport(checker, "the rank table: 3,000 is A, 999 is D, -1 is E",
                CourseRankIndex(3000, ranks) == 1 && CourseRankIndex(999, ranks) == 4 &&
                    CourseRankIndex(-1, ranks) == 5);
}

// One record is followed through four runs. The pointer from Find is read again after each later
// call, so Record must update an existing entry in place.
void CheckRecords(Checker& checker) {
    CourseRecords records;
    const bool first = records.Record("test", 200, 1500, 2, true);
    const CourseRecord* record = records.Find("test");
    if (!record) return CheckReport(checker, "the first finish is recorded", false);
    CheckReport(checker, "the first finish is the best (time, points, rank), 1 play",
                first && IsWithin(record->BestSeconds, 200, 0.01f) && record->BestPoints == 1500 &&
                    record->BestRank == 2 && record->Plays == 1);
    const bool worse = records.Record("test", 250, 1200, 3, true);
    CheckReport(checker, "a worse run changes no best, 2 plays",
                !worse && record->BestSeconds == 200 && record->BestPoints == 1500 && record->BestRank == 2 &&
                    record->Plays == 2);
    // Faster than the best 200 s, but not passed. The points and rank are worse as well, so a true
    // result could only come from the time.
    const bool failed = records.Record("test", 150, 1400, 3, false);
    CheckReport(checker, "a faster failed run keeps the best time (a pass only)",
                !failed && record->BestSeconds == 200);
    const bool better = records.Record("test", 150, 2200, 1, true);
    // The 4 plays show that the failed run was counted, although it changed no best.
    CheckReport(checker, "a faster, better run takes every best",
                better && record->BestSeconds == 150 && record->BestPoints == 2200 && record->BestRank == 1 &&
                    record->Plays == 4);
    CheckReport(checker, "FormatCourseBest",
                FormatCourseBest(record) == "Best 02:30, 2,200 pts, rank A" &&
                    FormatCourseBest(nullptr) == "No best yet");

    CheckReport(checker, "the records' JSON round trip is identical",
                ReadCourseRecords(WriteCourseRecords(records)) == records);
    const std::filesystem::path file = TempCheckDirectory() / "Tests" / "Courses.json";
    CourseRecords loaded;
    // Load runs only after a successful Save, so an older file in the directory can't make the
    // check pass.
    const bool saved = records.Save(file) && loaded.Load(file);
    CheckReport(checker, "the records save to a file and load back the same (Saved/Tarvek/Courses.json's format)",
                saved && loaded == records && CourseRecordsPath().filename() == "Courses.json");

    Engine::JsonValue newer = Engine::JsonValue::MakeObject();
    newer.Set("version", 99);
    CheckReport(checker, "a newer file version is refused", !ReadCourseRecords(newer));
}

} // namespace

int CheckCourseScript() {
    Checker checker{"Course"};
    const std::filesystem::path path = CoursePath("test");
    // The message for an empty path, where LoadCourse is never called to fill it in.
    std::string error = "not found";
    const auto course = path.empty() ? std::nullopt : LoadCourse(path, &error);
    CheckReport(checker, "Assets/Courses/test.course.json loads" + (course ? "" : ": " + error), course.has_value());
    if (!course) return checker.Failures;

    CheckFile(checker, *course);
    CheckCourseRun(checker, *course);
    CheckRecords(checker);
    return checker.Failures;
}

int RunCourseChecks(const CheckRun& run) {
    Checker triggers{"Triggers"};
    CheckTriggers(triggers);
    // C++ doesn't fix the order in which these calls run, so no section may rely on another having
    // gone first. Each must return its own failures.
    const int failures = triggers.Failures + CheckCourseScript() + CheckCourseBriefing() + CheckChallengeCourse(run);
    if (failures == 0)
        LogGame("Course: triggers and the course script pass");
    else
        ErrorGame("Course: {} checks failed", failures);
    return failures;
}
