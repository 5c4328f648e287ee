#ifndef RAY_LIGHTING_HLSLI
#define RAY_LIGHTING_HLSLI

// Light by tracing rays: shadows, occlusion, light from other surfaces, mirrors and glass. Each pixel sends few rays;
// what they leave noisy is filtered afterwards.

#include "Surroundings.hlsli"
#include "Platform.hlsli"

RaytracingAccelerationStructure SceneRays : register(t1, space3);

static const uint kRayCasters = 1, kRayEverything = 2, kRayOpaque = 4, kRayIndoors = 8; // instance masks
static const float kFarAway = 1000;

// How many metres a pixel covers a metre away.
float PixelSize() {
    const float4x4 m = UnjitteredViewProjection;
    return 2 * InverseRenderSize.y / length(float3(m._m01, m._m11, m._m21));
}

// The kinds of rays that this build of a shader knows. What it leaves out takes no registers from the rest.
#ifndef RAY_KINDS
#define RAY_KINDS 0xFF
#endif
bool Traces(uint kind) { return (RAY_KINDS & kind) != 0 && (RayTracingFlags & kind) != 0; }

struct RandomState {
    uint Value;
};

RandomState SeedRandom(float2 pixel) {
    RandomState state;
    state.Value = uint(pixel.x) * 1973u + uint(pixel.y) * 9277u + (FrameNumber & 1023u) * 26699u + 1u;
    return state;
}

float Random(inout RandomState state) {
    state.Value = state.Value * 747796405u + 2891336453u;
    const uint word = ((state.Value >> ((state.Value >> 28) + 4)) ^ state.Value) * 277803737u;
    return float((word >> 22 ^ word) & 0xFFFFFF) / 16777216.0;
}

float3 AnyPerpendicular(float3 v) { return normalize(abs(v.y) < 0.9 ? float3(-v.z, 0, v.x) : float3(0, v.z, -v.y)); }

// A direction within a cone around an axis.
float3 InCone(float3 axis, float cosine, inout RandomState random) {
    const float up = lerp(cosine, 1, Random(random)), angle = Random(random) * 6.2831853;
    const float3 x = AnyPerpendicular(axis), y = cross(axis, x);
    return axis * up + (x * cos(angle) + y * sin(angle)) * sqrt(saturate(1 - up * up));
}

// A direction over a surface, likelier the nearer to its normal.
float3 OverSurface(float3 normal, inout RandomState random) {
    const float radius = Random(random), angle = Random(random) * 6.2831853;
    const float3 x = AnyPerpendicular(normal), y = cross(normal, x);
    return normalize((x * cos(angle) + y * sin(angle)) * sqrt(radius) + normal * sqrt(1 - radius));
}

// A place on a triangle that a ray met.
struct HitPoint {
    float3 Position;
    float3 Normal; // towards the ray's origin
    float2 Uv;
    bool Outside;
};

HitPoint LocateHit(Surface surface, uint triangle_, float2 weights, float3 position, float3 direction) {
    const uint at = triangle_ * 12;
    float3 normal = 0;
    HitPoint hit;
    hit.Uv = 0;
    for (uint i = 0; i < 3; ++i) {
        const uint vertex = LoadWord(surface.IndexBuffer, at + i * 4) * 48;
        const float4 a = LoadFloats4(surface.VertexBuffer, vertex), b = LoadFloats4(surface.VertexBuffer, vertex + 16);
        const float weight = i == 0 ? 1 - weights.x - weights.y : i == 1 ? weights.x : weights.y;
        normal += float3(a.w, b.xy) * weight;
        hit.Uv += b.zw * weight;
    }
    const float3 x = asfloat(Items.Load3(surface.Transform)), y = asfloat(Items.Load3(surface.Transform + 16));
    const float3 z = asfloat(Items.Load3(surface.Transform + 32));
    const float3 turned = TransformNormal(normal, x, y, z);
    const float size = dot(turned, turned);
    hit.Normal = size > 0 ? turned * rsqrt(size) : -direction;
    hit.Outside = dot(hit.Normal, direction) < 0;
    if (!hit.Outside) hit.Normal = -hit.Normal;
    hit.Position = position;
    return hit;
}

// Whether a triangle with holes is solid where a ray meets it.
bool IsSolid(uint item, uint triangle_, float2 weights) {
    const Surface surface = LoadSurface(item);
    if (surface.AlphaCutoff <= 0) return true;
    if (surface.Textures0.x < 0) return surface.Color.a >= surface.AlphaCutoff;
    const HitPoint hit = LocateHit(surface, triangle_, weights, 0, float3(0, 1, 0));
    const float alpha = surface.Color.a * Textures[surface.Textures0.x].SampleLevel(LinearClamp, frac(hit.Uv), 1).a;
    return alpha >= surface.AlphaCutoff;
}

