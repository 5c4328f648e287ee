#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace Engine {

enum class LogLevel : std::uint8_t { Trace, Info, Warn, Error, Fatal };

enum class LogCategory : std::uint8_t {
    General,
    Core,
    RHI,
    Renderer,
    Shader,
    Assets,
    Physics,
    Particles,
    UI,
    Game,
    Perf,
    Audio,
    AI,
    Network,
};
inline constexpr int kLogCategoryCount = 14;

/// Five characters, padded with a blank.
std::string_view LogLevelName(LogLevel level);
std::string_view LogCategoryName(LogCategory category);

/// Case-insensitive; "warning" means Warn.
std::optional<LogLevel> ParseLogLevel(std::string_view text);
std::optional<LogCategory> ParseLogCategory(std::string_view text);

/// A moment of local time, split for printing.
struct LocalTime {
    int Year = 0, Month = 0, Day = 0, Hour = 0, Minute = 0, Second = 0, Millisecond = 0;

    static LocalTime Now();
};

/// One line on its way to the file and the console.
struct LogLine {
    LocalTime Time;
    double Seconds = 0; ///< Since the logger started.
    LogLevel Level = LogLevel::Info;
    LogCategory Category = LogCategory::General;
    std::uint32_t ThreadId = 0;
    std::string Text;
};

/// What file logging is opened with.
struct LogOptions {
    std::filesystem::path Folder;
    std::string ApplicationName = "Engine";
    LogLevel DefaultLevel = LogLevel::Info;
    std::array<std::optional<LogLevel>, kLogCategoryCount> CategoryLevels;
    int SessionsKept = 30;
    std::uint64_t MaximumTotalBytes = 200ull << 20;
    int MaximumAgeDays = 14;
    std::uint64_t PartSizeBytes = 50ull << 20; ///< 0: one file, however long.
};

/// Applies --log-level=, --log=, --log-keep=, --log-max-mb= and --log-max-days=.
void ReadLogOptions(LogOptions& options);

/// The process-wide log. Lines go to the console until Open; from then on a writer thread puts them into the log file
/// and then on the console. Call Engine::Log (Core/Log.h) rather than Write.
class Logger {
public:
    using Clock = std::chrono::steady_clock;

    static Logger& Get();

    Logger();
    ~Logger();
    Logger(const Logger&) = delete;
    Logger& operator=(const Logger&) = delete;

    /// Whether a line of this level and category is recorded at all.
    bool Admits(LogLevel level, LogCategory category) const {
        const int own = m_CategoryThresholds[static_cast<std::size_t>(category)].load(std::memory_order_relaxed);
        return static_cast<int>(level) >= (own >= 0 ? own : m_Threshold.load(std::memory_order_relaxed));
    }

    /// Records one finished line, without asking Admits.
    void Write(LogLevel level, LogCategory category, std::string text);

    /// The lowest level that is recorded in categories without a threshold of their own.
    void SetDefaultLevel(LogLevel level) { m_Threshold = static_cast<int>(level); }

    void Open(const LogOptions& options);
    /// Waits until every line so far is written, at most 5 seconds.
    void Flush();
    void Shutdown();

    /// The file being written; empty when there is none.
    std::filesystem::path FilePath() const;

    /// The engine's clock: seconds since the logger started.
    double SecondsSinceStart() const { return std::chrono::duration<double>(Clock::now() - m_Start).count(); }
    Clock::time_point StartTime() const { return m_Start; }

    /// From here on no caller waits long for a lock: the crashing thread may have died holding it.
    void BeginCrash() { m_Crashing = true; }
    /// Writes what is still queued, without the writer thread.
    void DrainForCrash();

private:
    using Lock = std::unique_lock<std::mutex>;

    // With the queue locked.
    void Record(LogLine line);
    void EmitRepeatSummary();
    // With the file locked.
    void WriteToFile(const std::vector<LogLine>& lines);
    void ContinueInNextPart();

    void RunWriter();

    const Clock::time_point m_Start = Clock::now();
    std::atomic<int> m_Threshold{static_cast<int>(LogLevel::Info)};
    std::array<std::atomic<int>, kLogCategoryCount> m_CategoryThresholds; ///< -1: the global threshold applies.

    mutable std::mutex m_QueueMutex;
    std::condition_variable m_Wake, m_Written;
    std::vector<LogLine> m_Queue, m_Early;
    std::int64_t m_LinesQueued = 0, m_LinesWritten = 0;
    std::atomic<bool> m_Running{false}, m_Crashing{false};
    bool m_Stop = false, m_WriterWaits = false;
    std::thread m_Writer;
    std::uint32_t m_MainThreadId = 0;

    std::string m_LastText; ///< Identical lines in a row are counted instead of written.
    LogLevel m_LastLevel = LogLevel::Info;
    LogCategory m_LastCategory = LogCategory::General;
    int m_Repeats = 0;
    Clock::time_point m_LastRepeat;

    mutable std::mutex m_FileMutex;
    std::FILE* m_File = nullptr;
    std::filesystem::path m_BasePath, m_CurrentPath;
    int m_Part = 1;
    std::uint64_t m_PartBytes = 0;
    LogOptions m_Options;
};

struct RemovedLogs {
    int Files = 0;
    std::uint64_t Bytes = 0;
};
/// Removes the logs of old sessions by number, age and size; those of running programs stay.
RemovedLogs CleanOldLogs(const LogOptions& options);

} // namespace Engine
