// Turns a probe's six captured faces into the light along the axes.

#include "../Sky.hlsli"
#include "CubeFace.hlsli"
#include "IrradianceProbe.hlsli"

cbuffer Pass : register(b2) {
    uint Capture;
    uint Probe;
    uint2 Unused;
};
Texture2D<float4> Faces : register(t0); // a probe a row, its faces side by side
RWByteAddressBuffer Probes : register(u0);

static const uint kSide = 16, kThreads = 64;

groupshared float4 g_Light[kThreads * 6]; // along each axis, and the weights
groupshared float2 g_Backs[kThreads];     // the share of backs, and of everything

[numthreads(64, 1, 1)]
void CSMain(uint thread : SV_GroupIndex) {
    float4 light[6] = {float4(0, 0, 0, 0), float4(0, 0, 0, 0), float4(0, 0, 0, 0),
                       float4(0, 0, 0, 0), float4(0, 0, 0, 0), float4(0, 0, 0, 0)};
    float2 backs = 0;
    for (uint i = thread; i < kSide * kSide * 6; i += kThreads) {
        const uint face = i / (kSide * kSide), x = i % kSide, y = i / kSide % kSide;
        const float2 place = (float2(x, y) + 0.5) * (2.0 / float(kSide)) - 1;
        const float squared = 1 + dot(place, place), weight = rsqrt(squared) / squared; // what it covers of the sphere
        const float3 direction = FaceDirection(face, place) * rsqrt(squared);
        const float4 seen = Faces.Load(int3(face * kSide + x, Capture * kSide + y, 0));
        const float3 color = seen.a == 0 ? AmbientFrom(direction) : seen.rgb;
        backs += float2(seen.a < 0 ? weight : 0, weight);
        if (seen.a < 0) continue;
        [unroll] for (uint axis = 0; axis < 6; ++axis) {
            const float received = weight * max(0, axis & 1 ? -direction[axis / 2] : direction[axis / 2]);
            light[axis] += float4(color, 1) * received;
        }
    }
    [unroll] for (uint a = 0; a < 6; ++a) g_Light[thread * 6 + a] = light[a];
    g_Backs[thread] = backs;
    GroupMemoryBarrierWithGroupSync();
    if (thread >= 6) return;

    float4 sum = 0;
    float2 share = 0;
    for (uint t = 0; t < kThreads; ++t) {
        sum += g_Light[t * 6 + thread];
        share += g_Backs[t];
    }
    // Some backs are seen through gaps; many mean that the probe is inside of something.
    const float trust = saturate(1.5 - 8 * share.x / share.y);
    Probes.Store2(Probe * kProbeBytes + thread * 8, PackLight(float4(sum.rgb / max(1e-4, sum.w), trust)));
}
