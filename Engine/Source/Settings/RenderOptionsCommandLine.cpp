/*
 * Applies command line arguments on top of the options already in the record. Dynamic resolution
 * comes first, then the arguments with a rule of their own, and last a walk over the field table
 * for the rest. That order decides who wins when two arguments touch the same option. Values are
 * stored as read, and the clamp at the end brings them into range.
 */
#include "Core/CommandLine.h"
#include "Core/Log.h"
#include "Settings/RenderOptionFields.h"
#include "View/LensLayers.h"

#include <algorithm>
#include <cstdlib>
#include <type_traits>

// The render options that the command line changes for one run.
namespace Engine {

namespace {

using Arguments = std::span<const std::string>;

// What isn't a number counts as 0; ranges are applied at the end.
void Read(Arguments arguments, std::string_view prefix, int& value) {
    if (const auto text = FindOption(arguments, prefix))
        value =
            static_cast<int>(std::clamp(std::strtoll(text->c_str(), nullptr, 10), -1'000'000'000ll, 1'000'000'000ll));
}
void Read(Arguments arguments, std::string_view prefix, float& value) {
    // strtof also accepts "nan" and "inf"; the final clamp replaces those with the default.
    if (const auto text = FindOption(arguments, prefix)) value = std::strtof(text->c_str(), nullptr);
}

} // namespace

void RenderOptions::ApplyDynamicResolutionArguments(std::span<const std::string> arguments) {
    if (const auto value = FindOption(arguments, "--dynamic-res=")) {
        if (value == "on" || value == "1")
            DynamicResolution = true;
        else if (value == "off" || value == "0")
            DynamicResolution = false;
        else
            Log(LogLevel::Warn, LogCategory::Renderer, "Ignoring --dynamic-res={}: expected on or off", *value);
    }
    Read(arguments, "--dynamic-res-max=", DynamicResolutionMax);
    Read(arguments, "--dynamic-res-min=", DynamicResolutionMin);
    Read(arguments, "--dynamic-res-target=", DynamicResolutionTarget);
    // Clamps here as well, so the method leaves a valid record when called on its own.
    ClampRenderOptions(*this);
}

void RenderOptions::ApplyCommandLine(std::span<const std::string> arguments) {
    ApplyDynamicResolutionArguments(arguments);

    if (FindOption(arguments, "--render-scale=")) {
        Read(arguments, "--render-scale=", RenderScale);
        // Clamped before the quality is derived from it: 30 becomes 50, which is performance and
        // not custom.
        RenderScale = std::clamp(RenderScale, 50, 100);
        UpscalerQuality = UpscalerQualityFromScale(RenderScale);
    }
    // Comes after the render scale, so a named quality wins when both are given; "custom" keeps
    // the scale set above.
    if (const auto text = FindOption(arguments, "--upscaler-quality=")) {
        if (const auto quality = ParseUpscalerQuality(*text)) {
            UpscalerQuality = *quality;
            ApplyUpscalerQuality();
        } else {
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Ignoring --upscaler-quality={}: expected native, quality, balanced, performance or custom", *text);
        }
    }
    // A fixed exposure only makes sense with the automatic one off. The value itself is read in
    // the table walk.
    if (FindOption(arguments, "--exposure=")) AutoExposure = false;
    if (const auto text = FindOption(arguments, "--lens-quality=")) {
        if (const auto quality = ParseLensQuality(*text))
            LensQuality = static_cast<int>(*quality);
        else
            Log(LogLevel::Warn, LogCategory::Renderer, "--lens-quality={}: not off, low, medium or high", *text);
    }

    // The table ties this switch to ambient occlusion alone, as a row has one member; global
    // illumination is turned off here.
    if (HasOption(arguments, "--no-rt-ao")) GlobalIllumination = false;
    // Set before the table walk, so an explicit --local-shadow-lights= still overrides the 0.
    if (HasOption(arguments, "--no-local-shadows")) LocalShadowLights = 0;

    for (const RenderOptionField& field : RenderOptionFields()) {
        if (!field.Argument) continue;
        const std::string_view name = field.Argument;
        std::visit(
            [&](auto member) {
                auto& value = this->*member;
                using Value = std::remove_reference_t<decltype(value)>;
                const auto text = name.ends_with('=') ? FindOption(arguments, name) : std::nullopt;
                if constexpr (std::is_same_v<Value, bool>) {
                    // The prefix gives the direction: --no-bloom stores false, --dof stores true.
                    // An absent switch leaves the value alone.
                    if (!name.ends_with('=') && HasOption(arguments, name)) value = !name.starts_with("--no-");
                    // For --ssr-resolution= and its like, "full" stores true and any other text
                    // false.
                    if (text) value = text == "full";
                } else if constexpr (std::is_same_v<Value, std::string>) {
                    if (text) value = *text;
                } else if constexpr (std::is_arithmetic_v<Value>) {
                    Read(arguments, name, value);
                }
            },
            field.Value);
    }
    ClampRenderOptions(*this);
}

} // namespace Engine
