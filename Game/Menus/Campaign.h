#pragma once

#include "Core/Json.h"
#include "Factions/MissionSides.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The story: chapters of missions, from Assets/Campaign/Campaign.json. It is read once and never changes; what the
// player made of it is CampaignProgress.

struct CampaignObjective {
    std::string Kind; ///< "destroy", "defend", "escort", "recon" or "assault": of the text; all are won by fighting.
    std::string Text;
    bool Bonus = false;
};

struct CampaignMission {
    std::string Id, Title;
    std::string Brief; ///< One paragraph.
    std::string Map;
    std::string Chassis; ///< The class that the player walks in.
    std::string Loadout; ///< The variant that the others carry; empty: their usual weapons.
    std::vector<CampaignObjective> Objectives;
    std::vector<std::string> Unlocks; ///< "chassis:Medium", granted when the mission is finished.
    bool WingmenHoldFire = false;     ///< Until they are told to attack.
    float Halvorne = -1;              ///< The density that its plan counts on, 0 to 1; -1: as the map has it.
    bool Stub = true;                 ///< Its own map or objectives aren't built yet.
    std::optional<MissionSides> Sides;
    int Chapter = 0; ///< From 0.
    int Number = 0;  ///< From 1, across the whole campaign.

    bool HasUnlock(std::string_view unlock) const;
    bool MapExists() const;
};

struct CampaignChapter {
    std::string Id, Title, Tagline;
    std::vector<CampaignMission> Missions;
};

struct Campaign {
    std::string Title;
    std::vector<CampaignChapter> Chapters;

    int MissionCount() const;
    std::vector<const CampaignMission*> Missions() const;
    const CampaignMission* Find(std::string_view id) const;
    /// By its number.
    const CampaignMission* At(int number) const;
    const CampaignMission* Before(const CampaignMission& mission) const { return At(mission.Number - 1); }
    const CampaignMission* After(const CampaignMission& mission) const { return At(mission.Number + 1); }
};

/// Logs what is wrong; nothing when the file can't be used.
std::optional<Campaign> LoadCampaign();
std::optional<Campaign> ReadCampaignFile(const std::filesystem::path& path, std::string* error = nullptr);
std::optional<Campaign> ParseCampaign(const Engine::JsonValue& json, std::string* error = nullptr);
/// A line for each rule of the campaign's design that is broken.
std::vector<std::string> ValidateCampaign(const Campaign& campaign);
bool IsObjectiveKind(std::string_view text);
