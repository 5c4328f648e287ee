#pragma once

#include "Checks/CheckDispatcher.h"
#include "Checks/Checker.h"

#include <string>

// The suites of the Cyclops: what it is, what its Kyrell kit does, and how it feels.

int RunCyclopsChecks(const CheckRun& run);
int RunCyclopsKitChecks(const CheckRun& run);
int RunCyclopsFeelChecks(const CheckRun& run);

// Sections of the first one.
void CheckCyclopsWeapons(Checker& checker, const MechClass& cyclops);
void CheckCyclopsPilots(Checker& checker, const MechClass& cyclops);

/// " strideLength 5.020 (design 5.000)" for every number that isn't the design's.
std::string DesignDifferences(const MechClass& actual, const MechClass& design);
