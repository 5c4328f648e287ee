/*
 * Answers packets of eight rays against a built top-level part. TracePackets offers the whole
 * batch to TraceBeam first, which follows it through the beam tree and only takes on rays that ask
 * whether anything is in the way of a plain scene. When that declines, each packet with active
 * rays goes to Trace, which asks Embree and, where faces or opacity matter, judges candidates in a
 * filter. The order counts: TraceBeam also waits until the instances have been taken over, and
 * PrepareTracer inside Trace relies on that. A T of -1 means a miss on either path.
 */
#include "Platform/Direct3D12/ScenePart.h"

#include <bit>

/// How rays find their way through a built scene.
namespace SoftwareDevice {

namespace {

// The other ray flags.
constexpr INT kAcceptFirstHit = 0x4, kSkipClosestHit = 0x8, kSkipTriangles = 0x100;
constexpr INT kCullBack = 0x10, kCullFront = 0x20, kCullOpaque = 0x40, kCullNonOpaque = 0x80;

/// Rays that cull faces or tell opaque triangles from others need every candidate judged.
constexpr INT kJudging = kForceNonOpaque | kCullBack | kCullFront | kCullOpaque | kCullNonOpaque;
/// Rays that only ask whether something is there may stop at anything.
constexpr INT kAny = kAcceptFirstHit | kSkipClosestHit;

/// What the filter needs to judge a hit.
struct RayContext : RTCIntersectContext {
    const void* Part;
    const INT* Flags;
};

/// Whether rays run nearly the same way, as those towards the sun do: then they are quicker to follow together.
bool AreAlike(const Float8 direction[3], UINT active) {
    // The first active ray is the model for the rest, so at least one bit must be set;
    // TracePackets skips packets without active rays.
    const int first = std::countr_zero(active);
    Float8 cosine = {}, squared = {};
    float size = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const float d = direction[axis][first];
        cosine = Fma(direction[axis], Splat(d), cosine);
        squared = Fma(direction[axis], direction[axis], squared);
        size += d * d;
    }
    // Comparing squares spares the roots and lets directions have any length; the sign is tested
    // apart because squaring loses it. The limit is a cosine of about 0.995, or 5.7 degrees.
    // Against (0, 0, 1), the direction (0.05, 0, 1) passes with 1 > 1.0025 * 0.99, while (0.2, 0,
    // 1) fails with 1 < 1.04 * 0.99.
    const Int8 alike = (cosine > Splat(0.0f)) & (cosine * cosine > squared * Splat(0.99f * size));
    return (SignBits(alike) & active) == active;
}

} // namespace

void SceneStructure::TracePackets(const AccelerationStructure& scene, const RayPacket* rays, RayHits* hits,
                                  UINT packets) {
    // The cast holds because the constructor of SceneStructure installs this function as its own
    // Trace.
    const std::shared_ptr<Part>& part = static_cast<const SceneStructure&>(scene).m_Part;
    if (part && Part::TraceBeam(*part, {rays, packets}, hits)) return;
    for (UINT i = 0; i < packets; ++i) {
        // Every lane starts as a miss, since Trace only writes the lanes that hit.
        hits[i].T = Splat(-1.0f);
        hits[i].Barycentrics[0] = hits[i].Barycentrics[1] = Splat(0.0f);
        hits[i].PrimitiveIndex = hits[i].InstanceId = hits[i].InstanceIndex = hits[i].GeometryIndex = hits[i].Facts =
            Splat(0);
        if (part && rays[i].Active) Part::Trace(*part, rays[i], hits[i]);
    }
}

