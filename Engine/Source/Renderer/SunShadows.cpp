#include "Renderer/SunShadows.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Renderer/PipelineQueue.h"
#include "Renderer/RendererImpl.h"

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

void Renderer::Impl::CreateShadowPipelines(PipelineQueue& queue) {
    static constexpr D3D12_INPUT_ELEMENT_DESC kLayout[] = {
        {"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0, D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA, 0},
        {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, 24, D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA, 0}};
    const std::vector<RHI::ShaderDefine> defines{{"RAYTRACING", "0"}};
    GraphicsPipelineDesc desc{"Shadow map PSO",
                              {"Mesh.hlsl", "VSShadow", "vs_5_1", defines},
                              {},
                              GraphicsPipelineDesc::BaseState(m_RootSignature.Get())};
    desc.State.InputLayout = {kLayout, std::size(kLayout)};
    desc.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    desc.State.RasterizerState.SlopeScaledDepthBias = -1.5f;
    // What lies between the sun and the map still casts its shadow.
    desc.State.RasterizerState.DepthClipEnable = FALSE;
    desc.State.NumRenderTargets = 0;
    desc.State.RTVFormats[0] = DXGI_FORMAT_UNKNOWN;
    queue.Add(m_Shadow.Pipeline, desc);
    desc.Name = "Shadow map PSO (alpha-tested)";
    desc.Pixel = {"Mesh.hlsl", "PSShadow", "ps_5_1", defines};
    queue.Add(m_Shadow.PipelineClipped, desc);
}

void Renderer::Impl::PrepareShadowCascades(const SceneView& view, FrameConstants& constants) {
    SunShadowConstants& block = constants.SunShadow; // Its camera direction is there already.
    block.CascadeCount = m_Shadow.CascadeCount = 0;
    const XMFLOAT4X4& p = view.Projection;
    const bool raysInstead = m_RayTracing && m_Settings.RayTracing.Shadows && m_Settings.SplitScreen <= 0;
    const bool perspective = p(2, 3) == 1 && p(0, 0) > 0 && p(1, 1) > 0;
    if (!m_Settings.ShadowMaps.Enabled || raysInstead || !(view.SunIntensity > 0) || !perspective) return;

    const std::uint32_t count = std::clamp(m_Settings.ShadowMaps.Cascades, 1u, SunShadows::kMaxCascades);
    const std::uint32_t resolution = std::clamp(m_Settings.ShadowMaps.Resolution, 512u, 4096u);
    if (!m_Shadow.Texture || m_Shadow.Resolution != resolution || m_Shadow.CascadesMade != count)
        CreateShadowTexture(resolution, count);

    const float near = p(2, 2) == 0 ? 0.1f : -p(3, 2) / p(2, 2);
    const float farthest = std::clamp(m_Settings.ShadowMaps.Distance, 20.0f, 20000.0f);
    const float cameraFar = p(2, 2) < 1 ? p(3, 2) / (1 - p(2, 2)) : farthest;
    const float wanted = std::min(cameraFar, farthest);
    const float distance = wanted > 100000 ? 100000 : std::max(wanted, near + 1);
    const std::array<float, 4> splits = SplitShadowRange(near, distance, count, kSplitBlend);

    const ShadowCamera camera{view.CameraPosition, block.CameraForward, 1 / p(0, 0), 1 / p(1, 1)};
    for (std::uint32_t i = 0; i < count; ++i) {
        const float begin = i == 0 ? near : splits[i - 1];
        const float towardsLight = 2 * FitSphere(camera, begin, splits[i]).Radius;
        m_Shadow.Cascades[i] = FitShadowCascade(camera, begin, splits[i], view.SunDirection, resolution,
                                                m_Settings.ShadowMaps.Snapping, towardsLight);
        XMStoreFloat4x4(&block.ViewProjection[i],
                        XMMatrixTranspose(XMLoadFloat4x4(&m_Shadow.Cascades[i].ViewProjection)));
        block.TexelSize[i] = m_Shadow.Cascades[i].TexelSize;
    }
    block.CascadeCount = m_Shadow.CascadeCount = m_Statistics.SunCascades = count;
    block.MapIndex = m_Shadow.Slot;
    block.Resolution = static_cast<float>(resolution);
    block.FilterRadius = kFilterRadius;
    block.FilterSamples = kFilterSamples;
    block.FadeStart = 0.9f * distance;
    block.Distance = distance;
    block.Bias = (1.25f * kFilterRadius + 2) * 2 / block.Resolution;
    block.Constant = kBlendBand;
}

void Renderer::Impl::CreateShadowTexture(std::uint32_t resolution, std::uint32_t count) {
    WaitForGpu();
    m_Shadow.Texture = RHI::CreateDepthTexture(Device(), resolution * count, resolution, "Shadow Maps");
    m_Shadow.State = D3D12_RESOURCE_STATE_DEPTH_WRITE;
    m_Shadow.Resolution = resolution;
    m_Shadow.CascadesMade = count;
    const D3D12_RESOURCE_DESC desc = m_Shadow.Texture->GetDesc();
    m_Shadow.Size = Device()->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes;

    D3D12_DEPTH_STENCIL_VIEW_DESC dsv{};
    dsv.Format = DXGI_FORMAT_D32_FLOAT;
    dsv.ViewDimension = D3D12_DSV_DIMENSION_TEXTURE2D;
    Device()->CreateDepthStencilView(m_Shadow.Texture.Get(), &dsv, m_Shadow.DsvHeap.Cpu(0));
    D3D12_SHADER_RESOURCE_VIEW_DESC srv{};
    srv.Format = DXGI_FORMAT_R32_FLOAT;
    srv.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    srv.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    srv.Texture2D = {0, 1, 0, 0};
    Device()->CreateShaderResourceView(m_Shadow.Texture.Get(), &srv, m_Bindless.Cpu(m_Shadow.Slot));
    Log(LogLevel::Info, LogCategory::Renderer, "Shadow maps (#198): {} cascade{} of {} x {} texels ({:.0f} MB)", count,
        count > 1 ? "s" : "", resolution, resolution, static_cast<double>(m_Shadow.Size) / 1048576);
}

void Renderer::Impl::AddShadowPasses(FrameContext& frame, const SceneView& view) {
    m_Shadow.Graph = RenderGraph::kNone;
    if (m_Shadow.CascadeCount == 0) return;
    m_Shadow.Graph = m_Graph.ImportResource("Shadow maps", m_Shadow.Texture.Get(), &m_Shadow.State, m_Shadow.Size);
    CollectShadowCasters(view);
    for (std::uint32_t i = 0; i < m_Shadow.CascadeCount; ++i)
        m_Graph
            .AddPass(
                kPassNames[i],
                [this, &frame, &view, i](ID3D12GraphicsCommandList4* list) { RecordShadowMap(list, frame, view, i); },
                RenderGraph::Timed)
            .Use(m_Shadow.Graph, D3D12_RESOURCE_STATE_DEPTH_WRITE,
                 i == 0 ? RenderGraph::Clear : RenderGraph::ReadWrite);
}

void Renderer::Impl::RecordShadowMap(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view,
                                     std::uint32_t cascade) {
    const auto size = static_cast<INT>(m_Shadow.Resolution), left = static_cast<INT>(cascade) * size;
    const D3D12_VIEWPORT viewport{static_cast<float>(left), 0, static_cast<float>(size),
                                  static_cast<float>(size), 0, 1};
    const D3D12_RECT square{left, 0, left + size, size};
    list->RSSetViewports(1, &viewport);
    list->RSSetScissorRects(1, &square);
    const D3D12_CPU_DESCRIPTOR_HANDLE dsv = m_Shadow.DsvHeap.Cpu(0);
    list->OMSetRenderTargets(0, nullptr, FALSE, &dsv);
    list->ClearDepthStencilView(dsv, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 1, &square);

    BindMainRootSignature(list, frame);
    const std::uint32_t constants[] = {0, 0, cascade, 0};
    list->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 28);
    DrawShadowCasters(list, view, m_Shadow.Casters[cascade], m_Shadow.Pipeline.Get(), m_Shadow.PipelineClipped.Get());
}

