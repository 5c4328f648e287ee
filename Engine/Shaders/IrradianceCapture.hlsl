// Draws what an irradiance probe sees, six small faces a probe. The fourth channel is 1 for surfaces and -1 for their
// backs, which only a probe inside of things can see.

#include "CaptureLighting.hlsli"

static const uint kFaceBytes = 80;
static const float kAroundShare = 0.35; // Most of a room's inside never sees the sky.

CaptureOutput VSCapture(CaptureVertex input) {
    CaptureOutput output = PlaceVertex(input);
    const uint at = (FadeLevel >> 8) * kFaceBytes;
    const float3 p = output.World;
    output.Position = p.x * LoadFloats4(IrradianceFaceBuffer, at) + p.y * LoadFloats4(IrradianceFaceBuffer, at + 16) +
                      p.z * LoadFloats4(IrradianceFaceBuffer, at + 32) + LoadFloats4(IrradianceFaceBuffer, at + 48);
    return output;
}

float4 PSCapture(CaptureOutput input, bool frontFace : SV_IsFrontFace) : SV_Target0 {
    const Surface surface = LoadSurface(ItemIndex);
    const float4 base = BaseColor(surface, input.Uv);
    if (surface.AlphaCutoff > 0 && base.a < surface.AlphaCutoff) discard;
    if (!frontFace && !(FadeLevel & 1)) return float4(0, 0, 0, -1);
    const float3 normal = normalize(input.Normal) * (frontFace ? 1 : -1);
    float roughness = 1;
    const float3 color = WeatheredColor(input, surface, base.rgb, normal, roughness);
    return float4(MattLight(input, surface, color, normal, AmbientLight(normal) * kAroundShare), 1);
}
