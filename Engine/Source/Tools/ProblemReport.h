#pragma once

#include "Core/Json.h"
#include "Core/Session.h"
#include "Tools/FrameMonitor.h"

#include <array>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

namespace Engine {

namespace RHI {
struct GpuInfo;
}

struct ProblemType {
    const char* Name;
    const char* Label; ///< For the developers' list of issues; may be empty.
};
inline constexpr std::array<ProblemType, 4> kProblemTypes{
    {{"Bug", ""}, {"Crash", "crash"}, {"Visual glitch", "visual"}, {"Performance", "performance"}}};

/// What the player tells and which files he lets go with it.
struct ProblemForm {
    std::string Title, Description, Steps;
    int Type = 0; ///< Into kProblemTypes.

    bool SessionLog = true;
    int PreviousLogs = 0; ///< How many, newest first.
    bool Screenshots = true, SystemInfo = true, SettingsAndSave = true, Performance = true;
    bool CrashFiles = true; ///< The crashed session's log and dump, when the report is about one.
};

/// What the program adds, as far as the form lets it.
struct ProblemFacts {
    const RHI::GpuInfo& Gpu;
    JsonValue Settings, Performance;
    std::optional<PreviousSession> CrashedSession;
};

/// How fast the game runs and what the renderer does, for a report.
JsonValue DescribePerformance(const FrameStats& stats, const RendererReport& renderer,
                              std::span<const PassTiming> gpuPasses);

/// Collects a report's files in its folder, which may hold screenshots already. What can't be copied is missing in it;
/// only a report that can't be written at all fails.
bool SaveProblemReport(const std::filesystem::path& folder, const ProblemForm& form, const ProblemFacts& facts,
                       std::string* error);

} // namespace Engine
