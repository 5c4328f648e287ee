#include "Application/RenderOptionsApply.h"

#include "RHI/Device.h"
#include "Renderer/Renderer.h"

#include <algorithm>

namespace Engine {

namespace {

std::uint32_t Count(int value) {
    return static_cast<std::uint32_t>(std::max(value, 0));
}

float Fraction(int percent) {
    return static_cast<float>(std::clamp(percent, 50, 100)) / 100;
}

RenderSettings ToPostSettings(const RenderOptions& options, float displayPeak) {
    RenderSettings post;
    post.Taa = options.Taa;
    post.Sharpen = options.Sharpen;
    post.RenderScale = Fraction(options.RenderScale);
    post.Upscaler = options.Upscaler;
    post.PlainTaaWhenUpscaling = options.PostFlag;
    post.Bloom = options.Bloom;
    post.AutoExposure = options.AutoExposure;
    (options.AutoExposure ? post.ExposureCompensation : post.ManualExposure) = options.Exposure;
    post.MotionBlur = options.MotionBlur;
    post.DepthOfField = options.DepthOfField;
    post.ColorGrading = options.ColorGrading;
    post.Saturation = options.Saturation;
    post.Contrast = options.Contrast;
    post.Temperature = options.Temperature;
    post.Vignette = options.Vignette;
    post.FilmGrain = options.FilmGrain;
    post.LensQuality = Count(std::min(options.LensQuality, 3));
    post.HdrOutput = options.HdrOutput;
    post.HdrOutputFlag = options.HdrOutputFlag;
    post.PaperWhite = static_cast<float>(options.PaperWhiteNits);
    post.PeakBrightness = options.PeakNits >= 1 ? static_cast<float>(options.PeakNits)
                          : displayPeak > 0     ? displayPeak
                                                : 1000;
    return post;
}

} // namespace

RendererSettings ToRendererSettings(const RenderOptions& options, const RendererSettings& current, float displayPeak) {
    RendererSettings settings = current;
    settings.VSync = options.Vsync;
    settings.FrameRateCap = static_cast<float>(options.FrameRateCap);
    settings.DebugView = Count(options.DebugView);
    settings.SplitScreen = options.SplitScreen ? 0.5f : 0;
    settings.RayTracing = {options.RaytracedShadows,
                           options.SoftShadows,
                           options.AmbientOcclusion,
                           options.GlobalIllumination,
                           options.RaytracedReflections,
                           options.GlossyReflections,
                           options.RaytracedRefraction,
                           options.Caustics,
                           options.Denoise,
                           Count(options.MaxBounces)};
    settings.Post = ToPostSettings(options, displayPeak);

    DynamicResolutionSettings& dynamic = settings.DynamicResolution;
    dynamic.Enabled = options.DynamicResolution;
    dynamic.MinScale = Fraction(options.DynamicResolutionMin);
    dynamic.MaxScale = Fraction(options.DynamicResolutionMax);
    dynamic.TargetFps = static_cast<float>(options.DynamicResolutionTarget);
    dynamic.SweepFrames = Count(options.DynamicResolutionSweepFrames);
    dynamic.FixedScale =
        options.DynamicResolutionFixedPercent > 0 ? Fraction(options.DynamicResolutionFixedPercent) : 0;

    settings.ShadowMaps.Enabled = options.ShadowMaps;
    settings.ShadowMaps.Cascades = Count(options.ShadowCascades);
    settings.ShadowMaps.Resolution = Count(options.ShadowResolution);
    settings.ShadowMaps.Distance = static_cast<float>(options.ShadowDistance);
    settings.ShadowMaps.Snapping = options.ShadowSnapping;
    settings.LocalShadows = {Count(options.LocalShadowLights), Count(options.LocalShadowAtlas),
                             Count(options.LocalShadowUpdates), options.LocalShadowCache};
    settings.Ssao = {options.Ssao,          options.SsaoFullResolution,
                     options.SsaoRadius,    Count(options.SsaoSamples),
                     options.SsaoIntensity, options.SsaoBlur};

    settings.ReflectionProbes.Enabled = options.ReflectionProbes;
    settings.ReflectionProbes.Resolution = Count(options.ReflectionProbeResolution);
    settings.ReflectionProbes.Count = Count(options.ReflectionProbeCount);
    settings.ReflectionProbes.Continuous = options.ReflectionProbesContinuous;
    settings.Ssr = {options.Ssr,          options.SsrFullResolution, Count(options.SsrSteps), options.SsrMaxRoughness,
                    options.SsrThickness, options.SsrTemporalFilter};
    settings.IrradianceProbes.Enabled = options.IrradianceProbes;
    settings.IrradianceProbes.Spacing = options.IrradianceProbeSpacing;
    settings.IrradianceProbes.Count = Count(options.IrradianceProbeCount);
    settings.IrradianceProbes.Continuous = options.IrradianceProbesContinuous;

    settings.CameraFeeds.Enabled = options.CameraFeeds > 0;
    settings.CameraFeeds.Limit = Count(options.CameraFeeds);
    settings.CameraFeeds.Height = Count(options.CameraFeedHeight);
    settings.CameraFeeds.Rate = static_cast<float>(options.CameraFeedRate);
    settings.LodErrorPixels = options.LodErrorPixels;
    settings.Textures = {options.TextureStreaming, Count(options.TextureResolution),
                         std::uint64_t{Count(options.TexturePoolMB)} << 20, options.BudgetRenderScale};
    return settings;
}

void ApplyRenderOptions(const RenderOptions& options, Renderer& renderer) {
    LogRenderOptionChanges(options);
    float peak = 0;
    for (const RHI::DisplayInfo& display : renderer.GetDevice().GetInfo().Displays)
        peak = std::max(peak, display.MaxLuminance);
    renderer.ApplySettings(ToRendererSettings(options, renderer.GetSettings(), peak));
}

} // namespace Engine
