/*
 * Turns the state of a course run into text for the player. CourseHudLines picks a helper by the
 * runner's state, CourseDebriefLines makes a row per station from the runner's results, and
 * CourseStatusLine sums up where the run stands in one sentence. These three take the runner as
 * const and build their strings anew on each call, so they keep no state between calls.
 * CourseBriefing works from the course alone, before any run is needed, and writes into the
 * mission plan it is given.
 */
#include "Missions/CourseTexts.h"

#include "AI/Sides.h"
#include "Core/NameTable.h"
#include "Missions/CourseRunner.h"
#include "Missions/MissionPlan.h"
#include "Missions/MissionText.h"

#include <cmath>

namespace {

// A limit of zero or less means none. The separator in `before` is dropped along with the clock,
// so callers can insert the result without a check of their own.
std::string LimitText(const CourseStation& station, std::string_view before) {
    return station.TimeLimit > 0 ? std::string(before) + FormatClock(station.TimeLimit) : std::string();
}

/// Where the running station's way goes on. It names the gate that comes next, and the station's last one behind it.
std::string GateLine(const CourseRunner& runner, const CourseStation& station) {
    // A negative ExpectedGate means that no numbered gate is expected, so the end gate's own name
    // stands in.
    const std::string next = runner.ExpectedGate >= 0 ? std::to_string(runner.ExpectedGate) : station.EndGate;
    // With objectives still open, ExpectedGate 3 and EndGate "5", this gives "Then gate 3  (to
    // gate 5)". Once gate 5 is the expected one, the bracket would repeat it and is left out.
    return fmt::format("{} gate {}{}", runner.Tracker.AllDone() ? "Go to" : "Then", next,
                       Engine::EqualsIgnoringCase(next, station.EndGate)
                           ? std::string()
                           : fmt::format("  (to gate {})", station.EndGate));
}

std::vector<std::string> WaitingLines(const CourseRunner& runner) {
    const Course& course = runner.Course;
    std::vector<std::string> lines{fmt::format("COURSE {}  {} stations, par {}", course.Label(), runner.StationCount(),
                                               FormatClock(course.TotalPar()))};
    // Stations[0] is read next, so a course without stations has to stop at its headline.
    if (course.Stations.empty()) return lines;
    const CourseStation& first = course.Stations[0];
    // A station without a start gate has nothing to pass, so the player gets no instruction.
    lines.push_back(first.StartGate.empty() ? "Starting..."
                                            : fmt::format("Pass gate {} to start: {}", first.StartGate, first.Name));
    return lines;
}

std::vector<std::string> RunningLines(const CourseRunner& runner) {
    // Dereferenced without a check: call this only while a station is running, as CourseHudLines
    // does.
    const CourseStation& station = *runner.CurrentStation();
    // StationIndex counts from 0 and is shown from 1: index 1 of 8 stations reads "STATION 2/8".
    std::vector<std::string> lines{fmt::format("STATION {}/{}  {}   {}{}  par {}{}", runner.StationIndex + 1,
                                               runner.StationCount(), station.Name, FormatClock(runner.StationClock),
                                               LimitText(station, " / "), FormatClock(station.Par),
                                               runner.ParScaled ? "  (wingmen)" : "")};
    // The score line appears when the station pays for hits or for sections. Both products are
    // summed before the one rounding, so fractional rates aren't rounded twice: 3 sections at 100
    // and 12 hits at 10 give 300 + 120 = 420 pts.
    if (station.PointsPerHit > 0 || station.PointsPerSection > 0)
        lines.push_back(
            fmt::format("Hits {}  sections {}  ({} pts)", runner.Hits, runner.Sections,
                        FormatThousands(RoundPoints(static_cast<float>(runner.Sections) * station.PointsPerSection +
                                                    static_cast<float>(runner.Hits) * station.PointsPerHit))));
    if (runner.PropsKnocked > 0)
        lines.push_back(
            fmt::format("{} x{} knocked: +{:.0f} s", station.PenaltyProp, runner.PropsKnocked, runner.PenaltyTime));
    for (std::string& line : runner.Tracker.ProgressLines()) lines.push_back(std::move(line));
    // The end gate is optional. GateLine falls back on its name, so it is called only when there
    // is one.
    if (!station.EndGate.empty()) lines.push_back(GateLine(runner, station));
    return lines;
}

std::vector<std::string> BetweenLines(const CourseRunner& runner) {
    // Needs at least one result, since back() on an empty vector is undefined. The state between
    // stations follows a station that has left its result.
    const StationResult& last = runner.Results().back();
    const Course& course = runner.Course;
    std::vector<std::string> lines{fmt::format("STATION {}/{}  {}  {}  {}  {} pts", runner.StationIndex + 1,
                                               runner.StationCount(), last.Name, UpperCase(std::string(last.Outcome())),
                                               FormatClock(last.Time), FormatThousands(last.Points))};
    // In this state StationIndex still belongs to the station just run, so the next one is at
    // StationIndex + 1. After the last station the line is dropped.
    if (runner.StationIndex + 1 < runner.StationCount()) {
        const CourseStation& next = course.Stations[runner.StationIndex + 1];
        lines.push_back(fmt::format("Next: gate {}  {}", next.StartGate, next.Name));
    }
    // A negative RepairZone means that no repair is on offer. The name shown comes from the
    // station just run, not from the next.
    if (runner.RepairZone >= 0)
        lines.push_back(fmt::format("Repair at {}", course.Stations[runner.StationIndex].RepairStation));
    return lines;
}

/// The first bytes of a name, without half a character at the end.
std::string Shortened(std::string_view name, std::size_t bytes) {
    // Besides saving work, this return guarantees that name[bytes] below exists. In UTF-8 a byte
    // of the form 10xxxxxx continues a character, so the cut moves back until the first dropped
    // byte begins one. With a limit of 16 and a two-byte character at bytes 15 and 16, the cut
    // moves to 15 and that character goes as a whole.
    if (name.size() <= bytes) return std::string(name);
    while (bytes > 0 && (static_cast<unsigned char>(name[bytes]) & 0xC0) == 0x80) --bytes;
    return std::string(name.substr(0, bytes));
}

std::string ResultRow(std::size_t number, const StationResult& result) {
    // The name is cut and padded to the same 16, which keeps the columns after it in line.
    const std::string start = fmt::format("{:>2}. {:<16} ", number, Shortened(result.Name, 16));
    // A skipped station's row ends here, without times, objectives or points.
    if (result.Skipped) return start + "skipped";

    // The sign is written apart from the digits because integer division loses it under a minute:
    // -5 / 60 is 0. Five seconds under par thus reads "-0:05", and 75 over reads "+1:15". Exactly
    // on par reads "+0:00".
    const int over = RoundPoints(result.Time - result.Par);
    std::string row =
        start + fmt::format("{}  par {} {}{}:{:02}  {}/{}  {:>5}{}", FormatClock(result.Time), FormatClock(result.Par),
                            over < 0 ? "-" : "+", std::abs(over) / 60, std::abs(over) % 60, result.ObjectivesDone,
                            result.ObjectivesTotal, FormatThousands(result.Points),
                            result.IsDone() ? "" : "  " + UpperCase(std::string(result.Outcome())));
    // Leaves out counts of zero and adds the plural "s" for anything but one: "  1 kill", "  3
    // hits".
    const auto append = [&](int count, std::string_view what) {
        if (count > 0) row += fmt::format("  {} {}{}", count, what, count == 1 ? "" : "s");
    };
    append(result.Kills, "kill");
    append(result.Hits, "hit");
    if (result.PropsKnocked > 0) row += fmt::format("  +{:.0f} s penalty", result.PenaltyTime);
    if (result.WithWingmen) row += "  wingmen";
    return row;
}

} // namespace

