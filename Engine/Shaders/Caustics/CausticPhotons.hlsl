// Sends light through glass and notes where it lands in the picture.

#include "../RayLighting.hlsli"

// The photons of one glass item; they lie where a draw has its constants.
cbuffer Photons : register(b1) {
    float3 Center; // the sphere around the item
    float Radius;
    uint GlassItem;
    uint PhotonCount;
    uint Seed;
    float PixelScale; // pixels that a metre covers at a distance of one
    uint CounterOffset;
};
Texture2D<float4> NormalDepth : register(t2);
RWByteAddressBuffer Landed : register(u0); // three fixed-point numbers a pixel, then counters

static const float kFixedPoint = 1024;
static const float kGlassIor = 1.5; // of materials, which only tell how much light passes

// 0 where no light passes.
float RefractiveIndex(Surface surface) {
    if (surface.HasMaterial > 0 && surface.Ior <= 0) return surface.Reflectivity > 0 ? kGlassIor : 0;
    return surface.Ior;
}

// The pixel that shows a point, or (-1, -1) when something hides it.
int2 FindPixel(float3 position, out float depth) {
    const float4 clip = mul(float4(position, 1), ViewProjection);
    depth = clip.w;
    if (clip.w <= 0 || max(abs(clip.x), abs(clip.y)) >= clip.w) return int2(-1, -1);
    const int2 pixel = int2((clip.xy / clip.w * float2(0.5, -0.5) + 0.5) * RenderSize);
    const float visible = NormalDepth.Load(int3(pixel, 0)).w;
    return abs(visible - clip.w) < 0.02 * clip.w + 0.02 ? pixel : int2(-1, -1);
}

[numthreads(64, 1, 1)]
void CSMain(uint3 thread : SV_DispatchThreadID) {
    if (thread.x >= PhotonCount) return;
    RandomState random;
    random.Value = thread.x * 9781u + Seed * 26699u + 7u;

    // Parallel light over a disc as wide as the item.
    const float3 x = AnyPerpendicular(SunDirection), y = cross(SunDirection, x);
    const float distance = sqrt(Random(random)) * Radius, angle = Random(random) * 6.2831853;
    float3 origin = Center + (x * cos(angle) + y * sin(angle)) * distance + SunDirection * (Radius * 2);
    float3 direction = -SunDirection;
    float3 flux = SunColor * (SunStrength * 3.14159265 * Radius * Radius / float(PhotonCount));

    for (uint bounce = 0; bounce < MaxBounces; ++bounce) {
        RayDesc ray;
        ray.Origin = origin;
        ray.Direction = direction;
        ray.TMin = 0.002;
        ray.TMax = kFarAway;
        RayQuery query;
        query.TraceRayInline(SceneRays, RAY_FLAG_FORCE_OPAQUE, kRayEverything, ray);
        query.Proceed();
        if (query.CommittedStatus() == COMMITTED_NOTHING) return;
        const uint item = query.CommittedInstanceID();
        if (bounce == 0 && item != GlassItem) return;

        const Surface surface = LoadSurface(item);
        const float3 position = origin + direction * query.CommittedRayT();
        const HitPoint hit = LocateHit(surface, query.CommittedPrimitiveIndex(), query.CommittedTriangleBarycentrics(),
                                       position, direction);
        const float ior = RefractiveIndex(surface);
        if (ior <= 0) {
            float depth;
            const int2 pixel = FindPixel(position, depth);
            if (pixel.x < 0) return;
            // A pixel shows the more surface the farther away and the flatter it lies.
            const float facing = max(0.05, abs(dot(hit.Normal, normalize(position - CameraPosition))));
            const float area = Square(depth / PixelScale) / facing;
            const uint3 light = uint3(min(flux / area, 64) * kFixedPoint);
            const uint at = (uint(pixel.y) * uint(RenderSize.x) + uint(pixel.x)) * 12;
            Landed.InterlockedAdd(at, light.x);
            Landed.InterlockedAdd(at + 4, light.y);
            Landed.InterlockedAdd(at + 8, light.z);
            Landed.InterlockedAdd(CounterOffset, 1);
            return;
        }
        const float3 refracted = refract(direction, hit.Normal, hit.Outside ? 1 / ior : ior);
        direction = dot(refracted, refracted) > 0 ? refracted : reflect(direction, hit.Normal);
        origin = position + direction * 0.002;
        flux *= surface.Color.rgb * (surface.HasMaterial > 0 ? surface.Reflectivity : 1);
    }
}
