#pragma once

#include "Checks/CheckDispatcher.h"

// The suites of missions and courses: marked places, timed runs, plans, scores and how a mission starts.

/// Marked places, courses, their briefing, and the challenge course with its map.
int RunCourseChecks(const CheckRun& run);
/// The mission layer of the Kyrell controls: sensors, support items, plans, routes and scores.
int RunKyrellMissionChecks(const CheckRun& run);
/// The dark cockpit, the launch, and picking points on the briefing map.
int RunMissionStartChecks(const CheckRun& run);
