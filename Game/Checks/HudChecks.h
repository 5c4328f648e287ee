#pragma once

#include "Checks/CheckDispatcher.h"

/// The mech HUD: whom the lock takes, how long marks of hits stay, what the weapons say, and where the panels stand.
int RunHudChecks(const CheckRun& run);
