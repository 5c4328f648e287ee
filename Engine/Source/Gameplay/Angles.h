#pragma once

#include <algorithm>
#include <cmath>

namespace Engine {

/// The angle within -180..180.
inline float WrapDegrees(float degrees) {
    const float turned = std::fmod(degrees + 180.0f, 360.0f);
    return (turned < 0 ? turned + 360.0f : turned) - 180.0f;
}

/// The value moved towards the target by at most the step.
inline float Approach(float value, float target, float step) {
    return value < target ? std::min(value + step, target) : std::max(value - step, target);
}

} // namespace Engine
