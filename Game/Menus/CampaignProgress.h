#pragma once

#include "Menus/Campaign.h"

#include <map>

/// What the player made of one mission.
struct CampaignMissionRecord {
    bool Done = false;
    int Plays = 0;               ///< How often it was launched.
    std::optional<int> BestRank; ///< From 0, S, to 5, E; none until it was finished.
    int BestScore = 0;           ///< That came with the best rank.

    bool operator==(const CampaignMissionRecord&) const = default;
};

/// The player's way through the campaign, kept in the saved folder. A mission opens when the one before it is done.
class CampaignProgress {
public:
    std::map<std::string, CampaignMissionRecord, std::less<>> Missions; ///< By the missions' ids.
    std::vector<std::string> Unlocks;                                   ///< In the order in which they were earned.

    bool operator==(const CampaignProgress&) const = default;

    /// For a file that can't be read its backup stands in. Without one, or without a file, it is a fresh start and
    /// false.
    bool Load(const std::filesystem::path& path);
    /// A file that this build couldn't have read stays beside the new one.
    bool Save(const std::filesystem::path& path) const;
    Engine::JsonValue ToJson() const;
    static std::optional<CampaignProgress> FromJson(const Engine::JsonValue& json, std::string* error = nullptr);

    void Reset() { *this = {}; }
    bool IsStarted() const { return !Missions.empty(); }
    int CountDone() const;
    const CampaignMissionRecord* Find(std::string_view id) const;
    bool IsDone(std::string_view id) const;
    bool HasUnlock(std::string_view unlock) const;

    /// The mission was launched.
    void CountPlay(const std::string& id);
    /// The mission was finished. Gives what it unlocked for the first time.
    std::vector<std::string> RecordResult(const CampaignMission& mission, int rank, int score);
};

std::filesystem::path CampaignProgressPath();

bool IsMissionUnlocked(const CampaignProgress& progress, const Campaign& campaign, const CampaignMission& mission);
/// "Finish 01 First Walk to unlock", or nothing when it is.
std::string LockReason(const CampaignProgress& progress, const Campaign& campaign, const CampaignMission& mission);
/// The first that isn't done; null when all are.
const CampaignMission* NextMissionToPlay(const CampaignProgress& progress, const Campaign& campaign);

/// "S" is 0, "E" is 5.
std::optional<int> ParseRank(std::string_view text);
