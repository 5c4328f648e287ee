#pragma once

#include "Renderer/RenderContext.h"
#include <utility>

namespace Engine {

/// Smooths what few rays a pixel leave noisy.
class Denoiser {
public:
    explicit Denoiser(RenderContext& context) : m_Context(context) {}

    void CreatePipelines(PipelineQueue& queue);
    bool IsNeeded() const;
    /// Gives the targets that hold the light on the surfaces and the mirrored light.
    std::pair<Target, Target> AddPasses(FrameContext& frame, bool reset);

private:
    void AddPass(FrameContext& frame, const char* name, ID3D12PipelineState* pipeline, bool reset,
                 std::vector<Target> reads, std::vector<Target> writes);

    RenderContext& m_Context;
    ComPtr<ID3D12PipelineState> m_TemporalPipeline;
    std::array<ComPtr<ID3D12PipelineState>, 4> m_FilterPipelines;
};

} // namespace Engine
