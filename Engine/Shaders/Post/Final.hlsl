// Turns the finished scene into the picture on the screen: sharpness, glow, exposure, grading, tone curve, encoding.

#include "../Frame.hlsli"
#include "../FullScreen.hlsli"
#include "Grading.hlsli"

cbuffer Pass : register(b2) {
    uint IsDebugView;
    uint HasUi;
    float SharpenAmount;
    uint Unused;
};
Texture2D<float4> Scene : register(t0);
Texture2D<float4> Bloom : register(t1);
Texture2D<float4> Exposure : register(t2);
Texture2D<float4> GradingTable : register(t3);
Texture2D<float4> Ui : register(t4);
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

float3 DecodeSrgb(float3 color) { return color * (color * (color * 0.305306011 + 0.682171111) + 0.012522878); }

// Raises the difference to the neighbours, but not past the brightest or darkest of them.
float3 Sharpen(int2 at, float3 color) {
    const int2 last = int2(OutputSize) - 1;
    const float left = Luminance(Scene.Load(int3(max(at.x - 1, 0), at.y, 0)).rgb);
    const float right = Luminance(Scene.Load(int3(min(at.x + 1, last.x), at.y, 0)).rgb);
    const float here = Luminance(color);
    // Rows are drawn in pairs: the derivative already tells one of the two pixels above and below.
    const bool isLower = at.y & 1;
    const float paired = here + (isLower ? -ddy_fine(here) : ddy_fine(here));
    const float outer = Luminance(Scene.Load(int3(at.x, clamp(at.y + (isLower ? 1 : -1), 0, last.y), 0)).rgb);
    const float least = min(here, min(min(left, right), min(paired, outer)));
    const float most = max(here, max(max(left, right), max(paired, outer)));
    const float sharper = here + (here - 0.25 * (left + right + paired + outer)) * SharpenAmount;
    return color * (clamp(sharper, least, most) / max(here, 1e-4));
}

float3 Grade(float3 color) {
    const float3 at = FoldColor(color) * 31;
    const float slice = floor(at.z);
    const float2 uv = float2((slice * 32 + at.x + 0.5) / 1024, (at.y + 0.5) / 32);
    const float3 low = GradingTable.SampleLevel(LinearClamp, uv, 0).rgb;
    const float3 high = GradingTable.SampleLevel(LinearClamp, uv + float2(slice < 31 ? 1.0 / 32 : 0, 0), 0).rgb;
    return UnfoldColor(lerp(low, high, at.z - slice));
}

// Lays the UI over linear light. Its colours come already multiplied by how much they cover.
float4 AddUi(float3 light, float2 pixel) {
    if (HasUi != 0) {
        const float4 ui = Ui.Load(int3(pixel, 0));
        light = light * (1 - ui.a) + DecodeSrgb(ui.rgb / max(ui.a, 1e-4)) * ui.a * PaperWhite;
    }
    return float4(light, 1);
}

float4 PSMain(FullScreenOutput input) : SV_Target0 {
    const float2 pixel = input.Position.xy, uv = pixel * InverseOutputSize;
    if (IsDebugView != 0) {
        const float3 shown = saturate(Scene.Load(int3(uv * RenderSize, 0)).rgb);
        if (PostFlags & kPostHdr) return AddUi(shown * PaperWhite, pixel);
        return float4(EncodeSrgb(shown), 1);
    }

    // The last row can lack its partner: it stands in for it.
    const int2 at = min(int2(pixel), int2(OutputSize) - 1);
    float3 color = Scene.Load(int3(at, 0)).rgb;
    if (SharpenAmount > 0) color = Sharpen(at, color);
    if (PostFlags & kPostBloom) color += Bloom.SampleLevel(LinearClamp, uv, 0).rgb * BloomStrength;
    color *= Exposure.Load(int3(0, 0, 0)).x;
    if (PostFlags & kPostVignette) {
        const float2 fromCenter = uv - 0.5;
        color *= 1 - VignetteStrength * Square(saturate(dot(fromCenter, fromCenter) * 2));
    }
    // At its neutral values the table changes nothing.
    if ((PostFlags & kPostColorGrading) && (Saturation != 1 || Contrast != 1 || Temperature != 0)) color = Grade(color);
    if (PostFlags & kPostFilmGrain) {
        const float grain = PixelNoise(pixel, FrameNumber) - 0.5;
        color *= 1 + grain * FilmGrainStrength * 4 / (1 + Luminance(color) * 4);
    }

    if (PostFlags & kPostHdr) {
        // Linear light, 1 being 80 nits: up to paper white as it is, then gently towards the display's peak, unless the
        // display does that itself.
        float3 light = color * PaperWhite;
        if (!(PostFlags & kPostHdrLinear)) {
            const float3 room = max(1e-3, PeakBrightness - PaperWhite), above = max(0, light - PaperWhite);
            light = min(light, PaperWhite) + above * room / (above + room);
        }
        return AddUi(light, pixel);
    }
    return float4(EncodeSrgb(ToneMap(color)), 1);
}
