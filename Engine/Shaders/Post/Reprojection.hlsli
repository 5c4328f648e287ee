#ifndef REPROJECTION_HLSLI
#define REPROJECTION_HLSLI

// Where things were in the last frame's picture.

#include "../Frame.hlsli"

// How far the sky moved: only the camera's turn counts.
float2 SkyMotion(float2 uv) {
    const float3 ray = ViewRay(uv + Jitter * InverseRenderSize);
    const float4 now = mul(float4(ray, 0), UnjitteredViewProjection);
    const float4 before = mul(float4(ray, 0), PreviousUnjitteredViewProjection);
    return before.w > 0 ? (now.xy / now.w - before.xy / before.w) * float2(0.5, -0.5) : 0;
}

#endif
