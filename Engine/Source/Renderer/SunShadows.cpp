#include "Renderer/SunShadows.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Renderer/MeshLevels.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/SceneCulling.h"

#include <algorithm>
#include <cmath>

namespace Engine {

using namespace DirectX;
using namespace RendererDetail;

namespace {

constexpr float kSplitBlend = 0.95f;
constexpr std::uint32_t kFilterSamples = 12;
constexpr float kFilterRadius = 1.5f; ///< Texels.
constexpr float kBlendBand = 0.08f;   ///< Share of a cascade over which the next one takes over.
constexpr std::uint32_t kGuardTexels = 4;
constexpr float kCoarseTexel = 0.5f; ///< Metres: what moves needs some frames to cross one.
constexpr float kKeptShift = 0.05f;  ///< Share of its radius by which a kept map may miss the view's corners.

constexpr const char* kPassNames[] = {"Shadow map 1", "Shadow map 2", "Shadow map 3", "Shadow map 4"};

float SquaredLength(const XMFLOAT3& v) {
    return v.x * v.x + v.y * v.y + v.z * v.z;
}

} // namespace

// ---- Fitting -----------------------------------------------------------------------------------------------------

SliceSphere RendererDetail::FitSphere(const ShadowCamera& camera, float near, float far) {
    const float spread = camera.TanX * camera.TanX + camera.TanY * camera.TanY;
    const float distance = std::min(far, (near + far) / 2 * (1 + spread));
    const auto corner = [&](float depth) {
        return std::sqrt(spread * depth * depth + (distance - depth) * (distance - depth));
    };
    return {distance, std::max(corner(far), corner(near))};
}

ShadowCascade RendererDetail::FitShadowCascade(const ShadowCamera& camera, float near, float far, XMFLOAT3 sunDirection,
                                               std::uint32_t resolution, bool snap, float towardsLight) {
    const SliceSphere sphere = FitSphere(camera, near, far);
    const auto texels = static_cast<float>(std::max(resolution, 16u));
    ShadowCascade cascade;
    cascade.Near = near;
    cascade.Far = far;
    cascade.Radius = sphere.Radius * texels / (texels - 2 * kGuardTexels);
    cascade.TexelSize = 2 * cascade.Radius / texels;

    XMVECTOR direction = XMVectorNegate(XMVector3Normalize(XMLoadFloat3(&sunDirection)));
    if (!(XMVectorGetX(XMVector3LengthSq(direction)) >= 0.5f)) direction = XMVectorSet(0, -1, 0, 0);
    const bool vertical = std::abs(XMVectorGetY(direction)) > 0.999f;
    const XMMATRIX lightView =
        XMMatrixLookToLH(XMVectorZero(), direction, vertical ? XMVectorSet(0, 0, 1, 0) : XMVectorSet(0, 1, 0, 0));

    const XMVECTOR center =
        XMLoadFloat3(&camera.Position) + XMVectorScale(XMLoadFloat3(&camera.Forward), sphere.Distance);
    XMFLOAT3 at;
    XMStoreFloat3(&at, XMVector3TransformNormal(center, lightView));
    if (snap)
        for (float* value : {&at.x, &at.y, &at.z}) *value = std::floor(*value / cascade.TexelSize) * cascade.TexelSize;

    const float r = cascade.Radius, farZ = at.z + sphere.Radius;
    const float depth = farZ - (at.z - sphere.Radius - std::max(0.0f, towardsLight));
    const XMMATRIX projection = XMMatrixSet(1 / r, 0, 0, 0, 0, 1 / r, 0, 0, 0, 0, -1 / depth, 0, //
                                            -at.x / r, -at.y / r, farZ / depth, 1);
    XMStoreFloat4x4(&cascade.ViewProjection, lightView * projection);
    XMStoreFloat3(&cascade.Center, XMVector3TransformNormal(XMLoadFloat3(&at), XMMatrixTranspose(lightView)));
    return cascade;
}

std::array<float, 4> RendererDetail::SplitShadowRange(float near, float far, std::uint32_t cascades, float blend) {
    const float lambda = std::clamp(blend, 0.0f, 1.0f), n = std::max(near, 0.001f), f = std::max(n * 1.001f, far);
    std::array<float, 4> splits{};
    for (std::uint32_t i = 0; i < cascades; ++i) {
        const float t = static_cast<float>(i + 1) / static_cast<float>(cascades);
        splits[i] = lambda * n * std::pow(f / n, t) + (1 - lambda) * (n + (f - n) * t);
    }
    splits[cascades - 1] = f;
    return splits;
}

// ---- The frame's maps --------------------------------------------------------------------------------------------

SunShadowPass::SunShadowPass(RenderContext& context, const StaticItems& staticItems)
    : m_Context(context), m_Static(staticItems) {
    m_Shadow.DsvHeap.Create(m_Context.Device(), D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1, false, "Shadow Map DSV Heap");
    m_Shadow.Slot = m_Context.Bindless.AllocateRange(1);
}

GraphicsPipelineDesc SunShadowPass::PipelineDesc(const char* name, const char* vertexEntry) const {
    static constexpr D3D12_INPUT_ELEMENT_DESC kLayout[] = {
        {"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0, D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA, 0},
        {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, 24, D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA, 0}};
    GraphicsPipelineDesc desc{name,
                              {"Mesh.hlsl", vertexEntry, "vs_5_1", {{"RAYTRACING", "0"}}},
                              {},
                              GraphicsPipelineDesc::BaseState(m_Context.RootSignature.Get())};
    desc.State.InputLayout = {kLayout, std::size(kLayout)};
    desc.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    desc.State.RasterizerState.SlopeScaledDepthBias = -1.5f;
    desc.State.NumRenderTargets = 0;
    desc.State.RTVFormats[0] = DXGI_FORMAT_UNKNOWN;
    return desc;
}

void SunShadowPass::CreatePipelines(PipelineQueue& queue) {
    GraphicsPipelineDesc desc = PipelineDesc("Shadow map PSO", "VSShadow");
    // What lies between the sun and the map still casts its shadow.
    desc.State.RasterizerState.DepthClipEnable = FALSE;
    queue.Add(m_Shadow.Pipeline, desc);
    desc.Name = "Shadow map PSO (alpha-tested)";
    desc.Pixel = {"Mesh.hlsl", "PSShadow", "ps_5_1", desc.Vertex.Defines};
    queue.Add(m_Shadow.PipelineClipped, desc);
}

void SunShadowPass::Prepare(const SceneView& view, FrameConstants& constants) {
    constants.CascadeCount = m_Shadow.CascadeCount = 0;
    const XMFLOAT4X4& p = view.Projection;
    const bool perspective = p(2, 3) == 1 && p(0, 0) > 0 && p(1, 1) > 0;
    if (!m_Context.Settings.ShadowMaps.Enabled || m_Context.AreRaysInstead(m_Context.Settings.RayTracing.Shadows) ||
        !(view.SunIntensity > 0) || !perspective)
        return;

    const std::uint32_t count = std::clamp(m_Context.Settings.ShadowMaps.Cascades, 1u, SunShadows::kMaxCascades);
    const std::uint32_t resolution = std::clamp(m_Context.Settings.ShadowMaps.Resolution, 512u, 4096u);
    if (!m_Shadow.Map.Texture || m_Shadow.Resolution != resolution || m_Shadow.CascadesMade != count)
        CreateTexture(resolution, count);

    const float near = p(2, 2) == 0 ? 0.1f : -p(3, 2) / p(2, 2);
    const float farthest = std::clamp(m_Context.Settings.ShadowMaps.Distance, 20.0f, 20000.0f);
    const float cameraFar = p(2, 2) < 1 ? p(3, 2) / (1 - p(2, 2)) : farthest;
    const float wanted = std::min(cameraFar, farthest);
    const float distance = wanted > 100000 ? 100000 : std::max(wanted, near + 1);
    const std::array<float, 4> splits = SplitShadowRange(near, distance, count, kSplitBlend);

    const ShadowCamera camera{view.CameraPosition, constants.CameraForward, 1 / p(0, 0), 1 / p(1, 1)};
    const bool follows = m_Shadow.LastFrame + 1 == m_Context.FrameNumber && !m_Context.View.HistoryReset &&
                         SquaredDistance(m_Shadow.SunDirection, view.SunDirection) < 1e-6f;
    for (std::uint32_t i = 0; i < count; ++i) {
        const float begin = i == 0 ? near : splits[i - 1];
        const float towardsLight = 2 * FitSphere(camera, begin, splits[i]).Radius;
        const ShadowCascade wanted = FitShadowCascade(camera, begin, splits[i], view.SunDirection, resolution,
                                                      m_Context.Settings.ShadowMaps.Snapping, towardsLight);
        m_Shadow.Kept[i] = follows && MayKeep(i, wanted);
        if (!m_Shadow.Kept[i]) m_Shadow.Cascades[i] = wanted;
        XMStoreFloat4x4(&constants.CascadeViewProjection[i],
                        XMMatrixTranspose(XMLoadFloat4x4(&m_Shadow.Cascades[i].ViewProjection)));
        (&constants.CascadeTexelSize.x)[i] = m_Shadow.Cascades[i].TexelSize;
    }
    m_Shadow.LastFrame = m_Context.FrameNumber;
    m_Shadow.SunDirection = view.SunDirection;
    constants.CascadeCount = m_Shadow.CascadeCount = m_Context.Statistics.SunCascades = count;
    constants.ShadowMapIndex = m_Shadow.Slot;
    constants.ShadowMapResolution = static_cast<float>(resolution);
    constants.ShadowFilterRadius = kFilterRadius;
    constants.ShadowFilterSamples = kFilterSamples;
    constants.ShadowFadeStart = 0.9f * distance;
    constants.ShadowDistance = distance;
    constants.ShadowBias = (1.25f * kFilterRadius + 2) * 2 / constants.ShadowMapResolution;
    constants.ShadowBlendBand = kBlendBand;
}

/// Far maps take turns: what moves out there moves by about a texel until the next.
bool SunShadowPass::MayKeep(std::uint32_t cascade, const ShadowCascade& wanted) const {
    const ShadowCascade& drawn = m_Shadow.Cascades[cascade];
    const float shift = kKeptShift * wanted.Radius;
    const std::uint32_t turns = wanted.TexelSize > kCoarseTexel ? 4 : 2;
    return cascade > 0 && (m_Context.FrameNumber + cascade) % turns != 0 && drawn.Radius == wanted.Radius &&
           SquaredDistance(drawn.Center, wanted.Center) < shift * shift;
}

void SunShadowPass::CreateTexture(std::uint32_t resolution, std::uint32_t count) {
    m_Context.WaitForGpu();
    m_Shadow.Map.Create(m_Context.Device(), resolution * count, resolution, "Shadow Maps", m_Shadow.DsvHeap.Cpu(0),
                        m_Context.Bindless.Cpu(m_Shadow.Slot));
    m_Shadow.Resolution = resolution;
    m_Shadow.CascadesMade = count;
    m_Shadow.Cascades = {};
    Log(LogLevel::Info, LogCategory::Renderer, "Shadow maps (#198): {} cascade{} of {} x {} texels ({:.0f} MB)", count,
        count > 1 ? "s" : "", resolution, resolution, static_cast<double>(m_Shadow.Map.Size) / 1048576);
}

void SunShadowPass::AddPasses(FrameContext& frame, const SceneView& view) {
    m_Context.Shared.SunShadows = RenderGraph::kNone;
    if (m_Shadow.CascadeCount == 0) return;
    m_Context.Shared.SunShadows = m_Context.Graph.ImportResource("Shadow maps", m_Shadow.Map.Texture.Get(),
                                                                 &m_Shadow.Map.State, m_Shadow.Map.Size);
    CollectCasters(view);
    for (std::uint32_t i = 0; i < m_Shadow.CascadeCount; ++i) {
        if (m_Shadow.Kept[i]) continue;
        m_Context.Graph
            .AddPass(
                kPassNames[i],
                [this, &frame, &view, i](ID3D12GraphicsCommandList4* list) { RecordMap(list, frame, view, i); },
                RenderGraph::Timed)
            .Use(m_Context.Shared.SunShadows, D3D12_RESOURCE_STATE_DEPTH_WRITE, RenderGraph::ReadWrite);
    }
}

void SunShadowPass::RecordMap(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view,
                              std::uint32_t cascade) {
    const std::uint32_t size = m_Shadow.Resolution;
    const D3D12_RECT square = SetViewport(list, cascade * size, 0, size, size);
    const D3D12_CPU_DESCRIPTOR_HANDLE dsv = m_Shadow.DsvHeap.Cpu(0);
    list->OMSetRenderTargets(0, nullptr, FALSE, &dsv);
    list->ClearDepthStencilView(dsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 1, &square);

    m_Context.BindMainRootSignature(list, frame);
    const std::uint32_t constants[] = {0, 0, cascade, 0};
    list->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 28);
    DrawCasters(list, view, m_Shadow.Casters[cascade], m_Shadow.Pipeline.Get(), m_Shadow.PipelineClipped.Get());
}

// ---- Casters -----------------------------------------------------------------------------------------------------

void SunShadowPass::CollectCasters(const SceneView& view) {
    TraceScope scope("Shadow casters");
    ParallelFor("Shadow casters", static_cast<int>(m_Shadow.CascadeCount), 1, [&](int first, int last) {
        for (int i = first; i < last; ++i) {
            if (m_Shadow.Kept[i]) continue;
            const ShadowCascade& cascade = m_Shadow.Cascades[i];
            Frustum planes = ExtractFrustum(cascade.ViewProjection);
            planes[5] = {0, 0, 0, 1}; // Nothing is too near to the sun.
            CollectMapCasters(view, planes, cascade.Center, cascade.TexelSize, m_Shadow.Casters[i]);
        }
    });
    for (std::uint32_t i = 0; i < m_Shadow.CascadeCount; ++i)
        m_Context.Statistics.SunCasters += static_cast<std::uint32_t>(m_Shadow.Casters[i].size());
}

/// The items whose shadows a map can show, those without holes first so that the pipeline changes once.
void SunShadowPass::CollectMapCasters(const SceneView& view, const Frustum& planes, const XMFLOAT3& center,
                                      float texelSize, std::vector<ShadowCaster>& casters) const {
    casters.clear();
    const auto test = [&](std::uint32_t index, const Bounds& stored, bool inside) {
        const GreyboxPart& item = view.Items[index];
        const MeshEntry& mesh = m_Context.Meshes.Entries[item.Mesh];
        const Bounds box = mesh.Skinned ? PosedBounds(stored) : stored;
        if (!mesh.Skinned && SquaredLength(box.Extent) < texelSize * texelSize) return;
        if (!inside && !BoxInFrustum(box, planes)) return;
        if (!m_Context.CastsIntoMaps(item)) return;
        if (item.RayCullDistance > 0 && DistanceToBox(view.CameraPosition, box) > item.RayCullDistance) return;
        // What is off by less than half a texel throws the same shadow.
        casters.push_back({index, ChooseMeshLevel(m_Context.Meshes, item, texelSize / 2),
                           (m_Context.ItemFlags(item) & kItemAlphaTested) != 0});
    };
    const auto isValid = [&](std::uint32_t item) {
        return m_Context.Meshes.IsValid(static_cast<MeshHandle>(view.Items[item].Mesh));
    };

    const auto count = static_cast<std::uint32_t>(view.Items.size());
    const std::uint32_t staticFirst = std::min(count, view.StaticFirst);
    std::uint32_t staticCount = std::min(count - staticFirst, view.StaticCount);
    if (m_Static.Tree.IsEmpty() || m_Static.Bounds.size() != staticCount || m_Static.First != staticFirst)
        staticCount = 0;
    if (staticCount > 0) {
        std::vector<ItemRange> ranges;
        m_Static.Tree.Query(planes, center, ranges);
        for (const ItemRange& range : ranges)
            for (const std::uint32_t item : m_Static.Tree.GetOrder().subspan(range.First, range.Count))
                if (isValid(staticFirst + item)) test(staticFirst + item, m_Static.Bounds[item], range.Inside);
    }
    for (std::uint32_t i = 0; i < count; ++i) {
        if (i == staticFirst) i += staticCount;
        if (i < count && isValid(i))
            test(i, TransformBounds(view.Items[i].World, m_Context.Meshes.Entries[view.Items[i].Mesh].Box), false);
    }
    std::stable_partition(casters.begin(), casters.end(), [](const ShadowCaster& c) { return !c.AlphaTested; });
}

void SunShadowPass::DrawCasters(ID3D12GraphicsCommandList4* list, const SceneView& view,
                                std::span<const ShadowCaster> casters, ID3D12PipelineState* plain,
                                ID3D12PipelineState* clipped) const {
    ID3D12PipelineState* bound = nullptr;
    for (const ShadowCaster& caster : casters) {
        ID3D12PipelineState* const pipeline = caster.AlphaTested ? clipped : plain;
        if (pipeline != bound) list->SetPipelineState(bound = pipeline);
        XMFLOAT4X4 world;
        XMStoreFloat4x4(&world, XMMatrixTranspose(XMLoadFloat4x4(&view.Items[caster.Item].World)));
        list->SetGraphicsRoot32BitConstants(1, 16, &world, 0);
        list->SetGraphicsRoot32BitConstant(1, caster.Item, 28);
        const MeshEntry& mesh = m_Context.Meshes.Entries[caster.Mesh];
        list->IASetVertexBuffers(0, 1, &mesh.VertexView);
        list->IASetIndexBuffer(&mesh.IndexView);
        list->DrawIndexedInstanced(mesh.IndexCount, 1, 0, 0, 0);
    }
}

} // namespace Engine
