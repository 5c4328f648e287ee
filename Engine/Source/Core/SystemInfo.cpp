/*
 * Collects facts about the system, the hardware, the monitors and the running process into one
 * snapshot, and turns it into log lines or JSON. The constructor asks the platform layer once and
 * stores the answers; the two output functions only read those fields, so available memory and
 * monitors show the moment of construction, not of output. A monitor goes through the same
 * conversion whether it comes from the full list or is looked up for a window. The version text
 * and the corrected system name come from free functions that the constructor calls too.
 */
#include "Core/SystemInfo.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Platform/System/Machine.h"
#include "Platform/System/Process.h"
#include "Platform/System/Processor.h"
#include "Platform/Window/Monitors.h"
#include "Platform/Window/Window.h"

#include <fmt/ranges.h>

namespace Engine {

namespace {

constexpr const char* kVersion = "0.7.0";
constexpr const char* kCommit = "689beda";
constexpr const char* kBuildConfiguration = "Shipping";

// The size is the difference of the edges, so a monitor that lies left of the origin still gets a
// positive width: Left -1920 and Right 0 give 1920. Left and Top keep their sign.
MonitorInfo DescribeMonitor(const Platform::Monitor& monitor) {
    MonitorInfo info;
    info.Device = monitor.Device;
    info.Name = monitor.Name;
    info.Width = static_cast<std::uint32_t>(monitor.Area.Right - monitor.Area.Left);
    info.Height = static_cast<std::uint32_t>(monitor.Area.Bottom - monitor.Area.Top);
    info.RefreshRate = static_cast<std::uint32_t>(monitor.RefreshRate);
    // 96 DPI counts as scale 1, so 144 DPI gives 1.5. The cast keeps the fraction that an integer
    // division would drop.
    info.Scale = static_cast<float>(monitor.Dpi) / 96;
    info.Left = monitor.Area.Left;
    info.Top = monitor.Area.Top;
    info.Primary = monitor.Primary;
    return info;
}

// Divides by 2^30, so the "GB" in the log are binary: 17179869184 bytes are shown as 16.0.
double Gigabytes(std::uint64_t bytes) {
    return static_cast<double>(bytes) / (1 << 30);
}

} // namespace

std::vector<MonitorInfo> ListMonitors() {
    std::vector<MonitorInfo> monitors;
    for (const Platform::Monitor& monitor : Platform::ListMonitors()) monitors.push_back(DescribeMonitor(monitor));
    return monitors;
}

MonitorInfo DescribeWindowMonitor(const Platform::Window& window) {
    return DescribeMonitor(Platform::NearestMonitor(window.GetClientArea()));
}

// The scale is printed as a whole percentage: 1.25 becomes "125%". The mark for the primary
// monitor brings its own leading space, so other monitors get no trailing blank.
std::string FormatMonitor(const MonitorInfo& monitor) {
    return fmt::format("{} {} {}x{} @ {} Hz, {:.0f}%{}", monitor.Device, monitor.Name, monitor.Width, monitor.Height,
                       monitor.RefreshRate, monitor.Scale * 100, monitor.Primary ? " (primary)" : "");
}

SystemInfo::SystemInfo() {
    const Platform::OperatingSystem os = Platform::DescribeOperatingSystem();
    OsName = CorrectedOsName(os.Name, os.Build);
    OsVersion = fmt::format("{}.{}.{}.{}", os.Major, os.Minor, os.Build, os.Revision);
    OsDisplayVersion = os.DisplayVersion;

    CpuName = Platform::ProcessorName();
    PhysicalCores = static_cast<std::uint32_t>(Platform::ListProcessorCores().size());
    LogicalProcessors = static_cast<std::uint32_t>(Platform::LogicalProcessorCount());
    const Platform::PhysicalMemory memory = Platform::MeasurePhysicalMemory();
    MemoryTotal = memory.Total;
    MemoryAvailable = memory.Available;
    Monitors = ListMonitors();

    // With an error code current_path doesn't throw. On failure it returns an empty path, and
    // WorkingDirectory stays empty.
    std::error_code ignored;
    Executable = ToUtf8(Platform::ExecutablePath());
    // Joined by single spaces for reading; where one argument ends and the next begins isn't
    // marked.
    CommandLine = fmt::format("{}", fmt::join(Platform::CommandLineArguments(), " "));
    WorkingDirectory = ToUtf8(std::filesystem::current_path(ignored));
    ProcessId = Platform::ProcessId();
    BuildConfiguration = kBuildConfiguration;
    Version = VersionText();
}

void LogSystemInfo(const SystemInfo& info) {
    // Fixes level and category for all lines below. Taking fmt::format_string instead of a plain
    // string lets fmt check each format against its arguments.
    const auto log = []<typename... Arguments>(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
        Log(LogLevel::Info, LogCategory::Core, format, std::forward<Arguments>(arguments)...);
    };
    log("Version: {} ({})", info.Version, info.BuildConfiguration);
    log("Command line: {}", info.CommandLine);
    log("Executable: {} (PID {}), working directory: {}", info.Executable, info.ProcessId, info.WorkingDirectory);
    log("OS: {} {} (build {})", info.OsName, info.OsDisplayVersion, info.OsVersion);
    log("CPU: {} ({} cores, {} threads)", info.CpuName, info.PhysicalCores, info.LogicalProcessors);
    log("Memory: {:.1f} GB total, {:.1f} GB available", Gigabytes(info.MemoryTotal), Gigabytes(info.MemoryAvailable));
    for (const MonitorInfo& monitor : info.Monitors) log("Monitor: {}", FormatMonitor(monitor));
}

JsonValue SystemInfoToJson(const SystemInfo& info) {
    JsonValue root = JsonValue::MakeObject();
    root.Set("version", info.Version);
    root.Set("build", info.BuildConfiguration);
    root.Set("os", info.OsName);
    root.Set("osDisplayVersion", info.OsDisplayVersion);
    root.Set("osVersion", info.OsVersion);
    root.Set("cpu", info.CpuName);
    root.Set("physicalCores", info.PhysicalCores);
    root.Set("logicalProcessors", info.LogicalProcessors);
    // A shift by 20 turns bytes into whole units of 2^20 and rounds down: 17179869184 becomes
    // 16384. The log shows the same fields in units of 2^30.
    root.Set("memoryTotalMB", info.MemoryTotal >> 20);
    root.Set("memoryAvailableMB", info.MemoryAvailable >> 20);
    // Set hands back a reference to the stored array, so the loop fills it in place. Nothing else
    // is set on the root until the loop is done. Without monitors the key is still there, with an
    // empty array.
    JsonValue& monitors = root.Set("monitors", JsonValue::MakeArray());
    for (const MonitorInfo& monitor : info.Monitors) {
        JsonValue& object = monitors.Append(JsonValue::MakeObject());
        object.Set("device", monitor.Device);
        object.Set("name", monitor.Name);
        object.Set("width", monitor.Width);
        object.Set("height", monitor.Height);
        object.Set("refreshHz", monitor.RefreshRate);
        object.Set("dpiScale", monitor.Scale);
        object.Set("primary", monitor.Primary);
    }
    root.Set("executable", info.Executable);
    root.Set("commandLine", info.CommandLine);
    root.Set("workingDirectory", info.WorkingDirectory);
    root.Set("processId", info.ProcessId);
    return root;
}

// Joined by a plus sign, as semantic versioning does for build metadata: "0.7.0+689beda".
std::string VersionText() {
    return fmt::format("{}+{}", kVersion, kCommit);
}

// Only the matching part is exchanged, so an edition after it survives: "Windows 10 Pro" with
// build 22631 becomes "Windows 11 Pro", and with build 19045 it stays. A name without the old text
// comes back unchanged, and an empty one becomes "Windows".
std::string CorrectedOsName(std::string name, std::uint32_t build) {
    constexpr std::string_view kOldName = "Windows 10";
    constexpr std::uint32_t kFirstNewBuild = 22000;
    const std::size_t place = name.find(kOldName);
    if (build >= kFirstNewBuild && place != std::string::npos) name.replace(place, kOldName.size(), "Windows 11");
    return name.empty() ? "Windows" : name;
}

} // namespace Engine
