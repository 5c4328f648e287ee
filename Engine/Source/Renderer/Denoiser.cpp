/*
 * Owns the denoising pipelines and adds their passes to the shared render graph. CreatePipelines
 * queues one temporal pipeline and four filter pipelines, which AddPasses uses in that order every
 * time it is called. State that outlives a frame sits in the context's targets, in pairs that swap
 * by frame number, so the class itself keeps only pipelines. IsNeeded merely reports whether the
 * settings leave noise; AddPasses doesn't check it.
 */
#include "Renderer/Denoiser.h"

#include "Renderer/PipelineQueue.h"

namespace Engine {

namespace {

// That a thread group goes through.
constexpr std::uint32_t kColumns = 8, kRows = 8;
// Indexed together with m_FilterPipelines, so both need as many elements as there are filter
// rounds.
constexpr const char* kFilterNames[] = {"Denoise: a-trous 1", "Denoise: a-trous 2", "Denoise: a-trous 3",
                                        "Denoise: a-trous 4"};

} // namespace

void Denoiser::CreatePipelines(PipelineQueue& queue) {
    ID3D12RootSignature* pass = m_Context.PassRootSignature.Get();
    queue.Add(m_TemporalPipeline, ComputePipelineDesc{"Temporal Accumulation PSO",
                                                      {"Denoise/TemporalAccumulation.hlsl", "CSMain", "cs_5_1", {}},
                                                      pass});
    // The same shader is compiled four times with a different STEP. In an a-trous filter the
    // samples lie that many pixels apart, so doubling the step widens the reach without taking
    // more samples.
    constexpr const char* kSteps[] = {"1", "2", "4", "8"};
    constexpr const char* kPipelineNames[] = {"A-Trous Filter PSO (step 1)", "A-Trous Filter PSO (step 2)",
                                              "A-Trous Filter PSO (step 4)", "A-Trous Filter PSO (step 8)"};
    // The index ties step, name and slot together, and AddPasses runs the slots in this order,
    // from the narrowest step to the widest.
    for (std::uint32_t i = 0; i < 4; ++i)
        queue.Add(m_FilterPipelines[i],
                  ComputePipelineDesc{kPipelineNames[i],
                                      {"Denoise/ATrousFilter.hlsl", "CSMain", "cs_5_1", {{"STEP", kSteps[i]}}},
                                      pass});
}

/// Hard shadows and perfect mirrors come out clean: then there is nothing to filter.
bool Denoiser::IsNeeded() const {
    const RayTracingSettings& rays = m_Context.Settings.RayTracing;
    const bool noisy = (rays.Shadows && rays.SoftShadows) || rays.AmbientOcclusion || rays.GlobalIllumination ||
                       (rays.Reflections && rays.GlossyReflections);
    // Noise alone isn't enough: ray tracing has to be there and the denoise setting on.
    return m_Context.RayTracing && rays.Denoise && noisy;
}

/// Over time first, then over ever wider neighbourhoods.
std::pair<Target, Target> Denoiser::AddPasses(FrameContext& frame, bool reset) {
    // For an even frame now is 0 and before is 1; for an odd one it is the reverse. What this
    // frame accumulates is thereby the next frame's history.
    const std::uint32_t now = m_Context.FrameNumber & 1, before = now ^ 1;
    const Target normalDepth = m_Context.CurrentNormalDepth();
    const Target diffuse = Target::DenoiserAccumulated0 + now, diffuseMoments = Target::DenoiserMoments0 + now;
    const Target mirrored = Target::ReflectionAccumulated0 + now, mirroredMoments = Target::ReflectionMoments0 + now;

    // The previous normals and depth are read beside the current ones, along with motion and both
    // histories. The tiles and moments written here feed all the filter rounds.
    AddPass(frame, "Denoise: temporal", m_TemporalPipeline.Get(), reset,
            {Target::Irradiance, Target::Reflection, Target::Motion, normalDepth, Target::NormalDepth0 + before,
             Target::DenoiserAccumulated0 + before, Target::DenoiserMoments0 + before,
             Target::ReflectionAccumulated0 + before, Target::ReflectionMoments0 + before},
            {diffuse, diffuseMoments, mirrored, mirroredMoments, Target::GlossyTiles});

    // The two pairs of filter targets take turns. Once both are filled, only what is noisy is written again.
    Target diffuseInput = diffuse, mirroredInput = mirrored;
    for (std::uint32_t i = 0; i < 4; ++i) {
        const Target diffuseOutput = Target::DenoiserFiltered0 + (i & 1);
        const Target mirroredOutput = Target::ReflectionFiltered0 + (i & 1);
        AddPass(frame, kFilterNames[i], m_FilterPipelines[i].Get(), false,
                {diffuseInput, normalDepth, diffuseMoments, mirroredInput, mirroredMoments, Target::GlossyTiles},
                {diffuseOutput, mirroredOutput});
        // Each round filters the result of the last. After the fourth, these name the second
        // target of each filter pair, and that is what the caller gets.
        diffuseInput = diffuseOutput;
        mirroredInput = mirroredOutput;
    }
    return {diffuseInput, mirroredInput};
}

void Denoiser::AddPass(FrameContext& frame, const char* name, ID3D12PipelineState* pipeline, bool reset,
                       std::vector<Target> reads, std::vector<Target> writes) {
    // Recording happens later, when the graph runs the lambda. Lists, pipeline and flag are copied
    // into it, but the name is a bare pointer, which the string literals passed here satisfy, and
    // the frame must still exist then.
    RenderGraph::PassHandle pass = m_Context.Graph.AddPass(
        name,
        [=, this, &frame](ID3D12GraphicsCommandList4* list) {
            m_Context.BindPassRootSignature(true, frame);
            list->SetPipelineState(pipeline);
            const std::uint32_t constants[] = {reset, 0, 0, 0};
            list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
            m_Context.BindTargets(true, reads, writes);
            // Rounded up, so 1080 rows take 135 groups and 1081 take 136; otherwise a strip at the
            // edge would stay unfiltered.
            list->Dispatch((m_Context.Targets.Render.Width + kColumns - 1) / kColumns,
                           (m_Context.Targets.Render.Height + kRows - 1) / kRows, 1);
        },
        RenderGraph::Timed);
    // Declares the same lists that the lambda binds. A target that is bound but not declared would
    // be unknown to the graph, which might then leave it in the wrong state.
    for (const Target target : reads)
        pass.Use(m_Context.GraphOf(target), D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE, RenderGraph::Read);
    for (const Target target : writes)
        pass.Use(m_Context.GraphOf(target), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::Write);
}

} // namespace Engine
