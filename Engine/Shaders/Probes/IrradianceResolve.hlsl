// Writes a volume's probes into the texture that surfaces read: a part of its width for each axis.

#include "IrradianceProbe.hlsli"

cbuffer Pass : register(b2) {
    uint FirstProbe;
    uint3 Counts;
};
ByteAddressBuffer Probes : register(t0);
RWTexture3D<float4> Result : register(u0);

[numthreads(64, 1, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (thread.x >= Counts.x * Counts.y * Counts.z) return;
    const uint3 cell = uint3(thread.x % Counts.x, thread.x / Counts.x % Counts.y, thread.x / (Counts.x * Counts.y));
    for (uint axis = 0; axis < 6; ++axis) {
        const float4 light = UnpackLight(Probes.Load2((FirstProbe + thread.x) * kProbeBytes + axis * 8));
        // Weighted by its trust, so that buried probes take no part in the mean of their neighbours.
        Result[cell + uint3(axis * Counts.x, 0, 0)] = float4(light.rgb * light.a, light.a);
    }
}
