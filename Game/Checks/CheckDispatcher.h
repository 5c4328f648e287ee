#pragma once

#include "Controls/CameraTuning.h"
#include "Mech/MechClass.h"

#include <span>

/// Runs every self-check suite of the game in its fixed order and gives the number of expectations that failed.
int RunAllChecks(std::span<const MechClass> classes, const CameraTuning& classicCamera, bool recordGolden);
