#pragma once

#include "RHI/SwapChain.h"
#include "Renderer/Culling.h"
#include "Renderer/RenderContext.h"
#include "Renderer/RenderGraph.h"
#include "Renderer/ShadowAtlas.h"
#include "Renderer/SunShadows.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

namespace RendererDetail {

/// Half a face's field of view as a tangent. `guard` texels at each edge of a tile show what lies beyond the face, so
/// that filtering never reads a neighbour's tile.
float LightFaceTangent(const ShadowLight& light, std::uint32_t tileSize, std::uint32_t guard);
/// A face's view from the light: depth 1 at the glowing body, 0 at the light's range.
DirectX::XMFLOAT4X4 LightFaceViewProjection(const ShadowLight& light, std::uint32_t face, float tangent);

} // namespace RendererDetail

/// The shadows of point and spot lights: square tiles of one atlas, drawn again only when something in them changed.
struct LocalShadows {
    static constexpr std::uint32_t kMostFaces = 384;

    /// A face to draw this frame.
    struct TileDraw {
        std::uint32_t Record = 0;
        RendererDetail::ShadowTile Tile;
        DirectX::XMFLOAT4X4 ViewProjection;
        DirectX::XMFLOAT3 Position;
        std::vector<ShadowCaster> Casters;
    };

    ComPtr<ID3D12PipelineState> Pipeline, PipelineClipped;
    DepthMap Atlas;
    std::uint32_t Side = 0; ///< Texels.
    RHI::DescriptorHeap DsvHeap;
    std::uint32_t AtlasSlot = 0, RecordsSlot = 0; ///< In the bindless table; the records' is the first of a frame each.
    std::array<ComPtr<ID3D12Resource>, RHI::kFramesInFlight> Buffers;
    std::array<std::byte*, RHI::kFramesInFlight> BuffersMapped{};

    std::vector<RendererDetail::ShadowLight> Lights; ///< One for each light of the frame.
    std::vector<RendererDetail::Bounds> MovingBoxes; ///< Where something is or was that moved.
    RendererDetail::ShadowAtlasPacker Packer;
    RendererDetail::ShadowAtlasPlan Plan;
    std::array<std::uint32_t, RendererDetail::ShadowAtlasPacker::kSlots> FirstRecord{}; ///< Of each slot this frame.
    std::uint32_t RecordCount = 0;
    std::vector<TileDraw> Draws; ///< Only grows, so that the casters' lists keep their memory.
    std::uint32_t DrawCount = 0;
};

/// Chooses the lights whose shadows matter, and draws the tiles in which something changed.
class LocalShadowPass {
public:
    LocalShadowPass(RenderContext& context, const SunShadowPass& sunShadows);

    void CreatePipelines(PipelineQueue& queue);
    void Prepare(const SceneView& view, FrameContext& frame, RendererDetail::FrameConstants& constants);
    void AddPass(FrameContext& frame, const SceneView& view);

private:
    void CreateAtlas(std::uint32_t side);
    void CollectMovingBoxes(const SceneView& view);
    void RateLights(const SceneView& view);
    void WriteRecords(FrameContext& frame, RendererDetail::FrameConstants& constants);
    void RecordTile(ID3D12GraphicsCommandList4* list, const SceneView& view, const LocalShadows::TileDraw& draw);

    RenderContext& m_Context;
    const SunShadowPass& m_SunShadows;
    LocalShadows m_LocalShadow;
};

} // namespace Engine
