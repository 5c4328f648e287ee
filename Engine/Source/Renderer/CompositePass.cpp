/*
 * Draws one triangle over the render area and writes the scene colour from the targets of earlier
 * passes. AddPass makes a single list of these targets, which serves both to declare the reads to
 * the graph and to bind them, so the two agree.
 */
#include "Renderer/CompositePass.h"

#include "Renderer/PipelineQueue.h"

namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;

} // namespace

void CompositePass::CreatePipeline(PipelineQueue& queue) {
    ID3D12RootSignature* pass = m_Context.PassRootSignature.Get();

    GraphicsPipelineDesc composite{"Composite PSO",
                                   {"Composite.hlsl", "VSMain", "vs_5_1", {}},
                                   {"Composite.hlsl", "PSMain", "ps_5_1", {}},
                                   GraphicsPipelineDesc::BaseState(pass)};
    composite.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    // A zeroed state turns the depth test off; together with the unknown format this fits the
    // pass, which binds no depth target.
    composite.State.DepthStencilState = {};
    composite.State.DSVFormat = DXGI_FORMAT_UNKNOWN;
    queue.Add(m_Pipeline, composite);
}

void CompositePass::AddPass(FrameContext& frame, std::uint32_t debugView, Target irradiance, Target reflection,
                            Target occlusion) {
    const bool particles = m_Context.Statistics.ParticlesDrawn > 0;
    const bool parts = m_Context.NeedsLightParts();
    // The place in this list is the place at which the shader finds a target. An input that is not
    // needed becomes None instead of being left out, so the later ones do not move: without
    // particles, occlusion is still the seventh.
    const std::array<Target, 7> reads{parts ? Target::Albedo : Target::None,
                                      parts ? irradiance : Target::None,
                                      Target::Specular,
                                      m_Context.CurrentNormalDepth(),
                                      reflection,
                                      particles ? Target::Particles : Target::None,
                                      occlusion};
    RenderGraph::PassHandle pass = m_Context.Graph.AddPass(
        "Composite",
        [=, this, &frame](ID3D12GraphicsCommandList4* list) {
            SetViewport(list, 0, 0, m_Context.Targets.Render.Width, m_Context.Targets.Render.Height);
            list->OMSetRenderTargets(1, &m_Context.GetTarget(Target::SceneColor).Rtv, FALSE, nullptr);
            m_Context.BindPassRootSignature(false, frame);
            list->SetPipelineState(m_Pipeline.Get());
            // The shader reads these by position. The two flags tell it whether the light parts
            // and the particles are bound.
            const std::uint32_t constants[] = {debugView, parts, 0, particles};
            list->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 0);
            m_Context.BindTargets(false, reads, {});
            list->DrawInstanced(3, 1, 0, 0);
        },
        RenderGraph::Timed);
    for (const Target target : reads) pass.Use(m_Context.GraphOf(target), kShaderRead, RenderGraph::Read);
    pass.Use(m_Context.GraphOf(Target::SceneColor), D3D12_RESOURCE_STATE_RENDER_TARGET, RenderGraph::Write);
}

} // namespace Engine
