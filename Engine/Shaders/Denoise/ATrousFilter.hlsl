// Blurs noisy light with neighbours STEP pixels apart that lie on the same surface.

#include "Noise.hlsli"

Texture2D<float4> Diffuse : register(t0); // behind the first filter with its noise in w
Texture2D<float4> NormalDepth : register(t1);
Texture2D<float2> DiffuseNoise : register(t2);
Texture2D<float4> Mirrored : register(t3);
Texture2D<float2> MirroredNoise : register(t4);
Texture2D<uint> NoisyTiles : register(t5);
RWTexture2D<float4> DiffuseResult : register(u0);
RWTexture2D<float4> MirroredResult : register(u1);

// A mean of light that grows by neighbours.
struct Blur {
    float3 Sum;
    float Weights, Squares;
    float Light, Scale; // neighbours may differ as far as the noise goes before they count as behind an edge
};

Blur BeginBlur(float4 light, float visible) {
    Blur blur;
    blur.Sum = light.rgb;
    blur.Weights = blur.Squares = 1;
    blur.Light = Luminance(light.rgb);
    blur.Scale = 1 / (4 * light.w + 2 * visible);
    return blur;
}

void Add(inout Blur blur, float3 light, float same, float distance) {
    const float weight = same * exp(-distance - abs(Luminance(light) - blur.Light) * blur.Scale);
    blur.Sum += light * weight;
    blur.Weights += weight;
    blur.Squares += weight * weight;
}

// The mean, and what it leaves of the noise.
float4 EndBlur(Blur blur, float noise, float visible) {
    const float left = noise * sqrt(blur.Squares) / blur.Weights;
    return float4(blur.Sum / blur.Weights, left > visible ? left : 0);
}

void BlurPixel(int2 pixel, inout float4 diffuse, inout float4 mirrored) {
    const float4 surface = NormalDepth.Load(int3(pixel, 0));
    const float visible = VisibleNoise(diffuse.rgb, mirrored.rgb);
    const float depthScale = 1 / (0.02 * surface.w * STEP + 0.01);
    const bool lightFlickers = diffuse.w > 0, shineFlickers = mirrored.w > 0;
    Blur light = BeginBlur(diffuse, visible), shine = BeginBlur(mirrored, visible);
    [unroll] for (int y = -1; y <= 1; ++y) {
        [unroll] for (int x = -1; x <= 1; ++x) {
            if (x == 0 && y == 0) continue;
            const int3 at = int3(clamp(pixel + int2(x, y) * STEP, 0, int2(RenderSize) - 1), 0);
            const float4 other = NormalDepth.Load(at);
            const float distance = abs(other.w - surface.w) * depthScale;
            const float facing = Square(Square(Square(saturate(dot(other.xyz, surface.xyz)))));
            const float same = Square(Square(facing)) * (x == 0 || y == 0 ? 0.5 : 0.25);
            if (lightFlickers) Add(light, Diffuse.Load(at).rgb, same, distance);
            if (shineFlickers) Add(shine, Mirrored.Load(at).rgb, same, distance);
        }
    }
    if (lightFlickers) diffuse = EndBlur(light, diffuse.w, visible);
    if (shineFlickers) mirrored = EndBlur(shine, mirrored.w, visible);
}

[numthreads(8, 1, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    const int x = int(thread.x), first = int(thread.y) * kRows, last = min(first + kRows, int(RenderSize.y));
    if (float(thread.x) >= RenderSize.x) return;
    // The first two filters write every pixel of both pairs of targets: from then on, calm tiles stay as they are.
    const bool isNoisy = NoisyTiles.Load(int3(int2(x, first) / kNoiseTile, 0)) == NoiseStamp();
    if (STEP > 2 && !isNoisy) return;
    for (int y = first; y < last; ++y) {
        const int3 at = int3(x, y, 0);
        float4 diffuse = Diffuse.Load(at), mirrored = Mirrored.Load(at);
        if (STEP == 1) {
            diffuse.w = DiffuseNoise.Load(at).y;
            mirrored.w = MirroredNoise.Load(at).y;
        }
        if (isNoisy && diffuse.w + mirrored.w > 0) BlurPixel(at.xy, diffuse, mirrored);
        DiffuseResult[at.xy] = diffuse;
        MirroredResult[at.xy] = mirrored;
    }
}
