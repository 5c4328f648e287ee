/*
 * Reads each limit from its own command line option. A missing or malformed value leaves that
 * limit unset, the malformed one with a warning, and the others are still read.
 */
#include "Application/SimulatedLimits.h"

#include "Core/CommandLine.h"
#include "Core/Log.h"

#include <array>
#include <charconv>

namespace Engine {

namespace {

/// A whole number from 1; anything else is told and ignored.
std::optional<int> ReadNumber(const char* option) {
    const std::optional<std::string> text = CommandLine::Value(std::string(option) + "=");
    if (!text) return std::nullopt;
    int number = 0;
    const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), number);
    // The whole text must be used up, so "4x" is refused just as 0, -2 or a number too large for
    // an int.
    if (error == std::errc{} && end == text->data() + text->size() && number > 0) return number;
    Log(LogLevel::Warn, LogCategory::Core, "Ignoring {}={}: expected a whole number", option, *text);
    return std::nullopt;
}

} // namespace

SimulatedLimits ReadSimulatedLimits() {
    SimulatedLimits limits;
    if (const std::optional<std::string> level = CommandLine::Value("--feature-level=")) {
        constexpr std::array<std::string_view, 3> kLevels{"12_0", "12_1", "12_2"};
        // D3D's feature levels lie 0x100 apart: 12_1 has i = 1 and gives 0xC100.
        for (std::uint32_t i = 0; i < kLevels.size(); ++i)
            if (*level == kLevels[i]) limits.FeatureLevel = 0xC000 + i * 0x100;
        if (!limits.FeatureLevel)
            Log(LogLevel::Warn, LogCategory::Core, "Ignoring --feature-level={}: expected 12_0, 12_1 or 12_2", *level);
    }
    limits.NoRaytracing = CommandLine::Has("--no-raytracing");
    // Widened before the shift from megabytes to bytes: 4096 << 20 is 4294967296, too large for an
    // int.
    if (const std::optional<int> megabytes = ReadNumber("--vram-budget-mb"))
        limits.VramBudget = static_cast<std::uint64_t>(*megabytes) << 20;
    limits.CpuCores = ReadNumber("--cpu-cores");
    return limits;
}

} // namespace Engine
