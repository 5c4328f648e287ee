#pragma once

#include <string>
#include <string_view>
#include <vector>

struct KyrellBriefingTuning;

/// What a mission counts for its score.
struct MissionTally {
    struct NamedKills {
        std::string Name;
        int Count = 0;
        int Points = 0; ///< For each.
    };

    int KillsBlue = 0, KillsYellow = 0, KillsRed = 0; ///< Unaware, alerted and engaged targets.
    int PilotKills = 0;                               ///< Wrecks left whole.
    int WingmenLost = 0;
    bool LeaderLost = false;
    bool Undetected = true;
    bool ObjectivesDone = false;
    std::vector<NamedKills> Extras; ///< Everything that is no enemy walker, by its name.
};

struct ScoreSheet {
    struct Row {
        std::string Label;
        int Points = 0;
    };

    std::vector<Row> Rows;
    int Total = 0;
    int Rank = 5; ///< 0 is S, 5 is E.
};

ScoreSheet BuildScoreSheet(const MissionTally& tally, const KyrellBriefingTuning& tuning);
/// The rank of a mission's points.
int RankIndex(int points, const KyrellBriefingTuning& tuning);
