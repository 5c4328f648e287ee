/*
 * Builds the compute and graphics pipelines of the post effects, adds their passes to a frame and
 * draws the final picture. CreatePipelines fills m_Post, which both later steps take their
 * pipelines from. AddPasses threads one picture through the optional effects and notes in a
 * PostResult what the last step has to combine. RecordFinal then reads that result together with
 * the exposure and the user interface. What must outlast a frame, such as whether an exposure
 * exists yet, is kept in m_Context.History.
 */
#include "Renderer/PostProcess.h"

#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
// The loops index the name tables and count on from Target::Bloom1 and Target::BloomUp1, so
// another level needs another name and another target in each row.
constexpr std::uint32_t kBloomLevels = 6;
constexpr const char* kBloomDown[] = {"Bloom down 1", "Bloom down 2", "Bloom down 3",
                                      "Bloom down 4", "Bloom down 5", "Bloom down 6"};
// One fewer than on the way down, because the smallest level is where the way up starts.
constexpr const char* kBloomUp[] = {"Bloom up 1", "Bloom up 2", "Bloom up 3", "Bloom up 4", "Bloom up 5"};

} // namespace

void PostProcess::CreatePipelines(PipelineQueue& queue) {
    ID3D12RootSignature* signature = m_Context.PassRootSignature.Get();
    const auto add = [&](ComPtr<ID3D12PipelineState>& pipeline, const char* name, const char* file,
                         const char* entry = "CSMain") {
        queue.Add(pipeline, ComputePipelineDesc{name, {file, entry, "cs_5_1", {}}, signature});
    };
    add(m_Post.DepthOfField, "Depth of Field PSO", "Post/DepthOfField.hlsl");
    add(m_Post.MotionBlur, "Motion Blur PSO", "Post/MotionBlur.hlsl");
    add(m_Post.Histogram, "Luminance Histogram PSO", "Post/Exposure.hlsl", "CSHistogram");
    add(m_Post.Adaptation, "Eye Adaptation PSO", "Post/Exposure.hlsl", "CSAdapt");
    add(m_Post.BloomDown, "Bloom Downsample PSO", "Post/Bloom.hlsl", "CSDown");
    add(m_Post.BloomUp, "Bloom Upsample PSO", "Post/Bloom.hlsl", "CSUp");
    add(m_Post.ColorGrading, "Color Grading LUT PSO", "Post/ColorGrading.hlsl");

    GraphicsPipelineDesc final{"Final PSO",
                               {"Post/Final.hlsl", "VSMain", "vs_5_1", {}},
                               {"Post/Final.hlsl", "PSMain", "ps_5_1", {}},
                               GraphicsPipelineDesc::BaseState(signature)};
    // Without culling the winding of the triangle doesn't matter.
    final.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    // A zeroed state turns the depth test off, which goes with having no depth buffer format
    // below.
    final.State.DepthStencilState = {};
    final.State.DSVFormat = DXGI_FORMAT_UNKNOWN;
    final.State.RTVFormats[0] = RHI::SwapChain::kFormat;
    queue.Add(m_Post.Final, final);
    // A pipeline is tied to the format of its render target, so each swap chain format gets its
    // own; only the name and the format differ.
    final.Name = "Final (HDR) PSO";
    final.State.RTVFormats[0] = RHI::SwapChain::kHdrFormat;
    queue.Add(m_Post.FinalHdr, final);
}

/// Everything between the lit scene and the final picture. A pass that changes the picture hands on the one that it
/// made:
///
///     picture = m_Context.AddPostPass(frame, {"Name", m_Post.Pipeline.Get(), {picture, Target::Motion}});
///
/// Settings that only the pass itself reads go into its Constants.
PostResult PostProcess::AddPasses(FrameContext& frame) {
    const RenderSettings& settings = m_Context.Settings.Post;
    const Target normalDepth = m_Context.CurrentNormalDepth();
    PostResult result;
    // A debug view skips every pass here, so the default result sends SceneColor straight to the
    // final pass. Clearing HasTaa marks that history as missing, since this frame doesn't add to
    // it.
    if (m_Context.Settings.DebugView != 0) {
        m_Context.History.HasTaa = false;
        return result;
    }

    // A reference into the result: each assignment to picture below also changes what the final
    // pass will read.
    Target& picture = result.Picture;
    picture = m_Upscaling.AddPasses(frame);
    result.Sharpen = m_Upscaling.GetSharpenAmount();
    if (settings.DepthOfField)
        picture = m_Context.AddPostPass(frame, {"Depth of field", m_Post.DepthOfField.Get(), {picture, normalDepth}});
    // After a history reset there is no usable previous frame to blur from, so the effect waits
    // for one.
    if (settings.MotionBlur && settings.MotionBlurStrength > 0 && !m_Context.View.HistoryReset)
        picture = m_Context.AddPostPass(
            frame, {"Motion blur", m_Post.MotionBlur.Get(), {picture, Target::Motion, normalDepth}});

    // A dirty lens glows like the rest, but the exposure follows the scene behind it.
    const Target measured = picture;
    if (m_LensPass.AddPass(frame, picture)) picture = Target::Lens;
    AddExposure(frame, measured);
    // Bloom goes into the result beside the picture instead of replacing it, so the final pass
    // gets both.
    if (settings.Bloom) result.Bloom = AddBloom(frame, picture);
    if (settings.ColorGrading) {
        PostPass pass{"Color grading LUT", m_Post.ColorGrading.Get(), {}, {Target::ColorGradingLut}};
        pass.Flags = 0;
        result.Grading = m_Context.AddPostPass(frame, pass);
    }
    return result;
}

