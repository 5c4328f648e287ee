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

// A surface's point in camera space: x to the right, y down as in the picture, z away.
struct Viewed {
    float3 Position, Normal, ToEye;
    float Falloff; // of what hides it, over the squared distance
};

// How high a pixel rises over a surface, as the cosine of its angle to the eye: as high as the flat surface itself where
// it hides nothing.
float RiseOf(int2 at, Viewed p, float flat) {
    const int2 inside = clamp(at, 0, int2(RenderSize) - 1);
    const float2 place = (float2(at) + 0.5 - RenderSize * 0.5) / OcclusionRadiusScale;
    const float3 rise = float3(place, 1) * ViewDepth(inside) - p.Position;
    const float squared = dot(rise, rise), inverse = rsqrt(squared + 1e-8);
    // What lies in the surface's own plane hides nothing, however coarsely it was drawn.
    const float above = dot(rise, p.Normal) * inverse;
    const float counts = saturate(1 - squared * p.Falloff) * saturate(above * 12 - 0.6);
    return all(at == inside) ? lerp(flat, dot(rise, p.ToEye) * inverse, counts) : flat;
}

[numthreads(8, 8, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (any(float2(thread.xy) >= OcclusionSize)) return;
    const float2 scale = RenderSize * InverseOcclusionSize;
    const int2 pixel = min(int2((float2(thread.xy) + 0.5) * scale), int2(RenderSize) - 1);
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

    Viewed p;
    p.Position = float3((float2(pixel) + 0.5 - RenderSize * 0.5) / OcclusionRadiusScale, 1) * depth;
    p.Normal = float3(dot(surface.xyz, CameraRight), -dot(surface.xyz, CameraUp), dot(surface.xyz, CameraForward));
    p.ToEye = -normalize(p.Position);
    p.Falloff = Square(pixelsPerMetre / radius);
    const float facing = dot(p.Normal, p.ToEye);

    const uint cell = (thread.x & 3) + (thread.y & 3) * 4;
    const float4 pair = OcclusionPattern[cell >> 1];
    const float2 random = cell & 1 ? pair.zw : pair.xy;
    float open = 0, whole = 0;
    for (uint slice = 0; slice < OcclusionSlices; ++slice) {
        const float angle = (float(slice) + random.x) / float(OcclusionSlices) * kPi;
        const float2 way = float2(cos(angle), sin(angle));

        // The slice's plane holds the eye and the way. Within it the normal leans from the eye by an angle.
        const float wayToEye = dot(way, p.ToEye.xy);
        const float lean = (dot(way, p.Normal.xy) - wayToEye * facing) * rsqrt(max(1e-8, 1 - wayToEye * wayToEye));
        const float size = sqrt(facing * facing + lean * lean) + 1e-5;
        const float cosine = clamp(facing / size, -1, 1), sine = lean / size;

        // The highest rise on either side, from flat along the surface.
        const float2 flat = float2(-sine, sine);
        float2 horizon = flat;
        for (uint step = 0; step < OcclusionSteps; ++step) {
            const float far = Square((float(step) + random.y) / float(OcclusionSteps)) * radius;
            const int2 offset = int2(round(way * (far + 1.3)));
            horizon.x = max(horizon.x, RiseOf(pixel + offset, p, flat.x));
            horizon.y = max(horizon.y, RiseOf(pixel - offset, p, flat.y));
        }
        horizon = clamp(horizon, -1, 1);

        // The light between both horizons; its terms cos(2h - n) come from the cosines of h and n.
        const float2 steep = sqrt(1 - horizon * horizon), twice = 2 * horizon * horizon - 1;
        const float between = FastAcos(horizon.x) - FastAcos(horizon.y);
        open += size * 0.25 *
                (2 * cosine + 2 * between * sine - (twice.x + twice.y) * cosine -
                 2 * (horizon.x * steep.x - horizon.y * steep.y) * sine);
        whole += size * (cosine + (lean < 0 ? -FastAcos(cosine) : FastAcos(cosine)) * sine); // with nothing in the way
    }
    open = saturate(open / max(1e-4, whole));
    Result[thread.xy] = float2(pow(open, OcclusionIntensity), depth);
}
