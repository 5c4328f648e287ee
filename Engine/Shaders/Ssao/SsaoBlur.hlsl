// Neighbouring pixels each looked into other directions: their mean on the same surface is the whole result.

#include "../Frame.hlsli"

cbuffer Pass : register(b2) {
    uint IsBlurred;
    uint3 Unused;
};
Texture2D<float2> Raw : register(t0);
RWTexture2D<float2> Result : register(u0);

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OcclusionSize)) return;
    const float2 here = Raw.Load(int3(thread.xy, 0));
    if (IsBlurred == 0 || here.y <= 0) {
        Result[thread.xy] = here;
        return;
    }
    const int2 last = int2(OcclusionSize) - 1;
    const float sharpness = 1 / (here.y * 0.03);
    float sum = 0, weights = 0;
    [unroll] for (int y = -2; y < 2; ++y) {
        [unroll] for (int x = -2; x < 2; ++x) {
            const float2 other = Raw.Load(int3(clamp(int2(thread.xy) + int2(x, y), 0, last), 0));
            const float weight = saturate(1 - abs(other.y - here.y) * sharpness) + 1e-4;
            sum += other.x * weight;
            weights += weight;
        }
    }
    Result[thread.xy] = float2(sum / weights, here.y);
}
