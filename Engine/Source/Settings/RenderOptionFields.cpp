#include "Settings/RenderOptionFields.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

namespace Engine {

namespace {

using O = RenderOptions;

constexpr std::array kFields = std::to_array<RenderOptionField>({
    {"vsync", "VSync", &O::Vsync},
    {"frameRateCap", "frame cap", &O::FrameRateCap, 0, 1000},
    {"raytracedShadows", "shadows", &O::RaytracedShadows},
    {"raytracedReflections", "reflections", &O::RaytracedReflections},
    {"raytracedRefraction", "refraction", &O::RaytracedRefraction},
    {"softShadows", "soft shadows", &O::SoftShadows},
    {"ambientOcclusion", "AO", &O::AmbientOcclusion},
    {"globalIllumination", "GI", &O::GlobalIllumination},
    {"glossyReflections", "glossy", &O::GlossyReflections},
    {"caustics", "caustics", &O::Caustics},
    {"denoise", "denoiser", &O::Denoise},
    {"maxBounces", "bounces", &O::MaxBounces, 1, 12},
    {"shadowMaps", "shadow maps", &O::ShadowMaps},
    {"shadowCascades", "shadow cascades", &O::ShadowCascades, 1, 4},
    {"shadowResolution", "shadow resolution", &O::ShadowResolution, 512, 4096},
    {"shadowDistance", "shadow distance", &O::ShadowDistance, 20, 20000, true},
    {nullptr, "shadow snapping", &O::ShadowSnapping},
    {"localShadowLights", "light shadows", &O::LocalShadowLights, 0, 32, true},
    {"localShadowAtlas", "light shadow atlas", &O::LocalShadowAtlas, 1024, 4096},
    {"localShadowUpdates", "light shadow updates", &O::LocalShadowUpdates, 1, 192, true},
    {nullptr, "light shadow cache", &O::LocalShadowCache},
    {"ssao", "SSAO", &O::Ssao},
    {"ssaoFullResolution", "SSAO full resolution", &O::SsaoFullResolution},
    {"ssaoRadius", "SSAO radius", &O::SsaoRadius, 0.1, 10, true},
    {"ssaoSamples", "SSAO samples", &O::SsaoSamples, 4, 32},
    {"ssaoIntensity", "SSAO intensity", &O::SsaoIntensity, 0.25, 4, true},
    {nullptr, "SSAO blur", &O::SsaoBlur},
    {"reflectionProbes", "reflection probes", &O::ReflectionProbes},
    {"reflectionProbeResolution", "reflection probe resolution", &O::ReflectionProbeResolution, 64, 512},
    {"reflectionProbeCount", "reflection probe count", &O::ReflectionProbeCount, 2, 64},
    {"reflectionProbesContinuous", "continuous probe capture", &O::ReflectionProbesContinuous},
    {"ssr", "SSR", &O::Ssr},
    {"ssrFullResolution", "SSR full resolution", &O::SsrFullResolution},
    {"ssrSteps", "SSR steps", &O::SsrSteps, 8, 128, true},
    {"ssrMaxRoughness", "SSR max roughness", &O::SsrMaxRoughness, 0, 1, true},
    {"ssrThickness", "SSR thickness", &O::SsrThickness, 0.005, 0.5, true},
    {nullptr, "SSR temporal filter", &O::SsrTemporalFilter},
    {"irradianceProbes", "irradiance probes", &O::IrradianceProbes},
    {"irradianceProbeSpacing", "irradiance probe spacing", &O::IrradianceProbeSpacing, 0.5, 8, true},
    {"irradianceProbeCount", "irradiance probe count", &O::IrradianceProbeCount, 256, 32768},
    {"irradianceProbesContinuous", "continuous irradiance capture", &O::IrradianceProbesContinuous},
    {"cameraFeeds", "camera feeds", &O::CameraFeeds, 0, 8},
    {"cameraFeedHeight", "camera feed height", &O::CameraFeedHeight, 72, 1080, true},
    {"cameraFeedRate", "camera feed rate", &O::CameraFeedRate, 1, 60, true},
    {"lodErrorPixels", "LOD error", &O::LodErrorPixels, 0.5, 8, true},
    {"textureResolution", "texture resolution", &O::TextureResolution},
    {"texturePoolMB", "texture pool MB", &O::TexturePoolMB, 0, 65536, true},
    {nullptr, "texture streaming", &O::TextureStreaming},
    {nullptr, "budget render scale", &O::BudgetRenderScale},
    {"timeOfDay", "time of day", &O::TimeOfDay, 0, 0, true},
    {"animateTime", "run the clock", &O::AnimateTime},
    {"sunSize", "sun size", &O::SunSize, 0.05, 5, true},
    {"debugView", "debug view", &O::DebugView, 0, 7},
    {"splitScreen", "split screen", &O::SplitScreen},
    {"taa", "TAA", &O::Taa},
    {"sharpen", "sharpening", &O::Sharpen},
    {"renderScale", "render scale", &O::RenderScale, 50, 100, true},
    {"upscaler", "upscaler", &O::Upscaler},
    {"upscalerQuality", "upscaler quality", &O::UpscalerQuality},
    {"dynamicResolution", "dynamic resolution", &O::DynamicResolution},
    {"dynamicResolutionMin", "dynamic resolution minimum", &O::DynamicResolutionMin, 50, 100, true},
    {"dynamicResolutionMax", "dynamic resolution maximum", &O::DynamicResolutionMax, 50, 100, true},
    {"dynamicResolutionTarget", "dynamic resolution target", &O::DynamicResolutionTarget, 0, 0, true},
    {"bloom", "bloom", &O::Bloom},
    {"autoExposure", "auto exposure", &O::AutoExposure},
    {"exposure", "exposure", &O::Exposure, -4, 4, true},
    {"motionBlur", "motion blur", &O::MotionBlur},
    {"depthOfField", "depth of field", &O::DepthOfField},
    {"colorGrading", "color grading", &O::ColorGrading},
    {"saturation", "saturation", &O::Saturation, 0, 2, true},
    {"contrast", "contrast", &O::Contrast, 0.5, 2, true},
    {"temperature", "temperature", &O::Temperature, -1, 1, true},
    {"vignette", "vignette", &O::Vignette},
    {"filmGrain", "film grain", &O::FilmGrain},
    {"lensQuality", "lens quality", &O::LensQuality, 0, 3},
    {"hdrOutput", "HDR output", &O::HdrOutput},
    {"paperWhiteNits", "paper white", &O::PaperWhiteNits, 80, 500, true},
    {"peakNits", "peak", &O::PeakNits, 0, 0, true},
});

int PowerOfTwoBelow(int value) {
    return static_cast<int>(std::bit_floor(static_cast<std::uint32_t>(std::max(value, 1))));
}

} // namespace

std::span<const RenderOptionField> RenderOptionFields() {
    return kFields;
}

void ClampRenderOptions(RenderOptions& options) {
    static const RenderOptions s_Defaults;
    for (const RenderOptionField& field : kFields) {
        const bool ranged = field.Minimum != field.Maximum;
        if (const auto* number = std::get_if<int O::*>(&field.Value); number && ranged) {
            int& value = options.**number;
            value = std::clamp(value, static_cast<int>(field.Minimum), static_cast<int>(field.Maximum));
        } else if (const auto* real = std::get_if<float O::*>(&field.Value)) {
            float& value = options.**real;
            if (!std::isfinite(value)) value = s_Defaults.**real;
            if (ranged) value = std::clamp(value, static_cast<float>(field.Minimum), static_cast<float>(field.Maximum));
        }
    }

    options.LocalShadowAtlas = PowerOfTwoBelow(options.LocalShadowAtlas);
    options.ReflectionProbeResolution = PowerOfTwoBelow(options.ReflectionProbeResolution);
    options.TimeOfDay = std::fmod(std::fmod(options.TimeOfDay, 24.0f) + 24, 24.0f);
    options.TextureResolution = options.TextureResolution > 50 ? 100 : options.TextureResolution > 25 ? 50 : 25;
    if (options.Upscaler.empty() || options.Upscaler.size() > 32) options.Upscaler = s_Defaults.Upscaler;
    options.DynamicResolutionMin = std::min(options.DynamicResolutionMin, options.DynamicResolutionMax);
    options.DynamicResolutionTarget =
        options.DynamicResolutionTarget <= 0 ? 0 : std::clamp(options.DynamicResolutionTarget, 20, 360);
    if (options.PeakNits != 0) options.PeakNits = std::clamp(options.PeakNits, 200, 10000);
}

} // namespace Engine
