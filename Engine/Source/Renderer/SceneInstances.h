#pragma once

#include "Renderer/RenderContext.h"

namespace Engine {

struct SurfaceRecord;

/// Describes the scene's items to the shaders: their surfaces, their lights, and what rays can hit.
class SceneInstances {
public:
    explicit SceneInstances(RenderContext& context) : m_Context(context) {}

    void Build(const SceneView& view, FrameContext& frame);
    void BuildRayTracingScene(const SceneView& view, FrameContext& frame, ID3D12GraphicsCommandList4* list);

private:
    SurfaceRecord Describe(const GreyboxPart& item) const;

    RenderContext& m_Context;
    std::vector<D3D12_RAYTRACING_INSTANCE_DESC> m_RayInstances;
};

} // namespace Engine
