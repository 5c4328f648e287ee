// Keeps the lit scene for the next frame's reflections.

#include "Ssr.hlsli"

Texture2D<float4> Scene : register(t0);
RWTexture2D<float4> Result : register(u0);

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= SsrSize)) return;
    const float3 color = Scene.Load(int3(ScenePixel(thread.xy), 0)).rgb;
    // A lamp's white core would leave sparks wherever a single ray meets it.
    Result[thread.xy] = float4(color * min(1, 8 / max(1e-3, Luminance(color))), 1);
}
