#pragma once

#include "Platform/Math/Storage.h"
#include "Renderer/RenderContext.h"

#include <array>
#include <cstdint>

namespace Engine::RendererDetail {

/// How the search for occluders covers the picture: its size, and the directions and steps of each pixel.
struct SsaoLayout {
    std::uint32_t Width = 0, Height = 0;
    std::uint32_t Slices = 1, Steps = 2;

    SsaoLayout() = default; ///< Of switched-off ambient occlusion.
    SsaoLayout(std::uint32_t renderWidth, std::uint32_t renderHeight, bool half, std::int32_t samples);
    bool operator==(const SsaoLayout&) const = default;
};

/// Where each of 4 x 4 neighbouring pixels turns and begins its search, 0..1. Jittered, it changes for 64 frames.
std::array<DirectX::XMFLOAT2, 16> SsaoSamplePattern(std::uint32_t frame, bool jittered);

} // namespace Engine::RendererDetail

namespace Engine {

/// Darkens creases and contacts by what the picture itself shows.
class AmbientOcclusionPass {
public:
    explicit AmbientOcclusionPass(RenderContext& context)
        : m_Context(context), m_Slot(context.Bindless.AllocateRange(1)) {}

    void CreatePipelines(PipelineQueue& queue);
    /// Of the largest picture that the targets hold; nothing while it is off.
    RendererDetail::SsaoLayout TargetLayout() const;
    /// The targets were made anew.
    void FollowTargets() { m_Context.Bindless.SetTexture(m_Slot, m_Context.GetTarget(Target::Ssao).Resource); }

    void Prepare(const SceneView& view, RendererDetail::FrameConstants& constants);
    bool IsActive() const { return m_Active; }
    void AddPasses(FrameContext& frame, std::uint32_t depth);

private:
    RenderContext& m_Context;
    std::uint32_t m_Slot; ///< In the bindless table.
    bool m_Active = false;
    ComPtr<ID3D12PipelineState> m_Pipeline, m_BlurPipeline;
};

} // namespace Engine
