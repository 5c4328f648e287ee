// Decides on the GPU what the frame draws. Things that were seen in the last frame are drawn first, into the depth
// buffer alone; whatever lies wholly behind their depth is left out. Lists are made in three steps, so that they come
// out in the same order every time: each chunk of 256 draws counts its own, one group adds the counts up, and each
// chunk copies its draws to their places.

#include "Frame.hlsli"

cbuffer Occlusion : register(b0, space4) {
    uint Pass; // 0 early, 1 late
    uint Stamp;
    uint PreviousStamp; // 0: nothing is known of the last frame
    uint ChunkCount;
    uint4 BatchStarts; // chunks
    uint IsCulling;
    uint PyramidLevels;
    uint Level;
    uint Capacity; // draws between two lists
    uint2 PictureSize;
    uint2 PyramidSize;
};
ByteAddressBuffer Draws : register(t0, space4);
ByteAddressBuffer Candidates : register(t1, space4);
RWByteAddressBuffer Flags : register(u0, space4);  // what becomes of each draw
RWByteAddressBuffer Chunks : register(u1, space4); // 16 bytes each: early, late and final draws, then triangles
RWByteAddressBuffer Lists : register(u2, space4);
RWByteAddressBuffer Counts : register(u3, space4);
RWByteAddressBuffer Visibility : register(u4, space4); // the last frame's stamp in which an item was seen
Texture2D<float> Depth : register(t2, space4);
Texture2D<float> Pyramid : register(t3, space4);
RWTexture2D<float> FinerLevel : register(u5, space4);
RWTexture2D<float> CoarserLevel : register(u6, space4);

static const uint kEarly = 1, kLate = 2, kFinal = 4;
// A candidate's last word: empty, or a bit and the place where the last frame noted whether the item was seen.
static const uint kEmpty = 0x80000000, kAlwaysSeen = 1;
static const uint kDrawBytes = 200, kIndexCountAt = 176;

groupshared uint4 g_Counts[256];

struct Candidate {
    float3 Center;
    uint Item;
    float3 Extent;
    uint Look;
};

Candidate LoadCandidate(uint slot) {
    const uint4 a = Candidates.Load4(slot * 32), b = Candidates.Load4(slot * 32 + 16);
    Candidate candidate;
    candidate.Center = asfloat(a.xyz);
    candidate.Item = a.w;
    candidate.Extent = asfloat(b.xyz);
    candidate.Look = b.w;
    return candidate;
}

// Whether nothing that was drawn so far hides a box.
bool IsInView(Candidate candidate) {
    if (candidate.Look & kAlwaysSeen) return true;
    float2 low = 1e9, high = -1e9;
    float nearest = 0;
    for (uint corner = 0; corner < 8; ++corner) {
        const float3 side = float3(corner & 1 ? 1 : -1, corner & 2 ? 1 : -1, corner & 4 ? 1 : -1);
        const float4 clip = mul(float4(candidate.Center + candidate.Extent * side, 1), ViewProjection);
        if (clip.w < 0.05) return true; // It reaches behind the eye.
        const float3 place = clip.xyz / clip.w;
        low = min(low, place.xy);
        high = max(high, place.xy);
        nearest = max(nearest, place.z);
    }
    // In texels of the pyramid's first level, which halves the picture; a pixel more for what rounding hides.
    const float2 size = float2(PictureSize) * 0.5;
    const float2 first = float2(low.x * 0.5 + 0.5, 0.5 - high.y * 0.5) * size - 0.5;
    const float2 last = float2(high.x * 0.5 + 0.5, 0.5 - low.y * 0.5) * size + 0.5;
    const int2 from = int2(clamp(first, 0, size - 0.5)), to = int2(clamp(last, 0, size - 0.5));
    // The level at which four texels cover it.
    const int2 span = to - from;
    uint level = 0;
    while (level + 1 < PyramidLevels && any((to >> level) - (from >> level) > 1)) ++level;
    const int2 a = from >> level, b = to >> level;
    const float farthest = min(min(Pyramid.Load(int3(a, level)), Pyramid.Load(int3(b, level))),
                               min(Pyramid.Load(int3(a.x, b.y, level)), Pyramid.Load(int3(b.x, a.y, level))));
    return nearest >= farthest;
}

// Adds up the group's counts; each thread gets the sum before it, the last value is the whole.
uint4 SumBefore(uint index, uint4 own, out uint4 whole) {
    g_Counts[index] = own;
    GroupMemoryBarrierWithGroupSync();
    for (uint step = 1; step < 256; step *= 2) {
        uint4 sum = g_Counts[index];
        if (index >= step) sum += g_Counts[index - step];
        GroupMemoryBarrierWithGroupSync();
        g_Counts[index] = sum;
        GroupMemoryBarrierWithGroupSync();
    }
    whole = g_Counts[255];
    return g_Counts[index] - own;
}

