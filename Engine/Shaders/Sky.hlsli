#ifndef SKY_HLSLI
#define SKY_HLSLI

// The sky without clouds of its own: a gradient, the glow around the sun, and the haze before distant things.

#include "Frame.hlsli"

// The sky's light from a direction, without the sun's disc: what surfaces mirror.
float3 SkyLight(float3 direction) {
    const float up = saturate(direction.y);
    const float horizon = Square(Square(1 - up));
    float3 sky = lerp(SkyZenith, SkyHorizon, horizon);

    const float towards = saturate(dot(direction, SunDirection));
    sky += SunColor * (SunIntensity * 0.12 * Square(Square(Square(towards))));
    sky = lerp(sky, Luminance(sky).xxx, CloudCover * 0.8);

    // Below the horizon lies the ground, as far as anyone can see it.
    const float below = saturate(-direction.y * 6);
    return lerp(sky, GroundAmbient.rgb + SkyHorizon * 0.25, below);
}

// Light from everywhere: the sky above, the ground below.
float3 AmbientLight(float3 normal) {
    return lerp(GroundAmbient.rgb, SkyAmbient.rgb, normal.y * 0.5 + 0.5) * Daylight;
}

// The share of that light which comes from one direction.
float3 AmbientFrom(float3 direction) {
    return lerp(GroundAmbient.rgb, SkyAmbient.rgb, saturate(direction.y * 8 + 0.5)) * Daylight;
}

// Stars of a clear night: round points, few of them bright.
float3 Stars(float3 direction) {
    if (direction.y <= 0) return 0;
    const float3 cell = floor(direction * 180);
    const float chance = frac(sin(dot(cell, float3(12.9898, 78.233, 37.719))) * 43758.5453);
    const float distance = length(cross(direction, normalize(cell + 0.5))) * 180;
    return (Square(saturate((chance - 0.993) * 143)) * 0.2 * saturate(1 - distance * 2.5)).xxx;
}

// What the eye sees where nothing is in the way.
float3 SkyColor(float3 direction) {
    float3 sky = SkyLight(direction);
    const float edge = cos(0.5 * SunSize);
    const float disc = saturate((dot(direction, SunDirection) - edge) / max(1e-7, (1 - edge) * 0.25));
    sky += SunColor * (SunIntensity * 40 * disc * (1 - CloudCover));
    if (NightFactor > 0) sky += Stars(direction) * (NightFactor * (1 - CloudCover));
    return sky;
}

// Air between the eye and a point: distant things take on the colour of the sky behind them.
float3 ApplyHaze(float3 color, float3 direction, float distance) {
    const float amount = 1 - exp(-Square(distance * FogDensity * 0.12));
    const float3 flat = normalize(float3(direction.x, max(direction.y, 0.02), direction.z));
    return lerp(color, SkyLight(flat), amount);
}

#endif