bool SceneStructure::Part::TraceBeam(const Part& part, std::span<const RayPacket> rays, RayHits* hits) {
    // Work::Tracer is enough here, as beams never touch Embree. Plain may only be read after this
    // wait, because TakeInstances rewrites it.
    part.WaitUntil([](Work left) { return left != Work::Everything; });
    if (!part.Plain) return false;
    // Each active ray needs both bits of kAny and none of the others in the mask. Flags 0xC pass,
    // and so does 0xD, as forcing opaque changes nothing in a plain scene; 0x4 alone or 0x1C do
    // not. A single unfit ray sends the whole batch to Embree.
    for (const RayPacket& packet : rays)
        if (SignBits((packet.Flags & (kAny | kJudging | kSkipTriangles)) != kAny) & packet.Active) return false;
    Beam beam;
    // Nothing has been written to hits yet, so a refusal here leaves the batch to Trace unharmed.
    if (!beam.Gather(rays)) return false;
    part.BeamTree.Stop(part.BeamInstances, beam);
    for (SIZE_T i = 0; i < rays.size(); ++i) {
        hits[i] = RayHits();
        // Active rays that are no longer open were stopped. They all get the same T, which tells
        // that something is there but not how far away.
        hits[i].T = Select(Splat(-1.0f), Splat(beam.Least), MaskFromBits(rays[i].Active & ~beam.Open[i]));
    }
    return true;
}

