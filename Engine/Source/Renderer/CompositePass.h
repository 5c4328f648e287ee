#pragma once

#include "Renderer/RenderContext.h"

namespace Engine {

/// Puts the lit scene together from what the passes before it left.
class CompositePass {
public:
    explicit CompositePass(RenderContext& context) : m_Context(context) {}

    void CreatePipeline(PipelineQueue& queue);
    /// The light on the surfaces, the mirrored light, and how open each place is; None without. A debug view above 0
    /// shows one of the parts.
    void AddPass(FrameContext& frame, std::uint32_t debugView, Target irradiance, Target reflection, Target occlusion);

private:
    RenderContext& m_Context;
    ComPtr<ID3D12PipelineState> m_Pipeline;
};

} // namespace Engine
