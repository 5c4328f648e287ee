/*
 * Prepares and records the small views of the scene that probes capture. The Fill methods and
 * FitShadow turn a frame's constants into those of a capture, while CollectItems lists what may be
 * drawn. The shadow steps depend on each other: FitShadow decides Valid and the cascade,
 * CollectCasters culls the items against it, and RecordShadow draws the casters that are left.
 * ProbeShadow carries the state between them, and DrawItem is the draw call they share.
 */
#include "Renderer/ProbeCaptures.h"

#include "RHI/Resources.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <cstring>

// What reflection probes and irradiance probes share when they look at the scene.
namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr float kTowardsSun = 300; ///< Metres from which things still cast shadows into a capture.

// Compares exactly, so a light that moved, turned or changed its brightness even slightly counts
// as another one.
bool IsSameLight(const Light& a, const Light& b) {
    return a.Position == b.Position && a.Color == b.Color && a.Intensity == b.Intensity && a.Range == b.Range &&
           a.Direction == b.Direction && a.OuterCone == b.OuterCone;
}

} // namespace

void MappedBuffers::Create(ID3D12Device* device, std::uint64_t bytes, const char* name) {
    // An empty range tells the driver that the processor won't read this memory. The buffers stay
    // mapped, so the pointers in Data remain good for as long as the buffers live.
    const D3D12_RANGE noRead{};
    for (std::size_t slot = 0; slot < Buffers.size(); ++slot) {
        Buffers[slot] = RHI::CreateUploadBuffer(device, bytes, name);
        D3D_CHECK(Buffers[slot]->Map(0, &noRead, reinterpret_cast<void**>(&Data[slot])));
    }
}

// Call once for each frame of a burst, as every call counts as one frame. Frames of 2, 5 and 3 ms
// leave a total of 10 and a longest of 5.
void CaptureStatistics::Add(float milliseconds, std::uint32_t captures) {
    Milliseconds += milliseconds;
    LongestFrame = std::max(LongestFrame, milliseconds);
    Captures += captures;
    ++Frames;
}

