#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace Engine {

/// A way from the scene's size to the picture's.
struct UpscalerEntry {
    std::string Id, DisplayName;
    bool Temporal = false;            ///< Gathers detail over frames: needs the camera's jitter.
    bool AntiAliasesAtNative = false; ///< Works without scaling as well.
    bool ReservedFlag = false;
    bool SharpensItself = false;
    float MinScale = 0.5f, MaxScale = 1;
};

/// "temporal" and "spatial": always the first two of the list.
std::vector<UpscalerEntry> BuiltInUpscalers();

struct UpscalerChoice {
    bool InUse = false;
    std::uint32_t Index = 0;
    std::string Reason; ///< Why it isn't the requested one.
};

/// Chooses for one frame. `upscaling` is false when the scene has the picture's size; then there may be none.
UpscalerChoice SelectUpscaler(std::span<const UpscalerEntry> entries, const std::string& requested, bool taa,
                              bool upscaling, float scale);

/// The built-in temporal upscaler's camera offset in render pixels, spread evenly over 8 to 32 frames.
DirectX::XMFLOAT2 TemporalJitter(std::uint32_t frame, float outputOverRender);

} // namespace Engine
