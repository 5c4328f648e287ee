#pragma once

#include "Missions/Course.h"
#include "Missions/ObjectiveTracker.h"
#include "Missions/TriggerSystem.h"
#include "Missions/UnitSpawner.h"

#include <map>
#include <span>
#include <string>
#include <vector>

enum class CourseRunnerState : std::int32_t {
    Idle,
    Waiting, ///< For the first station's start gate.
    Running,
    BetweenStations,
    Finished
};

struct StationResult {
    std::string Name;
    float Time = 0; ///< Penalties included.
    float Par = 0;  ///< As it was run.
    bool TimedOut = false;
    bool Failed = false; ///< Its objectives could no longer be met, and no time limit would have ended it.
    int ObjectivesDone = 0, ObjectivesTotal = 0;
    int Points = 0;
    bool Skipped = false;
    int Kills = 0, Hits = 0, Sections = 0, PropsKnocked = 0;
    float PenaltyTime = 0;
    bool WithWingmen = false; ///< The par was shortened for them.

    /// "done", "timed out", "failed" or "skipped"
    std::string_view Outcome() const;
    bool IsDone() const { return !TimedOut && !Failed && !Skipped; }
};

struct CourseEvent {
    enum class Type : std::int32_t { StationStarted, StationFinished, EndGateRefused, CourseFinished };

    Type Kind = Type::StationStarted;
    int Station = -1;
};

/// One step of the game, as a course sees it.
struct CourseFrame {
    float Seconds = 0;
    DirectX::XMFLOAT3 Player;
    bool PlayerAlive = true;
    std::span<const TriggerEvent> Triggers; ///< Of this step.
    std::span<const std::string> ProvokedFactions;
};

/// Plays a course station by station: waits for the start gate, brings the opponents, keeps time, counts, and ranks the
/// run at the end.
///
///     runner.Load(course, triggers);
///     triggers.Update(dt, units);
///     runner.HandleEvents({dt, position, true, triggers.Events()}, triggers, spawner);
///     for (const CourseEvent& event : runner.Events) ...
///
/// Only the next gate in the course's order counts: the runner tells the trigger system which one that is.
class CourseRunner {
public:
    /// Takes a copy of the course and waits for its first station.
    void Load(const Course& course, TriggerSystem& triggers);
    /// Skips the stations before this one, counted from 0. Only before the run has started.
    void StartFromStation(int station, TriggerSystem& triggers);
    void HandleEvents(const CourseFrame& frame, TriggerSystem& triggers, UnitSpawner& spawner);
    /// A hit by the player. False when the station doesn't count hits.
    bool RecordHit(bool sectionDestroyed);
    /// A thing that should have stayed upright fell. False when the station doesn't mind.
    bool KnockedProp();
    /// Ends the run and removes its opponents.
    void Abandon(UnitSpawner& spawner);

    const std::vector<StationResult>& Results() const { return m_Results; }
    /// The running or last finished station; null before the first.
    const CourseStation* CurrentStation() const;
    int StationCount() const { return static_cast<int>(Course.Stations.size()); }

    ::Course Course; ///< The runner's own: pars change with wingmen.
    CourseRunnerState State = CourseRunnerState::Idle;
    int StationIndex = -1; ///< Running or last finished.
    float StationClock = 0;
    float CourseTime = 0; ///< Of the finished stations together.
    ObjectiveTracker Tracker;
    std::vector<CourseEvent> Events; ///< Of the last step.

    // The running station's counts.
    int Hits = 0, Sections = 0, PropsKnocked = 0;
    float PenaltyTime = 0;

    bool WithWingmen = false; ///< Set by the owner before each step.
    bool ParScaled = false;
    int ExpectedGate = -1;
    int RepairZone = -1; ///< Offered after the last station.

    // Of the finished run.
    int TotalPoints = 0;
    int RankIndex = 5;
    bool Passed = false;

private:
    void StartStation(int index, TriggerSystem& triggers, UnitSpawner& spawner);
    void SpawnGroups(const CourseStation& station, const TriggerSystem& triggers, UnitSpawner& spawner);
    bool IsFinished(const CourseFrame& frame, TriggerSystem& triggers);
    void FinishStation(bool done, TriggerSystem& triggers, UnitSpawner& spawner);
    void FinishCourse();
    void ClearGroups(UnitSpawner& spawner);
    void Expect(int gate, TriggerSystem& triggers);

    std::vector<StationResult> m_Results;
    std::map<std::string, int> m_SpawnedGroups; ///< Units that came, by group.
};
