// Draws the surroundings of a reflection probe, one face of its cube at a time; also the pictures of other cameras.

#include "CaptureLighting.hlsli"
#include "FullScreen.hlsli"

CaptureOutput VSCapture(CaptureVertex input) {
    CaptureOutput output = PlaceVertex(input);
    output.Position = mul(float4(output.World, 1), ViewProjection);
    return output;
}

float4 PSCapture(CaptureOutput input, bool frontFace : SV_IsFrontFace) : SV_Target0 {
    const Surface surface = LoadSurface(ItemIndex);
    const float4 base = BaseColor(surface, input.Uv);
    if (surface.AlphaCutoff > 0 && base.a < surface.AlphaCutoff) discard;
    const float3 normal = normalize(input.Normal) * (frontFace ? 1 : -1);
    float roughness = surface.Roughness;
    const float3 color = WeatheredColor(input, surface, base.rgb, normal, roughness);
    float3 light = MattLight(input, surface, color, normal, AmbientAt(input.World, normal));

    // What this surface mirrors itself, as the probe saw it last.
    LitPoint p;
    p.Position = input.World;
    p.Normal = normal;
    p.ToEye = normalize(CameraPosition - input.World);
    p.Roughness = roughness;
    p.Reflectance = surface.HasMaterial > 0 ? lerp(0.04, base.rgb, surface.Metallic) : surface.Reflectivity;
    light += EnvironmentReflectance(p) * MirroredSurroundings(p);
    const float3 offset = input.World - CameraPosition;
    const float distance = length(offset);
    return float4(ApplyHaze(light, offset / distance, distance), 1);
}

FullScreenOutput VSSky(uint vertex : SV_VertexID) { return FullScreenTriangle(vertex); }

float4 PSSky(FullScreenOutput input) : SV_Target0 {
    return float4(SkyLight(normalize(ViewRay(input.Position.xy * InverseRenderSize))), 1);
}
