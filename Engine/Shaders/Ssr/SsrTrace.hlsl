// Follows the mirrored ray of each pixel across the picture until it goes behind a surface, and takes that place's
// colour from the last frame. Premultiplied: the fourth channel says how sure the pixel is, -1 that it wasn't its turn.

#include "Ssr.hlsli"

Texture2D<float> Depth : register(t0);
Texture2D<float> Pyramid : register(t1);
Texture2D<float4> NormalDepth : register(t2);
Texture2D<float4> Reflection : register(t3);
Texture2D<float4> Motion : register(t4);
Texture2D<float4> Color : register(t5);
RWTexture2D<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

// A point of a ray in the picture: texels of the pyramid's first level, and the depth that the buffer would hold.
float3 ToPicture(float4 clip) {
    const float3 ndc = clip.xyz / clip.w;
    return float3(float2(ndc.x * 0.5 + 0.5, 0.5 - ndc.y * 0.5) * RenderSize * 0.5, ndc.z);
}

// The last frame's colour of what a pixel shows now, fading towards the picture's edge: beyond it nothing is known.
float4 ColorAt(int2 pixel, float2 uv) {
    const float2 before = uv - Motion.Load(int3(pixel, 0)).xy;
    const float2 inside = min(min(uv, 1 - uv), min(before, 1 - before));
    const float known = saturate(min(inside.x, inside.y) * 12);
    if (known <= 0) return 0;
    const float3 color = Color.SampleLevel(LinearClamp, before * SsrHistorySize / SsrAllocatedSize, 0).rgb;
    return float4(color, 1) * known;
}

float4 Trace(float3 origin, float3 direction, float distance) {
    // As far as the ray stays before the eye.
    const float approach = -dot(direction, CameraForward);
    const float reach = approach > 0 ? min(1000, (distance - 2 * SsrValues.x) / approach) : 1000;
    const float3 start = ToPicture(mul(float4(origin, 1), ViewProjection));
    const float3 step = ToPicture(mul(float4(origin + direction * reach, 1), ViewProjection)) - start;
    const float2 size = RenderSize * 0.5, inverse = 1 / (abs(step.xy) < 1e-4 ? 1e-4 : step.xy);
    const float2 edge = ((step.xy > 0 ? size : 0) - start.xy) * inverse;
    const float end = min(1, min(edge.x, edge.y));

    // Large cells where nothing is near, small ones where something may be hit.
    const float nudge = 0.01 / max(1e-4, max(abs(step.x), abs(step.y)));
    float t = 1.5 / max(1e-4, max(abs(step.x), abs(step.y)));
    uint level = 0;
    for (uint i = 0; i < SsrSteps && t < end; ++i) {
        const float3 place = start + step * t;
        const float cellSize = float(1u << level);
        const float2 cell = floor(place.xy / cellSize);
        const float2 leave = ((cell + (step.xy > 0 ? 1.0 : 0.0)) * cellSize - start.xy) * inverse;
        const float next = min(leave.x, leave.y) + nudge;
        const float nearest = Pyramid.Load(int3(cell, level));
        const float farthest = min(place.z, start.z + step.z * next);
        if (farthest > nearest) {
            t = next;
            level = min(level + 1, SsrPyramidLevels - 1);
        } else if (level > 0) {
            --level;
        } else {
            const int2 pixel = min(int2(place.xy * 2), int2(RenderSize) - 1);
            const float4 surface = NormalDepth.Load(int3(pixel, 0));
            const float behind = ViewDistance(farthest) - surface.w;
            if (surface.w > 0 && behind > -0.02 * surface.w && behind < SsrThickness * (1 + surface.w) &&
                dot(surface.xyz, direction) < 0)
                return ColorAt(pixel, place.xy / size) * saturate(4 - 4 * float(i) / float(SsrSteps));
            t = next;
        }
    }
    return 0;
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= SsrSize)) return;
    // While the filter gathers over frames, the rows take turns.
    if ((SsrFlags & kSsrGathers) && ((thread.y + FrameNumber) & 1)) {
        Result[thread.xy] = float4(0, 0, 0, -1);
        return;
    }
    const int2 pixel = ScenePixel(thread.xy);
    const float4 surface = NormalDepth.Load(int3(pixel, 0)), reflection = Reflection.Load(int3(pixel, 0));
    float4 found = 0;
    if ((SsrFlags & kSsrHasHistory) && surface.w > 0 && IsMirror(reflection)) {
        const float3 ray = ViewRay((float2(pixel) + 0.5) * InverseRenderSize);
        const float3 position = CameraPosition + ray * (surface.w / dot(ray, CameraForward));
        float3 direction = reflect(normalize(ray), surface.xyz);
        if (SsrFlags & kSsrJitters) {
            const float2 random = float2(PixelNoise(thread.xy, FrameNumber), PixelNoise(thread.yx + 31, FrameNumber));
            const float3 turn = float3(random - 0.5, frac(random.x * 7 + random.y * 3) - 0.5);
            direction = normalize(direction + turn * (Square(reflection.a) * 0.8));
        }
        if (dot(direction, surface.xyz) > 0.01) {
            // Rough surfaces mirror so little sharply that the probes serve them better.
            const float sharp = saturate((SsrMaxRoughness - reflection.a) / max(0.01, SsrMaxRoughness * 0.3));
            found = Trace(position + surface.xyz * (0.004 * surface.w), direction, surface.w) * sharp;
        }
    }
    Result[thread.xy] = found;
}
