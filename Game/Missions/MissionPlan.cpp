/*
 * Builds mission plans and carries them to and from JSON files. DefaultMissionPlan makes a first
 * plan for a map, WriteMissionPlan and ReadMissionPlan convert between plan and JSON, and
 * SaveMissionPlan and LoadMissionPlan add the file, its backup and the log. Movement and battle
 * codes are numbers in memory and words in the file, and the tables of names translate between the
 * two.
 */
#include "Missions/MissionPlan.h"

#include "Core/Files.h"
#include "Core/Paths.h"
#include "Core/UnreadFile.h"
#include "Mech/GameLog.h"
#include "Mech/MechMath.h"
#include "Missions/MissionText.h"

using Engine::JsonValue;

namespace {

// A word's place in the table is its code, and these words are stored in plan files. Reordering
// them changes what the codes mean, and a renamed word is no longer recognised in older files.
constexpr std::array<std::string_view, kMovementCodes> kMovementWords{"keep", "slow-attack", "slow-avoid",
                                                                      "fast-attack", "fast-avoid"};
// For display, in the same order as the words above.
constexpr std::array<std::string_view, kMovementCodes> kMovementLabels{"KEEP", "SLOW >ATTACK", "SLOW >AVOID",
                                                                       "FAST >ATTACK", "FAST >AVOID"};
constexpr std::array<std::string_view, kBattleCodes> kBattleLetters{"-", "A", "B", "C", "D"};

constexpr std::array<std::string_view, 3> kGoals{MissionGoal::Destroy, MissionGoal::Survive, MissionGoal::Course};

template <std::size_t N>
std::string_view NameAt(const std::array<std::string_view, N>& names, int index) {
    // An index out of range gets the first name, so a bad code is written as "keep" or "-".
    return index >= 0 && index < static_cast<int>(N) ? names[static_cast<std::size_t>(index)] : names[0];
}

template <std::size_t N>
std::optional<int> IndexOf(const std::array<std::string_view, N>& names, std::string_view text) {
    // The match is exact, upper and lower case included.
    const auto found = std::ranges::find(names, text);
    if (found == names.end()) return std::nullopt;
    return static_cast<int>(found - names.begin());
}

// Only x and z of a point are stored; ReadTeam sets the height to 0.
JsonValue WriteTeam(const MissionPlanTeam& team) {
    JsonValue json = JsonValue::MakeObject();
    json.Set("name", team.Name);
    if (!team.Faction.empty()) json.Set("faction", team.Faction);
    JsonValue points = JsonValue::MakeArray();
    for (const RoutePoint& point : team.Points) {
        JsonValue entry = JsonValue::MakeObject();
        entry.Set("x", point.Position.x);
        entry.Set("z", point.Position.z);
        entry.Set("code", NameAt(kMovementWords, point.Code));
        entry.Set("battle", BattleCodeLetter(point.Battle));
        points.Append(std::move(entry));
    }
    json.Set("points", std::move(points));
    return json;
}

MissionPlanTeam ReadTeam(const JsonValue& json) {
    MissionPlanTeam team{JsonStringOr(json, "name"), JsonStringOr(json, "faction")};
    // A missing coordinate becomes 0, and an unknown code word becomes code 0, so a damaged point
    // stays in the route instead of failing the whole plan.
    for (const JsonValue& point : JsonElements(json, "points"))
        team.Points.push_back({{JsonNumberOr(point, "x", 0), 0, JsonNumberOr(point, "z", 0)},
                               ParseMovementCode(JsonStringOr(point, "code")).value_or(0),
                               ParseBattleCode(JsonStringOr(point, "battle")).value_or(0)});
    return team;
}

} // namespace

// ---- Codes ---------------------------------------------------------------------------------------------------------

std::string_view MovementCodeLabel(int code) {
    return NameAt(kMovementLabels, code);
}

std::optional<int> ParseMovementCode(std::string_view text) {
    return IndexOf(kMovementWords, text);
}

std::string_view BattleCodeLetter(int code) {
    return NameAt(kBattleLetters, code);
}

std::optional<int> ParseBattleCode(std::string_view text) {
    // Code 0 can be written in three ways: empty, "none", or the table's own "-".
    if (text.empty() || text == "none") return 0;
    return IndexOf(kBattleLetters, text);
}

// ---- Plans ---------------------------------------------------------------------------------------------------------

MissionPlanTeam& MissionPlan::EnsureTeam(int index) {
    // Fills the gap up to the index: on an empty plan, index 1 adds "Team 1 (you)" and "Team 2".
    // The index must not be negative. Adding teams can move the list, which invalidates references
    // from earlier calls.
    while (static_cast<int>(Teams.size()) <= index)
        Teams.push_back({Teams.empty() ? "Team 1 (you)" : fmt::format("Team {}", Teams.size() + 1)});
    return Teams[static_cast<std::size_t>(index)];
}

const MissionPlanTeam& MissionPlan::TeamAt(int index) const {
    // Stands in for any team that doesn't exist. Being static, it can be returned by reference,
    // and a caller can read it without a check.
    static const MissionPlanTeam s_Nobody;
    return index >= 0 && index < static_cast<int>(Teams.size()) ? Teams[static_cast<std::size_t>(index)] : s_Nobody;
}

