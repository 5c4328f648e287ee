#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace Engine {

/// A sample between -1 and 1 as files of 16 bits keep it. Not-a-number is silence.
inline std::int16_t ToPcm16(float sample) {
    if (std::isnan(sample)) return 0;
    return static_cast<std::int16_t>(std::lround(std::clamp(sample, -1.0f, 1.0f) * 32767.0f));
}

} // namespace Engine
