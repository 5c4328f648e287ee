#pragma once

#include "Renderer/LensPass.h"
#include "Renderer/UpscalePasses.h"

namespace Engine {

/// From the lit scene to the picture on the screen.
struct PostPipelines {
    ComPtr<ID3D12PipelineState> DepthOfField, MotionBlur;
    ComPtr<ID3D12PipelineState> Histogram, Adaptation;
    ComPtr<ID3D12PipelineState> BloomDown, BloomUp;
    ComPtr<ID3D12PipelineState> ColorGrading;
    ComPtr<ID3D12PipelineState> Final, FinalHdr;
};

/// What the final pass puts together; None where a pass didn't run.
struct PostResult {
    Target Picture = Target::SceneColor;
    Target Bloom = Target::None, Grading = Target::None;
    float Sharpen = 0;
};

class PostProcess {
public:
    PostProcess(RenderContext& context, UpscalePasses& upscaling, LensPass& lens)
        : m_Context(context), m_Upscaling(upscaling), m_LensPass(lens) {}

    void CreatePipelines(PipelineQueue& queue);
    PostResult AddPasses(FrameContext& frame);
    void RecordFinal(FrameContext& frame, const PostResult& post, Target ui);

private:
    void AddExposure(FrameContext& frame, Target measured);
    Target AddBloom(FrameContext& frame, Target source);

    RenderContext& m_Context;
    UpscalePasses& m_Upscaling;
    LensPass& m_LensPass;
    PostPipelines m_Post;
};

} // namespace Engine
