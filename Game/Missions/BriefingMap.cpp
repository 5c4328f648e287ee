/*
 * Collects what a mission map shows and edits the routes of a plan on it. The two Add functions
 * fill a BriefingMapObjects from the scene and from scripted zones; Build takes that over together
 * with a plan it doesn't own, and has to run before any editing. Points are snapped to a grid and
 * checked against the objects, then written straight into the plan. Team and Selected are plain
 * indices, so they are checked against the plan again at each use.
 */
#include "Missions/BriefingMap.h"

#include "Mech/GameLog.h"
#include "Scene/Scene.h"

#include <cmath>

namespace {

// Bounds in metres for ViewSpan, applied wherever it is set here.
constexpr float kLeastSpan = 100, kLargestSpan = 4000;

// Compared with the beginning of a name, case included, so "Turret 3" is an enemy unit. The first
// match wins: a word that begins with another entry would have to stand before it.
constexpr std::pair<std::string_view, MapObjectKind> kKindsByName[]{
    {"Objective", MapObjectKind::Objective},      {"Enemy mech", MapObjectKind::EnemyUnit},
    {"Tank", MapObjectKind::EnemyUnit},           {"Turret", MapObjectKind::EnemyUnit},
    {"Infantry", MapObjectKind::EnemyUnit},       {"Light vehicle", MapObjectKind::EnemyUnit},
    {"AA turret", MapObjectKind::EnemyUnit},      {"Marker", MapObjectKind::Marker},
    {"Repair station", MapObjectKind::Marker},    {"Waypoint", MapObjectKind::Waypoint},
    {"Trigger zone", MapObjectKind::Trigger},     {"Trigger sphere", MapObjectKind::Trigger},
    {"Mech Spawn", MapObjectKind::Spawn},         {"Wingman spawn", MapObjectKind::Spawn},
    {"Target dummy", MapObjectKind::TargetDummy},
};

std::string_view ModeName(BriefingMode mode) {
    return mode == BriefingMode::Briefing ? "briefing" : mode == BriefingMode::Map ? "map" : "debrief";
}

/// Places without a shape of their own: where machines start, and what scouts have seen of the enemy's.
bool IsKnownPlace(std::string_view name, bool withIntel) {
    using enum MapObjectKind;
    const auto known =
        std::ranges::find_if(kKindsByName, [&](const auto& kind) { return name.starts_with(kind.first); });
    if (known == std::end(kKindsByName)) return false;
    // Starts are always listed, enemies and dummies only with intel. The other kinds aren't let in
    // by name; they need a visible mesh.
    return known->second == Spawn || (withIntel && (known->second == EnemyUnit || known->second == TargetDummy));
}

} // namespace

// ---- What lies on the map ------------------------------------------------------------------------------------------

DirectX::XMFLOAT2 BriefingMapObject::Footprint() const {
    // Rounds the yaw, in degrees, to the nearest quarter turn. A thing of 10 x 4 at 80 degrees is
    // 10 away from 90 and becomes 4 x 10; at 30 degrees it is 60 away and stays as it is.
    const bool across = std::abs(std::fmod(std::abs(Yaw), 180.0f) - 90) < 45;
    return across ? DirectX::XMFLOAT2{Size.z, Size.x} : DirectX::XMFLOAT2{Size.x, Size.z};
}

MapObjectKind ClassifyMapObject(const BriefingMapObject& object) {
    for (const auto& [word, kind] : kKindsByName)
        if (object.Name.starts_with(word)) return kind;
    // Solid counts only when no name matched, so a turret with a collider is still an enemy unit.
    return object.Solid ? MapObjectKind::Obstacle : MapObjectKind::Other;
}

void AddSceneTreeToMap(const Engine::Scene& scene, bool withIntel, BriefingMapObjects& map) {
    scene.Walk(scene.FirstRoot(), [&](Engine::Entity entity) {
        const std::string& name = scene.Get(entity).Name;
        const Engine::Transform place = Engine::TransformFromMatrix(scene.GetWorldMatrix(entity));
        // The ground isn't listed as an object but sets the map's size, by its longer side because
        // the map is a square. Without one the size stays as the caller passed it.
        if (name == "Ground") {
            map.MapSize = std::max(place.Scale.x, place.Scale.z);
            return;
        }
        const auto* mesh = scene.Find<Engine::MeshComponent>(entity);
        const bool shown = mesh && mesh->VisibleToCamera && scene.Get(entity).VisibleInHierarchy;
        if (!shown && !IsKnownPlace(name, withIntel)) return;

        BriefingMapObject object{.Name = name, .Position = place.Position, .Yaw = place.Rotation.y};
        // The collider decides, not the mesh, so a place that isn't drawn can block cells too.
        object.Solid = scene.Find<Engine::ColliderComponent>(entity) != nullptr;
        if (shown) {
            // From the middle of the thing down to its base: a block 10 high centred at y = 5 gets
            // 0.
            object.Position.y -= place.Scale.y / 2;
            object.Size = place.Scale;
            object.Colour = mesh->Color;
        } else {
            // Its scale isn't taken over either, so an unseen place keeps the default size of 1 x
            // 1 x 1.
            object.Position.y = 0;
        }
        map.Objects.push_back(std::move(object));
    });
}

