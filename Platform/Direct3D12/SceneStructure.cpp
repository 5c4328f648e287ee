#include "Platform/Direct3D12/SceneStructure.h"

#include "Platform/Direct3D12/BeamTree.h"
#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Direct3D12/ResourceImpl.h"
#include "Platform/Direct3D12/WorkerPool.h"
#include "Platform/System/Threads.h"

#include <embree3/rtcore.h>

#include <atomic>
#include <bit>
#include <cstring>
#include <thread>

namespace SoftwareDevice {

using Platform::Shaders::RayHits;
using Platform::Shaders::RayPacket;

namespace {

// The ray flags that shaders pass, with the platform's numbers.
constexpr INT kForceOpaque = 0x1, kForceNonOpaque = 0x2, kAcceptFirstHit = 0x4, kSkipClosestHit = 0x8;
constexpr INT kCullBack = 0x10, kCullFront = 0x20, kCullOpaque = 0x40, kCullNonOpaque = 0x80, kSkipTriangles = 0x100;

/// Rays that cull faces or tell opaque triangles from others need every candidate judged.
constexpr INT kJudging = kForceNonOpaque | kCullBack | kCullFront | kCullOpaque | kCullNonOpaque;
/// Rays that only ask whether something is there may stop at anything.
constexpr INT kAny = kAcceptFirstHit | kSkipClosestHit;

/// Lets traces bring a function that judges hits.
constexpr RTCSceneFlags kJudged = RTC_SCENE_FLAG_CONTEXT_FILTER_FUNCTION;

RTCDevice GetEmbree() {
    static const RTCDevice device = rtcNewDevice(nullptr);
    return device;
}

UINT64 EstimateSize(UINT64 triangles) {
    return (4096 + triangles * 96 + 255) / 256 * 256;
}

} // namespace

/// A built scene. Meshes and instances share it, so a mesh built anew leaves older top-level structures intact.
struct SceneStructure::Part {
    struct Geometry {
        bool Opaque = true;
        UINT Triangles = 0;
    };
    struct Instance {
        std::shared_ptr<Part> Mesh;
        UINT Id = 0, Flags = 0, Mask = 0;
        D3D12_RAYTRACING_INSTANCE_DESC Source = {}; ///< what it was made from
        UINT64 MeshBuild = 0;                       ///< and the mesh's number of builds at the time
        float Cofactors[3][3] = {}; ///< take a world direction to the instance's own space, but for a positive factor

        bool IsOpaque(UINT geometry, INT rayFlags) const {
            bool opaque = Mesh->Geometries[geometry].Opaque;
            if (Flags & D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_OPAQUE) opaque = true;
            if (Flags & D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_NON_OPAQUE) opaque = false;
            if (rayFlags & kForceOpaque) opaque = true;
            if (rayFlags & kForceNonOpaque) opaque = false;
            return opaque;
        }
        /// Front faces run clockwise as seen from the ray, in the mesh's own space.
        bool IsFront(float normalAlongRay) const {
            return (normalAlongRay < 0) !=
                   ((Flags & D3D12_RAYTRACING_INSTANCE_FLAG_TRIANGLE_FRONT_COUNTERCLOCKWISE) != 0);
        }
        void SetTransform(const float m[3][4]) {
            const float determinant = m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) -
                                      m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
                                      m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
            const float sign = determinant < 0 ? -1.0f : 1.0f;
            for (int r = 0; r < 3; ++r)
                for (int c = 0; c < 3; ++c) {
                    const int a = (c + 1) % 3, b = (c + 2) % 3, d = (r + 1) % 3, e = (r + 2) % 3;
                    Cofactors[r][c] = sign * (m[a][d] * m[b][e] - m[a][e] * m[b][d]);
                }
        }
    };

    RTCScene Scene = rtcNewScene(GetEmbree());
    std::vector<Geometry> Geometries; ///< of a mesh
    std::vector<Instance> Instances;  ///< of a top level
    bool Plain = true;                ///< everything is opaque, so that no hit needs a second look
    UINT64 Triangles = 0;
    UINT64 Builds = 0; ///< of a mesh: counts its updates too

    // The same for shadows of the sun, while everything is plain.
    BeamMesh Beams;
    std::vector<BeamInstance> BeamInstances;
    BeamScene BeamTree;

    std::jthread Builder;
    enum class Work { None, Scene, Everything };
    std::atomic<Work> Left = Work::None; ///< what the builder still has

