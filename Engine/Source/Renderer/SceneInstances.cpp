/*
 * Writes a record for each item of the scene view, with its axes and the lights that reach it,
 * into a buffer of the frame, and gathers the instances of the ray tracing scene. Build picks the
 * lights once, then spreads the items over workers, which call Describe and write only to their
 * own parts of the buffer. BuildRayTracingScene walks the item list too and stores each instance's
 * place in it as the InstanceID, which is also the index of its record. The two therefore need the
 * same item order within a frame.
 */
#include "Renderer/SceneInstances.h"

#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Renderer/RayTracedMesh.h"

#include <algorithm>
#include <cstring>

namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

/// An item's surface as the shaders read it; Scene.hlsli declares the same record.
struct SurfaceRecord {
    XMFLOAT4 Color;
    float HasMaterial, Metallic, NormalScale, AlphaCutoff;
    float Roughness, EmissiveStrength, Reflectivity, Ior;
    XMFLOAT3 Emissive;
    float Occlusion;
    std::int32_t VertexBuffer, IndexBuffer;
    std::int32_t Textures[5];
    std::uint32_t Transform; ///< Byte offset of the item's axes, for rays that hit it.
    std::uint32_t Flags;
    std::uint32_t FirstLight, LightCount; ///< Byte offset behind the records, and length of the item's light list.
    float Shelter;
};
// Seven rows of 16 bytes. The offsets in Build count in this size, so a new field must be matched
// in the shader's record.
static_assert(sizeof(SurfaceRecord) == 112);

namespace {

constexpr float kGridLineWidth = 0.0078125f;
constexpr float kRoom = 4.5f; ///< Metres that the lamps of a closed room reach at most; others are outside.
constexpr std::uint32_t kHasMaterial = 1, kBlended = 2, kGround = 4;

float Saturate(float value) {
    return std::clamp(value, 0.0f, 1.0f);
}

XMFLOAT4 Multiply(const XMFLOAT4& a, const XMFLOAT4& b) {
    return {a.x * b.x, a.y * b.y, a.z * b.z, a.w * b.w};
}

bool Reaches(const Light& light, const Bounds& box) {
    // The comparison is strict, so a range of 0 would fail even at distance 0; the minimum of 1 cm
    // lets such a light still touch a box that it lies in.
    return DistanceToBox(light.Position, box) < std::max(light.Range, 0.01f);
}

} // namespace

void SceneInstances::Build(const SceneView& view, FrameContext& frame) {
    TraceScope scope("Instances");
    const std::size_t count = view.Items.size();
    // Large items such as the ground meet every light of the map: those that shine out of sight cost each of their
    // pixels time. Only rays that look for light get there.
    const RayTracingSettings& rays = m_Context.Settings.RayTracing;
    const bool looksAround = m_Context.RayTracing && (rays.Reflections || rays.Refraction || rays.GlobalIllumination);
    const Frustum camera = ExtractFrustum(m_Context.View.ViewProjection);
    std::vector<std::uint32_t> lights;
    for (std::uint32_t i = 0; i < m_Context.View.Lights.size(); ++i) {
        const Light& light = *m_Context.View.Lights[i];
        // The light's reach is tested as a cube with half side Range, which is larger than the
        // sphere: a light near a corner of the view may be kept needlessly, but none that reaches
        // into it is lost by this shape.
        if (looksAround || BoxInFrustum({light.Position, {light.Range, light.Range, light.Range}}, camera))
            lights.push_back(i);
    }
    const std::size_t lightBytes = lights.size() * sizeof(std::uint32_t);

    // Behind the records lie the items' axes and one list of lights each, at its full length: jobs then need no common
    // counter.
    constexpr std::size_t kAxesBytes = 3 * sizeof(XMFLOAT4);
    // Room for at least one item, so that an empty scene still asks for a buffer of more than zero
    // bytes.
    frame.Instances.Reserve(m_Context.Device(),
                            std::max<std::size_t>(count, 1) * (sizeof(SurfaceRecord) + kAxesBytes + lightBytes),
                            "Instance Data", frame.Retire);
    std::byte* data = frame.Instances.Data();
    ParallelFor("Instances", static_cast<int>(count), 256, [&](int first, int end) {
        for (int i = first; i < end; ++i) {
            const GreyboxPart& item = view.Items[i];
            SurfaceRecord record = Describe(item);
            // Offsets count from the start of the buffer. With 100 items the records fill 11200
            // bytes, so the axes of item 2 lie at 11200 + 2 * 48 = 11296.
            record.Transform = static_cast<std::uint32_t>(count * sizeof record + i * kAxesBytes);
            // The first three rows of the matrix are the axes; the position is in the fourth and
            // is left out.
            std::memcpy(data + record.Transform, item.World.m, kAxesBytes);
            if (m_Context.Meshes.IsValid(static_cast<MeshHandle>(item.Mesh)) && lightBytes) {
                // With 100 items and 10 lights the lists begin at 100 * (112 + 48) = 16000 and
                // take 40 bytes each, so that of item 2 lies at 16080. An item can't overrun its
                // list, as it holds room for all chosen lights.
                record.FirstLight = static_cast<std::uint32_t>(count * (sizeof record + kAxesBytes) + i * lightBytes);
                auto* list = reinterpret_cast<std::uint32_t*>(data + record.FirstLight);
                const Bounds box = TransformBounds(item.World, m_Context.Meshes.Entries[item.Mesh].Box);
                // The list stores indices into View.Lights, not into the shortened list. A fully
                // sheltered item (Shelter 1) takes only lights with a range below kRoom: one of 6
                // m is dropped there, but kept at Shelter 0.5.
                for (const std::uint32_t light : lights)
                    if (Reaches(*m_Context.View.Lights[light], box) &&
                        (item.Shelter < 1 || m_Context.View.Lights[light]->Range < kRoom))
                        list[record.LightCount++] = light;
            }
            // Copied last, because LightCount is final only after the loop over the lights.
            std::memcpy(data + i * sizeof record, &record, sizeof record);
        }
    });
}

