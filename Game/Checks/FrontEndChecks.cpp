/*
 * Checks the campaign's data, the player's progress through it, the progress file and the plan a
 * stub mission gets. RunFrontEndChecks loads the campaign once and lends it to the groups that
 * need it; if it can't be loaded, that fails a check and the rest go on with an empty one.
 * CheckProgress carries a single CampaignProgress through its steps, each building on what the
 * last one recorded, so they must keep their order. The file checks use another one, from
 * PlayFourMissions. Failures from the menu screens' checks land in the same count.
 */
#include "Checks/Checker.h"
#include "Checks/MenuChecks.h"
#include "Checks/TempCheckDirectory.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Menus/CampaignMissions.h"
#include "Missions/MissionPlan.h"

#include <algorithm>
#include <set>

using Engine::JsonValue;

namespace {

// Unscoped, so the names convert to the numbers RecordResult takes. S is 0 and E is 5: a smaller
// number is a better rank.
enum Rank { S, A, B, C, D, E };

// Text that isn't JSON becomes a default JsonValue, which leaves the refusal to ParseCampaign.
// Leave `error` null when the reason isn't needed.
std::optional<Campaign> Parse(const char* text, std::string* error = nullptr) {
    return ParseCampaign(JsonValue::Parse(text).value_or(JsonValue()), error);
}

bool Mentions(const std::vector<std::string>& lines, std::string_view text) {
    return std::ranges::any_of(lines, [&](const std::string& line) { return line.find(text) != std::string::npos; });
}

// ---- The campaign's data ----

void CheckMissions(Checker& checker, const Campaign& campaign) {
    std::set<std::string> ids;
    // One flag per rule, lowered by whichever mission breaks it, so each rule gives one line in
    // the report however many missions there are.
    bool unique = true, numbered = true, mapped = true, told = true, aimed = true;
    int number = 0;
    for (const CampaignMission* mission : campaign.Missions()) {
        ++number;
        // insert says false for an id it already holds. `&=` runs it for each mission even after a
        // failure, which `&&` wouldn't.
        unique &= ids.insert(mission->Id).second;
        // Compares pointers: At has to return the very mission that Missions lists at this place,
        // counting from 1.
        numbered &= mission->Number == number && campaign.At(number) == mission;
        mapped &= mission->Stub || mission->MapExists();
        told &= !mission->Title.empty() && mission->Brief.size() >= 121;
        // The empty test comes first since front() needs an element, and since all_of is true for
        // an empty list.
        aimed &= !mission->Objectives.empty() && !mission->Objectives.front().Bonus &&
                 std::ranges::all_of(mission->Objectives, IsObjectiveKind, &CampaignObjective::Kind);
    }
    CheckReport(checker, "mission ids unique", unique);
    CheckReport(checker, "missions numbered 1-12 in campaign order (At agrees)", numbered);
    CheckReport(checker, "every map exists or the mission is a stub", mapped);
    CheckReport(checker, "every mission has a title and a one-paragraph brief", told);
    CheckReport(checker, "objective kinds from the design, a primary first", aimed);
}

void CheckLookups(Checker& checker, const Campaign& campaign) {
    const auto at = [&](int number) { return campaign.At(number); };
    // At gives null for a number the campaign lacks. The checks below test this, or their own
    // mission, before they dereference.
    const bool complete = at(1) && at(2) && at(3) && at(5) && at(8) && at(11) && at(12);
    CheckReport(checker, "the first mission's map is built (the proving ground)", at(1) && at(1)->MapExists());
    CheckReport(checker, "mission 3 unlocks chassis:Medium", at(3) && at(3)->HasUnlock("chassis:Medium"));
    CheckReport(checker, "mission 8 unlocks chassis:Heavy", at(8) && at(8)->HasUnlock("chassis:Heavy"));
    CheckReport(checker, "Before / After walk the chain",
                complete && !campaign.Before(*at(1)) && campaign.After(*at(1)) == at(2) && !campaign.After(*at(12)) &&
                    campaign.Before(*at(12)) == at(11));
    CheckReport(checker, "Find by id",
                complete && campaign.Find(at(5)->Id) == at(5) && !campaign.Find("no-such-mission"));
}

void CheckRefusals(Checker& checker) {
    std::string error;
    CheckReport(checker, "a newer campaign file version is refused",
                !Parse(R"({ "version": 99, "chapters": [] })", &error) && error.find("newer") != std::string::npos);
    CheckReport(checker, "a campaign file without chapters is refused", !Parse(R"({ "version": 1, "title": "x" })"));
    // Well-formed enough to parse, but breaking four rules: the id "a" twice, the map "Nowhere"
    // with stub false, the chassis "Tiny" and the objective kind "dance". ParseCampaign has to let
    // these through, as ValidateCampaign is what reports them.
    const std::optional<Campaign> broken =
        Parse(R"({ "version": 1, "chapters": [{ "id": "c", "title": "C", "missions": [)"
              R"({ "id": "a", "title": "A", "brief": "b", "map": "ProvingGround", "chassis": "Light",)"
              R"( "objectives": [{ "kind": "destroy", "text": "t" }] },)"
              R"({ "id": "a", "title": "A2", "brief": "b", "map": "Nowhere", "chassis": "Tiny", "stub": false,)"
              R"( "objectives": [{ "kind": "dance", "text": "t" }] }] }] })");
    const std::vector<std::string> problems = broken ? ValidateCampaign(*broken) : std::vector<std::string>();
    CheckReport(checker,
                "Validate reports a duplicate id, a missing map that isn't a stub, a bad chassis and a bad objective "
                "kind",
                Mentions(problems, "used twice") && Mentions(problems, "doesn't exist") &&
                    Mentions(problems, "chassis") && Mentions(problems, "objective kind"));
}

void CheckCampaignData(Checker& checker, const std::optional<Campaign>& campaign) {
    CheckReport(checker, "campaign data loads (Assets/Campaign/Campaign.json)", campaign.has_value());
    if (!campaign) return;
    const std::vector<std::string> problems = ValidateCampaign(*campaign);
    // The check below only says whether there are problems, so each one is logged for whoever has
    // to mend the data.
    for (const std::string& problem : problems)
        Engine::Log(Engine::LogLevel::Error, Engine::LogCategory::Game, "Menu: campaign data: {}", problem);
    CheckReport(checker, "campaign data validates (no problems)", problems.empty());
    const std::size_t chapters = campaign->Chapters.size();
    CheckReport(checker, fmt::format("12 missions (got {})", campaign->MissionCount()), campaign->MissionCount() == 12);
    CheckReport(checker, fmt::format("3-4 chapters (got {})", chapters), chapters == 3 || chapters == 4);
    CheckMissions(checker, *campaign);
    CheckLookups(checker, *campaign);
    CheckRefusals(checker);
}

// ---- The player's progress ----

void CheckFirstSteps(Checker& checker, const Campaign& campaign, CampaignProgress& progress) {
    // These are dereferenced untested, so the campaign needs its missions; RunFrontEndChecks comes
    // here only with 12 or more.
    const CampaignMission &first = *campaign.At(1), &second = *campaign.At(2), &third = *campaign.At(3);
    // Holds `progress` by reference, so each call answers for the progress as it is by then.
    const auto isOpen = [&](const CampaignMission& mission) { return IsMissionUnlocked(progress, campaign, mission); };
    CheckReport(checker, "fresh: not started, nothing done, Continue has the first mission",
                !progress.IsStarted() && progress.CountDone() == 0 && NextMissionToPlay(progress, campaign) == &first);
    CheckReport(checker, "fresh: mission 1 unlocked, 2 locked, 12 locked",
                isOpen(first) && !isOpen(second) && !isOpen(*campaign.At(12)));
    const std::string reason = LockReason(progress, campaign, second);
    CheckReport(checker, "a locked mission says what unlocks it (names mission 01)",
                reason.find("01") != std::string::npos && reason.find(first.Title) != std::string::npos &&
                    LockReason(progress, campaign, first).empty());

    progress.CountPlay(first.Id);
    const CampaignMissionRecord* record = progress.Find(first.Id);
    CheckReport(checker, "launching marks the campaign started (Continue shows), not done",
                progress.IsStarted() && !progress.IsDone(first.Id) && record && record->Plays == 1);
    const bool grantsNothing = progress.RecordResult(first, B, 4500).empty();
    // Looked up again after the first result. The next two results are read through this same
    // pointer, so RecordResult has to update an existing record in place.
    record = progress.Find(first.Id);
    CheckReport(checker, "a debrief marks the mission done with its rank and unlocks the next",
                grantsNothing && progress.IsDone(first.Id) && isOpen(second) && !isOpen(third) &&
                    record->BestRank == B && NextMissionToPlay(progress, campaign) == &second);
    // A is 1 and B is 2, so this result is better and its 6200 replaces the 4500. The C below, 3
    // with 2100, leaves both as they are.
    progress.RecordResult(first, A, 6200);
    CheckReport(checker, "a better rank replaces the best", record->BestRank == A && record->BestScore == 6200);
    progress.RecordResult(first, C, 2100);
    CheckReport(checker, "a worse rank keeps the best", record->BestRank == A && record->BestScore == 6200);
}

// Goes on from CheckFirstSteps, which left mission 1 done at rank A with 6200 points; the
// FormatBest check at the end reads just that record.
void CheckUnlocks(Checker& checker, const Campaign& campaign, CampaignProgress& progress) {
    const CampaignMission& third = *campaign.At(3);
    progress.RecordResult(*campaign.At(2), S, 9000);
    // Finishing is enough for the unlock: a D with 500 points grants it. The returned list holds
    // just what's new, so finishing the mission again returns an empty one.
    CheckReport(checker, "finishing mission 3 grants chassis:Medium",
                progress.RecordResult(third, D, 500) == std::vector<std::string>{"chassis:Medium"} &&
                    progress.HasUnlock("chassis:Medium") && !progress.HasUnlock("chassis:Heavy"));
    CheckReport(checker, "granting it again grants nothing new", progress.RecordResult(third, D, 400).empty());
    // Missions 1 to 3 are done by now, so these nine make 12. Mission 8 is among them, which
    // brings the Heavy.
    for (int number = 4; number <= 12; ++number) progress.RecordResult(*campaign.At(number), B, 5000);
    CheckReport(checker, "every mission done: Heavy unlocked, Continue has nothing, 12 done",
                progress.HasUnlock("chassis:Heavy") && !NextMissionToPlay(progress, campaign) &&
                    progress.CountDone() == 12);
    CheckReport(checker, "ranks order S < A < ... < E", ParseRank("S") == S && ParseRank("E") == E && !ParseRank("Z"));
    CheckReport(checker, "FormatBest reads 'Rank A, 6,200 pts'",
                DescribeMissionResult(*progress.Find(campaign.At(1)->Id)) == "Rank A, 6,200 pts");
}

void CheckCards(Checker& checker, const Campaign& campaign, const CampaignProgress& progress) {
    const CampaignProgress fresh;
    const std::vector<MissionCard> first = ChapterCards(campaign, fresh, 0, false);
    CheckReport(checker, "chapter 1 cards: the first NEW, the others LOCKED with a reason",
                first.size() == campaign.Chapters.front().Missions.size() && first.size() > 1 &&
                    first[0].State == "NEW" && first[0].Unlocked && first[1].State == "LOCKED" &&
                    !first[1].LockReason.empty());
    // Chapters count from 0, so 3 is the fourth. The empty test matters because all_of is true for
    // no cards at all.
    const std::vector<MissionCard> last = ChapterCards(campaign, fresh, 3, true);
    CheckReport(checker, "--unlock-all: chapter 4's cards unlocked",
                !last.empty() && std::ranges::all_of(last, &MissionCard::Unlocked));
    const std::vector<MissionCard> done = ChapterCards(campaign, progress, 0, false);
    CheckReport(checker, "done missions' cards say DONE with the record",
                !done.empty() && done[0].State == "DONE" && done[0].Record && done[0].Record->BestRank == A);
    CheckReport(checker, "a chapter out of range has no cards", ChapterCards(campaign, progress, 9, false).empty());
}

// ---- The progress file ----

/// The third mission done, the fourth begun.
CampaignProgress PlayFourMissions(const Campaign& campaign) {
    CampaignProgress progress;
    // Without a fourth mission the progress comes back empty, as the lines below dereference what
    // At returns.
    if (!campaign.At(4)) return progress;
    progress.CountPlay(campaign.At(1)->Id);
    progress.RecordResult(*campaign.At(1), A, 7400);
    progress.RecordResult(*campaign.At(2), C, 2200);
    // Brings the Medium unlock that CheckProgressText looks for after loading.
    progress.RecordResult(*campaign.At(3), B, 4100);
    progress.CountPlay(campaign.At(4)->Id);
    return progress;
}

void CheckProgressText(Checker& checker, const CampaignMission* fourth, const CampaignProgress& progress) {
    const JsonValue json = progress.ToJson();
    const JsonValue* version = json.Find("version");
    CheckReport(checker, "the progress file has a version (1), missions and unlocks",
                version && version->AsInt() == 1 && json.Find("missions") && json.Find("unlocks"));
    // Goes through the text, not just the JSON value, so the writing and the parsing are tested
    // too. If either reading step fails, `loaded` is empty and compares unequal to the progress.
    const std::optional<JsonValue> parsed = JsonValue::Parse(json.Dump());
    const std::optional<CampaignProgress> loaded = parsed ? CampaignProgress::FromJson(*parsed) : std::nullopt;
    CheckReport(checker, "progress saved and loaded comes back the same (ranks, scores, plays, unlocks)",
                loaded == progress);
    const CampaignMissionRecord* begun = loaded && fourth ? loaded->Find(fourth->Id) : nullptr;
    CheckReport(checker, "the loaded progress has the Medium unlock and mission 4 started",
                begun && loaded->HasUnlock("chassis:Medium") && begun->Plays == 1 && !begun->Done);

    // Only for texts that are valid JSON, as the parsed value is dereferenced untested.
    const auto read = [](const char* text, std::string* error = nullptr) {
        return CampaignProgress::FromJson(*JsonValue::Parse(text), error);
    };
    std::string error;
    CheckReport(checker, "a newer progress file version is refused",
                !read(R"({ "version": 2, "missions": {} })", &error) && error.find("newer") != std::string::npos);
    CheckReport(checker, "a progress file without a version is refused", !read(R"({ "missions": {} })"));
    // A bad value costs just its own field: the rank "Q" is dropped and the -3 becomes 0, but the
    // record and its done flag stay.
    const std::optional<CampaignProgress> odd =
        read(R"({ "version": 1, "missions": { "x": { "done": true, "bestRank": "Q", "plays": -3 } } })");
    const CampaignMissionRecord* record = odd ? odd->Find("x") : nullptr;
    CheckReport(checker, "an unknown rank reads as none, negative plays as 0, done kept",
                record && record->Done && !record->BestRank && record->Plays == 0);
}

void CheckProgressFile(Checker& checker, const CampaignProgress& progress) {
    // Taking an error code keeps these file system calls from throwing on a failure. A folder that
    // can't be made shows up when saving fails.
    std::error_code ignored;
    const std::filesystem::path folder = TempCheckDirectory() / "Tarvek-FrontEndChecks",
                                file = folder / "Campaign.json";
    std::filesystem::create_directories(folder, ignored);
    // A file left over from an earlier run would spoil the missing-file check.
    std::filesystem::remove(file, ignored);
    CampaignProgress loaded;
    CheckReport(checker, "a missing progress file loads as fresh (false)", !loaded.Load(file) && !loaded.IsStarted());
    CheckReport(checker, "progress saves to disk and loads back",
                progress.Save(file) && loaded.Load(file) && loaded == progress);
    // `loaded` still holds the progress read just before, so this also proves that a failed Load
    // clears it.
    Engine::WriteFileAtomic(file, "{ not json", false);
    CheckReport(checker, "a broken progress file loads as fresh", !loaded.Load(file) && !loaded.IsStarted());
    std::filesystem::remove_all(folder, ignored);
    CheckReport(checker, "the progress path is Saved/.../Campaign.json",
                CampaignProgressPath().filename() == "Campaign.json");
}

void CheckProgress(Checker& checker, const Campaign& campaign) {
    CampaignProgress progress;
    CheckFirstSteps(checker, campaign, progress);
    CheckUnlocks(checker, campaign, progress);
    CheckCards(checker, campaign, progress);
    // Comes last because CheckCards still needs the finished missions.
    progress.Reset();
    CheckReport(checker, "New campaign resets everything",
                !progress.IsStarted() && progress.CountDone() == 0 && !progress.HasUnlock("chassis:Medium"));
}

void CheckStubMission(Checker& checker, const CampaignMission& mission) {
    MissionPlan plan = DefaultMissionPlan("ProvingGround", {}, 0, true, 500);
    ApplyCampaignMission(mission, plan);
    // The plan gets one goal more than the mission has objectives, the closing 'survive': three
    // become four. The size test also makes sure the plan has an element before its front() and
    // back() are read.
    CheckReport(checker,
                "a stub mission's plan: the brief as the orders, the primary as 'destroy', bonus lines, 'survive' last",
                plan.Orders == mission.Brief && plan.Objectives.size() == mission.Objectives.size() + 1 &&
                    plan.Objectives.front().Kind == MissionGoal::Destroy &&
                    plan.Objectives.front().Text.find(mission.Objectives.front().Text) != std::string::npos &&
                    plan.Objectives.back().Kind == MissionGoal::Survive);
    CheckReport(checker, "the plan's teams survive the campaign's orders",
                !plan.Teams.empty() && !plan.Teams.front().Points.empty());
    CheckReport(checker, "the banner reads 'STUB MISSION: <title>'",
                StubMissionBanner(mission) == "STUB MISSION: " + mission.Title);
}

} // namespace

int RunFrontEndChecks(const CheckRun&) {
    Checker checker{"Menu"};
    const std::optional<Campaign> loaded = LoadCampaign();
    CheckCampaignData(checker, loaded);

    // Whatever is wrong with the campaign, the menus and the progress file have to work.
    const Campaign campaign = loaded.value_or(Campaign());
    // The progress checks dereference missions up to number 12, so a shorter campaign skips them.
    if (campaign.MissionCount() >= 12) CheckProgress(checker, campaign);
    const CampaignProgress progress = PlayFourMissions(campaign);
    CheckProgressText(checker, campaign.At(4), progress);
    CheckProgressFile(checker, progress);
    if (const CampaignMission* third = campaign.At(3)) CheckStubMission(checker, *third);
    CheckMenuScreens(checker, campaign);
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, "Menu: {} check(s) failed", checker.Failures);
    return checker.Failures;
}
