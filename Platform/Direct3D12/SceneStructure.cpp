/*
 * Builds, updates and looks up the structures that rays are traced through. Meshes are built on
 * the calling thread: their triangles are copied into Embree's buffers and, while all are opaque,
 * into a beam mesh too. Top levels are only checked there; a worker then takes over the instances,
 * makes the beam tree and, if rays of the last build needed Embree, readies that as well.
 * Otherwise the first such ray does so through PrepareTracer. The atomic Left leads from
 * Everything by way of Tracer or TracerBegun to None, and its release stores publish what was
 * built before them. Build functions return null or a text that names the mistake.
 */
#include "Platform/Direct3D12/ScenePart.h"

#include "Platform/Direct3D12/DeviceImpl.h"
#include "Platform/Direct3D12/ResourceImpl.h"

#include <cstring>
#include <unordered_map>

namespace SoftwareDevice {

RTCDevice GetEmbree() {
    // Made on first use, once even if several threads arrive together, and kept until the program
    // ends.
    static const RTCDevice device = rtcNewDevice(nullptr);
    return device;
}

namespace {

/// Lets traces bring a function that judges hits.
constexpr RTCSceneFlags kJudged = RTC_SCENE_FLAG_CONTEXT_FILTER_FUNCTION;

UINT64 EstimateSize(UINT64 triangles) {
    // Rounds up to a multiple of 256: ten triangles give 4096 + 960 = 5056, which becomes 5120.
    return (4096 + triangles * 96 + 255) / 256 * 256;
}

} // namespace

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
    // A mesh has no instances and a top level counts no triangles, so the sum is the same number
    // of items that GetPrebuildInfo starts from. After a mistake m_Part may still be the previous
    // part, or null.
    if (m_Part) m_Size = EstimateSize(m_Part->Triangles + m_Part->Instances.size());
    return mistake;
}

void SceneStructure::WaitUntilBuilt() const {
    // Idle includes a tracer that is left for the first ray to build; no worker touches the part
    // in that state.
    if (m_Part) m_Part->WaitUntilIdle();
}

void SceneStructure::CopyFrom(const SceneStructure& source) {
    // The copy shares the built part instead of duplicating it, and keeps it alive when the source
    // goes.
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
    // The last vertex needs only its 12 bytes, not a whole stride: three vertices at stride 16
    // take 2 * 16 + 12 = 44 bytes. Zero vertices are let through first, as the count less one
    // would wrap around.
    if (t.VertexCount && (t.VertexCount - 1) * stride + 12 > vertices.BytesLeft)
        return "the vertices leave their buffer";
    const AddressPlace indices = indexed ? device.FindAddress(t.IndexBuffer) : AddressPlace{};
    const UINT indexBytes = t.IndexFormat == DXGI_FORMAT_R16_UINT ? 2 : 4;
    if (indexed && UINT64(t.IndexCount) * indexBytes > indices.BytesLeft) return "the indices leave their buffer";

    const UINT triangles = (indexed ? t.IndexCount : t.VertexCount) / 3;
    // Positions lie 16 bytes apart, so vertex i begins at float i * 4 and the fourth float stays
    // unused; AddTriangles counts on the same spacing. An update writes into the buffer made by
    // the first build, which is why BuildMesh insists on an equal vertex count. Asking for at
    // least one element avoids an empty buffer.
    auto* positions =
        static_cast<float*>(update ? rtcGetGeometryBufferData(geometry, RTC_BUFFER_TYPE_VERTEX, 0)
                                   : rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 16,
                                                             std::max(t.VertexCount, 1u)));
    const float* matrix = nullptr;
    if (t.Transform3x4) {
        const AddressPlace place = device.FindAddress(t.Transform3x4);
        if (place.BytesLeft < 48) return "the transform leaves its buffer";
        // Three rows of four floats, 48 bytes in all; the last of each row is the translation.
        matrix = reinterpret_cast<const float*>(place.Data);
    }
    for (UINT i = 0; i < t.VertexCount; ++i) {
        float p[3];
        // Copied as bytes, because the stride need not keep floats aligned.
        std::memcpy(p, vertices.Data + i * stride, 12);
        for (int k = 0; k < 3; ++k)
            positions[i * 4 + k] =
                matrix ? matrix[k * 4] * p[0] + matrix[k * 4 + 1] * p[1] + matrix[k * 4 + 2] * p[2] + matrix[k * 4 + 3]
                       : p[k];
    }
    if (update) {
        // Embree doesn't notice writes to a buffer by itself. An update ends here and keeps the
        // old indices, so only positions can change.
        rtcUpdateGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0);
        return nullptr;
    }

    auto* corners = static_cast<UINT*>(
        rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 12, std::max(triangles, 1u)));
    // Leftover corners are dropped: eight indices make two triangles, and six are read.
    for (UINT i = 0; i < triangles * 3; ++i) {
        UINT index = i;
        if (indexed && indexBytes == 4)
            std::memcpy(&index, indices.Data + i * 4, 4);
        else if (indexed)
            index = reinterpret_cast<const UINT16*>(indices.Data)[i];
        // Neither Embree nor AddTriangles checks indices again, so one that is too large must be
        // stopped here before it reads past the positions.
        if (index >= t.VertexCount) return "an index names a vertex that isn't there";
        corners[i] = index;
    }
    return nullptr;
}

