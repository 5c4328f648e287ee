#pragma once

#include "Renderer/Culling.h"
#include "Renderer/DepthMap.h"
#include "Renderer/RenderContext.h"
#include "Renderer/RenderGraph.h"

#include "Platform/Math/DirectXMath.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// The sun's view of one slice of the camera's depth range.
struct ShadowCascade {
    DirectX::XMFLOAT4X4 ViewProjection; ///< Depth 1 towards the sun, 0 away from it.
    DirectX::XMFLOAT3 Center;           ///< Of the sphere around the slice, in the world.
    float Radius = 0;                   ///< Half the map's side in metres.
    float TexelSize = 0;                ///< Metres a texel.
    float Near = 0, Far = 0;            ///< The slice, along the view.
};

/// An item that one shadow map shows.
struct ShadowCaster {
    std::uint32_t Item = 0, Mesh = 0;
    bool AlphaTested = false;
};

namespace RendererDetail {

/// A perspective camera as the fitting needs it.
struct ShadowCamera {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Forward; ///< Unit length.
    float TanX = 1, TanY = 1;  ///< Of half the field of view.
};

/// A ball around the camera's view from `near` to `far`, so that the map keeps its size however the camera turns.
struct SliceSphere {
    float Distance = 0, Radius = 0; ///< Of its centre, along the view.
};
SliceSphere FitSphere(const ShadowCamera& camera, float near, float far);

/// Fits an orthographic map of `resolution` texels a side around a slice. With `snap` it moves by whole texels only,
/// which keeps shadow edges from crawling. `towardsLight` metres are added on the sun's side.
ShadowCascade FitShadowCascade(const ShadowCamera& camera, float near, float far, DirectX::XMFLOAT3 sunDirection,
                               std::uint32_t resolution, bool snap, float towardsLight);

/// Where the slices end: between even steps (blend 0) and steps that grow with the distance (1).
std::array<float, 4> SplitShadowRange(float near, float far, std::uint32_t cascades, float blend);

} // namespace RendererDetail

/// The maps of the frame, side by side in one texture.
struct SunShadows {
    static constexpr std::uint32_t kMaxCascades = 4;

    ComPtr<ID3D12PipelineState> Pipeline, PipelineClipped;
    DepthMap Map;
    std::uint32_t Resolution = 0, CascadesMade = 0; ///< That the texture was made for.
    RHI::DescriptorHeap DsvHeap;
    std::uint32_t Slot = 0; ///< In the bindless table.

    std::uint32_t CascadeCount = 0; ///< Of this frame; 0 without maps.
    std::array<ShadowCascade, kMaxCascades> Cascades;
    std::array<std::vector<ShadowCaster>, kMaxCascades> Casters;
    std::array<bool, kMaxCascades> Kept{}; ///< Far maps of the last frame, which serve once more.

    // What the last frame's maps were drawn for.
    std::uint32_t LastFrame = 0;
    DirectX::XMFLOAT3 SunDirection{};
};

struct StaticItems;

/// Draws the sun's shadow maps of the main view.
class SunShadowPass {
public:
    SunShadowPass(RenderContext& context, const StaticItems& staticItems);

    void CreatePipelines(PipelineQueue& queue);
    void Prepare(const SceneView& view, RendererDetail::FrameConstants& constants);
    void AddPasses(FrameContext& frame, const SceneView& view);

    // What other shadow maps are drawn with.
    GraphicsPipelineDesc PipelineDesc(const char* name, const char* vertexEntry) const;
    void CollectMapCasters(const SceneView& view, const RendererDetail::Frustum& planes,
                           const DirectX::XMFLOAT3& center, float texelSize, std::vector<ShadowCaster>& casters) const;
    void DrawCasters(ID3D12GraphicsCommandList4* list, const SceneView& view, std::span<const ShadowCaster> casters,
                     ID3D12PipelineState* plain, ID3D12PipelineState* clipped) const;
    const SunShadows& GetMaps() const { return m_Shadow; }

private:
    void CreateTexture(std::uint32_t resolution, std::uint32_t count);
    bool MayKeep(std::uint32_t cascade, const ShadowCascade& wanted) const;
    void RecordMap(ID3D12GraphicsCommandList4* list, const FrameContext& frame, const SceneView& view,
                   std::uint32_t cascade);
    void CollectCasters(const SceneView& view);

    RenderContext& m_Context;
    const StaticItems& m_Static;
    SunShadows m_Shadow;
};

} // namespace Engine
