/*
 * Derives the lighting from one number, the elevation of the sun, which follows a sine over the
 * day. Smooth steps over that elevation blend the sky between night and day and between a low and
 * a high sun, and choose whether the sun or the moon lights the view.
 */
#include "Application/SunAndSky.h"

#include <algorithm>
#include <cmath>

namespace Engine {

namespace {

constexpr float kPi = 3.14159265f;
constexpr float kRadians = 0.017453292f;

/// 0 up to the first value, 1 from the second on, smooth between them.
float SmoothStep(float from, float to, float value) {
    const float x = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return (3 - 2 * x) * x * x;
}

// A unit vector with y up; azimuth 0 points along z and 90 along x.
DirectX::XMFLOAT3 Direction(float elevation, float azimuth) {
    const float e = elevation * kRadians, a = azimuth * kRadians;
    return {std::sin(a) * std::cos(e), std::sin(e), std::cos(a) * std::cos(e)};
}

DirectX::XMFLOAT3 Blend(const DirectX::XMFLOAT3& night, const DirectX::XMFLOAT3& day, float amount) {
    return {(day.x - night.x) * amount + night.x, (day.y - night.y) * amount + night.y,
            (day.z - night.z) * amount + night.z};
}

} // namespace

void ComputeSunAndSky(float hours, SceneView& view, const SkyConstants& constants) {
    // The second fmod brings negative hours into the day: -2 becomes 22.
    const float time = std::fmod(std::fmod(hours, 24.0f) + 24, 24.0f);
    // 0 at 6 and 18 hours, the maximum at 12, its negative at midnight.
    const float elevation = std::sin((time - 6) / 12 * kPi) * constants.MaximumElevation;
    const float azimuth = (time - 6) * 15 + 90;
    const float day = SmoothStep(-6, 8, elevation);
    const float low = 1 - SmoothStep(2, 20, elevation), high = 1 - low;

    // Both intensities are 0 at -4 degrees, so the light's direction can jump there unseen.
    if (elevation > -4) {
        view.SunDirection = Direction(elevation, azimuth);
        view.SunIntensity = SmoothStep(-4, 8, elevation) * constants.SunIntensity;
        view.SunColor = {1, 0.92f - 0.47f * low, 0.8f - 0.62f * low};
    } else {
        view.SunDirection = Direction(std::min(constants.MaximumElevation, -elevation), azimuth + 180);
        // The bounds fall, which SmoothStep allows: at -9 degrees it gives 0.5, from -14 down the
        // full moon intensity.
        view.SunIntensity = SmoothStep(-4, -14, elevation) * constants.MoonIntensity;
        view.SunColor = {0.55f, 0.65f, 1};
    }
    view.SkyColors = {
        Blend({0.002f, 0.003f, 0.01f}, {0.06f - 0.025f * high, 0.08f + 0.04f * high, 0.22f + 0.2f * high}, day),
        Blend({0.01f, 0.014f, 0.03f}, {0.95f - 0.45f * high, 0.45f + 0.21f * high, 0.2f + 0.66f * high}, day),
        Blend({0.25f, 0.3f, 0.55f}, {0.32f - 0.02f * high, 0.24f + 0.14f * high, 0.24f + 0.28f * high}, day),
        Blend({0.06f, 0.06f, 0.08f}, {0.12f - 0.02f * high, 0.08f + 0.01f * high, 0.06f + 0.02f * high}, day)};
    view.NightFactor = 1 - SmoothStep(-12, -2, elevation);
    view.Daylight = 0.94f * day + 0.06f;
}

} // namespace Engine