void AddTriangles(RTCGeometry geometry, UINT count, std::vector<BeamMesh::Triangle>& triangles) {
    // Reading back from Embree's buffers gives positions that already have the geometry's
    // transform applied and indices that have been checked. FillGeometry must have succeeded
    // before.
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
        // Meshes that will be updated trade some tracing speed for quicker builds.
        rtcSetSceneFlags(part->Scene, dynamic ? kJudged | RTC_SCENE_FLAG_DYNAMIC : kJudged);
        rtcSetSceneBuildQuality(part->Scene, dynamic ? RTC_BUILD_QUALITY_LOW : RTC_BUILD_QUALITY_MEDIUM);
    }
    std::vector<BeamMesh::Triangle> triangles;
    for (UINT i = 0; i < geometries.size(); ++i) {
        const D3D12_RAYTRACING_GEOMETRY_DESC& g = geometries[i];
        // The position buffer keeps its first size, so more vertices than before would run past
        // its end.
        if (update && part->Geometries[i].Vertices != g.Triangles.VertexCount)
            return "an update has other vertices than its source";
        RTCGeometry geometry =
            update ? rtcGetGeometry(part->Scene, i) : rtcNewGeometry(GetEmbree(), RTC_GEOMETRY_TYPE_TRIANGLE);
        const char* mistake = FillGeometry(device, g.Triangles, geometry, update);
        if (!mistake) {
            if (!update) rtcSetGeometryMask(geometry, ~0u); // masks are for instances; Embree 4 begins with 1
            if (!update && dynamic) rtcSetGeometryBuildQuality(geometry, RTC_BUILD_QUALITY_REFIT);
            rtcCommitGeometry(geometry);
        }
        if (!update) {
            // The scene takes its own reference, so releasing ours leaves an attached geometry
            // alive and frees one that had a mistake. The geometry may therefore still be read
            // below.
            if (!mistake) rtcAttachGeometryByID(part->Scene, geometry, i);
            rtcReleaseGeometry(geometry);
            part->Geometries.push_back(
                {(g.Flags & D3D12_RAYTRACING_GEOMETRY_FLAG_OPAQUE) != 0,
                 (g.Triangles.IndexFormat ? g.Triangles.IndexCount : g.Triangles.VertexCount) / 3,
                 g.Triangles.VertexCount});
            part->Plain &= part->Geometries.back().Opaque;
            part->Triangles += part->Geometries.back().Triangles;
        }
        // A new build that fails drops its unfinished part here, and m_Part keeps what it had.
        if (mistake) return mistake;
        // Once one geometry isn't opaque, Plain stays false and collecting stops. The list is then
        // incomplete, but it isn't used either.
        if (part->Plain) AddTriangles(geometry, part->Geometries[i].Triangles, triangles);
    }
    // An update keeps the same part, so this count is how TakeInstances notices that a mesh has
    // changed.
    ++part->Builds;
    rtcCommitScene(part->Scene);
    // Refitting works because an update keeps the indices and triangle counts, so the triangles
    // come in the same order as at the build.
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
    // Widened to 64 bits first, so that a large count can't wrap around and pass.
    if (UINT64(inputs.NumDescs) * sizeof(D3D12_RAYTRACING_INSTANCE_DESC) > place.BytesLeft)
        return "the instances leave their buffer";
    if (update && m_Part->Instances.size() != inputs.NumDescs)
        return "an update has another number of instances than its source";

    // What the last build's rays needed, these will need too: better have it ready.
    using Work = Part::Work;
    // Reads the old part before it may be replaced below. The exchange also clears the mark, so it
    // only ever speaks for rays since the last build.
    const Work next = m_Part && m_Part->NeedsTracer.exchange(false) ? Work::TracerBegun : Work::Tracer;
    if (!update) m_Part = std::make_shared<Part>();
    m_Part->Instances.resize(inputs.NumDescs);
    m_Part->BeamInstances.resize(inputs.NumDescs);
    // Set before the work is handed over, so that rays coming after this call wait for the new
    // instances.
    m_Part->Left.store(Work::Everything, std::memory_order_relaxed);
    // The worker holds only a reference to the part, which stays valid because the destructor of
    // Part waits until it is idle. The descriptions are read on the worker too, so their memory
    // has to stay as it is until Left moves on from Everything.
    device.GetWorkers().RunAside([&part = *m_Part, &device, from = place.Data, update, next] {
        part.TakeInstances(device, from);
        if (update)
            part.BeamTree.Refit(part.BeamInstances);
        else
            part.BeamTree.Build(part.BeamInstances);
        // From here on rays can use the beam tree, even while the tracer is still being built.
        part.Left.store(next, std::memory_order_release);
        // Tests the local value, not Left: after Work::Tracer was stored, a ray may have begun the
        // tracer itself, or the part may be gone.
        if (next == Work::TracerBegun) part.BuildTracer();
    });
    return nullptr;
}

