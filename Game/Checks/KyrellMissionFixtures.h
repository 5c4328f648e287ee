#pragma once

#include "Checks/Checker.h"
#include "Checks/MechFixtures.h"

// The sections of the mission suite, in their order, each in a file of its own.

void CheckMissionSensors(Checker& checker);
void CheckSupportItems(Checker& checker);
void CheckMissionPlans(Checker& checker);
void CheckRoutes(Checker& checker);
void CheckMissionScores(Checker& checker);
void CheckSensingPilot(Checker& checker, const MechClass& medium);
