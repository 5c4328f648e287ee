#include "Menus/CampaignRun.h"

#include "Controls/GameOptions.h"
#include "Mech/GameLog.h"
#include "Missions/Course.h"
#include "Settings/SettingsFile.h"

#include <algorithm>
#include <array>
#include <utility>

void CampaignRun::Load() {
    Data = LoadCampaign();
    if (Engine::UsesSavedSettings() && !m_Options.HandlingReport) Progress.Load(CampaignProgressPath());
    if (m_Options.CampaignDone <= 0 || !Data) return;

    // Made-up results, to see the later missions.
    constexpr std::array<int, 4> kRanks{1, 2, 0, 3};
    for (int number = 1; number <= std::min(m_Options.CampaignDone, Data->MissionCount()); ++number) {
        const CampaignMission* mission = Data->At(number);
        if (!mission) continue;
        const int rank = kRanks[static_cast<std::size_t>(number - 1) % kRanks.size()];
        Progress.CountPlay(mission->Id);
        Progress.RecordResult(*mission, rank, 9000 - 70 * number - 1300 * rank);
    }
    LogGame("Campaign: --campaign-done={}: {} missions marked done (not saved)", m_Options.CampaignDone,
            Progress.CountDone());
}

void CampaignRun::Save() const {
    if (!Engine::UsesSavedSettings() || m_Options.HandlingReport || m_Options.CampaignDone > 0) return;
    Progress.Save(CampaignProgressPath());
}

void CampaignRun::Begin(const CampaignMission& mission) {
    Running = &mission;
    Banner = mission.Stub ? StubMissionBanner(mission) : "";
    Progress.CountPlay(mission.Id);
    Save();
}

void CampaignRun::Finish(int rank, int points) {
    if (!Running) return;
    const CampaignMission& mission = *Running;
    const std::vector<std::string> unlocks = Progress.RecordResult(mission, rank, points);
    const CampaignMission* next = Data ? Data->After(mission) : nullptr;
    LogGame("Campaign: mission {:02} {} done: rank {} ({} pts), best {}; {}{}", mission.Number, mission.Title,
            RankLetter(rank), points, DescribeMissionResult(*Progress.Find(mission.Id)),
            next ? fmt::format("mission {:02} {} unlocked", next->Number, next->Title) : "the campaign is done",
            unlocks.empty() ? "" : "; unlocked " + unlocks.front());
    Save();
}

void CampaignRun::Lose() {
    if (Running)
        LogGame("Campaign: mission {:02} {} not finished (mech destroyed): nothing recorded", Running->Number,
                Running->Title);
}

void CampaignRun::Leave() {
    if (!Running) return;
    LogGame("Campaign: mission {:02} {} left", Running->Number, Running->Title);
    Running = nullptr;
    Banner.clear();
}
