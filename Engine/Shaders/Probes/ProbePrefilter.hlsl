// One level of a probe's cube: its surroundings as a surface of one roughness mirrors them.

#include "../Frame.hlsli"
#include "CubeFace.hlsli"

cbuffer Pass : register(b2) {
    uint Size;
    uint FirstSlice;
    float Roughness;
    uint Unused;
};
TextureCube<float4> Captured : register(t0);
RWTexture2DArray<float4> Result : register(u0);
SamplerState LinearClamp : register(s1);

static const uint kSamples = 24;

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(thread.xy >= Size)) return;
    const float2 place = (float2(thread.xy) + 0.5) / float(Size) * 2 - 1;
    const float3 normal = normalize(FaceDirection(thread.z, place));
    const uint3 at = uint3(thread.xy, FirstSlice + thread.z);
    if (Roughness == 0) {
        Result[at] = float4(Captured.SampleLevel(LinearClamp, normal, 0).rgb, 1);
        return;
    }

    // Rays as a surface with this normal would mirror them towards an eye right above it. Each stands for a part of the
    // sphere, and reads the level whose texels are as large.
    uint width, height, levels;
    Captured.GetDimensions(0, width, height, levels);
    const float a2 = Square(Square(Roughness));
    const float3 x = normalize(abs(normal.y) < 0.9 ? float3(-normal.z, 0, normal.x) : float3(0, normal.z, -normal.y));
    const float3 y = cross(normal, x);
    float3 sum = 0;
    float weights = 0;
    for (uint i = 0; i < kSamples; ++i) {
        const float share = (float(i) + 0.5) / float(kSamples), angle = float(i) * 2.39996323;
        const float cosine = sqrt((1 - share) / (1 + (a2 - 1) * share)), sine = sqrt(1 - cosine * cosine);
        const float3 halfway = x * (cos(angle) * sine) + y * (sin(angle) * sine) + normal * cosine;
        const float3 direction = reflect(-normal, halfway);
        const float received = dot(normal, direction);
        if (received <= 0) continue;
        const float density = a2 / (3.14159265 * Square(cosine * cosine * (a2 - 1) + 1)) * 0.25;
        const float texels = 6.0 * float(width * width) / (12.566371 * float(kSamples) * density);
        const float level = max(0, 0.5 * log2(texels) + 1);
        sum += Captured.SampleLevel(LinearClamp, direction, level).rgb * received;
        weights += received;
    }
    Result[at] = float4(sum / max(1e-4, weights), 1);
}
