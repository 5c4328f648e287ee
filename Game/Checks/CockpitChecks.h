#pragma once

#include "Checks/CheckDispatcher.h"

// The suites of the cockpit: the cabin, the view out of it, the pilot, his hands and what they hold.

/// Which cockpit every class has, the monitor cockpit's cabin, and the view that looks out of it.
int RunCockpitChecks(const CheckRun& run);
/// Every class's cockpit file, and where its pilot sits and dies.
int RunCockpitFileChecks(const CheckRun& run);
/// The seated pilot and the head that carries the view.
int RunPilotChecks(const CheckRun& run);
/// Grips, their buttons, and what every control profile does with them.
int RunGripsChecks(const CheckRun& run);
/// The consoles' controls and the hands that work them.
int RunCockpitActionsChecks(const CheckRun& run);
