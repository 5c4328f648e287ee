// Draws the scene's meshes: into the G-buffer with their light, into the depth buffer alone, and into shadow maps.

#include "Ground.hlsli"
#include "Surroundings.hlsli"
#if RAYTRACING
#include "RayLighting.hlsli"
#endif

struct VertexInput {
    float3 Position : POSITION;
    float3 Normal : NORMAL;
    float2 Uv : TEXCOORD;
    float4 Tangent : TANGENT;
    float3 Previous : PREVPOSITION;
};

struct VertexOutput {
    float4 Position : SV_Position;
    float3 World : POSITION0;
    float3 Normal : NORMAL0;
    float2 Uv : TEXCOORD0;
    float4 Tangent : TANGENT0;
    float3 Previous : TEXCOORD1; // where the point was in the last frame
};

#ifndef LIGHT_PARTS
#define LIGHT_PARTS 0
#endif

struct GBuffer {
#if LIGHT_PARTS // Apart for the denoiser, and for views of a single part.
    float4 Albedo : SV_Target0;      // square root of the base colour
    float4 NormalDepth : SV_Target1; // world normal, distance along the view; 0 is the sky
    float4 Irradiance : SV_Target2;  // light on the surface, before its albedo
    float4 Specular : SV_Target3;    // highlights and the surface's own light; how much of the irradiance is ambient
    float4 Reflection : SV_Target4;  // mirrored light, or the reflectance while reflections are traced on the screen; roughness
    float4 Motion : SV_Target5;      // how far the point moved in the picture, 0..1 across; how much nearer it came
#else
    float4 NormalDepth : SV_Target0;
    float4 Specular : SV_Target1; // all light that the surface sends out but for what it mirrors; how much of it is ambient
    float4 Reflection : SV_Target2;
    float4 Motion : SV_Target3;
#endif
};

VertexOutput VSMain(VertexInput input) {
    VertexOutput output;
    const float4 world = mul(float4(input.Position, 1), World);
    output.Position = mul(world, ViewProjection);
    output.World = world.xyz;
    const float3x3 axes = (float3x3)World;
    output.Normal = TransformNormal(input.Normal, axes[0], axes[1], axes[2]);
    output.Tangent = float4(mul(input.Tangent.xyz, axes), input.Tangent.w);
    output.Uv = input.Uv;

    const float4 p = float4(input.Previous, 1);
    output.Previous = float3(dot(PreviousWorld[0], p), dot(PreviousWorld[1], p), dot(PreviousWorld[2], p));
    return output;
}

// Lines every metre along the axes that lie in the surface.
float GridLines(float3 position, float3 normal, float halfWidth) {
    const float3 width = max(fwidth(position), 1e-5);
    const float3 toLine = abs(frac(position + 0.5) - 0.5);
    const float3 lines = saturate((halfWidth + width - toLine) / width) * (abs(normal) < 0.7 ? 1.0 : 0.0);
    return max(lines.x, max(lines.y, lines.z));
}

// The tangent map's normal, for materials that have one.
float3 SurfaceNormal(Surface surface, VertexOutput input, float3 normal) {
    const float2 map = Textures[surface.Textures1.x].SampleBias(SurfaceSampler, input.Uv, MipBias).xy * 2 - 1;
    // Tangents can cancel out where mirrored halves of a picture meet.
    const float3 along = input.Tangent.xyz - normal * dot(normal, input.Tangent.xyz);
    const float size = dot(along, along);
    if (!(size > 1e-12)) return normal;
    const float3 tangent = along * rsqrt(size);
    const float3 bitangent = cross(normal, tangent) * input.Tangent.w;
    const float up = max(sqrt(saturate(1 - dot(map, map))), 0.001);
    return normalize((tangent * map.x + bitangent * map.y) * surface.NormalScale + normal * up);
}