void SceneStructure::Part::TakeInstances(Device& device, const std::byte* from) {
    Plain = true;
    // Many instances share a mesh, so each address is looked up once per build. The null address
    // is entered beforehand as having no structure.
    std::unordered_map<D3D12_GPU_VIRTUAL_ADDRESS, const SceneStructure*> structures = {{0, nullptr}};
    for (SIZE_T i = 0; i < Instances.size(); ++i) {
        D3D12_RAYTRACING_INSTANCE_DESC d;
        std::memcpy(&d, from + i * sizeof(d), sizeof(d));
        const auto [known, isNew] = structures.try_emplace(d.AccelerationStructure);
        if (isNew) known->second = FindStructure(device, d.AccelerationStructure, false);
        const std::shared_ptr<Part> mesh = known->second ? known->second->m_Part : nullptr;
        // Instances without triangles or with an empty mask can't be hit, so they have no say in
        // Plain.
        const bool present = mesh && mesh->Triangles && d.InstanceMask;
        // Comes before the shortcut for unchanged instances, because Plain was reset and has to be
        // gathered from all of them. Forcing an instance opaque doesn't make a mesh with holes
        // plain.
        if (present) Plain &= mesh->Plain && !(d.Flags & D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_NON_OPAQUE);

        // Most of a scene stands still.
        Instance& instance = Instances[i];
        // The instance still owns its old mesh, so an equal pointer really means the same part and
        // not a new one at a reused address. The number of builds then tells whether that part was
        // updated.
        const UINT64 meshBuild = mesh ? mesh->Builds : 0;
        if (instance.Mesh == mesh && instance.MeshBuild == meshBuild &&
            std::memcmp(&instance.Source, &d, sizeof(d)) == 0)
            continue;
        // Assigning a fresh Instance sets IsNews again, which makes BuildTracer pass it on.
        // SetTransform has to follow, as it may clear the mask that was just filled in.
        instance = {mesh, d.InstanceID, d.Flags, d.InstanceMask, d, meshBuild};
        instance.SetTransform(d.Transform);
        // Beams are only built for plain meshes; anything else gets an empty entry, which keeps
        // the indices in step with Instances.
        BeamInstances[i] =
            present && mesh->Plain ? BeamInstance(mesh->Beams, d.InstanceMask, d.Transform) : BeamInstance();
    }
}

