// What surfaces mirror: the picture itself where a ray found something, else their surroundings.

#include "Surroundings.hlsli"
#include "Ssr/Ssr.hlsli"

// The pass's constants lie where a draw has its world matrix.
uint NormalDepthSlot() { return asuint(World[0][0]); }
uint HistorySlot() { return asuint(World[1][0]); }

Texture2D<float4> Reflection : register(t2);
RWTexture2D<float4> Result : register(u0);

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= RenderSize)) return;
    const int3 at = int3(thread.xy, 0);
    const float4 surface = Textures[NormalDepthSlot()].Load(at), reflection = Reflection.Load(at);
    float3 mirrored = 0;
    if (surface.w > 0 && any(reflection.rgb > 0)) {
        const float2 uv = (float2(thread.xy) + 0.5) * InverseRenderSize;
        float4 found = 0;
        if (IsMirror(reflection))
            found = Textures[HistorySlot()].SampleLevel(LinearClamp, uv * SsrSize / SsrAllocatedSize, 0);
        if (SsrFlags & kSsrDebug) {
            mirrored = found.rgb;
        } else {
            const float3 ray = ViewRay(uv);
            LitPoint p;
            p.Position = CameraPosition + ray * (surface.w / dot(ray, CameraForward));
            p.Normal = surface.xyz;
            p.ToEye = -normalize(ray);
            p.Roughness = reflection.a;
            p.Reflectance = 0;
            mirrored = reflection.rgb * (found.rgb + MirroredSurroundings(p) * (1 - saturate(found.a)));
        }
    }
    Result[thread.xy] = float4(mirrored, reflection.a);
}
