/*
 * Copies the squad's orders and one row for each wingman into the mission readout, clearing the
 * old ones first so that a reused readout keeps no stale wingmen.
 */
#include "Hud/SquadReadout.h"

#include "AI/WingmanSquad.h"

void ReadSquad(const WingmanSquad& squad, MissionReadout& readout) {
    readout.Wingmen.clear();
    readout.SquadOrder.clear();
    // The empty SquadOrder tells that there is no squad; the two flags keep their former values.
    if (squad.Members.empty()) return;
    readout.SquadOrder = SquadOrderName(squad.Orders.Order);
    readout.SquadAvoids = squad.Orders.Code == AdvanceCode::Avoid;
    readout.SquadFree = squad.Orders.FireAtWill;

    // Doing takes the number of the row's status, so that enum must agree with
    // WingmanReadout::Task.
    for (WingmanRow& row : squad.StatusRows())
        readout.Wingmen.push_back({.Name = std::move(row.Name),
                                   .Lost = row.Dead,
                                   .Selected = row.Selected,
                                   .Health = row.HealthShare,
                                   .Doing = static_cast<int>(row.Status),
                                   .GunsFree = row.GunsFree,
                                   .Contact = row.HasTarget ? std::move(row.TargetName) : std::string(),
                                   .ContactAlert = row.TargetAlert,
                                   .ContactDistance = row.TargetDistance});
}