/// Tells the tracer what has changed since it was last needed.
void SceneStructure::Part::BuildTracer() {
    // Absent instances still take a place in the scene, so that Embree's numbers match Instances.
    // They point to this one empty scene, shared by all top levels.
    static const RTCScene empty = [] {
        const RTCScene scene = rtcNewScene(GetEmbree());
        rtcCommitScene(scene);
        return scene;
    }();
    const bool isFirst = !std::exchange(TracerKnows, true);
    if (isFirst) rtcSetSceneFlags(Scene, kJudged | RTC_SCENE_FLAG_DYNAMIC);
    for (UINT i = 0; i < Instances.size(); ++i) {
        Instance& instance = Instances[i];
        // On the first run every instance is still news, as nothing else clears the mark, so each
        // one gets its geometry. Later runs touch only what TakeInstances replaced.
        if (!std::exchange(instance.IsNews, false)) continue;
        RTCGeometry geometry =
            isFirst ? rtcNewGeometry(GetEmbree(), RTC_GEOMETRY_TYPE_INSTANCE) : rtcGetGeometry(Scene, i);
        // Uses the mask of the instance and not of its source, so that instances with a flat
        // transform count as absent.
        const bool present = instance.Mesh && instance.Mesh->Triangles && instance.Mask;
        rtcSetGeometryInstancedScene(geometry, present ? instance.Mesh->Scene : empty);
        rtcSetGeometryTransform(geometry, 0, RTC_FORMAT_FLOAT3X4_ROW_MAJOR, instance.Source.Transform);
        rtcSetGeometryMask(geometry, instance.Mask);
        if (present)
            rtcEnableGeometry(geometry);
        else
            rtcDisableGeometry(geometry);
        rtcCommitGeometry(geometry);
        if (isFirst) {
            rtcAttachGeometryByID(Scene, geometry, i);
            rtcReleaseGeometry(geometry);
        }
    }
    rtcCommitScene(Scene);
    // Must come after the commit: this store lets waiting rays into the scene.
    Left.store(Work::None, std::memory_order_release);
}

/// The first ray that needs the tracer makes it ready, unless the builder does.
void SceneStructure::Part::PrepareTracer() {
    // Looks before it writes, so that packets on many threads don't keep fighting over the same
    // cache line. The next build reads the mark to decide whether to build the tracer ahead.
    if (!NeedsTracer.load(std::memory_order_relaxed)) NeedsTracer = true;
    if (Left.load(std::memory_order_acquire) == Work::None) return;
    Work left = Work::Tracer;
    // Only one thread can move Tracer to TracerBegun, and that one builds while the others wait.
    // Left must already be past Everything, as TraceBeam ensures: otherwise the exchange would
    // fail, and if the builder then left the tracer undone, the wait would never end.
    if (Left.compare_exchange_strong(left, Work::TracerBegun)) BuildTracer();
    WaitUntil([](Work now) { return now == Work::None; });
}

SceneStructure* FindStructure(Device& device, D3D12_GPU_VIRTUAL_ADDRESS address, bool create) {
    const AddressPlace place = device.FindAddress(address);
    if (!place.Buffer) return nullptr;
    auto& structures = place.Buffer->GetStructures();
    // Structures are kept by their exact offset in the buffer, so an address in the middle of one
    // finds nothing. The buffer owns them; callers only get a plain pointer.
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
        // For a mesh NumDescs counts geometries, so triangles are added up instead, rounded down
        // per geometry just as BuildMesh does: seven vertices count as two.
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
