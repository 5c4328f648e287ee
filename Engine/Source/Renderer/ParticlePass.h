#pragma once

#include "Renderer/RenderContext.h"

namespace Engine {

/// Draws the particles, the farthest first, into a target of their own.
class ParticlePass {
public:
    explicit ParticlePass(RenderContext& context) : m_Context(context) {}

    void CreatePipeline(PipelineQueue& queue);
    void AddPass(const SceneView& view, FrameContext& frame);

private:
    std::uint32_t Upload(const SceneView& view, FrameContext& frame);
    void Draw(ID3D12GraphicsCommandList4* list, const FrameContext& frame);

    RenderContext& m_Context;
    ComPtr<ID3D12PipelineState> m_Pipeline;
    std::vector<std::uint64_t> m_Keys, m_Scratch; ///< For sorting.
    double m_LastWarning = -1e9;
};

} // namespace Engine
