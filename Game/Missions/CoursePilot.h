#pragma once

#include "World/GameStep.h"

class Battlefield;
class CourseRun;
class PlayerMech;
class UnitManager;
struct GameOptions;
struct MechInput;

/// Drives the player's mech through a course in unattended runs, from gate to gate and round what stands in the way.
class CoursePilot {
public:
    explicit CoursePilot(const GameOptions& options) : m_Options(options) {}

    /// Takes the sticks out of the input's hands.
    void DriveCoursePilot(const GameStep& step, const CourseRun& course, const UnitManager& units, PlayerMech& mech,
                          const Battlefield& battlefield, MechInput& input);
    /// Destroys what the station wants destroyed, two seconds after it began. Only when the command line asks.
    void KillTargets(const GameStep& step, const CourseRun& course);

private:
    const GameOptions& m_Options;
    float m_LogTimer = 0;
    float m_KillTimer = 0; ///< Since the station began.
};
