// Halves the six faces of a captured cube.

#include "../Frame.hlsli"

cbuffer Pass : register(b2) {
    uint Size;
    uint3 Unused;
};
Texture2DArray<float4> Finer : register(t0);
RWTexture2DArray<float4> Result : register(u0);

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(thread.xy >= Size)) return;
    const int4 at = int4(thread.xy * 2, thread.z, 0);
    Result[thread] = 0.25 * (Finer.Load(at) + Finer.Load(at + int4(1, 0, 0, 0)) + Finer.Load(at + int4(0, 1, 0, 0)) +
                             Finer.Load(at + int4(1, 1, 0, 0)));
}