void AddTriggerZonesToMap(std::span<const TriggerZone> zones, BriefingMapObjects& map) {
    for (const TriggerZone& zone : zones) {
        if (!zone.FromScript) continue; // the map's own are things of the scene
        // A round zone becomes a box around it: a radius of 20 gives a size of 40 each way. Solid
        // stays false, so zones don't keep points off their cells.
        const DirectX::XMFLOAT3 half =
            zone.Round ? DirectX::XMFLOAT3{zone.Radius, zone.Radius, zone.Radius} : zone.HalfExtents;
        map.Objects.push_back({.Name = zone.Name,
                               .Position = zone.Position,
                               .Size = {2 * half.x, 2 * half.y, 2 * half.z},
                               .Yaw = zone.Yaw});
    }
}

DirectX::XMFLOAT3 SnapToCell(const DirectX::XMFLOAT3& point, float cell) {
    cell = std::max(1.0f, cell);
    // Floor, not truncation, keeps the cells even across the origin: with a cell of 50, x = -10
    // gives (-1 + 0.5) * 50 = -25, where truncation would give 25. The height is dropped.
    return {(std::floor(point.x / cell) + 0.5f) * cell, 0, (std::floor(point.z / cell) + 0.5f) * cell};
}

bool IsCellBlocked(std::span<const BriefingMapObject> objects, const DirectX::XMFLOAT3& point, float cell) {
    return std::ranges::any_of(objects, [&](const BriefingMapObject& object) {
        if (!object.Solid) return false;
        const DirectX::XMFLOAT2 size = object.Footprint();
        // The point is taken as the middle of a cell. Two boxes overlap when their centres are no
        // further apart than half their sizes together, and touching counts: a cell of 50 around x
        // = 25 is blocked by a thing 10 wide at x = 55.
        return std::abs(object.Position.x - point.x) <= (size.x + cell) / 2 &&
               std::abs(object.Position.z - point.z) <= (size.y + cell) / 2;
    });
}

// ---- The map -------------------------------------------------------------------------------------------------------

void BriefingMap::Build(BriefingMode mode, BriefingMapObjects objects, MissionPlan* plan,
                        const KyrellBriefingTuning& tuning) {
    *this = {};
    // The reset above also clears Team, OnlyOwnTeam and Status, so callers have to set those after
    // Build.
    Mode = mode;
    Objects = std::move(objects.Objects);
    MapSize = objects.MapSize;
    Plan = plan;
    Tuning = tuning;
    // Most of a small map, but at most 600 m at first: a map of 500 m opens at 350, one of 1000 m
    // at 600.
    ViewSpan = std::clamp(std::min(0.7f * MapSize, 600.0f), kLeastSpan, kLargestSpan);
    const auto spawn = std::ranges::find_if(
        Objects, [](const BriefingMapObject& object) { return object.Name.starts_with("Mech Spawn"); });
    if (spawn != Objects.end()) ViewCentre = {spawn->Position.x, 0, spawn->Position.z};
    // Needs Tuning and ViewCentre from above, as CellSize reads the grid from the tuning.
    Cursor = SnapToCell(ViewCentre, CellSize());
    LogGame("Briefing map: {} ({} objects, {:.0f} m map)", ModeName(mode), Objects.size(), MapSize);
}

int BriefingMap::PointLimit() const {
    return static_cast<int>(std::clamp(std::round(Tuning.MaxOperationPoints), 1.0f, 32.0f));
}

MissionPlanTeam* BriefingMap::EditedTeam() const {
    if (!Plan || Plan->Teams.empty()) return nullptr;
    // Team may lie outside the plan: with three teams, 5 edits the last and -1 the first. The
    // empty check above has to come first, since size() - 1 would wrap around.
    return &Plan->Teams[std::clamp<std::size_t>(std::max(Team, 0), 0, Plan->Teams.size() - 1)];
}

RoutePoint* BriefingMap::SelectedPoint() const {
    MissionPlanTeam* team = EditedTeam();
    return team && Selected >= 0 && Selected < static_cast<int>(team->Points.size()) ? &team->Points[Selected]
                                                                                     : nullptr;
}

// Needs an edited team, which both callers check beforehand. Reach shrinks to the best distance so
// far.
int BriefingMap::PointNear(const DirectX::XMFLOAT3& place, float reach) const {
    const std::vector<RoutePoint>& points = EditedTeam()->Points;
    int nearest = -1;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const float distance = std::hypot(points[i].Position.x - place.x, points[i].Position.z - place.z);
        if (distance > reach) continue;
        // Of equally near points the earlier one stays. The test of nearest still lets a first
        // point exactly at the reach count.
        if (nearest >= 0 && distance == reach) continue;
        reach = distance;
        nearest = static_cast<int>(i);
    }
    return nearest;
}

