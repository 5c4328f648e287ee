#ifndef GROUND_HLSLI
#define GROUND_HLSLI

// Ground, rock and masonry without a texture: their colour varies from place to place, so that the eye can tell speed
// and distance, and water and snow lie unevenly on them.

#include "Decals.hlsli"

static const float3 kSnow = float3(0.74, 0.78, 0.84);

// What maps are made of says so itself; machines, people and other models stay as they were painted.
bool IsGround(Surface surface) { return (surface.Flags & kSurfaceGround) != 0; }

// What is left of a pattern whose spots are this wide: it goes before it gets as small as a pixel, or it would shimmer.
float Visible(float width, float pixel) { return saturate(1.5 - 2 * pixel / width); }

// Where to look up the floor's picture, whose pixels are about a metre wide: seen from nearby, its blurred edges are
// frayed.
float2 FrayedUv(float3 position, float2 uv) {
    const float2 place = position.xz, span = fwidth(place);
    const float shown = Visible(0.55, max(span.x, span.y));
    if (shown <= 0) return uv;
    return uv + SlopingNoise(place * 1.1).yz * (0.0005 * shown);
}

// The pattern at a point: spots in three sizes, from -1 to 1.
struct Grain {
    float Wide, Middle, Fine;
    float Pixel;  // its size in metres
    float2 Place; // on the surface
};

void ApplyWall(Surface surface, float3 position, float3 normal, Grain grain, inout DecalTarget target) {
    const float pixel = grain.Pixel;
    if (surface.Roughness > 0.98 && pixel < 1.5) {
        // Living rock: ledges and cracks.
        const float3 ledge = SlopingNoise(grain.Place * float2(0.21, 0.42)) * Visible(3, pixel);
        const float3 crack = SlopingNoise(grain.Place * float2(0.9, 0.7) + 5) * Visible(1.2, pixel);
        const float2 steep = ledge.yz * float2(0.22, 0.34) + crack.yz * 0.22;
        const float3 along = abs(normal.x) > 0.7 ? float3(0, 0, 1) : float3(1, 0, 0);
        target.Normal = normalize(normal - along * steep.x - float3(0, steep.y, 0));
        target.Albedo *= 1 + 0.28 * ledge.x + 0.2 * crack.x;
    }
    if (surface.Roughness < 0.878 && pixel < 0.4) {
        // Corrugated sheets: upright ribs.
        const float rib = cos(dot(position.xz, normal.zx) * 9) * (0.45 * Visible(0.7, pixel));
        target.Normal = normalize(normal + float3(normal.z, 0, normal.x) * rib);
    }
    target.Albedo *= 1 - 0.3 * saturate(0.9 + 0.4 * grain.Middle - 0.35 * position.y); // splashed from the ground
    target.Albedo *= 1 - 0.4 * saturate(0.8 * grain.Wide + 0.7 * grain.Middle);        // washed down from the roof
}

// Large walls are put together from plates: rows of them, each a little off the last one's colour. Returns how near
// the next weld is, from 0 to 1.
float ApplyPlates(float height, Grain grain, inout DecalTarget target) {
    const float row = floor(height), along = grain.Place.x * 0.07 + 0.37 * row, plate = floor(along);
    const float tone = LatticeValue(uint(int(plate)) * 0x9E3779B1u, uint(int(row)) * 0x85EBCA77u) / 16777216 - 0.5;
    const float2 toEdge = (0.5 - abs(float2(along - plate, height - row) - 0.5)) / float2(0.07, 0.4); // metres
    const float weld = saturate(1.5 - min(toEdge.x, toEdge.y) / max(0.05, 0.7 * grain.Pixel));
    target.Albedo *= 1 + 0.12 * tone * Visible(1.4, grain.Pixel) - 0.15 * weld * Visible(0.3, grain.Pixel);
    return weld;
}

// Painted iron rusts where the rain runs down, and along the seams of its plates.
void ApplyRust(float3 position, Grain grain, inout DecalTarget target) {
    float weld = 0;
    if (grain.Pixel < 0.6 && abs(target.Normal.y) < 0.5) weld = ApplyPlates(position.y * 0.4, grain, target);
    const float rust = saturate(1.5 * grain.Wide + 0.9 * grain.Middle + 0.15 * weld - 0.12) * 0.8;
    target.Albedo = lerp(target.Albedo, float3(0.12, 0.052, 0.03) * (1 + 0.5 * grain.Fine), rust);
}