std::vector<std::string> CourseHudLines(const CourseRunner& runner) {
    // Idle leaves the switch and gets the empty list at the end, so there are no lines to draw
    // without a course.
    switch (runner.State) {
    case CourseRunnerState::Waiting:
        return WaitingLines(runner);
    case CourseRunnerState::Running:
        return RunningLines(runner);
    case CourseRunnerState::BetweenStations:
        return BetweenLines(runner);
    case CourseRunnerState::Finished:
        return {fmt::format("COURSE {}  {}  {} pts  RANK {}", runner.Passed ? "COMPLETE" : "FAILED",
                            FormatClock(runner.CourseTime), FormatThousands(runner.TotalPoints),
                            RankLetter(runner.RankIndex))};
    case CourseRunnerState::Idle:
        break;
    }
    return {};
}

std::vector<std::string> CourseDebriefLines(const CourseRunner& runner) {
    if (runner.State == CourseRunnerState::Idle) return {};
    const Course& course = runner.Course;
    std::vector<std::string> lines{fmt::format("COURSE  {}", course.Label())};
    const std::vector<StationResult>& results = runner.Results();
    // Results are taken to be in station order from the first station on, so result i is numbered
    // as station i + 1.
    for (std::size_t i = 0; i < results.size(); ++i) lines.push_back(ResultRow(i + 1, results[i]));
    // Goes on where the results end: with 3 results and 5 stations, rows 4 and 5 read "not run".
    for (std::size_t i = results.size(); i < course.Stations.size(); ++i)
        lines.push_back(fmt::format("{:>2}. {:<16} not run", i + 1, Shortened(course.Stations[i].Name, 16)));

    // Time, total and rank are final only for a finished run, so an unfinished one ends with this
    // note instead.
    if (runner.State != CourseRunnerState::Finished) {
        lines.emplace_back("COURSE NOT FINISHED");
        return lines;
    }
    // The label is padded to 40 here and in the total's line, so that both values start in the
    // same column.
    lines.push_back(fmt::format("{:<40} {}  (par {})", "COURSE TIME", FormatClock(runner.CourseTime),
                                FormatClock(course.TotalPar())));
    lines.push_back(fmt::format("{:<40} {:>6}", "COURSE TOTAL", FormatThousands(runner.TotalPoints)));
    lines.push_back(
        fmt::format("COURSE RANK {}  {}", RankLetter(runner.RankIndex), runner.Passed ? "PASSED" : "FAILED"));
    return lines;
}

