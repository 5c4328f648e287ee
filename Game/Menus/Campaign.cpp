/*
 * Reads the campaign from JSON and checks it against the design. LoadCampaign finds the file,
 * ReadCampaignFile turns its text into JSON, and ParseCampaign builds chapters and missions,
 * numbering the missions on the way. Errors in reading give no campaign, while what
 * ValidateCampaign finds is just logged as warnings and the campaign is still used. The lookups go
 * through the finished campaign and give pointers into it.
 */
#include "Menus/Campaign.h"

#include "Core/Files.h"
#include "Core/Paths.h"
#include "Mech/GameLog.h"
#include "Missions/MissionText.h"
#include "World/GameWorld.h"

#include <algorithm>
#include <set>

using Engine::JsonValue;

namespace {

constexpr const char* kFile = "Campaign/Campaign.json";
constexpr int kVersion = 1;

// What the design wants of a campaign.
constexpr std::size_t kMinChapters = 3, kMaxChapters = 4, kMaxObjectives = 3;
constexpr int kMissions = 12;
constexpr std::string_view kChassisPrefix = "chassis:";
constexpr std::string_view kChassis[] = {"Light", "Medium", "Heavy"};
constexpr std::string_view kObjectiveKinds[] = {"destroy", "defend", "escort", "recon", "assault"};

struct ChassisUnlock {
    std::string_view Chassis;
    int Mission; ///< That unlocks it.
};
// Checked both ways: ValidateUnlocks looks for these on the wrong mission, ValidateCampaign for
// their lack on the right one.
constexpr ChassisUnlock kChassisUnlocks[] = {{"Medium", 3}, {"Heavy", 8}};

// Gives the form used in the file, such as "chassis:Medium".
std::string UnlockOf(const ChassisUnlock& unlock) {
    return fmt::format("{}{}", kChassisPrefix, unlock.Chassis);
}

template <typename Range, typename Value>
bool Contains(const Range& range, const Value& value) {
    return std::ranges::find(range, value) != std::end(range);
}

// Callers may pass null when they don't want the reason.
void SetError(std::string* error, std::string text) {
    if (error) *error = std::move(text);
}

// Fills a mission that already has its number and chapter. Of what is read here, just bad factions
// make it fail; other flaws are left to validation, so that one run can report them all.
bool ParseMission(const JsonValue& json, CampaignMission& mission, std::string* error) {
    Engine::GetJsonString(json, "id", mission.Id);
    Engine::GetJsonString(json, "title", mission.Title);
    Engine::GetJsonString(json, "brief", mission.Brief);
    Engine::GetJsonString(json, "map", mission.Map);
    Engine::GetJsonString(json, "chassis", mission.Chassis);
    Engine::GetJsonString(json, "loadout", mission.Loadout);
    Engine::JsonGetBool(json, "wingmenHoldFire", mission.WingmenHoldFire);
    Engine::GetJsonFloat(json, "halvorne", mission.Halvorne);
    Engine::JsonGetBool(json, "stub", mission.Stub);
    // Without factions the mission's sides stay as they were. The id is read before this, as the
    // error names it.
    if (const JsonValue* factions = json.Find("factions")) {
        std::string problem;
        mission.Sides = ParseMissionSides(*factions, problem);
        if (!mission.Sides) {
            SetError(error, fmt::format("mission '{}': {}", mission.Id, problem));
            return false;
        }
    }
    for (const JsonValue& element : JsonElements(json, "objectives")) {
        // The reference points into the list and holds until the next objective is added, which
        // may move them all.
        CampaignObjective& objective = mission.Objectives.emplace_back();
        Engine::GetJsonString(element, "kind", objective.Kind);
        Engine::GetJsonString(element, "text", objective.Text);
        Engine::JsonGetBool(element, "bonus", objective.Bonus);
    }
    // Empty texts are dropped here, so validation doesn't see them.
    for (const JsonValue& unlock : JsonElements(json, "unlocks"))
        if (!unlock.AsString().empty()) mission.Unlocks.push_back(unlock.AsString());
    return true;
}

// Together the checks want one primary objective in front and at most two bonus ones after it.
// Each check adds its own problem, so a mission may be listed several times.
void ValidateObjectives(const CampaignMission& mission, const std::string& label, std::vector<std::string>& problems) {
    const std::vector<CampaignObjective>& objectives = mission.Objectives;
    if (objectives.empty())
        problems.push_back(label + ": no objectives");
    else if (objectives.front().Bonus)
        problems.push_back(label + ": the first objective must be the primary, not a bonus");
    if (objectives.size() > kMaxObjectives)
        problems.push_back(label + ": more than one primary and two bonus objectives");
    // Counts the objectives whose Bonus is false, which are the primary ones.
    if (std::ranges::count(objectives, false, &CampaignObjective::Bonus) > 1)
        problems.push_back(label + ": more than one primary objective (the others are bonus)");
    for (const CampaignObjective& objective : objectives)
        if (!IsObjectiveKind(objective.Kind))
            problems.push_back(fmt::format("{}: objective kind '{}' isn't destroy, defend, escort, recon or assault",
                                           label, objective.Kind));
}

void ValidateUnlocks(const CampaignMission& mission, const std::string& label, std::vector<std::string>& problems) {
    for (const std::string& unlock : mission.Unlocks)
        if (!unlock.starts_with(kChassisPrefix))
            problems.push_back(fmt::format("{}: unlock '{}' isn't a chassis:NAME", label, unlock));
    // Finds an unlock that comes at the wrong time: "chassis:Medium" on mission 5 is a problem, as
    // the table says 3. An unlock of a chassis that isn't in the table passes.
    for (const ChassisUnlock& unlock : kChassisUnlocks)
        if (mission.HasUnlock(UnlockOf(unlock)) && mission.Number != unlock.Mission)
            problems.push_back(fmt::format("{}: unlocks the {}; the design says after mission {}", label,
                                           unlock.Chassis, unlock.Mission));
}

// The set of ids is shared by all calls of one validation, which is how an id used in two chapters
// is noticed.
void ValidateMission(const CampaignMission& mission, std::set<std::string>& ids, std::vector<std::string>& problems) {
    const std::string label = fmt::format("mission {} ({})", mission.Number, mission.Id.empty() ? "no id" : mission.Id);
    if (mission.Id.empty() || mission.Title.empty())
        problems.push_back(label + ": no id or title");
    else if (!ids.insert(mission.Id).second)
        problems.push_back(label + ": its id is used twice");
    if (mission.Brief.empty()) problems.push_back(label + ": no brief");
    if (mission.Map.empty())
        problems.push_back(label + ": no map");
    else if (!mission.Stub && !mission.MapExists())
        problems.push_back(fmt::format("{}: map {} doesn't exist and the mission isn't a stub", label, mission.Map));
    if (!Contains(kChassis, mission.Chassis))
        problems.push_back(fmt::format("{}: chassis '{}' isn't Light, Medium or Heavy", label, mission.Chassis));
    ValidateObjectives(mission, label, problems);
    ValidateUnlocks(mission, label, problems);
}

} // namespace

