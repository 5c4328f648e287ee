// Gathers the reflections over frames: single rays come out noisy where surfaces are rough.

#include "Ssr.hlsli"

Texture2D<float4> Raw : register(t0);
Texture2D<float4> NormalDepth : register(t1);
Texture2D<float4> PreviousNormalDepth : register(t2);
Texture2D<float4> Reflection : register(t3);
Texture2D<float4> Motion : register(t4);
Texture2D<float4> History : register(t5);
RWTexture2D<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= SsrSize)) return;
    const int2 pixel = ScenePixel(thread.xy);
    const float4 reflection = Reflection.Load(int3(pixel, 0));
    const float depth = NormalDepth.Load(int3(pixel, 0)).w;
    if (depth <= 0 || !IsMirror(reflection)) {
        Result[thread.xy] = 0;
        return;
    }

    // Neighbours on the same surface share their rays.
    const int2 last = int2(SsrSize) - 1;
    float4 mean = 0, square = 0;
    float count = 0;
    [unroll] for (int y = -1; y <= 1; ++y) {
        [unroll] for (int x = -1; x <= 1; ++x) {
            const float4 color = Raw.Load(int3(clamp(int2(thread.xy) + int2(x, y), 0, last), 0));
            if (color.a < 0) continue;
            mean += color;
            square += color * color;
            count += 1;
        }
    }
    mean /= count;
    const float4 deviation = sqrt(max(0, square / count - mean * mean)), own = Raw.Load(int3(thread.xy, 0));
    float4 now = own.a < 0 ? mean : lerp(own, mean, saturate(reflection.a * 4));

    if (SsrFlags & kSsrGathers) {
        const float2 uv = (float2(pixel) + 0.5) * InverseRenderSize, before = uv - Motion.Load(int3(pixel, 0)).xy;
        if (all(before > 0) && all(before < 1)) {
            const float there = PreviousNormalDepth.Load(int3(before * PreviousRenderSize, 0)).w;
            if (abs(there - depth) < 0.1 * depth + 0.1) {
                const float4 known = History.SampleLevel(LinearClamp, before * SsrHistorySize / SsrAllocatedSize, 0);
                now = lerp(clamp(known, mean - deviation * 1.5, mean + deviation * 1.5), now, 0.12);
            }
        }
    }
    Result[thread.xy] = now;
}
