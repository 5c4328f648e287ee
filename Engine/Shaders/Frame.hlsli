#ifndef FRAME_HLSLI
#define FRAME_HLSLI

#define FRAME_CONSTANTS cbuffer Frame : register(b0)
#include "FrameConstants.hlsli"

// About as bright as the sun's disc. The denoiser keeps squares of light in targets that end at 65504: beyond lies
// infinity, and a single such pixel spreads over the whole picture. Highlights on smooth surfaces would get there.
static const float kMostLight = 250;

// ---- Small tools ----

float Square(float x) { return x * x; }
float Luminance(float3 color) { return dot(color, float3(0.2126, 0.7152, 0.0722)); }

// The direction from the eye through a place of the picture (0..1, y downward), not normalised.
float3 ViewRay(float2 uv) {
    const float4 clip = float4(uv.x * 2 - 1, 1 - uv.y * 2, 0.5, 1);
    const float4 world = mul(clip, InverseViewProjection);
    return world.xyz / world.w - CameraPosition;
}

// Whether a pixel with a surface at that distance, 0 for the sky, lies in what BackdropLight shades.
bool IsBackdrop(float depth) { return depth <= 0 || depth > BackdropDistance; }

// A number 0..1 for a pixel that looks random beside its neighbours and changes from frame to frame.
float PixelNoise(float2 pixel, uint frame) {
    pixel += 5.588238 * float(frame & 63);
    return frac(52.9829189 * frac(0.06711056 * pixel.x + 0.00583715 * pixel.y));
}

float LatticeValue(uint x, uint y) {
    const uint mixed = x ^ y;
    return float(((mixed ^ mixed >> 15) * 0x2C1B3C6Du) >> 8);
}

// Smooth noise from -1 to 1 with a value of its own at every whole number.
float SmoothNoise(float2 place) {
    const float2 cell = floor(place), f = place - cell, s = f * f * (3 - 2 * f);
    const uint x = uint(int(cell.x)) * 0x9E3779B1u, y = uint(int(cell.y)) * 0x85EBCA77u;
    const uint right = x + 0x9E3779B1u, above = y + 0x85EBCA77u;
    const float low = lerp(LatticeValue(x, y), LatticeValue(right, y), s.x);
    const float high = lerp(LatticeValue(x, above), LatticeValue(right, above), s.x);
    return lerp(low, high, s.y) / 8388608 - 1;
}

// The same noise, and behind it how steep it is along x and y.
float3 SlopingNoise(float2 place) {
    const float2 cell = floor(place), f = place - cell, s = f * f * (3 - 2 * f), rise = 6 * f * (1 - f);
    const uint x = uint(int(cell.x)) * 0x9E3779B1u, y = uint(int(cell.y)) * 0x85EBCA77u;
    const uint right = x + 0x9E3779B1u, above = y + 0x85EBCA77u;
    const float a = LatticeValue(x, y), b = LatticeValue(right, y), c = LatticeValue(x, above);
    const float across = b - a, up = c - a, twist = LatticeValue(right, above) - c - across;
    return float3(a + across * s.x + (up + twist * s.x) * s.y, rise.x * (across + twist * s.y),
                  rise.y * (up + twist * s.x)) /
               8388608 -
           float3(1, 0, 0);
}

#endif
