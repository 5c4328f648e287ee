#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

// What a pilot sees of his reactor's trips and starts. The last sections of the reactor's suite.

void CheckReactorLighting(Checker& checker, const MechClass& medium);
void CheckStartupStyles(Checker& checker);
void CheckHeldDarkStart(Checker& checker, const MechClass& medium);
