// Averages noisy light with that of earlier frames, where the same surface was visible.

#include "../Frame.hlsli"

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
Texture2D<float2> DiffuseMomentHistory : register(t6);
Texture2D<float4> MirroredHistory : register(t7);
Texture2D<float2> MirroredMomentHistory : register(t8);
RWTexture2D<float4> DiffuseResult : register(u0);
RWTexture2D<float2> DiffuseMoments : register(u1); // means of the luminance and of its square
RWTexture2D<float4> MirroredResult : register(u2);
RWTexture2D<float2> MirroredMoments : register(u3);
RWTexture2D<uint> GlossyTiles : register(u4); // 1 where a tile has mirrors worth filtering

groupshared uint g_Glossy;

static const float kDiffuseFrames = 24, kMirroredFrames = 12;

// Whether last frame's pixel shows the same surface.
bool IsSameSurface(int2 at, float4 here) {
    if (any(at < 0) || any(at >= int2(PreviousRenderSize))) return false;
    const float4 there = PreviousNormalDepth.Load(int3(at, 0));
    return there.w > 0 && abs(there.w - here.w) < 0.1 * here.w + 0.05 && dot(there.xyz, here.xyz) > 0.85;
}

// Whether the light here has changed since the history was gathered, as where a shadow moves: the pixels around say so
// together, however noisy each is.
bool HasChanged(int2 at, float history) {
    float sum = 0, squares = 0;
    for (int y = -1; y <= 1; ++y) {
        for (int x = -1; x <= 1; ++x) {
            const float light = Luminance(Diffuse.Load(int3(clamp(at + int2(x, y), 0, int2(RenderSize) - 1), 0)).rgb);
            sum += light;
            squares += light * light;
        }
    }
    const float mean = sum / 9, deviation = sqrt(max(0, squares / 9 - mean * mean));
    return abs(mean - history) > 1.5 * deviation + 0.05 * mean + 1e-5;
}

[numthreads(16, 16, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID, uint3 group : SV_GroupID, uint index : SV_GroupIndex) {
    if (index == 0) g_Glossy = 0;
    GroupMemoryBarrierWithGroupSync();

    const int3 at = int3(thread.xy, 0);
    if (all(float2(thread.xy) < RenderSize)) {
        const float4 surface = NormalDepth.Load(at);
        const float3 diffuse = Diffuse.Load(at).rgb;
        const float4 mirrored = Mirrored.Load(at);
        const float2 place = (float2(thread.xy) + 0.5) * InverseRenderSize - Motion.Load(at).xy;
        const int2 before = int2(floor(place * PreviousRenderSize));
        const bool known = Reset == 0 && surface.w > 0 && IsSameSurface(before, surface);

        float4 history = 0, mirroredHistory = 0;
        float2 moments = 0, mirroredMoments = 0;
        if (known) {
            history = DiffuseHistory.Load(int3(before, 0));
            mirroredHistory = MirroredHistory.Load(int3(before, 0));
            moments = DiffuseMomentHistory.Load(int3(before, 0));
            if (HasChanged(at.xy, Luminance(history.rgb))) history.w = min(history.w, 1);
            mirroredMoments = MirroredMomentHistory.Load(int3(before, 0));
        }
        const float frames = min(history.w + 1, kDiffuseFrames);
        // A sharp mirror image moves with the eye, not with the surface: it may not lag.
        const float mirroredFrames = min(mirroredHistory.w + 1, max(1, kMirroredFrames * saturate(mirrored.w * 3)));
        const float light = Luminance(diffuse), shine = Luminance(mirrored.rgb);
        DiffuseResult[thread.xy] = float4(lerp(history.rgb, diffuse, 1 / frames), frames);
        DiffuseMoments[thread.xy] = lerp(moments, float2(light, light * light), 1 / frames);
        MirroredResult[thread.xy] = float4(lerp(mirroredHistory.rgb, mirrored.rgb, 1 / mirroredFrames), mirroredFrames);
        MirroredMoments[thread.xy] = lerp(mirroredMoments, float2(shine, shine * shine), 1 / mirroredFrames);
        if (surface.w > 0 && mirrored.w > 0.05 && shine > 0.001) InterlockedOr(g_Glossy, 1);
    }

    GroupMemoryBarrierWithGroupSync();
    if (index == 0) GlossyTiles[group.xy] = g_Glossy;
}
