#include "Renderer/PipelineQueue.h"
#include "Renderer/RendererImpl.h"

#include <algorithm>

namespace Engine {

void Renderer::Impl::CreatePostPipelines(PipelineQueue& queue) {
    GraphicsPipelineDesc final{"Final PSO",
                               {"Post/Final.hlsl", "VSMain", "vs_5_1", {}},
                               {"Post/Final.hlsl", "PSMain", "ps_5_1", {}},
                               GraphicsPipelineDesc::BaseState(m_PassRootSignature.Get())};
    final.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    final.State.DepthStencilState = {};
    final.State.DSVFormat = DXGI_FORMAT_UNKNOWN;
    final.State.RTVFormats[0] = RHI::SwapChain::kFormat;
    queue.Add(m_FinalPipeline, final);
    final.Name = "Final (HDR) PSO";
    final.State.RTVFormats[0] = RHI::SwapChain::kHdrFormat;
    queue.Add(m_FinalHdrPipeline, final);
}

float Renderer::Impl::RenderScale() const {
    return std::min(std::clamp(m_Settings.Post.RenderScale, 0.5f, 1.0f), m_Budget.RenderScaleCap);
}

DirectX::XMFLOAT2 Renderer::Impl::FrameJitter() const {
    return {};
}

/// Everything between the lit scene and the final picture; gives the target that holds the result.
Target Renderer::Impl::AddPostPasses(FrameContext&, Target, std::uint32_t, bool, bool, bool& bloomProduced,
                                     bool& lutProduced) {
    bloomProduced = lutProduced = false;
    return Target::SceneColor;
}

void Renderer::Impl::RecordFinalPass(FrameContext& frame, Target source, Target bloom, Target lut, Target ui) {
    const bool hdr = m_SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    BindPassRootSignature(false, frame);
    m_CommandList->SetPipelineState((hdr ? m_FinalHdrPipeline : m_FinalPipeline).Get());
    const std::uint32_t constants[] = {m_Settings.DebugView != 0, ui != Target::None, 0, 0};
    m_CommandList->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 0);
    const Target reads[] = {source, bloom, Target::Exposure, lut, ui};
    BindTargets(false, reads, {});
    m_CommandList->DrawInstanced(3, 1, 0, 0);
}

} // namespace Engine
