#pragma once

#include "Core/Entity.h"
#include "Missions/CourseMechs.h"
#include "Missions/CourseRecords.h"
#include "Missions/CourseRunner.h"
#include "Missions/CourseUnitSpawner.h"
#include "World/GameStep.h"

class Sides;
class Wingmen;
struct GameOptions;

/// The marked places of the map, and the course that runs through them: its opponents, its penalties, its repairs and
/// its records.
///
///     course.StartCourse(feedback);          // after every map change
///     course.UpdateCourse(step, inMission);  // once everybody has moved
///     course.CountHits(step);                // after the player's weapons
class CourseRun {
public:
    /// The rooms that a course plays with.
    struct Rooms {
        const GameOptions& Options;
        Battlefield& Field;
        Player& You;
        ::Sides& Sides;
        Opponents& Enemies;
        ::Wingmen& Wingmen;
        UnitManager& Units;
    };
    explicit CourseRun(const Rooms& rooms)
        : m_Rooms(rooms), m_Mechs(rooms.You, rooms.Enemies, rooms.Field), m_Spawner(rooms.Units, &m_Mechs) {}

    /// The player's bests, once in a run of the game.
    void LoadRecords();
    /// Reads the map's places and starts the course that the command line names or that belongs to the map.
    void StartCourse(Feedback& out);
    void Abandon() { Runner.Abandon(m_Spawner); }
    /// Puts the player before the station that the command line names; else, when asked, at the map's start.
    void PlaceAtStation(bool toSpawnOtherwise);
    /// In a mission its opponents have to find the player.
    void UpdateCourse(const GameStep& step, bool inMission);
    /// What the player's weapons hit in this step.
    void CountHits(const GameStep& step);

    /// Destroys the named units and groups, for unattended runs. Gives their number.
    int DestroyTargets(std::span<const std::string> names, Feedback& out) const;

    bool IsActive() const { return Runner.State != CourseRunnerState::Idle; }
    /// The player's best on the running course.
    std::string BestLine() const;

    TriggerSystem Triggers;
    CourseRunner Runner;
    CourseRecords Records;
    bool JustFinished = false; ///< In this step.

private:
    /// A thing that should stay upright.
    struct Prop {
        Engine::Entity Entity;
        DirectX::XMFLOAT3 Position;
        bool Knocked = false;
    };

    std::optional<Course> FindCourse() const;
    void PrepareWays(const Course& course);
    std::vector<TriggerUnit> ListUnits() const;
    void TellOf(const TriggerEvent& event, Feedback& out);
    void ActOn(const CourseEvent& event, Feedback& out);
    void StartStation(int index, Feedback& out);
    void ApplyStationRelations(const CourseStation& station);
    void CheckKnockedProps(Feedback& out);
    void RepairAtStation(int zone, Feedback& out);
    void FinishCourse(Feedback& out);

    Rooms m_Rooms;
    CourseMechs m_Mechs;
    CourseUnitSpawner m_Spawner;
    std::vector<Prop> m_Props;
    bool m_RecordsLoaded = false;
    float m_BeamClock = 0; ///< Since a beam last struck: a burn is one hit.
};
