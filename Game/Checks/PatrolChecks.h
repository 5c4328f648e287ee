#pragma once

#include "Checks/CheckDispatcher.h"
#include "Checks/Checker.h"

#include "View/GreyboxPart.h"

struct WeaponDef;

// The suites of the two named designs that came after the standard classes.

int RunParagonChecks(const CheckRun& run);
int RunWardenChecks(const CheckRun& run);

/// The highest point of a drawn body.
float TopOf(const GreyboxParts& parts);

// WardenWeaponChecks.cpp: sections of the Warden's suite.
void CheckRevolver(Checker& checker, const MechClass& warden, const MechClass& medium, const WeaponDef& revolver,
                   const WeaponDef& cannon);
void CheckStunBaton(Checker& checker, const MechClass& warden, const MechClass& medium, const WeaponDef& baton);
