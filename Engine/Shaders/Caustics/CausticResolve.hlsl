// Adds the light that came through glass to that of the surfaces it fell on, and empties the notes for the next frame.

#include "../Frame.hlsli"

RWByteAddressBuffer Landed : register(u0);
RWTexture2D<float4> Irradiance : register(u1);

static const float kFixedPoint = 1024;

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= RenderSize)) return;
    const uint at = (thread.y * uint(RenderSize.x) + thread.x) * 12;
    const uint3 landed = Landed.Load3(at);
    if (all(landed == 0)) return;
    Landed.Store3(at, uint3(0, 0, 0));
    const float4 light = Irradiance[thread.xy];
    Irradiance[thread.xy] = float4(min(light.rgb + float3(landed) / kFixedPoint, kMostLight), light.a);
}