GBuffer PSMain(VertexOutput input, bool frontFace : SV_IsFrontFace) {
    const float2 pixel = input.Position.xy;
    if (FadeLevel != 0 && IsFadedOut(pixel)) discard;

    const Surface surface = LoadSurface(ItemIndex);
    const bool isGround = IsGround(surface), isPainted = isGround && surface.HasMaterial > 0;
    const float4 base = BaseColor(surface, isPainted ? FrayedUv(input.World, input.Uv) : input.Uv);
    if (surface.AlphaCutoff > 0 && base.a < surface.AlphaCutoff) discard;

    // Normals of models can be missing or cancel out.
    const float normalSize = dot(input.Normal, input.Normal);
    const float3 geometryNormal = normalSize > 0 ? input.Normal * (rsqrt(normalSize) * (frontFace ? 1 : -1))
                                                 : normalize(CameraPosition - input.World);
    DecalTarget target;
    target.Albedo = base.rgb;
    target.Normal = geometryNormal;
    target.Roughness = surface.Roughness;
    float metallic = surface.Metallic, occlusion = 1;
    float3 reflectance = surface.Reflectivity;
    if (surface.HasMaterial > 0) {
        target.Emission = surface.Emissive;
        if (surface.Textures0.y >= 0) {
            const float4 map = Textures[surface.Textures0.y].SampleBias(SurfaceSampler, input.Uv, MipBias);
            target.Roughness *= map.g;
            metallic *= map.b;
        }
        if (surface.Textures1.x >= 0) target.Normal = SurfaceNormal(surface, input, geometryNormal);
        if (surface.Textures1.y >= 0 && !isPainted) {
            const float map = Textures[surface.Textures1.y].SampleBias(SurfaceSampler, input.Uv, MipBias).r;
            occlusion = lerp(1, map, surface.Occlusion);
        }
        if (surface.Textures1.z >= 0)
            target.Emission *= Textures[surface.Textures1.z].SampleBias(SurfaceSampler, input.Uv, MipBias).rgb;
        reflectance = lerp(0.04, base.rgb, metallic);
    } else {
        target.Emission = base.rgb * surface.EmissiveStrength;
        if (surface.Emissive.x > 0)
            target.Albedo *= 1 - 0.45 * GridLines(input.World, geometryNormal, surface.Emissive.z);
    }
    if (isGround) ApplyGround(surface, input.World, geometryNormal, target);
    const bool isWater = IsWater(surface);
    if (isWater) ApplyWater(input.World, target);
    const bool sheltered = IsSheltered(surface);
    if (!sheltered) ApplyDecals(input.World, geometryNormal, target);
    if (Wetness > 0 && !isGround && !isWater && !sheltered) {
        const float wet = Wetness * saturate(target.Normal.y);
        target.Albedo *= 1 - 0.4 * wet;
        target.Roughness = lerp(target.Roughness, 0.12, wet);
    }

    LitPoint p;
    p.Position = input.World;
    p.Normal = target.Normal;
    p.ToEye = normalize(CameraPosition - input.World);
    p.Roughness = saturate(target.Roughness);
    p.Reflectance = reflectance;

    Lit lit = (Lit)0;
    float3 mirrored = 0;
    float3 around = AmbientLight(p.Normal) * kShelteredLight;
    if (!sheltered) around = lerp(AmbientAt(p.Position, p.Normal), around, surface.Shelter);
#if RAYTRACING
    LightWithRays(p, geometryNormal, input.Position.w, pixel, surface, around * occlusion, occlusion, lit, mirrored);
#else
    if (!sheltered && SunStrength > 0 && dot(p.Normal, SunDirection) > 0) {
        const float sun = SunStrength * SunShadow(p.Position, geometryNormal, input.Position.w, pixel);
        AddSun(p, sun, lit);
    }
    for (uint i = 0; i < surface.LightListLength; ++i)
        AddFrameLight(Items.Load(surface.FirstLight + i * 4), p, pixel, lit);
    lit.Diffuse += around * occlusion;
    mirrored = EnvironmentReflectance(p) * occlusion;
    MirrorShelter(surface, around, lit, mirrored);
    if (SsrMode == 0 && !sheltered) mirrored *= MirroredSurroundings(p);
#endif

    GBuffer output;
    output.NormalDepth = float4(p.Normal, input.Position.w);
    const float ambient = saturate(Luminance(around) / max(1e-5, Luminance(lit.Diffuse)));
    const float3 albedo = saturate(target.Albedo * (1 - metallic)), shine = lit.Specular + target.Emission;
#if LIGHT_PARTS
    output.Albedo = float4(sqrt(albedo), 1);
    output.Irradiance = float4(min(lit.Diffuse, kMostLight), 1);
    output.Specular = float4(min(shine, kMostLight), ambient);
#else
    const float3 diffuse = albedo * min(lit.Diffuse, kMostLight), all = diffuse + min(shine, kMostLight);
    output.Specular = float4(all, ambient * Luminance(diffuse) / max(1e-5, Luminance(all)));
#endif
    output.Reflection = float4(min(mirrored, kMostLight), p.Roughness);
    // Both places the same way: what stands still then has no motion at all, however large its triangles are.
    const float3 now = mul(float4(input.World, 1), UnjitteredViewProjection).xyw;
    const float3 before = mul(float4(input.Previous, 1), PreviousUnjitteredViewProjection).xyw;
    output.Motion = float4((now.xy / now.z - before.xy / before.z) * float2(0.5, -0.5), before.z - now.z, 0);
    return output;
}

// The holes of surfaces that have some, for passes that write only depth.
void CutHoles(uint item, float2 uv) {
    const Surface surface = LoadSurface(item);
    if (BaseColor(surface, uv).a < surface.AlphaCutoff) discard;
}

void PSDepth(VertexOutput input) {
    if (FadeLevel != 0 && IsFadedOut(input.Position.xy)) discard;
    CutHoles(ItemIndex, input.Uv);
}

// ---- Shadow maps -------------------------------------------------------------------------------------------------

struct ShadowInput {
    float3 Position : POSITION;
    float2 Uv : TEXCOORD;
};

struct ShadowOutput {
    float4 Position : SV_Position;
    float2 Uv : TEXCOORD0;
};

ShadowOutput VSShadow(ShadowInput input) {
    ShadowOutput output;
    output.Position = mul(mul(float4(input.Position, 1), World), CascadeViewProjection[DrawValue]);
    output.Uv = input.Uv;
    return output;
}

ShadowOutput VSLocalShadow(ShadowInput input) {
    const uint at = 1024 + DrawValue * 96;
    const float4 world = mul(float4(input.Position, 1), World);
    ShadowOutput output;
    output.Position = world.x * LoadFloats4(LocalShadowRecords, at) + world.y * LoadFloats4(LocalShadowRecords, at + 16) +
                      world.z * LoadFloats4(LocalShadowRecords, at + 32) + LoadFloats4(LocalShadowRecords, at + 48);
    output.Uv = input.Uv;
    return output;
}

void PSShadow(ShadowOutput input) { CutHoles(ItemIndex, input.Uv); }