GraphicsPipelineDesc ProbeCaptures::PipelineDesc(const char* name, const char* file) const {
    static constexpr auto kPerVertex = D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA;
    // Has to be static, because the returned description keeps a pointer to it. The offsets
    // describe a packed vertex of 48 bytes: 12 + 12 + 8 + 16.
    static constexpr D3D12_INPUT_ELEMENT_DESC kLayout[] = {
        {"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0, kPerVertex, 0},
        {"NORMAL", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 12, kPerVertex, 0},
        {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, 24, kPerVertex, 0},
        {"TANGENT", 0, DXGI_FORMAT_R32G32B32A32_FLOAT, 0, 32, kPerVertex, 0}};
    const std::vector<RHI::ShaderDefine> defines{{"RAYTRACING", "0"}};
    GraphicsPipelineDesc desc{name,
                              {file, "VSCapture", "vs_5_1", defines},
                              {file, "PSCapture", "ps_5_1", defines},
                              GraphicsPipelineDesc::BaseState(m_Context.RootSignature.Get())};
    desc.State.InputLayout = {kLayout, std::size(kLayout)};
    return desc;
}

bool ProbeCaptures::IsSceneChanging() const {
    return !m_Context.Textures.Uploads.empty() || m_Context.Textures.UploadedLastFrame ||
           !m_Context.Meshes.Retired.empty() || m_Context.View.HistoryReset;
}

/// Turns the frame's constants into those of a small picture from another place.
void ProbeCaptures::FillView(FrameConstants& c, const XMFLOAT3& position, std::uint32_t size) const {
    const auto side = static_cast<float>(size);
    c.RenderSize = {side, side};
    c.InverseRenderSize = {1 / side, 1 / side};
    // With the previous position equal to the current one, nothing derived from the two sees the
    // camera move.
    c.CameraPosition = c.PreviousCameraPosition = position;
    c.Jitter = c.PreviousJitter = {};
    c.MipBias = c.SplitScreen = 0;
    c.PostFlags = c.DecalCount = 0;
    // Zeroes switch these off for the capture. The sun's cascade and the list of lights aren't
    // touched here; FitShadow and FillLights set them.
    c.OcclusionMode = c.LocalShadowCount = c.SsrMode = 0;
}

/// The lights that stay: what flashes while a probe looks would shine on from it for good. Where there is no last frame
/// to tell, as on a new map, all of them; probes look again soon after that. The nearest ones when there are too many.
void ProbeCaptures::FillLights(const SceneView& view, const XMFLOAT3& from, FrameConstants& c) const {
    // Points into view.Lights, which must not change until the lights are packed below.
    std::vector<const Light*> lights;
    for (const Light& light : view.Lights)
        if (m_Context.View.HistoryReset || std::any_of(m_Context.History.Lights.begin(), m_Context.History.Lights.end(),
                                                       [&](const Light& before) { return IsSameLight(light, before); }))
            lights.push_back(&light);
    // Sorts only when some must go; otherwise the scene's order stays. The stable sort lets
    // equally distant lights keep that order, so the same ones are picked each time.
    if (lights.size() > kMaxLights) {
        std::stable_sort(lights.begin(), lights.end(), [&](const Light* a, const Light* b) {
            return SquaredDistance(a->Position, from) < SquaredDistance(b->Position, from);
        });
        lights.resize(kMaxLights);
    }
    c.LightCount = static_cast<std::uint32_t>(lights.size());
    for (std::size_t i = 0; i < lights.size(); ++i) c.Lights[i] = PackLight(*lights[i]);
}

/// One map of the sun's shadows around a place, in the constants and for drawing.
void ProbeCaptures::FitShadow(const SceneView& view, const XMFLOAT3& center, float radius, std::uint32_t filterSamples,
                              std::uint32_t mapSlot, ProbeShadow& shadow, FrameConstants& c, bool moves) const {
    shadow.Valid = view.SunIntensity > 0 && m_Context.Settings.ShadowMaps.Enabled;
    // Becomes 0 or 1. With 0 the remaining shadow constants keep their old values, as the method
    // returns next.
    c.CascadeCount = shadow.Valid;
    if (!shadow.Valid) return;
    // The depth range below runs from -radius to radius, so it is centred on the place instead of
    // starting at it.
    const ShadowCamera camera{center, {0, 0, 1}, 0, 0};
    shadow.Cascade =
        FitShadowCascade(camera, -radius, radius, view.SunDirection, shadow.Resolution, moves, kTowardsSun);
    // Transposed for the shader; the cascade keeps the untransposed matrix, which CollectCasters
    // needs for its frustum.
    XMStoreFloat4x4(&c.CascadeViewProjection[0], XMMatrixTranspose(XMLoadFloat4x4(&shadow.Cascade.ViewProjection)));
    c.CascadeTexelSize.x = shadow.Cascade.TexelSize;
    c.ShadowMapIndex = mapSlot;
    c.ShadowMapResolution = static_cast<float>(shadow.Resolution);
    c.ShadowFilterRadius = 1.5f;
    c.ShadowFilterSamples = filterSamples;
    // So far out that shadows don't fade within a capture.
    c.ShadowFadeStart = c.ShadowDistance = 1e30f;
    // The 1.5 is the filter radius from above, so the two change together. At a resolution of 1024
    // this is 7.75 / 1024, about 0.0076; a smaller map gets a larger bias.
    c.ShadowBias = (1.25f * 1.5f + 2) * 2 / c.ShadowMapResolution;
}

ProbeItems ProbeCaptures::CollectItems(const SceneView& view, bool withMoving) const {
    ProbeItems items;
    const auto count = static_cast<std::uint32_t>(view.Items.size());
    // A StaticCount of 0 means that the scene doesn't tell what moves, so everything is taken.
    const bool all = withMoving || view.StaticCount == 0;
    const std::uint32_t first = all ? 0 : std::min(view.StaticFirst, count);
    // Both ends are clamped to the list: with 100 items, a static range of 200 from item 10
    // becomes 10 to 100.
    const std::uint32_t end = all ? count : std::min(first + view.StaticCount, count);
    items.reserve(end - first);
    for (std::uint32_t i = first; i < end; ++i) {
        const GreyboxPart& part = view.Items[i];
        // The index has to pass IsValid before Entries is read with it, so the order of the tests
        // below matters.
        const auto mesh = static_cast<std::uint32_t>(part.Mesh);
        // The pilot's own mech is nothing but its shadow.
        if (!(part.VisibleToCamera || part.CastsShadows) || part.Shelter >= 1 || !m_Context.Meshes.IsValid(mesh) ||
            m_Context.Meshes.Entries[mesh].IndexCount == 0 || m_Context.IsSeeThrough(part))
            continue;
        const std::uint32_t flags = m_Context.ItemFlags(part);
        const Bounds box = TransformBounds(part.World, m_Context.Meshes.Entries[mesh].Box);
        // Stores the index into view.Items, not the place in this list, because DrawItem looks up
        // the world matrix with it. The list is therefore good only for the same view.
        items.push_back({i, mesh, (flags & kItemDoubleSided) != 0, (flags & kItemAlphaTested) != 0, part.CastsShadows,
                         part.VisibleToCamera, part.RayCullDistance, flags & kItemSkinned ? PosedBounds(box) : box});
    }
    return items;
}

void ProbeCaptures::CollectCasters(const ProbeItems& items, ProbeShadow& shadow) const {
    // Emptied before the test, so that a shadow that is no longer valid doesn't keep its old
    // casters.
    shadow.Casters.clear();
    if (!shadow.Valid) return;
    const Frustum planes = ExtractFrustum(shadow.Cascade.ViewProjection);
    for (const ProbeItem& item : items)
        if (item.CastsShadows && BoxInFrustum(item.Box, planes)) shadow.Casters.push_back(item);
    // Opaque casters first, so RecordShadow changes its pipeline at most once along the way.
    std::stable_partition(shadow.Casters.begin(), shadow.Casters.end(),
                          [](const ProbeItem& item) { return !item.AlphaTested; });
}

/// Draws the shadows, if there are any, and leaves the map readable.
void ProbeCaptures::RecordShadow(ID3D12GraphicsCommandList4* list, const SceneView& view, const ProbeShadow& shadow,
                                 DepthMap& map, D3D12_CPU_DESCRIPTOR_HANDLE dsv) const {
    if (shadow.Valid) {
        ChangeState(list, map, D3D12_RESOURCE_STATE_DEPTH_WRITE);
        SetViewport(list, 0, 0, shadow.Resolution, shadow.Resolution);
        list->OMSetRenderTargets(0, nullptr, FALSE, &dsv);
        // Depth is cleared to 0 as the far end, so nearer surfaces have larger values.
        list->ClearDepthStencilView(dsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
        ID3D12PipelineState* bound = nullptr;
        for (const ProbeItem& item : shadow.Casters) {
            ID3D12PipelineState* const pipeline =
                (item.AlphaTested ? m_Shadow.PipelineClipped : m_Shadow.Pipeline).Get();
            if (pipeline != bound) list->SetPipelineState(bound = pipeline);
            // Neither this method nor DrawItem binds a root signature or a topology; the caller
            // has to do that first.
            DrawItem(list, view, item, 0);
        }
    }
    // Outside the condition on purpose: the map is bound for reading even when no shadow was
    // drawn, and must be in that state.
    ChangeState(list, map, D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE);
}

/// One draw; `value` is what the pass makes of it.
void ProbeCaptures::DrawItem(ID3D12GraphicsCommandList4* list, const SceneView& view, const ProbeItem& item,
                             std::uint32_t value) const {
    DrawConstants constants{};
    XMStoreFloat4x4(&constants.World, XMMatrixTranspose(XMLoadFloat4x4(&view.Items[item.Item].World)));
    constants.Item = item.Item;
    constants.Fade = value;
    // The size is counted in 32-bit values, hence the division by 4.
    list->SetGraphicsRoot32BitConstants(1, sizeof constants / 4, &constants, 0);
    const MeshEntry& mesh = m_Context.Meshes.Entries[item.Mesh];
    list->IASetVertexBuffers(0, 1, &mesh.VertexView);
    list->IASetIndexBuffer(&mesh.IndexView);
    list->DrawIndexedInstanced(mesh.IndexCount, 1, 0, 0, 0);
}

} // namespace Engine
