// Blurs noisy light with neighbours STEP pixels apart that lie on the same surface.

#include "../Frame.hlsli"

Texture2D<float4> Diffuse : register(t0);
Texture2D<float4> NormalDepth : register(t1);
Texture2D<float2> DiffuseMoments : register(t2);
Texture2D<float4> Mirrored : register(t3);
Texture2D<float2> MirroredMoments : register(t4);
Texture2D<float4> Reflection : register(t5); // roughness in w
Texture2D<uint> GlossyTiles : register(t6);
RWTexture2D<float4> DiffuseResult : register(u0);
RWTexture2D<float4> MirroredResult : register(u1);

// How far a pixel's luminance, the mean of some frames, may be off.
float Noise(float2 moments, float frames) {
    return sqrt(max(0, moments.y - moments.x * moments.x) / max(1, frames));
}

[numthreads(16, 16, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= RenderSize)) return;
    const int3 at = int3(thread.xy, 0);
    const float4 surface = NormalDepth.Load(at);
    const float4 diffuse = Diffuse.Load(at), mirrored = Mirrored.Load(at);
    const float2 moments = DiffuseMoments.Load(at);
    // The first frames of a pixel don't tell yet how noisy it is.
    const float lightNoise = diffuse.w > 3 ? Noise(moments, diffuse.w) : 0.5 * moments.x;
    const float shineNoise = Noise(MirroredMoments.Load(at), mirrored.w);

    // Most of a picture has settled: only what still flickers is worth its neighbours. What counts as flicker depends on
    // how bright it is here.
    const float light = Luminance(diffuse.rgb), shine = Luminance(mirrored.rgb);
    const float visible = 0.002 * (light + shine);
    const bool settled = lightNoise <= visible && shineNoise <= visible && diffuse.w > 3;
    if (surface.w <= 0 || settled) {
        DiffuseResult[thread.xy] = diffuse;
        MirroredResult[thread.xy] = mirrored;
        return;
    }

    const bool glossy = GlossyTiles.Load(int3(thread.xy / 16, 0)) != 0;
    const float roughness = saturate(Reflection.Load(at).w * 2);
    // Luminance may differ as far as the noise goes before it counts as an edge.
    const float least = 10 * visible + 1e-6;
    const float lightScale = 1 / (4 * lightNoise + least), shineScale = 1 / (4 * shineNoise + least);
    float4 diffuseSum = float4(diffuse.rgb, 1), mirroredSum = float4(mirrored.rgb, 1);
    for (int y = -1; y <= 1; ++y) {
        for (int x = -1; x <= 1; ++x) {
            const int2 place = int2(thread.xy) + int2(x, y) * STEP;
            if ((x == 0 && y == 0) || any(place < 0) || any(place >= int2(RenderSize))) continue;
            const float4 other = NormalDepth.Load(int3(place, 0));
            const float facing = saturate(dot(other.xyz, surface.xyz));
            const float nearness = exp(-abs(other.w - surface.w) / (0.02 * surface.w * STEP + 0.01));
            const float same = nearness * pow(facing, 32) * (x == 0 || y == 0 ? 0.5 : 0.25);

            const float3 sampled = Diffuse.Load(int3(place, 0)).rgb;
            const float weight = same * exp(-abs(Luminance(sampled) - light) * lightScale);
            diffuseSum += float4(sampled * weight, weight);
            if (glossy) {
                const float3 shining = Mirrored.Load(int3(place, 0)).rgb;
                const float mirroredWeight = same * roughness * exp(-abs(Luminance(shining) - shine) * shineScale);
                mirroredSum += float4(shining * mirroredWeight, mirroredWeight);
            }
        }
    }
    DiffuseResult[thread.xy] = float4(diffuseSum.rgb / diffuseSum.w, diffuse.w);
    MirroredResult[thread.xy] = float4(mirroredSum.rgb / mirroredSum.w, mirrored.w);
}
