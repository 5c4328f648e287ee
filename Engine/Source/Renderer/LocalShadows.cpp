/*
 * Gives local lights shadows from one shared depth atlas, in which a spot light has one tile and a
 * light that shines all around has six, one for each cube face. Prepare collects what moved, rates
 * the lights, lets the packer hand out tiles and choose which to draw, and writes the table that
 * the shaders read. AddPass then gathers the casters of the chosen tiles and records them; the
 * other tiles keep their depth from earlier frames. Both work on m_LocalShadow, so Prepare must
 * run before AddPass, and while the item history still holds the last frame.
 */
#include "Renderer/LocalShadows.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Renderer/CubeFaces.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr std::uint32_t kFilterSamples = 8;
constexpr float kFilterRadius = 1.5f; ///< Texels.
constexpr float kFadeTime = 0.25f;    ///< Seconds.
constexpr std::uint32_t kGuardTexels = 4, kSmallestTile = 64;
constexpr std::uint32_t kNoRecord = 0xFFFFFFFF, kCubeBit = 1u << 30;

/// What the shaders read of a light, and of one of its faces.
struct LightEntry {
    std::uint32_t FirstRecord = kNoRecord;
    float Fade = 0;
};
struct FaceRecord {
    XMFLOAT4X4 ViewProjection;
    float U, V, Scale; ///< The tile in the atlas, 0..1.
    float InverseTile; ///< One texel of the tile.
    float Footprint;   ///< Metres a texel at one metre from the light.
    float Unused[3] = {};
};
static_assert(sizeof(FaceRecord) == 96);
constexpr std::uint64_t kEntriesBytes = kMaxLights * sizeof(LightEntry);
constexpr std::uint64_t kRecordsBytes = kEntriesBytes + LocalShadows::kMostFaces * sizeof(FaceRecord);
static_assert(kRecordsBytes == 37888);

bool SphereInFrustum(const XMFLOAT3& center, float radius, const Frustum& planes) {
    return std::all_of(planes.begin(), planes.end(), [&](const XMFLOAT4& p) {
        // The planes needn't be normalised, as the radius is scaled by the normal's length
        // instead: for the plane (0, 0, 2, 0), radius 3 and z = -2, the test -4 >= -6 passes. A
        // plane without a normal lets everything pass.
        const float length = std::sqrt(p.x * p.x + p.y * p.y + p.z * p.z);
        return !(length > 0) || p.x * center.x + p.y * center.y + p.z * center.z + p.w >= -length * radius;
    });
}

/// The faces in whose views something moved.
std::uint32_t FindDirtyFaces(const ShadowLight& light, const std::vector<Bounds>& moving) {
    const std::uint32_t count = light.FaceCount(), all = (1u << count) - 1;
    std::array<Frustum, 6> faces;
    std::uint32_t dirty = 0;
    bool known = false;
    for (const Bounds& box : moving) {
        if (DistanceToBox(light.Position, box) > light.Range) continue;
        // The frusta are built once, and only when some box comes within the light's range. They
        // are 1.2 times as wide as the bare faces, which is more than the guard adds even to the
        // smallest tile: 64 / 56 is about 1.14.
        for (std::uint32_t face = 0; !known && face < count; ++face)
            faces[face] =
                ExtractFrustum(LightFaceViewProjection(light, face, 1.2f * LightFaceTangent(light, 0, kGuardTexels)));
        known = true;
        for (std::uint32_t face = 0; face < count; ++face)
            if (!(dirty & 1u << face) && BoxInFrustum(box, faces[face])) dirty |= 1u << face;
        if (dirty == all) break;
    }
    return dirty;
}

} // namespace

// ---- Faces -------------------------------------------------------------------------------------------------------