// Whether nothing lies between a point and the end of a ray.
bool IsOpen(float3 origin, float3 direction, float reach, uint mask) {
    RayDesc ray;
    ray.Origin = origin;
    ray.Direction = direction;
    ray.TMin = 0.001;
    ray.TMax = reach;
    RayQuery query;
    const uint anything = RAY_FLAG_ACCEPT_FIRST_HIT_AND_END_SEARCH | RAY_FLAG_SKIP_CLOSEST_HIT_SHADER;
    query.TraceRayInline(SceneRays, anything, mask, ray);
    while (query.Proceed())
        if (IsSolid(query.CandidateInstanceID(), query.CandidatePrimitiveIndex(), query.CandidateTriangleBarycentrics()))
            query.CommitNonOpaqueTriangleHit();
    return query.CommittedStatus() == COMMITTED_NOTHING;
}

// The light that a surface sends back along a ray: its own, and that of sun and sky on it.
float3 ShadeHit(Surface surface, HitPoint hit, bool sunlit) {
    float3 albedo = surface.Color.rgb;
    if (surface.Textures0.x >= 0) albedo *= Textures[surface.Textures0.x].SampleLevel(LinearClamp, frac(hit.Uv), 2).rgb;
    float3 light = AmbientLight(hit.Normal) * lerp(1, kShelteredLight, surface.Shelter);
    const float cosine = dot(hit.Normal, SunDirection);
    if (sunlit && cosine > 0) light += SunColor * (SunStrength * cosine);
    uint lamps = 4; // as many as anybody will notice in a mirror
    for (uint i = 0; i < surface.LightListLength && lamps > 0; ++i) {
        const PackedLight lamp = Lights[Items.Load(surface.FirstLight + i * 4)];
        const float3 offset = lamp.Position - hit.Position;
        if (dot(offset, offset) >= Square(lamp.Range) || dot(offset, hit.Normal) <= 0) continue;
        const float3 towards = normalize(offset);
        light += lamp.Color * (lamp.Intensity * LightFalloff(lamp, offset, towards) * dot(hit.Normal, towards));
        --lamps;
    }
    float3 own = surface.HasMaterial > 0 ? surface.Emissive : surface.Color.rgb * surface.EmissiveStrength;
    if (surface.Textures1.z >= 0) own *= Textures[surface.Textures1.z].SampleLevel(LinearClamp, frac(hit.Uv), 2).rgb;
    return albedo * light + own;
}

// What lies in a direction: follows mirrors and glass for some bounces.
float3 TraceLight(float3 origin, float3 direction, uint mask, uint bounces, out float distance) {
    distance = kFarAway;
    float3 through = 1;
    for (uint bounce = 0; bounce < bounces; ++bounce) {
        RayDesc ray;
        ray.Origin = origin;
        ray.Direction = direction;
        ray.TMin = 0.002;
        ray.TMax = kFarAway;
        RayQuery query;
        query.TraceRayInline(SceneRays, RAY_FLAG_NONE, mask, ray);
        while (query.Proceed())
            if (IsSolid(query.CandidateInstanceID(), query.CandidatePrimitiveIndex(),
                        query.CandidateTriangleBarycentrics()))
                query.CommitNonOpaqueTriangleHit();
        if (query.CommittedStatus() == COMMITTED_NOTHING) return through * SkyLight(direction);

        if (bounce == 0) distance = query.CommittedRayT();
        const Surface surface = LoadSurface(query.CommittedInstanceID());
        const float3 position = origin + direction * query.CommittedRayT();
        const HitPoint hit = LocateHit(surface, query.CommittedPrimitiveIndex(), query.CommittedTriangleBarycentrics(),
                                       position, direction);
        const bool glass = surface.Ior > 0 && Traces(kRayRefraction);
        const bool mirror = surface.Reflectivity > 0.5 && surface.Roughness < 0.2;
        if (bounce + 1 == bounces || (!glass && !mirror)) {
            const bool sunlit = dot(hit.Normal, SunDirection) > 0 && SunStrength > 0 && !IsSheltered(surface) &&
                                IsOpen(position + hit.Normal * 0.01, SunDirection, kFarAway, kRayCasters);
            return through * ApplyHaze(ShadeHit(surface, hit, sunlit), direction, query.CommittedRayT());
        }

        float3 next = reflect(direction, hit.Normal);
        if (glass) {
            const float3 refracted = refract(direction, hit.Normal, hit.Outside ? 1 / surface.Ior : surface.Ior);
            if (dot(refracted, refracted) > 0) next = refracted;
        }
        through *= surface.Color.rgb;
        origin = position + next * 0.002;
        direction = next;
    }
    return 0;
}

float SunLight(LitPoint p, float3 origin, float3 geometryNormal, float depth, float2 pixel, inout RandomState random) {
    if (SunStrength <= 0 || dot(p.Normal, SunDirection) <= 0) return 0;
    if (!Traces(kRayShadows) || (SplitScreen > 0 && pixel.x < SplitScreen))
        return SunStrength * SunShadow(p.Position, geometryNormal, depth, pixel);
    const bool soft = Traces(kRaySoftShadows);
    const float3 direction = soft ? InCone(SunDirection, cos(0.5 * SunSize), random) : SunDirection;
    return IsOpen(origin, direction, kFarAway, kRayCasters) ? SunStrength : 0;
}

