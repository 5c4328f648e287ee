#pragma once

#include "Checks/ControlReplay.h"

#include "Controls/ControlProfile.h"

#include <functional>
#include <span>

/// Gives the samples of a class's replay on the Classic controls.
using ClassicReplay = std::function<ControlsSamples(const MechClass&)>;

/// Writes the recording that later runs compare with, beside the Classic profile.
void RecordGolden(Checker& checker, const ControlProfile& classic, std::span<const MechClass> classes,
                  const ClassicReplay& replay);
/// Compares the recorded classes; without a recording that is only a warning.
void CompareGolden(Checker& checker, std::span<const MechClass> classes, const ClassicReplay& replay);
