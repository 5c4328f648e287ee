#include "Renderer/PostProcess.h"

#include "Renderer/PipelineQueue.h"
#include "Renderer/RendererImpl.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr std::uint32_t kBloomLevels = 6;
constexpr const char* kBloomDown[] = {"Bloom down 1", "Bloom down 2", "Bloom down 3",
                                      "Bloom down 4", "Bloom down 5", "Bloom down 6"};
constexpr const char* kBloomUp[] = {"Bloom up 1", "Bloom up 2", "Bloom up 3", "Bloom up 4", "Bloom up 5"};

} // namespace

void Renderer::Impl::CreatePostPipelines(PipelineQueue& queue) {
    ID3D12RootSignature* signature = m_PassRootSignature.Get();
    const auto add = [&](ComPtr<ID3D12PipelineState>& pipeline, const char* name, const char* file,
                         const char* entry = "CSMain", std::vector<RHI::ShaderDefine> defines = {}) {
        queue.Add(pipeline, ComputePipelineDesc{name, {file, entry, "cs_5_1", std::move(defines)}, signature});
    };
    add(m_Post.Taa, "TAA PSO", "Post/Taa.hlsl");
    add(m_Post.TemporalUpscale, "Temporal Upscaler PSO", "Post/Taa.hlsl", "CSMain", {{"TAA_UPSCALER", "1"}});
    add(m_Post.SpatialUpscale, "Spatial Upscaler PSO", "Post/SpatialUpscale.hlsl");
    add(m_Post.DepthOfField, "Depth of Field PSO", "Post/DepthOfField.hlsl");
    add(m_Post.MotionBlur, "Motion Blur PSO", "Post/MotionBlur.hlsl");
    add(m_Post.Histogram, "Luminance Histogram PSO", "Post/Exposure.hlsl", "CSHistogram");
    add(m_Post.Adaptation, "Eye Adaptation PSO", "Post/Exposure.hlsl", "CSAdapt");
    add(m_Post.BloomDown, "Bloom Downsample PSO", "Post/Bloom.hlsl", "CSDown");
    add(m_Post.BloomUp, "Bloom Upsample PSO", "Post/Bloom.hlsl", "CSUp");
    add(m_Post.ColorGrading, "Color Grading LUT PSO", "Post/ColorGrading.hlsl");
    add(m_Post.Lens, "Lens PSO", "Post/Lens.hlsl");

    GraphicsPipelineDesc final{"Final PSO",
                               {"Post/Final.hlsl", "VSMain", "vs_5_1", {}},
                               {"Post/Final.hlsl", "PSMain", "ps_5_1", {}},
                               GraphicsPipelineDesc::BaseState(signature)};
    final.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    final.State.DepthStencilState = {};
    final.State.DSVFormat = DXGI_FORMAT_UNKNOWN;
    final.State.RTVFormats[0] = RHI::SwapChain::kFormat;
    queue.Add(m_Post.Final, final);
    final.Name = "Final (HDR) PSO";
    final.State.RTVFormats[0] = RHI::SwapChain::kHdrFormat;
    queue.Add(m_Post.FinalHdr, final);
}

/// Everything between the lit scene and the final picture. A pass that changes the picture hands on the one that it
/// made:
///
///     picture = AddPostPass(frame, {"Name", m_Post.Pipeline.Get(), {picture, Target::Motion}});
///
/// Settings that only the pass itself reads go into its Constants.
Renderer::Impl::PostResult Renderer::Impl::AddPostPasses(FrameContext& frame) {
    const RenderSettings& settings = m_Settings.Post;
    const Target normalDepth = CurrentNormalDepth();
    PostResult result;
    m_SharpenAmount = 0;
    if (m_Settings.DebugView != 0) return result;

    Target& picture = result.Picture;
    picture = AddUpscalePasses(frame);
    if (settings.DepthOfField)
        picture = AddPostPass(frame, {"Depth of field", m_Post.DepthOfField.Get(), {picture, normalDepth}});
    if (settings.MotionBlur && settings.MotionBlurStrength > 0 && !m_View.HistoryReset)
        picture = AddPostPass(frame, {"Motion blur", m_Post.MotionBlur.Get(), {picture, Target::Motion, normalDepth}});

    // A dirty lens glows like the rest, but the exposure follows the scene behind it.
    const Target measured = picture;
    if (AddMainLensPass(frame, picture)) picture = Target::Lens;
    AddExposurePasses(frame, measured);
    if (settings.Bloom) result.Bloom = AddBloomPasses(frame, picture);
    if (settings.ColorGrading) {
        PostPass pass{"Color grading LUT", m_Post.ColorGrading.Get(), {}, {Target::ColorGradingLut}};
        pass.Flags = 0;
        result.Grading = AddPostPass(frame, pass);
    }
    return result;
}

