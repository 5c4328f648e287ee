#pragma once

#include "Checks/CheckDispatcher.h"

// The suites of the control models and profiles. They work the game's own bindings and drive mechs in memory.

/// The pad's second layer of buttons in the cockpit, on every control profile.
int RunPadLayerChecks(const CheckRun& run);
/// The Classic profile, and its drive against a recording.
int RunControlsChecks(const CheckRun& run);
/// The code that unlocks the Classic controls, and what the unlock shows.
int RunClassicUnlockChecks(const CheckRun& run);
/// Both Kyrell schemes: walking, hops, boosts, jumps, and the way back to Classic.
int RunKyrellControlsChecks(const CheckRun& run);
