#pragma once

#include "Renderer/DecalGrid.h"
#include "Renderer/RenderContext.h"

namespace Engine {

/// Gives the shaders the frame's decals, sorted in space.
class DecalBuffers {
public:
    explicit DecalBuffers(RenderContext& context) : m_Context(context) {}

    /// Gives the number of decals that are drawn.
    std::uint32_t Upload(const SceneView& view, FrameContext& frame);

private:
    RenderContext& m_Context;
    DecalGrid m_Grid;
    double m_LastWarning = -1e9;
};

} // namespace Engine