/// One dispatch; without a number of groups it covers the first written target with 8 x 8 threads each. Gives that
/// target.
Target Renderer::Impl::AddPostPass(FrameContext& frame, PostPass pass) {
    if (pass.Writes.empty()) {
        // Two take turns: a pass reads the picture before it and none from further back.
        const bool readsA = std::find(pass.Reads.begin(), pass.Reads.end(), Target::PostA) != pass.Reads.end();
        pass.Writes = {readsA ? Target::PostB : Target::PostA};
    }
    const Target result = pass.Writes.front();
    const TargetRecord& written = GetTarget(result);
    if (written.Width * written.Height <= 1 && GetTargetInfo(result).Size >= TargetSize::FirstOptional)
        throw std::logic_error(
            fmt::format("{} writes {}, which has no size with these settings", pass.Name, GetTargetInfo(result).Name));
    if (pass.Columns == 0) {
        pass.Columns = (written.Width + 7) / 8;
        pass.Rows = (written.Height + 7) / 8;
    }
    RenderGraph::PassHandle handle = m_Graph.AddPass(
        pass.Name,
        [this, &frame, pass](ID3D12GraphicsCommandList4* list) {
            BindPassRootSignature(true, frame);
            list->SetPipelineState(pass.Pipeline);
            BindTargets(true, pass.Reads, pass.Writes);
            list->SetComputeRoot32BitConstants(1, 4, pass.Constants.data(), 0);
            list->Dispatch(pass.Columns, pass.Rows, 1);
        },
        pass.Flags);
    for (const Target target : pass.Reads) handle.Use(GraphOf(target), kShaderRead, RenderGraph::Read);
    for (const Target target : pass.Writes)
        handle.Use(GraphOf(target), D3D12_RESOURCE_STATE_UNORDERED_ACCESS,
                   pass.KeepsWritten ? RenderGraph::ReadWrite : RenderGraph::Write);
    return result;
}

void Renderer::Impl::AddExposurePasses(FrameContext& frame, Target measured) {
    m_Graph.BeginGroup("Exposure", true);
    PostPass adapt{"Exposure: reset", m_Post.Adaptation.Get(), {}, {Target::LuminanceHistogram, Target::Exposure}};
    adapt.KeepsWritten = true;
    adapt.Columns = adapt.Rows = 1;
    if (!m_ExposureInitialised) AddPostPass(frame, adapt);
    if (m_Settings.Post.AutoExposure) {
        const TargetRecord& source = GetTarget(measured);
        PostPass count{"Exposure: histogram", m_Post.Histogram.Get(), {measured}, {Target::LuminanceHistogram}};
        count.KeepsWritten = true;
        constexpr std::uint32_t kPixelsPerGroup = 64; // 16 threads, a pixel of four each
        count.Columns = (source.Width + kPixelsPerGroup - 1) / kPixelsPerGroup;
        count.Rows = (source.Height + kPixelsPerGroup - 1) / kPixelsPerGroup;
        AddPostPass(frame, count);
    }
    adapt.Name = "Exposure: adapt";
    AddPostPass(frame, adapt);
    m_Graph.EndGroup();
    m_ExposureInitialised = true;
}

/// Halves the picture six times and adds the levels up again on the way back.
Target Renderer::Impl::AddBloomPasses(FrameContext& frame, Target source) {
    m_Graph.BeginGroup("Bloom", true);
    for (std::uint32_t i = 0; i < kBloomLevels; ++i) {
        PostPass down{kBloomDown[i], m_Post.BloomDown.Get(), {source}, {Target::Bloom1 + i}};
        down.Constants[0] = i == 0;
        source = AddPostPass(frame, down);
    }
    Target coarser = Target::Bloom6;
    for (std::uint32_t i = kBloomLevels - 1; i-- > 0;) {
        coarser = AddPostPass(
            frame, {kBloomUp[i], m_Post.BloomUp.Get(), {coarser, Target::Bloom1 + i}, {Target::BloomUp1 + i}});
    }
    m_Graph.EndGroup();
    return coarser;
}

void Renderer::Impl::RecordFinalPass(FrameContext& frame, const PostResult& post, Target ui) {
    const bool hdr = m_SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    BindPassRootSignature(false, frame);
    m_CommandList->SetPipelineState((hdr ? m_Post.FinalHdr : m_Post.Final).Get());
    const std::uint32_t constants[] = {m_Settings.DebugView != 0, ui != Target::None,
                                       std::bit_cast<std::uint32_t>(std::clamp(m_SharpenAmount, 0.0f, 1.0f)), 0};
    m_CommandList->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 0);
    const Target reads[] = {post.Picture, post.Bloom, Target::Exposure, post.Grading, ui};
    BindTargets(false, reads, {});
    m_CommandList->DrawInstanced(3, 1, 0, 0);
}

} // namespace Engine
