#pragma once

#include "RHI/Direct3D.h"

#include <array>
#include <cstdint>

namespace Engine {

/// The textures that the frame's passes hand each other. "NormalDepth" and the histories come in pairs that take turns.
enum class Target : std::uint32_t {
    Albedo,
    Irradiance,
    Specular,
    Reflection,
    NormalDepth0,
    NormalDepth1,
    Motion,
    DenoiserAccumulated0,
    DenoiserAccumulated1,
    DenoiserMoments0,
    DenoiserMoments1,
    DenoiserFiltered0,
    DenoiserFiltered1,
    ReflectionAccumulated0,
    ReflectionAccumulated1,
    ReflectionMoments0,
    ReflectionMoments1,
    ReflectionFiltered0,
    ReflectionFiltered1,
    GlossyTiles,
    SsaoRaw,
    Ssao,
    SsrRaw,
    SsrHistory0,
    SsrHistory1,
    SsrColor,
    SsrResult,
    Particles,
    SceneColor,
    TaaHistory0,
    TaaHistory1,
    PostA,
    PostB,
    Lens,
    UiOverlay,
    Bloom1,
    Bloom2,
    Bloom3,
    Bloom4,
    Bloom5,
    Bloom6,
    BloomUp1,
    BloomUp2,
    BloomUp3,
    BloomUp4,
    BloomUp5,
    Exposure,
    LuminanceHistogram,
    ColorGradingLut,
    None, ///< Binds an empty view.
};
inline constexpr std::uint32_t kTargetCount = static_cast<std::uint32_t>(Target::None);

/// The target so many places further on.
constexpr Target operator+(Target target, std::uint32_t places) {
    return static_cast<Target>(static_cast<std::uint32_t>(target) + places);
}

/// What a target's size follows.
enum class TargetSize : std::uint8_t {
    Render,      ///< The size that the scene is drawn at.
    Output,      ///< The picture's size, halved Value times.
    Fixed,       ///< Width x Height.
    RenderTiles, ///< A texel for each 16 x 16 pixels of the scene.
    // A single texel while the settings don't ask for them.
    Ssao,
    FirstOptional = Ssao,
    Ssr,
    SsrResult, ///< Render size while there are screen-space reflections.
    UiOverlay, ///< Output size while the output is HDR.
};

struct TargetInfo {
    Target Id;
    const char* Name;
    DXGI_FORMAT Format;
    bool RenderTarget;
    TargetSize Size;
    bool Persistent; ///< Lives across frames.
    std::uint32_t Value = 0, Height = 0;
    bool ComputeWrites = false; ///< A render target that compute passes write as well.

    D3D12_RESOURCE_FLAGS Flags() const {
        if (!RenderTarget) return D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS;
        return ComputeWrites ? D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET | D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS
                             : D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
    }
};
const TargetInfo& GetTargetInfo(Target target);

} // namespace Engine
