// Puts the scene together: light on its surfaces, reflections, sky, haze, particles.

#include "FullScreen.hlsli"
#include "Sky.hlsli"

cbuffer Pass : register(b2) {
    uint DebugView;
    uint Unused0, Unused1;
    uint HasParticles;
};

Texture2D<float4> Albedo : register(t0);
Texture2D<float4> Irradiance : register(t1);
Texture2D<float4> Specular : register(t2);
Texture2D<float4> NormalDepth : register(t3);
Texture2D<float4> Reflection : register(t4);
Texture2D<float4> Particles : register(t5);
Texture2D<float4> Occlusion : register(t6);

FullScreenOutput VSMain(uint vertex : SV_VertexID) { return FullScreenTriangle(vertex); }

float3 ShowPart(uint view, int3 at, float4 normalDepth, float occlusion) {
    switch (view) {
    case 1: return Albedo.Load(at).rgb * Albedo.Load(at).rgb;
    case 2: return normalDepth.xyz * 0.5 + 0.5;
    case 3: return frac(normalDepth.w * 0.1).xxx;
    case 4: return Irradiance.Load(at).rgb;
    case 5: return Specular.Load(at).rgb;
    case 6: return occlusion.xxx;
    default: return Reflection.Load(at).rgb;
    }
}

float4 PSMain(FullScreenOutput input) : SV_Target0 {
    const int3 at = int3(input.Position.xy, 0);
    const float4 normalDepth = NormalDepth.Load(at);
    const float3 ray = normalize(ViewRay(input.Position.xy * InverseRenderSize));

    float3 color;
    if (normalDepth.w > 0) {
        const float3 albedo = Albedo.Load(at).rgb;
        color = albedo * albedo * Irradiance.Load(at).rgb + Specular.Load(at).rgb + Reflection.Load(at).rgb;
        color = ApplyHaze(color, ray, normalDepth.w / max(0.05, dot(ray, CameraForward)));
    } else {
        color = SkyColor(ray);
    }
    if (HasParticles != 0) {
        const float4 particles = Particles.Load(at);
        color = color * (1 - particles.a) + particles.rgb;
    }
    if (DebugView != 0) {
        const float occlusion = OcclusionMode != 0 ? Occlusion.Load(at / int(3 - OcclusionMode)).r : 1;
        color = ShowPart(DebugView, at, normalDepth, occlusion);
    }
    return float4(color, 1);
}
