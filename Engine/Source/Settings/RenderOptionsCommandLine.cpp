#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Settings/RenderOptionFields.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

// The render options that the command line changes for one run.
namespace Engine {

namespace {

class Arguments {
public:
    explicit Arguments(std::span<const std::string> arguments) : m_Arguments(arguments) {}

    bool Has(std::string_view name) const {
        return std::any_of(m_Arguments.begin(), m_Arguments.end(), [&](const std::string& argument) {
            return argument.starts_with(name) && (argument.size() == name.size() || argument[name.size()] == '=');
        });
    }
    const char* Find(std::string_view prefix) const {
        for (const std::string& argument : m_Arguments)
            if (argument.starts_with(prefix)) return argument.c_str() + prefix.size();
        return nullptr;
    }
    /// What isn't a number counts as 0; ranges are applied at the end.
    void Read(std::string_view prefix, int& value) const {
        if (const char* text = Find(prefix))
            value = static_cast<int>(std::clamp(std::strtoll(text, nullptr, 10), -1'000'000'000ll, 1'000'000'000ll));
    }
    void Read(std::string_view prefix, float& value) const {
        if (const char* text = Find(prefix)) value = std::strtof(text, nullptr);
    }

private:
    std::span<const std::string> m_Arguments;
};

std::optional<int> ParseLensQuality(std::string_view text) {
    constexpr std::array<std::string_view, 4> kNames{"off", "low", "medium", "high"};
    if (text.size() == 1 && text[0] >= '0' && text[0] <= '3') return text[0] - '0';
    return FindName<int>(kNames, text);
}

} // namespace

void RenderOptions::ApplyDynamicResolutionArguments(std::span<const std::string> list) {
    const Arguments arguments(list);
    if (const char* text = arguments.Find("--dynamic-res=")) {
        const std::string_view value = text;
        if (value == "on" || value == "1")
            DynamicResolution = true;
        else if (value == "off" || value == "0")
            DynamicResolution = false;
        else
            Log(LogLevel::Warn, LogCategory::Renderer, "Ignoring --dynamic-res={}: expected on or off", value);
    }
    arguments.Read("--dynamic-res-max=", DynamicResolutionMax);
    arguments.Read("--dynamic-res-min=", DynamicResolutionMin);
    arguments.Read("--dynamic-res-target=", DynamicResolutionTarget);
    ClampRenderOptions(*this);
}

void RenderOptions::ApplyCommandLine(std::span<const std::string> list) {
    ApplyDynamicResolutionArguments(list);

    const Arguments arguments(list);
    if (arguments.Find("--render-scale=")) {
        arguments.Read("--render-scale=", RenderScale);
        RenderScale = std::clamp(RenderScale, 50, 100);
        UpscalerQuality = UpscalerQualityOfScale(RenderScale);
    }
    if (const char* name = arguments.Find("--upscaler=")) Upscaler = name;
    if (const char* text = arguments.Find("--upscaler-quality=")) {
        if (const auto quality = ParseUpscalerQuality(text)) {
            UpscalerQuality = *quality;
            ApplyUpscalerQuality();
        } else {
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Ignoring --upscaler-quality={}: expected native, quality, balanced, performance or custom", text);
        }
    }
    if (arguments.Find("--exposure=")) AutoExposure = false;
    if (const char* text = arguments.Find("--lens-quality=")) {
        if (const auto quality = ParseLensQuality(text))
            LensQuality = *quality;
        else
            Log(LogLevel::Warn, LogCategory::Renderer, "--lens-quality={}: not off, low, medium or high", text);
    }

    const std::pair<const char*, bool RenderOptions::*> turnedOff[] = {
        {"--no-taa", &RenderOptions::Taa},
        {"--no-sharpen", &RenderOptions::Sharpen},
        {"--no-bloom", &RenderOptions::Bloom},
        {"--no-auto-exposure", &RenderOptions::AutoExposure},
        {"--no-motion-blur", &RenderOptions::MotionBlur},
        {"--no-grading", &RenderOptions::ColorGrading},
        {"--no-vignette", &RenderOptions::Vignette},
        {"--no-rt-shadows", &RenderOptions::RaytracedShadows},
        {"--no-shadow-maps", &RenderOptions::ShadowMaps},
        {"--no-ssao", &RenderOptions::Ssao},
        {"--no-rt-ao", &RenderOptions::AmbientOcclusion},
        {"--no-rt-ao", &RenderOptions::GlobalIllumination},
        {"--no-reflection-probes", &RenderOptions::ReflectionProbes},
        {"--no-rt-reflections", &RenderOptions::RaytracedReflections},
        {"--no-ssr", &RenderOptions::Ssr},
        {"--no-irradiance-probes", &RenderOptions::IrradianceProbes},
        {"--no-rt-gi", &RenderOptions::GlobalIllumination},
    };
    const std::pair<const char*, bool RenderOptions::*> turnedOn[] = {
        {"--dof", &RenderOptions::DepthOfField},
        {"--film-grain", &RenderOptions::FilmGrain},
        {"--hdr", &RenderOptions::HdrOutput},
        {"--reflection-probes-continuous", &RenderOptions::ReflectionProbesContinuous},
        {"--irradiance-probes-continuous", &RenderOptions::IrradianceProbesContinuous},
    };
    for (const auto& [name, member] : turnedOff)
        if (arguments.Has(name)) this->*member = false;
    for (const auto& [name, member] : turnedOn)
        if (arguments.Has(name)) this->*member = true;
    if (arguments.Has("--no-local-shadows")) LocalShadowLights = 0;
    if (const char* text = arguments.Find("--ssao-resolution=")) SsaoFullResolution = std::string_view(text) == "full";
    if (const char* text = arguments.Find("--ssr-resolution=")) SsrFullResolution = std::string_view(text) == "full";

    arguments.Read("--exposure=", Exposure);
    arguments.Read("--shadow-cascades=", ShadowCascades);
    arguments.Read("--shadow-resolution=", ShadowResolution);
    arguments.Read("--shadow-distance=", ShadowDistance);
    arguments.Read("--local-shadow-lights=", LocalShadowLights);
    arguments.Read("--local-shadow-atlas=", LocalShadowAtlas);
    arguments.Read("--local-shadow-updates=", LocalShadowUpdates);
    arguments.Read("--ssao-radius=", SsaoRadius);
    arguments.Read("--ssao-samples=", SsaoSamples);
    arguments.Read("--ssao-intensity=", SsaoIntensity);
    arguments.Read("--reflection-probe-resolution=", ReflectionProbeResolution);
    arguments.Read("--reflection-probe-count=", ReflectionProbeCount);
    arguments.Read("--ssr-steps=", SsrSteps);
    arguments.Read("--ssr-max-roughness=", SsrMaxRoughness);
    arguments.Read("--ssr-thickness=", SsrThickness);
    arguments.Read("--irradiance-probe-spacing=", IrradianceProbeSpacing);
    arguments.Read("--irradiance-probe-count=", IrradianceProbeCount);
    arguments.Read("--camera-feeds=", CameraFeeds);
    arguments.Read("--camera-feed-height=", CameraFeedHeight);
    arguments.Read("--camera-feed-rate=", CameraFeedRate);
    arguments.Read("--texture-resolution=", TextureResolution);
    arguments.Read("--texture-pool-mb=", TexturePoolMB);
    ClampRenderOptions(*this);
}

} // namespace Engine