MissionPlan DefaultMissionPlan(std::string_view map, const DirectX::XMFLOAT3& start, float heading, bool destroy,
                               float halfSize) {
    MissionPlan plan{.Map = std::string(map)};
    plan.Orders = destroy
                      ? "Advance along the planned route and destroy the enemy mechs. Hold at the battle code until "
                        "launched. Stay undetected as long as you can."
                      : "Patrol the planned route and survive until the timer runs out.";
    if (destroy) plan.Objectives.push_back({MissionGoal::Destroy, "Destroy the enemy mechs"});
    // Added in both cases, so with `destroy` the plan has two objectives and without it this one.
    plan.Objectives.push_back({MissionGoal::Survive, "Survive until the timer runs out"});

    const GroundVector ahead = ForwardOf(heading);
    // Keeps the route 40 inside the map's edge: a half size of 500 gives 460. A half size of 80
    // would give 40 and is raised to 60. The minimum also keeps -limit below limit, as std::clamp
    // requires.
    const float limit = std::max(60.0f, halfSize - 40);
    std::vector<RoutePoint>& points = plan.EnsureTeam(0).Points;
    for (const float distance : {100.0f, 200.0f, 300.0f})
        points.push_back({{std::clamp(start.x + ahead.X * distance, -limit, limit), 0,
                           std::clamp(start.z + ahead.Z * distance, -limit, limit)}});
    points[0].Code = static_cast<int>(MovementCode::SlowAttack);
    // Battle code 1 is "A" in kBattleLetters, so the last of the three points carries a code and
    // the others stay without.
    points[2].Battle = 1;
    // Adding the second team can move the first, which would leave `points` dangling. This has to
    // come after its last use.
    plan.EnsureTeam(1).Name = "Enemy team";
    return plan;
}

// ---- Their file ----------------------------------------------------------------------------------------------------

std::filesystem::path MissionPlanPath(std::string_view map) {
    return Engine::GetSavedFolder() / "Plans" /
           Engine::FromUtf8(std::string(map.empty() ? "TestGround" : map) + ".plan.json");
}

JsonValue WriteMissionPlan(const MissionPlan& plan) {
    JsonValue json = JsonValue::MakeObject();
    json.Set("version", 1);
    json.Set("map", plan.Map);
    json.Set("orders", plan.Orders);
    json.Set("halvorne", plan.Halvorne);
    JsonValue objectives = JsonValue::MakeArray();
    for (const MissionObjective& objective : plan.Objectives) {
        JsonValue entry = JsonValue::MakeObject();
        entry.Set("kind", objective.Kind);
        entry.Set("text", objective.Text);
        objectives.Append(std::move(entry));
    }
    json.Set("objectives", std::move(objectives));
    JsonValue teams = JsonValue::MakeArray();
    for (const MissionPlanTeam& team : plan.Teams) teams.Append(WriteTeam(team));
    json.Set("teams", std::move(teams));
    return json;
}

std::optional<MissionPlan> ReadMissionPlan(const JsonValue& json) {
    // The one case that fails. Missing fields get fallback values instead.
    if (!json.IsObject()) return std::nullopt;
    MissionPlan plan{JsonStringOr(json, "map"), JsonStringOr(json, "orders"), JsonNumberOr(json, "halvorne", -1)};
    for (const JsonValue& element : JsonElements(json, "objectives")) {
        MissionObjective objective{JsonStringOr(element, "kind"), JsonStringOr(element, "text")};
        // An objective without a kind is dropped, while one of an unknown kind is kept with a
        // warning, so saving the plan again doesn't lose it.
        if (objective.Kind.empty()) continue;
        if (!std::ranges::count(kGoals, objective.Kind))
            WarnGame("Mission plan: an objective's kind '{}' isn't destroy, survive or course: nobody can reach it",
                     objective.Kind);
        plan.Objectives.push_back(std::move(objective));
    }
    for (const JsonValue& team : JsonElements(json, "teams")) plan.Teams.push_back(ReadTeam(team));
    return plan;
}

bool SaveMissionPlan(const MissionPlan& plan, const std::filesystem::path& path) {
    std::error_code ignored; // the write reports what matters
    std::filesystem::create_directories(path.parent_path(), ignored);
    std::string error;
    // The old content has to be examined before it is replaced. A missing file counts as readable,
    // since there is nothing in it that couldn't be read.
    const auto old = Engine::ReadFile(path);
    const bool wasReadable = !old || JsonValue::Parse(*old);
    if (Engine::ReplacePlayerFile(path, WriteMissionPlan(plan).Dump() + "\n", wasReadable, &error)) {
        LogGame("Mission plan saved: {}", Engine::ToUtf8(path));
        return true;
    }
    ErrorGame("Mission plan: couldn't write {}: {}", Engine::ToUtf8(path), error);
    return false;
}

std::optional<MissionPlan> LoadMissionPlan(const std::filesystem::path& path) {
    const auto text = Engine::ReadFile(path);
    // A file that can't be read gives no plan and no warning here.
    if (!text) return std::nullopt;
    std::string error;
    auto json = JsonValue::Parse(*text, &error);
    if (!json) {
        // The backup is tried only when the file's text doesn't parse. It is parsed without
        // `error`, so the warning below still tells what was wrong with the file itself.
        if (const auto backup = Engine::ReadBackup(path)) json = JsonValue::Parse(*backup);
        WarnGame("Mission plan: {} isn't valid JSON: {}{}", Engine::ToUtf8(path), error,
                 json ? ": taking the copy from before its last change" : "");
        if (!json) return std::nullopt;
    }
    // Valid JSON that isn't an object still ends in no plan, so the result is tested before it is
    // logged.
    auto plan = ReadMissionPlan(*json);
    if (plan) LogGame("Mission plan loaded: {} ({} teams)", Engine::ToUtf8(path), plan->Teams.size());
    return plan;
}
