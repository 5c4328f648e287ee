// The glow around bright things: the picture halved again and again, then added up from the coarsest level.

#include "../Frame.hlsli"

cbuffer Pass : register(b2) {
    uint IsFirst;
    uint3 Unused;
};
Texture2D<float4> Source : register(t0);
Texture2D<float4> Level : register(t1);
RWTexture2D<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

// Only what is brighter than a lit wall glows, and a single bright pixel not much more than several. Light below zero
// or without end, as a map may have it, would spread as a black spot.
float3 Glowing(float3 color) {
    color = clamp(color, 0, 60000);
    const float light = Luminance(color);
    return color * (light * light / (1 + light * light) / (1 + 0.1 * light));
}

[numthreads(8, 8, 1)]
void CSDown(uint3 thread : SV_DispatchThreadID) {
    uint width, height, sourceWidth, sourceHeight;
    Result.GetDimensions(width, height);
    if (thread.x >= width || thread.y >= height) return;
    Source.GetDimensions(sourceWidth, sourceHeight);
    const float2 texel = 1 / float2(sourceWidth, sourceHeight);
    const float2 uv = (float2(thread.xy) + 0.5) / float2(width, height);
    if (IsFirst != 0) {
        // The largest level is the dearest, and four pixels in one sample are enough for it.
        Result[thread.xy] = float4(Glowing(Source.SampleLevel(LinearClamp, uv, 0).rgb), 1);
        return;
    }
    const float3 a = Source.SampleLevel(LinearClamp, uv + texel * float2(-1, -1), 0).rgb;
    const float3 b = Source.SampleLevel(LinearClamp, uv + texel * float2(1, -1), 0).rgb;
    const float3 c = Source.SampleLevel(LinearClamp, uv + texel * float2(-1, 1), 0).rgb;
    const float3 d = Source.SampleLevel(LinearClamp, uv + texel * float2(1, 1), 0).rgb;
    Result[thread.xy] = float4((a + b + c + d) * 0.25, 1);
}

[numthreads(8, 8, 1)]
void CSUp(uint3 thread : SV_DispatchThreadID) {
    uint width, height, sourceWidth, sourceHeight;
    Result.GetDimensions(width, height);
    if (thread.x >= width || thread.y >= height) return;
    Source.GetDimensions(sourceWidth, sourceHeight);
    const float2 texel = 0.75 / float2(sourceWidth, sourceHeight);
    const float2 uv = (float2(thread.xy) + 0.5) / float2(width, height);
    float3 sum = Source.SampleLevel(LinearClamp, uv + texel * float2(-1, -1), 0).rgb;
    sum += Source.SampleLevel(LinearClamp, uv + texel * float2(1, -1), 0).rgb;
    sum += Source.SampleLevel(LinearClamp, uv + texel * float2(-1, 1), 0).rgb;
    sum += Source.SampleLevel(LinearClamp, uv + texel * float2(1, 1), 0).rgb;
    Result[thread.xy] = float4(sum * 0.25 + Level.Load(int3(thread.xy, 0)).rgb, 1);
}
