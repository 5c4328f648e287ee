// One level of the depth pyramid in which reflected rays find their way: each texel keeps the nearest surface beneath
// it, so a ray that stays in front of it meets nothing there.

#include "../Frame.hlsli"

cbuffer Pass : register(b2) {
    uint Level; // 1 halves the depth buffer
    uint3 Unused;
};
Texture2D<float> Depth : register(t0);
RWTexture2D<float> Finer : register(u0);
RWTexture2D<float> Result : register(u1);

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    const uint2 finer = (uint2(RenderSize) + (1u << (Level - 1)) - 1) >> (Level - 1), size = (finer + 1) / 2;
    if (any(thread.xy >= size)) return;
    const uint2 first = thread.xy * 2, last = min(first + 1, finer - 1);
    float4 depths;
    if (Level == 1) {
        depths = float4(Depth.Load(int3(first, 0)), Depth.Load(int3(last.x, first.y, 0)),
                        Depth.Load(int3(first.x, last.y, 0)), Depth.Load(int3(last, 0)));
    } else {
        depths = float4(Finer[first], Finer[uint2(last.x, first.y)], Finer[uint2(first.x, last.y)], Finer[last]);
    }
    Result[thread.xy] = max(max(depths.x, depths.y), max(depths.z, depths.w));
}