    /// Without going to sleep: it takes a fraction of a millisecond, and nobody could be left asleep for good.
    void WaitForBuilder(Work allowed = Work::None) const {
        while (Left.load(std::memory_order_acquire) > allowed) std::this_thread::yield();
    }
    static void Trace(const Part& part, const RayPacket& rays, RayHits& hits);
    static bool TraceBeam(const Part& part, std::span<const RayPacket> rays, RayHits* hits);

    ~Part() {
        Builder = {};
        rtcReleaseScene(Scene);
    }
};

SceneStructure::SceneStructure() {
    Trace = TracePackets;
}
SceneStructure::~SceneStructure() = default;

const char* SceneStructure::Build(Device& device, const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs,
                                  const std::vector<D3D12_RAYTRACING_GEOMETRY_DESC>& geometries,
                                  SceneStructure* source) {
    const bool update = inputs.Flags & D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_PERFORM_UPDATE;
    if (update && (!source || !source->m_Part)) return "an update has no source";
    if (update && source != this) m_Part = source->m_Part;
    const char* mistake = inputs.Type == D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_BOTTOM_LEVEL
                              ? BuildMesh(device, inputs, geometries, update)
                              : BuildInstances(device, inputs, update);
    if (m_Part) m_Size = EstimateSize(m_Part->Triangles + m_Part->Instances.size());
    return mistake;
}

void SceneStructure::WaitUntilBuilt() const {
    if (m_Part) m_Part->WaitForBuilder();
}

void SceneStructure::CopyFrom(const SceneStructure& source) {
    m_Part = source.m_Part;
    m_Size = source.m_Size;
}

namespace {

/// Copies positions and indices into a geometry's own buffers: the program's may change or go.
const char* FillGeometry(Device& device, const D3D12_RAYTRACING_GEOMETRY_TRIANGLES_DESC& t, RTCGeometry geometry,
                         bool update) {
    const bool indexed = t.IndexFormat != DXGI_FORMAT_UNKNOWN;
    if (t.VertexFormat != DXGI_FORMAT_R32G32B32_FLOAT) return "vertices are R32G32B32_FLOAT";
    const AddressPlace vertices = device.FindAddress(t.VertexBuffer.StartAddress);
    const UINT64 stride = t.VertexBuffer.StrideInBytes;
    if (t.VertexCount && (t.VertexCount - 1) * stride + 12 > vertices.BytesLeft)
        return "the vertices leave their buffer";
    const AddressPlace indices = indexed ? device.FindAddress(t.IndexBuffer) : AddressPlace{};
    const UINT indexBytes = t.IndexFormat == DXGI_FORMAT_R16_UINT ? 2 : 4;
    if (indexed && UINT64(t.IndexCount) * indexBytes > indices.BytesLeft) return "the indices leave their buffer";

    const UINT triangles = (indexed ? t.IndexCount : t.VertexCount) / 3;
    auto* positions =
        static_cast<float*>(update ? rtcGetGeometryBufferData(geometry, RTC_BUFFER_TYPE_VERTEX, 0)
                                   : rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 16,
                                                             std::max(t.VertexCount, 1u)));
    const float* matrix = nullptr;
    if (t.Transform3x4) {
        const AddressPlace place = device.FindAddress(t.Transform3x4);
        if (place.BytesLeft < 48) return "the transform leaves its buffer";
        matrix = reinterpret_cast<const float*>(place.Data);
    }
    for (UINT i = 0; i < t.VertexCount; ++i) {
        float p[3];
        std::memcpy(p, vertices.Data + i * stride, 12);
        for (int k = 0; k < 3; ++k)
            positions[i * 4 + k] =
                matrix ? matrix[k * 4] * p[0] + matrix[k * 4 + 1] * p[1] + matrix[k * 4 + 2] * p[2] + matrix[k * 4 + 3]
                       : p[k];
    }
    if (update) {
        rtcUpdateGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0);
        return nullptr;
    }

    auto* corners = static_cast<UINT*>(
        rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 12, std::max(triangles, 1u)));
    for (UINT i = 0; i < triangles * 3; ++i) {
        UINT index = i;
        if (indexed && indexBytes == 4)
            std::memcpy(&index, indices.Data + i * 4, 4);
        else if (indexed)
            index = reinterpret_cast<const UINT16*>(indices.Data)[i];
        if (index >= t.VertexCount) return "an index names a vertex that isn't there";
        corners[i] = index;
    }
    return nullptr;
}

