#pragma once

#include "Checks/CockpitFixtures.h"

/// Works every control of the consoles once and watches the arm that does it.
void CheckConsoleReplay(Checker& checker, const Grip* grip);