std::string CourseStatusLine(const CourseRunner& runner) {
    if (runner.State == CourseRunnerState::Idle) return {};
    if (runner.State == CourseRunnerState::Finished)
        return fmt::format("Course finished: {} pts, rank {}{}", FormatThousands(runner.TotalPoints),
                           RankLetter(runner.RankIndex), runner.Passed ? "" : " (failed)");

    const bool running = runner.State == CourseRunnerState::Running;
    // Outside a running station the number of results is the index of the station to come: with 2
    // results of 8, index 2 gives "Next: station 3 of 8".
    const int index = running ? runner.StationIndex : static_cast<int>(runner.Results().size());
    // After the last station's result the index equals the station count, and there is no station
    // left to name.
    if (index < 0 || index >= runner.StationCount()) return {};
    const CourseStation& station = runner.Course.Stations[index];
    return fmt::format("{}: station {} of {}, {} (par {}{})",
                       running      ? "Now"
                       : index == 0 ? "First"
                                    : "Next",
                       index + 1, runner.StationCount(), station.Name, FormatClock(station.Par),
                       LimitText(station, ", limit "));
}

// With replaceOrders false the plan's orders stay as they are; the objectives are replaced either
// way.
void CourseBriefing(const Course& course, MissionPlan& plan, bool replaceOrders) {
    if (replaceOrders)
        plan.Orders = fmt::format("{}: run the {} stations in order, gate to gate. Each station's clock starts at its "
                                  "start gate; finish its objectives before its end gate. Repair between stations at "
                                  "the stations the course names.",
                                  course.Label(), course.Stations.size());
    // Assigned, not appended, so the plan's earlier objectives are gone. The kind is one of those
    // that ReadMissionPlan accepts without a warning.
    plan.Objectives = {
        {MissionGoal::Course,
         fmt::format("Run the {}: {} stations gate to gate, par {}; pass at rank {} or better{}", course.Label(),
                     course.Stations.size(), FormatClock(course.TotalPar()), RankLetter(course.PassRank),
                     course.PassAllStations ? " with every station finished" : "")}};
}
