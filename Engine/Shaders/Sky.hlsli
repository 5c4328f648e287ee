#ifndef SKY_HLSLI
#define SKY_HLSLI

// The sky: its gradient, clouds, the glow around the sun, and the haze before distant things. The light that it sends
// down and the ground sends back is here too, so that surfaces and sky always agree.

#include "Frame.hlsli"

// The sky's light from a direction above the horizon, without the sun's disc.
float3 SkyLightAbove(float3 direction) {
    const float down = 1 - saturate(direction.y), horizon = down * down * down;
    const float sunSide = Square(saturate(dot(direction.xz, SunDirection.xz) * SunSide + 0.5));
    const float glow = Square(Square(Square(saturate(dot(direction, SunDirection)))));
    return lerp(SkyTop, lerp(SkyRim, SkyGlowingRim, sunSide), horizon) + SkyGlow * glow;
}

// What surfaces mirror: below the horizon lies the ground, as far as anyone can see it.
float3 SkyLight(float3 direction) {
    return lerp(SkyLightAbove(direction), LightFromBelow, saturate(-direction.y * 6));
}

// Light from everywhere: the sky above, the ground below.
float3 AmbientLight(float3 normal) { return lerp(LightFromBelow, LightFromAbove, normal.y * 0.5 + 0.5); }

// The share of that light which comes from one direction.
float3 AmbientFrom(float3 direction) {
    return lerp(LightFromBelow, LightFromAbove, saturate(direction.y * 8 + 0.5));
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
    float veil = 0;
    if (direction.y > 0) {
        // A closed sky is unevenly thick; in fine weather heaps of cloud drift by. The horizon is left to the haze.
        float2 place = direction.xz / (direction.y + 0.16) * float2(1.25, 1.6) + Time * 0.003;
        const float large = SmoothNoise(place);
        place += 0.22 * float2(large, -large);
        const float middle = SmoothNoise(place * 2.7 + 7);
        const float clouds =
            0.46 * large + 0.3 * middle + 0.21 * SmoothNoise(place.yx * 6.7) + 0.15 * SmoothNoise(place * 17.3);
        const float high = saturate(direction.y * 5 - 0.15);
        sky *= 1 + 0.25 * clouds * high * ClosedSky;
        if (ClosedSky < 1) {
            // They shine where they are thin and on their side towards the sun; below, their thick middles are grey.
            const float cover = saturate(4 * clouds - 0.45);
            veil = cover * cover * (3 - 2 * cover) * high * (1 - ClosedSky) * 0.92;
            const float behind = SmoothNoise((place + 0.13 * SunDirection.xz) * 2.7 + 7) - middle;
            const float3 lit = LightFromAbove * 1.05 + SunColor * (SunStrength * 0.5);
            sky = lerp(sky, lit * saturate(1.02 - 0.75 * saturate(1.5 * clouds - 0.2) - 0.35 * behind), veil);
        }
    }
    const float disc = saturate((dot(direction, SunDirection) - SunDiscEdge) / max(1e-7, (1 - SunDiscEdge) * 0.25));
    const float open = (1 - ClosedSky) * (1 - veil);
    sky += SunColor * (SunIntensity * 40 * disc * open);
    if (NightFactor > 0) sky += Stars(direction) * (NightFactor * open);
    return sky;
}

// Air between the eye and a point: distant things take on the colour of the sky behind them.
float3 ApplyHaze(float3 color, float3 direction, float distance) {
    const float thickness = distance * FogDensity * 0.12;
    const float amount = 1 - exp(-thickness * sqrt(thickness));
    return lerp(color, SkyLightAbove(float3(direction.x, max(direction.y, 0), direction.z)), amount);
}

#endif
