#include "Core/Log.h"
#include "Core/NameTable.h"
#include "Settings/RenderOptionFields.h"

#include <algorithm>
#include <cstdlib>
#include <type_traits>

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

    if (arguments.Has("--no-rt-ao")) GlobalIllumination = false;
    if (arguments.Has("--no-local-shadows")) LocalShadowLights = 0;

    for (const RenderOptionField& field : RenderOptionFields()) {
        if (!field.Argument) continue;
        const std::string_view name = field.Argument;
        std::visit(
            [&](auto member) {
                auto& value = this->*member;
                using Value = std::remove_reference_t<decltype(value)>;
                const char* const text = name.ends_with('=') ? arguments.Find(name) : nullptr;
                if constexpr (std::is_same_v<Value, bool>) {
                    if (!name.ends_with('=') && arguments.Has(name)) value = !name.starts_with("--no-");
                    if (text) value = std::string_view(text) == "full";
                } else if constexpr (std::is_same_v<Value, std::string>) {
                    if (text) value = text;
                } else if constexpr (std::is_arithmetic_v<Value>) {
                    arguments.Read(name, value);
                }
            },
            field.Value);
    }
    ClampRenderOptions(*this);
}

} // namespace Engine
