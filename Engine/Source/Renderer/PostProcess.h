#pragma once

#include "RHI/Direct3D.h"
#include "Renderer/Upscaler.h"
#include "Renderer/UpscalerModule.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Engine {

/// From the lit scene to the picture on the screen.
struct PostPipelines {
    ComPtr<ID3D12PipelineState> Taa, TemporalUpscale, SpatialUpscale;
    ComPtr<ID3D12PipelineState> DepthOfField, MotionBlur;
    ComPtr<ID3D12PipelineState> Histogram, Adaptation;
    ComPtr<ID3D12PipelineState> BloomDown, BloomUp;
    ComPtr<ID3D12PipelineState> ColorGrading, Lens;
    ComPtr<ID3D12PipelineState> Final, FinalHdr;
};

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

} // namespace Engine
