/*
 * Finds ambient occlusion from depth and normals in two compute passes: a search writes
 * Target::SsaoRaw, and a blur turns that into Target::Ssao. TargetLayout gives the size for the
 * largest picture, while Prepare and AddPasses work with the current render size, which may be
 * smaller. Prepare decides anew each frame whether the effect runs and fills the constants;
 * IsActive then gives its answer.
 */
#include "Renderer/AmbientOcclusion.h"

#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Engine {

using namespace RendererDetail;

// Splits the sample budget into slices, each searched both ways, so that 2 * Slices * Steps stays
// within it. 16 samples give 2 slices of 4 steps, 32 give 4 of 4, and 4 give 1 of 2. Halved sides
// round up, so 1081 rows become 541, and no side falls below 1.
SsaoLayout::SsaoLayout(std::uint32_t renderWidth, std::uint32_t renderHeight, bool half, std::int32_t samples) {
    const auto side = [half](std::uint32_t size) { return std::max(half ? (size + 1) / 2 : size, 1u); };
    const auto budget = static_cast<std::uint32_t>(std::clamp(samples, 4, 32));
    Width = side(renderWidth);
    Height = side(renderHeight);
    Slices = std::clamp(budget / 8, 1u, 4u);
    Steps = std::clamp(budget / (2 * Slices), 2u, 8u);
}

std::array<DirectX::XMFLOAT2, 16> RendererDetail::SsaoSamplePattern(std::uint32_t frame, bool jittered) {
    // Each number once along either axis, and far from its neighbours in the 4 x 4 pixels.
    constexpr float kPlaces[16][2] = {{0, 5},  {8, 13}, {2, 3},  {10, 11}, {12, 9},  {4, 1}, {14, 7}, {6, 15},
                                      {3, 10}, {11, 2}, {1, 12}, {9, 4},   {15, 14}, {7, 6}, {13, 0}, {5, 8}};
    double x = 0.5, y = 0.5;
    if (jittered) {
        // Frames 0 to 63 each shift the whole pattern by less than one of its sixteenths, so the
        // pixels keep their places relative to each other. Frame 0 gives 0.5 and 0.5, the same as
        // without jitter; frame 1 gives about 0.118 and 0.255.
        const double k = frame % 64;
        x = std::fmod(k * 0.6180339887498949 + 0.5, 1.0);
        y = std::fmod(k * 0.7548776662466927 + 0.5, 1.0);
    }
    std::array<DirectX::XMFLOAT2, 16> pattern;
    for (std::size_t i = 0; i < pattern.size(); ++i)
        pattern[i] = {(static_cast<float>(x) + kPlaces[i][0]) / 16, (static_cast<float>(y) + kPlaces[i][1]) / 16};
    return pattern;
}

void AmbientOcclusionPass::CreatePipelines(PipelineQueue& queue) {
    ID3D12RootSignature* pass = m_Context.PassRootSignature.Get();
    queue.Add(m_Pipeline, ComputePipelineDesc{"SSAO PSO", {"Ssao/Ssao.hlsl", "CSMain", "cs_5_1", {}}, pass});
    queue.Add(m_BlurPipeline,
              ComputePipelineDesc{"SSAO Blur PSO", {"Ssao/SsaoBlur.hlsl", "CSMain", "cs_5_1", {}}, pass});
}

SsaoLayout AmbientOcclusionPass::TargetLayout() const {
    const SsaoSettings& settings = m_Context.Settings.Ssao;
    if (!settings.Enabled) return {};
    // Samples is limited while still unsigned; a huge value would turn negative in the cast and
    // end up as the smallest budget instead of the largest.
    return {m_Context.Targets.Allocated.Width, m_Context.Targets.Allocated.Height, !settings.FullResolution,
            static_cast<std::int32_t>(std::min(settings.Samples, 32u))};
}

