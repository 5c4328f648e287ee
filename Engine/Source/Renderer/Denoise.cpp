/*
 * Adds the compute passes that denoise ray-traced light to the render graph. A temporal pass
 * blends the frame with the history of the one before, and four filter passes then hand their
 * output on from one to the next. Surface light and mirrored light go through the same passes side
 * by side, in separate targets.
 */
#include "Renderer/RendererImpl.h"

namespace Engine {

namespace {

constexpr std::uint32_t kTile = 16;
constexpr const char* kFilterNames[] = {"Denoise: a-trous 1", "Denoise: a-trous 2", "Denoise: a-trous 3",
                                        "Denoise: a-trous 4"};

} // namespace

/// Hard shadows and perfect mirrors come out clean: then there is nothing to filter.
bool Renderer::Impl::NeedsDenoising() const {
    const RayTracingSettings& rays = m_Settings.RayTracing;
    // Ambient occlusion and global illumination count as noisy by themselves, shadows and
    // reflections only in their soft or glossy form.
    const bool noisy = (rays.Shadows && rays.SoftShadows) || rays.AmbientOcclusion || rays.GlobalIllumination ||
                       (rays.Reflections && rays.GlossyReflections);
    return m_RayTracing && rays.Denoise && noisy;
}

/// Smooths what few rays a pixel leave noisy: over time first, then over ever wider neighbourhoods. Gives the targets
/// that hold the light on the surfaces and the mirrored light.
std::pair<Target, Target> Renderer::Impl::AddDenoisePasses(FrameContext& frame, bool reset) {
    // The history targets swap roles with the parity of the frame number: frame 7 writes number 1
    // and reads number 0. This relies on each pair being neighbours in Target.
    const std::uint32_t now = m_FrameNumber & 1, before = now ^ 1;
    const Target normalDepth = CurrentNormalDepth();
    const Target diffuse = Target::DenoiserAccumulated0 + now, diffuseMoments = Target::DenoiserMoments0 + now;
    const Target mirrored = Target::ReflectionAccumulated0 + now, mirroredMoments = Target::ReflectionMoments0 + now;

    // Has to come first: it writes GlossyTiles and the moments that every filter pass reads. Only
    // this pass gets the reset flag, as only it reads the last frame's targets.
    AddDenoisePass(frame, "Denoise: temporal", m_TemporalPipeline.Get(), reset,
                   {Target::Irradiance, Target::Reflection, Target::Motion, normalDepth, Target::NormalDepth0 + before,
                    Target::DenoiserAccumulated0 + before, Target::DenoiserMoments0 + before,
                    Target::ReflectionAccumulated0 + before, Target::ReflectionMoments0 + before},
                   {diffuse, diffuseMoments, mirrored, mirroredMoments, Target::GlossyTiles});

    // The two pairs of filter targets take turns.
    Target diffuseInput = diffuse, mirroredInput = mirrored;
    // Outputs go to filter targets 0, 1, 0, 1, so no pass reads what it writes. The accumulated
    // targets are only read here, which leaves the next frame an unfiltered history.
    for (std::uint32_t i = 0; i < 4; ++i) {
        const Target diffuseOutput = Target::DenoiserFiltered0 + (i & 1);
        const Target mirroredOutput = Target::ReflectionFiltered0 + (i & 1);
        AddDenoisePass(frame, kFilterNames[i], m_FilterPipelines[i].Get(), false,
                       {diffuseInput, normalDepth, diffuseMoments, mirroredInput, mirroredMoments, Target::Reflection,
                        Target::GlossyTiles},
                       {diffuseOutput, mirroredOutput});
        diffuseInput = diffuseOutput;
        mirroredInput = mirroredOutput;
    }
    return {diffuseInput, mirroredInput};
}

void Renderer::Impl::AddDenoisePass(FrameContext& frame, const char* name, ID3D12PipelineState* pipeline, bool reset,
                                    std::vector<Target> reads, std::vector<Target> writes) {
    // The lambda runs after this call has returned, so it holds its own copies of the target
    // lists. The frame is captured by reference and must live until the graph has recorded.
    RenderGraph::PassHandle pass = m_Graph.AddPass(
        name,
        [=, this, &frame](ID3D12GraphicsCommandList4* list) {
            BindPassRootSignature(true, frame);
            list->SetPipelineState(pipeline);
            const std::uint32_t constants[] = {reset, 0, 0, 0};
            list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
            BindTargets(true, reads, writes);
            // Rounds up so that the last partial tile is covered: a width of 1930 needs 121
            // groups, not 120.
            list->Dispatch((m_RenderSize.Width + kTile - 1) / kTile, (m_RenderSize.Height + kTile - 1) / kTile, 1);
        },
        RenderGraph::Timed);
    for (const Target target : reads)
        pass.Use(GraphOf(target), D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE, RenderGraph::Read);
    for (const Target target : writes)
        pass.Use(GraphOf(target), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::Write);
}

} // namespace Engine
