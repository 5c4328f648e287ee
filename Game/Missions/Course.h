#pragma once

#include "Core/Json.h"
#include "Missions/TriggerZone.h"

#include <array>
#include <filesystem>
#include <string>
#include <vector>

class TriggerSystem;

enum class ObjectiveKind : std::int32_t {
    Destroy, ///< The named units, or everybody who was seen in the zone.
    Reach,
    Hold, ///< Stay in the zone without a break.
    Survive,
    Scan,  ///< Stay near a marker.
    Peace, ///< Don't provoke the faction.
};
/// "destroy" ... "peace"
std::string_view ObjectiveKindName(ObjectiveKind kind);

struct ObjectiveDef {
    ObjectiveKind Kind = ObjectiveKind::Destroy;
    std::string Text;               ///< What the player reads.
    std::string Zone;               ///< A trigger of any kind.
    std::vector<std::string> Units; ///< Units or spawn groups.
    float Seconds = 0;
    std::string Marker;
    std::string Faction;

    bool operator==(const ObjectiveDef&) const = default;
};

/// Opponents that appear when their station starts.
struct CourseSpawnGroup {
    std::string Name;
    std::string Kind; ///< "enemy-mech", "turret", "tank" or "vehicle", in any case.
    std::string Marker, Class, Loadout;
    int Count = 1;
    std::string Faction;

    bool operator==(const CourseSpawnGroup&) const = default;
};

struct CourseRelation {
    std::string A, B, Relation;

    bool operator==(const CourseRelation&) const = default;
};

/// One timed leg of a course. Without an end gate it ends with its objectives.
struct CourseStation {
    std::string Name;
    std::string StartGate; ///< Empty: starts as soon as it is next.
    std::string EndGate;
    float TimeLimit = 0; ///< Seconds; 0 is none.
    float Par = 0;
    std::vector<CourseSpawnGroup> Spawns;
    std::vector<ObjectiveDef> Objectives;
    float PointsPerObjective = 0, PointsPerSecondUnderPar = 0, PointsForFinish = 0;
    float PointsPerKill = 0, PointsPerHit = 0, PointsPerSection = 0;
    std::string PenaltyProp; ///< First word of the things that should stay upright.
    float PenaltySeconds = 0;
    std::string RepairStation; ///< Offered after the station.
    std::vector<CourseRelation> Relations;

    bool operator==(const CourseStation&) const = default;
};

/// The least points for each rank from S to D; below that it is E. Ranks are indices: 0 is S, 5 is E.
using RankTable = std::array<float, 5>;
int CourseRankIndex(int points, const RankTable& ranks);
/// "S", "A", "B", "C", "D", else "E".
std::string_view RankLetter(int rank);
std::optional<int> ParseRankLetter(std::string_view text);

/// A timed run through stations, from gate to gate. Each is a file <name>.course.json.
///
///     std::string error;
///     if (auto course = LoadCourse(CoursePath("challenge"), error))
///         for (const std::string& problem : ValidateCourse(*course, triggers)) ...
struct Course {
    /// The seconds that the whole course should take.
    float TotalPar() const;
    /// What players read: the title, or the name without one.
    const std::string& Label() const { return Title.empty() ? Name : Title; }
    /// Whether a marked place is there for opponents to appear at, and for nothing else.
    bool OnlyBringsOpponents(const TriggerZone& place) const;
    Engine::JsonValue ToJson() const;
    bool operator==(const Course&) const = default;

    std::string Name; ///< From the file's name, not from its contents.
    std::string Title, Map, Description;
    float TotalParOverride = 0; ///< 0: the stations' pars together.
    RankTable RankThresholds{8000, 6000, 4000, 2000, 0};
    int PassRank = 4;            ///< The worst rank that passes.
    bool PassAllStations = true; ///< A station that timed out or was skipped fails the run.
    float WingmenParFactor = 1;  ///< Shortens the par of fights that wingmen help with.
    std::vector<CourseStation> Stations;
    std::vector<TriggerZone> Triggers; ///< Added to the map's own.
};

/// Nothing when anything in it can't be understood: a course is taken whole or not at all.
std::optional<Course> ParseCourse(const Engine::JsonValue& json, std::string* error = nullptr);
std::optional<Course> LoadCourse(const std::filesystem::path& path, std::string* error = nullptr);

/// The file of a course by its name; empty without one.
std::filesystem::path CoursePath(std::string_view name);
/// The course that belongs to a map: the file beside it, else the one of its name; empty without one.
std::filesystem::path CourseFileForScene(const std::filesystem::path& scene);

/// What would keep the course from being played on a map, one text each. Names are looked up among the map's triggers
/// and the course's own.
std::vector<std::string> ValidateCourse(const Course& course, const TriggerSystem& triggers);
bool HasCourseTrigger(const TriggerSystem& triggers, const Course& course, std::string_view name,
                      std::optional<TriggerKind> kind = std::nullopt);