float RendererDetail::LightFaceTangent(const ShadowLight& light, std::uint32_t tileSize, std::uint32_t guard) {
    // Cone is in degrees from the axis to the edge. A cube face spans 90 degrees, and the tangent
    // of half of that is 1.
    const float tangent = light.FaceCount() == 1 ? std::tan(light.Cone * 0.017453292f) : 1;
    // Below, the view is widened so that the light's own extent ends guard texels before the
    // tile's edge, which leaves room for the filter: 128 texels with a guard of 4 give 128 / 120
    // of the tangent. Sizes up to twice the guard, such as the 0 from FindDirtyFaces, would make
    // that divisor zero or negative.
    if (tileSize <= 2 * guard) return tangent;
    const auto size = static_cast<float>(tileSize);
    return size * tangent / (size - 2 * static_cast<float>(guard));
}

XMFLOAT4X4 RendererDetail::LightFaceViewProjection(const ShadowLight& light, std::uint32_t face, float tangent) {
    // Up may not run parallel to the view direction, or the view matrix would collapse, so a light
    // that points almost straight up or down takes the x axis.
    XMFLOAT3 forward = light.Direction,
             up = std::abs(light.Direction.y) < 0.99f ? XMFLOAT3{0, 1, 0} : XMFLOAT3{1, 0, 0};
    if (light.FaceCount() > 1) CubeFaceBasis(face, forward, up);
    const XMMATRIX view = XMMatrixLookToLH(XMLoadFloat3(&light.Position), XMLoadFloat3(&forward), XMLoadFloat3(&up));
    // The near plane lies 0.05 outside the light's radius, so things closer than that cast no
    // shadow. Far is kept beyond near even when the range is smaller, so that depth stays above
    // zero.
    const float near = std::max(light.Radius, 0.0f) + 0.05f, far = std::max(1.01f * near + 0.01f, light.Range);
    const float depth = far - near;
    // Depth is reversed: a point at near comes out as 1 and one at far as 0. The clear in
    // RecordTile relies on it.
    const XMMATRIX projection = XMMatrixSet(1 / tangent, 0, 0, 0, 0, 1 / tangent, 0, 0, //
                                            0, 0, -near / depth, 1, 0, 0, near * far / depth, 0);
    XMFLOAT4X4 result;
    XMStoreFloat4x4(&result, view * projection);
    return result;
}

// ---- Preparing a frame -------------------------------------------------------------------------------------------

LocalShadowPass::LocalShadowPass(RenderContext& context, const SunShadowPass& sunShadows)
    : m_Context(context), m_SunShadows(sunShadows) {
    m_LocalShadow.DsvHeap.Create(m_Context.Device(), D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1, false,
                                 "Local Shadow Atlas DSV Heap");
    m_LocalShadow.AtlasSlot = m_Context.Bindless.AllocateRange(1);
    m_LocalShadow.RecordsSlot = m_Context.Bindless.AllocateRange(kFramesInFlight);
}

void LocalShadowPass::CreatePipelines(PipelineQueue& queue) {
    GraphicsPipelineDesc desc = m_SunShadows.PipelineDesc("Local shadow PSO", "VSLocalShadow");
    queue.Add(m_LocalShadow.Pipeline, desc);
    desc.Name = "Local shadow PSO (alpha-tested)";
    desc.Pixel = {"Mesh.hlsl", "PSShadow", "ps_5_1", desc.Vertex.Defines};
    queue.Add(m_LocalShadow.PipelineClipped, desc);
}

