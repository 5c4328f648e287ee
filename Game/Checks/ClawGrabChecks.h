#pragma once

#include "Checks/Checker.h"

#include "Mech/ClawGrab.h"
#include "Mech/MechClass.h"

/// The mech that grabs, and its claw.
struct GrabKit {
    const MechClass& Grabber;
    const GrabDef& Grab;
    const WeaponDef& Claw;
};

/// Reach, hold, crush, breaking free and throwing. Part of the Bulwark's suite.
void CheckClawGrab(Checker& checker, const GrabKit& kit, const MechClass& light, const MechClass& medium,
                   const MechClass& heavy);
/// What an enemy pilot does with the claw.
void CheckClawPilot(Checker& checker, const MechClass& bulwark, const MechClass& medium);
