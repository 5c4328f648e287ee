#pragma once

#include "Platform/Math/Storage.h"

#include <string>
#include <string_view>
#include <vector>

/// Opponents that a course asks for.
struct SpawnRequest {
    std::string Kind; ///< "enemy-mech", "turret", "tank" or "vehicle", in any case.
    std::string Name; ///< Of the group: its units are "<name> 1", "<name> 2" ...
    std::string Class, Loadout, Faction;
    int Count = 1;
    std::string Marker;
    bool HasPlace = false; ///< The marker is on the map, and these are its place and facing.
    DirectX::XMFLOAT3 Position;
    float Yaw = 0;
};

/// Somebody whom an objective may be about.
struct CourseTarget {
    std::string Name;
    DirectX::XMFLOAT3 Position;
    bool Alive = true;
    int Id = -1;        ///< On the battlefield.
    bool OfMap = false; ///< Nobody has to clear a zone of it: it counts only where it is named.
};

/// Brings the opponents of a course into the world and takes them out again.
class UnitSpawner {
public:
    virtual ~UnitSpawner() = default;
    /// Gives the number of units that came.
    virtual int SpawnGroup(const SpawnRequest& request) = 0;
    virtual void ClearGroup(std::string_view group) = 0;
    virtual int CountAlive(std::string_view group) const = 0;
    virtual void AppendTargets(std::vector<CourseTarget>& targets) const = 0;
};
