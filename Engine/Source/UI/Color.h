#pragma once

namespace Engine {

/// Red, green, blue and alpha, each from 0 to 1.
struct Color {
    float R = 1, G = 1, B = 1, A = 1;

    Color WithAlpha(float factor) const { return {R, G, B, A * factor}; }
    bool operator==(const Color&) const = default;
};

} // namespace Engine
