#pragma once

#include "Checks/CheckDispatcher.h"

/// Turrets, tanks and light vehicles: their data, their map, how they fight and how they end.
int RunUnitChecks(const CheckRun& run);
