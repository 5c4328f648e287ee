#pragma once

#include "Renderer/Culling.h"
#include "Renderer/RenderContext.h"

namespace Engine {

/// Sunlight that glass gathers on the surfaces behind it.
class CausticPass {
public:
    explicit CausticPass(RenderContext& context)
        : m_Context(context), m_Slots(context.Bindless.AllocateRange(3 * kFramesInFlight)) {}

    void CreatePipelines(PipelineQueue& queue);
    /// The targets were made anew.
    void FollowTargets();

    void AddPasses(const SceneView& view, FrameContext& frame);
    void ReadHits(FrameContext& frame);
    /// The photons that fell into the picture, some frames ago.
    std::uint32_t GetHits() const { return m_Hits; }

private:
    void Bind(FrameContext& frame, ID3D12GraphicsCommandList4* list, ID3D12PipelineState* pipeline);

    RenderContext& m_Context;
    ComPtr<ID3D12PipelineState> m_PhotonsPipeline, m_ResolvePipeline;
    ComPtr<ID3D12Resource> m_Buffer;
    D3D12_RESOURCE_STATES m_BufferState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
    std::uint32_t m_Slots; ///< Three places a frame in flight in the bindless table.
    std::uint32_t m_Hits = 0, m_Total = 0;
};

} // namespace Engine