// ---- Looking things up ----

bool CampaignMission::HasUnlock(std::string_view unlock) const {
    return Contains(Unlocks, unlock);
}

// The empty name is ruled out first, so the search for a file isn't made without one.
bool CampaignMission::MapExists() const {
    return !Map.empty() && !FindMapPath(Map).empty();
}

int Campaign::MissionCount() const {
    std::size_t count = 0;
    for (const CampaignChapter& chapter : Chapters) count += chapter.Missions.size();
    return static_cast<int>(count);
}

// Lists the missions chapter by chapter, so in the order of their numbers for a parsed campaign.
// The pointers lead into the campaign: they hold while it lives and its lists aren't changed.
std::vector<const CampaignMission*> Campaign::Missions() const {
    std::vector<const CampaignMission*> missions;
    for (const CampaignChapter& chapter : Chapters)
        for (const CampaignMission& mission : chapter.Missions) missions.push_back(&mission);
    return missions;
}

// The list searched is a temporary one, but the pointer returned leads into the campaign and
// outlives it. Null if no mission has the id; of two with the same id the first is found.
const CampaignMission* Campaign::Find(std::string_view id) const {
    for (const CampaignMission* mission : Missions())
        if (mission->Id == id) return mission;
    return nullptr;
}

// Numbers start at 1 and run on through the chapters, so this takes no index within a chapter.
// Null for a number that no mission has.
const CampaignMission* Campaign::At(int number) const {
    for (const CampaignMission* mission : Missions())
        if (mission->Number == number) return mission;
    return nullptr;
}

bool IsObjectiveKind(std::string_view text) {
    return Contains(kObjectiveKinds, text);
}

// ---- Reading ----

