#pragma once

#include "RHI/Resources.h"
#include "Renderer/RenderContext.h"
#include "View/SceneView.h"

#include <cstdint>

namespace Engine {

namespace RendererDetail {

/// How large the reflections and their depth pyramid are for a size of the scene.
struct SsrLayout {
    std::uint32_t Width = 0, Height = 0; ///< 0 x 0 while they are off.
    std::uint32_t Levels = 0;
    std::uint32_t PyramidWidth = 0, PyramidHeight = 0;
    bool operator==(const SsrLayout&) const = default;
};
SsrLayout ScaledTargetSize(std::uint32_t width, std::uint32_t height, bool half);

} // namespace RendererDetail

/// Reflections that are found in the picture itself.
struct ScreenReflections {
    static constexpr std::uint32_t kMostLevels = 7;

    ComPtr<ID3D12PipelineState> Pyramid, Trace, Filter, Color, Apply;
    ComPtr<ID3D12Resource> PyramidTexture;
    D3D12_RESOURCE_STATES PyramidState = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
    std::uint64_t PyramidSize = 0;
    RHI::DescriptorHeap Views; ///< Of the pyramid: all levels to read, then each level to write.

    // In the bindless table.
    std::uint32_t HistorySlots = 0;     ///< Two that take turns.
    std::uint32_t ApplySlots = 0;       ///< Three for each frame in flight.

    RendererDetail::SsrLayout Layout; ///< This frame's.
    RenderSize PreviousSize;
    bool Active = false;
};

/// Traces mirrored rays through the picture and gathers them over frames.
class ScreenReflectionPass {
public:
    explicit ScreenReflectionPass(RenderContext& context);

    void CreatePipelines(PipelineQueue& queue);
    /// Of the largest picture that the targets hold; nothing while they are off.
    RendererDetail::SsrLayout TargetLayout() const;
    void CreatePyramid();

    void Prepare(RendererDetail::FrameConstants& constants);
    bool IsActive() const { return m_Ssr.Active; }
    void AddPasses(FrameContext& frame);
    void AddColorPass(FrameContext& frame);

private:
    void RecordPyramid(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void RecordApply(ID3D12GraphicsCommandList4* list, const FrameContext& frame);

    RenderContext& m_Context;
    ScreenReflections m_Ssr;
};

} // namespace Engine
