/*
 * Translates log levels and categories to and from their names, reads the log settings from the
 * command line, splits the current time for printing and deletes the logs of old sessions. The
 * name tables are indexed by enum value. ReadLogOptions changes just the settings whose option is
 * given, so what the caller filled in before serves as the default. CleanOldLogs then works from
 * those limits: it groups the files of a folder into sessions, ranks them by age and removes what
 * exceeds a limit.
 */
#include "Core/CommandLine.h"
#include "Core/Logger.h"
#include "Core/NameTable.h"
#include "Platform/System/Process.h"

#include <algorithm>
#include <charconv>
#include <ctime>
#include <map>

namespace Engine {

namespace {

// In the order of LogLevel, as is the next table; LogLevelName uses the enum value as the index.
// The padding keeps the columns of the log aligned.
constexpr std::array<std::string_view, 5> kLevels = {"TRACE", "INFO ", "WARN ", "ERROR", "FATAL"};
constexpr std::array<std::string_view, 5> kLevelWords = {"trace", "info", "warn", "error", "fatal"};
// In the order of LogCategory. A name too few would still compile and leave the last one empty.
constexpr std::array<std::string_view, kLogCategoryCount> kCategories = {
    "General",   "Core", "RHI",  "Renderer", "Shader", "Assets", "Physics",
    "Particles", "UI",   "Game", "Perf",     "Audio",  "AI",     "Network"};

// The leading digits; 0 for anything else and for negative numbers.
std::optional<std::int64_t> CountOption(std::string_view prefix) {
    const std::optional<std::string> text = CommandLine::Value(prefix);
    if (!text) return std::nullopt;
    std::int64_t value = 0;
    std::from_chars(text->data(), text->data() + text->size(), value);
    // from_chars leaves the value at 0 when the number overflows. The upper limit lets callers
    // cast to int and shift a count of megabytes by 20 bits without overflow.
    return std::clamp<std::int64_t>(value, 0, 1'000'000'000);
}

// The process that wrote a log named "Name_date_time_process".
std::uint32_t LogOwner(std::string_view session) {
    std::uint32_t process = 0;
    // Without an underscore rfind gives npos, and adding 1 wraps to 0, so the whole name is tried.
    // A name that doesn't end in a number yields 0.
    const std::string_view digits = session.substr(session.rfind('_') + 1);
    std::from_chars(digits.data(), digits.data() + digits.size(), process);
    return process;
}

} // namespace

std::string_view LogLevelName(LogLevel level) {
    const auto index = static_cast<std::size_t>(level);
    return index < kLevels.size() ? kLevels[index] : "?????";
}

std::string_view LogCategoryName(LogCategory category) {
    const auto index = static_cast<std::size_t>(category);
    return index < kCategories.size() ? kCategories[index] : "?";
}

std::optional<LogLevel> ParseLogLevel(std::string_view text) {
    if (EqualsIgnoringCase(text, "warning")) return LogLevel::Warn;
    return FindName<LogLevel>(kLevelWords, text);
}

std::optional<LogCategory> ParseLogCategory(std::string_view text) {
    return FindName<LogCategory>(kCategories, text);
}

LocalTime LocalTime::Now() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);

    // Splitting a moment into its fields is slow, and most lines of a thread fall into the second of the last one.
    thread_local std::time_t second = -1;
    thread_local std::tm fields;
    // The milliseconds aren't part of the cached fields; they come from the fresh reading below.
    if (now.tv_sec != second) {
        second = now.tv_sec;
        localtime_r(&second, &fields);
    }
    // tm counts years from 1900 and months from 0.
    return {fields.tm_year + 1900,
            fields.tm_mon + 1,
            fields.tm_mday,
            fields.tm_hour,
            fields.tm_min,
            fields.tm_sec,
            static_cast<int>(now.tv_nsec / 1'000'000)};
}

