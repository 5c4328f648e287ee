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

// The screen's curve by square roots, which are cheaper than a power and less than half a step of 8 bits off.
float3 EncodeSrgb(float3 color) {
    const float3 second = sqrt(color), fourth = sqrt(second), eighth = sqrt(fourth);
    return saturate(0.662002687 * second + 0.684122060 * fourth - 0.323583601 * eighth - 0.0225411470 * color);
}

float4 PSMain(FullScreenOutput input) : SV_Target0 {
    float3 color;
    if (all(AllocatedSize == OutputSize)) {
        color = Scene.Load(int3(input.Position.xy, 0)).rgb;
    } else {
        color = Scene.SampleLevel(LinearClamp, input.Position.xy * InverseOutputSize * AllocatedScale, 0).rgb;
    }
    if (IsDebugView != 0) return float4(EncodeSrgb(saturate(color)), 1);
    return float4(EncodeSrgb(ToneMap(color * exp2(ExposureValue) * 0.55)), 1);
}