SurfaceRecord SceneInstances::Describe(const GreyboxPart& item) const {
    SurfaceRecord record{};
    record.Color = item.Color;
    // -1 stands for no texture, since 0 could be a real slot. Without a material, entries 2 to 4
    // keep it.
    std::fill(std::begin(record.Textures), std::end(record.Textures), -1);
    if (m_Context.Meshes.IsValid(static_cast<MeshHandle>(item.Mesh))) {
        const MeshEntry& mesh = m_Context.Meshes.Entries[item.Mesh];
        record.VertexBuffer = static_cast<std::int32_t>(mesh.VertexSlot);
        record.IndexBuffer = static_cast<std::int32_t>(mesh.IndexSlot);
    }

    if (const MaterialData* const found = m_Context.Materials.Find(item.Material)) {
        const MaterialData& material = *found;
        record.Color = Multiply(item.Color, material.BaseColorFactor);
        record.HasMaterial = 1;
        record.Metallic = material.Metallic;
        record.NormalScale = material.NormalScale;
        record.AlphaCutoff = material.AlphaCutoff;
        record.Roughness = Saturate(material.Roughness);
        record.EmissiveStrength = material.EmissiveStrength;
        // Reflectivity carries the material's transmission here, but the item's own reflectivity
        // in the branch without a material. Ior comes from the item in both.
        record.Reflectivity = Saturate(material.Transmission);
        record.Ior = item.Ior;
        const float strength = material.EmissiveStrength;
        record.Emissive = {material.EmissiveColor.x * strength, material.EmissiveColor.y * strength,
                           material.EmissiveColor.z * strength};
        record.Occlusion = Saturate(material.OcclusionStrength);
        const std::uint32_t textures[] = {material.BaseColorTexture, material.MetallicRoughnessTexture,
                                          material.NormalTexture, material.OcclusionTexture, material.EmissiveTexture};
        for (int i = 0; i < 5; ++i) record.Textures[i] = m_Context.Textures.SlotOf(textures[i]);
        record.Flags = kHasMaterial;
    } else {
        record.AlphaCutoff = item.AlphaCutoff;
        record.Roughness = Saturate(item.Roughness);
        record.EmissiveStrength = item.Emission;
        record.Reflectivity = Saturate(item.Reflectivity);
        record.Ior = item.Ior;
        // Without a material, Emissive holds no colour: x switches the grid pattern on and z is
        // the width of its lines.
        record.Emissive = {item.GridPattern ? 1.0f : 0.0f, 0, kGridLineWidth};
        record.Occlusion = 1;
        record.Textures[0] = m_Context.Textures.SlotOf(static_cast<std::uint32_t>(item.Texture));
        record.Textures[1] = m_Context.Textures.SlotOf(static_cast<std::uint32_t>(item.SecondTexture));
    }
    if (item.IsGround) record.Flags |= kGround;
    record.Shelter = Saturate(item.Shelter);
    const bool skinned =
        m_Context.Meshes.IsValid(static_cast<MeshHandle>(item.Mesh)) && m_Context.Meshes.Entries[item.Mesh].Skinned;
    // Tests the colour after the material's factor: an item alpha of 1 with a factor of 0.5 gives
    // 0.5 and blends. A cutoff above 0 rules blending out, and so does a skinned mesh.
    if (record.Color.w < 1 && record.AlphaCutoff <= 0 && !skinned) record.Flags |= kBlended;
    return record;
}

