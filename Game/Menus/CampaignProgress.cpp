/*
 * Keeps the player's results as records by mission id plus a list of unlocks, and moves them to
 * and from a JSON file. CountPlay and RecordResult change them in memory only; the caller has to
 * call Save. Load and Save both judge a file by ParseProgress, so they agree on what is readable.
 * Whether a mission is open isn't stored: it is worked out each time from the Done flag of the
 * mission before it.
 */
#include "Menus/CampaignProgress.h"

#include "Core/Files.h"
#include "Core/Paths.h"
#include "Core/UnreadFile.h"
#include "Mech/GameLog.h"
#include "Missions/Course.h"

#include <algorithm>
#include <limits>

using Engine::JsonValue;

namespace {

// kRanks is one past the worst rank, 5, so it can stand for "no rank yet" in comparisons.
constexpr int kVersion = 1, kRanks = 6;

std::optional<CampaignProgress> ParseProgress(const std::string& text, std::string& error) {
    const std::optional<JsonValue> json = JsonValue::Parse(text, &error);
    return json ? CampaignProgress::FromJson(*json, &error) : std::nullopt;
}

JsonValue WriteRecord(const CampaignMissionRecord& record) {
    JsonValue object = JsonValue::MakeObject();
    object.Set("done", record.Done);
    object.Set("plays", record.Plays);
    // Rank and score go together: without a rank neither is written, and a stored score alone
    // would mean nothing.
    if (record.BestRank) {
        object.Set("bestRank", RankLetter(*record.BestRank));
        object.Set("bestScore", record.BestScore);
    }
    return object;
}

CampaignMissionRecord ReadRecord(const JsonValue& object) {
    CampaignMissionRecord record;
    Engine::JsonGetBool(object, "done", record.Done);
    Engine::JsonGetInt(object, "plays", record.Plays);
    // A negative count from an edited or damaged file becomes 0, since the menus take Plays > 0 as
    // "was launched".
    record.Plays = std::max(0, record.Plays);
    // A text that isn't a known rank letter leaves BestRank empty, and the next result then counts
    // as the best.
    if (const JsonValue* rank = object.Find("bestRank")) record.BestRank = ParseRank(rank->AsString());
    Engine::JsonGetInt(object, "bestScore", record.BestScore);
    return record;
}

} // namespace

// ---- The file ----

std::filesystem::path CampaignProgressPath() {
    return Engine::GetSavedFolder() / "Campaign.json";
}

bool CampaignProgress::Load(const std::filesystem::path& path) {
    // Comes first, so that each early return below leaves a fresh start and not the results held
    // before.
    Reset();
    const std::optional<std::string> text = Engine::ReadFile(path);
    if (!text) return false;
    std::string error;
    std::optional<CampaignProgress> loaded = ParseProgress(*text, error);
    if (!loaded) {
        std::string ignored;
        // The backup's own error goes to a separate string, so that the warning still tells why
        // the main file was refused.
        if (const auto backup = Engine::ReadBackup(path)) loaded = ParseProgress(*backup, ignored);
        WarnGame("Campaign progress: {} not read ({}): {}", Engine::ToUtf8(path), error,
                 loaded ? "taking the copy from before its last change" : "starting fresh");
        if (!loaded) return false;
    }
    *this = std::move(*loaded);
    LogGame("Campaign progress loaded: {} ({} missions done, {} unlocks)", Engine::ToUtf8(path), CountDone(),
            Unlocks.size());
    return true;
}

bool CampaignProgress::Save(const std::filesystem::path& path) const {
    std::string error;
    const std::optional<std::string> old = Engine::ReadFile(path);
    // The third argument is true when there is no old file or when it parses, and false when this
    // build can't read what is there. A file with version 2 counts as unreadable here, because
    // FromJson refuses versions above kVersion.
    if (!Engine::ReplacePlayerFile(path, ToJson().Dump(), !old || ParseProgress(*old, error), &error)) {
        ErrorGame("Campaign progress: couldn't write {}: {}", Engine::ToUtf8(path), error);
        return false;
    }
    LogGame("Campaign progress saved: {} ({} missions done)", Engine::ToUtf8(path), CountDone());
    return true;
}

JsonValue CampaignProgress::ToJson() const {
    JsonValue missions = JsonValue::MakeObject(), unlocks = JsonValue::MakeArray();
    for (const auto& [id, record] : Missions) missions.Set(id, WriteRecord(record));
    for (const std::string& unlock : Unlocks) unlocks.Append(unlock);
    JsonValue root = JsonValue::MakeObject();
    root.Set("version", kVersion);
    root.Set("missions", std::move(missions));
    root.Set("unlocks", std::move(unlocks));
    return root;
}

