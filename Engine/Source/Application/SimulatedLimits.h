#pragma once

#include "Core/HardwareProfile.h"

namespace Engine {

/// The weaker machine that the command line pretends: "--feature-level=12_1", "--no-raytracing",
/// "--vram-budget-mb=4096", "--cpu-cores=4".
SimulatedLimits ReadSimulatedLimits();

} // namespace Engine
