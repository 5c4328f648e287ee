/*
 * Turns the campaign's fixed missions into what play and the menus need: orders and objectives for
 * a plan, and short texts and cards. ApplyCampaignMission overwrites parts of the plan it is
 * handed and leaves the rest. ChapterCards joins a chapter's missions with the player's records;
 * its cards point into both, so they hold only while the campaign and the progress stay in place.
 */
#include "Menus/CampaignMissions.h"

#include "Missions/Course.h"
#include "Missions/MissionPlan.h"
#include "Missions/MissionText.h"

void ApplyCampaignMission(const CampaignMission& mission, MissionPlan& plan) {
    plan.Orders = mission.Brief;
    if (mission.Halvorne >= 0) plan.Halvorne = mission.Halvorne; // whatever the map's plan has for free play
    plan.Objectives.clear();
    for (const CampaignObjective& objective : mission.Objectives) {
        // The role goes by position: the first objective is won by destroying, later ones by
        // surviving. With the texts "Hold" and "Scout", a stub's plan reads "Hold (stub: destroy
        // the enemy mechs)" and "Bonus: Scout (stub)".
        const bool isFirst = plan.Objectives.empty();
        plan.Objectives.push_back({isFirst ? MissionGoal::Destroy : MissionGoal::Survive,
                                   fmt::format("{}{}{}", isFirst ? "" : "Bonus: ", objective.Text,
                                               !mission.Stub ? ""
                                               : isFirst     ? " (stub: destroy the enemy mechs)"
                                                             : " (stub)")});
    }
    // Stays behind the mission's own objectives, because CampaignRun::IsWon judges by the front
    // one.
    MissionObjective& last = plan.Objectives.emplace_back(MissionGoal::Survive);
    last.Text = mission.Stub ? "Survive until the timer runs out" : "Your mech survives";
}

std::string StubMissionBanner(const CampaignMission& mission) {
    return "STUB MISSION: " + mission.Title;
}

std::string DescribeMissionResult(const CampaignMissionRecord& record) {
    if (!record.BestRank) return record.Plays > 0 ? "Not finished yet" : "Not played";
    return fmt::format("Rank {}, {} pts", RankLetter(*record.BestRank), FormatThousands(record.BestScore));
}

std::string ChassisLabel(const CampaignMission& mission) {
    return mission.Chassis.empty() ? "any" : mission.Chassis;
}

std::vector<MissionCard> ChapterCards(const Campaign& campaign, const CampaignProgress& progress, int chapter,
                                      bool unlockAll) {
    std::vector<MissionCard> cards;
    if (chapter < 0 || chapter >= static_cast<int>(campaign.Chapters.size())) return cards;
    for (const CampaignMission& mission : campaign.Chapters[static_cast<std::size_t>(chapter)].Missions) {
        MissionCard& card = cards.emplace_back();
        card.Mission = &mission;
        card.HasMap = mission.MapExists();
        card.Record = progress.Find(mission.Id);
        card.Done = card.Record && card.Record->Done;
        card.Unlocked = unlockAll || IsMissionUnlocked(progress, campaign, mission);
        if (!card.Unlocked) card.LockReason = LockReason(progress, campaign, mission);
        // The order matters: a locked mission shows "LOCKED" even when its record says it is done.
        card.State = !card.Unlocked                          ? "LOCKED"
                     : card.Done                             ? "DONE"
                     : card.Record && card.Record->Plays > 0 ? "STARTED"
                                                             : "NEW";
    }
    return cards;
}
