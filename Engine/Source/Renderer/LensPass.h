#pragma once

#include "RHI/Resources.h"
#include "View/LensLayers.h"

#include <cstdint>
#include <vector>

namespace Engine {

/// What the renderer keeps for drawing dirty and broken lenses.
struct LensState {
    static constexpr std::uint32_t kUploadsPerFrame = 8;

    RHI::DescriptorHeap Views; ///< Eight for each frame in flight; made on first use.
    std::vector<std::uint32_t> Words;
    LensBuildStats LastStats;
    const LensLayers* Layers = nullptr; ///< Of the main camera, until the frame's chain has taken them.
};

} // namespace Engine
