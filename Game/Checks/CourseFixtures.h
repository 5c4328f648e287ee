#pragma once

#include "Checks/CheckDispatcher.h"
#include "Checks/Checker.h"
#include "Missions/CourseRunner.h"

// What the checks of triggers and courses share.

inline constexpr float kCourseStep = 1.0f / 60; ///< Seconds.

inline bool IsWithin(float a, float b, float tolerance) {
    return std::abs(a - b) <= tolerance;
}

/// How long a station took; "-" when it has no result.
std::string StationTime(const CourseRunner& runner, std::size_t station);

/// How many events of the kind there are; with a gate, only those of that gate.
int CountTriggerEvents(const TriggerSystem& triggers, TriggerEvent::Type kind, int gate = -1);
inline bool HasTriggerEvent(const TriggerSystem& triggers, TriggerEvent::Type kind, int gate = -1) {
    return CountTriggerEvents(triggers, kind, gate) > 0;
}

/// Adds a zone that only its name and its place on the ground tell apart.
int AddCheckZone(TriggerSystem& triggers, std::string_view name, float x, float z, float width, float depth);

/// Remembers what it was asked for. Of all kinds only enemy mechs come, and they stand still until they are killed.
struct FakeSpawner : UnitSpawner {
    int SpawnGroup(const SpawnRequest& request) override;
    void ClearGroup(std::string_view group) override;
    int CountAlive(std::string_view group) const override;
    void AppendTargets(std::vector<CourseTarget>& targets) const override;
    /// Kills a unit, a group or a dummy.
    void Kill(std::string_view name);

    std::vector<CourseTarget> Spawned;
    std::vector<CourseTarget> Dummies; ///< Stand on the map already.
    std::vector<SpawnRequest> Requests;
    std::vector<std::string> Cleared;
};

/// A player who is put from place to place while a course runs.
struct CourseFixture {
    virtual ~CourseFixture() = default;

    void Step(int frames = 1);
    void StepAt(float x, float z, int frames = 1) {
        Player = {x, 0, z};
        Step(frames);
    }
    /// Whether the runner has ever told this; a negative station is any.
    bool Has(CourseEvent::Type kind, int station = -1) const;
    /// Who brings the opponents.
    virtual UnitSpawner& Spawner() { return Mechs; }

    TriggerSystem Triggers;
    CourseRunner Runner;
    FakeSpawner Mechs;
    DirectX::XMFLOAT3 Player{0, 0, -600};
    std::vector<CourseEvent> Log;
};

// ---- Sections of the suite -----------------------------------------------------------------------------------------

void CheckTriggers(Checker& checker);
void CheckObjectives(Checker& checker);
int CheckCourseScript();
void CheckCourseRun(Checker& checker, const Course& course);
int CheckCourseBriefing();
int CheckChallengeCourse(const CheckRun& run);
