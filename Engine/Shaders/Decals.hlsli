#ifndef DECALS_HLSLI
#define DECALS_HLSLI

// Pictures projected onto surfaces: found through a hashed grid of cells, a metre wide each.

#include "Scene.hlsli"

static const uint kDecalRecordBytes = 96;
static const uint kDecalCells = 98304;    // byte offset of the grid's cells
static const uint kDecalEntries = 229376; // byte offset of the cells' lists

// What decals change of a surface.
struct DecalTarget {
    float3 Albedo;
    float3 Emission;
    float3 Normal;
    float Roughness;
};

uint DecalCell(float3 position) {
    const int3 cell = int3(floor(position));
    return uint((cell.x * -2979) ^ (cell.y * 159) ^ (cell.z * -73)) & 16383;
}

void ApplyDecals(float3 position, float3 geometryNormal, inout DecalTarget surface) {
    if (DecalCount == 0) return;
    const uint2 list = LoadWords2(DecalBuffer, kDecalCells + DecalCell(position) * 8);
    const float3 dx = ddx(position), dy = ddy(position);
    for (uint i = 0; i < list.y; ++i) {
        const uint at = LoadWord(DecalBuffer, kDecalEntries + (list.x + i) * 4) * kDecalRecordBytes;
        const float4 row0 = LoadFloats4(DecalBuffer, at), row1 = LoadFloats4(DecalBuffer, at + 16);
        const float4 row2 = LoadFloats4(DecalBuffer, at + 32);
        const float4 p = float4(position, 1);
        const float3 box = float3(dot(row0, p), dot(row1, p), dot(row2, p));
        if (max(abs(box.x), max(abs(box.y), abs(box.z))) > 0.5) continue;

        const uint4 links = LoadWords4(DecalBuffer, at + 64);
        const float4 fade = LoadFloats4(DecalBuffer, at + 80); // normal strength, cosines where it begins and ends to fade
        const float facing = -dot(geometryNormal, normalize(row2.xyz));
        const float strength = saturate((facing - fade.z) / max(1e-4, fade.y - fade.z));
        if (strength <= 0) continue;

        float4 color = LoadFloats4(DecalBuffer, at + 48);
        const float2 uv = float2(box.x, -box.y) + 0.5; // the picture's rows run down
        const float2 gradientX = float2(dot(row0.xyz, dx), -dot(row1.xyz, dx));
        const float2 gradientY = float2(dot(row0.xyz, dy), -dot(row1.xyz, dy));
        if (int(links.x) >= 0) color *= Textures[links.x].SampleGrad(LinearClamp, uv, gradientX, gradientY);
        const float cover = color.a * strength;

        surface.Albedo = lerp(surface.Albedo, color.rgb, cover);
        surface.Emission = lerp(surface.Emission, color.rgb * asfloat(links.z), cover);
        surface.Roughness = lerp(surface.Roughness, asfloat(links.w), cover);
        if (int(links.y) >= 0) {
            const float2 bump = Textures[links.y].SampleGrad(LinearClamp, uv, gradientX, gradientY).xy * 2 - 1;
            const float3 tilted = normalize(row0.xyz) * bump.x + normalize(row1.xyz) * bump.y;
            surface.Normal = normalize(surface.Normal + tilted * (fade.x * cover));
        }
    }
}

#endif
