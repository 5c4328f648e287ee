#ifndef SURROUNDINGS_HLSLI
#define SURROUNDINGS_HLSLI

// Light that reaches a point from everything around it, as the probes nearby have seen it; where there are none, from
// the sky and the ground.

#include "Lighting.hlsli"

static const uint kProbeEntryBytes = 48;

// Where a ray from inside a probe's volume leaves it, seen from the probe.
float3 LeaveBox(float3 offset, float3 direction, float3 extents) {
    const float3 safe = abs(direction) < 1e-5 ? 1e-5 : direction;
    const float3 reach = (extents * (safe < 0 ? -1.0 : 1.0) - offset) / safe;
    return offset + direction * min(reach.x, min(reach.y, reach.z));
}
float3 LeaveSphere(float3 offset, float3 direction, float radius) {
    const float along = dot(offset, direction);
    return offset + direction * (sqrt(max(0, along * along + radius * radius - dot(offset, offset))) - along);
}

// What stands behind walls mirrors them instead of the sky.
void MirrorShelter(Surface surface, float3 around, inout Lit lit, inout float3 mirrored) {
    lit.Specular += mirrored * around * surface.Shelter;
    mirrored *= 1 - surface.Shelter;
}

// What a surface mirrors of its surroundings; rough ones mirror them blurred.
float3 MirroredSurroundings(LitPoint p) {
    if (p.Roughness > 0.98) return AmbientLight(p.Normal); // Soil mirrors everything at once.
    const float3 direction = reflect(-p.ToEye, p.Normal);
    const float level = p.Roughness * ProbeMaxMip;
    float3 light = 0;
    float left = 1;
    for (uint i = 0; i < ProbeCount && left > 0.01; ++i) {
        const uint at = (ProbeFirstEntry + i) * kProbeEntryBytes;
        const float4 center = LoadFloats4(ProbeListIndex, at), extents = LoadFloats4(ProbeListIndex, at + 16);
        const float4 look = LoadFloats4(ProbeListIndex, at + 32); // shape, intensity
        const float3 offset = p.Position - center.xyz, room = extents.xyz - abs(offset);
        const bool isSphere = asuint(look.x) == 1;
        const float inside = isSphere ? extents.x - length(offset) : min(room.x, min(room.y, room.z));
        if (inside <= 0) continue;
        const float weight = left * saturate(inside / max(0.001, extents.w));
        const float3 aim =
            isSphere ? LeaveSphere(offset, direction, extents.x) : LeaveBox(offset, direction, extents.xyz);
        const float4 place = float4(aim, float(asint(center.w)));
        light += CubeArrays[ProbeArrayIndex].SampleLevel(LinearClamp, place, level).rgb * (look.y * weight);
        left -= weight;
    }
    if (left <= 0.01) return light;

    // The sky is sharper as it is than in its probe.
    const float blurred = ProbeGlobalSlot < 0 ? 0 : saturate(p.Roughness * 5 - 1);
    float3 sky = 0;
    if (blurred < 1) sky = MirroredSky(p) * (1 - blurred);
    if (blurred > 0) {
        const float4 place = float4(direction, float(ProbeGlobalSlot));
        sky += CubeArrays[ProbeArrayIndex].SampleLevel(LinearClamp, place, level).rgb * blurred;
    }
    return light + sky * left;
}

// What a volume's probes get at a place through one face of their cubes, by its share in the whole.
float4 VolumeLight(int volume, float3 at, float face, float share) {
    if (share <= 0) return 0;
    return Volumes[volume].SampleLevel(LinearClamp, float3((at.x + face) / 6, at.y, at.z), 0) * share;
}

// The light on a surface from all around. Each probe of a volume keeps what it gets from the six directions of the
// axes, side by side in one texture; the fourth channel is 0 for probes inside of things.
float3 AmbientAt(float3 position, float3 normal) {
    float3 light = 0;
    float left = 1;
    for (uint i = 0; i < IrradianceCount && left > 0.01; ++i) {
        const IrradianceVolumeGpu volume = IrradianceVolumes[i];
        const float3 cell = (position - volume.Origin) / volume.CellSize;
        const float3 low = cell * volume.CellSize, high = (volume.Counts - cell) * volume.CellSize;
        const float inside = min(min(low.x, low.z), min(high.x, min(high.y, high.z)));
        if (min(inside, low.y) <= 0) continue;

        // From a place before the surface: the light behind it must not shine through.
        const float3 at = clamp(cell + normal * 0.5, 0.5, volume.Counts - 0.5) / volume.Counts;
        // Most walls and floors, uneven ones too, need one sample instead of three.
        const float3 facing = max(0, normal * normal - 0.02);
        const float4 sum = VolumeLight(volume.TextureIndex, at, normal.x < 0 ? 1 : 0, facing.x) +
                           VolumeLight(volume.TextureIndex, at, normal.y < 0 ? 3 : 2, facing.y) +
                           VolumeLight(volume.TextureIndex, at, normal.z < 0 ? 5 : 4, facing.z);
        if (sum.a < 0.01) continue;
        // It ends gently, but for its underside: the ground lies close to that.
        const float share = min(inside / max(volume.Parameter, volume.EdgeWidth), low.y / volume.EdgeWidth);
        const float weight = left * saturate(share);
        light += sum.rgb * (weight / sum.a);
        left -= weight;
    }
    return left > 0.01 ? light + AmbientLight(normal) * left : light;
}

#endif