void ReadLogOptions(LogOptions& options) {
    if (const auto text = CommandLine::Value("--log-level="))
        options.DefaultLevel = ParseLogLevel(*text).value_or(options.DefaultLevel);

    // Items such as "physics:trace", with commas between them.
    std::string_view items;
    // Owns the characters that items points to, so it has to outlive the loop.
    const std::optional<std::string> list = CommandLine::Value("--log=");
    if (list) items = *list;
    while (!items.empty()) {
        const std::string_view item = items.substr(0, items.find(','));
        // Drops the item and its comma. For "physics:trace,ai:warn" that is 13 + 1 characters; the
        // last item has no comma, and min stops at the end.
        items.remove_prefix(std::min(item.size() + 1, items.size()));
        const std::size_t colon = item.find(':');
        if (colon == std::string_view::npos) continue;
        const auto category = ParseLogCategory(item.substr(0, colon));
        const auto level = ParseLogLevel(item.substr(colon + 1));
        // An item with an unknown category or level is skipped as a whole; the others still apply.
        if (category && level) options.CategoryLevels[static_cast<std::size_t>(*category)] = level;
    }

    if (const auto sessions = CountOption("--log-keep=")) options.SessionsKept = static_cast<int>(*sessions);
    if (const auto size = CountOption("--log-max-mb="))
        options.MaximumTotalBytes = static_cast<std::uint64_t>(*size) << 20;
    if (const auto days = CountOption("--log-max-days=")) options.MaximumAgeDays = static_cast<int>(*days);
}

RemovedLogs CleanOldLogs(const LogOptions& options) {
    namespace fs = std::filesystem;
    struct Session {
        std::vector<fs::path> Files;
        fs::file_time_type Newest = fs::file_time_type::min();
        std::uint64_t Bytes = 0;
        std::uint32_t Process = 0;
    };

    // The parts of a long log belong to one session.
    std::map<std::string, Session> sessions;
    std::error_code error, ignored;
    for (fs::directory_iterator entry(options.Folder, error), end; !error && entry != end; entry.increment(error)) {
        if (entry->path().extension() != ".log" || !entry->is_regular_file(ignored)) continue;
        std::string name = entry->path().stem().string();
        // "Game_date_time_4711_part2" is cut to "Game_date_time_4711" and so joins the first
        // file's session. Without "_part", find gives npos and min leaves the name as it is.
        if (name.size() > 4) name.resize(std::min(name.find("_part"), name.size()));
        Session& session = sessions[name];
        session.Files.push_back(entry->path());
        // If the time can't be read, the call returns the earliest possible time, which doesn't
        // affect the maximum.
        session.Newest = std::max(session.Newest, entry->last_write_time(ignored));
        if (const std::uintmax_t size = entry->file_size(ignored); !ignored) session.Bytes += size;
        session.Process = LogOwner(name);
    }
    std::vector<Session> newestFirst;
    for (auto& [name, session] : sessions) newestFirst.push_back(std::move(session));
    std::stable_sort(newestFirst.begin(), newestFirst.end(),
                     [](const Session& a, const Session& b) { return a.Newest > b.Newest; });

    // At least one day, even if 0 was asked for.
    const fs::file_time_type oldest =
        fs::file_time_type::clock::now() - std::chrono::hours(24) * std::clamp(options.MaximumAgeDays, 1, 36500);
    const fs::path executable = Platform::ExecutablePath();
    RemovedLogs removed;
    int kept = 0;
    std::uint64_t keptBytes = 0;
    for (const Session& session : newestFirst) {
        // Only kept sessions use up the limits. With a limit of 200 MB and 150 kept, a session of
        // 60 MB fails the test, yet an older one of 40 MB can still pass.
        if (kept < options.SessionsKept && keptBytes + session.Bytes <= options.MaximumTotalBytes &&
            session.Newest >= oldest) {
            ++kept;
            keptBytes += session.Bytes;
            continue;
        }
        // An open file can be removed here, and another run of the program may still write this one. Not this run: its
        // log doesn't exist yet, so one with its number is a dead run's.
        if (session.Process != Platform::ProcessId() && Platform::IsProcessRunning(session.Process, executable))
            continue;
        for (const fs::path& file : session.Files) {
            // The size has to be read before the file is gone. A failed removal isn't counted, and
            // -1 is what file_size returns on an error.
            const std::uintmax_t size = fs::file_size(file, ignored);
            if (!fs::remove(file, ignored)) continue;
            ++removed.Files;
            if (size != static_cast<std::uintmax_t>(-1)) removed.Bytes += size;
        }
    }
    return removed;
}

} // namespace Engine