void LocalShadowPass::Prepare(const SceneView& view, FrameContext& frame, FrameConstants& constants) {
    LocalShadows& local = m_LocalShadow;
    // Cleared before any return, so that AddPass draws nothing and the shaders find no records
    // when shadows are off.
    local.DrawCount = local.RecordCount = constants.LocalShadowCount = 0;
    if (m_Context.Settings.LocalShadows.Lights == 0 ||
        m_Context.AreRaysInstead(m_Context.Settings.RayTracing.Shadows)) {
        if (!local.Atlas.Texture) return;
        // Frames in flight may still read the atlas, so it is retired instead of freed. The packer
        // forgets its tiles along with it, and the emptied pointer makes the next frame return
        // above.
        frame.Retire.push_back(std::move(local.Atlas.Texture));
        local.Side = 0;
        local.Packer.Reset();
        Log(LogLevel::Info, LogCategory::Renderer,
            "Local light shadows (#199): the atlas is released (the lights' shadows are ray traced, or none)");
        return;
    }

    TraceScope scope("Local shadows");
    // Rounds down to a power of two and then clamps: 3000 becomes 2048, 0 becomes 1024.
    const std::uint32_t side =
        std::clamp(std::bit_floor(std::max(m_Context.Settings.LocalShadows.AtlasSize, 1u)), 1024u, 4096u);
    if (!local.Atlas.Texture || local.Side != side) CreateAtlas(side);
    // Each frame in flight has its own buffer, made on first use and left mapped, so that writing
    // this frame's table leaves those of earlier frames alone.
    if (!local.Buffers[frame.Index]) {
        ComPtr<ID3D12Resource>& buffer = local.Buffers[frame.Index];
        buffer = RHI::CreateUploadBuffer(m_Context.Device(), kRecordsBytes, "Local Shadow Records");
        const D3D12_RANGE noRead{};
        D3D_CHECK(buffer->Map(0, &noRead, reinterpret_cast<void**>(&local.BuffersMapped[frame.Index])));
        m_Context.Bindless.SetBuffer(local.RecordsSlot + frame.Index, buffer.Get(), kRecordsBytes);
    }

    // The order matters: rating needs the moving boxes to find dirty faces, the packer needs the
    // rated lights, and the records need its plan.
    CollectMovingBoxes(view);
    RateLights(view);
    const ShadowAtlasSettings settings{.AtlasSize = side,
                                       .Lights = std::min(m_Context.Settings.LocalShadows.Lights, 32u),
                                       .Updates = std::max(m_Context.Settings.LocalShadows.TilesPerFrame, 1u),
                                       .SmallestTile = kSmallestTile,
                                       .LargestTile = side / 4,
                                       .FadeTime = kFadeTime,
                                       .Cache = m_Context.Settings.LocalShadows.Cache};
    local.Packer.Update(local.Lights, settings, m_Context.View.DeltaTime, local.Plan);
    WriteRecords(frame, constants);
    m_Context.Statistics.LocalLightsShown = local.Plan.LightsShown;
    m_Context.Statistics.LocalFacesShown = local.Plan.FacesShown;
    m_Context.Statistics.LocalTileDraws = local.DrawCount;
    m_Context.Statistics.LocalFacesDeferred = local.Plan.FacesDeferred;
    if (local.RecordCount == 0 && local.DrawCount == 0) return;

    constants.LocalShadowAtlas = local.AtlasSlot;
    constants.LocalShadowRecords = local.RecordsSlot + frame.Index;
    constants.LocalShadowCount = local.RecordCount;
    constants.LocalShadowSamples = kFilterSamples;
    constants.LocalShadowRadius = kFilterRadius;
    constants.LocalShadowTexel = 1 / static_cast<float>(side);
}

void LocalShadowPass::CreateAtlas(std::uint32_t side) {
    LocalShadows& local = m_LocalShadow;
    // The new texture takes over the descriptors of the old one and replaces it at once, so no
    // frame may still be using them.
    m_Context.WaitForGpu();
    local.Atlas.Create(m_Context.Device(), side, side, "Local Shadow Atlas", local.DsvHeap.Cpu(0),
                       m_Context.Bindless.Cpu(local.AtlasSlot));
    local.Side = side;
    local.Packer.Reset();
    Log(LogLevel::Info, LogCategory::Renderer,
        "Local light shadows (#199): an atlas of {} x {} texels ({:.0f} MB), up to {} lights, {} tiles drawn a frame",
        side, side, static_cast<double>(local.Atlas.Size) / 1048576, m_Context.Settings.LocalShadows.Lights,
        m_Context.Settings.LocalShadows.TilesPerFrame);
}

