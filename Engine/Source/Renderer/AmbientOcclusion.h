#pragma once

#include "Platform/Math/Storage.h"

#include <array>
#include <cstdint>

namespace Engine::RendererDetail {

/// How the search for occluders covers the picture: its size, and the directions and steps of each pixel.
struct SsaoLayout {
    std::uint32_t Width = 0, Height = 0;
    std::uint32_t Slices = 1, Steps = 2;

    SsaoLayout() = default; ///< Of switched-off ambient occlusion.
    SsaoLayout(std::uint32_t renderWidth, std::uint32_t renderHeight, bool half, std::int32_t samples);
    bool operator==(const SsaoLayout&) const = default;
};

/// Where each of 4 x 4 neighbouring pixels turns and begins its search, 0..1. Jittered, it changes for 64 frames.
std::array<DirectX::XMFLOAT2, 16> SsaoSamplePattern(std::uint32_t frame, bool jittered);

} // namespace Engine::RendererDetail
