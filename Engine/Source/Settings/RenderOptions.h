#pragma once

#include "Core/Json.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace Engine {

/// How much smaller than the picture the scene is drawn; all but Custom stand for one render scale.
enum class UpscalerQuality : std::uint32_t { Native, Quality, Balanced, Performance, Custom };

/// "native", "quality", "balanced", "performance" or "custom".
const char* UpscalerQualityName(UpscalerQuality quality);
std::optional<UpscalerQuality> ParseUpscalerQuality(std::string_view name);
/// The quality that stands for a render scale in percent.
UpscalerQuality UpscalerQualityFromScale(int renderScale);

/// The options of the finished picture. The renderer's post passes read this very record: an option of theirs is a
/// member here and a row in RenderOptionFields.cpp.
struct PictureOptions {
    bool Taa = true, Sharpen = true;
    std::string Upscaler = "temporal";
    bool Bloom = true;
    bool AutoExposure = true;
    bool MotionBlur = true, DepthOfField = false;
    bool ColorGrading = true;
    float Saturation = 1, Contrast = 1, Temperature = 0;
    bool Vignette = true, FilmGrain = false;
    int LensQuality = 3; ///< 0 off to 3 high
    bool HdrOutput = false;
    bool HdrOutputFlag = false; ///< the display itself dims what is too bright for it

    bool operator==(const PictureOptions&) const = default;
};

/// Says how the scene is drawn, in the player's terms: what the options menu edits, presets fill and the settings file
/// keeps. A default record is the Ultra preset.
struct RenderOptions : PictureOptions {
    bool Vsync = true;
    int FrameRateCap = 0; ///< frames a second, 0 none

    bool RaytracedShadows = true, RaytracedReflections = true, RaytracedRefraction = true;
    bool SoftShadows = true;
    bool AmbientOcclusion = true, GlobalIllumination = true; ///< ray-traced
    bool GlossyReflections = true, Caustics = true;
    bool Denoise = true;
    int MaxBounces = 6;

    bool ShadowMaps = true; ///< for the sun
    int ShadowCascades = 4;
    int ShadowResolution = 2048; ///< pixels
    int ShadowDistance = 2000;   ///< metres
    bool ShadowSnapping = true;
    int LocalShadowLights = 16;
    int LocalShadowAtlas = 4096; ///< pixels
    int LocalShadowUpdates = 96; ///< tiles a frame
    bool LocalShadowCache = true;

    bool Ssao = true, SsaoFullResolution = false;
    float SsaoRadius = 1.5f; ///< metres
    int SsaoSamples = 16;
    float SsaoIntensity = 1.5f;
    bool SsaoBlur = true;

    bool ReflectionProbes = true;
    int ReflectionProbeResolution = 256; ///< pixels of a face
    int ReflectionProbeCount = 32;
    bool ReflectionProbesContinuous = false;
    bool Ssr = true, SsrFullResolution = false;
    int SsrSteps = 64;
    float SsrMaxRoughness = 0.6f;
    float SsrThickness = 0.03f; ///< metres
    bool SsrTemporalFilter = true;
    bool IrradianceProbes = true;
    float IrradianceProbeSpacing = 2; ///< metres
    int IrradianceProbeCount = 4096;
    bool IrradianceProbesContinuous = false;

    int CameraFeeds = 6;
    int CameraFeedHeight = 480; ///< pixels
    int CameraFeedRate = 30;    ///< updates a second

    float LodErrorPixels = 1;
    bool OcclusionCulling = true; ///< the device finds out what hides behind other things, and leaves it out
    int TextureResolution = 100;  ///< percent
    int TexturePoolMB = 0;        ///< 0: from the memory budget
    bool TextureStreaming = true;
    bool BudgetRenderScale = true; ///< the memory budget may cap the render scale

    float TimeOfDay = 12.5f; ///< hours
    bool AnimateTime = false;
    float SunSize = 0.8f;
    int DebugView = 0;
    bool SplitScreen = false;

    int RenderScale = 100; ///< percent
    Engine::UpscalerQuality UpscalerQuality = Engine::UpscalerQuality::Native;
    bool PostFlag = false; ///< goes with the temporal upscaling and sharpening settings
    bool DynamicResolution = false;
    int DynamicResolutionMin = 50, DynamicResolutionMax = 100; ///< percent
    int DynamicResolutionTarget = 60;                          ///< frames a second, 0: the display's refresh rate
    int DynamicResolutionSweepFrames = 0;                      ///< for measurements: a step every so many frames
    int DynamicResolutionFixedPercent = 0;                     ///< for measurements: held there

    float Exposure = 0; ///< EV
    int PaperWhiteNits = 200;
    int PeakNits = 0; ///< 0: the display's

    bool operator==(const RenderOptions&) const = default;

    JsonValue ToJson() const;
    /// Reads the members that are there over the current values, and holds every value within its range.
    void FromJson(const JsonValue& object);
    /// Gives the render scale that the upscaler quality stands for.
    void ApplyUpscalerQuality();

    /// Changes what the arguments name: "--no-bloom", "--render-scale=67".
    void ApplyCommandLine(std::span<const std::string> arguments);
    void ApplyDynamicResolutionArguments(std::span<const std::string> arguments);

    /// Called each frame: logs the options once and then their changes, a dragged slider only when it rests.
    void LogChanges() const;
};

/// The defaults in their JSON form: their names and kinds say what a render option is.
const JsonValue& DefaultRenderOptionsJson();
/// The members that are render options of the right kind; the others are told in `errors`.
JsonValue FilterRenderOptionOverrides(const JsonValue& overrides, std::string_view context,
                                      std::string* errors = nullptr);

/// One line with every option.
std::string DescribeRenderOptions(const RenderOptions& options);
/// "bloom on -> off, render scale 100 -> 67"; empty when nothing changed that players know of.
std::string DiffRenderOptions(const RenderOptions& before, const RenderOptions& after);

} // namespace Engine
