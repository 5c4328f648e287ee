#pragma once

#include "AI/PilotRecords.h"
#include "World/Fighter.h"

#include <algorithm>

/// A turret, a tank or a light vehicle, as pilots know it.
inline WorldMech DescribeUnit(const Fighter& unit, std::string_view faction, std::string_view label) {
    return {.Id = unit.Id,
            .Position = unit.Place,
            .Height = std::max(2.0f, 2 * (unit.Aim.y - unit.Place.y)),
            .Radius = unit.Radius,
            .Heading = unit.Facing,
            .Faction = faction,
            .Weight = unit.Weight,
            .Alive = !unit.Wreck,
            .Label = label};
}
