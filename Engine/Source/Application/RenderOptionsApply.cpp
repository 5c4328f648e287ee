/*
 * Translates the render options into the settings that the renderer takes. ApplyToRenderer finds
 * the highest peak among the displays and passes it on with the renderer's current settings.
 * ToRendererSettings starts from a copy of those and overwrites what the options cover, so other
 * settings survive. Numbers that must not be negative or must be a fraction go through two small
 * helpers on the way.
 */
#include "Application/RenderOptionsApply.h"

#include "Core/CommandLine.h"
#include "RHI/Device.h"
#include "Renderer/Renderer.h"

#include <algorithm>

namespace Engine {

namespace {

// A plain cast would turn -1 into 4294967295; here it becomes 0.
std::uint32_t Count(int value) {
    return static_cast<std::uint32_t>(std::max(value, 0));
}

// Percent to a fraction from 0.5 to 1: 75 gives 0.75, and 30 is raised to 0.5.
float Fraction(int percent) {
    return static_cast<float>(std::clamp(percent, 50, 100)) / 100;
}

// The option Exposure has two meanings: with AutoExposure it is the compensation, without it the
// manual exposure. The one not chosen isn't set from it.
RenderSettings ToPostSettings(const RenderOptions& options, float displayPeak) {
    // Starts from the defaults, not from the current settings: what isn't set here goes back to
    // its default with every call.
    RenderSettings post;
    // Copies the part that both types share in one assignment, so a field added to PictureOptions
    // needs no line here.
    static_cast<PictureOptions&>(post) = options;
    post.RenderScale = Fraction(options.RenderScale);
    post.PlainTaaWhenUpscaling = options.PostFlag;
    (options.AutoExposure ? post.ExposureCompensation : post.ManualExposure) = options.Exposure;
    post.PaperWhite = static_cast<float>(options.PaperWhiteNits);
    // The user's value comes first, then the display's, then 1000. With PeakNits at 0 and a
    // display of 600 the result is 600.
    post.PeakBrightness = options.PeakNits >= 1 ? static_cast<float>(options.PeakNits)
                          : displayPeak > 0     ? displayPeak
                                                : 1000;
    return post;
}

} // namespace

// Changes nothing itself; the caller has to hand the result to the renderer.
RendererSettings ToRendererSettings(const RenderOptions& options, const RendererSettings& current, float displayPeak) {
    RendererSettings settings = current;
    settings.VSync = options.Vsync;
    settings.FrameRateCap = static_cast<float>(options.FrameRateCap);
    settings.DebugView = Count(options.DebugView);
    settings.SplitScreen = options.SplitScreen ? 0.5f : 0;
    // This replaces the whole struct: a member not named here gets its default. Where fields are
    // assigned one by one, as for ShadowMaps below, the others keep their current values.
    settings.RayTracing = {.Shadows = options.RaytracedShadows,
                           .SoftShadows = options.SoftShadows,
                           .AmbientOcclusion = options.AmbientOcclusion,
                           .GlobalIllumination = options.GlobalIllumination,
                           .Reflections = options.RaytracedReflections,
                           .GlossyReflections = options.GlossyReflections,
                           .Refraction = options.RaytracedRefraction,
                           .Caustics = options.Caustics,
                           .Denoise = options.Denoise,
                           .MaxBounces = Count(options.MaxBounces)};
    settings.Post = ToPostSettings(options, displayPeak);

    DynamicResolutionSettings& dynamic = settings.DynamicResolution;
    dynamic.Enabled = options.DynamicResolution;
    dynamic.MinScale = Fraction(options.DynamicResolutionMin);
    dynamic.MaxScale = Fraction(options.DynamicResolutionMax);
    dynamic.TargetFps = static_cast<float>(options.DynamicResolutionTarget);
    dynamic.SweepFrames = Count(options.DynamicResolutionSweepFrames);
    // Zero has to stay zero and must not pass through Fraction, which would make 0.5 of it. A
    // value of 20 does become 0.5.
    dynamic.FixedScale =
        options.DynamicResolutionFixedPercent > 0 ? Fraction(options.DynamicResolutionFixedPercent) : 0;

    settings.ShadowMaps.Enabled = options.ShadowMaps;
    settings.ShadowMaps.Cascades = Count(options.ShadowCascades);
    settings.ShadowMaps.Resolution = Count(options.ShadowResolution);
    settings.ShadowMaps.Distance = static_cast<float>(options.ShadowDistance);
    settings.ShadowMaps.Snapping = options.ShadowSnapping;
    settings.LocalShadows = {.Lights = Count(options.LocalShadowLights),
                             .AtlasSize = Count(options.LocalShadowAtlas),
                             .TilesPerFrame = Count(options.LocalShadowUpdates),
                             .Cache = options.LocalShadowCache};
    settings.Ssao = {.Enabled = options.Ssao,
                     .FullResolution = options.SsaoFullResolution,
                     .Radius = options.SsaoRadius,
                     .Samples = Count(options.SsaoSamples),
                     .Intensity = options.SsaoIntensity,
                     .Blur = options.SsaoBlur};

    settings.ReflectionProbes.Enabled = options.ReflectionProbes;
    settings.ReflectionProbes.Resolution = Count(options.ReflectionProbeResolution);
    settings.ReflectionProbes.Count = Count(options.ReflectionProbeCount);
    settings.ReflectionProbes.Continuous = options.ReflectionProbesContinuous;
    settings.Ssr = {.Enabled = options.Ssr,
                    .FullResolution = options.SsrFullResolution,
                    .Steps = Count(options.SsrSteps),
                    .MaxRoughness = options.SsrMaxRoughness,
                    .Thickness = options.SsrThickness,
                    .TemporalFilter = options.SsrTemporalFilter};
    settings.IrradianceProbes.Enabled = options.IrradianceProbes;
    settings.IrradianceProbes.Spacing = options.IrradianceProbeSpacing;
    settings.IrradianceProbes.Count = Count(options.IrradianceProbeCount);
    settings.IrradianceProbes.Continuous = options.IrradianceProbesContinuous;
    // Depends on the kind of run and not on an option: it is off when the run is unattended.
    settings.IrradianceProbes.FitsTime = !IsUnattendedRun();

    // One number serves as switch and limit: 0 or less turns the feeds off, 3 allows three.
    settings.CameraFeeds.Enabled = options.CameraFeeds > 0;
    settings.CameraFeeds.Limit = Count(options.CameraFeeds);
    settings.CameraFeeds.Height = Count(options.CameraFeedHeight);
    settings.CameraFeeds.Rate = static_cast<float>(options.CameraFeedRate);
    settings.LodErrorPixels = options.LodErrorPixels;
    // The option for occlusion culling is what switches GPU-driven drawing.
    settings.GpuDrivenDrawing = options.OcclusionCulling;
    // The pool's size is widened to 64 bits before the shift from megabytes to bytes: 4096 MB are
    // 4294967296 bytes, one more than 32 bits can hold.
    settings.Textures = {.Streaming = options.TextureStreaming,
                         .ResolutionPercent = Count(options.TextureResolution),
                         .PoolBytes = std::uint64_t{Count(options.TexturePoolMB)} << 20,
                         .BudgetRenderScale = options.BudgetRenderScale};
    return settings;
}

void ApplyToRenderer(const RenderOptions& options, Renderer& renderer) {
    options.LogChanges();
    // Stays 0 if no display reports a luminance, and ToPostSettings then falls back to 1000 unless
    // the user set a peak. With several displays the brightest counts, whichever one shows the
    // window.
    float peak = 0;
    for (const RHI::DisplayInfo& display : renderer.GetDevice().GetInfo().Displays)
        peak = std::max(peak, display.MaxLuminance);
    renderer.ApplySettings(ToRendererSettings(options, renderer.GetSettings(), peak));
}

} // namespace Engine
