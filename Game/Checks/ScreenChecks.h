#pragma once

#include "Checks/CheckDispatcher.h"
#include "Checks/Checker.h"

// What the pilot sees through: cameras, hatch, lenses, feeds and screens. Each gives the number of failed checks.

int RunCameraDamageChecks(const CheckRun& run);
int RunHatchChecks(const CheckRun& run);
int RunLensChecks(const CheckRun& run);
int RunFeedsChecks(const CheckRun& run);
int RunCamerasChecks(const CheckRun& run);
int RunCockpitScreenChecks(const CheckRun& run);

// Sections of the cockpit's screens.
void CheckWarningLamps(Checker& checker, const MechClass& mechClass);
void CheckControlDeflections(Checker& checker, const MechClass& mechClass);

// AI pilots in the same cockpits.
void CheckEnemySight(Checker& checks, const MechClass& heavy, const MechClass& medium);
void CheckOpenHatch(Checker& checks, const MechClass& cyclops);
void CheckBlindedPilots(Checker& checks, const MechClass& cyclops);
void CheckHatchAim(Checker& checks, const MechClass& cyclops);