void AmbientOcclusionPass::Prepare(const SceneView& view, FrameConstants& constants) {
    // Off until all the conditions below hold, so that an early return leaves neither the shaders
    // nor IsActive with the last frame's answer.
    constants.OcclusionMode = 0;
    m_Active = false;
    const SsaoSettings& settings = m_Context.Settings.Ssao;
    const RayTracingSettings& rays = m_Context.Settings.RayTracing;
    const bool raysInstead = m_Context.AreRaysInstead(rays.AmbientOcclusion || rays.GlobalIllumination);
    // A perspective matrix copies the view depth into w, which puts a 1 at row 2, column 3; an
    // orthographic one has 0 there and gets no occlusion.
    const bool perspective = view.Projection(2, 3) == 1 && view.Projection(1, 1) > 0;
    if (!settings.Enabled || m_Context.GetTarget(Target::Ssao).Width <= 1 || raysInstead || !perspective) return;

    const SsaoLayout layout(m_Context.Targets.Render.Width, m_Context.Targets.Render.Height, !settings.FullResolution,
                            static_cast<std::int32_t>(std::min(settings.Samples, 32u)));
    const auto width = static_cast<float>(layout.Width), height = static_cast<float>(layout.Height);
    const auto renderHeight = static_cast<float>(m_Context.Targets.Render.Height);
    constants.OcclusionIndex = m_Slot;
    // 0 stands for none, 1 for half and 2 for full resolution.
    constants.OcclusionMode = settings.FullResolution ? 2 : 1;
    constants.OcclusionSize = {width, height};
    constants.InverseOcclusionSize = {1 / width, 1 / height};
    constants.OcclusionRadius = std::clamp(settings.Radius, 0.1f, 10.0f);
    constants.OcclusionIntensity = std::clamp(settings.Intensity, 0.25f, 4.0f);
    // Pixels that one unit of length covers at distance one. With 1080 rows and a projection scale
    // of 1.7 that is 918. It counts rows of the full render size, even when the search runs at
    // half of it.
    constants.OcclusionRadiusScale = renderHeight * 0.5f * view.Projection(1, 1);
    // A tenth of the picture's height, 108 pixels of 1080, however near the surface is.
    constants.OcclusionRadiusLimit = renderHeight * 0.1f;
    constants.OcclusionSlices = layout.Slices;
    constants.OcclusionSteps = layout.Steps;
    // The pattern moves only while temporal antialiasing can average it over frames; without that,
    // or in a debug view, the movement would show as flicker.
    const auto pattern =
        SsaoSamplePattern(m_Context.FrameNumber, m_Context.Settings.Post.Taa && m_Context.Settings.DebugView == 0);
    // The pairs are copied as one block into an array of another element type, which works only
    // while both have the same size.
    static_assert(sizeof pattern == sizeof constants.OcclusionPattern);
    std::memcpy(&constants.OcclusionPattern[0].x, pattern.data(), sizeof pattern);
    m_Active = true;
}

/// Darkens creases and contacts. It reads what the G-buffer pass leaves, and the composite applies it to the light that
/// comes from everywhere, so that sunlit surfaces stay as bright as they are.
void AmbientOcclusionPass::AddPasses(FrameContext& frame, std::uint32_t depth) {
    // Only the width and height count here, so the 16 is arbitrary: slices and steps reach the
    // shader through the constants that Prepare wrote.
    const SsaoLayout layout(m_Context.Targets.Render.Width, m_Context.Targets.Render.Height,
                            !m_Context.Settings.Ssao.FullResolution, 16);
    // Rounded up so that the last, partly filled group is dispatched too: 541 rows take 68 groups.
    const std::uint32_t columns = (layout.Width + 7) / 8, rows = (layout.Height + 7) / 8;
    // Picked once, so that the declared read and the descriptor bound later name the same target.
    // The lambdas run when the graph does, and hold the frame by reference, so it has to live
    // until then.
    const Target normalDepth = m_Context.CurrentNormalDepth();
    m_Context.Graph.BeginGroup("SSAO", true);
    m_Context.Graph
        .AddPass(
            "SSAO search",
            [=, this, &frame](ID3D12GraphicsCommandList4* list) {
                m_Context.BindPassRootSignature(true, frame);
                list->SetPipelineState(m_Pipeline.Get());
                const D3D12_CPU_DESCRIPTOR_HANDLE reads[] = {m_Context.Targets.DepthSrv,
                                                             m_Context.GetTarget(normalDepth).Srv};
                m_Context.BindPassDescriptors(true, reads, {&m_Context.GetTarget(Target::SsaoRaw).Uav, 1});
                list->Dispatch(columns, rows, 1);
            },
            RenderGraph::Timed)
        .Use(depth, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE, RenderGraph::Read)
        .Use(m_Context.GraphOf(normalDepth), D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE, RenderGraph::Read)
        .Use(m_Context.GraphOf(Target::SsaoRaw), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::Write);
    // Reading SsaoRaw here, after the search declared a write to it, is what tells the graph to
    // order the two and change the state in between.
    m_Context.Graph
        .AddPass(
            "SSAO blur",
            [=, this, &frame](ID3D12GraphicsCommandList4* list) {
                m_Context.BindPassRootSignature(true, frame);
                list->SetPipelineState(m_BlurPipeline.Get());
                const std::uint32_t constants[] = {m_Context.Settings.Ssao.Blur, 0, 0, 0};
                list->SetComputeRoot32BitConstants(1, std::size(constants), constants, 0);
                const Target read = Target::SsaoRaw, write = Target::Ssao;
                m_Context.BindTargets(true, {&read, 1}, {&write, 1});
                list->Dispatch(columns, rows, 1);
            },
            RenderGraph::Timed)
        .Use(m_Context.GraphOf(Target::SsaoRaw), D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE, RenderGraph::Read)
        .Use(m_Context.GraphOf(Target::Ssao), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::Write);
    m_Context.Graph.EndGroup();
}

} // namespace Engine