// ---- Casters -----------------------------------------------------------------------------------------------------

void Renderer::Impl::CollectShadowCasters(const SceneView& view) {
    TraceScope scope("Shadow casters");
    ParallelFor("Shadow casters", static_cast<int>(m_Shadow.CascadeCount), 1, [&](int first, int last) {
        for (int i = first; i < last; ++i) {
            const ShadowCascade& cascade = m_Shadow.Cascades[i];
            Frustum planes = ExtractFrustum(cascade.ViewProjection);
            planes[5] = {0, 0, 0, 1}; // Nothing is too near to the sun.
            CollectCascadeCasters(view, planes, cascade.Center, cascade.TexelSize, m_Shadow.Casters[i]);
        }
    });
    for (std::uint32_t i = 0; i < m_Shadow.CascadeCount; ++i)
        m_Statistics.SunCasters += static_cast<std::uint32_t>(m_Shadow.Casters[i].size());
}

/// The items whose shadows a map can show, those without holes first so that the pipeline changes once.
void Renderer::Impl::CollectCascadeCasters(const SceneView& view, const Frustum& planes, const XMFLOAT3& center,
                                           float texelSize, std::vector<ShadowCaster>& casters) const {
    casters.clear();
    const auto test = [&](std::uint32_t index, const Bounds& stored, bool inside) {
        const GreyboxPart& item = view.Items[index];
        const MeshEntry& mesh = m_Meshes.Entries[item.Mesh];
        Bounds box = stored;
        if (mesh.Skinned) {
            // Its limbs reach out of the box of the pose that it was made in.
            for (float* extent : {&box.Extent.x, &box.Extent.y, &box.Extent.z}) *extent = 1.5f * *extent + 1;
        } else if (SquaredLength(box.Extent) < texelSize * texelSize) {
            return;
        }
        if (!inside && !BoxInFrustum(box, planes)) return;
        const bool hasMaterial = item.Material >= 0 && static_cast<std::size_t>(item.Material) < m_Materials.size();
        const MaterialData* material = hasMaterial ? &m_Materials[item.Material] : nullptr;
        if (!item.CastsShadows || (material ? material->Transmission : item.Ior) > 0 || mesh.IndexCount == 0) return;
        if (item.RayCullDistance > 0 && DistanceToBox(view.CameraPosition, box) > item.RayCullDistance) return;
        const bool clipped = (material ? material->AlphaCutoff : item.AlphaCutoff) > 0;
        casters.push_back({index, static_cast<std::uint32_t>(item.Mesh), clipped});
    };
    const auto isValid = [&](std::uint32_t item) {
        return m_Meshes.IsValid(static_cast<MeshHandle>(view.Items[item].Mesh));
    };

    const auto count = static_cast<std::uint32_t>(view.Items.size());
    const std::uint32_t staticFirst = std::min(count, view.StaticFirst);
    std::uint32_t staticCount = std::min(count - staticFirst, view.StaticCount);
    if (m_StaticTree.IsEmpty() || m_StaticBounds.size() != staticCount || m_StaticFirst != staticFirst) staticCount = 0;
    if (staticCount > 0) {
        std::vector<ItemRange> ranges;
        m_StaticTree.Query(planes, center, ranges);
        for (const ItemRange& range : ranges)
            for (const std::uint32_t item : m_StaticTree.GetOrder().subspan(range.First, range.Count))
                if (isValid(staticFirst + item)) test(staticFirst + item, m_StaticBounds[item], range.Inside);
    }
    for (std::uint32_t i = 0; i < count; ++i) {
        if (i == staticFirst) i += staticCount;
        if (i < count && isValid(i))
            test(i, TransformBounds(view.Items[i].World, m_Meshes.Entries[view.Items[i].Mesh].Box), false);
    }
    std::stable_partition(casters.begin(), casters.end(), [](const ShadowCaster& c) { return !c.AlphaTested; });
}

void Renderer::Impl::DrawShadowCasters(ID3D12GraphicsCommandList4* list, const SceneView& view,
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
        const MeshEntry& mesh = m_Meshes.Entries[caster.Mesh];
        list->IASetVertexBuffers(0, 1, &mesh.VertexView);
        list->IASetIndexBuffer(&mesh.IndexView);
        list->DrawIndexedInstanced(mesh.IndexCount, 1, 0, 0, 0);
    }
}

} // namespace Engine