std::optional<Campaign> ParseCampaign(const JsonValue& json, std::string* error) {
    // Sets the error and gives the empty result at once, so that each check below fits on a line.
    const auto refuse = [error](std::string text) {
        SetError(error, std::move(text));
        return std::nullopt;
    };
    if (!json.IsObject()) return refuse("not an object");
    // A file without a version is accepted, as is an older one; a newer one could mean things this
    // code doesn't know.
    if (const JsonValue* version = json.Find("version"); version && version->AsInt() > kVersion)
        return refuse(fmt::format("version {} is newer than this game's {}", version->AsInt(), kVersion));
    const JsonValue* chapters = json.Find("chapters");
    if (!chapters || !chapters->IsArray()) return refuse("no \"chapters\" array");

    Campaign campaign;
    Engine::GetJsonString(json, "title", campaign.Title);
    int number = 0;
    for (const JsonValue& element : chapters->AsArray()) {
        // Taken before the chapter is added, so the first chapter has index 0.
        const int index = static_cast<int>(campaign.Chapters.size());
        CampaignChapter& chapter = campaign.Chapters.emplace_back();
        Engine::GetJsonString(element, "id", chapter.Id);
        Engine::GetJsonString(element, "title", chapter.Title);
        Engine::GetJsonString(element, "tagline", chapter.Tagline);
        for (const JsonValue& child : JsonElements(element, "missions")) {
            CampaignMission& mission = chapter.Missions.emplace_back();
            mission.Chapter = index;
            // The count isn't set back between chapters: if the first has four missions, the
            // second one begins with number 5. The unlock table and At rely on this numbering.
            mission.Number = ++number;
            // One refused mission refuses the whole campaign; the error has been set by then.
            if (!ParseMission(child, mission, error)) return std::nullopt;
        }
    }
    return campaign;
}

// Tells three failures apart by their text: a file that can't be read, text that isn't JSON, and
// JSON that isn't a campaign. The last one is worded by ParseCampaign and doesn't name the file.
std::optional<Campaign> ReadCampaignFile(const std::filesystem::path& path, std::string* error) {
    const std::optional<std::string> text = Engine::ReadFile(path);
    if (!text) {
        SetError(error, "can't read " + Engine::ToUtf8(path));
        return std::nullopt;
    }
    std::string problem;
    const std::optional<JsonValue> json = JsonValue::Parse(*text, &problem);
    if (json) return ParseCampaign(*json, error);
    SetError(error, fmt::format("{} isn't valid JSON: {}", Engine::ToUtf8(path), problem));
    return std::nullopt;
}

std::optional<Campaign> LoadCampaign() {
    const std::filesystem::path path = Engine::FindAssetPath(kFile);
    // Starts as the message for a file that wasn't found. If there is a file but it fails,
    // ReadCampaignFile puts its own reason in its place.
    std::string error = fmt::format("no Assets/{}", kFile);
    std::optional<Campaign> campaign = path.empty() ? std::nullopt : ReadCampaignFile(path, &error);
    if (!campaign) {
        ErrorGame("Campaign: not loaded: {}", error);
        return std::nullopt;
    }
    // Problems are logged but don't stop the loading, so an unfinished campaign can be played.
    for (const std::string& problem : ValidateCampaign(*campaign)) WarnGame("Campaign: {}", problem);
    LogGame("Campaign: {} ({} chapters, {} missions) from {}", campaign->Title, campaign->Chapters.size(),
            campaign->MissionCount(), Engine::ToUtf8(path));
    return campaign;
}

// Returns every problem found instead of stopping at the first; an empty list means that the
// checks passed. The campaign itself isn't changed.
std::vector<std::string> ValidateCampaign(const Campaign& campaign) {
    std::vector<std::string> problems;
    if (const std::size_t count = campaign.Chapters.size(); count < kMinChapters || count > kMaxChapters)
        problems.push_back(fmt::format("{} chapters: the design wants {}-{}", count, kMinChapters, kMaxChapters));
    if (const int count = campaign.MissionCount(); count != kMissions)
        problems.push_back(fmt::format("{} missions: the design wants {}", count, kMissions));

    std::set<std::string> ids;
    for (const CampaignChapter& chapter : campaign.Chapters) {
        if (chapter.Id.empty() || chapter.Title.empty()) problems.emplace_back("a chapter without an id or a title");
        if (chapter.Missions.empty()) problems.push_back(fmt::format("chapter {} has no missions", chapter.Id));
        for (const CampaignMission& mission : chapter.Missions) ValidateMission(mission, ids, problems);
    }
    // The other half of the check in ValidateUnlocks: if the Medium chassis comes with mission 5
    // instead of 3, that mission is reported there and mission 3 here. A campaign too short to
    // have the mission is reported as well, since At gives null.
    for (const ChassisUnlock& unlock : kChassisUnlocks) {
        const CampaignMission* mission = campaign.At(unlock.Mission);
        if (!mission || !mission->HasUnlock(UnlockOf(unlock)))
            problems.push_back(fmt::format("mission {} doesn't unlock the {} chassis", unlock.Mission, unlock.Chassis));
    }
    return problems;
}
