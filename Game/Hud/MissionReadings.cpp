/*
 * Gathers the state of the mission, the course and the squad into one readout, returned by value.
 * The two helpers fill in the squad and the route, and leave the readout's defaults when there are
 * no members or no points.
 */
#include "Hud/MissionReadings.h"

#include "AI/WingmanSquad.h"
#include "Missions/CourseRun.h"
#include "Missions/CourseTexts.h"
#include "Missions/MissionRun.h"
#include "Missions/MissionText.h"

namespace {

void ReadSquad(const WingmanSquad& squad, MissionReadout& readout) {
    if (squad.Members.empty()) return;
    readout.SquadOrder = SquadOrderName(squad.Orders.Order);
    readout.SquadAvoids = squad.Orders.Code == AdvanceCode::Avoid;
    readout.SquadFree = squad.Orders.FireAtWill;

    // The strings are moved out of each row, so nothing may read them from it afterwards. An empty
    // Contact means no target, though the alert and distance are still copied.
    for (WingmanRow& row : squad.StatusRows())
        readout.Wingmen.push_back({.Name = std::move(row.Name),
                                   .Lost = row.Dead,
                                   .Selected = row.Selected,
                                   .Health = row.HealthShare,
                                   .Doing = static_cast<int>(row.Status),
                                   .TaskName = WingmanStatusName(row.Status),
                                   .State = std::move(row.StateText),
                                   .GunsFree = row.GunsFree,
                                   .Contact = row.HasTarget ? std::move(row.TargetName) : std::string(),
                                   .ContactAlert = row.TargetAlert,
                                   .ContactDistance = row.TargetDistance});
}

void ReadRoute(const RouteFollower& route, MissionReadout& readout) {
    if (route.Points.empty()) return;
    using enum MissionReadout::RouteState;
    // A dropped route outranks a finished one.
    readout.Route = !route.HasRoute ? Dropped : route.Finished ? Complete : Active;
    // Index counts from zero, the leg from one: index 0 of 4 points reads as leg 1 of 4. The index
    // must stay below the number of points even on a finished route, as the lookup below is
    // unchecked.
    readout.Leg = route.Index + 1;
    readout.Points = static_cast<int>(route.Points.size());
    readout.LegCode = MovementCodeLabel(route.Points[static_cast<std::size_t>(route.Index)].Code);
    readout.Holding = route.IsHolding();
}

} // namespace

MissionReadout DescribeMission(const MissionRun& mission, const CourseRun& course, const WingmanSquad& squad) {
    const MissionState& state = mission.State;
    MissionReadout readout;
    // The briefing already counts as running, so the objective shows then too. In other phases it
    // stays at its default, while the clock is always filled in.
    readout.Running = state.State == MissionPhase::Briefing || state.State == MissionPhase::Running;
    readout.Clock = state.TimeLeft;
    if (readout.Running) readout.Objective = state.ObjectiveLine();
    readout.CourseLines = CourseHudLines(course.Runner);
    ReadSquad(squad, readout);
    ReadRoute(mission.Route, readout);
    return readout;
}
