// Blurs what lies before and behind the distance in focus, as a lens with this aperture does.

#include "../Frame.hlsli"

Texture2D<float4> Image : register(t0);
Texture2D<float4> NormalDepth : register(t1);
RWTexture2D<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

static const float kFocalLength = 0.05; // metres
static const float kSensorHeight = 0.024;
static const uint kSamples = 24;

float DepthAt(float2 uv) {
    const float depth = NormalDepth.Load(int3(clamp(uv, 0, 0.9999) * RenderSize, 0)).w;
    return depth > 0 ? depth : 10000;
}

// The radius of the blur disc of a depth, in pixels of the picture.
float BlurRadius(float depth, float focus) {
    const float disc = kFocalLength * kFocalLength / Aperture * abs(depth - focus) / (depth * max(0.01, focus - kFocalLength));
    return min(disc / kSensorHeight * 0.5, 0.015) * OutputSize.y;
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OutputSize)) return;
    const float2 uv = (float2(thread.xy) + 0.5) * InverseOutputSize;
    const float focus = max(0.2, FocusDistance > 0 ? FocusDistance : DepthAt(0.5));
    const float depth = DepthAt(uv), radius = BlurRadius(depth, focus);
    const float4 sharp = Image.Load(int3(thread.xy, 0));

    // Something out of focus nearby may spread over this pixel, so the search is as wide as the widest disc around.
    const float reach = max(radius, max(max(BlurRadius(DepthAt(uv + float2(0.01, 0)), focus), BlurRadius(DepthAt(uv - float2(0.01, 0)), focus)),
                                        max(BlurRadius(DepthAt(uv + float2(0, 0.015)), focus), BlurRadius(DepthAt(uv - float2(0, 0.015)), focus))));
    if (reach < 0.75) {
        Result[thread.xy] = sharp;
        return;
    }
    float4 sum = float4(sharp.rgb, 1);
    for (uint i = 0; i < kSamples; ++i) {
        const float distance = sqrt((float(i) + 0.5) / float(kSamples)) * reach, angle = float(i) * 2.39996323;
        const float2 at = uv + float2(cos(angle), sin(angle)) * distance * InverseOutputSize;
        const float there = DepthAt(at);
        // A sharp thing behind doesn't bleed over its surroundings, a blurred one before them does.
        const float spread = there > depth ? min(BlurRadius(there, focus), radius) : BlurRadius(there, focus);
        const float weight = saturate(spread - distance + 1);
        sum += float4(Image.SampleLevel(LinearClamp, at, 0).rgb * weight, weight);
    }
    Result[thread.xy] = float4(sum.rgb / sum.w, 1);
}
