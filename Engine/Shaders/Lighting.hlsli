#ifndef LIGHTING_HLSLI
#define LIGHTING_HLSLI

// How light meets a surface.

#include "Shadows.hlsli"
#include "Sky.hlsli"

struct LitPoint {
    float3 Position;
    float3 Normal;
    float3 ToEye;
    float Roughness;
    float3 Reflectance; // at normal incidence
};

// What a surface sends to the eye, before its albedo: composited later, so that each part can be filtered by itself.
struct Lit {
    float3 Diffuse;
    float3 Specular;
};

// Adds light that arrives from one direction.
void AddLight(LitPoint p, float3 toLight, float3 light, inout Lit lit) {
    const float cosine = saturate(dot(p.Normal, toLight));
    const float3 received = light * cosine;
    lit.Diffuse += received;

    // The usual microfacet highlight, with its visibility and Fresnel terms in one cheap fraction.
    const float3 halfway = normalize(toLight + p.ToEye);
    const float nh = saturate(dot(p.Normal, halfway)), lh = saturate(dot(toLight, halfway));
    const float a = max(0.002, Square(p.Roughness)), a2 = a * a;
    const float d = nh * nh * (a2 - 1) + 1;
    lit.Specular += received * p.Reflectance * (a2 / (d * d * max(0.1, lh * lh) * (a * 4 + 2)));
}

// Clouds hide the sun's disc: what still comes through them shines as a pale patch, and so does its reflection.
void AddSun(LitPoint p, float strength, inout Lit lit) {
    p.Roughness = max(p.Roughness, min(0.7, ClosedSky));
    AddLight(p, SunDirection, SunColor * strength, lit);
}

// The reflectance of a surface towards the sky as a whole, seen at an angle.
float3 EnvironmentReflectance(LitPoint p) {
    const float nv = saturate(dot(p.Normal, p.ToEye));
    const float4 r = p.Roughness * float4(-1, -0.0275, -0.572, 0.022) + float4(1, 0.0425, 1.04, -0.04);
    const float a = min(r.x * r.x, exp2(-9.28 * nv)) * r.x + r.y;
    const float2 ab = float2(-1.04, 1.04) * a + r.zw;
    return max(0, p.Reflectance * ab.x + ab.y); // What mirrors nothing would come out a little below that.
}

// What a surface mirrors of the sky and the hills before it; rough ones mirror it blurred.
float3 MirroredSky(LitPoint p) {
    const float3 direction = reflect(-p.ToEye, p.Normal);
    const float hills =
        saturate(1.6 - 11 * abs(direction.y)) * (0.6 + 0.15 * sin(direction.x * 9) * sin(direction.z * 7));
    const float3 light = lerp(SkyLight(direction), LightFromBelow, hills);
    return lerp(light, AmbientLight(p.Normal), Square(p.Roughness));
}

// How much of a light's strength is left at an offset from it.
float LightFalloff(PackedLight light, float3 offset, float3 toLight) {
    const float squared = dot(offset, offset);
    const float edge = saturate(1 - Square(squared / Square(light.Range)));
    const float near = 1 / max(squared, max(0.01, Square(light.Radius)));
    const float cone =
        saturate((dot(-toLight, light.Direction) - light.CosOuter) / max(1e-4, light.CosInner - light.CosOuter));
    return Square(edge) * near * (light.CosOuter < -1 ? 1 : Square(cone));
}

void AddFrameLight(uint index, LitPoint p, float2 pixel, inout Lit lit) {
    const PackedLight light = Lights[index];
    const float3 offset = light.Position - p.Position;
    if (dot(offset, offset) >= Square(light.Range) || dot(offset, p.Normal) <= 0) return;
    const float3 toLight = normalize(offset);
    float strength = light.Intensity * LightFalloff(light, offset, toLight);
    if (LocalShadowCount > 0 && light.NoShadow == 0) strength *= LocalShadow(index, p.Position, p.Normal, pixel);
    AddLight(p, toLight, light.Color * strength, lit);
}

#endif
