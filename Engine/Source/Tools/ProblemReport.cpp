/*
 * Collects what a problem report needs into one folder: masked copies of logs, settings and saves,
 * JSON files with system and performance figures, and a Markdown text for an issue.
 * SaveProblemReport hands the folder, the player's form and the program's facts to a Collector,
 * whose Save runs the steps in a fixed order. The folder is the state they share: it is emptied of
 * an earlier attempt first and listed for the issue's text once the other files are in place.
 * Copies that fail are passed over, and the summary written at the end decides whether the report
 * counts as saved. DescribePerformance is separate and is called beforehand, so its figures arrive
 * here as finished JSON.
 */
#include "Tools/ProblemReport.h"

#include "Core/Files.h"
#include "Core/HardwareProfile.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/SystemInfo.h"
#include "RHI/GpuInfo.h"
#include "Tools/Rounded.h"
#include "Tools/UserNameMask.h"

#include "Platform/System/ProcessUsage.h"

#include <algorithm>
#include <vector>

namespace Engine {

namespace fs = std::filesystem;

namespace {

/// Files ending so, the one written last first; one whose time can't be read comes last.
std::vector<fs::path> ListNewestFirst(const fs::path& folder, std::string_view ending) {
    std::vector<std::pair<fs::file_time_type, fs::path>> files;
    // Two error codes, so that a file whose time can't be read doesn't end the loop, which stops
    // on the first one.
    std::error_code error, unknown;
    // A folder that can't be opened leaves the iterator at its end, so the result is simply empty.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (!ToUtf8(entry->path().filename()).ends_with(ending)) continue;
        const fs::file_time_type written = entry->last_write_time(unknown);
        files.emplace_back(unknown ? fs::file_time_type::min() : written, entry->path());
    }
    // The times were read beforehand, so the order can't shift while sorting if a log is being
    // written. Files of the same time keep the order in which the folder listed them.
    std::stable_sort(files.begin(), files.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
    std::vector<fs::path> paths;
    for (auto& [written, path] : files) paths.push_back(std::move(path));
    return paths;
}

// Keeps references to the folder, the form and the facts, so these must outlive it. One object
// serves one Save.
class Collector {
public:
    Collector(const fs::path& folder, const ProblemForm& form, const ProblemFacts& facts)
        : m_Folder(folder), m_Form(form), m_Facts(facts) {}

    bool Save(std::string* error) {
        RemoveEarlierTry();
        CopyLogs();
        if (m_Form.SystemInfo) WriteSystemInfo();
        if (m_Form.SettingsAndSave) CopySettings();
        if (m_Form.Performance) WriteText("perf.json", m_Facts.Performance.Dump());
        // The pictures were put into the folder before the form was filled in, so leaving them out
        // means deleting them. This must come before DescribeIssue, which lists whatever is there.
        if (!m_Form.Screenshots) RemoveScreenshots();
        // The text is composed before its file exists, and report.json comes later still, so
        // neither appears among the attachments.
        WriteText("issue.md", DescribeIssue());

        const fs::path summary = m_Folder / "report.json";
        // The one write whose result is checked. A folder that can't be written to shows up here,
        // and the caller gets the path in its message.
        if (!WriteFileAtomic(summary, SummariseAsJson().Dump(), false)) {
            if (error) *error = fmt::format("Could not write to {}", ToUtf8(summary));
            return false;
        }
        Log(LogLevel::Info, LogCategory::UI, "Problem report saved: {} ({} log files)", ToUtf8(m_Folder), m_Logs);
        return true;
    }

private:
    /// The player may have changed his mind about its files since. The pictures are of before the form.
    void RemoveEarlierTry() const {
        // The paths are gathered first, because it is unspecified whether a directory iterator
        // notices files that are removed while it runs.
        std::vector<fs::path> old;
        std::error_code error, ignored;
        for (fs::directory_iterator entry(m_Folder, error), end; !error && entry != end; entry.increment(error))
            if (entry->path().extension() != ".png") old.push_back(entry->path());
        // remove_all takes the subfolders with their contents too, so logs and saves from an
        // earlier attempt don't stay behind when their boxes are now unticked.
        for (const fs::path& path : old) fs::remove_all(path, ignored);
    }

    // ---- Logs ----

    void CopyLogs() {
        // Brings this session's latest lines to disk before its log is copied.
        Logger::Get().Flush();
        std::error_code ignored;
        fs::create_directories(m_Folder / "logs", ignored);
        const fs::path own = GetSessionState().LogFile;
        // Null when the report isn't about a crash or the player unticked its files; then neither
        // the log nor the dump is copied.
        const PreviousSession* crashed =
            m_Facts.CrashedSession && m_Form.CrashFiles ? &*m_Facts.CrashedSession : nullptr;

        if (m_Form.SessionLog) CopyLog(own);
        // Counts whole sessions, not files: with 2, the two newest logs go along, each with its
        // parts. With 0 the loop ends at once.
        int left = m_Form.PreviousLogs;
        for (const fs::path& log : ListNewestFirst(GetLogsFolder(), ".log")) {
            if (left == 0) break;
            const bool isPart = ToUtf8(log.filename()).find("_part") != std::string::npos;
            // The crashed session's log has its own line in the form.
            const bool isCrashed = m_Facts.CrashedSession && log == m_Facts.CrashedSession->LogFile;
            // Skipped files don't use up the count. Parts come along with their first file in
            // CopyLog, and this session's log was dealt with above, whether ticked or not.
            if (isPart || isCrashed || log == own) continue;
            CopyLog(log);
            --left;
        }
        if (!crashed) return;
        CopyLog(crashed->LogFile);
        if (!crashed->CrashDump.empty()) m_Mask.CopyFile(crashed->CrashDump, m_Folder / "crash.dmp");
    }

