#pragma once

#include "Missions/Course.h"
#include "Missions/UnitSpawner.h"

#include <span>

class TriggerSystem;

/// What the objectives of one step depend on.
struct ObjectiveWorld {
    float Seconds = 0;
    DirectX::XMFLOAT3 Player;
    bool PlayerAlive = true;
    std::span<const CourseTarget> Targets;
    std::span<const std::string> ProvokedFactions;
};

struct ObjectiveState {
    ObjectiveDef Objective;
    bool Done = false, Failed = false;
    float Progress = 0;            ///< Seconds held, survived or scanned.
    int Total = 0, Left = 0;       ///< Units to destroy, and how many of them still stand.
    std::vector<std::string> Seen; ///< Units that were once inside the zone to clear.
};

/// Follows a list of objectives while they are open.
class ObjectiveTracker {
public:
    /// Objectives that this map can't meet fail at once.
    void Start(std::span<const ObjectiveDef> objectives, const TriggerSystem& triggers);
    void Update(const ObjectiveWorld& world, const TriggerSystem& triggers);
    /// Whatever isn't done has failed.
    void FailOpen();
    void Clear() { *this = {}; }

    const std::vector<ObjectiveState>& States() const { return m_States; }
    /// The objectives that are done as of the last update, by index. Peace is in the list as long as it holds.
    const std::vector<int>& Completed() const { return m_Completed; }
    bool AllDone() const;
    /// Whether some failed and the others are done: nothing more can come of them.
    bool IsLost() const;
    int DoneCount() const;
    /// "[ ] Hold the post  2.5 / 5 s"
    std::vector<std::string> ProgressLines() const;

private:
    void Advance(ObjectiveState& state, const ObjectiveWorld& world, const TriggerSystem& triggers);

    std::vector<ObjectiveState> m_States;
    std::vector<int> m_Completed;
};
