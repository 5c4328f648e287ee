#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Engine {

/// The process's arguments, without the program's name.
class CommandLine {
public:
    static const std::vector<std::string>& Arguments();
    /// Whether an option is there, alone or with a value: Has("--capture").
    static bool Has(std::string_view name);
    /// The text after the prefix in the first argument that begins with it: Value("--mech=").
    static std::optional<std::string> Value(std::string_view prefix);

    static const std::vector<std::string>& KnownOptions();
    static void AddKnownOptions(std::span<const std::string_view> names);
};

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

} // namespace Engine
