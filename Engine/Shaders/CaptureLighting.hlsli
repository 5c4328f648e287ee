#ifndef CAPTURE_LIGHTING_HLSLI
#define CAPTURE_LIGHTING_HLSLI

// How surfaces look to probes and to cameras beside the main one: matt, with the light that reaches them.

#include "Ground.hlsli"
#include "Surroundings.hlsli"

struct CaptureVertex {
    float3 Position : POSITION;
    float3 Normal : NORMAL;
    float2 Uv : TEXCOORD;
    float4 Tangent : TANGENT;
};

struct CaptureOutput {
    float4 Position : SV_Position;
    float3 World : POSITION0;
    float3 Normal : NORMAL0;
    float2 Uv : TEXCOORD0;
};

// Everything but the place in the picture.
CaptureOutput PlaceVertex(CaptureVertex input) {
    const float3x3 axes = (float3x3)World;
    CaptureOutput output;
    output.World = mul(float4(input.Position, 1), World).xyz;
    output.Normal = TransformNormal(input.Normal, axes[0], axes[1], axes[2]);
    output.Uv = input.Uv;
    output.Position = 0;
    return output;
}

// The colour with the weather on it: probes and monitors see the same snow and puddles as the pilot.
float3 WeatheredColor(CaptureOutput input, Surface surface, float3 color, float3 normal, inout float roughness) {
    if (!IsGround(surface)) return color;
    DecalTarget target;
    target.Albedo = color;
    target.Emission = 0;
    target.Normal = normal;
    target.Roughness = roughness;
    ApplyGround(surface, input.World, normal, target);
    roughness = target.Roughness;
    return target.Albedo;
}

// The light that leaves a surface in all directions; `around` is what reaches it from all sides.
float3 MattLight(CaptureOutput input, Surface surface, float3 color, float3 normal, float3 around) {
    LitPoint p;
    p.Position = input.World;
    p.Normal = normal;
    p.ToEye = normal;
    p.Roughness = 1;
    p.Reflectance = 0;
    Lit lit = (Lit)0;
    if (SunStrength > 0 && dot(normal, SunDirection) > 0)
        AddLight(p, SunDirection, SunColor * (SunStrength * SunShadow(input.World, normal, 0, input.Position.xy)), lit);
    for (uint i = 0; i < LightCount; ++i) AddFrameLight(i, p, input.Position.xy, lit);
    float3 own = surface.HasMaterial > 0 ? surface.Emissive : color * surface.EmissiveStrength;
    if (surface.Textures1.z >= 0) own *= Textures[surface.Textures1.z].SampleBias(SurfaceSampler, input.Uv, MipBias).rgb;
    return color * (1 - surface.Metallic * surface.HasMaterial * 0.5) * (lit.Diffuse + around) + own;
}

#endif