void SceneInstances::BuildRayTracingScene(const SceneView& view, FrameContext& frame,
                                          ID3D12GraphicsCommandList4* list) {
    const RayTracingSettings& rays = m_Context.Settings.RayTracing;
    if (!m_Context.RayTracing || !SendsRays(rays)) return;
    ProfileScope scope("Instances + TLAS");
    const bool glassCastsShadows = rays.Shadows && rays.SoftShadows;
    m_RayInstances.clear();
    for (std::size_t i = 0; i < view.Items.size(); ++i) {
        const GreyboxPart& item = view.Items[i];
        if (!item.InRayTracing || !m_Context.Meshes.IsValid(static_cast<MeshHandle>(item.Mesh))) continue;
        // Not const, as a missing acceleration structure is built into this entry and then serves
        // later items with the same mesh.
        MeshEntry& mesh = m_Context.Meshes.Entries[item.Mesh];
        if (mesh.IndexCount == 0) continue;
        if (!mesh.Blas) // it came while no effect sent rays
            frame.Retire.push_back(
                BuildRayTracedMesh(m_Context.Device(), list, m_Context.Meshes, mesh, GeometryOf(mesh)));

        const bool opaque = !m_Context.IsSeeThrough(item);
        const std::uint32_t flags = m_Context.ItemFlags(item);
        // A ray meets an instance only if their masks share a bit. An opaque shadow caster gets
        // 0x07 at Shelter 0, 0x0F at 0.5 and 0x0E at 1, where it no longer counts as a caster.
        // See-through items at Shelter 0 get 0x02, plus 0x01 if they cast and soft shadows are on.
        std::uint32_t mask = 0x02 | (opaque ? 0x04 : 0);
        if (item.CastsShadows && item.Shelter < 1 && (opaque || glassCastsShadows)) mask |= 0x01;
        if (item.Shelter > 0) mask |= 0x08;
        // Out of reach it stays in the list, so that the numbers of the others don't change.
        if (item.RayCullDistance > 0 &&
            DistanceToBox(view.CameraPosition, TransformBounds(item.World, mesh.Box)) > item.RayCullDistance)
            mask = 0;

        D3D12_RAYTRACING_INSTANCE_DESC& instance = m_RayInstances.emplace_back();
        // Direct3D wants three rows with the position in the fourth column, while World keeps it
        // in its fourth row: the indices are swapped.
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 4; ++column) instance.Transform[row][column] = item.World(column, row);
        // Skipped items leave gaps, so the place in the instance list won't do: if item 3 is
        // skipped, item 4 moves up to place 3 but keeps ID 4. The field has 24 bits.
        instance.InstanceID = static_cast<UINT>(i);
        instance.InstanceMask = mask;
        // Forced non-opaque, alpha-tested triangles come to the shader as candidates that it can
        // reject, instead of being accepted at once.
        instance.Flags = (flags & kItemAlphaTested ? UINT{D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_NON_OPAQUE} : 0u) |
                         (flags & kItemDoubleSided ? UINT{D3D12_RAYTRACING_INSTANCE_FLAG_TRIANGLE_CULL_DISABLE} : 0u);
        instance.AccelerationStructure = mesh.Blas->GetGPUVirtualAddress();
    }
    m_Context.Statistics.TlasUpdated =
        m_Context.Tlas.Build(m_Context.Device(), list, m_RayInstances, true, frame.Index, frame.Retire);
    m_Context.Statistics.TlasInstances = static_cast<std::uint32_t>(m_RayInstances.size());
}

} // namespace Engine