std::optional<CampaignProgress> CampaignProgress::FromJson(const JsonValue& json, std::string* error) {
    const auto refuse = [error](std::string text) {
        if (error) *error = std::move(text);
        return std::nullopt;
    };
    if (!json.IsObject()) return refuse("not an object");
    const JsonValue* version = json.Find("version");
    if (!version || !version->IsNumber()) return refuse("no version");
    // Older versions pass. A newer one is refused as a whole, since its fields could mean
    // something else, and reading and then saving it would lose what this build doesn't know.
    if (version->AsInt() > kVersion)
        return refuse(fmt::format("version {} is newer than this game's {}", version->AsInt(), kVersion));

    // Without them the file is damaged: a fresh start would end in its place.
    const JsonValue* missions = json.Find("missions");
    if (!missions || !missions->IsObject()) return refuse("no missions");

    CampaignProgress progress;
    for (const auto& [id, record] : missions->AsObject()) progress.Missions[id] = ReadRecord(record);
    // Unlike the missions, the unlocks may be absent. Empty texts are dropped and of duplicates
    // the first stays: "a", "", "b", "a" gives "a", "b", in the order earned.
    if (const JsonValue* unlocks = json.Find("unlocks"))
        for (const JsonValue& unlock : unlocks->AsArray())
            if (!unlock.AsString().empty() && !progress.HasUnlock(unlock.AsString()))
                progress.Unlocks.push_back(unlock.AsString());
    return progress;
}

// ---- What was played ----

int CampaignProgress::CountDone() const {
    return static_cast<int>(std::ranges::count_if(Missions, [](const auto& entry) { return entry.second.Done; }));
}

const CampaignMissionRecord* CampaignProgress::Find(std::string_view id) const {
    const auto found = Missions.find(id);
    return found == Missions.end() ? nullptr : &found->second;
}

bool CampaignProgress::IsDone(std::string_view id) const {
    const CampaignMissionRecord* record = Find(id);
    return record && record->Done;
}

bool CampaignProgress::HasUnlock(std::string_view unlock) const {
    return std::ranges::find(Unlocks, unlock) != Unlocks.end();
}

void CampaignProgress::CountPlay(const std::string& id) {
    // Creates the record on the first launch, which also makes IsStarted true. The count stops at
    // the largest int, because going past it would be undefined behaviour.
    int& plays = Missions[id].Plays;
    if (plays < std::numeric_limits<int>::max()) ++plays;
}

std::vector<std::string> CampaignProgress::RecordResult(const CampaignMission& mission, int rank, int score) {
    CampaignMissionRecord& record = Missions[mission.Id];
    record.Done = true;
    // Lower ranks are better, and with no rank yet kRanks loses to each real one. After rank 2
    // with 5000 points, rank 2 with 5200 replaces it and so does rank 1 with 4000, but rank 3 with
    // 9000 doesn't. The score thus belongs to the best rank and needn't be the highest ever
    // reached.
    const int best = record.BestRank.value_or(kRanks);
    if (rank < best || (rank == best && score > record.BestScore)) {
        record.BestRank = rank;
        record.BestScore = score;
    }
    std::vector<std::string> granted;
    for (const std::string& unlock : mission.Unlocks) {
        // Looks at the list that this loop is filling, so an unlock named twice by the mission, or
        // earned in an earlier play, is granted only once.
        if (HasUnlock(unlock)) continue;
        Unlocks.push_back(unlock);
        granted.push_back(unlock);
    }
    return granted;
}

// ---- The chain of missions ----

bool IsMissionUnlocked(const CampaignProgress& progress, const Campaign& campaign, const CampaignMission& mission) {
    const CampaignMission* before = campaign.Before(mission);
    // A mission with none before it is open from the start.
    return !before || progress.IsDone(before->Id);
}

std::string LockReason(const CampaignProgress& progress, const Campaign& campaign, const CampaignMission& mission) {
    if (IsMissionUnlocked(progress, campaign, mission)) return {};
    // Can't be null here: a mission without a predecessor is unlocked and has returned above.
    // Number 3 is written as "03".
    const CampaignMission* before = campaign.Before(mission);
    return fmt::format("Finish {:02} {} to unlock", before->Number, before->Title);
}

const CampaignMission* NextMissionToPlay(const CampaignProgress& progress, const Campaign& campaign) {
    for (const CampaignMission* mission : campaign.Missions())
        if (!progress.IsDone(mission->Id)) return mission;
    return nullptr;
}

std::optional<int> ParseRank(std::string_view text) {
    constexpr std::string_view kLetters = "SABCDE";
    // The length is tested first, because front() on an empty text is undefined. "B" gives 2; "b",
    // "SA" and "" give nothing.
    const std::size_t rank = text.size() == 1 ? kLetters.find(text.front()) : std::string_view::npos;
    if (rank == std::string_view::npos) return std::nullopt;
    return static_cast<int>(rank);
}
