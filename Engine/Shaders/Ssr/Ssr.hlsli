#ifndef SSR_HLSLI
#define SSR_HLSLI

// What the passes of the screen-space reflections agree on.

#include "../Frame.hlsli"

static const uint kSsrHasHistory = 1;
static const uint kSsrGathers = 2; // over frames
static const uint kSsrJitters = 4; // rough surfaces send each ray another way
static const uint kSsrDebug = 8;

// The pixel of the scene that stands for one of the reflections' own.
int2 ScenePixel(uint2 pixel) { return min(int2(SsrMode == 2 ? pixel : pixel * 2), int2(RenderSize) - 1); }

// Whether a surface mirrors enough, and sharply enough, to be worth a ray. Damp soil does so only at a low angle.
bool IsMirror(float4 reflection) {
    return reflection.a <= SsrMaxRoughness && Luminance(reflection.rgb) > 0.018 + 0.07 * reflection.a;
}

// Distance along the view from a value of the depth buffer.
float ViewDistance(float depth) {
    const float near = SsrValues.x, far = SsrValues.y;
    return near * far / (depth * (far - near) + near);
}

#endif