/// Where things are and were that moved, came or went since the last frame.
void LocalShadowPass::CollectMovingBoxes(const SceneView& view) {
    std::vector<Bounds>& boxes = m_LocalShadow.MovingBoxes;
    boxes.clear();
    const auto add = [&boxes](const Bounds& mesh, bool skinned, const XMFLOAT4X4& world) {
        const Bounds box = TransformBounds(world, mesh);
        boxes.push_back(skinned ? PosedBounds(box) : box);
    };
    const ItemHistory& history = m_Context.History.Items;
    for (std::uint32_t i = 0; i < view.Items.size(); ++i) {
        const GreyboxPart& item = view.Items[i];
        const auto handle = static_cast<MeshHandle>(item.Mesh);
        const MeshEntry* const mesh = m_Context.Meshes.IsValid(handle) ? &m_Context.Meshes.Entries[handle] : nullptr;
        const bool casts = m_Context.CastsIntoMaps(item), skinned = mesh && mesh->Skinned;
        const ItemHistory::Item* const last = history.Find(i);
        // A matrix that is the same byte for byte means that the item stood still. Skinned ones
        // are never skipped, as their pose may change without the matrix.
        if (last && !skinned && last->CastsIntoMaps == casts &&
            std::memcmp(&last->World, &item.World, sizeof item.World) == 0)
            continue;
        if (casts) add(mesh->Box, skinned, item.World);
        // The place that it left counts too, or its old shadow would stay in a cached tile.
        if (last && last->CastsIntoMaps && !skinned) add(last->Box, last->Skinned, last->World);
    }
    // Among these are items whose mesh was swapped: Find gives null for them above, and their old
    // mesh is listed as gone.
    for (const ItemHistory::Item& gone : history.GetGone())
        if (gone.CastsIntoMaps) add(gone.Box, gone.Skinned, gone.World);
}

/// How much each light's shadow matters: bright lights that cover much of the picture come first.
void LocalShadowPass::RateLights(const SceneView& view) {
    const Frustum camera = ExtractFrustum(m_Context.View.ViewProjection);
    const float tanY = view.Projection(1, 1) > 0 ? 1 / view.Projection(1, 1) : 1;
    LocalShadows& local = m_LocalShadow;
    const std::vector<Light>& before = m_Context.History.Lights;
    local.Lights.clear();
    for (const Light* light : m_Context.View.Lights) {
        // Every light gets an entry, even one that is skipped below, because WriteRecords uses the
        // place in this list as the light's number.
        ShadowLight& rated = local.Lights.emplace_back();
        rated.Position = light->Position;
        XMStoreFloat3(&rated.Direction, XMVector3Normalize(XMLoadFloat3(&light->Direction)));
        rated.Range = std::max(light->Range, 0.01f);
        rated.Radius = std::max(light->Radius, 0.0f);
        rated.Cone = std::max(light->OuterCone, 0.0f);

        const float brightness =
            (0.2126f * light->Color.x + 0.7152f * light->Color.y + 0.0722f * light->Color.z) * light->Intensity;
        if (!light->CastsShadows) continue;
        // Also while it is dark or out of sight: a shadow may come back before its tiles are given away.
        rated.DirtyFaces = FindDirtyFaces(rated, local.MovingBoxes);
        if (!(brightness > 0) || !SphereInFrustum(rated.Position, rated.Range, camera)) continue;
        // Lights are recognised by place and range, not by identity: a light with a range of 10
        // isn't new if the last frame had one with a range of 8 to 12.5 less than 2.5 metres away.
        rated.IsNew = std::none_of(before.begin(), before.end(), [&](const Light& other) {
            if (other.Range < 0.8f * rated.Range || other.Range > 1.25f * rated.Range) return false;
            return DistanceToBox(other.Position, {rated.Position, {}}) < std::max(0.25f * rated.Range, 1.0f);
        });

        const XMVECTOR offset = XMLoadFloat3(&rated.Position) - XMLoadFloat3(&view.CameraPosition);
        // Range over the length of the tangent line to the light's sphere is the tangent of its
        // angular radius; tanY makes it a share of half the picture's height. At distance 5 with
        // range 3 and tanY 1 that is 3 / 4 = 0.75. From inside the sphere there is no such line,
        // and the light counts as covering everything.
        const float beyond = XMVectorGetX(XMVector3LengthSq(offset)) - rated.Range * rated.Range;
        const float coverage =
            beyond > 0 ? std::min(1.0f, rated.Range / (std::sqrt(beyond) * std::max(tanY, 0.001f))) : 1;
        // At coverage 0.75 and 1080 rows a spot light wants 810 texels, a cube 405 for each face.
        rated.WantedSize = (rated.FaceCount() == 1 ? 1 : 0.5f) * coverage *
                           static_cast<float>(std::max(1u, m_Context.Targets.Render.Height));
        rated.Importance = std::sqrt(brightness) * coverage;
    }
}