void ApplySlope(float3 position, float3 normal, Grain grain, inout DecalTarget target) {
    // Slopes are bare: they show the layers of rock under the soil.
    const float slope = saturate(5 * normal.y - 0.5) * saturate(9.5 - 10 * normal.y);
    if (slope > 0) {
        const float layers = sin(position.y * 0.28 + 1.3 * grain.Wide + 0.5 * grain.Middle) * Visible(8, grain.Pixel);
        target.Albedo *= 1 - slope * (float3(0.14, 0.12, 0.08) + 0.09 * layers);
    }
    const float mountain = saturate(position.y * 0.03 - 0.2) * saturate(20 - 20 * normal.y);
    if (mountain <= 0) return;
    // Ridges and gullies between those of the shape; scrub grows up to half their height.
    const float3 ridge = SlopingNoise(position.xz * 0.016) * Visible(60, grain.Pixel);
    const float3 gully = SlopingNoise(position.xz * 0.047 + 9) * Visible(21, grain.Pixel);
    const float2 steep = ridge.yz * 0.34 + gully.yz * 0.26;
    target.Normal = normalize(target.Normal - float3(steep.x, 0, steep.y) * mountain);
    const float scrub = saturate(1.1 + 0.9 * ridge.x + 0.6 * gully.x - position.y * 0.014) * mountain;
    target.Albedo *= lerp(1 + 0.22 * mountain * gully.x, float3(0.6, 0.66, 0.5), 0.75 * scrub);
}

void ApplyRainAndSnow(float3 normal, Grain grain, inout DecalTarget target) {
    const float height = grain.Wide + grain.Middle;
    if (Wetness > 0) {
        // Water stands in the hollows of level ground.
        const float wet = Wetness * saturate(normal.y);
        const float puddle = wet * saturate(normal.y * 20 - 19) * saturate(-2.5 * height - 0.25 * grain.Fine - 1.2);
        target.Albedo *= 1 - 0.4 * wet - 0.2 * puddle;
        // Drops ruffle it: far away it would mirror nothing but the white sky.
        target.Roughness = lerp(lerp(target.Roughness, 0.5, wet), 0.08 + 0.5 * saturate(grain.Pixel * 3), puddle);
    }
    if (Snow > 0) {
        const float snow = Snow * saturate(normal.y * 3 - 1.6);
        target.Albedo = lerp(target.Albedo, kSnow, 0.92 * saturate(snow * (1.6 + 1.2 * height + 0.5 * grain.Fine)));
    }
}

// What a floor's tile makes of its colour: cracked mud and stones at one's feet, and the same ones larger farther away.
float DriedSoil(Surface surface, float2 place, float2 turned, Grain grain) {
    const float2 dx = ddx(place), dy = ddy(place);
    const float pixel = grain.Pixel;
    if (pixel > 1.6) return 1;
    const bool isNear = pixel < 0.28;
    const float size = isNear ? 16 : 55; // metres
    // One tap must do. It takes after the short side of what the pixel covers, or all would blur at a flat angle.
    const float x = dot(dx, dx), y = dot(dy, dy);
    const float share = clamp(1.6 * sqrt(min(x, y) / max(1e-12, max(x, y))), 0.4, 1) / size;
    const float2 tile = Textures[surface.Textures1.y]
                            .SampleGrad(TileSampler, (isNear ? place : turned) / size, dx * share, dy * share)
                            .rg;
    const float cracks = isNear ? 0.6 * saturate(0.75 - 1.2 * grain.Wide + 0.5 * grain.Middle) : 0.3;
    const float shown = isNear ? saturate(3 - 10 * pixel) : saturate(5 * pixel - 1.2) * Visible(2.1, pixel);
    return 1 + shown * (0.9 * (tile.g - 0.5) - cracks * (1 - tile.r));
}

