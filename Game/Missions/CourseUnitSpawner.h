#pragma once

#include "Missions/UnitSpawner.h"

class GroundUnit;
class UnitManager;

/// Brings turrets, tanks and light vehicles for a course, and passes every other kind on.
///
///     CourseUnitSpawner spawner(units, &mechs);
///     runner.HandleEvents(frame, triggers, spawner);
class CourseUnitSpawner : public UnitSpawner {
public:
    explicit CourseUnitSpawner(UnitManager& units, UnitSpawner* others = nullptr) : m_Units(units), m_Others(others) {}

    /// Puts the group across the marker's facing, its middle on the marker. Groups of one name number on.
    int SpawnGroup(const SpawnRequest& request) override;
    void ClearGroup(std::string_view group) override;
    int CountAlive(std::string_view group) const override;
    void AppendTargets(std::vector<CourseTarget>& targets) const override;

    std::size_t SpawnedCount() const { return m_Spawned.size(); }

private:
    struct Entry {
        std::string Group;
        std::string Label; ///< "Guns 2", as objectives know it.
        std::string UnitName;
    };

    /// Null for a unit that is gone: maps and wrecks are cleared without a word.
    const GroundUnit* FindUnit(const Entry& entry) const;

    UnitManager& m_Units;
    UnitSpawner* m_Others;
    std::vector<Entry> m_Spawned;
};