void AddTriangles(RTCGeometry geometry, UINT count, std::vector<BeamMesh::Triangle>& triangles) {
    const auto* positions = static_cast<const float*>(rtcGetGeometryBufferData(geometry, RTC_BUFFER_TYPE_VERTEX, 0));
    const auto* corners = static_cast<const UINT*>(rtcGetGeometryBufferData(geometry, RTC_BUFFER_TYPE_INDEX, 0));
    for (UINT i = 0; i < count; ++i) {
        BeamMesh::Triangle& triangle = triangles.emplace_back();
        for (auto& corner : triangle) std::copy_n(positions + SIZE_T(*corners++) * 4, 3, corner.data());
    }
}

} // namespace

const char* SceneStructure::BuildMesh(Device& device,
                                      const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs,
                                      const std::vector<D3D12_RAYTRACING_GEOMETRY_DESC>& geometries, bool update) {
    const bool dynamic = inputs.Flags & D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_ALLOW_UPDATE;
    if (update && m_Part->Geometries.size() != geometries.size())
        return "an update has other geometries than its source";
    auto part = update ? m_Part : std::make_shared<Part>();
    if (!update) {
        rtcSetSceneFlags(part->Scene, dynamic ? kJudged | RTC_SCENE_FLAG_DYNAMIC : kJudged);
        rtcSetSceneBuildQuality(part->Scene, dynamic ? RTC_BUILD_QUALITY_LOW : RTC_BUILD_QUALITY_MEDIUM);
    }
    std::vector<BeamMesh::Triangle> triangles;
    for (UINT i = 0; i < geometries.size(); ++i) {
        const D3D12_RAYTRACING_GEOMETRY_DESC& g = geometries[i];
        RTCGeometry geometry =
            update ? rtcGetGeometry(part->Scene, i) : rtcNewGeometry(GetEmbree(), RTC_GEOMETRY_TYPE_TRIANGLE);
        const char* mistake = FillGeometry(device, g.Triangles, geometry, update);
        if (!mistake) {
            if (!update && dynamic) rtcSetGeometryBuildQuality(geometry, RTC_BUILD_QUALITY_REFIT);
            rtcCommitGeometry(geometry);
        }
        if (!update) {
            if (!mistake) rtcAttachGeometryByID(part->Scene, geometry, i);
            rtcReleaseGeometry(geometry);
            part->Geometries.push_back(
                {(g.Flags & D3D12_RAYTRACING_GEOMETRY_FLAG_OPAQUE) != 0,
                 (g.Triangles.IndexFormat ? g.Triangles.IndexCount : g.Triangles.VertexCount) / 3});
            part->Plain &= part->Geometries.back().Opaque;
            part->Triangles += part->Geometries.back().Triangles;
        }
        if (mistake) return mistake;
        if (part->Plain) AddTriangles(geometry, part->Geometries[i].Triangles, triangles);
    }
    ++part->Builds;
    rtcCommitScene(part->Scene);
    if (part->Plain && update)
        part->Beams.Refit(triangles);
    else if (part->Plain)
        part->Beams.Build(triangles);
    m_Part = std::move(part);
    return nullptr;
}

