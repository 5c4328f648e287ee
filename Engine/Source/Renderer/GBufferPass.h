#pragma once

#include "Renderer/Occlusion.h"

namespace Engine {

/// Draws what the camera sees into the G-buffer, over several command lists when there is much of it.
class GBufferPass {
public:
    GBufferPass(RenderContext& context, const std::vector<CameraDraw>& draws, OcclusionCulling& occlusion)
        : m_Context(context), m_Draws(draws), m_OcclusionCulling(occlusion) {}

    /// Finds the best shaders that the device and its compiler can do. A reload reports a mistake instead of taking
    /// lesser ones.
    void CreatePipelines(PipelineQueue& queue, bool reloading);
    /// With `gpuDriven` the draws come from the lists of the occlusion passes.
    void AddPass(const SceneView& view, FrameContext& frame, bool gpuDriven);

private:
    void CreateMeshPipelines(PipelineQueue& queue, const char* vertexTarget, const char* pixelTarget, bool rayTracing);
    void Record(const SceneView& view, FrameContext& frame);
    void RecordDrawJob(const SceneView& view, FrameContext& frame, std::size_t job, std::size_t jobs);
    void Bind(ID3D12GraphicsCommandList4* list, const FrameContext& frame);
    void RecordDraws(ID3D12GraphicsCommandList4* list, const SceneView& view, std::size_t first, std::size_t last);
    std::size_t JobCount() const;
    Target OfThisFrame(Target target) const;

    RenderContext& m_Context;
    const std::vector<CameraDraw>& m_Draws;
    OcclusionCulling& m_OcclusionCulling;
    bool m_GpuDriven = false;
};

} // namespace Engine
