/*
 * Writes the render options to the log, in full on the first call and as differences after that.
 * LogChanges compares the current options with two remembered copies, the last seen and the last
 * logged, and has the text built by the describing and the diffing function. The diff walks the
 * table of option fields, whose entries carry a member pointer in a variant, so a labelled entry
 * is enough for an option to be reported. Slider changes are held back until they rest, which
 * turns a drag into one line.
 */
#include "Core/Log.h"
#include "Settings/RenderOptionFields.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <type_traits>

// What the log says of the render options.
namespace Engine {

namespace {

// How long the options must go without a reportable change before a difference in a slider is
// logged.
constexpr double kRestingSeconds = 0.5;

const char* OnOff(bool on) {
    return on ? "on" : "off";
}
const char* If(bool condition, const char* text) {
    return condition ? text : "";
}

// Values outside the range take the nearest name: -1 reads "off" and 7 reads "high".
const char* LensQualityName(int quality) {
    constexpr std::array kNames{"off", "low", "medium", "high"};
    return kNames[static_cast<std::size_t>(std::clamp(quality, 0, 3))];
}

template <typename T>
std::string ValueText(const T& value) {
    // The branch is chosen at compile time for the member's type. Booleans need their own, since
    // the general one would print "true" and "false".
    if constexpr (std::is_same_v<T, bool>)
        return OnOff(value);
    else if constexpr (std::is_same_v<T, float>)
        return fmt::format("{:.2f}", value);
    else if constexpr (std::is_same_v<T, UpscalerQuality>)
        return UpscalerQualityName(value);
    else
        return fmt::format("{}", value);
}

/// Whether an option that changes in small steps differs.
bool SlidersDiffer(const RenderOptions& before, const RenderOptions& after) {
    return std::any_of(RenderOptionFields().begin(), RenderOptionFields().end(), [&](const RenderOptionField& field) {
        // A running clock moves the time of day by itself. If that counted as a slider, a flipped
        // switch would also have to wait out the resting time whenever the clock runs.
        if (!field.Slider || (field.Value == RenderOptionField::Member(&RenderOptions::TimeOfDay) && after.AnimateTime))
            return false;
        // The variant holds a different member pointer type for each type of option, so the
        // comparison is instantiated once for each of them.
        return std::visit([&](auto member) { return before.*member != after.*member; }, field.Value);
    });
}

} // namespace

std::string DescribeRenderOptions(const RenderOptions& o) {
    const int hours = static_cast<int>(o.TimeOfDay);
    // The fraction of the hour becomes minutes, rounded down: 13.75 gives 13 and 45, printed as
    // "13:45". The hours are wrapped only when printed, so 24.0 reads "00:00" and the fraction is
    // still taken from the unwrapped value.
    const int minutes = static_cast<int>((o.TimeOfDay - static_cast<float>(hours)) * 60);
    std::string text = fmt::format(
        "VSync {}{}, shadows {}, reflections {}, refraction {}, soft shadows {}, AO {}, GI {}, glossy {}, caustics {}, "
        "denoiser {}, bounces {}, time {:02}:{:02}{}, sun size {:.2f}, debug view {}, split screen {}",
        OnOff(o.Vsync), o.FrameRateCap >= 1 ? fmt::format(" (capped at {} FPS)", o.FrameRateCap) : "",
        OnOff(o.RaytracedShadows), OnOff(o.RaytracedReflections), OnOff(o.RaytracedRefraction), OnOff(o.SoftShadows),
        OnOff(o.AmbientOcclusion), OnOff(o.GlobalIllumination), OnOff(o.GlossyReflections), OnOff(o.Caustics),
        OnOff(o.Denoise), o.MaxBounces, hours % 24, minutes, If(o.AnimateTime, " (running)"), o.SunSize, o.DebugView,
        OnOff(o.SplitScreen));
    text +=
        fmt::format(", shadow maps {} ({} x {}, {} m{}), LOD error {:.1f} px", OnOff(o.ShadowMaps), o.ShadowCascades,
                    o.ShadowResolution, o.ShadowDistance, If(!o.ShadowSnapping, ", not snapped"), o.LodErrorPixels);
    text += fmt::format(", light shadows {} (atlas {}, {} tiles a frame{})", o.LocalShadowLights, o.LocalShadowAtlas,
                        o.LocalShadowUpdates, If(!o.LocalShadowCache, ", not cached"));
    text += fmt::format(", SSAO {} ({} res, {:.1f} m, {} samples, intensity {:.2f}{})", OnOff(o.Ssao),
                        o.SsaoFullResolution ? "full" : "half", o.SsaoRadius, o.SsaoSamples, o.SsaoIntensity,
                        If(!o.SsaoBlur, ", not blurred"));
    text += fmt::format(", reflection probes {} ({} x {} px{})", OnOff(o.ReflectionProbes), o.ReflectionProbeCount,
                        o.ReflectionProbeResolution, If(o.ReflectionProbesContinuous, ", continuous"));
    text += fmt::format(", SSR {} ({} res, {} steps, roughness up to {:.2f}, thickness {:.3f}{})", OnOff(o.Ssr),
                        o.SsrFullResolution ? "full" : "half", o.SsrSteps, o.SsrMaxRoughness, o.SsrThickness,
                        If(!o.SsrTemporalFilter, ", no temporal filter"));
    text +=
        fmt::format(", irradiance probes {} ({:.2f} m, {} probes{})", OnOff(o.IrradianceProbes),
                    o.IrradianceProbeSpacing, o.IrradianceProbeCount, If(o.IrradianceProbesContinuous, ", continuous"));
    // The width for a 16:9 picture, rounded to an even number by rounding half of it and doubling:
    // a height of 270 gives 480, and 100 gives 88.9, then 89, then 178. It is at least 2, even for
    // a height of 0.
    const int feedWidth = std::max(2, 2 * static_cast<int>(std::lround(o.CameraFeedHeight * 16.0 / 9 / 2)));
    text += fmt::format(", camera feeds {} ({} x {} at {} Hz)", o.CameraFeeds, feedWidth, o.CameraFeedHeight,
                        o.CameraFeedRate);
    text += fmt::format(", textures {}% (streaming {}, pool {}{})", o.TextureResolution, OnOff(o.TextureStreaming),
                        o.TexturePoolMB >= 1 ? fmt::format("{} MB", o.TexturePoolMB) : "from the budget",
                        If(!o.BudgetRenderScale, ", render scale never capped"));
    text += fmt::format(", TAA {} (sharpening {}), render scale {}%, bloom {}, exposure {} {:+.1f} EV, motion blur {}, "
                        "depth of field {}, grading {}, vignette {}, film grain {}, HDR output {} (paper white {} "
                        "nits, peak {})",
                        OnOff(o.Taa), OnOff(o.Sharpen), o.RenderScale, OnOff(o.Bloom),
                        o.AutoExposure ? "auto" : "manual", o.Exposure, OnOff(o.MotionBlur), OnOff(o.DepthOfField),
                        OnOff(o.ColorGrading), OnOff(o.Vignette), OnOff(o.FilmGrain), OnOff(o.HdrOutput),
                        o.PaperWhiteNits, o.PeakNits >= 1 ? fmt::format("{} nits", o.PeakNits) : "the display's");
    text += fmt::format(", upscaler {} ({})", o.Upscaler, UpscalerQualityName(o.UpscalerQuality));
    text += ", dynamic resolution ";
    text += !o.DynamicResolution
                ? "off"
                : fmt::format("on ({}-{}%, {})", o.DynamicResolutionMin, o.DynamicResolutionMax,
                              o.DynamicResolutionTarget >= 1 ? fmt::format("{} FPS", o.DynamicResolutionTarget)
                                                             : "matching the refresh rate");
    return text;
}

// Lists changed fields as "A off -> on, B 2 -> 3". An empty result means that nothing worth
// telling differs, even if the options are unequal; LogChanges relies on that both for its timer
// and before it logs.
std::string DiffRenderOptions(const RenderOptions& before, const RenderOptions& after) {
    std::string changes;
    for (const RenderOptionField& field : RenderOptionFields()) {
        std::visit(
            [&](auto member) {
                if (!field.Label || before.*member == after.*member) return;
                std::string from = ValueText(before.*member), to = ValueText(after.*member);
                // The type test has to come first: a member pointer to another type can't be
                // compared with TimeOfDay's, so the line below would not compile for it.
                if constexpr (std::is_same_v<decltype(member), float RenderOptions::*>)
                    if (member == &RenderOptions::TimeOfDay && after.AnimateTime) return;
                if constexpr (std::is_same_v<decltype(member), int RenderOptions::*>) {
                    // This option is stored as a plain number, so its generic text is replaced by
                    // names: 1 to 3 reads "low -> high".
                    if (member == &RenderOptions::LensQuality) {
                        from = LensQualityName(before.LensQuality);
                        to = LensQualityName(after.LensQuality);
                    }
                }
                changes += fmt::format("{}{} {} -> {}", changes.empty() ? "" : ", ", field.Label, from, to);
            },
            field.Value);
    }
    return changes;
}

void RenderOptions::LogChanges() const {
    // Static, so all objects share one memory of what was seen and logged. Nothing locks it: calls
    // must not overlap.
    static std::optional<RenderOptions> s_Seen, s_Logged;
    static double s_LastChange = 0;

    if (!s_Logged) {
        Log(LogLevel::Info, LogCategory::Renderer, "Render options: {}", DescribeRenderOptions(*this));
        s_Seen = s_Logged = *this;
        return;
    }
    const double now = Logger::Get().SecondsSinceStart();
    if (*this != *s_Seen) {
        // The timer restarts only for differences that the diff would report. A running clock
        // changes the options all the time and would otherwise never let them rest.
        if (!DiffRenderOptions(*s_Seen, *this).empty()) s_LastChange = now;
        s_Seen = *this;
    }
    // An option that was changed and put back before it was logged leaves no line.
    if (*this == *s_Logged) return;
    // Without a slider among the differences the change is logged at once; with one, all of them
    // wait together. A slider dragged from second 10.0 to 10.8 is logged as a single step, at the
    // first call from 11.3 on.
    if (SlidersDiffer(*s_Logged, *this) && now - s_LastChange < kRestingSeconds) return;

    const std::string changes = DiffRenderOptions(*s_Logged, *this);
    // s_Logged stays as it is here, so a difference that can't be told yet is kept. When the clock
    // stops, its time is reported against the last logged one.
    if (changes.empty()) return;
    Log(LogLevel::Info, LogCategory::Renderer, "Render options changed: {}", changes);
    s_Logged = *this;
}

} // namespace Engine