bool BriefingMap::PlacePoint(const DirectX::XMFLOAT3& ground) {
    MissionPlanTeam* team = EditedTeam();
    if (!IsEditable() || !team) return false;
    const float cell = CellSize();
    const DirectX::XMFLOAT3 place = SnapToCell(ground, cell);
    // Comes before the limit, so that points of a full route can still be selected. Neighbouring
    // cells' centres are a whole cell apart, so 0.6 finds a point in this cell but not one centred
    // in the next.
    if (const int known = PointNear(place, 0.6f * cell); known >= 0) {
        Selected = known;
        return true;
    }

    if (static_cast<int>(team->Points.size()) >= PointLimit()) {
        Status = fmt::format("No more than {} operation points a team", PointLimit());
        return false;
    }
    // Written as a negation so that a place that isn't a number is refused too. It is the cell's
    // centre that has to lie on the map, not the whole cell.
    if (!(std::abs(place.x) <= MapSize / 2 && std::abs(place.z) <= MapSize / 2)) {
        Status = "Off the map";
        return false;
    }
    if (IsCellBlocked(Objects, place, cell)) {
        Status = "That cell is blocked (an obstacle)";
        return false;
    }
    const MovementCode code = team->Points.empty() ? MovementCode::SlowAttack : MovementCode::Keep;
    // May move the team's points in memory, so a pointer from SelectedPoint mustn't be kept across
    // it.
    team->Points.push_back({place, static_cast<int>(code)});
    Selected = static_cast<int>(team->Points.size()) - 1;
    Status = fmt::format("Point {} placed at ({:.0f}, {:.0f})", Selected + 1, place.x, place.z);
    PlanChanged = true;
    return true;
}

bool BriefingMap::RemovePoint(const DirectX::XMFLOAT3& ground) {
    MissionPlanTeam* team = EditedTeam();
    if (!IsEditable() || !team) return false;
    // Measures from the unsnapped ground and reaches a whole cell, further than PlacePoint does.
    const int index = PointNear(ground, CellSize());
    if (index < 0) return false;
    team->Points.erase(team->Points.begin() + index);
    // Keeps the index within the shortened route; it becomes -1 when the last point is gone.
    Selected = std::min(Selected, static_cast<int>(team->Points.size()) - 1);
    Status = fmt::format("Point {} removed", index + 1);
    PlanChanged = true;
    return true;
}

// The member pointer picks which of a point's codes to advance. After count - 1 it starts again at
// 0.
void BriefingMap::CycleCode(int RoutePoint::*code, int count) {
    RoutePoint* point = IsEditable() ? SelectedPoint() : nullptr;
    if (!point) return;
    point->*code = (point->*code + 1) % count;
    Status = fmt::format("Point {}: {}  battle code {}", Selected + 1, MovementCodeLabel(point->Code),
                         BattleCodeLetter(point->Battle));
    PlanChanged = true;
}

int BriefingMap::CountTeams() const {
    // At least 1 even without a plan, which keeps SelectTeam from dividing by zero.
    return Plan && !OnlyOwnTeam ? std::max(static_cast<int>(Plan->Teams.size()), 1) : 1;
}

void BriefingMap::SelectTeam(int team) {
    const int count = CountTeams();
    // Wraps in both directions, as % keeps the sign: with three teams, -1 becomes 2 and 3 becomes
    // 0.
    Team = (team % count + count) % count;
    // The index belonged to the former team's route.
    Selected = -1;
}

// ---- The view ------------------------------------------------------------------------------------------------------

void BriefingMap::Zoom(float factor) {
    ViewSpan = std::clamp(ViewSpan * factor, kLeastSpan, kLargestSpan);
}

void BriefingMap::FitView(std::span<const DirectX::XMFLOAT3> places) {
    if (places.empty()) return;
    // Starting from the first place rather than zero keeps the origin out of the box.
    DirectX::XMFLOAT3 low = places[0], high = places[0];
    for (const DirectX::XMFLOAT3& place : places) {
        low = {std::min(low.x, place.x), 0, std::min(low.z, place.z)};
        high = {std::max(high.x, place.x), 0, std::max(high.z, place.z)};
    }
    ViewCentre = {(low.x + high.x) / 2, 0, (low.z + high.z) / 2};
    // A quarter more than the longer side: places 400 m apart get 500 m, 50 m beyond either end. A
    // single place gets the least span.
    ViewSpan = std::clamp(1.25f * std::max(high.x - low.x, high.z - low.z), kLeastSpan, kLargestSpan);
}

// The centre may go one span past the edge, the cursor only up to it: a map of 1000 m seen at 600
// allows 1100 and 500. Zoom and FitView don't apply these limits themselves.
void BriefingMap::ClampView() {
    const float viewLimit = MapSize / 2 + ViewSpan, limit = MapSize / 2;
    ViewCentre = {std::clamp(ViewCentre.x, -viewLimit, viewLimit), 0, std::clamp(ViewCentre.z, -viewLimit, viewLimit)};
    Cursor = {std::clamp(Cursor.x, -limit, limit), 0, std::clamp(Cursor.z, -limit, limit)};
}
