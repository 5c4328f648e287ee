#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The systems that a startup brings online, as bits.
namespace MechSystem {
inline constexpr int Reactor = 1;
inline constexpr int Lamps = 2;
inline constexpr int Displays = 4;
inline constexpr int Sensors = 8;
inline constexpr int Actuators = 16;
inline constexpr int Weapons = 32;
inline constexpr int All = 63;
} // namespace MechSystem

struct StartupStage {
    std::string Id;
    std::string Label; ///< On the cockpit's checklist.
    float Seconds = 1;
    int Unlocks = 0; ///< The systems that are up after the stage.
};

/// How a startup runs and looks. Only the standard style sets the timing; the others change the look.
struct StartupStyle {
    std::string Id;
    std::string Name;
    std::vector<StartupStage> Stages;
    float RestartWindowAt = 0.6f; ///< Where in a stage the window opens, as a share.
    float RestartWindowSeconds = 0.4f;
    float RestartPenaltySeconds = 0.5f; ///< What a mistimed press costs.
    float ShortSeconds = 3;             ///< Of the short sequence.

    std::string Logo;
    std::vector<std::string> BootText;
    std::string LampTest;
    std::vector<std::string> ScreenOrder;
    float SoundPitch = 1;
    float BootTextLinesPerSecond = 8;
};

StartupStyle StandardStartupStyle();

/// Reads a style file over the fallback's values, with or without its timing keys.
std::optional<StartupStyle> ParseStartupStyle(const std::filesystem::path& file, const StartupStyle& fallback,
                                              bool withTiming);
/// The style file of a name under Assets/Mechs/Startup; none when there is none or it can't be read.
std::unique_ptr<StartupStyle> LoadStartupStyle(std::string_view name, const StartupStyle& fallback, bool withTiming);

/// The style of a name from the cache, the standard one when there is none. Valid for the rest of the run; main thread.
const StartupStyle& StartupStyleFor(std::string_view name);
