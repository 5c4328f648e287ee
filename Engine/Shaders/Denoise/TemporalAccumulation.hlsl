// Averages noisy light with that of earlier frames, where the same surface was visible, and finds what is still noisy.

#include "Noise.hlsli"

cbuffer Pass : register(b2) {
    uint Reset;
    uint3 Unused;
};
Texture2D<float4> Diffuse : register(t0);
Texture2D<float4> Mirrored : register(t1); // roughness in w
Texture2D<float4> Motion : register(t2);
Texture2D<float4> NormalDepth : register(t3);
Texture2D<float4> PreviousNormalDepth : register(t4);
Texture2D<float4> DiffuseHistory : register(t5); // number of frames in w
Texture2D<float2> DiffuseNoiseHistory : register(t6);
Texture2D<float4> MirroredHistory : register(t7);
Texture2D<float2> MirroredNoiseHistory : register(t8);
RWTexture2D<float4> DiffuseResult : register(u0);
RWTexture2D<float2> DiffuseNoise : register(u1); // the luminance's variance, and the noise that is worth a filter
RWTexture2D<float4> MirroredResult : register(u2);
RWTexture2D<float2> MirroredNoise : register(u3);
RWTexture2D<uint> NoisyTiles : register(u4);

static const float kDiffuseFrames = 24, kMirroredFrames = 12;

// Whether last frame's pixel shows the same surface.
bool IsSameSurface(int2 at, float4 here) {
    if (any(at < 0) || any(at >= int2(PreviousRenderSize))) return false;
    const float4 there = PreviousNormalDepth.Load(int3(at, 0));
    return there.w > 0 && abs(there.w - here.w) < 0.1 * here.w + 0.05 && dot(there.xyz, here.xyz) > 0.85;
}

// The sums of three neighbours' luminance, and of its square.
float2 ReadRow(int x, int y) {
    float2 sums = 0;
    [unroll] for (int side = -1; side <= 1; ++side) {
        const int2 at = clamp(int2(x + side, y), 0, int2(RenderSize) - 1);
        const float light = Luminance(Diffuse.Load(int3(at, 0)).rgb);
        sums += float2(light, light * light);
    }
    return sums;
}

// Light that gathers over frames.
struct Gathered {
    float4 Mean; // number of frames in w
    float Variance;
};

void Gather(inout Gathered light, float3 now, float frames) {
    const float share = 1 / frames, change = Luminance(now) - Luminance(light.Mean.rgb);
    light.Mean = float4(lerp(light.Mean.rgb, now, share), frames);
    light.Variance = (1 - share) * (light.Variance + share * change * change);
}

// Says whether the pixel is worth a filter.
bool Accumulate(int2 pixel, float2 around) {
    const int3 at = int3(pixel, 0);
    const float4 surface = NormalDepth.Load(at);
    Gathered light = (Gathered)0, shine = (Gathered)0;
    float lightNoise = 0, shineNoise = 0;
    if (surface.w > 0) {
        const float2 place = (float2(pixel) + 0.5) * InverseRenderSize - Motion.Load(at).xy;
        const int2 before = int2(floor(place * PreviousRenderSize));
        const float deviation = sqrt(max(0, around.y - around.x * around.x));
        if (Reset == 0 && IsSameSurface(before, surface)) {
            light.Mean = DiffuseHistory.Load(int3(before, 0));
            light.Variance = DiffuseNoiseHistory.Load(int3(before, 0)).x;
            shine.Mean = MirroredHistory.Load(int3(before, 0));
            shine.Variance = MirroredNoiseHistory.Load(int3(before, 0)).x;
            // Where the light has changed since then, as where a shadow moves, the pixels around say so together,
            // however noisy each is.
            if (abs(around.x - Luminance(light.Mean.rgb)) > 1.5 * deviation + 0.05 * around.x + 1e-5)
                light.Mean.w = min(light.Mean.w, 1);
        }
        const float4 mirrored = Mirrored.Load(at);
        Gather(light, Diffuse.Load(at).rgb, min(light.Mean.w + 1, kDiffuseFrames));
        // A sharp mirror image moves with the eye, not with the surface: it may not lag.
        Gather(shine, mirrored.rgb, min(shine.Mean.w + 1, max(1, kMirroredFrames * saturate(mirrored.w * 3))));

        // The first frames of a pixel don't tell yet how noisy it is: its neighbours do.
        lightNoise = (light.Mean.w > 3 ? sqrt(light.Variance) : deviation) * rsqrt(light.Mean.w);
        // Nor may it be blurred.
        shineNoise = sqrt(shine.Variance / shine.Mean.w) * saturate(mirrored.w * 2);
        const float visible = VisibleNoise(light.Mean.rgb, shine.Mean.rgb);
        if (lightNoise < visible) lightNoise = 0;
        if (shineNoise < visible) shineNoise = 0;
    }
    DiffuseResult[pixel] = light.Mean;
    DiffuseNoise[pixel] = float2(light.Variance, lightNoise);
    MirroredResult[pixel] = shine.Mean;
    MirroredNoise[pixel] = float2(shine.Variance, shineNoise);
    return lightNoise + shineNoise > 0;
}

[numthreads(8, 1, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (float(thread.x) >= RenderSize.x) return;
    const int x = int(thread.x), first = int(thread.y) * kRows, last = min(first + kRows, int(RenderSize.y));
    float2 above = ReadRow(x, first - 1), here = ReadRow(x, first);
    bool isNoisy = false;
    for (int y = first; y < last; ++y) {
        const float2 below = ReadRow(x, y + 1);
        if (Accumulate(int2(x, y), (above + here + below) / 9)) isNoisy = true;
        above = here;
        here = below;
    }
    if (!isNoisy) return;
    // All tiles that the filters look at from here.
    const uint2 from = uint2(max(int2(x, first) - kWidestStep, 0) / kNoiseTile);
    const uint2 to = uint2(int2(x, last - 1) + kWidestStep) / kNoiseTile;
    NoisyTiles[from] = NoiseStamp();
    NoisyTiles[to] = NoiseStamp();
    NoisyTiles[uint2(from.x, to.y)] = NoiseStamp();
    NoisyTiles[uint2(to.x, from.y)] = NoiseStamp();
}
