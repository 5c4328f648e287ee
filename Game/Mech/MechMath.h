#pragma once

#include <algorithm>
#include <cmath>

// The angle and easing rules that the whole game shares. Headings are degrees: 0 faces +z, 90 faces +x.

inline constexpr float kRadiansPerDegree = 0.017453292f;
inline constexpr float kDegreesPerRadian = 57.295776f;

/// A horizontal vector.
struct GroundVector {
    float X = 0, Z = 0;

    bool IsZero() const { return X == 0 && Z == 0; }
    float Length() const { return std::hypot(X, Z); }
    float Dot(const GroundVector& other) const { return X * other.X + Z * other.Z; }
    GroundVector operator+(const GroundVector& other) const { return {X + other.X, Z + other.Z}; }
    GroundVector operator-(const GroundVector& other) const { return {X - other.X, Z - other.Z}; }
    GroundVector operator*(float factor) const { return {X * factor, Z * factor}; }
    GroundVector& operator+=(const GroundVector& other) { return *this = *this + other; }
    bool operator==(const GroundVector&) const = default;
};

/// The angle brought into -180..180.
inline float Wrap180(float degrees) {
    const float turned = std::fmod(degrees + 180.0f, 360.0f);
    return (turned < 0 ? turned + 360.0f : turned) - 180.0f;
}

/// The value held within the bounds. Unlike std::clamp it also copes with crossed bounds, which files may hold;
/// not-a-number stays one.
inline float Limit(float value, float low, float high) {
    return std::min(std::max(value, low), high);
}

/// The value moved toward the target by at most the step.
inline float MoveToward(float value, float target, float step) {
    return value < target ? std::min(value + step, target) : std::max(value - step, target);
}

/// Eases 0..1 in and out; values outside are clamped.
inline float SmoothStep(float share) {
    const float x = std::clamp(share, 0.0f, 1.0f);
    return (3.0f - 2.0f * x) * x * x;
}

/// The share of a gap that closes within dt for a time constant; a constant of 0 snaps.
inline float BlendShare(float dt, float seconds) {
    return seconds > 0 ? 1.0f - std::exp(-dt / seconds) : 1.0f;
}

inline GroundVector ForwardOf(float heading) {
    const float radians = heading * kRadiansPerDegree;
    return {std::sin(radians), std::cos(radians)};
}

inline GroundVector RightOf(float heading) {
    const float radians = heading * kRadiansPerDegree;
    return {std::cos(radians), -std::sin(radians)};
}
