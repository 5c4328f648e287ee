// Writes the table of graded colours: temperature, contrast, saturation.

#include "../Frame.hlsli"
#include "Grading.hlsli"

RWTexture2D<float4> Table : register(u0);

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    const float3 folded = float3(thread.x & 31, thread.y, thread.x >> 5) / 31;
    float3 color = UnfoldColor(folded);
    const float light = Luminance(color);

    // Warmer or colder at the same brightness.
    float3 tinted = color * float3(1 + 0.25 * Temperature, 1 + 0.04 * Temperature, 1 - 0.3 * Temperature);
    tinted *= light / max(1e-5, Luminance(tinted));
    color = light > 1e-5 ? tinted : color;

    // Contrast turns around a middle grey.
    color *= pow(max(light, 1e-5) / 0.18, Contrast - 1);
    color = max(0, lerp(Luminance(color).xxx, color, Saturation));
    Table[thread.xy] = float4(FoldColor(color), 1);
}
