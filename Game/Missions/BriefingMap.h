#pragma once

#include "Controls/KyrellTuning.h"
#include "Missions/MissionPlan.h"
#include "Missions/TriggerZone.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {
class Scene;
}

/// A thing on the briefing map, seen from above.
struct BriefingMapObject {
    std::string Name;
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Size{1, 1, 1}; ///< Width, height, depth.
    float Yaw = 0;
    DirectX::XMFLOAT4 Colour{0.5f, 0.5f, 0.5f, 1};
    bool Solid = false;  ///< No team can be sent there.
    bool Hostile = true; ///< Of a unit: the player's side fights it.

    /// The footprint along the map's axes: things that stand across are turned, others drawn straight.
    DirectX::XMFLOAT2 Footprint() const;
};

enum class MapObjectKind : std::int32_t {
    Obstacle,
    Objective,
    EnemyUnit,
    Marker,
    Waypoint,
    Trigger,
    Spawn,
    TargetDummy,
    Other
};
/// From the beginning of its name.
MapObjectKind ClassifyMapObject(const BriefingMapObject& object);

struct BriefingMapObjects {
    std::vector<BriefingMapObject> Objects;
    float MapSize = 1000; ///< The map is a square about the origin.
};
/// What the map shows of a scene, whose world matrices must be up to date.
void AddSceneTreeToMap(const Engine::Scene& scene, bool withIntel, BriefingMapObjects& map);
/// The zones that a script added to the scene.
void AddTriggerZonesToMap(std::span<const TriggerZone> zones, BriefingMapObjects& map);

/// The centre of the cell that holds the point.
DirectX::XMFLOAT3 SnapToCell(const DirectX::XMFLOAT3& point, float cell);
bool IsCellBlocked(std::span<const BriefingMapObject> objects, const DirectX::XMFLOAT3& point, float cell);

enum class BriefingMode : std::int32_t {
    Closed,
    Briefing, ///< The plan can be changed.
    Map,      ///< Looked at during play.
    Debrief
};

/// The map on which a mission is planned: what lies on it, where one looks, and the points that the teams are sent to.
/// It changes the plan in place and says in Status what it did, or why not.
///
///     map.Build(BriefingMode::Briefing, std::move(objects), plan, tuning);
///     map.PlacePoint(ground);
///     map.CycleMovementCode();
class BriefingMap {
public:
    void Build(BriefingMode mode, BriefingMapObjects objects, MissionPlan* plan, const KyrellBriefingTuning& tuning);
    void Close() { Mode = BriefingMode::Closed; }
    bool IsOpen() const { return Mode != BriefingMode::Closed; }
    bool IsEditable() const { return Mode == BriefingMode::Briefing && Plan; }

    /// Adds a point to the team's route, or selects the one that is there.
    bool PlacePoint(const DirectX::XMFLOAT3& ground);
    bool RemovePoint(const DirectX::XMFLOAT3& ground);
    void CycleMovementCode() { CycleCode(&RoutePoint::Code, kMovementCodes); }
    void CycleBattleCode() { CycleCode(&RoutePoint::Battle, kBattleCodes); }
    void SelectTeam(int team);

    void Zoom(float factor);
    /// Shows these places, with some ground about them.
    void FitView(std::span<const DirectX::XMFLOAT3> places);
    void ClampView();

    float CellSize() const { return std::max(1.0f, Tuning.GridMeters); }
    int PointLimit() const;
    /// Whose points are the player's to set: the first ones of the plan.
    int CountTeams() const;
    /// The team that is edited, held within the plan's; null without one.
    MissionPlanTeam* EditedTeam() const;
    RoutePoint* SelectedPoint() const;

    BriefingMode Mode = BriefingMode::Closed;
    std::vector<BriefingMapObject> Objects;
    float MapSize = 1000;
    MissionPlan* Plan = nullptr; ///< Not owned.
    KyrellBriefingTuning Tuning;
    bool OnlyOwnTeam = false; ///< The others' points aren't the player's to set.
    int Team = 0;
    int Selected = -1;    ///< Of the team's points.
    float ViewSpan = 600; ///< Metres from the picture's top to its bottom.
    DirectX::XMFLOAT3 ViewCentre;
    DirectX::XMFLOAT3 Cursor;
    bool CursorShown = false; ///< Keys or a pad moved it last.
    std::string Status;
    bool PlanChanged = false; ///< Since the owner last cleared it.

private:
    void CycleCode(int RoutePoint::*code, int count);
    /// The point nearest to the place within reach; -1 for none.
    int PointNear(const DirectX::XMFLOAT3& place, float reach) const;
};
