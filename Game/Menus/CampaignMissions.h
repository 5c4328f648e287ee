#pragma once

#include "Menus/CampaignProgress.h"

struct MissionPlan;

// Between the campaign and the rest of the game: the plan that a mission is played with, and what is told of it.

/// Writes the mission's orders and objectives into a plan; its map and teams stay. Whatever an objective asks for, it
/// is met by felling the enemy mechs and, for a bonus, by living on.
void ApplyCampaignMission(const CampaignMission& mission, MissionPlan& plan);
/// "STUB MISSION: First Walk"
std::string StubMissionBanner(const CampaignMission& mission);
/// "Rank A, 6,200 pts", "Not finished yet" or "Not played".
std::string DescribeMissionResult(const CampaignMissionRecord& record);
/// "any" when the mission names none.
std::string ChassisLabel(const CampaignMission& mission);

/// A mission as the campaign screen shows it.
struct MissionCard {
    const CampaignMission* Mission = nullptr;
    bool Unlocked = false, Done = false;
    bool HasMap = false;                           ///< Else it is played on the proving ground.
    const CampaignMissionRecord* Record = nullptr; ///< Null when it was never launched.
    std::string State;                             ///< "LOCKED", "NEW", "STARTED" or "DONE".
    std::string LockReason;
};
/// None when there is no such chapter.
std::vector<MissionCard> ChapterCards(const Campaign& campaign, const CampaignProgress& progress, int chapter,
                                      bool unlockAll);
