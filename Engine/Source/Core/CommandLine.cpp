#include "Core/CommandLine.h"

#include "Core/Log.h"
#include "Platform/System/Process.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace Engine {

namespace {

// Options that are read before the launcher adds its own.
constexpr std::array<std::string_view, 7> kFirstOptions = {
    "--log-level", "--log", "--log-keep", "--log-max-mb", "--log-max-days", "--unattended", "--user-data"};

constexpr std::string_view kApplicationOptions[] = {
    "--window-size", "--window-pos", "--capture-size", "--fullscreen", "--no-audio", "--audio-device", "--volume",
    "--job-workers", "--default-settings", "--capture", "--capture-ui", "--benchmark", "--benchmark-tests",
    "--benchmark-caps", "--benchmark-warmup", "--benchmark-measure", "--benchmark-resolution", "--report-timeout",
    "--language", "--ui-scale", "--ui-dpi", "--adapter", "--render-scale", "--upscaler", "--upscaler-quality",
    "--no-taa", "--no-sharpen", "--no-bloom", "--no-auto-exposure", "--exposure", "--no-motion-blur", "--dof",
    "--no-grading", "--no-vignette", "--film-grain", "--hdr", "--lens-quality", "--no-rt-shadows", "--no-shadow-maps",
    "--shadow-cascades", "--shadow-resolution", "--shadow-distance", "--no-local-shadows", "--local-shadow-lights",
    "--local-shadow-atlas", "--local-shadow-updates", "--no-ssao", "--no-rt-ao", "--ssao-resolution", "--ssao-radius",
    "--ssao-samples", "--ssao-intensity", "--no-reflection-probes", "--no-rt-reflections",
    "--reflection-probe-resolution", "--reflection-probe-count", "--reflection-probes-continuous", "--no-ssr",
    "--ssr-resolution", "--ssr-steps", "--ssr-max-roughness", "--ssr-thickness", "--no-irradiance-probes", "--no-rt-gi",
    "--irradiance-probe-spacing", "--irradiance-probe-count", "--irradiance-probes-continuous", "--graphics-preset",
    "--dynamic-res", "--dynamic-res-min", "--dynamic-res-max", "--dynamic-res-target", "--gamepad-backend",
    // Switches for development.
    "--no-hot-reload", "--no-asset-cache", "--camera-feeds", "--camera-feed-height", "--camera-feed-rate",
    "--texture-resolution", "--texture-pool-mb", "--feature-level", "--no-raytracing", "--vram-budget-mb",
    "--cpu-cores", "--warp", "--test-crash", "--test-device-removed", "--test-audio-device-lost"};

constexpr const char* kUnattendedVariable = "MIREVAULT_UNATTENDED";

// Whether the argument is the option, alone or with a value.
bool IsOption(std::string_view argument, std::string_view name) {
    return argument.starts_with(name) && (argument.size() == name.size() || argument[name.size()] == '=');
}

// Scripts that join their options give one argument such as "--fullscreen --volume=0".
bool HoldsSeveralOptions(std::string_view argument) {
    for (std::size_t at = argument.find("--", 1); at != std::string_view::npos; at = argument.find("--", at + 1))
        if (std::string_view("\t ,").find(argument[at - 1]) != std::string_view::npos) return true;
    return false;
}

std::vector<std::string>& KnownOptionTable() {
    static std::vector<std::string> table(kFirstOptions.begin(), kFirstOptions.end());
    return table;
}

} // namespace

bool HasOption(std::span<const std::string> arguments, std::string_view name) {
    return std::ranges::any_of(arguments, [&](const std::string& argument) { return IsOption(argument, name); });
}

std::optional<std::string> FindOption(std::span<const std::string> arguments, std::string_view prefix) {
    for (const std::string& argument : arguments)
        if (argument.starts_with(prefix)) return argument.substr(prefix.size());
    return std::nullopt;
}

const std::vector<std::string>& CommandLine::Arguments() {
    static const std::vector<std::string> kArguments = [] {
        std::vector<std::string> arguments = Platform::CommandLineArguments();
        if (!arguments.empty()) arguments.erase(arguments.begin());
        return arguments;
    }();
    return kArguments;
}

const std::vector<std::string>& CommandLine::KnownOptions() {
    return KnownOptionTable();
}

void CommandLine::AddKnownOptions(std::span<const std::string_view> names) {
    std::vector<std::string>& table = KnownOptionTable();
    for (const std::string_view name : names)
        if (std::find(table.begin(), table.end(), name) == table.end()) table.emplace_back(name);
}

std::span<const std::string_view> ApplicationOptionNames() {
    return kApplicationOptions;
}

ArgumentCheck ClassifyArguments(std::span<const std::string> arguments, std::span<const std::string> known) {
    ArgumentCheck check;
    for (const std::string& argument : arguments) {
        if (HoldsSeveralOptions(argument))
            check.Merged.push_back(argument);
        else if (std::none_of(known.begin(), known.end(), [&](const auto& name) { return IsOption(argument, name); }))
            check.Unknown.push_back(argument);
    }
    return check;
}

ArgumentCheck CheckArguments() {
    ArgumentCheck check = ClassifyArguments(CommandLine::Arguments(), CommandLine::KnownOptions());
    for (const std::string& argument : check.Merged)
        Log(LogLevel::Warn, LogCategory::Core,
            "Argument '{}' looks like several options merged into one (a script joined them?): pass each option as its "
            "own argument. The options after the first are lost.",
            argument);
    for (const std::string& argument : check.Unknown)
        Log(LogLevel::Warn, LogCategory::Core, "Unknown argument '{}': ignored", argument);
    if (UnattendedVariableSet())
        Log(LogLevel::Info, LogCategory::Core, "Unattended run ({} is set): no dialogs, no sound device",
            kUnattendedVariable);
    return check;
}

bool UnattendedVariableSet() {
    const char* value = std::getenv(kUnattendedVariable);
    return value && *value && std::string_view(value) != "0";
}

bool HasUnattendedOption(std::span<const std::string> arguments) {
    constexpr std::string_view kOptions[] = {"--unattended",    "--capture",  "--capture-ui",
                                             "--capture-video", "--showcase", "--report-timeout"};
    return std::ranges::any_of(kOptions, [&](std::string_view option) { return HasOption(arguments, option); });
}

bool IsUnattendedRun() {
    return UnattendedVariableSet() || HasUnattendedOption(CommandLine::Arguments());
}

bool IsQuietRun() {
    return IsUnattendedRun() || CommandLine::Has("--benchmark");
}

} // namespace Engine
