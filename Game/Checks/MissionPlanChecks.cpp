/*
 * Checks mission plans as data, with no mission running: the default plan, its way through JSON
 * and through a file, the keys of its codes, and the grid of the briefing map. One default plan is
 * built first and stays constant, so that whatever is read back can be compared with it as a
 * whole. The file check writes into the saved folder and removes its file again.
 */
#include "Checks/KyrellMissionFixtures.h"

#include "Core/Paths.h"
#include "Missions/BriefingMap.h"

namespace {

void CheckGrid(Checker& checker) {
    const std::vector<BriefingMapObject> objects{
        {.Name = "Building", .Position = {100, 0, 100}, .Size = {16, 13.5f, 16}, .Solid = true},
        {.Name = "Objective", .Position = {-100, 0, 0}, .Size = {16, 0.3f, 16}}};
    // The cell is found by rounding down, also below zero: 37 lies in 20 to 40 with its center at
    // 30, and -3 lies in -20 to 0 with its center at -10. Cutting toward zero would put -3 into
    // the wrong cell.
    const DirectX::XMFLOAT3 cell = SnapToCell({37, 0, -3}, 20);
    // The cell around 110 runs from 100 to 120 and meets the building at 100; the one around 150
    // starts at 140 and is clear of it. The objective stands in its own tested cell and still
    // mustn't block it.
    CheckReport(checker,
                "the briefing map snaps a point to its 20 m cell's center and marks a building's cells blocked (not an "
                "objective's)",
                IsNear(cell.x, 30, 0.0001f) && IsNear(cell.z, -10, 0.0001f) &&
                    IsCellBlocked(objects, {110, 0, 110}, 20) && !IsCellBlocked(objects, {150, 0, 150}, 20) &&
                    !IsCellBlocked(objects, {-100, 0, 0}, 20) &&
                    ClassifyMapObject(objects[0]) == MapObjectKind::Obstacle &&
                    ClassifyMapObject(objects[1]) == MapObjectKind::Objective);
}

} // namespace

void CheckMissionPlans(Checker& checker) {
    const MissionPlan plan = DefaultMissionPlan("ProvingGround", {0, 0, -400}, 0, true, 600);
    const std::vector<RoutePoint>& points = plan.TeamAt(0).Points;
    // The sizes are tested before the elements behind them, and && stops at the first failure, so
    // a list that is too short fails the check without being indexed. The spawn is at z = -400,
    // which puts the first point 100 m ahead and the last 300 m.
    CheckReport(checker,
                "the default plan: two objectives (destroy, survive), 3 points ahead of the spawn (slow >ATTACK, keep, "
                "keep + battle code A), an empty enemy team",
                plan.Objectives.size() == 2 && plan.Objectives[0].Kind == MissionGoal::Destroy &&
                    plan.Objectives[1].Kind == MissionGoal::Survive && points.size() == 3 && points[0].Code == 1 &&
                    points[1].Code == 0 && points[2].Battle == 1 && IsNear(points[0].Position.z, -300) &&
                    IsNear(points[2].Position.z, -100) && plan.Teams.size() == 2 && plan.TeamAt(1).Points.empty());

    // Goes through the dumped text and not just the JSON value, so writing, printing and parsing
    // are all covered.
    const auto json = Engine::JsonValue::Parse(WriteMissionPlan(plan).Dump());
    CheckReport(checker,
                "the plan survives its JSON round trip (map, orders, objectives, teams, points, codes, battle codes, "
                "density)",
                json && ReadMissionPlan(*json) == plan);
    const std::filesystem::path file = Engine::GetSavedFolder() / "Plans" / "_KyrellMissionCheck.plan.json";
    const bool saved = SaveMissionPlan(plan, file);
    const auto loaded = LoadMissionPlan(file);
    std::error_code ignored;
    // The overload with an error code doesn't throw on a file system error, so a failed save still
    // gets as far as the report.
    std::filesystem::remove(file, ignored);
    CheckReport(checker, "the plan saves to Saved/Tarvek/Plans/<map>.plan.json and loads back the same",
                saved && loaded == plan && MissionPlanPath("ProvingGround").filename() == "ProvingGround.plan.json");
    // Code 0 is a valid result for both kinds, while an unknown key has to give something that
    // tests false.
    CheckReport(checker, "the point codes and battle codes have file keys and names",
                ParseMovementCode("fast-avoid") == 4 && ParseMovementCode("keep") == 0 &&
                    !ParseMovementCode("sideways") && ParseBattleCode("C") == 3 && ParseBattleCode("-") == 0 &&
                    MovementCodeLabel(2) == "SLOW >AVOID");
    CheckGrid(checker);
}
