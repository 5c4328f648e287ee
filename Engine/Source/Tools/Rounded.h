#pragma once

#include <cmath>

namespace Engine {

/// For numbers that people read in files: 16.701 instead of 16.701000213623047.
inline double Rounded(double value, int decimals = 3) {
    const double scale = std::pow(10.0, decimals);
    return std::round(value * scale) / scale;
}

} // namespace Engine
