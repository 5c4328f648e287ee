#pragma once

#include "Settings/RenderOptions.h"

#include <cstdint>

namespace Engine {

/// Everything between the lit scene and the picture on the screen.
struct RenderSettings : PictureOptions {
    float RenderScale = 1; ///< 0.5..1 of the output's width and height.
    bool PlainTaaWhenUpscaling = false;
    float SharpenStrength = 0.5f;
    float BloomIntensity = 0.04f;
    float ExposureCompensation = 0; ///< EV, with automatic exposure.
    float ManualExposure = 0;       ///< EV, without.
    float MinimumExposure = -4, MaximumExposure = 4;
    float AdaptationSpeed = 1.5f;
    float MotionBlurStrength = 0.5f;
    float FocusDistance = 0; ///< Metres; 0 focuses on the middle of the picture.
    float Aperture = 2.8f;   ///< f-number.
    float VignetteStrength = 0.25f;
    float FilmGrainStrength = 0.03f;
    float PaperWhite = 200, PeakBrightness = 1000; ///< Nits.

    bool operator==(const RenderSettings&) const = default;
};

/// Effects that trace rays, where the device can.
struct RayTracingSettings {
    bool Shadows = true, SoftShadows = true;
    bool AmbientOcclusion = true, GlobalIllumination = true;
    bool Reflections = true, GlossyReflections = true;
    bool Refraction = true, Caustics = true;
    bool Denoise = true;
    std::uint32_t MaxBounces = 6;

    bool operator==(const RayTracingSettings&) const = default;
};

struct DynamicResolutionSettings {
    bool Enabled = false;
    float MinScale = 0.5f, MaxScale = 1;
    float TargetFps = 0; ///< 0 follows the display's refresh rate.
    std::uint32_t SweepFrames = 0;
    float FixedScale = 0;

    bool operator==(const DynamicResolutionSettings&) const = default;
};

struct ShadowMapSettings {
    bool Enabled = true;
    std::uint32_t Cascades = 4;
    std::uint32_t Resolution = 2048;
    float Distance = 2000;
    bool Snapping = true;

    bool operator==(const ShadowMapSettings&) const = default;
};

struct LocalShadowSettings {
    std::uint32_t Lights = 16;
    std::uint32_t AtlasSize = 4096;
    std::uint32_t TilesPerFrame = 96;
    bool Cache = true;

    bool operator==(const LocalShadowSettings&) const = default;
};

struct SsaoSettings {
    bool Enabled = true;
    bool FullResolution = false;
    float Radius = 1.5f;
    std::uint32_t Samples = 16;
    float Intensity = 1.5f;
    bool Blur = true;

    bool operator==(const SsaoSettings&) const = default;
};

struct ReflectionProbeSettings {
    bool Enabled = true;
    std::uint32_t Resolution = 256;
    std::uint32_t Count = 32;
    bool Continuous = false;
    std::uint32_t CapturesPerFrame = 1;

    bool operator==(const ReflectionProbeSettings&) const = default;
};

struct SsrSettings {
    bool Enabled = true;
    bool FullResolution = false;
    std::uint32_t Steps = 64;
    float MaxRoughness = 0.6f;
    float Thickness = 0.03f;
    bool TemporalFilter = true;

    bool operator==(const SsrSettings&) const = default;
};

struct IrradianceSettings {
    bool Enabled = true;
    float Spacing = 2;
    std::uint32_t Count = 4096;
    bool Continuous = false;
    std::uint32_t CapturesPerFrame = 16;
    bool FitsTime = true; ///< Fewer captures on a slow machine. Films and tests are to be the same on every one.

    bool operator==(const IrradianceSettings&) const = default;
};

struct CameraFeedSettings {
    bool Enabled = true;
    std::uint32_t Limit = 6;
    std::uint32_t Height = 480;
    float Rate = 30;

    bool operator==(const CameraFeedSettings&) const = default;
};

struct TextureSettings {
    bool Streaming = true;
    std::uint32_t ResolutionPercent = 100;
    std::uint64_t PoolBytes = 0;   ///< 0: as much as the memory budget gives.
    bool BudgetRenderScale = true; ///< The memory budget may lower the render scale.
    bool operator==(const TextureSettings&) const = default;
};

/// How the renderer draws from the next frame on.
struct RendererSettings {
    bool VSync = true;
    float FrameRateCap = 0; ///< Above 0 it takes VSync's place.
    std::uint32_t DebugView = 0;
    float SplitScreen = 0; ///< 0.5 compares rays with maps side by side.
    RayTracingSettings RayTracing;
    RenderSettings Post;
    DynamicResolutionSettings DynamicResolution;
    ShadowMapSettings ShadowMaps;
    LocalShadowSettings LocalShadows;
    SsaoSettings Ssao;
    ReflectionProbeSettings ReflectionProbes;
    SsrSettings Ssr;
    IrradianceSettings IrradianceProbes;
    CameraFeedSettings CameraFeeds;
    float LodErrorPixels = 1;
    TextureSettings Textures;
    bool GpuDrivenDrawing = true; ///< Let the device cull and draw, with what it saw last frame.
    bool Culling = true;
    bool CheckOcclusion = false; ///< Look for things that were left out though they can be seen: slow.

    bool operator==(const RendererSettings&) const = default;
};

} // namespace Engine