const char* SceneStructure::BuildInstances(Device& device,
                                           const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs,
                                           bool update) {
    if (inputs.DescsLayout != D3D12_ELEMENTS_LAYOUT_ARRAY) return "instances lie in an array";
    const AddressPlace place = device.FindAddress(inputs.InstanceDescs);
    if (UINT64(inputs.NumDescs) * sizeof(D3D12_RAYTRACING_INSTANCE_DESC) > place.BytesLeft)
        return "the instances leave their buffer";
    if (update && m_Part->Instances.size() != inputs.NumDescs)
        return "an update has another number of instances than its source";

    auto part = update ? m_Part : std::make_shared<Part>();
    if (!update) rtcSetSceneFlags(part->Scene, kJudged | RTC_SCENE_FLAG_DYNAMIC);
    part->Instances.resize(inputs.NumDescs);
    part->BeamInstances.resize(inputs.NumDescs);
    part->Plain = true;
    bool changed = !update;
    for (UINT i = 0; i < inputs.NumDescs; ++i) {
        D3D12_RAYTRACING_INSTANCE_DESC d;
        std::memcpy(&d, place.Data + i * sizeof(d), sizeof(d));
        const SceneStructure* structure =
            d.AccelerationStructure ? FindStructure(device, d.AccelerationStructure, false) : nullptr;
        const Part* mesh = structure ? structure->m_Part.get() : nullptr;
        const bool present = mesh && mesh->Triangles && d.InstanceMask;
        if (present) part->Plain &= mesh->Plain && !(d.Flags & D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_NON_OPAQUE);

        // Most of a scene stands still.
        Part::Instance& instance = part->Instances[i];
        const UINT64 meshBuild = mesh ? mesh->Builds : 0;
        if (update && instance.Mesh.get() == mesh && instance.MeshBuild == meshBuild &&
            std::memcmp(&instance.Source, &d, sizeof(d)) == 0)
            continue;
        changed = true;
        instance = {mesh ? structure->m_Part : nullptr, d.InstanceID, d.Flags, d.InstanceMask, d, meshBuild};
        instance.SetTransform(d.Transform);
        part->BeamInstances[i] =
            present && mesh->Plain ? BeamInstance(mesh->Beams, d.InstanceMask, d.Transform) : BeamInstance();
        RTCGeometry geometry =
            update ? rtcGetGeometry(part->Scene, i) : rtcNewGeometry(GetEmbree(), RTC_GEOMETRY_TYPE_INSTANCE);
        if (present) {
            rtcSetGeometryInstancedScene(geometry, instance.Mesh->Scene);
            rtcSetGeometryTransform(geometry, 0, RTC_FORMAT_FLOAT3X4_ROW_MAJOR, d.Transform);
            rtcSetGeometryMask(geometry, instance.Mask);
        } else if (!update) {
            static const RTCScene empty = [] {
                const RTCScene scene = rtcNewScene(GetEmbree());
                rtcCommitScene(scene);
                return scene;
            }();
            rtcSetGeometryInstancedScene(geometry, empty);
        }
        if (present)
            rtcEnableGeometry(geometry);
        else
            rtcDisableGeometry(geometry);
        rtcCommitGeometry(geometry);
        if (!update) {
            rtcAttachGeometryByID(part->Scene, geometry, i);
            rtcReleaseGeometry(geometry);
        }
    }
    if (changed) {
        part->Left.store(Part::Work::Everything, std::memory_order_relaxed);
        part->Builder = std::jthread([&part = *part, update] {
            Platform::SetThreadName("Ray scene");
            FlushDenormals();
            if (update)
                part.BeamTree.Refit(part.BeamInstances);
            else
                part.BeamTree.Build(part.BeamInstances);
            part.Left.store(Part::Work::Scene, std::memory_order_release);
            rtcCommitScene(part.Scene);
            part.Left.store(Part::Work::None, std::memory_order_release);
        });
    }
    m_Part = std::move(part);
    return nullptr;
}

// ---- Rays --------------------------------------------------------------------------------------------------------

namespace {

/// What the filter needs to judge a hit.
struct RayContext : RTCIntersectContext {
    const void* Part;
    const INT* Flags;
};

/// Whether rays run nearly the same way, as those towards the sun do: then they are quicker to follow together.
bool AreAlike(const Float8 direction[3], UINT active) {
    const int first = std::countr_zero(active);
    Float8 cosine = {}, squared = {};
    float size = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const float d = direction[axis][first];
        cosine = Fma(direction[axis], Splat(d), cosine);
        squared = Fma(direction[axis], direction[axis], squared);
        size += d * d;
    }
    const Int8 alike = (cosine > Splat(0.0f)) & (cosine * cosine > squared * Splat(0.99f * size));
    return (SignBits(alike) & active) == active;
}

} // namespace

void SceneStructure::TracePackets(const AccelerationStructure& scene, const RayPacket* rays, RayHits* hits,
                                  UINT packets) {
    const std::shared_ptr<Part>& part = static_cast<const SceneStructure&>(scene).m_Part;
    if (part && Part::TraceBeam(*part, {rays, packets}, hits)) return;
    for (UINT i = 0; i < packets; ++i) {
        hits[i].T = Splat(-1.0f);
        hits[i].Barycentrics[0] = hits[i].Barycentrics[1] = Splat(0.0f);
        hits[i].PrimitiveIndex = hits[i].InstanceId = hits[i].InstanceIndex = hits[i].GeometryIndex = hits[i].Facts =
            Splat(0);
        if (part && rays[i].Active) Part::Trace(*part, rays[i], hits[i]);
    }
}

bool SceneStructure::Part::TraceBeam(const Part& part, std::span<const RayPacket> rays, RayHits* hits) {
    if (!part.Plain) return false;
    for (const RayPacket& packet : rays)
        if (SignBits((packet.Flags & (kAny | kJudging | kSkipTriangles)) != kAny) & packet.Active) return false;
    Beam beam;
    if (!beam.Gather(rays)) return false;
    part.WaitForBuilder(Work::Scene);
    part.BeamTree.Stop(part.BeamInstances, beam);
    for (SIZE_T i = 0; i < rays.size(); ++i) {
        hits[i] = RayHits();
        hits[i].T = Select(Splat(-1.0f), Splat(beam.Least), MaskFromBits(rays[i].Active & ~beam.Open[i]));
    }
    return true;
}

