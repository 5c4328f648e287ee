/*
 * Ties each camera number open to the player to its field in the options, its field in the tuning
 * and its range. ApplyCameraOptions walks the table, so a new row is all it needs.
 */
#pragma once

#include "Controls/CameraTuning.h"
#include "Controls/GameSettings.h"

/// One camera number that the player may set over the tuning's own.
struct CameraOverride {
    const char* Key;
    // Empty leaves the tuning's number as it is.
    std::optional<float> CameraOptions::*Option;
    float CameraTuning::*Target;
    // Both inclusive, in the target's unit. Min mustn't exceed Max, which std::clamp requires.
    float Min, Max;
};
inline constexpr CameraOverride kCameraOverrides[] = {
    {"chaseFov", &CameraOptions::ChaseFov, &CameraTuning::Fov, 50, 100},
    {"cockpitFov", &CameraOptions::CockpitFov, &CameraTuning::CockpitFov, 60, 110},
    {"distance", &CameraOptions::Distance, &CameraTuning::Distance, 8, 40},
    {"height", &CameraOptions::Height, &CameraTuning::Height, 2, 15},
    {"headForward", &CameraOptions::HeadForward, &CameraTuning::CockpitHeadForward, -0.3f, 0.3f},
    {"headUp", &CameraOptions::HeadUp, &CameraTuning::CockpitHeadUp, -0.2f, 0.2f},
    {"lookCone", &CameraOptions::LookCone, &CameraTuning::CockpitLookCone, 10, 90},
    {"lookYaw", &CameraOptions::LookYaw, &CameraTuning::CockpitLookYaw, 60, 150},
    {"lookUp", &CameraOptions::LookUp, &CameraTuning::CockpitLookUp, 20, 80},
    {"lookDown", &CameraOptions::LookDown, &CameraTuning::CockpitLookDown, 30, 85},
};
