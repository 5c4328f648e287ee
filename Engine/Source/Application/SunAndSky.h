#pragma once

#include "View/SceneView.h"

namespace Engine {

struct SkyConstants {
    float MaximumElevation = 60; ///< Of the sun at noon, in degrees.
    float SunIntensity = 1.6f, MoonIntensity = 0.12f;
};

/// Lights the view as at this hour of the day: the sun or the moon, and the sky's colours.
void ComputeSunAndSky(float hours, SceneView& view, const SkyConstants& constants = {});

} // namespace Engine