/// The table through which the shaders find a light's tiles, and the list of tiles to draw.
void LocalShadowPass::WriteRecords(FrameContext& frame, FrameConstants& constants) {
    LocalShadows& local = m_LocalShadow;
    std::byte* const data = local.BuffersMapped[frame.Index];
    local.FirstRecord.fill(kNoRecord);
    const auto atlas = static_cast<float>(local.Side);

    // With the light that the tiles were drawn for, which may have moved since.
    const auto writeFaces = [&](std::uint32_t index) {
        const ShadowAtlasPacker::Slot& slot = local.Packer.GetSlot(index);
        if (local.FirstRecord[index] != kNoRecord) return true;
        // Either all faces of a slot fit or none is written, so a light never points at half a
        // cube. On false the callers skip the light or the tile.
        if (local.RecordCount + slot.Faces > LocalShadows::kMostFaces) return false;
        // Depth in a tile fits only the matrix that it was drawn with. The draws further down
        // build theirs from the same slot values, so that both agree.
        const float tangent = LightFaceTangent(slot.Light, slot.TileSize, kGuardTexels);
        const auto size = static_cast<float>(slot.TileSize);
        for (std::uint32_t face = 0; face < slot.Faces; ++face) {
            const ShadowTile& tile = slot.Tiles[face];
            // In an atlas of 2048, a cube's tile of 256 at X = 512 gets U 0.25 and Scale 0.125.
            // Its tangent is 256 / 248, so a texel is about 0.0081 metres wide at one metre.
            const FaceRecord record{LightFaceViewProjection(slot.Light, face, tangent),
                                    static_cast<float>(tile.X) / atlas,
                                    static_cast<float>(tile.Y) / atlas,
                                    size / atlas,
                                    1 / size,
                                    2 * tangent / size};
            std::memcpy(data + kEntriesBytes + (local.RecordCount + face) * sizeof record, &record, sizeof record);
        }
        local.FirstRecord[index] = local.RecordCount;
        local.RecordCount += slot.Faces;
        return true;
    };

    std::array<LightEntry, kMaxLights> entries;
    // Lights come before the draws, so they get their records first if the table runs full. Those
    // without a slot keep the default entry, kNoRecord.
    for (std::size_t light = 0; light < local.Lights.size(); ++light) {
        const std::uint32_t index = local.Plan.SlotOfLight[light];
        if (index == ShadowAtlasPlan::kNoSlot || !writeFaces(index)) continue;
        const ShadowAtlasPacker::Slot& slot = local.Packer.GetSlot(index);
        // Light 37 sets bit 5 of the mask's second word. Bits are only set here, so the mask must
        // come in cleared.
        entries[light] = {local.FirstRecord[index] | (slot.Faces == 6 ? kCubeBit : 0),
                          std::clamp(slot.Fade, 0.0f, 1.0f)};
        (&constants.LocalShadowMask.x)[light / 32] |= 1u << (light % 32);
    }
    // Copies the whole array, unused entries included, as the buffer may still hold what an
    // earlier frame wrote.
    std::memcpy(data, entries.data(), sizeof entries);

    for (const auto& [index, face] : local.Plan.Draws) {
        if (!writeFaces(index)) continue;
        const ShadowAtlasPacker::Slot& slot = local.Packer.GetSlot(index);
        // The list never shrinks, so loops over it must stop at DrawCount and not at its size.
        if (local.DrawCount == local.Draws.size()) local.Draws.emplace_back();
        LocalShadows::TileDraw& draw = local.Draws[local.DrawCount++];
        draw.Record = local.FirstRecord[index] + face;
        draw.Tile = slot.Tiles[face];
        draw.ViewProjection =
            LightFaceViewProjection(slot.Light, face, LightFaceTangent(slot.Light, slot.TileSize, kGuardTexels));
        draw.Position = slot.Light.Position;
    }
}

