#pragma once

#include "Core/Json.h"
#include "Platform/Math/Storage.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// How a team moves to a point: at which pace, and whether it picks fights on the way.
enum class MovementCode : std::int32_t { Keep, SlowAttack, SlowAvoid, FastAttack, FastAvoid };
inline constexpr int kMovementCodes = 5;
inline constexpr int kBattleCodes = 5;

/// "KEEP", "SLOW >ATTACK" ...
std::string_view MovementCodeLabel(int code);
/// From the word of a plan file, such as "slow-attack".
std::optional<int> ParseMovementCode(std::string_view text);
/// "-" for none, else "A" to "D".
std::string_view BattleCodeLetter(int code);
std::optional<int> ParseBattleCode(std::string_view text);

/// An operation point of a team's route. With a battle code the team waits there until the code is launched.
struct RoutePoint {
    DirectX::XMFLOAT3 Position; ///< On the ground: y is always 0.
    int Code = 0;               ///< A MovementCode.
    int Battle = 0;             ///< 0 for none, 1 to 4 for A to D.

    bool operator==(const RoutePoint&) const = default;
};

/// The objectives that a mission knows how to judge.
namespace MissionGoal {
inline constexpr const char *Destroy = "destroy", *Survive = "survive", *Course = "course";
}

struct MissionObjective {
    std::string Kind; ///< A MissionGoal. Any other is never reached.
    std::string Text;

    bool operator==(const MissionObjective&) const = default;
};

struct MissionPlanTeam {
    std::string Name;
    std::string Faction;
    std::vector<RoutePoint> Points;

    bool operator==(const MissionPlanTeam&) const = default;
};

/// What the player prepares on the briefing map. Each map keeps one, in a file of the saved folder.
struct MissionPlan {
    /// The team of this index, with every team up to it.
    MissionPlanTeam& EnsureTeam(int index);
    /// An empty team when there is none of this index.
    const MissionPlanTeam& TeamAt(int index) const;

    std::string Map;
    std::string Orders;
    float Halvorne = -1; ///< The density of the mission, 0 to 1; -1: as the map has it.
    std::vector<MissionObjective> Objectives;
    std::vector<MissionPlanTeam> Teams; ///< The player's first, then the enemy's.

    bool operator==(const MissionPlan&) const = default;
};

/// The plan of a map that has none yet: three points straight ahead of the start, the last one held until launched.
MissionPlan DefaultMissionPlan(std::string_view map, const DirectX::XMFLOAT3& start, float heading, bool destroy,
                               float halfSize);

std::filesystem::path MissionPlanPath(std::string_view map);
Engine::JsonValue WriteMissionPlan(const MissionPlan& plan);
/// Nothing only when it is no object; bad values take their defaults.
std::optional<MissionPlan> ReadMissionPlan(const Engine::JsonValue& json);
bool SaveMissionPlan(const MissionPlan& plan, const std::filesystem::path& path);
std::optional<MissionPlan> LoadMissionPlan(const std::filesystem::path& path);
