// The picture of a camera beside the main one, from light to the colours of the screen that shows it.

#include "../Frame.hlsli"

cbuffer Pass : register(b2) {
    uint Size; // height in the upper half, width in the lower
    float Scale;
    uint Mode;
    uint Unused;
};
Texture2D<float4> Picture : register(t0);
Texture2D<float4> Exposure : register(t1);
RWTexture2D<float4> Result : register(u0);

static const uint kMainExposure = 0, kBlank = 2;

float3 ToneMap(float3 color) {
    return saturate(color * (2.51 * color + 0.03) / (color * (2.43 * color + 0.59) + 0.14));
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (thread.x >= (Size & 0xFFFF) || thread.y >= Size >> 16) return;
    float3 color = float3(9, 10, 13) / 255;
    if (Mode != kBlank) {
        const float exposure = Mode == kMainExposure ? Scale * Exposure.Load(int3(0, 0, 0)).x : Scale;
        const float3 light = ToneMap(max(Picture.Load(int3(thread.xy, 0)).rgb, 0) * exposure);
        color = light <= 0.0031308 ? light * 12.92 : 1.055 * pow(light, 1 / 2.4) - 0.055;
    }
    Result[thread.xy] = float4(color, 1);
}