[numthreads(256, 1, 1)]
void CSClassify(uint3 group : SV_GroupID, uint index : SV_GroupIndex) {
    const uint slot = group.x * 256 + index;
    const Candidate candidate = LoadCandidate(slot);
    uint flags = 0, triangles = 0;
    if (candidate.Look != kEmpty) {
        if (Pass == 0) {
            const bool wasSeen = PreviousStamp == 0 || Visibility.Load((candidate.Look >> 1) * 4) == PreviousStamp;
            if (IsCulling == 0 || wasSeen || candidate.Look & kAlwaysSeen) flags = kEarly;
        } else {
            flags = Flags.Load(slot * 4) & kEarly;
            if (IsInView(candidate)) {
                Visibility.Store(candidate.Item * 4, Stamp);
                flags |= flags & kEarly ? kFinal : kLate | kFinal;
                triangles = Draws.Load(slot * kDrawBytes + kIndexCountAt) / 3;
            }
        }
    }
    Flags.Store(slot * 4, flags);
    uint4 whole;
    SumBefore(index, uint4(flags & kEarly ? 1 : 0, flags & kLate ? 1 : 0, flags & kFinal ? 1 : 0, triangles), whole);
    if (index == 0) Chunks.Store4(group.x * 16, whole);
}

// Where each chunk's draws begin in its batch's part of the lists.
[numthreads(256, 1, 1)]
void CSScan(uint index : SV_GroupIndex) {
    uint triangles = 0;
    for (uint batch = 0; batch < 4; ++batch) {
        const uint first = BatchStarts[batch], end = batch < 3 ? BatchStarts[batch + 1] : ChunkCount;
        uint4 total = 0;
        for (uint at = first; at < end; at += 256) {
            const uint chunk = at + index;
            const uint4 own = chunk < end ? Chunks.Load4(chunk * 16) : uint4(0, 0, 0, 0);
            uint4 whole;
            const uint4 before = SumBefore(index, own, whole) + total;
            if (chunk < end) Chunks.Store4(chunk * 16, before);
            total += whole;
            GroupMemoryBarrierWithGroupSync();
        }
        triangles += total.w;
        if (index != 0) continue;
        if (Pass == 0) {
            Counts.Store(batch * 4, total.x);
        } else {
            Counts.Store(16 + batch * 4, total.y);
            Counts.Store(32 + batch * 4, total.z);
        }
    }
    if (index == 0 && Pass == 1) Counts.Store(48, triangles);
}

void CopyDraw(uint slot, uint list, uint place) {
    const uint from = slot * kDrawBytes, to = (list * Capacity + place) * kDrawBytes;
    for (uint i = 0; i < 192; i += 16) Lists.Store4(to + i, Draws.Load4(from + i));
    Lists.Store2(to + 192, Draws.Load2(from + 192));
}

[numthreads(256, 1, 1)]
void CSCompact(uint3 group : SV_GroupID, uint index : SV_GroupIndex) {
    const uint slot = group.x * 256 + index, flags = Flags.Load(slot * 4);
    uint4 whole;
    const uint4 own = uint4(flags & kEarly ? 1 : 0, flags & kLate ? 1 : 0, flags & kFinal ? 1 : 0, 0);
    const uint4 place = SumBefore(index, own, whole) + Chunks.Load4(group.x * 16);
    uint start = 0;
    for (uint batch = 1; batch < 4; ++batch)
        if (group.x >= BatchStarts[batch]) start = BatchStarts[batch];
    start *= 256;
    if (Pass == 0) {
        if (flags & kEarly) CopyDraw(slot, 0, start + place.x);
    } else {
        if (flags & kLate) CopyDraw(slot, 1, start + place.y);
        if (flags & kFinal) CopyDraw(slot, 2, start + place.z);
    }
}

// One level of the pyramid of farthest depths: what is behind a texel's depth is hidden all over it.
[numthreads(8, 8, 1)]
void CSHiZ(uint3 thread : SV_DispatchThreadID) {
    const uint2 size = max(PyramidSize >> Level, 1);
    if (any(thread.xy >= size)) return;
    const uint2 first = thread.xy * 2;
    float farthest = 1; // Beyond the picture there is nothing to be seen.
    [unroll] for (uint i = 0; i < 4; ++i) {
        const uint2 at = first + uint2(i & 1, i >> 1);
        if (Level == 0) {
            if (all(at < PictureSize)) farthest = min(farthest, Depth.Load(int3(at, 0)));
        } else {
            const uint2 finer = max(PyramidSize >> (Level - 1), 1);
            if (all(at < finer)) farthest = min(farthest, FinerLevel[at]);
        }
    }
    CoarserLevel[thread.xy] = farthest;
}
