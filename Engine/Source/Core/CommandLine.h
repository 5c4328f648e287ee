#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// Whether an option is there, alone or with a value: HasOption(arguments, "--capture").
bool HasOption(std::span<const std::string> arguments, std::string_view name);
/// The text after the prefix in the first argument that begins with it: FindOption(arguments, "--mech=").
std::optional<std::string> FindOption(std::span<const std::string> arguments, std::string_view prefix);

/// The process's arguments, without the program's name.
class CommandLine {
public:
    static const std::vector<std::string>& Arguments();
    static bool Has(std::string_view name) { return HasOption(Arguments(), name); }
    static std::optional<std::string> Value(std::string_view prefix) { return FindOption(Arguments(), prefix); }

    static const std::vector<std::string>& KnownOptions();
    static void AddKnownOptions(std::span<const std::string_view> names);
};

/// An option as a table of them names it, and as --help shows it: --map=NAME, which map to play on.
struct OptionHelp {
    std::string_view Name, Value, Help;
};
std::string DescribeOption(const OptionHelp& option);
/// A line for each of the engine's own.
std::string DescribeEngineOptions();

/// The names alone, as the check of the arguments takes them.
template <typename Option, std::size_t Count>
constexpr std::array<std::string_view, Count> NamesOf(const Option (&options)[Count]) {
    std::array<std::string_view, Count> names;
    for (std::size_t i = 0; i < Count; ++i) names[i] = options[i].Name;
    return names;
}

/// The engine's own options.
std::span<const std::string_view> ApplicationOptionNames();

struct ArgumentCheck {
    std::vector<std::string> Unknown, Merged;
};
ArgumentCheck ClassifyArguments(std::span<const std::string> arguments, std::span<const std::string> known);
/// Classifies the process's arguments and warns of what it finds.
ArgumentCheck CheckArguments();

// An unattended run shows no dialogs, takes no focus and plays no sound.
bool UnattendedVariableSet();
bool HasUnattendedOption(std::span<const std::string> arguments);
bool IsUnattendedRun();
/// An unattended run or a benchmark: nothing may ask the player or lie over the picture.
bool IsQuietRun();

} // namespace Engine
