// Smears what moved during the frame along its way.

#include "Reprojection.hlsli"

Texture2D<float4> Image : register(t0);
Texture2D<float4> Motion : register(t1);
Texture2D<float4> NormalDepth : register(t2);
RWTexture2D<float4> Result : register(u0);

static const float kMostSamples = 6;

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OutputSize)) return;
    const float2 uv = (float2(thread.xy) + 0.5) * InverseOutputSize;
    const int3 source = int3(uv * RenderSize, 0);
    const float depth = NormalDepth.Load(source).w;
    const float2 moved = depth > 0 ? Motion.Load(source).xy : SkyMotion(uv);
    const float4 color = Image.Load(int3(thread.xy, 0));

    // In pixels of the picture, and at most a twenty-fifth of its height.
    float2 way = moved * OutputSize * MotionBlurStrength;
    const float distance = length(way), longest = OutputSize.y * 0.04;
    if (distance < 1) {
        Result[thread.xy] = color;
        return;
    }
    way *= min(1, longest / distance);
    // A sample every two pixels; only where they lie farther apart must noise fill the gaps.
    const float spaces = min(distance, longest) * 0.5, samples = clamp(ceil(spaces), 2, kMostSamples);
    const float start = (PixelNoise(float2(thread.xy), FrameNumber) - 0.5) * saturate(spaces / kMostSamples - 1);
    float4 sum = float4(color.rgb, 1);
    for (float i = 0; i < samples; ++i) {
        const float2 at = float2(thread.xy) + 0.5 + way * ((i + 0.5 + start) / samples - 0.5);
        if (any(at < 0) || any(at >= OutputSize)) continue;
        // Near things that stand still before a moving scene, such as a cockpit, stay out of it.
        const float there = NormalDepth.Load(int3(at * InverseOutputSize * RenderSize, 0)).w;
        const float weight = there > 0 && (depth <= 0 || there < depth * 0.7) ? 0 : 1;
        sum += float4(Image.Load(int3(at, 0)).rgb * weight, weight);
    }
    Result[thread.xy] = float4(sum.rgb / sum.w, color.a);
}
