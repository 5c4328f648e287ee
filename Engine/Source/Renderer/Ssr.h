#pragma once

#include "RHI/Resources.h"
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
    std::uint32_t NormalDepthSlots = 0; ///< Likewise.
    std::uint32_t ApplySlots = 0;       ///< Three for each frame in flight.

    RendererDetail::SsrLayout Layout; ///< This frame's.
    RenderSize PreviousSize;
    bool Active = false;
};

} // namespace Engine
