// How much of the light from everywhere reaches a point: for each of a few directions across the picture, how high the
// surroundings rise on both sides.

#include "../Frame.hlsli"

Texture2D<float> Depth : register(t0);
Texture2D<float4> NormalDepth : register(t1);
RWTexture2D<float2> Result : register(u0); // openness 0..1, distance

static const float kPi = 3.14159265;

// Distance along the view of a depth buffer's value.
float ViewDepth(int2 at) {
    return rcp(max(1e-7, Depth.Load(int3(at, 0)) * InverseViewProjection[2][3] + InverseViewProjection[3][3]));
}

// Good to a hundredth of a degree, and much cheaper than the exact one.
float FastAcos(float x) {
    const float a = abs(x);
    const float angle = (((-0.0187293 * a + 0.0742610) * a - 0.2121144) * a + 1.5707288) * sqrt(max(0, 1 - a));
    return x < 0 ? kPi - angle : angle;
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OcclusionSize)) return;
    const float2 scale = RenderSize * InverseOcclusionSize, middle = RenderSize * 0.5;
    const int2 last = int2(RenderSize) - 1;
    const int2 pixel = min(int2((float2(thread.xy) + 0.5) * scale), last);
    const float4 surface = NormalDepth.Load(int3(pixel, 0));
    if (surface.w <= 0) {
        Result[thread.xy] = float2(1, 0);
        return;
    }
    const float depth = ViewDepth(pixel), pixelsPerMetre = OcclusionRadiusScale / depth;
    const float radius = min(OcclusionRadius * pixelsPerMetre, OcclusionRadiusLimit);
    if (radius < 1.5) {
        Result[thread.xy] = float2(1, depth);
        return;
    }

    // Camera space: x to the right, y down as in the picture, z away.
    const float toMetres = 1 / OcclusionRadiusScale;
    const float3 position = float3((float2(pixel) + 0.5 - middle) * toMetres, 1) * depth;
    const float3 normal = float3(dot(surface.xyz, CameraRight), -dot(surface.xyz, CameraUp), dot(surface.xyz, CameraForward));
    const float3 toEye = -normalize(position);
    const float reach = radius / pixelsPerMetre, falloff = 1 / (reach * reach);

    const uint cell = (thread.x & 3) + (thread.y & 3) * 4;
    const float4 pair = OcclusionPattern[cell >> 1];
    const float2 random = cell & 1 ? pair.zw : pair.xy;
    float open = 0, whole = 0;
    for (uint slice = 0; slice < OcclusionSlices; ++slice) {
        const float angle = (float(slice) + random.x) / float(OcclusionSlices) * kPi;
        const float2 way = float2(cos(angle), sin(angle));

        // The slice's plane holds the eye and the way; the normal is seen within it.
        const float3 along = float3(way, 0) - toEye * dot(float3(way, 0), toEye);
        const float3 axis = normalize(cross(along, toEye));
        const float3 inPlane = normal - axis * dot(normal, axis);
        const float size = length(inPlane) + 1e-5;
        const float tilt = clamp(dot(inPlane, toEye) / size, -1, 1);
        const float n = dot(inPlane, along) < 0 ? -FastAcos(tilt) : FastAcos(tilt);

        // The highest rise on either side, from flat along the surface.
        float2 horizon = float2(cos(n + kPi * 0.5), cos(n - kPi * 0.5));
        const float2 flat = horizon;
        for (uint step = 0; step < OcclusionSteps; ++step) {
            const float far = Square((float(step) + random.y) / float(OcclusionSteps)) * radius;
            const int2 offset = int2(round(way * (far + 1.3)));
            for (int side = 0; side < 2; ++side) {
                const int2 at = side == 0 ? pixel + offset : pixel - offset;
                if (any(at < 0) || any(at > last)) continue;
                const float3 there = float3((float2(at) + 0.5 - middle) * toMetres, 1) * ViewDepth(at);
                const float3 rise = there - position;
                const float squared = dot(rise, rise);
                const float cosine = dot(rise, toEye) * rsqrt(squared + 1e-8);
                // What lies in the surface's own plane hides nothing, however coarsely it was drawn.
                const float above = dot(rise, normal) * rsqrt(squared + 1e-8);
                const float counts = saturate(1 - squared * falloff) * saturate(above * 12 - 0.6);
                if (side == 0) horizon.x = max(horizon.x, lerp(flat.x, cosine, counts));
                else horizon.y = max(horizon.y, lerp(flat.y, cosine, counts));
            }
        }
        const float h1 = FastAcos(clamp(horizon.x, -1, 1)), h2 = -FastAcos(clamp(horizon.y, -1, 1));
        const float sine = sin(n);
        open += size * 0.25 * (2 * tilt + 2 * (h1 + h2) * sine - cos(2 * h1 - n) - cos(2 * h2 - n));
        whole += size * (tilt + n * sine); // of a slice with nothing in the way
    }
    open = saturate(open / max(1e-4, whole));
    Result[thread.xy] = float2(pow(open, OcclusionIntensity), depth);
}
