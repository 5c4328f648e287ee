/*
 * Checks the scoring twice over: first the ranks and score sheets alone, against sums worked out
 * by hand, then whole missions stepped from the start to their end. The missions come from
 * StartMission and are driven by Update calls with made-up enemy counts, so no mech or level takes
 * part. What the steps leave in the Tally then goes into BuildScoreSheet. All of it uses the same
 * default tuning.
 */
#include "Checks/KyrellMissionFixtures.h"

#include "Controls/KyrellTuning.h"
#include "Missions/Course.h"
#include "Missions/MissionState.h"
#include "Missions/MissionText.h"

namespace {

// Left at its defaults, which the expected points, ranks and times below are worked out from. A
// changed default means new numbers in the checks.
const KyrellBriefingTuning kTuning;

// With a briefing the mission waits for Launch; without one its clock runs from the first Update.
MissionState StartMission(bool withBriefing) {
    MissionState mission;
    mission.Start(DefaultMissionPlan("ProvingGround", {}, 0, true, 600), kTuning, withBriefing);
    return mission;
}

void CheckSheets(Checker& checker) {
    const auto rank = [](int points) { return RankIndex(points, kTuning); };
    // A rank begins exactly at its threshold, hence the pairs around a border: 8000 is index 0 and
    // 7999 is index 1, 0 is index 4 and -1 is index 5.
    CheckReport(checker, "the ranks: S 8,000+, A 6,000+, B 4,000+, C 2,000+, D 0+, E below",
                rank(8000) == 0 && rank(7999) == 1 && rank(6000) == 1 && rank(4000) == 2 && rank(2000) == 3 &&
                    rank(0) == 4 && rank(-1) == 5);
    // Detection and the lost wingman cost both bonuses here, so only kills, loss and objective
    // remain: 600 + 200 + 100 - 500 + 3,000. Each of the five gives a row.
    const ScoreSheet mixed = BuildScoreSheet({.KillsBlue = 2,
                                              .KillsYellow = 1,
                                              .KillsRed = 1,
                                              .WingmenLost = 1,
                                              .Undetected = false,
                                              .ObjectivesDone = true},
                                             kTuning);
    CheckReport(checker,
                fmt::format("a sheet: 2 blue (600) + 1 yellow (200) + 1 red (100) - a wingman (500) + the objective "
                            "(3,000) = 3,400, rank C (under B's 4,000; {} lines, total {})",
                            mixed.Rows.size(), mixed.Total),
                mixed.Total == 3400 && mixed.Rank == 3 && mixed.Rows.size() == 5);
    // Undetected isn't set and still earns its 2,000, so a tally counts as undetected until
    // something says otherwise.
    const ScoreSheet quiet = BuildScoreSheet({.KillsBlue = 1, .ObjectivesDone = true}, kTuning);
    CheckReport(checker,
                "a blue kill with no detection, no loss and the objective: 300 + 2,000 + 1,000 + 3,000 = 6,300, rank A",
                quiet.Total == 6300 && quiet.Rank == 1);
    // Losing the leader doesn't forfeit the no-loss bonus, only a wingman does. The sum is
    // therefore 0, which is still a D.
    const ScoreSheet lost = BuildScoreSheet({.LeaderLost = true, .Undetected = false}, kTuning);
    CheckReport(checker, "the leader lost with nothing else: -1,000 + the no-loss bonus 1,000 = 0, rank D",
                lost.Total == 0 && lost.Rank == 4);
    // A part of a second isn't cut off: 61.5 s reads as 62.
    CheckReport(checker, "the clock reads mm:ss",
                FormatClock(900) == "15:00" && FormatClock(61.5f) == "01:02" && FormatClock(0) == "00:00");
}

// Plays one mission in order and collects the states on the way in ok, so that the report at the
// end covers them all.
void CheckWholeMission(Checker& checker) {
    MissionState mission = StartMission(true);
    bool ok = mission.State == MissionPhase::Briefing && IsNear(mission.TimeLeft, 900);
    const auto run = [&](int seconds, int alive) {
        for (int second = 0; second < seconds; ++second)
            mission.Update({.Dt = 1, .EnemiesAlive = alive, .EnemiesTotal = 2});
    };
    mission.Launch();
    run(10, 2);
    ok = ok && mission.State == MissionPhase::Running && IsNear(mission.TimeLeft, 890) &&
         mission.ObjectiveLine().find("2 of 2 left") != std::string::npos;
    // Update gets only the number of enemies left, so the color of the kill is tallied here by
    // hand.
    if (mission.IsScoring()) ++mission.Tally.KillsBlue;
    run(1, 1);
    if (mission.IsScoring()) ++mission.Tally.KillsYellow;
    // The last enemy gone sets the end reason at once, but the phase stays Running until the 3 s
    // below have passed.
    run(1, 0);
    ok = ok && mission.EndReason == MissionEnd::Complete && mission.State == MissionPhase::Running &&
         mission.Progress[0].Done;
    // Surviving counts as done only now, when the mission has closed.
    run(3, 0);
    ok = ok && mission.State == MissionPhase::Debrief && mission.Progress[1].Done && mission.Tally.ObjectivesDone;

    const ScoreSheet sheet = BuildScoreSheet(mission.Tally, kTuning);
    CheckReport(checker,
                fmt::format("a mission: briefed at 15:00, ticking, 2 of 2 left, a blue and a yellow kill end it "
                            "complete, the debrief 3 s later: 500 + 2,000 + 1,000 + 3,000 = 6,500 rank A (got {} {})",
                            sheet.Total, RankLetter(sheet.Rank)),
                ok && sheet.Total == 6500 && sheet.Rank == 1);
    const std::vector<std::string> lines = mission.DebriefLines(kTuning);
    CheckReport(
        checker, "the debrief's strings: MISSION COMPLETE first, the objectives done, the lines, TOTAL and RANK A last",
        lines.size() >= 6 && lines[0] == "MISSION COMPLETE" && lines[2].starts_with("[done]") &&
            lines[3].starts_with("[done]") && lines[lines.size() - 2].starts_with("TOTAL") && lines.back() == "RANK A");
}

void CheckLosses(Checker& checker) {
    MissionState late = StartMission(false), lost = StartMission(false);
    // 16 steps of 60 s make 960 s, more than the 900 on the clock. The enemy stays alive
    // throughout, so the destroy objective has to fail.
    for (int minute = 0; minute < 16; ++minute)
        late.Update({.Dt = 60, .EnemiesAlive = 1, .EnemiesTotal = 1, .Detected = true});
    lost.Update({.Dt = 1, .EnemiesAlive = 1, .EnemiesTotal = 1, .PlayerDestroyed = true});
    CheckReport(
        checker,
        "time up ends with survive done and destroy failed (detected: no bonus); the leader destroyed ends with "
        "everything failed",
        late.EndReason == MissionEnd::TimeUp && late.Progress[1].Done && late.Progress[0].Failed &&
            !late.Tally.Undetected && lost.EndReason == MissionEnd::MechDestroyed && lost.Tally.LeaderLost &&
            lost.Progress[1].Failed);

    // Tries a kill in each of three phases: briefing, running and ended. Only the middle one may
    // leave an entry in Extras.
    MissionState gated = StartMission(true);
    gated.RecordKill("Tank", 100);
    const bool early = gated.IsScoring() || !gated.Tally.Extras.empty();
    gated.Launch();
    gated.RecordKill("Tank", 100);
    // Kept from before the end, to tell a kill that was never counted from one that was added too
    // late.
    const std::size_t counted = gated.Tally.Extras.size();
    gated.End(MissionEnd::Complete);
    gated.RecordKill("Turret", 100);
    CheckReport(checker, "the kill score doesn't count before the launch or after the end",
                !early && counted == 1 && gated.Tally.Extras.size() == 1 && !gated.IsScoring());
}

} // namespace

void CheckMissionScores(Checker& checker) {
    CheckSheets(checker);
    CheckWholeMission(checker);
    CheckLosses(checker);
}
