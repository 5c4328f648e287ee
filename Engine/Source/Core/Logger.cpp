/*
 * Carries log lines from the threads that log to the console and the log file. Write folds repeats
 * and hands a line to Record, which prints it at once while no writer runs and queues it
 * otherwise; RunWriter takes the whole queue and writes it out in one go. The queue mutex guards
 * the queue, its counters and the repeat state, the file mutex the file and its parts; whoever
 * holds both takes the queue's first. Open starts the writer, Shutdown ends it, and DrainForCrash
 * does its work on the calling thread.
 */
#include "Core/Logger.h"

#include "Core/Files.h"
#include "Core/LogWatcher.h"
#include "Platform/System/Process.h"
#include "Platform/System/Threads.h"

#include <fmt/format.h>

#include <algorithm>
#include <climits>
#include <iterator>
#include <utility>

#include <poll.h>
#include <unistd.h>

namespace Engine {

namespace {

using namespace std::chrono_literals;

// Bounds the memory used if Open is never called. Early lines beyond this number appear on the
// console but not in the file.
constexpr std::size_t kEarlyLines = 4096;

void AppendFileLine(std::string& text, const LogLine& line, std::uint32_t mainThread) {
    const LocalTime& t = line.Time;
    fmt::format_to(std::back_inserter(text), "{:04}-{:02}-{:02} {:02}:{:02}:{:02}.{:03} [{:8.3f}] [{}] ", t.Year,
                   t.Month, t.Day, t.Hour, t.Minute, t.Second, t.Millisecond, line.Seconds, LogLevelName(line.Level));
    if (line.Category != LogCategory::General)
        fmt::format_to(std::back_inserter(text), "[{}] ", LogCategoryName(line.Category));
    // Lines of the main thread go without a thread number.
    if (line.ThreadId != mainThread) fmt::format_to(std::back_inserter(text), "[T:{}] ", line.ThreadId);
    text.append(line.Text) += '\n';
}

/// Nobody may be reading what goes to the console, and a full pipe would hold up the log's file and the program's end.
/// Whoever has stopped reading misses lines until he reads again.
void WriteUnlessStuck(std::string_view text) {
    constexpr int kPatience = 200; // milliseconds
    // Shared by all calls: the first one that finds the console stuck waits 200 ms, later ones
    // just look and give up at once until it accepts text again.
    static std::atomic<bool> s_IsStuck = false;
    while (!text.empty()) {
        pollfd console{.fd = STDOUT_FILENO, .events = POLLOUT, .revents = 0};
        s_IsStuck = poll(&console, 1, s_IsStuck ? 0 : kPatience) <= 0 || !(console.revents & POLLOUT);
        if (s_IsStuck) return;
        // A pipe that is ready has room for this much.
        const ssize_t written = write(STDOUT_FILENO, text.data(), std::min<std::size_t>(text.size(), PIPE_BUF));
        if (written <= 0) return;
        // write may take less than it was offered; the rest goes round again.
        text.remove_prefix(static_cast<std::size_t>(written));
    }
}

void WriteToConsole(const std::vector<LogLine>& lines) {
    // Output that is redirected to a file or a pipe gets no colour codes.
    static const bool kHasColours = isatty(STDOUT_FILENO);
    constexpr const char* kColours[] = {"\x1b[90m", "\x1b[92m", "\x1b[93m", "\x1b[91m", "\x1b[97;41m"};

    std::string text;
    for (const LogLine& line : lines) {
        const auto level = static_cast<std::size_t>(line.Level);
        if (kHasColours && level < std::size(kColours)) text += kColours[level];
        fmt::format_to(std::back_inserter(text), "[{:8.3f}] [{}] ", line.Seconds, LogLevelName(line.Level));
        if (line.Category != LogCategory::General)
            fmt::format_to(std::back_inserter(text), "[{}] ", LogCategoryName(line.Category));
        text += line.Text;
        if (kHasColours) text += "\x1b[0m";
        text += '\n';
    }
    WriteUnlessStuck(text);
}

// For a crashing process, where the lock's owner may be gone.
bool LockWithin(std::unique_lock<std::mutex>& lock, std::chrono::milliseconds limit) {
    // Expects a lock that isn't held yet. The limit counts sleeps of at least 1 ms, so 250ms means
    // 251 attempts and may take somewhat longer.
    for (; !lock.try_lock(); std::this_thread::sleep_for(1ms))
        if (limit-- == 0ms) return false;
    return true;
}

} // namespace

Logger& Logger::Get() {
    // Threads may still log while the process ends: the logger stays, only its writer stops.
    static Logger& logger = *new Logger;
    static const struct Ending {
        ~Ending() { logger.Shutdown(); }
    } kEnding;
    return logger;
}

// The thread that creates the logger counts as the main one until Open puts its own caller there.
Logger::Logger() : m_MainThreadId(Platform::CurrentThreadId()) {
    for (std::atomic<int>& threshold : m_CategoryThresholds) threshold = -1;
}

Logger::~Logger() {
    Shutdown();
}

void Logger::Write(LogLevel level, LogCategory category, std::string text) {
    // Called before the queue is locked, so a slow watcher holds up just its own thread. It also
    // sees the repeats that are folded below.
    if (const LogWatcher watcher = g_LogWatcher) watcher(level, text);
    const Clock::time_point now = Clock::now();
    LogLine line{LocalTime::Now(),
                 std::chrono::duration<double>(now - m_Start).count(),
                 level,
                 category,
                 Platform::CurrentThreadId(),
                 std::move(text)};

    Lock lock(m_QueueMutex, std::defer_lock);
    // In a crash the line goes straight to the console if the lock can't be had, and misses the
    // file.
    if (!m_Crashing) {
        lock.lock();
    } else if (!LockWithin(lock, 250ms)) {
        WriteToConsole({std::move(line)});
        return;
    }

    // Three equal lines in a row give one line and a count of 2. Fatal lines are exempt, so each
    // of them is recorded.
    if (level != LogLevel::Fatal && level == m_LastLevel && category == m_LastCategory && line.Text == m_LastText) {
        ++m_Repeats;
        m_LastRepeat = now;
        return;
    }
    // Has to come before the fields below change, because the summary takes its level and category
    // from them.
    EmitRepeatSummary();
    m_LastText = line.Text;
    m_LastLevel = level;
    m_LastCategory = category;
    m_LastRepeat = now;
    Record(std::move(line));

    // One wake-up is enough for all lines that come before the writer looks.
    const bool wake = std::exchange(m_WriterWaits, false);
    // Unlocked before the notification, so that the writer doesn't wake up just to wait for the
    // mutex.
    lock.unlock();
    if (wake) m_Wake.notify_one();
}

void Logger::Record(LogLine line) {
    if (m_Running) {
        m_Queue.push_back(std::move(line));
        // A running total that doesn't shrink when the queue is emptied; Flush compares it with
        // m_LinesWritten.
        ++m_LinesQueued;
        return;
    }
    std::vector<LogLine> lines;
    lines.push_back(std::move(line));
    WriteToConsole(lines);
    if (m_Early.size() < kEarlyLines) m_Early.push_back(std::move(lines.front()));
}

void Logger::EmitRepeatSummary() {
    if (m_Repeats == 0) return;
    const int repeats = std::exchange(m_Repeats, 0);
    // Goes to Record rather than Write: the queue is already locked, and m_LastText must stay, so
    // that further repeats are still recognised and counted from 1.
    Record({LocalTime::Now(), SecondsSinceStart(), m_LastLevel, m_LastCategory, m_MainThreadId,
            fmt::format("(previous message repeated {} more time{})", repeats, repeats == 1 ? "" : "s")});
}

void Logger::WriteToFile(const std::vector<LogLine>& lines) {
    std::string text;
    const auto writeOut = [&] {
        std::fwrite(text.data(), 1, text.size(), m_File);
        text.clear();
    };
    for (const LogLine& line : lines) {
        // Checked for each line, since ContinueInNextPart may fail to open the next file. The
        // remaining lines then reach the console only.
        if (!m_File) return;
        const std::size_t before = text.size();
        AppendFileLine(text, line, m_MainThreadId);
        m_PartBytes += text.size() - before;
        // Tested after the line was added, so a part may exceed the limit by part of one line, but
        // no line is split. The text must be written before the file it belongs to is closed.
        if (m_Options.PartSizeBytes != 0 && m_PartBytes >= m_Options.PartSizeBytes) {
            writeOut();
            ContinueInNextPart();
        }
    }
    if (!m_File) return;
    writeOut();
    // Hands the batch to the system, so that it outlasts a crash of this process.
    std::fflush(m_File);
}

void Logger::ContinueInNextPart() {
    const std::string previous = ToUtf8(m_CurrentPath.filename());
    std::fclose(m_File);
    m_CurrentPath = m_BasePath;
    // m_Part starts at 1 for the file without a suffix, so the second file ends in "_part2.log".
    m_CurrentPath += fmt::format("_part{}.log", ++m_Part);
    m_PartBytes = 0;
    m_File = std::fopen(m_CurrentPath.c_str(), "abe");
    if (m_File) fmt::print(m_File, "Log continued from {}\n", previous);
}

void Logger::RunWriter() {
    Platform::BeginThread("Log writer");
    Lock lock(m_QueueMutex);
    for (;;) {
        // Wakes at least once a second, so that a pending repeat summary comes out even when
        // nobody logs.
        const Clock::time_point deadline = Clock::now() + 1s;
        m_WriterWaits = true;
        m_Wake.wait_until(lock, deadline, [&] { return !m_Queue.empty() || m_Stop; });
        m_WriterWaits = false;

        // Record puts the summary into m_Queue, so this has to precede the test for an empty
        // queue.
        if (m_Repeats > 0 && Clock::now() - m_LastRepeat >= 2s) EmitRepeatSummary();
        if (m_Queue.empty()) {
            // Stops only once the queue is empty, so lines queued before the stop are still
            // written.
            if (m_Stop) return;
            continue;
        }

        // Lines reach the file before the console, and nobody waits for either.
        std::vector<LogLine> lines;
        lines.swap(m_Queue);
        lock.unlock();
        {
            const Lock fileLock(m_FileMutex);
            WriteToFile(lines);
        }
        WriteToConsole(lines);
        const auto count = static_cast<std::int64_t>(lines.size());
        lines = {}; // before the lock: the heap's own may belong to a thread that has crashed
        lock.lock();
        // Counted after both outputs are done; that is what Flush waits for.
        m_LinesWritten += count;
        m_Written.notify_all();
    }
}

void Logger::Open(const LogOptions& options) {
    if (m_Running) return;
    m_Threshold = static_cast<int>(options.DefaultLevel);
    for (std::size_t i = 0; i < options.CategoryLevels.size(); ++i)
        if (options.CategoryLevels[i]) m_CategoryThresholds[i] = static_cast<int>(*options.CategoryLevels[i]);

    std::error_code ignored;
    std::filesystem::create_directories(options.Folder, ignored);
    // Must run before this run's file is created: CleanOldLogs takes a log with this process
    // number for a dead run's.
    const RemovedLogs removed = CleanOldLogs(options);

    const LocalTime t = LocalTime::Now();
    const std::string name = fmt::format("{}_{:04}{:02}{:02}_{:02}{:02}{:02}_{}", options.ApplicationName, t.Year,
                                         t.Month, t.Day, t.Hour, t.Minute, t.Second, Platform::ProcessId());
    std::filesystem::path file;
    bool isOpen = false;
    {
        // The queue stays locked until the writer runs, so that no line falls between the early ones and the queue.
        const Lock lock(m_QueueMutex);
        const Lock fileLock(m_FileMutex);
        m_Options = options;
        // Set before the early lines are written, because AppendFileLine compares their thread
        // numbers with it.
        m_MainThreadId = Platform::CurrentThreadId();
        m_BasePath = options.Folder / FromUtf8(name);
        m_CurrentPath = m_BasePath;
        m_CurrentPath += ".log";
        file = std::filesystem::absolute(m_CurrentPath, ignored);
        m_Part = 1;
        m_PartBytes = 0;
        m_File = std::fopen(m_CurrentPath.c_str(), "abe");
        isOpen = m_File != nullptr;
        WriteToFile(std::exchange(m_Early, {}));
        m_Stop = false;
        m_Running = true;
        // The new thread first waits for the queue mutex, which is released at the end of this
        // block.
        m_Writer = std::thread([this] { RunWriter(); });
    }

    // Used only after the block above, since Write locks the queue mutex itself.
    const auto log = [this](LogLevel level, std::string text) {
        if (Admits(level, LogCategory::Core)) Write(level, LogCategory::Core, std::move(text));
    };
    if (isOpen)
        log(LogLevel::Info, "Log file: " + ToUtf8(file));
    else
        log(LogLevel::Warn,
            fmt::format("Could not create the log file {} - logging to the console only", ToUtf8(file)));
    if (removed.Files > 0)
        log(LogLevel::Info, fmt::format("Log cleanup: removed {} old log file{} ({:.1f} MB)", removed.Files,
                                        removed.Files == 1 ? "" : "s", static_cast<double>(removed.Bytes) / (1 << 20)));
}

void Logger::Flush() {
    Lock lock(m_QueueMutex);
    if (!m_Running) return;
    EmitRepeatSummary();
    // Fixed under the lock, so lines that other threads add meanwhile don't prolong the wait. The
    // repeat summary was queued just before and is included.
    const std::int64_t target = m_LinesQueued;
    m_Wake.notify_one();
    m_Written.wait_until(lock, Clock::now() + 5s, [&] { return m_LinesWritten >= target; });
}

void Logger::Shutdown() {
    {
        const Lock lock(m_QueueMutex);
        // Makes a second call harmless, such as the destructor's after an explicit Shutdown.
        if (!m_Running) return;
        EmitRepeatSummary();
        m_Stop = true;
    }
    m_Wake.notify_one();
    // Joined without the queue mutex, which the writer needs to finish its last round.
    m_Writer.join();

    // Lines that came while the writer ended go to the console, like all later ones.
    const Lock lock(m_QueueMutex);
    // Until here Record kept queueing, so the lines that came after the writer's last look are
    // still in m_Queue.
    m_Running = false;
    const Lock fileLock(m_FileMutex);
    if (!m_Queue.empty()) {
        WriteToFile(m_Queue);
        WriteToConsole(m_Queue);
        m_LinesWritten += static_cast<std::int64_t>(m_Queue.size());
        m_Queue.clear();
    }
    if (m_File) std::fclose(m_File);
    m_File = nullptr;
}

std::filesystem::path Logger::FilePath() const {
    const Lock lock(m_FileMutex);
    return m_File ? m_CurrentPath : std::filesystem::path();
}

void Logger::DrainForCrash() {
    std::vector<LogLine> lines;
    {
        Lock lock(m_QueueMutex, std::defer_lock);
        if (!LockWithin(lock, 250ms)) return;
        EmitRepeatSummary();
        // Takes the lines out of the queue, so that a writer that is still alive doesn't write
        // them a second time.
        lines.swap(m_Queue);
    }
    {
        Lock lock(m_FileMutex, std::defer_lock);
        // If the writer holds the file for too long, the lines go to the console alone.
        if (LockWithin(lock, 500ms)) WriteToFile(lines);
    }
    if (!lines.empty()) WriteToConsole(lines);
}

} // namespace Engine