void SceneStructure::Part::Trace(const Part& part, const RayPacket& rays, RayHits& hits) {
    part.WaitForBuilder();

    // A ray from or to nowhere hits nothing; the tracer would end the program.
    const Float8 most = Splat(1e18f);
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
    if (AreAlike(rays.Direction, rays.Active)) context.flags = RTC_INTERSECT_CONTEXT_FLAG_COHERENT;

    // Where something has holes, every candidate needs a look too.
    const bool judges = !part.Plain || SignBits((rays.Flags & kJudging) != 0) & rays.Active;
    if (judges) {
        context.filter = [](const RTCFilterFunctionNArguments* a) {
            const auto& ray = *static_cast<const RayContext*>(a->context);
            const Part& top = *static_cast<const Part*>(ray.Part);
            for (UINT i = 0; i < a->N; ++i) {
                if (a->valid[i] != -1) continue;
                // Rounding lets a search that goes on behind a triangle find the same one again, for ever.
                if (RTCRayN_tfar(a->ray, a->N, i) <= RTCRayN_tnear(a->ray, a->N, i)) {
                    a->valid[i] = 0;
                    continue;
                }
                const Part::Instance& instance = top.Instances[RTCHitN_instID(a->hit, a->N, i, 0)];
                const INT flag = ray.Flags[RTCRayN_id(a->ray, a->N, i)];
                const bool opaque = instance.IsOpaque(RTCHitN_geomID(a->hit, a->N, i), flag);
                // Inside an instance the ray is given in the instance's space.
                const float facing = RTCHitN_Ng_x(a->hit, a->N, i) * RTCRayN_dir_x(a->ray, a->N, i) +
                                     RTCHitN_Ng_y(a->hit, a->N, i) * RTCRayN_dir_y(a->ray, a->N, i) +
                                     RTCHitN_Ng_z(a->hit, a->N, i) * RTCRayN_dir_z(a->ray, a->N, i);
                const bool front = instance.IsFront(facing);
                const bool culls = !(instance.Flags & D3D12_RAYTRACING_INSTANCE_FLAG_TRIANGLE_CULL_DISABLE);
                if ((culls && flag & (front ? kCullFront : kCullBack)) ||
                    flag & (opaque ? kCullOpaque : kCullNonOpaque))
                    a->valid[i] = 0;
            }
        };
    }

    alignas(32) INT valid[8];
    _mm256_store_si256(reinterpret_cast<__m256i*>(valid), Raw(active));

    if (!judges && !(SignBits((rays.Flags & kAny) != kAny) & rays.Active)) {
        rtcOccluded8(valid, part.Scene, &context, &query.ray);
        const Float8 end = (Float8)_mm256_load_ps(query.ray.tfar);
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
        for (int r = 0; r < 3; ++r)
            for (int c = 0; c < 3; ++c) facing += normal[r] * instance.Cofactors[r][c] * rays.Direction[c][i];
        const bool front = instance.IsFront(facing), opaque = instance.IsOpaque(query.hit.geomID[i], flags[i]);
        hits.Facts[i] = (front ? 1 : 0) | (opaque ? 0 : 2);
    }
}

SceneStructure* FindStructure(Device& device, D3D12_GPU_VIRTUAL_ADDRESS address, bool create) {
    const AddressPlace place = device.FindAddress(address);
    if (!place.Buffer) return nullptr;
    auto& structures = place.Buffer->GetStructures();
    const UINT64 offset = UINT64(place.Data - place.Buffer->GetData());
    const auto found = structures.find(offset);
    if (found != structures.end()) return found->second.get();
    if (!create) return nullptr;
    return structures.emplace(offset, std::make_shared<SceneStructure>()).first->second.get();
}

D3D12_RAYTRACING_ACCELERATION_STRUCTURE_PREBUILD_INFO
GetPrebuildInfo(const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs) {
    UINT64 items = inputs.NumDescs;
    if (inputs.Type == D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_BOTTOM_LEVEL) {
        items = 0;
        for (UINT i = 0; i < inputs.NumDescs; ++i) {
            const D3D12_RAYTRACING_GEOMETRY_DESC& g = inputs.DescsLayout == D3D12_ELEMENTS_LAYOUT_ARRAY
                                                          ? inputs.pGeometryDescs[i]
                                                          : *inputs.ppGeometryDescs[i];
            items += (g.Triangles.IndexFormat ? g.Triangles.IndexCount : g.Triangles.VertexCount) / 3;
        }
    }
    // The structure itself lies in memory of its own; the buffer only stands for it.
    return {EstimateSize(items), 256, 256};
}

} // namespace SoftwareDevice
