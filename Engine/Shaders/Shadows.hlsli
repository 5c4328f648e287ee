#ifndef SHADOWS_HLSLI
#define SHADOWS_HLSLI

// Shadow maps of the sun and of the frame's lights.

#include "Scene.hlsli"

// Point `index` of `count` on a disc, turned by a pixel's own angle.
float2 DiscPoint(uint index, uint count, float angle) {
    const float turn = float(index) * 2.39996323 + angle;
    return float2(cos(turn), sin(turn)) * sqrt((float(index) + 0.5) / float(count));
}

// How much of the sun one cascade's map lets through around a place of it.
float FilteredSun(uint cascade, float3 place, float2 pixel) {
    const float width = 1.0 / float(CascadeCount), texel = 1 / ShadowMapResolution;
    const float2 uv = float2((place.x * 0.5 + 0.5 + float(cascade)) * width, 0.5 - place.y * 0.5);
    const float2 radius = float2(width, 1) * (ShadowFilterRadius * texel);

    // Four places at the rim first: where they agree, which is nearly everywhere, so do those between.
    float light = 0;
    [unroll] for (uint corner = 0; corner < 4; ++corner) {
        const float2 offset = float2(corner & 1 ? 0.7 : -0.7, corner & 2 ? 0.7 : -0.7);
        light += Textures[ShadowMapIndex].SampleCmpLevelZero(ShadowSampler, uv + offset * radius, place.z);
    }
    if (light < 0.001 || light > 3.999 || ShadowFilterSamples <= 4) return light * 0.25;

    const float angle = PixelNoise(pixel, PostFlags & kPostTaa ? FrameNumber : 0) * 6.2831853;
    for (uint s = 4; s < ShadowFilterSamples; ++s) {
        const float2 at = uv + DiscPoint(s - 4, ShadowFilterSamples - 4, angle) * radius;
        light += Textures[ShadowMapIndex].SampleCmpLevelZero(ShadowSampler, at, place.z);
    }
    return light / float(ShadowFilterSamples);
}

// How much of the sun reaches a point: 0 in full shadow, 1 in the open. `depth` is the point's view depth.
float SunShadow(float3 position, float3 normal, float depth, float2 pixel) {
    if (CascadeCount == 0 || depth >= ShadowDistance) return 1;

    // Towards its edge a cascade gives way to the next one, pixel by pixel, so that no line shows where it ends.
    const float edge = 1 - ShadowBias;
    const float given = edge - ShadowBlendBand * PixelNoise(pixel + 17, PostFlags & kPostTaa ? FrameNumber : 0);
    const float slope = sqrt(saturate(1 - Square(dot(normal, SunDirection))));
    for (uint i = 0; i < CascadeCount; ++i) {
        // Off the surface by what a texel of the map may hide of it.
        const float3 shifted = position + normal * (CascadeTexelSize[i] * (0.4 + 2.2 * slope));
        const float4 place = mul(float4(shifted, 1), CascadeViewProjection[i]);
        // Below its far side a map knows nothing: the next one reaches deeper.
        const bool isLast = i + 1 == CascadeCount;
        if (max(abs(place.x), abs(place.y)) > (isLast ? edge : given) || (place.z < 0 && !isLast)) continue;
        const float light = FilteredSun(i, float3(place.xy, max(0, place.z)), pixel);
        return lerp(light, 1, saturate((depth - ShadowFadeStart) / max(0.01, ShadowDistance - ShadowFadeStart)));
    }
    return 1;
}

// The cube face that a direction leaves through, in the order +x, -x, +y, -y, +z, -z.
uint CubeFace(float3 direction) {
    const float3 size = abs(direction);
    if (size.x >= size.y && size.x >= size.z) return direction.x >= 0 ? 0 : 1;
    if (size.y >= size.z) return direction.y >= 0 ? 2 : 3;
    return direction.z >= 0 ? 4 : 5;
}

// How much of a light of the frame reaches a point.
float LocalShadow(uint light, float3 position, float3 normal, float2 pixel) {
    if (LocalShadowCount == 0 || !(LocalShadowMask[light >> 5] & 1u << (light & 31))) return 1;
    const uint2 entry = LoadWords2(LocalShadowRecords, light * 8);
    if (entry.x == 0xFFFFFFFF) return 1;

    const float3 toPoint = position - Lights[light].Position;
    uint face = entry.x & 0x3FFFFFFF;
    if (entry.x & 0x40000000) face += CubeFace(toPoint);
    const uint at = 1024 + face * 96;
    const float4 row0 = LoadFloats4(LocalShadowRecords, at), row1 = LoadFloats4(LocalShadowRecords, at + 16);
    const float4 row2 = LoadFloats4(LocalShadowRecords, at + 32), row3 = LoadFloats4(LocalShadowRecords, at + 48);
    const float4 tile = LoadFloats4(LocalShadowRecords, at + 64); // corner, size, one texel of the tile
    const float footprint = asfloat(LoadWord(LocalShadowRecords, at + 80));

    const float3 p = position + normal * (footprint * length(toPoint) * 1.5);
    const float4 clip = p.x * row0 + p.y * row1 + p.z * row2 + row3;
    if (clip.w <= 0) return 1;
    const float3 ndc = clip.xyz / clip.w;
    const float2 inside = clamp(float2(ndc.x * 0.5 + 0.5, 0.5 - ndc.y * 0.5), tile.w, 1 - tile.w);
    const float2 uv = tile.xy + inside * tile.z;
    const float angle = PixelNoise(pixel, PostFlags & kPostTaa ? FrameNumber : 0) * 6.2831853;
    float lit = 0;
    for (uint s = 0; s < LocalShadowSamples; ++s) {
        const float2 offset = DiscPoint(s, LocalShadowSamples, angle) * (LocalShadowRadius * LocalShadowTexel);
        lit += Textures[LocalShadowAtlas].SampleCmpLevelZero(ShadowSampler, uv + offset, ndc.z);
    }
    return lerp(1, lit / float(LocalShadowSamples), asfloat(entry.y));
}

#endif
