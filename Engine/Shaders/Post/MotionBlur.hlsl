// Smears what moved during the frame along its way.

#include "Reprojection.hlsli"

Texture2D<float4> Image : register(t0);
Texture2D<float4> Motion : register(t1);
Texture2D<float4> NormalDepth : register(t2);
RWTexture2D<float4> Result : register(u0);

// Samples count by about how bright they come out in the end: else a lamp would whiten every pixel of its way that
// happens to meet it, and leave the ones between dark.
float4 Weighted(float3 color) { return float4(color, 1) / (1 + 3 * Luminance(color)); }

// What lies along the way of a pixel.
float4 Smear(float2 pixel, float2 way, float samples, float depth) {
    float4 sum = 0;
    for (float i = 0; i < samples; ++i) {
        const float2 at = pixel + way * ((i + 0.5) / samples - 0.5);
        if (any(at < 0) || any(at >= OutputSize)) continue;
        // Near things that stand still before a moving scene, such as a cockpit, stay out of it.
        const float there = NormalDepth.Load(int3(at * InverseOutputSize * RenderSize, 0)).w;
        if (there > 0 && (depth <= 0 || there < depth * 0.7)) continue;
        sum += Weighted(Image.Load(int3(at, 0)).rgb);
    }
    return sum;
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OutputSize)) return;
    const float2 pixel = float2(thread.xy) + 0.5, uv = pixel * InverseOutputSize;
    const int3 source = int3(uv * RenderSize, 0);
    const float depth = NormalDepth.Load(source).w;
    float2 moved = Motion.Load(source).xy;
    if (depth <= 0) moved = SkyMotion(uv);

    // In pixels of the picture, and at most a twenty-fifth of its height.
    float2 way = moved * OutputSize * MotionBlurStrength;
    const float distance = length(way), longest = OutputSize.y * 0.04;
    way *= min(1, longest / max(1e-4, distance));

    float4 color = Image.Load(int3(thread.xy, 0));
    if (distance >= 1) {
        // A sample every two pixels leaves no gaps, not even around a lamp.
        const float samples = max(2, ceil(min(distance, longest) * 0.5));
        const float4 sum = Smear(pixel, way, samples, depth) + Weighted(color.rgb);
        color.rgb = sum.rgb / sum.w;
    }
    Result[thread.xy] = color;
}