// ---- Drawing -----------------------------------------------------------------------------------------------------

void LocalShadowPass::AddPass(FrameContext& frame, const SceneView& view) {
    LocalShadows& local = m_LocalShadow;
    m_Context.Shared.LocalShadows = RenderGraph::kNone;
    if (!local.Atlas.Texture) return;
    m_Context.Shared.LocalShadows = m_Context.Graph.ImportResource("Local shadow atlas", local.Atlas.Texture.Get(),
                                                                   &local.Atlas.State, local.Atlas.Size);
    // The atlas is imported by now, so that later passes can still read tiles that were drawn in
    // earlier frames.
    if (local.DrawCount == 0) return;
    {
        TraceScope scope("Local shadow casters");
        // Each index touches only its own draw's list, so the tiles can be gathered in parallel;
        // the statistics are summed afterwards on one thread.
        ParallelFor("Local shadow casters", static_cast<int>(local.DrawCount), 1, [&](int first, int last) {
            for (int i = first; i < last; ++i) {
                LocalShadows::TileDraw& draw = local.Draws[i];
                m_SunShadows.CollectMapCasters(view, ExtractFrustum(draw.ViewProjection), draw.Position, 0,
                                               draw.Casters);
            }
        });
        for (std::uint32_t i = 0; i < local.DrawCount; ++i)
            m_Context.Statistics.LocalCasters += static_cast<std::uint32_t>(local.Draws[i].Casters.size());
    }
    // The callback holds frame and view by reference, so both must live until the graph has run.
    // The use is ReadWrite, not Write, because tiles that aren't drawn now keep their contents.
    m_Context.Graph
        .AddPass(
            "Light shadow maps",
            [this, &frame, &view](ID3D12GraphicsCommandList4* list) {
                const D3D12_CPU_DESCRIPTOR_HANDLE dsv = m_LocalShadow.DsvHeap.Cpu(0);
                list->OMSetRenderTargets(0, nullptr, FALSE, &dsv);
                m_Context.BindMainRootSignature(list, frame);
                for (std::uint32_t i = 0; i < m_LocalShadow.DrawCount; ++i)
                    RecordTile(list, view, m_LocalShadow.Draws[i]);
            },
            RenderGraph::Timed)
        .Use(m_Context.Shared.LocalShadows, D3D12_RESOURCE_STATE_DEPTH_WRITE, RenderGraph::ReadWrite);
}

void LocalShadowPass::RecordTile(ID3D12GraphicsCommandList4* list, const SceneView& view,
                                 const LocalShadows::TileDraw& draw) {
    // Only this tile's square is cleared, to the 0 that stands for far away, so its neighbours
    // keep their cached shadows.
    const D3D12_RECT square = SetViewport(list, draw.Tile.X, draw.Tile.Y, draw.Tile.Size, draw.Tile.Size);
    list->ClearDepthStencilView(m_LocalShadow.DsvHeap.Cpu(0), D3D12_CLEAR_FLAG_DEPTH, 0, 0, 1, &square);
    // The matrix itself isn't handed over, only the number of the record that holds it;
    // draw.ViewProjection served to cull the casters.
    const std::uint32_t constants[] = {0, 0, draw.Record, 0};
    list->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 28);
    m_SunShadows.DrawCasters(list, view, draw.Casters, m_LocalShadow.Pipeline.Get(),
                             m_LocalShadow.PipelineClipped.Get());
}

} // namespace Engine
