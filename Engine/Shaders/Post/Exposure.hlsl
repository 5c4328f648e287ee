// Measures how bright the picture is and lets the eye follow.
//
// The exposure's texel: the factor for the scene's light, the same in stops, the measured mean, and 1 once it has
// measured anything.

#include "../Frame.hlsli"

Texture2D<float4> Image : register(t0);
Texture2D<float4> NormalDepth : register(t1);
RWTexture2D<uint> Histogram : register(u0);
RWTexture2D<float4> Exposure : register(u1);

static const uint kSpacing = 4; // Every fourth pixel each way tells as much as all of them.
static const uint kSide = 16;   // pixels that a group counts each way
static const uint kBins = 64;
static const float kLowest = -12, kBinsPerStop = 3.2; // 20 stops in all
static const float kNeutral = 0.55;                   // the factor at 0 stops
static const float kNeutralMean = 0.28;               // the scene's mean that asks for it
static const float kAdaptation = 0.75;                // a dark place stays darker than a bright one
static const float kGlare = 0.4;                      // and salt or snow in the sun still dazzles
static const float kHighlights = -0.3;                // stops between the middle of the bright quarter and 1
static const float kNightStops = 0.6;                 // and a night darker still

groupshared uint g_Counts[kBins];

// Few threads that count many pixels each hardly ever have to wait for each other.
[numthreads(8, 1, 1)]
void CSHistogram(uint3 group : SV_GroupID, uint index : SV_GroupIndex) {
    uint bin;
    for (bin = index; bin < kBins; bin += 8) g_Counts[bin] = 0;
    GroupMemoryBarrierWithGroupSync();
    uint width, height;
    Image.GetDimensions(width, height);
    for (uint i = index; i < kSide * kSide; i += 8) {
        const uint2 at = (group.xy * kSide + uint2(i % kSide, i / kSide)) * kSpacing;
        if (at.x >= width || at.y >= height) continue;
        float light = max(1e-6, Luminance(Image.Load(int3(at, 0)).rgb));
        // The eye stays used to what is shaded, and isn't dazzled when it appears.
        [branch] if (BackdropLight < 1) {
            const float depth = NormalDepth.Load(int3(float2(at) * InverseOutputSize * RenderSize, 0)).w;
            if (IsBackdrop(depth)) light /= BackdropLight;
        }
        InterlockedAdd(g_Counts[uint(clamp((log2(light) - kLowest) * kBinsPerStop, 0, kBins - 1))], 1);
    }
    GroupMemoryBarrierWithGroupSync();
    for (bin = index; bin < kBins; bin += 8)
        if (g_Counts[bin] > 0) InterlockedAdd(Histogram[uint2(bin, 0)], g_Counts[bin]);
}

[numthreads(1, 1, 1)]
void CSAdapt() {
    uint total = 0;
    for (uint i = 0; i < kBins; ++i) total += Histogram[uint2(i, 0)];

    // The mean without the darkest tenth and the brightest twentieth: neither a cockpit's frame nor the sun decides.
    const float darkest = float(total) * 0.1, brightest = float(total) * 0.95;
    const float bright = float(total) * 0.75;
    float passed = 0, sum = 0, weight = 0, brightSum = 0, brightWeight = 0;
    for (uint bin = 0; bin < kBins; ++bin) {
        const float count = float(Histogram[uint2(bin, 0)]);
        const float counted = max(0, min(passed + count, brightest) - max(passed, darkest));
        const float stop = (float(bin) + 0.5) / kBinsPerStop + kLowest;
        sum += counted * stop;
        weight += counted;
        const float highlights = max(0, min(passed + count, brightest) - max(passed, bright));
        brightSum += highlights * stop;
        brightWeight += highlights;
        passed += count;
        Histogram[uint2(bin, 0)] = 0;
    }

    float4 exposure = Exposure[uint2(0, 0)];
    const bool isSound = exposure.x > 0 && exposure.x < 1e6 && exposure.w > 0;
    float stops = 0, mean = 0;
    if (PostFlags & kPostAutoExposure) {
        stops = isSound ? exposure.y : 0;
        if (weight > 0) {
            mean = sum / weight;
            const float missing = log2(kNeutralMean) - mean;
            // A dark cabin around a bright view must not bleach the view.
            const float room = kHighlights - brightSum / max(1, brightWeight);
            const float wanted =
                clamp(min((missing < 0 ? kGlare : kAdaptation) * missing, room) - kNightStops * NightFactor,
                      ExposureLimits.x, ExposureLimits.y);
            stops = isSound ? lerp(stops, wanted, 1 - exp(-DeltaTime * AdaptationSpeed)) : wanted;
        }
    }
    const float known = weight > 0 || (isSound && total > 0) ? 1 : 0;
    Exposure[uint2(0, 0)] = float4(kNeutral * exp2(stops + ExposureValue), stops, mean, known);
}
