#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>

// A session is one run of the program. Its record, a small file beside the logs, goes at a clean end; one that is left
// tells the next start what happened.

namespace Engine {

/// An earlier run that didn't end cleanly.
struct PreviousSession {
    std::string Reason;
    bool Crashed = false;
    std::filesystem::path LogFile;
    std::filesystem::path CrashDump; ///< May be empty.
    std::string StartTime;
};

struct SessionState {
    std::string ProductName;
    std::filesystem::path SessionFile, LogFile;
    std::string StartTime;
    std::string FatalError; ///< Empty until there is one.
    PreviousSession Previous;
    bool HasPrevious = false;
    bool Started = false;
};

SessionState& GetSessionState();
std::string_view SessionProductName();

/// Opens the log, installs the crash handlers, reports an earlier run that ended badly and begins this run's record.
/// Later calls do nothing.
void StartSession(std::string_view productName);
/// Logs the end, removes the record unless there was a fatal error, and closes the log.
void EndSession(int exitCode);
/// For an error that ends the program: logs it and keeps it in the record for the next start.
void RecordFatalError(std::string_view text);

using SessionRecord = std::map<std::string, std::string>;
SessionRecord SessionRecordFields(std::string_view state, std::string_view reason, const std::filesystem::path& dump);
void WriteSessionRecord(std::string_view state, std::string_view reason = {}, const std::filesystem::path& dump = {});
SessionRecord ReadSessionRecord(const std::filesystem::path& file);

/// The local time for reading, or in the compact form for file names.
std::string FormatLocalTime(bool compact);

} // namespace Engine
