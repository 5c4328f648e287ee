// Brings one frame to the picture's size, crisper than a plain stretch and without halos.

#include "../Frame.hlsli"

Texture2D<float4> Scene : register(t0);
RWTexture2D<float4> Result : register(u0);

// Weights of four pixels in a row for a place between the middle two.
float4 CubicWeights(float f) {
    const float f2 = f * f, f3 = f2 * f;
    return float4(-0.5 * f3 + f2 - 0.5 * f, 1.5 * f3 - 2.5 * f2 + 1, -1.5 * f3 + 2 * f2 + 0.5 * f, 0.5 * f3 - 0.5 * f2);
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OutputSize)) return;
    const float2 place = (float2(thread.xy) + 0.5) * InverseOutputSize * RenderSize - 0.5;
    const int2 first = int2(floor(place)), last = int2(RenderSize) - 1;
    const float2 f = place - floor(place);
    const float4 columns = CubicWeights(f.x), rows = CubicWeights(f.y);

    float3 sum = 0, least = 1e9, most = 0;
    [unroll] for (int y = 0; y < 4; ++y) {
        [unroll] for (int x = 0; x < 4; ++x) {
            const float3 color = Scene.Load(int3(clamp(first + int2(x - 1, y - 1), 0, last), 0)).rgb;
            sum += color * (columns[x] * rows[y]);
            if ((x == 1 || x == 2) && (y == 1 || y == 2)) {
                least = min(least, color);
                most = max(most, color);
            }
        }
    }
    Result[thread.xy] = float4(clamp(sum, least, most), 1);
}