void AddTracedLight(uint index, LitPoint p, float3 origin, float2 pixel, inout RandomState random, inout Lit lit) {
    const PackedLight light = Lights[index];
    const float3 offset = light.Position - p.Position;
    if (dot(offset, offset) >= Square(light.Range) || dot(offset, p.Normal) <= 0) return;
    const float3 towards = normalize(offset);
    float strength = light.Intensity * LightFalloff(light, offset, towards);
    if (strength < 0.002) return;
    if (!Traces(kRayShadows) || (SplitScreen > 0 && pixel.x < SplitScreen)) {
        if (light.NoShadow == 0) strength *= LocalShadow(index, p.Position, p.Normal, pixel);
    } else if (light.NoShadow == 0) {
        const float3 jitter = float3(Random(random), Random(random), Random(random)) * 2 - 1;
        const bool soft = Traces(kRaySoftShadows);
        const float3 path = light.Position + (soft ? jitter * light.Radius : 0) - origin;
        const float reach = length(path);
        if (!IsOpen(origin, path / reach, reach - 0.05, kRayCasters)) return;
    }
    AddLight(p, towards, light.Color * strength, lit);
}

// All the light of a pixel. `around` is what comes from all sides unless rays find it, `occlusion` how much of it
// reaches into the surface's own creases; `mirrored` is what the surface reflects, already weighted, or only the weight
// while reflections are found on the screen.
void LightWithRays(LitPoint p, float3 geometryNormal, float depth, float2 pixel, Surface surface, float3 around,
                   float occlusion, inout Lit lit, out float3 mirrored) {
    RandomState random = SeedRandom(pixel);
    // Rays meet the finest mesh; the coarser one on the screen may lie two pixels' width beneath it.
    const float3 origin = p.Position + geometryNormal * (0.002 + 2 * depth * PixelSize());
    const bool sheltered = IsSheltered(surface);
    // A cabin mirrors only itself: the hull around it, which its pilot doesn't see, reaches into it.
    const uint mask = surface.Shelter > 0 ? kRayIndoors : kRayEverything;
    const float sun = sheltered ? 0 : SunLight(p, origin, geometryNormal, depth, pixel, random);
    if (sun > 0) AddSun(p, sun, lit);
    for (uint i = 0; i < surface.LightListLength; ++i)
        AddTracedLight(Items.Load(surface.FirstLight + i * 4), p, origin, pixel, random, lit);

    // Light from around: off the nearest surface in a chance direction, or from the sky.
    float distance;
    if (Traces(kRayGlobalIllumination)) {
        const float3 direction = OverSurface(p.Normal, random);
        const float3 met = TraceLight(origin, direction, mask, 1, distance);
        // A ray that finds a lamp by chance would leave a white dot, and lamps shine by themselves.
        const float3 calm = met * min(1, lerp(8, 0.5, NightFactor) / max(1e-3, Luminance(met)));
        lit.Diffuse += (distance < kFarAway ? calm : AmbientFrom(direction)) * occlusion;
    } else {
        float open = 1;
        if (Traces(kRayAmbientOcclusion))
            open = IsOpen(origin, OverSurface(p.Normal, random), sheltered ? 0.4 : 4, kRayOpaque) ? 1 : 0.15;
        lit.Diffuse += around * open;
    }

    mirrored = EnvironmentReflectance(p) * occlusion;
    const bool worthTracing = Luminance(mirrored) > 0.02 && p.Roughness < 0.7;
    if (Traces(kRayReflections) && worthTracing) {
        float3 direction = reflect(-p.ToEye, p.Normal);
        const bool glossy = Traces(kRayGlossyReflections);
        if (glossy) direction = InCone(direction, 1 - 0.5 * Square(Square(p.Roughness)) - 0.02 * p.Roughness, random);
        if (dot(direction, geometryNormal) > 0) {
            const float3 met = TraceLight(origin, direction, mask, MaxBounces, distance);
            // Damp soil spreads a lamp's light, and rain stirs every puddle: a single ray would draw the lamp's own white
            // shape there, cut off where the water ends.
            const float spread = 0.04 / Square(Square(p.Roughness) + 0.002);
            const float most = lerp(glossy ? 64 : min(spread, 8), min(spread, 1.5), NightFactor);
            mirrored *= met * min(1, most / max(1e-3, Luminance(met)));
        } else {
            mirrored *= AmbientLight(p.Normal);
        }
    } else {
        MirrorShelter(surface, around, lit, mirrored);
        if (SsrMode == 0 && !sheltered) mirrored *= MirroredSurroundings(p);
    }

    // Highlights of shadowed lights are as noisy as the shadows: they are filtered with the mirrored light.
    if (SsrMode == 0) {
        mirrored += lit.Specular;
        lit.Specular = 0;
    }

    // Glass shows what is behind it.
    if (surface.Ior > 0 && Traces(kRayRefraction)) {
        const float3 into = refract(-p.ToEye, p.Normal, 1 / surface.Ior);
        const float3 behind = TraceLight(p.Position + into * 0.01, into, mask, MaxBounces, distance);
        lit.Specular += behind * surface.Color.rgb * (1 - EnvironmentReflectance(p));
        lit.Diffuse = 0;
    }
}

#endif
