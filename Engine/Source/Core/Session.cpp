/*
 * Tracks each run in a small file of key=value lines in the logs folder, so that the next run can
 * tell how the last one ended. StartSession opens the log, collects the records left by ended
 * runs, and then writes its own. A fatal error rewrites that record with a reason, and EndSession
 * removes it only when there was none. These functions share the one SessionState, whose session
 * file path stays empty until the start has come far enough to write.
 */
#include "Core/Session.h"

#include "Core/CommandLine.h"
#include "Core/CrashHandler.h"
#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Core/SystemInfo.h"
#include "Platform/System/Process.h"

#include <algorithm>
#include <charconv>
#include <fstream>

namespace Engine {

namespace {

// Whether the run that wrote the record still goes on. This run has none yet: one with its number is a dead run's, as
// in a sandbox, where every run gets the same.
bool IsAlive(SessionRecord& record) {
    const std::string& text = record["pid"];
    std::uint32_t process = 0;
    // Text that isn't a number leaves the 0 in place.
    std::from_chars(text.data(), text.data() + text.size(), process);
    return process != Platform::ProcessId() && Platform::IsProcessRunning(process, FromUtf8(record["exe"]));
}

// Keys that the record lacks read as empty. A run that was killed never wrote a reason, so it gets
// the general one.
PreviousSession DescribeEndedRun(SessionRecord& record) {
    PreviousSession session;
    session.Reason = record["reason"];
    if (session.Reason.empty()) session.Reason = "Ended without shutting down (killed, hung, or the PC lost power)";
    session.Crashed = record["state"] == "crashed";
    session.LogFile = FromUtf8(record["log"]);
    session.CrashDump = FromUtf8(record["dump"]);
    session.StartTime = record["start"];
    return session;
}

// Removes the records of all ended runs of this product and keeps what the latest of them tells.
void ScanPreviousSessions() {
    SessionState& state = GetSessionState();
    std::vector<std::filesystem::path> files;
    std::error_code error, ignored;
    // The paths are gathered first, so that removing files doesn't disturb the listing.
    for (std::filesystem::directory_iterator entry(GetLogsFolder(), error), end; !error && entry != end;
         entry.increment(error))
        if (entry->path().extension() == ".session") files.push_back(entry->path());

    for (const std::filesystem::path& file : files) {
        SessionRecord record = ReadSessionRecord(file);
        // Records of other products and of runs that still go on stay where they are.
        if (record["app"] != state.ProductName || IsAlive(record)) continue;
        // Start times compare as text because their fields go from year to second and are padded
        // with zeros: "09:05:00" sorts before "18:30:00", which "9:05:00" wouldn't.
        if (!state.HasPrevious || record["start"] > state.Previous.StartTime) {
            state.Previous = DescribeEndedRun(record);
            state.HasPrevious = true;
        }
        std::filesystem::remove(file, ignored);
    }
}

void ReportPreviousSession() {
    const SessionState& state = GetSessionState();
    if (!state.HasPrevious) return;
    const PreviousSession& previous = state.Previous;
    Log(LogLevel::Warn, LogCategory::Core, "The previous {} session (started {}) didn't end cleanly: {}",
        state.ProductName, previous.StartTime, previous.Reason);
    const std::string dump = previous.CrashDump.empty() ? "" : ", crash dump: " + ToUtf8(previous.CrashDump);
    Log(LogLevel::Warn, LogCategory::Core, "  Its log: {}{}", ToUtf8(previous.LogFile), dump);
}

} // namespace

SessionState& GetSessionState() {
    // A crash may report to it while the process ends.
    static SessionState& state = *new SessionState;
    return state;
}

std::string_view SessionProductName() {
    return GetSessionState().ProductName;
}

void StartSession(std::string_view productName) {
    SessionState& state = GetSessionState();
    // A second call does nothing until EndSession has run.
    if (state.Started) return;
    state.Started = true;
    state.ProductName = productName;
    state.StartTime = FormatLocalTime(false);

    LogOptions options;
    options.Folder = GetLogsFolder();
    options.ApplicationName = productName;
    ReadLogOptions(options);
    // The log opens before the steps below, so that they can write to it.
    Logger::Get().Open(options);
    state.LogFile = Logger::Get().FilePath();

    InstallCrashHandler();
    // This must come before this run's own record is written: IsAlive takes a record with this
    // process number for a dead run's, and the scan would remove it.
    ScanPreviousSessions();
    TrimCrashDumps();
    state.SessionFile = GetLogsFolder() / FromUtf8(fmt::format("{}_{}.session", productName, Platform::ProcessId()));
    WriteSessionRecord("running");

    Log(LogLevel::Info, LogCategory::Core, "=== {} session started {} ===", productName, state.StartTime);
    LogSystemInfo(SystemInfo());
    ReportPreviousSession();

    // A level given on the command line stays in force. Otherwise the default rises to warnings
    // only after the start, the system and the previous session have been logged.
    if (CommandLine::Value("--log-level=")) return;
    Log(LogLevel::Info, LogCategory::Core,
        "Logging warnings and errors only from here (a Shipping build; --log-level=info logs more)");
    Logger::Get().SetDefaultLevel(LogLevel::Warn);
}

void EndSession(int exitCode) {
    SessionState& state = GetSessionState();
    if (!state.Started) return;
    // Only a recorded fatal error counts here, not the exit code. The record then stays for the
    // next start to report.
    const bool isClean = state.FatalError.empty();
    Log(LogLevel::Info, LogCategory::Core, "=== {} session ended after {:.1f} s, exit code {}{} ===", state.ProductName,
        Logger::Get().SecondsSinceStart(), exitCode, isClean ? " (clean)" : " (fatal error)");

    std::error_code ignored;
    if (isClean) std::filesystem::remove(state.SessionFile, ignored);
    // The logger closes after the last message, and clearing the flag lets a new session start.
    Logger::Get().Shutdown();
    state.Started = false;
}

void RecordFatalError(std::string_view text) {
    // Keeping the text in the state is what makes EndSession leave the record in place.
    GetSessionState().FatalError = text;
    Log(LogLevel::Fatal, LogCategory::Core, "{}", text);
    WriteSessionRecord("error", fmt::format("Fatal error: {}", text));
    // The process may not live long after this, so the messages are written out now.
    Logger::Get().Flush();
}

SessionRecord SessionRecordFields(std::string_view state, std::string_view reason, const std::filesystem::path& dump) {
    const SessionState& session = GetSessionState();
    SessionRecord record = {{"app", session.ProductName},
                            {"pid", fmt::format("{}", Platform::ProcessId())},
                            {"exe", ToUtf8(Platform::ExecutablePath())},
                            {"start", session.StartTime},
                            {"log", ToUtf8(session.LogFile)},
                            {"state", std::string(state)}};
    // Reason and dump are left out when empty, and DescribeEndedRun reads a missing key as empty
    // text.
    if (!reason.empty()) record["reason"] = reason;
    if (!dump.empty()) record["dump"] = ToUtf8(dump);
    return record;
}

void WriteSessionRecord(std::string_view state, std::string_view reason, const std::filesystem::path& dump) {
    const std::filesystem::path& path = GetSessionState().SessionFile;
    // There is no path before StartSession has set one, so an earlier call writes nothing.
    if (path.empty()) return;
    std::string text;
    for (auto& [key, value] : SessionRecordFields(state, reason, dump)) {
        std::string line = value;
        // The file holds one pair a line. A line break inside a value would cut it off there, and
        // a rest such as "state=x" would be read as another key.
        std::replace(line.begin(), line.end(), '\n', ' ');
        text += key + "=" + line + "\n";
    }
    // Opening replaces the old record, and the temporary stream closes at the end of the
    // statement.
    std::ofstream(path, std::ios::binary) << text;
}

SessionRecord ReadSessionRecord(const std::filesystem::path& file) {
    SessionRecord record;
    std::ifstream stream(file, std::ios::binary);
    // The first sign splits the line, so a value may hold more of them: "log=/a=b" gives the key
    // "log" and the value "/a=b". Lines without one are skipped.
    for (std::string line; std::getline(stream, line);)
        if (const std::size_t sign = line.find('='); sign != std::string::npos)
            record[line.substr(0, sign)] = line.substr(sign + 1);
    return record;
}

std::string FormatLocalTime(bool compact) {
    const LocalTime t = LocalTime::Now();
    // The compact form has no spaces or colons: 18:05:09 becomes 180509. As the format is chosen
    // at run time, fmt needs the runtime wrapper in place of its compile-time check.
    return fmt::format(
        fmt::runtime(compact ? "{:04}{:02}{:02}_{:02}{:02}{:02}" : "{:04}-{:02}-{:02} {:02}:{:02}:{:02}"), t.Year,
        t.Month, t.Day, t.Hour, t.Minute, t.Second);
}

} // namespace Engine