void SceneStructure::Part::Trace(Part& part, const RayPacket& rays, RayHits& hits) {
    // Has to come before any use of part.Scene, which may not be committed until now.
    part.PrepareTracer();

    // A ray from or to nowhere hits nothing; the tracer would end the program.
    const Float8 most = Splat(1e18f);
    // Comparisons with NaN are false, so these tests drop NaN as well as huge values. TMax is only
    // compared with itself, because an endless ray is allowed.
    Int8 active = MaskFromBits(rays.Active) & ((rays.Flags & kSkipTriangles) == 0) & (rays.TMin < most) &
                  (rays.TMax == rays.TMax);
    for (int axis = 0; axis < 3; ++axis)
        for (const Float8 value : {rays.Origin[axis], rays.Direction[axis]}) active &= (value < most) & (value > -most);

    RTCRayHit8 query;
    const auto store = [](float* to, Float8 v) { _mm256_store_ps(to, Raw(v)); };
    const auto storeInts = [](unsigned* to, Int8 v) { _mm256_store_si256(reinterpret_cast<__m256i*>(to), Raw(v)); };
    store(query.ray.org_x, rays.Origin[0]), store(query.ray.org_y, rays.Origin[1]),
        store(query.ray.org_z, rays.Origin[2]);
    store(query.ray.dir_x, rays.Direction[0]), store(query.ray.dir_y, rays.Direction[1]),
        store(query.ray.dir_z, rays.Direction[2]);
    store(query.ray.tnear, Max(rays.TMin, Splat(0.0f)));
    store(query.ray.tfar, rays.TMax);
    store(query.ray.time, Splat(0.0f));
    storeInts(query.ray.mask, rays.InstanceMask);
    // Each ray carries its lane number, by which the filter finds the ray's flags again.
    storeInts(query.ray.id, Int8{0, 1, 2, 3, 4, 5, 6, 7});
    storeInts(query.ray.flags, Splat(0));
    storeInts(query.hit.geomID, Splat(-1));
    storeInts(query.hit.instID[0], Splat(-1));

    alignas(32) INT flags[8];
    _mm256_store_si256(reinterpret_cast<__m256i*>(flags), Raw(rays.Flags));
    RayContext context;
    rtcInitIntersectContext(&context);
    context.Part = &part;
    context.Flags = flags;
    // The hint only affects speed, not which hits are found.
    if (AreAlike(rays.Direction, rays.Active)) context.flags = RTC_INTERSECT_CONTEXT_FLAG_COHERENT;

    // Where something has holes, every candidate needs a look too.
    const bool judges = !part.Plain || SignBits((rays.Flags & kJudging) != 0) & rays.Active;
    if (judges) {
        // Embree takes a plain function pointer, so the lambda can't capture anything. What it
        // needs travels in RayContext, whose base is the context that Embree hands back.
        context.filter = [](const RTCFilterFunctionNArguments* a) {
            const auto& ray = *static_cast<const RayContext*>(a->context);
            const Part& top = *static_cast<const Part*>(ray.Part);
            for (UINT i = 0; i < a->N; ++i) {
                // Embree marks live candidates with -1; setting one to 0 rejects it and lets the
                // search go on.
                if (a->valid[i] != -1) continue;
                // Rounding lets a search that goes on behind a triangle find the same one again, for ever.
                if (RTCRayN_tfar(a->ray, a->N, i) <= RTCRayN_tnear(a->ray, a->N, i)) {
                    a->valid[i] = 0;
                    continue;
                }
                // BuildTracer attaches each instance under its index, so Embree's instance number
                // leads straight into Instances.
                const Part::Instance& instance = top.Instances[RTCHitN_instID(a->hit, a->N, i, 0)];
                const INT flag = ray.Flags[RTCRayN_id(a->ray, a->N, i)];
                const bool opaque = instance.IsOpaque(RTCHitN_geomID(a->hit, a->N, i), flag);
                // Inside an instance the ray is given in the instance's space.
                const float facing = RTCHitN_Ng_x(a->hit, a->N, i) * RTCRayN_dir_x(a->ray, a->N, i) +
                                     RTCHitN_Ng_y(a->hit, a->N, i) * RTCRayN_dir_y(a->ray, a->N, i) +
                                     RTCHitN_Ng_z(a->hit, a->N, i) * RTCRayN_dir_z(a->ray, a->N, i);
                const bool front = instance.IsFront(facing);
                const bool culls = !(instance.Flags & D3D12_RAYTRACING_INSTANCE_FLAG_TRIANGLE_CULL_DISABLE);
                // An instance can switch off culling by face, but not culling by opacity. With
                // flag 0x10 a back face is dropped unless the instance disables culling; with 0x40
                // an opaque triangle is dropped either way.
                if ((culls && flag & (front ? kCullFront : kCullBack)) ||
                    flag & (opaque ? kCullOpaque : kCullNonOpaque))
                    a->valid[i] = 0;
            }
        };
    }

    alignas(32) INT valid[8];
    _mm256_store_si256(reinterpret_cast<__m256i*>(valid), Raw(active));

    // The quicker query serves only if no candidate needs judging and all active rays accept
    // anything; one ray that wants the closest hit takes the packet to rtcIntersect8.
    if (!judges && !(SignBits((rays.Flags & kAny) != kAny) & rays.Active)) {
        rtcOccluded8(valid, part.Scene, &context, &query.ray);
        const Float8 end = (Float8)_mm256_load_ps(query.ray.tfar);
        // Embree sets tfar to minus infinity for an occluded ray. T then becomes the ray's start,
        // which is never negative and so can't be mistaken for a miss.
        hits.T = Select(hits.T, Max(rays.TMin, Splat(0.0f)), (end < Splat(0.0f)) & active);
        return;
    }
    rtcIntersect8(valid, part.Scene, &context, &query);

    for (int i = 0; i < 8; ++i) {
        if (!valid[i] || query.hit.geomID[i] == RTC_INVALID_GEOMETRY_ID) continue;
        const UINT index = query.hit.instID[0][i];
        const Part::Instance& instance = part.Instances[index];
        hits.T[i] = query.ray.tfar[i];
        hits.Barycentrics[0][i] = query.hit.u[i];
        hits.Barycentrics[1][i] = query.hit.v[i];
        hits.PrimitiveIndex[i] = INT(query.hit.primID[i]);
        hits.GeometryIndex[i] = INT(query.hit.geomID[i]);
        hits.InstanceIndex[i] = INT(index);
        hits.InstanceId[i] = INT(instance.Id);
        float facing = 0;
        const float normal[3] = {query.hit.Ng_x[i], query.hit.Ng_y[i], query.hit.Ng_z[i]};
        // The normal is in the instance's space but the direction in the world's, so Cofactors
        // bring the direction over. Their unknown factor is positive, and IsFront only looks at
        // the sign.
        for (int r = 0; r < 3; ++r)
            for (int c = 0; c < 3; ++c) facing += normal[r] * instance.Cofactors[r][c] * rays.Direction[c][i];
        const bool front = instance.IsFront(facing), opaque = instance.IsOpaque(query.hit.geomID[i], flags[i]);
        // Bit 0 says front face, bit 1 says not opaque: a front face with holes gives 3, an opaque
        // back face 0.
        hits.Facts[i] = (front ? 1 : 0) | (opaque ? 0 : 2);
    }
}

} // namespace SoftwareDevice
