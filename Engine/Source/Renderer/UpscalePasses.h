#pragma once

#include "Renderer/DynamicResolution.h"
#include "Renderer/RenderContext.h"
#include "Renderer/Upscaler.h"
#include "Renderer/UpscalerModule.h"

namespace Engine {

/// The upscalers there are, and the one of this frame.
struct Upscalers {
    static constexpr std::uint32_t kTemporal = 0, kSpatial = 1, kFirstModule = 2;

    std::vector<UpscalerEntry> Entries = BuiltInUpscalers();
    std::vector<std::unique_ptr<UpscalerModule>> Modules; ///< Of the entries behind the built-in ones.

    UpscalerChoice Choice;
    bool Upscaling = false; ///< The scene is drawn at another size than the picture's.
    std::optional<std::string> LastLogged;

    bool IsTemporal() const { return Choice.InUse && Entries[Choice.Index].Temporal; }
    UpscalerModule* ChosenModule() const {
        return Choice.InUse && Choice.Index >= kFirstModule ? Modules[Choice.Index - kFirstModule].get() : nullptr;
    }
};

/// Chooses how the scene comes to the picture's size, and does it.
class UpscalePasses {
public:
    UpscalePasses(RenderContext& context, const RendererDetail::DynamicResolution& resolution)
        : m_Context(context), m_DynamicResolution(resolution) {}

    void LoadModules();
    void CreatePipelines(PipelineQueue& queue);

    void Choose(bool postEnabled);
    /// How far the frame's picture is moved, in pixels. Once a frame: a module may count how often it is asked.
    DirectX::XMFLOAT2 ChooseJitter(std::uint32_t frame);
    Target AddPasses(FrameContext& frame);
    /// For this frame's final pass.
    float GetSharpenAmount() const { return m_SharpenAmount; }

private:
    void AddModule(const std::filesystem::path& file);
    bool AddModulePass(std::uint32_t index, Target normalDepth, std::uint32_t depth, bool particles, bool cameraCut,
                       Target output);
    UpscalerInterface::FrameRecord DescribeFrame(Target normalDepth, Target particles, bool cameraCut, bool reset,
                                                 Target output);

    RenderContext& m_Context;
    const RendererDetail::DynamicResolution& m_DynamicResolution;
    Upscalers m_Upscalers;
    ComPtr<ID3D12PipelineState> m_Taa, m_TemporalUpscale, m_SpatialUpscale;
    DirectX::XMFLOAT2 m_Jitter = {}; ///< This frame's.
    float m_SharpenAmount = 0;
};

} // namespace Engine