void ApplyGround(Surface surface, float3 position, float3 normal, inout DecalTarget target) {
    const float3 span = fwidth(position);
    const bool isWall = abs(normal.y) < 0.4;
    Grain grain = (Grain)0;
    const float pixel = grain.Pixel = max(span.x, max(span.y, span.z));
    const float2 place = grain.Place =
        abs(normal.y) > 0.5 ? position.xz : (abs(normal.x) > 0.7 ? position.zy : position.xy);
    // Rain draws the dirt on walls into long streaks.
    const float2 turned = isWall ? float2(place.x * 2.6, place.y * 0.3)
                                 : float2(place.x * 0.8 - place.y * 0.6, place.x * 0.6 + place.y * 0.8);

    // Soil is the most spotted; concrete is less so, sand and salt are nearly even.
    const float3 color = target.Albedo;
    const float most = max(color.r, max(color.g, color.b)), least = min(color.r, min(color.g, color.b));
    const float light = Luminance(color), tint = saturate(2.5 * (1 - least / max(most, 1e-4)));
    const float contrast =
        lerp(0.5, 1, tint) * (1 - 0.7 * saturate(light * 2.5 - 0.5)) * (isWall ? 0.8 : 0.5 + 0.5 * abs(normal.y));

    grain.Wide = SmoothNoise(isWall ? place * float2(0.21, 0.035) : place * 0.043) * Visible(isWall ? 5 : 23, pixel);
    float2 tilt = 0;
    if (pixel < 2.4) {
        const float3 noise = SlopingNoise(turned * 0.31) * Visible(isWall ? 1.3 : 3.2, pixel);
        grain.Middle = noise.x;
        tilt = float2(0.8 * noise.y + 0.6 * noise.z, 0.8 * noise.z - 0.6 * noise.y) * 0.05;
    }
    const bool hasTile = surface.HasMaterial > 0 && surface.Textures1.y >= 0;
    if (pixel < 0.34 && !hasTile) {
        const float3 noise = SlopingNoise(place * 2.2) * Visible(0.45, pixel);
        grain.Fine = noise.x;
        tilt += noise.yz * 0.09;
        // The wind draws ripples into sand.
        if (light > 0.4 && tint > 0.8 && normal.y > 0.9)
            grain.Fine += sin(dot(turned, float2(9, 2)) + 4 * grain.Middle) * Visible(0.7, pixel);
    }
    // Light from the side shows that the ground is uneven; a low sun shows it more than enough.
    if (normal.y > 0.8)
        target.Normal = normalize(normal - float3(tilt.x, 0, tilt.y) * (contrast * saturate(2.2 * SunDirection.y)));
    target.Albedo *= 1 + contrast * (0.11 * grain.Wide + 0.13 * grain.Middle + 0.14 * grain.Fine);

    if (hasTile) target.Albedo *= DriedSoil(surface, position.xz, turned, grain);

    if (surface.Roughness < 0.89) ApplyRust(position, grain, target);
    if (isWall) ApplyWall(surface, position, normal, grain, target);
    ApplySlope(position, normal, grain, target);
    ApplyRainAndSnow(normal, grain, target);
}

// Nothing else without a material is as smooth as this.
bool IsWater(Surface surface) {
    return surface.HasMaterial == 0 && surface.Roughness > 0 && surface.Roughness < 0.07 &&
           surface.EmissiveStrength == 0;
}

// Wind and rain ruffle water; in the cold it is ice with snow on it.
void ApplyWater(float3 position, inout DecalTarget target) {
    if (target.Normal.y < 0.9) return;
    const float3 span = fwidth(position);
    const float pixel = max(span.x, span.z);
    if (Snow > 0) {
        const float drift = SmoothNoise(position.xz * 0.06) + 0.5 * SmoothNoise(position.zx * 0.21);
        target.Albedo = lerp(float3(0.2, 0.27, 0.3), kSnow, 0.9 * saturate(Snow * (0.45 + 2 * drift)));
        target.Roughness = lerp(0.25, 0.9, saturate(2 * drift + 0.5));
        return;
    }
    float2 slope = 0;
    if (pixel < 3) slope = SlopingNoise(position.xz * 0.35 + Time * float2(0.3, 0.2)).yz * (0.03 * Visible(4, pixel));
    if (pixel < 0.9)
        slope += SlopingNoise(position.zx * 1.3 - Time * float2(0.7, 0.4)).zy *
                 ((0.022 + 0.04 * Wetness) * Visible(1.2, pixel));
    target.Normal = normalize(target.Normal + float3(slope.x, 0, slope.y));
    if (Wetness > 0) {
        target.Albedo *= 1 - 0.6 * Wetness; // like the land around it
        // Each drop leaves a pale spot for a moment.
        const float drops = SmoothNoise(position.xz * 3.1 + floor(Time * 12) * 7.7);
        target.Albedo += 0.12 * Wetness * saturate(5 * drops - 3) * Visible(0.4, pixel);
    }
    // Waves too small to see still blur what the water mirrors.
    target.Roughness += 0.25 * Wetness + (0.12 + 0.2 * Wetness) * saturate(pixel * 0.7);
}

#endif
