/*
 * Answers questions about the process's arguments: whether an option is there, what value it has,
 * and which arguments are unknown. CommandLine::Arguments fetches the list once, and HasOption and
 * FindOption search it at each question. The known names are a second shared table; it starts with
 * kFirstOptions only, so ApplicationOptionNames and the launcher's names have to go through
 * CommandLine::AddKnownOptions before CheckArguments runs, or valid options are reported as
 * unknown. That check only logs and returns what it finds. The unattended and quiet questions also
 * look at an environment variable.
 */
#include "Core/CommandLine.h"

#include "Core/Log.h"
#include "Platform/System/Process.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstdlib>

namespace Engine {

namespace {

// Options that are read before the launcher adds its own.
constexpr OptionHelp kFirstOptions[] = {
    {"--log-level", "=LEVEL", "trace, info, warning, error or fatal: what goes into the log"},
    {"--log", "=LIST", "the same for single subjects, such as physics:trace,audio:info"},
    {"--log-keep", "=COUNT", "how many old logs stay"},
    {"--log-max-mb", "=MB", "how large all logs may grow"},
    {"--log-max-days", "=DAYS", "how old logs may grow"},
    {"--unattended", "", "no dialogs, no sound, no focus"},
    {"--user-data", "=FOLDER", "where settings, saves and reports lie"},
};

// An entry here feeds the help text and ApplicationOptionNames, but it doesn't make an option
// known by itself: KnownOptionTable is filled from kFirstOptions alone.
constexpr OptionHelp kApplicationOptions[] = {
    {"--window-size", "=WxH", "size of the window's picture"},
    {"--window-pos", "=X,Y", "place of the window"},
    {"--capture-size", "=WxH", "size of the picture that --capture takes"},
    {"--fullscreen", "", "fills the screen"},
    {"--no-audio", "", "plays no sound"},
    {"--audio-device", "", "plays sound in an unattended run too"},
    {"--volume", "=PERCENT", "loudness of everything"},
    {"--job-workers", "=COUNT", "threads beside the main one"},
    {"--default-settings", "", "neither reads nor writes the player's settings"},
    {"--capture", "=FILE", "takes a picture and ends"},
    {"--capture-ui", "", "as --capture, unattended and with default settings, but without a picture"},
    {"--benchmark", "[=LENGTH]", "measures how fast the game runs here; quick or full begins at once"},
    {"--benchmark-tests", "=LIST", "which tests"},
    {"--benchmark-caps", "=LIST", "limits of frames a second, 0 for none"},
    {"--benchmark-warmup", "=SECONDS", "before each measurement"},
    {"--benchmark-measure", "=SECONDS", "length of each measurement"},
    {"--benchmark-resolution", "=WxH", "size of the pictures"},
    {"--report-timeout", "=SECONDS", "closes the benchmark's report by itself"},
    {"--language", "=CODE", "language of the texts"},
    {"--ui-scale", "=PERCENT", "size of menus and texts"},
    {"--ui-dpi", "=PERCENT", "as if the display had this density"},
    {"--adapter", "=NUMBER or NAME", "draws on this graphics card"},
    {"--render-scale", "=PERCENT", "size of the scene's picture, in parts of the window's"},
    {"--upscaler", "=NAME", "what makes it as large as the window"},
    {"--upscaler-quality", "=LEVEL", "how small it may be for that"},
    {"--no-taa", "", "no smoothing of edges over time"},
    {"--no-sharpen", "", "no sharpening"},
    {"--no-bloom", "", "no glow around bright things"},
    {"--no-auto-exposure", "", "the same exposure everywhere"},
    {"--exposure", "=STOPS", "brighter or darker"},
    {"--no-motion-blur", "", "no blur of what moves"},
    {"--dof", "", "blurs what is out of focus"},
    {"--no-grading", "", "colours as they are"},
    {"--no-vignette", "", "no darker corners"},
    {"--film-grain", "", "grain of a film"},
    {"--hdr", "", "for displays with a wide range of brightness"},
    {"--lens-quality", "=LEVEL", "dirt and water on the cameras' glass"},
    {"--no-rt-shadows", "", "no sun shadows by rays"},
    {"--no-shadow-maps", "", "no sun shadows by maps"},
    {"--shadow-cascades", "=COUNT", "maps of the sun's shadows"},
    {"--shadow-resolution", "=PIXELS", "size of each"},
    {"--shadow-distance", "=METRES", "how far they reach"},
    {"--no-local-shadows", "", "lamps throw no shadows"},
    {"--local-shadow-lights", "=COUNT", "how many lamps do"},
    {"--local-shadow-atlas", "=PIXELS", "size of all their maps"},
    {"--local-shadow-updates", "=COUNT", "maps drawn in a frame"},
    {"--no-ssao", "", "no soft shade in corners"},
    {"--no-rt-ao", "", "none by rays, and no bounced light either"},
    {"--ssao-resolution", "=SHARE", "half or full"},
    {"--ssao-radius", "=METRES", "how wide it reaches"},
    {"--ssao-samples", "=COUNT", "samples of a pixel"},
    {"--ssao-intensity", "=STRENGTH", "how dark it is"},
    {"--no-reflection-probes", "", "no reflections of the surroundings"},
    {"--no-rt-reflections", "", "none by rays"},
    {"--reflection-probe-resolution", "=PIXELS", "size of their pictures"},
    {"--reflection-probe-count", "=COUNT", "how many there are"},
    {"--reflection-probes-continuous", "", "renews them all the time"},
    {"--no-ssr", "", "no reflections of what the picture shows"},
    {"--ssr-resolution", "=SHARE", "half or full"},
    {"--ssr-steps", "=COUNT", "steps of a ray"},
    {"--ssr-max-roughness", "=ROUGHNESS", "rougher surfaces mirror nothing"},
    {"--ssr-thickness", "=METRES", "how thick things are taken to be"},
    {"--no-irradiance-probes", "", "no light that bounces between surfaces"},
    {"--no-rt-gi", "", "none by rays"},
    {"--irradiance-probe-spacing", "=METRES", "between two places where it is measured"},
    {"--irradiance-probe-count", "=COUNT", "how many there are"},
    {"--irradiance-probes-continuous", "", "renews them all the time"},
    {"--graphics-preset", "=NAME", "auto, minimum, low, medium, high, ultra or custom"},
    {"--dynamic-res", "=on", "draws smaller pictures when frames take long; or off"},
    {"--dynamic-res-min", "=PERCENT", "the smallest"},
    {"--dynamic-res-max", "=PERCENT", "the largest"},
    {"--dynamic-res-target", "=FPS", "frames a second that it keeps"},
    {"--gamepad-backend", "=NAME", "auto, xinput, none or fake: where gamepads are read"},
    // Switches for development.
    {"--no-hot-reload", "", "doesn't look for changed files"},
    {"--no-asset-cache", "", "reads every model anew"},
    {"--camera-feeds", "=COUNT", "pictures of other cameras at a time"},
    {"--camera-feed-height", "=PIXELS", "their size"},
    {"--camera-feed-rate", "=FPS", "how often they are drawn"},
    {"--texture-resolution", "=PERCENT", "25, 50 or 100: how fine textures are"},
    {"--texture-pool-mb", "=MB", "memory for them"},
    {"--feature-level", "=LEVEL", "as on a card that can only do 12_0, 12_1 or 12_2"},
    {"--no-raytracing", "", "as on a card without rays"},
    {"--vram-budget-mb", "=MB", "as on a card with less memory"},
    {"--cpu-cores", "=COUNT", "as on a smaller processor"},
    {"--warp", "", "draws in software"},
    {"--test-crash", "[=WAY]", "crashes on purpose: terminate, purecall, exception or abort"},
    {"--test-device-removed", "", "loses the graphics card on purpose"},
    {"--test-audio-device-lost", "", "loses the sound device on purpose"},
};

// Both the lookup and the log line in CheckArguments use this name, so they can't drift apart.
constexpr const char* kUnattendedVariable = "MIREVAULT_UNATTENDED";

// Whether the argument is the option, alone or with a value.
bool IsOption(std::string_view argument, std::string_view name) {
    // The character after the name decides, so "--capture" matches "--capture=a.png" but not
    // "--capture-ui", where a dash follows. The comparison of sizes comes first because an
    // argument that ends with the name has no character there to read.
    return argument.starts_with(name) && (argument.size() == name.size() || argument[name.size()] == '=');
}

// Scripts that join their options give one argument such as "--fullscreen --volume=0".
bool HoldsSeveralOptions(std::string_view argument) {
    // The search starts at 1 to pass over the argument's own dashes, which also keeps at - 1
    // within the text. In "--fullscreen --volume=0" it finds the dashes at 13 and a space at 12,
    // so the argument counts as several.
    for (std::size_t at = argument.find("--", 1); at != std::string_view::npos; at = argument.find("--", at + 1))
        if (std::string_view("\t ,").find(argument[at - 1]) != std::string_view::npos) return true;
    // Dashes inside a value end up here: in "--capture=a--b" the character before them is a
    // letter, not a tab, space or comma.
    return false;
}

// Holds the one list of known names, which AddKnownOptions extends and KnownOptions shows. It is a
// static inside a function, so it is filled at the first call, even when that comes from another
// file's static initialisation. Later additions take no lock, so finish them before other threads
// read the list.
std::vector<std::string>& KnownOptionTable() {
    static std::vector<std::string> table = [] {
        std::vector<std::string> names;
        for (const OptionHelp& option : kFirstOptions) names.emplace_back(option.Name);
        return names;
    }();
    return table;
}

} // namespace

// An option that stands inside a value or after a space in the same argument isn't found, because
// IsOption compares from the argument's first character.
bool HasOption(std::span<const std::string> arguments, std::string_view name) {
    return std::ranges::any_of(arguments, [&](const std::string& argument) { return IsOption(argument, name); });
}

// The prefix should end with "=": "--capture" would also match "--capture-ui" and give "-ui". The
// first match wins, so "--volume=30 --volume=50" as two arguments gives "30". An option with
// nothing after the "=" gives an empty string, which differs from the nullopt of a missing one.
std::optional<std::string> FindOption(std::span<const std::string> arguments, std::string_view prefix) {
    for (const std::string& argument : arguments)
        if (argument.starts_with(prefix)) return argument.substr(prefix.size());
    return std::nullopt;
}

// The platform is asked once, and later calls return the same vector, so references to it and
// views into its strings hold until the statics are destroyed.
const std::vector<std::string>& CommandLine::Arguments() {
    static const std::vector<std::string> kArguments = [] {
        std::vector<std::string> arguments = Platform::CommandLineArguments();
        // Erasing from an empty vector is undefined, and a process can be started without even a
        // program name.
        if (!arguments.empty()) arguments.erase(arguments.begin());
        return arguments;
    }();
    return kArguments;
}

const std::vector<std::string>& CommandLine::KnownOptions() {
    return KnownOptionTable();
}

// Names are copied into the table, so the views need to live only as long as the call. Those
// already present are skipped, which makes it harmless to add the same set twice. Growth may move
// the strings: don't keep a span or an element's reference from KnownOptions across this call.
void CommandLine::AddKnownOptions(std::span<const std::string_view> names) {
    std::vector<std::string>& table = KnownOptionTable();
    for (const std::string_view name : names)
        if (std::find(table.begin(), table.end(), name) == table.end()) table.emplace_back(name);
}

std::span<const std::string_view> ApplicationOptionNames() {
    // The returned span points into this array; without static it would dangle as soon as the
    // function returns.
    static constexpr auto kNames = NamesOf(kApplicationOptions);
    return kNames;
}

std::string DescribeOption(const OptionHelp& option) {
    // Name and value are joined first so that the padding counts them together. "--volume=PERCENT"
    // has 16 characters and gets 26 spaces, which puts the help text at the same column for all
    // entries. A pair of 42 characters or more would touch its help text.
    return fmt::format("  {:<42}{}\n", fmt::format("{}{}", option.Name, option.Value), option.Help);
}

// Options that a launcher adds by name aren't in here, since the known table holds no help texts;
// the launcher can format its own with DescribeOption.
std::string DescribeEngineOptions() {
    std::string text;
    for (const OptionHelp& option : kFirstOptions) text += DescribeOption(option);
    for (const OptionHelp& option : kApplicationOptions) text += DescribeOption(option);
    return text;
}

// Works on its parameters alone, without the process's state. An argument lands in one list at
// most, and both lists keep the order of the command line. Words without dashes are checked like
// the rest and become unknown unless the known names hold them.
ArgumentCheck ClassifyArguments(std::span<const std::string> arguments, std::span<const std::string> known) {
    ArgumentCheck check;
    for (const std::string& argument : arguments) {
        // This test has to come first: "--fullscreen --volume=0" matches no known name either, so
        // it would otherwise be reported as merely unknown.
        if (HoldsSeveralOptions(argument))
            check.Merged.push_back(argument);
        else if (std::none_of(known.begin(), known.end(), [&](const auto& name) { return IsOption(argument, name); }))
            check.Unknown.push_back(argument);
    }
    return check;
}

// Call it after the last AddKnownOptions. The arguments themselves stay as they are, so HasOption
// and FindOption still see those it warned of.
ArgumentCheck CheckArguments() {
    ArgumentCheck check = ClassifyArguments(CommandLine::Arguments(), CommandLine::KnownOptions());
    for (const std::string& argument : check.Merged)
        Log(LogLevel::Warn, LogCategory::Core,
            "Argument '{}' looks like several options merged into one (a script joined them?): pass each option as its "
            "own argument. The options after the first are lost.",
            argument);
    for (const std::string& argument : check.Unknown)
        Log(LogLevel::Warn, LogCategory::Core, "Unknown argument '{}': ignored", argument);
    // The variable leaves no trace on the command line, so the log is where a silent run can be
    // explained.
    if (UnattendedVariableSet())
        Log(LogLevel::Info, LogCategory::Core, "Unattended run ({} is set): no dialogs, no sound device",
            kUnattendedVariable);
    return check;
}

bool UnattendedVariableSet() {
    const char* value = std::getenv(kUnattendedVariable);
    // The null test guards the two reads after it. Unset, empty and "0" mean no; other texts mean
    // yes, even "false".
    return value && *value && std::string_view(value) != "0";
}

// Options that need nobody at the screen imply an unattended run. "--capture-ui" needs its own
// entry because "--capture" doesn't match it, while "--report-timeout=30" is covered by the plain
// name.
bool HasUnattendedOption(std::span<const std::string> arguments) {
    constexpr std::string_view kOptions[] = {"--unattended",    "--capture",  "--capture-ui",
                                             "--capture-video", "--showcase", "--report-timeout"};
    return std::ranges::any_of(kOptions, [&](std::string_view option) { return HasOption(arguments, option); });
}

// The variable alone is enough, and no argument can turn it off again.
bool IsUnattendedRun() {
    return UnattendedVariableSet() || HasUnattendedOption(CommandLine::Arguments());
}

bool IsQuietRun() {
    // A benchmark is quiet without being unattended. "--benchmark-tests=LIST" alone doesn't count,
    // since the name must be followed by "=" or the end.
    return IsUnattendedRun() || CommandLine::Has("--benchmark");
}

} // namespace Engine
