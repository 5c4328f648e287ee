// Puts the scene together: light on its surfaces, reflections, sky, haze, particles.

#include "FullScreen.hlsli"
#include "Sky.hlsli"

cbuffer Pass : register(b2) {
    uint DebugView;
    uint HasParts; // the surfaces' light comes as albedo, irradiance and highlights
    uint Unused;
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

// How open a pixel's surroundings are, from the occlusion's own pixels on the same surface.
float Openness(float2 pixel, float depth) {
    if (OcclusionMode == 2) return Occlusion.Load(int3(pixel, 0)).r;
    const float2 place = pixel * OcclusionSize * InverseRenderSize - 0.5, f = frac(place);
    const int2 first = int2(floor(place)), last = int2(OcclusionSize) - 1;
    const float sharpness = 1 / (0.05 * depth);
    float sum = 0, weights = 0;
    [unroll] for (int i = 0; i < 4; ++i) {
        const int2 corner = int2(i & 1, i >> 1);
        const float2 there = Occlusion.Load(int3(clamp(first + corner, 0, last), 0)).rg;
        const float2 near = lerp(1 - f, f, float2(corner));
        const float weight = near.x * near.y * (saturate(1 - abs(there.g - depth) * sharpness) + 1e-3);
        sum += there.r * weight;
        weights += weight;
    }
    return sum / max(1e-6, weights);
}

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
        // Only light from everywhere is kept out; what the sun and the lamps reach has its shadows.
        const float open = OcclusionMode != 0 ? Openness(input.Position.xy, normalDepth.w) : 1;
        const float4 specular = Specular.Load(at);
        const float unoccluded = 1 - specular.a * (1 - open);
        if (HasParts != 0) {
            const float3 albedo = Albedo.Load(at).rgb;
            color = albedo * albedo * Irradiance.Load(at).rgb * unoccluded + specular.rgb;
        } else {
            color = specular.rgb * unoccluded;
        }
        color += Reflection.Load(at).rgb * (RayTracingFlags & kRayReflections ? 1 : open);
        color = ApplyHaze(color, ray, normalDepth.w / max(0.05, dot(ray, CameraForward)));
    } else {
        color = SkyColor(ray);
    }
    if (HasParticles != 0) {
        const float4 particles = Particles.Load(at);
        color = color * (1 - particles.a) + particles.rgb;
    }
    [branch] if (BackdropLight < 1) color *= IsBackdrop(normalDepth.w) ? BackdropLight : 1;
    if (DebugView != 0) {
        const float occlusion = OcclusionMode != 0 && normalDepth.w > 0 ? Openness(input.Position.xy, normalDepth.w) : 1;
        color = ShowPart(DebugView, at, normalDepth, occlusion);
    }
    return float4(color, normalDepth.w); // The distance comes along for the passes that gather neighbours.
}
