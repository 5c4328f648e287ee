// Turns the finished scene into the picture on the screen: exposure, tone curve, encoding.

#include "../Frame.hlsli"
#include "../FullScreen.hlsli"

cbuffer Pass : register(b2) {
    uint IsDebugView;
    uint HasUi;
    float SharpenAmount;
    uint Unused;
};
Texture2D<float4> Scene : register(t0);
SamplerState LinearClamp : register(s1);

FullScreenOutput VSMain(uint vertex : SV_VertexID) { return FullScreenTriangle(vertex); }

// A film-like curve: straight in the middle, gentle towards white.
float3 ToneMap(float3 color) {
    return saturate(color * (2.51 * color + 0.03) / (color * (2.43 * color + 0.59) + 0.14));
}

float3 EncodeSrgb(float3 color) {
    return color < 0.0031308 ? color * 12.92 : 1.055 * pow(max(color, 0.0031308), 1 / 2.4) - 0.055;
}

float4 PSMain(FullScreenOutput input) : SV_Target0 {
    const float2 uv = input.Position.xy * InverseOutputSize * AllocatedScale;
    const float3 color = Scene.SampleLevel(LinearClamp, uv, 0).rgb;
    if (IsDebugView != 0) return float4(EncodeSrgb(saturate(color)), 1);
    return float4(EncodeSrgb(ToneMap(color * exp2(ExposureValue) * 0.8)), 1);
}