    /// With the files in which a long log goes on.
    void CopyLog(const fs::path& log) {
        const fs::path target = m_Folder / "logs";
        // When the first file can't be copied, its parts aren't tried either.
        if (log.empty() || !m_Mask.CopyFile(log, target / log.filename())) return;
        ++m_Logs;
        // For run.log this tries run_part2.log, run_part3.log and so on, and ends at the first
        // number that can't be copied. A gap in the numbers therefore ends the series.
        for (int part = 2;; ++part) {
            fs::path next = log;
            next.replace_extension();
            next += fmt::format("_part{}.log", part);
            if (!m_Mask.CopyFile(next, target / next.filename())) return;
            ++m_Logs;
        }
    }

    // ---- Facts ----

    void WriteSystemInfo() {
        JsonValue system = SystemInfoToJson(m_System);
        system.Set("gpu", RHI::DescribeGpu(m_Facts.Gpu));
        // Without a profile the key is left out instead of being written empty.
        if (const HardwareProfile* hardware = GetHardwareProfile())
            system.Set("hardware", HardwareProfileToJson(*hardware));
        // The mask goes over the finished text, so it covers the strings of all the parts put
        // together above.
        WriteText("system.json", m_Mask.Apply(system.Dump()));
    }

    void CopySettings() {
        WriteText("settings.json", m_Mask.Apply(m_Facts.Settings.Dump()));
        std::error_code ignored;
        const fs::path target = m_Folder / "saved";
        // Creates the target folder itself as well, which the copies below need.
        fs::create_directories(target / "Input", ignored);
        // Only what the form names: whatever else the player made and keeps there is his.
        for (const char* name : {"Settings.json", "Input.json", "Campaign.json"})
            m_Mask.CopyFile(GetSavedFolder() / name, target / name);
        for (const fs::path& bindings : ListNewestFirst(GetSavedFolder() / "Input", ".json"))
            m_Mask.CopyFile(bindings, target / "Input" / bindings.filename());
        // The list is sorted newest first, so the first entry is the latest save; with no saves
        // nothing is copied.
        const std::vector<fs::path> saves = ListNewestFirst(GetUserFolder() / "Saves", ".save.json");
        if (!saves.empty()) m_Mask.CopyFile(saves[0], target / saves[0].filename());
    }

    void RemoveScreenshots() {
        std::error_code ignored;
        for (const char* name : {"screenshot.png", "screenshot_ui.png"}) fs::remove(m_Folder / name, ignored);
    }

    // ---- The texts ----

    std::string DescribeIssue() const {
        const auto orElse = [](const std::string& text, const char* other) { return text.empty() ? other : text; };
        return fmt::format("## What happened\n\n{}\n\n## Steps to reproduce\n\n{}\n\n## Type\n\n{}\n\n"
                           "## Environment\n\n{}\n\n## Attachments\n\n`report.zip` contains:{}\n\n"
                           "_Reported from {} with Report a problem._\n",
                           orElse(m_Form.Description, "(not described)"), orElse(m_Form.Steps, "(not given)"),
                           Type().Name, DescribeEnvironment(), ListAttachments(), GetProductName());
    }

    std::string DescribeEnvironment() const {
        const RHI::GpuInfo& gpu = m_Facts.Gpu;
        std::string text =
            fmt::format("- **App:** {} {} ({})", GetProductName(), m_System.Version, m_System.BuildConfiguration);
        // The shift turns bytes into MB: 8589934592 becomes 8192. The tier holds its version as
        // tens and units, so 11 reads as 1.1.
        text += fmt::format("\n- **GPU:** {} (driver {}, {} MB VRAM, DXR {}.{})", gpu.Name, gpu.Driver,
                            gpu.DedicatedVideoMemory >> 20, gpu.RaytracingTier / 10, gpu.RaytracingTier % 10);
        text += fmt::format("\n- **CPU:** {} ({} cores / {} threads), {:.0f} GB RAM", m_System.CpuName,
                            m_System.PhysicalCores, m_System.LogicalProcessors,
                            static_cast<double>(m_System.MemoryTotal) / (1 << 30));
        text +=
            fmt::format("\n- **OS:** {} {} (build {})", m_System.OsName, m_System.OsDisplayVersion, m_System.OsVersion);
        text += "\n- **Displays:**";
        for (const MonitorInfo& monitor : m_System.Monitors) text += "\n  - " + FormatMonitor(monitor);
        return text + fmt::format("\n- **Command line:** `{}`", m_Mask.Apply(m_System.CommandLine));
    }

