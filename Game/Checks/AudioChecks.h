#pragma once

#include "Checks/CheckDispatcher.h"

/// Holds the sound bank, the choice of sounds and their loudness to what the game promises, without a sound device.
int RunAudioChecks(const CheckRun& run);
