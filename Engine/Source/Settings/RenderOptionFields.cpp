/*
 * Holds the table that ties each listed render option to its names, its range and its member in
 * RenderOptions, and forces a record into those ranges. Saving, loading and the command line walk
 * the same table, so a row is enough for them to handle a plain option. ClampRenderOptions first
 * applies the table's ranges to the numbers, then the rules that a minimum and maximum can't
 * express. Loading and the command line both finish their table walk with it, so they can store
 * raw values first.
 */
#include "Settings/RenderOptionFields.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

namespace Engine {

namespace {

using O = RenderOptions;

// The keys are what settings files are read by, so renaming one makes values saved under the old
// name go unread. A numeric row without a range, or with 0, 0, is not clamped by the table;
// timeOfDay, textureResolution, dynamicResolutionTarget and peakNits get their rules at the end of
// ClampRenderOptions instead. A default has to lie within its row's range, or the first clamp
// would change it. The type of the member decides how a row's argument is read: a number, a text
// or a switch.
constexpr std::array kFields = std::to_array<RenderOptionField>({
    {"vsync", "VSync", nullptr, &O::Vsync},
    {"frameRateCap", "frame cap", nullptr, &O::FrameRateCap, 0, 1000},
    {"raytracedShadows", "shadows", "--no-rt-shadows", &O::RaytracedShadows},
    {"raytracedReflections", "reflections", "--no-rt-reflections", &O::RaytracedReflections},
    {"raytracedRefraction", "refraction", nullptr, &O::RaytracedRefraction},
    {"softShadows", "soft shadows", nullptr, &O::SoftShadows},
    {"ambientOcclusion", "AO", "--no-rt-ao", &O::AmbientOcclusion},
    {"globalIllumination", "GI", "--no-rt-gi", &O::GlobalIllumination},
    {"glossyReflections", "glossy", nullptr, &O::GlossyReflections},
    {"caustics", "caustics", nullptr, &O::Caustics},
    {"denoise", "denoiser", nullptr, &O::Denoise},
    {"maxBounces", "bounces", nullptr, &O::MaxBounces, 1, 12},
    {"shadowMaps", "shadow maps", "--no-shadow-maps", &O::ShadowMaps},
    {"shadowCascades", "shadow cascades", "--shadow-cascades=", &O::ShadowCascades, 1, 4},
    {"shadowResolution", "shadow resolution", "--shadow-resolution=", &O::ShadowResolution, 512, 4096},
    {"shadowDistance", "shadow distance", "--shadow-distance=", &O::ShadowDistance, 20, 20000, true},
    {nullptr, "shadow snapping", nullptr, &O::ShadowSnapping},
    {"localShadowLights", "light shadows", "--local-shadow-lights=", &O::LocalShadowLights, 0, 32, true},
    {"localShadowAtlas", "light shadow atlas", "--local-shadow-atlas=", &O::LocalShadowAtlas, 1024, 4096},
    {"localShadowUpdates", "light shadow updates", "--local-shadow-updates=", &O::LocalShadowUpdates, 1, 192, true},
    {nullptr, "light shadow cache", nullptr, &O::LocalShadowCache},
    {"ssao", "SSAO", "--no-ssao", &O::Ssao},
    {"ssaoFullResolution", "SSAO full resolution", "--ssao-resolution=", &O::SsaoFullResolution},
    {"ssaoRadius", "SSAO radius", "--ssao-radius=", &O::SsaoRadius, 0.1, 10, true},
    {"ssaoSamples", "SSAO samples", "--ssao-samples=", &O::SsaoSamples, 4, 32},
    {"ssaoIntensity", "SSAO intensity", "--ssao-intensity=", &O::SsaoIntensity, 0.25, 4, true},
    {nullptr, "SSAO blur", nullptr, &O::SsaoBlur},
    {"reflectionProbes", "reflection probes", "--no-reflection-probes", &O::ReflectionProbes},
    {"reflectionProbeResolution", "reflection probe resolution",
     "--reflection-probe-resolution=", &O::ReflectionProbeResolution, 64, 512},
    {"reflectionProbeCount", "reflection probe count", "--reflection-probe-count=", &O::ReflectionProbeCount, 2, 64},
    {"reflectionProbesContinuous", "continuous probe capture", "--reflection-probes-continuous",
     &O::ReflectionProbesContinuous},
    {"ssr", "SSR", "--no-ssr", &O::Ssr},
    {"ssrFullResolution", "SSR full resolution", "--ssr-resolution=", &O::SsrFullResolution},
    {"ssrSteps", "SSR steps", "--ssr-steps=", &O::SsrSteps, 8, 128, true},
    {"ssrMaxRoughness", "SSR max roughness", "--ssr-max-roughness=", &O::SsrMaxRoughness, 0, 1, true},
    {"ssrThickness", "SSR thickness", "--ssr-thickness=", &O::SsrThickness, 0.005, 0.5, true},
    {nullptr, "SSR temporal filter", nullptr, &O::SsrTemporalFilter},
    {"irradianceProbes", "irradiance probes", "--no-irradiance-probes", &O::IrradianceProbes},
    {"irradianceProbeSpacing", "irradiance probe spacing", "--irradiance-probe-spacing=", &O::IrradianceProbeSpacing,
     0.5, 8, true},
    {"irradianceProbeCount", "irradiance probe count", "--irradiance-probe-count=", &O::IrradianceProbeCount, 256,
     32768},
    {"irradianceProbesContinuous", "continuous irradiance capture", "--irradiance-probes-continuous",
     &O::IrradianceProbesContinuous},
    {"cameraFeeds", "camera feeds", "--camera-feeds=", &O::CameraFeeds, 0, 8},
    {"cameraFeedHeight", "camera feed height", "--camera-feed-height=", &O::CameraFeedHeight, 72, 1080, true},
    {"cameraFeedRate", "camera feed rate", "--camera-feed-rate=", &O::CameraFeedRate, 1, 60, true},
    {"lodErrorPixels", "LOD error", nullptr, &O::LodErrorPixels, 0.5, 8, true},
    {"occlusionCulling", "occlusion culling", nullptr, &O::OcclusionCulling},
    {"textureResolution", "texture resolution", "--texture-resolution=", &O::TextureResolution},
    {"texturePoolMB", "texture pool MB", "--texture-pool-mb=", &O::TexturePoolMB, 0, 65536, true},
    {nullptr, "texture streaming", nullptr, &O::TextureStreaming},
    {nullptr, "budget render scale", nullptr, &O::BudgetRenderScale},
    {"timeOfDay", "time of day", nullptr, &O::TimeOfDay, 0, 0, true},
    {"animateTime", "run the clock", nullptr, &O::AnimateTime},
    {"sunSize", "sun size", nullptr, &O::SunSize, 0.05, 5, true},
    {"debugView", "debug view", nullptr, &O::DebugView, 0, 7},
    {"splitScreen", "split screen", nullptr, &O::SplitScreen},
    {"taa", "TAA", "--no-taa", &O::Taa},
    {"sharpen", "sharpening", "--no-sharpen", &O::Sharpen},
    {"renderScale", "render scale", nullptr, &O::RenderScale, 50, 100, true},
    {"upscaler", "upscaler", "--upscaler=", &O::Upscaler},
    {"upscalerQuality", "upscaler quality", nullptr, &O::UpscalerQuality},
    {"dynamicResolution", "dynamic resolution", nullptr, &O::DynamicResolution},
    {"dynamicResolutionMin", "dynamic resolution minimum", nullptr, &O::DynamicResolutionMin, 50, 100, true},
    {"dynamicResolutionMax", "dynamic resolution maximum", nullptr, &O::DynamicResolutionMax, 50, 100, true},
    {"dynamicResolutionTarget", "dynamic resolution target", nullptr, &O::DynamicResolutionTarget, 0, 0, true},
    {"bloom", "bloom", "--no-bloom", &O::Bloom},
    {"autoExposure", "auto exposure", "--no-auto-exposure", &O::AutoExposure},
    {"exposure", "exposure", "--exposure=", &O::Exposure, -4, 4, true},
    {"motionBlur", "motion blur", "--no-motion-blur", &O::MotionBlur},
    {"depthOfField", "depth of field", "--dof", &O::DepthOfField},
    {"colorGrading", "color grading", "--no-grading", &O::ColorGrading},
    {"saturation", "saturation", nullptr, &O::Saturation, 0, 2, true},
    {"contrast", "contrast", nullptr, &O::Contrast, 0.5, 2, true},
    {"temperature", "temperature", nullptr, &O::Temperature, -1, 1, true},
    {"vignette", "vignette", "--no-vignette", &O::Vignette},
    {"filmGrain", "film grain", "--film-grain", &O::FilmGrain},
    {"lensQuality", "lens quality", nullptr, &O::LensQuality, 0, 3},
    {"hdrOutput", "HDR output", "--hdr", &O::HdrOutput},
    {"paperWhiteNits", "paper white", nullptr, &O::PaperWhiteNits, 80, 500, true},
    {"peakNits", "peak", nullptr, &O::PeakNits, 0, 0, true},
});

// Rounds down to a power of two: 3000 becomes 2048, and 2048 stays. Raising the value to at least
// 1 first keeps a negative number from turning into a huge unsigned one, and keeps the result from
// being 0.
int PowerOfTwoBelow(int value) {
    return static_cast<int>(std::bit_floor(static_cast<std::uint32_t>(std::max(value, 1))));
}

} // namespace

// The table has static storage, so the span stays valid for the whole run.
std::span<const RenderOptionField> RenderOptionFields() {
    return kFields;
}

// Works in place and reports nothing: a value out of range is moved to the nearest bound or
// replaced. Switches and the upscaler quality pass through untouched, so a caller that changes the
// render scale has to bring the quality in line itself.
void ClampRenderOptions(RenderOptions& options) {
    static const RenderOptions s_Defaults;
    for (const RenderOptionField& field : kFields) {
        // Equal bounds mean there is no range here; clamping to them would force the value to 0.
        const bool ranged = field.Minimum != field.Maximum;
        if (const auto* number = std::get_if<int O::*>(&field.Value); number && ranged) {
            // get_if returns a pointer to the stored member pointer, so this reads as .* applied
            // to *number.
            int& value = options.**number;
            value = std::clamp(value, static_cast<int>(field.Minimum), static_cast<int>(field.Maximum));
        } else if (const auto* real = std::get_if<float O::*>(&field.Value)) {
            float& value = options.**real;
            // Has to come before the clamp, which lets NaN through because every comparison with
            // it is false. It also runs for floats without a range, so the time of day is finite
            // when it is wrapped below.
            if (!std::isfinite(value)) value = s_Defaults.**real;
            if (ranged) value = std::clamp(value, static_cast<float>(field.Minimum), static_cast<float>(field.Maximum));
        }
    }

    // Runs after the range clamp and can't leave the range, since the lower bounds, 1024 here and
    // 64 for the probes, are powers of two themselves.
    options.LocalShadowAtlas = PowerOfTwoBelow(options.LocalShadowAtlas);
    options.ReflectionProbeResolution = PowerOfTwoBelow(options.ReflectionProbeResolution);
    // Wraps into 0 up to but not including 24: 25 gives 1, and -1.5 gives -1.5 + 24 = 22.5. The
    // inner fmod keeps the sign of its input, hence the added 24; the outer one brings sums of 24
    // or more back down.
    options.TimeOfDay = std::fmod(std::fmod(options.TimeOfDay, 24.0f) + 24, 24.0f);
    // Allows just three steps and rounds up to the next: 30 becomes 50 and 60 becomes 100.
    // Anything above 100 ends at 100, and anything below 25, negative numbers included, at 25.
    options.TextureResolution = options.TextureResolution > 50 ? 100 : options.TextureResolution > 25 ? 50 : 25;
    // Checks the length alone; a short name that no upscaler has is kept.
    if (options.Upscaler.empty() || options.Upscaler.size() > 32) options.Upscaler = s_Defaults.Upscaler;
    // Both ends are within 50 to 100 by now. If they cross, the maximum wins: 90 and 70 become 70
    // and 70.
    options.DynamicResolutionMin = std::min(options.DynamicResolutionMin, options.DynamicResolutionMax);
    // 0 has a meaning of its own and must survive, so it can't be part of a plain range: -5
    // becomes 0, 5 becomes 20 and 500 becomes 360.
    options.DynamicResolutionTarget =
        options.DynamicResolutionTarget <= 0 ? 0 : std::clamp(options.DynamicResolutionTarget, 20, 360);
    // 0 is kept for the same reason; any other value is held to 200 to 10000, so 100 and -1 both
    // become 200.
    if (options.PeakNits != 0) options.PeakNits = std::clamp(options.PeakNits, 200, 10000);
}

} // namespace Engine
