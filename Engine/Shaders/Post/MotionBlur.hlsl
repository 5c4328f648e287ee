// Smears what moved during the frame along its way.

#include "Reprojection.hlsli"

Texture2D<float4> Image : register(t0);
Texture2D<float4> Motion : register(t1);
Texture2D<float4> NormalDepth : register(t2);
RWTexture2D<float4> Result : register(u0);

static const float kMostSamples = 6;

// Samples count by about how bright they come out in the end: else a lamp would whiten every pixel of its way that
// happens to meet it, and leave the ones between dark.
float4 Weighted(float3 color) { return float4(color, 1) / (1 + 3 * Luminance(color)); }

// What lies along the way of a pixel, and the least and the most light on it.
float4 Smear(float2 pixel, float2 way, float samples, float start, float depth, out float2 range) {
    float4 sum = 0;
    range = float2(1e4, 0);
    for (float i = 0; i < samples; ++i) {
        const float2 at = pixel + way * ((i + 0.5 + start) / samples - 0.5);
        if (any(at < 0) || any(at >= OutputSize)) continue;
        // Near things that stand still before a moving scene, such as a cockpit, stay out of it.
        const float there = NormalDepth.Load(int3(at * InverseOutputSize * RenderSize, 0)).w;
        if (there > 0 && (depth <= 0 || there < depth * 0.7)) continue;
        const float3 color = Image.Load(int3(at, 0)).rgb;
        const float light = Luminance(color);
        range = float2(min(range.x, light), max(range.y, light));
        sum += Weighted(color);
    }
    return sum;
}

groupshared uint g_HasLamp;

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID, uint index : SV_GroupIndex) {
    if (index == 0) g_HasLamp = 0;
    GroupMemoryBarrierWithGroupSync();
    const bool inside = all(float2(thread.xy) < OutputSize);
    const float2 pixel = float2(thread.xy) + 0.5, uv = pixel * InverseOutputSize;
    const int3 source = int3(uv * RenderSize, 0);
    const float depth = NormalDepth.Load(source).w;
    const float2 moved = depth > 0 ? Motion.Load(source).xy : SkyMotion(uv);

    // In pixels of the picture, and at most a twenty-fifth of its height.
    float2 way = moved * OutputSize * MotionBlurStrength;
    const float distance = length(way), longest = OutputSize.y * 0.04;
    way *= min(1, longest / max(1e-4, distance));

    // A sample every two pixels; only where they lie farther apart must noise fill the gaps.
    const float spaces = min(distance, longest) * 0.5;
    float4 sum = 0;
    if (inside && distance >= 1) {
        const float start = (PixelNoise(float2(thread.xy), FrameNumber) - 0.5) * saturate(spaces / kMostSamples - 1);
        float2 range;
        sum = Smear(pixel, way, clamp(ceil(spaces), 2, kMostSamples), start, depth, range);
        if (range.y > max(0.15, 8 * range.x) && spaces > kMostSamples) g_HasLamp = 1;
    }
    GroupMemoryBarrierWithGroupSync();
    if (!inside) return;

    // Around a lamp the noise would show: there every gap is filled.
    if (g_HasLamp != 0 && spaces > kMostSamples) {
        float2 range;
        sum = Smear(pixel, way, ceil(spaces), 0, depth, range);
    }
    float4 color = Image.Load(int3(thread.xy, 0));
    if (distance >= 1) {
        sum += Weighted(color.rgb);
        color.rgb = sum.rgb / sum.w;
    }
    Result[thread.xy] = color;
}
