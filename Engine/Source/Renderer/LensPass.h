#pragma once

#include "RHI/Resources.h"
#include "Renderer/RenderContext.h"
#include "View/LensLayers.h"

#include <cstdint>
#include <vector>

namespace Engine {

/// What the renderer keeps for drawing dirty and broken lenses.
struct LensState {
    static constexpr std::uint32_t kUploadsPerFrame = 8;

    RHI::DescriptorHeap Views; ///< Eight for each frame in flight; made on first use.
    std::vector<std::uint32_t> Words;
    LensBuildStats LastStats;
    const LensLayers* Layers = nullptr; ///< Of the main camera, until the frame's chain has taken them.
};

/// Draws dirt, drops and cracks over a picture.
class LensPass {
public:
    explicit LensPass(RenderContext& context) : m_Context(context) {}

    void CreatePipeline(PipelineQueue& queue);
    /// Of the main camera, for this frame.
    void SetLayers(const LensLayers* layers) { m_Lens.Layers = layers; }
    bool AddPass(FrameContext& frame, Target source);

    // For the pictures of other cameras.
    D3D12_CPU_DESCRIPTOR_HANDLE Upload(FrameContext& frame, const LensLayers& layers, std::uint32_t width,
                                       std::uint32_t height, float exposure);
    void Record(FrameContext& frame, D3D12_CPU_DESCRIPTOR_HANDLE lens, D3D12_CPU_DESCRIPTOR_HANDLE source,
                D3D12_CPU_DESCRIPTOR_HANDLE destination, D3D12_CPU_DESCRIPTOR_HANDLE exposure, std::uint32_t width,
                std::uint32_t height, D3D12_CPU_DESCRIPTOR_HANDLE normalDepth = {},
                D3D12_CPU_DESCRIPTOR_HANDLE previousNormalDepth = {});

private:
    RenderContext& m_Context;
    ComPtr<ID3D12PipelineState> m_Pipeline;
    LensState m_Lens;
};

} // namespace Engine