    // Walks the folder as it is now, so the list shows what was really copied and not what was
    // asked for. Sizes are rounded to whole KB: 2048 bytes read as 2 KB, 300 bytes as 0 KB.
    std::string ListAttachments() const {
        std::vector<std::string> lines;
        std::error_code error, ignored;
        for (fs::recursive_directory_iterator entry(m_Folder, error), end; !error && entry != end;
             entry.increment(error))
            if (entry->is_regular_file(ignored))
                lines.push_back(fmt::format("\n- `{}` ({:.0f} KB)", ToUtf8(entry->path().lexically_relative(m_Folder)),
                                            static_cast<double>(entry->file_size(ignored)) / 1024));
        // Directory iteration has no defined order; sorting gives a steady list and keeps the
        // files of a subfolder together.
        std::sort(lines.begin(), lines.end());
        std::string text;
        for (const std::string& line : lines) text += line;
        return text;
    }

    JsonValue SummariseAsJson() const {
        JsonValue summary = JsonValue::MakeObject();
        summary.Set("title", m_Form.Title);
        summary.Set("type", Type().Name);
        // Set hands back the stored value, so labels are appended in place. The reference is done
        // with before the next Set on the summary.
        JsonValue& labels = summary.Set("labels", JsonValue::MakeArray());
        labels.Append("bug");
        // The first type has an empty label and gets just "bug"; a crash gets "bug" and "crash".
        if (*Type().Label) labels.Append(Type().Label);
        summary.Set("app", GetProductName());
        summary.Set("version", m_System.Version);
        return summary;
    }

    // at() throws std::out_of_range for an index outside the table. A negative one becomes huge in
    // the cast and is caught as well.
    const ProblemType& Type() const { return kProblemTypes.at(static_cast<std::size_t>(m_Form.Type)); }

    // Drops the result on purpose: a text that can't be written is just absent from the report.
    void WriteText(const char* name, const std::string& text) const { WriteFileAtomic(m_Folder / name, text, false); }

    const fs::path& m_Folder;
    const ProblemForm& m_Form;
    const ProblemFacts& m_Facts;
    // Held for the whole save, so system.json, issue.md and report.json tell the same facts.
    const SystemInfo m_System;
    const UserNameMask m_Mask;
    // Counts each copied log file, parts included, for the closing log line.
    int m_Logs = 0;
};

// 1572864 bytes give 1.5.
double Megabytes(std::uint64_t bytes) {
    return Rounded(static_cast<double>(bytes) / (1 << 20), 1);
}

} // namespace

JsonValue DescribePerformance(const FrameStats& stats, const RendererReport& renderer,
                              std::span<const PassTiming> gpuPasses) {
    JsonValue report = JsonValue::MakeObject();
    report.Set("currentFps", Rounded(stats.Fps));
    report.Set("averageFps", Rounded(stats.AverageFps));
    report.Set("onePercentLowFps", Rounded(stats.OnePercentLowFps));
    report.Set("maxFrameMs", Rounded(stats.MaxFrameMs));
    report.Set("processCpuPercent", Rounded(stats.ProcessCpuPercent));
    report.Set("vsync", renderer.VsyncPaced);
    JsonValue& passes = report.Set("gpuPassesMs", JsonValue::MakeObject());
    // Passes without a name are skipped, since the name serves as the key.
    for (const PassTiming& pass : gpuPasses)
        if (pass.Name) passes.Set(pass.Name, Rounded(pass.Milliseconds));

    JsonValue& scene = report.Set("scene", JsonValue::MakeObject());
    scene.Set("drawItems", renderer.Frame.DrawItems);
    scene.Set("drawCalls", renderer.Frame.DrawCalls);
    scene.Set("lights", renderer.Frame.Lights);
    scene.Set("particles", renderer.Frame.Particles);
    scene.Set("tlasInstances", renderer.Frame.TlasInstances);

    // Measured at the time of the call, unlike the frame figures, which the caller passes in.
    const Platform::ProcessMemory memory = Platform::MeasureProcessMemory();
    report.Set("vramUsedMB", Megabytes(renderer.Video.Usage));
    report.Set("vramBudgetMB", Megabytes(renderer.Video.Budget));
    report.Set("workingSetMB", Megabytes(memory.WorkingSet));
    report.Set("privateMB", Megabytes(memory.Private));
    JsonValue& frames = report.Set("frameTimesMs", JsonValue::MakeArray());
    for (const float milliseconds : stats.WindowFrameMs()) frames.Append(Rounded(milliseconds));
    return report;
}

bool SaveProblemReport(const fs::path& folder, const ProblemForm& form, const ProblemFacts& facts, std::string* error) {
    // The temporary Collector lives until Save has returned, and so do the references it holds.
    return Collector(folder, form, facts).Save(error);
}

} // namespace Engine
