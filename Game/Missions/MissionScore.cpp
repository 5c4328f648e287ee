/*
 * Turns the tally of a mission into a sheet of labelled rows, their total and a rank, with the
 * points per entry taken from the tuning.
 */
#include "Missions/MissionScore.h"

#include "Controls/KyrellTuning.h"
#include "Missions/Course.h"
#include "Missions/MissionText.h"

ScoreSheet BuildScoreSheet(const MissionTally& tally, const KyrellBriefingTuning& tuning) {
    ScoreSheet sheet;
    const auto add = [&](std::string label, float points) {
        sheet.Rows.push_back({std::move(label), RoundPoints(points)});
        // Sums the rounded points, so the total agrees with the rows shown. Adding in double and
        // saturating keeps huge scores from overflowing.
        sheet.Total = Engine::SaturateToInt(static_cast<double>(sheet.Total) + sheet.Rows.back().Points);
    };
    const auto addCounted = [&](std::string_view label, int count, float points) {
        // A count of 0 leaves no row; 3 kills at 100 points give one row of 300.
        if (count > 0) add(fmt::format("{} x{}", label, count), static_cast<float>(count) * points);
    };
    addCounted("Kills, target unaware (blue)", tally.KillsBlue, tuning.ScoreKillBlue);
    addCounted("Kills, target alerted (yellow)", tally.KillsYellow, tuning.ScoreKillYellow);
    addCounted("Kills, target engaged (red)", tally.KillsRed, tuning.ScoreKillRed);
    addCounted("Pilot kills, an intact wreck", tally.PilotKills, tuning.ScorePilotKill);
    for (const MissionTally::NamedKills& extra : tally.Extras)
        addCounted(extra.Name, extra.Count, static_cast<float>(extra.Points));
    addCounted("Wingmen lost", tally.WingmenLost, tuning.ScoreWingmanLost);
    if (tally.LeaderLost) add("Leader lost", tuning.ScoreLeaderLost);
    if (tally.Undetected) add("Undetected bonus", tuning.ScoreUndetected);
    // Looks at the wingmen alone, so a lost leader doesn't cost this bonus.
    if (tally.WingmenLost == 0) add("No-loss bonus", tuning.ScoreNoLoss);
    if (tally.ObjectivesDone) add("Objective bonus", tuning.ScoreObjective);
    sheet.Rank = RankIndex(sheet.Total, tuning);
    return sheet;
}

int RankIndex(int points, const KyrellBriefingTuning& tuning) {
    // Missions share the courses' ranking; the thresholds go in from S down to D.
    return CourseRankIndex(points, {tuning.RankS, tuning.RankA, tuning.RankB, tuning.RankC, tuning.RankD});
}
