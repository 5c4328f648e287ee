#pragma once

#include "Core/Json.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Platform {
class Window;
}

namespace Engine {

struct MonitorInfo {
    std::string Device, Name;
    std::uint32_t Width = 0, Height = 0, RefreshRate = 0;
    float Scale = 1;
    int Left = 0, Top = 0;
    bool Primary = false;
};

std::vector<MonitorInfo> ListMonitors();
/// The monitor nearest to the window.
MonitorInfo DescribeWindowMonitor(const Platform::Window& window);
std::string FormatMonitor(const MonitorInfo& monitor);

/// The machine and the process at this moment. What the system doesn't tell stays empty or 0.
struct SystemInfo {
    SystemInfo();

    std::string OsName, OsVersion, OsDisplayVersion;
    std::string CpuName;
    std::uint32_t PhysicalCores = 0, LogicalProcessors = 0;
    std::uint64_t MemoryTotal = 0, MemoryAvailable = 0; ///< Bytes.
    std::vector<MonitorInfo> Monitors;
    std::string Executable, CommandLine, WorkingDirectory;
    std::uint32_t ProcessId = 0;
    std::string BuildConfiguration, Version;
};

void LogSystemInfo(const SystemInfo& info);
JsonValue SystemInfoToJson(const SystemInfo& info);

/// The build's version and commit.
std::string VersionText();
/// Newer systems still call themselves by the old name; their build number tells.
std::string CorrectedOsName(std::string name, std::uint32_t build);

} // namespace Engine