// Adds the passes that update the exposure from the measured picture. The same adaptation pass
// serves twice: once ahead of the histogram when no exposure exists yet, and once after it in
// every call. Without automatic exposure the histogram is left out, but the adaptation still runs.
void PostProcess::AddExposure(FrameContext& frame, Target measured) {
    m_Context.Graph.BeginGroup("Exposure", true);
    PostPass adapt{"Exposure: reset", m_Post.Adaptation.Get(), {}, {Target::LuminanceHistogram, Target::Exposure}};
    adapt.KeepsWritten = true;
    adapt.Columns = adapt.Rows = 1;
    if (!m_Context.History.HasExposure) m_Context.AddPostPass(frame, adapt);
    if (m_Context.Settings.Post.AutoExposure) {
        const TargetRecord& source = m_Context.GetTarget(measured);
        PostPass count{"Exposure: histogram",
                       m_Post.Histogram.Get(),
                       {measured, m_Context.CurrentNormalDepth()},
                       {Target::LuminanceHistogram}};
        count.KeepsWritten = true;
        constexpr std::uint32_t kPixelsPerGroup = 64; // 16 pixels each way, every fourth
        // Rounds up so that the right and bottom edges count too: 1920 x 1080 gives 30 columns and
        // 17 rows, the last row only partly filled.
        count.Columns = (source.Width + kPixelsPerGroup - 1) / kPixelsPerGroup;
        count.Rows = (source.Height + kPixelsPerGroup - 1) / kPixelsPerGroup;
        m_Context.AddPostPass(frame, count);
    }
    adapt.Name = "Exposure: adapt";
    m_Context.AddPostPass(frame, adapt);
    m_Context.Graph.EndGroup();
    // Set only after both checks above, so the reset pass is added just once until something
    // clears the flag.
    m_Context.History.HasExposure = true;
}

/// Halves the picture six times and adds the levels up again on the way back.
Target PostProcess::AddBloom(FrameContext& frame, Target source) {
    m_Context.Graph.BeginGroup("Bloom", true);
    for (std::uint32_t i = 0; i < kBloomLevels; ++i) {
        PostPass down{kBloomDown[i], m_Post.BloomDown.Get(), {source}, {Target::Bloom1 + i}};
        // Tells the shader that this step reads the full picture and not an earlier bloom level.
        down.Constants[0] = i == 0;
        // Each level reads the one just made, so the order of the loop is the order of the chain.
        source = m_Context.AddPostPass(frame, down);
    }
    Target coarser = Target::Bloom6;
    // Counts i from 4 down to 0: Bloom6 joins Bloom5 in BloomUp5, that joins Bloom4 in BloomUp4,
    // and so on until BloomUp1, which is returned.
    for (std::uint32_t i = kBloomLevels - 1; i-- > 0;) {
        coarser = m_Context.AddPostPass(
            frame, {kBloomUp[i], m_Post.BloomUp.Get(), {coarser, Target::Bloom1 + i}, {Target::BloomUp1 + i}});
    }
    m_Context.Graph.EndGroup();
    return coarser;
}

void PostProcess::RecordFinal(FrameContext& frame, const PostResult& post, Target ui) {
    const bool hdr = m_Context.SwapChain->GetFormat() == RHI::SwapChain::kHdrFormat;
    // Has to come before the root constants and targets, because setting a different root
    // signature drops the arguments bound so far.
    m_Context.BindPassRootSignature(false, frame);
    m_Context.Commands.List->SetPipelineState((hdr ? m_Post.FinalHdr : m_Post.Final).Get());
    // Root constants are raw 32-bit values, so the sharpening amount travels as the bits of a
    // float, clamped to 0 to 1 first.
    const std::uint32_t constants[] = {m_Context.Settings.DebugView != 0, ui != Target::None,
                                       std::bit_cast<std::uint32_t>(std::clamp(post.Sharpen, 0.0f, 1.0f)), 0};
    m_Context.Commands.List->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 0);
    // The order is the shader's contract. Bloom, grading and ui can be None, and they keep their
    // places so that the others don't shift.
    const Target reads[] = {post.Picture, post.Bloom, Target::Exposure, post.Grading, ui};
    m_Context.BindTargets(false, reads, {});
    m_Context.Commands.List->DrawInstanced(3, 1, 0, 0);
}

} // namespace Engine
